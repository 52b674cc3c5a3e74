// How a test steers and watches the simulated verbs library of its process. Any thread may call.
//
// Another process is steered by its environment: KIVO_VERBS_FAIL=name:nth[:times] is a FailCall,
// and with KIVO_VERBS_NO_DEVICE set the machine has no device.
//
// What would crash, hang or leak with a real device (a completion queue that overruns, an id
// destroyed before its queue pair) aborts the process with a message.
#pragma once

#include <ostream>

namespace kivo::testing {

struct VerbsCounts {
  int ids = 0, queuePairs = 0, completionQueues = 0, registrations = 0, domains = 0, channels = 0;
  bool operator==(const VerbsCounts&) const = default;

  friend std::ostream& operator<<(std::ostream& out, const VerbsCounts& c) {
    return out << c.ids << " ids, " << c.queuePairs << " queue pairs, " << c.completionQueues
               << " completion queues, " << c.registrations << " registrations, " << c.domains
               << " domains, " << c.channels << " channels";
  }
};

class VerbsControls {
 public:
  // From now on the nth call of `name` (1 is the next) fails with ENOMEM, and so do the following
  // ones, `times` in all; 0 times ends it. "*" stands for all names together. A name is a function
  // that makes, starts or posts something, or one of these, which fail later, as a network does:
  //   "address", "route"         ADDR_ERROR, ROUTE_ERROR
  //   "unreachable", "connect"   UNREACHABLE, CONNECT_ERROR
  //   "transfer"                 a work request ends with IBV_WC_RETRY_EXC_ERR
  virtual void FailCall(const char* name, int nth, int times = 1) = 0;
  virtual int FailedCalls() = 0;  // since the last FailCall

  // While held, what this process posts to send queues stays there.
  virtual void HoldTransfers(bool hold) = 0;
  virtual int HeldTransfers() = 0;

  // This process's queue pairs fail, and both ends of each connection get DISCONNECTED.
  virtual void BreakConnections() = 0;

  virtual VerbsCounts Live() = 0;

 protected:
  ~VerbsControls() = default;
};

}  // namespace kivo::testing
