// One of four servers keeps its connections and answers nothing. Through each interface a host asks
// for what that server has, more often than there are threads for it. Nothing else suffers.
#include <fcntl.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "include/kivo/gni.h"
#include "include/kivo/hdfs.h"
#include "include/kivo/kivo_daemon.h"
#include "include/kivo/streams.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/eventually.h"
#include "testing/table_calls.h"

extern "C" GniFileClientCalls gniFileClientCalls;

namespace kivo::fs {
namespace {

using std::chrono::steady_clock;

// More than the 4 that the fixture sets for fs.kivo.threads and fs.kivo.pool.threads, so calls
// that each held a thread while waiting would use them all up.
constexpr int kCalls = 30;  // of each kind that the silent server leaves unanswered
// The index of the frozen server. It also serves as the divisor that spreads the other containers,
// so it has to be the last of the four.
constexpr int kSilent = 3;
// Up to 3 s pass where a pool has to start a thread. The rest is for a machine that is loaded.
constexpr std::chrono::seconds kSoon{10};

// Atomic because calls end on many threads. The test sets it to 0 after the first Use, since the
// setup of a host may have raised it.
std::atomic<int> g_ended;  // of the calls that came back late
// Has the shape of a callback, so that fileOpen and lookup_async_ll can take it directly. It
// counts that a call came back, whatever its result.
void Ended(void*, int) { ++g_ended; }

// The test drives a host in a fixed order: Use, then the freeze, Ask, Use twice, Close, the thaw,
// and CloseRest once the late calls are in. Use and Close then run on another thread than Ask, but
// never at the same time, so hosts need no locks between these methods.
class Host {
 public:
  virtual ~Host() = default;
  // The number has to match exactly how often g_ended will rise, because the test waits for the
  // two to be equal.
  virtual int Ask() = 0;         // starts calls that stay unanswered, and gives how many
  virtual void Use() = 0;        // what others have
  virtual void Close() = 0;      // what has nothing left to store or commit
  virtual void CloseRest() = 0;  // once all are answered
};

void Store(hdfsFS fs, const char* path) {
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  // Leaves only this function when the open fails, since the calls below need a file. The caller
  // goes on.
  ASSERT_TRUE(file) << errno;
  EXPECT_EQ(hdfsWrite(fs, file, "text", 4), 4);
  EXPECT_EQ(hdfsCloseFile(fs, file), 0);
}
void Load(hdfsFS fs, const char* path) {
  char text[4];
  hdfsFile file = hdfsOpenFile(fs, path, O_RDONLY, 0, 0, 0);
  ASSERT_TRUE(file) << errno;
  EXPECT_EQ(hdfsRead(fs, file, text, 4), 4);
  EXPECT_EQ(hdfsCloseFile(fs, file), 0);
}

// These calls block, so each late one needs a thread: 30 readers and 8 writers, which makes Ask
// give 38. There are two connections so that Close can end one while calls still hang on the
// other.
class Files : public Host {
 public:
  Files() {
    Store(fs_, "/far/f");
    // Opened before the freeze, like the files to write, so that Close has a handle on /far that
    // owes the server nothing.
    read_ = hdfsOpenFile(other_, "/far/f", O_RDONLY, 0, 0, 0);
    for (size_t i = 0; i < std::size(written_); ++i) {
      written_[i] = hdfsOpenFile(fs_, ("/far/" + std::to_string(i)).c_str(), O_WRONLY, 0, 0, 0);
    }
  }
  int Ask() override {
    for (int i = 0; i < kCalls; ++i) {
      threads_.emplace_back([this] {
        Load(fs_, "/far/f");
        Ended(nullptr, 0);
      });
    }
    // More buffers than the process sends at a time.
    for (hdfsFile file : written_) {
      threads_.emplace_back([this, file] {
        for (tOffset i = 0; i < 150; ++i) {
          // The bytes lie 100,000 apart, the last at 14,900,000, so that neighbouring writes do
          // not run together in one small range. The eight files make 1,200 such writes.
          EXPECT_EQ(hdfsPwrite(fs_, file, i * 100'000, "x", 1), 1);
        }
        EXPECT_EQ(hdfsCloseFile(fs_, file), 0);
        // Counted after the close, so a writer counts once, and only when all it wrote has been
        // dealt with.
        Ended(nullptr, 0);
      });
    }
    return threads_.size();
  }
  void Use() override {
    Store(fs_, "/f");
    Load(fs_, "/f");
  }
  void Close() override {
    EXPECT_EQ(hdfsCloseFile(other_, read_), 0);
    EXPECT_EQ(hdfsDisconnect(other_), 0);
  }
  void CloseRest() override {
    // Joins the threads, which still use fs_ until they end. The disconnect must not come before
    // that.
    threads_.clear();
    EXPECT_EQ(hdfsDisconnect(fs_), 0);
  }

 private:
  const hdfsFS fs_ = hdfsConnect("default", 0);
  const hdfsFS other_ = hdfsConnectNewInstance("default", 0);
  hdfsFile read_;
  hdfsFile written_[8];
  // Declared last and so destroyed first: the threads use the members above.
  std::vector<std::jthread> threads_;
};

// Calls go through a table of functions and end in a callback, so Ask needs no threads of its own.
// The constructor creates /far/f while its server answers, and Ask then only opens it.
class Gateway : public Host {
 public:
  Gateway() {
    EXPECT_EQ(calls_.fsAsyncInit(4), 0);
    Await([&](auto... end) { calls_.getFS("default", false, &fs_, end...); });
    OpenAndClose("/far/f", O_CREAT | O_WRONLY);
  }
  int Ask() override {
    for (int i = 0; i < kCalls; ++i) {
      // The handle is stored through the pointer when the call ends, long after Ask has returned.
      // That is why late_ is a member, and why CloseRest may read it only after the thaw.
      calls_.fileOpen(fs_, "/far/f", O_RDONLY, 0, &late_[i], &Ended, nullptr);
    }
    return kCalls;
  }
  void Use() override { OpenAndClose("/f", O_CREAT | O_WRONLY); }
  // No idle handle is kept here, as OpenAndClose closes what it opens.
  void Close() override {}
  void CloseRest() override {
    for (const uint64_t file : late_) {
      Await([&](auto... end) { calls_.fileClose(file, end...); });
    }
  }

 private:
  // Makes a call with a callback block. The caller's lambda receives the callback and its argument
  // as a pack and passes them on as the last two arguments. The promise can live on the stack
  // because get() returns only after the callback has set it.
  template <class Call>
  static void Await(Call call) {
    std::promise<int> result;
    const auto done = [](void* arg, int err) {
      static_cast<std::promise<int>*>(arg)->set_value(err);
    };
    // The plus turns the lambda into a plain function pointer, which is the type the calls take.
    call(+done, &result);
    EXPECT_EQ(result.get_future().get(), 0);
  }
  void OpenAndClose(const char* path, int flags) {
    uint64_t file = 0;
    Await([&](auto... end) { calls_.fileOpen(fs_, path, flags, 0666, &file, end...); });
    Await([&](auto... end) { calls_.fileClose(file, end...); });
  }

  const GniFileClientCalls& calls_ = gniFileClientCalls;
  uint64_t fs_ = 0;
  uint64_t late_[kCalls] = {};
};

// Blocking and asynchronous calls on one connection. The constructor collects what Ask needs, the
// credentials and the fid of /far, while all servers still answer.
class Daemon : public Host {
 public:
  Daemon() {
    init_params_t params = {};
    EXPECT_EQ(fuseInit(nullptr, &params), 0);
    EXPECT_EQ(fuseConnectCluster("default", &fs_, nullptr), 0);
    EXPECT_EQ(fusePopulateUserInfo(fs_, 0, 0, 0), 0);
    FuseCreds root = {};
    std::promise<void> known;
    const auto done = [](void* arg, int) { static_cast<std::promise<void>*>(arg)->set_value(); };
    get_client_creds(fs_, &root, &creds_, done, &known, nullptr);
    known.get_future().wait();
    for (const char* path : {"/f", "/far/f"}) {
      hdfsFile file = fuseCreateFile(fs_, path, O_WRONLY, 0, 0666);
      EXPECT_EQ(fuseWrite(fs_, file, "text", 4, 0), 4);
      EXPECT_EQ(fuseCloseFile(fs_, file), 0);
    }
    read_ = fuseOpenFile(fs_, "/far/f", O_RDONLY, 0, 0);
    FuseFid top;
    // Walks from the root to /far, so that Ask starts right at the directory. attrs_[0] is only
    // scratch space here, and the first lookup of Ask gets it again.
    EXPECT_EQ(getattrpath_ll(fs_, "/", &top, &attrs_[0]), 0);
    EXPECT_EQ(lookup_ll(fs_, &top, "far", &far_, &attrs_[0]), 0);
  }
  int Ask() override {
    for (int i = 0; i < kCalls; ++i) {
      // Names "0" to "29" were never created, so each lookup asks for something new. Names, fids
      // and attributes are members so that the pointers stay good until the lookups end.
      names_[i] = std::to_string(i);
      lookup_async_ll(fs_, &far_, names_[i].c_str(), &fids_[i], &attrs_[i], creds_, &Ended, nullptr,
                      nullptr);
    }
    return kCalls;
  }
  void Use() override {
    char text[4];
    hdfsFile file = fuseOpenFile(fs_, "/f", O_RDONLY, 0, 0);
    EXPECT_EQ(fuseRead(fs_, file, text, 4, 0, 0, 0), 4);
    EXPECT_EQ(fuseCloseFile(fs_, file), 0);
  }
  void Close() override { EXPECT_EQ(fuseCloseFile(fs_, read_), 0); }
  void CloseRest() override {
    // The late lookups were given these credentials, so they are cleared only after the last has
    // ended.
    clear_client_creds(fs_, creds_);
    EXPECT_EQ(hdfsDisconnect(fs_), 0);
  }

 private:
  hdfsFS fs_ = nullptr;
  void* creds_ = nullptr;
  hdfsFile read_;
  FuseFid far_;
  std::string names_[kCalls];
  FuseFid fids_[kCalls] = {};
  FuseFileAttr attrs_[kCalls] = {};
};

// Two clients share a connection, so that idle_ can be destroyed while client_ has calls waiting.
// The constructor uses /far/t fully but only opens /far/u, which leaves the places of its rows to
// be found during Ask.
class TableClient : public Host {
 public:
  TableClient() {
    EXPECT_EQ(hb_connection_create(nullptr, nullptr, &connection_), 0);
    EXPECT_EQ(hb_client_create(connection_, &client_), 0);
    EXPECT_EQ(hb_client_create(connection_, &idle_), 0);
    PutAndGet("/far/t");
    hb_admin_t admin;
    EXPECT_EQ(hb_admin_create(connection_, &admin), 0);
    EXPECT_EQ(hb_admin_table_enabled(admin, nullptr, "/far/u"), 0);  // opens it
    EXPECT_EQ(pelq::Await(hb_admin_destroy, admin), 0);
  }
  int Ask() override {
    hb_multiget_send(client_, pelq::NewMultiGet("/far/t", manyKeys_), &AllAnswered, nullptr);
    for (int i = 0; i < kCalls; ++i) {
      hb_put_t put = pelq::NewPut("/far/t", kKey, kCell);
      // Keeps the put from waiting in a buffer for others, so that each of the 30 is sent by
      // itself.
      hb_mutation_set_bufferable(put, false);
      hb_mutation_send(client_, put, &Answered, nullptr);
    }
    // So many that the table has too much on its way long before the last.
    for (int i = 0; i < kMany; ++i) {
      // 500 values of 16 KiB come to about 7.8 MiB, while the fixture sets
      // db.kivo.putbuffer.threshold.mb to 1.
      hb_mutation_send(client_, pelq::NewPut("/far/t", kKey, kLarge), &Answered, nullptr);
    }
    for (int i = 0; i < kMany; ++i) {
      hb_get_send(client_, pelq::NewGet("/far/t", "other"), &Answered, nullptr);
      hb_increment_t add = pelq::NewMutation(hb_increment_create, "/far/t", "count");
      hb_increment_add_column(add, &kCell, 1);
      hb_mutation_send(client_, add, &Changed, nullptr);
      // Nobody has asked yet where the rows of this table are.
      hb_mutation_send(client_, pelq::NewPut("/far/u", kKey, kCell), &Answered, nullptr);
    }
    // One multiget, 30 single puts, and four calls for each of 500 rounds: a large put, a get, an
    // increment and a put to /far/u. That is 2,031, to which SendTooMany adds its own. The
    // multiget counts once, though its 15,000 keys take 150 requests.
    return 1 + kCalls + 4 * kMany + pelq::SendTooMany(client_, "/far/t", &g_ended);
  }
  void Use() override { PutAndGet("/t"); }
  void Close() override { EXPECT_EQ(pelq::Await(hb_client_destroy, idle_), 0); }
  void CloseRest() override {
    EXPECT_EQ(pelq::Await(hb_client_destroy, client_), 0);
    EXPECT_EQ(hb_connection_destroy(connection_), 0);
  }

 private:
  static constexpr std::string_view kKey = "key";
  static constexpr int kMany = 500;  // more than a pool ever has threads
  static inline const hb_cell_t kCell = pelq::CellOf("f", "q", "value");
  // Stands before kLarge, which is made from it: these members are initialised in the order of
  // their declaration.
  static inline const std::string kLargeValue = std::string(16 << 10, 'v');
  static inline const hb_cell_t kLarge = pelq::CellOf("f", "q", kLargeValue);

  // Serves gets and puts alike and tells them apart by the result: a get brings one, even for a
  // row that nobody stored, and a put brings none. The handle is destroyed before the call is
  // counted, so that the client can be destroyed once the count is reached.
  static void Answered(int32_t err, hb_client_t, void* handle, hb_result_t result, void*) {
    EXPECT_EQ(err, 0);
    if (result) hb_result_destroy(result);
    result ? hb_get_destroy(handle) : hb_mutation_destroy(handle);
    Ended(nullptr, 0);
  }
  // An increment brings a result too, and Answered would take it for a get and destroy it as one.
  static void Changed(int32_t err, hb_client_t, hb_mutation_t change, hb_result_t result, void*) {
    EXPECT_EQ(err, 0);
    hb_result_destroy(result);
    hb_mutation_destroy(change);
    Ended(nullptr, 0);
  }
  static void AllAnswered(int32_t err, hb_client_t, hb_multiget_t get, hb_result_t* rows, void*) {
    EXPECT_EQ(err, 0);
    // The number of rows comes from the multiget, so they are destroyed before it.
    for (int i = 0; i < pelq_multiget_get_batch_size(get); ++i) hb_result_destroy(rows[i]);
    hb_multiget_destroy(get);
    Ended(nullptr, 0);
  }
  void PutAndGet(std::string_view table) {
    pelq::Answer stored;
    hb_put_t put = pelq::NewPut(table, kKey, kCell);
    hb_mutation_set_bufferable(put, false);
    hb_mutation_send(client_, put, &pelq::Answer::OfRow, &stored);
    EXPECT_EQ(stored.Wait(), 0);
    hb_mutation_destroy(put);
    pelq::Row row;
    EXPECT_EQ(pelq::Fetch(client_, pelq::NewGet(table, kKey), &row), 0);
    // Each put goes to the same column of the same row, so one cell is found however often this
    // runs.
    EXPECT_EQ(row.cells.size(), 1u);
  }

  hb_connection_t connection_ = nullptr;
  hb_client_t client_ = nullptr, idle_ = nullptr;
  // A request takes 100: they are more than a pool ever has threads.
  const std::vector<std::string> manyKeys_ = std::vector<std::string>(15'000, "many");
};

// Producers and consumers are created by functions of the same shape, so one helper serves both.
// The two handles are made from one configuration, which is destroyed here.
void MakeTwo(int32_t (*create)(streams_config_t, void**), void** first, void** second) {
  streams_config_t config;
  EXPECT_EQ(streams_config_create(&config), 0);
  EXPECT_EQ(streams_config_set(config, "streams.buffer.max.time.ms", "20"), 0);
  // A consumer without a position starts at the first record, so one that was stored before its
  // first fetch is not passed over.
  EXPECT_EQ(streams_config_set(config, "auto.offset.reset", "earliest"), 0);
  EXPECT_EQ(create(config, first), 0);
  EXPECT_EQ(create(config, second), 0);
  EXPECT_EQ(streams_config_destroy(config), 0);
}

// Both producers send to /far and flush before the freeze, so idle_ has used the silent server but
// has nothing left to store when Close destroys it.
class Producer : public Host {
 public:
  Producer() {
    MakeTwo(&streams_producer_create, &producer_, &idle_);
    for (streams_producer_t producer : {producer_, idle_}) {
      Send(producer, "/far/s:t", 0);
      EXPECT_EQ(streams_producer_flush(producer), 0);
    }
    g_ended = 0;
  }
  int Ask() override {
    // Partition 0 was used by the setup. Ask takes 1 to 30, one for each record, which is why the
    // fixture gives the topic 31.
    for (int i = 1; i <= kCalls; ++i) Send(producer_, "/far/s:t", i);
    return kCalls;
  }
  void Use() override {
    // Read before the send, as the callback may run before the next line does.
    const int before = stored_;
    Send(producer_, "/s:t", 0);
    EXPECT_TRUE(Eventually([&] { return stored_ > before; }));
  }
  void Close() override { EXPECT_EQ(streams_producer_destroy(idle_), 0); }
  void CloseRest() override {
    EXPECT_EQ(streams_producer_destroy(producer_), 0);
    // Partitions go after both producers, when no record made with one can still be on its way.
    for (streams_topic_partition_t partition : partitions_) {
      streams_topic_partition_destroy(partition);
    }
  }

 private:
  void Send(streams_producer_t producer, const char* topic, int id) {
    // The reference holds only until the next emplace_back, so it is not kept beyond this call.
    // The vector keeps the handle for CloseRest.
    streams_topic_partition_t& partition = partitions_.emplace_back();
    EXPECT_EQ(streams_topic_partition_create(topic, id, &partition), 0);
    streams_producer_record_t record;
    EXPECT_EQ(streams_producer_record_create(partition, "k", 1, "value", 5, &record), 0);
    const auto stored = [](int32_t err, streams_producer_record_t record, int, int64_t, void* arg) {
      EXPECT_EQ(err, 0);
      streams_producer_record_destroy(record);
      ++*static_cast<std::atomic<int>*>(arg);
    };
    // Picks the counter: "/far/s:t" has an f after the slash and raises g_ended, "/s:t" raises
    // stored_, which Use watches.
    const bool isFar = topic[1] == 'f';
    EXPECT_EQ(streams_producer_send(producer, record, stored, isFar ? &g_ended : &stored_), 0);
  }

  streams_producer_t producer_, idle_;
  std::vector<streams_topic_partition_t> partitions_;
  std::atomic<int> stored_ = 0;
};

// Both consumers are assigned a partition on either side of the freeze, so one that waits for /far
// must still deliver from /s.
class Consumer : public Host {
 public:
  Consumer() {
    for (const char* topic : {"/s:t", "/far/s:t"}) {
      EXPECT_EQ(streams_topic_partition_create(topic, 0, &partitions_.emplace_back()), 0);
    }
    MakeTwo(&streams_consumer_create, &consumer_, &idle_);
    for (streams_consumer_t consumer : {consumer_, idle_}) {
      EXPECT_EQ(streams_consumer_assign_partitions(consumer, partitions_.data(), 2), 0);
    }
  }
  // Fetching from the assigned /far partition goes on without a call, so there is nothing to count
  // and g_ended stays 0.
  int Ask() override { return 0; }  // it always does
  void Use() override {
    producer_.Use();
    // A poll can end after 100 ms with nothing, so this goes on until a record comes. The loop has
    // no limit of its own; after the freeze EndsSoon notices when it takes too long.
    for (uint32_t count = 0; count == 0;) {
      streams_consumer_record_t* records;
      ASSERT_EQ(streams_consumer_poll(consumer_, 100, &records, &count), 0);
      if (count > 0) {
        EXPECT_EQ(streams_consumer_record_destroy(records[0]), 0);
      }
    }
  }
  void Close() override { EXPECT_EQ(streams_consumer_destroy(idle_), 0); }
  void CloseRest() override {
    EXPECT_EQ(streams_consumer_destroy(consumer_), 0);
    for (streams_topic_partition_t partition : partitions_) {
      EXPECT_EQ(streams_topic_partition_destroy(partition), 0);
    }
    // The inner producer is a host of its own and needs both steps, in this order. Use sends
    // through it, so it stays until the end.
    producer_.Close();
    producer_.CloseRest();
  }

 private:
  Producer producer_;
  streams_consumer_t consumer_, idle_;
  std::vector<streams_topic_partition_t> partitions_;
};

template <class T>
std::unique_ptr<Host> Make() {
  return std::make_unique<T>();
}

// Holds a function and not a finished Host, because parameters are made before a fixture, and with
// it the cluster, exists.
struct Interface {
  const char* name;
  std::unique_ptr<Host> (*make)();
};

class SilentServer : public testing::TestWithParam<Interface> {
 protected:
  SilentServer() {
    cluster.AddVolume("far", "/far");
    for (const auto& [cid, container] : cluster.containers) {
      const bool isFar = cluster.volumes[container.volume].name == "far";
      // For example, container 7 goes to server 1 and container 9 to server 0, unless they belong
      // to the volume "far".
      cluster.MoveContainer(cid, {isFar ? kSilent : static_cast<int>(cid % kSilent)});
    }
    for (const char* path : {"/t", "/far/t", "/far/u"}) cluster.tables().AddTable(path);
    for (const char* path : {"/s", "/far/s"}) {
      cluster.streams().SetTopic(cluster.streams().AddStream(path), "t", 1 + kCalls);
    }
  }

  // On a thread of its own, so that what hangs fails the test and does not hang it.
  void EndsSoon(const char* what, std::function<void()> work) {
    const auto start = steady_clock::now();
    const auto ended = std::async(std::launch::async, std::move(work));
    if (ended.wait_for(kSoon) == std::future_status::ready) return;
    // Without this, work that waits for the silent server would never end, and neither would the
    // wait below. The time reported therefore includes what the work still took after the thaw.
    cluster.server(kSilent).Thaw();
    ended.wait();
    ADD_FAILURE() << what << " took " << (steady_clock::now() - start) / std::chrono::seconds(1)
                  << " s";
  }

  standin::StandInCluster cluster{{.servers = 4}};
  // Declared after the cluster, whose address it takes.
  const standin::KivoHome home{{&cluster},
                               {{"fs.kivo.threads", "4"},
                                {"fs.kivo.pool.threads", "4"},
                                {"fs.kivo.pool.queue.max_size", "3000"},
                                {"db.kivo.putbuffer.threshold.mb", "1"}}};
};

TEST_P(SilentServer, IsFeltOnlyByWhoAsksForWhatItHas) {
  const std::unique_ptr<Host> host = GetParam().make();
  // Once before the freeze, so that what a first use has to set up is not measured later.
  host->Use();
  g_ended = 0;
  cluster.server(kSilent).Freeze();
  const int asked = host->Ask();
  EndsSoon("a call about another server", [&] { host->Use(); });
  EndsSoon("the next", [&] { host->Use(); });
  EndsSoon("closing what needs nothing", [&] { host->Close(); });
  // Shows that the late calls were indeed still waiting while the others got through. Otherwise
  // the steps above would prove little.
  EXPECT_EQ(g_ended, 0);
  cluster.server(kSilent).Thaw();
  EXPECT_TRUE(Eventually([&] { return g_ended == asked; })) << g_ended << " of " << asked;
  host->CloseRest();
}

// The last argument names each test after its interface, so a new entry needs a name of its own
// made of letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(
    , SilentServer,
    testing::Values(Interface{"Files", &Make<Files>}, Interface{"Gateway", &Make<Gateway>},
                    Interface{"Daemon", &Make<Daemon>}, Interface{"Tables", &Make<TableClient>},
                    Interface{"Producer", &Make<Producer>}, Interface{"Consumer", &Make<Consumer>}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace kivo::fs
