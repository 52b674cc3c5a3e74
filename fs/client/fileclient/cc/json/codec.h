// Between a document and the parts that its table stores, one for each family. All that is made
// lies in the caller's arena.
#pragma once

#include <span>

#include "fs/client/fileclient/cc/json/family_paths.h"
#include "fs/common/rowfmt/json_record.h"

namespace kivo::fs {

struct PerCFRowCol {
  int cfid = 0;
  StringRef cfRowCol = {};
};

struct JsonCoDec {
  // The parts that have bytes, by ascending id, compressed where the table asks for it. None for
  // an empty document. EINVAL for one that can't be written. The record keeps its fields.
  [[nodiscard]] static int encode(Arena* arena, Inode& table, JsonRecord* rec,
                                  std::span<PerCFRowCol>* parts);

  // Gives a record that has no document yet the one of these parts, into whose bytes it points.
  // `rowTs`, unless 0, stands for the times that the writer left open. EINVAL or the parser's error
  // for a bad part, EAGAIN for one of a family that the map lacks.
  [[nodiscard]] static int decode(Arena* arena, const CfIdPathMap* cfIdMap,
                                  std::span<const PerCFRowCol> parts, JsonRecord* retJsonRec,
                                  uint64_t rowTs = 0);
  // The same by the table's schema. An unknown family first costs a refresh, so the caller may
  // wait.
  [[nodiscard]] static int decode(Arena* arena, Inode& table, std::span<const PerCFRowCol> parts,
                                  JsonRecord* retJsonRec);

  // ---- The steps of decoding

  // Places a family's content at the rest of its path, unless what is there has replaced it.
  [[nodiscard]] static int appendCFKV(Arena* arena, bool isDelete, Document* doc,
                                      JsonFieldNameParser* parser, DocKeyValue* docKV);
  static void fixReferenceTime(Document* doc, const TimeAndUniq& rowTs);
  // Raises the field's update time to those along the rest of the path, and returns it.
  static TimeAndUniq fixUpdateTime(DocKeyValue* docKV, JsonFieldNameParser* parser);
};

}  // namespace kivo::fs
