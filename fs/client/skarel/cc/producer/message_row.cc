/*
 * Builds the document for one batch: an array of messages, then the fields that hold for the whole
 * row. The parts are allocated in the root's arena and live as long as it does. WriteMessageRow
 * fixes the row's time first, because Message stores a record's time as its distance from that.
 */
#include "fs/client/skarel/cc/producer/message_row.h"

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/document.h"

namespace kivo::fs {
namespace {

// What Document::set does for a new name, without parsing it as a path and looking for it.
DocValue* AddField(Document* map, StringRef name) {
  // Nothing here looks for a duplicate, so a name may be added to a map just once. The caller has
  // to fill the value it gets.
  DocValue* value = DocValue::Alloc(map->GetArena());
  DocKeyValue* field = DocKeyValue::Alloc(map->GetArena());
  field->SetKeyValue(name.data(), name.size(), value);
  field->timeDescriptor().SetCreateTime(kRefTime);
  field->timeDescriptor().SetUpdateTime(kRefTime);
  map->AppendElement(field, true);
  return value;
}

void AddBytes(Document* map, StringRef name, StringRef bytes) {
  AddField(map, name)->SetBinary(map->GetArena(), reinterpret_cast<const byte_t*>(bytes.data()),
                                 bytes.size());
}

// The names that every message has, looked up once for a row.
struct MessageNames {
  const StringRef key = skarelInternalDefaults().fmsgskey();
  const StringRef value = skarelInternalDefaults().fmsgsvalue();
  const StringRef timeDelta = skarelInternalDefaults().fmsgstimestampdelta();
};

void AddHeaders(const ProducerRecordCommon& record, const MessageNames& names, Document* message) {
  const int count = record.numHeaders();
  if (count < 1) return;
  DocValue** headers = ArenaArray<DocValue*>(message->GetArena(), count);
  for (int i = 0; i < count; ++i) {
    Document* header = Document::Alloc(message->GetArena(), false);
    AddBytes(header, names.key, record.headerKey(i));
    if (const StringRef value = record.headerVal(i); !value.empty()) {
      AddBytes(header, names.value, value);
    }
    headers[i] = header->AsDocValue();
  }
  message->setArray(skarelInternalDefaults().fmsgheaders(), headers, count);
}

// Without `rowTime`, or a time of its own, it reads as being of the row's time.
DocValue* Message(const ProducerRecordCommon& record, std::optional<int64_t> rowTime,
                  const MessageNames& names, Arena* arena) {
  Document* message = Document::Alloc(arena, false);
  if (const StringRef key = record.key(); !key.empty()) AddBytes(message, names.key, key);
  // Written even when it is empty, unlike the key, so a message has this field in any case.
  AddBytes(message, names.value, record.value());
  AddHeaders(record, names, message);
  // Without a row time this takes kSkarelNoTimestamp, which has to be negative: *rowTime may not
  // be read then.
  if (const int64_t time = rowTime ? record.timestamp() : kSkarelNoTimestamp; time >= 0) {
    const int64_t earlier = *rowTime - time;
    DocValue* delta = AddField(message, names.timeDelta);
    // For a row of time 5000, a record of 4900 stores 100 in one byte, and one of 4800 stores 200
    // in two. The batch must not hold records more than 32'767 apart.
    earlier <= INT8_MAX ? delta->SetInt8(earlier) : delta->SetInt16(earlier);
  }
  return message->AsDocValue();
}

}  // namespace

void WriteMessageRow(const ProducerRecordBatch& batch, StringRef clientId, SkarelTimestampType type,
                     std::optional<RowNumber> number, Document* root) {
  const SkarelInternalDefaults& names = skarelInternalDefaults();
  const MessageNames messageNames;
  std::optional<int64_t> rowTime;
  // A batch whose time is not set yet, or whose time is the server's to give, gets no deltas.
  if (batch.IsTimestampSet() && type != LogAppendTime) rowTime = batch.maxTimestamp();
  // Sized by numRecords but filled from the list, so the two must agree.
  DocValue** messages = ArenaArray<DocValue*>(root->GetArena(), batch.numRecords());
  int count = 0;
  for (const RecordCallbackCtx* link : batch.records()) {
    // One such record marks the whole row.
    if (link->record_->isProducerExpiryMsg()) root->set(names.fmsgsexpireidempotentprodid(), true);
    messages[count++] = Message(*link->record_, rowTime, messageNames, root->GetArena());
  }
  root->setArray(names.fmsgslist(), messages, count);
  // The count is stored in one signed byte, so a batch may have at most 127 records.
  root->set(names.fmsgscount(), static_cast<int8_t>(count));
  root->set(names.fmsgsprod(), clientId);
  if (number) {
    root->setInt64(names.fmsgsidempotentprod(), number->producerId);
    root->setInt64(names.fmsgsseqnum(), number->seqNum);
  }
  root->set(names.fmsgstimestamptype(), static_cast<int8_t>(type));
}

}  // namespace kivo::fs
