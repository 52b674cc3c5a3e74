// Threads use a cluster whose servers answer nonsense. Whatever they say, each call must return, no
// read may pass off wrong bytes as good, and the process must live on. Run it under the sanitizers:
//
//   hostile [SEED [SECONDS [THREADS]]]
//
// The same seed brings about the same nonsense, as far as threads allow.
#include <netinet/in.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <fstream>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/result_set.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/hdfs.h"
#include "include/kivo/kvtable.h"
#include "include/kivo/libdb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/cluster/tier.h"
#include "testing/damage.h"
#include "testing/seal.h"
#include "testing/table_calls.h"

using kivo::fs::standin::Damage;
using kivo::fs::standin::StandInCluster;

// A damaged address may be that of anybody. Nothing leaves this host.
extern "C" int connect(int socket, const sockaddr* address, socklen_t size) {
  const auto* ip = reinterpret_cast<const sockaddr_in*>(address);
  const bool isOther = address->sa_family == AF_INET6 ||
                       (address->sa_family == AF_INET && ntohl(ip->sin_addr.s_addr) >> 24 != 127);
  // Goes to the kernel directly, since calling connect here would call this function again.
  if (!isOther) return static_cast<int>(syscall(SYS_connect, socket, address, size));
  errno = ENETUNREACH;
  return -1;
}

namespace {

using Clock = std::chrono::steady_clock;

// main steps in after 1 or 10 seconds for calls known to wait, so they get a long stretch of
// undamaged answers before this limit ends the run.
constexpr std::chrono::seconds kLongestCall{60};
constexpr long kMostMemory = 4l << 30;
constexpr int kPeriod = 8192;  // all files hold the same bytes, again and again
constexpr int kMaxSize = 400'000;
// These two are compared by address, not by text. An entry of calls_ that needs their treatment
// must use the array itself and not a literal that reads the same.
constexpr char kTableCall[] = "table";
constexpr char kTierCall[] = "tier";

// Bytes run from 1 to 101, so 0 is free to mean a hole. The pattern starts again at each period:
// byte 8191 is 1 + 8191 % 101 = 11, and byte 8192 is 1. The extra period at the front lets
// kMaxSize bytes be taken from any phase without wrapping.
const std::string contents = [] {
  std::string bytes(kPeriod + kMaxSize, 0);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(1 + i % kPeriod % 101);
  return bytes;
}();

[[noreturn]] void Fail(const char* call, const char* what) {
  fprintf(stderr, "%s %s\n", call, what);
  // Leaves at once, without destructors, which would otherwise join threads that may be stuck.
  _Exit(1);
}

// Unless it is there: a user who deletes "/.." takes it away.
void AddTieredFile(StandInCluster& cluster) {
  using kivo::fs::standin::kPageSize;
  // Held from the look-up to the last block, so that two users can't both miss the file and create
  // it, and none sees it half filled through the same lock.
  std::lock_guard lock(cluster.mutex);
  if (cluster.Walk("/tiered")) return;
  auto* const root = cluster.Walk("/");
  auto* const file = cluster.tree.Create(*root, kivo::fs::FTRegular, root->fid.cid);
  cluster.tree.Link(root, "tiered", file);
  file->attr->set_chunksize(0);
  for (uint64_t at = 0; at < kMaxSize; at += kPageSize / 2) {
    // The shared_ptr owns nothing and just points into contents, which lives as long as the
    // process. Taking it at the offset's phase gives this file the same pattern as those that
    // Write fills.
    PutBlock(file, at, kPageSize / 2,
             {.bytes = {std::shared_ptr<void>(), &contents[at % kPeriod]}});
  }
}

// One thread's share of the work: a random sequence, a connection and at most one open file of its
// own. Run picks calls by chance and Do records each, so that main can watch from outside through
// the atomics; the other fields belong to the thread alone. A call that fails just counts as not
// good, while wrong data ends the process.
class User {
 public:
  User(int seed, Damage* damage, StandInCluster* cluster)
      : random_(seed), damage_(damage), cluster_(cluster) {}

  void Run(Clock::time_point end) {
    while (Clock::now() < end) {
      // A connection that failed is tried again in the next round. This round goes on regardless,
      // so the calls also meet a null fs_ and file_.
      if (!fs_ || Below(200) == 0) Reconnect();
      path_ = AnyPath();
      other_ = AnyPath();
      const auto& [name, call] = calls_[Below(calls_.size())];
      // The damage is shared: what one user sets here strikes the calls of all of them.
      if (Below(10) == 0) damage_->Set(std::array{0, 1, 2, 5, 20, 100}[Below(6)], Below(3) == 0);
      Do(name, call);
    }
    // Goes through Do as well, so that a disconnect that hangs is noticed.
    Do("disconnect", [this] { return Disconnect(); });
    // Set after the last count, so when main sees null the numbers are final.
    doing_ = nullptr;
  }

  // Its call and when that began; null at the end.
  const char* doing() const { return doing_; }
  Clock::time_point since() const { return since_; }
  int numCalls() const { return numCalls_; }
  int numGood() const { return numGood_; }

 private:
  // Gives 0 to limit - 1, so limit must be at least 1. The generator is the user's own, and its
  // sequence follows from the seed whatever other threads do.
  int Below(int limit) { return std::uniform_int_distribution(0, limit - 1)(random_); }

  // Among them are directories, files, links, a volume, and what leads through them.
  std::string AnyPath() {
    static constexpr const char* kNames[] = {"a",     "b",      "link0", "link1",
                                             "link2", "volume", "..",    "kivo"};
    std::string path;
    for (int depth = 1 + Below(3); depth > 0; --depth) path.append("/").append(kNames[Below(8)]);
    return path;
  }

  template <class Call>
  void Do(const char* name, const Call& call) {
    // The time is stored before the name. The other way round, main could see the new call with
    // the start of the one before and take it for stuck.
    since_ = Clock::now();
    doing_ = name;
    numGood_ += call();
    ++numCalls_;
  }

  // Some calls wait for a location service that says it is starting, for as long as it takes.
  void LetStart() { damage_->Set(Below(2) * 10, false); }

  bool Disconnect() {
    // The file goes first, while its file system is still there.
    if (file_) hdfsCloseFile(fs_, file_);
    file_ = nullptr;
    // fs_ is cleared before the result is known, so a disconnect that fails isn't repeated on the
    // same handle.
    return fs_ && hdfsDisconnect(std::exchange(fs_, nullptr)) == 0;
  }
  void Reconnect() {
    Do("disconnect", [this] { return Disconnect(); });
    // Only after the disconnect, which still gets whatever damage was set.
    LetStart();
    Do("connect", [this] {
      fs_ = Below(4) ? hdfsConnect("default", 0) : hdfsConnectNewInstance("default", 0);
      return fs_ != nullptr;
    });
  }

  bool Open() {
    if (file_) hdfsCloseFile(fs_, file_);
    const int flags = std::array{O_RDONLY, O_WRONLY, O_RDWR | O_APPEND}[Below(3)];
    file_ = hdfsOpenFile(fs_, path(), flags, 0, 0, Below(3) * 65536);
    return file_;
  }
  // Compares bytes with what any file must hold at that position. The comparison stands before
  // isHole so that position advances for each byte; swapped, a hole would skip the increment and
  // shift all that follows.
  static bool Holds(int64_t position, std::string_view bytes) {
    return std::ranges::all_of(bytes, [&](char byte) {
      const bool isHole = byte == 0;
      return contents[position++ % kPeriod] == byte || isHole;
    });
  }
  bool Read(bool atPosition) {
    // Filled with 125, which is neither in the pattern nor 0. Bytes that a read claims but did not
    // write are thus found out.
    std::string bytes(Below(kMaxSize), 'x' + 5);
    // A plain read starts where the file stands, which must be asked before the read moves it.
    const int64_t position = atPosition ? Below(2 * kMaxSize) : hdfsTell(fs_, file_);
    const int got = atPosition ? hdfsPread(fs_, file_, position, bytes.data(), bytes.size())
                               : hdfsRead(fs_, file_, bytes.data(), bytes.size());
    if (got > static_cast<int>(bytes.size())) Fail(doing_, "gives more than was asked for");
    for (int i = 0, size; i < got; i += size) {
      // Cuts at multiples of the period: 500 bytes from position 8000 are checked as 192 and 308.
      // Each piece may then be off by a shift of its own. A negative got skips the loop, and the
      // call merely counts as failed.
      size = std::min<int>(got - i, kPeriod - (position + i) % kPeriod);
      const std::string_view piece(&bytes[i], size);
      bool isGood = Holds(position + i, piece);
      // A server says where a block lies in the tier. Where it is off by whole words, these bytes,
      // which repeat with every block, have the same checksum: no client can tell.
      for (int off = 4; doing_ == kTierCall && !isGood && off < kPeriod; off += 4) {
        isGood = Holds(position + i + off, piece);
      }
      if (!isGood) Fail(doing_, "is wrong");
    }
    return got >= 0;
  }
  bool Write() {
    // The source has the phase of the target position, so overlapping writes by several users put
    // the same bytes there and Holds needs no record of who wrote what.
    const int at = Below(2 * kMaxSize), size = Below(kMaxSize);
    return hdfsPwrite(fs_, file_, at, &contents[at % kPeriod], size) == size;
  }

  // Nobody writes to this file, but its clusters come and go.
  bool ReadTiered() {
    AddTieredFile(*cluster_);
    cluster_->tier().Offload("/tiered", Below(7), 3);
    cluster_->tier().Recall("/tiered", Below(20), 1);
    // Puts the user's own file aside so that Read, which works on file_, can be used for this one.
    // The second Read goes on where the first ended. The own file is put back whether or not the
    // open succeeded.
    const hdfsFile own = std::exchange(file_, hdfsOpenFile(fs_, "/tiered", O_RDONLY, 0, 0, 0));
    const bool isGood = file_ && Read(false) && Read(false);
    if (file_) hdfsCloseFile(fs_, file_);
    file_ = own;
    return isGood;
  }
  bool AskOfTier() {
    kivo::fs::KivClient* const client = kivo::fs::GetClientOfFS(fs_);
    kivo::fs::TierResult result;
    return client && client->TierOp("/tiered", nullptr, std::array{0, 1, 3, 4}[Below(4)],
                                    {.blocking = Below(2) == 0}, &result) == 0;
  }

  bool List() {
    int count = 0;
    hdfsFileInfo* const list = hdfsListDirectory(fs_, path(), &count);
    if (list) hdfsFreeFileInfo(list, count);
    return list;
  }
  bool Capacity() {
    // Turns the damage down first, as this is one of the calls that would wait for a service said
    // to be starting.
    LetStart();
    return hdfsGetCapacity(fs_) >= 0;
  }
  bool Hosts() {
    // The length is a power of two up to 2^61, which still fits the signed type.
    char*** const hosts = hdfsGetHosts(fs_, path(), Below(1000), int64_t{1} << Below(62));
    if (hosts) hdfsFreeHosts(hosts);
    return hosts;
  }
  bool SetAces() {
    char expression[] = "u:root & !g:daemon";
    hdfsFileAces aces = {};
    aces.readAce = aces.lookupAce = expression;
    return hdfsSetAces(fs_, path(), &aces, Below(2), Below(2)) == 0;
  }
  bool GetAces() {
    hdfsFileAces aces;
    // The room offered is 0 to 4095 bytes, so it may well be too small for the text or none at
    // all.
    return hdfsGetAces(fs_, path(), text_, Below(sizeof text_), &aces) == 0;
  }

  // Whatever a reply says, the rows that it gives can be read to their last byte.
  bool UseTable() {
    using namespace kivo::fs;  // NOLINT
    KivClient* const client = GetClientOfFS(fs_);
    InodeRef table;
    if (!client || client->OpenTable("/table", &table) != 0) return false;
    const std::string key = test::KeyOf(Below(100));
    std::optional<std::string> value;
    test::Rows rows;
    TabletLookupResponse tablets;
    int64_t counter;
    // 4 and 5 both lead to default, so putting rows is twice as likely as any other case.
    switch (Below(6)) {
      case 0:
        return test::Get(*table, key, &value) == 0;
      case 1:
        return test::Scan(*table, key, "", Below(2), &rows) == 0;
      case 2:
        return test::Increment(*table, "n", &counter) == 0;
      case 3:
        table->ResetTable();
        return table->GetFullTabletMap(key, "", &tablets) == 0;
      default:
        for (int i = Below(20); i > 0; --i) {
          // Stops at the first put that is refused, but what was taken before is still flushed
          // below.
          if (test::Put(*table, test::KeyOf(Below(100)), contents.substr(0, 5000)) != 0) break;
        }
        return table->FlushPutBuffers() == 0;
    }
  }

  bool UseKvStore() {
    using namespace kivo::fs;  // NOLINT
    KivClient* const client = GetClientOfFS(fs_);
    const CredentialsMsg creds;
    KVTable<unsigned> table;
    FidMsg fid;
    if (table.Init(client, "/", "kv", UintKey, &creds, nullptr) != 0 || table.GetKVFid(&fid) != 0)
      return false;
    // Single inserts may fail; the scan alone decides the result.
    for (int i = Below(10); i > 0; --i) (void)table.Insert(Below(100), "v", 1);
    KvList list;
    return client->ScanKV(fid, "kv", nullptr, nullptr, 0, false, &list) == 0;
  }

  // The same through the C interface.
  bool UseTableApi() {
    using namespace kivo::pelq;  // NOLINT
    hb_connection_t connection;
    hb_client_t client;
    hb_admin_t admin;
    if (hb_connection_create(nullptr, nullptr, &connection) != 0) return false;
    hb_client_create(connection, &client);
    hb_admin_create(connection, &admin);
    const std::string key = kivo::fs::test::KeyOf(Below(100));
    const hb_cell_t counter = CellOf("f", "count");
    std::vector<Row> rows(1);
    const auto increment = [&] {
      hb_increment_t handle = NewMutation(hb_increment_create, "/table", key);
      hb_increment_add_column(handle, &counter, 1);
      return Mutate(client, handle, &rows[0]);
    };
    const auto list = [&] {
      Answer answer;
      hb_admin_repl_list_replica(admin, "/table", false, &ReadListing, &answer);
      return answer.Wait();
    };
    const int kind = Below(5);
    // Just the chosen branch is evaluated, so one kind of call is made per round.
    const int err = kind == 0   ? Fetch(client, NewGet("/table", key), &rows[0])
                    : kind == 1 ? ScanAll(NewScanner(client, "/table"), &rows)
                    : kind == 2 ? Mutate(client, NewPut("/table", key, CellOf("f", "q", key)))
                    : kind == 3 ? increment()
                                : list();
    // Client and admin were made from the connection, so both are destroyed, and waited for,
    // before it is.
    Await(hb_client_destroy, client);
    Await(hb_admin_destroy, admin);
    hb_connection_destroy(connection);
    return err == 0;
  }
  static void ReadListing(int32_t err, hb_admin_t admin, const char*, hb_repl_desc_iter_t iter,
                          bool, void* answer) {
    // iter may be null. Reading each entry's table, uuid and columns is the point, as the
    // sanitizers watch these accesses; the values are dropped.
    for (hb_repl_desc_t entry; iter && hb_repl_next_desc(iter, &entry) == 0 && entry;) {
      char* text;
      hb_repl_column_t* columns;
      size_t count;
      hb_repl_desc_get_table(entry, &text);
      hb_repl_desc_get_uuid(entry, &text);
      hb_repl_get_column_list(entry, &columns, &count);
      hb_repl_desc_destroy(entry);
    }
    // Hands the outcome to the Answer on which list waits.
    kivo::pelq::Answer::Ended(err, admin, answer);
  }

  // Whatever becomes of a record, it is either refused or answered once.
  bool Produce() {
    using namespace kivo::fs;  // NOLINT
    SkarelConfig config;
    config.SetHardMount(false);
    config.SetIsIdempotentProducer(Below(2));
    SkarelProducer* const producer = SkarelProducer::GetProducer(&config);
    if (!producer) return false;
    const SkarelTopicFeed feed("/stream", "t" + std::to_string(Below(20)), Below(3) - 1);
    // Send gets a pointer to the record. Adding to the end of a deque leaves earlier elements in
    // place, where a vector could move them.
    std::deque<ProducerRecordC> records;
    std::atomic<int> unanswered = 0;
    const auto answered = [](int32_t, ProducerRecordCommon*, int, int64_t, void* count) {
      --*static_cast<std::atomic<int>*>(count);
    };
    bool isGood = true;
    for (int i = Below(20); i > 0 && isGood; --i) {
      records.emplace_back(&feed, "", StringRef(contents).substr(0, Below(10'000)));
      // Adds 1 if Send took the record and 0 if it refused. The callback may run before the
      // addition, so the count can be -1 for a moment and is meaningful only after Close.
      unanswered += isGood = producer->Send(&records.back(), answered, &unanswered) == 0;
    }
    const SkarelTopicFeed* const feeds[] = {&feed};
    int64_t time = 0, offset;
    int err;
    isGood &= (Below(2) ? producer->EndOffsetsSync(feeds, &offset, 5)
                        : producer->OffsetsForTimes(feeds, 5, &time, &offset, nullptr, &err)) == 0;
    // Above 0, an accepted record got no answer; below 0, one was answered twice or though
    // refused. Close also has to come before the records, the feed and the counter go out of
    // scope.
    if (producer->Close() != 0 || unanswered != 0) Fail("send", "is not answered once");
    return isGood;
  }

  // Whatever a reply says, a partition's offsets ascend.
  bool Consume() {
    using namespace kivo::fs;  // NOLINT
    SkarelConfig config;
    config.SetHardMount(false);
    if (Below(2)) config.SetGroupId("g" + std::to_string(Below(1000)));
    if (config.SetAutoOffsetReset(Below(4) ? "earliest" : "latest") != 0) return false;
    const auto consumer = ListenerImpl::GetListener(&config);
    if (!consumer) return false;
    const StringRef topic[] = {"/stream:filled"};
    bool isGood = consumer->SubscribeTopics(topic, nullptr) == 0;
    for (int i = 0; i < 5; ++i) {
      ListenerResultSet set(config);
      isGood &= consumer->Poll(&set, 2) == 0;
      for (const ListenerResultSetFeed* entry : set.entries()) {
        // Equal offsets would pass; a step back does not. An empty list is in order.
        if (!std::ranges::is_sorted(entry->msgList(), {}, &MessageInfo::seq))
          Fail("poll", "is wrong");
      }
      // The result isn't used: the encoder is run over whatever the damaged replies left in the
      // set.
      set.EncodeJniResultSet();
    }
    uint32_t numGroups;
    std::vector<AssignInfo> groups;
    isGood &=
        consumer->GetConsumerGroupListFromStream("/stream", nullptr, 5, &numGroups, &groups) == 0;
    consumer->Close(20);
    return isGood;
  }

  const char* path() const { return path_.c_str(); }

  // The name is what Fail prints and how main chooses its treatment, which is why Produce and
  // Consume go under kTableCall. Repeats are weights: UseTable stands here three times and is
  // picked three times as often as Consume. The lambdas hold this, so a User must stay at its
  // address.
  const std::vector<std::pair<const char*, std::function<bool()>>> calls_ = {
      {kTableCall, [this] { return UseTable(); }},
      {kTableCall, [this] { return UseTable(); }},
      {kTableCall, [this] { return UseTable(); }},
      {"key-value store", [this] { return UseKvStore(); }},
      {kTableCall, [this] { return UseTableApi(); }},
      {kTableCall, [this] { return UseTableApi(); }},
      {kTableCall, [this] { return UseTableApi(); }},
      {kTableCall, [this] { return Produce(); }},
      {kTierCall, [this] { return ReadTiered(); }},
      {kTierCall, [this] { return ReadTiered(); }},
      {kTierCall, [this] { return AskOfTier(); }},
      {kTableCall, [this] { return Consume(); }},
      {"open", [this] { return Open(); }},
      {"open", [this] { return Open(); }},
      {"read", [this] { return Read(false); }},
      {"read", [this] { return Read(false); }},
      {"pread", [this] { return Read(true); }},
      {"pwrite", [this] { return Write(); }},
      {"pwrite", [this] { return Write(); }},
      {"flush", [this] { return hdfsFlush(fs_, file_) == 0; }},
      {"seek", [this] { return hdfsSeek(fs_, file_, Below(kMaxSize)) == 0; }},
      {"truncate", [this] { return hdfsTruncateFile(fs_, path(), Below(kMaxSize)) == 1; }},
      {"mkdir", [this] { return hdfsCreateDirectory(fs_, path()) == 0; }},
      {"delete", [this] { return hdfsDelete(fs_, path(), Below(2)) == 0; }},
      {"rename", [this] { return hdfsRename(fs_, path(), other_.c_str()) == 0; }},
      {"link", [this] { return hdfsCreateHardlink(fs_, path(), other_.c_str()) == 0; }},
      {"exists", [this] { return hdfsExistsCommon(fs_, path(), Below(2)) == 0; }},
      {"list", [this] { return List(); }},
      {"hosts", [this] { return Hosts(); }},
      {"capacity", [this] { return Capacity(); }},
      {"block size", [this] { return hdfsGetDefaultBlockSizeAtPath(fs_, path()) > 0; }},
      {"chown", [this] { return hdfsChown(fs_, path(), "daemon", "daemon") == 0; }},
      {"chmod", [this] { return hdfsChmod(fs_, path(), 0777) == 0; }},
      {"utime", [this] { return hdfsUtime(fs_, path(), 1, 1) == 0; }},
      {"set xattr", [this] { return hdfsSetXattr(fs_, path(), "user.a", 6, text_, 50) == 0; }},
      {"get xattr", [this] { return hdfsGetXattr(fs_, path(), "user.a", text_, 50) >= 0; }},
      {"set aces", [this] { return SetAces(); }},
      {"get aces", [this] { return GetAces(); }},
      {"delete aces", [this] { return hdfsDeleteAces(fs_, path()) == 0; }},
      {"path", [this] { return hdfsGetPathFromFid2(fs_, 2049, 16 + Below(9), 0, text_) == 0; }},
  };

  std::mt19937 random_;
  // Neither is owned; main keeps both until the users are gone.
  Damage* const damage_;
  StandInCluster* const cluster_;
  hdfsFS fs_ = nullptr;
  hdfsFile file_ = nullptr;
  std::string path_, other_;
  char text_[4096] = {};
  std::atomic<const char*> doing_{"start"};
  std::atomic<Clock::time_point> since_{Clock::now()};
  std::atomic<int> numCalls_{0}, numGood_{0};
};

// Symbolic links, of which some lead to themselves.
void AddLinks(StandInCluster& cluster, const char* directory,
              std::initializer_list<const char*> targets) {
  auto* const parent = cluster.Walk(directory);
  // Numbers start from 0 in each directory, which gives the names that AnyPath tries. In the root,
  // link1 gets the target "/link1" and so leads to itself.
  for (int number = 0; const char* target : targets) {
    auto* const link = cluster.tree.Create(*parent, kivo::fs::FTSymlink, parent->fid.cid);
    link->target = target;
    cluster.tree.Link(parent, "link" + std::to_string(number++), link);
  }
}

long MemoryInUse() {
  long total = 0, resident = 0;
  // The second number in statm is the resident size in pages.
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * sysconf(_SC_PAGESIZE);
}

}  // namespace

int main(int argc, char** argv) {
  const int seed = argc > 1 ? atoi(argv[1]) : 1;
  const std::chrono::seconds duration(argc > 2 ? atoi(argv[2]) : 3);
  const int numThreads = argc > 3 ? atoi(argv[3]) : 4;

  using namespace kivo::fs::standin;  // NOLINT
  Damage damage(seed);                // the cluster needs it until its end
  // The seed also chooses the set-up, here and further down, by its remainders by 2, 3, 4 and 8.
  // The combinations repeat after 24 seeds, so one seed alone covers little: 1 has erasure coding
  // but no sealed tier data, 6 the reverse.
  StandInCluster cluster({.servers = 2,
                          .divas = 2,
                          .replicas = 2,
                          .compressor = seed % 4,
                          .serverKey = seed % 3 ? "" : RandomBytes(kKeySize)});
  StandInCluster other({.name = "other"});
  cluster.AddVolume("volume", "/volume");
  cluster.AddVolume("volume", "/volume/volume");  // the same one, within itself
  AddLinks(cluster, "/", {"a", "/link1", "/kivo/other/a"});
  AddLinks(cluster, "/volume", {"../link2", "b/../link1/a"});
  cluster.tables().AddTable("/table", {.splits = {"k00000030", "k00000060"}, .wireSecure = true});
  // Gives the table a replica, so that ReadListing has an entry with a uuid and a column to read.
  cluster.tables().ChangeSchema(cluster.tables().Find("/table"), [](Schema& schema) {
    kivo::fs::TableReplicaDesc& replica = schema.replicas.emplace_back();
    replica.set_tableuuid(NewUuid());
    replica.add_qualifiers()->set_family(1);
  });
  const auto stream = cluster.streams().AddStream("/stream", {.partitions = 2});
  cluster.streams().SetTopic(stream, "filled", 2);
  for (const int id : {0, 1}) {
    cluster.streams().Append({stream, "filled", id}, {200, {"key", "value", {{"h", "v"}}}});
  }
  const KivoHome home(
      {&cluster, &other},
      {{"fs.kivo.hardmount", "false"}, {"fs.kivo.io.remoteonly", seed % 8 < 4 ? "true" : "false"}});
  kivo::fs::UnreachableDivas::directory = home.path().c_str();
  kivo::fs::FakeClock clock;
  AddTieredFile(cluster);
  cluster.tier().Enable({.erasureCoded = seed % 2 == 1, .sealsData = seed % 3 == 0, .clock = [&] {
                           return clock.NowMillis();
                         }});
  cluster.Inject(cluster.kAny, cluster.kAny, damage.fault(), cluster.kAlways);

  std::vector<std::unique_ptr<User>> users;
  for (int i = 0; i < numThreads; ++i) {
    // Keeps the users' sequences apart: seed 1 gives 100 to 103 with four threads, seed 2 starts
    // at 200.
    users.push_back(std::make_unique<User>(seed * 100 + i, &damage, &cluster));
  }
  // Declared after users, so it is destroyed first and joins the threads while their users still
  // exist.
  std::vector<std::jthread> threads;
  const auto end = Clock::now() + duration;
  // u is copied into the lambda, since user refers to the next element by the time the thread may
  // start.
  for (const auto& user : users) threads.emplace_back([&, u = user.get()] { u->Run(end); });
  int numCalls = 0, numGood = 0;
  for (const auto& user : users) {
    // Users are watched one after another, each until its thread has reported null.
    while (const char* doing = user->doing()) {
      // A location service that puts off the list of its servers is asked until it tells.
      const auto lists = [&] { return cluster.calls(2345, 5); };
      const uint64_t before = lists();
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      // The count rises with the requests of any thread. Together with a call older than 10
      // seconds it is taken as a sign of waiting, and the damage is lifted.
      if (lists() > before && Clock::now() - user->since() > std::chrono::seconds(10)) {
        damage.Set(0, false);
      }
      if (Clock::now() - user->since() > kLongestCall) Fail(doing, "does not return");
      // Busy rows, busy gateways and moving tablets are waited for as long as it takes.
      if ((doing == kTableCall || doing == kTierCall) &&
          Clock::now() - user->since() > std::chrono::seconds(1)) {
        // Repeated in each round of 20 ms, because another user may have set the damage again in
        // the meantime.
        damage.Set(0, false);
      }
      // Measures the whole process; the call named is merely the one being watched.
      if (MemoryInUse() > kMostMemory) Fail(doing, "takes too much memory");
    }
    numCalls += user->numCalls();
    numGood += user->numGood();
  }
  // The share of successes is only reported. Whatever counts as a failure has left through Fail,
  // so reaching this line means a good run.
  printf("seed %d: %d calls, %d of them successful\n", seed, numCalls, numGood);
  return 0;
}
