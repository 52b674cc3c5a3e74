// What a table is and which column families it has, as of one version.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/family_split.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

// Never changes once Inode::schema() has given it out, so any thread reads it without a lock.
struct TableSchema {
  // ---- Attributes

  // Nothing until they are known. One that lacks the bucket's versions or the time of the
  // preparation for deleting keeps those of the one before.
  std::optional<TableAttr> attr;
  void SetAttr(const TableAttr& newer);

  // ---- Families

  bool loaded = false;
  uint64_t version = 0;
  std::string serialized;              // the ColumnFamilyScanResponse that told them
  std::vector<SchemaFamily> families;  // in the server's order
  void SetFamilies(const ColumnFamilyScanResponse& listing);

  // Null when there is none. Of two with one name or id, the later counts.
  const SchemaFamily* FindFamily(StringRef name) const;
  const SchemaFamily* FindFamily(int id) const;

  // ---- Of a JSON table, whose documents are split over the families by field path. Else empty.

  IdToJsonPath cfIdToJsonPath;
  std::map<std::string, uint32_t, std::less<>> jsonPathToId;
  std::vector<uint32_t> sortedCFIds;
  // A FileCompressionType for each of those ids; empty unless the client is to compress.
  std::vector<uint32_t> clientCompressionTypes;
};

}  // namespace kivo::fs
