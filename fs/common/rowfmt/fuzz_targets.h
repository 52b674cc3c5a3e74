// Each decoder and reducer as a function of bytes, for the hostile-bytes test and for fuzzers. It
// returns the decoder's code, and uses what was decoded, so that a sanitizer sees bad pointers. All
// memory that grows with the input comes from the arena.
#pragma once

#include <string>

#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/merge/binary_reducer.h"
#include "fs/common/rowfmt/merge/json_reducer.h"
#include "fs/common/rowfmt/merge/partial_decoder.h"
#include "fs/common/rowfmt/parsed_row.h"

namespace kivo::fs::fuzz {

using Target = int (*)(const char* bytes, size_t length, Arena* arena);

inline void Use(Document* doc, Arena* arena) {
  // Reducers and decoders may leave no document, so callers pass on what they got without a test.
  if (!doc) return;
  // The fixed size bounds the text, however large the decoded document is.
  char text[2000];
  uint32_t length = 0;
  doc->ToString(text, sizeof text, &length, true);
  Document* copy = doc->CopyToArena(arena);
  // Only the copy is sorted, so Equals meets the two with their fields possibly in different
  // order.
  copy->SortRecursive();
  copy->Equals(doc);
  Document::ValidateOrderOfField(doc);
  StringRef stored;
  (void)doc->SerializeToArena(arena, true, &stored);  // odd times may well be refused
}

inline int DecodeRow(const char* bytes, size_t length, Arena*) {
  ParsedRow row;
  row.Clear(bytes);
  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow);
  if (int err = decoder.Decode(bytes, length, &row)) return err;
  std::string all;
  // The values of all columns lie in one list, so this index runs on across columns: with 2 and 1
  // versions the first column takes 0 and 1, the second 2. An index beyond the list throws in at()
  // and is not read.
  size_t next = 0;
  for (const Colinfo& column : row.vcolinfo) {
    all += row.Name(column);
    for (int i = 0; i < column.versions; i++) all += row.Value(row.vvalinfo.at(next++));
  }
  return 0;
}

inline int ReduceRow(const char* bytes, size_t length, Arena*) {
  BinaryRowColReducerV2 reducer;
  // The last flag follows the parity of the length, so inputs of different length reach both
  // settings.
  reducer.Init(0, 0, INT64_MAX, 0, 0, 0, 10, 0, nullptr, nullptr, true, length % 2);
  // The row is merged with itself, which makes two inputs with equal keys out of one.
  const char* inputs[] = {bytes, bytes};
  const size_t lengths[] = {length, length};
  std::string out;
  return reducer.Reduce(2, inputs, lengths, StringPrinter, &out);
}

inline int ParseDocument(const char* bytes, size_t length, Arena* arena) {
  Document* doc;
  const int err = RowColDecoder::DecodeJsonDocFromBuffer(arena, bytes, length, true, nullptr, &doc);
  // The document is used before the code is returned, so what a failed decode leaves behind is
  // exercised too. This needs `doc` to be set on failure as well.
  Use(doc, arena);
  return err;
}

inline int ParseLazily(const char* bytes, size_t length, Arena* arena) {
  Document* doc;
  const int err =
      RowColDecoder::DecodeJsonDocFromBuffer(arena, bytes, length, false, nullptr, &doc);
  Use(doc, arena);
  // A lazy parse can succeed on bytes whose inner parts are bad; decoding the rest brings out that
  // error.
  return err ? err : doc->EnsureFullyDecoded();
}

inline int Decompress(const char* bytes, size_t length, Arena* arena) {
  bool compressed;
  uint32_t size;
  if (int err = Document::ComputeSizePostUncompression({bytes, length}, &compressed, &size)) {
    return err;
  }
  // Plain input also goes through compression, with the length choosing one of four values for the
  // third argument. The result is dropped.
  if (!compressed) Document::CompressSerializedDoc({bytes, length}, true, length % 4, arena);
  // The size comes from the input's own header, so the buffer is allocated from it and the same
  // sum is passed on as the limit.
  auto* out = reinterpret_cast<char*>(arena->Allocate(size + 8192));
  return Document::DecompressSerializedDoc({bytes, length}, out, size + 8192, &size);
}

inline int ReduceDocument(const char* bytes, size_t length, Arena* arena) {
  const char* const paths[] = {"a[].b", "b[1]", "c"};
  // The lengths must match the paths above, as no terminator is counted: a[].b has 5 bytes.
  const size_t pathLengths[] = {5, 4, 1};
  const char* inputs[] = {bytes, bytes};
  const size_t lengths[] = {length, length};
  // Both modes run on a fresh reducer, and only the final one is given the three paths. An error
  // in the first pass ends the target.
  for (const bool isFinal : {false, true}) {
    JsonRCRV2 reducer;
    reducer.InitReducerOnly(isFinal, 0, isFinal ? 3 : 0, paths, pathLengths, !isFinal, 5, true,
                            isFinal, true);
    Document* merged = nullptr;
    JsonRCRV2Callbacks collect(&merged, nullptr, nullptr, nullptr, copyMergedDoc, true);
    if (int err = reducer.ReduceJson(arena, 2, inputs, lengths, nullptr, &collect)) return err;
    Use(merged, arena);
  }
  return 0;
}

// As the start of a document, and as fields two levels down in one.
inline int DecodePieces(const char* bytes, size_t length, Arena* arena) {
  PartialReadInfo first, inner;
  if (int err = RowColDecoder::DecodeRowIndexHeader(bytes, length, &first.rowIdxHdr)) return err;
  first.buf = bytes;
  first.readLen = length;
  // The second piece starts as a copy, so it shares the decoded header and the buffer before its
  // offset is moved.
  inner = first;
  // Short input is clamped: with 5 bytes the offset is 5 and the piece is empty, and readLen
  // cannot wrap below zero.
  inner.readOffset = std::min<size_t>(length, 8);
  inner.buf += inner.readOffset;
  inner.readLen -= inner.readOffset;
  // The length is given because the key contains zero bytes; taken as a C string it would end
  // after "a".
  inner.startKey = {"a\0b\0c", 5};
  // The inner piece needs entries for its ancestors, and the root's own info stands in for all
  // three.
  for (int i = 0; i < 3; i++) *inner.startRIE.add_ancestorsinfo() = first.rowIdxHdr.rootinfo();
  const PartialReadsVector pieces = {&first, &inner};
  Document* doc;
  const int err =
      RowColDecoder::DecodePartialJsonDocFromBuffer(arena, {}, &pieces, true, nullptr, true, &doc);
  Use(doc, arena);
  return err;
}

// One signature for all lets a test or fuzzer loop over the targets; those for rows and for
// documents are listed apart.
inline constexpr Target kRowTargets[] = {DecodeRow, ReduceRow};
inline constexpr Target kDocumentTargets[] = {ParseDocument, ParseLazily, Decompress,
                                              ReduceDocument, DecodePieces};

}  // namespace kivo::fs::fuzz
