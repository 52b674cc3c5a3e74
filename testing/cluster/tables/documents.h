// The documents of a JSON table: each family of a row holds one, as the changes so far have left
// it.
#pragma once

#include <set>

#include "testing/rows/document.h"

namespace kivo::fs {
class RowConstraint;
}

namespace kivo::fs::standin {

// Merges a change into a stored block, which is empty when there is no document. Changes count in
// the order of their arrival. One that replaces the document keeps its bytes, compressed or not.
// False when the change cannot be decoded, or an operation does not fit the field's value.
[[nodiscard]] bool MergeDocument(std::string_view change, rows::Time stamp, std::string* block);

// What a read gets of a block: the `whole` of it, or the fields at `paths`. Empty for nothing.
std::string ReadDocument(const std::string& block, const RowConstraint& constraint, bool whole,
                         const std::set<std::string>& paths);

// The field at a path like a.b[2].`c.d`; null when there is none.
const rows::Field* FieldAt(const rows::Field& root, std::string_view path);

}  // namespace kivo::fs::standin
