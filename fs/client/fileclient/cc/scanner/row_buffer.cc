#include "fs/client/fileclient/cc/scanner/row_buffer.h"

#include "fs/common/rowfmt/document.h"

namespace kivo::fs {

void BufferInfo::PopulateFetchedRows(const ScanResponse& reply, Inode* table,
                                     const ScanHooks& hooks, bool decompress) {
  size_t numValues = 0;
  for (const ScanRow& row : reply.rows()) numValues += row.values_size();
  familyIndex.resize(2 * numValues);
  rows.reserve(reply.rows_size());

  int* index = familyIndex.data();
  char* data = reinterpret_cast<char*>(buffer.rows.data());
  for (const ScanRow& described : reply.rows()) {
    ScannedRow& row = rows.emplace_back();
    row.data = data;
    row.keyLength = described.keylength();
    row.families = described.values_size();
    if (row.families > 0) {
      row.fIds = index;
      row.fLengths = index + row.families;
      index += 2 * row.families;
    }
    for (int i = 0; i < row.families; ++i) {
      row.fIds[i] = described.values(i).id();
      row.fLengths[i] = static_cast<int>(described.values(i).length());
      row.rowLength += row.fLengths[i];
    }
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
      size += std::max<uint64_t>(length, err == 0 ? expanded : 0);
      anyCompressed |= err == 0 && compressed;
      value += length;
    }
    if (!anyCompressed) continue;
    if (size + kSlack > INT32_MAX) {
      row.err = EFBIG;
      continue;
    }

    const auto expanded = std::make_unique_for_overwrite<char[]>(size + kSlack);
    char* const values = std::copy_n(row.data, row.keyLength, expanded.get());
    char* out = values;
    value = row.data + row.keyLength;
    for (int& length : std::span(row.fLengths, row.families)) {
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
    row.data = reinterpret_cast<char*>(scratchMem.Allocate(out - expanded.get()));
    std::copy(expanded.get(), out, row.data);
  }
}

}  // namespace kivo::fs
