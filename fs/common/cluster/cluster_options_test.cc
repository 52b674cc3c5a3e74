/*
 * Checks how option words are stored, refused and read back through the options of the calling
 * thread's instance. The tests share that state within one process: the first needs an instance
 * for which nothing was parsed yet, and words stored for alpha remain for the later ones. Value
 * turns an answer into one string, so that a failed question can be compared like any value.
 */
#include "fs/common/cluster/cluster_options.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/common/cpu_queue.h"

namespace kivo::fs {
namespace {

std::string Value(const char* cluster, const char* name) {
  // Would show up if a successful call left the value unwritten.
  std::string value = "(unset)";
  return KivoClusterOptions::OfMyInstance().GetClusterOption(cluster, name, &value) ? "(error)"
                                                                                    : value;
}

}  // namespace

TEST(ClusterOptions, NothingIsSecureBeforeTheClustersFileWasRead) {
  auto& options = KivoClusterOptions::OfMyInstance();
  EXPECT_FALSE(options.IsSecurityEnabled("alpha"));
  EXPECT_EQ(options.GetDivaHttpsPort("alpha"), -1);
  EXPECT_EQ(Value("alpha", "secure"), "(error)");

  SetClusterConfParsingDone();
  EXPECT_TRUE(options.IsSecurityEnabled("alpha"));
  EXPECT_FALSE(options.IsSecurityEnabled(nullptr));
  EXPECT_FALSE(options.IsUseKerberoseEnabled("alpha"));
  EXPECT_FALSE(options.IsReplayDetectionDisabled("alpha"));
  EXPECT_EQ(options.GetDivaHttpsPort("alpha"), 7443);
  EXPECT_EQ(Value("alpha", "divaPrincipal"), "");
  EXPECT_EQ(Value("alpha", "IPv6Support"), "false");
}

TEST(ClusterOptions, WordsOfALine) {
  // The rows run in order and build on each other: `secure=true` is refused because `False` is
  // stored by then, and 7443 after the refused ports shows that nothing was stored.
  struct {
    const char* word;
    int result;
    const char* option;
    const char* value;  // after the word
  } cases[] = {
      {"SECURE=False", 0, "secure", "False"},
      {"secure=FALSE", 0, "secure", "False"},
      {"secure=true", EINVAL, "secure", "False"},
      {"kerberosEnable=yes", EINVAL, "kerberosEnable", "false"},
      {"IPv6Support=true", 0, "IPv6Support", "true"},
      {"IPv6Support=false", 0, "IPv6Support", "false"},
      {"IPv6Support=maybe", EINVAL, "IPv6Support", "false"},
      {"divaHttpsPort=70000", EINVAL, "divaHttpsPort", "7443"},
      {"divaHttpsPort=-1", EINVAL, "divaHttpsPort", "7443"},
      {"divaHttpsPort=8443x", 0, "divaHttpsPort", "8443x"},
      {"divaPrincipal=a=b", 0, "divaPrincipal", "a=b"},
      {"divaPrincipal=", EINVAL, "divaPrincipal", "a=b"},
      {"=true", EINVAL, "secure", "False"},
      {"secure", EINVAL, "secure", "False"},
      {"colour=red", EINVAL, "secure", "False"},
      {nullptr, EINVAL, "secure", "False"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.word ? c.word : "(null)");
    EXPECT_EQ(ParseClusterOptions("alpha", c.word), c.result);
    EXPECT_EQ(Value("alpha", c.option), c.value);
  }
  EXPECT_EQ(KivoClusterOptions::OfMyInstance().GetDivaHttpsPort("alpha"), 8443);
  // `Alpha` is a different cluster from `alpha`, so the default applies.
  EXPECT_EQ(Value("Alpha", "secure"), "true");
  EXPECT_EQ(ParseClusterOptions(nullptr, "secure=true"), EINVAL);
}

TEST(ClusterOptions, EachInstanceHasItsOwn) {
  // Accepted also after the words above, since `false` matches the stored `False`.
  ASSERT_EQ(ParseClusterOptions("alpha", "secure=false"), 0);
  std::thread([] {
    SetMyCpuQueue({.instance = 2, .queue = 1});
    // The new thread takes instance 2; the flag must be set there too, or the question would give
    // false for lack of any parsing.
    SetClusterConfParsingDone();
    EXPECT_TRUE(KivoClusterOptions::OfMyInstance().IsSecurityEnabled("alpha"));
  }).join();
  EXPECT_FALSE(KivoClusterOptions::OfMyInstance().IsSecurityEnabled("alpha"));
}

}  // namespace kivo::fs
