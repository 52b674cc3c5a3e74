// Standard error as a library may use it: it belongs to the host program, which may have closed it,
// or have given it a terminal or pipe that nobody reads.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string_view>

namespace kivo::fs {

// Writes the text as it stands to standard error, in the place of fprintf, and returns when it is
// there. Neither a broken nor a full pipe or terminal ends the host or holds it up: after a second
// without room all texts that wait are lost, and from then on, until there is room, each new one at
// once. errno stays as it was.
//
// A thread of the library writes, since a terminal that seems to have room may still block. Where
// no thread can be started the caller writes, and may be blocked so.
[[gnu::format(printf, 1, 2)]] void PrintError(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void VPrintError(const char* format, va_list args);

// The same for a text to any stream. Only standard error has it at once.
void WriteLog(FILE* stream, std::string_view text);

// Writes to a pipe, a terminal or the like; only a non-blocking one never blocks. Returns false if
// there was no room for that time: the rest is lost.
[[nodiscard]] bool WriteIfRoom(int fd, std::string_view text, int millis);

}  // namespace kivo::fs
