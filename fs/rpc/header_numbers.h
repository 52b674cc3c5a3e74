// Writing and reading the headers of frames in less time than the generated code of RpcHeader,
// which takes a fifth of all that a small call takes.
#pragma once

#include <google/protobuf/io/coded_stream.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace kivo::fs {

class RpcHeader;

// Writes them as RpcHeader would, for code that adds each field once, in its order there.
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

// Reads the headers that come on one connection. Only what is before a peer's addresses changes
// from frame to frame, so the rest is parsed once.
class HeaderReader {
 public:
  HeaderReader();
  ~HeaderReader();

  // Into header(). False if the bytes are damaged.
  bool Read(std::span<const uint8_t> bytes);

  const RpcHeader& header() const { return *header_; }

 private:
  std::unique_ptr<RpcHeader> header_;
  std::string rest_;  // of the last header, if it was an ordinary one
  bool ordinary_ = false;
};

}  // namespace kivo::fs
