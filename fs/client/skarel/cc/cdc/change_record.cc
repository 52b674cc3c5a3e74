/*
 * Checks a change's lengths and families, then writes the JSON frame that the derived classes
 * fill. Control goes back and forth: recAsJsonString calls genJsonRecStr, which picks the type and
 * calls appendRow, which calls the virtual appendKeyStr, appendRowDoc or appendRowMuts. They share
 * `out_`, the caller's string, and `recHasErr_`, which once set stays set and turns the result
 * into EIO.
 */
#include "fs/client/skarel/cc/cdc/change_record.h"

#include <cerrno>

#include "fs/client/fileclient/cc/json/family_paths.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/cdc/json_text.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

// Both enumerations count from 1.
template <size_t kCount>
StringRef NameOf(size_t value, const StringRef (&names)[kCount]) {
  // 0 wraps round to the largest size_t and so fails the same test as a value past the end.
  // RECORD_DELETE, which is 3, gives names[2].
  return value - 1 < kCount ? names[value - 1] : "$UNKNOWN";
}

}  // namespace

StringRef CDCRecord::recordTypeToString(ChangeDataRecordType type) {
  static constexpr StringRef kNames[] = {"$RECORD_INSERT", "$RECORD_UPDATE", "$RECORD_DELETE"};
  return NameOf(type, kNames);
}

StringRef CDCRecord::changeOpToString(ChangeOp op) {
  static constexpr StringRef kNames[] = {"$NULL",   "$SET",          "$MERGE",
                                         "$DELETE", "$DELETE_EXACT", "$PUT"};
  return NameOf(op, kNames);
}

int CDCRecord::recAsJsonString(std::string* text) {
  out_ = text;
  text->clear();
  uint64_t size = crow_.compressedkeylength();
  bool familiesKnown = true;
  if (!crow_.isdelete()) {  // whose blocks are not read
    for (const FamilyValueIndex& family : crow_.families()) {
      size += family.length();
      familiesKnown = familiesKnown && idMapCFNamePath_.Lookup(family.id());
    }
  }
  // Tested before the families, so that a change cut short gives EIO and not EAGAIN, which asks
  // for newer families that could not help.
  if (size > crowbuf_.size()) {
    failToDecode(EINVAL);
    return EIO;
  }
  if (!familiesKnown) return EAGAIN;
  genJsonRecStr();
  // beginMutation measures the text only before each mutation, so what the last one or a whole
  // document added is measured here.
  return recHasErr_ || text->size() > kMaxText ? EIO : 0;
}

void CDCRecord::appendRow(ChangeDataRecordType type, uint64_t opTime) {
  *out_ += R"({"_id":)";
  if (key().empty()) {
    *out_ += R"("")";
  } else {
    appendKeyStr();
  }
  *out_ += R"(,"$opType":)";
  appendQuotedStr(recordTypeToString(type), out_);
  *out_ += R"(,"$opTime":)";
  appendInteger(opTime, out_);
  if (type == RECORD_INSERT) {
    *out_ += R"(,"$$document":)";
    appendRowDoc();
    if (recHasErr_) KTRACE(StreamsListener, Err, "row doc is NULL");
  } else if (type == RECORD_UPDATE) {
    *out_ += R"(,"$mutations":[)";
    appendRowMuts();
    *out_ += ']';
    if (recHasErr_) KTRACE(StreamsListener, Err, "row mutations are NULL");
  }
  *out_ += '}';
}

bool CDCRecord::beginMutation(StringRef pathPrefix, StringRef name, ChangeOp op) {
  recHasErr_ |= out_->size() > kMaxText;
  if (recHasErr_) return false;
  appendSeparator();
  *out_ += R"({"$fieldPath":")";
  appendEscapedStr(pathPrefix, out_);
  appendEscapedStr(name, out_);
  out_->append(R"(","$fieldOp":")").append(changeOpToString(op)) += '"';
  return true;
}

void CDCRecord::beginTagged(StringRef tag) { out_->append("{\"").append(tag).append("\":"); }

void CDCRecord::appendBinary(StringRef bytes) {
  beginTagged(CDCRecordFormat::TAG_BINARY);
  *out_ += '"';
  appendBase64EncodedData(bytes, out_);
  *out_ += "\"}";
}

void CDCRecord::appendSeparator() {
  // The last byte is enough to go by: a string that ends in a bracket still ends the text with its
  // quote.
  if (out_->back() != '[' && out_->back() != '{') *out_ += ',';
}

void CDCRecord::failToDecode(int err) {
  KTRACE(StreamsListener, Err, "Fail to decode record %s, err %d.\n", PrintableKey(key()).c_str(),
         err);
  recHasErr_ = true;
}

StringRef CDCRecord::key() const { return crowbuf_.substr(0, crow_.compressedkeylength()); }

}  // namespace kivo::fs
