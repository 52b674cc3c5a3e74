// Reads ranges of files from the file servers.

#include <array>
#include <climits>
#include <cstring>
#include <random>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/data/data_try.h"
#include "fs/client/fileclient/cc/data/local_offer.h"
#include "fs/client/fileclient/cc/data/rdma_offer.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/compress/compress.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

constexpr int kMaxDecryptRetries = 3;

// Random, so that no file has these bytes where PieceReader looks for them.
using Mark = std::array<uint32_t, 2>;
const Mark& GetMark() {
  static const Mark mark = {std::random_device()(), std::random_device()()};
  return mark;
}

google::protobuf::ArenaOptions RoomForReply(size_t length) {
  google::protobuf::ArenaOptions options;
  options.start_block_size =
      768 + std::min<size_t>(length / BlockSize, 256) * (sizeof(ReadResponseBlockInfo) + 32);
  return options;
}

// The bytes of one piece, and the request that fetches them. What a server sent is trusted only as
// far as it fits the piece and its checksums.
class PieceReader {
 public:
  // The vectors are as long as the piece. Null: the file is not open; then the reply tells what it
  // is, and a name may say which file of the directory `fid`.
  PieceReader(KivClient& client, const Inode* inode, const Fid& fid, uint64_t offset,
              std::span<const iovec> buffers, const ReadOptions& options,
              const std::string& name = {})
      : inode_(inode),
        fid_(fid),
        options_(options),
        buffers_(buffers),
        length_(SizeOf(buffers)),
        inPage_(offset % BlockSize),
        encrypt_(client.securityEnabled_ && (!inode || inode->IsWireSecurityEnabled())),
        asksForEncryption_(inode && inode->encryptOnWire_) {
    if (name.empty()) {
      fid.Put(request_.mutable_fid());
    } else {
      fid.Put(request_.mutable_dirfid());
      request_.set_filepath(name);
    }
    if (!inode) request_.set_needrespattrs(true);
    request_.set_offset(offset);
    request_.set_count(length_);
    request_.set_clientid(ReadaheadClientId);
    request_.set_checkpermsforowner(true);
    request_.set_isnorecallforecvolume(true);
    if (options.vcdList) {
      request_.set_isoffloadread(true);
      request_.mutable_offloadreadcookie()->set_cookie(options.offloadCookie);
    }
    if (options.tieredAccessToken) {
      request_.set_tieredaccesstoken(*options.tieredAccessToken);
      request_.set_tieredtokenexpirytime(options.tieredTokenExpiryTime);
    }
  }

  // The fid holds bytes of another file, of whose wishes its server knows nothing.
  void ForOtherFile(bool encrypt) {
    request_.clear_needrespattrs();
    encrypt_ = encrypt_ && encrypt;
    asksForEncryption_ = true;
  }

  // ESTALE at once when the fid is no longer that of the chunk.
  Task<int> Read(Op& op) {
    if (int err = op.AddCredentials(request_.mutable_creds())) co_return err;
    const FsCall call{.procedure = FileReadMCProc,
                      .name = "Read",
                      .fid = fid_,
                      .forceSoftMount = options_.forceSoftMount,
                      .errIfDown = ENODEV};
    const auto send = [this](Op& sender, const FsTry& attempt) { return Try(sender, attempt); };
    const auto describe = [&] { return Describe(call); };
    for (int damaged = 0, undecrypted = 0;;) {
      if (int err = co_await RunFsCall(op, call, &send, &describe)) co_return std::abs(err);
      if (!IsPayloadPlain()) (void)co_await GoAside(op);
      const Outcome outcome = Place();
      if (outcome == Outcome::kGood) co_return TellOfBlocks();
      const bool again =
          outcome == Outcome::kDamaged ? ++damaged < 2 : ++undecrypted <= kMaxDecryptRetries;
      if (outcome == Outcome::kDamaged) {
        KTRACE(Client, Err,
               "***Read: File %s, CRC FAILURE pfid %s, %s off %lu len %zu, rdma base %lu",
               inode_ ? inode_->name().c_str() : request_.filepath().c_str(),
               (inode_ ? inode_->primaryFid_ : fid_).Text().c_str(), fid_.Text().c_str(),
               request_.offset(), length_, request_.rdmabaseaddr());
      } else if (!again) {
        KTRACE(Client, Err, "ReadRPC: Decrypt failed fid %s off %lu len %zu err %d",
               fid_.Text().c_str(), request_.offset(), length_, EIO);
      }
      if (!again) co_return EIO;
      request_.set_retryingoncrcfailure(true);
    }
  }

  size_t count() const { return count_; }
  bool isLocal() const { return isLocal_; }
  const ReadFileResponse& response() const { return response_; }

 private:
  enum class Outcome { kGood, kDamaged, kUndecrypted };

  std::string Describe(const FsCall& call) const {
    return DescribeFsCall(call) + " off " + std::to_string(request_.offset()) + " len " +
           std::to_string(length_);
  }

  // ---- Sending

  Task<FsReply> Try(Op& op, const FsTry& attempt) {
    (void)co_await op.RenewCredentials(request_.mutable_creds());
    Reset(attempt);
    isLocal_ = attempt.numTries == 0 && !request_.retryingoncrcfailure() && !options_.forceRemote &&
               local_.IsPossible(*attempt.binding) && BorrowPages(true, 0);
    const bool offersRdma = !isLocal_ && OfferRdma(op, attempt);
    std::shared_ptr<const RpcLoan> loan;
    RpcCallOptions options{.encryptProtobuf = encrypt_ && !isLocal_,
                           .loan = isLocal_ ? &loan : nullptr};
    if (!isLocal_) {
      if (encrypt_ && asksForEncryption_) request_.set_wiresecurityenabled(true);
      options.iovSetup = [](void* self, uint32_t length, bool hasRdmaPayload) {
        static_cast<PieceReader*>(self)->hasRdmaPayload_ = hasRdmaPayload;
        return static_cast<PieceReader*>(self)->BuffersFor(length);
      };
      options.iovSetupArg = this;
    }
    const int err = co_await SendTry(op, attempt, isLocal_, &request_, &response_, options);
    bool lost = false;
    if (loan) {
      shmem.Lend(SharedPages(), loan);
      lost = isDirect_;
      if (lost) *options_.buffersLost = true;
    }
    const int status = err == 0 ? response_.status() : 0;
    FsReply reply{err, status,
                  /*last=*/lost || (status == ESTALE && inode_) || status == kErrTieredVolume};
    local_.End(attempt.binding, isLocal_, response_.count(), &reply);
    if (offersRdma) {
      (void)co_await rdma_.End(op, attempt, &reply);
      if (err == 0 && status == 0) CountRdma(attempt.binding);
    }
    if (status == ESTALE && inode_ && !reply.isRepeated) {
      KTRACE(Client, Err,
             "ReadRPC: %s node %s, Got ESTALE, deleting fid %s from cache, for startOff %lu",
             inode_->name().c_str(), attempt.binding->GetPeerSockAddr().c_str(),
             fid_.Text().c_str(), request_.offset());
    }
    co_return reply;
  }

  void Reset(const FsTry& attempt) {
    request_.clear_shmsegid();
    request_.clear_shmindex();
    request_.clear_rdmabaseaddr();
    request_.clear_maxcompressortype();
    if (attempt.procedure == FileReadMCProc) request_.set_maxcompressortype(CompressionType::ZLIB);
    request_.set_numretries(attempt.numTries);
    response_.Clear();
    staged_ = {};
    arrived_ = 0;
    hasRdmaPayload_ = false;
  }

  // The page more is for what encryption adds.
  bool OfferRdma(Op& op, const FsTry& attempt) {
    if (request_.retryingoncrcfailure() || !rdma_.IsPossible(op.client(), attempt)) return false;
    if (inPage_ != 0 && inPage_ < sizeof(Mark)) return false;  // no room for it
    const bool isPlain = inode_ && !encrypt_ && !inode_->fattr(&KivClntFileAttr::canCompress);
    if (!BorrowPages(isPlain, 1)) return false;
    if (inPage_ != 0) memcpy(EndOfFirstBlock(), &GetMark(), sizeof(Mark));
    request_.set_rdmabaseaddr(rdma_.Make(*attempt.binding));
    clientStats.load()->client.yormRdmaReadReq++;
    return true;
  }

  void CountRdma(RpcBinding* server) const {
    clientStats.load()->client.yormRdmaReadResp++;
    clientStats.load()->client.yormRdmaReadSize += response_.count();
    if (hasRdmaPayload_) server->CountRdmaBytes(PayloadSize(), 0);
  }

  // For the server to write into: a page for each that the piece touches, and `more`. They are the
  // buffers themselves, if these may and can be.
  bool BorrowPages(bool mayBeDirect, int more) {
    isDirect_ = mayBeDirect && options_.buffersLost && inPage_ == 0 && shmem.IsPages(buffers_);
    if (!isDirect_) {
      pages_ = PageSet((inPage_ + length_ + BlockSize - 1) / BlockSize + more);
      if (!pages_.isShared()) return false;
    }
    for (const iovec& page : SharedPages()) {
      request_.add_shmindex(shmem.GetPageIndex(page.iov_base));
    }
    return true;
  }

  std::span<const iovec> SharedPages() const { return isDirect_ ? buffers_ : pages_.vecs(); }

  // For the bytes that follow the reply. Plain ones go where they belong.
  std::span<const iovec> BuffersFor(uint32_t length) {
    arrived_ = length;
    if (IsPayloadPlain()) return buffers_;
    // No more than the piece and what encryption adds; else the call fails for lack of room.
    const size_t size = std::min<size_t>(length, length_ + BlockSize);
    room_ = std::make_unique_for_overwrite<uint8_t[]>(size);
    staged_ = {room_.get(), size};
    stagedVec_ = {room_.get(), size};
    return {&stagedVec_, 1};
  }

  // ---- Receiving

  bool IsPayloadPlain() const {
    const auto& blocks = response_.blockinfo();
    return !response_.has_datakey() &&
           std::none_of(blocks.begin(), blocks.end(),
                        [](const auto& block) { return block.iscompressed(); });
  }

  size_t PayloadSize() const {
    if (response_.has_datakey()) return response_.encryptedlength();
    size_t size = 0;
    for (const ReadResponseBlockInfo& block : response_.blockinfo()) size += block.length();
    return size;
  }

  // A server may pack the blocks into the pages, or begin a page with each. The mark behind the
  // first block tells, for a packed second one lies over it. Checksums can't: many a page has that
  // of another. Should a last byte or two equal the mark, they fail, and TCP repeats the read.
  bool HasBlocksOnPages() const {
    return inPage_ != 0 && IsPayloadPlain() &&
           memcmp(EndOfFirstBlock(), &GetMark(), sizeof(Mark)) == 0;
  }
  std::byte* EndOfFirstBlock() const { return pages_[0] + BlockSize - inPage_; }

  // By RDMA comes what would have followed the reply. This puts it where that would have gone.
  bool TakeRdmaPayload() {
    const size_t size = PayloadSize();
    if (!request_.has_rdmabaseaddr() || arrived_ != 0 || size > SizeOf(SharedPages())) return false;
    const std::span<const iovec> to = BuffersFor(size);
    if (size > SizeOf(to)) return false;
    if (to.data() == SharedPages().data()) return true;
    IOVHandler pages, target;
    pages.Init(SharedPages(), SizeOf(SharedPages()));
    target.Init(to, size);
    size_t at = 0;
    const auto copy = [&](const void* piece, size_t n) {
      target.CopyIn(piece, n, at);
      at += n;
      return true;
    };
    const size_t first = HasBlocksOnPages() ? std::min(size, BlockSize - inPage_) : size;
    pages.ForEachPiece(0, first, copy);
    if (first < size) pages.ForEachPiece(BlockSize, size - first, copy);
    return true;
  }

  // What of the piece the next block holds, once it is expanded: blocks end where pages of the file
  // do.
  size_t SizeInFile(size_t done) const {
    return std::min<size_t>(BlockSize - (done == 0 ? inPage_ : 0), response_.count() - done);
  }

  // Whether the blocks make up the bytes that the reply promises, and those fit the piece.
  bool BlocksFit() const {
    if (response_.count() > length_) return false;
    size_t done = 0;
    for (const ReadResponseBlockInfo& block : response_.blockinfo()) {
      const size_t size = SizeInFile(done);
      if (size == 0 || block.length() > BlockSize) return false;
      if (isLocal_ && done == 0 && inPage_ + block.length() > BlockSize) return false;
      if (!block.iscompressed() && block.length() != size) return false;
      done += size;
    }
    return done == response_.count();
  }

  // Checks what came and puts it into the caller's buffers, unless it is there already.
  Outcome Place() {
    if (hasRdmaPayload_ && !TakeRdmaPayload()) return Outcome::kDamaged;
    // What never came is not to be told from bytes whose checksum is 0.
    const bool isPlain = !isLocal_ && staged_.empty();
    if (!BlocksFit() || (isPlain && arrived_ != response_.count())) return Outcome::kDamaged;
    if (response_.has_datakey() && !Decrypt()) return Outcome::kUndecrypted;
    IOVHandler target;
    target.Init(buffers_, length_);
    std::span<const uint8_t> staged = staged_;
    size_t done = 0;
    for (int i = 0; i < response_.blockinfo_size(); ++i) {
      const ReadResponseBlockInfo& block = response_.blockinfo(i);
      const size_t inPage = i == 0 ? inPage_ : 0;
      const size_t size = SizeInFile(done);
      const void* source = nullptr;
      if (isLocal_) {
        source = static_cast<std::byte*>(SharedPages()[i].iov_base) + inPage;
      } else if (!staged_.empty()) {
        if (staged.size() < block.length()) return Outcome::kDamaged;
        source = staged.data();
        staged = staged.subspan(block.length());
      }
      if (!HasItsChecksum(i, source, inPage, done, &target)) return Outcome::kDamaged;
      if (!Put(block, source, inPage, size, done, &target)) return Outcome::kDamaged;
      done += size;
    }
    count_ = done;
    return Outcome::kGood;
  }

  // These have the bytes of a block at `source`, or where they belong in `target` if it is null.
  bool HasItsChecksum(int index, const void* source, size_t inPage, size_t done,
                      IOVHandler* target) const {
    if (options_.skipCRCCheck && !hasRdmaPayload_) return true;
    const ReadResponseBlockInfo& block = response_.blockinfo(index);
    const uint32_t crc = source ? XorCrc32::Compute(source, block.length(), inPage)
                                : ChecksumOf(target, done, SizeInFile(done), inPage);
    if (crc == block.crc()) return true;
    KTRACE(Client, Err,
           "*** Read: CRC FAILURE on%s block %d, bad crc %x, expect %x eof(%d) len(%u) "
           "isRemote(%d)",
           block.iscompressed() ? " Compressed" : "", index, crc, block.crc(), response_.eof(),
           block.length(), !isLocal_);
    return false;
  }
  bool Put(const ReadResponseBlockInfo& block, const void* source, size_t inPage, size_t size,
           size_t done, IOVHandler* target) const {
    if (block.iscompressed() && !options_.vcdList) {
      return Expand(block, source, inPage, size, done, target);
    }
    if (block.length() > size) return false;
    if (source && !(isLocal_ && isDirect_)) target->CopyIn(source, block.length(), done);
    return true;
  }

  int TellOfBlocks() const {
    if (options_.postAttrLBlocks) *options_.postAttrLBlocks = response_.lblocks();
    if (!options_.vcdList) return 0;
    int& count = *options_.numVcdsIds;
    if (response_.vcdlist_size() > options_.maxVcds - count) return EOVERFLOW;
    for (const VcdAttr& vcd : response_.vcdlist()) options_.vcdList[count++] = vcd;
    return 0;
  }

  // Whole blocks are compressed, also one of which the piece has only a part.
  static bool Expand(const ReadResponseBlockInfo& block, const void* source, size_t inPage,
                     size_t size, size_t done, IOVHandler* target) {
    const iovec compressed{const_cast<void*>(source), block.length()};
    const uint32_t type =
        block.has_compressortype() ? block.compressortype() : uint32_t{CompressionType::LZF};
    uint8_t page[BlockSize];
    const int end = inPage + size;
    if (Compressor::Decompress(type, {&compressed, 1}, page, end) != end) return false;
    target->CopyIn(page + inPage, size, done);
    return true;
  }

  bool Decrypt() {
    const std::string& key = response_.datakey().key();
    // In place, behind the IV.
    const std::span<uint8_t> clear = staged_.subspan(std::min<size_t>(16, staged_.size()));
    int size = 0;
    if (int err =
            Security::Decrypt({reinterpret_cast<const uint8_t*>(key.data()), key.size()},
                              staged_.data(), staged_.size(), clear.data(), clear.size(), &size)) {
      KTRACE(Client, Err, "ReadRPC: fid %s off %lu len %zu Decrypt err %d keySize %zu",
             fid_.Text().c_str(), request_.offset(), length_, err, key.size());
      return false;
    }
    staged_ = clear.first(size);
    return true;
  }

  const Inode* const inode_;
  const Fid fid_;
  const ReadOptions& options_;
  const std::span<const iovec> buffers_;
  const size_t length_;
  const size_t inPage_;  // of the first byte in its page of the file
  bool encrypt_;
  bool asksForEncryption_;  // else the server decides, by the file

  ReadFileRequest request_;
  // One piece of memory for the reply: its blocks are many, and another thread makes them.
  google::protobuf::Arena arena_{RoomForReply(length_)};
  ReadFileResponse& response_ = *google::protobuf::Arena::CreateMessage<ReadFileResponse>(&arena_);
  LocalOffer local_;
  bool isLocal_ = false;
  RdmaOffer rdma_;
  bool hasRdmaPayload_ = false;
  bool isDirect_ = false;            // a local server, or one by RDMA, wrote into the buffers
  PageSet pages_;                    // or else into these
  size_t arrived_ = 0;               // bytes behind the reply
  std::span<uint8_t> staged_;        // what came compressed or encrypted
  std::unique_ptr<uint8_t[]> room_;  // holds it
  iovec stagedVec_;
  size_t count_ = 0;
};

void Zero(std::span<const iovec> buffers) {
  for (const iovec& buffer : buffers) memset(buffer.iov_base, 0, buffer.iov_len);
}

// Clears the outputs. Gives the number of bytes wanted, or a negative error.
int BeginRead(KivClient& client, std::span<const iovec> buffers, bool* eof,
              const ReadOptions& options) {
  *eof = false;
  if (options.localBytes) *options.localBytes = 0;
  if (options.numVcdsIds) *options.numVcdsIds = 0;
  const uint64_t wanted = SizeOf(buffers);
  if (wanted > INT_MAX || (options.vcdList && !options.numVcdsIds)) return -EINVAL;
  if (wanted != 0) client.CheckIfNewRpcsEnabled();
  return static_cast<int>(wanted);
}

// The object store reads an object only once it has synced it, and waits for no writes.
bool IsObject(const Inode& inode) {
  return g_isQuon && inode.fattr(&KivClntFileAttr::filesubType) == FSTRegS3Object;
}

// Data that has moved to a tier ends the read with kErrTieredVolume. For a caller who goes on there
// that is no failure, and `beforeTier` is set to the bytes that were read.
Task<int> ReadChunks(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                     bool* eof, ReadOptions options, uint64_t* beforeTier) {
  KivClient& client = op.client();
  const int begun = BeginRead(client, buffers, eof, options);
  if (begun <= 0) co_return begun;
  const uint64_t wanted = begun;

  uint64_t length = wanted;
  if (!client.isFuseClient_ && !options.tieredAccessToken) {
    const uint64_t fileSize = inode.fileSize();
    length = startOff < fileSize ? std::min(length, fileSize - startOff) : 0;
  }
  Inode::Layout layout = inode.layout();
  if (options.tieredAccessToken) layout.chunkSize = 0;

  const bool isWholeFile = !options.readFromFid && !options.vcdList && !options.tieredAccessToken;
  uint64_t sureEnd = 0;  // up to there the file goes on, also where a chunk's server has no more

  IOVHandler whole;
  whole.Init(buffers, wanted);
  std::vector<iovec> vecs(buffers.size());
  uint64_t done = 0;
  for (bool wasStale = false; done < length;) {
    const uint64_t at = startOff + done;
    const ChunkPiece piece =
        NextPiece(layout.chunkSize, layout.dataInPrimaryFid, at, length - done);
    int used = 0;
    if (int err = whole.Map(done, piece.length, vecs, &used)) co_return -err;
    const std::span<const iovec> part = std::span(vecs).first(used);

    Fid fid = inode.primaryFid_;
    bool pastEnd = false;
    int err = 0;
    if (!options.readFromFid) {
      err = co_await client.fidmap_->GetFidForOffset(op, inode, at, false, &fid, options.hint,
                                                     &pastEnd);
    }
    if (err != 0) {
      KTRACE(Client, Err, "Read: Failed for file %s, fid %s off %lu len %lu, error %d",
             inode.name().c_str(), inode.primaryFid_.Text().c_str(), at, piece.length, err);
      co_return -std::abs(err);
    }
    if (pastEnd) break;
    if (fid.cid == 0) {
      // No server tells where the file ends, to a daemon that has asked for more than there is.
      const uint64_t left = std::max(inode.fileSize(), at) - at;
      Zero(part);
      done += std::min(piece.length, left);
      if (left < piece.length) break;
      continue;
    }
    PieceReader reader(client, &inode, fid, piece.offset, part, options);
    err = co_await reader.Read(op);
    if (err == ESTALE && !wasStale) {  // the chunk may have moved to another fid
      client.fidmap_->ClearEntryForOffset(inode, at);
      if (options.hint) *options.hint = {};
      wasStale = true;
      continue;
    }
    if (err == kErrTieredVolume && reader.response().volid() != 0) {
      client.cidCache_->SetVolIdForCid(fid.cid, reader.response().volid());
    }
    if (err == kErrTieredVolume && beforeTier) {
      *beforeTier = done;
      co_return -err;
    }
    if (options.buffersLost && *options.buffersLost) co_return -err;  // who asked repeats it
    if (err != 0) {
      KTRACE(Client, Err, "Read failed for file %s, error %s(%d), off %lu len %lu for fid %s",
             inode.name().c_str(), STRERROR(err), err, piece.offset, piece.length,
             fid.Text().c_str());
      co_return -err;
    }
    wasStale = false;
    if (options.localBytes && reader.isLocal()) *options.localBytes += reader.count();
    done += reader.count();
    if (reader.count() == piece.length) continue;
    const uint64_t from = startOff + done;
    if (from >= sureEnd) {
      if (!isWholeFile) break;
      err = co_await ops::FindSureEnd(op, inode, from, startOff + length - 1, &sureEnd);
      if (err != 0) co_return -err;
      if (from >= sureEnd) break;
      continue;
    }
    const uint64_t hole = std::min(piece.length - reader.count(), sureEnd - from);
    if (int err = whole.Map(done, hole, vecs, &used)) co_return -err;
    Zero(std::span(vecs).first(used));
    done += hole;
    if (reader.count() + hole < piece.length) break;
  }
  *eof = done < wanted;
  clientStats.load()->client.yormReadSize += done;
  co_return static_cast<int>(done);
}

// An offload, or a read of the tier's own files, wants what the file servers have.
bool MayReadTier(const ReadOptions& options) {
  return !options.vcdList && !options.tieredAccessToken;
}

}  // namespace

Task<int> ops::FileRead(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                        bool* eof, ReadOptions options) {
  if (!options.vcdList && !buffers.empty()) (void)co_await CheckAndUpdateAtime(op, inode);
  if (!MayReadTier(options))
    co_return co_await FrontEndRead(op, inode, startOff, buffers, eof, options);
  uint64_t done = 0;
  if (inode.isOffloaded_) {
    if (const int begun = BeginRead(op.client(), buffers, eof, options); begun <= 0)
      co_return begun;
  } else {
    const int got = co_await ReadChunks(op, inode, startOff, buffers, eof, options, &done);
    if (got != -kErrTieredVolume) co_return got;
  }
  co_return co_await Tiering::ReadTiered(op, inode, startOff, buffers, done, eof, options);
}

Task<int> ops::FrontEndRead(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                            bool* eof, ReadOptions options) {
  return ReadChunks(op, inode, startOff, buffers, eof, options, nullptr);
}

Task<int> ops::FindSureEnd(Op& op, Inode& inode, uint64_t from, uint64_t last, uint64_t* sureEnd) {
  const uint64_t known = inode.fileSize();
  if (from >= known || IsObject(inode)) co_return 0;
  uint64_t version;
  (void)co_await inode.CheckIfReadOverlapsWrite(op, from, last, &version);
  KivClntFileAttr now;
  const GetAttrOptions fromServer{.skipCacheRead = true};
  if (int err = co_await GetAttr(op, inode.primaryFid_, &now, fromServer)) co_return err;
  *sureEnd = std::min<uint64_t>(known, now.fileSize);
  co_return 0;
}

Task<int> ops::ReadFid(Op& op, FidRead read, std::span<const iovec> buffers) {
  PieceReader reader(op.client(), read.inode, read.fid, read.offset, buffers, read.options);
  if (!read.inode) reader.ForOtherFile(read.encrypt);
  if (int err = co_await reader.Read(op)) co_return -err;
  if (read.eof) *read.eof = reader.response().eof();
  if (read.options.localBytes && reader.isLocal()) *read.options.localBytes += reader.count();
  co_return static_cast<int>(reader.count());
}

Task<int> ops::FrontEndRead(Op& op, Fid fid, std::string name, uint64_t startOff,
                            std::span<const iovec> buffers, bool* eof, InodeRef* file,
                            ReadOptions options) {
  KivClient& client = op.client();
  const int begun = BeginRead(client, buffers, eof, options);
  if (begun <= 0) co_return begun;
  const uint64_t wanted = begun;
  const uint64_t asked = client.itab_->Now();
  PieceReader reader(client, nullptr, fid, startOff, buffers, options, name);
  int err = co_await reader.Read(op);
  if (err == kErrTieredVolume && MayReadTier(options)) {
    InodeRef opened;
    if (name.empty()) {
      err = co_await Open(op, fid, &opened);
    } else {
      err = co_await Open(op, name, &opened, /*failIfNotRegular=*/true, nullptr, &fid);
    }
    if (err == 0) {
      if (file) *file = opened;
      co_return co_await Tiering::ReadTiered(op, *opened, startOff, buffers, 0, eof, options);
    }
  }
  if (err != 0) {
    KTRACE(Client, Err, "Read failed for file %s, error %s(%d), off %lu len %lu for fid %s",
           name.c_str(), STRERROR(err), err, startOff, wanted, fid.Text().c_str());
    co_return -err;
  }
  const uint64_t done = reader.count();
  const uint64_t localBytes = reader.isLocal() ? done : 0;
  const ReadFileResponse& found = reader.response();
  int more = 0;
  *eof = done < wanted;
  clientStats.load()->client.yormReadSize += done;
  if (file && found.has_attr() && found.has_child()) {
    *file = client.itab_->CreateOrUpdate(name.empty() ? fid : Fid(found.child()),
                                         {found.attr(), asked}, InodeTab::Update::kTouch);
    if (int err = co_await RenewIfOutdated(op, file)) co_return -err;
    // The fid of a file holds no more than its beginning, as a rule.
    if (done < wanted && startOff + done < (*file)->fileSize()) {
      IOVHandler whole;
      whole.Init(buffers, wanted);
      std::vector<iovec> rest(buffers.size());
      int used = 0;
      if (int err = whole.Map(done, wanted - done, rest, &used)) co_return -err;
      more =
          co_await FileRead(op, **file, startOff + done, std::span(rest).first(used), eof, options);
    }
  }
  if (options.localBytes) *options.localBytes += localBytes;
  co_return more < 0 ? more : static_cast<int>(done) + more;
}

int FileData::ReadRPC(Inode& inode, uint64_t startOff, std::span<const iovec> buffers, bool* eof,
                      const ReadOptions& options) {
  Op op(client());
  return SyncWrapper::Count(op, inode.primaryFid_,
                            ops::FileRead(op, inode, startOff, buffers, eof, options));
}

int FileData::ReadRPC(const Fid& fid, const std::string& name, uint64_t startOff,
                      std::span<const iovec> buffers, bool* eof, InodeRef* file,
                      const ReadOptions& options) {
  Op op(client());
  return SyncWrapper::Count(
      op, fid, ops::FrontEndRead(op, fid, name, startOff, buffers, eof, file, options));
}

}  // namespace kivo::fs
