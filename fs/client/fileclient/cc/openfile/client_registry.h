// The process's clients, one for each cluster that it uses, and how interfaces come by them.
//
//   ClientLease client;
//   if (int err = connectCluster("default", 0, &client)) ...
//
// Clients outlive their users for a while: connecting to a cluster anew costs nothing then.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

namespace kivo::fs {

class KivClient;

// A user's hold on a client. Whoever has none must not use the client.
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

struct ConnectOptions {
  bool newInstance = false;            // a client that nobody else gets
  int numRpcThreads = 1;               // counts for the first client of the process
  const char* coreSitePath = nullptr;  // another site file than the installation's; the same
};

// Starts the library for an interface: log lines, the site file's options, the cluster table, the
// RPC layer. Once per process; a later call goes on where a failed one stopped.
[[nodiscard]] int init(const ConnectOptions& options = {});

// How many threads are to send what was written, whatever the site file says. Counts before init.
// Returns the number before; 0: none was set.
int setWriterThreads(int threads);

// The client of a cluster, opened if need be. Without a port, `host` is the cluster's name, and
// "default" the first of the clusters file; else it is one of its hosts, also of a cluster that no
// file names.
[[nodiscard]] int connectCluster(const char* host, uint16_t port, ClientLease* client,
                                 const ConnectOptions& options = {});

// The first cluster of the clusters file; null when it names none.
const char* getDefaultClusterName();

}  // namespace kivo::fs
