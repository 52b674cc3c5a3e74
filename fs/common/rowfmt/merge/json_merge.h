// The state of one merge of JsonRCRV2: of the call, of a map or array, and of a field. The last two
// lie on the stack and call each other, level by level.
#pragma once

#include <span>

#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/merge/field_order.h"
#include "fs/common/rowfmt/merge/fptree.h"
#include "fs/common/rowfmt/merge/json_reducer.h"

namespace kivo::fs {

// A time's milliseconds, to compare with the reducer's bounds.
inline int64_t SignedTime(const TimeAndUniq& time) { return static_cast<int64_t>(time.time_); }

class JsonRCRV2ReduceContext {
 public:
  JsonRCRV2ReduceContext(const JsonRCRV2& reducer, Arena* arena, JsonRCRV2Callbacks* reduceCbs)
      : reducer(reducer), arena(arena), reduceCbs_(reduceCbs) {}

  // Whether somebody wants to see every field.
  bool hasCallbacks() const {
    return !reducer.cbs_.empty() || (reduceCbs_ && !reduceCbs_->IsDocPrinterCB());
  }

  // All are called; the result is the first that is not 0.
  void InvokeStartDocCallbacks(const TimeAndUniq* createTime, const TimeAndUniq* updateTime,
                               const TimeAndUniq* deleteTime) const;
  int InvokeStartNodeCallbacks(DocKeyValue* kv) const;
  int InvokeEndNodeCallbacks(DocKeyValue* kv, FPTreeNodeV2* node,
                             JsonReduceDocKeyValueStackContext* fieldCtx) const;
  void InvokeEndDocCallbacks(Document* doc) const;

  const JsonRCRV2& reducer;
  Arena* const arena;
  int error = 0;  // ends the merge
  uint32_t depth = 0;
  bool jsonProjectionContainsArray = false;  // a path has picked among elements

 private:
  template <class Callback, class... Args>
  int Invoke(Callback JsonRCRV2Callbacks::* which, Args... args) const;

  JsonRCRV2Callbacks* reduceCbs_;
};

// The versions of a row, or of one map or array in it.
class JsonRCRV2ReduceDocStackContext {
 public:
  // `projection` is the node of this level, or null if all of it is wanted. The delete time is that
  // of the enclosing field.
  JsonRCRV2ReduceDocStackContext(JsonRCRV2ReduceContext* reduceCtx, FPTreeNodeV2* projection,
                                 bool isArray, const TimeAndUniq& deleteTime);

  // The merged document, or null. Of a row's versions some may be null.
  Document* ReduceRootDoc(std::span<Document* const> versions);
  Document* ReduceDoc(std::span<Document* const> versions);

 private:
  friend class JsonReduceDocKeyValueStackContext;

  void PreprocessRootDoc(std::span<Document* const> versions);
  bool CanPassOnAsItIs(bool hasDeletes) const;
  Document* RowDeleteMarker() const;
  void AdjustDocTimes();

  Document* MergeChildren();
  bool InitializeDocParsers();
  void HandlePreserveOrder();
  void MergeProjectedElements();
  void MergeCollectedField();

  // Gather the versions of the next child: the first that is left, if any, or the one of a name.
  bool CollectNextMinKVs();
  void CollectKVsForProjectedField(StringRef name);
  DocKeyValue* NextChildOf(uint32_t version);
  void CollectKeyValues();

  JsonRCRV2ReduceContext* const reduceCtx_;
  const JsonRCRV2& reducer_;
  const bool isArray_;
  const bool projectionNeeded_;
  FPTreeNodeV2::ChildIterator childItr_;
  FPTreeNodeV2* childNode_ = nullptr;  // of the child being merged

  TimeAndUniq createTime_, updateTime_;  // of a row: the earliest, the latest
  TimeAndUniq deleteTime_;
  std::span<Document* const> docs_;
  Document* mDoc_ = nullptr;

  // These have room for one entry a version.
  uint32_t* kvIndex_ = nullptr;            // the first slot that is not merged yet
  DocInfo* docInfo_ = nullptr;             // null unless the order of fields is merged
  uint32_t* matches_ = nullptr;            // the versions that have the child being merged,
  DocKeyValue** valuesToMerge_ = nullptr;  // what they have,
  DocKeyValue** selected_ = nullptr;       // and what counts of that
  uint32_t nMatches_ = 0;
};

// The versions of one field or element. One with a create time is a whole value; one without is a
// delete, or a change inside a map or an array.
class JsonReduceDocKeyValueStackContext {
 public:
  // For the child that the level has gathered.
  explicit JsonReduceDocKeyValueStackContext(JsonRCRV2ReduceDocStackContext* level);

  // The merged field, or null. The level must append it next, if at all.
  DocKeyValue* ReduceDocKeyValue();

  // The versions that no delete hides. There can be some though the paths leave nothing of them.
  std::span<DocKeyValue* const> survivors() const { return {level_->selected_, nKeyValue_}; }

  std::span<DocKeyValue* const> versions() const {
    return {level_->valuesToMerge_, level_->nMatches_};
  }
  const TimeAndUniq& deleteTime() const { return maxDeleteTime_; }

 private:
  void TellAbsentField();
  void DetermineMergedFieldType();
  void CollectKVsOfMergedFieldType();
  FPTreeNodeV2* ProjectionBelow() const;
  DocKeyValue* MergeContainers();
  DocKeyValue* GenerateMergedKeyValue(DocValue* value) const;
  DocKeyValue* HandleNullKeyValue() const;
  DocKeyValue* NewDeleteMarker() const;
  void UpdateDocInfo() const;

  JsonRCRV2ReduceDocStackContext* const level_;
  JsonRCRV2ReduceContext* const reduceCtx_;
  FPTreeNodeV2* const curNode_;
  FIELDTYPE maxUpdateTimeType_ = FIELD_TYPE_EOD;
  uint32_t nKeyValue_ = 0;
  uint32_t minCTIndex_ = 0;  // the version that gave minCreateTime_
  TimeAndUniq minCreateTime_, maxUpdateTime_, maxDeleteTime_;
  TimeAndUniq maxPartialUpdateTime_;
};

}  // namespace kivo::fs
