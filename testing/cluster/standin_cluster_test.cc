/*
 * Runs clusters in this process, sends them requests over their loopback ports and compares the
 * answers with what the tests expect. Requests go through a BareUser or, where locations, tickets
 * or credentials matter, through a FrameClient. Refusals are mostly read from the status inside a
 * reply, apart from whether the call itself got through. Contents() looks into the tree directly,
 * so a write is confirmed without the read path. Every test builds clusters of its own, so none
 * depends on files another one left.
 */
#include "testing/cluster/standin_cluster.h"

#include <gtest/gtest.h>
#include <lz4.h>
#include <sys/shm.h>
#include <zlib.h>

#include "fs/common/cluster/clusterconf.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

const Fid kRoot = BareUser::root();

// Sends the names as separate components, so "." and ".." are walked like other entries. The whole
// reply comes back because a walk can end early with status 0, and then only pstatus and the
// number of results tell how far it got.
PathWalkPlusResponse Walk(BareUser& user, const Fid& from,
                          std::initializer_list<const char*> names) {
  PathWalkPlusRequest request;
  from.Put(request.mutable_parent());
  for (const char* name : names) request.add_pathcomponents(name);
  return user.Ask<PathWalkPlusResponse>(PathWalkPlusProc, request);
}

// Returns the whole reply, as a refused creation still carries something to check. Mode 0640
// differs from the 0644 that BareUser's own Create asks for, so the attributes show that the mode
// was taken from the request.
CreateResponse Create(BareUser& user, const Fid& parent, const std::string& name) {
  CreateRequest request;
  parent.Put(request.mutable_parent());
  request.set_name(name);
  request.mutable_sattr()->set_mode(0640);
  request.set_needrespattrs(true);
  return user.Ask<CreateResponse>(CreateProc, request);
}

// Repeats every 23 bytes and moves up by one with each 8192, so a block that lands in another's
// place is noticed. Byte 0 is 'a', byte 22 'w' and byte 23 'a' again; byte 8192 is 'a' + 4 + 1 =
// 'f'. The 60,000 bytes used below reach block 7 and so at most 'w' + 7 = '~'.
std::string Pattern(size_t size, char first = 'a') {
  std::string bytes(size, '\0');
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(first + i % 23 + i / 8192);
  return bytes;
}

TEST(StandInCluster, LocatesVolumesAndContainers) {
  StandInCluster cluster({.servers = 3, .divas = 2, .replicas = 2});
  FrameClient client(cluster.diva(1).port());
  diva::ContainerRootLookupRequest request;
  diva::ContainerRootLookupResponse reply;
  request.set_rootpath("kivo.cluster.root");
  request.set_wantdivaips(true);
  ASSERT_EQ(client.Call(DivaProgramId, diva::ContainerRootLookupProc, request, &reply), 0);
  ASSERT_EQ(reply.status(), 0);
  EXPECT_EQ(reply.container().containerid(), 2049);
  // Two of the three file servers hold the container, from replicas = 2; the two addresses below
  // are those of the location servers, from divas = 2 with one port each.
  EXPECT_EQ(reply.container().aservers_size(), 2);
  EXPECT_EQ(reply.ipports_size(), 2);
  const IPAddress master = reply.container().mserver().ips(0);
  EXPECT_EQ(master.port(), cluster.server(0).port());

  // A live server stays master; the place of a dead one goes to the next.
  diva::ContainerOnFileServerFailRequest failure;
  diva::ContainerOnFileServerFailResponse answer;
  failure.set_containerid(2049);
  *failure.mutable_fileserver() = master;
  // The call has to succeed each time; what the service decided is in the status of its answer.
  // The request stays the same, so all three reports name server 0, even the one after server 1
  // has stopped.
  const auto report = [&] {
    EXPECT_EQ(client.Call(DivaProgramId, diva::ContainerOnFileServerFailProc, failure, &answer), 0);
    return answer.status();
  };
  EXPECT_EQ(report(), EAGAIN);
  cluster.server(0).Stop();
  EXPECT_EQ(report(), 0);
  EXPECT_EQ(answer.container().mserver().ips(0).port(), cluster.server(1).port());
  cluster.server(1).Stop();
  // Server 2 still runs but holds no replica of 2049, so nobody is left to become master.
  EXPECT_EQ(report(), ESRCH);
}

TEST(StandInCluster, OnlyTheContainersServersAnswer) {
  StandInCluster cluster({.servers = 3, .replicas = 2});
  BareUser master(&cluster, 0), replica(&cluster, 1), stranger(&cluster, 2);
  EXPECT_EQ(Create(master, kRoot, "a").status(), 0);
  EXPECT_EQ(Walk(replica, kRoot, {"a"}).status(), 0);
  // On Linux ESRCH is 3 and ENODEV is 19, the two numbers Reach returns: a replica may read but
  // not change, and a server without the container may do neither.
  EXPECT_EQ(Create(replica, kRoot, "b").status(), ESRCH);
  EXPECT_EQ(Walk(stranger, kRoot, {"a"}).status(), ENODEV);
  // Server 2 is now the only holder and thereby master. The servers share one tree, so nothing is
  // copied, and "b" is still free because the replica's attempt was refused.
  cluster.MoveContainer(2049, {2});
  EXPECT_EQ(Create(stranger, kRoot, "b").status(), 0);
  EXPECT_EQ(Walk(master, kRoot, {"a"}).status(), ENODEV);
}

TEST(StandInCluster, WalksPathsUpToWhatStopsThem) {
  StandInCluster cluster({.spreadDirectories = true});
  BareUser user(&cluster);
  const Fid here = user.Mkdir(kRoot, "here");  // in another container, as it takes turns
  const Fid there = user.Mkdir(here, "there");
  // The cases below that stop at a container's edge need these two in different containers.
  ASSERT_NE(here.cid, there.cid);
  ASSERT_NE(user.Create(there, "file"), Fid());
  cluster.AddVolume("second", "/here/volume");

  // A walk that stops at another container, a symbolic link or a volume link is no error: status
  // is 0 and the results include the entry that stopped it. {"kivo", "standin", "x"} thus gives
  // two, and x is not looked up. An error leaves only what was found before it: one for {"kivo",
  // "missing", "x"}, none for the stale fid of the last case, which differs from that of "here" in
  // its third number.
  const struct {
    Fid from;
    std::initializer_list<const char*> names;
    int status;
    int why;
    int results;
  } cases[] = {
      {kRoot, {"."}, 0, WalkDone, 1},
      {there, {"file"}, 0, WalkDone, 1},
      {there, {"..", "there"}, 0, WalkAbortedAtContainer, 1},
      {kRoot, {"kivo", "standin", "x"}, 0, WalkAbortedAtSymlink, 2},
      {here, {"volume"}, 0, WalkAbortedAtVolLink, 1},
      {here, {"there", "file"}, 0, WalkAbortedAtContainer, 1},
      {kRoot, {"kivo", "missing", "x"}, ENOENT, WalkAbortedOnError, 1},
      {there, {"file", "x"}, ENOTDIR, WalkAbortedOnError, 1},
      {{here.cid, here.cinum, 1}, {"x"}, ESTALE, WalkAbortedOnError, 0},
  };
  for (const auto& test : cases) {
    const auto reply = Walk(user, test.from, test.names);
    // Labels a failure with the last name of the walk, so no case may have an empty list.
    SCOPED_TRACE(*(test.names.end() - 1));
    EXPECT_EQ(reply.status(), test.status);
    EXPECT_EQ(reply.pstatus(), test.why);
    EXPECT_EQ(reply.presult_size(), test.results);
  }
}

TEST(StandInCluster, NamesComeMoveAndGo) {
  StandInCluster cluster;
  BareUser user(&cluster);
  const Fid a = user.Mkdir(kRoot, "a");
  const Fid b = user.Mkdir(a, "b");
  const auto made = Create(user, a, "f");
  EXPECT_EQ(made.postchildattr().mode(), 0640u);
  // Two links are the directory's own and the third is the ".." of b; the new file adds none.
  EXPECT_EQ(made.postparentattr().nlink(), 3u);
  const auto again = Create(user, a, "f");
  EXPECT_EQ(again.status(), EEXIST);
  // A refused creation still names the entry that is in the way, so a caller can go on with it.
  EXPECT_EQ(Fid(again.child()), Fid(made.child()));

  EXPECT_EQ(user.Unlink(a, "b"), EISDIR);
  EXPECT_EQ(user.Rmdir(a, "f"), ENOTDIR);
  EXPECT_EQ(user.Rmdir(kRoot, "a"), ENOTEMPTY);
  EXPECT_EQ(user.Rmdir(a, "."), EINVAL);
  // Directory b lies within a, so this move would cut both off from the root.
  EXPECT_EQ(user.Rename(kRoot, "a", b, "a"), EINVAL);
  EXPECT_EQ(user.Rename(a, "f", a, "b"), EISDIR);
  EXPECT_EQ(user.Rename(a, "b", made.child(), "b"), ENOTDIR);
  // The refusals above must have changed nothing: f is still in a, and b is still there to receive
  // it.
  EXPECT_EQ(user.Rename(a, "f", b, "g"), 0);
  EXPECT_EQ(Walk(user, b, {"g"}).status(), 0);

  HardLinkRequest link;
  *link.mutable_sourcefid() = made.child();
  kRoot.Put(link.mutable_targetdirfid());
  link.set_linkname("h");
  link.set_needrespattrs(true);
  // Both b/g and /h now lead to the file. Its fid has stayed the same through the rename, which is
  // why made.child() serves to the end of the test.
  EXPECT_EQ(user.Ask<HardLinkResponse>(HardLinkProc, link).postsourceattr().nlink(), 2u);
  EXPECT_EQ(user.Unlink(b, "g"), 0);
  EXPECT_EQ(user.Write(made.child(), 0, "still there"), 0);
  EXPECT_EQ(cluster.Contents("/h"), "still there");
  EXPECT_EQ(user.Unlink(kRoot, "h"), 0);
  // The file goes with its last name, not its first: after g was removed h still kept it, and now
  // the fid is stale.
  EXPECT_EQ(user.Write(made.child(), 0, "gone"), ESTALE);
}

TEST(StandInCluster, ListingsSurviveRemovals) {
  StandInCluster cluster;
  BareUser user(&cluster);
  const Fid directory = user.Mkdir(kRoot, "d");
  for (int i = 0; i < 100; ++i) user.Create(directory, std::to_string(i));
  ReaddirRequest request;
  directory.Put(request.mutable_parent());
  request.set_dircount(7);
  request.set_bytecount(65536);
  std::set<std::string> names;
  ReaddirResponse reply;
  // Each round removes the entries it was given, including the one whose cookie the next round
  // starts from, so a cookie has to outlive its entry. No name may come twice, and the 102 at the
  // end, 100 files with "." and "..", show that none was skipped.
  do {
    reply = user.Ask<ReaddirResponse>(ReaddirProc, request);
    // Without this, a reply that is empty and doesn't say eod would keep the loop going for ever.
    ASSERT_GT(reply.ent_size(), 0);
    for (const ReaddirEnt& entry : reply.ent()) {
      EXPECT_TRUE(names.insert(entry.name()).second);
      EXPECT_FALSE(entry.has_attr()) << "nobody asked for them";
      request.set_cookie(entry.cookie());
      user.Unlink(directory, entry.name());  // refused for "." and ".."
    }
  } while (!reply.eod());
  EXPECT_EQ(names.size(), 102u);
}

TEST(StandInCluster, FilesHoldWhatWasWritten) {
  StandInCluster cluster({.chunkSize = 131072});
  BareUser user(&cluster);
  const Fid file = user.Create(kRoot, "f");
  std::string expected = Pattern(60'000);
  ASSERT_EQ(user.Write(file, 0, expected), 0);
  ASSERT_EQ(user.Write(file, 100, "over a part"), 0);
  expected.replace(100, 11, "over a part");
  // Asks for more than there is: the read ends with the file, after 60,000 bytes.
  EXPECT_EQ(user.Read(file, 0, 100'000), expected);
  // Bytes 8000 to 16,999 cross the borders at 8192 and 16,384, so the range begins and ends in the
  // middle of a block.
  EXPECT_EQ(user.Read(file, 8000, 9000), expected.substr(8000, 9000));

  // The third chunk, by a fid of its own; the second stays a hole.
  AllocateFidRequest request;
  file.Put(request.mutable_primaryfid());
  request.set_chunkindex(2);
  const Fid chunk = user.Ask<AllocateFidResponse>(AllocateFidProc, request).fid();
  // Asking again for a chunk that exists gives its fid and makes no second one.
  EXPECT_EQ(Fid(user.Ask<AllocateFidResponse>(AllocateFidProc, request).fid()), chunk);
  ASSERT_EQ(user.Write(chunk, 5, "end"), 0);
  // Offsets count from the start of the chunk, so byte 5 of chunk 2 is byte 262,149 of the file.
  // The zeros that resize adds stand for the rest of chunk 0, the hole and the first five bytes of
  // chunk 2.
  expected.resize(2 * 131072 + 5);
  expected += "end";
  EXPECT_EQ(cluster.Contents("/f"), expected);
  EXPECT_EQ(user.Read(chunk, 0, 100), expected.substr(2 * 131072));

  GetFidMapRequest map;
  file.Put(map.mutable_primaryfid());
  map.set_nchunks(64);
  const auto fids = user.Ask<GetFidMapResponse>(GetFidMapProc, map);
  // Of the 64 asked for only three come back, as chunk 2 is the last; the hole in between keeps
  // its place with an empty fid.
  ASSERT_EQ(fids.fid_size(), 3);
  EXPECT_EQ(Fid(fids.fid(1)), Fid());
  EXPECT_EQ(Fid(fids.fid(2)), chunk);

  SetattrRequest cut;
  file.Put(cut.mutable_node());
  cut.mutable_sattr()->set_size64(50'000);
  cut.set_needrespattrs(true);
  EXPECT_EQ(user.Ask<SetattrResponse>(SetattrProc, cut).attr().size(), 50'000u);
  // The new end lies in chunk 0, so the third chunk has to go as well.
  EXPECT_EQ(cluster.Contents("/f"), expected.substr(0, 50'000));
}

TEST(StandInCluster, CompressedBlocksAreExpandedAndKept) {
  StandInCluster cluster;
  BareUser user(&cluster);
  const std::string page(8192, 'z');
  std::string lz4(8192, '\0'), zlib(8192, '\0');
  lz4.resize(LZ4_compress_default(page.data(), lz4.data(), page.size(), lz4.size()));
  // Holds the room in the buffer on entry to compress, and the length of the result afterwards.
  uLongf size = zlib.size();
  compress(reinterpret_cast<Bytef*>(zlib.data()), &size,
           reinterpret_cast<const Bytef*>(page.data()), page.size());
  zlib.resize(size);
  // One literal, then copies of it: 31 of 264 bytes, the longest, and one of 7.
  std::string lzf{"\0z", 2};
  // In LZF 0xe0 and 0xff make a copy of 7 + 255 + 2 = 264 bytes, 0xa0 one of 5 + 2 = 7, and the
  // final 0 means one byte back. Together that is 1 + 31 * 264 + 7 = 8192, the whole page.
  for (int i = 0; i < 31; ++i) lzf += std::string{'\xe0', '\xff', '\0'};
  lzf += std::string{'\xa0', '\0'};

  // The index is the compressor type of the request. Type 0 gets the same bytes as type 1, since a
  // block marked as compressed is expanded for either.
  const std::string packed[] = {lzf, lzf, lz4, zlib};
  for (int type = 0; type < 4; ++type) {
    const Fid file = user.Create(kRoot, std::to_string(type));
    WriteFileRequest request;
    file.Put(request.mutable_fid());
    // The count is the expanded size, 8192, while the length and the checksum of the block are
    // those of the packed bytes.
    request.set_count(page.size());
    request.set_isremote(true);
    request.set_compressortype(type);
    auto* block = request.add_blockinfo();
    block->set_length(packed[type].size());
    block->set_iscompressed(true);
    block->set_crc(XorCrc32::Compute(packed[type].data(), packed[type].size()));
    const auto write = [&] {
      return user.Ask<WriteFileResponse>(FileWriteMCProc, request, Payload(packed[type])).status();
    };
    ASSERT_EQ(write(), 0) << type;
    EXPECT_EQ(cluster.Contents("/" + std::to_string(type)), page);
    // Changes the request that `write` sends, through the pointer into it. The refused write must
    // leave the first one in place, as the read below still finds it.
    block->set_crc(1);
    EXPECT_EQ(write(), 119);

    ReadFileRequest read;
    file.Put(read.mutable_fid());
    read.set_count(page.size());
    read.set_isremote(true);
    read.set_maxcompressortype(3);
    const auto reply = user.Ask<ReadFileResponse>(FileReadMCProc, read);
    EXPECT_TRUE(reply.blockinfo(0).iscompressed());
    // The block comes back byte for byte as it was sent, not expanded and packed anew.
    EXPECT_EQ(user.received().text(), packed[type]);
  }
}

TEST(StandInCluster, CallersOnThisHostShareTheirMemory) {
  StandInCluster cluster;
  BareUser user(&cluster);
  const Fid file = user.Create(kRoot, "f");
  const int segment = shmget(IPC_PRIVATE, 4 * kPageSize, IPC_CREAT | 0600);
  char* memory = static_cast<char*>(shmat(segment, nullptr, 0));
  // Linux keeps a segment marked this way until the last detach and lets it be attached by id
  // meanwhile, so the server can still reach it, and it is gone at the latest when the process
  // ends.
  shmctl(segment, IPC_RMID, nullptr);
  const std::string bytes = Pattern(5000);
  bytes.copy(memory + kPageSize, bytes.size());

  WriteFileRequest write;
  file.Put(write.mutable_fid());
  write.set_count(bytes.size());
  write.set_isremote(false);
  write.set_shmsegid(segment);
  auto* block = write.add_blockinfo();
  block->set_length(bytes.size());
  block->set_crc(XorCrc32::Compute(bytes.data(), bytes.size()));
  // The base is a byte offset into the segment, whereas the shmindex of the read below counts
  // pages.
  block->add_shmiov()->set_base(kPageSize);
  block->mutable_shmiov(0)->set_len(bytes.size());
  ASSERT_EQ(user.Ask<WriteFileResponse>(FileWriteProc, write).status(), 0);
  EXPECT_EQ(cluster.Contents("/f"), bytes);

  ReadFileRequest read;
  file.Put(read.mutable_fid());
  read.set_offset(1000);
  read.set_count(100'000);
  read.set_isremote(false);
  read.set_shmsegid(segment);
  read.add_shmindex(3);
  const auto reply = user.Ask<ReadFileResponse>(FileReadProc, read);
  // The file has 5000 bytes, so 4000 are left after offset 1000. They land 1000 bytes into page 3,
  // keeping their offset within the page, and the reply carries no data.
  EXPECT_EQ(reply.count(), 4000u);
  EXPECT_EQ(user.received().size(), 0u);
  EXPECT_EQ(std::string(memory + 3 * kPageSize + 1000, 4000), bytes.substr(1000));
  // The segment has pages 0 to 3, so 4 is the first one outside it.
  read.set_shmindex(0, 4);
  EXPECT_EQ(user.Ask<ReadFileResponse>(FileReadProc, read).status(), EINVAL);
  shmdt(memory);
}

TEST(KivoHome, ShowsTheWayToItsClusters) {
  StandInCluster open({.name = "open", .others = {"closed"}});
  StandInCluster closed({.name = "closed", .divas = 2, .serverKey = RandomBytes(kKeySize)});
  // Has to come after the clusters it is given and before the parser below, which reads what it
  // sets up.
  KivoHome home({&open, &closed}, {{"fs.kivo.io.remoteonly", "true"}});

  ClusterConfParser conf(nullptr);
  EXPECT_STREQ(conf.GetDefaultClusterName(), "open");
  IpAddr ip;
  ASSERT_TRUE(ip.parseString("127.0.0.1", true));
  EXPECT_TRUE(conf.ClusterContainsIP("open", ip, open.diva(0).port()));
  EXPECT_TRUE(conf.ClusterContainsIP("closed", ip, closed.diva(1).port()));
  BareUser user(&open);
  EXPECT_EQ(Walk(user, kRoot, {"kivo", "closed"}).pstatus(), WalkAbortedAtSymlink);

  TicketAndKey ticket;
  // Fetches the ticket anew each time, so the second call sees the one that home has put in place
  // by then. Getting a ticket that has run out still succeeds; it is the server that refuses it.
  const auto authenticate = [&] {
    EXPECT_EQ(
        Security::GetSecurityInstance()->GetTicketAndKeyForCluster(ServerKey, "closed", &ticket),
        0);
    return FrameClient(closed.diva(0).port(), ticket).Authenticate();
  };
  EXPECT_EQ(authenticate(), 0);
  home.GiveTickets({.lifetime = -10});
  EXPECT_EQ(authenticate(), 20021);
}

TEST(StandInCluster, LeavesToActForOthersEnd) {
  const std::string key = RandomBytes(kKeySize);
  StandInCluster cluster({.serverKey = key});
  FrameClient diva(cluster.diva(0).port(), MakeTicket(key, 0));
  FrameClient server(cluster.server(0).port(), MakeTicket(key, 0));
  ASSERT_EQ(diva.Authenticate(), 0);
  ASSERT_EQ(server.Authenticate(), 0);
  diva::ResolveUserRequest user;
  user.set_username("daemon");
  diva::ResolveUserResponse found;
  ASSERT_EQ(diva.Call(DivaProgramId, diva::ResolveUserProc, user, &found), 0);

  MkdirRequest request;
  kRoot.Put(request.mutable_parent());
  *request.mutable_creds() = found.creds();
  const auto make = [&](const char* name) {
    request.set_name(name);
    MkdirResponse reply;
    EXPECT_EQ(server.Call(FileServerProgramId, MkdirProc, request, &reply), 0);
    return reply.status();
  };
  EXPECT_EQ(make("a"), 0);
  cluster.callers().EndLeaves();
  EXPECT_EQ(make("b"), kOldLeave);
  // The credentials no longer match what was given out, so they count as foreign, which is another
  // refusal than that of old ones.
  request.mutable_creds()->set_uid(5);
  EXPECT_EQ(make("b"), EACCES);
  request.clear_creds();
  // Without credentials the call stands on the connection's ticket alone. The name is still free,
  // as both refused calls made nothing.
  EXPECT_EQ(make("b"), 0);

  std::vector<std::pair<uint32_t, Leave>> callers;
  // Take also empties the record, as the last line checks. Calls to the location service are in it
  // too, so the list is narrowed to the file server's program, but each entry must have been
  // counted once.
  for (const auto& [caller, times] : cluster.callers().Take()) {
    if (caller.program == FileServerProgramId) callers.emplace_back(caller.uid, caller.leave);
    EXPECT_EQ(times, 1u) << caller;
  }
  const uint32_t daemon = found.creds().uid();
  EXPECT_EQ(callers, (std::vector<std::pair<uint32_t, Leave>>{{daemon, Leave::kValid},
                                                              {daemon, Leave::kOld},
                                                              {5, Leave::kForeign},
                                                              {Caller::kNobody, Leave::kNone}}));
  EXPECT_TRUE(cluster.callers().Take().empty());
}

TEST(StandInCluster, ManyUsersAtOnce) {
  StandInCluster cluster;
  std::vector<std::jthread> users;
  for (int i = 0; i < 16; ++i) {
    // Each thread needs its own copy of i, which the loop goes on changing; the cluster is shared
    // by reference.
    users.emplace_back([&, i] {
      BareUser user(&cluster);
      const Fid home = user.Mkdir(kRoot, "home" + std::to_string(i));
      for (int f = 0; f < 50; ++f) {
        const Fid file = user.Create(home, std::to_string(f));
        // Sizes run from 0, an empty write, to 49,015, so the read below always asks for more than
        // the file has.
        const std::string bytes = Pattern(1000 * f + i);
        ASSERT_EQ(user.Write(file, 0, bytes), 0);
        ASSERT_EQ(user.Read(file, 0, 1 << 20), bytes);
      }
    });
  }
  // Destroying a jthread joins it, so all calls are over before they are counted.
  users.clear();
  EXPECT_EQ(cluster.calls(FileServerProgramId, CreateProc), 16u * 50);
  EXPECT_EQ(cluster.requests<CreateRequest>(FileServerProgramId, CreateProc)[0].sattr().mode(),
            0644u);
}

}  // namespace
}  // namespace kivo::fs::standin
