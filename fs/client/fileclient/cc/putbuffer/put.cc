/*
 * Vets rows that come already encoded, turns other puts into request rows, and hands a status back
 * to an encoded row's producer. ParseRow wraps ParseRowNoReleaseRef and also drops a synchronous
 * put's reference. EncodedPut takes its key straight from the first vector, so its row must have
 * passed IsWellFormed.
 */
#include "fs/client/fileclient/cc/putbuffer/put.h"

#include "fs/common/memory/iov.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

bool IsWellFormed(const ARow& row) {
  if (!row.crow || !row.putVec || row.numPutVec < 1) return false;
  const uint64_t payload = row.crow->payloadlength();
  uint64_t described = row.crow->compressedkeylength();
  // getKey returns one contiguous piece, so the key must fit in the first vector.
  if (payload == 0 || described > row.putVec[0].iov_len) return false;
  for (const FamilyValueIndex& family : row.crow->families()) described += family.length();
  for (const InternalFamilyValueIndex& family : row.crow->internalfams()) {
    described += family.length();
  }
  uint64_t given = 0;
  for (const iovec& vector : std::span(row.putVec, row.numPutVec)) {
    // Longer vectors are refused before they are added: lengths of 2^64-1 and 11 would otherwise
    // wrap round to a payload of 10.
    if (vector.iov_len > payload || (vector.iov_len != 0 && !vector.iov_base)) return false;
    given += vector.iov_len;
  }
  return described == payload && given == payload;
}

void ApiCommonPut::gatewayCallback(int status) {
  const ARow* row = getARow();
  if (row && row->cb) row->cb(row->cbarg, status);
}

int ParseRowNoReleaseRef(ApiCommonPut* row, CompressedRow* crow, BulkLoadRow* brow,
                         RowColEncoder* rowEncoder, uint64_t start, uint64_t* counter,
                         bool isJson) {
  const bool isDelete = row->isRowDelete();
  if (crow) crow->set_isdelete(isDelete);
  if (!isDelete) return row->encodeRow(crow, brow, rowEncoder, start, counter, isJson);
  if (crow && !isJson) crow->set_timestamp(row->getTimeStamp());
  return 0;
}

int ParseRow(ApiCommonPut* row, CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* rowEncoder,
             uint64_t start, uint64_t* counter, bool isJson) {
  const int err = ParseRowNoReleaseRef(row, crow, brow, rowEncoder, start, counter, isJson);
  if (row->isSyncRequest()) row->releaseInternalReference();
  return err;
}

StringRef EncodedPut::getKey() {
  return {static_cast<const char*>(row_.putVec[0].iov_base), row_.crow->compressedkeylength()};
}

int EncodedPut::getRowSize() {
  // Capped to fit an int: a length of 3000000000 becomes 2147483647.
  return row_.crow ? static_cast<int>(std::min<uint32_t>(row_.crow->payloadlength(), INT32_MAX))
                   : 0;
}

}  // namespace kivo::fs
