// Secrets that a site may put in the place of the library's defaults, each a file of its own.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "fs/common/security/cryptoapi.h"

namespace kivo::fs {

// Fills `secret` from the file below the installation directory, which must be of just that size.
// Returns 0, ENOENT if the site has none, EACCES if others may write it, or another errno value.
[[nodiscard]] int ReadSiteSecret(std::string_view file, std::span<uint8_t> secret);

using KeyFileKey = std::array<uint8_t, kCryptoKeySize>;

// The keys that may open a key file: the site's, if any, then the default, for older files.
std::vector<KeyFileKey> KeyFileKeysToTry();

}  // namespace kivo::fs
