// The inode's entries into the write path. Every flush is the same: choose buffers, seal them,
// wait.

#include <algorithm>

#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/putbuffer/table_writer.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// `key` is null for that of the first.
int TakePuts(Inode& table, const StringRef* key, std::span<const SizedPut> puts,
             const PutOptions& options) {
  size_t size = 0;
  for (const SizedPut& sized : puts) {
    // All puts are checked before any is added, so a group with one bad row leaves nothing in a
    // buffer.
    if (!sized.put || sized.size == 0) return EINVAL;
    if (const ARow* row = sized.put->getARow(); row && !IsWellFormed(*row)) return EINVAL;
    // Each size is clamped so that huge ones can't wrap the sum round to a small total; a single
    // clamped one still exceeds INT32_MAX and ends in E2BIG.
    size += std::min<size_t>(sized.size, UINT32_MAX);
  }
  const StringRef rowKey = key ? *key : puts.front().put->getKey();
  if (size >= INT32_MAX) {
    KTRACE(Client, Err, "Skipping a large row for table %s, key = %s, size = %zu, limit = %d",
           table.name().c_str(), PrintableKey(rowKey).c_str(), size, INT32_MAX);
    return E2BIG;
  }
  // An earlier loss is told here as EIO, whatever its own code, and these puts are not taken. That
  // clears the mark, so the next put passes. It comes after the checks, lest a refused row use it
  // up.
  if (table.check_and_clear_periodic_flush() != 0) return EIO;
  return TableWriter::Of(table).Add(rowKey, puts, size, options);
}

// What a flush tells of the buffers that it waited for: another caller may have taken the error
// that was left on the table.
int LossOf(Inode& table, const PutBufferList& sent) {
  if (int left = table.check_and_clear_periodic_flush()) return left;
  // Errors of buffers whose puts all have someone else to hear of them are left out, or they would
  // be told twice.
  const auto lost = std::ranges::find_if(
      sent, [](const auto& buffer) { return buffer->hasUnheardPuts && buffer->flushError != 0; });
  return lost == sent.end() ? 0 : (*lost)->flushError;
}

// The same as TableWriter::WaitFor, for a thread.
int Await(Inode& table, const PutBufferList& buffers, int* firstError) {
  *firstError = 0;
  if (buffers.empty()) return 0;
  Op op(table.client());
  return op.Wait(TableWriter::Of(table).WaitFor(op, buffers, firstError));
}

}  // namespace

int TableInode::PutRow(ApiCommonPut* row, size_t rowSize, const PutOptions& options) {
  const SizedPut put{row, rowSize};
  return TakePuts(inode(), nullptr, {&put, 1}, options);
}

int TableInode::PutRowMut(StringRef key, std::span<const SizedPut> puts,
                          const PutOptions& options) {
  return puts.empty() ? 0 : TakePuts(inode(), &key, puts, options);
}

Task<int> ops::WaitForPutBuffers(Op& op, Inode& table, PutBufferList* sent) {
  TableWriter* writer = TableWriter::IfBusy(table);
  if (!writer) co_return 0;
  // The list stays in this frame while WaitFor, which refers to it, is suspended, and is handed
  // over only afterwards. The result tells of the wait alone: a lost row shows in the buffers and
  // not in `err`.
  PutBufferList buffers = writer->SealAll();
  int told;  // to whom it concerns
  const int err = co_await writer->WaitFor(op, buffers, &told);
  if (sent) *sent = std::move(buffers);
  co_return err;
}

Task<int> ops::FlushPutBuffers(Op& op, Inode& table) {
  PutBufferList sent;
  if (int err = co_await WaitForPutBuffers(op, table, &sent)) co_return err;
  co_return LossOf(table, sent);
}

int TableInode::FlushPutBuffers() {
  PutBufferList sent;
  if (TableWriter* writer = TableWriter::IfBusy(*this)) {
    int told;
    sent = writer->SealAll();
    // A wait refused with EDEADLK leaves the mark on the table for a later flush, and the sealed
    // buffers are sent all the same.
    if (int err = Await(inode(), sent, &told)) return err;
  }
  return LossOf(inode(), sent);
}

int TableInode::FlushPutBuffers(uint64_t streamId) {
  int firstError = 0;
  if (TableWriter* writer = TableWriter::IfBusy(*this)) {
    if (int err = Await(inode(), writer->SealStream(streamId), &firstError)) return err;
  }
  // The mark is taken even if the stream's own error is returned, as it may be of the same loss
  // and would be told again.
  const int marked = check_and_clear_periodic_flush();
  return firstError != 0 ? firstError : marked;
}

Task<int> ops::FlushRange(Op& op, Inode& table, StringRef key) {
  TableWriter* writer = TableWriter::IfBusy(table);
  if (!writer) co_return 0;
  const PutBufferList buffers = writer->SealKeys({&key, 1});
  // A failure is dropped here; if nobody else hears of it, the writer has marked the table for the
  // next flush or put.
  int told;
  co_return co_await writer->WaitFor(op, buffers, &told);
}

Task<int> ops::FlushBeforeScan(Op& op, Inode& table, StringRef start, StringRef end) {
  TableWriter* writer = TableWriter::IfBusy(table);
  if (!writer) co_return 0;
  PutBufferList buffers = writer->SealAll();
  // All are sealed, but only those that meet the scan are waited for. For a scan of [g, p), a
  // buffer of [a, g) is dropped since its end is not beyond g, and so is one that starts at p. An
  // empty end means no limit.
  std::erase_if(buffers, [&](const PutBufferRef& buffer) {
    const KeyRange& range = buffer->range;
    return (!end.empty() && range.startKey >= end) ||
           (!range.endKey.empty() && range.endKey <= start);
  });
  co_return co_await writer->WaitToScan(op, buffers);
}

int TableInode::FlushRange(StringRef key) {
  TableWriter* writer = TableWriter::IfBusy(*this);
  int told;
  return writer ? Await(inode(), writer->SealKeys({&key, 1}), &told) : 0;
}

int TableInode::FlushSpecificPutBuffers(PutBufferList* pbufs, bool shouldBlock) {
  const PutBufferList buffers = std::exchange(*pbufs, {});
  if (buffers.empty()) return 0;
  TableWriter::Of(inode()).Seal(buffers);
  if (!shouldBlock) return 0;
  int firstError;
  if (int err = Await(inode(), buffers, &firstError)) return err;
  return firstError;
}

void TableInode::FlushPutBuffersNoWait() {
  if (TableWriter* writer = TableWriter::IfBusy(*this)) writer->SealAll();
}

}  // namespace kivo::fs
