// Reads the cells of one column family of a row, or a JSON document. Nothing is copied: names and
// values point into the caller's bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/rowcol_time.h"

namespace kivo::fs {

class Arena;
class Document;
class RowIndexHeader;
struct FamilyConstraint;
struct JsonParserCallbacks;
struct PartialReadInfo;
struct TimeAndUniq;

using PartialReadsVector = std::vector<PartialReadInfo*>;

// Where RowColParseNext stands in a binary row.
struct RowColParseCtx {
  enum State { kInit, kFoundBaseTS, kFoundField, kFoundValue, kFinished };

  // `defaultTime` gives uncompressed times their entry time, kRowColDefaultVersion its meaning, and
  // all times their merge sequence.
  void Init(const char* buffer, size_t length,
            const RowColTime& defaultTime = {0, kRowColDefaultVersion, 0, 0}) {
    *this = {};
    buf = buffer;
    bufLeft = length;
    defaultTS = defaultTime;
  }

  StringRef name() const { return {field.name, field.nameLen}; }
  StringRef payload() const { return {value.data, value.dataLen}; }  // as stored, with its length
  StringRef bytes() const { return payload().substr(value.binOffset); }

  State state = kInit;
  const char* buf = nullptr;
  size_t bufLeft = 0;
  RowColTime defaultTS;
  int64_t baseTS = 0;
  RowColTime rctime;  // of the value
  struct {
    const char* name;  // null before the first column
    size_t nameLen;
  } field{};
  struct {
    bool isLast;
    RowColValType type;
    const char* data;
    size_t binOffset;  // the size of the length in front of a binary value, else 0
    size_t dataLen;
  } value{};
};

// Steps to the next token or to the end. Returns 0, or -1 for a malformed row and after the end.
[[nodiscard]] int RowColParseNext(RowColParseCtx* ctx);

class RowColDecoder {
 public:
  // Each value is told by StartValue and then one of the four that follow it. Deletes of the whole
  // row come before the first column.
  struct TokenCallbacks {
    void (*StartColumn)(void* cbarg, const char* name, size_t len);
    void (*StartValue)(void* cbarg, const RowColTime* time, bool isLast);
    void (*GetDelete)(void* cbarg);
    void (*GetExtFile)(void* cbarg, uint32_t cid, uint32_t cinum, uint32_t uniq);
    void (*GetBinary)(void* cbarg, const char* data, size_t len);
    void (*GetDeleteExact)(void* cbarg);
    int (*GetJsonDoc)(void* cbarg, const char* buf, size_t len);
  };

  void Init(const TokenCallbacks* cbs, bool isJson = false) {
    cbs_ = cbs;
    isJson_ = isJson;
  }

  // Returns 0, or -1 for a malformed row or a token whose callback is null; the caller then drops
  // what the callbacks have gathered. A JSON row goes to GetJsonDoc whole, which gives the result.
  [[nodiscard]] int Decode(const char* buf, size_t bufLen, void* cbarg) const;

  // Parses a stored document into a new one, which is there after a failure, too. `rowTs`, if any,
  // is the row's time unless the bytes hold one.
  [[nodiscard]] static int DecodeJsonDocFromBuffer(Arena* arena, const char* buf, uint32_t len,
                                                   bool fullDecode, const TimeAndUniq* rowTs,
                                                   JsonParserCallbacks* const* parserCbs,
                                                   uint32_t numParserCbs, Document** docp);
  [[nodiscard]] static int DecodeJsonDocFromBuffer(Arena* arena, const char* buf, uint32_t len,
                                                   bool fullDecode, const TimeAndUniq* rowTs,
                                                   JsonParserCallbacks* parserCb, Document** docp) {
    return DecodeJsonDocFromBuffer(arena, buf, len, fullDecode, rowTs, &parserCb, parserCb ? 1 : 0,
                                   docp);
  }
  [[nodiscard]] static int DecodeJsonDocFromBuffer(Arena* arena, const char* buf, uint32_t len,
                                                   bool fullDecode, const TimeAndUniq* rowTs,
                                                   Document** docp) {
    return DecodeJsonDocFromBuffer(arena, buf, len, fullDecode, rowTs, nullptr, 0, docp);
  }

  // The times of a stored document, from its first bytes; and a document that has nothing else.
  [[nodiscard]] static int DecodeRowIndexHeader(const char* buf, uint32_t len,
                                                RowIndexHeader* header);
  static void DecodeJsonDocFromRowIndexHeader(Arena* arena, const RowIndexHeader& rih,
                                              Document** docp);

  // The fields that `fc` names, from pieces of a stored document (partial_decoder.h). They are
  // always decoded fully. *docp is null if nothing of the row is left.
  [[nodiscard]] static int DecodePartialJsonDocFromBuffer(Arena* arena, const FamilyConstraint& fc,
                                                          const PartialReadsVector* partialBufs,
                                                          bool fullDecode, const TimeAndUniq* rowTs,
                                                          bool insOrder, Document** docp);

 private:
  bool TellValue(const RowColParseCtx& ctx, void* cbarg) const;

  const TokenCallbacks* cbs_ = nullptr;
  bool isJson_ = false;
};

}  // namespace kivo::fs
