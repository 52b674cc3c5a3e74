// The state of one walk over a document: to size it, to write it or to parse it.
#pragma once

#include <cstdint>
#include <optional>

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/time_and_uniq.h"

namespace kivo::fs {

class DocKeyValue;
class Document;
class RowIndexInfo;
struct SerFamInfo;

// Watches a parse. Each may be null. A field's callback ends the parse by a result other than 0.
struct JsonParserCallbacks {
  using DocNode = void (*)(void* ctx, Document* root);
  using KvStart = int (*)(void* ctx, DocKeyValue* field, int offset);
  using KvEnd = int (*)(void* ctx, DocKeyValue* field);

  void Init(void* context, DocNode docStart, KvStart kvStart, KvEnd kvEnd, DocNode docEnd) {
    *this = {context, docStart, kvStart, kvEnd, docEnd};
  }

  void* ctx = nullptr;
  DocNode DocStartNode = nullptr;  // after the header
  KvStart KvStartNode = nullptr;   // before the value, which is empty yet
  KvEnd KvEndNode = nullptr;       // after a value that was read whole
  DocNode DocEndNode = nullptr;    // after the body, even a bad one
};

inline constexpr uint32_t kNumParserCbs = 6;

// Document::InitContext prepares it.
struct DocumentSerializeContext {
  DocumentSerializeContext() = default;
  DocumentSerializeContext(const DocumentSerializeContext&) = delete;
  DocumentSerializeContext& operator=(const DocumentSerializeContext&) = delete;

  TimeAndUniq rowTs;
  // What the times of this level are coded against: the row's time in the root, else the update
  // time of the enclosing field.
  const TimeAndUniq* parentTs = &rowTs;
  uint32_t depth = 0;         // the levels that the walk is inside of
  bool isRoot_ = false;       // the header comes next
  bool storeFullTs_ = false;  // false: every time that is there is stored as the parent's
  bool hasDeletes_ = false;   // a delete marker was met
  bool hasDeletesInHeader_ = false;

  // Sizing and writing
  int error = 0;  // why the document can't be written
  uint32_t numElementsInArray = 0;
  bool isArrayInDocPath_ = false;
  RowIndexInfo* rowIndexInfo = nullptr;
  SerFamInfo* const* multiCFSerInfo = nullptr;  // the roots of these families are left out
  uint32_t numMultiCFSerInfo = 0;
  uint32_t multiCFSearchHint = 0;

  // Parsing
  bool fullDecode_ = true;
  std::optional<StringRef> targetKey;  // with one, the bytes may well end early: no trace then
  JsonParserCallbacks* const* parserCbList = nullptr;
  uint32_t numParserCbs = 0;
};

}  // namespace kivo::fs
