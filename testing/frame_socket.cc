/*
 * Moves frames over a blocking socket with as few system calls and copies as it can. Output
 * gathers in out_ and leaves through Flush; input is read ahead into in_, from which Receive takes
 * prefix and body, while bulk data goes into memory of its own. Fill flushes before it waits, so a
 * queued request is on its way before its reply is awaited.
 */
#include "testing/frame_socket.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace kivo::fs::standin {
namespace {

constexpr size_t kReadAhead = 16 << 10;
constexpr size_t kGather = 1 << 20;
// Linux takes at most 1024 pieces in one sendmsg and fails with EMSGSIZE for more.
constexpr size_t kMaxPieces = 1024;

}  // namespace

unsigned SocketAddress(const std::string& ip, uint16_t port, sockaddr_storage* address) {
  *address = {};
  auto* v4 = reinterpret_cast<sockaddr_in*>(address);
  auto* v6 = reinterpret_cast<sockaddr_in6*>(address);
  if (inet_pton(AF_INET6, ip.c_str(), &v6->sin6_addr) == 1) {
    v6->sin6_family = AF_INET6;
    v6->sin6_port = htons(port);
    return sizeof *v6;
  }
  *address = {};
  v4->sin_family = AF_INET;
  v4->sin_port = htons(port);
  inet_pton(AF_INET, ip.c_str(), &v4->sin_addr);
  return sizeof *v4;
}

FrameSocket::FrameSocket(int fd, Layout layout, FrameKeys keys)
    : fd_(fd), layout_(layout), keys_(std::move(keys)), in_(kReadAhead, '\0') {
  const int on = 1;
  // Frames are gathered in out_ already; the kernel holding back small segments would only add
  // delay.
  setsockopt(fd_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

FrameSocket::~FrameSocket() {
  if (fd_ >= 0) close(fd_);
}

// Reads until `size` bytes of input stand in one piece at begin_.
int FrameSocket::Fill(size_t size) {
  if (end_ - begin_ >= size) return 0;
  if (const int err = Flush()) return err;
  // Moving the unread bytes to the front makes room for `size` of them in one piece, which the
  // decoder needs.
  std::copy(&in_[begin_], &in_[end_], &in_[0]);
  end_ -= begin_;
  begin_ = 0;
  if (in_.size() < size) in_.resize(size);
  while (end_ < size) {
    // Asks for more than is needed: with 1 byte held and a prefix of 11 wanted, up to 16383 more.
    // A body above kReadAhead is read just to its end.
    const ssize_t got = recv(fd_, &in_[end_], std::max(size, kReadAhead) - end_, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return got < 0 ? errno : ECONNRESET;
    end_ += got;
  }
  return 0;
}

int FrameSocket::Receive(Frame* frame) {
  FramePrefix prefix;
  while (prefix.total == 0) {
    const size_t size = FramePrefix::Size(layout_);
    if (const int err = Fill(size)) return err;
    if (const int err = DecodePrefix(&in_[begin_], layout_, &prefix)) return err;
    begin_ += size;
  }
  if (const int err = Fill(prefix.bodySize())) return err;
  const int result = DecodeFrame(prefix, &in_[begin_], keys_, frame);
  // After EACCES the lengths still hold, so body and data are consumed and the stream stands at
  // the next frame. Other errors leave it inside this one.
  if (result != 0 && result != EACCES) return result;
  begin_ += prefix.bodySize();

  frame->data.Clear();
  if (prefix.dataSize == 0) return result;
  const std::shared_ptr<char[]> data(new char[prefix.dataSize]);
  size_t have = std::min<size_t>(prefix.dataSize, end_ - begin_);
  std::copy_n(&in_[begin_], have, data.get());
  begin_ += have;
  while (have < prefix.dataSize) {
    const ssize_t got = recv(fd_, &data[have], prefix.dataSize - have, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return got < 0 ? errno : ECONNRESET;
    have += got;
  }
  // The piece points at the first byte but shares ownership of the whole array, which is thus
  // freed as an array.
  frame->data.Add({data, data.get()}, prefix.dataSize);
  return result;
}

int FrameSocket::Queue(const Frame& frame) {
  out_.Add(EncodeFrame(frame, layout_));
  for (const auto& piece : frame.data.pieces()) out_.Add(piece.bytes, piece.size);
  return out_.size() < kGather ? 0 : Flush();
}

int FrameSocket::Send(const Frame& frame) {
  const int err = Queue(frame);
  return err ? err : Flush();
}

int FrameSocket::SendBytes(std::string_view bytes) {
  out_.Add(std::string(bytes));
  return Flush();
}

int FrameSocket::Flush() {
  std::vector<iovec> pieces;
  pieces.reserve(out_.pieces().size());
  for (const auto& piece : out_.pieces()) {
    char* const bytes = const_cast<char*>(piece.bytes.get());
    iovec* const last = pieces.empty() ? nullptr : &pieces.back();
    // Pieces that lie back to back in memory, such as neighbouring pages, become one entry.
    if (last && static_cast<char*>(last->iov_base) + last->iov_len == bytes) {
      last->iov_len += piece.size;
    } else {
      pieces.push_back({bytes, piece.size});
    }
  }
  int err = 0;
  for (size_t first = 0; err == 0 && first < pieces.size();) {
    msghdr message = {};
    message.msg_iov = &pieces[first];
    message.msg_iovlen = std::min(kMaxPieces, pieces.size() - first);
    ssize_t sent = sendmsg(fd_, &message, MSG_NOSIGNAL);
    if (sent < 0 && errno != EINTR) err = errno;
    // Steps over what went out whole. Of pieces of 100 and 50 bytes with 120 sent, the second goes
    // on at byte 20 with 30 left. After EINTR `sent` is -1, nothing moves and the same pieces are
    // sent again; the signed cast is what keeps -1 below a length.
    for (; first < pieces.size() && sent >= static_cast<ssize_t>(pieces[first].iov_len); ++first) {
      sent -= pieces[first].iov_len;
    }
    if (sent > 0) {
      pieces[first].iov_base = static_cast<char*>(pieces[first].iov_base) + sent;
      pieces[first].iov_len -= sent;
    }
  }
  // Emptied after a failure too, so a later Flush does not repeat bytes that may be out already.
  out_.Clear();
  return err;
}

}  // namespace kivo::fs::standin
