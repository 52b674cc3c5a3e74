// Gives a socket whole pages of bulk data without copying them, through a pipe.
//
// The socket then reads the caller's very pages until the peer has them. So only requests are
// spliced, whose buffers stay until their reply, and never to this host, whose sockets pass the
// pages on to the reader. Belongs to the module's thread.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <span>

#include "fs/common/net/ipaddr.h"
#include "fs/common/unique_fd.h"

namespace kivo::fs {

class SplicePipe {
 public:
  static constexpr size_t kPageSize = 4096;
  static constexpr size_t kLeast = 256 << 10;  // shorter runs are cheaper to copy
  static constexpr size_t kCapacity = 1 << 20;

  static inline std::atomic<bool> alsoToThisHost = false;  // for tests

  // Until then, and after any failure, it is off.
  void TurnOn(const IpAddr& peer, int instance);
  bool on() const { return doVmSplice_; }
  // Whether the socket was ever given pages.
  bool used() const { return used_; }

  // Moves the first bytes of `pages` to the socket and returns how many; the next call is to begin
  // with those that follow. 0 when the socket is full, or when the pipe has turned itself off: then
  // the pages go by an ordinary write.
  size_t ConnWriteViaSplice(int socket, std::span<const iovec> pages);

  // Before the socket is closed: what it has not sent yet must not leave later.
  void Abandon(int socket);

 private:
  [[nodiscard]] int CreatePipes();
  void ClosePipes();

  bool doVmSplice_ = false;
  bool used_ = false;
  size_t held_ = 0;  // bytes that the pipe has taken and the socket has not
  UniqueFd readEnd_, writeEnd_;
  IpAddr peer_;
  int instance_ = 0;
};

// Cuts a buffer of more than a page into what precedes its whole pages, those, and what follows
// them. Returns the number of vectors, three at most.
int SplitVec(void* base, size_t len, iovec* vec);

}  // namespace kivo::fs
