#include "fs/rpc/splice_pipe.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/memory/iov.h"
#include "fs/common/trace/stats.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {

void SplicePipe::TurnOn(const IpAddr& peer, int instance) {
  doVmSplice_ = true;
  peer_ = peer;
  instance_ = instance;
}

int SplicePipe::CreatePipes() {
  if (readEnd_) return 0;
  int ends[2];
  if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) {
    RPC_LOG("INFO:Unable to open pipes for vmsplice err = %d %s", errno, peer_.toString().c_str());
    return -1;
  }
  readEnd_.Reset(ends[0]);
  writeEnd_.Reset(ends[1]);
  if (fcntl(readEnd_.get(), F_SETPIPE_SZ, static_cast<int>(kCapacity)) >= 0) return 0;
  RPC_LOG("INFO:Unable to set F_SETPIPE_SZ  vmsplice %d err = %d %s", readEnd_.get(), errno,
          peer_.toString().c_str());
  return -1;
}

// For good. What it holds is still in the caller's buffers.
void SplicePipe::ClosePipes() {
  doVmSplice_ = false;
  held_ = 0;
  readEnd_.Reset();
  writeEnd_.Reset();
}

size_t SplicePipe::ConnWriteViaSplice(int socket, std::span<const iovec> pages) {
  if (CreatePipes() != 0) return ClosePipes(), 0;
  if (held_ == 0) {
    // It takes as much as it has room for.
    const ssize_t taken =
        vmsplice(writeEnd_.get(), pages.data(), std::min<size_t>(pages.size(), IOV_MAX),
                 SPLICE_F_GIFT | SPLICE_F_NONBLOCK);
    if (taken <= 0) {
      RPC_TRACE(3, "INFO:Error in vmsplicing the data %d  %zu %zu %s", errno, pages.size(),
                SizeOf(pages), peer_.toString().c_str());
      return ClosePipes(), 0;
    }
    held_ = taken;
  }
  // The library's threads block the SIGPIPE of a socket that the peer has closed.
  const ssize_t moved =
      splice(readEnd_.get(), nullptr, socket, nullptr, held_, SPLICE_F_MOVE | SPLICE_F_NONBLOCK);
  if (moved < 0 && errno == EAGAIN) return 0;
  if (moved <= 0) {
    RPC_TRACE(3, "INFO:Error in splice %d %d %p %zd %s", errno, readEnd_.get(), pages.data(), moved,
              peer_.toString().c_str());
    return ClosePipes(), 0;
  }
  used_ = true;
  held_ -= moved;
  StatsOf(instance_).rpc.splicedBytes += moved;
  return moved;
}

void SplicePipe::Abandon(int socket) {
  const linger atOnce = {.l_onoff = 1, .l_linger = 0};
  if (used_) setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
  ClosePipes();
}

int SplitVec(void* base, size_t len, iovec* vec) {
  constexpr size_t kPage = SplicePipe::kPageSize;
  if (len <= kPage) return vec[0] = {base, len}, 1;
  char* const start = static_cast<char*>(base);
  const size_t head = -reinterpret_cast<uintptr_t>(base) % kPage;
  const size_t tail = (len - head) % kPage;
  int count = 0;
  if (head != 0) vec[count++] = {start, head};
  vec[count++] = {start + head, len - head - tail};
  if (tail != 0) vec[count++] = {start + len - tail, tail};
  return count;
}

}  // namespace kivo::fs
