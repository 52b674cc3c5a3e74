/*
 * Builds the index of a long document while it is being written, and converts times between
 * documents and index messages. PushAndSave and Pop have to be paired around each field, so that
 * qualifierChain holds the fields that enclose the current one. An entry is added when enough
 * bytes have passed since the last one and the field has a usable key. Keys and entries are
 * parallel lists, and the keys point into arena_.
 */
#include "fs/common/rowfmt/row_index.h"

#include <cstdio>

#include "fs/common/rowfmt/document.h"

namespace kivo::fs {
namespace {

TimeAndUniq TimeOf(const RowTime& time) { return {time.time(), time.uniq()}; }

void Fill(const TimeAndUniq& time, RowTime* message) {
  message->set_time(time.time_);
  message->set_uniq(time.uniq_);
}

void Fill(const TimeDescriptor& times, RowIndexNodeInfo* node) {
  Fill(*times.GetCreateTime(), node->mutable_createtime());
  Fill(*times.GetUpdateTime(), node->mutable_updatetime());
  Fill(*times.GetDeleteTime(), node->mutable_deletetime());
}

void PrintTimes(const RowIndexNodeInfo& node) {
  printf("u=%lx.%x, d=%lx.%x, c=%lx.%x", node.updatetime().time(), node.updatetime().uniq(),
         node.deletetime().time(), node.deletetime().uniq(), node.createtime().time(),
         node.createtime().uniq());
}

}  // namespace

// Joins the names on the way to the field with zero bytes between them: fa, fb and fc give 2 + 1 +
// 2 + 1 + 2 = 8 bytes, with no zero at the end. Null, with size 0, means that the field can have
// no key, and the caller then makes no entry.
const char* getStackKey(Arena* arena, const DockvVector& qualifierChain, uint32_t* stackKeySize,
                        const DocKeyValue* child, DocumentSerializeContext* ctx,
                        bool useStackOnly) {
  *stackKeySize = 0;
  const Document* held = child->Container();
  // Neither an array nor anything inside one gets a key, since keys consist of names only.
  if (ctx->isArrayInDocPath_ || (held && held->IsArray())) return nullptr;
  if (child->key().empty() && !useStackOnly) return nullptr;

  auto hasZero = [](const DocKeyValue* kv) { return kv->key().find('\0') != StringRef::npos; };
  // A zero inside a name would look like a separator, and a reader would split the key into the
  // wrong levels.
  if (hasZero(child) || std::ranges::any_of(qualifierChain, hasZero)) return nullptr;

  *stackKeySize = child->GetKeyLen();
  for (const DocKeyValue* outer : qualifierChain) *stackKeySize += outer->GetKeyLen() + 1;
  char* const key = reinterpret_cast<char*>(arena->Allocate(*stackKeySize));
  char* end = key;
  for (const DocKeyValue* outer : qualifierChain) {
    end = std::ranges::copy(outer->key(), end).out;
    *end++ = '\0';
  }
  std::ranges::copy(child->key(), end);
  return key;
}

// There is one more name than there are zeros, and the root adds another level: a single name
// gives 2.
uint32_t getNumLevels(StringRef hierKey) { return std::ranges::count(hierKey, '\0') + 2; }

bool RowIndexInfo::PushAndSave(DocKeyValue* child, bool /*isRoot*/, uint32_t current_offset,
                               DocumentSerializeContext* ctx) {
  const char* key = nullptr;
  uint32_t keySize = 0;
  // saveAfterOffset_ moves only when an entry is made. If the interval is passed at a field
  // without a key, such as one in an array, the next field that has one gets the entry.
  if (current_offset > kRowIndexInterval && current_offset - saveAfterOffset_ > kRowIndexInterval) {
    key = getStackKey(&arena_, qualifierChain, &keySize, child, ctx, false);
  }
  if (key) {
    rowIdxKeys_.emplace_back(key, keySize);
    RowIndexEntry& entry = rowIdx_.emplace_back();
    entry.set_offset(current_offset);
    // The field's own times come first, then those of the maps around it from the outside in.
    // OpenAncestors relies on this order and on there being one element for each name of the key.
    Fill(child->timeDescriptor(), entry.add_ancestorsinfo());
    for (const DocKeyValue* outer : qualifierChain) {
      Fill(outer->timeDescriptor(), entry.add_ancestorsinfo());
    }
    saveAfterOffset_ = current_offset;
  }
  // The field goes on the chain whether or not it got an entry, because Pop removes one in either
  // case.
  qualifierChain.push_back(child);
  return key;
}

void RowIndexInfo::Pop() {
  if (!qualifierChain.empty()) qualifierChain.pop_back();
}

void RowIndexInfo::ReleaseMem() {
  rowIdxHeader.Clear();
  rowIdx_.clear();
  // The keys are views into the arena, so they go before its memory does.
  rowIdxKeys_.clear();
  arena_.FreeMem();
  qualifierChain.clear();
  saveAfterOffset_ = 0;
}

void RowIndexInfo::printRowIdx() const {
  for (size_t i = 0; i < rowIdx_.size(); i++) {
    printf(" Entry %zu - key: ", i);
    fwrite(rowIdxKeys_[i].data(), 1, rowIdxKeys_[i].size(), stdout);
    printf(" (%zu) - offset %d", rowIdxKeys_[i].size(), static_cast<int>(rowIdx_[i].offset()));
    for (int j = 0; j < rowIdx_[i].ancestorsinfo_size(); j++) {
      printf("(%d: ", j);
      PrintTimes(rowIdx_[i].ancestorsinfo(j));
      printf(") ");
    }
    printf("(root: basetime=%lx.%x, hasDeletes=%u, ", rowIdxHeader.baserowtime().time(),
           rowIdxHeader.baserowtime().uniq(), rowIdxHeader.rootinfo().hasdeletes());
    PrintTimes(rowIdxHeader.rootinfo());
    printf(", bs=%zu) \n", rowIdxHeader.ByteSizeLong());
  }
}

void FillRowIndexHeader(const Document& root, RowIndexHeader* header) {
  Fill(root.GetRowTs(), header->mutable_baserowtime());
  Fill(root.timeDescriptor(), header->mutable_rootinfo());
  header->mutable_rootinfo()->set_hasdeletes(root.HasDeletes());
}

TimeDescriptor TimesOf(const RowIndexNodeInfo& node) {
  TimeDescriptor times;
  times.SetCreateTime(TimeOf(node.createtime()));
  times.SetUpdateTime(TimeOf(node.updatetime()));
  times.SetDeleteTime(TimeOf(node.deletetime()));
  return times;
}

// Reads just the two time descriptors at the front, the row's before the root's, and leaves the
// fields alone. On an error the header is not touched.
int Document::ParseRowIndexHeaderFromRowCol(ByteReader* b, RowIndexHeader* rowIdxHeader) {
  Document root(nullptr, true, false);
  DocumentSerializeContext ctx;
  if (int err = root.rootTimeDescriptor_.ParseFromRowCol(b, &ctx)) return err;
  if (int err = root.timeDescriptor_.ParseFromRowCol(b, &ctx)) return err;
  FillRowIndexHeader(root, rowIdxHeader);
  return 0;
}

void Document::ParseFromRowIndexHeader(const RowIndexHeader& header) {
  SetRowTs(TimeOf(header.baserowtime()));
  timeDescriptor_ = TimesOf(header.rootinfo());
  rootTimeDescriptor_.SetHasDeletes(header.rootinfo().hasdeletes());
  // A map with no fields is in order by definition; with fields already in it, nothing is known
  // about their order here.
  sorted_ = numChild_ == 0;
}

}  // namespace kivo::fs
