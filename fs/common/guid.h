// Identifiers that are unique across hosts, processes and time.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kivo::fs {

union GUID {
  uint8_t id8[16];
  uint64_t id64[2];
};

void GenerateGuid(GUID* guid);

// A new identifier as text: 36 characters in groups of 8-4-4-4-12, and the terminator.
inline constexpr size_t MaxGuidStringSize = 40;
void GenerateGuidAsString(char* text);

// The first half of a new identifier.
uint64_t GenerateUid_64();

// A number that nothing else in this process ever has. Never 0.
uint64_t UniqueNumber();

size_t GUIDHashFunc(const GUID* guid);  // below 8192
bool GUIDEquals(const GUID* a, const GUID* b);

}  // namespace kivo::fs
