/*
 * Takes the versions of a JSON row, as documents or as encoded buffers, and returns one merged
 * document or an error number. Buffers are decoded first and then go the same way as documents:
 * the field paths become a tree, expired versions lose their slots, and a level object on the
 * stack merges the rest. One context, shared by the levels of a merge, carries the arena, the
 * error and the callbacks. Init has to come before callbacks are added, since it drops those it
 * finds. The forms that return a document run the others with a callback that collects the result.
 */
#include "fs/common/rowfmt/merge/json_reducer.h"

#include <cstdio>
#include <optional>
#include <string>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/merge/json_merge.h"
#include "fs/common/rowfmt/rowcol_decoder.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

std::string TextOf(Document* doc) {
  // The buffer has a fixed size, and the text is cut to the length that ToString reports.
  std::string text(65536, '\0');
  uint32_t length = 0;
  (void)doc->EnsureFullyDecoded();  // the merge meets a failure again
  doc->ToString(text.data(), text.size(), &length, true);
  return text.substr(0, length);
}

void PrintOutput(Document* merged) {
  if (merged) {
    printf("REDUCED DOC %s\n", TextOf(merged).c_str());
  } else {
    printf("Reducer output is NULL");
  }
  fflush(nullptr);
}

template <class... Args>
void DebugPrint(const char* format, Args... args) {
  if (!enableReducerTracesV2) return;
  printf(format, args...);
  fflush(nullptr);
}

// Runs a merge with the callback that only collects its result.
template <class Merge>
Document* ResultOf(Merge merge) {
  // Stays null if the end of the document is never told, as with no versions at all. The last
  // argument marks the callback as a mere collector, so a single version can still be handed on
  // without visiting its fields.
  Document* merged = nullptr;
  JsonRCRV2Callbacks collect(&merged, nullptr, nullptr, nullptr, copyMergedDoc, true);
  return merge(&collect) == 0 ? merged : nullptr;
}

}  // namespace

template <class Callback, class... Args>
int JsonRCRV2ReduceContext::Invoke(Callback JsonRCRV2Callbacks::* which, Args... args) const {
  // A result that is not 0 does not stop the round: if three callbacks return 0, 5 and 7, all
  // three run and the result is 5. The call sits in the condition itself, before `first` is
  // tested.
  int first = 0;
  auto call = [&](const JsonRCRV2Callbacks& set) {
    if (!(set.*which)) return;
    if constexpr (std::is_void_v<decltype((set.*which)(set.ctx_, args...))>) {
      (set.*which)(set.ctx_, args...);
    } else if (const int result = (set.*which)(set.ctx_, args...); !first) {
      first = result;
    }
  };
  for (const JsonRCRV2Callbacks& set : reducer.cbs_) call(set);
  for (const JsonRCRV2Callbacks* set = reduceCbs_; set; set = set->next_) call(*set);
  return first;
}

void JsonRCRV2ReduceContext::InvokeStartDocCallbacks(const TimeAndUniq* createTime,
                                                     const TimeAndUniq* updateTime,
                                                     const TimeAndUniq* deleteTime) const {
  Invoke(&JsonRCRV2Callbacks::docStartCB_, createTime, updateTime, deleteTime);
}

int JsonRCRV2ReduceContext::InvokeStartNodeCallbacks(DocKeyValue* kv) const {
  return Invoke(&JsonRCRV2Callbacks::kvStartCB_, kv);
}

int JsonRCRV2ReduceContext::InvokeEndNodeCallbacks(
    DocKeyValue* kv, FPTreeNodeV2* node, JsonReduceDocKeyValueStackContext* fieldCtx) const {
  return Invoke(&JsonRCRV2Callbacks::kvEndCB_, kv, node, fieldCtx);
}

void JsonRCRV2ReduceContext::InvokeEndDocCallbacks(Document* doc) const {
  Invoke(&JsonRCRV2Callbacks::docEndCB_, doc);
}

void JsonRCRV2::Init(int64_t minCellTS, int64_t minDelEntryTS, int64_t reqMinCellTS, int nField,
                     const char* const* field, const size_t* fieldLen, const bool* fieldForSI,
                     bool keepDeletes, int ttl, bool insOrder, bool isFinalReduce, bool readAllCFs,
                     bool isSkarel) {
  RowColReducerV2::Init(minCellTS, minDelEntryTS, reqMinCellTS, nField, field, fieldLen, fieldForSI,
                        keepDeletes);
  ttl_ = ttl;
  insertionOrder_ = insOrder;
  isFinalReduce_ = isFinalReduce;
  readAllCFs_ = readAllCFs;
  isSkarel_ = isSkarel;
  // This and the callbacks go back to their defaults, so SetMergeDelete and AddCallback have an
  // effect only after Init.
  mergeDeletes_ = false;
  ReleaseCallbacks();
}

// A version that lives keeps alive whatever had not expired when it was created.
void JsonRCRV2::PreprocessDocsForTTLExpiry(std::span<Document*> docs) const {
  // The later of the two bounds applies, and without a positive one nothing expires. The bound
  // then sinks to the create time less the TTL of each version that lives. With a bound of 1000
  // and a TTL of 100, a version created and updated at 1020 lowers it to 920, which brings back
  // one updated at 950.
  int64_t threshold = std::max(minCellTS_, reqMinCellTS_);
  if (threshold <= 0) return;
  DebugPrint("PreprocessDocsForTTLExpiry: numdocs %zu, minTs %lx, ttl %lx\n", docs.size(),
             threshold, int64_t{ttl_});
  auto updated = [](Document* doc) { return SignedTime(*doc->timeDescriptor().GetUpdateTime()); };
  bool skipped = false;
  for (size_t next = 0; next < docs.size();) {
    const size_t i = next++;
    if (!docs[i]) continue;
    const uint64_t created = docs[i]->timeDescriptor().GetCreateTime()->time_;
    DebugPrint("doc index %zu, updatetime %lx, createtime %lx\n", i, updated(docs[i]), created);
    // The subtraction wraps in unsigned numbers and the cast makes it negative again: created at
    // 50 with a TTL of 100 gives -50.
    const auto keptSince = static_cast<int64_t>(created - ttl_);
    if (updated(docs[i]) < threshold) {
      DebugPrint("skipping doc at index %zu\n", i);
      skipped = true;
    } else if (created && keptSince < threshold) {
      threshold = keptSince;
      // A version passed over earlier may live under the lower bound, so the walk starts again. It
      // comes to an end because the bound sinks with each restart and there are only so many
      // create times.
      if (skipped) next = 0;
      skipped = false;
    }
  }
  DebugPrint("PreprocessDocsForTTLExpiry: calculated mints %lx\n", threshold);
  // Slots are cleared only now that the bound is final; during the walk a cleared version could
  // not have come back.
  for (size_t i = 0; i < docs.size(); i++) {
    if (!docs[i] || updated(docs[i]) >= threshold) continue;
    DebugPrint("Skipping doc index %zu, updatetime %lx\n", i, updated(docs[i]));
    docs[i] = nullptr;
  }
}

void JsonRCRV2::PrintInput(std::span<Document*> docs) const {
  for (int i = 0; i < nField_; i++) {
    printf("Reducer Projection Field #%d, %.*s\n", i, static_cast<int>(fieldLen_[i]), field_[i]);
  }
  printf("Reduce keepDeletes_ %u\n", keepDeletes_);
  printf("Reducer input numdocs %zu\n", docs.size());
  for (size_t i = 0; i < docs.size(); i++) {
    if (docs[i]) printf("Reducer DOC #%zu\n %s\n", i, TextOf(docs[i]).c_str());
  }
  fflush(nullptr);
}

int JsonRCRV2::Reduce(Arena* arena, int nDocs, Document** docs, const TimeAndUniq* /*defV*/,
                      RowMeta* meta, JsonRCRV2Callbacks* cbs) {
  // A negative count is taken as no versions. The result is then 0, and no callback is called.
  const std::span versions(docs, std::max(nDocs, 0));
  if (printJsonDocs) PrintInput(versions);
  JsonRCRV2ReduceContext ctx(*this, arena, cbs);
  Document* merged = nullptr;
  if (!versions.empty()) {
    // The tree is declared out here because the merge keeps pointers to its nodes until it is
    // done. Without fields there is no tree, and the null root asks for the whole row.
    std::optional<FPTreeV2> tree;
    if (nField_ > 0) tree.emplace();
    for (int i = 0; i < nField_; i++) {
      // A malformed path ends the call before any version has expired or been merged.
      if (int err = tree->Insert(Field(i), fieldForSI_ && fieldForSI_[i])) return err;
    }
    PreprocessDocsForTTLExpiry(versions);
    JsonRCRV2ReduceDocStackContext root(&ctx, tree ? tree->getRoot() : nullptr, false, {});
    merged = root.ReduceRootDoc(versions);
    // The error is looked at before the result, since a merge that failed may still have returned
    // a document.
    if (ctx.error) return ctx.error;
    if (merged) merged->SetCreatedWithJsonProjectionWithArray(ctx.jsonProjectionContainsArray);
    ctx.InvokeEndDocCallbacks(merged);
  }
  if (merged && meta) {
    const TimeDescriptor& times = merged->timeDescriptor();
    // A delete time alone does not make the row deleted: one that was created again after its
    // delete has a create time as well.
    if (times.GetDeleteTime()->IsValid() && !times.GetCreateTime()->IsValid()) meta->SetIsDelete();
    if (merged->HasDeletes()) meta->SetHasDeletes();
  }
  if (printJsonDocs) PrintOutput(merged);
  return 0;
}

int JsonRCRV2::ReduceJson(Arena* arena, int nBufs, const char* const* buf, const size_t* bufLen,
                          const RowColTime* defV, JsonRCRV2Callbacks* cb) {
  auto* docs = ArenaArray<Document*>(arena, std::max(nBufs, 0));
  for (int i = 0; i < nBufs; i++) {
    // Each buffer has its own default at the same index, so `defV` needs `nBufs` entries unless it
    // is null.
    const TimeAndUniq rowTs =
        defV ? TimeAndUniq(defV[i].EntryTS(), defV[i].MsUniq()) : TimeAndUniq();
    // Lengths that do not fit in 32 bits are refused before decoding. The first buffer that fails
    // ends the call, so no callback has run by then.
    if (int err = bufLen[i] > UINT32_MAX ? EINVAL
                                         : RowColDecoder::DecodeJsonDocFromBuffer(
                                               arena, buf[i], bufLen[i], false, &rowTs, &docs[i])) {
      KTRACE(DB, Err, "Failed to decode the document from rowcol, err %u", err);
      return err;
    }
  }
  // The defaults were used up in decoding, so none are passed on.
  return Reduce(arena, nBufs, docs, nullptr, nullptr, cb);
}

Document* JsonRCRV2::Reduce(Arena* arena, int nDocs, Document** docs, const TimeAndUniq* defV,
                            RowMeta* meta) {
  return ResultOf([&](auto* collect) { return Reduce(arena, nDocs, docs, defV, meta, collect); });
}

Document* JsonRCRV2::ReduceJson(Arena* arena, int nBufs, const char* const* buf,
                                const size_t* bufLen, const RowColTime* defV) {
  return ResultOf(
      [&](auto* collect) { return ReduceJson(arena, nBufs, buf, bufLen, defV, collect); });
}

}  // namespace kivo::fs
