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

// What a server answers that makes no transfers, or whose transfer failed. If the status has
// another cause, the try by TCP meets it again.
bool MayBeOfTransfer(int status) {
  constexpr int kStatuses[] = {ENOSYS, EOPNOTSUPP, EAGAIN, ESTALE, EFAULT,
                               EPERM,  EINVAL,     ENOMEM, EIO};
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

uint64_t RdmaOffer::Make(const RpcBinding& server) {
  rdmaAttempted_ = true;
  closures_ = server.rdmaEndPoint()->closures;
  return reinterpret_cast<uintptr_t>(shmem.GetShmBase());
}

Task<int> RdmaOffer::End(Op& op, const FsTry& attempt, FsReply* reply) {
  const int status = PositiveCode(reply->status);
  // Part of what a read's failed transfer has sent may come later than the answer. If it failed
  // because all connections were closed, nothing comes, and others use the new ones.
  const bool isRead = attempt.procedure == FileReadMCProc || attempt.procedure == FileReadProc;
  const bool mayFollow = isRead && (status == EAGAIN || status == EIO) &&
                         closures_ == attempt.binding->rdmaEndPoint()->closures;
  if (reply->err != 0 || mayFollow) {
    (void)co_await op.Park([&] { attempt.binding->RefreshRdmaConnections(&Driver::Wake, &op); });
  }
  if (status == ENOSYS && attempt.procedure == FileWriteMCProc) {
    op.client().SetSupportRdmaTransport(false);
  }
  reply->isRepeated = MayBeOfTransfer(status);
  co_return 0;
}

}  // namespace kivo::fs
