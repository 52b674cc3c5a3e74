// Sends the bytes of write buffers to the file servers.
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/data_try.h"
#include "fs/client/fileclient/cc/data/local_offer.h"
#include "fs/client/fileclient/cc/data/rdma_offer.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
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

// The bytes of one write buffer, and the request that takes them to their server.
class PieceWriter {
 public:
  PieceWriter(const KivClient& client, const Inode& inode, WriteFileRequest* request,
              bool allPagesFromShm, std::span<const iovec> data, bool* releaseShmPages)
      : inode_(inode),
        request_(*request),
        allPagesFromShm_(allPagesFromShm),
        data_(data),
        releaseShmPages_(releaseShmPages),
        encrypt_(client.securityEnabled_ && inode.IsWireSecurityEnabled()) {}

  // A plain function, which costs no frame.
  Task<int> Write(Op& op) {
    return RunFsCall(
        op, call_, [this](Op& sender, const FsTry& attempt) { return Try(sender, attempt); },
        [this] { return DescribeFsCall(call_); });
  }

  // What the caller is told when Write has failed.
  int Judge(int err, bool negatesNoServer) const {
    if (foundNoServer_) {
      KTRACE(Client, Err, "write failed for file %s, no server found for cid %u",
             inode_.name().c_str(), call_.fid.cid);
      return negatesNoServer ? -std::abs(err) : err;
    }
    constexpr int kInvalidCrc = 52;
    if (!isSpoilt_ && err != kInvalidCrc) return err;
    KTRACE(Client, Err, "write failed for file %s, because the crc is invalid on the data pages",
           inode_.name().c_str());
    return isSpoilt_ ? EIO : err;
  }

  // Keeps what the reply tells of the file, but for the size, which is not that of the whole file.
  void TakeAttributes(KivClient& client) {
    AttrMsg* attr = response_.mutable_postopattr();
    attr->clear_type();
    attr->clear_size();
    if (attr->has_mtime() && TimeFromMsg(attr->mtime()) < inode_.fattr(&KivClntFileAttr::mtime)) {
      attr->clear_mtime();
    }
    client.itab_->Refresh(inode_.primaryFid_, {*attr, asked_}, /*touch=*/false);
  }

  const WriteFileResponse& response() const { return response_; }

 private:
  // ---- Sending

  Task<FsReply> Try(Op& op, const FsTry& attempt) {
    isLocal_ = attempt.numTries == 0 && allPagesFromShm_ && local_.IsPossible(*attempt.binding);
    (void)co_await op.RenewCredentials(request_.mutable_creds());
    response_.Clear();
    asked_ = op.client().itab_->Now();
    request_.clear_datakey();
    request_.clear_encryptedlength();
    request_.clear_rdmabaseaddr();
    std::shared_ptr<const RpcLoan> loan;
    RpcCallOptions options{.encryptProtobuf = encrypt_ && !isLocal_,
                           .loan = isLocal_ ? &loan : nullptr};
    if (options.encryptProtobuf) {
      if (int err = Seal(*attempt.binding)) co_return FsReply{err, 0, /*last=*/true};
    }
    if (!isLocal_) options.requestData = Payload();
    options.hasRdmaPayload = !isLocal_ && OfferRdma(op, attempt);
    FsReply reply{.isUncounted = options.hasRdmaPayload && encrypt_};
    reply.err = co_await SendTry(op, attempt, isLocal_, &request_, &response_, options);
    if (loan) {
      shmem.Lend(data_, loan);
      if (releaseShmPages_) *releaseShmPages_ = false;
    }
    if (reply.err == 0) reply.status = response_.status();
    if (options.hasRdmaPayload) {
      (void)co_await rdma_.End(op, attempt, &reply);
      if (encrypt_) request_.mutable_blockinfo()->Swap(&plainBlocks_);
      if (reply.err == 0 && reply.status == 0) CountRdma(attempt.binding);
    }
    Check(*attempt.binding, &reply);
    co_return reply;
  }

  int Seal(const RpcBinding& server) {
    if (int err = sealed_.Seal(server, data_)) {
      KTRACE(Client, Err, "Encryption failed with return code %d for fid %s", err,
             call_.fid.Text().c_str());
      return err;
    }
    sealed_.Describe(&request_);
    return 0;
  }

  // What goes to a server that can't read the pages.
  std::span<const iovec> Payload() const { return encrypt_ ? sealed_.data() : data_; }

  bool OfferRdma(Op& op, const FsTry& attempt) {
    if (!rdma_.IsPossible(op.client(), attempt) || request_.blockinfo_size() == 0) return false;
    if (encrypt_ ? !shmem.IovecUsesOnlyShmem(Payload()) : !allPagesFromShm_) return false;
    if (encrypt_) {
      plainBlocks_ = request_.blockinfo();
      sealed_.ListPages(&request_);
    }
    request_.set_rdmabaseaddr(rdma_.Make(*attempt.binding));
    clientStats.load()->client.yormRdmaWriteReq++;
    return true;
  }

  void CountRdma(RpcBinding* server) const {
    clientStats.load()->client.yormRdmaWriteResp++;
    clientStats.load()->client.yormRdmaWriteSize += request_.count();
    server->CountRdmaBytes(0, SizeOf(Payload()));
  }

  // ---- Receiving

  // Says in `reply` what else is wrong with it, and whether another try can help.
  void Check(const RpcBinding& server, FsReply* reply) {
    if (reply->err == 0 && reply->status == 0 && IsPartial()) {
      // The bytes can all be sent again, and if room was lacking the answer now says so.
      reply->isRepeated = !std::exchange(wasPartial_, true);
      reply->status = EIO;
    }
    // The server may have got other bytes than those that were checked in here, or they are no
    // longer the same: then no other try helps.
    reply->last = isSpoilt_ = reply->status == kErrServerRetry && !AreBytesTheSame();
    if (!isSpoilt_) local_.End(&server, isLocal_, request_.count(), reply);
    if (const int err = reply->err != 0 ? reply->err : reply->status) LogFailedTry(server, err);
  }

  // Whether the server took a part only. Without a count it does not say so. It may count the bytes
  // of the file, or those that it stores.
  bool IsPartial() const {
    if (response_.count() == 0 || response_.count() >= request_.count()) return false;
    uint64_t stored = 0;
    for (const WriteRequestBlockInfo& block : request_.blockinfo()) stored += block.length();
    return response_.count() < stored;
  }

  // As those of which the request has the checksums.
  bool AreBytesTheSame() const {
    const size_t size = SizeOf(data_);
    IOVHandler bytes;
    bytes.Init(data_, size);
    size_t done = 0;
    uint64_t offset = request_.offset();
    bool matched = true;
    for (int i = 0; i < request_.blockinfo_size(); ++i) {
      const WriteRequestBlockInfo& block = request_.blockinfo(i);
      if (block.length() > size - done) return false;
      const size_t inBlock = block.iscompressed() ? 0 : offset % BlockSize;
      const uint32_t crc = ChecksumOf(&bytes, done, block.length(), inBlock);
      if (crc != block.crc()) {
        KTRACE(Client, Err,
               "Write : CRC mismatch in req for fid %s offset %lu count %u for block %d, expected "
               "%u computed %u",
               call_.fid.Text().c_str(), request_.offset(), request_.count(), i, block.crc(), crc);
        matched = false;
      }
      done += block.length();
      offset += block.iscompressed() ? BlockSize : block.length();
    }
    return matched;
  }

  // A write may be refused again and again for hours: one line tells it.
  void LogFailedTry(const RpcBinding& server, int err) {
    if (std::exchange(toldErr_, err) == err && !isSpoilt_) return;
    const std::string fid = call_.fid.Text(), primary = inode_.primaryFid_.Text();
    KTRACE(Client, Err,
           "<DoWriteRPC: write resp for file %s, node %s, error %d, fid %s, primary fid %s, off "
           "%lu, count %u, rdma %d",
           inode_.name().c_str(), server.GetPeerSockAddr().c_str(), err, fid.c_str(),
           primary.c_str(), request_.offset(), request_.count(), request_.has_rdmabaseaddr());
    if (!isSpoilt_) return;
    KTRACE(Client, Err,
           "<DoWriteRPC: CRC mismatch detected for file %s, fid %s, primary fid %s off %lu len %u "
           "rdma %d",
           inode_.name().c_str(), fid.c_str(), primary.c_str(), request_.offset(), request_.count(),
           request_.has_rdmabaseaddr());
  }

  const Inode& inode_;
  WriteFileRequest& request_;
  const bool allPagesFromShm_;
  const std::span<const iovec> data_;
  bool* const releaseShmPages_;
  const bool encrypt_;

  bool foundNoServer_ = false;
  const FsCall call_{
      .procedure = FileWriteMCProc,
      .name = "Write",
      .fid = request_.fid(),
      .isUpdate = true,
      .needsNewer = !CompressionType::Equal(request_.compressortype(), CompressionType::LZF),
      .foundNoServer = &foundNoServer_};
  WriteFileResponse response_;
  uint64_t asked_ = 0;  // when, as InodeTab::Now tells it
  SealedData sealed_;
  LocalOffer local_;
  bool isLocal_ = false;
  RdmaOffer rdma_;
  google::protobuf::RepeatedPtrField<WriteRequestBlockInfo> plainBlocks_;  // while sealed ones go
  bool isSpoilt_ = false;  // the bytes are not those of the checksums
  bool wasPartial_ = false;
  int toldErr_ = 0;  // what the log was told last
};

}  // namespace

Task<int> ops::DoWriteRPC(Op& op, Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                          std::span<const iovec> data, uint64_t offsetInPrimary,
                          bool* releaseShmPages, bool skipAttrUpdate, bool negatesNoServer) {
  if (releaseShmPages) *releaseShmPages = true;
  if (!request->has_creds()) {
    if (int err = op.AddCredentials(request->mutable_creds())) co_return err;
  }
  KivClient& client = op.client();
  client.CheckIfNewRpcsEnabled();
  request->set_needrespattrs(!skipAttrUpdate);
  request->set_checkpermsforowner(!client.isFuseClient_);
  PieceWriter writer(client, inode, request, allPagesFromShm, data, releaseShmPages);
  const int err = co_await writer.Write(op);
  inode.OutdateTieredTokens();
  if (err != 0) co_return writer.Judge(err, negatesNoServer);
  clientStats.load()->client.yormWriteSize += request->count();
  writer.TakeAttributes(client);

  const bool isInFile =
      inode.fattr(&KivClntFileAttr::dataInPrimaryFid) && offsetInPrimary < ClusterSize;
  if (isInFile || writer.response().islastfilelet()) co_return 0;
  if (!op.hasBlockingRules()) {
    if (g_isQuon || inode.fattr(&KivClntFileAttr::chunkSize) == 0) co_return 0;
    // The bytes have arrived, so a failure only leaves the time for later.
    const int failure = co_await inode.SetMtime(op);
    if (failure == 0) co_return 0;
  }
  client.idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETMTIME, op.asker());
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
