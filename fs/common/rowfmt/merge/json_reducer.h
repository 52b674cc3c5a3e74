// Merges the stored versions of a JSON row into one document.
#pragma once

#include <span>
#include <vector>

#include "fs/common/rowfmt/merge/row_reducer.h"

namespace kivo::fs {

class DocKeyValue;
class FPTreeNodeV2;
class JsonRCRV2ReduceContext;
class JsonReduceDocKeyValueStackContext;

// Has the reducer print on standard output how it treats the times of rows.
inline bool enableReducerTracesV2 = false;

// Watches a merge, as one of a chain. Each callback may be null.
struct JsonRCRV2Callbacks {
  // The create time is null if the row has none.
  using DocStartNode = void (*)(void* ctx, const TimeAndUniq* createTime,
                                const TimeAndUniq* updateTime, const TimeAndUniq* deleteTime);
  // Gets one of the field's versions. A result other than 0 leaves the field out.
  using KvStartNode = int (*)(void* ctx, DocKeyValue* kv);
  // The merged field and document are null if nothing is left of them.
  using KvEndNode = int (*)(void* ctx, DocKeyValue* mergedKV, FPTreeNodeV2* node,
                            JsonReduceDocKeyValueStackContext* fieldCtx);
  using DocEndNode = void (*)(void* ctx, Document* mergedDoc);

  JsonRCRV2Callbacks(void* ctx, DocStartNode docStart, KvStartNode kvStart, KvEndNode kvEnd,
                     DocEndNode docEnd, bool isDocPrinter = false,
                     JsonRCRV2Callbacks* next = nullptr)
      : ctx_(ctx),
        next_(next),
        docStartCB_(docStart),
        kvStartCB_(kvStart),
        kvEndCB_(kvEnd),
        docEndCB_(docEnd),
        isDocPrinterCB_(isDocPrinter) {}

  // It only collects the result, so the fields need not be visited for its sake.
  bool IsDocPrinterCB() const { return isDocPrinterCB_; }

  void* ctx_;
  JsonRCRV2Callbacks* next_;
  DocStartNode docStartCB_;
  KvStartNode kvStartCB_;
  KvEndNode kvEndCB_;
  DocEndNode docEndCB_;
  bool isDocPrinterCB_;
};

// The DocEndNode whose context is a Document**.
inline void copyMergedDoc(void* ctx, Document* mergedDoc) {
  *static_cast<Document**>(ctx) = mergedDoc;
}

// The newest whole value of a field decides its kind, the larger one on a tie; a delete hides what
// is older; maps and arrays are merged child by child. The order of the versions does not change
// the values. The result lies in the arena and shares much with the versions, or is one of them.
class JsonRCRV2 : public RowColReducerV2 {
 public:
  // The fields are paths. A final reduce gives what a reader sees: only there do indexes in paths
  // pick elements. With `insOrder` fields are numbered in the order in which they were first
  // written. With `readAllCFs`, a final reduce or one that keeps deletes also keeps maps and arrays
  // of which the paths leave nothing. Drops the callbacks.
  void Init(int64_t minCellTS, int64_t minDelEntryTS, int64_t reqMinCellTS, int nField,
            const char* const* field, const size_t* fieldLen, const bool* fieldForSI,
            bool keepDeletes, int ttl, bool insOrder, bool isFinalReduce, bool readAllCFs,
            bool isSkarel);
  void InitReducerOnly(int64_t minCellTS, int64_t minDelEntryTS, int nField,
                       const char* const* field, const size_t* fieldLen, bool keepDeletes, int ttl,
                       bool insOrder, bool isFinalReduce, bool readAllCFs) {
    Init(minCellTS, minDelEntryTS, ReducerMinVersion, nField, field, fieldLen, nullptr, keepDeletes,
         ttl, insOrder, isFinalReduce, readAllCFs, false);
  }
  void InitWithoutProjection(int64_t minCellTS, int64_t minDelEntryTS, bool keepDeletes, int ttl,
                             bool insOrder, bool isFinalReduce, bool readAllCFs) {
    InitReducerOnly(minCellTS, minDelEntryTS, 0, nullptr, nullptr, keepDeletes, ttl, insOrder,
                    isFinalReduce, readAllCFs);
  }

  // Callbacks for every merge, called in this order and before those of a call.
  void AddCallback(void* ctx, JsonRCRV2Callbacks::DocStartNode docStart,
                   JsonRCRV2Callbacks::KvStartNode kvStart, JsonRCRV2Callbacks::KvEndNode kvEnd,
                   JsonRCRV2Callbacks::DocEndNode docEnd) {
    cbs_.emplace_back(ctx, docStart, kvStart, kvEnd, docEnd);
  }
  void ReleaseCallbacks() { cbs_.clear(); }

  // Only carried.
  void SetMergeDelete(bool merge) { mergeDeletes_ = merge; }
  bool MergeDelete() const { return mergeDeletes_; }

  // The versions are decoded and sorted in place, and the slots of expired ones become null. For a
  // malformed path or version the result is its error, and the end of the document is not told.
  using RowColReducerV2::Reduce;
  [[nodiscard]] int Reduce(Arena* arena, int nDocs, Document** docs, const TimeAndUniq* defV,
                           RowMeta* meta, JsonRCRV2Callbacks* cbs) override;
  // The entry time of a default is the row time of a version that has none.
  [[nodiscard]] int ReduceJson(Arena* arena, int nBufs, const char* const* buf,
                               const size_t* bufLen, const RowColTime* defV,
                               JsonRCRV2Callbacks* cb) override;

  // The merged document; null if there is none, and after an error.
  Document* Reduce(Arena* arena, int nDocs, Document** docs, const TimeAndUniq* defV,
                   RowMeta* meta);
  Document* ReduceJson(Arena* arena, int nBufs, const char* const* buf, const size_t* bufLen,
                       const RowColTime* defV);

 private:
  friend class JsonRCRV2ReduceContext;
  friend class JsonRCRV2ReduceDocStackContext;
  friend class JsonReduceDocKeyValueStackContext;

  void PreprocessDocsForTTLExpiry(std::span<Document*> docs) const;
  void PrintInput(std::span<Document*> docs) const;

  int ttl_ = 0;  // in milliseconds
  bool insertionOrder_ = false;
  bool isFinalReduce_ = false;
  bool readAllCFs_ = false;
  bool isSkarel_ = false;
  bool mergeDeletes_ = false;
  std::vector<JsonRCRV2Callbacks> cbs_;
};

}  // namespace kivo::fs
