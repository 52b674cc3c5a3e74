// Merging the versions of a row, a map or an array.
#include <cstdio>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/merge/json_merge.h"

namespace kivo::fs {

using Level = JsonRCRV2ReduceDocStackContext;

Level::JsonRCRV2ReduceDocStackContext(JsonRCRV2ReduceContext* reduceCtx, FPTreeNodeV2* projection,
                                      bool isArray, const TimeAndUniq& deleteTime)
    : reduceCtx_(reduceCtx),
      reducer_(reduceCtx->reducer),
      isArray_(isArray),
      projectionNeeded_(projection),
      childItr_(projection, isArray),
      deleteTime_(deleteTime) {}

// Finds the row's times, and the versions that its last delete has left.
void Level::PreprocessRootDoc(std::span<Document* const> versions) {
  // The latest delete must be known before versions can be dropped, hence two passes. With updates
  // at 5 and 9 and a delete at 7, the version from 5 goes. The update time is taken from the
  // dropped versions too, the create time only from those kept.
  for (const Document* version : versions) {
    if (!version) continue;
    updateTime_ = std::max(updateTime_, *version->timeDescriptor().GetUpdateTime());
    deleteTime_ = std::max(deleteTime_, *version->timeDescriptor().GetDeleteTime());
  }
  // The kept versions go into an array of their own, so the slots of the caller are not moved.
  auto* kept = ArenaArray<Document*>(reduceCtx_->arena, versions.size());
  size_t count = 0;
  for (Document* version : versions) {
    if (!version || *version->timeDescriptor().GetUpdateTime() < deleteTime_) continue;
    kept[count++] = version;
    const TimeAndUniq& created = *version->timeDescriptor().GetCreateTime();
    if (created.IsValid() && (!createTime_.IsValid() || created < createTime_))
      createTime_ = created;
  }
  docs_ = {kept, count};

  DBTimeRange* range = reducer_.cellTSRange_;
  if (!range || docs_.empty()) return;
  if (enableReducerTracesV2) {
    printf("REDUCER adding time to cellTSRange %lx-%lx\n", createTime_.time_, updateTime_.time_);
    fflush(nullptr);
  }
  range->Add(SignedTime(updateTime_));
  if (createTime_.IsValid()) range->Add(SignedTime(createTime_));
}

Document* Level::RowDeleteMarker() const {
  // The delete must be newer than the bound: with a bound of 100, one at 101 leaves a marker and
  // one at 100 does not.
  if (!reducer_.keepDeletes_ || SignedTime(deleteTime_) <= reducer_.minDelEntryTS_) return nullptr;
  Document* marker = Document::Alloc(reduceCtx_->arena);
  marker->SetRowTs(deleteTime_);
  marker->SetUpdateTimeValid(deleteTime_);
  marker->SetDeleteTimeValid(deleteTime_);
  return marker;
}

// Whether there is one version, and nothing to take out of it.
bool Level::CanPassOnAsItIs(bool hasDeletes) const {
  // Handing on the version skips the steps that drop old delete markers, apply paths and call back
  // for fields. So none of these may be needed, and the version must have been created after the
  // bound for deletes.
  return docs_.size() == 1 && !projectionNeeded_ && (reducer_.keepDeletes_ || !hasDeletes) &&
         SignedTime(*docs_[0]->timeDescriptor().GetCreateTime()) > reducer_.minDelEntryTS_ &&
         !reduceCtx_->hasCallbacks();
}

void Level::AdjustDocTimes() {
  mDoc_->SetCreateTimeValid(createTime_);
  if (!updateTime_.IsValid()) return;
  mDoc_->SetRowTs(updateTime_);
  mDoc_->SetUpdateTimeValid(updateTime_);
  mDoc_->SetDeleteTimeValid(deleteTime_);
}

Document* Level::ReduceRootDoc(std::span<Document* const> versions) {
  PreprocessRootDoc(versions);
  const bool created = createTime_.IsValid();
  // This is called even if no version is left, so a watcher hears of deleted rows as well.
  reduceCtx_->InvokeStartDocCallbacks(created ? &createTime_ : nullptr, &updateTime_, &deleteTime_);
  if (docs_.empty()) return RowDeleteMarker();
  // Changes to a row that no version creates show nothing by themselves. They are kept only for a
  // later merge, along with a delete that is not too old.
  if (!created && !(reducer_.keepDeletes_ && SignedTime(deleteTime_) >= reducer_.minDelEntryTS_)) {
    return nullptr;
  }
  if (CanPassOnAsItIs(docs_[0]->HasDeletes())) {
    // A lazy one stays so, but one that is known to be damaged is no result.
    if (docs_[0]->IsFullyDecoded()) reduceCtx_->error = docs_[0]->EnsureFullyDecoded();
    return docs_[0];
  }
  mDoc_ = Document::Alloc(reduceCtx_->arena, true, docs_[0]->IsArray());
  AdjustDocTimes();
  Document* merged = MergeChildren();
  const bool anyDeletes = std::ranges::any_of(docs_, &Document::HasDeletes);  // known once decoded
  mDoc_->rootTimeDescriptor().SetHasDeletes(reducer_.keepDeletes_ && anyDeletes);
  mDoc_->rootTimeDescriptor().SetHasSkarelDeletes(reducer_.isSkarel_ && anyDeletes);
  return merged;
}

// Needs at least one version, and none may be null. The times are not set here, because the field
// that holds the map or array carries them.
Document* Level::ReduceDoc(std::span<Document* const> versions) {
  docs_ = versions;
  if (CanPassOnAsItIs(true)) return docs_[0];  // only a root tells whether it has deletes
  mDoc_ = Document::Alloc(reduceCtx_->arena, false, docs_[0]->IsArray());
  return MergeChildren();
}

bool Level::InitializeDocParsers() {
  // The depth is checked before anything is decoded, so that deep nesting ends in an error and not
  // in an exhausted stack.
  if (reduceCtx_->depth == kMaxNesting) reduceCtx_->error = EINVAL;
  for (Document* version : docs_) {
    if (!reduceCtx_->error) reduceCtx_->error = version->EnsureFullyDecoded();
    // Both ways of gathering children move forward through each version once, which works only if
    // the children are in key order.
    version->SortChildren();
  }
  Arena* arena = reduceCtx_->arena;
  // These positions are used without being set first, so the merge relies on ArenaArray to hand
  // out zeros.
  kvIndex_ = ArenaArray<uint32_t>(arena, docs_.size());
  matches_ = ArenaArray<uint32_t>(arena, docs_.size());
  valuesToMerge_ = ArenaArray<DocKeyValue*>(arena, docs_.size());
  selected_ = ArenaArray<DocKeyValue*>(arena, docs_.size());
  return !reduceCtx_->error;
}

void Level::HandlePreserveOrder() {
  // A single version needs no merged order, since its fields keep their numbers in
  // MergeCollectedField.
  if (!reducer_.insertionOrder_ || docs_.size() < 2) return;
  if (std::ranges::any_of(docs_, &Document::IsArray)) return;
  docInfo_ = ArenaArray<DocInfo>(reduceCtx_->arena, docs_.size());
  for (size_t i = 0; i < docs_.size(); i++) {
    docInfo_[i].maxNumElems = docs_[i]->NumChild();
    docInfo_[i].elems = ArenaArray<PerElemInfo>(reduceCtx_->arena, docs_[i]->NumChild());
  }
}

// Children come out in one of three ways: all in key order, the elements picked by position, or
// the names the paths ask for. A failure on any level below sets the shared error, which stops
// these loops on the way up.
Document* Level::MergeChildren() {
  if (!InitializeDocParsers()) return nullptr;
  HandlePreserveOrder();
  reduceCtx_->depth++;
  if (!projectionNeeded_) {
    while (CollectNextMinKVs()) MergeCollectedField();
  } else if (isArray_) {
    MergeProjectedElements();
  } else {
    while (!reduceCtx_->error && (childNode_ = childItr_.Next())) {
      // The field is merged even if no version has it, because an enclosing delete may have to be
      // told. The names must come in ascending order, as skipped children are not visited again.
      CollectKVsForProjectedField(childNode_->getKey());
      MergeCollectedField();
    }
  }
  reduceCtx_->depth--;

  // An empty result counts as nothing only if paths were given; without them an empty map or array
  // stays as it is.
  const bool keepsEmpty =
      reducer_.readAllCFs_ && (reducer_.isFinalReduce_ || reducer_.keepDeletes_);
  if (projectionNeeded_ && mDoc_->NumChild() == 0 && !keepsEmpty) return nullptr;
  // Children were appended in key order, so the mark holds without sorting.
  mDoc_->SetIsSorted(true);
  if (docInfo_ && mDoc_->NumChild() > 1) {
    UpdateAndMergeOrderOfField(projectionNeeded_, reduceCtx_->arena, mDoc_, docInfo_, docs_.size());
  }
  return mDoc_;
}

void Level::MergeCollectedField() {
  DocKeyValue* merged = JsonReduceDocKeyValueStackContext(this).ReduceDocKeyValue();
  if (!merged) return;
  if (docs_.size() == 1) merged->setOrderOfField(valuesToMerge_[0]->getOrderOfField());
  mDoc_->AppendElement(merged, false);
}

// Positions count the elements that are not deleted; those picked get theirs as absolute index.
void Level::MergeProjectedElements() {
  // An element has to be merged before it is known whether it counts. If the first of A, B and C
  // is deleted and index 1 is wanted, B takes position 0 and C position 1, so C is appended with
  // index 1. The indexes must come in ascending order, because the walk does not go back.
  childNode_ = childItr_.Next();
  for (uint32_t position = 0; childNode_ && CollectNextMinKVs();) {
    JsonReduceDocKeyValueStackContext element(this);
    DocKeyValue* merged = element.ReduceDocKeyValue();
    // Without survivors the element is deleted and takes no position. One with survivors takes its
    // position even if the paths leave nothing of it.
    if (!merged && element.survivors().empty()) continue;
    reduceCtx_->jsonProjectionContainsArray = true;
    if (position++ != childNode_->getArrayIdx()) continue;
    if (merged) {
      merged->SetArrayAbsIndexAndValue(childNode_->getArrayIdx(), merged->GetValue());
      mDoc_->AppendElement(merged, false);
    }
    childNode_ = childItr_.Next();
  }
}

// Moves the position past empty slots for good. At the end the callers expect null from
// GetChildAt.
DocKeyValue* Level::NextChildOf(uint32_t version) {
  const Document* doc = docs_[version];
  uint32_t& slot = kvIndex_[version];
  while (slot < doc->NumChild() && !doc->GetChildAt(slot)) slot++;
  return doc->GetChildAt(slot);
}

void Level::CollectKeyValues() {
  for (uint32_t i = 0; i < nMatches_; i++) {
    // Taking a child also moves past it, so it is not merged twice. Entry i here belongs to the
    // version in entry i of `matches_`.
    valuesToMerge_[i] = docs_[matches_[i]]->GetChildAt(kvIndex_[matches_[i]]++);
  }
}

// Finds the smallest next key in one pass. If three versions are at b, a and a, the first match is
// dropped when a turns up, and versions 1 and 2 remain. Their positions move on, while b waits for
// the next call.
bool Level::CollectNextMinKVs() {
  nMatches_ = 0;
  const DocKeyValue* first = nullptr;
  for (uint32_t version = 0; version < docs_.size(); version++) {
    const DocKeyValue* child = NextChildOf(version);
    if (!child) continue;
    const int order = first ? child->CompareKey(first) : -1;
    if (order < 0) {
      first = child;
      nMatches_ = 0;
    }
    if (order <= 0) matches_[nMatches_++] = version;
  }
  CollectKeyValues();
  return first && !reduceCtx_->error;
}

void Level::CollectKVsForProjectedField(StringRef name) {
  // With no match the list stays empty, which the field merge takes as an absent field.
  nMatches_ = 0;
  for (uint32_t version = 0; version < docs_.size(); version++) {
    const DocKeyValue* child;
    while ((child = NextChildOf(version)) && child->key() < name) kvIndex_[version]++;
    if (child && child->key() == name) matches_[nMatches_++] = version;
  }
  CollectKeyValues();
}

}  // namespace kivo::fs
