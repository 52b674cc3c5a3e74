// The numbers in a frame's header, which most headers have nothing besides. The generated code of
// RpcHeader takes a fifth of all that a small call takes.
#pragma once

#include <google/protobuf/io/coded_stream.h>

#include <cstdint>
#include <span>

namespace kivo::fs {

class RpcHeader;

// Writes them as RpcHeader would, for who adds each field once, in its order there.
class HeaderNumbers {
 public:
  void Add(int field, uint64_t value) {
    end_ = Out::WriteVarint64ToArray(value, Out::WriteTagToArray(field << 3, end_));
  }
  void AddFixed32(int field, uint32_t value) {
    end_ = Out::WriteLittleEndian32ToArray(value, Out::WriteTagToArray(field << 3 | 5, end_));
  }

  std::span<const uint8_t> bytes() const { return {bytes_, end_}; }

 private:
  using Out = google::protobuf::io::CodedOutputStream;

  uint8_t bytes_[256];  // room for all that RpcHeader has
  uint8_t* end_ = bytes_;
};

// False for a header that is damaged, or has more than common numbers: parse it in full then.
bool ParseHeaderNumbers(std::span<const uint8_t> bytes, RpcHeader* header);

}  // namespace kivo::fs
