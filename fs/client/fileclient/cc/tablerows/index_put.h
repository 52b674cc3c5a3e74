// What a mutation of the object store's index tells the server beside its cells: which actions to
// apply to the object, and what to check before. Both follow from the names of its columns.
#pragma once

#include <string>

#include "fs/common/memory/string_ref.h"
#include "fs/proto/braskcommon.pb.h"

namespace kivo::fs {

class BraskPutInfo {
 public:
  // Notes what the cell means, and whether it is only an instruction that is not to be stored.
  // EINVAL, and nothing is noted, for a size or retention time that is not 8 bytes long, and a tag
  // version that is not 1 to 63.
  [[nodiscard]] int AddCell(StringRef qualifier, StringRef value, bool deleteColumn,
                            bool* skipAddCell);

  // Asks the server for a version id. Returns the row's key with room for that, which lasts until
  // the next call.
  StringRef setGenerateVersionId(StringRef key);

  bool IsBraskGenerateVersionId() const { return braskRowInfo_.actions() & BPTGenerateVersionId; }
  bool IsBraskPut() const {
    return IsBraskGenerateVersionId() || braskRowInfo_.actions() == BPTETagUpdate;
  }
  // Lets a change of tags expect the version before its own.
  void PopulateBraskCheckRowParams();

  const BraskRowInfo& rowInfo() const { return braskRowInfo_; }

 private:
  void UpdateOldTagVersion(StringRef value);

  BraskRowInfo braskRowInfo_;
  std::string transRowKey_;
  std::string oldTagVersion_;
};

}  // namespace kivo::fs
