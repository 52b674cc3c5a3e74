// What each client looks after in the background.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// The threshold is published before the thread starts, because each cycle copies the shared value
// back into the process. A failed start is logged, and the client works on without a monitor.
void KivClient::StartMonitorThread() {
  if (debuglevel_t* control = GT.load()->debugShm()) {
    control->slowOpsTraceThreshold = slowOpsTraceThreshold.load();
  }
  const std::chrono::seconds cycle(ClientSettings().ticketRefreshInterval);
  if (int err = monitor_.Start("ClientMonitor", cycle, [this] { ClientMonitorThread(); })) {
    KTRACE(Client, Err, "StartMonitorThread : Monitor thread start failed %s (%d)", STRERROR(err),
           err);
  }
}

// One cycle.
void KivClient::ClientMonitorThread() {
  const StopsWith ends(&closeInProgress);
  direntCache_->ScanStaleEntries();
  // Counts down by one per cycle and stops at zero. A failed exchange reloads `left`, so a value
  // that another thread sets meanwhile is counted down rather than overwritten.
  for (int left = retryRdmaRequestTimer;
       left > 0 && !retryRdmaRequestTimer.compare_exchange_weak(left, left - 1);) {
  }
  if (securityEnabled_) {
    WatchTicket();
  } else {
    KTRACE(Client, Debug, "ClientMonitorThread: Security is Disabled");
  }
  if (const debuglevel_t* control = GT.load()->debugShm()) {
    // Read once, so that the value tested is the value taken over.
    const int threshold = control->slowOpsTraceThreshold;
    if (threshold != debuglevel_t::kNoRequest) slowOpsTraceThreshold = threshold;
  }
}

}  // namespace kivo::fs
