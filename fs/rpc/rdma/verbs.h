// The functions of rdma-core, which is loaded at run time, and the transport's log.
//
//   if (_rdma_listen(id, 3)) RDMA_TRACE(Err, "rdma_listen(0x%llx): %d", Hex(id), errno);
//
// ibv_post_send, ibv_post_recv, ibv_poll_cq and ibv_req_notify_cq are inline and need no loading.
#pragma once

#include <infiniband/verbs.h>
#include <rdma/rdma_cma.h>

#include <atomic>
#include <cstdint>
#include <memory>

#include "fs/common/trace/trace.h"

// clang-format off
#define KIVO_RDMA_FUNCTIONS(F)                                                                     \
  F(ibv_reg_mr) F(ibv_dereg_mr) F(ibv_get_device_list) F(ibv_create_comp_channel)                  \
  F(ibv_destroy_comp_channel) F(ibv_create_cq) F(ibv_query_device) F(rdma_create_id)               \
  F(rdma_destroy_id) F(rdma_bind_addr) F(rdma_listen) F(rdma_resolve_addr) F(rdma_resolve_route)   \
  F(rdma_connect) F(rdma_disconnect) F(rdma_accept) F(rdma_reject) F(rdma_create_qp)               \
  F(rdma_destroy_qp) F(rdma_get_cm_event) F(rdma_ack_cm_event) F(rdma_create_event_channel)        \
  F(rdma_get_dst_port) F(ibv_create_qp) F(ibv_free_device_list) F(ibv_alloc_pd) F(ibv_dealloc_pd)  \
  F(ibv_destroy_cq) F(ibv_get_cq_event) F(ibv_ack_cq_events) F(rdma_destroy_event_channel)
// clang-format on

namespace kivo::fs {

#define KIVO_RDMA_POINTER(name) inline decltype(&::name) _##name = nullptr;
KIVO_RDMA_FUNCTIONS(KIVO_RDMA_POINTER)
#undef KIVO_RDMA_POINTER

// Sets all the pointers above. False when the libraries or one of the functions is missing.
bool LoadRdmaLibraries();

// Owns an object of the libraries: Verbs<ibv_mr> is a registration. An id that may have events
// goes by RdmaServer::RdmaDestroyId instead.
struct VerbsDeleter {
  void operator()(ibv_mr* mr) const { _ibv_dereg_mr(mr); }
  void operator()(ibv_pd* pd) const { _ibv_dealloc_pd(pd); }
  void operator()(ibv_cq* cq) const { _ibv_destroy_cq(cq); }
  void operator()(ibv_comp_channel* channel) const { _ibv_destroy_comp_channel(channel); }
  void operator()(ibv_device** list) const { _ibv_free_device_list(list); }
  void operator()(rdma_cm_id* id) const { _rdma_destroy_id(id); }
  void operator()(rdma_event_channel* channel) const { _rdma_destroy_event_channel(channel); }
};
template <class T>
using Verbs = std::unique_ptr<T, VerbsDeleter>;

// Whether all these bytes lie in the registration, which may be null.
inline bool Covers(const ibv_mr* mr, const void* start, size_t length) {
  if (!mr) return false;
  const size_t offset = reinterpret_cast<uintptr_t>(start) - reinterpret_cast<uintptr_t>(mr->addr);
  return offset <= mr->length && length <= mr->length - offset;
}

// The two ends of an id, in host order. An address that is not IPv4 reads as 0.
struct RdmaAddress {
  uint32_t ip;
  uint16_t port;
};
RdmaAddress LocalAddressOf(const rdma_cm_id* id);
RdmaAddress PeerAddressOf(const rdma_cm_id* id);
sockaddr_in SocketAddressOf(RdmaAddress address);

// With the first, lines up to the level go to standard error, and none to the trace facility.
inline std::atomic<bool> g_UseStdErrForTrace = false;
inline std::atomic<int> g_TraceLevel = 0;

inline bool RdmaTraces(TraceLevel level) {
  return g_UseStdErrForTrace.load(std::memory_order_relaxed)
             ? static_cast<int>(level) <= g_TraceLevel.load(std::memory_order_relaxed)
             : trace::Enabled(Module::RDMA, level);
}
[[gnu::format(printf, 2, 3), gnu::cold]] void RdmaPrint(int line, const char* format, ...);

// For "%llx".
inline unsigned long long Hex(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }
inline unsigned long long Hex(uint64_t number) { return number; }

}  // namespace kivo::fs

// The level is Err, Info or Debug.
#define RDMA_TRACE(level, ...)                                                \
  do {                                                                        \
    if (::kivo::fs::RdmaTraces(::kivo::fs::TraceLevel::level)) [[unlikely]] { \
      if (::kivo::fs::g_UseStdErrForTrace) {                                  \
        ::kivo::fs::RdmaPrint(__LINE__, __VA_ARGS__);                         \
      } else {                                                                \
        KTRACE(RDMA, level, __VA_ARGS__);                                     \
      }                                                                       \
    }                                                                         \
  } while (false)

// For "%u.%u.%u.%u".
#define RDMA_IP(ip) (ip) >> 24, (ip) >> 16 & 255, (ip) >> 8 & 255, (ip) & 255
