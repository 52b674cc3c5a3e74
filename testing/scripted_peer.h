// An RPC server for tests: a few lines serve a procedure, a few more make it misbehave. Each
// connection has a thread of its own that runs the procedures of its calls in their order.
#pragma once

#include <google/protobuf/message_lite.h>

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "testing/frame.h"

namespace kivo::fs::standin {

// How a reply travels. Left alone it leaves at once and whole.
struct Delivery {
  bool silent = false;  // no reply at all
  std::chrono::milliseconds delay{0};
  size_t pieceSize = 0;            // the frame arrives in pieces of this many bytes
  std::optional<size_t> cut = {};  // after this many bytes the connection closes
  std::function<void(std::string* frame)> edit = {};  // the last word on the frame's bytes
};

// A call while its procedure runs.
struct Call {
  Frame request;
  Frame reply;         // its header already answers the request
  int status = 0;      // when set beforehand, answered in place of the procedure's own work
  int connection = 0;  // counts the connections of the peer
  Delivery delivery;

  // Begins the reply: empty, with the header that answers the request.
  void Answer();

  // Answers that the call was not served: 2 for an unknown procedure, 3 for a refused ticket, 4
  // for one that must be presented again.
  void Reject(uint16_t reason);
};

// What happens to a call instead of its usual course.
struct Fault {
  int status = 0;                    // answered without running the procedure
  std::function<void(Call&)> after;  // has run before the reply leaves

  static Fault Status(int status) { return {status, {}}; }
  static Fault Reject(uint16_t reason);
  static Fault Deliver(Delivery delivery);
  static Fault Delay(std::chrono::milliseconds delay) { return Deliver({.delay = delay}); }
  static Fault Drop() { return Deliver({.cut = 0}); }  // the call takes effect, nobody is told

  // Changes the reply's message and bulk data: change(Reply&, Payload&).
  template <class Reply, class Change>
  static Fault Alter(Change change) {
    return {0, [change](Call& call) {
              Reply reply;
              reply.ParsePartialFromString(call.reply.message);
              change(reply, call.reply.data);
              call.reply.message = reply.SerializePartialAsString();
            }};
  }
};

class ScriptedPeer {
 public:
  struct Options {
    std::string ip = "127.0.0.1";
    uint16_t port = 0;           // 0 takes a free one
    std::string serverKey = {};  // makes it a server of a secure cluster; opens its tickets
  };
  using Procedure = std::function<void(Call&)>;

  ScriptedPeer() : ScriptedPeer(Options()) {}
  explicit ScriptedPeer(Options options);
  ~ScriptedPeer();

  const std::string& ip() const { return options_.ip; }
  uint16_t port() const { return options_.port; }

  // Serves a procedure: int function(const Request&, Reply&, Call&). Its result becomes the
  // `status` of replies that have one.
  template <class Request, class Reply, class Function>
  void on(int program, int procedure, Function function) {
    Serve(program, procedure, [function](Call& call) {
      Request request;
      Reply reply;
      if (!request.ParseFromString(call.request.message)) call.status = EINVAL;
      if (call.status == 0) call.status = function(request, reply, call);
      if constexpr (requires { reply.set_status(0); }) reply.set_status(call.status);
      call.reply.message = reply.SerializePartialAsString();
    });
  }
  void Serve(int program, int procedure, Procedure function);

  // Lets `fault` happen to `times` calls of the procedure after the next `skip` ones.
  void Inject(int program, int procedure, Fault fault, int times = 1, int skip = 0);

  // How often the procedure was called, and its last requests (of the peer's last few thousand).
  uint64_t calls(int program, int procedure) const;
  template <class Request>
  std::vector<Request> requests(int program, int procedure) const {
    std::vector<Request> requests;
    for (const std::string& message : Messages(program, procedure)) {
      requests.emplace_back().ParsePartialFromString(message);
    }
    return requests;
  }
  int connections() const { return connectionCount_; }  // accepted so far

  // As if the process had died: the port refuses, every connection closes. A peer that was stopped
  // listens on the same port again after Start.
  void Stop();
  void Start();
  void CloseConnections();

 private:
  struct Connection;
  struct Script {
    Fault fault;
    int skip;
    int times;
  };
  struct Entry {
    std::shared_ptr<const Procedure> function;
    uint64_t calls = 0;
    std::list<Script> scripts;
  };

  void Accept(int listener);
  bool Admit(Connection* connection, const Frame& request);
  std::string SessionKey(const FrameHeader& client);
  void Run(Connection* connection);
  void Run(Call* call);
  std::vector<std::string> Messages(int program, int procedure) const;

  Options options_;
  int holder_ = -1;  // keeps the port while nobody listens
  std::atomic<int> listener_{-1};
  std::thread acceptor_;
  std::atomic<int> connectionCount_{0};

  mutable std::mutex callsMutex_;  // guards entries_ and log_
  std::map<std::pair<int, int>, Entry> entries_;
  std::deque<std::pair<std::pair<int, int>, std::string>> log_;

  std::mutex connectionsMutex_;  // guards what follows
  std::list<std::unique_ptr<Connection>> connections_;
  std::map<std::pair<uint64_t, int>, std::string> sessionKeys_;  // by the client's id and port
};

}  // namespace kivo::fs::standin
