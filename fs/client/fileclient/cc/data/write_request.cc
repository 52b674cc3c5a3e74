// Sends the bytes of write buffers to the file servers.
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/local_offer.h"
#include "fs/client/fileclient/cc/data/rdma_offer.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/compress/compress.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// The bytes as they travel to a server where the file wants them encrypted. Made with the first try
// that needs them, and sent again by the others.
class SealedData {
 public:
  [[nodiscard]] int Seal(const RpcBinding& server, std::span<const iovec> data) {
    if (!vecs_.empty()) return 0;
    key_ = server.GetSessionKey();
    if (key_.key().empty()) {
      if (int err = Security::GenerateRandomKey(&key_)) return err;
    }
    const size_t length = Security::GetEncryptedSize(SizeOf(data));
    pages_.Grow((length + BlockSize - 1) / BlockSize);
    vecs_.assign(pages_.vecs().begin(), pages_.vecs().end());
    vecs_.back().iov_len -= SizeOf(vecs_) - length;
    const std::string& key = key_.key();
    int size = 0;
    return Security::Encrypt({reinterpret_cast<const uint8_t*>(key.data()), key.size()}, data,
                             vecs_, &size);
  }
  void Describe(WriteFileRequest* request) const {
    *request->mutable_datakey() = key_;
    request->set_encryptedlength(SizeOf(vecs_));
  }
  std::span<const iovec> data() const { return vecs_; }

  // For a server that fetches the bytes: the first block lists all pages, the others none.
  void ListPages(WriteFileRequest* request) const {
    for (WriteRequestBlockInfo& block : *request->mutable_blockinfo()) block.clear_shmiov();
    for (const iovec& page : vecs_) {
      ShmIovec* piece = request->mutable_blockinfo(0)->add_shmiov();
      piece->set_base(shmem.GetPageIndex(page.iov_base) * Shmem::kPageSize);
      piece->set_len(page.iov_len);
    }
  }

 private:
  Key key_;
  PageSet pages_;
  std::vector<iovec> vecs_;  // the pages, as far as they are filled
};

// Whether the bytes still are those of which the request has the checksums.
bool VerifyCRCWriteReq(const WriteFileRequest& request, std::span<const iovec> data) {
  IOVHandler bytes;
  bytes.Init(data, SizeOf(data));
  size_t done = 0;
  uint64_t offset = request.offset();
  int index = 0;
  bool matched = true;
  for (const WriteRequestBlockInfo& block : request.blockinfo()) {
    if (block.length() > SizeOf(data) - done) return false;
    uint32_t crc = 0;
    uint64_t inBlock = block.iscompressed() ? 0 : offset % BlockSize;
    bytes.ForEachPiece(done, block.length(), [&](const void* piece, size_t size) {
      crc ^= XorCrc32::Compute(piece, size, inBlock);
      inBlock += size;
      return true;
    });
    if (crc != block.crc()) {
      KTRACE(Client, Err,
             "Write : CRC mismatch in req for fid %s offset %lu count %u for block %d, expected %u "
             "computed %u",
             Fid(request.fid()).Text().c_str(), request.offset(), request.count(), index,
             block.crc(), crc);
      matched = false;
    }
    ++index;
    done += block.length();
    offset += block.iscompressed() ? BlockSize : block.length();
  }
  return matched;
}

// Whether the server took a part only. Without a count it does not say so. It may count the bytes
// of the file, or those that it stores.
bool IsPartial(const WriteFileRequest& request, const WriteFileResponse& response) {
  if (response.count() == 0 || response.count() >= request.count()) return false;
  uint64_t stored = 0;
  for (const WriteRequestBlockInfo& block : request.blockinfo()) stored += block.length();
  return response.count() < stored;
}

void LogFailedTry(const Inode& inode, const WriteFileRequest& request, const RpcBinding& server,
                  int err, bool isSpoilt) {
  const std::string fid = Fid(request.fid()).Text(), primary = inode.primaryFid_.Text();
  KTRACE(Client, Err,
         "<DoWriteRPC: write resp for file %s, node %s, error %d, fid %s, primary fid %s, off %lu, "
         "count %u, rdma %d",
         inode.name().c_str(), server.GetPeerSockAddr().c_str(), err, fid.c_str(), primary.c_str(),
         request.offset(), request.count(), request.has_rdmabaseaddr());
  if (!isSpoilt) return;
  KTRACE(Client, Err,
         "<DoWriteRPC: CRC mismatch detected for file %s, fid %s, primary fid %s off %lu len %u "
         "rdma %d",
         inode.name().c_str(), fid.c_str(), primary.c_str(), request.offset(), request.count(),
         request.has_rdmabaseaddr());
}

// Sends a try whose bytes the server is to fetch. `sealed`, if given, holds them.
Task<FsReply> SendByRdma(Op& op, const FsTry& attempt, RdmaOffer* rdma, const SealedData* sealed,
                         WriteFileRequest* request, WriteFileResponse* response,
                         RpcCallOptions options) {
  google::protobuf::RepeatedPtrField<WriteRequestBlockInfo> plainBlocks;
  if (sealed) {
    plainBlocks = request->blockinfo();
    sealed->ListPages(request);
  }
  request->set_rdmabaseaddr(rdma->Make());
  options.hasRdmaPayload = true;
  clientStats.load()->client.yormRdmaWriteReq++;
  FsReply reply{.isUncounted = sealed != nullptr};
  reply.err = co_await Send(op, attempt.binding, FileServerProgramId, attempt.procedure, request,
                            response, options);
  if (reply.err == 0) reply.status = response->status();
  (void)co_await rdma->End(op, attempt, &reply);
  if (sealed) request->mutable_blockinfo()->Swap(&plainBlocks);
  if (reply.err == 0 && reply.status == 0) {
    clientStats.load()->client.yormRdmaWriteResp++;
    clientStats.load()->client.yormRdmaWriteSize += request->count();
    attempt.binding->CountRdmaBytes(0, SizeOf(options.requestData));
  }
  co_return reply;
}

}  // namespace

Task<int> ops::DoWriteRPC(Op& op, Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                          std::span<const iovec> data, uint64_t offsetInPrimary,
                          bool* releaseShmPages, bool skipAttrUpdate, bool negatesNoServer) {
  if (releaseShmPages) *releaseShmPages = true;
  if (!request->has_creds()) {
    if (int err = op.AddCredentials(request->mutable_creds())) co_return err;
  }
  op.client().CheckIfNewRpcsEnabled();
  request->set_needrespattrs(!skipAttrUpdate);
  request->set_checkpermsforowner(!op.client().isFuseClient_);
  WriteFileResponse response;
  bool noServer = false;
  const FsCall call{
      .procedure = FileWriteMCProc,
      .name = "Write",
      .fid = request->fid(),
      .isUpdate = true,
      .needsNewer = !CompressionType::Equal(request->compressortype(), CompressionType::LZF),
      .foundNoServer = &noServer};
  const bool encrypt = op.client().securityEnabled_ && inode.IsWireSecurityEnabled();
  SealedData sealed;
  RdmaOffer rdma;
  LocalOffer local;
  bool isSpoilt = false, wasPartial = false;
  uint64_t asked = 0;
  const auto send = [&](Op& sender, const FsTry& attempt) -> Task<FsReply> {
    const bool isLocal = allPagesFromShm && local.IsPossible(*attempt.binding);
    (void)co_await sender.RenewCredentials(request->mutable_creds());
    request->set_isremote(!isLocal);
    if (isLocal) request->set_shmsegid(shmem.GetShmid());
    response.Clear();
    asked = sender.client().itab_->Now();
    request->clear_datakey();
    request->clear_encryptedlength();
    request->clear_rdmabaseaddr();
    RpcCallOptions options{.encryptProtobuf = encrypt && !isLocal};
    if (!isLocal) options.requestData = data;
    if (options.encryptProtobuf) {
      if (int err = sealed.Seal(*attempt.binding, data)) {
        KTRACE(Client, Err, "Encryption failed with return code %d for fid %s", err,
               call.fid.Text().c_str());
        co_return FsReply{err, 0, /*last=*/true};
      }
      sealed.Describe(request);
      options.requestData = sealed.data();
    }
    FsReply reply;
    if (!isLocal && rdma.IsPossible(sender.client(), attempt) && request->blockinfo_size() > 0 &&
        (encrypt ? shmem.IovecUsesOnlyShmem(sealed.data()) : allPagesFromShm)) {
      const SealedData* ifSealed = encrypt ? &sealed : nullptr;
      reply = co_await SendByRdma(sender, attempt, &rdma, ifSealed, request, &response, options);
    } else {
      // As long as a server of this host may read the pages, nobody else gets them.
      const uint16_t procedure = attempt.procedure | (isLocal ? kRpcNeverTimesOut : 0);
      reply.err = co_await Send(sender, attempt.binding, FileServerProgramId, procedure, request,
                                &response, options);
      if (reply.err == 0) reply.status = response.status();
    }
    if (reply.err == 0 && reply.status == 0 && IsPartial(*request, response)) {
      // The bytes can all be sent again, and if room was lacking the answer now says so.
      reply.isRepeated = !std::exchange(wasPartial, true);
      reply.status = EIO;
    }
    if (isLocal && releaseShmPages && MayHaveArrived(reply.err) && !shmem.HaveServersLeft()) {
      *releaseShmPages = false;
    }
    // The server may have got other bytes than those that were checked in here, or they are no
    // longer the same: then no other try helps.
    reply.last = isSpoilt = reply.status == kErrServerRetry && !VerifyCRCWriteReq(*request, data);
    if (!isSpoilt) local.End(attempt.binding, isLocal, &reply);
    if (const int err = reply.err != 0 ? reply.err : reply.status) {
      LogFailedTry(inode, *request, *attempt.binding, err, isSpoilt);
    }
    co_return reply;
  };
  const auto describe = [&] { return DescribeFsCall(call); };
  const int err = co_await RunFsCall(op, call, &send, &describe);
  inode.OutdateTieredTokens();
  if (err != 0) {
    if (noServer) {
      KTRACE(Client, Err, "write failed for file %s, no server found for cid %u",
             inode.name().c_str(), call.fid.cid);
      co_return negatesNoServer ? -std::abs(err) : err;
    }
    constexpr int kInvalidCrc = 52;
    if (!isSpoilt && err != kInvalidCrc) co_return err;
    KTRACE(Client, Err, "write failed for file %s, because the crc is invalid on the data pages",
           inode.name().c_str());
    co_return isSpoilt ? EIO : err;
  }
  clientStats.load()->client.yormWriteSize += request->count();

  // The reply's size is not that of the whole file.
  AttrMsg* attr = response.mutable_postopattr();
  attr->clear_type();
  attr->clear_size();
  if (attr->has_mtime() && TimeFromMsg(attr->mtime()) < inode.fattr(&KivClntFileAttr::mtime)) {
    attr->clear_mtime();
  }
  op.client().itab_->Refresh(inode.primaryFid_, {*attr, asked}, /*touch=*/false);

  const bool isInFile =
      inode.fattr(&KivClntFileAttr::dataInPrimaryFid) && offsetInPrimary < ClusterSize;
  if (isInFile || response.islastfilelet()) co_return 0;
  if (!op.hasBlockingRules()) {
    if (g_isQuon || inode.fattr(&KivClntFileAttr::chunkSize) == 0) co_return 0;
    // The bytes have arrived, so a failure only leaves the time for later.
    const int failure = co_await inode.SetMtime(op);
    if (failure == 0) co_return 0;
  }
  op.client().idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETMTIME,
                                                       op.asker());
  co_return 0;
}

int FileData::DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                         std::span<const iovec> data, uint64_t offsetInPrimary,
                         bool* releaseShmPages) {
  Op op(client(), request->has_creds() ? &request->creds() : nullptr);
  return SyncWrapper::Run(
      op, inode.primaryFid_,
      ops::DoWriteRPC(op, inode, request, allPagesFromShm, data, offsetInPrimary, releaseShmPages));
}

}  // namespace kivo::fs
