// The names of the filter language, and how each filter's arguments become its message.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/filter/filter_codes.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// A filter as a text has it.
struct FilterCall {
  const char* name;
  std::span<const std::string> args;
};

struct FilterKind {
  const char* name;  // empty: no text can name it
  uint32_t code;
  // The filter's own message; null, after a trace, for arguments of no use. Operators and
  // comparators have no such function.
  std::unique_ptr<google::protobuf::MessageLite> (*build)(const FilterCall& call);
};

// Null for what the catalogue does not have.
const FilterKind* FindFilterKind(StringRef name);
const FilterKind* FindFilterKind(uint32_t code);

// Lists the catalogue at debug level, the first time. The table itself is constant.
void createFilterMap();

}  // namespace kivo::fs
