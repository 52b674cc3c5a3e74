/*
 * Merges the field orders of several versions into one numbering for the merged map, and checks
 * such numberings. The new fields of a version wait in a queue sorted by their old order; the head
 * that was created first gets the next number and leaves its queue. Printing the input, for
 * debugging or into a buffer, is done here too.
 */
#include "fs/common/rowfmt/merge/field_order.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/bounded_text.h"
#include "fs/common/rowfmt/document.h"

namespace kivo::fs {
namespace {

void Print(const DocInfo& version, uint32_t which) {
  printf("docinfo[%d] numelems %u\n", which, version.numElems);
  for (uint32_t i = 0; i < version.numElems; i++) {
    printf("elem[%d], index %u, fieldOrder %u\n", i, version.elems[i].index,
           version.elems[i].orderOfField);
  }
  fflush(nullptr);
}

// Null slots are skipped. Two fields still at kUnplacedField count as a repeat.
bool HasTwiceOneOrder(const Document& map) {
  std::vector<uint32_t> orders;
  for (const DocKeyValue* kv : map.children()) {
    if (kv) orders.push_back(kv->getOrderOfField());
  }
  std::ranges::sort(orders);
  return std::ranges::adjacent_find(orders) != orders.end();
}

}  // namespace

void DocInfo::ToString(char* buf, uint32_t len, uint32_t* offset) const {
  BoundedText text(buf, len, offset);
  if (!text.roomy()) return;
  text.Add("maxNumElems:%d, numElems:%u", maxNumElems, numElems);
  if (!numElems || !maxNumElems) return;
  if (!elems) return text.Add("elems:NULL\n");
  for (uint32_t i = 0; i < numElems; i++) {
    text.Add("\n\telem[%d], index %u, fieldOrder %u\n", i, elems[i].index, elems[i].orderOfField);
  }
}

void UpdateAndMergeOrderOfField(bool /*projectionNeeded*/, Arena* arena, Document* mDoc,
                                const DocInfo* docInfo, uint32_t numDocs) {
  using Fields = std::span<PerElemInfo>;  // of one version, that have no number yet
  const std::span waiting(ArenaArray<Fields>(arena, numDocs), numDocs);
  for (uint32_t i = 0; i < numDocs; i++) {
    if (printJsonDocs) Print(docInfo[i], i);
    waiting[i] = {ArenaArray<PerElemInfo>(arena, docInfo[i].numElems), docInfo[i].numElems};
    std::copy_n(docInfo[i].elems, docInfo[i].numElems, waiting[i].begin());
    std::ranges::stable_sort(waiting[i], {}, &PerElemInfo::orderOfField);
  }
  // Only heads compete, so a version's own order beats creation times: with fields created at 9
  // and then 3 in one version and at 5 in another, the result is 5, 9, 3.
  auto rank = [](Fields fields) { return std::tie(*fields[0].createTime, fields[0].orderOfField); };
  uint32_t order = 0;
  for (;;) {
    Fields* first = nullptr;
    for (Fields& fields : waiting) {
      if (!fields.empty() && (!first || rank(fields) < rank(*first))) first = &fields;
    }
    if (!first) break;
    // An empty slot uses up its entry but no number, so the numbers stay without gaps.
    if (DocKeyValue* kv = mDoc->GetChildAt(first->front().index)) kv->setOrderOfField(order++);
    *first = first->subspan(1);
  }
  // Fields that were not listed and have no place yet come last, in slot order.
  for (DocKeyValue* kv : mDoc->children()) {
    if (kv && kv->getOrderOfField() == kUnplacedField) kv->setOrderOfField(order++);
  }
}

int Document::ValidateOrderOfField(const Document* doc) {
  if (!doc) return 0;
  // The order within an array isn't checked, but maps inside its elements are.
  if (!doc->IsArray() && HasTwiceOneOrder(*doc)) return 1;
  for (const DocKeyValue* kv : doc->children()) {
    if (kv && ValidateOrderOfField(kv->Container())) return 1;
  }
  return 0;
}

}  // namespace kivo::fs
