// Which family of a JSON table holds which fields. Each has what lies at its path, under the one
// name "v"; the default family has the rest, under their own names.
#pragma once

#include <cstdint>
#include <shared_mutex>
#include <span>
#include <string>
#include <vector>

#include "fs/common/rowfmt/family_split.h"

namespace kivo::fs {

class Inode;
class RowConstraint;

inline constexpr char kJsonDefaultCF[] = "default";

// From a family's id to its path, or to another text.
class CfIdPathMap {
 public:
  // Only reads a table that nobody changes, such as a schema's, and takes no lock.
  explicit CfIdPathMap(const IdToJsonPath* table) : cfIdToPath_(table) {}
  // Has a table of its own, which any thread may read and change.
  CfIdPathMap() : cfIdToPath_(&own_) {}

  bool isShared() const { return cfIdToPath_ == &own_; }

  // Null when there is none. The text stays until Clear, even if it is replaced.
  const std::string* Lookup(int id) const;
  uint32_t size() const;
  std::string ToString() const;

  // Of the second kind only. False when the id has just that text already.
  bool InsertOrReplace(int id, StringRef path);
  void Clear();

 private:
  std::shared_lock<std::shared_mutex> Reading() const;

  const IdToJsonPath* const cfIdToPath_;
  mutable std::shared_mutex lock_;  // guards what follows
  IdToJsonPath own_;
  std::vector<IdToJsonPath::node_type> replaced_;
};

// Where a field is stored.
struct ColFam {
  uint32_t cfId = 0;
  std::string cfField = {};  // its path within the family
  std::string famName = {};  // the family's path, or "default"
};

// The family with the longest path that leads to the field. ENOENT if that is the default family,
// and the table has none.
[[nodiscard]] int GetFamilyNameAndId(Inode& table, StringRef inPath, ColFam* place);

// All that a read of these fields needs, by ascending id: each field's place, and the families
// that lie beneath it.
[[nodiscard]] int GetFamiliesOfFields(Inode& table, std::span<const StringRef> fields,
                                      std::vector<ColFam>* places);

// Adds those to a selection, of one version. It is not touched after an error.
[[nodiscard]] int getJsonRowConstraint(RowConstraint* constraint, Inode& table,
                                       std::span<const StringRef> fields);

}  // namespace kivo::fs
