/*
 * Gathers the bytes of a request as a list of vectors, some in pages of its own and some in the
 * caller's memory, and describes rows by length and checksum. An encoder must be attached to the
 * buffer before EncodeRow, since its output comes back through AddBytes. The checksum covers the
 * bytes added last, so a row is finished before the next begins.
 */
#include "fs/client/fileclient/cc/putbuffer/encode.h"

#include "fs/client/fileclient/cc/base/page_pool.h"
#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/memory/arena.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

constexpr size_t kPageSize = 8192;
constexpr size_t kSentInPlaceFrom = 1024;  // below, a vector of its own costs more than the copy

}  // namespace

void IovBuffer::AddVector(void* bytes, size_t length) {
  // Counts what is sent in place as well, so that differences of bytesCopied_ are row lengths.
  bytesCopied_ += length;
  if (!sendIov_.empty() &&
      static_cast<byte_t*>(sendIov_.back().iov_base) + sendIov_.back().iov_len == bytes) {
    // Bytes that begin where the last vector ends extend it, so small pieces in one page share a
    // vector.
    sendIov_.back().iov_len += length;
  } else {
    sendIov_.push_back({bytes, length});
  }
}

void IovBuffer::AddBytes(const void* bytes, size_t length) {
  for (const auto* next = static_cast<const byte_t*>(bytes); length > 0;) {
    if (room_ == 0) {
      free_ = AllocOnePage();
      room_ = kPageSize;
      pages_.push_back({free_, room_});
    }
    // With 30 bytes left in the page, 100 become 30 here and 70 in a new one.
    const size_t piece = std::min(length, room_);
    memcpy(free_, next, piece);
    AddVector(free_, piece);
    free_ += piece;
    room_ -= piece;
    next += piece;
    length -= piece;
  }
}

void IovBuffer::Reset() {
  FreeRegIov(pages_);
  pages_.clear();
  sendIov_.clear();
  // free_ is stale from here on; without room, AddBytes takes a page before it writes.
  room_ = 0;
  bytesCopied_ = 0;
}

uint32_t IovBuffer::ComputeCRC(uint64_t length) const {
  uint32_t crc = 0;
  for (auto vector = sendIov_.rbegin(); length > 0; ++vector) {
    const size_t piece = std::min<uint64_t>(length, vector->iov_len);
    length -= piece;
    const byte_t* end = static_cast<const byte_t*>(vector->iov_base) + vector->iov_len;
    // The last argument counts the bytes before the piece. Of 25 bytes in vectors of 10 and 20,
    // the 20 go in with 5 before them, then the last 5 of the 10 with 0.
    crc ^= XorCrc32::Compute(end - piece, piece, length);
  }
  return crc;
}

void IovBuffer::Attach(RowColEncoder* encoder, bool isJson, Arena* arena) {
  const auto print = [](void* self, const char* bytes, size_t length) {
    static_cast<IovBuffer*>(self)->AddBytes(bytes, length);
  };
  encoder->Init(print, this, 0, false, isJson, false, arena);
}

int IovBuffer::EncodeRow(ApiCommonPut* put, StringRef key, RowColEncoder* encoder, bool isJson,
                         CompressedRow* crow) {
  const uint64_t start = bytesCopied_;
  if (const StringRef uuid = put->getTableUuid(); !uuid.empty()) crow->add_uuids()->assign(uuid);
  AddBytes(key.data(), key.size());
  crow->set_compressedkeylength(key.size());
  if (int err =
          ParseRowNoReleaseRef(put, crow, nullptr, encoder, bytesCopied_, &bytesCopied_, isJson)) {
    return err;
  }
  const uint64_t length = bytesCopied_ - start;
  if (length >= INT32_MAX) return E2BIG;
  crow->set_payloadlength(length);
  crow->set_crc(ComputeCRC(length));
  return 0;
}

void IovBuffer::AddEncodedRow(const ARow& row, CompressedRow* crow) {
  *crow = *row.crow;
  for (const iovec& vector : std::span(row.putVec, row.numPutVec)) {
    if (vector.iov_len >= kSentInPlaceFrom) {
      // The row's memory has to stay until the request is sent.
      AddVector(vector.iov_base, vector.iov_len);
    } else {
      AddBytes(vector.iov_base, vector.iov_len);
    }
  }
  // A checksum of 0 counts as not given. payloadlength has to match the vectors just added.
  if (crow->crc() == 0) crow->set_crc(ComputeCRC(crow->payloadlength()));
}

int IovBuffer::PrepareCompressedRowWithCond(StringRef key, StringRef serializedFilterMsg,
                                            std::span<ApiCommonPut*> puts,
                                            UpdateAndGetRequest_RowWithCondition* crowWithCond,
                                            bool isJson) {
  if (puts.empty()) return EINVAL;
  // Stable, so puts with the same key keep the order they came in.
  std::ranges::stable_sort(puts, {}, [](ApiCommonPut* put) { return put->getKey(); });
  int64_t total = serializedFilterMsg.size();
  for (size_t i = 0; i < puts.size(); ++i) {
    if (!puts[i]->hasNothingToSend()) total += RowSizeEstimate(*puts[i]);
    // Checked on estimates before anything is encoded, so a refusal leaves the buffer as it was.
    if (total < INT32_MAX) continue;
    KTRACE(Client, Err, "Skipping a large row for key = %s, size = %ld, limit = %d, iter=%zu",
           PrintableKey(key).c_str(), total, INT32_MAX, i);
    return E2BIG;
  }

  Arena arena;
  RowColEncoder encoder;
  Attach(&encoder, isJson, &arena);
  for (ApiCommonPut* put : puts) {
    if (put->hasNothingToSend()) continue;
    if (int err = EncodeRow(put, put->getKey(), &encoder, isJson, crowWithCond->add_mutations())) {
      // Drops all that the buffer holds, not just the failed row.
      Reset();
      return err;
    }
  }
  AddBytes(serializedFilterMsg.data(), serializedFilterMsg.size());
  crowWithCond->set_filtermsglength(serializedFilterMsg.size());
  return 0;
}

}  // namespace kivo::fs
