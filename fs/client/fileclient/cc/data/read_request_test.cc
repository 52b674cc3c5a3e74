// Reads of files that somebody else wrote to a stand-in cluster.
#include <gtest/gtest.h>

#include <random>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/page_cache.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::Payload;
using standin::StandInCluster;

// Checks the client's read path against files that a separate bare user has written straight into
// a simulated cluster. The fixture builds one file with known bytes, some in the file's own fid,
// the rest in chunk fids, and one chunk left unwritten. The tests then read ranges back and
// compare them with the same bytes kept in memory. Faults are queued for the read procedure before
// a read, so the order of Fail and Read matters. Each read leaves its outcome in the shared result
// and eof members, which the following checks look at.
constexpr uint64_t kChunk = 128 << 10;
constexpr uint64_t kPage = 9 * BlockSize;  // where one begins

// Bytes that shrink when compressed, with a hole of whole chunks.
std::string Pattern(size_t size) {
  // The fixed seed gives the same bytes on every run.
  std::minstd_rand random(1);
  std::string bytes(size, 0);
  for (size_t i = 0; i < size; i += 16) {
    // Each 16 bytes repeat one random character. Chunk 2, bytes 262144 to 393215, keeps its zeros.
    // The min matters for the last piece: a size of 791432 leaves 8 bytes there, and a full 16
    // would make the string longer than asked for.
    if (i / kChunk != 2)
      bytes.replace(i, 16, std::string(std::min<size_t>(16, size - i), random()));
  }
  return bytes;
}

class ReadTest : public testing::Test {
 protected:
  explicit ReadTest(StandInCluster::Options options = {.chunkSize = kChunk}) : cluster(options) {
    configuredLocalIO = true;  // also in a container
    const standin::Fid made = user.Create(user.root(), "file");
    for (size_t at = 0; at < bytes.size();) {
      // Pieces end at 65536 and then at each chunk boundary: 0 to 65536, to 131072, to 262144, and
      // so on until 791432. Put relies on this, as it picks one target fid from the start of a
      // piece alone.
      const size_t end = std::min(bytes.size(), at < 65536 ? 65536 : (at / kChunk + 1) * kChunk);
      // Nothing is written or allocated for the hole, so a read has to make up its zeros.
      if (at / kChunk != 2) Put(made, at, bytes.substr(at, end - at));
      at = end;
    }
    KivClntFileAttr attr;
    EXPECT_EQ(client->GetAttr(Fid(made.cid, made.cinum, made.uniq), &attr), 0);
    file = client->itab_->CreateOrUpdate(Fid(made.cid, made.cinum, made.uniq), attr);
  }

  // The first 65536 bytes go into the file's own fid, later ones into the fid allocated for their
  // chunk. Offsets there count from the start of the chunk: byte 65536 lands at 65536 of chunk 0,
  // not at 0.
  void Put(const standin::Fid& made, uint64_t at, const std::string& piece) {
    if (at < 65536) {
      EXPECT_EQ(user.Write(made, at, piece), 0);
      return;
    }
    AllocateFidRequest request;
    made.Put(request.mutable_primaryfid());
    request.set_chunkindex(at / kChunk);
    const auto reply = user.Ask<AllocateFidResponse>(AllocateFidProc, request);
    EXPECT_EQ(user.Write(standin::Fid(reply.fid()), at % kChunk, piece), 0);
  }

  // Reads into buffers cut at random places. Returns what came, or nothing after an error.
  std::string Read(uint64_t offset, size_t size, const ReadOptions& options = {}) {
    // The filler makes bytes visible that were counted as read but never stored.
    std::string into(size, 'x');
    std::vector<iovec> buffers;
    for (size_t at = 0; at < size;) {
      const size_t piece = std::min<size_t>(size - at, 1 + random() % 20000);
      buffers.push_back({into.data() + at, piece});
      at += piece;
    }
    result = client->ReadRPC(*file, offset, buffers, &eof, options);
    // A negative result is an error and yields an empty string; callers tell it from an empty read
    // by result.
    into.resize(std::max(0, result));
    return into;
  }
  void Fail(Fault fault, int times = 1) {
    cluster.Inject(FileServerProgramId, FileReadMCProc, std::move(fault), times);
  }
  template <class Change>
  static Fault Alter(Change change) {
    return Fault::Alter<ReadFileResponse>(change);
  }

  const std::string bytes = Pattern(6 * kChunk + 5000);
  // The home and the user take the cluster's address, so it is declared before them and outlives
  // them. Likewise file is released before client.
  StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  standin::BareUser user{&cluster};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  FakeClock clock;
  InodeRef file;
  std::minstd_rand random;
  int result = 0;
  bool eof = false;
};

TEST_F(ReadTest, GivesTheBytesOfAnyRangeByBothWays) {
  for (const bool local : {true, false}) {
    configuredLocalIO = local;
    for (int i = 0; i < 100; ++i) {
      // Offsets reach up to 9999 bytes past the end, where nothing may come back.
      const uint64_t offset = random() % (bytes.size() + 10000);
      const size_t size = 1 + random() % (3 * kChunk);
      uint64_t localBytes = 0;
      const std::string got = Read(offset, size, {.localBytes = &localBytes});
      const std::string there = offset < bytes.size() ? bytes.substr(offset, size) : "";
      ASSERT_TRUE(got == there) << offset << " " << size << " " << result;
      // Only a read that comes up short reports the end. Ten bytes from 791422 end exactly with
      // the file and leave eof false; asking for eleven sets it.
      EXPECT_EQ(eof, there.size() < size);
      // With local reads off the bound is 0, so none may be counted as local.
      EXPECT_LE(localBytes, local ? got.size() : 0);
    }
  }
  EXPECT_EQ(Read(7, 0), "");
  EXPECT_FALSE(eof);
}

TEST_F(ReadTest, WhatAFailedServerMayStillWriteIntoHoldsNoBytes) {
  // Eight pages of 8192 bytes cover exactly the 65536 bytes in the file's own fid.
  const PageSet pages(8);
  ASSERT_TRUE(pages.isShared());
  bool lost = false;
  EXPECT_EQ(client->ReadRPC(*file, 0, pages.vecs(), &eof, {.buffersLost = &lost}), 65536);
  EXPECT_FALSE(lost);
  EXPECT_EQ(memcmp(pages[7], &bytes[7 * 8192], 8192), 0);

  Fail(Fault::Drop(), 2);
  EXPECT_LT(client->ReadRPC(*file, 0, pages.vecs(), &eof, {.buffersLost = &lost}), 0);
  EXPECT_TRUE(lost);

  // The cache must still deliver right bytes after such a failure. The range from 5 to 100005 also
  // crosses from the file's own fid into a chunk's.
  PageCache cache(*client, *file, 1 << 20, {});
  std::string got(100'000, 'x');
  EXPECT_EQ(cache.Read(5, reinterpret_cast<uint8_t*>(got.data()), got.size(), got.size()),
            got.size());
  EXPECT_TRUE(got == bytes.substr(5, got.size()));
}

TEST_F(ReadTest, OpensAFileWithItsFirstBytes) {
  const Fid fid = file->primaryFid_;
  const Fid root = client->GetRootFid();
  // The file is named either by its own fid with an empty name, or by its directory and a name.
  for (const auto& [where, name] : {std::pair(fid, ""), {root, "file"}}) {
    // The starts lie at the beginning, shortly before the 65536 boundary and behind it. Even the
    // last read ends at 463216, well before the end of the file, so eof stays false; all three
    // cross the hole.
    for (const uint64_t offset : {0, 60000, 70000}) {
      std::string got(3 * kChunk, 'x');
      const iovec buffer{got.data(), got.size()};
      InodeRef opened;
      EXPECT_EQ(client->ReadRPC(where, name, offset, {&buffer, 1}, &eof, &opened), got.size());
      EXPECT_TRUE(got == bytes.substr(offset, got.size())) << offset;
      EXPECT_FALSE(eof);
      EXPECT_EQ(opened->primaryFid_, fid);
    }
  }
  char byte;
  const iovec buffer{&byte, 1};
  InodeRef opened;
  EXPECT_EQ(client->ReadRPC(fid, "", bytes.size(), {&buffer, 1}, &eof, &opened), 0);
  EXPECT_TRUE(eof);
  EXPECT_EQ(client->ReadRPC(root, "missing", 0, {&buffer, 1}, &eof, &opened), -ENOENT);
}

TEST_F(ReadTest, MendsWhatCanBeMended) {
  configuredLocalIO = false;
  const std::string there = bytes.substr(70000, 20000);
  const auto damage = [](ReadFileResponse& reply, Payload&) {
    // Flipping one bit makes the checksum wrong whatever it was. The reply needs at least two
    // blocks for this.
    reply.mutable_blockinfo(1)->set_crc(reply.blockinfo(1).crc() ^ 1);
  };
  const struct {
    const char* what;
    Fault fault;
    // How many calls in a row meet the fault; the read has to succeed after that many.
    int times;
  } kMended[] = {
      {"damaged", Alter(damage), 1},
      {"stale", Fault::Status(ESTALE), 1},
      {"gone", Fault::Drop(), 2},
      {"busy", Fault::Status(kErrServerRetry), 2},
      {"too many blocks", Alter([](ReadFileResponse& reply, Payload&) {
         *reply.add_blockinfo() = reply.blockinfo(0);
       }),
       1},
      {"a block out of bounds", Alter([](ReadFileResponse& reply, Payload&) {
         reply.mutable_blockinfo(0)->set_length(1 << 30);
       }),
       1},
      {"no bytes", Alter([](ReadFileResponse& reply, Payload& data) {
         // Buffers start out full of 'x', so with this checksum untouched memory would pass as
         // good data. The missing payload itself has to be noticed.
         for (auto& block : *reply.mutable_blockinfo()) block.set_crc(0);  // also of "xxxxxxxx"
         data = {};
       }),
       1},
      {"no compressed bytes", Alter([](ReadFileResponse& reply, Payload& data) {
         for (auto& block : *reply.mutable_blockinfo()) block.set_crc(0);
         reply.mutable_blockinfo(0)->set_iscompressed(true);
         data = {};
       }),
       1},
      {"more than asked for",
       Alter([](ReadFileResponse& reply, Payload&) { reply.set_count(1 << 30); }), 1},
  };
  for (const auto& [what, fault, times] : kMended) {
    Fail(fault, times);
    EXPECT_TRUE(Read(70000, 20000) == there) << what << " " << result;
  }

  // More than the first page holds from there on.
  configuredLocalIO = true;
  Fail(Alter([](ReadFileResponse& reply, Payload&) {
    reply.mutable_blockinfo(0)->set_iscompressed(true);
    reply.mutable_blockinfo(0)->set_length(BlockSize);
  }));
  EXPECT_TRUE(Read(kPage + 8100, 50) == bytes.substr(kPage + 8100, 50));

  // More blocks than pages, each right by itself.
  Fail(Alter([&](ReadFileResponse& reply, Payload&) {
    reply.mutable_blockinfo(0)->set_length(1);
    // The checksum fits the single byte, and 100 such blocks add up to exactly the 100 bytes asked
    // for. Neither check can reject the reply, only the number of blocks.
    reply.mutable_blockinfo(0)->set_crc(XorCrc32::Compute(&bytes[kPage], 1, 0));
    while (reply.blockinfo_size() < 100) *reply.add_blockinfo() = reply.blockinfo(0);
  }));
  EXPECT_TRUE(Read(kPage, 100) == bytes.substr(kPage, 100));

  configuredLocalIO = false;
  // One damaged reply is mended above; a second in a row ends the read with an error instead of
  // wrong bytes.
  Fail(Alter(damage), 2);
  Read(70000, 20000);
  EXPECT_EQ(result, -EIO);
}

TEST_F(ReadTest, AsksForTheFidOfAStaleChunkAgain) {
  configuredLocalIO = false;
  SecondaryFid hint;
  EXPECT_EQ(Read(70000, 10, {.hint = &hint}).size(), 10);
  // Counted after the first read, which fills the hint, so that only lookups caused by the stale
  // reply are added.
  const uint64_t asked = cluster.calls(FileServerProgramId, GetFidMapProc);
  Fail(Fault::Status(ESTALE));
  EXPECT_EQ(Read(70000, 10, {.hint = &hint}).size(), 10);
  EXPECT_EQ(cluster.calls(FileServerProgramId, GetFidMapProc), asked + 1);
  // A chunk that stays stale must end in an error, not in endless lookups.
  Fail(Fault::Status(ESTALE), StandInCluster::kAlways);
  Read(70000, 10, {.hint = &hint});
  EXPECT_EQ(result, -ESTALE);
}

// The server of a chunk may know only what was written there.
TEST_F(ReadTest, AShortReplyIsAHoleUnlessTheFileEnds) {
  configuredLocalIO = false;
  const Fault hasNothing = Alter([](ReadFileResponse& reply, Payload& data) {
    reply.set_count(0);
    reply.clear_blockinfo();
    data = {};
  });
  const uint64_t end = 2 * kChunk;
  // Two empty replies in a row are taken for a hole: 131072 - 70000 = 61072 zeros, then the whole
  // of chunk 1.
  Fail(hasNothing, 2);
  EXPECT_TRUE(Read(70000, end - 70000) ==
              std::string(kChunk - 70000, 0) + bytes.substr(kChunk, kChunk));
  EXPECT_FALSE(eof);
  // With one empty reply only, the second answer counts, so written bytes are not mistaken for
  // zeros.
  Fail(hasNothing);  // the bytes came just then
  EXPECT_TRUE(Read(70000, 100) == bytes.substr(70000, 100));

  {
    std::lock_guard lock(cluster.mutex);
    // The cut happens in the cluster, not through the client, whose inode was set up with the
    // longer file. Only 70000 to 80000 remain, and the rest must be reported as the end, not
    // filled with zeros.
    standin::Truncate(cluster.Walk("/file"), 80000);
  }
  EXPECT_TRUE(Read(70000, end) == bytes.substr(70000, 10000));
  EXPECT_TRUE(eof);
}

}  // namespace
}  // namespace kivo::fs
