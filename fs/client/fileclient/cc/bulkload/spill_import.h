// Has tablets take written spills over, and does what a refusal calls for: waits, finds the tablet
// anew, writes the file again in its container, or cuts the spill where the tablet has split.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/bulkload/bulkloader.h"

namespace kivo::fs {

class SpillImport {
 public:
  explicit SpillImport(BulkLoader& loader) : loader_(loader) {}

  // Blocks until all are imported, or the first has failed for good.
  [[nodiscard]] int ImportSpillsFromList(SpillList spills);

 private:
  struct Verdict {
    int status = 0;
    std::optional<std::string> splitKey = {};
  };

  // One request. Each gives a verdict for every spill, or an error.
  [[nodiscard]] int SendImportRequest(const SpillList& spills, std::vector<Verdict>* verdicts);
  [[nodiscard]] int SendSegments(const SpillList& spills, std::vector<Verdict>* verdicts);
  [[nodiscard]] int SendBucket(const BulkLoadSpill& spill, std::vector<Verdict>* verdicts);

  // Appends to `retry` what is to be sent in the spill's place.
  [[nodiscard]] int Follow(const Verdict& verdict, std::unique_ptr<BulkLoadSpill> spill,
                           SpillList* retry);
  [[nodiscard]] int Split(const BulkLoadSpill& spill, StringRef key, SpillList* retry);

  BulkLoader& loader_;
  int numSpillEbusyAttempts_ = 0;  // pauses since the last success or rewrite
};

}  // namespace kivo::fs
