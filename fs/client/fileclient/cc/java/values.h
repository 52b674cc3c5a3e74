// What Java says in words and the client in numbers.
#pragma once

#include <cstdint>
#include <string_view>

#include "fs/client/fileclient/cc/base/fileattr.h"

namespace kivo::fs::java {

// Reads "2049.16.2". Blanks may stand before it and anything behind. EINVAL leaves the fid alone.
[[nodiscard]] int createFidFromStr(const char* name, Fid* fid);

// Whether a path names a file by its fid, and which.
inline constexpr std::string_view KivoFidPrefix = "/.kivo::fid::";
bool getFidFromName(std::string_view path, Fid* fid);

const char* GetTypeName(FileType type);
const char* GetSubTypeName(FileType type, FileSubType subType);

// The type that CompressionName calls so. -1 when there is none.
[[nodiscard]] int GetCompressionId(std::string_view name, uint8_t* compressionType);

}  // namespace kivo::fs::java
