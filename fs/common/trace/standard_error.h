// Standard error as a library may use it: it belongs to the host program, which may have closed it,
// or have given it a pipe that nobody reads.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string_view>

namespace kivo::fs {

// Writes the text as it stands to standard error, in the place of fprintf. Neither a broken nor a
// full pipe ends the host or holds it up: what finds no room for a second is lost. errno stays as
// it was.
[[gnu::format(printf, 1, 2)]] void PrintError(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void VPrintError(const char* format, va_list args);

// The same for a text to any stream. Only standard error has it at once.
void WriteLog(FILE* stream, std::string_view text);

}  // namespace kivo::fs
