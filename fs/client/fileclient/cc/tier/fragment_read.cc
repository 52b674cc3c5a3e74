// Fetches stored bytes: from the file servers that hold the backend's files, or from the gateway.
#include <cerrno>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/client/fileclient/cc/tier/tier_state.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

using tirngateway::VcdDataReadRequest;

// ---- The backend

// Whether a file of the backend is worth asking.
Task<int> CheckBackend(Op& op, TieredChunk chunk, Fid fid, BackendAttrs::Attr* attr) {
  TierState& state = *chunk.state;
  // A container already known to be offline is refused without sending a request.
  if (state.offline.IsContainerOffline(fid.cid)) co_return ENODEV;
  if (const auto known = state.backends.Find(fid)) {
    *attr = *known;
  } else {
    KivClntFileAttr told;
    // Only chunks with stripelets force a soft mount here; a size of 0 stands for a chunk without
    // them.
    const GetAttrOptions options{.forceSoftMount = chunk.ecStripeletSize != 0};
    if (int err = co_await ops::GetAttr(op, fid, &told, options)) {
      KTRACE(Client, Debug, "DoGetAttr failed for backend fid %s err %d", fid.Text().c_str(), err);
      // An op that was stopped says nothing about the container, so only other failures mark it
      // offline and keep later reads away from it.
      if (!op.IsStopped()) state.offline.MarkContainerOffline(fid.cid);
      co_return PositiveCode(err);
    }
    *attr = {told.nblocks, told.fileSize, told.wireSecurityEnabled};
    // Added before the size is judged, so a file that is too short is remembered as well and later
    // calls get ENOENT without asking again. With a stripelet size of 0 the comparison below never
    // holds.
    state.backends.Add(fid, *attr);
  }
  // A stripelet that is being rebuilt has holes where data belongs.
  co_return attr->nblocks* BlockSize < chunk.ecStripeletSize ? ENOENT : 0;
}

// ---- The gateway's three forms of a read

void NameVcd(const ClusterDesc& cluster, uint32_t offset, uint32_t length,
             VcdDataReadRequest* request) {
  // lvcdids, vcdoffset and vcdlen are parallel lists: entries at the same position belong
  // together, so all three must grow in step.
  LocalVcdidMsg* id = request->add_lvcdids();
  id->set_cycleid(cluster.lvcdid.cycleid);
  id->set_seqnum(cluster.lvcdid.seqnum);
  if (cluster.lvcdid.hasLocalext) id->set_localext(cluster.lvcdid.localext);
  request->add_vcdoffset(offset);
  request->add_vcdlen(length);
  // The token and its expiry are single fields of the request and come from the scan that found
  // the cluster.
  request->set_vcdlocationtoken(cluster.scan->vcdToken);
  request->set_expirytime(cluster.scan->tokenExpiryTime);
}

void NameObject(const FragRange& range, VcdDataReadRequest* request) {
  const ScanTokens& scan = *range.cluster->scan;
  // For a direct read of the object store the VCD is named in place of the object, with the offset
  // inside the VCD rather than the one in the fragment. Otherwise range.frag.token must not be
  // null, as it is dereferenced below.
  if (scan.isQuonDirectRead)
    return NameVcd(*range.cluster, range.vcdOffset, range.frag.length, request);
  request->set_objtoken(*range.frag.token);
  request->set_objtokenexpirytime(scan.accessTokenExpiryTime);
  request->set_objoffset(static_cast<uint32_t>(range.frag.offset));
  request->set_objlen(range.frag.length);
}

VcdDataReadRequest NewRequest(bool checkCrc, bool isReadAhead) {
  VcdDataReadRequest request;
  request.set_isclient(true);
  request.set_requirecrccheck(checkCrc);
  request.set_isreadahead(isReadAhead);
  return request;
}

// The reply to a read, and the bytes behind it.
class GatewayReply {
 public:
  // Keeps only a view of the buffers, which the caller must leave in place until Fetch has
  // finished.
  explicit GatewayReply(std::span<const iovec> into) : into_(into), length_(SizeOf(into)) {}

  // Succeeds only if exactly the bytes asked for were delivered; anything shorter or longer is
  // EIO. The call holds a pointer to this object, so it must not be moved meanwhile.
  Task<int> Fetch(Op& op, Fid fid, VcdDataReadRequest& request) {
    const RpcCallOptions data{.iovSetup = &TieredVcdReadSetupIovCB, .iovSetupArg = this};
    // ReadFromGateway uses the same object for each attempt, and a reply without data might
    // otherwise be judged by the length of an earlier one.
    arrived_ = 0;
    const int err = co_await ops::SendReqToTIRNGw(op, fid, tirngateway::VcdDataReadProc, request,
                                                  &response_, data, request.mutable_creds());
    if (err != 0) co_return err;
    // The response says how many bytes belong to it; a different number means that the data is
    // incomplete or does not fit the reply.
    if (arrived_ != response_.totaldatalen()) co_return EIO;
    if (response_.isdataencrypted()) {
      (void)co_await GoAside(op);
      co_return TieredGWDataDecrypt();
    }
    co_return arrived_ == length_ ? 0 : EIO;
  }

 private:
  // Called when the length of the data is known and before it is received. It reads response_, so
  // the message has to be parsed by then.
  static std::span<const iovec> TieredVcdReadSetupIovCB(void* arg, uint32_t length, bool) {
    auto* self = static_cast<GatewayReply*>(arg);
    self->arrived_ = length;
    // Plain data lands directly in the caller's buffers. Encrypted data needs a buffer of its own,
    // as it can be longer than what was asked for.
    if (!self->response_.isdataencrypted()) return self->into_;
    // No more than was asked for and what encryption adds; else the call fails for lack of room.
    const size_t size = std::min<size_t>(length, self->length_ + BlockSize);
    // Left uninitialised, since the received bytes overwrite it.
    self->cipher_ = std::make_unique_for_overwrite<std::byte[]>(size);
    self->cipherVec_ = {self->cipher_.get(), size};
    return {&self->cipherVec_, 1};
  }

  int TieredGWDataDecrypt() const {
    const std::string& key = response_.encryptionkey().key();
    // If nothing arrived, cipherVec_ need not belong to this reply. If the sizes differ, the reply
    // was longer than the buffer was allowed to be, and part of it is missing.
    if (arrived_ == 0 || arrived_ != cipherVec_.iov_len) return EIO;
    int size = 0;
    const int err = Security::Decrypt({reinterpret_cast<const uint8_t*>(key.data()), key.size()},
                                      std::span(&cipherVec_, 1), into_, &size);
    // The padding is gone now, so the size must equal the length asked for, or the caller's
    // buffers would be filled only in part.
    return err == 0 && static_cast<size_t>(size) == length_ ? 0 : EIO;
  }

  const std::span<const iovec> into_;
  const size_t length_;
  tirngateway::VcdDataReadResponse response_;
  size_t arrived_ = 0;
  std::unique_ptr<std::byte[]> cipher_;
  iovec cipherVec_{};
};

// Credentials are added once and serve for all attempts. Only EAGAIN leads to another one; any
// other result, success included, is returned at once.
Task<int> ReadFromGateway(Op& op, const char* caller, Fid fid, VcdDataReadRequest* request,
                          std::span<const iovec> into) {
  if (int err = op.AddCredentials(request->mutable_creds())) {
    KTRACE(Client, Err, "%s: AddCreds Error %s(%d)", caller, STRERROR(err), err);
    co_return err;
  }
  GatewayReply reply(into);
  for (int numTries = 1;; ++numTries) {
    const int err = co_await reply.Fetch(op, fid, *request);
    if (err != EAGAIN) co_return err;
    // Waits before the next attempt or declines to. In the latter case the caller gets the EAGAIN
    // of the last attempt.
    const bool goesOn = co_await ops::BackOffFromGateway(op, caller, numTries);
    if (!goesOn) co_return err;
  }
}

}  // namespace

// Reads one fragment from a file of the backend. The error tells what was wrong with it: ENOENT
// for a stripelet that is being rebuilt, EFAULT for a file that ends too early, EIO for a read
// that was short without reaching the end.
Task<int> ops::TieredFragRead(Op& op, TieredChunk chunk, FragRange range, bool checkCrc,
                              std::span<const iovec> into) {
  BackendAttrs::Attr attr;
  if (int err = co_await CheckBackend(op, chunk, range.frag.fid, &attr)) co_return err;
  bool eof = false;
  uint32_t lblocks = 0;
  // eof and lblocks are filled in by the read through these pointers, so they mean nothing until
  // ReadFid has returned.
  const FidRead read{
      .fid = range.frag.fid,
      .offset = range.frag.offset,
      .encrypt = chunk.encrypt || attr.wireSecurityEnabled,
      .eof = &eof,
      .options = {.forceRemote = true,
                  .forceSoftMount = true,
                  .skipCRCCheck = !checkCrc,
                  .postAttrLBlocks = &lblocks,
                  .tieredAccessToken = range.frag.token,
                  .tieredTokenExpiryTime = range.cluster->scan->accessTokenExpiryTime}};
  const int got = co_await ReadFid(op, read, into);
  // ReadFid returns the number of bytes, or an error as a negative number, which is made positive
  // here.
  if (got < 0) co_return -got;
  // The block count comes with the read, so it is newer than what CheckBackend saw. Storing it
  // makes the next CheckBackend refuse the file without reading it.
  if (lblocks * BlockSize < chunk.ecStripeletSize) {
    attr.nblocks = lblocks;  // it is being rebuilt since CheckBackend has asked
    chunk.state->backends.Add(range.frag.fid, attr);
    co_return ENOENT;
  }
  if (static_cast<uint32_t>(got) == range.frag.length) co_return 0;
  co_return eof ? EFAULT : EIO;
}

// Reads through the gateway by object, or by VCD for a direct read of the object store. fid is the
// file being read and not one of the backend's, whose place is in the range.
Task<int> ops::TieredObjectRead(Op& op, Fid fid, FragRange range, std::span<const iovec> into) {
  VcdDataReadRequest request = NewRequest(/*checkCrc=*/false, /*isReadAhead=*/false);
  NameObject(range, &request);
  const int err = co_await ReadFromGateway(op, "TieredObjectRead", fid, &request, into);
  if (err != 0) {
    KTRACE(
        Client, Err,
        "TieredObjectReadDone: SendReqToTIRNGw failed for fid %s offset %lu length  %u ra 0 err %d",
        fid.Text().c_str(), range.frag.offset, range.frag.length, err);
  }
  co_return err;
}

// Names the VCD itself and needs no fragment from a backend. Unlike TieredObjectRead, it asks the
// gateway to check the CRC.
Task<int> ops::TieredVcdRead(Op& op, Fid fid, const StripeletTokenParam& token,
                             std::span<const iovec> into) {
  VcdDataReadRequest request = NewRequest(/*checkCrc=*/true, /*isReadAhead=*/false);
  NameVcd(*token.cluster, token.startOffset, token.fragLength, &request);
  fid.Put(request.add_fid());
  // The start of the cluster within the file; cluster 3 gives 3 * ClusterSize. The position inside
  // the cluster went into NameVcd as startOffset.
  request.add_offset(token.clusterIdx * ClusterSize);
  co_return co_await ReadFromGateway(op, "TieredVcdRead", fid, &request, into);
}

// Asks the gateway to read ahead. No buffers are set up for data, and there is a single attempt:
// EAGAIN goes straight back to the caller.
Task<int> ops::TieredObjectRA(Op& op, Fid fid, FragRange range) {
  VcdDataReadRequest request = NewRequest(/*checkCrc=*/false, /*isReadAhead=*/true);
  tirngateway::VcdDataReadResponse response;
  NameObject(range, &request);
  // The object store asks in its own name.
  const int err = range.cluster->scan->isQuonDirectRead
                      ? op.client().AddCredentials(request.mutable_creds())
                      : op.AddCredentials(request.mutable_creds());
  if (err != 0) co_return err;
  co_return co_await SendReqToTIRNGw(op, fid, tirngateway::VcdDataReadProc, request, &response);
}

// The advice for a file of the backend, after the same check that a read makes, so a file that is
// being rebuilt is not advised either.
Task<int> ops::TieredFragAdvise(Op& op, TieredChunk chunk, FragRange range) {
  const StripeletTokenFrag& frag = range.frag;
  BackendAttrs::Attr attr;
  if (int err = co_await CheckBackend(op, chunk, frag.fid, &attr)) co_return err;
  // Beyond the end there is nothing to fetch. This must come before the subtraction below, which
  // is unsigned and would wrap around.
  if (frag.offset >= attr.fileSize) co_return 0;
  // Cuts the range at the end of the file: with a size of 100, offset 80 and length 50 become 20
  // bytes.
  const uint64_t length = std::min<uint64_t>(frag.length, attr.fileSize - frag.offset);
  // Here the range may come without a cluster, and the expiry is then 0. TieredFragRead has no
  // such allowance and always needs one.
  const AdviseOptions options{
      .accessToken = frag.token,
      .tokenExpiryTime = range.cluster ? range.cluster->scan->accessTokenExpiryTime : 0};
  co_return co_await AdvisePiece(op, frag.fid, ADVISE_FILE_WILLNEED, frag.offset, length, options);
}

}  // namespace kivo::fs
