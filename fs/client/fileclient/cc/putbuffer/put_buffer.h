// The puts of one user for one range of keys within a tablet, which go out as one request.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"

namespace kivo::fs {

using PutBufferRef = std::shared_ptr<DbClntPutBuffer>;

// Guarded by the mutex of its table's writer. Once it is sealed, the first two groups change no
// more, but for `rows`, which are the flush's.
struct DbClntPutBuffer {
  InodeRef table;  // until it is done
  Asker writer;
  uint32_t uid = 0;  // the writer's
  TabletRef tablet;
  KeyRange range;
  std::string feed;    // of a stream's messages; else empty
  uint32_t ctime = 0;  // in seconds

  struct Row {
    ApiCommonPut* put;
    StringRef key;
  };
  std::vector<Row> rows;
  std::vector<uint64_t> keyHashes;
  std::vector<uint64_t> streams;  // of its pre-encoded rows, each once
  size_t bytesUsed = 0;           // as estimated
  size_t numFamilies = 0;         // of all rows
  bool hasLargeRow = false;
  bool hasRegularPuts = false;  // not only those of a stream's compaction
  bool hasUnheardPuts = false;  // whose failure nobody would be told of

  enum class State : uint8_t { kOpen, kSealed, kDone } state = State::kOpen;
  uint64_t ticket = 0;               // rises in the order of sealing
  int numAhead = 0;                  // buffers that must be done before this one is sent
  std::vector<PutBufferRef> behind;  // those that count this one
  bool isStuck = false;              // see TableWriter::FindStuck
  int flushError = 0;
};

// Has a thread of the write queue send a sealed buffer, complete its puts and tell its writer.
void EnqueueFlush(PutBufferRef buffer);

}  // namespace kivo::fs
