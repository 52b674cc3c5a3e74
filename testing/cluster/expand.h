// The decoders of compressed blocks, written apart from the library's.
#pragma once

#include <string_view>

namespace kivo::fs::standin {

// Expands a block of compression type 0 to 3 to the `full` bytes it must hold.
[[nodiscard]] bool Expand(int type, std::string_view packed, char* page, size_t full = 8192);

}  // namespace kivo::fs::standin
