// Reading documents. A row is copied into the caller's arena, so a record needs nothing else.

#include "fs/client/fileclient/cc/json/codec.h"
#include "fs/client/fileclient/cc/json/jsonops.h"
#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/fileclient/cc/tableops/get.h"
#include "fs/client/fileclient/cc/tablerows/get.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

StringRef CopyOf(Arena* arena, StringRef bytes) {
  return {ArenaCopy(arena, bytes.data(), bytes.size()), bytes.size()};
}

// Leaves *record alone after an error.
int MakeRecord(Arena* arena, Inode& table, StringRef key, const KivoCResult& row,
               JsonRecord** record) {
  std::vector<PerCFRowCol> parts;
  for (const KivoCColumnFamily& family : row.columnFamilies) {
    // A family that was asked for but has no bytes in this row gives no part.
    if (!family.jsonData.empty()) parts.push_back({family.id, CopyOf(arena, family.jsonData)});
  }
  // Made without a document, because decode gives one to a record that has none yet.
  auto* made = ArenaNew<JsonRecord>(arena, CopyOf(arena, key), arena, true, false, /*init=*/false);
  if (int err = JsonCoDec::decode(arena, table, parts, made)) return err;
  *record = made;
  return 0;
}

// One family with bytes is enough. A row without families does not exist either, since all_of
// holds for an empty list.
bool Exists(const KivoCResult& row) {
  return !std::ranges::all_of(row.columnFamilies, &StringRef::empty, &KivoCColumnFamily::jsonData);
}

int ReadRows(Arena* arena, Inode& table, std::span<const StringRef> fields, bool isChangelog,
             std::vector<KivoCGet>& gets) {
  std::vector<ColFam> places;
  if (int err = GetFamiliesOfFields(table, fields, &places)) return err;
  std::vector<KivoCColumnFamily> families;
  for (const ColFam& place : places) {
    const auto id = static_cast<int>(place.cfId);
    // Places come sorted by id, so comparing with the last family is enough to group them. Without
    // fields the list stays empty, which asks for the whole document.
    if (families.empty() || families.back().id != id) families.emplace_back(place.famName, id);
    families.back().kvs.emplace_back(place.cfField);
  }
  std::vector<ApiCommonGet*> list;
  for (KivoCGet& get : gets) {
    get.rc.columnFamilies = families;
    list.push_back(&get);
  }
  return apiCommonGet(list, table, {.userArena = arena, .isChangelog = isChangelog});
}

int NextRecord(Arena* arena, Scanner& scanner, JsonRecord** record) {
  ScannedRow scanned;
  int count;
  if (int err = scanner.Next(1, &scanned, &count)) {
    KTRACE(ApiCommon, Err, "Scanner failed to get a row - error = %d\n", err);
    return err;
  }
  // The end of the scan is a success that leaves *record as it was, which is null when
  // jsonScanNext asks.
  if (count == 0) return 0;
  KivoCResult row({}, {}, {}, 0, /*json=*/true);
  // The families' bytes follow the key without gaps, in the order of their ids. With a key of 3
  // bytes and families of 10 and 20, they start at 3 and 13. The loop's step adds the length of
  // the family just read before it moves `i` on.
  const char* bytes = scanned.data + scanned.keyLength;
  for (int i = 0; i < scanned.families; bytes += scanned.fLengths[i++]) {
    row.columnFamilies.emplace_back(StringRef(), scanned.fIds[i]).jsonData =
        StringRef(bytes, scanned.fLengths[i]);
  }
  // A row may bring an error of its own, and is then not decoded. Otherwise MakeRecord copies the
  // bytes, as `row` merely points into what was scanned.
  const int err = scanned.err != 0
                      ? scanned.err
                      : MakeRecord(arena, *scanner.inode(), scanned.key(), row, record);
  if (err != 0) {
    KTRACE(ApiCommon, Err, "ERROR: Decode failed during scan of key %s\n",
           PrintableKey(scanned.key()).c_str());
  }
  return err;
}

}  // namespace

int jsonGet(Arena* arena, Inode& table, std::span<const StringRef> ids,
            std::span<const StringRef> fields, int** errors, JsonRecord** jsonRecOut,
            bool isChangelog) {
  if (!errors) {
    KTRACE(ApiCommon, Err, "ERROR: Invalid arguments for get ids=%p errOut=%p\n", ids.data(),
           errors);
    return EINVAL;
  }
  // All slots are checked before anything is read or allocated. A slot that stays null is how a
  // missing document is told, so one that is already filled would be mistaken for a result.
  for (size_t i = 0; i < ids.size(); ++i) {
    if (!jsonRecOut[i]) continue;
    KTRACE(ApiCommon, Err, "ERROR: Record should be NULL for %zu in list - it is %p\n", i,
           jsonRecOut[i]);
    return EINVAL;
  }
  *errors = ArenaArray<int>(arena, ids.size());
  // Must come before the end of the function, which takes the first element of `gets`.
  if (ids.empty()) return 0;
  std::vector<KivoCGet> gets(ids.begin(), ids.end());
  int err = ReadRows(arena, table, fields, isChangelog, gets);
  if (err != 0) {
    std::fill_n(*errors, ids.size(), err);
    return err;
  }
  for (size_t i = 0; i < ids.size(); ++i) {
    if (!Exists(*gets[i].result)) continue;
    // A later document overwrites `err`: if the first fails with EAGAIN and the second decodes,
    // the call returns 0 and the failure shows only in the first of *errors.
    err = (*errors)[i] = MakeRecord(arena, table, ids[i], *gets[i].result, &jsonRecOut[i]);
    if (err != 0) KTRACE(ApiCommon, Err, "ERROR: %d during decoding @ %zu.\n", err, i);
  }
  // Comes after the loop, which has read the last result by then. The records hold copies of their
  // keys and bytes.
  apiCommonFreeArenas(gets[0].arena);
  return err;
}

JsonRecord* jsonScanNext(Arena* arena, Scanner& scanner, int* err) {
  JsonRecord* record = nullptr;
  const int failed = NextRecord(arena, scanner, &record);
  if (err) *err = failed;
  return record;
}

}  // namespace kivo::fs
