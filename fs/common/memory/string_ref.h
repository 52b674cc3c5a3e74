// Bytes that somebody else owns: a pointer and a length. Orders as unsigned bytes, a prefix
// before its extensions.
#pragma once

#include <cstdint>
#include <string_view>

namespace kivo::fs {

using StringRef = std::string_view;
using byte_t = uint8_t;

}  // namespace kivo::fs
