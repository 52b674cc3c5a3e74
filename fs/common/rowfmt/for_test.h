// For tests only: between the library's documents and the plain ones of the reference codec.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/merge/json_reducer.h"
#include "testing/rows/random_rows.h"
#include "testing/rows/reduce_model.h"

namespace kivo::fs {

namespace ref = standin::rows;

// "00 1F" as bytes.
inline std::string Hex(std::string_view text) {
  // A group is two digits and one space, hence steps of three: "00 1F" is read at 0 and 3 and
  // gives two bytes. The last group needs no space.
  std::string bytes;
  for (size_t i = 0; i < text.size(); i += 3) {
    bytes += static_cast<char>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

inline TimeAndUniq ToLibrary(ref::Time time) { return {time.ms, time.uniq}; }
// The library hands out times by pointer, which is read here without a null test.
inline ref::Time ToPlain(const TimeAndUniq* time) { return {time->time_, time->uniq_}; }

inline void CopyTimes(const ref::Field& from, TimeDescriptor& to) {
  to.SetCreateTime(ToLibrary(from.created));
  to.SetUpdateTime(ToLibrary(from.updated));
  to.SetDeleteTime(ToLibrary(from.deleted));
}

// The reverse of the overload above; the argument types choose the direction.
inline void CopyTimes(const TimeDescriptor& from, ref::Field& to) {
  to.created = ToPlain(from.GetCreateTime());
  to.updated = ToPlain(from.GetUpdateTime());
  to.deleted = ToPlain(from.GetDeleteTime());
}

// It borrows the plain one's bytes. Maps get their fields in reverse, to leave sorting to do.
inline DocValue* ToLibrary(const ref::Field& plain, Arena* arena) {
  DocValue* value = DocValue::Alloc(arena);
  // Scalars start from the plain number, with FLOAT and DOUBLE given as their bits, which is how
  // ToPlain reads them back. Texts, decimals and containers replace it below.
  value->SetInt64(plain.number);
  if (plain.kind == ref::kText || plain.kind == ref::kBinary) value->SetUtf8(arena, plain.bytes);
  if (plain.kind == ref::kDecimal) {
    value->SetDecimal(ArenaNew<DecimalValue>(
        arena, DecimalValue{plain.scale, plain.precision, static_cast<uint32_t>(plain.bytes.size()),
                            reinterpret_cast<const int8_t*>(plain.bytes.data())}));
  }
  const bool isArray = plain.kind == ref::kArray;
  // The container must exist before the loop, which appends the children to it.
  if (plain.container()) value->SetDocument(Document::Alloc(arena, false, isArray));
  // The type comes last because the setters above serve several kinds: a binary value goes in
  // through SetUtf8 and is only marked as binary here. The cast needs both enums to use the same
  // numbers.
  value->type = static_cast<FIELDTYPE>(plain.kind);
  for (size_t i = 0; i < plain.children.size(); i++) {
    // Three map fields are taken as 2, 1, 0. Arrays keep their order, since there the position has
    // meaning.
    const ref::Field& child = plain.children[isArray ? i : plain.children.size() - 1 - i];
    DocKeyValue* kv = DocKeyValue::Alloc(arena);
    kv->SetKeyValue(child.name.data(), child.name.size(), ToLibrary(child, arena));
    const auto& [associative, time, bytes] = child.index;
    // In an array time.ms serves as the absolute index. The value set just above is passed in
    // again so that it is kept.
    if (isArray) kv->SetArrayAbsIndexAndValue(time.ms, kv->GetValue());
    // An associative index then takes the same time.ms as its time, along with uniq and the bytes.
    if (associative) {
      kv->GetArrayIndexDescriptor()->SetAssocIndex(
          time.ms, time.uniq, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
    }
    kv->setOrderOfField(child.order);
    CopyTimes(child, kv->timeDescriptor());
    value->Container()->AppendElement(kv, false);
  }
  return value;
}

inline Document* ToLibrary(const ref::Doc& plain, Arena* arena) {
  // The plain root must be a map or an array, as only those get a container.
  Document* doc = ToLibrary(plain.root, arena)->Container();
  doc->SetIsRoot(true);
  doc->SetRowTs(ToLibrary(plain.stamp));
  // No DocKeyValue stands above the root, so its times go to the document itself.
  CopyTimes(plain.root, doc->timeDescriptor());
  return doc;
}

inline ref::Field ToPlain(const DocValue& value) {
  ref::Field plain{.kind = static_cast<ref::Kind>(value.type),
                   .op = static_cast<ref::Operation>(value.opType)};
  if (value.IsInteger()) plain.number = value.INT64Value();
  if (value.type == FIELD_TYPE_BOOL) plain.number = value.BoolValue();
  // Comparing bits keeps -0.0 apart from 0.0 and lets equal NaNs match, which comparing the
  // numbers would not.
  if (value.type == FIELD_TYPE_FLOAT) plain.number = std::bit_cast<uint32_t>(value.value.v_float);
  if (value.type == FIELD_TYPE_DOUBLE) plain.number = std::bit_cast<int64_t>(value.value.v_double);
  // This relies on DATE, TIME, TIMESTAMP and INTERVAL being neighbours in FIELDTYPE.
  if (value.type >= FIELD_TYPE_DATE && value.type <= FIELD_TYPE_INTERVAL) {
    plain.number = value.value.v_timestamp;
  }
  if (value.IsBytes()) plain.bytes = value.value.v_binary->view();
  if (value.IsDecimal()) {
    const DecimalValue& decimal = *value.value.v_decimal;
    plain.bytes.assign(decimal.data, decimal.data + decimal.len);
    plain.precision = decimal.precision;
    plain.scale = decimal.scale;
  }
  if (!value.IsDocument()) return plain;
  for (const DocKeyValue* kv : value.Container()->children()) {
    // A slot can be empty, so it has to be tested before its value is read.
    if (!kv) continue;
    // The child is converted before it is added, and no sibling is added while the reference is in
    // use, so it stays valid.
    ref::Field& child = plain.children.emplace_back(ToPlain(*kv->GetValue()));
    CopyTimes(kv->timeDescriptor(), child);
    child.name = kv->key();
    child.order = kv->getOrderOfField();
    // A field without a descriptor keeps the plain index's defaults.
    if (const ArrayIndexDescriptor* index = kv->GetArrayIndexDescriptor()) {
      const uint8_t* bytes;
      uint32_t count;
      index->GetAssocIndexUniq(&bytes, &count);
      child.index = {index->GetIndexType() == ArrayIndexTypeAssociative,
                     ToPlain(index->GetAssocTimestamp()), std::string(bytes, bytes + count)};
    }
  }
  return plain;
}

inline ref::Doc ToPlain(Document* doc) {
  // Decoding comes first, so a lazily parsed document can be compared as well. A failure is
  // recorded, but the conversion goes on.
  EXPECT_EQ(doc->EnsureFullyDecoded(), 0);
  ref::Doc plain{.stamp = ToPlain(&doc->GetRowTs()),
                 .hasDeletes = doc->HasDeletes(),
                 .root = ToPlain(*doc->AsDocValue())};
  CopyTimes(doc->timeDescriptor(), plain.root);
  return plain;
}

// Names, integers and texts, as {a:1,b:["x",null]}; "none" for no field.
inline std::string Values(const std::optional<ref::Field>& field) {
  if (!field) return "none";
  if (field->kind == ref::kNull) return "null";
  if (field->kind == ref::kText) return "'" + field->bytes + "'";
  if (!field->container()) return std::to_string(field->number);
  std::string text;
  for (const ref::Field& child : field->children) {
    // The comma depends on the text so far, which is empty only before the first child. Children
    // of an array are written without a name.
    text += (text.empty() ? "" : ",") + (field->kind == ref::kMap ? child.name + ":" : "");
    text += Values(child);
  }
  return field->kind == ref::kMap ? "{" + text + "}" : "[" + text + "]";
}

inline std::string Values(Document* doc) { return doc ? Values(ToPlain(doc).root) : "none"; }

inline std::string Stored(Document* doc, bool storeFullTs = false, RowIndexInfo* index = nullptr) {
  std::string bytes;
  ByteWriter writer(StringPrinter, &bytes);
  // A failed write marks the test as failed but still returns the bytes written so far.
  EXPECT_EQ(doc->RowColSerialize(&writer, storeFullTs, index), 0);
  return bytes;
}

// Null if the parse fails.
inline Document* Parsed(std::string_view bytes, Arena* arena, bool fullDecode = true) {
  // The document is allocated in the arena, so a null result leaves nothing to free.
  Document* doc = Document::Alloc(arena);
  ByteReader reader(bytes.data(), bytes.size());
  return doc->ParseFromRowCol(&reader, fullDecode) == 0 ? doc : nullptr;
}

// Strings as the two arrays that reducers take.
struct Strings {
  explicit Strings(std::vector<std::string> all) : owned(std::move(all)) {
    // Pointers are taken only after the strings have reached their final place in `owned`, which
    // must not change afterwards.
    for (const std::string& one : owned) {
      data.push_back(one.data());
      sizes.push_back(one.size());
    }
  }
  // A copy would keep pointers into the strings of its source. Declaring this also rules out an
  // implicit move constructor.
  Strings(const Strings&) = delete;
  int count() const { return static_cast<int>(owned.size()); }

  std::vector<std::string> owned;
  std::vector<const char*> data;
  std::vector<size_t> sizes;
};

}  // namespace kivo::fs
