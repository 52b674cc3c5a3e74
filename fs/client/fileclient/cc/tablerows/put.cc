/*
 * Gathers the cells of mutations in rc, encodes them family by family and turns replies into
 * results. In an index mutation a cell given to addCell first passes through braskPutInfo, which
 * may refuse it or keep it out of rc. Both forms of encodeRow share the walk in EncodeFamilies and
 * differ in where they note each family's id and length. NewResult replaces the result of an
 * earlier reply, so the owner has to take that one before sending again.
 */
#include "fs/client/fileclient/cc/tablerows/put.h"

#include "fs/client/fileclient/cc/putbuffer/bulk_load_row.h"
#include "fs/client/fileclient/cc/tablerows/index_put.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

void Describe(FamilyValueIndex* entry, int id, uint64_t length) {
  entry->set_id(id);
  entry->set_length(length);
}

}  // namespace

KivoCResult& KivoCMutation::NewResult(uint64_t schemaVn) {
  result = std::make_unique<KivoCResult>(nsName, tableName, key, schemaVn);
  return *result;
}

// ---- Filling a put

KivoCPut::KivoCPut(char typeCode, StringRef row, bool json, bool isPrivilegedOp,
                   bool skarelCompactionOp, TimeAndUniq userTs)
    : KivoCMutation(typeCode, row),
      ApiCommonPut(isPrivilegedOp, skarelCompactionOp),
      isJson(json),
      userTimestamp(userTs) {}

// Stands here because the header only declares BraskPutInfo, and the unique_ptr needs the whole
// type to delete it.
KivoCPut::~KivoCPut() = default;

void KivoCPut::MakeBraskRequest() { braskPutInfo = std::make_unique<BraskPutInfo>(); }

int KivoCPut::addCell(StringRef family, StringRef qualifier, StringRef value, int64_t ts,
                      bool deleteColumn) {
  if (braskPutInfo) {
    bool skip;
    const int err = braskPutInfo->AddCell(qualifier, value, deleteColumn, &skip);
    // A skipped cell returns 0 though rc does not get it: a bypass of governance goes out as an
    // action bit alone.
    if (err != 0 || skip) return err;
  }
  rc.addColumn(family).kvs.emplace_back(qualifier, value, ts).deleteColumn = deleteColumn;
  return 0;
}

void KivoCPut::addFamily(int id, StringRef encoded) {
  rc.columnFamilies.emplace_back(StringRef(), id).jsonData = encoded;
}

void KivoCPut::setRow(StringRef row) {
  // With a version id the key points into braskPutInfo's buffer instead of the caller's bytes, and
  // a new row gets its room anew.
  key = IsBraskGenerateVersionId() ? braskPutInfo->setGenerateVersionId(row) : row;
}

void KivoCPut::setGenerateVersionId(bool generate) {
  // The room is appended just once: a second call would otherwise lengthen a key that has it
  // already. Passing false does not undo it.
  if (generate && braskPutInfo && !IsBraskGenerateVersionId()) {
    key = braskPutInfo->setGenerateVersionId(key);
  }
}

bool KivoCPut::CanBeEncoded() const {
  for (const KivoCColumnFamily& family : rc.columnFamilies) {
    for (const KivoCKeyValue& cell : family.kvs) {
      if (cell.qualifier.size() > UINT16_MAX) return false;
      if (family.kvs.size() > 1 && cell.DeletesFamily(type)) return false;
    }
  }
  return true;
}

// ---- Encoding it

int KivoCPut::getNumCells() {
  return isJson ? getNumFamilies() : static_cast<int>(rc.getCellCount());
}

// What an int can't tell is too large for any request.
int KivoCPut::getRowSize() {
  uint64_t size = 0;
  // Each length is capped first and the sum kept in 64 bits. Three values of 1 GiB add up to at
  // least 3,221,225,472, which the return caps at 2,147,483,647 where a plain int would overflow.
  const auto add = [&](StringRef bytes) { size += std::min<uint64_t>(bytes.size(), INT32_MAX); };
  add(key);
  for (const KivoCColumnFamily& family : rc.columnFamilies) {
    add(family.jsonData);
    for (const KivoCKeyValue& cell : family.kvs) {
      add(cell.qualifier);
      add(cell.getValue());
      size += sizeof cell.ts;
    }
  }
  return static_cast<int>(std::min<uint64_t>(size, INT32_MAX));
}

// Calls note(id, length, times) after each.
template <class Note>
int KivoCPut::EncodeFamilies(RowColEncoder* encoder, uint64_t start, const uint64_t* counter,
                             Note note) {
  for (const KivoCColumnFamily& family : rc.columnFamilies) {
    DBTimeRange times;
    if (int err = family.encodeColumnFamily(encoder, &times, type)) return err;
    // The counter moves as the encoder writes. With `start` at 100 and the counter at 140 and then
    // 165, the two families get the lengths 40 and 25.
    note(family.id, *counter - start, times);
    start = *counter;
  }
  return 0;
}

int KivoCPut::encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* rowEncoder,
                        uint64_t start, uint64_t* counter, bool) {
  // Asked before anything is encoded, so that a refused put leaves the bulk row as it was.
  // Families already in the row take their share of the maximum.
  if (!crow && getNumFamilies() > BulkLoadRow::kMaxFamilies - brow->nFam) return EINVAL;
  if (crow && isJson && userTimestamp.IsValid()) {
    crow->set_timestamp(userTimestamp.Time());
    crow->set_msuniq(userTimestamp.Uniq());
  }
  return EncodeFamilies(
      rowEncoder, start, counter, [&](int id, uint64_t length, DBTimeRange times) {
        if (crow) return Describe(crow->add_families(), id, length);
        brow->famInfos[brow->nFam++] = {id, static_cast<int32_t>(length), {}, times};
      });
}

int KivoCPut::encodeRow(RowColEncoder* rowEncoder, TempBuf* tempBuf, CheckAndPutRequest* cnpReq,
                        bool) {
  // The offset serves as both start and counter, so rowEncoder has to write into this tempBuf for
  // the lengths to be right.
  return EncodeFamilies(rowEncoder, tempBuf->off, &tempBuf->off,
                        [&](int id, uint64_t length, DBTimeRange) {
                          Describe(cnpReq->add_putfamilies(), id, length);
                        });
}

int KivoCPut::readKeyValues(RowConstraint* constraint, AppendRequest* appendReq, bool) {
  rc.encodeRowConstraintMsg(constraint, false, false);
  for (const KivoCColumnFamily& family : rc.columnFamilies) {
    for (const KivoCKeyValue& cell : family.kvs) appendReq->add_values()->assign(cell.getValue());
  }
  return 0;
}

ApiCommonKeyValue* KivoCPut::getKeyValue(int index) {
  if (index < 0) {
    KTRACE(ApiCommon, Err, "Incorrect index %d", index);
    return nullptr;
  }
  // Counts through the families as one list: with 2 and 3 cells, index 3 leaves 1 and gives the
  // second family's second cell, while index 5 gives null.
  size_t rest = index;
  for (KivoCColumnFamily& family : rc.columnFamilies) {
    if (rest < family.kvs.size()) return &family.kvs[rest];
    rest -= family.kvs.size();
  }
  return nullptr;
}

// ---- Its end

void KivoCPut::callBack(int status) {
  for (KivoCPut* rest = this; rest;) {
    // Steps on and unlinks before the callback, which may destroy the put. Unlinking also lets a
    // put be sent again without its old chain.
    KivoCPut* put = std::exchange(rest, rest->next);
    if (put->pelqCb) put->pelqCb(status, put->cbParam);
  }
}

void KivoCPut::processResponse(AppendResponse* appendResp) {
  if (!needResult) return;
  NewResult().populateFamilyQualifierNames(rc);
  // There is no status to return, so a reply that can't be read shows as a missing result.
  if (result->extractResult(*appendResp) != 0) result.reset();
}

// ---- Of the object store's index

bool KivoCPut::IsBraskPut() { return braskPutInfo && braskPutInfo->IsBraskPut(); }

bool KivoCPut::IsBraskGenerateVersionId() {
  return braskPutInfo && braskPutInfo->IsBraskGenerateVersionId();
}

void KivoCPut::PopulateBraskCheckRowParams() {
  if (braskPutInfo) braskPutInfo->PopulateBraskCheckRowParams();
}

void KivoCPut::AddBraskActionToCompressedRow(CompressedRow* crow, StringRef) {
  // Has to come before the copy, or the request would lack the check of the tag version.
  PopulateBraskCheckRowParams();
  if (braskPutInfo) *crow->mutable_braskrowinfo() = braskPutInfo->rowInfo();
}

void KivoCPut::AddMinSnapIdToCompressedRow(CompressedRow* crow, StringRef) {
  if (minSnapId != 0) crow->set_minsnapid(minSnapId);
}

void KivoCPut::ProcessBraskPutResponse(const BraskPutResponse& resp, uint64_t version) {
  if (braskPutInfo && resp.has_versionid()) NewResult(version).braskVersionId = resp.versionid();
}

// ---- Increments

void KivoCIncrement::addCell(const KivoCCell& cell, int64_t amount) {
  KivoCColumnFamily& family = rc.addColumn(cell.family);
  family.kvs.emplace_back(cell.qualifier, StringRef(), cell.ts).setLongValue(amount);
}

void KivoCIncrement::encodeRowConstraintMsg(RowConstraint* rowConstraint, bool isJson,
                                            bool isSkarel) {
  rc.encodeRowConstraintMsg(rowConstraint, isJson, isSkarel);
  // Set after rc has written the message, so that this value is the one that stands.
  rowConstraint->set_readallcfs(false);
}

void KivoCIncrement::encodeIncDeltas(IncrementRequest* req) {
  for (const KivoCColumnFamily& family : rc.columnFamilies) {
    for (const KivoCKeyValue& cell : family.kvs) req->add_amount(cell.longValue);
  }
}

int KivoCIncrement::processResponse(IncrementResponse* incrResp) {
  NewResult().populateFamilyQualifierNames(rc);
  return result->extractResult(*incrResp);
}

int KivoCUpdateAndGet::processResponse(UpdateAndGetResponse* uagResp, int) {
  // Of several rows the last one's statuses stay; a reply without rows leaves both as they were.
  for (const UpdateAndGetResponse::Row& row : uagResp->rows()) {
    setConditionStatus(row.condition_status());
    setUpdateStatus(row.update_status());
  }
  return 0;
}

}  // namespace kivo::fs
