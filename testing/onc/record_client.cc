/*
 * Composes ONC calls as bytes and exchanges them over a blocking TCP socket, each behind a mark of
 * four bytes that holds its length. The NFS calls are built on OncCallBytes, and Call puts Record,
 * Send and Receive together. Receive has Fill collect bytes in in_, where whatever follows the
 * record waits for the next Receive. Replies are handed out in the order of the stream, without a
 * look at their xid.
 */
#include "testing/onc/record_client.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>

#include "testing/frame_socket.h"
#include "testing/onc/xdr.h"

namespace kivo::fs::standin {

std::string OncCallBytes(uint32_t xid, uint32_t program, uint32_t version, uint32_t procedure,
                         std::string_view arguments) {
  // Ten words, 40 bytes: xid, 0 for a call, RPC version 2, the three numbers, then credentials and
  // verifier, both of flavor 0 and length 0.
  return XdrWriter()
      .Words({xid, 0, 2, program, version, procedure, 0, 0, 0, 0})
      .bytes.append(arguments);
}

std::string NfsNull(uint32_t xid) { return OncCallBytes(xid, 100003, 3, 0); }

std::string NfsRead(uint32_t xid, uint64_t offset, uint32_t count) {
  return OncCallBytes(xid, 100003, 3, 6,
                      XdrWriter().Opaque("file").Hyper(offset).Word(count).bytes);
}

std::string NfsWrite(uint32_t xid, uint64_t offset, std::string_view data) {
  return OncCallBytes(
      xid, 100003, 3, 7,
      XdrWriter().Opaque("file").Hyper(offset).Word(data.size()).Word(2).Opaque(data).bytes);
}

std::string Record(std::string_view call) {
  // The top bit marks the last fragment, so a call of 40 bytes gets the mark 0x80000028.
  return XdrWriter().Word(0x80000000 | call.size()).bytes.append(call);
}

RecordClient::RecordClient(uint16_t port, const std::string& fromIp)
    : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_storage from, to;
  // Port 0 lets the system choose one. The size serves both addresses, so fromIp has to be IPv4
  // like the socket.
  const unsigned size = SocketAddress(fromIp, 0, &from);
  SocketAddress("127.0.0.1", port, &to);
  const int on = 1;
  setsockopt(fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  if (bind(fd(), reinterpret_cast<sockaddr*>(&from), size) ||
      connect(fd(), reinterpret_cast<sockaddr*>(&to), size)) {
    perror("connect");
    abort();
  }
}

int RecordClient::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    // MSG_NOSIGNAL turns a closed connection into EPIPE, where SIGPIPE would end the test program.
    const ssize_t sent = send(fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent < 0) return errno == EPIPE ? ECONNRESET : errno;
    bytes.remove_prefix(sent);
  }
  return 0;
}

// Makes in_ hold at least `size` bytes. It may read more, and what came before an error stays in
// in_.
int RecordClient::Fill(size_t size) {
  char bytes[64 << 10];
  while (in_.size() < size) {
    const ssize_t got = recv(fd(), bytes, sizeof bytes, 0);
    if (got <= 0) return got < 0 ? errno : ECONNRESET;
    in_.append(bytes, got);
  }
  return 0;
}

// Nothing leaves in_ until the whole record is there, so after an error the mark is still in
// front.
int RecordClient::Receive(std::string* reply) {
  if (int err = Fill(4)) return err;
  const size_t size = XdrReader{in_}.Word() & 0x7fffffff;
  if (int err = Fill(4 + size)) return err;
  reply->assign(in_, 4, size);
  in_.erase(0, 4 + size);
  return 0;
}

int RecordClient::Call(std::string_view call, std::string* reply) {
  const int err = Send(Record(call));
  return err ? err : Receive(reply);
}

void RecordClient::Vanish() {
  // Lingering for zero seconds makes the close send a reset instead of an orderly end.
  const linger atOnce = {1, 0};
  setsockopt(fd(), SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
  socket_.Reset();
}

}  // namespace kivo::fs::standin
