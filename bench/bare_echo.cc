#include "bench/bare_echo.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <cstdlib>
#include <semaphore>
#include <thread>
#include <vector>

#include "fs/common/unique_fd.h"

namespace kivo::fs::bench {
namespace {

constexpr uint32_t kSmall = 48;  // bytes of a request, and of a small reply

struct Request {
  uint32_t replySize = kSmall;
  char rest[kSmall - 4] = {};
};

void Check(bool good) {
  if (!good) abort();
}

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
    Check(count > 0);
    bytes += count;
    size -= count;
  }
}

void Watch(int epoll, int fd) {
  epoll_event event{.events = EPOLLIN, .data = {.fd = fd}};
  Check(epoll_ctl(epoll, EPOLL_CTL_ADD, fd, &event) == 0);
}

// One thread, which answers all requests that one read brings with one write.
void Serve(int listener) {
  static char payload[1 << 20];
  int epoll = epoll_create1(0);
  Watch(epoll, listener);
  std::vector<std::vector<char>> unread(1024);  // by socket
  std::vector<char> replies;
  epoll_event events[64];
  for (;;) {
    int ready = epoll_wait(epoll, events, 64, -1);
    for (int i = 0; i < ready; i++) {
      int socket = events[i].data.fd;
      if (socket == listener) {
        int peer = accept(listener, nullptr, nullptr);
        int on = 1;
        setsockopt(peer, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        Watch(epoll, peer);
        continue;
      }
      char bytes[64 << 10];
      ssize_t count = read(socket, bytes, sizeof bytes);
      if (count <= 0) {
        close(socket);
        unread[socket].clear();
        continue;
      }
      std::vector<char>& in = unread[socket];
      in.insert(in.end(), bytes, bytes + count);
      size_t used = 0;
      replies.clear();
      for (; in.size() - used >= sizeof(Request); used += sizeof(Request)) {
        uint32_t size = reinterpret_cast<Request*>(&in[used])->replySize;
        if (size == kSmall) {
          replies.insert(replies.end(), &in[used], &in[used] + kSmall);
        } else {
          WriteAll(socket, payload, size);
        }
      }
      in.erase(in.begin(), in.begin() + used);
      if (!replies.empty()) WriteAll(socket, replies.data(), replies.size());
    }
  }
}

sockaddr_in ServerAddress() {
  static sockaddr_in address = [] {
    int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in bound = {};
    bound.sin_family = AF_INET;
    bound.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof bound;
    auto* generic = reinterpret_cast<sockaddr*>(&bound);
    Check(bind(listener, generic, length) == 0 && listen(listener, 1000) == 0);
    Check(getsockname(listener, generic, &length) == 0);
    std::thread(Serve, listener).detach();
    return bound;
  }();
  return address;
}

UniqueFd Connect() {
  UniqueFd socket(::socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = ServerAddress();
  Check(connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
  int on = 1;
  setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return socket;
}

uint64_t PingPong(const std::atomic<bool>& stop, uint32_t replySize) {
  UniqueFd socket = Connect();
  std::vector<char> reply(replySize);
  Request request{replySize};
  uint64_t calls = 0;
  for (; !stop; calls++) {
    WriteAll(socket.get(), reinterpret_cast<char*>(&request), sizeof request);
    ReadAll(socket.get(), reply.data(), reply.size());
  }
  return calls;
}

}  // namespace

uint64_t BareHandOff(const std::atomic<bool>& stop) {
  UniqueFd socket = Connect(), epoll(epoll_create1(0)), posted(eventfd(0, 0));
  Watch(epoll.get(), socket.get());
  Watch(epoll.get(), posted.get());
  std::atomic<bool> over = false;
  std::binary_semaphore done(0);
  std::jthread io([&] {
    Request request;
    char reply[kSmall];
    while (!over) {
      epoll_event event;
      if (epoll_wait(epoll.get(), &event, 1, -1) != 1) continue;
      if (event.data.fd == posted.get()) {
        eventfd_t count;
        eventfd_read(posted.get(), &count);
        WriteAll(socket.get(), reinterpret_cast<char*>(&request), sizeof request);
      } else {
        ReadAll(socket.get(), reply, sizeof reply);
        done.release();
      }
    }
  });
  uint64_t calls = 0;
  for (; !stop; calls++) {
    eventfd_write(posted.get(), 1);
    done.acquire();
  }
  over = true;
  eventfd_write(posted.get(), 1);
  return calls;
}

uint64_t BareCallers(const std::atomic<bool>& stop, int callers) {
  std::atomic<uint64_t> calls = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; i++) {
    threads.emplace_back([&] { calls += PingPong(stop, kSmall); });
  }
  threads.clear();
  return calls;
}

uint64_t BarePipeline(const std::atomic<bool>& stop, int inFlight) {
  UniqueFd socket = Connect();
  std::vector<Request> requests(inFlight);
  std::vector<char> replies(inFlight * kSmall);
  auto send = [&](size_t count) {
    WriteAll(socket.get(), reinterpret_cast<char*>(requests.data()), count * sizeof(Request));
  };
  send(inFlight);
  uint64_t bytes = 0;
  while (!stop) {
    ssize_t count = read(socket.get(), replies.data(), replies.size());
    Check(count > 0);
    send((bytes % kSmall + count) / kSmall);
    bytes += count;
  }
  return bytes / kSmall;
}

uint64_t BareBulk(const std::atomic<bool>& stop, uint32_t replySize) {
  return PingPong(stop, replySize);
}

}  // namespace kivo::fs::bench
