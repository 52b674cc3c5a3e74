// The compressed body of a document: a descriptor, then chunks that are packed one by one.
#pragma once

#include <string>
#include <string_view>

namespace kivo::fs::standin::rows {

std::string PackChunks(std::string_view body, int compressor, size_t chunkSize);

// False unless `packed` is exactly one descriptor and its chunks.
[[nodiscard]] bool UnpackChunks(std::string_view packed, std::string* body);

}  // namespace kivo::fs::standin::rows
