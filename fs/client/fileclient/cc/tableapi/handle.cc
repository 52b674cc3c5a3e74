#include "fs/client/fileclient/cc/tableapi/handle.h"

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/common/trace/gtrace.h"

namespace kivo::fs {

int Refuse(RefusalList refusals) {
  if (IsForkedChild()) return ENOTCONN;
  for (const Refusal& refusal : refusals) {
    if (!refusal.applies) continue;
    KTRACE(LibHdfsApi, Err, refusal.text, "");  // as an argument it would be cut short
    return EINVAL;
  }
  return 0;
}

void FlushTraceOutput() { GT.load()->GetMyGT()->FlushOutput(); }

}  // namespace kivo::fs
