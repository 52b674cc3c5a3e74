// One connection of a peer: frames in and out of a blocking socket. Used by one thread.
#pragma once

#include "testing/frame.h"

struct sockaddr_storage;

namespace kivo::fs::standin {

// An address of this host, "127.0.0.1" or "::1", with its port. Returns the address's size.
unsigned SocketAddress(const std::string& ip, uint16_t port, sockaddr_storage* address);

class FrameSocket {
 public:
  // Owns the descriptor.
  FrameSocket(int fd, Layout layout, FrameKeys keys = {});
  ~FrameSocket();
  FrameSocket(const FrameSocket&) = delete;
  FrameSocket& operator=(const FrameSocket&) = delete;

  // Waits for the next frame, after sending what is queued. Returns ECONNRESET at the end of the
  // stream, the codec's errors for a frame that breaks the format. After EACCES the next frame can
  // still be read.
  [[nodiscard]] int Receive(Frame* frame);

  // Queue lets frames gather until Flush, the next wait, or until they are many.
  [[nodiscard]] int Queue(const Frame& frame);
  [[nodiscard]] int Flush();
  [[nodiscard]] int Send(const Frame& frame);
  [[nodiscard]] int SendBytes(std::string_view bytes);

  int fd() const { return fd_; }
  bool hasInput() const { return begin_ < end_; }
  Layout layout() const { return layout_; }

 private:
  int Fill(size_t size);

  const int fd_;
  const Layout layout_;
  const FrameKeys keys_;
  std::string in_;  // the unread input is in_[begin_, end_)
  size_t begin_ = 0;
  size_t end_ = 0;
  Payload out_;
};

}  // namespace kivo::fs::standin
