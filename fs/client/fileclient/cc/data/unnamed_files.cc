// Files that have no name yet, and stripelets, which never get one: made in a container, and known
// by their fid alone.
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

constexpr int kMode = 0666;
// Two hours, which is the time a caller has to follow CreateDangling with CreateConfirm.
constexpr uint32_t kDeleteAfterSecs = 7200;  // unless the file is confirmed

// Reads the owner out of credentials that are already filled in, so they have to be added to the
// request before this is called. The first gid becomes the group; without gids the group stays
// unset.
void SetOwner(const CredentialsMsg& creds, SetattrMsg* attr) {
  attr->set_mode(kMode);
  attr->set_uid(creds.uid());
  if (creds.gids_size() > 0) attr->set_gid(creds.gids(0));
}

// Gives the error back, and tells the log of it.
int Told(const char* what, const Fid& fid, int err) {
  // Success passes through without a log line, so a call can be wrapped whole, as CreateConfirm
  // does.
  if (err != 0)
    KTRACE(Client, Err, "%s failed with error %s(%d) for fid %s", what, STRERROR(err), err,
           fid.Text().c_str());
  return err;
}

int AddCreds(Op& op, CredentialsMsg* creds) {
  const int err = op.AddCredentials(creds);
  if (err != 0) KTRACE(Client, Err, "Error in adding creds %d", err);
  return err;
}

// Takes over a reply's fids, as far as the caller has room for them.
template <class Response>
uint32_t TakeFids(const Response& response, std::span<Fid> fids, uint32_t* firstFailureStatus) {
  // The smaller of the two counts bounds the loop. A reply with 5 fids for a span of 3 gives 3;
  // one with 2 gives 2 and leaves the third slot as it was.
  const size_t count = std::min<size_t>(response.stripeletfids_size(), fids.size());
  for (size_t i = 0; i < count; ++i) fids[i] = response.stripeletfids(i);
  *firstFailureStatus = response.firstfailurestatus();
  return count;
}

}  // namespace

// The options are copied into the coroutine, but `op` and `made` have to outlive it. If adding
// credentials fails, *made is left untouched; after any later error it is a default Fid. The
// snapshot id is written on success alone.
Task<int> ops::CreateDangling(Op& op, uint32_t cid, DanglingOptions options, Fid* made) {
  CreateDanglingWithTimeoutRequest request;
  CreateDanglingWithTimeoutResponse response;
  if (int err = AddCreds(op, request.mutable_creds())) co_return err;
  request.set_cid(cid);
  request.set_ftype(options.isFilelet ? FTFilelet : FTRegular);
  request.set_fsubtype(options.subtype);
  request.set_deleteaftersecs(kDeleteAfterSecs);
  request.set_deleteflags(DeleteTypeMe);
  request.set_needrespattrs(false);
  if (options.chunkIndex) request.set_chunkindex(*options.chunkIndex);
  if (options.parent) options.parent->Put(request.mutable_parent());
  SetattrMsg* attr = request.mutable_sattr();
  SetOwner(request.creds(), attr);
  attr->set_chunksize(options.chunkSize);
  // An explicit compressType wins over the compress flag. Without one, the flag chooses between
  // FCT_LZ4 and FCT_OFF.
  const int compressor = options.compressType.value_or(options.compress ? FCT_LZ4 : FCT_OFF);
  // An explicit FCT_OFF sets neither compression field. The plain flag at false does send
  // cancompress as false, so the two ways of saying "off" make different requests.
  if (compressor != FCT_OFF || !options.compressType) attr->set_cancompress(compressor != FCT_OFF);
  if (compressor != FCT_OFF) attr->set_compressortype(static_cast<FileCompressionType>(compressor));

  // The file has no fid yet, so the call is addressed by its container alone.
  const FsCall call{CreateDanglingWithTimeoutProc, "CreateDanglingWithTimeoutProc", Fid(cid, 0, 0),
                    true};
  int err = co_await CallFileServer(op, call, &request, &response);
  // A reply without an error whose child lies in container 0 names no usable file. It becomes EIO
  // here, before *made is filled, so the caller can't take it for a success.
  if (err == 0 && response.child().cid() == 0) err = EIO;
  *made = err == 0 ? Fid(response.child()) : Fid();
  if (err != 0) {
    Told(op.waits() ? call.name : "CreateDanglingWT", request.parent(), err);
  } else if (options.snapId) {
    *options.snapId = response.snapid();
  }
  co_return err;
}

int FileData::CreateDanglingWithTimeout(uint32_t cid, const DanglingOptions& options, Fid* made) {
  Op op(client(), options.creds);
  return op.Wait(ops::CreateDangling(op, cid, options, made));
}

// Goes to the file's own fid, which the creation could not do yet. It has to arrive before the
// delay set by CreateDangling runs out.
int FileData::CreateConfirm(const Fid& fid) {
  CreateConfirmRequest request;
  CreateConfirmResponse response;
  fid.Put(request.mutable_childfid());
  request.set_ftype(FTRegular);
  const FsCall call{CreateConfirmProc, "CreateConfirmProc", fid, true};
  return Told("CreateConfirmProc,", fid, CallFileServer(client(), call, &request, &response));
}

Task<int> ops::DeleteDangling(Op& op, Fid fid, uint64_t minSnapId) {
  DeleteDanglingRequest request;
  DeleteDanglingResponse response;
  fid.Put(request.mutable_childfid());
  request.set_ftype(FTRegular);
  request.set_needsconfirm(false);
  request.set_minsnapid(minSnapId);
  const FsCall call{DeleteDanglingProc, "DeleteDanglingProc", fid, true};
  const int err = co_await CallFileServer(op, call, &request, &response);
  // Done after a failure too: an error such as a lost reply does not prove that the file still
  // exists, so the entries are dropped either way.
  op.client().fidmap_->ClearAllEntriesForFid(fid);
  if (err != 0)
    KTRACE(Client, Err, "DeleteDangling failed for file, error %s(%d)", STRERROR(err), err);
  co_return err;
}

int FileData::DeleteDangling(const Fid& fid, uint64_t minSnapId) {
  Op op(client());
  return op.Wait(ops::DeleteDangling(op, fid, minSnapId));
}

// `fids` is input or output, depending on `alloc`. With it, the span only tells how many are
// wanted and gives room for the fids of the reply; without it, the span names the stripelets to
// make, and is then overwritten by those the reply lists. A return of 0 does not promise all of
// them: compare *made with the size of the span.
int FileData::CreateStripelets(uint32_t cid, std::span<Fid> fids, bool alloc, uint32_t* made,
                               uint32_t* firstFailureStatus) {
  CreateStripeletRequest request;
  CreateStripeletResponse response;
  *made = 0;
  if (int err = client().AddCredentials(request.mutable_creds())) return err;
  request.set_cid(cid);
  // For a span of 4, `alloc` sends the count 4 and no fids; otherwise the count is 0 and the 4
  // fids are listed.
  request.set_numstripelets(alloc ? fids.size() : 0);
  if (!alloc) {
    for (const Fid& fid : fids) fid.Put(request.add_stripeletfids());
  }
  SetOwner(request.creds(), request.mutable_sattr());
  request.mutable_sattr()->set_cancompress(false);
  const FsCall call{.procedure = CreateStripeletProc,
                    .name = "CreateStripeletProc",
                    .fid = Fid(cid, 0, 0),
                    .isUpdate = true,
                    .forceSoftMount = true};
  if (int err = CallFileServer(client(), call, &request, &response))
    return Told(call.name, call.fid, err);
  *made = TakeFids(response, fids, firstFailureStatus);
  return 0;
}

// The fids of the reply replace the first *deleted entries of the span, so a caller that still
// needs its own list has to keep a copy. On an error neither output is written.
int FileData::DeleteStripelets(std::span<Fid> fids, uint32_t* deleted,
                               uint32_t* firstFailureStatus) {
  // Has to come first, because fids[0] is used below as the container to compare with and as the
  // address of the call.
  if (fids.empty()) return EINVAL;
  DeleteStripeletRequest request;
  DeleteStripeletResponse response;
  for (const Fid& fid : fids) {
    // One call goes to one container, that of fids[0]. A stray fid ends the whole request before
    // anything is sent.
    if (fid.cid != fids[0].cid) return EINVAL;
    fid.Put(request.add_stripelets()->mutable_fid());
  }
  const FsCall call{.procedure = DeleteStripeletProc,
                    .name = "DeleteStripeletProc",
                    .fid = fids[0],
                    .isUpdate = true,
                    .forceSoftMount = true};
  if (int err = CallFileServer(client(), call, &request, &response))
    return Told(call.name, call.fid, err);
  *deleted = TakeFids(response, fids, firstFailureStatus);
  return 0;
}

// Goes through the given gateway binding and is addressed by container group, not by a fid. *made
// is 0 on every error and may be below the number asked for on success, so only that many entries
// of `stripes` are valid.
int FileData::ECAllocStripe(RpcBinding* gateway, uint32_t cgId, std::span<Fid> stripes,
                            uint32_t* made) {
  tirngateway::CGAllocStripeRequest request;
  tirngateway::CGAllocStripeResponse response;
  *made = 0;
  request.set_containergroupid(cgId);
  request.set_numstripes(stripes.size());
  if (int err = client().AddCredentials(request.mutable_creds())) return err;
  if (int err = client().MakeRpcBindingCall(gateway, tirngateway::CGAllocStripeProc,
                                            TIRNGatewayServerProgramId, &request, &response,
                                            "CGAllocStripeProc")) {
    return err;
  }
  *made = std::min<size_t>(response.stripeids_size(), stripes.size());
  for (uint32_t i = 0; i < *made; ++i) stripes[i] = response.stripeids(i);
  return 0;
}

// The container group addresses the request, so the fids are not compared with each other as in
// DeleteStripelets, and an empty list is sent as it is.
int FileData::ECDeleteStripe(RpcBinding* gateway, uint32_t cgId, std::span<const Fid> stripes) {
  tirngateway::CGDeleteStripeRequest request;
  tirngateway::CGDeleteStripeResponse response;
  request.set_containergroupid(cgId);
  for (const Fid& stripe : stripes) stripe.Put(request.add_stripeids());
  if (int err = client().AddCredentials(request.mutable_creds())) return err;
  return client().MakeRpcBindingCall(gateway, tirngateway::CGDeleteStripeProc,
                                     TIRNGatewayServerProgramId, &request, &response,
                                     "CGDeleteStripeProc");
}

}  // namespace kivo::fs
