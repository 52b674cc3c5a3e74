// How a tablet keeps rows, and what a read sees of them. A delete is applied at once, so no marker
// is ever stored or sent.
#pragma once

#include "testing/cluster/tables/tables.h"

namespace kivo::fs::standin {

using Blocks = google::protobuf::RepeatedPtrField<FamilyValueIndex>;

// Applies a mutation, wholly or not at all: 22 for an unknown family or a block that cannot be
// decoded. A JSON table merges documents; in a stream each replaces its family's.
[[nodiscard]] int Store(Visit& visit, const Mutation& mutation);

const StoredRow* FindRow(const Visit& visit, std::string_view key);  // null when there is none

// The newest version of a cell, null when it has none that lives.
const StoredFamily::Versions::value_type* Newest(const Visit& visit, const StoredRow* row,
                                                 int family, std::string_view column);

// Appends the blocks of a row that the constraint asks for to `data`, and their lengths to
// `blocks`.
void ReadRow(const Visit& visit, const StoredRow& row, const RowConstraint& constraint,
             Blocks* blocks, std::string* data);

}  // namespace kivo::fs::standin
