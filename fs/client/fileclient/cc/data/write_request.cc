// Sends the bytes of write buffers to the file servers.
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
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
    if (!bytes_.empty()) return 0;
    key_ = server.GetSessionKey();
    if (key_.key().empty()) {
      if (int err = Security::GenerateRandomKey(&key_)) return err;
    }
    bytes_.resize(Security::GetEncryptedSize(SizeOf(data)));
    vec_ = {bytes_.data(), bytes_.size()};
    const std::string& key = key_.key();
    int size = 0;
    return Security::Encrypt({reinterpret_cast<const uint8_t*>(key.data()), key.size()}, data,
                             {&vec_, 1}, &size);
  }
  void Describe(WriteFileRequest* request) const {
    *request->mutable_datakey() = key_;
    request->set_encryptedlength(bytes_.size());
  }
  std::span<const iovec> data() const { return {&vec_, 1}; }

 private:
  Key key_;
  std::vector<uint8_t> bytes_;
  iovec vec_{};
};

// Whether the bytes still are those of which the request has the checksums.
bool VerifyCRCWriteReq(const WriteFileRequest& request, std::span<const iovec> data) {
  IOVHandler bytes;
  bytes.Init(data, SizeOf(data));
  size_t done = 0;
  uint64_t offset = request.offset();
  for (const WriteRequestBlockInfo& block : request.blockinfo()) {
    if (block.length() > SizeOf(data) - done) return false;
    uint32_t crc = 0;
    uint64_t inBlock = block.iscompressed() ? 0 : offset % BlockSize;
    bytes.ForEachPiece(done, block.length(), [&](const void* piece, size_t size) {
      crc ^= XorCrc32::Compute(piece, size, inBlock);
      inBlock += size;
      return true;
    });
    if (crc != block.crc()) return false;
    done += block.length();
    offset += block.iscompressed() ? BlockSize : block.length();
  }
  return true;
}

}  // namespace

int FileData::DoWriteRPC(Inode& inode, WriteFileRequest* request, bool allPagesFromShm,
                         std::span<const iovec> data, uint64_t offsetInPrimary,
                         bool* releaseShmPages) {
  client().CheckIfNewRpcsEnabled();
  request->set_needrespattrs(true);
  request->set_checkpermsforowner(!client().isFuseClient_);
  WriteFileResponse response;
  const FsCall call{
      .procedure = FileWriteMCProc,
      .name = "Write",
      .fid = request->fid(),
      .isUpdate = true,
      .needsNewer = !CompressionType::Equal(request->compressortype(), CompressionType::LZF)};
  const bool encrypt = client().securityEnabled_ && inode.IsWireSecurityEnabled();
  SealedData sealed;
  bool isSpoilt = false;
  const auto send = [&](const FsTry& attempt) {
    const bool isLocal =
        allPagesFromShm && configuredLocalIO && attempt.binding->IsPeerOnSameHost();
    request->set_isremote(!isLocal);
    if (isLocal) request->set_shmsegid(shmem.GetShmid());
    response.Clear();
    request->clear_datakey();
    request->clear_encryptedlength();
    RpcCallOptions options{.encryptProtobuf = encrypt && !isLocal};
    if (!isLocal) options.requestData = data;
    if (options.encryptProtobuf) {
      if (int err = sealed.Seal(*attempt.binding, data)) return FsReply{err, 0, /*last=*/true};
      sealed.Describe(request);
      options.requestData = sealed.data();
    }
    // As long as a server of this host may read the pages, nobody else gets them.
    const uint16_t procedure = attempt.procedure | (isLocal ? kRpcNeverTimesOut : 0);
    const int err = RpcThr::SendRequest(attempt.binding, FileServerProgramId, procedure, request,
                                        &response, options);
    if (isLocal && MayHaveArrived(err)) *releaseShmPages = false;
    const int status = err ? 0 : response.status();
    // The server may have got other bytes than those that were checked in here, or they are no
    // longer the same: then no other try helps.
    isSpoilt = status == kErrServerRetry && !VerifyCRCWriteReq(*request, data);
    return FsReply{err, status, /*last=*/isSpoilt};
  };
  Op op(client());
  const auto sendNow = [&](Op&, const FsTry& attempt) {
    return Task<FsReply>::Ready(send(attempt));
  };
  if (int err = op.Wait(RunFsCall(op, call, sendNow, [&] { return DescribeFsCall(call); }))) {
    if (!isSpoilt) return err;
    KTRACE(Client, Err, "write failed for file %s, because the crc is invalid on the data pages",
           inode.name().c_str());
    return EIO;
  }

  // The reply's size is not that of the whole file.
  AttrMsg* attr = response.mutable_postopattr();
  attr->clear_type();
  attr->clear_size();
  if (attr->has_mtime() && TimeFromMsg(attr->mtime()) < inode.fattr(&KivClntFileAttr::mtime)) {
    attr->clear_mtime();
  }
  inode.SetAttrsFromMsg(*attr, false);

  const bool isInFile =
      inode.fattr(&KivClntFileAttr::dataInPrimaryFid) && offsetInPrimary < ClusterSize;
  if (!isInFile && !response.islastfilelet()) {
    client().idleFlusherList_->EnqueueInodeDeferredOp(inode, InodeDeferredOpType::SETMTIME,
                                                      request->creds());
  }
  return 0;
}

}  // namespace kivo::fs
