// The LZF format: literal runs and back references, without a header or an end mark.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kivo::fs {

// Where a sequence of three bytes was last seen.
using LzfTable = uint16_t[8192];

// Returns the length of the result, 0 when it does not fit into `room`.
size_t LzfCompress(const uint8_t* in, size_t length, uint8_t* out, size_t room, LzfTable& table);

// Returns the bytes produced, 0 for a corrupt stream. A token that does not fit into `room` ends
// the stream.
size_t LzfDecompress(const uint8_t* in, size_t length, uint8_t* out, size_t room);

}  // namespace kivo::fs
