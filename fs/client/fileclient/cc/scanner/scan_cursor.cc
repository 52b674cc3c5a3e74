/*
 * Holds the request of a scan and moves its start key forward from one reply to the next. Init
 * starts a scan; then, for a fetch, BeginFetch sets the sizes, Aim the tablet, and Advance draws
 * from the reply where to go on and whether the scan is finished.
 */
#include "fs/client/fileclient/cc/scanner/scan_cursor.h"

#include <random>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/inode/inode.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kFirstPrefetchBytes = 65536;

// Starts at a random number, so processes are unlikely to share ids. The low 16 bits repeat after
// 65536 scans.
uint64_t NewClientId() {
  static std::atomic<uint32_t> globSeqNumber = std::random_device()();
  return ScanaheadClientId | (globSeqNumber++ & 0xFFFF);
}

// A configured size wins, capped to fit an int. Otherwise it is 64 KiB, doubled once the scan is
// long.
uint32_t PrefetchBytes(int numScans) {
  const size_t configured = ClientSettings().scanPrefetchBytes;
  if (configured != 0) return std::min<size_t>(configured, INT32_MAX);
  return numScans < ScanCursor::kLongScan ? kFirstPrefetchBytes : 2 * kFirstPrefetchBytes;
}

}  // namespace

void ScanCursor::Init(StringRef startKey, StringRef stopKey, const RowConstraint& constraint,
                      const ScanOptions& options) {
  // The filter is set before Init and has to outlive the reset.
  const FilterMsg filter = request_.filter();
  *this = {};
  set_filter(filter);
  request_.mutable_startkey()->assign(startKey);
  request_.mutable_endkey()->assign(stopKey);
  // Equal keys ask for that one row: the end is exclusive, and "a" followed by a zero byte is the
  // first key after "a".
  if (!stopKey.empty() && stopKey == startKey) request_.mutable_endkey()->push_back('\0');
  *request_.mutable_constraint() = constraint;
  request_.set_bufsz(PrefetchBytes(0));
  request_.set_clientid(NewClientId());
  request_.set_consumerid(0);
  if (options.isStreamsConsumer) request_.set_streamsconsumer(true);
  if (options.isPrivilegedOp) request_.set_isprivilegedop(true);
  if (options.maxRows != 0) request_.set_maxrows(options.maxRows);
  expectedSize_ = kFirstPrefetchBytes;
}

void ScanCursor::BeginFetch(bool isIndexTable) {
  // Stops counting at kLongScan, so it cannot overflow.
  numScans_ = std::min(numScans_ + 1, kLongScan);
  request_.set_bufsz(PrefetchBytes(numScans_));
  if (!isIndexTable) return;
  request_.set_siexpectedversion(SIndexInfo::v6dot1);
  // Replaces the row limit from Init: 128, then 512, then none for a long scan.
  request_.set_maxrows(numScans_ == 1 ? 128 : 512);
  if (isLong()) request_.clear_maxrows();
}

void ScanCursor::Aim(const Inode& table, const Fid& tablet) {
  tablet.Put(request_.mutable_tablet());
  if (table.skarel()) request_.set_skarelcompactedrowok(true);
  request_.set_schemaversion(table.schemaVersion());
  request_.set_schemaversionpri(table.schemaVersionPri());
}

// Moves forward only; an earlier or equal key changes nothing.
void ScanCursor::MoveScanStartKey(StringRef key) {
  if (key <= request_.startkey()) return;
  request_.mutable_startkey()->assign(key);
  finished_ |= IsBeyondEnd(key);
}

// Skips a tablet whose newest data is too old, but not the last one in the range, which has to be
// asked.
bool ScanCursor::MaySkip(const TabletEntry& tablet) const {
  const RowConstraint& constraint = request_.constraint();
  return constraint.has_mintimestamp() && tablet.skarelTimeRange &&
         tablet.skarelTimeRange->maxts_ < constraint.mintimestamp() && !tablet.endKey.empty() &&
         !IsBeyondEnd(tablet.endKey);
}

bool ScanCursor::Advance(const ScanResponse& reply, const ScanBuffer& indexed,
                         GetScanNextKey getNextKey) {
  std::optional<StringRef> lastKey;
  const RowIndex& index = *indexed.index;
  if (index.numRows > 0) {
    lastKey.emplace(reinterpret_cast<const char*>(indexed.rows.data()) + index.lastKeyOffset,
                    index.lastKeyLength);
  }

  const bool goesOn = reply.has_nextkey() && !IsBeyondEnd(reply.nextkey());
  std::string next;
  if (goesOn) {
    // If the last row is "b" and the next key is "b" too, going on there would return the row
    // twice, so a zero byte is appended.
    next = lastKey && *lastKey >= reply.nextkey() ? std::string(*lastKey) + '\0' : reply.nextkey();
  } else if (getNextKey && lastKey) {
    getNextKey(*lastKey, &next);
  }
  if (goesOn || !next.empty()) {
    // A key that does not move forward would repeat the fetch forever. Nothing has been changed
    // yet at this point.
    if (next <= request_.startkey()) return false;
    request_.set_startkey(std::move(next));
  }
  // With getNextKey the scan stays open at the end of its data.
  finished_ = !getNextKey && (!goesOn || IsBeyondEnd(request_.startkey()));
  atEndOfData_ = !goesOn;

  if (reply.has_filter()) request_.mutable_filter()->MergeFrom(reply.filter());
  // Counts empty replies in a row, stopping at the largest int.
  nemptyscans_ = lastKey ? 0 : nemptyscans_ + (nemptyscans_ < INT32_MAX);
  expectedSize_ = static_cast<int>(indexed.rows.size());
  ClientStats& stats = clientStats.load(std::memory_order_acquire)->client;
  stats.scannumrows += index.numRows;
  stats.scannumrowsprocessed += reply.numrowsprocessed();
  return true;
}

}  // namespace kivo::fs
