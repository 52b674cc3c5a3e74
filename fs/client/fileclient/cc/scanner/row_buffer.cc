/*
 * Turns the reply to a scan into rows that point into its bytes and its index, instead of copying
 * them. Decoders run first and see the values as they came; then, if asked, rows with compressed
 * values are rebuilt in the arena. An error stays with its row and the others go on.
 */
#include "fs/client/fileclient/cc/scanner/row_buffer.h"

#include "fs/common/rowfmt/document.h"

namespace kivo::fs {

// For each row the index holds key length, number of families, the family ids, then the value
// lengths. So 3, 2, 7, 9, 4, 5 is a key of 3 bytes with 4 bytes for family 7 and 5 for family 9,
// and the next row's data starts 12 bytes on.
void BufferInfo::PopulateFetchedRows(Inode* table, const ScanHooks& hooks, bool decompress) {
  rows.reserve(buffer.index->numRows);
  int* next = buffer.index->numbers.data();
  char* data = reinterpret_cast<char*>(buffer.rows.data());
  for (size_t left = buffer.index->numRows; left > 0; --left) {
    ScannedRow& row = rows.emplace_back();
    row.data = data;
    row.keyLength = *next++;
    row.families = *next++;
    if (row.families > 0) {
      row.fIds = next;
      row.fLengths = next + row.families;
      next += 2 * row.families;
    }
    for (const int length : std::span(row.fLengths, row.families)) row.rowLength += length;
    data += row.keyLength + row.rowLength;
    if (hooks.cdcDecoder) {
      row.err = hooks.cdcDecoder(table, &scratchMem, &row, hooks.feed);
    } else if (hooks.decoder) {
      row.err = hooks.decoder(table, &scratchMem, &row);
    }
  }
  if (decompress) DecompressRows();
}

// The bytes that came stay, for what decoders have made of them may point there.
void BufferInfo::DecompressRows() {
  constexpr uint64_t kSlack = 8192;  // that decompressing wants
  for (ScannedRow& row : rows) {
    uint64_t size = row.keyLength;
    bool anyCompressed = false;
    const char* value = row.data + row.keyLength;
    for (const int length : std::span(row.fLengths, row.families)) {
      bool compressed = false;
      uint32_t expanded = 0;
      const int err = Document::ComputeSizePostUncompression({value, static_cast<size_t>(length)},
                                                             &compressed, &expanded);
      // The larger size leaves room to copy a value as stored if expanding it fails.
      size += std::max<uint64_t>(length, err == 0 ? expanded : 0);
      anyCompressed |= err == 0 && compressed;
      value += length;
    }
    if (!anyCompressed) continue;
    // Lengths are kept as int. The row stays as it came.
    if (size + kSlack > INT32_MAX) {
      row.err = EFBIG;
      continue;
    }

    const auto expanded = std::make_unique_for_overwrite<char[]>(size + kSlack);
    char* const values = std::copy_n(row.data, row.keyLength, expanded.get());
    char* out = values;
    value = row.data + row.keyLength;
    for (int& length : std::span(row.fLengths, row.families)) {
      // Steps past the stored value before `length`, which lives in the index, is overwritten.
      const StringRef stored(std::exchange(value, value + length), length);
      const size_t room = expanded.get() + size + kSlack - out;
      uint32_t used = 0;
      if (int err = Document::DecompressSerializedDoc(stored, out, room, &used)) {
        row.err = err;
        used = stored.copy(out, room);
      }
      length = static_cast<int>(used);
      out += used;
    }
    row.rowLength = out - values;
    // Takes just what was used, so the slack does not stay in the arena.
    row.data = reinterpret_cast<char*>(scratchMem.Allocate(out - expanded.get()));
    std::copy(expanded.get(), out, row.data);
  }
}

}  // namespace kivo::fs
