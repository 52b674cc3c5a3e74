/*
 * Turns the bytes of one stored row into the message fields of a ScannedRow. The decoder parses
 * the document of the first family, takes topic, partition and sequence number from the key, then
 * the row's time and time type from the document, and last walks the list of messages, which needs
 * those earlier values. Result arrays come from the caller's arena. The message count is zeroed at
 * the start and set at the very end, so a refused row shows no messages even when some arrays are
 * partly filled. A second function gives the key from which a scan goes on after a row.
 */
#include "fs/client/skarel/cc/listener/message_row.h"

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/common/errors.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/layout.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Null when there is none.
DocValue* Field(const Document& map, StringRef name) {
  // A linear search that skips null children; of two fields with one name the first wins.
  for (const DocKeyValue* field : map.children()) {
    if (field && field->key() == name) return field->GetValue();
  }
  return nullptr;
}

// Null for anything else.
const Document* ArrayAt(const Document& map, StringRef name) {
  const DocValue* value = Field(map, name);
  return value && value->IsArray() ? value->Container() : nullptr;
}
const Document* MapAt(const Document& array, uint32_t index) {
  const DocKeyValue* element = array.GetChildAt(index);
  return element && element->GetType() == FIELD_TYPE_DOCUMENT ? element->Container() : nullptr;
}

// These are false for a field of another type. One that is absent leaves the output as it is.
bool ReadBinary(const Document& map, StringRef name, bool isRequired, BinaryValue* bytes) {
  const DocValue* value = Field(map, name);
  // An absent optional field counts as success without a write, so the caller's entry must already
  // be empty. The arrays from the arena are relied on for that.
  if (!value) return !isRequired;
  if (value->GetType() != FIELD_TYPE_BINARY) return false;
  *bytes = *value->value.v_binary;
  return true;
}
bool ReadInteger(const Document& map, StringRef name, int64_t* number) {
  const DocValue* value = Field(map, name);
  if (value && value->IsInteger()) *number = value->INT64Value();
  return !value || value->IsInteger();
}

bool ReadHeaders(const Document& list, Arena* arena, StreamsRecordHeaders* out) {
  const SkarelInternalDefaults& names = skarelInternalDefaults();
  // A header must have a key but may lack a value. After a failure the entry is half filled, which
  // does no harm as long as numMsgs is still 0.
  out->numHeaders = list.NumChild();
  out->headers = ArenaArray<StreamsRecordHeader>(arena, out->numHeaders);
  for (int i = 0; i < out->numHeaders; ++i) {
    const Document* header = MapAt(list, i);
    if (!header || !ReadBinary(*header, names.fmsgskey(), true, &out->headers[i].hKey) ||
        !ReadBinary(*header, names.fmsgsvalue(), false, &out->headers[i].hVal)) {
      return false;
    }
  }
  return true;
}

bool ReadMessages(const Document& list, Arena* arena, ScannedRow* row) {
  const SkarelInternalDefaults& names = skarelInternalDefaults();
  const StringRef key = names.fmsgskey(), value = names.fmsgsvalue(), headers = names.fmsgheaders(),
                  timeDelta = names.fmsgstimestampdelta(), offsetDelta = names.fmsgsoffsetdelta();
  const int count = list.NumChild();
  row->keyBinaryValues = ArenaArray<BinaryValue>(arena, count);
  row->valueBinaryValues = ArenaArray<BinaryValue>(arena, count);
  row->msgTimestamps = ArenaArray<int64_t>(arena, count);
  row->headersArray = ArenaArray<StreamsRecordHeaders>(arena, count);
  row->msgOffsetDeltas = ArenaArray<int64_t>(arena, count);
  for (int i = 0; i < count; ++i) {
    const Document* message = MapAt(list, i);
    int64_t earlier = 0, offset;
    // The value is required, the key is not. A time delta is subtracted from the row's time: 1000
    // with a delta of 5 gives 995. Under LogAppendTime it is not even read, and the message gets
    // the row's time. The offset is worked out just to refuse one that overflows: seq 100, i 1 and
    // a delta of 2 make 103, and the sum is then dropped, since readers add it up themselves.
    if (!message || !ReadBinary(*message, key, false, &row->keyBinaryValues[i]) ||
        !ReadBinary(*message, value, true, &row->valueBinaryValues[i]) ||
        (row->timestampType != LogAppendTime && !ReadInteger(*message, timeDelta, &earlier)) ||
        !ReadInteger(*message, offsetDelta, &row->msgOffsetDeltas[i]) ||
        __builtin_sub_overflow(row->timestamp, earlier, &row->msgTimestamps[i]) ||
        __builtin_add_overflow(row->seq, i, &offset) ||
        __builtin_add_overflow(offset, row->msgOffsetDeltas[i], &offset)) {
      return false;
    }
    const Document* headerList = ArrayAt(*message, headers);
    if (headerList && !ReadHeaders(*headerList, arena, &row->headersArray[i])) return false;
  }
  // Set after the last message has passed, because every early return above must leave the 0 that
  // the decoder wrote.
  row->numMsgs = count;
  return true;
}

// The messages' family is the default one, whose bytes are a document by themselves.
int ParseFirstFamily(Inode* stream, const ScannedRow& row, Document* root) {
  // With a null stream there is no schema to wait for, so the check is skipped.
  if (stream && !stream->schemaLoaded()) {
    printf("ERROR: Failed to get CF map, err %d\n", ENOENT);
    return ENOENT;
  }
  // fLengths[0] is tested for being positive before the cast, which would turn a negative length
  // into a huge one. rowLength does not count the key, so the two lengths compare directly.
  if (!row.data || row.families < 1 || row.fLengths[0] <= 0 ||
      static_cast<size_t>(row.fLengths[0]) > row.rowLength) {
    return EINVAL;
  }
  ByteReader bytes(row.data + row.keyLength, row.fLengths[0]);
  return root->ParseFromRowCol(&bytes);
}

// The cause goes to the trace alone; callers get EINVAL whatever went wrong.
int Refuse(int cause) {
  KTRACE(StreamsClient, Err, "Decoder failed with err %s(%d)", STRERROR(cause), cause);
  return EINVAL;
}

}  // namespace

int DecodeMessageRow(Inode* stream, Arena* arena, ScannedRow* row) {
  const SkarelInternalDefaults& names = skarelInternalDefaults();
  row->numMsgs = 0;
  Document* root = Document::Alloc(arena);
  if (int err = ParseFirstFamily(stream, *row, root)) return Refuse(err);
  if (SkarelKeyFormat::DecodeMsgKey(row->key(), &row->topic, &row->feedId, nullptr, nullptr,
                                    &row->seq) != SKAREL_MSG_KEY_SEQNUM) {
    KTRACE(StreamsClient, Err, "RowKey:[%s] of incorrect format", PrintableKey(row->key()).c_str());
    return EINVAL;
  }
  if (row->err != 0) {
    KTRACE(StreamsClient, Err, "Decoder failed with err %d", row->err);
    return EINVAL;
  }
  // Time and type must be in the row before ReadMessages, which subtracts the deltas from the one
  // and looks at the other.
  row->timestamp = root->timeDescriptor().GetUpdateTime()->Time();
  const DocValue* type = Field(*root, names.fmsgstimestamptype());
  // A type that is absent or not an int8 counts as LogAppendTime.
  const bool hasType = type && type->GetType() == FIELD_TYPE_INT8;
  row->timestampType = hasType ? type->value.v_int8 : int8_t{LogAppendTime};
  // The key's own count may differ from the length of the list, so it has a field of its own. With
  // 0 that field keeps what it had.
  if (const int64_t count = SkarelKeyFormat::DecodeMsgCount(row->key())) {
    row->enclRowNumMsgs = count;
  }
  row->producerJson = Field(*root, names.fmsgsprod());
  const Document* list = ArrayAt(*root, names.fmsgslist());
  // An empty list is a good row with no messages; a missing one, or a field that is no array, is
  // refused.
  return list && ReadMessages(*list, arena, row) ? 0 : Refuse(EINVAL);
}

void SkarelGetNextKey(StringRef lastKey, std::string* nextKey) {
  // If no next message key comes back, a zero byte is appended: in byte order nothing lies between
  // "ab" and "ab\0", so no row is skipped and the last one is not read again.
  std::string next = SkarelKeyFormat::GetNextMsgKey(lastKey, 1);
  *nextKey = next.empty() ? std::string(lastKey) + '\0' : std::move(next);
}

}  // namespace kivo::fs
