/*
 * Renders a change of a binary table's row as JSON. A delete needs only the header and the key; an
 * update is first decoded into mcResult_, then appendRow of the base class calls back into
 * appendRowMuts, which writes the cells one by one. All of this runs after recAsJsonString has
 * checked the lengths and family ids.
 */
#include "fs/client/skarel/cc/cdc/binary_change.h"

#include "fs/client/fileclient/cc/json/family_paths.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/cdc/json_text.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

void CDCBinaryTableRecord::genJsonRecStr() {
  if (crow_.isdelete()) return appendRow(RECORD_DELETE, crow_.rowdelentrytimestamp());
  if (const int err = mcResult_.extractResult(crowbuf_.data(), &crow_)) return failToDecode(err);
  appendRow(RECORD_UPDATE, crow_.timestamp());
}

void CDCBinaryTableRecord::appendRowMuts() {
  if (mcResult_.columnFamilies.empty()) {
    KTRACE(StreamsListener, Err, "decode record %s has no family.\n", PrintableKey(key()).c_str());
  }
  for (const KivoCColumnFamily& family : mcResult_.columnFamilies) {
    // The lookup is not tested, because an update with a family missing from the map has already
    // ended with EAGAIN.
    const std::string prefix = *idMapCFNamePath_.Lookup(family.id) + '.';
    for (const KivoCKeyValue& cell : family.kvs) appendOneMut(prefix, cell);
  }
}

void CDCBinaryTableRecord::appendOneMut(StringRef familyAndDot, const KivoCKeyValue& cell) {
  const ChangeOp op = cell.isDelete ? COP_DELETE : cell.isDeleteExact ? COP_DELETE_EXACT : COP_PUT;
  const bool ofWholeFamily = op == COP_DELETE && cell.qualifier.empty();
  // `familyAndDot` is this call's own view, so the caller's prefix keeps its dot. Deleting all of
  // family cf2 gives the path "cf2", while a put with an empty qualifier stays "cf2.".
  if (ofWholeFamily) familyAndDot.remove_suffix(1);
  if (!beginMutation(familyAndDot, cell.qualifier, op)) return;
  *out_ += R"(,"$fieldVersion":)";
  const uint64_t version = KivoCKeyValue::isLatestTimeStamp(cell.ts) ? crow_.timestamp() : cell.ts;
  appendInteger(version, out_);
  if (op == COP_PUT) {
    *out_ += R"(,"$fieldValue":)";
    appendBinary(cell.getValue());
  }
  *out_ += '}';
}

}  // namespace kivo::fs
