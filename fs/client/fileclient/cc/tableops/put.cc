/*
 * Passes puts from the caller to the table's buffers: in batches, as one row's change, or singly
 * without waiting. Each path takes a global reference on a put before the table gets it, and gives
 * it back if the table refuses. Empty puts are completed by the batch paths themselves, without a
 * buffer. A batch that is to be flushed notes the buffers it used, and these are sent even if a
 * later put was refused.
 */
#include "fs/client/fileclient/cc/tableops/put.h"

#include <cstring>
#include <vector>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/putbuffer/table_writer.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Ends a put as a buffer would have.
void CompleteUnsent(ApiCommonPut* put) {
  // Read first, because the callback may dispose of a put that is not owned here; after it only an
  // owned put is touched.
  const bool isOwned = put->shouldBeFreedDuringFlush();
  put->acquireGlobalReference();
  if (put->isSyncRequest()) {
    put->releaseInternalReference();
  } else {
    put->setNext(nullptr);
    put->callBack(0);
  }
  if (!isOwned) return;
  put->releaseAsyncBufferedInternalReference();
  delete put;
}

bool IsEmpty(ApiCommonPut& put) { return put.hasNothingToSend() && !put.getARow(); }

int PutRows(std::span<ApiCommonPut* const> puts, Inode& table, const PutOptions& options,
            size_t* taken) {
  for (ApiCommonPut* put : puts) {
    if (IsEmpty(*put)) {
      CompleteUnsent(put);
    } else {
      const int64_t size = RowSizeEstimate(*put);
      // Taken before the call, since a buffer may finish the put before PutRow() returns.
      put->acquireGlobalReference();
      if (int err = table.PutRow(put, size, options)) {
        KTRACE(ApiCommon, Err, "PutRow failed for table %s, error: %s (%d), row# %zu",
               table.name().c_str(), STRERROR(err), err, *taken);
        put->releaseInternalReference();
        return err;
      }
    }
    // With five puts and the third refused, this leaves 2: puts three to five stay with the
    // caller.
    ++*taken;
  }
  return 0;
}

int PutRowMutation(std::span<ApiCommonPut* const> puts, Inode& table, const PutOptions& options,
                   size_t* taken) {
  if (puts.empty()) return 0;
  // The first key stands for the whole change, so the caller must pass puts of one row.
  const std::string key(puts.front()->getKey());
  std::vector<SizedPut> sized;
  std::vector<ApiCommonPut*> empty;
  int64_t total = 0;
  for (size_t i = 0; i < puts.size(); ++i) {
    if (IsEmpty(*puts[i])) {
      empty.push_back(puts[i]);
      continue;
    }
    sized.push_back({puts[i], static_cast<size_t>(RowSizeEstimate(*puts[i]))});
    total += sized.back().size;
    // Checked before any reference is taken, so E2BIG leaves all puts as they were. Estimates of
    // 1500000000 and 700000000 add up to 2200000000, over the limit of 2147483647; the 64-bit sum
    // holds it.
    if (total < INT32_MAX) continue;
    KTRACE(ApiCommon, Err,
           "Skipping a large row for table %s, key = %s, size = %ld, limit = %d, iter=%zu",
           table.name().c_str(), PrintableKey(key).c_str(), total, INT32_MAX, i);
    return E2BIG;
  }
  for (const SizedPut& one : sized) one.put->acquireGlobalReference();
  if (int err = table.PutRowMut(key, sized, options)) {
    KTRACE(ApiCommon, Err, "PutRowMut failed for table %s, error: %s (%d), row# %zu",
           table.name().c_str(), STRERROR(err), err, puts.size());
    for (const SizedPut& one : sized) one.put->releaseInternalReference();
    return err;
  }
  *taken = puts.size();
  // Only now, as a refusal must leave the empty puts untouched as well.
  for (ApiCommonPut* put : empty) CompleteUnsent(put);
  return 0;
}

}  // namespace

int apiCommonPutOrDelete(std::span<ApiCommonPut* const> kivoPuts, Inode& table,
                         const PutOrDeleteOptions& options, size_t* numTaken) {
  PutBufferList used;
  const PutOptions how{.pbufs = options.shouldFlush ? &used : nullptr,
                       .callerWaits = options.shouldFlush && options.shouldBlock,
                       .canWaitForMemory = options.canWaitForMemory};
  size_t taken = 0;
  const int refused = (options.isRowMut ? PutRowMutation : PutRows)(kivoPuts, table, how, &taken);
  if (numTaken) *numTaken = taken;
  // Runs after a refusal too, for the puts taken before it. The refusal's error still wins over
  // the flush's.
  const int failed = used.empty() ? 0 : table.FlushSpecificPutBuffers(&used, options.shouldBlock);
  return refused != 0 ? refused : failed;
}

bool apiCommonPutAtOnce(ApiCommonPut* put, Inode& table, const Asker& writer, uint32_t uid) {
  const int64_t size = RowSizeEstimate(*put);
  if (put->hasNothingToSend() || size >= INT32_MAX || table.tableState().periodicFlushError != 0) {
    return false;
  }
  put->acquireGlobalReference();
  if (TableWriter::Of(table).AddAtOnce(writer, uid, put, size)) return true;
  put->releaseInternalReference();
  return false;
}

bool apiCommonHoldBack(ApiCommonPut* put, Inode& table, uint32_t uid, CallbackFunc again,
                       void* arg) {
  TableWriter* writer = TableWriter::IfBusy(table);
  return writer && writer->HoldBack(uid, RowSizeEstimate(*put), {again, arg});
}

size_t apiCommonNumHeldBack(Inode& table, uint32_t uid) {
  TableWriter* writer = TableWriter::IfBusy(table);
  return writer ? writer->NumHeldBack(uid) : 0;
}

int apiCommonFlushPuts(Inode& table) {
  // A kept failure is reported instead of flushing: that call sends nothing.
  return table.check_and_clear_periodic_flush() != 0 ? EIO : table.FlushPutBuffers();
}

void CopyTempBytes(void* cbarg, const char* input, size_t len) {
  TempBuf& out = *static_cast<TempBuf*>(cbarg);
  // Subtracting avoids a sum that could wrap. With 90 of 100 bytes used, 20 more are refused whole
  // and `off` stays 90, so only `overflow` tells the caller that bytes are missing.
  if (len > out.len - out.off) {
    KTRACE(ApiCommon, Err, "CopyTempBytes buffer overflow off = %lu, len = %zu, totalLength = %lu",
           out.off, len, out.len);
    out.overflow = true;
  } else if (len != 0) {
    memcpy(out.buffer + out.off, input, len);
    out.off += len;
  }
}

}  // namespace kivo::fs
