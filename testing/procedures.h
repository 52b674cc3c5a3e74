// The procedures that a test's server answers: a few lines serve one, one more makes it
// misbehave, and what was asked can be looked up afterwards. Any thread may use it at any time.
#pragma once

#include <google/protobuf/message_lite.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <concepts>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "testing/frame.h"

namespace kivo::fs {
class CredentialsMsg;
}

namespace kivo::fs::standin {

// How a reply travels. Left alone it leaves at once and whole.
struct Delivery {
  bool silent = false;  // no reply at all
  std::chrono::milliseconds delay{0};
  size_t pieceSize = 0;            // the frame arrives in pieces of this many bytes
  std::optional<size_t> cut = {};  // after this many bytes the connection closes
  std::function<void(std::string* frame)> edit = {};  // the last word on the frame's bytes
};

struct Call;
class RdmaLink;

// What is left to do for a call whose reply waits.
struct Holding {
  std::chrono::steady_clock::time_point until;
  std::vector<std::function<void(Call&)>> steps;  // the procedure's own, then those of faults
  std::atomic<bool> released{false};
};

// A call while its procedure runs.
struct Call {
  Frame request;
  Frame reply;         // its header already answers the request
  int status = 0;      // when set beforehand, answered in place of the procedure's own work
  int server = 0;      // which of several servers was asked
  int connection = 0;  // counts the connections of that server
  int life = 0;        // counts how often that server was stopped
  Delivery delivery;
  std::shared_ptr<RdmaLink> rdma;  // to the caller's memory, if it has connected

  // Runs, on the connection's thread, if the reply may not have reached the caller in time: it was
  // delayed, spoiled or withheld, or it was among the last on a connection that ended.
  std::function<void()> ifLost;

  std::shared_ptr<Holding> holding;
  std::function<void()> wakeConnection;

  // Keeps the reply back while the connection serves its later calls. Once any thread has called
  // the result, or after `limit`, `finish` completes the reply on the connection's thread. A reply
  // that is held when its connection ends is never finished.
  std::function<void()> Hold(std::chrono::milliseconds limit, std::function<void(Call&)> finish);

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
  bool isLost = false;               // the procedure never runs

  // Shields the calls it is for from faults that are injected later.
  static Fault None() { return {}; }
  static Fault Status(int status) { return {status, {}}; }
  static Fault Reject(uint16_t reason);
  static Fault Deliver(Delivery delivery);
  static Fault Delay(std::chrono::milliseconds delay) { return Deliver({.delay = delay}); }
  static Fault Drop() { return Deliver({.cut = 0}); }      // the call takes effect, nobody is told
  static Fault Lose() { return {0, Drop().after, true}; }  // the connection closes before the work
  static Fault Ignore() { return {0, Deliver({.silent = true}).after, true}; }  // no answer either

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

class Procedures {
 public:
  using Procedure = std::function<void(Call&)>;

  // What is not served here is left to `others`, which several servers may share.
  explicit Procedures(Procedures* others = nullptr) : others_(others) {}
  virtual ~Procedures() = default;

  // Serves a procedure: int function(const Request&, Reply&, Call&). Its result becomes the
  // `status` of replies that have one.
  template <class Request, class Reply, class Function>
  void on(int program, int procedure, Function function) {
    Serve(program, procedure, [this, function](Call& call) {
      Request request;
      Reply reply;
      if (!request.ParseFromString(call.request.message)) call.status = EINVAL;
      Admit(request, &call);
      if (call.status == 0) call.status = function(request, reply, call);
      if constexpr (requires { reply.set_status(0); }) reply.set_status(call.status);
      call.reply.message = reply.SerializePartialAsString();
    });
  }
  void Serve(int program, int procedure, Procedure function);

  // Has the caller judged. Runs before the procedure, which is not run for one who is refused.
  template <class Request>
  void Admit(const Request& request, Call* call) {
    if constexpr (requires {
                    { request.creds() } -> std::same_as<const CredentialsMsg&>;
                  }) {
      const int err = Judge(*call, request.has_creds() ? &request.creds() : nullptr);
      if (call->status == 0) call->status = err;
    }
  }

  // Lets `fault` happen to `times` calls of the procedure after the next `skip` ones, or kAlways.
  // kAny stands for every program or procedure. Heal ends all faults.
  static constexpr int kAny = -1;
  static constexpr int kAlways = -1;
  void Inject(int program, int procedure, Fault fault, int times = 1, int skip = 0);
  // Lets it happen to one call in `oneIn`, until Heal. With the same seed it is the same calls of a
  // procedure each time, whatever else is called between them.
  void InjectAtRandom(int program, int procedure, Fault fault, int oneIn, uint64_t seed);
  void Heal();

  // How often the procedure was called, and its last requests (of the last few thousand of all).
  uint64_t calls(int program, int procedure) const;
  template <class Request>
  std::vector<Request> requests(int program, int procedure) const {
    std::vector<Request> requests;
    for (const std::string& message : Messages(program, procedure)) {
      requests.emplace_back().ParsePartialFromString(message);
    }
    return requests;
  }

  // Answers a call.
  void Run(Call* call);

 protected:
  // The status that refuses a request with these credentials, or without any. 0: it is served.
  virtual int Judge(const Call&, const CredentialsMsg*) { return 0; }

 private:
  struct Script {
    int program;
    int procedure;
    Fault fault;
    int times;
    int skip;
    int oneIn = 1;
    uint64_t seed = 0;
  };
  struct Entry {
    std::shared_ptr<const Procedure> function;
    uint64_t calls = 0;
  };

  std::vector<std::string> Messages(int program, int procedure) const;

  Procedures* const others_;
  mutable std::mutex mutex_;  // guards what follows
  std::map<std::pair<int, int>, Entry> entries_;
  std::list<Script> scripts_;
  std::deque<std::pair<std::pair<int, int>, std::string>> log_;
};

}  // namespace kivo::fs::standin
