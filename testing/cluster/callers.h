// In whose name requests reach a stand-in cluster, and the leaves (encrypted impersonation
// messages) with which a secure one lets users act for others. Any thread may use it.
//
//   cluster.callers().leaveSeconds = 4;  // how long the next leaves last
//   cluster.callers().EndLeaves();       // or without waiting: those given so far are too old now
//   for (const auto& [caller, times] : cluster.callers().Take()) EXPECT_EQ(caller.uid, 1u) <<
//   caller;
#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace kivo::fs {
class CredentialsMsg;
}

namespace kivo::fs::standin {

struct Call;

inline constexpr int kOldLeave = 62;  // what servers answer to one that has expired

// What a request's leave was worth when it came. A foreign one is another user's or cluster's.
enum class Leave { kNone, kValid, kOld, kForeign };

struct Caller {
  static constexpr uint32_t kNobody = UINT32_MAX;  // of requests without credentials

  int program;
  int procedure;
  uint32_t uid = kNobody;
  std::vector<uint32_t> gids = {};
  Leave leave = Leave::kNone;

  auto operator<=>(const Caller&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Caller& caller);
};

class Callers {
 public:
  // Without a key there are no leaves, and nobody looks at them.
  explicit Callers(std::string serverKey) : serverKey_(std::move(serverKey)) {}

  std::atomic<int> leaveSeconds = 3600;

  void EndLeaves();

  // Who has called since this was last asked, and how often. Requests that have no place for
  // credentials are left out. Without a key the record begins when first asked for, so that
  // benchmarks don't pay for it.
  std::map<Caller, uint64_t> Take();

  // For the services: puts a leave to act for the user into these credentials, and takes note of a
  // request. The latter returns the status that refuses it, or 0. The location service refuses
  // nobody.
  void AddLeave(CredentialsMsg* user);
  [[nodiscard]] int Judge(const Call& call, const CredentialsMsg* creds);

 private:
  struct Given {
    uint32_t uid;
    int64_t end;
  };

  Leave Worth(const CredentialsMsg& creds) const;

  const std::string serverKey_;
  std::atomic<bool> isAsked_ = false;
  std::mutex mutex_;  // guards what follows
  std::map<std::string, Given, std::less<>> leaves_;
  std::map<Caller, uint64_t> callers_;
};

}  // namespace kivo::fs::standin
