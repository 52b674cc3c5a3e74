// A C++ host's use of kivo_admin.h and kivo_onc.h: it knows the installed headers and messages, and
// links the library.
//
//   host_program VOLUME    the number of the cluster's first volume, which has a tier
#include <arpa/inet.h>
#include <fcntl.h>
#include <kivo_admin.h>
#include <kivo_onc.h>
#include <kvtable.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"

using namespace kivo::fs;  // NOLINT: this program is about nothing else

// Takes a real cluster through the administrative calls, then exports an ONC program and calls it
// over loopback TCP. main connects with the hdfs interface, gets the KivClient from that and lends
// it to one function after another, mostly with the root's container. REQUIRE evaluates its
// condition in any build, unlike assert, so the calls within it do the work and may not be
// dropped. The first that fails ends the process with status 1.
#define REQUIRE(condition)                                      \
  if (!(condition)) {                                           \
    fprintf(stderr, "line %d: not %s\n", __LINE__, #condition); \
    _Exit(1);                                                   \
  }

namespace {

// ---- Administration

void ListSnapshots(KivClient* client, int volume, uint32_t cid) {
  REQUIRE(createSnapshot(client, "root", volume, cid, "monday", false, 0, nullptr) == 0);
  REQUIRE(createSnapshot(client, "root", volume, cid, "monday", false, 0, nullptr) == EEXIST);
  REQUIRE(createSnapshot(client, "root", volume, cid, "x", false, 0, "no-such-user") != 0);
  SnapshotList snapshots;
  REQUIRE(GetSnapshotList(client, cid, &snapshots) == 0 && snapshots.snapshotinfo_size() == 2);
  int err;
  // The result is a container, so an error has to come back separately in err. A snapshot's
  // container must lead back to the one it was taken of.
  REQUIRE(GetRWContainerId(client, snapshots.snapshotinfo(0).snapcid(), &err) == cid && err == 0);
}

void ListContainers(KivClient* client, int volume, uint32_t root) {
  std::set<uint32_t> cids;
  bool hasMore = true;
  for (int start = 0; hasMore;) {
    // count goes in as the room in page and comes back as the number filled, so it is set anew for
    // each round. start carries the position from one round to the next.
    int page[2], count = 2;
    REQUIRE(GetContainerList(client, volume, false, page, &count, nullptr, &start, &hasMore) == 0);
    cids.insert(page, page + count);
  }
  // A page holds two, so more than two distinct containers prove that a second page was fetched.
  REQUIRE(cids.size() > 2 && cids.contains(root));

  std::set<uint32_t> light, full;
  bool eof = false;
  for (uint64_t next = 0; !eof;) {
    MiniInodeMsg page[10];
    uint32_t count = 10;
    REQUIRE(GetInodesLight(client, root, next, &count, &eof, page) == 0);
    for (uint32_t i = 0; i < count; ++i) light.insert(page[i].cinum());
    // Resumes behind the last inode seen: after 25 comes 26. An empty page leaves next as it is,
    // and eof alone ends the loop.
    if (count != 0) next = page[count - 1].cinum() + 1;
  }
  InodeIteratorCookie cookie;
  for (eof = false; !eof;) {
    InodeListMsg page;
    REQUIRE(GetInodes(client, root, 0, &cookie, &eof, &page) == 0);
    for (const InodeMetadata& inode : page.inodemetadata()) full.insert(inode.inum());
  }
  // Both ways of listing must find the same inodes, however they divide them into pages.
  REQUIRE(light.size() > 3 && light == full);
}

void TendTier(KivClient* client, uint32_t cid) {
  ContainerVcdListRequest which;
  ContainerVcdListResponse blocks;
  which.set_cid(cid);
  REQUIRE(GetVcdListFromContainer(client, &which, &blocks) == 0);
  ContainerVcdStatsResponse stats;
  REQUIRE(GetContainerVcdStats(client, cid, &stats) == 0);
  uint64_t cookie = 0;
  REQUIRE(GetOffloadReadCookie(client, cid, &cookie) == 0 && cookie != 0);

  TieredDataPurgeRequest purge;
  uint32_t stale[4];
  int numStale = 4;
  // A purge that names no list is refused. One list with just a container in it is enough for the
  // next call, which sets numStale from the room for 4 to the 0 found.
  REQUIRE(SendTieredDataPurgeReq(client, cid, &purge, stale, &numStale) == EINVAL);
  purge.add_vcdlists()->mutable_fid()->set_cid(cid);
  REQUIRE(SendTieredDataPurgeReq(client, cid, &purge, stale, &numStale) == 0 && numStale == 0);
  TieredAuditRequest audit;
  TieredAuditResponse written;
  audit.mutable_primaryfid()->set_cid(cid);
  REQUIRE(SendTieredAuditReq(client, &audit, &written) == 0);
}

void MoveFiles(KivClient* client) {
  const FuseFid fids[] = {{1, 10, 1}, {2, 20, 1}, {1, 11, 1}};
  setNumChunks(client, 3);
  REQUIRE(newPendingFids(client, fids, 3, true, true) == 0);
  FuseFid batch[4];
  int count, done = 0;
  // The batches go by container: 10 and 11 of container 1 come together although 20 of container 2
  // was added between them, then 20 alone, then nothing. Reporting each count makes done 2 + 1 + 0
  // = 3.
  for (const int expected : {2, 1, 0}) {
    REQUIRE(getNextBatch(client, batch, &count) == 0 && count == expected);
    newCompletedFidCount(client, count);
  }
  getFileTransferStats(client, &done, nullptr, &count, nullptr);
  REQUIRE(done == 3 && count == 0);
  printerThreadStatic(client);  // one line, for it has been told to stop
}

// Creates a file by container and not by path, confirms it, and from then on reaches it by its fid
// alone.
void MakeNamelessFile(KivClient* client, uint32_t cid) {
  FuseFid fid;
  FuseFileAttr attr;
  REQUIRE(CreateDanglingWithTimeout(client, cid, 1 << 20, &fid) == 0 && fid.cid == cid);
  REQUIRE(CreateConfirm(client, &fid) == 0);
  REQUIRE(PunchHole(client, &fid, 0, 3, &attr) == 0 && S_ISREG(attr.stbuf.st_mode));

  AdviseFileRequest advice;
  advice.mutable_fid()->set_cid(cid);
  advice.mutable_fid()->set_cinum(fid.cinum);
  advice.mutable_fid()->set_uniq(fid.uniq);
  advice.set_type(ADVISE_FILE_WILLNEED);
  advice.add_ranges()->set_count(1 << 20);
  REQUIRE(AdviseFidForRanges(client, cid, &advice) == 0);
}

void ChangeStore(KivClient* client) {
  CredentialsMsg creds;
  creds.set_uid(getuid());
  KVTable<unsigned> table;
  REQUIRE(table.Init(client, "/", "store", UintKey, &creds, nullptr) == 0);
  // Gives the update and the deletion below something to act on. Afterwards 1 must be "new", 2
  // gone and 3 there.
  REQUIRE(table.Insert(1, "old", 3) == 0 && table.Insert(2, "old", 3) == 0);

  KvStoreMultiOpDBRequest request;
  KvStoreMultiOpDBResponse response;
  const auto add = [&](KvList* changes, unsigned key) {
    KvMsg* entry = changes->add_entries();
    *entry->mutable_key() = table.BuildKVKey(key);
    entry->set_value("new");
  };
  add(request.mutable_updlist(), 1);
  add(request.mutable_dellist(), 2);
  add(request.mutable_inslist(), 3);
  // The request has no fid yet and is refused; GetKVFid then fills it in, and the same request
  // passes.
  REQUIRE(SendKVStoreMultiOpDBRequest(client, &request, &response) == EINVAL);
  REQUIRE(table.GetKVFid(request.mutable_fid()) == 0);
  REQUIRE(SendKVStoreMultiOpDBRequest(client, &request, &response) == 0);
  for (const unsigned key : {1, 2, 3}) {
    char value[3];
    size_t length = sizeof value;
    REQUIRE(table.Lookup(key, value, &length) == (key == 2 ? ENOENT : 0));
    // The value has no NUL, hence memcmp over its 3 bytes. Key 2 is let through, since nothing was
    // read for it.
    REQUIRE(key == 2 || memcmp(value, "new", 3) == 0);
  }
}

void FetchTickets() {
  enablePrivilegedProcessAccess(false);
  REQUIRE(AddNewKivoServerTicketEntries() == ENOENT);
  int result = -1;  // there is nothing to fetch in a cluster that is not secure
  const auto take = [](void* arg, int err) { *static_cast<int*>(arg) = err; };
  PopulateKivoServerKey(nullptr, 0, "standin", true, take, &result);
  REQUIRE(result == 0);
  // result is set back to -1 within the argument, so the 0 checked next can't be left from the
  // first callback. Both checks also need the callback to have run by the time the call returns.
  PopulateKivoServerTicket(nullptr, 0, "standin", "other", ServerKey, take, &(result = -1));
  REQUIRE(result == 0);
}

// ---- An ONC program that turns around the bytes it gets

constexpr uint32_t kProgram = 0x20000001, kHangUp = 2;

// Owns all the bytes of a reply while it is being sent. The iovecs point into it, so it may be
// neither moved nor freed before the callback.
struct Reply {
  uint32_t head[6];
  std::string text;
};

void Serve(ServedCall* call, uint32_t procedure, const uint8_t* message, size_t length) {
  if (procedure == kHangUp) {
    CloseIncomingConnection(call);
    // No reply is sent on this path, so the call is released here.
    return ReleaseResources(call);
  }
  // Ten words of 4 bytes: xid, message type, RPC version, program, version, procedure, and two
  // each for credentials and verifier. The text follows bare, without an XDR length.
  constexpr size_t kHead = 40;  // with empty credentials
  uint32_t xid;
  memcpy(&xid, message, sizeof xid);
  // The xid stays in network order, as it came. The four words not given are zero: accepted, an
  // empty verifier of two words, and success.
  auto* const reply = new Reply{{xid, htonl(1)}, {message + kHead, message + length}};
  std::ranges::reverse(reply->text);
  const iovec vectors[] = {{reply->head, sizeof reply->head},
                           {reply->text.data(), reply->text.size()}};
  REQUIRE(GetGetdataLen(call) == 0);
  SendONCReply(call, vectors, 2, [](void* arg, int) { delete static_cast<Reply*>(arg); }, reply);
}

// What its client gets for a call, as bytes of a TCP connection; nothing if that is closed.
std::string Call(int port, uint32_t procedure, const std::string& text) {
  const int sock = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  REQUIRE(connect(sock, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
  const uint32_t size = 40 + text.size();
  // The top bit marks the record's last fragment and the rest is its size, not counting this word.
  // For "stop" that is 40 + 4 = 44.
  uint32_t head[] = {0x80000000 | size, 7, 0, 2, kProgram, 1, procedure, 0, 0, 0, 0};
  for (uint32_t& word : head) word = htonl(word);
  const std::string record = std::string(reinterpret_cast<char*>(head), sizeof head) + text;
  REQUIRE(write(sock, record.data(), record.size()) == static_cast<ssize_t>(record.size()));
  // 4 bytes of record mark and 24 of reply header come before the text.
  std::string reply(28 + text.size(), '\0');
  size_t got = 0;
  // TCP may deliver the reply in pieces. If the peer closes first, what came so far is returned,
  // which is nothing after kHangUp.
  for (ssize_t more; got < reply.size(); got += more) {
    more = read(sock, &reply[got], reply.size() - got);
    if (more <= 0) break;
  }
  close(sock);
  return reply.substr(0, got);
}

void ServeOnc() {
  REQUIRE(ExportProgram(UINT16_MAX, Serve) == EINVAL && ExportProgram(kProgram, Serve) == 0);
  REQUIRE(AcceptONCRequestsOnlyFrom("nonsense") == EINVAL);
  REQUIRE(AcceptONCRequestsOnlyFrom(nullptr) == 0);
  const int port = ListenONC(0, 0);
  REQUIRE(port > 0);
  // 0x1c is 28, the 24 bytes of header and 4 of text; then come xid 7 and 1 for a reply. The
  // explicit length 12 keeps the NULs within the literal.
  const std::string head = std::string("\x80\0\0\x1c\0\0\0\7\0\0\0\1", 12) + std::string(16, '\0');
  REQUIRE(Call(port, 1, "stop") == head + "pots");
  REQUIRE(Call(port, kHangUp, "").empty());
  REQUIRE(RegisterMemory(nullptr, 0) == EOPNOTSUPP);
}

}  // namespace

int main(int argc, char** argv) {
  // Must stay ahead of hdfsConnect, for it checks what both calls answer without a connection.
  REQUIRE(argc == 2 && ExportProgram(kProgram, Serve) == ENOTCONN && ListenONC(0, 0) < 0);
  const int volume = atoi(argv[1]);
  hdfsFS fs = hdfsConnect("default", 0);
  KivClient* const client = GetClientOfFS(fs);
  REQUIRE(client && GetSnapshotList(client, 0, nullptr) == EINVAL);
  for (const char* path : {"/a", "/b", "/c"}) {
    REQUIRE(hdfsCloseFile(fs, hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0)) == 0);
  }
  FuseFid root;
  FuseFileAttr attr;
  REQUIRE(getattrpath_ll(fs, "/", &root, &attr) == 0);
  ListSnapshots(client, volume, root.cid);
  ListContainers(client, volume, root.cid);
  TendTier(client, root.cid);
  MoveFiles(client);
  MakeNamelessFile(client, root.cid);
  ChangeStore(client);
  FetchTickets();
  ServeOnc();
  return hdfsDisconnect(fs);
}
