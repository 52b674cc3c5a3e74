// Tests that run Java against a stand-in cluster, both in the test's process:
//
//   TEST_F(JavaTest, Renames) {
//     Java("Names.prepare");                     // a static method in testing/java/tests
//     cluster.Inject(...);
//     EXPECT_EQ(Java("Names.rename", "/a", "/b"), "0");
//   }
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/java/java_vm.h"
#include "testing/seal.h"

namespace kivo::fs::standin {

// Bytes travel to Java and back as digits.
inline std::string Hex(std::string_view bytes) {
  std::string digits;
  for (const unsigned char byte : bytes) {
    digits += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  }
  return digits;
}

inline std::string FromHex(const std::string& digits) {
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2)
    bytes += std::stoi(digits.substr(i, 2), nullptr, 16);
  return bytes;
}

inline std::string Text(const Fid& fid) {
  return std::to_string(fid.cid) + '.' + std::to_string(fid.cinum) + '.' + std::to_string(fid.uniq);
}

class JavaTest : public ::testing::Test {
 protected:
  explicit JavaTest(std::string serverKey = {}, JavaVm::Options options = {})
      : cluster({.servers = 2,
                 .replicas = 2,
                 .chunkSize = 256 << 10,
                 .others = {"other"},
                 .serverKey = std::move(serverKey)}),
        options_(options) {}

  void SetUp() override {
    if (!JavaVm::kCanRun) GTEST_SKIP() << "No Java VM runs under this sanitizer";
    vm.emplace(options_);
  }
  void TearDown() override { EXPECT_EQ(JavaVm::Complaints(), ""); }

  // The method's result. The test fails when it throws.
  template <class... Arguments>
  std::string Java(const std::string& method, const Arguments&... arguments) {
    const JavaVm::Outcome outcome = vm->Run(method, arguments...);
    if (!outcome.thrown.empty()) ADD_FAILURE() << outcome.thrown;
    return outcome.result;
  }

  StandInCluster cluster;
  StandInCluster other{{.name = "other"}};
  KivoHome home{{&cluster, &other}};
  std::optional<JavaVm> vm;

 private:
  const JavaVm::Options options_;
};

class SecureJavaTest : public JavaTest {
 protected:
  SecureJavaTest() : JavaTest(std::string(kKeySize, 'k')) {}
};

}  // namespace kivo::fs::standin
