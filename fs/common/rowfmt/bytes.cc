/*
 * Appends to the two known printer targets and handles the reads that ByteReader's inline code
 * leaves to it.
 */
#include "fs/common/rowfmt/bytes.h"

#include <string>

namespace kivo::fs {

void WriteContextPrinter(void* arg, const char* data, size_t len) {
  static_cast<WriteContext*>(arg)->Append(data, len);
}

void StringPrinter(void* arg, const char* data, size_t len) {
  static_cast<std::string*>(arg)->append(data, len);
}

uint8_t ByteReader::RunOut(int code) {
  // Set only for a first failure: Fail empties the reader, so later reads run out too.
  if (!error_) ranOut_ = true;
  Fail(code);
  return 0;
}

uint64_t ByteReader::TakeNearEnd(uint32_t n) {
  uint64_t number = 0;
  return ReadBytes(&number, n) ? RunOut() : number;
}

}  // namespace kivo::fs
