/*
 * Merges each tag into a copy of the column families and swaps it in under the mutex, so readers
 * can keep the set they got.
 */
#include "fs/client/skarel/cc/listener/topic_entry.h"

#include "fs/client/skarel/cc/cdc/change_row.h"
#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs {

void ChangelogTag::Update(const SkarelTopicMetaEntryTag& tag) {
  std::lock_guard lock(mutex_);
  auto families =
      families_ ? std::make_shared<CDCFamilies>(*families_) : std::make_shared<CDCFamilies>();
  families->Update(tag);
  families_ = std::move(families);
  // A tag without cdcinfo leaves the earlier choice in force.
  if (tag.has_cdcinfo()) needCDCDecoder_ = tag.cdcinfo().version() >= 1 && !wantsRawRecords_;
}

std::shared_ptr<const CDCFamilies> ChangelogTag::familiesIfDecoded() const {
  if (!needCDCDecoder_) return nullptr;
  std::lock_guard lock(mutex_);
  return families_;
}

}  // namespace kivo::fs
