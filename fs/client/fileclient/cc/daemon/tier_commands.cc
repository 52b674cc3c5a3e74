// A daemon has a file offloaded or recalled, and asks how that goes.
#include <algorithm>
#include <string_view>

#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"

using namespace kivo::fs;

// The file is opened before the word is looked up, so a bad fid or a directory is reported even if
// the command is unknown as well.
extern "C" KIVO_EXPORT int tierop_ll(hdfsFS fs, FuseFid* fid, const char* file, const char* cmd) {
  static constexpr struct Command {
    std::string_view word;
    diva::FileTierOp op;
  } kCommands[] = {{"offload", diva::FILE_OFFLOAD},
                   {"recall", diva::FILE_RECALL},
                   {"tierjobabort", diva::FILE_ABORT},
                   {"tierjobstatus", diva::FILE_TIEROP_STATUS}};
  const Call call(fs, kCode, {fs, fid, file, cmd});
  if (!call) return call.refusal();
  InodeRef inode;
  if (int err = call.client().Open(ToFid(fid), &inode, /*failIfNotRegular=*/true))
    return call.Result(err);
  // The word must match in full and in case: "offload" is found, "Offload" gives EINVAL.
  const Command* command = std::ranges::find(kCommands, cmd, &Command::word);
  if (command == std::end(kCommands)) {
    KTRACE(LibHdfsApiSupport, Err, "unsuported command %s for file %s", cmd, file);
    return call.Result(EINVAL);
  }
  TierResult result;
  const int status = call.client().TierOp(file, inode.get(), command->op, {}, &result);
  // An error in the result goes before the status. Otherwise the status of the transfer is turned
  // into an errno, so a nonzero answer may tell how a job stands.
  return call.Result(result.error != 0 ? result.error
                                       : KivClient::DivaTransferStatusToErrno(status));
}

// Blocks and answers by its return value; the callback is never called.
extern "C" KIVO_EXPORT int tierop_async_ll(hdfsFS fs, FuseFid* fid, const char* file,
                                           const char* cmd, FuseCreds*, CallbackFunc, void*,
                                           void*) {
  return tierop_ll(fs, fid, file, cmd);
}
