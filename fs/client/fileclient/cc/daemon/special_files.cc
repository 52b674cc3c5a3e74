/*
 * Makes up fids and attributes for two kinds of special files, "dfs" and "tier", that are looked
 * up in a directory. LookUpSpecial builds a fid from the library's index and a running number,
 * then has DescribeSpecial borrow the directory's attributes and change them into those of a small
 * regular file. The size is computed from the chunk size and the compression setting. The counters
 * are shared by the whole process and stepped atomically.
 */
#include "fs/client/fileclient/cc/daemon/special_files.h"

using namespace kivo::fs;

namespace {

constexpr uint32_t kInumMask = 0xfffff;

// Owner, permissions, chunk size and compression are the directory's own. The attributes of `file`
// are not asked for; its fid is only put into the record.
Task<int> DescribeSpecial(Op& op, Fid directory, Fid file, FuseFileAttr* attr) {
  constexpr time_t kTime = 1454911765;
  KivClntFileAttr known;
  if (int err = co_await ops::GetAttr(op, directory, &known)) {
    OP_TRACE(op, Err, "lookupattr failed: rpc error %s(%d) for file %s", STRERROR(err), err,
             directory.Text().c_str());
    OP_TRACE(op, Err, "get attr for parent %s failed with error %d", directory.Text().c_str(), err);
    co_return err;
  }
  // Set before the conversion, which checks the range of the fid.
  known.fid = file;
  if (int err = fuseConvertToFuseFileAttrs(&known, attr)) {
    OP_TRACE(op, Err, "%s: Unable to convert FuseFileAttrs for parent fid%s",
             op.waits() ? "special_getattr_ll" : "GetAttrSpecialDone", directory.Text().c_str());
    co_return err;
  }
  struct stat& stbuf = attr->stbuf;
  // Has to follow the conversion, as it reads the chunk size and compression filled in there.
  stbuf.st_size = special_attr_get_size(attr);
  stbuf.st_blksize = 512;
  // Comes to 0, since the size is at most 29 and the 20 digits of the largest number.
  stbuf.st_blocks = stbuf.st_size / 512;
  stbuf.st_nlink = 1;
  // A directory with mode 041755 becomes a regular file with 0100644: the directory, sticky and
  // execute bits go, read and write stay.
  stbuf.st_mode = (stbuf.st_mode & ~(S_IFDIR | S_ISVTX | 0111)) | S_IFREG;
  stbuf.st_atim.tv_sec = stbuf.st_mtim.tv_sec = stbuf.st_ctim.tv_sec = kTime;
  co_return 0;
}

int LookUpAndWait(hdfsFS fs, FuseFid* pFid, bool isTier, FuseFid* retFid, FuseFileAttr* attr) {
  Call call(fs, kCode);
  if (!call) return call.refusal();
  return call.Wait(LookUpSpecial(call.op(), ToFid(pFid), isTier, retFid, attr));
}

}  // namespace

Task<int> kivo::fs::LookUpSpecial(Op& op, Fid directory, bool isTier, FuseFid* fid,
                                  FuseFileAttr* attr) {
  constexpr int64_t kLastCid = 2047, kFirstCid = 2032;
  if (!fid || !attr) co_return EINVAL;
  // Index 0 gives 2047 and index 15 gives 2032. An index outside 0 to 15 is refused before a
  // number is used up.
  const int64_t cid = kLastCid - std::atomic_ref(g_libIndex).load();
  if (cid < kFirstCid || cid > kLastCid) {
    OP_TRACE(op, Err, "Special(%s) CID is invalid %ld", isTier ? "tier" : "dfs", cid);
    co_return EINVAL;
  }
  *fid = {static_cast<uint32_t>(cid), isTier ? tier_get_inum() : dfs_get_inum(), 0xc0ffee};
  if (isTier) OP_TRACE(op, Err, "retFid->cinum is %x ", fid->cinum);
  const int err = co_await DescribeSpecial(op, directory, ToFid(fid), attr);
  if (err != 0) OP_TRACE(op, Err, "Couldn't get childs attribute ");
  // Callers see EINVAL whatever went wrong; the first error is found in the trace alone.
  co_return err != 0 ? EINVAL : 0;
}

extern "C" {

KIVO_EXPORT uint32_t dfs_inum = 0;
KIVO_EXPORT uint32_t tier_inum = 0;

// Returns the count before the step, cut to 20 bits, so after 0xfffff it begins at 0 again.
KIVO_EXPORT uint32_t dfs_get_inum() { return std::atomic_ref(dfs_inum)++ & kInumMask; }

// Shifted up by the mask: the numbers run from 0xfffff to 0x1ffffe.
KIVO_EXPORT uint32_t tier_get_inum() {
  return (std::atomic_ref(tier_inum)++ & kInumMask) + kInumMask;
}

// Zero counts as one digit.
KIVO_EXPORT int special_get_nr_char_in_number(uint64_t number) {
  return std::to_string(number).size();
}

// A chunk size of 65536 has five digits, which makes 34, or 33 if `canCompress` is 1.
KIVO_EXPORT int special_attr_get_size(FuseFileAttr* attr) {
  if (!attr) return Report(EINVAL);
  return 29 + special_get_nr_char_in_number(attr->chunkSize) - attr->canCompress;
}

// Null results are refused in LookUpSpecial, with EINVAL, rather than by the call.
KIVO_EXPORT int dfs_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr) {
  return LookUpAndWait(fs, pFid, /*isTier=*/false, retFid, attr);
}

KIVO_EXPORT int tier_attr_lookup_ll(hdfsFS fs, FuseFid* pFid, FuseFid* retFid, FuseFileAttr* attr) {
  return LookUpAndWait(fs, pFid, /*isTier=*/true, retFid, attr);
}

// Takes a fid handed out by an earlier lookup, so no new number is used. The directory is asked
// again each time.
KIVO_EXPORT int special_getattr_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid, FuseFileAttr* attr) {
  Call call(fs, kCode, {attr});
  if (!call) return call.refusal();
  return call.Wait(DescribeSpecial(call.op(), ToFid(pFid), ToFid(&childFid), attr));
}

// `attr` is filled in by the task, so it has to stay valid until the callback.
KIVO_EXPORT void special_getattr_async_ll(hdfsFS fs, FuseFid* pFid, FuseFid childFid,
                                          FuseFileAttr* attr, void* creds, CallbackFunc cb,
                                          void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, {kCodeAndErrno, kCode},
                 g_asyncWASlabs.getAttrSpecialLLWASlab_,
                 {{fs, kNoFs}, {pFid, "parentFid is NULL"}, {attr, "attr is NULL"}});
  if (!call) return;
  call.Start(ToFid(pFid), DescribeSpecial(call.op(), ToFid(pFid), ToFid(&childFid), attr));
}

KIVO_EXPORT void special_getattr_async(hdfsFS fs, FuseFid* pFid, FuseFid childFid,
                                       FuseFileAttr* attr, void* creds, CallbackFunc cb,
                                       void* cbArg, void* wa) {
  special_getattr_async_ll(fs, pFid, childFid, attr, creds, cb, cbArg, wa);
}

}  // extern "C"
