// A Document as text for debugging. Nothing reads it back.
#include "fs/common/rowfmt/bounded_text.h"
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// Appends a readable form of a document to a buffer of fixed size. AddDocument goes through the
// children, AddField writes what is around a value, and AddValue comes back to AddDocument for a
// map or an array. All of them write through the one text_, which keeps the position, and they
// stop early when room gets short, so a long text is cut and may lack closing braces. Nothing is
// decoded for it: a document still held as bytes gives a single line.
class DocumentText {
 public:
  DocumentText(BoundedText text, bool detail) : text_(text), detail_(detail) {}

  void AddDocument(const Document& doc, bool isRoot) {
    if (!text_.roomy()) return;
    // Row times belong to the root only. The times of a nested document are written by AddField,
    // from the field that holds it.
    if (isRoot && detail_) {
      text_.Add("hasDeletes %u, ", doc.HasDeletes());
      AddTime("rowts", doc.GetRowTs(), ", ");
      AddTimes(doc.timeDescriptor(), ": ");
    }
    if (!doc.IsFullyDecoded()) {
      return text_.Add("not fully encoded, bufLen %zu, bufOffset %u\n", doc.undecoded_.size(),
                       doc.bufOffset_);
    }
    text_.Add("numchild %u :  { ", doc.NumChild());
    for (uint32_t slot = 0; slot < doc.NumChild(); slot++) {
      // Leaves without the closing brace, which shows that the text was cut.
      if (text_.room() < 128) return;
      // A removed field leaves an empty slot, which NumChild still counts.
      if (!doc.GetChildAt(slot)) continue;
      text_.Add("\n");
      AddField(*doc.GetChildAt(slot));
      if (slot + 1 < doc.NumChild()) text_.Add(", ");
    }
    text_.Add(" }%s", isRoot ? "\n" : "");
  }

  void AddField(const DocKeyValue& kv) {
    if (!text_.roomy()) return;
    if (detail_) AddTimes(kv.timeDescriptor(), ", ");
    text_.Add("type %u, keysize %u, valuesize %u, ", kv.GetType(), kv.GetKeyLen(), kv.valueSize_);
    if (!kv.IsArrayElement()) {
      // The key has no terminator, as it may point into the stored bytes, so its length is given.
      // An empty key may have no pointer to print.
      text_.Add("order %u, key:%.*s, ", kv.getOrderOfField(), static_cast<int>(kv.GetKeyLen()),
                kv.GetKeyLen() ? kv.GetKey() : "");
    } else if (const ArrayIndexDescriptor* index = kv.GetArrayIndexDescriptor()) {
      if (index->GetIndexType() == ArrayIndexTypeAssociative) AddIndex(*index);
    }
    if (kv.GetValue()) AddValue(*kv.GetValue());
  }

 private:
  void AddTime(const char* name, const TimeAndUniq& time, const char* after) {
    text_.Add("%s:%lx.%x%s", name, time.time_, time.uniq_, after);
  }

  void AddTimes(const TimeDescriptor& times, const char* afterUpdate) {
    AddTime("ct", *times.GetCreateTime(), ", ");
    AddTime("ut", *times.GetUpdateTime(), afterUpdate);
    AddTime("dt", *times.GetDeleteTime(), ", ");
  }

  void AddIndex(const ArrayIndexDescriptor& index) {
    if (detail_) AddTime("arrayindex type:1, time", *index.GetAssocTimestamp(), " ");
    const uint8_t* bytes;
    // Starts at 0 because the index may have fewer than four bytes: the single byte 2 is written
    // as "uniqsize:1, uniq 2".
    uint32_t count, number = 0;
    index.GetAssocIndexUniq(&bytes, &count);
    memcpy(&number, bytes, count);
    text_.Add("uniqsize:%u, uniq %x ", count, number);
  }

  void AddValue(const DocValue& v) {
    // Integers, other numbers and containers are dealt with first, so the switch has only the
    // remaining kinds to handle.
    if (v.IsInteger()) return text_.Add("value: %ld ", v.INT64Value());
    if (v.IsNumber()) return text_.Add("value: %f ", v.DoubleValue());
    if (v.Container()) return AddDocument(*v.Container(), false);
    switch (v.type) {
      case FIELD_TYPE_NULL:
        return text_.Add("value:NULL ");
      case FIELD_TYPE_BOOL:
        return text_.Add("value: %u", v.value.v_bool);
      case FIELD_TYPE_UTF8:
        // Texts and binaries show their size only, not their contents.
        return text_.Add("value:strsize %u, ", v.value.v_utf8->len);
      case FIELD_TYPE_BINARY:
        return text_.Add("value:binary size %u, ", v.value.v_binary->len);
      case FIELD_TYPE_DECIMAL:
        return text_.Add("value: decimal precision %d, scale %d, len %d ",
                         v.value.v_decimal->precision, v.value.v_decimal->scale,
                         v.value.v_decimal->len);
      case FIELD_TYPE_TIMESTAMP:
        return text_.Add("value: %ld ", v.value.v_timestamp);
      case FIELD_TYPE_DATE:
      case FIELD_TYPE_TIME:
      case FIELD_TYPE_INTERVAL:
        return text_.Add("value: %lx ", v.value.v_time);
      default:
        KTRACE(DB, Err, "Invalid type (%u) in the json document", v.type);
    }
  }

  BoundedText text_;
  bool detail_;
};

// The text begins at *offset, which the caller must have set, and *offset moves on with it. Two
// calls in a row thus append.
void Document::ToString(char* buf, uint32_t len, uint32_t* offset, bool detail) const {
  DocumentText({buf, len, offset}, detail).AddDocument(*this, isRoot_);
}

void DocKeyValue::ToString(char* buf, uint32_t len, uint32_t* offset, bool detail) const {
  DocumentText({buf, len, offset}, detail).AddField(*this);
}

void Document::print(bool detail) {
  // Longer texts are cut to fit.
  char text[4000];
  uint32_t length = 0;
  ToString(text, sizeof text, &length, detail);
  // Goes through "%s", since a key may contain a percent sign.
  printf("%s", text);
}

// Covers the direct children only, and skips the slots of removed ones.
void Document::printChildOrder() const {
  for (const DocKeyValue* kv : children()) {
    if (kv) kv->printOrder();
  }
}

void DocKeyValue::printOrder() const {
  // Shows the first letter of the key, or a space if it is empty, then its length and the order
  // number. Elements have no key and print nothing.
  if (!isArrayElement_) printf(" (%c/%d %d)", keySize_ ? *key_ : ' ', keySize_, orderOfField_);
}

}  // namespace kivo::fs
