// The rows of one reply to a scan.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/table/row_data.h"
#include "fs/common/memory/arena.h"
#include "fs/common/rowfmt/field_type.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

class FeedBuffer;
class Inode;
class JsonValue;
struct StreamsRecordHeaders;

// One row. All that it points to belongs to the buffer that it came from.
struct ScannedRow {
  size_t keyLength = 0;
  size_t rowLength = 0;     // of the values, the sum of fLengths
  char* data = nullptr;     // the key, then the value of each family
  int* fIds = nullptr;      // of each value: its family,
  int* fLengths = nullptr;  // and its length
  int families = 0;
  int err = 0;  // of the decoder, or of decompressing a value

  StringRef key() const { return {data, keyLength}; }

  // ---- For the decoders of streams to fill

  StringRef topic;
  int feedId = 0;
  int64_t seq = 0;  // the offset of its message
  int64_t timestamp = 0;
  int8_t timestampType = 0;
  JsonValue* producerJson = nullptr;
  int numMsgs = 0;
  int idx = 0;             // the message that is being handed out
  int enclRowNumMsgs = 0;  // of the row that this one was part of
  // One of each for each message
  BinaryValue* keyBinaryValues = nullptr;
  BinaryValue* valueBinaryValues = nullptr;
  int64_t* msgTimestamps = nullptr;
  StreamsRecordHeaders* headersArray = nullptr;
  int64_t* msgOffsetDeltas = nullptr;  // from `seq`
};

// Gives the first key that can follow this one.
using GetScanNextKey = void (*)(StringRef lastKey, std::string* nextKey);
// Fill the stream fields of a row, with memory of the arena. The result becomes the row's `err`.
using DecodeScannedRow = int (*)(Inode* table, Arena* arena, ScannedRow* row);
using CDCDecodeScannedRow = int (*)(Inode* table, Arena* arena, ScannedRow* row, FeedBuffer* feed);

// What the reader of a stream brings to a fetch. They run without a lock, one fetch at a time.
struct ScanHooks {
  // With this the scan does not end with its data: the next fetch asks for what came since.
  GetScanNextKey getNextKey = nullptr;
  DecodeScannedRow decoder = nullptr;
  CDCDecodeScannedRow cdcDecoder = nullptr;  // in the decoder's place
  FeedBuffer* feed = nullptr;
};

struct BufferInfo {
  BufferInfo() { buffer.index.emplace(); }

  ScanBuffer buffer;  // the bytes as they came; its index holds all rows' fIds and fLengths
  Arena scratchMem;   // what decoders and decompression make of them
  std::vector<ScannedRow> rows;

  size_t size() const { return buffer.rows.size(); }
  size_t totalMemUsage = 0;  // what it is charged with, fixed when it is fetched

  // Makes the rows of the index, whose lengths add up to size().
  void PopulateFetchedRows(Inode* table, const ScanHooks& hooks, bool decompress);

 private:
  void DecompressRows();
};

// Buffers that a scanner is done with, kept while the reader still uses their rows.
using RetiredBuffers = std::vector<std::unique_ptr<BufferInfo>>;

}  // namespace kivo::fs
