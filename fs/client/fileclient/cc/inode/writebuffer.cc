#include "fs/client/fileclient/cc/inode/writebuffer.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstdlib>
#include <span>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/step_threads.h"
#include "fs/client/fileclient/cc/base/work_areas.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/compress/compress.h"
#include "fs/common/errors.h"
#include "fs/common/memory/iov.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

constexpr int kBlockSize = BlockSize;
constexpr int kClusterSize = ClusterSize;
constexpr int kStagingPages = 16;          // two clusters, which a buffer never exceeds
constexpr int kFewPages = 2;               // will do for many a file
constexpr uint32_t kMaxCount = 512 << 10;  // file bytes, of which compression leaves less
// The vectors of a buffer that takes another cluster, and what the writer's own may add to them.
constexpr int kMaxIovBefore = 48;
constexpr int kMaxDirectIov = KivClntWriteBuffer::MaxSendIov - kMaxIovBefore;

uint32_t CompressorFor(const Inode& inode, const WriteOptions& options) {
  if (options.useInCompressType) return options.compressorType;
  const uint8_t type = inode.fattr(&KivClntFileAttr::compressorType);
  const bool isKnown = type >= CompressionType::LZF && type <= CompressionType::MaxVal;
  return isKnown && inode.client().useMCProc_ ? type : DefaultCompressionType;
}

int ClusterLenToAdd(const ChunkWrite& write) {
  return std::min<int>(kClusterSize - write.clusterOff % ClusterSize, write.lenLeft);
}

int PagesOf(int bytes) { return (bytes + kBlockSize - 1) / kBlockSize; }

// Whether the next bytes can be sent from where the writer has them. A server on this host may read
// shared memory long after it seemed to have failed, when the writer has other bytes there.
bool CanBorrow(const ChunkWrite& write, int length) {
  int pieces = 0;
  return write.data->ForEachPiece(write.dataStart, length, [&](void* bytes, size_t size) {
    uint32_t offset;
    return ++pieces < kMaxDirectIov && !shmem.Locate(bytes, size, &offset);
  });
}

// One piece of memory holds a request: its blocks are many, and another thread frees them.
google::protobuf::ArenaOptions RoomForRequest() {
  google::protobuf::ArenaOptions options;
  options.start_block_size = 4096;
  return options;
}

}  // namespace

void ChunkWrite::Advance(int length) {
  offsetInPrimary += length;
  clusterOff += length;
  dataStart += length;
  lenLeft -= length;
}

KivClntWriteBuffer::KivClntWriteBuffer(InodeRef inode, const ChunkWrite& write,
                                       const WriteOptions& options, const Op& writer)
    : inode_(std::move(inode)),
      offsetInPrimary_(write.offsetInPrimary),
      arena_(std::make_unique<google::protobuf::Arena>(RoomForRequest())),
      writeReq_(google::protobuf::Arena::CreateMessage<WriteFileRequest>(arena_.get())),
      writer_(writer.asker()),
      asIfWaiting_(writer.hasBlockingRules()) {
  write.filelet.Put(writeReq_->mutable_fid());
  writeReq_->set_offset(write.clusterOff);
  writeReq_->set_count(0);
  writeReq_->set_compressortype(CompressorFor(*inode_, options));
}

KivClntWriteBuffer::~KivClntWriteBuffer() { FreeKivClientWriteWA(flushWA_); }

CredentialsMsg* KivClntWriteBuffer::creds() { return writeReq_->mutable_creds(); }

uint32_t KivClntWriteBuffer::writer() const { return writeReq_->creds().uid(); }

uint64_t KivClntWriteBuffer::endPos() const { return offsetInPrimary_ + writeReq_->count() - 1; }

bool KivClntWriteBuffer::FlushRequired(const ChunkWrite& write) const {
  const uint64_t end = writeReq_->offset() + writeReq_->count();
  if (Fid(writeReq_->fid()) != write.filelet || end != write.clusterOff) return true;

  // The server has to read a block that comes in two parts. So a buffer waits for the rest of its
  // last one.
  const KivClientInitParams& settings = ClientSettings();
  const int begun = std::min<uint64_t>(end % BlockSize, writeReq_->count());
  if (begun > 0 && (settings.flushUnaligned || !settings.aggregateWrites)) return true;
  return wirelen_ - begun > kClusterSize || ctotal_ - begun > kClusterSize ||
         nsendiov_ > kMaxIovBefore || writeReq_->count() + ClusterLenToAdd(write) > kMaxCount;
}

bool KivClntWriteBuffer::AddClusters(ChunkWrite* write, const WriteOptions& options, bool direct) {
  if (options.refusals) {
    openFiles_.insert(*options.refusals);  // copied only the first time
  } else {
    openFiles_.insert(nullptr);
  }
  do {
    AddCluster(write, options, direct);
    if (FlushRequired(*write)) return true;
  } while (write->lenLeft > 0);
  return !ClientSettings().aggregateWrites;
}

// Takes bytes up to the end of their cluster. Whole blocks are compressed if they may be, all of
// them or none; but never those of a chunk's first cluster.
void KivClntWriteBuffer::AddCluster(ChunkWrite* write, const WriteOptions& options, bool direct) {
  const bool canCompress = options.useInCompressType ? options.canCompress
                                                     : inode_->fattr(&KivClntFileAttr::canCompress);
  const int length = ClusterLenToAdd(*write);
  direct = direct && !canCompress && CanBorrow(*write, length);
  if (!direct) {
    const int pages = PagesOf(ctotal_) + PagesOf(write->clusterOff % BlockSize + length);
    pages_.Grow(pages <= kFewPages ? kFewPages : kStagingPages);
  }

  const int head = std::min<int>(length, -write->clusterOff % BlockSize);
  const int whole = (length - head) / kBlockSize * kBlockSize;
  const bool failed = options.useInCompressType && options.markCompressFailed;
  AddRaw(write, head, direct, failed);
  const bool compress = whole > 0 && canCompress && !failed && write->clusterOff >= ClusterSize;
  if (!compress || !AddCompressed(write, whole)) {
    AddRaw(write, whole, direct, failed || compress);
  }
  // The next buffer begins with a whole block if this one is full.
  if (wirelen_ <= kClusterSize) AddRaw(write, length - head - whole, direct, failed);
}

// Takes bytes as they are. A block lies at the start of a page, and grows there with each write
// until it is whole.
void KivClntWriteBuffer::AddRaw(ChunkWrite* write, int length, bool direct, bool compressFailed) {
  while (length > 0) {
    const int inBlock = write->clusterOff % BlockSize;
    const int size = std::min(length, kBlockSize - inBlock);
    WriteRequestBlockInfo* block;
    if (inBlock == 0 || writeReq_->blockinfo_size() == 0) {
      ctotal_ = PagesOf(ctotal_) * kBlockSize;
      block = writeReq_->add_blockinfo();
      block->set_iscompressed(false);
    } else {
      block = writeReq_->mutable_blockinfo(writeReq_->blockinfo_size() - 1);
    }
    if (compressFailed) block->set_compressfailed(true);

    int position = inBlock;
    const auto add = [&](void* bytes, size_t n) {
      block->set_crc(block->crc() ^ XorCrc32::Compute(bytes, n, position));
      AddToWire(block, bytes, n);
      position += n;
      return true;
    };
    if (direct) {
      write->data->ForEachPiece(write->dataStart, size, add);
    } else {
      std::byte* const place = pages_[ctotal_ / kBlockSize] + ctotal_ % kBlockSize;
      write->data->CopyOut(place, size, write->dataStart);
      add(place, size);
      ctotal_ += size;
    }
    writeReq_->set_count(writeReq_->count() + size);
    write->Advance(size);
    length -= size;
  }
}

// Takes whole blocks, packed one after the other. False, with nothing taken, when one of them does
// not shrink.
bool KivClntWriteBuffer::AddCompressed(ChunkWrite* write, int length) {
  const int blocks = writeReq_->blockinfo_size();
  const int total = ctotal_, wirelen = wirelen_, vectors = nsendiov_;
  const iovec last = vectors > 0 ? sendIOV_[vectors - 1] : iovec{};

  for (int done = 0; done < length; done += kBlockSize) {
    std::array<std::byte, BlockSize> gathered;
    const void* input = gathered.data();
    const auto useInPlace = [&](const void* bytes, size_t n) {
      if (n == BlockSize) input = bytes;
      return false;
    };
    write->data->ForEachPiece(write->dataStart + done, BlockSize, useInPlace);
    if (input == gathered.data()) {
      write->data->CopyOut(gathered.data(), BlockSize, write->dataStart + done);
    }

    std::array<iovec, 2> room{};  // the rest of a page and the next one
    const int page = ctotal_ / kBlockSize, inPage = ctotal_ % kBlockSize;
    if (page < pages_.size()) room[0] = {pages_[page] + inPage, BlockSize - inPage};
    if (page + 1 < pages_.size()) room[1] = {pages_[page + 1], BlockSize};
    uint16_t size;
    uint32_t crc;
    if (Compressor::Compress(writeReq_->compressortype(), input, BlockSize, room, &size, &crc) !=
        0) {
      while (writeReq_->blockinfo_size() > blocks) writeReq_->mutable_blockinfo()->RemoveLast();
      ctotal_ = total;
      wirelen_ = wirelen;
      nsendiov_ = vectors;
      if (vectors > 0) sendIOV_[vectors - 1] = last;
      return false;
    }
    WriteRequestBlockInfo* block = writeReq_->add_blockinfo();
    block->set_iscompressed(true);
    block->set_crc(crc);
    ctotal_ += size;
    for (const iovec& piece : room) {
      const size_t n = std::min<size_t>(size, piece.iov_len);
      if (n > 0) AddToWire(block, piece.iov_base, n);
      size -= n;
    }
  }
  writeReq_->set_count(writeReq_->count() + length);
  write->Advance(length);
  return true;
}

// Sends those bytes behind what there is, as a further part of the last block.
void KivClntWriteBuffer::AddToWire(WriteRequestBlockInfo* block, void* bytes, size_t size) {
  const auto endOf = [](const iovec& vec) {
    return static_cast<char*>(vec.iov_base) + vec.iov_len;
  };
  if (nsendiov_ > 0 && endOf(sendIOV_[nsendiov_ - 1]) == bytes) {
    sendIOV_[nsendiov_ - 1].iov_len += size;
  } else {
    assert(nsendiov_ < MaxSendIov);
    sendIOV_[nsendiov_++] = {bytes, size};
  }
  wirelen_ += size;
  block->set_length(block->length() + size);

  uint32_t offset;
  if (!shmem.Locate(bytes, size, &offset)) {
    allPagesFromShm_ = false;
    return;
  }
  if (const int pieces = block->shmiov_size(); pieces > 0) {
    ShmIovec* piece = block->mutable_shmiov(pieces - 1);
    if (piece->base() + piece->len() == offset) {
      piece->set_len(piece->len() + size);
      return;
    }
  }
  ShmIovec* piece = block->add_shmiov();
  piece->set_base(offset);
  piece->set_len(size);
}

void KivClntWriteBuffer::Seal(uint64_t ticket) {
  ticket_ = ticket;
  pages_.Trim(ctotal_ / kBlockSize + 1);
}

int KivClntWriteBuffer::FlushWrite() {
  Op op(inode_->client());
  return op.Wait(Flush(op));
}

void KivClntWriteBuffer::FlushWriteAsync(CallbackFunc cb, void* cbarg) {
  flushed_ = {cb, cbarg};
  if (inode_->TakeTurn(this)) BeginFlush(/*postFirst=*/false);
}

void KivClntWriteBuffer::BeginFlush(bool postFirst) {
  // Encryption takes longer than all the rest, so several threads do it side by side.
  const auto start = [](void* buffer, int) {
    static_cast<KivClntWriteBuffer*>(buffer)->StartFlush(/*postFirst=*/false);
  };
  const bool encrypts = inode_->client().securityEnabled_ && inode_->IsWireSecurityEnabled();
  if (encrypts && RunCalculation({start, this})) return;
  StartFlush(postFirst || encrypts);
}

void KivClntWriteBuffer::StartFlush(bool postFirst) {
  flushWA_ = AllocKivClientWriteWA();
  flushWA_->Enter(inode_->client(), writer_);
  flushWA_->Start(QueueOf(inode_->primaryFid_), Flush(*flushWA_), flushed_.func, flushed_.arg,
                  {.postFirst = postFirst, .asIfWaiting = asIfWaiting_});
}

Task<int> KivClntWriteBuffer::Flush(Op& op) {
  const Op::ActingAs asWriter(op, writer_);
  int err = inode_->wbufErr();  // what was written before is lost: so is this
  for (const auto& refusals : openFiles_) {
    if (err == 0 && refusals) err = refusals->Of(writer());
  }
  if (err == 0) err = co_await Send(op);
  if (err != 0) {
    KTRACE(Client, Err, "FlushWrite failed: File %s, error: %s(%d), pfid %s, off %llu, fid %s",
           inode_->name().c_str(), STRERROR(err), err, inode_->primaryFid_.Text().c_str(),
           static_cast<unsigned long long>(offsetInPrimary_), Fid(writeReq_->fid()).Text().c_str());
    inode_->KeepError(*this, err);
  } else {
    inode_->set_filesize(endPos() + 1);
  }
  pages_.Trim(0);
  if (flushWA_) inode_->PassTurn();
  inode_->MarkBufferClean(&inode_, ticket_);
  (void)co_await inode_.Release(op);
  op.client().itab_->BufferDone();
  co_return err;
}

Task<int> KivClntWriteBuffer::Send(Op& op) {
  Fidmap& fidmap = *op.client().fidmap_;
  const std::span<const iovec> data = std::span(sendIOV_).first(nsendiov_);
  int err = 0;
  for (bool isRetry = false; err == 0; isRetry = true) {
    err = co_await ops::DoWriteRPC(op, *inode_, writeReq_, allPagesFromShm_, data, offsetInPrimary_,
                                   /*releaseShmPages=*/nullptr);
    if (err != ESTALE || isRetry) break;

    // The chunk may lie elsewhere by now.
    fidmap.ClearEntryForOffset(*inode_, offsetInPrimary_);
    Fid fid;
    err = co_await fidmap.GetFidForOffset(op, *inode_, offsetInPrimary_, Fidmap::IsUpdate, &fid);
    if (err == 0) fid.Put(writeReq_->mutable_fid());
  }
  co_return std::abs(err);
}

}  // namespace kivo::fs
