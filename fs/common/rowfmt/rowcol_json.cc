// What the row encoder and decoder do for JSON rows.
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/row_index.h"
#include "fs/common/rowfmt/rowcol_decoder.h"
#include "fs/common/rowfmt/rowcol_encoder.h"

namespace kivo::fs {

int RowColEncoder::JsonDocGetSerializedSize() {
  // Passes the same storeFullTs_ as SerializeJsonDoc with a row index does, so that the size fits
  // what that writes.
  return jsonDoc_ ? static_cast<int>(jsonDoc_->GetRowColSerializedSize(storeFullTs_)) : 0;
}

int RowColEncoder::SerializeJsonDoc(RowIndexInfo* rowIdxInfo) {
  if (!jsonDoc_) return EINVAL;
  out_.Restart();
  const int err = jsonDoc_->RowColSerialize(&out_, storeFullTs_, rowIdxInfo);
  // Prints after the write, when the index has been collected, and also if the write failed.
  if (rowIdxInfo && traceRowIndex) rowIdxInfo->printRowIdx();
  return err;
}

// Unlike the overload above, this one passes on neither storeFullTs_ nor a row index.
int RowColEncoder::SerializeJsonDoc(SerFamInfo** serCFInfo, uint32_t numCF) {
  return jsonDoc_ ? jsonDoc_->RowColSerializeWithMultiCF(&out_, serCFInfo, numCF) : EINVAL;
}

int RowColDecoder::DecodeJsonDocFromBuffer(Arena* arena, const char* buf, uint32_t len,
                                           bool fullDecode, const TimeAndUniq* rowTs,
                                           JsonParserCallbacks* const* parserCbs,
                                           uint32_t numParserCbs, Document** docp) {
  *docp = Document::Alloc(arena);
  // Must come before the parse, so that a time in the bytes takes precedence over the row's.
  if (rowTs) (*docp)->SetRowTs(*rowTs);
  ByteReader reader(buf, len);
  return (*docp)->ParseFromRowCol(&reader, parserCbs, numParserCbs, fullDecode);
}

// Fills the caller's header without allocating a document, which spares the arena when only the
// times are wanted.
int RowColDecoder::DecodeRowIndexHeader(const char* buf, uint32_t len, RowIndexHeader* header) {
  ByteReader reader(buf, len);
  return Document::ParseRowIndexHeaderFromRowCol(&reader, header);
}

// The flag marks the document as one built from times alone, with none of the stored fields in it.
void RowColDecoder::DecodeJsonDocFromRowIndexHeader(Arena* arena, const RowIndexHeader& rih,
                                                    Document** docp) {
  *docp = Document::Alloc(arena);
  (*docp)->ParseFromRowIndexHeader(rih);
  (*docp)->SetIsParsedFromRowIndexHeader(true);
}

}  // namespace kivo::fs
