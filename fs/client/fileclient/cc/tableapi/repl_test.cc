/*
 * Drives the C calls that manage table replicas and upstreams, and checks their codes, the
 * descriptors they list and the schemas the test clusters hold afterwards. The fixture keeps one
 * descriptor that the steps of a test go on changing, so later steps see names, columns and flags
 * set earlier. Do starts an asynchronous call and waits for its callback; List also gathers the
 * listed descriptors, which the fixture destroys. Held reads the replica back from the source
 * table's schema.
 */
#include <functional>

#include "fs/client/fileclient/cc/tableapi/test_api.h"

namespace kivo::pelq {
namespace {

constexpr char kReplica[] = "/kivo/other/r";

// A descriptor of the replica of /t.
class ReplTest : public ApiTest {
 protected:
  ReplTest() {
    hb_create_repl_desc(&desc);
    Name("/t", kReplica);
  }
  ~ReplTest() override {
    hb_repl_desc_destroy(desc);
    for (hb_repl_desc_t entry : listed) hb_repl_desc_destroy(entry);
  }

  void Name(const char* source, const char* replica) {
    hb_repl_desc_set_src(desc, source);
    hb_repl_desc_set_replica(desc, replica);
  }
  static void OnDesc(int32_t err, hb_admin_t admin, hb_repl_desc_t, void* extra) {
    Answer::Ended(err, admin, extra);
  }
  // The parameter's function type picks the overload: calls that take a descriptor come here,
  // those that take two paths go to the next Do. The Answer lives in this stack frame, so Wait
  // must return before the frame ends, or the callback would write to a dead object.
  int Do(decltype(hb_admin_repl_add_replica) call) {
    Answer answer;
    call(admin, desc, &OnDesc, &answer);
    return answer.Wait();
  }
  int Do(decltype(hb_admin_repl_add_upstream) call, const char* source = "/t",
         const char* replica = kReplica) {
    Answer answer;
    const auto done = [](int32_t err, hb_admin_t admin, const char*, const char*, void* extra) {
      Answer::Ended(err, admin, extra);
    };
    call(admin, source, replica, done, &answer);
    return answer.Wait();
  }

  // Adds to `listed`.
  int List(const char* table, bool upstreams) {
    // Static and without captures, so takeReplicas can use it and still convert to a plain
    // function pointer. The test object travels in `extra` and leads to both `listed` and
    // `listing`.
    static constexpr auto take = [](int32_t err, hb_admin_t admin, const char*,
                                    hb_repl_desc_iter_t iter, void* extra) {
      auto& self = *static_cast<ReplTest*>(extra);
      for (void* entry; iter && hb_repl_next_desc(iter, &entry) == 0 && entry;) {
        self.listed.push_back(entry);
      }
      // Comes last: it releases the thread waiting in List, whose test then reads `listed`.
      Answer::Ended(err, admin, &self.listing);
    };
    const auto takeReplicas = [](int32_t err, hb_admin_t admin, const char* table, void* iter, bool,
                                 void* extra) { take(err, admin, table, iter, extra); };
    listing.Reset();
    upstreams ? hb_admin_repl_list_upstream(admin, table, take, this)
              : hb_admin_repl_list_replica(admin, table, false, takeReplicas, this);
    return listing.Wait();
  }

  // Gives one bracket for each column, such as "[f][g,q]"; a null qualifier means the whole
  // family. A failed call gives its code as text, so the comparison shows it.
  static std::string Columns(hb_repl_desc_t of) {
    hb_repl_column_t* columns;
    size_t count, size;
    if (int err = hb_repl_get_column_list(of, &columns, &count)) return std::to_string(err);
    std::string text;
    for (size_t i = 0; i < count; ++i) {
      char* name;
      hb_repl_desc_get_family(columns[i], &name, &size);
      text += "[" + std::string(name, size);
      hb_repl_desc_get_qualifier(columns[i], &name, &size);
      text += (name ? "," + std::string(name, size) : "") + "]";
    }
    return text;
  }
  // The length is an upper limit: 100 lets these short texts end at their null, while the 1 passed
  // with "d:cut" leaves only "d".
  void AddColumn(const char* text) { hb_repl_desc_add_column(desc, text, 100); }
  TableReplicaDesc Held() { return tables.SchemaOf(fid)->replicas.at(0); }

  hb_repl_desc_t desc = nullptr;
  Answer listing;
  std::vector<hb_repl_desc_t> listed;
};

// "b" after "b:x" widens to the whole family, "ab:y" after "ab" narrows to one qualifier, and
// "a:x:z" splits at its first colon only. Removing "c:only" leaves family c with nothing, so c
// goes too. The list is expected in sorted order, and the same when read twice.
TEST_F(ReplTest, ColumnTextsAddUp) {
  for (const char* text : {"b:x", "b", "ab", "ab:y", "a:y", "a:x:z", "a:w", "c:only"})
    AddColumn(text);
  hb_repl_desc_add_column(desc, "d:cut", 1);
  for (const char* text : {"a:w", "c:only"})
    EXPECT_EQ(hb_repl_desc_remove_column(desc, text, 9), 0);
  for (const char* text : {"c", "b:x", "a:", ""}) {
    EXPECT_EQ(hb_repl_desc_remove_column(desc, text, 9), PELQ_ERR_NO_SUCH_COLUMN);
  }
  EXPECT_EQ(Columns(desc), "[a,x:z][a,y][ab,y][b][d]");
  EXPECT_EQ(Columns(desc), "[a,x:z][a,y][ab,y][b][d]");
}

TEST_F(ReplTest, AReplicaIsAddedListedEditedAndRemoved) {
  // The explicit length matters, because the first byte is zero. The uuid text must neither stop
  // there nor widen 0xff as a negative char: the last two bytes, 14 and 255, read "0eff".
  other.tables().ChangeSchema(otherFid, [](standin::Schema& schema) {
    schema.uuid.assign("\0\1\2\3\4\5\6\7\10\11\12\13\14\15\16\xff", 16);
  });
  AddColumn("g:q");
  AddColumn("f");
  hb_repl_desc_set_compression(desc, lz4);
  hb_repl_desc_set_throttle(desc, true);
  ASSERT_EQ(Do(hb_admin_repl_add_replica), 0);
  EXPECT_EQ(Held().clustername() + Held().tablepath() + Held().replicaclassname(), "other/rKivoDB");
  EXPECT_EQ(Held().compressonwire(), FCT_LZ4);
  EXPECT_FALSE(Held().has_ispaused());
  EXPECT_EQ(cluster.calls(kTableServers, SchemaRefreshProc), 1u);
  ASSERT_EQ(Do(hb_admin_repl_pause_replica), 0);

  // The second status has an index that no replica of the table has, so the listing must pair
  // statuses by index and still give one entry. UINT32_MAX checks that the 32-bit count is not
  // sign-extended.
  tables.Configure([&, index = Held().idx()](standin::TableSettings& settings) {
    settings.replicaStatuses.resize(2);
    settings.replicaStatuses[0].set_replicaidx(index);
    settings.replicaStatuses[0].set_bucketspending(UINT32_MAX);
    settings.replicaStatuses[1].set_replicaidx(index + 1);
  });
  ASSERT_EQ(List("/t", false), 0);
  ASSERT_EQ(listed.size(), 1u);
  char *table, *uuid;
  bool paused = false, throttled = false;
  hb_compression_type_t compression = off;
  hb_repl_stats_t stats;
  uint64_t buckets = 0;
  int32_t error = 1;
  ASSERT_EQ(hb_repl_desc_get_table(listed[0], &table) | hb_repl_desc_get_uuid(listed[0], &uuid), 0);
  hb_repl_desc_get_ispaused(listed[0], &paused);
  hb_repl_desc_get_isthrottled(listed[0], &throttled);
  hb_repl_desc_get_compression(listed[0], &compression);
  hb_repl_get_stats(listed[0], &stats);
  hb_repl_stats_get_bucketspending(stats, &buckets);
  hb_repl_stats_get_error_code(stats, &error);
  EXPECT_STREQ(table, kReplica);
  EXPECT_STREQ(uuid, "00010203-0405-0607-0809-0a0b0c0d0eff");
  EXPECT_EQ(std::tuple(paused, throttled, compression, buckets, error),
            std::tuple(true, true, lz4, uint64_t{UINT32_MAX}, 0));
  EXPECT_EQ(Columns(listed[0]), "[f][g,q]");

  ASSERT_EQ(Do(hb_admin_repl_resume_replica), 0);
  EXPECT_FALSE(Held().ispaused());
  const standin::Fid next = other.tables().AddTable("/next");
  // With the empty text the edit leaves the replica no qualifiers, although f and g:q were set on
  // this descriptor before. The replica also moves to /next, so the removal must name that path.
  AddColumn("");
  hb_repl_desc_set_newreplica(desc, "/kivo/other/next");
  ASSERT_EQ(Do(hb_admin_repl_edit_replica), 0);
  EXPECT_EQ(Held().tableuuid(), other.tables().SchemaOf(next)->uuid);
  EXPECT_TRUE(Held().qualifiers().empty());
  EXPECT_EQ(Do(hb_admin_repl_remove_replica, "/t", "/kivo/other/next"), 0);
  EXPECT_TRUE(tables.SchemaOf(fid)->replicas.empty());
}

TEST_F(ReplTest, UpstreamsAndTheAutomaticSetUpGoInTheUsersName) {
  hb_connection_t others;
  // The first admin is ended before its member is overwritten, or its handle would be lost. The
  // new one must go on working after its connection handle is destroyed.
  Await(hb_admin_destroy, admin);
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, "daemon", &others), 0);
  hb_admin_create(others, &admin);
  hb_connection_destroy(others);

  ASSERT_EQ(Do(hb_admin_repl_add_upstream), 0);
  EXPECT_EQ(other.tables().SchemaOf(otherFid)->upstreams.at(0).tableuuid(),
            tables.SchemaOf(fid)->uuid);
  ASSERT_EQ(List(kReplica, true), 0);
  char* table;
  bool on;
  ASSERT_EQ(hb_repl_desc_get_table(listed.at(0), &table), 0);
  EXPECT_STREQ(table, "/kivo/standin/t");
  EXPECT_EQ(hb_repl_desc_get_isthrottled(listed[0], &on), EINVAL);
  EXPECT_EQ(Do(hb_admin_repl_remove_upstream), 0);
  EXPECT_TRUE(other.tables().SchemaOf(otherFid)->upstreams.empty());

  tables.Configure([](auto& settings) { settings.replicaAdded.set_dcinfo(DC_ENABLED); });
  Name("/t", "/kivo/other/unmade");
  hb_repl_desc_set_multimaster(desc, true);
  ASSERT_EQ(Do(hb_admin_repl_auto_setup), 0);
  EXPECT_EQ(Held().rstate(), REPLICA_STATE_WAIT_TILL_BULKLOAD);
  EXPECT_EQ(cluster.calls(kTableServers, TableReplicaAddWithCopyProc), 1u);

  // A run as root can act as daemon and expects that uid on the recorded calls; other runs expect
  // their own.
  uint32_t expected = getuid();
  ASSERT_EQ(expected == 0 ? GetUid("daemon", &expected) : 0, 0);
  for (const auto& seen : {tables.Users(fid), other.tables().Users(otherFid)}) {
    for (const auto& [procedure, uid] : seen) EXPECT_EQ(uid, expected) << procedure;
  }
}

TEST_F(ReplTest, EachFailureHasItsCode) {
  const auto add = [&] { return Do(hb_admin_repl_add_replica); };
  const auto edit = [&] { return Do(hb_admin_repl_edit_replica); };
  const auto setUp = [&] { return Do(hb_admin_repl_auto_setup); };
  const auto answer = [&](int procedure, int status) {
    cluster.Inject(kTableServers, procedure,
                   status == ENOSYS ? Fault::Reject(2) : Fault::Status(status));
  };
  // The cases run in order on the same descriptor and clusters, so moving one can change others.
  // For instance, `add` expects -10026 although the only plain add before it was refused with
  // EACCES: it depends on what the set-ups left behind.
  const std::pair<int, std::function<int()>> cases[] = {
      {-10020, [&] { return List("/kivo/standin", false); }},
      {-10020, [&] { return Do(hb_admin_repl_pause_replica, "/missing"); }},
      {-10021, [&] { return List("/kivo/nowhere/r", true); }},
      {-10022, [&] { return Do(hb_admin_repl_remove_upstream); }},
      {-10023, [&] { return Do(hb_admin_repl_remove_replica); }},
      {ENOENT, [&] { return Do(hb_admin_repl_pause_replica); }},
      {-10029, [&] { return Do(hb_admin_repl_remove_replica, "/t", "/kivo/standin/t"); }},
      {EINVAL, [&] { return Do(hb_admin_repl_add_upstream, nullptr); }},
      {-10027, [&] { return Do(hb_admin_repl_add_upstream), Do(hb_admin_repl_add_upstream); }},
      {-10028, [&] { return answer(TableReplicaEditProc, ENOSYS), edit(); }},
      {EACCES, [&] { return answer(GetTableSchemaProc, EACCES), add(); }},
      {EACCES, [&] { return answer(TableReplicaAddWithCopyProc, EACCES), setUp(); }},
      {-10035, setUp},
      {-10035,
       [&] {
         const auto decline = [](auto& reply, auto&) { reply.set_dcinfo(DC_NOT_SUPPORTED); };
         cluster.Inject(kTableServers, TableReplicaAddWithCopyProc,
                        Fault::Alter<TableReplicaAddResponse>(decline));
         return setUp();  // once more: EEXIST
       }},
      {-10026, add},
      {-10024, [&] { return hb_repl_desc_set_newreplica(desc, "/missing"), edit(); }},
      {-10025, [&] { return AddColumn("x"), edit(); }},
      {-10025, [&] { return AddColumn(""), add(); }},
      {-10030,
       [&] {
         tables.ChangeSchema(fid, [](auto& schema) { schema.attr.set_bulkload(true); });
         return add();
       }},
      {-10034,
       [&] {
         hb_repl_desc_set_multimaster(desc, true);
         hb_repl_desc_set_use_existing_replica(desc, true);
         return setUp();
       }},
  };
  for (const auto& [code, call] : cases) EXPECT_EQ(call(), code);
}

TEST_F(ReplTest, AnAdminEndsAfterItsOperations) {
  // The closed gate keeps the add pending, so its descriptor is in use and the admin's end has to
  // wait.
  Answer added, ended;
  gate.Close();
  hb_admin_repl_add_replica(admin, desc, &OnDesc, &added);
  EXPECT_EQ(Do(hb_admin_repl_edit_replica), PELQ_ERR_DESC_IN_USE);
  EXPECT_EQ(hb_repl_desc_destroy(desc), EINVAL);
  hb_admin_destroy(admin, &Answer::Ended, &ended);
  EXPECT_EQ(Await(hb_admin_destroy, std::exchange(admin, nullptr)), EINVAL);
  gate.Open();
  EXPECT_EQ(ended.Wait(), 0);
  // Checked before any wait on `added`: the add's callback must already have run when the admin's
  // end is reported.
  ASSERT_EQ(added.calls(), 1);
  EXPECT_EQ(added.Wait(), 0);
}

}  // namespace
}  // namespace kivo::pelq
