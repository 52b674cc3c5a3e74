#include "fs/server/db/ldb/block_builder.h"

#include <algorithm>
#include <cerrno>

#include "fs/server/common/coding.h"

namespace kivo::fs {

void BlockHandle::EncodeTo(std::string* to) const {
  PutFixed32(to, offset_);
  PutFixed32(to, size_);
}

int BlockHandle::DecodeFrom(StringRef bytes) {
  if (bytes.size() < kEncodedSize) return EINVAL;
  offset_ = DecodeFixed32(bytes.data());
  size_ = DecodeFixed32(bytes.data() + 4);
  return 0;
}

void LDBBlockBuilder::InitBlockBuilder(FixedIOVWriter* fiov) {
  fiov_ = fiov;
  curStartOff_ = fiov->CurrentOffset();
  numEntries_ = 0;
  last_key_.clear();
  restarts_.assign(1, 0);
}

void LDBBlockBuilder::Add(StringRef key, StringRef value) {
  size_t shared = 0;
  if (numEntries_ % kRestartInterval != 0) {
    shared = std::ranges::mismatch(key, last_key_).in1 - key.begin();
  } else if (numEntries_ > 0) {
    restarts_.push_back(Written());
  }
  char head[3 * kMaxVarint32];
  char* end = EncodeVarint32(head, shared);
  end = EncodeVarint32(end, key.size() - shared);
  end = EncodeVarint32(end, value.size());
  fiov_->CopyIn(head, end - head);
  fiov_->CopyIn(key.substr(shared));
  fiov_->CopyIn(value);
  last_key_.assign(key);
  ++numEntries_;
}

void LDBBlockBuilder::Finish(BlockHandle* handle) {
  fiov_->CopyIn(restarts_.data(), restarts_.size() * sizeof(uint32_t));
  PutFixed32(fiov_, restarts_.size());
  if (!handle) return;
  handle->set_offset(curStartOff_);
  handle->set_size(Written());
}

}  // namespace kivo::fs
