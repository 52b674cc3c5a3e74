// Hands puts and deletes to a table's buffers.
#pragma once

#include <span>

#include "fs/client/fileclient/cc/putbuffer/put.h"

namespace kivo::fs {

class Inode;
struct Asker;

struct PutOrDeleteOptions {
  bool shouldFlush = false;      // the buffers that took them are sent now,
  bool shouldBlock = false;      // and waited for: their first error is the result
  bool isRowMut = false;         // all change one row, in one request: all are taken, or none
  bool canWaitForMemory = true;  // else apiCommonHoldBack has been asked
};

// Takes the puts in their order, up to the first that is refused, and returns the first error.
//
// The first *numTaken end as putbuffer/put.h describes, whatever the result, and maybe before this
// returns: one that has nothing to send ends at once, with 0. The others are still the caller's,
// hold no global reference, and hear nothing.
[[nodiscard]] int apiCommonPutOrDelete(std::span<ApiCommonPut* const> kivoPuts, Inode& table,
                                       const PutOrDeleteOptions& options = {},
                                       size_t* numTaken = nullptr);

// Takes one put for that user if a buffer can have it without a request or a wait. It calls nobody
// back on this thread. False leaves the put to apiCommonPutOrDelete.
[[nodiscard]] bool apiCommonPutAtOnce(ApiCommonPut* put, Inode& table, const Asker& writer,
                                      uint32_t uid);

// For threads that serve all tables, which a table with too much on its way must not keep. True
// while it has: then again(arg, 0) comes once, when there may be room for the put, and maybe before
// this returns. Nothing else has happened to the put.
[[nodiscard]] bool apiCommonHoldBack(ApiCommonPut* put, Inode& table, uint32_t uid,
                                     CallbackFunc again, void* arg);
// How many puts of the table wait so, as far as they count for this user.
[[nodiscard]] size_t apiCommonNumHeldBack(Inode& table, uint32_t uid);

// Sends all buffered puts and waits for them. EIO at once if a flush has failed unheard.
[[nodiscard]] int apiCommonFlushPuts(Inode& table);

// The printer of an encoder whose argument is a TempBuf.
void CopyTempBytes(void* cbarg, const char* input, size_t len);

}  // namespace kivo::fs
