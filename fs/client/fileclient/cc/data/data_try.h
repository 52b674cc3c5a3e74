// The steps that the tries of reads and of writes share.
#pragma once

#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/memory/iov.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

// Sends one. `isLocal`: the server reaches the request's pages in shared memory. If it may do so
// still when the try has ended, the options' loan tells, and Shmem::Lend keeps them from others.
template <class Request, class Response>
Task<int> SendTry(Op& op, const FsTry& attempt, bool isLocal, Request* request, Response* response,
                  const RpcCallOptions& options, Here here = Here::current()) {
  request->set_isremote(!isLocal);
  if (isLocal) request->set_shmsegid(shmem.GetShmid());
  const uint16_t procedure = attempt.procedure | (isLocal ? kRpcNeverTimesOut : 0);
  return Send(op, attempt.binding, FileServerProgramId, procedure, request, response, options,
              here);
}

// Of a part of `bytes` that begins at `inBlock` of its block.
inline uint32_t ChecksumOf(IOVHandler* bytes, size_t from, size_t size, size_t inBlock) {
  uint32_t crc = 0;
  bytes->ForEachPiece(from, size, [&](const void* piece, size_t n) {
    crc ^= XorCrc32::Compute(piece, n, inBlock);
    inBlock += n;
    return true;
  });
  return crc;
}

}  // namespace kivo::fs
