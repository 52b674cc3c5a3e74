/*
 * Serializes an empty JSON document, marked as updated and deleted at kRefTime, on the first call
 * and hands out the same bytes from then on.
 */
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/common/memory/arena.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

std::string initJsonCFDeleteBuf() {
  Arena arena;
  Document* document = Document::Alloc(&arena);
  document->SetUpdateTimeValid(kRefTime);
  document->SetDeleteTimeValid(kRefTime);
  document->SortChildren();

  std::string bytes;
  RowColEncoder encoder;
  encoder.Init(&StringPrinter, &bytes, /*isJson=*/true, document);
  bytes.reserve(encoder.JsonDocGetSerializedSize());
  if (encoder.SerializeJsonDoc() != 0) KTRACE(Client, Err, "Serialize failed for family delete\n");
  return bytes;
}

}  // namespace

StringRef jsondeleteCFBuf() {
  // Initialized once even when threads race, and never freed, so the references given out stay
  // valid.
  static const auto* bytes = new std::string(initJsonCFDeleteBuf());
  return *bytes;
}

}  // namespace kivo::fs
