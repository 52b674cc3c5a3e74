// From puts to the bytes that follow a request: row after row, each its key and its families.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ApiCommonPut;
class Arena;
class CompressedRow;
class RowColEncoder;
class UpdateAndGetRequest_RowWithCondition;
struct ARow;

// Bytes gathered for one request, in pages of the pool. It grows as needed. For one thread at a
// time.
class IovBuffer {
 public:
  IovBuffer() = default;
  IovBuffer(const IovBuffer&) = delete;
  IovBuffer& operator=(const IovBuffer&) = delete;
  ~IovBuffer() { Reset(); }

  void AddBytes(const void* bytes, size_t length);
  // Gives the pages back.
  void Reset();

  std::span<const iovec> sendIov() const { return sendIov_; }
  uint64_t bytesCopied() const { return bytesCopied_; }

  // Lets an encoder write here.
  void Attach(RowColEncoder* encoder, bool isJson, Arena* arena = nullptr);
  // Appends the row of a put, by such an encoder, and describes it with its checksum. The put keeps
  // its reference.
  [[nodiscard]] int EncodeRow(ApiCommonPut* put, StringRef key, RowColEncoder* encoder, bool isJson,
                              CompressedRow* crow);
  // The same for a pre-encoded row. Its larger vectors are not copied, but sent from where they
  // are.
  void AddEncodedRow(const ARow& row, CompressedRow* crow);

  // The data of an update-and-get: the rows of the puts in the order of their keys, into which it
  // sorts them, then the filter. Puts that have nothing to send are left out. EINVAL without puts,
  // E2BIG for 2 GiB or more. `key` is for log lines.
  [[nodiscard]] int PrepareCompressedRowWithCond(StringRef key, StringRef serializedFilterMsg,
                                                 std::span<ApiCommonPut*> puts,
                                                 UpdateAndGetRequest_RowWithCondition* crowWithCond,
                                                 bool isJson);

 private:
  void AddVector(void* bytes, size_t length);
  // The checksum of the last so many bytes.
  uint32_t ComputeCRC(uint64_t length) const;

  std::vector<iovec> sendIov_;
  std::vector<iovec> pages_;
  byte_t* free_ = nullptr;  // the rest of the last page
  size_t room_ = 0;
  uint64_t bytesCopied_ = 0;
};

// What a JSON put has in the place of a family in which it deletes everything: an empty document
// that was deleted and updated at the time 1. The bytes stay for good.
StringRef jsondeleteCFBuf();

}  // namespace kivo::fs
