// The vocabulary of the trace facility: modules, levels, source files.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "fs/common/trace/trace.h"

namespace kivo::fs {

// Writes the id of a record and one space into the buffer, cut to `size` bytes with the
// terminator. Returns the length of the whole text, 0 when there is nothing to show.
using PrintIDFunc = int (*)(char* buffer, int size, uint64_t id);

int YormPrintID(char* buffer, int size, uint64_t id);  // address and port of a file server's call
int NFSPrintID(char* buffer, int size, uint64_t id);   // address and number of an NFS call
int FCPrintID(char* buffer, int size, uint64_t id);    // thread of a client

struct moduleInfo {
  const char* name;
  TraceLevel defaultLevel;
  PrintIDFunc printIDBuf;
};

extern const std::array<moduleInfo, static_cast<size_t>(Module::Total)> ModuleInfo;
extern const std::array<const char*, static_cast<size_t>(TraceLevel::Total)> LevelInfo;

// The number of the module or level of that name, in letters of any case, or -1.
int FindModule(const char* name);
int FindLevel(const char* name);

// The number under which records keep a source file of the library, given as the compiler names
// it, and the path that lines show for a number. The last number is "Total", for all other files.
uint16_t TraceFileId(std::string_view file);
const char* FileIdInfo(uint16_t fileId);

}  // namespace kivo::fs
