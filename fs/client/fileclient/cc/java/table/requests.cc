/*
 * Copies Java's row constraints, filters and puts into native values, and hands statuses and new
 * cell values back to Java. A put gathers one buffer, the key first and then an encoded block per
 * family, while a parallel list keeps each block's id and length; the operations later cut the
 * buffer by those lengths. ReadHead has to come first, because it caches the field handles and
 * places the key; ForEachCell or ReadDocument then supplies the rest. An append keeps its cells in
 * a protobuf message instead of encoded blocks. Results return through WriteBack, or through
 * callBack, which links Java's objects into chains and calls `done` once for each chain.
 */
#include "fs/client/fileclient/cc/java/table/requests.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/putbuffer/bulk_load_row.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/client/fileclient/cc/tablerows/cells.h"
#include "fs/common/rowfmt/field_path.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/jni/patience.h"

namespace kivo::fs::java {
namespace {

// Gives the ranged BufferBytes::Read the bound against which it checks a limit that Java has
// supplied.
struct BufferCapacity : Handles<BufferCapacity, ByteBuffer> {
  using Handles::Handles;
  Method<jint()> capacity{this, "capacity"};
};

// `size` is that of the array.
template <class String>
bool CopySlice(Env& env, jbyteArray array, jsize size, int64_t offset, int64_t length, String* to) {
  // The 64-bit parameters keep the sum of two 32-bit numbers from wrapping. With size 10, offset 8
  // and length 3 the sum is 11, so the slice is refused and `to` stays as it was. A null array
  // fails even for a length of 0.
  if (!array || offset < 0 || length < 0 || offset + length > size) return false;
  to->resize(length);
  env.Use(&JNIEnv::GetByteArrayRegion, array, offset, length, reinterpret_cast<jbyte*>(to->data()));
  return !env.failed();
}

// An empty array gives an empty string, but a null one fails in CopySlice.
template <class String>
bool CopyWhole(Env& env, jbyteArray array, String* to) {
  const jsize size = LengthOf(env, array);
  return CopySlice(env, array, size, 0, size, to);
}

// The first `count` of an array. False when it has fewer.
bool ReadNumbers(Env& env, jintArray array, jint count, std::vector<jint>* numbers) {
  // Checked before the resize, so that a count from Java cannot ask for more memory than its array
  // bears out.
  if (count < 0 || count > LengthOf(env, array)) return false;
  numbers->resize(count);
  if (count > 0) env.Use(&JNIEnv::GetIntArrayRegion, array, 0, count, numbers->data());
  return !env.failed();
}

}  // namespace

// ---- Buffers and filters

bool BufferBytes::Read(Env& env, ByteBuffer buffer) {
  // One BufferBytes may be read into repeatedly. The reset makes bytes() empty for a null buffer
  // instead of showing what the previous one held.
  isDirect_ = false;
  copy_.clear();
  if (!buffer) return true;
  const ByteBufferMethods* methods = ByteBufferMethods::GetInfo(env);
  if (!methods) return false;
  if (methods->isDirect(env, buffer)) {
    // Position and limit of a direct buffer are ignored here: the range is 0 to its capacity.
    return Read(env, buffer, 0, env.Use(&JNIEnv::GetDirectBufferCapacity, buffer));
  }
  return Read(env, buffer, methods->position(env, buffer), methods->limit(env, buffer));
}

bool BufferBytes::Read(Env& env, ByteBuffer buffer, jint position, jint limit) {
  const ByteBufferMethods* methods = ByteBufferMethods::GetInfo(env);
  const BufferCapacity* sizes = BufferCapacity::GetInfo(env);
  if (!methods || !sizes) return false;
  // Requires 0 <= position <= limit <= capacity. The bound is the capacity and not the buffer's
  // own limit, since callers may pass a range that was recorded apart from the buffer.
  if (position < 0 || limit < position || limit > sizes->capacity(env, buffer)) return false;
  isDirect_ = methods->isDirect(env, buffer);
  if (env.failed()) return false;
  if (isDirect_) {
    const auto* start = static_cast<const char*>(env.Use(&JNIEnv::GetDirectBufferAddress, buffer));
    // Only a view is taken, so these bytes are valid no longer than the Java buffer's memory. A
    // null address passes only for an empty range.
    direct_ = start ? StringRef(start + position, limit - position) : StringRef();
    return start || position == limit;
  }
  const jni::Local array(env, methods->array(env, buffer));
  const int64_t offset = methods->arrayOffset(env, buffer);
  if (env.failed()) env.Forgive();  // a read-only buffer keeps its array to itself
  // A buffer may begin in the middle of its array, so positions count from arrayOffset: with
  // offset 16, position 4 and limit 10, six bytes are copied from index 20. If the array could not
  // be had, CopySlice reports the failure.
  return CopySlice(env, array, LengthOf(env, array), offset + position, limit - position, &copy_);
}

bool jniGetFilterMsg(Env& env, jbyteArray bytes, FilterMsg* filter) {
  // Empty input leaves `filter` untouched, so the caller must pass a fresh message for it to count
  // as empty.
  if (LengthOf(env, bytes) == 0 || jni::MessageFromJava(env, bytes, filter)) return true;
  JNI_TRACE(Err, "Failed to parse filter object");
  return false;
}

// ---- Row constraints

namespace {

// A failed comparison comes out as "not less", which a sort cannot tell from a real answer.
// ReducePaths therefore tests each path before it sorts.
bool CompareJsonColumns(const std::string& a, const std::string& b) {
  int order = 0;
  return JsonFieldNameComparator::Compare(a.data(), a.size(), b.data(), b.size(), &order) == 0 &&
         order < 0;
}

// Sorts them, and drops those that lie within another.
bool ReducePaths(std::vector<std::string>* paths) {
  int order;
  for (const std::string& path : *paths) {
    const char* text = path.data();
    // Comparing a path with itself brings out one that the comparator cannot handle, while there
    // is still a way to report it.
    if (JsonFieldNameComparator::Compare(text, path.size(), text, path.size(), &order) != 0) {
      return false;
    }
  }
  std::ranges::sort(*paths, CompareJsonColumns);
  std::vector<std::string> kept;
  for (std::string& path : *paths) {
    bool isWithin = false;
    // Comparing with the last kept path alone is enough because the sort puts a path ahead of
    // those within it. For example a, a.b, a.c, b leaves a and b.
    if (!kept.empty() &&
        JsonFieldNameComparator::CanIncludeField(path.data(), path.size(), kept.back().data(),
                                                 kept.back().size(), &isWithin, &order) != 0) {
      return false;
    }
    if (!isWithin) kept.push_back(std::move(path));
  }
  *paths = std::move(kept);
  return true;
}

// Deals the flat column array out to the families by their counts. With five columns and counts 2
// and 3, the first family takes columns 0 and 1, the second 2 to 4. A family with a count of 0 is
// still added, without qualifiers.
bool ReadColumns(Env& env, const RCFieldsInfo& of, KivoRowConstraint object, bool isJson,
                 RowConstraint* message) {
  const jint numFamilies = of.numFamilies.Get(env, object);
  const jint numColumns = of.numColumns.Get(env, object);
  // Without families there is nothing that columns could belong to, so any column count other than
  // 0 is refused.
  if (numFamilies == 0) return numColumns == 0;
  const LocalFrame frame(env);
  const Array<jbyteArray> columns = of.columns.Get(env, object);
  std::vector<jint> ids, counts;
  if (!ReadNumbers(env, of.families.Get(env, object), numFamilies, &ids) ||
      !ReadNumbers(env, of.columnsPerFamily.Get(env, object), numFamilies, &counts) ||
      (numColumns != 0 && numColumns != LengthOf(env, columns))) {
    return false;
  }
  jint position = 0;
  for (jint f = 0; f < numFamilies; ++f) {
    // Compared with what remains, not summed, so that large counts cannot overflow. With five
    // columns and counts 2 and 4, the second fails because 4 is more than the 3 left.
    if (counts[f] < 0 || counts[f] > numColumns - position) return false;
    std::vector<std::string> names(counts[f]);
    for (std::string& name : names) {
      if (!CopyWhole(env, ElementOf(env, columns, position++), &name)) return false;
    }
    // Paths are reduced within one family, so a path never hides one of another family. `position`
    // has already moved past all names read, so dropping some does not shift the next family.
    if (isJson && !ReducePaths(&names)) return false;
    Qualifier& family = *message->add_qualifiers();
    family.set_family(ids[f]);
    for (std::string& name : names) family.add_qualifiers(std::move(name));
  }
  return true;
}

}  // namespace

// Fields at their "no stamp" marks stay unset in the message, and the projection fields are read
// for JSON tables only. A false result may leave the message partly filled.
bool KivoJniRowConstraint::Read(Env& env, KivoRowConstraint object, const Inode& table) {
  const RCFieldsInfo* of = RCFieldsInfo::GetInfo(env, object);
  if (!of) return false;
  if (setMaxVersions) message_.set_maxversions(of->maxVersions.Get(env, object));
  const jlong minStamp = of->minStamp.Get(env, object), maxStamp = of->maxStamp.Get(env, object);
  if (minStamp != KivoCRowConstraint::kNoMinStamp) message_.set_mintimestamp(minStamp);
  if (maxStamp != KivoCRowConstraint::kNoMaxStamp) message_.set_maxtimestamp(maxStamp);
  if (of->getDeletes.Get(env, object)) message_.set_getdeletes(true);
  if (table.json()) {
    message_.set_idonlyprojection(of->idOnlyProjection.Get(env, object));
    message_.set_readallcfs(!table.skarel() && of->readAllCfs.Get(env, object));
    message_.set_readallcomponents(of->readAllComponents.Get(env, object));
    const jni::Local array(env, of->componentsOrdinalProjected.Get(env, object));
    // A negative count is taken as 0 here, whereas a negative family count makes the read fail.
    const jint count = std::max(of->numComponentsOrdinalProjected.Get(env, object), 0);
    std::vector<jint> ordinals;
    if (!ReadNumbers(env, array, count, &ordinals)) return false;
    for (const jint ordinal : ordinals) message_.add_indexordinalsprojected(ordinal);
  }
  // The final check catches a Java exception left by the field reads above, which are not tested
  // one by one.
  return ReadColumns(env, *of, object, table.json(), &message_) && !env.failed();
}

// Counts what the message holds, which for a JSON table can be fewer than Java sent, as
// ReducePaths drops nested paths.
int KivoJniRowConstraint::numColumns() const {
  int count = 0;
  for (const Qualifier& family : message_.qualifiers()) count += family.qualifiers_size();
  return count;
}

// ---- Cells

namespace {

// Tells ReadCells how to treat a put type: where the cells' bytes lie, whether they are encoded
// singly with a value or gathered as deletes, and what to log on failure.
struct CellType {
  char type;
  KivoJniKeyValue::Form form;
  bool isPut;
  const char* failure;
};
using enum KivoJniKeyValue::Form;
// The asynchronous types find qualifier and value in arrays of their own; the others find them as
// slices of one serialized array. A type without an entry is refused by KivoJniPut::Read, unless
// it is a row delete, which returns before the lookup.
constexpr CellType kCellTypes[] = {
    {TYPE_PUT_ROW, kSlices, true, "PutRow Enc failed "},
    {TYPE_PUT_ROW_ASYNC, kArrays, true, "Put KV failed "},
    {TYPE_PUT_ROW_BUFFERED, kSlices, true, "PutRow Enc failed "},
    {TYPE_DELETE_CELLS, kSlices, false, "Delete Encoder failed"},
    {TYPE_DELETE_COLUMNS_ASYNC, kArrays, false, "Del async failed "},
    {TYPE_DELETE_CELLS_BUFFERED, kSlices, false, "Delete Encoder failed"},
    {TYPE_DELETE_VERSIONS_ASYNC, kArrays, false, "Del exact async failed "},
};

const CellType* CellTypeOf(char type) {
  const CellType* found = std::ranges::find(kCellTypes, type, &CellType::type);
  return found != std::end(kCellTypes) ? found : nullptr;
}

}  // namespace

// Overwrites the cell in place so that its strings' memory is reused. Without `hasValue`, `value`
// keeps what an earlier cell left there and must not be used.
bool KivoJniKeyValue::Read(Env& env, KivoKeyValue object, Form form, bool hasValue) {
  const KVFieldsInfo* of = KVFieldsInfo::GetInfo(env);
  if (!of) return false;
  timestamp = of->timestamp.Get(env, object);
  firstCell = of->firstCell.Get(env, object);
  lastCell = of->lastCell.Get(env, object);
  deleteColumn = !hasValue && of->deleteColumn.Get(env, object);
  // kArrays does not look at the serialized array at all. kEither prefers it and falls back to the
  // separate arrays when it is null, while kSlices fails on null.
  const jni::Local both(env, form == kArrays ? nullptr : of->serializedKeyValue.Get(env, object));
  if (form == kSlices || both.get()) {
    const jsize size = LengthOf(env, both);
    return CopySlice(env, both, size, of->columnOff.Get(env, object),
                     of->columnLen.Get(env, object), &qualifier) &&
           (!hasValue || CopySlice(env, both, size, of->valueOff.Get(env, object),
                                   of->valueLen.Get(env, object), &value));
  }
  return CopyWhole(env, jni::Local(env, of->qualifier.Get(env, object)), &qualifier) &&
         (!hasValue || CopyWhole(env, jni::Local(env, of->value.Get(env, object)), &value));
}

// `deleteColumn` is not passed on, because this path serves puts; deletes are encoded by
// WriteDeletes.
int KivoJniKeyValue::readKeyValue(RowColEncoder* enc, DBTimeRange* timeRange, char type) const {
  KivoCKeyValue cell(qualifier, value, timestamp);
  cell.firstCell = firstCell;
  cell.lastCell = lastCell;
  return cell.readKeyValue(enc, timeRange, type);
}

// Replaces the object's own value array. A serialized array in the same object is left unchanged.
void KivoJniKeyValue::updateValue(Env& env, KivoKeyValue object, const std::string& newValue) {
  if (const KVFieldsInfo* of = KVFieldsInfo::GetInfo(env)) {
    of->value.Set(env, object, jni::Local(env, jni::BytesToJava(env, newValue)));
  }
}

// ---- Reading a put

int KivoJniPut::ReadHead(Env& env, KivoPut object) {
  fields_ = PutFieldsInfo::GetInfo(env);
  if (!fields_) return EINVAL;
  type_ = fields_->type.Get(env, object);
  timestamp_ = fields_->rowTimeStamp.Get(env, object);
  tableUuid_ = FromJava(env, fields_->tableUuid.Get(env, object));
  // Java's counts are only hints, by which the row mostly fits at once.
  bytes_.reserve(16 + std::clamp<jlong>(fields_->rowTotalBytes.Get(env, object), 0, 1 << 20) +
                 16 * std::clamp<jint>(fields_->numCells.Get(env, object), 0, 1 << 16));
  // CopyWhole sets the size of `bytes_`, so the key has to be copied before any block is appended.
  // The length then marks where the first block begins.
  if (!CopyWhole(env, fields_->key.Get(env, object), &bytes_)) return EINVAL;
  keyLength_ = bytes_.size();
  return 0;
}

int KivoJniPut::Read(Env& env, KivoPut object, bool isJson, KivoJniKeyValue* cell) {
  if (int err = ReadHead(env, object)) return err;
  // A row delete needs the key alone, so it ends with no families and no cells.
  if (isRowDelete()) return 0;
  // ReadCells dereferences the same lookup without a test and relies on this one.
  if (!CellTypeOf(type_)) {
    JNI_TRACE(Err, "Invalid put type %d", type_);
    return EINVAL;
  }
  const int err = isJson ? ReadDocument(env, object) : ReadCells(env, object, cell);
  // A pending Java exception turns even a success into EINVAL, since the values read may then be
  // meaningless.
  return env.failed() ? EINVAL : err;
}

// Calls sink(family id, cell, whether it is its family's first, whether its last).
template <class Sink>
int KivoJniPut::ForEachCell(Env& env, KivoPut object, Sink sink) {
  // `numCells_` serves both as the count of cells and as the index into the flat cell array,
  // running on across families. Counts 2 and 1 give the sink cells 0 and 1, then cell 2, which is
  // both first and last. A family with no cells never reaches the sink, so it leaves no entry.
  const jint numFamilies = fields_->numFamilies.Get(env, object);
  std::vector<jint> ids, counts;
  if (!ReadNumbers(env, fields_->families.Get(env, object), numFamilies, &ids) ||
      !ReadNumbers(env, fields_->cellsPerFamily.Get(env, object), numFamilies, &counts)) {
    JNI_TRACE(Err, "Mismatch in number of families received, numFamilies = %d", numFamilies);
    return EINVAL;
  }
  families_.reserve(numFamilies);
  const Array<KivoKeyValue> keyvals = fields_->keyvals.Get(env, object);
  const jsize total = LengthOf(env, keyvals);
  for (jint f = 0; f < numFamilies; ++f) {
    if (counts[f] < 0) return EINVAL;
    for (jint c = 0; c < counts[f]; ++c, ++numCells_) {
      // Java's counts may add up to more than the array holds, so an index past its end is treated
      // like a null element. Each reference lives for one turn of the loop, which keeps a long row
      // from filling the local reference table.
      const jni::Local<KivoKeyValue> cell = numCells_ < total
                                                ? ElementOf(env, keyvals, numCells_)
                                                : jni::Local<KivoKeyValue>(env, nullptr);
      if (!cell.get()) {
        JNI_TRACE(Err, "Mismatch in number of key values received index = %d", numCells_);
        return EINVAL;
      }
      if (int err = sink(ids[f], cell.get(), c == 0, c + 1 == counts[f])) {
        JNI_TRACE(Err, "read key values failed @ %d : %d cellpos %d err=%d", f, c, numCells_, err);
        return err;
      }
    }
  }
  return 0;
}

// Java may name a column once for each version that goes, and in any order.
static int WriteDeletes(int id, const std::vector<KivoJniKeyValue>& cells, char type,
                        RowColEncoder* encoder, DBTimeRange* times) {
  KivoCColumnFamily family({}, id);
  for (const KivoJniKeyValue& cell : cells) {
    family.kvs.emplace_back(cell.qualifier, StringRef(), cell.timestamp).deleteColumn =
        cell.deleteColumn || type == TYPE_DELETE_VERSIONS_ASYNC;
  }
  // Sorting needs the whole family at once, which is why ReadCells gathers deletes instead of
  // encoding them as they come.
  family.SortForMutation(type);
  return family.encodeColumnFamily(encoder, times, type);
}

int KivoJniPut::ReadCells(Env& env, KivoPut object, KivoJniKeyValue* cell) {
  const CellType& kind = *CellTypeOf(type_);
  RowColEncoder encoder;
  // The encoder's output goes straight behind the key and the earlier blocks, without a buffer in
  // between.
  encoder.Init([](void* to, const char* data,
                  size_t length) { static_cast<std::pmr::string*>(to)->append(data, length); },
               &bytes_);
  std::vector<KivoJniKeyValue> deletes;  // of the family that is being read
  return ForEachCell(env, object, [&](int id, KivoKeyValue from, bool isFirst, bool isLast) {
    if (isFirst) {
      // Each family is a block of its own, so the encoder starts afresh and the length starts at
      // 0.
      encoder.Reset();
      families_.push_back({id, 0, {}});
      deletes.clear();
    }
    if (!cell->Read(env, from, kind.form, kind.isPut)) return EINVAL;
    if (!kind.isPut) deletes.push_back(*cell);
    // Deletes wait until the family's last cell, and then one WriteDeletes call writes them all.
    if (!kind.isPut && !isLast) return 0;
    const size_t before = bytes_.size();
    DBTimeRange* const times = &families_.back().times;
    if (int err = kind.isPut ? cell->readKeyValue(&encoder, times, type_)
                             : WriteDeletes(id, deletes, type_, &encoder, times)) {
      KTRACE(ApiCommon, Err, "%s%d", kind.failure, err);
      return EINVAL;
    }
    // getRowSize returns the size as an int, so a row must stay below INT32_MAX bytes.
    if (bytes_.size() >= INT32_MAX) return E2BIG;
    // Puts add to the length cell by cell: growth of 10 and then 12 bytes gives 22. Deletes add
    // theirs once.
    families_.back().length += bytes_.size() - before;
    // The last cell by Java's count must also carry the last-cell flag that the encoder was given,
    // or the put is refused.
    return isLast && kind.isPut && !cell->lastCell ? EINVAL : 0;
  });
}

// The blocks arrive already encoded, one buffer per family, so they are appended as they are and
// each counts as one cell.
int KivoJniPut::ReadDocument(Env& env, KivoPut object) {
  const jint numFamilies = fields_->numFamilies.Get(env, object);
  const Array<ByteBuffer> buffers = fields_->encBuffers.Get(env, object);
  if (const jsize total = LengthOf(env, buffers); numFamilies > total) {
    JNI_TRACE(Err, "Invalid index - %d, limit=%d", total, total);
    return EINVAL;
  }
  std::vector<jint> ids;
  if (!ReadNumbers(env, fields_->families.Get(env, object), numFamilies, &ids)) return EINVAL;
  const std::vector<uint32_t> positions = FromJava(env, fields_->encPositions.Get(env, object));
  const std::vector<uint32_t> limits = FromJava(env, fields_->encLimits.Get(env, object));
  // Stands outside the loop because `block` may point into it until the bytes are appended, and
  // its copy buffer can be reused.
  BufferBytes read;
  for (size_t f = 0; f < ids.size(); ++f) {
    // A null buffer does not mean that the family is skipped: this block takes its place.
    StringRef block = jsondeleteCFBuf();
    if (const jni::Local<ByteBuffer> buffer = ElementOf(env, buffers, f); buffer.get()) {
      if (f >= positions.size() || f >= limits.size()) return EINVAL;
      // A position or limit above INT32_MAX turns negative as a jint and fails the range check.
      if (!read.Read(env, buffer, positions[f], limits[f])) {
        JNI_TRACE(Err, "Buf @ %zu, limit=%u should be > than position=%u", f, limits[f],
                  positions[f]);
        return EINVAL;
      }
      block = read.bytes();
    }
    // Empty blocks get no entry, so there may be fewer families than Java announced.
    if (block.empty()) continue;
    if (bytes_.size() + block.size() >= INT32_MAX) return E2BIG;
    bytes_ += block;
    families_.push_back({ids[f], static_cast<uint32_t>(block.size()), {}});
    ++numCells_;
  }
  return 0;
}

int KivoJniPut::ReadAppend(Env& env, KivoPut object) {
  const LocalFrame frame(env);
  if (int err = ReadHead(env, object)) return err;
  if (type_ != TYPE_PUT_ROW) return -EINVAL;
  // Its presence marks the put as an append for WriteBack, and readKeyValues and processResponse
  // need it.
  append_ = std::make_unique<Append>();
  KivoJniKeyValue cell;
  Qualifier* family = nullptr;
  return ForEachCell(env, object, [&](int id, KivoKeyValue from, bool isFirst, bool) {
    if (isFirst) {
      family = append_->cells.mutable_constraint()->add_qualifiers();
      family->set_family(id);
    }
    if (!cell.Read(env, from, kEither, /*hasValue=*/true)) return EINVAL;
    // Qualifiers are nested by family while values form one flat list, so they match by order.
    // With families of two and one cells, values 0 and 1 belong to the first and value 2 to the
    // second.
    family->add_qualifiers(cell.qualifier);
    append_->cells.add_values(cell.value);
    return 0;
  });
}

// ---- What the operations take of it

int KivoJniPut::CopyFamilies(RowColEncoder* encoder,
                             google::protobuf::RepeatedPtrField<FamilyValueIndex>* index) const {
  for (const Family& family : families_) {
    FamilyValueIndex& entry = *index->Add();
    entry.set_id(family.id);
    entry.set_length(family.length);
  }
  // The key is left out, and the blocks go over in one piece. The index entries have the same
  // order, so their lengths tell where each block ends.
  return encoder->CopyEncodedBuffer(bytes_.data() + keyLength_, bytes_.size() - keyLength_);
}

// A bulk load has Describe, which copies nothing.
int KivoJniPut::encodeRow(CompressedRow* crow, BulkLoadRow*, RowColEncoder* rowEncoder, uint64_t,
                          uint64_t*, bool) {
  return crow ? CopyFamilies(rowEncoder, crow->mutable_families()) : EINVAL;
}

int KivoJniPut::encodeRow(RowColEncoder* rowEncoder, TempBuf*, CheckAndPutRequest* cnpReq, bool) {
  return CopyFamilies(rowEncoder, cnpReq->mutable_putfamilies());
}

int KivoJniPut::Describe(BulkLoadRow* brow) const {
  // Tested before anything is written, so that the loop below cannot run past the row's family
  // slots.
  if (families_.size() > BulkLoadRow::kMaxFamilies) return EINVAL;
  const StringRef bytes = bytes_;
  brow->key = bytes.substr(0, keyLength_);
  brow->nFam = 0;
  // With a key of 8 bytes and blocks of 20 and 30, the blocks start at 8 and 28. The sum of the
  // lengths has to match what was appended to `bytes_`.
  size_t at = keyLength_;
  for (const Family& family : families_) {
    brow->famInfos[brow->nFam++] = {family.id, static_cast<int32_t>(family.length),
                                    bytes.substr(at, family.length), family.times};
    at += family.length;
  }
  return 0;
}

int KivoJniPut::readKeyValues(RowConstraint* rc, AppendRequest* appendReq, bool) {
  // The swap moves the cells out without copying, so this can serve one request. ReadAppend must
  // have succeeded before it.
  rc->Swap(append_->cells.mutable_constraint());
  appendReq->mutable_values()->Swap(append_->cells.mutable_values());
  return 0;
}

// ---- Its end

void KivoJniPut::WriteBack(Env& env, KivoPut object) const {
  if (status_) fields_->status.Set(env, object, *status_);
  if (!append_) return;
  const AppendResponse& reply = append_->reply;
  fields_->rowTimeStamp.Set(env, object, reply.timestamp());
  const jni::Local keyvals(env, fields_->keyvals.Get(env, object));
  // The reply and Java's array may differ in length, and neither is read past its end. New values
  // match the cells by position.
  const int count = std::min(reply.newvalues_size(), LengthOf(env, keyvals));
  for (int i = 0; i < count; ++i) {
    KivoJniKeyValue::updateValue(env, ElementOf(env, keyvals.get(), i), reply.newvalues(i));
  }
}

void KivoJniPut::KeepForCallBack(Env& env, KivoPut object) {
  // A global reference is needed because the local one ends with the native call, while callBack
  // comes later.
  if (!isSyncRequest()) object_ = {env, object};
}

// Links Java's objects from this put on, and returns the first put that is left for another chain:
// one whose object is linked already, because Java has sent it twice, would close a circle.
KivoJniPut* KivoJniPut::LinkChain(Env& env) {
  fields_->next.Set(env, object_, nullptr);
  KivoJniPut* last = this;
  for (KivoJniPut* put = next_; put; last = put, put = put->next_) {
    const jni::Local behind(env, put->fields_->next.Get(env, put->object_));
    // A next object shows that this one is already inside a chain; the comparison catches a repeat
    // of the tail, whose next is still null. For objects A, B, A the chain is A to B, and the
    // third put starts the next chain.
    if (behind.get() || env.Use(&JNIEnv::IsSameObject, put->object_, last->object_)) return put;
    last->fields_->next.Set(env, last->object_, put->object_);
  }
  return nullptr;
}

void KivoJniPut::callBack(int status) {
  jni::Patience patience;
  JNIEnv* jniEnv = jni::GetJniEnv(&patience);
  if (!jniEnv) return;  // the VM has ended
  Env env(jniEnv);
  SavedIdentity before = SaveThreadLocalUserInfo();  // `done` may call for another user
  // LinkChain takes a set next for a sign of repetition, so leftovers from earlier use must go
  // from all objects before the first chain is linked.
  for (KivoJniPut* put = this; put; put = put->next_) {
    put->fields_->next.Set(env, put->object_, nullptr);
  }
  for (KivoJniPut* rest = this; rest;) {
    // The rest is worked out before `done` runs. Status and call go to the head alone; Java
    // reaches the other puts through their next fields.
    const KivoJniPut& head = *std::exchange(rest, rest->LinkChain(env));
    head.fields_->status.Set(env, head.object_, status);
    JNI_TRACE(Debug, "JniCallBack start %d", status);
    head.fields_->done(env, head.object_);
    JNI_TRACE(Debug, "JniCallBack end %d done", status);
    if (!env.failed()) continue;
    JNI_TRACE(Err, "JniCallBack: the done method of a put has thrown, status %d", status);
    // The exception has to be cleared before more JNI calls are made, and so the remaining chains
    // still hear of their end.
    env.Forgive();
  }
  RestoreThreadLocalUserInfo(std::move(before));
}

}  // namespace kivo::fs::java
