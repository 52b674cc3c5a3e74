// The messages of a topic that carries a table's changes, as a consumer gets them: as JSON texts.
// As it is stored, a value is two lengths of 32 bits, a RawChangeData and the bytes of the row.
#pragma once

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/family_split.h"

namespace kivo::fs {

class SkarelTopicMetaEntryTag;
struct ScannedRow;

// The families of the table, by id, as the topic's tag has told them.
struct CDCFamilies {
  // Adds and renames. A family that the tag no longer has stays, since old changes name it.
  void Update(const SkarelTopicMetaEntryTag& tag);

  IdToJsonPath jsonPaths;  // for a JSON table; the default family's is empty
  IdToJsonPath names;      // for a binary table
};

// Replaces the value of each message of a decoded row by its text, which lies in the arena. It
// never waits. `streamName` is for the log.
//   EIO     some could not be: one that is no change record keeps its bytes, one that has no text
//           gets none. All others are replaced.
//   EAGAIN  only with `mayBeOld`: a change has a family that is not among these. The row is as it
//           was; read the topic's tag again and call once more, without.
[[nodiscard]] int DecodeCDCRecord(Arena* arena, ScannedRow* row, const CDCFamilies& families,
                                  StringRef streamName, bool mayBeOld = false);

}  // namespace kivo::fs
