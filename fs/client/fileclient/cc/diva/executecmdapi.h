// Administrative commands. Each node of a cluster runs a host-statistics service, which also
// carries out what clients ask for: to create a volume, or to write a file of its host.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <vector>

namespace kivo::fs {

class CredentialsMsg;
class RpcBinding;
struct ListedDiva;

namespace clustermetrics {
class ExecuteCommandRequest;
enum CommandId : int;
}  // namespace clustermetrics

// The services of one cluster. Any thread may use it; a command waits for the service to accept it.
class HoststatsService {
 public:
  static inline std::atomic<uint16_t> hoststatsPort_ = 1111;  // changed by tests alone

  HoststatsService(const std::string& clusterName,
                   const std::function<int(CredentialsMsg*)>& addCredentials)
      : clusterName_(clusterName), addCredentials_(addCredentials) {}

  // The hosts of these DIVAs are asked from now on.
  void updateDivaHoststatsInfo(std::span<const ListedDiva> divas);

  // Has a command carried out: by this host, if it is asked first, else by the first DIVA host that
  // accepts it. Returns 0, -1 when none did, or the error of naming the caller.
  [[nodiscard]] int executeCommand(clustermetrics::CommandId command, const std::string& args,
                                   bool thisHostFirst, std::vector<std::string>* output = nullptr,
                                   bool* wasOpen = nullptr);
  // Has this host write the file of unreachable DIVAs, which was last written at that time. The
  // same results.
  [[nodiscard]] int WriteDivaInfoToFile(uint64_t modTime);

 private:
  RpcBinding* OnThisHost() const;

  const std::string& clusterName_;
  const std::function<int(CredentialsMsg*)>& addCredentials_;

  std::mutex hoststatsMtx_;  // guards what follows
  std::vector<RpcBinding*> divaHoststatsBinding_;
  size_t hoststatsIdx_ = 0;  // the one to ask first: it accepted the last command
};

}  // namespace kivo::fs
