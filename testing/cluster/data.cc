// What the file servers answer about the contents of files. The bytes travel with the call, or
// lie in the caller's shared-memory segment, which those on other hosts offer by RDMA.
#include <sys/shm.h>

#include "fs/common/compress/checksum.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/access.h"
#include "testing/cluster/expand.h"
#include "testing/cluster/in_arena.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/tier.h"
#include "testing/rdma_listener.h"
#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

// The callers' segments, attached when first named.
class Segments {
 public:
  // The bytes at `offset`, null when the segment does not hold them. It stays attached as long as
  // they are used.
  std::shared_ptr<char> At(int id, uint64_t offset, uint64_t size) {
    // Held while attaching too, so that two threads naming the same new segment attach it once.
    std::lock_guard lock(mutex_);
    auto found = segments_.find(id);
    if (found == segments_.end()) {
      // Done only when an unknown segment turns up, which spares the usual lookup a system call
      // for each entry.
      DropUnused();
      void* const place = shmat(id, nullptr, 0);
      // shmat reports failure as -1 cast to a pointer, not as null.
      if (place == reinterpret_cast<void*>(-1)) return nullptr;
      // The deleter detaches the segment when its last holder lets go, which also covers the early
      // return below.
      const std::shared_ptr<char> base(static_cast<char*>(place), shmdt);
      shmid_ds state;
      if (shmctl(id, IPC_STAT, &state) != 0) return nullptr;
      found = segments_.insert({id, {base, state.shm_segsz}}).first;
    }
    const auto& [base, length] = found->second;
    // Subtracting after the first test avoids an overflow that offset + size could have. In a
    // segment of 8192 bytes, 4096 bytes at 4096 fit, and at 4097 they don't.
    if (offset > length || size > length - offset) return nullptr;
    // Points into the segment but shares ownership of the whole attachment, so erasing the map
    // entry during a copy does not unmap the bytes.
    return {base, base.get() + offset};
  }

 private:
  // A segment that only we still hold belonged to a process that has ended.
  void DropUnused() {
    // The count of attachments includes our own, so 1 means that nobody else is left. An id that
    // can no longer be queried goes as well.
    std::erase_if(segments_, [](const auto& segment) {
      shmid_ds state;
      return shmctl(segment.first, IPC_STAT, &state) != 0 || state.shm_nattch <= 1;
    });
  }

  std::mutex mutex_;
  std::map<int, std::pair<std::shared_ptr<char>, uint64_t>> segments_;
};

// Never destroyed: the servers' threads run until the process has ended.
Segments& segments = *new Segments;

constexpr int kBadChecksum = 119;
constexpr uint64_t kInFile = 64 << 10;  // what the fid of a file holds beside its chunks'
constexpr uint64_t kMaxWrite = 16 << 20;
constexpr uint64_t kMaxChunks = 1 << 20;  // of one file
constexpr uint32_t kMaxStripelets = 1 << 10;

// Where in its file a chunk begins.
uint64_t ChunkStart(const Node& file, int64_t chunk) {
  // A negative chunk stands for the file's own fid, whose offsets count from the start of the
  // file.
  return chunk < 0 ? 0 : chunk * file.attr->chunksize();
}

uint64_t CountChunks(const Node& file) {
  const uint64_t size = file.attr->chunksize();
  if (file.attr->size() == 0) return 0;
  // Rounds up: with chunks of 100 bytes, a size of 100 gives 1 and 101 gives 2. A chunk size of 0
  // means that the file is not divided, so it counts as one.
  return size == 0 ? 1 : (file.attr->size() - 1) / size + 1;
}

// Behind the last page that was written to a chunk, or to the file's own part.
uint64_t DataEnd(const Node& file, int64_t chunk) {
  const uint64_t start = ChunkStart(file, chunk);
  const uint64_t length = chunk < 0 ? kInFile : file.attr->chunksize();
  // Finds the first page behind this part; the one before it is the last page written up to there.
  const auto next = file.attr->chunksize() == 0
                        ? file.pages.end()
                        : file.pages.lower_bound((start + length) / kPageSize);
  const uint64_t end = next == file.pages.begin() ? 0 : (std::prev(next)->first + 1) * kPageSize;
  // The page found may belong to an earlier part. With chunks of 8 pages and only page 3 written,
  // chunk 1 would end at page 4, before its own start, so its start at page 8 is the answer.
  return std::max(start, end);
}

// A file without a name is open to whoever knows its fid.
bool May(const StandInCluster& c, const CredentialsMsg& creds, const Node& file, uint32_t access) {
  return !c.habits.judgeData || file.attr->nlink() == 0 || Granted(file, creds, access) != 0;
}

// A daemon leaves it to the kernel whether an owner may write, and says so.
bool MayWrite(const StandInCluster& c, const WriteFileRequest& request, const Node& file) {
  // Only a field that is present and false lets the owner pass; leaving it out means the usual
  // check.
  const bool ownerPasses = request.has_checkpermsforowner() && !request.checkpermsforowner();
  return (ownerPasses && request.creds().uid() == file.attr->uid()) ||
         May(c, request.creds(), file, kWriteAccess);
}

bool IsLastChunk(const Node& file, int64_t chunk) {
  // The file's own part counts as chunk 0 here. Of three chunks only number 2 is the last, and an
  // empty file with its count of 0 passes too.
  return std::max<int64_t>(chunk, 0) + 1 >= static_cast<int64_t>(CountChunks(file));
}

// Moves what would follow the reply into the pages that the request names: without gaps, or each
// plain block to a page of its own.
int PushByRdma(StandInCluster& c, const ReadFileRequest& request, const ReadFileResponse& reply,
               Call& call) {
  // Taken out of the reply at once, so that the bytes don't also follow it over the connection.
  const std::string bytes = std::exchange(call.reply.data, {}).text();
  if (!call.rdma) return ESTALE;
  if (bytes.size() > request.shmindex_size() * kPageSize) return EINVAL;
  // Sealed bytes have no block borders left, and each block needs a page to go to, so either
  // condition forces the form without gaps.
  bool pageEachBlock = c.habits.pageEachBlock && !reply.has_datakey() &&
                       reply.blockinfo_size() <= request.shmindex_size();
  // A single compressed block switches the whole reply to the form without gaps.
  for (const auto& block : reply.blockinfo()) pageEachBlock &= !block.iscompressed();
  std::vector<RdmaLink::Range> pages;
  for (uint64_t at = 0; at < bytes.size(); at += pages.back().size) {
    const int page = pages.size();
    // If a block of 100 bytes precedes a full page, paged form puts the second block at the start
    // of page 1, while the other form continues at byte 100 of page 0. The checks above keep the
    // page number within both lists.
    const uint64_t size =
        pageEachBlock ? reply.blockinfo(page).length() : std::min(kPageSize, bytes.size() - at);
    pages.push_back(
        {request.rdmabaseaddr() + request.shmindex(page) * kPageSize, static_cast<uint32_t>(size)});
  }
  if (const int err = call.rdma->Write(pages, bytes)) return err;
  // Set only after the transfer has succeeded, and the traffic is counted only then.
  call.reply.header.hasRdmaPayload = true;
  c.traffic.byRdma += bytes.size();
  return 0;
}

// Fetches what would have followed the request.
int PullByRdma(StandInCluster& c, const WriteFileRequest& request, Call& call) {
  // Bytes sent along would be overwritten by the fetched ones, so a request may not have both.
  if (!request.isremote() || call.request.data.size() != 0) return EINVAL;
  if (!call.rdma) return ESTALE;
  std::vector<RdmaLink::Range> pieces;
  uint64_t size = 0;
  for (const auto& block : request.blockinfo()) {
    for (const auto& piece : block.shmiov()) {
      pieces.push_back({request.rdmabaseaddr() + piece.base(), piece.len()});
      size += piece.len();
    }
  }
  // Checked before the transfer, so that the lengths in a request can't make us fetch more than
  // the 16 MiB limit. Sealed bytes must also match their stated length.
  if (size > kMaxWrite || (request.has_datakey() && size != request.encryptedlength()))
    return EINVAL;
  std::string bytes;
  if (const int err = call.rdma->Read(pieces, &bytes)) return err;
  // From here on the write proceeds as if the bytes had come with the request.
  call.request.data = Payload(std::move(bytes));
  c.traffic.byRdma += size;
  return 0;
}

// Works in two stages: under the cluster's lock it finds the file and collects its pages, then
// without the lock it fills in checksums and copies or seals the bytes. Slow copying thus doesn't
// hold up other calls.
int Read(StandInCluster& c, const ReadFileRequest& request, ReadFileResponse& reply, Call& call) {
  // One page of zeros stands in for all holes. It is not freed, since server threads may use it
  // until the process ends.
  static const auto& zeros =
      *new std::shared_ptr<const char>(new char[kPageSize](), std::default_delete<const char[]>());
  // A slice of one page. The copied Page shares ownership of its bytes, which keeps them alive
  // once the lock is released.
  struct Block {
    Page page;
    uint32_t from;
    uint32_t size;
  };
  std::vector<Block> blocks;
  // The cap keeps a huge count from reserving memory in advance; the 2 allows for partial pages at
  // both ends.
  blocks.reserve(std::min<uint64_t>(request.count(), kMaxWrite) / kPageSize + 2);
  bool seals = request.wiresecurityenabled();
  if (request.retryingoncrcfailure()) ++c.traffic.checksumRetries;
  {
    std::lock_guard lock(c.mutex);
    Node* file;
    int64_t chunk = -1;
    // By name, the fid leads to the directory, and the file is then looked up in it; a missing
    // name leaves null, answered with ENOENT.
    const bool byName = request.has_dirfid();
    if (const int err =
            c.Reach(call, byName ? request.dirfid() : request.fid(), kReads, &file, &chunk)) {
      return err;
    }
    if (byName) file = c.tree.Child(*file, request.filepath());
    if (!file) return ENOENT;
    if (file->attr->type() == FTDirectory) return EISDIR;
    if (!May(c, request.creds(), *file, kReadAccess)) return EACCES;
    // A file's own wish for sealing counts only for a remote caller whose request carries a key. A
    // request that asks for sealing gets it regardless.
    seals |= request.isremote() && !call.request.key.empty() && file->attr->wiresecurityenabled();
    if (request.needrespattrs()) {
      *reply.mutable_attr() = *file->attr;
      file->fid.Put(reply.mutable_child());
    }
    // The request's offset counts from the start of the chunk; from here on positions count from
    // the start of the file, as the page numbers do.
    uint64_t at = ChunkStart(*file, chunk) + request.offset();
    uint64_t size = file->attr->size();
    // The file's own fid reaches only the first 64 KiB of a file with chunks. A read of 8 KiB at
    // 60 KiB therefore returns 4 KiB, even if the file is longer.
    if (chunk < 0 && file->attr->chunksize() != 0 && file->attr->datainprimaryfid()) {
      size = std::min(size, kInFile);
    }
    if (c.habits.endAtHoles) size = std::min(size, DataEnd(*file, chunk));
    // Keeps the end from falling before the start, which would make the count wrap around. With a
    // size of 100 and a start at 150, both are 150 and the count is 0.
    const uint64_t end = std::min(at + request.count(), std::max(at, size));
    if (const int err = c.tier().MayRead(*file, request, at, end)) {
      // Discards the attributes already filled in, so that a refusal doesn't carry them. Refusals
      // other than EACCES name the volume.
      reply.Clear();
      if (err != EACCES) reply.set_volid(c.containers.at(file->fid.cid).volume);
      return err;
    }
    reply.set_count(end - at);
    // Compares with the size of the whole file, so a read cut short at a hole or at 64 KiB does
    // not report the end.
    reply.set_eof(end == file->attr->size());
    reply.set_islastfilelet(IsLastChunk(*file, chunk));
    reply.set_lblocks(file->attr->lblocks());
    // The iterator moves only when its page is used; across a hole it waits at the next written
    // page.
    for (auto page = file->pages.lower_bound(at / kPageSize); at < end;) {
      const uint64_t number = at / kPageSize;
      const uint32_t from = at % kPageSize;
      // Cuts at page borders: one page's length read from byte 100 of a page gives that page less
      // 100 bytes, then 100 bytes of the next.
      const uint32_t size = std::min(kPageSize - from, end - at);
      if (page != file->pages.end() && page->first == number) {
        blocks.push_back({(page++)->second, from, size});
      } else {
        blocks.push_back({{.bytes = zeros}, from, size});
      }
      at += size;
    }
  }

  reply.set_isremote(request.isremote());
  for (size_t i = 0; i < blocks.size(); ++i) {
    const auto& [page, from, size] = blocks[i];
    ReadResponseBlockInfo* info = reply.add_blockinfo();
    // Compressed bytes can't be cut, so they go out only for a whole page and a compressor the
    // caller accepts. Compressor 1 is sent even to a caller that names 0.
    const bool packed = size == kPageSize && page.packed &&
                        page.compressor <= std::max<int>(1, request.maxcompressortype());
    std::shared_ptr<const char> bytes;
    if (packed) {
      info->set_length(page.packedSize);
      info->set_crc(page.packedCrc);
      info->set_iscompressed(true);
      info->set_compressortype(page.compressor);
      bytes = page.packed;
    } else {
      info->set_length(size);
      // A whole page has its checksum on record; for a part it is computed, with the part's place
      // in the page as the last argument.
      info->set_crc(size == kPageSize ? page.crc
                                      : XorCrc32::Compute(page.bytes.get() + from, size, from));
      bytes = {page.bytes, page.bytes.get() + from};
    }
    if (request.isremote()) {
      call.reply.data.Add(std::move(bytes), info->length());
      continue;
    }
    // A block without an index gets a number far beyond the segment, so that At returns null and
    // the read ends with EINVAL.
    const uint64_t index = static_cast<int>(i) < request.shmindex_size() ? request.shmindex(i) : ~0;
    const auto place = segments.At(request.shmsegid(), index * kPageSize, kPageSize);
    if (!place) return EINVAL;
    // The bytes keep their place within the page. At has vouched for the full page, so adding the
    // offset can't lead outside the segment.
    std::copy_n(bytes.get(), info->length(), place.get() + from);
  }
  // The block entries go on describing the unsealed bytes; only the encrypted length tells how
  // many travel. An empty read gets no key.
  if (seals && reply.count() > 0) {
    reply.mutable_datakey()->set_key(RandomBytes(kKeySize));
    call.reply.data = Payload(Seal(reply.datakey().key(), call.reply.data.text()));
    reply.set_encryptedlength(call.reply.data.size());
  }
  // Must follow the sealing, since it sends the bytes as they then are and looks for the key to
  // choose the layout.
  if (request.has_rdmabaseaddr()) return PushByRdma(c, request, reply, call);
  c.traffic.byTcp += call.reply.data.size();
  return 0;
}

// The bytes of a write in one piece: as they came, or gathered from the caller's segment.
int Gather(const WriteFileRequest& request, Payload sent, std::shared_ptr<const char>* bytes,
           uint64_t* size) {
  // Unsealing comes first, so that sizes and block borders refer to plain contents.
  if (request.has_datakey()) {
    std::string plain;
    if (!Unseal(request.datakey().key(), sent.text(), &plain)) return EINVAL;
    sent = Payload(plain);
  }
  *size = sent.size();
  if (request.isremote()) {
    // Relies on the payload being a single piece. An empty one leaves the pointer null.
    if (*size > 0) *bytes = sent.pieces()[0].bytes;
    return 0;
  }
  for (const auto& block : request.blockinfo()) *size += block.length();
  if (*size > kMaxWrite) return EINVAL;
  const std::shared_ptr<char[]> copy(new char[*size]);
  uint64_t at = 0;
  for (const auto& block : request.blockinfo()) {
    for (const auto& piece : block.shmiov()) {
      const auto place = segments.At(request.shmsegid(), piece.base(), piece.len());
      // The position does not exceed the size, so the subtraction can't wrap, and a piece too long
      // for the rest is refused before it is copied.
      if (!place || piece.len() > *size - at) return EINVAL;
      at += std::copy_n(place.get(), piece.len(), &copy[at]) - &copy[at];
    }
  }
  *bytes = {copy, copy.get()};
  // Pieces that add up to less than the blocks would leave part of the buffer unset, so they are
  // refused too.
  return at == *size ? 0 : EINVAL;
}

// Checks and unpacks all blocks before taking the lock, so a write with one bad block leaves the
// file untouched.
int Write(StandInCluster& c, const WriteFileRequest& request, WriteFileResponse& reply,
          Call& call) {
  c.traffic.byTcp += call.request.data.size();
  // The header and the request must agree on whether the bytes are to be fetched.
  if (request.has_rdmabaseaddr() != call.request.header.hasRdmaPayload) return EINVAL;
  if (request.has_rdmabaseaddr()) {
    if (const int err = PullByRdma(c, request, call)) return err;
  }
  std::shared_ptr<const char> bytes;
  uint64_t stored = 0;
  if (const int err = Gather(request, call.request.data, &bytes, &stored)) return err;

  // A piece ready to be stored; its offset still counts from the chunk, since the chunk isn't
  // known until the lock is held.
  struct Block {
    uint64_t offset;
    uint64_t size;
    Page page;
  };
  std::vector<Block> blocks;
  uint64_t offset = request.offset();
  uint64_t left = stored;
  for (const auto& info : request.blockinfo()) {
    const uint64_t from = info.iscompressed() ? 0 : offset % kPageSize;
    // A plain block may start inside a page but not run into the next one, because each is stored
    // into one page.
    if (info.length() > left || from + info.length() > kPageSize) return EINVAL;
    // A compressed block unpacks to a full page, so it has to start at a page border.
    if (info.iscompressed() && offset % kPageSize != 0) return EINVAL;
    // Covers the bytes as they came, so damage is found before they are expanded. For a compressed
    // block the position is 0.
    const uint32_t crc = XorCrc32::Compute(bytes.get(), info.length(), from);
    if (crc != info.crc()) return kBadChecksum;
    Block& block = blocks.emplace_back(Block{offset, info.length(), {.bytes = bytes, .crc = crc}});
    if (info.iscompressed()) {
      const std::shared_ptr<char[]> page(new char[kPageSize]);
      const std::string_view packed(bytes.get(), info.length());
      if (!Expand(request.compressortype(), packed, page.get())) return EINVAL;
      block.size = kPageSize;
      // Keeps both forms: plain bytes for partial reads, and the packed ones with their checksum
      // so that Read can pass them on unchanged.
      block.page = {.bytes = {page, page.get()},
                    .crc = XorCrc32::Compute(page.get(), kPageSize),
                    .packed = bytes,
                    .packedSize = info.length(),
                    .packedCrc = crc,
                    .compressor = static_cast<int>(request.compressortype())};
    }
    // The two counters differ for compressed blocks: 1000 packed bytes advance the offset by a
    // page but use up 1000 of what is left.
    offset += block.size;
    left -= info.length();
    // Steps forward while still owning the whole buffer, so the blocks share it without copying.
    bytes = {bytes, bytes.get() + info.length()};
  }
  // The blocks must use up the stored bytes exactly and, unpacked, cover exactly the count
  // requested.
  if (left != 0 || offset != request.offset() + request.count()) return EINVAL;

  std::lock_guard lock(c.mutex);
  // Asked before the fid is looked up, so a full cluster answers ENOSPC even for an unknown file.
  if (!c.HasRoom(request.count())) return ENOSPC;
  Node* file;
  int64_t chunk;
  if (const int err = c.Reach(call, request.fid(), kChanges, &file, &chunk)) return err;
  if (!MayWrite(c, request, *file)) return EACCES;
  for (Block& block : blocks) {
    PutBlock(file, ChunkStart(*file, chunk) + block.offset, block.size, std::move(block.page));
  }
  Stamp(file->attr->mutable_mtime());
  *file->attr->mutable_ctime() = file->attr->mtime();
  // The habit makes a compressed write report its packed size instead of the plain one.
  reply.set_count(c.habits.storedCounts ? stored : request.count());
  reply.set_islastfilelet(IsLastChunk(*file, chunk));
  if (request.needrespattrs()) *reply.mutable_postopattr() = *file->attr;
  return 0;
}

int Punch(StandInCluster& c, const PunchHoleRequest& request, PunchHoleResponse& reply,
          Call& call) {
  std::lock_guard lock(c.mutex);
  Node* file;
  int64_t chunk;
  if (const int err = c.Reach(call, request.fid(), kChanges, &file, &chunk)) return err;
  if (!May(c, request.creds(), *file, kWriteAccess)) return EACCES;
  const uint64_t start = ChunkStart(*file, chunk) + request.start();
  // A start behind the end of the file gives a length of 0 instead of one that wraps around.
  const uint64_t end = std::max(file->attr->size(), start);
  Punch(file, start, request.tillend() ? end - start : request.length());
  *reply.mutable_attr() = *file->attr;
  return 0;
}

// The chunks up to the end of the file; what was never written has no fid.
int GetFidMap(StandInCluster&, Node* file, const GetFidMapRequest& request,
              GetFidMapResponse& reply) {
  const uint64_t count = CountChunks(*file);
  const uint64_t end = std::min(count, request.chunkindex() + request.nchunks());
  for (uint64_t i = request.chunkindex(); i < end; ++i) {
    (i < file->chunks.size() ? file->chunks[i] : Fid()).Put(reply.add_fid());
  }
  reply.set_eof(end == count);
  return 0;
}

int AllocateFid(StandInCluster& c, Node* file, const AllocateFidRequest& request,
                AllocateFidResponse& reply) {
  if (request.chunkindex() > kMaxChunks) return EFBIG;
  if (!c.HasRoom(1)) return ENOSPC;
  const auto& cids = c.volumes[c.containers.at(file->fid.cid).volume].cids;
  // Spreads the chunks over the volume's containers except the first, which holds the root. With
  // four containers, chunks 0 to 3 go to 1, 2, 3 and 1, so a volume needs at least two.
  const Fid fid = c.tree.AllocateChunk(file, request.chunkindex(),
                                       cids[1 + request.chunkindex() % (cids.size() - 1)]);
  fid.Put(reply.mutable_fid());
  c.Describe(c.containers.at(fid.cid), reply.mutable_cinfo());
  return 0;
}

// Nothing is ever less than durable here.
int Sync(StandInCluster&, Node* file, const SyncFileRequest& request, SyncFileResponse& reply) {
  if (request.needrespattrs()) *reply.mutable_postopattr() = *file->attr;
  return 0;
}

// What one fid of a file with chunks tells: its own blocks, and a chunk its own size.
void TellOfPart(const Node& file, int64_t chunk, AttrMsg* attr) {
  *attr = *file.attr;
  if (file.chunks.empty() || attr->chunksize() == 0) return;
  const uint64_t inFile = attr->datainprimaryfid() ? kInFile : 0;
  const uint64_t start = ChunkStart(file, chunk);
  const uint64_t end = chunk < 0 ? inFile : start + attr->chunksize();
  // The first chunk leaves out what the file's own part already counts. With chunks of 1 MiB and
  // data in the file's fid, chunk 0 counts from 64 KiB to 1 MiB.
  const uint64_t from = chunk == 0 ? std::min(inFile, end) : start;
  attr->set_lblocks(std::distance(file.pages.lower_bound(from / kPageSize),
                                  file.pages.lower_bound(end / kPageSize)));
  attr->set_nblocks(attr->lblocks());
  // Of a file of 2.5 MiB with chunks of 1 MiB, chunk 0 tells 1 MiB, chunk 2 tells 0.5 MiB, and
  // chunk 3 tells 0.
  if (chunk >= 0) attr->set_size(std::clamp(attr->size(), start, end) - start);
}

int SyncAndConfirm(StandInCluster& c, const SyncFileAndConfirmRequest& request,
                   SyncFileAndConfirmResponse& reply, Call& call) {
  std::lock_guard lock(c.mutex);
  Node* file;
  int64_t chunk;
  if (const int err = c.Reach(call, request.fid(), kChanges, &file, &chunk)) return err;
  // The number of blocks is compared with the pages of the whole file, even when the fid is a
  // chunk's.
  if ((request.has_verifynumlogicalblocks() &&
       request.verifynumlogicalblocks() != file->pages.size()) ||
      (request.has_verifyparent() && Fid(request.verifyparent()) != Fid(file->attr->parent()))) {
    return EINVAL;
  }
  // Recorded only after the checks, so refused requests leave no trace in the list.
  file->synced.push_back(request.fid());
  if (chunk < 0 && request.confirmcreate()) file->confirmed = true;
  // Applied before the attributes are told, so that the reply shows the new values.
  if (request.has_sattr()) Apply(request.sattr(), file);
  if (request.needrespattrs()) TellOfPart(*file, chunk, reply.mutable_postopattr());
  return 0;
}

int ImportChunk(StandInCluster& c, Node* file, const AllocateFidRequest& request,
                AllocateFidResponse&) {
  Node* filelet = c.tree.Find(request.chunkfid());
  if (!filelet) return ENOENT;
  // A filelet becomes one chunk, so it may not hold more than the chunk size.
  if (filelet->attr->type() != FTFilelet || request.chunkindex() > kMaxChunks ||
      filelet->attr->size() > file->attr->chunksize()) {
    return EINVAL;
  }
  c.tree.ImportChunk(file, request.chunkindex(), filelet);
  return 0;
}

int RenameBucket(StandInCluster& c, Node* directory, const S3BucketRenameRequest& request,
                 S3BucketRenameResponse&) {
  // Both names are checked before the old one is unlinked, so a refusal changes nothing. Renaming
  // a bucket to its own name gives EEXIST.
  if (!c.tree.Child(*directory, request.oldbucketname())) return ENOENT;
  if (c.tree.Child(*directory, request.newbucketname())) return EEXIST;
  c.tree.Link(directory, request.newbucketname(),
              c.tree.Unlink(directory, request.oldbucketname()));
  return 0;
}

int Advise(StandInCluster&, Node*, const AdviseFileRequest&, AdviseFileResponse&) { return 0; }

// Makes a file without a name, which lives until it is deleted.
Node* CreateNameless(StandInCluster& c, const Fid& fid, const SetattrMsg& attributes,
                     FileSubType subtype) {
  const auto& volume = c.volumes[c.containers.at(fid.cid).volume];
  // The volume's root serves as the parent, but the file isn't linked there under a name. The fid
  // comes from the caller, who has allocated or received it.
  Node* file = c.tree.Create(*c.tree.Find(FileTree::Root(volume.cids[0])), FTRegular, fid);
  file->attr->set_subtype(subtype);
  Apply(attributes, file);
  return file;
}

int CreateDangling(StandInCluster& c, const CreateDanglingWithTimeoutRequest& request,
                   CreateDanglingWithTimeoutResponse& reply) {
  if (request.ftype() != FTRegular && request.ftype() != FTFilelet) return EINVAL;
  Node* file =
      CreateNameless(c, c.tree.Allocate(request.cid()), request.sattr(), request.fsubtype());
  // CreateNameless makes a regular file, so a filelet gets its type only now.
  file->attr->set_type(request.ftype());
  if (request.ftype() == FTFilelet) file->attr->set_datainprimaryfid(false);
  if (request.has_parent()) *file->attr->mutable_parent() = request.parent();
  reply.set_snapid(1 + c.snapshots.size());
  file->fid.Put(reply.mutable_child());
  if (request.needrespattrs()) *reply.mutable_postchildattr() = *file->attr;
  return 0;
}

int ConfirmDangling(StandInCluster&, Node* file, const CreateConfirmRequest&,
                    CreateConfirmResponse&) {
  file->confirmed = true;
  return 0;
}

int DeleteDangling(StandInCluster& c, Node* file, const DeleteDanglingRequest&,
                   DeleteDanglingResponse&) {
  c.tree.Remove(file);
  return 0;
}

int CreateStripelets(StandInCluster& c, const CreateStripeletRequest& request,
                     CreateStripeletResponse& reply) {
  *reply.mutable_stripeletfids() = request.stripeletfids();
  // Fresh fids are added behind those the caller named, and files are made for both: 2 named and 3
  // requested give 5. The limit applies only to the fresh ones.
  for (uint32_t i = 0; i < std::min(request.numstripelets(), kMaxStripelets); ++i) {
    c.tree.Allocate(request.cid()).Put(reply.add_stripeletfids());
  }
  for (const FidMsg& fid : reply.stripeletfids()) {
    CreateNameless(c, fid, request.sattr(), FSTRegStripelet);
  }
  return 0;
}

int DeleteStripelets(StandInCluster& c, const DeleteStripeletRequest& request,
                     DeleteStripeletResponse& reply, Call& call) {
  std::lock_guard lock(c.mutex);
  for (const StripeletInfo& stripelet : request.stripelets()) {
    Node* file;
    if (const int err = c.Reach(call, stripelet.fid(), kChanges, &file)) {
      // A failure doesn't stop the loop or change the status of 0. The caller learns of it from
      // the first error and from the fids missing in the reply.
      if (!reply.has_firstfailurestatus()) reply.set_firstfailurestatus(err);
      continue;
    }
    c.tree.Remove(file);
    *reply.add_stripeletfids() = stripelet.fid();
  }
  return 0;
}

}  // namespace

// The handlers given to ServeInArena and onCall lock the cluster's mutex themselves; those given
// to onNode and onContainer take no lock, though they change the same tree.
void ServeData(StandInCluster* c) {
  ServeInArena(c, FileReadProc, Read);
  ServeInArena(c, FileReadMCProc, Read);
  c->onCall(FileWriteProc, Write);
  c->onCall(FileWriteMCProc, Write);
  c->onCall(PunchHoleProc, Punch);
  c->onCall(DeleteStripeletProc, DeleteStripelets);
  c->onNode(GetFidMapProc, &GetFidMapRequest::primaryfid, kReads, GetFidMap);
  c->onNode(AllocateFidProc, &AllocateFidRequest::primaryfid, kChanges, AllocateFid);
  c->onNode(SyncFileProc, &SyncFileRequest::node, kChanges, Sync, true);
  c->onCall(SyncFileAndConfirmProc, SyncAndConfirm);
  c->onNode(ImportFileChunkProc, &AllocateFidRequest::primaryfid, kChanges, ImportChunk);
  c->onNode(S3BucketRenameProc, &S3BucketRenameRequest::srcdirfid, kChanges, RenameBucket);
  c->onNode(AdviseFileProc, &AdviseFileRequest::fid, kReads, Advise, true);
  c->onNode(CreateConfirmProc, &CreateConfirmRequest::childfid, kChanges, ConfirmDangling);
  c->onNode(DeleteDanglingProc, &DeleteDanglingRequest::childfid, kChanges, DeleteDangling);
  c->onContainer(CreateDanglingWithTimeoutProc, &CreateDanglingWithTimeoutRequest::cid, kChanges,
                 CreateDangling);
  c->onContainer(CreateStripeletProc, &CreateStripeletRequest::cid, kChanges, CreateStripelets);
}

}  // namespace kivo::fs::standin
