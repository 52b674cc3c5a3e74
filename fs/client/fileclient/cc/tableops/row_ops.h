// Changes of one row that depend on what it holds. They pass through no buffer, wait for their
// server and follow its tablet, in the calling thread's name. One whose answer was lost fails and
// is never repeated, unless it says that it may be: it has been carried out once or not at all.
//
// With `shouldFlush` this client's buffered puts of the row are stored first. The requests stay
// the caller's.
#pragma once

#include <optional>
#include <span>

#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/tableops/requests.h"

namespace kivo::fs {

class Inode;
class Op;
template <class T>
class Task;

// -EINVAL for a reply with another number of cells.
[[nodiscard]] int apiCommonIncrement(ApiCommonIncrement* increment, Inode& table, bool shouldFlush);

// Of a put of type 0, else EINVAL. With `needResult` it gets the new values by processResponse;
// -EINVAL for another number of them.
[[nodiscard]] int apiCommonAppend(ApiCommonPut* put, Inode& table, bool shouldFlush,
                                  bool needResult);

// The same two for an operation, which calls the requests wherever it runs. The cells of an append
// stay with whoever lends them.
namespace ops {

Task<int> Increment(Op& op, ApiCommonIncrement* increment, Inode& table, bool shouldFlush);
Task<int> Append(Op& op, ApiCommonPut* put, Inode& table, bool shouldFlush, bool needResult);

}  // namespace ops

// The cell that a check-and-put looks at. What is not given is not sent.
struct CellCheck {
  std::optional<int> familyId = {};
  std::optional<StringRef> column = {};
  std::optional<StringRef> value = {};  // none: the cell must not exist
};

// 0 whether or not the check held; the put gets the status 1 if it did, else none. -EINVAL for a
// buffered put, and for one that can't be encoded.
[[nodiscard]] int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* mPut, Inode& table,
                                                  bool shouldFlush, StringRef key,
                                                  const CellCheck& check);

// The condition of several changes to a row of a binary table.
struct RowCheck {
  ApiCommonRowConstraint* checkConstraint = nullptr;  // the columns that it looks at; required
  bool checkForNonExist = false;
  StringRef filter = {};  // a serialized FilterMsg, or empty
  bool isChangelog = false;
};

// 0 whether or not the condition held; the first put gets the status 1 if it did NOT, else 0.
// EINVAL without puts.
[[nodiscard]] int apiCommonUpdateAndGetRPC(std::span<ApiCommonPut* const> kivoPuts, Inode& table,
                                           bool shouldFlush, StringRef key, const RowCheck& check);

// A change of one document.
struct DocumentUpdate {
  // Serialized, one for each family. An empty one deletes its family.
  std::span<const StringRef> recordRefs = {};
  std::span<const int> mutationsFamilyIds = {};
  StringRef serRowConstraint = {};  // a serialized RowConstraint of fields to read back, or empty
  StringRef condRef = {};           // a serialized FilterMsg, or empty
  bool isDelete = false;
  bool isMutationRecord = false;  // the records are merged into the stored ones
  bool isChangelog = false;
  // If there is one, the change may be repeated. Set when a try has no answer: then the condition
  // may not hold any more because that has changed the row.
  bool* wasOpen = nullptr;
};

// 0 whether or not the condition held. EINVAL with neither records nor a condition.
[[nodiscard]] int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* uagObj, Inode& table,
                                           bool shouldFlush, StringRef key,
                                           const DocumentUpdate& update);

}  // namespace kivo::fs
