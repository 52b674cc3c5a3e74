// The documents of a JSON table, by their ids, for the calling thread's user. Records, arrays of
// results and all that they point to lie in the caller's arena; nothing is chained behind it.
#pragma once

#include <span>

#include "fs/common/rowfmt/json_record.h"

namespace kivo::fs {

class FilterMsg;
class Inode;
class Scanner;

// ---- Through the put buffers

// Tells of `count` documents, by their places in the caller's list.
using cbJsonFunc = void (*)(void* ctx, int* errors, int* indexes, int count);

// These return when the rows are buffered, with the error that stopped that. Whatever they return,
// each document is told of once: 21 or more at a time, one call after the other, on any thread and
// maybe before they return; an empty list by one call that tells of none. The arena and the ids
// are theirs until the last call, which may free them. A document without fields is EINVAL; one
// that was filled by `set` replaces the stored one, in all families.
[[nodiscard]] int jsonPut(Arena* arena, Inode& table, std::span<JsonRecord* const> records,
                          cbJsonFunc cb, void* ctx, bool isPrivilegedOp = false,
                          TimeAndUniq userTs = {});
[[nodiscard]] int jsonDelete(Arena* arena, Inode& table, std::span<const StringRef> ids,
                             cbJsonFunc cb, void* ctx);

// Waits until they are deleted. Each of *errors is the result.
[[nodiscard]] int jsonDelete(Arena* arena, Inode& table, std::span<const StringRef> ids,
                             int** errors);

// ---- Reading

// Just these fields, or all if there are none. `jsonRecOut` has a null for each id, which stays for
// a document that has none of them. If the read fails, that is the result and each of *errors;
// else these tell of the decoding, and the result is that of the last document that exists.
[[nodiscard]] int jsonGet(Arena* arena, Inode& table, std::span<const StringRef> ids,
                          std::span<const StringRef> fields, int** errors, JsonRecord** jsonRecOut,
                          bool isChangelog = false);
[[nodiscard]] inline int jsonGet(Arena* arena, Inode& table, std::span<const StringRef> ids,
                                 int** errors, JsonRecord** jsonRecOut) {
  return jsonGet(arena, table, ids, {}, errors, jsonRecOut);
}

// Null at the end, and after an error, which *err tells apart.
JsonRecord* jsonScanNext(Arena* arena, Scanner& scanner, int* err = nullptr);

// ---- Under a condition

// One request after the other, each after the buffered puts of its row. There is a filter for each
// record or none at all; a null or empty one always holds. One that does not is no error: the
// record is just not `executed`. The result is the last record's. `wasOpen`: see DocumentUpdate.
[[nodiscard]] int jsonCheckAndPut(Arena* arena, Inode& table,
                                  std::span<const FilterMsg* const> filters,
                                  std::span<JsonRecord* const> jsonRecs, int** errors,
                                  bool** executed, bool isChangelog = false,
                                  bool* wasOpen = nullptr);
[[nodiscard]] int jsonCheckAndDelete(Arena* arena, Inode& table,
                                     std::span<const FilterMsg* const> filters,
                                     std::span<JsonRecord* const> jsonRecs, int** errors,
                                     bool** executed, bool isChangelog = false);

}  // namespace kivo::fs
