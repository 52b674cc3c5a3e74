// One block of a sorted table:
//
//   entries    varints of the key's bytes shared with the one before, of its other bytes and of
//              the value's; then those other bytes and the value
//   restarts   32 bits each: where entries 0, 5, 10 ... begin. These share nothing.
//   count      32 bits: of the restarts
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/server/common/fixediovwriter.h"

namespace kivo::fs {

// Where a block lies.
class BlockHandle {
 public:
  static constexpr size_t kEncodedSize = 8;

  uint32_t offset() const { return offset_; }
  uint32_t size() const { return size_; }
  void set_offset(uint32_t offset) { offset_ = offset; }
  void set_size(uint32_t size) { size_ = size; }

  void EncodeTo(std::string* to) const;           // appends
  [[nodiscard]] int DecodeFrom(StringRef bytes);  // EINVAL for too few

 private:
  uint32_t offset_ = 0;
  uint32_t size_ = 0;
};

class LDBBlockBuilder {
 public:
  static constexpr int kRestartInterval = 5;

  // Begins a block behind what the writer holds.
  void InitBlockBuilder(FixedIOVWriter* fiov);
  // Keys ascend strictly.
  void Add(StringRef key, StringRef value);
  void Finish(BlockHandle* handle = nullptr);

  // Its length if it were finished now.
  uint32_t CurrentSizeEstimate() const { return Written() + 4 * restarts_.size() + 4; }
  bool IsEmpty() const { return numEntries_ == 0; }
  int numEntries() const { return numEntries_; }
  StringRef lastKey() const { return last_key_; }

 private:
  uint32_t Written() const { return fiov_->CurrentOffset() - curStartOff_; }

  FixedIOVWriter* fiov_ = nullptr;
  uint32_t curStartOff_ = 0;
  int numEntries_ = 0;
  std::string last_key_;
  std::vector<uint32_t> restarts_;
};

}  // namespace kivo::fs
