// The change of a row of a binary table: its delete, or an update with one mutation for each cell.
#pragma once

#include "fs/client/fileclient/cc/tablerows/result.h"
#include "fs/client/skarel/cc/cdc/change_record.h"

namespace kivo::fs {

class CDCBinaryTableRecord final : public CDCRecord {
 public:
  CDCBinaryTableRecord(const CfIdPathMap& familyNames, const CompressedRow& crow, StringRef crowbuf)
      : CDCRecord(familyNames, crow, crowbuf) {}

 private:
  void genJsonRecStr() override;
  void appendKeyStr() override { appendBinary(key()); }
  void appendRowMuts() override;
  void appendOneMut(StringRef familyAndDot, const KivoCKeyValue& cell);

  KivoCResult mcResult_;
};

}  // namespace kivo::fs
