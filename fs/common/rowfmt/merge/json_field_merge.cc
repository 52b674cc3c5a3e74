// Merging the versions of one field or element.
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/merge/json_merge.h"

namespace kivo::fs {
namespace {

using FieldMerge = JsonReduceDocKeyValueStackContext;

void Raise(TimeAndUniq& time, const TimeAndUniq& to) { time = std::max(time, to); }

enum Shape { kScalar, kMap, kArray, kShapes };

// Types other than maps and arrays count as scalars, null among them.
Shape ShapeOf(FIELDTYPE type) {
  return type == FIELD_TYPE_DOCUMENT ? kMap : type == FIELD_TYPE_ARRAY ? kArray : kScalar;
}

}  // namespace

// The delete time starts as that of the enclosing level, so a delete further out hides older
// versions here too.
FieldMerge::JsonReduceDocKeyValueStackContext(JsonRCRV2ReduceDocStackContext* level)
    : level_(level),
      reduceCtx_(level->reduceCtx_),
      curNode_(level->childNode_),
      maxDeleteTime_(level->deleteTime_) {}

// The steps build on each other: the type and the delete time must be settled before versions can
// be selected, and the selection fills the array of the level that survivors() reads. The version
// list is empty only when a path names a field that no version has, so `curNode_` is set in that
// case.
DocKeyValue* FieldMerge::ReduceDocKeyValue() {
  if (versions().empty()) {
    TellAbsentField();
    return nullptr;
  }
  DetermineMergedFieldType();
  CollectKVsOfMergedFieldType();
  // A callback that leaves the field out also empties the survivors, so that an array does not
  // count the element as a position. The end callback is then not called.
  if (reduceCtx_->InvokeStartNodeCallbacks(versions()[0])) {
    nKeyValue_ = 0;
    return nullptr;
  }
  DocKeyValue* merged = nullptr;
  FPTreeNodeV2* told = curNode_;
  if (!reduceCtx_->reducer.keepDeletes_ && !minCreateTime_.IsValid()) {  // changes to nothing
    nKeyValue_ = 0;
    told = nullptr;
  } else if (nKeyValue_ == 0) {
    merged = HandleNullKeyValue();
  } else if (ShapeOf(maxUpdateTimeType_) != kScalar) {
    merged = MergeContainers();
    // The survivors stay although the paths took nothing, so an array still counts this element.
    if (!merged) told = nullptr;
  } else if (!curNode_ || curNode_->isLeafNode()) {  // else paths ask for what a scalar hasn't
    merged = GenerateMergedKeyValue(survivors()[0]->GetValue());
  }
  if (reduceCtx_->error) return nullptr;
  // This must come before the level appends the field, because it records the present number of
  // children as the slot of the field.
  if (merged) UpdateDocInfo();
  reduceCtx_->InvokeEndNodeCallbacks(merged, told, this);
  return merged;
}

// A name that is wanted and that no version has counts as deleted with what encloses it.
void FieldMerge::TellAbsentField() {
  if (!maxDeleteTime_.IsValid()) return;
  DocKeyValue* marker = NewDeleteMarker();
  // No version can lend its key here, so the marker gets the name from the path.
  marker->SetKeyValue(curNode_->getKey().data(), curNode_->getKey().size(), marker->GetValue());
  if (reduceCtx_->InvokeStartNodeCallbacks(marker)) return;
  reduceCtx_->InvokeEndNodeCallbacks(nullptr, curNode_, this);
}

void FieldMerge::DetermineMergedFieldType() {
  // Whole values and changes are tracked apart by shape, so that the outcome does not hang on the
  // order of the versions. The loop alone would miss an older value that comes after a newer one,
  // which is why the other shapes are looked at again below.
  TimeAndUniq whole[kShapes], partial[kShapes];  // the newest of each
  FIELDTYPE& type = maxUpdateTimeType_;
  for (const DocKeyValue* version : versions()) {
    const TimeDescriptor& times = version->timeDescriptor();
    const TimeAndUniq& updated = *times.GetUpdateTime();
    const bool isWhole = times.GetCreateTime()->IsValid();
    Raise(maxDeleteTime_, *times.GetDeleteTime());
    Raise((isWhole ? whole : partial)[ShapeOf(version->GetType())], updated);
    if (!isWhole || updated < maxUpdateTime_) continue;
    // The value that led so far had another type, so its time becomes a delete time. With a number
    // written at 10 and a map at 20, changes to a map from before 10 are hidden.
    if (version->GetType() != type) Raise(maxDeleteTime_, maxUpdateTime_);
    type = updated == maxUpdateTime_ ? std::max(type, version->GetType()) : version->GetType();
    maxUpdateTime_ = updated;
  }
  // This stands in as the update time when there is no whole value to give one.
  maxPartialUpdateTime_ = std::max(partial[kMap], partial[kArray]);
  if (type == FIELD_TYPE_EOD) {
    // There are only changes or deletes. The newer kind of change decides, and a map wins a tie.
    // If there are just deletes, nothing will match this type and the field ends up without
    // survivors.
    type = partial[kArray] > partial[kMap] ? FIELD_TYPE_ARRAY : FIELD_TYPE_DOCUMENT;
    return;
  }
  // A value of another shape has deleted all that was before it.
  const Shape shape = ShapeOf(type);
  for (Shape other : {kScalar, kMap, kArray}) {
    if (other != shape) Raise(maxDeleteTime_, whole[other]);
  }
  // A change inside an array that is newer than a scalar or map replaces it. With a map written at
  // 10 and an array change at 15, the type becomes array, the update time 15 and the delete time
  // at least 10, so a whole array from 5 stays hidden.
  if (shape != kArray && partial[kArray] > whole[shape]) {
    Raise(maxDeleteTime_, whole[shape]);
    maxUpdateTime_ = partial[kArray];
    type = FIELD_TYPE_ARRAY;
  } else if (shape == kMap) {
    Raise(maxUpdateTime_, partial[kMap]);
  }
}

void FieldMerge::CollectKVsOfMergedFieldType() {
  DocKeyValue** selected = level_->selected_;
  for (uint32_t i = 0; i < versions().size(); i++) {
    DocKeyValue* version = versions()[i];
    const TimeAndUniq& updated = *version->timeDescriptor().GetUpdateTime();
    // A version as old as the delete itself survives; only strictly older ones are hidden.
    if (version->GetType() != maxUpdateTimeType_ || updated < maxDeleteTime_) continue;
    if (ShapeOf(maxUpdateTimeType_) != kScalar) {
      selected[nKeyValue_++] = version;
    } else if (updated == maxUpdateTime_) {
      // Of scalars with the same update time the larger value stays, so 3 and 7 give 7 in either
      // order. Nulls have nothing to compare, and the first one stays.
      if (nKeyValue_ && (maxUpdateTimeType_ == FIELD_TYPE_NULL ||
                         version->GetValue()->CompareTo(selected[0]->GetValue()) < 0)) {
        continue;
      }
      selected[0] = version;
      nKeyValue_ = 1;
    }
    const TimeAndUniq& created = *version->timeDescriptor().GetCreateTime();
    // The index counts within versions(), not within the survivors, because UpdateDocInfo looks up
    // the version with it.
    if (created.IsValid() && (!minCreateTime_.IsValid() || created <= minCreateTime_)) {
      minCreateTime_ = created;
      minCTIndex_ = i;
    }
  }
}

// Null if all of the value is taken. Positions in an array are only known in a final reduce.
FPTreeNodeV2* FieldMerge::ProjectionBelow() const {
  // A leaf asks for the whole value, so deeper paths below it narrow nothing.
  if (!curNode_ || !curNode_->hasChildren() || curNode_->isLeafNode()) return nullptr;
  const bool picksElements = FPTreeNodeV2::ChildIterator(curNode_, true).IsValid();
  return picksElements && !reduceCtx_->reducer.isFinalReduce_ ? nullptr : curNode_;
}

DocKeyValue* FieldMerge::MergeContainers() {
  auto* docs = ArenaArray<Document*>(reduceCtx_->arena, nKeyValue_);
  // The survivors share one type, so the first can tell for all of them whether this is an array.
  std::ranges::transform(survivors(), docs, &DocKeyValue::Container);
  JsonRCRV2ReduceDocStackContext below(reduceCtx_, ProjectionBelow(), docs[0]->IsArray(),
                                       maxDeleteTime_);
  Document* merged = below.ReduceDoc({docs, nKeyValue_});
  if (!merged) return nullptr;
  return GenerateMergedKeyValue(ArenaNew<DocValue>(reduceCtx_->arena, *merged->AsDocValue()));
}

DocKeyValue* FieldMerge::GenerateMergedKeyValue(DocValue* value) const {
  DocKeyValue* merged = DocKeyValue::Alloc(reduceCtx_->arena);
  merged->SetKeyValueLike(*survivors()[0], value);
  TimeDescriptor& times = merged->timeDescriptor();
  times.SetCreateTime(minCreateTime_);
  times.SetUpdateTime(maxUpdateTime_.IsValid() ? maxUpdateTime_ : maxPartialUpdateTime_);
  // A delete time equal to that of the enclosing level would add nothing, so it is left off.
  if (value->IsDocument() && maxDeleteTime_ != level_->deleteTime_)
    times.SetDeleteTime(maxDeleteTime_);
  return merged;
}

// The marker of a deleted field, unless it is too old or the enclosing delete covers it.
DocKeyValue* FieldMerge::HandleNullKeyValue() const {
  const JsonRCRV2& reducer = reduceCtx_->reducer;
  // With an enclosing delete at 50, a field delete at 50 gets no marker. With a bound of 100, one
  // at 99 is dropped and one at 100 kept.
  if (!reducer.keepDeletes_ || maxDeleteTime_ <= level_->deleteTime_ ||
      SignedTime(maxDeleteTime_) < reducer.minDelEntryTS_) {
    return nullptr;
  }
  DocKeyValue* marker = NewDeleteMarker();
  marker->SetKeyValueLike(*versions()[0], marker->GetValue());
  return marker;
}

// The marker has no create time, so a later merge takes it for a change and not for a value. Being
// null it counts as a scalar there, and of scalar changes only the delete time has an effect.
DocKeyValue* FieldMerge::NewDeleteMarker() const {
  DocKeyValue* marker = DocKeyValue::Alloc(reduceCtx_->arena);
  marker->SetValue(DocValue::Alloc(reduceCtx_->arena));
  marker->GetValue()->SetNull();
  marker->timeDescriptor().SetUpdateTime(maxDeleteTime_);
  marker->timeDescriptor().SetDeleteTime(maxDeleteTime_);
  return marker;
}

// Lists the field under the version that created it.
void FieldMerge::UpdateDocInfo() const {
  if (!level_->docInfo_) return;
  const DocKeyValue* first = versions()[minCTIndex_];
  // `minCTIndex_` counts among the versions that have this field, while `docInfo_` has an entry
  // for each version of the level; `matches_` leads from one to the other.
  DocInfo& info = level_->docInfo_[level_->matches_[minCTIndex_]];
  info.elems[info.numElems++] = {level_->mDoc_->NumChild(), first->getOrderOfField(),
                                 first->timeDescriptor().GetCreateTime()};
}

}  // namespace kivo::fs
