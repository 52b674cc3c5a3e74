/*
 * Turns the stored values of a change topic's row into JSON texts. For each message, Unpack splits
 * the value into its header and row bytes, Render picks the binary or JSON record class and the
 * matching map of CDCFamilies, and the text is copied into the arena. The new values are collected
 * in an array of their own and put into the row only at the end, so leaving early changes nothing
 * in it.
 */
#include "fs/client/skarel/cc/cdc/change_row.h"

#include <endian.h>

#include "fs/client/fileclient/cc/json/family_paths.h"
#include "fs/client/fileclient/cc/scanner/row_buffer.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/cdc/binary_change.h"
#include "fs/client/skarel/cc/cdc/json_change.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs {
namespace {

// 0 when the value is too short for one.
uint32_t TakeLength(StringRef* value) {
  uint32_t length = 0;
  // Nothing is taken from a short value: one of 3 bytes gives 0 twice and stays whole, and the sum
  // in Unpack then differs from its size.
  if (value->size() < sizeof length) return 0;
  memcpy(&length, value->data(), sizeof length);
  value->remove_prefix(sizeof length);
  return le32toh(length);
}

bool Unpack(StringRef value, const ScannedRow& row, StringRef streamName, RawChangeData* change,
            StringRef* rowBytes) {
  StringRef rest = value;
  const uint32_t changeLength = TakeLength(&rest);
  const uint32_t rowLength = TakeLength(&rest);
  // Added in 64 bits: lengths of 0xffffffff and 2 before a single byte would wrap to 1 in 32 bits
  // and seem to fit. An empty value passes with 0 and 0 and renders as an update without a key.
  if (uint64_t{changeLength} + rowLength != rest.size()) {
    KTRACE(StreamsListener, Err,
           "Corrupted length, Feed Stream [%s] Topic: [%s] feedid %d: curLoc %zu rawLen %d "
           "iovecLen %d totalSize %zu",
           PrintableKey(streamName).c_str(), PrintableKey(row.topic).c_str(), row.feedId,
           value.size() - rest.size(), changeLength, rowLength, value.size());
    return false;
  }
  if (!change->ParseFromArray(rest.data(), changeLength)) {
    KTRACE(StreamsListener, Err,
           "Failed to parse RawChangeData, Feed Stream [%s] Topic: [%s] feedid %d",
           PrintableKey(streamName).c_str(), PrintableKey(row.topic).c_str(), row.feedId);
    return false;
  }
  *rowBytes = rest.substr(changeLength);
  return true;
}

// The document is needed no longer than this, so it does not weigh on the consumer's budget.
int Render(const RawChangeData& change, StringRef rowBytes, const CDCFamilies& families,
           std::string* text) {
  const CfIdPathMap map(change.isjson() ? &families.jsonPaths : &families.names);
  if (!change.isjson())
    return CDCBinaryTableRecord(map, change.crow(), rowBytes).recAsJsonString(text);
  Arena document;
  return CDCJsonTableRecord(&document, map, change.crow(), change.initialcopy(), rowBytes)
      .recAsJsonString(text);
}

}  // namespace

void CDCFamilies::Update(const SkarelTopicMetaEntryTag& tag) {
  for (const ColumnFamily& family : tag.srccolumnfamilymap()) {
    names[family.id()] = family.name();
    // A family without a path is added to the names alone, so a JSON change does not find it
    // through this tag.
    if (family.has_jsonpath()) jsonPaths[family.id()] = family.jsonpath();
  }
}

int DecodeCDCRecord(Arena* arena, ScannedRow* row, const CDCFamilies& families,
                    StringRef streamName, bool mayBeOld) {
  if (row->numMsgs <= 0) return 0;
  auto* values = ArenaArray<BinaryValue>(arena, row->numMsgs);
  RawChangeData change;
  std::string text;
  int result = 0;
  for (int i = 0; i < row->numMsgs; ++i) {
    const BinaryValue& stored = row->valueBinaryValues[i];
    StringRef rowBytes;
    if (!Unpack(stored.view(), *row, streamName, &change, &rowBytes)) {
      values[i] = stored;
      result = EIO;
    } else if (const int err = Render(change, rowBytes, families, &text)) {
      // Leaves before the row is touched, so the whole call can be repeated with newer families.
      // Without `mayBeOld` the same change counts as one that has no text, and the loop goes on.
      if (err == EAGAIN && mayBeOld) return err;
      KTRACE(StreamsListener, Err,
             "Fetched a NULL cdc record, Feed Stream [%s] Topic: [%s] feedid %d%s",
             PrintableKey(streamName).c_str(), PrintableKey(row->topic).c_str(), row->feedId,
             err == EAGAIN ? ": unknown column family" : "");
      result = EIO;
    } else {
      // With its terminator, for C programs that print it.
      values[i].data = reinterpret_cast<uint8_t*>(ArenaCopy(arena, text.c_str(), text.size() + 1));
      // The terminator is in memory but not counted: a text of 50 bytes takes 51.
      values[i].len = text.size();
    }
  }
  row->valueBinaryValues = values;
  return result;
}

}  // namespace kivo::fs
