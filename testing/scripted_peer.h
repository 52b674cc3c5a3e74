// An RPC server for tests on a loopback address. Each connection has a thread of its own that
// runs the procedures of its calls in their order. One that has to wait holds its reply
// (Call::Hold).
#pragma once

#include <atomic>
#include <condition_variable>
#include <list>
#include <optional>
#include <thread>

#include "testing/procedures.h"

namespace kivo::fs::standin {

class RdmaListener;

class ScriptedPeer : public Procedures {
 public:
  struct Options {
    std::string ip = "127.0.0.1";
    uint16_t port = 0;           // 0 takes a free one
    std::string serverKey = {};  // makes it a server of a secure cluster; opens its tickets
    int server = 0;              // tells servers that share procedures apart
    Procedures* others = nullptr;
    bool rdma = false;  // listens for RDMA too; `ip` is then a device's (testing/rdma_network.h)
  };

  ScriptedPeer() : ScriptedPeer(Options()) {}
  explicit ScriptedPeer(Options options);
  ~ScriptedPeer();

  const std::string& ip() const { return options_.ip; }
  uint16_t port() const { return options_.port; }
  // As wide as real ones, and no two alike on this host.
  uint64_t id() const { return (uint64_t{1} << 40) + port(); }
  RdmaListener* rdma() { return rdma_.get(); }

  int connections() const { return connectionCount_; }  // accepted so far

  // As if the process had died: the port refuses, every connection closes, sessions are forgotten.
  // Procedures that run may still finish; StopAndWait waits for them, so none may call it. Start
  // listens on the same port again.
  void Stop();
  void StopAndWait();
  void Start();
  void CloseConnections();
  bool running() const { return listener_ >= 0; }
  // How long it is back since it was last stopped.
  std::chrono::steady_clock::duration restartedFor() const;

  // As if its host had frozen: it keeps its connections, accepts new ones and answers nothing. What
  // it is sent meanwhile it does afterwards, unless it is stopped first. Without a time it lasts
  // until Thaw.
  void Freeze(std::optional<std::chrono::milliseconds> time = {});
  void Thaw();
  bool answers() const { return running() && !frozen(); }

 private:
  struct Connection;

  bool frozen() const {
    const auto until = frozenUntil_.load();
    return until != kThawed && std::chrono::steady_clock::now() < until;
  }
  // Waits while the peer is frozen. False when it was stopped meanwhile.
  bool AwaitThaw(int life);
  void Accept(int listener);
  bool Admit(Connection* connection, const Frame& request);
  std::string SessionKey(const FrameHeader& client);
  void RunConnection(Connection* connection);

  Options options_;
  int holder_ = -1;  // keeps the port while nobody listens
  std::unique_ptr<RdmaListener> rdma_;
  std::atomic<int> listener_{-1};
  std::thread acceptor_;
  std::atomic<int> connectionCount_{0};
  std::atomic<int> stops_{0};
  std::atomic<std::chrono::steady_clock::time_point> restarted_{};

  std::mutex frostMutex_;  // for changes of the next
  static constexpr auto kThawed = std::chrono::steady_clock::time_point::min();
  std::atomic<std::chrono::steady_clock::time_point> frozenUntil_ = kThawed;
  std::condition_variable thawed_;

  std::mutex connectionsMutex_;  // guards what follows
  std::list<std::unique_ptr<Connection>> connections_;
  std::map<std::pair<uint64_t, int>, std::string> sessionKeys_;  // by the client's id and port
};

}  // namespace kivo::fs::standin
