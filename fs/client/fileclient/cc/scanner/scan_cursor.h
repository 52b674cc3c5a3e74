// Where a scan stands: what to ask next, and what a reply means. It sends nothing and has no lock.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/scanner/row_buffer.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

struct ScanOptions {
  bool shouldFlush = false;       // the table's buffered puts reach the servers first
  bool shouldDecompress = false;  // the values of a stream
  bool isPrivilegedOp = false;
  bool isStreamsConsumer = false;
  uint32_t maxRows = 0;  // of each reply; 0: any number
};

class ScanCursor {
 public:
  // Keeps the filter that it was given before.
  void Init(StringRef startKey, StringRef stopKey, const RowConstraint& constraint,
            const ScanOptions& options);

  // The next request. Aim tells it the tablet and the state of its table.
  const ScanRequest& request() const { return request_; }
  void set_filter(const FilterMsg& filter) { *request_.mutable_filter() = filter; }
  void set_consumerid(uint64_t id) { request_.set_consumerid(id); }

  // Another fetch begins. The first ones ask for less, for many scans want only a few rows.
  void BeginFetch(bool isIndexTable);
  static constexpr int kLongScan = 4;  // fetches
  bool isLong() const { return numScans_ >= kLongScan; }
  void Aim(const Inode& table, const Fid& tablet);

  // Moves the start key, but only ahead.
  void MoveScanStartKey(StringRef key);
  // Whether the range goes on behind a stream's tablet, all of whose rows are too old for the scan.
  bool MaySkip(const TabletEntry& tablet) const;

  // Moves on behind the rows of a reply. False, and nothing moves, for one that does not lead on:
  // its rows are to be dropped. With `getNextKey` the scan is not finished at the end of its data.
  bool Advance(const ScanResponse& reply, const ScanBuffer& indexed, GetScanNextKey getNextKey);

  bool finished() const { return finished_; }
  bool atEndOfData() const { return atEndOfData_; }  // so the last reply said
  int nemptyscans() const { return nemptyscans_; }
  int expectedSize() const { return expectedSize_; }

 private:
  bool IsBeyondEnd(StringRef key) const {
    return !request_.endkey().empty() && key >= request_.endkey();
  }

  ScanRequest request_;
  bool finished_ = false;
  bool atEndOfData_ = false;
  int numScans_ = 0;
  int nemptyscans_ = 0;
  int expectedSize_ = 0;
};

}  // namespace kivo::fs
