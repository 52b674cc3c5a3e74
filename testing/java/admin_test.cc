// Java's natives for administration, through the shared library. The test has a client of its own.
#include <sys/stat.h>

#include <filesystem>
#include <future>
#include <latch>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/objectstore/steps.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/error.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/daemons.h"
#include "testing/cluster/object_store.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/cluster/tier.h"
#include "testing/java/java_test.h"

namespace kivo::fs::standin {
namespace {

using Ids = std::vector<uint32_t>;
using Keys = std::vector<std::string>;

// A lone 0xff begins a varint that has no end, so no protobuf type can parse it.
constexpr char kJunk[] = "\xff";  // no message

// Arguments as Admin.call reads them.
std::string Word(std::nullptr_t) { return "null"; }
// Hex digits hold no blanks or commas, so any bytes pass through the split into words, and they
// cannot be taken for "null".
std::string Word(const char* text) { return Hex(text); }
std::string Word(const std::string& bytes) { return Hex(bytes); }
std::string Word(const google::protobuf::MessageLite& m) { return Hex(m.SerializeAsString()); }
std::string Word(const Fid& fid) { return Hex(Text(fid)); }
template <class Number>
  requires std::is_integral_v<Number> || std::is_enum_v<Number>
std::string Word(Number number) {
  // Enumerations and booleans go as decimals too: true becomes 1.
  return std::to_string(static_cast<int64_t>(number));
}
template <class Item>
std::string Word(const std::vector<Item>& items) {
  // Each item gets a comma, the last one too, so Ids{2, 1} gives "2,1," and a vector of one
  // nullptr gives "null,", which differs from an empty vector.
  std::string word;
  for (const Item& item : items) word += Word(item) + ',';
  return word;
}

struct Native {
  // Joins the words with a blank before each, so {"gettableattr", "/t"} gets the words " 2f74". It
  // is not explicit, as the tables of cases below build it from braces.
  template <class... Arguments>
  Native(const char* name, const Arguments&... arguments)  // NOLINT: written in braces
      : name(name), words((std::string() + ... + (' ' + Word(arguments)))) {}
  std::string name;
  std::string words;
};

struct Outcome {
  int error = -1;
  int policy = 0;
  std::string trail;
  std::string result;  // the bytes of a byte array, else as Java prints it

  template <class Message>
  Message As() const {
    // A native that failed or gave bytes that do not parse is reported here, and the caller goes
    // on with whatever was read.
    Message message;
    EXPECT_TRUE(error == 0 && message.ParseFromString(result)) << error;
    return message;
  }
  std::string Brief() const { return std::to_string(error) + ' ' + result; }
};

// Lets a message be filled within an expression, so that the tables of cases can hold it as a
// constant.
template <class Message>
Message Made(const std::function<void(Message&)>& fill) {
  Message message;
  fill(message);
  return message;
}
// Takes any number of expressions joined by commas, as __VA_ARGS__ keeps them together; with none
// the message stays empty, hence maybe_unused.
#define MESSAGE(Type, ...) Made<Type>([&]([[maybe_unused]] Type& m) { __VA_ARGS__; })

TableReplicaDesc Replica(const char* path, const char* className = nullptr) {
  TableReplicaDesc replica;
  replica.set_clustername("other");
  replica.set_tablepath(path);
  if (className) replica.set_replicaclassname(className);
  return replica;
}

KvStoreKey Key(const char* text) {
  return MESSAGE(KvStoreKey, m.set_type(VarKey), m.set_varkey(text));
}

class JavaAdmin : public JavaTest {
 protected:
  JavaAdmin() {
    setenv("KIVO_IMPERSONATION_ENABLED", "", 1);
    std::filesystem::create_directories(home.path() + "/conf/proxy/root");
    chmod((home.path() + "/conf/proxy").c_str(), 0755);
    // Open to all, because tests also act for a user other than root.
    cluster.Walk("/")->attr->set_mode(0777);
  }

  // Also that no table is left open.
  void TearDown() override {
    if (vm) {
      // Java runs in this process, so the handle it gives as a decimal is the address of the
      // native client.
      auto& ofJava = *reinterpret_cast<KivClient*>(std::stoll(Java("Admin.handle")));
      const Fid fid = tables.Find("/t");
      EXPECT_FALSE(ofJava.itab_->Lookup({fid.cid, fid.cinum, fid.uniq}));
    }
    JavaTest::TearDown();
  }

  // Java answers with four words: error, policy, trail and result. The result comes last and in
  // hex, so it may be empty or hold blanks. A uid of -1 leaves the process's own user.
  Outcome Call(const Native& native, int uid = -1) {
    std::istringstream words(Java("Admin.call", native.name, uid, native.words));
    Outcome outcome;
    std::string digits;
    words >> outcome.error >> outcome.policy >> outcome.trail >> digits;
    outcome.result = FromHex(digits);
    return outcome;
  }
  // For those that return their code.
  int Code(const Native& native, int uid = -1) { return std::stoi(Call(native, uid).result); }

  template <class Request>
  Request Last(int procedure, int program = kTableServers) {
    const auto all = cluster.requests<Request>(program, procedure);
    // An empty request if there was none, so that a test fails on its fields and not on an empty
    // list.
    return all.empty() ? Request() : all.back();
  }

  // The servers read the tree on their own threads, hence the lock. The parent must exist, so
  // folders are added before what they hold.
  Node* Add(const std::string& directory, const std::string& name, FileType type) {
    std::lock_guard lock(cluster.mutex);
    Node* parent = cluster.Walk(directory);
    Node* node = cluster.tree.Create(*parent, type, parent->fid.cid);
    node->attr->set_mode(0777);
    cluster.tree.Link(parent, name, node);
    return node;
  }
  Node* AddStore() {
    Node* store = Add("/", "kv", FTKvstore);
    store->attr->set_keytype(VarKey);
    // Gives 26 entries, from "a" with the value "=a" to "z" with "=z".
    for (char key = 'a'; key <= 'z'; ++key) store->values[{key}] = {'=', key};
    return store;
  }

  // A file bears one number for a whole set of policies, 0 for none. The sets are not kept sorted,
  // so the result is sorted for comparing.
  Ids PoliciesOf(const Node* node) {
    std::lock_guard lock(cluster.mutex);
    const uint32_t composite = node->attr->compositepolicyid();
    Ids ids = composite ? cluster.composites.at(composite) : Ids();
    std::ranges::sort(ids);
    return ids;
  }

  static hdfsFS C() { return hdfsConnect("default", 0); }

  // Only root may act for others.
  const int user = getuid() == 0 ? 2 : -1;
  // The user that servers should see in requests made for user: 2, or the process's own when it
  // may not act for others.
  const uint32_t userId = getuid() == 0 ? 2 : getuid();
  Tables& tables = cluster.tables();
};

// ---- Tables

TEST_F(JavaAdmin, MakesFillsSplitsAndListsATable) {
  // Two split keys make three tablets. The result names the server that holds the table, and is
  // compared by its port.
  const Outcome made =
      Call({"createtable", "/t", nullptr, "", "", 0755, Keys{"k110", "k120"}, true, -1});
  const Fid t = tables.Find("/t");
  const int master = cluster.containers.at(t.cid).servers[0];
  EXPECT_TRUE(made.result.ends_with(':' + std::to_string(cluster.server(master).port())));
  EXPECT_EQ(Call({"getServerForCid", t.cid}).result, made.result);
  EXPECT_EQ(Call({"createcolumnfamily", "/t", "f", ""}).error, 0);
  Java("Admin.fill", "/t", 60);
  ASSERT_EQ(tables.Rows(t).size(), 60u);
  // Splits the last of the three, so that four are listed below.
  EXPECT_EQ(Call({"splittableregion", tables.TabletsOf(t)[2].fid, false}).error, 0);
  EXPECT_EQ(Call({"addtablereplica", "/t", Replica("/r"), nullptr}).error, 0);
  EXPECT_EQ(
      Call({"modifytableattr", "/t", MESSAGE(TableAttr, m.set_isolt(true)), "", false, 0}).error,
      0);
  const auto schema = Call({"gettableattr", "/t"}).As<GetTableSchemaResponse>();
  EXPECT_TRUE(schema.attr().isolt() && Fid(schema.tablefid()) == t);
  EXPECT_TRUE(Call({"gettablebasicattrs", "/t"}).As<OpenBasicAttrs>().isolt());
  EXPECT_EQ(Call({"listtablereplicas", "/t", 0, 0, 0, 0, 0})
                .As<TableReplicaListResponse>()
                .replicas_size(),
            1);
  // The reply has to carry the table's fid just when ACEs were asked for.
  for (const bool wantAces : {false, true}) {
    const auto list =
        Call({"listcolumnfamily", "/t", wantAces, false}).As<ColumnFamilyScanResponse>();
    ASSERT_EQ(list.cfattrlist_size(), 1);
    EXPECT_EQ(list.cfattrlist(0).schfamily().name(), "f");
    EXPECT_TRUE(!wantAces || Fid(list.tablefid()) == t);
  }

  const auto stored = tables.TabletsOf(t);
  ASSERT_EQ(stored.size(), 4u);
  // Path and fid must lead to the same list, in the order the server stores it, with usage for the
  // tablets: their rows add up to all sixty.
  for (const Native& list : {Native{"gettablets", "/t", "", "", true, false},
                             Native{"gettabletswithfid", t, "", "", true, true}}) {
    const auto listed = Call(list).As<TabletLookupResponse>();
    ASSERT_EQ(listed.desc_size(), 4);
    uint64_t rows = 0;
    for (int i = 0; i < 4; ++i) {
      EXPECT_TRUE(Fid(listed.desc(i).fid()) == stored[i].fid &&
                  listed.desc(i).endkey() == stored[i].end);
      rows += listed.desc(i).spaceusage().numrows();
    }
    EXPECT_EQ(rows, 60u) << list.name;
  }
  // The end key has a zero byte within it and must be passed with its length. It sorts before
  // k110, so the range stays in the first tablet; the next one is listed, but without usage.
  const auto some = Call({"gettablets", "/t", "", std::string("k11\0z", 5), true, false})
                        .As<TabletLookupResponse>();
  EXPECT_TRUE(some.desc(0).has_spaceusage() && !some.desc(1).has_spaceusage());
  EXPECT_EQ(Call({"tabletstat", stored[1].fid}).As<TabletStatResponse>().usage().numrows(), 10u);
  EXPECT_EQ(Call({"gettablestats", "/t", nullptr}).As<TableBasicStats>().numrows(), 60u);
  EXPECT_EQ(Call({"mergetableregion", stored[0].fid}).error, 0);
  EXPECT_EQ(tables.TabletsOf(t).size(), 3u);
}

TEST_F(JavaAdmin, RowsThatAnotherUserHasPutHoldNobodyUpForLong) {
  if (getuid() != 0) GTEST_SKIP() << "Only root can allow a process to act for others";
  tables.AddTable("/t");
  std::promise<std::function<void()>> answer;
  // Holds back the reply to the put for up to a minute, and hands the test a function that
  // releases it.
  const auto hold = [&](standin::Call& call) {
    answer.set_value(call.Hold(std::chrono::minutes(1), [](standin::Call&) {}));
  };
  cluster.Inject(kTableServers, PutProc, {0, hold});
  // This thread stays in its put until answerNow is called, so that call must come before the end
  // of the test, when the thread is joined.
  const std::jthread filler([this] { Java("Admin.fill", "/t", 1); });
  // Returns when the put has reached the server, so the listing surely meets rows in flight.
  const std::function<void()> answerNow = answer.get_future().get();
  const auto list = [this] { return Call({"gettablets", "/t", "", "", false, true}, 5000).error; };
  std::future<int> listed = std::async(std::launch::async, list);
  // Ten seconds are well below the minute of the hold, so a listing that waited for the put would
  // be noticed.
  EXPECT_EQ(listed.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  // Called before listed.get(), so that a listing which did wait ends too.
  answerNow();
  EXPECT_EQ(listed.get(), 0);
}

TEST_F(JavaAdmin, EstimatesARangeByItsShareOfTheTablets) {
  const Keys splits = {"1", "2", "3", "4", "5", "6", "7", "8", "9"};
  const Fid t = tables.AddTable("/t", {.splits = splits});
  const auto figures = [](auto* stats) {
    stats->set_numrows(1000);
    // Three times this overflows 64 bits, so the share has to be worked out in a wider type.
    stats->set_size(UINT64_MAX);
  };
  cluster.Inject(kTableServers, ColumnFamilyScanProc,
                 Fault::Alter<ColumnFamilyScanResponse>(
                     [=](auto& reply, auto&) { figures(reply.mutable_tablebasicstats()); }),
                 Procedures::kAlways);
  // Keys 25 to 45 touch the tablets that begin at 2, 3 and 4, three of the ten that nine splits
  // make. That gives 1000 * 3 / 10 = 300 rows, and for the size three tenths of UINT64_MAX,
  // rounded down; a double could not hold all its digits.
  const auto stats = Call({"getscanrangestats", "", t, "25", "45"}).As<TableBasicStats>();
  EXPECT_EQ(std::tuple(stats.numrows(), stats.size(), stats.numtablets()),
            std::tuple(300u, 5534023222112865484u, 3u));
}

TEST_F(JavaAdmin, TheKindOfAReplicaChoosesWhichSupportIsTold) {
  tables.AddTable("/t");
  // The server's reply carries all three states at once, and the native passes on one: the first
  // for a replica without a class, the second for ChangeLog, the third for kivodb.si.
  tables.Configure([](TableSettings& settings) {
    settings.replicaAdded.set_dcinfo(DC_ENABLED);
    settings.replicaAdded.set_cloginfo(CLOG_GATEWAYS_NOT_CONFIGURED);
    settings.replicaAdded.set_siinfo(SI_ENABLED);
  });
  EXPECT_EQ(Call({"addtablereplica", "/t", Replica("/a"), nullptr}).Brief(), "0 3");
  EXPECT_EQ(Call({"addtablereplica", "/t", Replica("/b", "ChangeLog"), nullptr}).Brief(), "0 4");
  EXPECT_EQ(Call({"addtablereplica", "/t", Replica("/c", "kivodb.si"), nullptr}).Brief(), "0 2");
  // A repeated replica gives EEXIST, 17, and still the state.
  EXPECT_EQ(Call({"addtablereplica", "/t", Replica("/a"), nullptr}).Brief(), "17 3");
  EXPECT_EQ(Call({"addtablereplica", "/none", Replica("/a"), nullptr}).Brief(), "2 0");
}

TEST_F(JavaAdmin, TurnsTheCompactionOfAStreamOnAndOff) {
  const Fid stream = cluster.streams().AddStream("/t");
  // Compaction does not reach the server as an attribute: the native takes it out of the request
  // and adds or removes a replica instead. The replicas the table has afterwards are returned.
  const auto turn = [&](CompactionConfig config) {
    const auto attr = MESSAGE(TableAttr, m.mutable_skarelattr()->set_compactionconfig(config));
    EXPECT_EQ(Call({"modifytableattr", "/t", attr, "", false, 0}).error, 0);
    EXPECT_FALSE(
        Last<AttrModifyRequest>(AttrModifyProc).attr().skarelattr().has_compactionconfig());
    return tables.SchemaOf(stream)->replicas;
  };
  const auto replicas = turn(CompactionEnable);
  ASSERT_EQ(replicas.size(), 1u);
  EXPECT_EQ(replicas[0].clustername(), "standin");
  EXPECT_EQ(replicas[0].rstate(), REPLICA_STATE_WAIT_TILL_BULKLOAD);
  EXPECT_EQ(replicas[0].qualifiers_size(), 1);
  // Turning it off twice is no error for a stream, whereas a plain table below gives ENOENT.
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(turn(CompactionDisable).empty());

  // Turned on where the cluster had another name, it is not off yet.
  EXPECT_EQ(Call({"addtablereplica", "/t", Replica("", "lcindex"), nullptr}).error, 0);
  const auto off =
      MESSAGE(TableAttr, m.mutable_skarelattr()->set_compactionconfig(CompactionDisable));
  EXPECT_EQ(Call({"modifytableattr", "/t", off, "", false, 0}).error, ENOENT);

  tables.AddTable("/plain");
  EXPECT_EQ(Call({"modifytableattr", "/plain", off, "", false, 0}).error, ENOENT);
}

// ---- Natives that pass a message on

// A request that has all that `wanted` has. Gives its user.
template <class Request>
std::function<uint32_t(const std::string&)> Has(const Request& wanted) {
  // Merging wanted into what was sent changes nothing if all its fields are there with equal
  // values. Where a request has the name "g" and "f" is wanted, the merged bytes differ. Repeated
  // fields would be appended and so differ too, which is why wanted must have none.
  return [wanted](const std::string& bytes) {
    Request sent;
    EXPECT_TRUE(sent.ParseFromString(bytes));
    Request merged = sent;
    merged.MergeFrom(wanted);
    EXPECT_EQ(Hex(merged.SerializePartialAsString()), Hex(sent.SerializePartialAsString()));
    return sent.creds().uid();
  };
}
#define HAS(Request, ...) Has(MESSAGE(Request, __VA_ARGS__))

TEST_F(JavaAdmin, ServersGetWhatJavaGaveInItsUsersNameAndJavaTheirReplies) {
  const Fid tablet = tables.TabletsOf(tables.AddTable("/t"))[0].fid, store = AddStore()->fid;
  Add("/", "f", FTRegular)->attr->set_uid(userId);
  cluster.MakeVolume("vol");
  const auto attr = MESSAGE(TableAttr, m.set_isolt(true));
  const auto family = MESSAGE(ColumnFamilyAttr, m.mutable_schfamily()->set_maxversions(7));
  const auto upstream = MESSAGE(TableUpstreamDesc, m.set_clustername("up"), m.set_tablepath("/u"));
  const auto setup = MESSAGE(TableReplAutoSetupInfo, m.set_createdirswithperms(0750));
  const auto replica = Replica("/r"), paused = MESSAGE(TableReplicaDesc, m.set_ispaused(true));
  const auto storeFid = MESSAGE(FidMsg, store.Put(&m));
  // The cases run in order on one cluster and lean on each other: family "g", replica "/r", the
  // attribute "user.a" and the link are made before they are read, changed or removed. Where
  // returnsReply is set, Java must get the server's reply byte for byte.
  const struct {
    Native native;
    int program, procedure;
    std::function<uint32_t(const std::string&)> check;
    bool returnsReply = false;
  } cases[] = {
      {{"createtable", "/new", nullptr, attr, "", 0750, nullptr, false, -1},
       kTableServers,
       TableCreateProc,
       HAS(TableCreateRequest, m.set_name("new"), *m.mutable_tattr() = attr,
           m.mutable_sattr()->set_mode(0750))},
      {{"gettableattr", "/t"},
       kTableServers,
       GetTableSchemaProc,
       HAS(GetTableSchemaRequest, m.set_wantattr(true))},
      {{"modifytableattr", "/t", attr, "", true, SPOP_REMOVE},
       kTableServers,
       AttrModifyProc,
       HAS(AttrModifyRequest, *m.mutable_attr() = attr, m.set_genuuid(true),
           m.set_securitypolicytagop(SPOP_REMOVE))},
      {{"createcolumnfamily", "/t", "g", family},
       kTableServers,
       ColumnFamilyCreateProc,
       HAS(ColumnFamilyCreateRequest, *m.mutable_cfattr() = family,
           m.mutable_schfamily()->set_name("g"))},
      {{"modifycolumnfamily", "/t", "g", family, SPOP_ADD},
       kTableServers,
       ColumnFamilyModifyProc,
       HAS(ColumnFamilyModifyRequest, *m.mutable_cfattr() = family, m.set_cfname("g"),
           m.set_securitypolicytagop(SPOP_ADD))},
      {{"deletecolumnfamily", "/t", "g"},
       kTableServers,
       ColumnFamilyDeleteProc,
       HAS(ColumnFamilyDeleteRequest, m.set_cfname("g"))},
      {{"addtablereplica", "/t", replica, setup},
       kTableServers,
       TableReplicaAddProc,
       HAS(TableReplicaAddRequest, *m.mutable_desc() = replica,
           *m.mutable_autosetupinfo() = setup)},
      {{"edittablereplica", "/t", "other", "/r", "", true, paused},
       kTableServers,
       TableReplicaEditProc,
       HAS(TableReplicaEditRequest, *m.mutable_replica() = paused, m.set_replicatablepath("/r"),
           m.set_allowallcfs(true))},
      {{"listtablereplicas", "/t", 1, 0, 0, 0, 0},
       kTableServers,
       TableReplicaListProc,
       HAS(TableReplicaListRequest, m.set_wantstats(true)),
       true},
      {{"listtablereplicas", "/t", 0, 1, 0, 0, 0},
       kTableServers,
       TableReplicaListProc,
       HAS(TableReplicaListRequest, m.set_skipfieldsreadpermcheck(true))},
      {{"listtablereplicas", "/t", 1, 0, 1, 0, 0},
       kTableServers,
       TableReplicaListProc,
       HAS(TableReplicaListRequest, m.set_getsindexes(false))},
      {{"listtablereplicas", "/t", 0, 0, 0, 1, 0},
       kTableServers,
       TableReplicaListProc,
       HAS(TableReplicaListRequest, m.set_getsindexes(true))},
      {{"listtablereplicas", "/t", 0, 0, 0, 0, 1},
       kTableServers,
       TableReplicaListProc,
       HAS(TableReplicaListRequest, m.set_getcompactinfo(true))},
      {{"removetablereplica", "/t", replica},
       kTableServers,
       TableReplicaRemoveProc,
       HAS(TableReplicaRemoveRequest, *m.mutable_desc() = replica)},
      {{"addtableupstream", "/t", upstream},
       kTableServers,
       TableUpstreamAddProc,
       HAS(TableUpstreamAddRequest, *m.mutable_desc() = upstream)},
      {{"listtableupstreams", "/t"},
       kTableServers,
       TableUpstreamListProc,
       HAS(TableUpstreamListRequest),
       true},
      {{"removetableupstream", "/t", upstream},
       kTableServers,
       TableUpstreamRemoveProc,
       HAS(TableUpstreamRemoveRequest, *m.mutable_desc() = upstream)},
      {{"setxattr", "/f", "user.a", "v"},
       kFileServers,
       SetXAttrProc,
       HAS(SetXAttrRequest, m.set_name("user.a"), m.set_value("v"))},
      {{"getxattr", "/f", "user.a"},
       kFileServers,
       GetXAttrProc,
       HAS(GetXAttrRequest, m.set_name("user.a")),
       true},
      {{"listxattr", "/f"}, kFileServers, ListXAttrProc, HAS(ListXAttrRequest), true},
      {{"removexattr", "/f", "user.a"},
       kFileServers,
       RemoveXAttrProc,
       HAS(RemoveXAttrRequest, m.set_name("user.a"))},
      {{"setace", "/f", "", true, "/kv"},
       kFileServers,
       SetXAttrProc,
       HAS(SetXAttrRequest, m.set_name("ace"), store.Put(m.mutable_hintace()))},
      {{"getace", "/f", -1},
       kFileServers,
       GetXAttrProc,
       HAS(GetXAttrRequest, m.set_name("ace")),
       true},
      {{"delace", "/f"}, kFileServers, RemoveXAttrProc, HAS(RemoveXAttrRequest, m.set_name("ace"))},
      {{"createVolLink", "vol", "/link", true, false},
       kFileServers,
       VolLinkAddProc,
       HAS(VolLinkAddRequest, m.set_name("link"), m.set_volname("vol"))},
      {{"deleteVolLink", "/link"},
       kFileServers,
       VolLinkRemoveProc,
       HAS(VolLinkRemoveRequest, m.set_name("link"))},
      {{"getContainerInfo", Ids{2049}},
       DivaProgramId,
       diva::ContainerLookupProc,
       HAS(diva::ContainerLookupRequest),
       true},
      // These take no user, and act for the thread's last.
      {{"packtableregion", tablet, ForcedCompactionTTL},
       kTableServers,
       TabletCompactProc,
       HAS(TabletCompactRequest, m.set_type(ForcedCompactionTTL))},
      {{"splittableregion", tablet, true},
       kTableServers,
       TabletSplitProc,
       HAS(TabletSplitRequest, tablet.Put(m.mutable_tablet()))},
      {{"lookupkv", "/kv", Key("b")},
       kFileServers,
       KvstoreLookupProc,
       HAS(KvstoreLookupRequest, *m.mutable_key() = Key("b")),
       true},
      {{"scankvgivenfid", storeFid, Key("b"), Key("y")},
       kFileServers,
       KvstoreScanProc,
       HAS(KvstoreScanRequest, *m.mutable_startkey() = Key("b"), *m.mutable_endkey() = Key("y")),
       true},
      {{"scanKV", "/kv", Key("z"), nullptr, 0, true},
       kFileServers,
       KvstoreScanProc,
       HAS(KvstoreScanRequest, m.set_fromfsck(true))},
  };
  Call({"gettableattr", "/t"});  // so that only the natives' own requests follow
  for (const auto& [native, program, procedure, check, returnsReply] : cases) {
    SCOPED_TRACE(native.name + native.words);
    std::string request, reply;
    // Changes nothing in the call and just copies both messages, under the lock because this runs
    // on a server's thread.
    cluster.Inject(program, procedure, {0, [&](standin::Call& call) {
                                          std::lock_guard lock(cluster.mutex);
                                          request = call.request.message;
                                          reply = call.reply.message;
                                        }});
    const Outcome outcome = Call(native, user);
    // Takes the hook away before the strings it refers to go out of scope.
    cluster.Heal();
    std::lock_guard lock(cluster.mutex);
    EXPECT_EQ(outcome.error, 0);
    // Run as root, the process is not user 2, so this proves that the request was sent in the name
    // Java gave.
    EXPECT_EQ(check(request), userId);
    EXPECT_TRUE(!returnsReply || outcome.result == reply);
  }
  EXPECT_GT(cluster.calls(kTableServers, TableReplicaStatsProc), 0u) << "for refreshNow";
}

TEST_F(JavaAdmin, ScansAStoreByItsPathOrFidAlsoWhenItWasReplaced) {
  const std::string byFid = "/.kivo::fid::" + Text(AddStore()->fid);
  EXPECT_EQ(Call({"scanKV", byFid, "", nullptr, 0, false}).As<KvList>().entries_size(), 26);
  // Ten entries from "c" on are c to l, so entry 9 is "=l".
  EXPECT_EQ(Call({"scanKV", "/kv", Key("c"), Key("x"), 10, false}).As<KvList>().entries(9).value(),
            "=l");
  // The first scan request passes and the second gets ESTALE, as from a store that was replaced
  // meanwhile. The caller must still see 26 entries.
  cluster.Inject(kFileServers, KvstoreScanProc, Fault::Status(ESTALE), 1, /*skip=*/1);
  EXPECT_EQ(Call({"scanKV", "/kv", nullptr, nullptr, 0, false}).As<KvList>().entries_size(), 26);
  EXPECT_EQ(Call({"lookupkv", "/kv", Key("none")}).Brief(), "2 null");
}

// ---- Policies

TEST_F(JavaAdmin, RandomChangesOfPoliciesAgreeWithAModel) {
  for (const char* name : {"a", "b", "c", "d", "e"}) cluster.AddPolicy(name);
  std::map<std::string, Node*> nodes;
  // Parents stand before what they hold, since Add needs them. The last letter tells the type: d
  // is a folder, anything else a file.
  for (const std::string path : {"/d", "/d/d", "/d/d/f", "/d/f", "/d/g", "/outside"}) {
    const size_t slash = path.rfind('/');
    nodes[path] = Add(path.substr(0, slash + 1), path.substr(slash + 1),
                      path.back() == 'd' ? FTDirectory : FTRegular);
  }
  // A recursive change that followed the link would alter /outside, which the model would not
  // expect.
  Add("/d", "link", FTSymlink)->target = "/outside";
  std::map<std::string, std::set<uint32_t>> model;
  cluster.composites[5] = {4, 1, 3};

  std::mt19937 random(1);  // NOLINT: the same every time
  const auto any = [&] { return std::next(nodes.begin(), random() % nodes.size()); };
  for (int step = 0; step < 100; ++step) {
    if (const auto node = any(); step % 4 == 0) {  // another client's, and out of order
      std::lock_guard lock(cluster.mutex);
      node->second->attr->set_compositepolicyid(5);
      model[node->first] = {1, 3, 4};
    }
    const int kind = random() % 3;
    Ids ids = {1, 2, 3, 4, 5};
    std::ranges::shuffle(ids, random);
    // Adding and removing take one to three policies, setting takes none to two: an empty list is
    // refused for adding, but for setting it clears.
    ids.resize(random() % 3 + (kind != 1));
    const std::string top = any()->first;
    const bool recursive = random() % 3 != 0;
    const char* names[] = {"addsecuritypolicies", "setsecuritypolicies", "removesecuritypolicies"};
    const Native change{names[kind], top, ids, recursive};
    ASSERT_EQ(Code(change), 0);
    for (const auto& [path, node] : nodes) {
      std::set<uint32_t>& has = model[path];
      // The slash keeps "/d" from matching a sibling whose name merely begins the same way, such
      // as "/dx".
      if (path == top || (recursive && path.starts_with(top + '/'))) {
        if (kind == 1) has.clear();
        // Adding and setting both insert; setting has emptied the set first.
        for (const uint32_t id : ids) kind == 2 ? (void)has.erase(id) : (void)has.insert(id);
      }
      ASSERT_EQ(PoliciesOf(node), Ids(has.begin(), has.end())) << step << path;
    }
    // Taken before the same change is made again, which must leave the counts alone: entries that
    // already fit are not written. Step 0 is let off, as its change may have had nothing to write.
    const uint64_t writes =
        cluster.calls(kFileServers, SetattrProc) + cluster.calls(kFileServers, SetattrSUProc);
    ASSERT_GT(writes + (step == 0), 0u);
    if (ids.empty()) continue;
    ASSERT_EQ(Code(change), 0);
    ASSERT_EQ(cluster.calls(kFileServers, SetattrProc) + cluster.calls(kFileServers, SetattrSUProc),
              writes);
  }
}

TEST_F(JavaAdmin, OneRefusedEntryFailsAWalkAndARefusedPolicyEndsIt) {
  const uint32_t good = cluster.AddPolicy("good"), refused = cluster.AddPolicy("refused", true);
  cluster.composites[5] = {refused};
  Node *top = Add("/", "d", FTDirectory), *first = Add("/d", "a", FTRegular);
  Node *middle = Add("/d", "b", FTRegular), *last = Add("/d", "c", FTRegular);
  middle->attr->set_compositepolicyid(5);
  // The file b already has the refused policy, so its set with good added is refused too. The walk
  // reports EPERM but still reaches c.
  EXPECT_EQ(Code({"addsecuritypolicies", "/d", Ids{good}, true}), EPERM);
  for (const Node* node : {top, first, last}) EXPECT_EQ(PoliciesOf(node), Ids{good});
  EXPECT_EQ(PoliciesOf(middle), Ids{refused});

  // Here the refused policy is among those asked for. A single audit for the whole call, not one
  // for each entry, shows that the walk ended at once.
  const uint64_t audits = cluster.calls(kFileServers, ExternalAuditProc);
  EXPECT_EQ(Code({"setsecuritypolicies", "/d", Ids{good, refused}, true}), EPERM);
  EXPECT_EQ(cluster.calls(kFileServers, ExternalAuditProc), audits + 1);

  cluster.AddVolume("volume", "/d/v");  // whose link has none
  EXPECT_EQ(Code({"addsecuritypolicies", "/d/v", Ids{good}, false}), 0);
  testing::internal::CaptureStdout();
  EXPECT_EQ(Code({"removesecuritypolicies", "/d/a", Ids{good}, true}), 0);
  EXPECT_EQ(Code({"printsecuritypolicies", "/d", true}), 0);
  // One line for each entry, the folder first; a has lost its policy and b still shows the refused
  // one.
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "/d good\n/d/a\n/d/b refused\n/d/c good\n/d/v good\n");

  // Policy numbers belong to a cluster, so this one is taken from the cluster that the path leads
  // into.
  const uint32_t there = other.AddPolicy("there");
  EXPECT_EQ(Code({"addsecuritypolicies", "/kivo/other", Ids{there}, false}), 0);
  std::lock_guard lock(other.mutex);
  EXPECT_NE(other.Walk("/")->attr->compositepolicyid(), 0u);
}

TEST_F(JavaAdmin, TellsPoliciesAndMasks) {
  cluster.AddPolicy("a");
  cluster.AddPolicy("b");
  // Nothing has been looked up yet; the list shows the policies that the client has met so far, as
  // the call after next confirms.
  EXPECT_EQ(Call({"getsecuritypolicyinfo"}).Brief(), "0 null");
  // Empty names are skipped, and the first unknown one ends the lookup with ENOENT: b was found
  // before it, and a does not appear.
  EXPECT_EQ(Call({"getsecuritypolicyids", "b,,none,a"}).Brief(), "2 [2]");
  EXPECT_EQ(Call({"getsecuritypolicyinfo"}).Brief(),
            "0 [KivoSecurityPolicy[policyID=2, policyName=b]]");
  EXPECT_EQ(Call({"getsecuritypolicyids", ",,"}).Brief(), "0 null");
  EXPECT_EQ(Call({"getsecuritypolicynames", Ids{2, 1}}).Brief(), "0 b,a");
  // The unknown 9 ends it the same way, with a as the names so far.
  EXPECT_EQ(Call({"getsecuritypolicynames", Ids{1, 9, 2}}).Brief(), "2 a");
  Java("Admin.masks");
}

// ---- Access control expressions

FileACEs Aces(std::initializer_list<std::pair<FSAccessType, const char*>> expressions) {
  FileACEs aces;
  for (const auto& [type, text] : expressions) {
    *aces.add_aces() = MESSAGE(FileACE, m.set_accesstype(type), m.set_boolexp(text));
  }
  return aces;
}

TEST_F(JavaAdmin, CAndJavaShareExpressionsAndAMergeDeniesNoLess) {
  Node* file = Add("/", "f", FTRegular);
  const auto stored = [&] {
    return Hex(Call({"getace", "/f", -1}).As<GetXAttrResponse>().value());
  };
  // Serialized messages can be joined end to end, so this adds one more entry to the list.
  const std::string ofUnknownType = "\x0a\x05\x08\x04\x12\x01p";
  // Of two entries for one type the last holds. What is stored has read before write, and lacks
  // iamaces and the entry of unknown type.
  FileACEs given = Aces({{AceWrite, "u:1"}, {AceRead, "p"}, {AceWrite, "u:7 g:8 |"}});
  given.set_iamaces(true);
  ASSERT_EQ(Code({"setace", "/f", given.SerializeAsString() + ofUnknownType, true, nullptr}), 0);
  EXPECT_EQ(stored(), Word(Aces({{AceRead, "p"}, {AceWrite, "u:7 g:8 |"}})));
  EXPECT_EQ(Call({"getuserpermission", "/f", AccessRead | AccessModify}, user).Brief(), "0 1");
  EXPECT_EQ(Call({"getuserpermission", "/none", AccessRead}).Brief(), "2 0");

  char buffer[200], expression[] = "u:9";
  hdfsFileAces ofC = {};
  ASSERT_EQ(hdfsGetAces(C(), "/f", buffer, sizeof buffer, &ofC), 0);
  EXPECT_STREQ(ofC.readAce, "p");
  ofC = {};
  ofC.readAce = expression;
  // With isSet the whole set is replaced: the write expression stored above is gone.
  ASSERT_EQ(hdfsSetAces(C(), "/f", &ofC, /*isSet=*/1, 0), 0);
  EXPECT_EQ(stored(), Word(Aces({{AceRead, " u:9"}})));

  FileACEs current = Aces({{AceRead, "u:9"}, {AceWrite, "u:1"}});
  *current.add_denyaces() = current.aces(1);
  current.set_noinherit(true);
  // Copied before preservemodebits is set, so the merge is expected to drop that flag while it
  // keeps the deny entry, noinherit and the read expression.
  FileACEs merged = current;
  merged.mutable_aces(1)->set_boolexp("p");
  current.set_preservemodebits(true);
  const auto store = [&](const std::string& value) {
    std::lock_guard lock(cluster.mutex);
    file->xattrs["ace"] = value;
  };
  store(current.SerializeAsString());
  ASSERT_EQ(Code({"setace", "/f", Aces({{AceWrite, "p"}}), false, nullptr}), 0);
  EXPECT_EQ(stored(), Word(merged));
  store(kJunk);
  // Merging into something unreadable would lose what it denied, so it fails instead of
  // overwriting.
  EXPECT_EQ(Code({"setace", "/f", merged, false, nullptr}), EIO);
}

TEST_F(JavaAdmin, AskingOneReplicaChangesNothingForOtherRequests) {
  Add("/", "f", FTRegular)->xattrs["ace"] = "";
  const std::vector<int> servers = cluster.containers.at(2049).servers;
  ScriptedPeer &master = cluster.server(servers[0]), &replica = cluster.server(servers[1]);
  // The container has two servers, so index 2 is one too many.
  EXPECT_EQ(Call({"getace", "/f", 2}).error, EINVAL);
  int index = 0;
  // Which index stands for which server is not known here, so they are tried until the replica has
  // been asked. The loop leaves index one past it, hence index - 1 below.
  for (; index < 2 && replica.calls(kFileServers, GetXAttrProc) == 0; ++index) {
    EXPECT_EQ(Call({"getace", "/f", index}).error, 0);
  }
  ASSERT_EQ(replica.calls(kFileServers, GetXAttrProc), 1u);

  std::function<void()> answer;
  std::latch isAsked(1);
  replica.Inject(kFileServers, GetXAttrProc, {0, [&](standin::Call& call) {
                                                // Written on the server's thread; the latch is
                                                // counted down afterwards, so the test may read
                                                // answer once wait has returned.
                                                answer = call.Hold(std::chrono::minutes(1),
                                                                   [](auto&) {});
                                                isAsked.count_down();
                                              }});
  const std::jthread reader([&] { EXPECT_EQ(Call({"getace", "/f", index - 1}).error, 0); });
  isAsked.wait();
  // A restart, and then more lost connections than a soft mount would bear.
  master.StopAndWait();
  master.Start();
  // The write goes to the master while the reader still waits for the replica. The reader's choice
  // of one server must not carry over to this request, which has to outlast the lost connections.
  master.Inject(kFileServers, SetXAttrProc, Fault::Drop(), 3);
  EXPECT_EQ(Code({"setxattr", "/f", "user.a", "v"}), 0);
  EXPECT_EQ(replica.calls(kFileServers, SetXAttrProc), 0u);
  // Releases the reader, which would otherwise keep the end of the test waiting for up to a
  // minute.
  answer();
}

// ---- Volumes, tiers and buckets

TEST_F(JavaAdmin, MountsSnapshotsAndUnmountsAVolume) {
  const int id = cluster.MakeVolume("vol");
  const uint32_t root = cluster.FindVolume(id, "")->cids[0];
  const Fid parent = Add("/", "mnt", FTDirectory)->fid;
  // The two natives report a missing parent differently: this one gives the error code, the next
  // one -1.
  EXPECT_EQ(Code({"mountVolume", "vol", "/none/v", nullptr, 0750}), ENOENT);
  EXPECT_EQ(Code({"deleteVolLink", "/none/v"}), -1);
  EXPECT_EQ(Code({"mountVolume", "vol", "/mnt/v", nullptr, 0750}, user), 0);
  EXPECT_EQ(Last<VolMountRequest>(VolMountProc, kFileServers).creds().uid(), userId);
  EXPECT_EQ(hdfsExists(C(), "/mnt/v"), 0);

  EXPECT_EQ(Code({"createSnapshot", "vol", id, root, "s", true, 77, nullptr}, user), 0);
  const auto snap = Last<SnapVolumeV2Request>(SnapVolumeV2Proc, kFileServers);
  EXPECT_TRUE(snap.ismirrorsnapshot() && snap.expirationtime() == 77 &&
              snap.creds().uid() == userId);
  EXPECT_EQ(Code({"createSnapshotLite", "vol", id, root, "s", false, 0, nullptr, 1}), EEXIST);

  EXPECT_EQ(
      Code({"unmountVolume", "vol", "/mnt/v", nullptr, parent.cid, parent.cinum, parent.uniq}), 0);
  EXPECT_FALSE(cluster.Walk("/mnt/v"));

  cluster.daemons().AddMember(other);
  EXPECT_EQ(Call({"fetchGNSClusters"}).As<diva::ClusterGroupListResponse>().status(), 0);
}

TEST_F(JavaAdmin, OffloadsAndRecallsAFile) {
  cluster.tier().Enable();
  Java("Cluster.file", "/f", 100'000);
  const auto run = [&](int op) {
    return Call({"tierOp", op, "/f", false, false, 0, 0, 0}).Brief();
  };
  for (const int op : {diva::FILE_OFFLOAD, diva::FILE_RECALL}) {
    std::string told = run(op);
    EXPECT_TRUE(told.starts_with("0 JNIFileTierStatus[status=12, gateway=[127.0.0.1]:")) << told;
    // The work goes on after the first answer, so the status is asked for until it is 0, ten times
    // at most. The opcode in the last answer names the operation polled for, not the poll.
    for (int polls = 0; polls < 10 && told.find("status=0,") == told.npos; ++polls) {
      told = run(diva::FILE_TIEROP_STATUS);
    }
    EXPECT_TRUE(told.ends_with("opcode=" + std::to_string(op) + "]")) << told;
    // Offloading purges data of the file, and after a recall none of it counts as purged.
    EXPECT_EQ(cluster.tier().CountPurged("/f") > 0, op == diva::FILE_OFFLOAD);
  }
  // An unknown operation is no error of the native itself: it gives 0 and puts EINVAL, 22, in the
  // status.
  EXPECT_TRUE(run(7).starts_with("0 JNIFileTierStatus[status=22, gateway=null"));
}

TEST_F(JavaAdmin, BucketsAreMadeAndRemovedForTheirOwnUser) {
  ObjectStores stores(&cluster);
  // A static, so this points the service at the cluster's own port for the whole process.
  HoststatsService::hoststatsPort_ = cluster.diva(0).port();
  std::string error;
  ASSERT_EQ(C()->client->createS3Account("sales", "acme", {}, &error), 0) << error;
  const std::string account = "/var/objstore/domains/sales/accounts/7";
  Add(account, "p", FTDirectory);
  const Native make{"creates3bucket", account + "/p", "b", "sales", 7, false, 5};

  // Leaves user 1 as the thread's last, so that a request sent without setting its own user would
  // show up under the wrong one.
  Call({"listxattr", "/"}, 1);
  EXPECT_EQ(Call(make, user).As<S3AddBucketResponse>().status(), 0);
  EXPECT_EQ(Last<S3BucketCreateFinishRequest>(S3BucketCreateFinishProc, kFileServers).creds().uid(),
            userId);
  // A bucket that exists is reported inside the reply, so Java gets a message and not a bare
  // error.
  const auto again = Call(make, user).As<S3AddBucketResponse>();
  EXPECT_EQ(again.status(), EEXIST);
  EXPECT_NE(again.errstring(), "");

  Call({"listxattr", "/"}, 1);
  EXPECT_EQ(Call({"removes3bucket", "b", "sales"}, user).As<S3RemoveBucketResponse>().status(), 0);
  EXPECT_EQ(Last<RmdirRequest>(RmdirProc, kFileServers).creds().uid(), userId);
  EXPECT_FALSE(cluster.Walk(account + "/p/b"));
}

// ---- Failures

TEST_F(JavaAdmin, BadArgumentsCostNoRequest) {
  const Fid t = tables.AddTable("/t");
  // Starts Java and its client before the counting begins, so that their own requests are not
  // taken for the natives'.
  Java("Admin.handle");
  std::atomic<int> requests = 0;
  for (const int program : {kFileServers, kTableServers}) {
    cluster.Inject(program, Procedures::kAny, {0, [&](auto&) { ++requests; }}, Procedures::kAlways);
  }
  // The faults are nulls where none may be, bytes that do not parse, numbers out of range,
  // malformed fids, a path that is too long, and the name "ace", which the plain attribute natives
  // refuse.
  const Native toErrorObject[] = {
      {"createtable", "/n", nullptr, kJunk, "", 0, nullptr, false, -1},
      {"createtable", "/n", nullptr, "", nullptr, 0, nullptr, false, -1},
      {"createtable", "/n", nullptr, "", "", 0, std::vector<std::nullptr_t>(1), false, -1},
      {"gettableattr", nullptr},
      {"gettablebasicattrs", nullptr},
      {"modifytableattr", "/t", "", kJunk, false, 0},
      {"modifytableattr", "/t", "", "", false, 4},
      {"createcolumnfamily", "/t", nullptr, ""},
      {"createcolumnfamily", "/t", "g", kJunk},
      {"modifycolumnfamily", "/t", "f", "", -1},
      {"deletecolumnfamily", "/t", nullptr},
      {"addtablereplica", "/t", "", kJunk},
      {"edittablereplica", "/t", "c", "/r", nullptr, false, ""},
      {"removetablereplica", "/t", nullptr},
      {"addtableupstream", "/t", kJunk},
      {"splittableregion", "2049.32", false},
      {"packtableregion", t, 8},
      {"mergetableregion", nullptr},
      {"tabletstat", ""},
      {"gettablets", "/t", "", nullptr, false, false},
      {"gettabletswithfid", "x", "", "", false, false},
      {"getscanrangestats", "/t", "1.2", "", ""},
      {"scanKV", "/t", kJunk, nullptr, 0, false},
      {"scankvgivenfid", MESSAGE(FidMsg, t.Put(&m)), Key("a"), kJunk},
      {"lookupkv", "/t", nullptr},
      {"getsecuritypolicyids", ""},
      {"getsecuritypolicynames", nullptr},
      {"getdatamask", nullptr},
      {"setxattr", "/t", "ace", "v"},
      {"getxattr", nullptr, "user.a"},
      {"getxattr", "/t", nullptr},
      {"removexattr", "/t", "ace"},
      {"setace", "/t", kJunk, true, nullptr},
      {"setace", "/t", "", true, ""},
      {"getuserpermission", nullptr, 1},
      {"getContainerInfo", nullptr},
      {"tierOp", 0, nullptr, false, false, 0, 0, 0},
      {"creates3bucket", nullptr, "b", nullptr, 7, false, 0},
      {"creates3bucket", std::string(96, 'p'), std::string(4000, 'b'), nullptr, 7, false, 0},
      {"removes3bucket", "", nullptr}};
  for (const Native& native : toErrorObject)
    EXPECT_EQ(Call(native).error, EINVAL) << native.name << native.words;
  // A failing native still returns something of its type: here 0, and for a bucket a message
  // instead of null.
  EXPECT_EQ(Call({"getuserpermission", nullptr, 1}).result, "0");
  EXPECT_EQ(Call({"removes3bucket", nullptr, nullptr}).result, "\x08\x16");

  // These report by their return value, which is EINVAL for some and -1 for others. The third
  // shows that a policy given twice is refused.
  const std::pair<Native, int> toResult[] = {
      {{"addsecuritypolicies", "/t", Ids{}, false}, EINVAL},
      {{"setsecuritypolicies", "/t", nullptr, true}, EINVAL},
      {{"removesecuritypolicies", "/t", Ids{4, 1, 4}, false}, EINVAL},
      {{"printsecuritypolicies", nullptr, false}, EINVAL},
      {{"setxattr", "/t", "user.a", nullptr}, EINVAL},
      {{"createVolLink", "vol", "link", true, false}, -1},
      {{"mountVolume", "vol", nullptr, nullptr, 0}, -1},
      {{"createSnapshot", nullptr, 1, 2049, "s", false, 0, nullptr}, -1}};
  for (const auto& [native, code] : toResult) EXPECT_EQ(Code(native), code) << native.name;
  cluster.Heal();
  EXPECT_EQ(requests, 0);
}

TEST_F(JavaAdmin, TellsWhichPolicyRefusedAndWhereAPathGoesOn) {
  tables.AddTable("/t");
  // The reply has a plain status and a more detailed error. Java must get the detailed code, 1005,
  // and the policy 7, not EACCES.
  const auto refuse = [](auto& reply, auto&) {
    reply.set_status(EACCES);
    reply.mutable_eerror()->set_ecode(ErrSecurityError);
    reply.mutable_eerror()->set_esecuritypolicyid(7);
  };
  cluster.Inject(kTableServers, TableCreateProc, Fault::Alter<TableCreateResponse>(refuse));
  cluster.Inject(kTableServers, AttrModifyProc, Fault::Alter<AttrModifyResponse>(refuse));
  cluster.Inject(kTableServers, ColumnFamilyModifyProc,
                 Fault::Alter<ColumnFamilyModifyResponse>(refuse));
  for (const Native& native : {Native{"createtable", "/n", nullptr, "", "", 0, nullptr, true, -1},
                               Native{"modifytableattr", "/t", "", "", false, 0},
                               Native{"modifycolumnfamily", "/t", "f", "", 0}}) {
    const Outcome outcome = Call(native);
    EXPECT_EQ(outcome.Brief() + ' ' + std::to_string(outcome.policy), "1005 null 7") << native.name;
  }

  // The path leads into the other cluster. The natives do not follow it but give error 136 with a
  // trail, from which Java can go on.
  const char* const path = "/kivo/other/t";
  for (const Native& native :
       {Native{"gettableattr", path}, Native{"lookupkv", path, Key("a")},
        Native{"getxattr", path, "user.a"}, Native{"setace", path, "", false, nullptr}}) {
    const Outcome outcome = Call(native);
    EXPECT_EQ(outcome.error, 136) << native.name;
    EXPECT_TRUE(outcome.trail.ends_with("/t")) << outcome.trail;
  }
}

}  // namespace
}  // namespace kivo::fs::standin
