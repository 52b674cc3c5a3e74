// Reads rows by their keys, for the calling thread's user, and waits for them.
#pragma once

#include <memory>
#include <span>

#include "fs/client/fileclient/cc/tableops/requests.h"

namespace kivo::fs {

class Inode;

struct GetOptions {
  bool shouldFlush = false;    // this client's buffered puts of each key are stored first
  Arena* userArena = nullptr;  // for setResult
  bool isChangelog = false;    // a read of the replication
};

// Asks each tablet for up to 100 rows at a time, all side by side. With 0 every get has had its
// setResult, and the first has the arenas that hold the rows' bytes, for apiCommonFreeArenas. After
// an error those are gone, so whatever setResult has made of them is to be dropped unread:
//   -EINVAL, -EFBIG, -ENOENT, -EACCES ...  what the server said of a row, negated
//   EAGAIN                                 a JSON table refused a row: its families have changed
//   ESTALE                                 the table is gone
//   or that of a request, or the last of setResult
[[nodiscard]] int apiCommonGet(std::span<ApiCommonGet* const> kivoGets, Inode& table,
                               const GetOptions& options = {});

// The same with one request for each server and 100 rows that want the same columns and filter.
// Rows that are not served so are asked for as above. -EOPNOTSUPP for a stream.
[[nodiscard]] int apiCommonMultiTabletGet(std::span<ApiCommonGet* const> kivoGets, Inode& table,
                                          const GetOptions& options = {});

// Deletes a chain of arenas; null is none.
void apiCommonFreeArenas(Arena* head);

// The same when the last holder lets go.
inline std::shared_ptr<Arena> ShareArenas(Arena* head) { return {head, &apiCommonFreeArenas}; }

}  // namespace kivo::fs
