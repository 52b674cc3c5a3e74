/*
 * Makes the pools of work areas that a kind of process needs, and lists the operations in flight
 * from them. Both go through one table that names each pool's member, its label and the kinds of
 * host that have it. A pool without a row would stay null: its work areas would come from the heap
 * and be missing from the list. The pointers are plain and no lock guards them, so Init has to be
 * over before operations start.
 */
#include "fs/client/fileclient/cc/base/work_areas.h"

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {

// Constant initialization makes all pools null before any constructor of a global runs, so
// AllocateWA works even then, from the heap.
constinit AsyncWASlabs g_asyncWASlabs;

namespace {

// Which kinds of host have a pool, and whether it is one for reads and writes.
constexpr int kFuse = 1, kNfs = 2, kS3 = 4, kData = 8;

// Members are named by pointers to members, so the table can be constant although the pools are
// made later. `kinds` is a sum of the bits above: kFuse | kNfs | kData is 1 + 2 + 8 = 11. kData
// stands for no host; it only marks the pool for the limit on idle work areas.
constexpr struct {
  AsyncWASlabs::Slab* AsyncWASlabs::* member;
  const char* name;
  int kinds;
} kSlabs[] = {
    {&AsyncWASlabs::createFidWASlab_, "CreateFid", kS3},
    {&AsyncWASlabs::asyncOpenFidWASlab_, "OpenFid", kS3},
    {&AsyncWASlabs::pathWalkWASlab_, "PathWalk", kS3},
    {&AsyncWASlabs::fileStatWASlab_, "FileStat", kS3},
    {&AsyncWASlabs::asyncWriteProcWASlab_, "AsyncWrite", kS3},
    {&AsyncWASlabs::asyncReadWASlab_, "AsyncRead", kS3},
    {&AsyncWASlabs::syncConfirmWASlab_, "SyncConfirm", kS3},
    {&AsyncWASlabs::createBucketWASlab_, "CreateBucket", kS3},
    {&AsyncWASlabs::removeBucketWASlab_, "RemoveBucket", kS3},
    {&AsyncWASlabs::createAccountWASlab_, "CreateAccount", kS3},
    {&AsyncWASlabs::deleteAccountWASlab_, "DeleteAccount", kS3},
    {&AsyncWASlabs::asyncImportFileChunksWASlab_, "ImportFileChunk", kS3},
    {&AsyncWASlabs::asyncAdviseFidWASlab_, "AdviseFid", kS3},
    {&AsyncWASlabs::asyncFetchFidsWASlab_, "FetchFids", kS3},
    {&AsyncWASlabs::getPathFromFidWASlab_, "GetPathFromFid", kS3},
    {&AsyncWASlabs::deleteFidWASlab_, "DeleteFid", kS3},
    {&AsyncWASlabs::asyncContainerAssignWASlab_, "ContinerAssign", kS3},
    {&AsyncWASlabs::sendDivaRequestWASlab_, "DivaRequest", kS3},
    {&AsyncWASlabs::sendRpcToYormWASlab_, "YormRequest", kS3},
    {&AsyncWASlabs::openWASlab_, "AsyncOpen", kS3},
    {&AsyncWASlabs::closeWASlab_, "AsyncClose", kS3},
    {&AsyncWASlabs::kcWriteWASlab_, "kcWrite", kFuse | kNfs | kS3 | kData},
    {&AsyncWASlabs::readLLWASlab_, "readll", kFuse | kNfs | kData},
    {&AsyncWASlabs::pReadVWASlab_, "pread", kFuse | kNfs | kData},
    {&AsyncWASlabs::readVWASlab_, "readv", kFuse | kNfs | kData},
    {&AsyncWASlabs::feReadWASlab_, "feRead", kFuse | kNfs | kData},
    {&AsyncWASlabs::tieredReadWASlab_, "tieredRead", kFuse | kNfs | kData},
    {&AsyncWASlabs::writevLLWASlab_, "writevll", kFuse | kNfs | kData},
    {&AsyncWASlabs::readPagesWASlab_, "readPages", kFuse | kNfs | kData},
    {&AsyncWASlabs::openLLWASlab_, "openll", kFuse},
    {&AsyncWASlabs::setAttrLLWASlab_, "setattrll", kFuse},
    {&AsyncWASlabs::statfsLLWASlab_, "statfsll", kFuse},
    {&AsyncWASlabs::readLinkLLWASlab_, "readlinkll", kFuse},
    {&AsyncWASlabs::symLinkLLWASlab_, "symlinkll", kFuse},
    {&AsyncWASlabs::removeLLWASlab_, "removell", kFuse},
    {&AsyncWASlabs::lookupLLWASlab_, "lookupll", kFuse},
    {&AsyncWASlabs::setXAttrLLWASlab_, "setxattrll", kFuse},
    {&AsyncWASlabs::accessLLWASlab_, "accessll", kFuse},
    {&AsyncWASlabs::getXAttrLLWASlab_, "getxattrll", kFuse},
    {&AsyncWASlabs::createLLWASlab_, "createll", kFuse},
    {&AsyncWASlabs::linkLLWASlab_, "linkll", kFuse},
    {&AsyncWASlabs::closeLLWASlab_, "closell", kFuse},
    {&AsyncWASlabs::getAttrPathLLWASlab_, "getAttrPathll", kFuse},
    {&AsyncWASlabs::removeXAttrLLWASlab_, "RemoveXAttrLL", kFuse},
    {&AsyncWASlabs::readdirLLWASlab_, "readdirll", kFuse},
    {&AsyncWASlabs::renameLLWASlab_, "renameLL", kFuse},
    {&AsyncWASlabs::setAttrSecondaryLLWASlab_, "setattrsecondaryll", kFuse},
    {&AsyncWASlabs::rmdirsWASlab_, "rmdirs", kFuse},
    {&AsyncWASlabs::mkdirLLWASlab_, "mkdirll", kFuse},
    {&AsyncWASlabs::getFidOffsetWASlab_, "getfidforoff", kFuse | kNfs | kS3},
    {&AsyncWASlabs::flushLLWASlab_, "flushll", kFuse},
    {&AsyncWASlabs::getAttrSpecialLLWASlab_, "getAttrSpecialll", kFuse},
};

}  // namespace

void AsyncWASlabs::Init(diva::ClientType kind) {
  client_ = kind;
  // Any other kind gets no bits and therefore no pools, and its work areas come from the heap.
  const int mine = kind == diva::POSIX_CLIENT_FUSE ? kFuse
                   : kind == diva::NFS_V4          ? kNfs
                   : kind == diva::S3              ? kS3
                                                   : 0;
  for (const auto& row : kSlabs) {
    // A reference to the member itself, so that the assignment below sets the pool in this object.
    Slab*& slab = this->*row.member;
    // A pool that exists is kept, since work areas may be out. For a FUSE host, whose bit is 1, a
    // row with 11 matches and one with 4 does not.
    if (slab || !(row.kinds & mine)) continue;
    slab = new Slab(row.name);
    // The pool for kcWrite has the kData bit and is made for S3 too, so the bit alone does not
    // tell a daemon. Without the second test an S3 process would get the daemons' limit.
    if (row.kinds & kData && mine != kS3)
      slab->SetMaxFreeCount(ClientSettings().maxRWClientSlabBufs);
  }
}

std::vector<InFlightWork> AsyncWASlabs::InFlight() const {
  std::vector<InFlightWork> work;
  for (const auto& row : kSlabs) {
    Slab* slab = this->*row.member;
    // Pools that this kind of process lacks are null and passed over. Operations from the
    // FetchFids pool are left out even when they are in flight.
    if (slab && slab != asyncFetchFidsWASlab_) slab->FillThreadInfos(&work);
  }
  return work;
}

}  // namespace kivo::fs
