// The rows of a bulk load that go to one tablet in one file. One thread at a time has a spill: the
// loader's caller while it takes rows, then a worker.
#pragma once

#include <memory>
#include <string>

#include "fs/client/fileclient/cc/bulkload/bulkloader.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/server/db/spillwriter.h"

namespace kivo::fs {

// Where the key's partition of the tablet ends; empty at the end of the table.
StringRef getPartnMax(const TabletEntry& tablet, StringRef key);

class BulkLoadSpill final : public TableSchemaBase {
 public:
  // For the tablet that holds `key`, that of the first row.
  BulkLoadSpill(BulkLoader& loader, const TabletEntry& tablet, StringRef key);
  ~BulkLoadSpill() override;

  const SchemaFamily* FindFamily(int id) const override;
  bool ClientCompression() const override { return false; }

  // ---- Rows

  bool IsKeyInSpill(StringRef key) const { return maxAllowedKey_.empty() || key < maxAllowedKey_; }
  [[nodiscard]] int AppendRow(const BulkLoadRow& brow);

  uint64_t Size() const { return spill_.Size(); }
  uint64_t MemoryUsage() const { return spill_.MemoryUsage(); }
  const Spill& GetSpill() const { return spill_; }
  bool IsFirstSpill() const { return isFirstSpill_; }  // of the load
  void SetIsFirstSpill(bool isFirst) { isFirstSpill_ = isFirst; }

  // ---- Its tablet

  const Fid& GetTabletFid() const { return tabletFid_; }
  // Binds it to the tablet that has its first key now.
  [[nodiscard]] int RefreshTablet();
  // The same for a tablet that is said to be gone. ESTALE when the server still names it.
  [[nodiscard]] int CheckStale();
  // Appends to `halves` a spill of the rows below the key and one of the others, each if it has
  // rows. They have no files yet.
  [[nodiscard]] int SplitSpill(StringRef splitKey, SpillList* halves) const;

  // ---- Its file (spill_file.cc)

  // Into a new file in the tablet's container, each time. The bytes leave in the background. The
  // server deletes the file after two hours, unless a tablet has taken it.
  [[nodiscard]] int WriteToFile();
  [[nodiscard]] int ReWriteToFile() { return WriteToFile(); }
  // Waits for the bytes to arrive, and closes the file.
  [[nodiscard]] int FlushFile();

  const Fid& spillFid() const { return spillFid_; }
  void AddSpillImportInfo(ImportSegment* req) const;
  void AddBucketImportInfo(ImportBucketRequest* req) const;

  // Its keys, its tablet and its file, for log lines.
  std::string Describe() const;

  int refusals = 0;  // by tablets, since it was made or cut in two

 private:
  [[nodiscard]] int LookUpAnew(TabletRef* tablet);
  [[nodiscard]] int CreateFile();
  [[nodiscard]] int WriteRegions();
  int Failed(const char* what, int err) const;

  BulkLoader& bulkLoader_;
  Spill spill_;
  FamilyInfoBuilder familyInfoBuilder_;
  std::string maxAllowedKey_;  // keys lie below it; empty: any
  bool isFirstSpill_ = false;
  Fid tabletFid_;

  SpillWriter spillWriter_;
  Fid spillFid_;
  InodeRef spillInode_;  // while the file is open
  uint32_t totalNumLogicalBlocks_ = 0;
};

}  // namespace kivo::fs
