/*
 * Decides which function answers a call and which injected fault befalls it. Run notes the call
 * and chooses both under the mutex, then works without it, so a procedure may itself inject faults
 * or ask for counts. Scripts are tried in the order of their injection, and the first that applies
 * is the only one used. The effect of a fault comes after the procedure, or after the last step of
 * a reply that is held.
 */
#include "testing/procedures.h"

#include <random>

namespace kivo::fs::standin {
namespace {

constexpr size_t kLogSize = 4096;
constexpr uint16_t kRejection = 1;  // the program of replies that say why a call was not served

// A random number that depends on these alone.
uint64_t Mix(uint64_t seed, std::pair<int, int> key, uint64_t call) {
  // The generator is new each time and only its first number is used, so no state is shared and
  // the order in which threads call does not matter.
  return std::mt19937_64(seed ^ call << 32 ^ key.first << 16 ^ key.second)();
}

}  // namespace

// Also clears what an earlier use of the same object left behind. The request, the numbers of
// server and connection, and wakeConnection stay.
void Call::Answer() {
  const FrameHeader& asked = request.header;
  reply = {};
  reply.header.epoch = asked.epoch;
  reply.header.program = asked.program;
  reply.header.procedure = asked.procedure;
  reply.header.sequence = asked.sequence;
  reply.header.callId = asked.callId;
  reply.header.connId = asked.connId;
  reply.header.doNotTimeout = asked.doNotTimeout;
  reply.header.capabilities = asked.capabilities != 0;
  status = 0;
  delivery = {};
  ifLost = {};
  holding = {};
  rdma = {};
}

std::function<void()> Call::Hold(std::chrono::milliseconds limit,
                                 std::function<void(Call&)> finish) {
  holding = std::make_shared<Holding>();
  holding->until = std::chrono::steady_clock::now() + limit;
  holding->steps.push_back(std::move(finish));
  // The weak pointer makes a late release harmless: once the held reply is gone, nothing is woken.
  // `released` is set before the wake, so that the connection's thread finds it set.
  return [weak = std::weak_ptr(holding), wake = wakeConnection] {
    if (const auto held = weak.lock()) {
      held->released = true;
      wake();
    }
  };
}

void Call::Reject(uint16_t reason) {
  reply.header.program = kRejection;
  reply.header.procedure = reason;
  reply.message.clear();
  reply.data.Clear();
  reply.key.clear();  // a refused caller may not have one
}

// The procedure never runs.
Fault Fault::Reject(uint16_t reason) {
  // The reason serves as status, too, which keeps procedures registered with `on` from calling
  // their function. Afterwards the rejection replaces the reply they made.
  return {reason, [reason](Call& call) { call.Reject(reason); }};
}

Fault Fault::Deliver(Delivery delivery) {
  return {0, [delivery](Call& call) { call.delivery = delivery; }};
}

void Procedures::Run(Call* call) {
  Fault fault;
  std::shared_ptr<const Procedure> function;
  {
    std::lock_guard lock(mutex_);
    const std::pair<int, int> key(call->request.header.program, call->request.header.procedure);
    // Logged and counted before any fault is chosen, so calls that get lost are included.
    log_.emplace_back(key, call->request.message);
    if (log_.size() > kLogSize) log_.pop_front();
    Entry& entry = entries_[key];
    ++entry.calls;
    function = entry.function;
    for (auto script = scripts_.begin(); script != scripts_.end(); ++script) {
      const bool meant = (script->program == kAny || script->program == key.first) &&
                         (script->procedure == kAny || script->procedure == key.second);
      // Only matching calls that get this far use up `skip`: with skip 2 and times 1, the third
      // one is struck. A call that an earlier script strikes does not count here.
      if (!meant || script->skip-- > 0) continue;
      if (script->oneIn > 1 && Mix(script->seed, key, entry.calls) % script->oneIn != 0) continue;
      // Copied first, because the next line may erase the script. kAlways is negative and is never
      // counted down.
      fault = script->fault;
      if (script->times > 0 && --script->times == 0) scripts_.erase(script);
      break;
    }
  }
  if (fault.status) call->status = fault.status;
  if (fault.isLost) {
    fault.after(*call);
    return;
  }
  // Runs on the shared pointer taken under the lock, so Serve may replace the function meanwhile.
  if (function) {
    (*function)(*call);
  } else if (others_) {
    // The other table counts the call again and applies its own faults, before the effect of the
    // fault chosen here.
    others_->Run(call);
  } else {
    call->Reject(2);
  }
  if (!fault.after) return;
  // A held reply is not complete yet, so the fault has to wait behind the step that finishes it.
  if (call->holding) {
    call->holding->steps.push_back(std::move(fault.after));
  } else {
    fault.after(*call);
  }
}

void Procedures::Serve(int program, int procedure, Procedure function) {
  std::lock_guard lock(mutex_);
  entries_[{program, procedure}].function = std::make_shared<Procedure>(std::move(function));
}

void Procedures::Inject(int program, int procedure, Fault fault, int times, int skip) {
  std::lock_guard lock(mutex_);
  scripts_.push_back({program, procedure, std::move(fault), times, skip});
}

void Procedures::InjectAtRandom(int program, int procedure, Fault fault, int oneIn, uint64_t seed) {
  std::lock_guard lock(mutex_);
  scripts_.push_back({program, procedure, std::move(fault), kAlways, 0, oneIn, seed});
}

void Procedures::Heal() {
  std::lock_guard lock(mutex_);
  scripts_.clear();
}

uint64_t Procedures::calls(int program, int procedure) const {
  std::lock_guard lock(mutex_);
  // A lookup with [] would add an entry for a procedure that was never called.
  const auto found = entries_.find({program, procedure});
  return found == entries_.end() ? 0 : found->second.calls;
}

std::vector<std::string> Procedures::Messages(int program, int procedure) const {
  std::vector<std::string> messages;
  std::lock_guard lock(mutex_);
  for (const auto& [key, message] : log_) {
    if (key == std::pair(program, procedure)) messages.push_back(message);
  }
  return messages;
}

}  // namespace kivo::fs::standin
