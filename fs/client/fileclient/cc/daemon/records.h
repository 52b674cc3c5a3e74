// What the operations of a daemon share: it turns the client's records into the daemon's.
#pragma once

#include "fs/client/fileclient/cc/daemon/call.h"

namespace kivo::fs {

// The attributes of a file, with the size that it has here if it is open.
Task<int> LookUpAttr(Op& op, Fid fid, KivClntFileAttr* attr);

// Converts what is known of a file, after asking for it if nothing is. Does nothing without `out`.
Task<int> Describe(Op& op, Fid fid, KivClntFileAttr* known, FuseFileAttr* out);

// Has a new file or directory get the chunk size that is configured, if one is.
void AskForChunkSize(int* mask, uint64_t* chunkSize);

}  // namespace kivo::fs
