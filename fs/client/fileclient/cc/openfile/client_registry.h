// The process's clients, one for each cluster that it uses, and how interfaces come by them.
//
//   ClientLease client;
//   if (int err = connectCluster("default", 0, &client)) ...
//
// Clients outlive their users for a while: connecting to a cluster anew costs nothing then.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

namespace kivo::fs {

class KivClient;
struct DivaIpPortInfo;
struct KivClientInitParams;

// Holds a client open for its user. Without one, the client may close at any moment.
class ClientLease {
 public:
  ClientLease() = default;
  explicit ClientLease(std::shared_ptr<KivClient> client);
  ClientLease(const ClientLease& other) : ClientLease(other.client_) {}
  ClientLease(ClientLease&& other) noexcept : client_(std::move(other.client_)) {}
  ClientLease& operator=(ClientLease other) noexcept {
    client_.swap(other.client_);
    return *this;
  }
  ~ClientLease();

  KivClient* get() const { return client_.get(); }
  KivClient* operator->() const { return client_.get(); }
  KivClient& operator*() const { return *client_; }
  explicit operator bool() const { return client_ != nullptr; }

 private:
  std::shared_ptr<KivClient> client_;
};

// Where a path begins. With `trailpath` it is not followed into another cluster: the operation ends
// with kErrPathInOtherCluster, and *trailpath is how it goes on, "/kivo/other/...".
struct PathScope {
  PathScope(const ClientLease& client,
            std::string* trailpath = nullptr)  // NOLINT: mostly just that
      : client(client), trailpath(trailpath) {}

  const ClientLease& client;
  std::string* trailpath;
};

struct ConnectOptions {
  bool newInstance = false;    // a client that nobody else gets, and that ends with its last user
  bool isTirnGateway = false;  // one that serves a tiering gateway

  // What follows counts for the first client of the process. 0: as the settings say.
  int numRpcThreads = 1;
  int numThreadPoolThreads = 0;
  int numHighPriThreadPoolThreads = 0;
  int numDBAsyncWorkThreads = 0;
  int numFlusherThreads = 0;
  int numListenThreads = 0;
  const char* coreSitePath = nullptr;  // another site file than the installation's,
  const char* confFile = nullptr;      // another clusters file
  const char* logFile = nullptr;       // null: standard error
  const char* processName = nullptr;   // for its statistics
};

// Starts the library for an interface: log lines, the site file's options, the cluster table, the
// RPC layer. Once per process; a later call goes on where a failed one stopped.
[[nodiscard]] int init(const ConnectOptions& options = {});

// How many threads are to send what was written, whatever the site file says. Counts before init.
// Returns the number before; 0: none was set. -1 with errno set for less than 1.
int setWriterThreads(int threads);

// The client of a cluster, opened if need be. Without a port, `host` is the cluster's name, and
// "default" the first of the clusters file; else it is one of its hosts, also of a cluster that no
// file names.
[[nodiscard]] int connectCluster(const char* host, uint16_t port, ClientLease* client,
                                 const ConnectOptions& options = {});
// The same for a cluster that must be known by this name: ENOENT for any other.
[[nodiscard]] int GetKivClient(const char* clusterName, ClientLease* client,
                               const ConnectOptions& options = {});
// For the object store, whose site file may be another one.
[[nodiscard]] int connectQuonToCluster(const char* cluster, const char* coreSitePath,
                                       ClientLease* client);
// The cluster that a path or URI names: "/kivo/cluster/a", "kivofs://host:port/a", and the default
// one for other paths. EINVAL for any other URI.
[[nodiscard]] int connectPath(const char* uri, ClientLease* client);

// For users of tables: a cluster that has one of the hosts "host[:port],host[:port],...", also one
// that no file names, or "default". The settings of dbclient.conf count from then on; without that
// file there is no client. The second takes null for the default cluster.
[[nodiscard]] int connectKivoDBCluster(const char* hosts, ClientLease* client);
[[nodiscard]] int connectKivoDBClusterDefault(const char* hosts, ClientLease* client);

// For hosts that read the settings themselves and have started the process with them (JavaInit).
// What they tell counts if the client has to be opened. That of a cluster which is known nowhere is
// the caller's alone, and ends with its last user.
struct HostsCluster {
  const char* name;
  const DivaIpPortInfo& divas;  // none: those of the clusters file
  const KivClientInitParams& params;
  bool dontCache;
};
[[nodiscard]] int OpenCluster(const HostsCluster& cluster, ClientLease* client);

// For code that opens clients itself: keeps one for its cluster's next users, until nobody has used
// it for long; and closes one at once. -1 for null.
int AddClient(std::shared_ptr<KivClient> client);
int RemoveAndPurgeClient(std::shared_ptr<KivClient> client);

// The first cluster of the clusters file; null when it names none.
const char* getDefaultClusterName();

}  // namespace kivo::fs
