/*
 * Converts between the attribute and time messages of the wire and the client's plain record.
 * GetAttrFromMsg copies field by field what is present and gets its times through TimeFromMsg;
 * PutTime is the way back for a time.
 */
#include "fs/client/fileclient/cc/base/fileattr.h"

#include <algorithm>

#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

bool KivClntFileAttr::IsLink() const { return fileType == FTSymlink || fileType == FTVolLink; }

bool KivClntFileAttr::IsTable() const {
  return fileType == FTKvstore && (filesubType == FSTKvTable || filesubType == FSTKvIndexTable);
}

bool KivClntFileAttr::IsStripelet() const {
  return fileType == FTRegular && filesubType == FSTRegStripelet;
}

// husec counts tenths of a millisecond, and what is finer is dropped: 5 s and 1239 become 5123.
uint64_t TimeFromMsg(const FileTimeMsg& time) {
  return uint64_t{time.sec()} * 1000 + time.husec() / 10;
}

void PutTime(uint64_t millis, FileTimeMsg* time) {
  // The nearest that a file can have. What is negative comes as a huge number.
  if (millis > INT64_MAX) millis = 0;
  // Later times end at second 4294967295 with 999 ms, the last that 32 bits of seconds can tell.
  millis = std::min(millis, uint64_t{UINT32_MAX} * 1000 + 999);
  time->set_sec(millis / 1000);
  // 1234 ms give 1 s and 2340, which TimeFromMsg turns back into 1234.
  time->set_husec(millis % 1000 * 10);
}

void GetAttrFromMsg(const AttrMsg& message, KivClntFileAttr* attr) {
// A field that is absent keeps its value in the record, so a partial message can be laid over an
// earlier one.
#define TAKE(member, field) \
  if (message.has_##field()) attr->member = message.field()
#define TAKE_TIME(time) \
  if (message.has_##time()) attr->time = TimeFromMsg(message.time())
  TAKE(fileType, type);
  TAKE(filesubType, subtype);
  TAKE(parentFid, parent);
  TAKE(mode, mode);
  TAKE(uid, uid);
  TAKE(gid, gid);
  TAKE(nlink, nlink);
  TAKE(fileSize, size);
  TAKE_TIME(ctime);
  TAKE_TIME(mtime);
  TAKE_TIME(atime);
  TAKE(nblocks, nblocks);
  TAKE(lblocks, lblocks);
  TAKE(chunkSize, chunksize);
  TAKE(replication, numreplicas);
  TAKE(keytype, keytype);
  TAKE(major, majornumber);
  TAKE(minor, minornumber);
  TAKE(compositePolicyId, compositepolicyid);
  TAKE(compressorType, compressortype);
  TAKE(canCompress, cancompress);
  TAKE(dataInPrimaryFid, datainprimaryfid);
  TAKE(hasAce, hasace);
  TAKE(audit, audit);
  TAKE(wireSecurityEnabled, wiresecurityenabled);
  TAKE(diskFlushEnabled, diskflushenabled);
  TAKE(atimeUpdateNeeded, atimeupdateneeded);
#undef TAKE_TIME
#undef TAKE
  // Set even if the message had no field at all.
  attr->valid = true;
  KTRACE(Client, Debug,
         "attributes: type %d.%d mode %o uid %d gid %d size %llu mtime %llu chunksize %llu",
         attr->fileType, attr->filesubType, attr->mode, attr->uid, attr->gid,
         static_cast<unsigned long long>(attr->fileSize),
         static_cast<unsigned long long>(attr->mtime),
         static_cast<unsigned long long>(attr->chunkSize));
}

}  // namespace kivo::fs
