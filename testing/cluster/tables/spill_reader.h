// Reads a spill file as a table server does, and checks what a server relies on. It shares no code
// with the library's writer.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/dbserver.pb.h"

namespace kivo::fs::standin {

struct SpillFile {
  struct Value {
    int family;
    std::string bytes;
    std::string rowIndex = {};
    std::string rowMeta = {};
  };
  struct Row {
    std::string key;
    std::vector<Value> values;
  };

  SpillMapEntry entry;  // as the file has it
  uint32_t entrySize = 0;
  std::vector<Row> rows;
  int64_t blocks = 0;  // that hold bytes
};

// Returns what is wrong with the file, or nothing. A segment's bloom filter is not in its file:
// `sent` is the map entry of the request that names it. Null for a bucket.
std::string ReadSpill(std::string_view file, const SpillMapEntry* sent, SpillFile* spill);

}  // namespace kivo::fs::standin
