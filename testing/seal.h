// AES-256-GCM as peers of the library use it: 16 bytes of IV, the cipher text, 16 bytes of tag.
// Calls libcrypto by a handle of its own, past the library's forwarding functions.
#pragma once

#include <string>
#include <string_view>

namespace kivo::fs::standin {

inline constexpr size_t kSealSize = 32;  // bytes that a sealed text has more than a plain one
inline constexpr size_t kKeySize = 32;

std::string RandomBytes(size_t size);

// Nothing seals to nothing. The key has kKeySize bytes.
std::string Seal(std::string_view key, std::string_view plain, std::string_view iv = {});

// False when the key or any byte is wrong.
[[nodiscard]] bool Unseal(std::string_view key, std::string_view sealed, std::string* plain);

}  // namespace kivo::fs::standin
