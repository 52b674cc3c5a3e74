// Reads, writes and syncs with a callback, on one queue and one executor thread.
#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/async/clientwadebug.h"
#include "fs/client/fileclient/cc/async/divacomm.h"
#include "fs/client/fileclient/cc/async/test_call.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/seal.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::StandInCluster;
using File = std::unique_ptr<InodePlus>;

// 131072 bytes. The tests pick sizes around it to decide how many chunks a file has.
constexpr uint64_t kChunk = 128 << 10;

uint8_t* Bytes(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

// A cluster, a client and one `call` that the helpers use again and again. A helper waits for its
// call to end before it returns, so a test that wants several operations in flight must bring its
// own TestCalls.
class AsyncDataTest : public testing::Test {
 protected:
  // The executor is set up before the client opens. One work thread and one executor thread mean
  // that an operation which blocked either would hold up the others.
  explicit AsyncDataTest(StandInCluster::Options options = {.servers = 2, .chunkSize = kChunk})
      : cluster(options) {
    KivClientInitParams settings;
    settings.dbAsyncWorkThreads = 1;
    EXPECT_EQ(AsyncTaskExecutor::Init(1), 0);
    shared = OpenTestClient(TestClientOptions(nullptr, settings));
    client = ClientLease(shared);
  }

  File Create(const std::string& path, std::string contents = {}) {
    File file;
    EXPECT_EQ(create(client, path, READ_WRITE_STREAM, {}, &file), 0);
    EXPECT_EQ(file->pwrite(0, contents.data(), contents.size()), contents.size());
    // Flushed before the file is handed out, so that a fault or a count of requests set up
    // afterwards does not meet the writes of these contents.
    EXPECT_EQ(file->flushBuffers(), 0);
    return file;
  }
  int Write(InodePlus& file, uint64_t at, std::string bytes,
            const CredentialsMsg* creds = nullptr) {
    tSize written = 0;
    // `bytes` is this function's own copy and lasts until Get returns. The first argument, true,
    // makes the write go to `at`; with false it goes to the file's position.
    file.WriteAsync(true, Bytes(bytes), at, bytes.size(), &written, creds, call.Done, &call,
                    &call.wa);
    const int err = call.Get();
    // The count is set on failure too, to -1, so a caller cannot take an old value for success.
    EXPECT_EQ(written, err == 0 ? static_cast<tSize>(bytes.size()) : -1);
    return err;
  }
  std::string Read(InodePlus& file, uint64_t at, size_t size,
                   const CredentialsMsg* creds = nullptr) {
    std::string into(size, '?');
    file.pread(Bytes(into), at, size, creds, call.Done, &call, &call.wa);
    const int got = call.Get();
    // A read that meets the end of the file gives a shorter string. The '?' that filled the buffer
    // would show up if fewer bytes were stored than reported.
    return got < 0 ? "error " + std::to_string(call.error) : into.substr(0, got);
  }
  // By preadvll or readvll.
  std::string Borrow(InodePlus& file, bool isPrivate, uint64_t at, size_t size) {
    // A range may begin and end in the middle of a page and so touch two more pages than size /
    // BlockSize says. Even two bytes can lie on two pages: 0 + 2.
    std::vector<iovec> iov(size / BlockSize + 2);
    std::vector<Page*> pages(iov.size());
    int count = -1;
    (file.*(isPrivate ? &InodePlus::preadvll : &InodePlus::readvll))(
        at, size, iov.data(), &count, pages.data(), nullptr, call.Done, &call, &call.wa);
    const int got = call.Get();
    std::string bytes;
    lengths.clear();
    for (int i = 0; i < count; ++i) {
      bytes.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
      lengths.push_back(iov[i].iov_len);
    }
    // The pages are given back after the bytes are copied, because the vectors point into them.
    InodePlus::dropPages(std::span(pages).first(count));
    // The vectors must add up to the result, and to nothing after an error.
    EXPECT_EQ(bytes.size(), std::max(got, 0));
    return got < 0 ? "error " + std::to_string(-got) : bytes;
  }
  // By inode or by fid, with null for the other. `attr` is overwritten by the next Sync.
  int Sync(Inode* inode, const Fid* fid, const SyncOptions& options = {}) {
    YormComms::SyncFileAndConfirm(*client, inode, fid, options, &attr, call.Done, &call, &call.wa);
    return call.Get();
  }
  // The lock covers the search alone. Callers use the node after it is released, when the
  // operation they look at has ended.
  standin::Node& NodeOf(const Fid& fid) {
    std::lock_guard lock(cluster.mutex);
    int64_t chunk;
    return *cluster.tree.Find({fid.cid, fid.cinum, fid.uniq}, &chunk);
  }

  StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> shared;
  ClientLease client;
  TestCall call;
  std::vector<size_t> lengths;  // of the vectors that Borrow got
  AttrMsg attr;                 // that Sync got
};

// ---- Against a string

struct Way {
  const char* name;
  bool isLocal;
  int compressor = 0;
  bool isEncrypted = false;
};
// PrintToStringParamName makes the test's name from this, so the names must be unique and hold
// only letters, digits and underscores.
void PrintTo(const Way& way, std::ostream* out) { *out << way.name; }

class AsyncModelTest : public AsyncDataTest, public testing::WithParamInterface<Way> {
 protected:
  // GetParam is static, so it can be asked here although AsyncDataTest is constructed before
  // WithParamInterface.
  AsyncModelTest()
      : AsyncDataTest(
            {.chunkSize = kChunk,
             .compressor = GetParam().compressor,
             .serverKey = GetParam().isEncrypted ? standin::RandomBytes(standin::kKeySize) : ""}) {}
};

// Random writes, reads and truncations are done to the file and to a string, and each read must
// give what the string holds. The seed is fixed, so a failing step comes back at the same number.
TEST_P(AsyncModelTest, BothFormsMixOnOneFile) {
  configuredLocalIO = GetParam().isLocal;
  const File file = Create("/file");
  file->inode().encryptOnWire_ = GetParam().isEncrypted;
  std::minstd_rand random(1);
  std::string model;
  for (int step = 0; step < 250; ++step) {
    const uint64_t at = random() % (6 * kChunk);
    // One step in four may span up to two chunks' length and cross chunk borders; the others stay
    // at or below 20000 bytes.
    const size_t size = 1 + random() % (random() % 4 == 0 ? 2 * kChunk : 20000);
    // What a read should give: cut off at the end of the file, and empty beyond it, where substr
    // would throw.
    const std::string there = at < model.size() ? model.substr(at, size) : "";
    std::string bytes(size, 'a' + step % 26);
    // A run of one letter would look right even if it were shifted; the scattered bytes make a
    // shift visible.
    for (size_t i = 0; i < size; i += 97) bytes[i] = random();
    const int kind = random() % 10;
    SCOPED_TRACE(testing::Message() << step << ": " << kind << " at " << at << " size " << size);
    if (kind < 3) {
      // A write beyond the end leaves a hole of zeros. With 10 bytes in the model, 5 bytes at 20
      // make it 25 long, and 10 to 19 are zero.
      model.resize(std::max(model.size(), at + size));
      model.replace(at, size, bytes);
    }
    switch (kind) {
      case 0:
        ASSERT_EQ(Write(*file, at, bytes), 0);
        break;
      case 1: {
        std::vector<iovec> vectors;
        for (size_t done = 0; done < size; done += vectors.back().iov_len) {
          // The length may come out as 0, so vectors without bytes are tried as well; the loop
          // then goes round again at the same place.
          vectors.push_back({&bytes[done], std::min<size_t>(size - done, random() % 1500)});
        }
        tSize written = 0;
        file->WriteVAsync(true, vectors, at, &written, nullptr, call.Done, &call, &call.wa);
        ASSERT_EQ(call.Get(), 0);
        ASSERT_EQ(written, size);
        break;
      }
      case 2:
        ASSERT_EQ(file->pwrite(at, bytes.data(), size), size);
        break;
      case 3:
        ASSERT_TRUE(Read(*file, at, size) == there);
        break;
      case 4:
      case 5:
      case 6:
        ASSERT_TRUE(Borrow(*file, kind == 4, at, size) == there);
        break;
      case 7:
      case 8:
        // Only read() needs the position; pread is told where to read.
        file->seek(at);
        bytes.resize(kind == 7 ? file->pread(at, bytes.data(), size)
                               : file->read(bytes.data(), size));
        ASSERT_TRUE(bytes == there);
        break;
      default:
        // Only a third of these steps change the size. The new size may also be larger than the
        // old one, and then the file grows by zeros just as the model does. It is set by fid
        // through the client, past the open handle.
        if (step % 3 != 0) break;
        KivClntFileAttr cut;
        cut.mask = TruncateBit;
        cut.fileSize = at;
        ASSERT_EQ(client->SetAttr(file->inode().primaryFid_, cut), 0);
        model.resize(at);
    }
  }
  // Contents looks at what the cluster holds, so buffered writes have to get there first.
  EXPECT_EQ(Sync(&file->inode(), nullptr), 0);
  EXPECT_TRUE(cluster.Contents("/file") == model);
  // The switch is global and must be back at true for the tests that follow.
  configuredLocalIO = true;
}

INSTANTIATE_TEST_SUITE_P(, AsyncModelTest,
                         testing::Values(Way{"Local", true}, Way{"Remote", false},
                                         Way{"LocalCompressed", true, FCT_LZ4},
                                         Way{"RemoteCompressed", false, FCT_LZ4},
                                         Way{"LocalEncrypted", true, 0, true},
                                         Way{"RemoteEncrypted", false, 0, true}),
                         testing::PrintToStringParamName());

// ---- Open files

TEST_F(AsyncDataTest, WritesAtThePositionKeepTheirOrderAndASyncCoversThem) {
  const File file = Create("/file");
  std::vector<TestCall> calls(40);
  std::vector<std::string> pieces;
  std::vector<tSize> written(calls.size());
  std::string all;
  // The 40 pieces are 9000 to 9039 bytes long, 360780 in all. That is more than two chunks
  // (262144) and less than three (393216), hence the three chunks in the check below.
  for (size_t i = 0; i < calls.size(); ++i) all += pieces.emplace_back(9000 + i, 'A' + i);
  for (size_t i = 0; i < calls.size(); ++i) {
    // The offset 0 is not used, as the first argument is false: each write takes the position
    // where the one before it ended. Nobody waits between them.
    file->WriteAsync(false, Bytes(pieces[i]), 0, pieces[i].size(), &written[i], nullptr, call.Done,
                     &calls[i], &calls[i].wa);
  }
  // Called while writes may still be in flight. It must take in all that were started before it,
  // so the contents are compared before any of the calls is waited for.
  EXPECT_EQ(Sync(&file->inode(), nullptr), 0);
  EXPECT_TRUE(cluster.Contents("/file") == all);
  EXPECT_EQ(NodeOf(file->inode().primaryFid_).synced.size(), 4u);  // three chunks, and the file
  EXPECT_EQ(attr.size(), all.size());
  for (TestCall& write : calls) EXPECT_EQ(write.Get(), 0);
  EXPECT_EQ(file->curPos(), all.size());
}

TEST_F(AsyncDataTest, PagesAreCutAsTheFileIsAndErrorsHaveTheirSigns) {
  const File file = Create("/file", std::string(30000, 'x'));
  // The first page border after 12288 is 16384, which leaves 4096 bytes before it and 5904 after
  // it.
  Borrow(*file, true, 12288, 10000);
  EXPECT_EQ(lengths, (std::vector<size_t>{4096, 5904}));
  // The range touches four pages. 576 bytes go up to the border at 24576 and 5424 to the end at
  // 30000; preadvll still returns the two pages beyond the end, with length 0.
  Borrow(*file, true, 24000, 20000);
  EXPECT_EQ(lengths, (std::vector<size_t>{576, 5424, 0, 0}));
  // readvll stops at the end of the file instead: this range reaches far beyond it, but only the
  // two pages with data come back.
  Borrow(*file, false, 20480, 65536);
  EXPECT_EQ(lengths, (std::vector<size_t>{4096, 5424}));

  Page* page;
  file->refillPage(&page, 25000, 26000, nullptr, call.Done, &call, &call.wa);
  EXPECT_EQ(call.Get(), 0);
  // The page is valid from its start at 24576 to the end of the file, 30000 - 24576 = 5424, and
  // not just for the range that was asked for.
  EXPECT_EQ(page->validLen_, 5424u);

  // Three faults for the three reads that follow. The fourth succeeds, which shows that an error
  // does not stick to the file.
  cluster.Inject(FileServerProgramId, FileReadMCProc, Fault::Status(EPERM), 3);
  EXPECT_EQ(Read(*file, 0, 10), "error 1");
  EXPECT_EQ(Borrow(*file, true, 0, 10), "error 1");
  EXPECT_EQ(Borrow(*file, false, 0, 30000), "error 1");
  EXPECT_EQ(Borrow(*file, false, 0, 10), "xxxxxxxxxx");

  // A closed handle is no error of the file's other writers, and leaves its pages with the host.
  File other;
  // Opened before the first handle closes, so that the file still has a writer when EBADF, 9 on
  // Linux, is expected from the closed one.
  ASSERT_EQ(open(client, "/file", OUTPUT_STREAM, &other), 0);
  EXPECT_EQ(file->closeFile(), 0);
  EXPECT_EQ(Write(*file, 0, "y"), EBADF);
  EXPECT_EQ(Read(*file, 0, 10), "error 9");
  EXPECT_EQ(Borrow(*file, false, 0, 10), "error 9");
  EXPECT_EQ(Write(*other, 0, "y"), 0);
  EXPECT_EQ(page->base_[0], 'x');
  InodePlus::dropPage(&page);
}

TEST_F(AsyncDataTest, ATimeThatCannotBeSetFailsNoWrite) {
  const File file = Create("/file", std::string(3 * kChunk, 'x'));
  // Counted after Create, whose own requests must not be mixed with those of the write.
  const uint64_t before = cluster.calls(FileServerProgramId, SetattrSUProc);
  cluster.Inject(FileServerProgramId, SetattrSUProc, Fault::Status(EIO));
  EXPECT_EQ(Write(*file, kChunk, "y"), 0);
  file->inode().FlushBuffers(0, true, call.Done, &call, &call.wa);
  EXPECT_EQ(call.Get(), 0);
  EXPECT_TRUE(call.wasOnExecutor);
  // Two more requests: the one that got EIO and another after it. Neither the write nor the flush
  // reports the error.
  EXPECT_EQ(cluster.calls(FileServerProgramId, SetattrSUProc), before + 2);
}

TEST_F(AsyncDataTest, AReadForOffloadingGetsAsManyEntriesAsItHasRoomFor) {
  const File file = Create("/file", std::string(10000, 'x'));
  const auto describe = [](ReadFileResponse& reply, standin::Payload&) {
    for (const int len : {8192, 1808}) reply.add_vcdlist()->set_len(len);
  };
  // The altered reply is given twice, once for each round below. Its two entries cover 8192 + 1808
  // = 10000 bytes, the whole read.
  cluster.Inject(FileServerProgramId, FileReadMCProc, Fault::Alter<ReadFileResponse>(describe), 2);
  std::string into(10000, '?');
  const iovec buffer{into.data(), into.size()};
  VcdAttr vcds[2];
  int count;
  uint32_t blocks;
  bool eof;
  for (const int room : {1, 2}) {
    client->FrontEndRead(file->inode(), 0, {&buffer, 1}, &eof,
                         {.readFromFid = true,
                          .postAttrLBlocks = &blocks,
                          .vcdList = vcds,
                          .maxVcds = room,
                          .numVcdsIds = &count,
                          .offloadCookie = 77},
                         nullptr, call.Done, &call, &call.wa);
    // With room for one entry the read fails rather than return a list that is cut short. The
    // error is negative because a good result is a number of bytes.
    EXPECT_EQ(call.Get(), room == 1 ? -EOVERFLOW : 10000);
  }
  EXPECT_EQ(count, 2);
  EXPECT_EQ(vcds[1].len(), 1808u);
  EXPECT_EQ(blocks, 2u);
  const auto request =
      cluster.requests<ReadFileRequest>(FileServerProgramId, FileReadMCProc).back();
  EXPECT_EQ(request.offloadreadcookie().cookie(), 77u);
}

// ---- Objects

class ObjectTest : public AsyncDataTest {
 protected:
  // Makes an object by fid alone, under no path, and opens it. The fid is all that a test has to
  // find it again.
  File Dangling(uint32_t cid, FileType type, int64_t index, uint64_t chunkSize) {
    Fid fid;
    uint64_t snapId = 0;
    YormComms::CreateDangling(*client, cid, &root, type, FSTRegS3Object, FCT_OFF, index, chunkSize,
                              &fid, &snapId, call.Done, &call, &call.wa);
    EXPECT_EQ(call.Get(), 0);
    EXPECT_NE(snapId, 0u);
    return Open(fid);
  }
  File Open(const Fid& fid) {
    InodeRef inode;
    EXPECT_EQ(client->Open(fid, &inode), 0);
    return std::make_unique<InodePlus>(client, inode, READ_WRITE_STREAM);
  }

  const Fid root = client->GetRootFid();
};

TEST_F(ObjectTest, IsPutTogetherFromFileletsAndConfirmed) {
  struct Assigned {
    TestCall* call;
    uint8_t* bytes = nullptr;
    int length = 0;
    diva::ContainerAssignResponse reply = {};
  } assigned{&call};
  // The reply is parsed before Done is called, because Done releases the test's thread, which then
  // reads it.
  const auto take = [](void* arg, int err) {
    auto* to = static_cast<Assigned*>(arg);
    to->reply.ParseFromArray(to->bytes, to->length);
    TestCall::Done(to->call, err);
  };
  DivaCommManager::SendContainerAssignReq(*client, cluster.containers.at(root.cid).volume, false,
                                          nullptr, 0, &assigned.bytes, &assigned.length, take,
                                          &assigned, &call.wa);
  ASSERT_EQ(call.Get(), 0);
  EXPECT_TRUE(call.wasOnExecutor);
  const auto& containers = assigned.reply.containers();
  ASSERT_GT(containers.size(), 0);
  // Taken after the assignment. The check after the loop finds the count unchanged: the client can
  // reach the assigned containers without looking them up.
  const uint64_t lookups = cluster.calls(DivaProgramId, diva::ContainerLookupProc);

  std::string all;
  std::vector<Fid> parts;
  for (int i = 0; i < 6; ++i) {
    const File part =
        Dangling(containers[i % containers.size()].containerid(), FTFilelet, i, kChunk);
    // Five full chunks and a last part of 5000 bytes, 660360 in all. Each part has its own letter,
    // so parts in the wrong order would be noticed.
    const std::string bytes(i < 5 ? kChunk : 5000, 'a' + i);
    all += bytes;
    ASSERT_EQ(Write(*part, 0, bytes), 0);
    parts.push_back(part->inode().primaryFid_);
    ASSERT_EQ(Sync(nullptr, &parts.back()), 0);
    EXPECT_EQ(attr.size(), bytes.size());
  }
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerLookupProc), lookups);

  const File object = Dangling(root.cid, FTRegular, 0, 0);
  const Fid fid = object->inode().primaryFid_;
  // Neither an empty list nor a list with an unset fid is accepted.
  for (const std::vector<Fid>& none : {std::vector<Fid>(), std::vector<Fid>(1)}) {
    YormComms::ImportFileChunks(*client, object->inode(), none, kChunk, call.Done, &call, &call.wa);
    EXPECT_EQ(call.Get(), EINVAL);
  }
  // A part that is in its place is no file any more, whoever repeats the request.
  cluster.Inject(FileServerProgramId, ImportFileChunkProc, Fault::Drop());
  // The same parts are imported twice, and one request is dropped on the way; both rounds must
  // succeed and leave the same contents. The read asks for 7 chunks, more than there are, so extra
  // bytes would show as well.
  for (int times = 0; times < 2; ++times) {
    YormComms::ImportFileChunks(*client, object->inode(), parts, kChunk, call.Done, &call,
                                &call.wa);
    ASSERT_EQ(call.Get(), 0);
    EXPECT_TRUE(Read(*object, 0, 7 * kChunk) == all);
  }
  // The first request is for index 5, the last of the six parts.
  EXPECT_EQ(cluster.requests<AllocateFidRequest>(FileServerProgramId, ImportFileChunkProc)[0]
                .chunkindex(),
            5u);

  // Rounded up, so the part of a block at the end counts as a whole one.
  const uint64_t blocks = (all.size() + BlockSize - 1) / BlockSize;
  ASSERT_EQ(Sync(nullptr, &fid), 0);
  EXPECT_EQ(attr.size(), all.size());
  EXPECT_EQ(attr.lblocks(), blocks);
  // The six parts and the file itself. The file comes last, when the parts are already durable.
  EXPECT_EQ(NodeOf(fid).synced.size(), 7u);
  EXPECT_EQ(NodeOf(fid).synced.back().cinum, fid.cinum);

  // One block too many is enough for a refusal, and the file stays unconfirmed.
  EXPECT_EQ(Sync(nullptr, &fid, {.confirmCreate = true, .verifyBlocks = blocks + 1}), EINVAL);
  EXPECT_FALSE(NodeOf(fid).confirmed);
  EXPECT_EQ(
      Sync(nullptr, &fid, {.confirmCreate = true, .verifyBlocks = blocks, .verifyParent = &root}),
      0);
  EXPECT_TRUE(NodeOf(fid).confirmed);
  // One more than before: confirming syncs the file again but not its six parts.
  EXPECT_EQ(NodeOf(fid).synced.size(), 8u);
  EXPECT_TRUE(Read(*Open(fid), 0, 7 * kChunk) == all);
}

TEST_F(ObjectTest, HasItsWholeSizeAfterASyncAlsoWithAHole) {
  const File object = Dangling(root.cid, FTRegular, 0, kChunk);
  // The three chunks before this one are never written, yet the size must count them: 3 * 131072 +
  // 3 = 393219.
  ASSERT_EQ(Write(*object, 3 * kChunk, "end"), 0);
  ASSERT_EQ(Sync(&object->inode(), nullptr), 0);
  EXPECT_EQ(attr.size(), 3 * kChunk + 3);
}

TEST_F(ObjectTest, IsNotConfirmedWhileItsChunksAreUnknown) {
  Fid fid;
  // The parent and the place for the snapshot's id may both be null.
  YormComms::CreateDangling(*client, root.cid, nullptr, FTRegular, FSTInval, FCT_LZ4, 0, kChunk,
                            &fid, nullptr, call.Done, &call, &call.wa);
  ASSERT_EQ(call.Get(), 0);
  cluster.Inject(FileServerProgramId, GetattrProc, Fault::Status(EIO));
  // The sync cannot get the file's attributes, and must pass on the error rather than confirm a
  // file it knows too little about.
  EXPECT_EQ(Sync(nullptr, &fid, {.confirmCreate = true}), EIO);
  EXPECT_FALSE(NodeOf(fid).confirmed);
}

TEST_F(ObjectTest, IsNotConfirmedUnlessAllOfItIsDurable) {
  const File object = Dangling(root.cid, FTRegular, 0, kChunk);
  // A reference to the live node, so the checks below see what later requests have done to it.
  const standin::Node& node = NodeOf(object->inode().primaryFid_);
  ASSERT_EQ(Write(*object, 0, std::string(3 * kChunk, 'x')), 0);
  cluster.Inject(FileServerProgramId, SyncFileAndConfirmProc, Fault::Status(ENOENT));
  EXPECT_EQ(Sync(&object->inode(), nullptr), ENOENT);
  EXPECT_EQ(std::ranges::count(node.synced, node.fid), 0);

  cluster.Inject(FileServerProgramId, FileWriteMCProc, Fault::Status(ENOSPC));
  // The write itself succeeds because it is only buffered. ENOSPC comes out at the sync, which
  // therefore must not confirm.
  ASSERT_EQ(Write(*object, 0, "y"), 0);
  EXPECT_EQ(Sync(&object->inode(), nullptr, {.confirmCreate = true}), ENOSPC);
  EXPECT_FALSE(node.confirmed);

  // A reply that reports success but names no child must become an error, or the caller would go
  // on with an unset fid.
  cluster.Inject(FileServerProgramId, CreateDanglingWithTimeoutProc,
                 Fault::Alter<CreateDanglingWithTimeoutResponse>(
                     [](auto& reply, standin::Payload&) { reply.clear_child(); }));
  Fid fid;
  YormComms::CreateDangling(*client, root.cid, nullptr, FTRegular, FSTInval, FCT_LZ4, 0, 0, &fid,
                            nullptr, call.Done, &call, &call.wa);
  EXPECT_EQ(call.Get(), EIO);
}

// ---- Who asks

TEST_F(AsyncDataTest, EveryRequestIsInTheNameOfWhoCausedIt) {
  FakeClock clock;
  const File files[] = {Create("/a"), Create("/b")};
  const auto seen = [&](int procedure) { return cluster.calls(FileServerProgramId, procedure); };
  // Requests that Create made before the two identities existed; the check skips them.
  const uint64_t ownSetattrs = seen(SetattrSUProc);
  cluster.Inject(FileServerProgramId, FileWriteMCProc, Fault::Status(kErrServerRetry), 2);
  cluster.Inject(FileServerProgramId, FileWriteMCProc, Fault::Status(ESTALE), 2, 4);
  cluster.Inject(FileServerProgramId, FileReadMCProc, Fault::Status(ENODEV), 2);
  const uint64_t ownLookups = cluster.calls(DivaProgramId, diva::ContainerLookupProc);

  // The first gives credentials, the second is the thread's user.
  CredentialsMsg first;
  first.set_uid(1001);
  first.add_gids(100);
  const ScopedIdentity second(currentUserInfo{.userID = 1002, .groups = {200}});
  // Chunk 3 comes first, so the file has a hole that chunks 1 and 2 fill later.
  for (const int chunk : {3, 1, 2}) {
    for (const int who : {0, 1}) {
      ASSERT_EQ(Write(*files[who], chunk * kChunk, "bytes", who == 0 ? &first : nullptr), 0);
      clock.Advance(std::chrono::minutes(2));  // the chunks' fids are forgotten
      ASSERT_EQ(Read(*files[who], chunk * kChunk, 5, who == 0 ? &first : nullptr), "bytes");
    }
  }
  // Only /b is synced, so the requests to sync are expected from user 1002.
  ASSERT_EQ(Sync(&files[1]->inode(), nullptr), 0);

  // The type of the request follows from the pointer to its getter. The node's name tells whose
  // request it was: "a" belongs to 1001, the other file to 1002. The count is checked first, since
  // a loop over no requests would prove nothing.
  const auto check = [&]<class Request>(int procedure, const FidMsg& (Request::*fid)() const,
                                        uint64_t skip = 0) {
    const auto requests = cluster.requests<Request>(FileServerProgramId, procedure);
    EXPECT_GT(requests.size(), skip) << procedure;
    for (size_t i = skip; i < requests.size(); ++i) {
      const bool isFirsts = NodeOf((requests[i].*fid)()).name == "a";
      EXPECT_EQ(requests[i].creds().uid(), isFirsts ? 1001u : 1002u) << procedure;
    }
  };
  check(FileWriteMCProc, &WriteFileRequest::fid);
  check(FileReadMCProc, &ReadFileRequest::fid);
  check(AllocateFidProc, &AllocateFidRequest::primaryfid);
  check(GetFidMapProc, &GetFidMapRequest::primaryfid);
  check(SetattrSUProc, &SetattrRequest::node, ownSetattrs);
  check(SyncFileAndConfirmProc, &SyncFileAndConfirmRequest::fid);
  const auto lookups =
      cluster.requests<diva::ContainerLookupRequest>(DivaProgramId, diva::ContainerLookupProc);
  EXPECT_GT(lookups.size(), ownLookups);
  // A lookup names no file, so all that can be checked is that it came from one of the two users
  // and not from the process's own.
  for (size_t i = ownLookups; i < lookups.size(); ++i) EXPECT_GT(lookups[i].creds().uid(), 1000u);
}

// ---- Waiting

// Operations that wait for a server, for the location service, and for room to write.
class StalledTest : public AsyncDataTest {
 protected:
  struct Waiting {
    TestCall call;
    // Taken from the slab instead of the TestCall's own Op, because the report in the first test
    // below is expected to list these operations. The destructor gives it back.
    Op* wa = AllocateWA(g_asyncWASlabs.asyncReadWASlab_);
    std::string bytes = std::string(100, 'w');
    tSize written = 0;
    ~Waiting() { FreeWA(g_asyncWASlabs.asyncReadWASlab_, wa); }
  };

  // Leaves 100 operations waiting and then shows that a file on the other server can still be
  // read, written and closed.
  void Stall() {
    // Must come before the first Waiting, which takes its Op from this slab.
    g_asyncWASlabs.Init(diva::S3);
    NumWBufToWaitBehind = 2;
    cluster.AddVolume("far", "/far");
    for (const auto& [cid, container] : cluster.containers) {
      // The comparison serves as the server's index: containers of the far volume go to server 1,
      // the others to server 0. Stopping server 1 then cuts off only the far files.
      cluster.MoveContainer(cid, {cluster.volumes[container.volume].name == "far"});
    }
    client->cidCache_->hardMount_ = true;
    const File near = Create("/near", "near by");
    // The location service is stopped below, while the near file must go on working, so its
    // container has to stay in the cache.
    client->cidCache_->SetNoDelete(near->inode().primaryFid_.cid, true);
    toRead = Create("/far/read", std::string(100, 'r'));
    toWrite = Create("/far/write");
    cluster.server(1).StopAndWait();
    cluster.diva(0).StopAndWait();

    for (const int at : {0, 200}) ASSERT_EQ(Write(*toWrite, at, "w"), 0);  // all that it may buffer
    // Reads and writes take turns. The writes are at odd multiples of 500 and 100 bytes long, so
    // no two of them touch.
    for (int i = 0; i < 100; ++i) {
      Waiting& op = waiting.emplace_back();
      if (i % 2 == 0) {
        toRead->pread(Bytes(op.bytes), 0, 100, nullptr, call.Done, &op.call, op.wa);
      } else {
        toWrite->WriteAsync(true, Bytes(op.bytes), i * 500, 100, &op.written, nullptr, call.Done,
                            &op.call, op.wa);
      }
    }
    EXPECT_EQ(Read(*near, 0, 100), "near by");
    EXPECT_EQ(Write(*near, 0, "N"), 0);
    call.wa.Enter(*client);
    // The close runs as a task on the queue and ends on the executor, so it would not finish if
    // the waiting operations held either of them.
    call.wa.Start(GetYormCpuQid(0), near->closeFile(call.wa), call.Done, &call,
                  {.endOnExecutor = true});
    EXPECT_EQ(call.Get(), 0);
    for (Waiting& op : waiting) EXPECT_FALSE(op.call.HasEnded());
  }

  File toRead, toWrite;
  // A list, because the addresses of its elements are given to operations in flight and must not
  // change when more are added.
  std::list<Waiting> waiting;
};

TEST_F(StalledTest, OperationsThatWaitHoldUpNobodyAndGoOnAfterARestart) {
  FakeClock clock;
  Stall();
  PrintServerResponse report;
  FillClientWAInfo(&report);
  std::set<std::string> places;
  for (const ThreadInfo& op : report.threads()) {
    if (op.threadid() == "AsyncRead") places.insert(op.stacks(0).filename());
  }
  // The writes are counted under this name too, since their Ops come from the same slab.
  EXPECT_EQ(std::ranges::count(report.threads(), "AsyncRead", &ThreadInfo::threadid), 100);
  EXPECT_TRUE(places.contains("fs/client/fileclient/cc/inode/writeback.cc"));
  // Writes wait in writeback.cc, so at least one other place must be where reads wait.
  EXPECT_GT(places.size(), 1u);

  cluster.server(1).Start();
  cluster.diva(0).Start();
  // The even ones are reads and give 100 bytes; the odd ones are writes and give 0 for no error.
  for (int i = 0; Waiting & op : waiting) EXPECT_EQ(op.call.Get(), i++ % 2 == 0 ? 100 : 0);
  EXPECT_EQ(toWrite->closeFile(), 0);
  // The last write, number 99, begins at 49500 and is 100 bytes long.
  EXPECT_EQ(cluster.Contents("/far/write")->size(), 99 * 500 + 100u);
}

TEST_F(StalledTest, OperationsThatWaitEndWhenTheClientCloses) {
  Stall();
  const auto start = std::chrono::steady_clock::now();
  // The servers are still down, so the operations can only end with an error. The time is recorded
  // but has no limit here.
  KivClient::PutClient(shared);
  for (Waiting& op : waiting) EXPECT_NE(op.call.Get(), 0);
  RecordProperty("millis",
                 (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1));
}

TEST_F(AsyncDataTest, OperationsInFlightNeedNoThreads) {
  const File file = Create("/file", "x");
  // One read goes ahead of the count, so that threads started on first use are already there.
  ASSERT_EQ(Read(*file, 0, 1), "x");
  const auto threads = [] {
    // On Linux this directory has one entry for each thread of the process.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  };
  const auto before = threads();
  std::vector<TestCall> calls(2000);
  std::string into(calls.size(), '?');
  for (size_t i = 0; i < calls.size(); ++i) {
    file->pread(Bytes(into) + i, 0, 1, nullptr, call.Done, &calls[i], &calls[i].wa);
  }
  EXPECT_LE(threads(), before);
  EXPECT_EQ(file->closeFile(), 0);  // waits for them
  // Compared before the calls are asked for their results, which relies on closeFile having waited
  // for all 2000.
  EXPECT_EQ(into, std::string(calls.size(), 'x'));
  for (TestCall& read : calls) EXPECT_EQ(read.Get(), 1);
}

}  // namespace
}  // namespace kivo::fs
