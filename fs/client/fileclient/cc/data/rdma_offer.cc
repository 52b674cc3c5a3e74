#include "fs/client/fileclient/cc/data/rdma_offer.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rdma_helper.h"

namespace kivo::fs {
namespace {

// What a server answers that can't begin a transfer, or whose transfer has failed. If the status
// has another cause, the try by TCP meets it again.
bool IsOfNoTransfer(int status) {
  return status == ENOSYS || status == EOPNOTSUPP || status == ESTALE || status == EFAULT;
}
bool MayBeOfFailedTransfer(int status) {
  constexpr int kStatuses[] = {EAGAIN, EPERM, EINVAL, ENOMEM, EIO};
  return std::ranges::count(kStatuses, status) != 0;
}

}  // namespace

bool RdmaOffer::IsPossible(KivClient& client, const FsTry& attempt) const {
  const auto isReady = g_RdmaHelper->IsRdmaReadyFunc;
  if (!isReady || rdmaAttempted_ || attempt.numTries != 0) return false;
  if (!client.supportRdmaTransport_) {
    if (retryRdmaRequestTimer != 0) return false;
    client.supportRdmaTransport_ = true;
  }
  return isReady(attempt.binding);
}

uint64_t RdmaOffer::Make() {
  rdmaAttempted_ = true;
  return reinterpret_cast<uintptr_t>(shmem.GetShmBase());
}

Task<int> RdmaOffer::End(Op& op, const FsTry& attempt, FsReply* reply) {
  const int status = PositiveCode(reply->status);
  const bool isWrite = attempt.procedure == FileWriteMCProc;
  // Part of what a read's failed transfer has sent may come later than the answer.
  if (reply->err != 0 || (MayBeOfFailedTransfer(status) && !isWrite)) {
    (void)co_await op.Park([&] { attempt.binding->RefreshRdmaConnections(&Driver::Wake, &op); });
  }
  if (status == ENOSYS && isWrite) op.client().SetSupportRdmaTransport(false);
  reply->isRepeated = IsOfNoTransfer(status) || MayBeOfFailedTransfer(status);
  co_return 0;
}

}  // namespace kivo::fs
