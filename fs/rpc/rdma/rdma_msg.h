// The header in front of every ONC message on an RDMA connection (RPC over RDMA version 1, RFC
// 5666), and the choice of the way that a reply takes. Nothing here touches a device.
//
// As peers rely on: the version, type and position words of a call are not looked at.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>

namespace kivo::fs {

enum rdma_proc : uint32_t { RDMA_MSG = 0, RDMA_NOMSG = 1, RDMA_ERROR = 4 };
enum rpcrdma_errcode : uint32_t { RDMA_ERR_VERS = 1, RDMA_ERR_BADHEADER = 2 };

// The largest message, with its header.
inline constexpr size_t kMaxRdmaMessage = 4096;

// A header without chunks, or an error message. In network byte order.
struct rdma_msg {
  uint32_t rdma_xid, rdma_vers, rdma_credit, rdma_type;
  uint32_t rdma_body[3];
};

// Writes type and body of an error message.
void xdr_rdma_encode_error(rdma_msg* cmsg, rpcrdma_errcode err);

// A piece of the peer's registered memory.
struct xdr_rdma_segment {
  uint32_t handle, length;
  uint64_t offset;
};

// Segments where they lie in a received header. A chunk without any counts as absent.
struct RdmaChunk {
  xdr_rdma_segment operator[](size_t index) const;
  uint32_t position(size_t index) const;  // of an entry of the read list

  bool present = false;
  uint32_t count = 0;
  uint32_t stride = 0;
  const uint8_t* first = nullptr;
};

// Points into the bytes that it was decoded from.
struct CallHeader {
  uint32_t xid = 0, vers = 0, credit = 0, type = 0;
  RdmaChunk read_chunk, write_chunk, reply_chunk;
  uint32_t size = 0;  // the ONC message follows
};

// EBADMSG for lists that do not end within the bytes, and for a second write chunk. The four words
// are set then too, as far as they came.
[[nodiscard]] int DecodeCall(std::span<const uint8_t> received, CallHeader* header);

struct ReplyPlan {
  bool isWriteChunk = false, isReplyChunk = false;
  std::span<const iovec> written;  // goes into the client's memory,
  size_t writtenBytes = 0;
  RdmaChunk chunk;                 // into these segments; only the last may stay partly empty
  std::span<const iovec> inlined;  // goes behind the header
  uint32_t headerSize = sizeof(rdma_msg);
};

// The reply's first vector is its ONC header, the others are its data. The data goes into the
// call's write chunk; else all goes into its reply chunk; else all goes inline. EMSGSIZE when it is
// too much for that way.
[[nodiscard]] int PlanReply(const CallHeader& call, std::span<const iovec> reply, ReplyPlan* plan);

// These write a whole message and return its length. The reply's vectors may lie in `out`.
using RdmaMessage = std::span<uint8_t, kMaxRdmaMessage>;
size_t EncodeReply(const CallHeader& call, const ReplyPlan& plan, uint32_t credits,
                   RdmaMessage out);
// For a call that gets no reply. Its error word is 0, which is none of the codes.
size_t EncodeFailure(const CallHeader& call, uint32_t credits, RdmaMessage out);
size_t EncodeBadHeader(const CallHeader& call, uint32_t credits, RdmaMessage out);

}  // namespace kivo::fs
