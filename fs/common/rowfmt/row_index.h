// The index of a long stored document. It lets a reader start in the middle (partial_decoder.h).
#pragma once

#include <vector>

#include "fs/common/memory/arena.h"
#include "fs/common/rowfmt/dockeyvalue.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

// Settings of the process, to be changed only while no document is written or read.
inline uint32_t kRowIndexInterval = 65536;  // entries are more than so many bytes apart
inline bool traceRowIndex = false;          // prints indexes and partial reads on standard output

// Collects the index during one write of one document.
class RowIndexInfo {
 public:
  // The writer calls them before and after each named field. True if that got an entry.
  bool PushAndSave(DocKeyValue* child, bool isRoot, uint32_t current_offset,
                   DocumentSerializeContext* ctx);
  void Pop();

  void ReleaseMem();  // leaves it empty
  void printRowIdx() const;

  uint32_t getSaveAfterOffset() const { return saveAfterOffset_; }
  void setSaveAfterOffset(uint32_t offset) { saveAfterOffset_ = offset; }
  size_t rowIdxSize() const { return rowIdx_.size(); }
  size_t rowIdxKeysSize() const { return rowIdxKeys_.size(); }
  size_t qualChildStackSize() const { return qualifierChain.size(); }

  RowIndexHeader rowIdxHeader;
  // An entry has the offset of a field, its times, and then those of the fields around it,
  // outermost first. Its key, at the same position, is the field's stack key.
  std::vector<RowIndexEntry> rowIdx_;
  std::vector<StringRef> rowIdxKeys_;

 private:
  Arena arena_{ArenaDbg::TagRowIndexInfo};  // the keys
  DockvVector qualifierChain;               // the fields that the writer is inside of
  uint32_t saveAfterOffset_ = 0;            // of the last entry
};

// The names of the fields around `child` and its own, with zero bytes between them. Null for what
// is or lies in an array, for a name that has a zero byte itself and, unless `useStackOnly`, for an
// empty name.
const char* getStackKey(Arena* arena, const DockvVector& qualifierChain, uint32_t* stackKeySize,
                        const DocKeyValue* child, DocumentSerializeContext* ctx, bool useStackOnly);

// The levels down to a stack key's field, with the root and the field itself.
uint32_t getNumLevels(StringRef hierKey);

void FillRowIndexHeader(const Document& root, RowIndexHeader* header);
TimeDescriptor TimesOf(const RowIndexNodeInfo& node);

}  // namespace kivo::fs
