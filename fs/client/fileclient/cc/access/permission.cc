// What a user may do with a file is for its server to say, each time.
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {

// *accessBitsOut is written on success alone; after an error it keeps what the caller had in it.
Task<int> ops::GetUserPermission(Op& op, Fid fid, int accessBitsIn, int* accessBitsOut) {
  PermissionRequest request;
  PermissionResponse response;
  fid.Put(request.mutable_fid());
  request.set_access(accessBitsIn);
  if (int err = AddCreds(op, request.mutable_creds(), "GetUserPerm: AddCreds err", fid))
    co_return err;
  const FsCall call{PermissionProc, "GetUserPermission", fid};
  // Adds the requested bits to the description of the call, which would otherwise lack them.
  const auto describe = [&] {
    return DescribeFsCall(call) + " accesbitsin " + std::to_string(accessBitsIn);
  };
  if (int err = co_await CallFileServer(op, call, &request, &response, describe)) {
    KTRACE(Client, Err, "PermissionProc failed, error %s(%d), Fid %s", STRERROR(err), err,
           fid.Text().c_str());
    co_return err;
  }
  *accessBitsOut = static_cast<int>(response.access());
  co_return 0;
}

Task<int> ops::hasAccess(Op& op, Fid fid, int accessBits) {
  int granted = 0;
  if (int err = co_await GetUserPermission(op, fid, accessBits, &granted)) co_return err;
  // The server may grant a part of what was asked. With reading and modifying asked and reading
  // granted the values differ, so the answer is EACCES.
  co_return granted == accessBits ? 0 : EACCES;
}

}  // namespace kivo::fs
