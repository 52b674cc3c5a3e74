/*
 * Opens the RDMA libraries at run time, fills the function pointers through which the transport
 * calls them, converts addresses between network and host order, and writes log lines to standard
 * error. LoadRdmaLibraries has to succeed before any of the pointers is used, because they start
 * out null. The address functions and RdmaPrint do not depend on it.
 */
#include "fs/rpc/rdma/verbs.h"

#include <arpa/inet.h>
#include <dlfcn.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "fs/common/trace/standard_error.h"
#include "fs/queues/dispatch.h"

namespace kivo::fs {
namespace {

constexpr const char* kivo_rdmalibs[] = {"libibverbs.so", "librdmacm.so", "libibverbs.so.1",
                                         "librdmacm.so.1"};

template <class Function>
bool Bind(const char* name, Function** pointer) {
  *pointer = reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
  if (const char* error = dlerror()) PrintError("%s", error);
  return *pointer != nullptr;
}

RdmaAddress AddressOf(const sockaddr_in& address) {
  return {address.sin_family == AF_INET ? ntohl(address.sin_addr.s_addr) : 0,
          ntohs(address.sin_port)};
}

}  // namespace

bool LoadRdmaLibraries() {
  int opened = 0;  // and never closed
  for (const char* name : kivo_rdmalibs) opened += dlopen(name, RTLD_LAZY | RTLD_GLOBAL) != nullptr;
  // Clears the error of a name that did not open, which the first Bind would otherwise print as
  // its own.
  dlerror();
#define KIVO_RDMA_BIND(name) &&Bind(#name, &_##name)
  // The macro chains the calls with &&, so the first missing function ends the binding and leaves
  // the later pointers null.
  return opened >= 2 KIVO_RDMA_FUNCTIONS(KIVO_RDMA_BIND);
#undef KIVO_RDMA_BIND
}

RdmaAddress LocalAddressOf(const rdma_cm_id* id) { return AddressOf(id->route.addr.src_sin); }
RdmaAddress PeerAddressOf(const rdma_cm_id* id) { return AddressOf(id->route.addr.dst_sin); }

sockaddr_in SocketAddressOf(RdmaAddress address) {
  sockaddr_in socket = {};
  socket.sin_family = AF_INET;
  socket.sin_port = htons(address.port);
  socket.sin_addr.s_addr = htonl(address.ip);
  return socket;
}

void RdmaPrint(int line, const char* format, ...) {
  const int saved = errno;
  char text[1024];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  timeval now;
  GlobalDispatch::CurrentTimeMillis(&now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char whole[sizeof text + 64];
  // Microseconds are cut to four digits: 123456 prints as 1234. The 64 spare bytes hold the prefix
  // and newline, so a full text still fits.
  const int length = snprintf(whole, sizeof whole, "%04u-%02u-%02u %02u:%02u:%02u,%04lu :%4u %s\n",
                              local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour,
                              local.tm_min, local.tm_sec, now.tv_usec / 100, line, text);
  WriteLog(stderr, {whole, static_cast<size_t>(length)});
  errno = saved;
}

}  // namespace kivo::fs
