// Reading a few fields of a long stored document from pieces of it, by its index (row_index.h).
// RowColDecoder::DecodePartialJsonDocFromBuffer merges the pieces.
#pragma once

#include <string>

#include "fs/common/rowfmt/bytes.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

class Arena;
class Document;

// A piece. It starts where the document does or at an entry of the index, and may end anywhere.
struct PartialReadInfo {
  const char* buf = nullptr;
  uint32_t readOffset = 0;  // in the document
  uint32_t readLen = 0;
  RowIndexEntry startRIE;
  StringRef startKey;
  StringRef endKey;
  RowIndexHeader rowIdxHdr;
  bool skipRead = false;  // its bytes are those of the piece before it
  bool mergeNext = false;
};

// The key that the index has for a path of names.
std::string convertToComparable(StringRef path);

// A root with the fields of the piece and the maps around them, which it makes of the entry and its
// key `start`. A scalar that the end cuts is left out; a map or an array keeps its whole children.
// Null for anything malformed, and `b` has the error then.
Document* ParseDocFromPartialRowCol(ByteReader* b, Arena* arena, const RowIndexEntry& rie,
                                    StringRef start, StringRef target,
                                    const RowIndexHeader& riHeader, uint32_t offset);

}  // namespace kivo::fs
