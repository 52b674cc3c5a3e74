#include "fs/common/skarel/family_merge.h"

#include "fs/common/skarel/layout.h"

namespace kivo::fs {

bool MergeColumnFamily(std::span<const ColumnFamily> list, const SkarelTopicMetaEntryTag& stored,
                       SkarelTopicMetaEntryTag* merged) {
  merged->Clear();
  const auto add = [&](const ColumnFamily& family, bool needsPath = false) {
    ColumnFamily* added = merged->add_srccolumnfamilymap();
    added->set_id(family.id());
    added->set_name(family.name());
    if (needsPath || family.has_jsonpath()) added->set_jsonpath(family.jsonpath());
  };
  bool changed = false;
  auto old = stored.srccolumnfamilymap().begin();
  const auto end = stored.srccolumnfamilymap().end();
  for (const ColumnFamily& family : list) {
    while (old != end && old->id() < family.id()) add(*old++);
    const bool isKnown = old != end && old->id() == family.id();
    changed |= !isKnown || old->name() != family.name();
    add(family, isKnown && old->has_jsonpath());
    if (isKnown) ++old;
  }
  while (old != end) add(*old++);
  return changed;
}

}  // namespace kivo::fs
