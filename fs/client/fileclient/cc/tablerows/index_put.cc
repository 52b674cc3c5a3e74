/*
 * Translates the cells of an index mutation into action bits and a few fields of braskRowInfo_,
 * which the put copies into its request. AddCell looks the qualifier up in a table of special
 * columns and ORs its actions into those of earlier cells. IsBraskPut and
 * PopulateBraskCheckRowParams judge by the bits gathered so far, so their answer is final only
 * after the last cell.
 */
#include "fs/client/fileclient/cc/tablerows/index_put.h"

#include <endian.h>

#include <cerrno>
#include <cstdlib>
#include <optional>

#include "fs/common/rowfmt/bytes.h"

namespace kivo::fs {
namespace {

const BraskDefaults& Names() { return BraskDefaults::default_instance(); }

// A column that means something to the index, with the actions of its value and of its delete.
struct SpecialColumn {
  // A getter rather than a string: the table can be constexpr, and the name is read from the
  // message's defaults at each lookup.
  const std::string& (BraskDefaults::*name)() const;
  uint64_t onValue;
  // Without a value, a delete of the column notes nothing and passes as a plain cell.
  std::optional<uint64_t> onDelete = {};
};

constexpr SpecialColumn kSpecialColumns[] = {
    {&BraskDefaults::columnkeysize, 0},
    {&BraskDefaults::columnkeyinprogress, BPTAddInProgress, BPTClearInProgress},
    {&BraskDefaults::columnkeyisdeletemarker, BPTAddDeleteMarker},
    {&BraskDefaults::columnkeyispurgemarker, BPTMarkedForPurge},
    {&BraskDefaults::columnkeytagversion, BPTUpdateTags},
    {&BraskDefaults::columnkeyacl, BPTUpdateAcl},
    {&BraskDefaults::columnkeyobjlockmode, 0, 0},
    {&BraskDefaults::columnkeyobjlockretention, BPTObjLockSetRetentionTime,
     BPTObjLockDisableRetention},
    {&BraskDefaults::columnkeyobjlocklegalhold, BPTObjLockEnableLegalHold,
     BPTObjLockDisableLegalHold},
    {&BraskDefaults::columnkeyetag, BPTETagUpdate},
    {&BraskDefaults::columnkeymultipartcomplete, BPTMultiPartMarkComplete},
    {&BraskDefaults::columnkeyobjectpart, 0},
    {&BraskDefaults::columnkeybypassgovernance, BPTByPassGovernance},
};

}  // namespace

int BraskPutInfo::AddCell(StringRef qualifier, StringRef value, bool deleteColumn,
                          bool* skipAddCell) {
  *skipAddCell = false;
  const BraskDefaults& names = Names();
  const SpecialColumn* column = std::ranges::find_if(
      kSpecialColumns, [&](const SpecialColumn& one) { return (names.*one.name)() == qualifier; });
  if (column == std::end(kSpecialColumns) || (deleteColumn && !column->onDelete)) return 0;

  uint64_t actions = column->onValue;
  if (deleteColumn) {
    actions = *column->onDelete;
  } else if (qualifier == names.columnkeysize() || actions == BPTObjLockSetRetentionTime) {
    if (value.size() != sizeof(uint64_t)) return EINVAL;
    // The 8 bytes are big-endian: 00 00 00 00 00 00 01 02 gives 258. The size column has the
    // action 0, which tells it from the retention time below.
    const uint64_t number = be64toh(LoadNumber<uint64_t>(value.data()));
    actions == 0 ? braskRowInfo_.set_objsize(number)
                 : braskRowInfo_.set_objlockretentiontime(number);
  } else if (actions == BPTUpdateTags) {
    if (value.empty() || value.size() > 63) return EINVAL;
    UpdateOldTagVersion(value);
  } else if (qualifier == names.columnkeyobjlockmode()) {
    if (value == names.columnvaluecompliance()) actions = BPTObjLockEnableCompliance;
    if (value == names.columnvaluegovernance()) actions = BPTObjLockEnableGovernance;
  } else if (qualifier == names.columnkeyobjectpart()) {
    braskRowInfo_.set_isobjectpart(true);
  }
  *skipAddCell = actions == BPTByPassGovernance;
  braskRowInfo_.set_actions(braskRowInfo_.actions() | actions);
  return 0;
}

void BraskPutInfo::UpdateOldTagVersion(StringRef value) {
  // "7" becomes "6"; "1", and text that starts with no number, have no version before them and
  // give an empty string.
  const long long version = strtoll(std::string(value).c_str(), nullptr, 10);
  oldTagVersion_ = version > 1 ? std::to_string(version - 1) : "";
}

StringRef BraskPutInfo::setGenerateVersionId(StringRef key) {
  braskRowInfo_.set_actions(braskRowInfo_.actions() | BPTGenerateVersionId);
  transRowKey_ = std::string(key) + Names().versionidendprefix();
  // The zero bytes keep the place of the id. The key is built in a member because the returned
  // reference points into it.
  transRowKey_.append(Names().versionidlength(), '\0');
  return transRowKey_;
}

void BraskPutInfo::PopulateBraskCheckRowParams() {
  // A put that asks for a version id carries no check, even when it also changes tags.
  if (IsBraskPut() || !(braskRowInfo_.actions() & BPTUpdateTags)) return;
  braskRowInfo_.set_chkqual(Names().columnkeytagversion());
  braskRowInfo_.set_chkvalue(oldTagVersion_);
}

}  // namespace kivo::fs
