#include "fs/client/fileclient/cc/table/reroute.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"

namespace kivo::fs {

int Reroute::Pause(int err) {
  // A closing client waits for nothing, but a tablet that has just split is still followed.
  if (table_->client().closeInProgress && ++triesWhileClosing_ >= MaxTries(false)) return err;
  pauses_ = std::min(pauses_ + 1, 10);
  delay_ = std::chrono::milliseconds(100) * pauses_;
  return 0;
}

Task<int> Reroute::Judge(Op& op, int err, const TabletEntry& asked, StringRef key) {
  delay_ = {};
  if (!Moved(err)) co_return err;
  table_->InvalidateTabletEntry(asked);
  if (err == ERANGE) co_return Pause(err);

  // Only the server can tell that there is no other: the cache may know the same fid by another
  // range, or have been given it again by a late answer.
  const TabletRef cached = table_->CachedTabletEntry(key);
  if (!cached || cached->fid == asked.fid) {
    const auto now = std::make_shared<TabletEntry>();
    if (int failed = co_await ops::LookupTabletRPC(op, *table_, key, now.get(), false)) {
      co_return failed;
    }
    table_->AddTabletEntry(now);
    if (now->fid == asked.fid) co_return ESTALE;
  }
  constexpr int kHopsAtOnce = 8;  // more are servers that disagree
  co_return ++hops_ > kHopsAtOnce ? Pause(err) : 0;
}

int Reroute::JudgeBusy() { return Pause(EAGAIN); }

int Reroute::Follow(int err, const TabletEntry& asked, StringRef key) {
  Op op(table_->client());
  if (int failed = op.Wait(Judge(op, err, asked, key))) return failed;
  return op.Wait(Delay(op, delay_));
}

}  // namespace kivo::fs
