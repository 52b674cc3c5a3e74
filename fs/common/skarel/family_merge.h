// The column families of the table whose changes a topic carries.
#pragma once

#include <span>

namespace kivo::fs {

class ColumnFamily;
class SkarelTopicMetaEntryTag;

// Leaves in `merged` just the families of both, which ascend by id; of a family in both, name and
// path are the list's. Returns whether the stored tag lacks a family or has an old name for one.
bool MergeColumnFamily(std::span<const ColumnFamily> list, const SkarelTopicMetaEntryTag& stored,
                       SkarelTopicMetaEntryTag* merged);

}  // namespace kivo::fs
