#pragma once

namespace kivo::fs {

// The address sanitizer tells of memory that is used after its end only if the heap has got it
// back.
#if defined(__SANITIZE_ADDRESS__)
inline constexpr bool kChecksAddresses = true;
#elif defined(__has_feature)
inline constexpr bool kChecksAddresses = __has_feature(address_sanitizer);
#else
inline constexpr bool kChecksAddresses = false;
#endif

}  // namespace kivo::fs
