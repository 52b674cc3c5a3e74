/*
 * Measures loopback TCP round trips without an RPC library: a detached epoll thread echoes request
 * frames, and the client functions connect to it and count replies. The server starts with the
 * first call of EchoServerPort, which Connect makes, so clients need no set-up. Serve reads what a
 * socket has, Answer cuts it into whole frames and WriteReply builds each answer, while a partial
 * frame waits in Input for the next read. Both sides know the frame layout by fixed offsets alone,
 * so Request, kPrefix and the offsets in WriteReply and Answer have to change together.
 */
#include "bench/bare_echo.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <semaphore.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/uio.h>

#include <cstring>
#include <thread>
#include <vector>

#include "bench/compare.h"
#include "fs/common/unique_fd.h"

namespace kivo::fs::bench {
namespace {

// A blocking write may take only part of the bytes, so this goes on until all are out. Size 0
// makes no system call, which lets Answer and BarePipeline pass empty batches.
void WriteAll(int socket, const char* bytes, size_t size) {
  while (size) {
    ssize_t count = write(socket, bytes, size);
    Check(count > 0);
    bytes += count;
    size -= count;
  }
}

void ReadAll(int socket, char* bytes, size_t size) {
  while (size) {
    ssize_t count = read(socket, bytes, size);
    // End of stream counts as failure too: a reply cut short aborts the process.
    Check(count > 0);
    bytes += count;
    size -= count;
  }
}

void Watch(int epoll, int fd) {
  epoll_event event{.events = EPOLLIN, .data = {.fd = fd}};
  Check(epoll_ctl(epoll, EPOLL_CTL_ADD, fd, &event) == 0);
}

// Frames of the plain layout: length, sizes and check bytes, header, message.
constexpr size_t kPrefix = 11;

uint32_t SizeOf(const char* frame) {
  uint32_t total;
  memcpy(&total, frame, 4);
  // The length field does not count its own 4 bytes: a field of 29 means a frame of 33. The caller
  // must have those 4 bytes already.
  return 4 + ntohl(total);
}

// Writes the reply to a request and returns its size. The header is that of the request but for the
// bit that marks one, which stands behind version, epoch, procedure, sequence and call id.
size_t WriteReply(const char* request, uint32_t dataSize, char* reply) {
  auto skipNumber = [](const char* at) {
    while (*at++ & 0x80) {
    }
    return at;
  };
  const char* header = request + kPrefix;
  // header + 13 is the sequence's value, behind its tag. In the frame of Request the sequence ends
  // at 14, the tag of the call id is skipped, and `at` becomes header + 16, the tag of the request
  // mark. The mark itself is the next byte, reply[28].
  const char* at = skipNumber(skipNumber(header + 13) + 1);  // behind the call id
  const size_t headerSize =
      static_cast<uint8_t>(request[4]) << 8 | static_cast<uint8_t>(request[5]);
  memcpy(reply + kPrefix, header, headerSize);
  reply[kPrefix + (at - header) + 1] = 0;  // no request
  char* const end = reply + kPrefix + headerSize;
  const size_t messageSize = static_cast<uint8_t>(request[6]);
  char check = 0;
  for (const char* byte = reply + kPrefix; byte < end; byte++) check ^= *byte;
  // The message is taken from the request's end, so that anything between header and message stays
  // out of the reply.
  memcpy(end, request + SizeOf(request) - messageSize, messageSize);
  const size_t size = kPrefix + headerSize + messageSize;
  // The length also announces data that the caller sends afterwards: 29 for a plain reply to
  // Request, 29 + 1048576 for a bulk one.
  const uint32_t total = htonl(size - 4 + dataSize);
  memcpy(reply, &total, 4);
  memcpy(reply + 4, request + 4, kPrefix - 4);
  // The check byte is the XOR of the header after the mark was cleared. It must be set after the
  // copy above, which brings the request's own check bytes.
  reply[9] = check;
  return size;
}

// What has been read of a connection and not been answered.
struct Input {
  std::vector<char> bytes;
  size_t used = 0;
};

// Both static buffers belong to the one server thread. A reply without its data is no longer than
// its request, so `replies` needs no more room than the 512 KiB of an Input.
void Answer(int socket, Input* in) {
  static char payload[kBulkSize];
  static std::vector<char> replies(512 << 10);
  size_t done = 0, size = 0;
  while (in->used - done >= 4) {
    const char* request = &in->bytes[done];
    if (SizeOf(request) > in->used - done) break;
    done += SizeOf(request);
    const bool bulk = request[kPrefix + 8] == kBulkProcedure;
    size += WriteReply(request, bulk ? kBulkSize : 0, &replies[size]);
    if (!bulk) continue;
    // Replies batched so far leave together with the header of this bulk reply, since its payload
    // must follow directly. The exchange starts a new batch at 0.
    WriteAll(socket, replies.data(), std::exchange(size, 0));
    WriteAll(socket, payload, sizeof payload);
  }
  WriteAll(socket, replies.data(), size);
  // Moves a partial frame to the front, where the next read appends to it. The ranges may overlap,
  // hence memmove.
  memmove(&in->bytes[0], &in->bytes[done], in->used - done);
  in->used -= done;
}

void Serve(int listener) {
  int epoll = epoll_create1(0);
  Watch(epoll, listener);
  // The descriptor is the index, and at() throws for one of 1024 or more.
  std::vector<Input> inputs(1024);  // by socket
  epoll_event events[64];
  for (;;) {
    int ready = epoll_wait(epoll, events, 64, -1);
    for (int i = 0; i < ready; i++) {
      int socket = events[i].data.fd;
      if (socket == listener) {
        int peer = accept(listener, nullptr, nullptr);
        int on = 1;
        // Without this, small replies could wait for the acknowledgement of earlier ones.
        setsockopt(peer, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        Watch(epoll, peer);
        inputs.at(peer).bytes.resize(512 << 10);
        continue;
      }
      Input& in = inputs.at(socket);
      ssize_t count = read(socket, &in.bytes[in.used], in.bytes.size() - in.used);
      if (count > 0) {
        in.used += count;
        Answer(socket, &in);
      } else {
        close(socket);
        // The kernel gives the descriptor to a later connection, which must not find old bytes
        // here.
        in.used = 0;
      }
    }
  }
}

UniqueFd Connect() {
  UniqueFd socket(::socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(EchoServerPort());
  Check(connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
  int on = 1;
  setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return socket;
}

// A request with no more than what its reply repeats, so that both have the same size.
struct Request {
  // 11 bytes of prefix, 20 of header and 2 of message, the last being the literal's own
  // terminating zero. The length field is therefore 29.
  char bytes[33] =
      "\0\0\0\x1d\0\x14\2\0\0\0\0"        // sizes
      "\x08\1\x15\5\0\0\0\x1d\1\0\x28\0"  // version, epoch, procedure
      "\x20\1\x28\7\x30\1\x60\0\x08";     // sequence, call, request, connection; message

  // Byte 19 is header + 8, where Answer looks for the procedure. Only the low byte is set, so
  // procedures must stay below 256.
  explicit Request(uint16_t procedure = 1) { bytes[19] = static_cast<char>(procedure); }
};

uint64_t PingPong(const std::atomic<bool>& stop, const Request& request, size_t dataSize) {
  UniqueFd socket = Connect();
  std::vector<char> reply(sizeof request + dataSize);
  uint64_t calls = 0;
  for (; !stop; calls++) {
    WriteAll(socket.get(), request.bytes, sizeof request);
    ReadAll(socket.get(), reply.data(), reply.size());
  }
  return calls;
}

}  // namespace

uint16_t EchoServerPort() {
  // Runs once, on the first call. The port stays 0 for the kernel to choose, and getsockname tells
  // which it is. As the socket listens before the thread starts, a client can connect at once.
  static uint16_t port = [] {
    int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in bound = {};
    bound.sin_family = AF_INET;
    bound.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof bound;
    auto* generic = reinterpret_cast<sockaddr*>(&bound);
    Check(bind(listener, generic, length) == 0 && listen(listener, 1000) == 0);
    Check(getsockname(listener, generic, &length) == 0);
    std::thread(Serve, listener).detach();
    return ntohs(bound.sin_port);
  }();
  return port;
}

uint64_t BareHandOff(const std::atomic<bool>& stop) {
  UniqueFd socket = Connect(), epoll(epoll_create1(0)), posted(eventfd(0, 0));
  Watch(epoll.get(), socket.get());
  Watch(epoll.get(), posted.get());
  std::atomic<bool> over = false;
  sem_t done;
  sem_init(&done, 0, 0);
  // Declared after all that it uses, so that its destructor joins the thread before the sockets
  // and the semaphore go.
  std::jthread io([&] {
    Request request;
    char reply[sizeof request];
    while (!over) {
      epoll_event event;
      if (epoll_wait(epoll.get(), &event, 1, -1) != 1) continue;
      if (event.data.fd == posted.get()) {
        eventfd_t count;
        // Resets the counter, or epoll would report the event again at once.
        eventfd_read(posted.get(), &count);
        WriteAll(socket.get(), request.bytes, sizeof request);
      } else {
        ReadAll(socket.get(), reply, sizeof reply);
        sem_post(&done);
      }
    }
  });
  uint64_t calls = 0;
  for (; !stop; calls++) {
    eventfd_write(posted.get(), 1);
    sem_wait(&done);
  }
  over = true;
  // Wakes the thread out of epoll_wait to see `over`, which must be set first. It may send one
  // more request, which is not counted.
  eventfd_write(posted.get(), 1);
  return calls;
}

uint64_t BareCallers(const std::atomic<bool>& stop, int callers) {
  std::atomic<uint64_t> calls = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; i++) {
    threads.emplace_back([&] { calls += PingPong(stop, Request(), 0); });
  }
  // Joins the threads, each of which adds its count only at its end.
  threads.clear();
  return calls;
}

uint64_t BarePipeline(const std::atomic<bool>& stop, int inFlight) {
  UniqueFd socket = Connect();
  std::vector<Request> requests(inFlight);
  std::vector<char> replies(inFlight * sizeof(Request));
  auto send = [&](size_t count) {
    WriteAll(socket.get(), requests[0].bytes, count * sizeof(Request));
  };
  send(inFlight);
  uint64_t bytes = 0;
  while (!stop) {
    ssize_t count = read(socket.get(), replies.data(), replies.size());
    Check(count > 0);
    // Sends as many requests as replies were completed, counting the part of a reply left from
    // before. With 33-byte replies, a read of 50 bytes completes 1 and leaves 17; a further 49
    // make 66 and complete 2.
    send((bytes % sizeof(Request) + count) / sizeof(Request));
    bytes += count;
  }
  return bytes / sizeof(Request);
}

uint64_t BareBulk(const std::atomic<bool>& stop) {
  return PingPong(stop, Request(kBulkProcedure), kBulkSize);
}

}  // namespace kivo::fs::bench
