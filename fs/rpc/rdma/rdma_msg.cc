/*
 * Decodes the header of a received call, chooses how its reply travels, and encodes the reply or
 * an error message. DecodeCall leaves the chunks pointing into the received bytes, and PlanReply
 * copies those pointers into its plan, so the bytes must stay in place until EncodeReply is done.
 * EncodeReply relies on a plan for which PlanReply returned 0, as it checks no sizes itself. Words
 * are turned from network to host byte order when read and back when written.
 */
#include "fs/rpc/rdma/rdma_msg.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace kivo::fs {
namespace {

// An entry of the read list has two words before its segment: the one that announces it and its
// position.
constexpr uint32_t kSegmentSize = 16, kReadEntrySize = 8 + kSegmentSize;

// Copies the word because a place in a received message need not be aligned.
uint32_t WordAt(const uint8_t* place) {
  uint32_t word;
  memcpy(&word, place, sizeof word);
  return ntohl(word);
}

// Behind the end every word is 0.
class WordReader {
 public:
  explicit WordReader(std::span<const uint8_t> bytes) : rest_(bytes) {}

  bool ok() const { return ok_; }
  size_t left() const { return rest_.size(); }

  // A request beyond the end takes nothing and makes the reader fail for good, even if fewer bytes
  // would still fit. DecodeCall can thus read on and ask ok() once at the end.
  const uint8_t* Take(uint64_t size) {
    if (size > rest_.size()) ok_ = false;
    if (!ok_) return nullptr;
    const uint8_t* taken = rest_.data();
    rest_ = rest_.subspan(size);
    return taken;
  }
  uint32_t Word() {
    const uint8_t* word = Take(4);
    return word ? WordAt(word) : 0;
  }

 private:
  std::span<const uint8_t> rest_;
  bool ok_ = true;
};

RdmaChunk ReadList(WordReader& in) {
  RdmaChunk list = {.stride = kReadEntrySize};
  // A list that is cut off ends the loop too, since a failed reader yields 0 as the next word.
  while (in.Word() && in.Take(4)) {  // an entry, and its position
    const uint8_t* segment = in.Take(kSegmentSize);
    if (list.count++ == 0) list.first = segment;
  }
  list.present = list.count > 0;
  return list;
}

RdmaChunk CountedChunk(WordReader& in) {
  if (!in.Word()) return {};
  const uint32_t count = in.Word();
  // The product needs 64 bits: a count of 0x10000000 times 16 would be 0 in 32 bits and pass for
  // an empty chunk.
  return {true, count, kSegmentSize, in.Take(uint64_t{count} * kSegmentSize)};
}

size_t Bytes(std::span<const iovec> vectors) {
  size_t bytes = 0;
  for (const iovec& vector : vectors) bytes += vector.iov_len;
  return bytes;
}

struct WordWriter {
  void Words(std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) {
      word = htonl(word);
      memcpy(next, &word, sizeof word);
      next += sizeof word;
    }
  }
  // Tells the client how much each segment has got.
  void Chunk(const ReplyPlan& plan) {
    Words({1, plan.chunk.count});
    size_t left = plan.writtenBytes;
    for (uint32_t i = 0; i < plan.chunk.count; i++) {
      const xdr_rdma_segment segment = plan.chunk[i];
      // Segments fill up in order. With 1500 bytes written into two of 1000, the client is told
      // 1000 and 500.
      const uint32_t length = std::min<size_t>(segment.length, left);
      left -= length;
      Words({segment.handle, length, uint32_t(segment.offset >> 32), uint32_t(segment.offset)});
    }
  }

  uint8_t* next;
};

rdma_msg ErrorMessage(const CallHeader& call, uint32_t credits) {
  return {htonl(call.xid), htonl(call.vers), htonl(credits), htonl(RDMA_ERROR), {}};
}

}  // namespace

void xdr_rdma_encode_error(rdma_msg* cmsg, rpcrdma_errcode err) {
  cmsg->rdma_type = htonl(RDMA_ERROR);
  cmsg->rdma_body[0] = htonl(err);
  // The two words are the lowest and the highest version supported, both 1.
  if (err == RDMA_ERR_VERS) cmsg->rdma_body[1] = cmsg->rdma_body[2] = htonl(1);
}

// The index must be below count. The high half of the offset comes first, so the words 1 and 2
// make 0x100000002.
xdr_rdma_segment RdmaChunk::operator[](size_t index) const {
  const uint8_t* place = first + index * stride;
  return {WordAt(place), WordAt(place + 4), uint64_t{WordAt(place + 8)} << 32 | WordAt(place + 12)};
}

// Only entries of the read list have their position in the word before the segment.
uint32_t RdmaChunk::position(size_t index) const { return WordAt(first + index * stride - 4); }

int DecodeCall(std::span<const uint8_t> received, CallHeader* header) {
  WordReader in(received);
  *header = {};
  for (uint32_t* word : {&header->xid, &header->vers, &header->credit, &header->type})
    *word = in.Word();
  const RdmaChunk reads = ReadList(in);
  const RdmaChunk writes = CountedChunk(in);
  // A present write chunk must be followed by the 0 that ends the list. For an absent one,
  // CountedChunk has already taken that 0.
  if (writes.present && in.Word()) return EBADMSG;
  const RdmaChunk reply = CountedChunk(in);
  if (!in.ok()) return EBADMSG;
  // Set only after the whole header has proved to lie within the bytes, so that indexes below
  // count do too.
  header->read_chunk = reads;
  header->write_chunk = writes;
  header->reply_chunk = reply;
  header->size = received.size() - in.left();
  return 0;
}

int PlanReply(const CallHeader& call, std::span<const iovec> reply, ReplyPlan* plan) {
  *plan = {};
  // An empty reply has no first vector to leave out, and subspan(1) on it would be undefined.
  const std::span<const iovec> data = reply.subspan(std::min<size_t>(1, reply.size()));
  if (call.write_chunk.count > 0 && Bytes(data) > 0) {
    plan->isWriteChunk = true;
    plan->chunk = call.write_chunk;
    plan->written = data;
    plan->inlined = reply.first(1);
    // The 28 bytes of the bare header hold one 0 word for each of the three lists. A write chunk
    // adds its count and the word that ends its list; a reply chunk, below, adds only a count.
    plan->headerSize += 8;
  } else if (call.reply_chunk.count > 0 && Bytes(reply) > 0) {
    plan->isReplyChunk = true;
    plan->chunk = call.reply_chunk;
    plan->written = reply;
    plan->headerSize += 4;
  } else {
    plan->inlined = reply;
  }

  plan->writtenBytes = Bytes(plan->written);
  uint32_t used = 0;
  // Finds how many segments the data needs, counting empty ones on the way. Lengths 4096, 0, 4096
  // and 9 with 5000 bytes give three, and the fourth is dropped from the plan.
  for (size_t room = 0; room < plan->writtenBytes; room += plan->chunk[used++].length) {
    if (used == plan->chunk.count) return EMSGSIZE;
  }
  plan->chunk.count = used;
  plan->headerSize += used * kSegmentSize;
  // With the bare header, 4068 bytes still fit inline.
  return plan->headerSize + Bytes(plan->inlined) > kMaxRdmaMessage ? EMSGSIZE : 0;
}

size_t EncodeReply(const CallHeader& call, const ReplyPlan& plan, uint32_t credits,
                   RdmaMessage out) {
  // Built apart from `out`, where the pieces to be copied may lie at the very place of the header.
  uint8_t message[kMaxRdmaMessage];
  WordWriter writer = {message};
  writer.Words({call.xid, call.vers, credits, plan.isReplyChunk ? RDMA_NOMSG : RDMA_MSG, 0});
  if (plan.isWriteChunk) writer.Chunk(plan);
  // Ends the write list, whether or not a chunk was written.
  writer.Words({0});
  plan.isReplyChunk ? writer.Chunk(plan) : writer.Words({0});
  for (const iovec& piece : plan.inlined)
    writer.next = std::copy_n(static_cast<uint8_t*>(piece.iov_base), piece.iov_len, writer.next);
  std::copy(message, writer.next, out.data());
  return writer.next - message;
}

size_t EncodeFailure(const CallHeader& call, uint32_t credits, RdmaMessage out) {
  const rdma_msg message = ErrorMessage(call, credits);
  memcpy(out.data(), &message, sizeof message);
  return sizeof message;
}

size_t EncodeBadHeader(const CallHeader& call, uint32_t credits, RdmaMessage out) {
  constexpr size_t kSize = 20;  // ends with the code
  rdma_msg message = ErrorMessage(call, credits);
  xdr_rdma_encode_error(&message, RDMA_ERR_BADHEADER);
  memcpy(out.data(), &message, kSize);
  return kSize;
}

}  // namespace kivo::fs
