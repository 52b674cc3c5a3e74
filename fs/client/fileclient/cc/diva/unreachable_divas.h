// The DIVAs that could not be reached, in a file which the processes of a user share: those that
// start later ask them last.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace kivo::fs {

struct DivaIpPortInfo;

// Any thread may use it. A file that is damaged, or could be another user's trap, counts as none.
class UnreachableDivas {
 public:
  // One file for each user. `isHostStatsLocal` names the one of the host, which its host-statistics
  // service writes.
  explicit UnreachableDivas(bool isHostStatsLocal);
  static inline std::atomic<const char*> directory = "/tmp";  // changed by tests alone

  const std::string& path() const { return path_; }

  // Fills in what is known of the cluster: nothing, if there is no record.
  void Read(const std::string& cluster, DivaIpPortInfo* unreachable) const;
  // Replaces the cluster's record. The file holds eight; another cluster takes the oldest one's
  // place. Returns 0 or an errno value.
  [[nodiscard]] int Write(const std::string& cluster, const DivaIpPortInfo& unreachable) const;

  // When the file was written last, in seconds; 0 without one.
  uint64_t DivaInfoFileModTime() const;

 private:
  std::string path_;
  bool isShared_;
};

}  // namespace kivo::fs
