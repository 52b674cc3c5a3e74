// The conditions under which rows of a stream's table are changed.

#include "fs/client/fileclient/cc/filter/filter_codes.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/common/rowfmt/document.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kConditionFilter = 0x8cbdcd12;
constexpr uint32_t kDocumentComparator = 0x45a94888;

// Fills in what the filters here share: the operator, the comparator's name, which is the text
// form of its code, and the comparator's own message, already serialized by the caller.
void Compare(CompareOpProto op, uint32_t code, std::string comparator, FilterComparatorProto* out) {
  out->set_compareop(op);
  out->mutable_comparator()->set_name(TypeCodeText(code));
  out->mutable_comparator()->set_serializedcomparator(std::move(comparator));
}

}  // namespace

// Existence is put as a comparison with null: NOT_EQUAL passes for a document that is there, EQUAL
// for one that is not.
void SkarelClient::BuildFilterForDocExistence(FilterMsg* filter, bool ifExists) {
  RowFilterProto row;
  Compare(ifExists ? NOT_EQUAL : EQUAL, kNullComparator, "", row.mutable_filtercomparator());
  row.mutable_filtercomparator()->set_comparatormode(CMP_VALUE);
  WrapFilter(kRowFilter, row, filter);
}

void SkarelClient::BuildFilterForLongValueMatch(FilterMsg* filter, CompareOpProto op, int familyId,
                                                StringRef fieldName, int64_t value) {
  // Holds the document and its serialized form while the filter is built. The comparator gets a
  // std::string copy, so the filter needs nothing of the arena after the return.
  Arena arena;
  Document* reference = Document::Alloc(&arena);
  // The number is wrapped in a document with the single field "X", because the document comparator
  // is given a serialized document and not bare bytes.
  reference->setInt64("X", value);
  StringRef stored;
  (void)reference->SerializeToArena(&arena, false, &stored);  // one number can always be written
  BinaryComparatorProto comparator;
  comparator.set_comparable(std::string(stored));

  ConditionFilterProto condition;
  condition.set_familyid(familyId);
  condition.set_fieldpath(std::string(fieldName));
  Compare(op, kDocumentComparator, comparator.SerializeAsString(),
          condition.mutable_filtercomparator());
  WrapFilter(kConditionFilter, condition, filter);
}

void SkarelClient::BuildFilterUnion(FilterMsg* either, const FilterMsg& first,
                                    const FilterMsg& second) {
  FilterListProto list;
  // One passing filter is enough, which makes the list an "or". Both filters are copied into it,
  // so the caller keeps its own.
  list.set_operator_(FilterListProto::MUST_PASS_ONE);
  *list.add_filters() = first;
  *list.add_filters() = second;
  WrapFilter(kFilterList, list, either);
}

}  // namespace kivo::fs
