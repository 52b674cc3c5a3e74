/*
 * Makes a small document from each piece of a long stored one and reduces them to a single result.
 * For a piece that starts inside the document, the maps around its first field are rebuilt from
 * the index entry and its key and kept as a stack with the root at the bottom. The body parser
 * fills the innermost map and moves outwards as maps end. Running out of bytes is a normal end for
 * a piece, while any other error fails the whole call.
 */
#include "fs/common/rowfmt/merge/partial_decoder.h"

#include <cstdio>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/merge/json_reducer.h"
#include "fs/common/rowfmt/row_index.h"
#include "fs/common/rowfmt/rowcol_decoder.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// A map that the piece starts inside of, and the time that its fields are coded against.
struct OpenMap {
  Document* map;
  TimeAndUniq parentTs;
};

// Adds the maps that the key leads through. Keys never cross arrays.
bool OpenAncestors(const RowIndexEntry& entry, StringRef key, std::vector<OpenMap>* open) {
  // The root counts as a level and the last name is the field itself, so a key of three names
  // gives 4 - 1 = 3 maps: the root and two below it. With a single name the field is directly in
  // the root, and there is nothing to open.
  const uint32_t maps = getNumLevels(key) - 1;
  if (maps == 1) return true;
  if (maps > kMaxNesting || entry.ancestorsinfo_size() != static_cast<int>(maps)) return false;
  // Element 0 has the times of the field that the key names, which the piece itself contains. The
  // maps around it start at 1, outermost first.
  for (uint32_t level = 1; level < maps; level++) {
    // These are copies, because the push_back below may move the elements of the vector.
    const auto [outer, outerTs] = open->back();
    Arena* arena = outer->GetArena();
    const StringRef name = key.substr(0, key.find('\0'));
    key.remove_prefix(name.size() + 1);

    DocKeyValue* field = DocKeyValue::Alloc(arena);
    // The name is copied because the key is only a view, and the document may outlive the bytes
    // behind it.
    field->SetKeyValue(ArenaCopy(arena, name.data(), name.size()), name.size(), nullptr);
    field->SetDocument(Document::Alloc(arena, false));
    field->timeDescriptor() = TimesOf(entry.ancestorsinfo(level));
    field->timeDescriptor().Resolve(outerTs);
    outer->AppendElement(field, true);
    open->push_back({field->Container(), *field->timeDescriptor().GetUpdateTime()});
  }
  return true;
}

void Print(const char* before, StringRef key) {
  printf("%s", before);
  for (char c : key) putchar(c);
}

}  // namespace

std::string convertToComparable(StringRef path) {
  std::string key(path);
  std::ranges::replace(key, '.', '\0');
  return key;
}

Document* ParseDocFromPartialRowCol(ByteReader* b, Arena* arena, const RowIndexEntry& rie,
                                    StringRef start, StringRef target,
                                    const RowIndexHeader& riHeader, uint32_t offset) {
  // The error is left in the reader, where the caller picks it up after getting null.
  auto fail = [&](int err) {
    KTRACE(DB, Err, "Failed to parse the partial document 2 %d.", b->Fail(err));
    return nullptr;
  };
  Document* root = Document::Alloc(arena);
  root->ParseFromRowIndexHeader(riHeader);
  DocumentSerializeContext ctx;
  ctx.targetKey = target;
  // Only the first piece contains the header of the document, which has to be consumed before the
  // body. The index header is then applied again over what was parsed, so that all pieces start
  // from the same row time and root times.
  if (offset == 0) {
    if (int err = root->ParseDocHeader(b, &ctx)) return fail(err);
    if (root->rootTimeDescriptor().HasCompression()) return fail(EINVAL);
    root->ParseFromRowIndexHeader(riHeader);
  }
  root->timeDescriptor().Resolve(root->GetRowTs());
  root->InitContext(false, &ctx);

  std::vector<OpenMap> open = {{root, root->GetRowTs()}};
  if (offset != 0 && !OpenAncestors(rie, start, &open)) return fail(EINVAL);
  for (; !open.empty(); open.pop_back()) {  // an end marker leads a level up
    ctx.depth = open.size() - 1;
    // The pointer goes into the stack, which only shrinks in this loop, and not before the map is
    // done.
    ctx.parentTs = &open.back().parentTs;
    const int err = open.back().map->ParseDocBody(b, &ctx);
    // After the bytes run out, the loop still passes through the outer maps, so each of them gets
    // marked as sorted.
    if (err && !b->ranOut()) return fail(err);
    open.back().map->SetIsSorted(true);
    if (traceRowIndex) {
      printf(" curdoc %p up=%lu\n", static_cast<void*>(open.back().map), ctx.parentTs->time_);
    }
  }
  return root;
}

int RowColDecoder::DecodePartialJsonDocFromBuffer(Arena* arena, const FamilyConstraint& fc,
                                                  const PartialReadsVector* partialBufs,
                                                  bool /*fullDecode*/, const TimeAndUniq* rowTs,
                                                  bool insOrder, Document** docp) {
  *docp = nullptr;
  const int count = static_cast<int>(partialBufs->size());
  auto* docs = ArenaArray<Document*>(arena, count);
  const PartialReadInfo* read = nullptr;  // the last piece that has bytes of its own
  for (int i = 0; i < count; i++) {
    const PartialReadInfo& piece = *(*partialBufs)[i];
    // A piece with skipRead takes just the bytes from the earlier piece; its offset, entry and key
    // are its own and must fit those bytes. The first piece cannot skip, as there is nothing to
    // reuse.
    if (!piece.skipRead) read = &piece;
    if (!read) return EINVAL;
    // Pieces and wanted fields go together by position. A piece beyond the last field gets an
    // empty target.
    const std::string target =
        convertToComparable(i < fc.nFields ? StringRef(fc.fields[i], fc.fieldLens[i]) : "");
    if (traceRowIndex) {
      printf(" iter: %d %p %d %d", i, static_cast<const void*>(&piece), piece.skipRead,
             piece.readLen);
      Print(" - ", target);
      Print(" : ", piece.startKey);
      Print(",", piece.endKey);
      if (piece.skipRead) printf(" using prev: %d\n", read->readLen);
      printf("\n");
    }
    ByteReader reader(read->buf, read->readLen, true);
    docs[i] = ParseDocFromPartialRowCol(&reader, arena, piece.startRIE, piece.startKey, target,
                                        piece.rowIdxHdr, piece.readOffset);
    if (!docs[i]) return reader.error();
    if (traceRowIndex) {
      printf(" %d: doc %p numChild = %d\n", i, static_cast<void*>(docs[i]), docs[i]->NumChild());
    }
  }

  JsonRCRV2 reducer;
  // Both time bounds and the ttl are 0 and the merge is final, with deletes dropped: the pieces
  // are parts of one version, not a history. All the paths apply to each piece.
  reducer.Init(0, 0, JsonRCRV2::ReducerMinVersion, fc.nFields, fc.fields, fc.fieldLens,
               fc.fieldForSI,
               /*keepDeletes=*/false, /*ttl=*/0, insOrder, /*isFinalReduce=*/true,
               /*readAllCFs=*/true, /*isSkarel=*/false);
  JsonRCRV2Callbacks collect(docp, nullptr, nullptr, nullptr, copyMergedDoc, true);
  if (int err = reducer.Reduce(arena, count, docs, nullptr, nullptr, &collect)) {
    KTRACE(DB, Err, "Failed to reduce %d docs, err %u", count, err);
    return err;
  }
  // The caller's row time replaces the one from the index header, if there is a result to put it
  // on.
  if (rowTs && *docp) (*docp)->SetRowTs(*rowTs);
  return 0;
}

}  // namespace kivo::fs
