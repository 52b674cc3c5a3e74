/*
 * Tests how accounts and buckets of the object store are created and removed, from the rules for
 * names up to threads that race for the same buckets. The fixture joins a client to a simulated
 * cluster, whose trees, tables and registrations the tests read directly, so that an outcome is
 * judged by what the servers hold and not only by error numbers. Faults go in through Inject,
 * which picks requests by program, procedure, count and number to skip, and can run code at that
 * moment to play a rival. Where a fault could still strike, Heal comes before the checks. State
 * shared with the servers is read under the cluster's mutex through With.
 */
#include "testing/cluster/object_store.h"

#include <random>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/fileclient/cc/objectstore/steps.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::Procedures;

// Where the root volume of the first account in a fresh cluster is mounted: domain sales, account
// number 7. Tests that make several accounts one after another must ask for the number instead.
constexpr char kRoot[] = "/var/objstore/domains/sales/accounts/7";

TEST(BucketNames, AreJudgedByTheFirstRuleThatTheyBreak) {
  const std::string kLength = "check bucketname length", kChars = "Allowed chars:[a-z0-9.-]";
  const std::pair<std::string, std::string> names[] = {
      {"", kLength},
      {std::string(4096, 'a'), kLength},
      {std::string(4095, 'a'), ""},
      {"kivo.", "pattern reserved for kivo internal volumes"},
      {"kivo", ""},
      {"xkivo.data", ""},
      {"Kivo.data", kChars},
      {"my_bucket", kChars},
      {".", kChars},
      {"..", kChars},
      {"a..-", ""},
      {"10.0.0.1", "IPAddress not allowed"},
      {"10.0.0", ""},
      {"256.1.1.1", ""}};
  for (const auto& [name, fault] : names) {
    std::string error;
    EXPECT_EQ(KivClient::isBucketNameValid(name, &error), fault.empty()) << name;
    // A valid name leaves the text untouched, so it must still be empty here.
    EXPECT_EQ(error, fault.empty() ? "" : "InvalidName, " + fault);
  }
}

TEST(VolumeCommands, SayWhatWasMeantAndNothingElse) {
  diva::AeObjectStoreProperties wanted;
  wanted.set_desiredreplication(3);
  wanted.set_dareenabled(false);
  // Data columns without parity columns make no erasure code: the first command below has no
  // -ecscheme, -eclabel or -ecenable, though a label is set. Once 2 parity and 1 local parity
  // columns are added, the same properties give 4+2+1.
  wanted.set_numecdatacolumns(4);
  wanted.set_eclabelname("cold");
  std::string args;
  const std::string end =
      " -objectstoreaccountid 7  -tieringenable true -allows3buckets true"
      " -s3accountsroot false -allows3wormbuckets true -inlineec false -createparent true -json";
  const NewVolume volume{.name = "v", .path = "/p", .accountId = 7, .needsWorm = true};
  ASSERT_EQ(KivClient::FillCreateCommandRequest(volume, wanted, &args), 0);
  EXPECT_EQ(args, "-name v -path /p -replication 3 -dare false" + end);
  wanted.set_numecparitycolumns(2);
  wanted.set_numeclocalparitycolumns(1);
  ASSERT_EQ(KivClient::FillCreateCommandRequest(volume, wanted, &args), 0);
  EXPECT_EQ(args,
            "-name v -path /p -replication 3 -dare false -ecscheme 4+2+1 -eclabel cold"
            " -ecenable true" +
                end);

  const std::string tooLong = "/" + std::string(5000, 'p');
  // Each path breaks the command line in its own way: nothing at all, a leading dash that reads as
  // an option, a blank, a step upwards, a shell separator, a line break, and 5001 characters.
  for (const std::string path :
       {"", "-force", "/a b", "/a/../b", "/a;b", "/a\n", tooLong.c_str()}) {
    EXPECT_EQ(KivClient::FillCreateCommandRequest({.name = "v", .path = path}, wanted, &args),
              EINVAL);
  }
  // The volume itself is still the good one from above, so the refusal can only come from the
  // label.
  wanted.set_labelname("$(x)");
  EXPECT_EQ(KivClient::FillCreateCommandRequest(volume, wanted, &args), EINVAL);

  using Lines = std::vector<std::string>;
  // Blanks around the status line do no harm, but without its comma it does not count and the
  // result is No_Response. A PARTIAL is not outdone by an OK that follows it.
  EXPECT_EQ(getExecCmdStatus(Lines{"{", " \t\"status\":\"OK\", "}), ExecCmdStatus::Success);
  EXPECT_EQ(getExecCmdStatus(Lines{"\"status\":\"OK\"", "  "}), ExecCmdStatus::No_Response);
  EXPECT_EQ(getExecCmdStatus(Lines{"\"status\":\"PARTIAL\",", "\"status\":\"OK\","}),
            ExecCmdStatus::Partial_Success);
}

class ObjectStoreTest : public ::testing::Test {
 protected:
  ObjectStoreTest() {
    // This is a static that outlives the test, while each test has a cluster of its own; so it is
    // set anew before the client is opened.
    HoststatsService::hoststatsPort_ = cluster_.diva(0).port();
    client_ = OpenTestClient();
  }

  int MakeAccount(const std::string& name = "acme", const std::string& domain = "sales") {
    return client_->createS3Account(domain, name, {}, &error_);
  }
  // The last field is set even when isEc is false, which asks the location service for a volume
  // that is not inline erasure-coded, rather than leaving the choice open. The account number is
  // that of the latest account, and matters only with an empty parent, since only
  // GetParentLocation reads it.
  int MakeBucket(const std::string& name, const std::string& parent = "", bool isEc = false,
                 bool worm = false) {
    return client_->createS3Bucket(
        {parent, name, "sales", "acme", With([&] { return store_.lastAccount; }), worm, 0, isEc},
        &error_);
  }
  // Needs a parent, because the account number stays 0 here. The text is cleared first, as a
  // creation that succeeds does not touch it and an older one would be taken for its own.
  int MakeBucketOfHr(const std::string& name, const std::string& parent) {
    error_.clear();
    return client_->createS3Bucket({parent, name, "hr", "staff"}, &error_);
  }
  int RemoveBucket(const std::string& name) {
    return client_->removeS3Bucket(name, "sales", &error_);
  }
  int DeleteAccount() { return client_->deleteS3Account("sales", "acme", &error_); }

  template <class Look>
  std::invoke_result_t<Look> With(Look look) {
    // The lambdas passed in declare no reference as their result, so what leaves the lock is a
    // copy. A pointer into the tree or the store must be used up inside `look`.
    const std::lock_guard lock(cluster_.mutex);
    return look();
  }
  bool Exists(const std::string& path) {
    return With([&] { return cluster_.Walk(path) != nullptr; });
  }

  // "meta olt family", or what a table has of that.
  std::string Layout(const std::string& path) {
    const standin::Fid fid = cluster_.tables().Find(path);
    if (fid.cid == 0) return "missing";
    const auto schema = cluster_.tables().SchemaOf(fid);
    // "unsynced" shows up only where synchronous puts are off, so each layout expected below also
    // demands that they are on. Families are joined without a gap: "osdef" alone means exactly one
    // family.
    std::string text = std::string(schema->attr.enablesyncput() ? "" : "unsynced ") +
                       (schema->attr.ismeta() ? "meta " : "") +
                       (schema->attr.isolt() ? "olt " : "");
    for (const auto& [id, family] : schema->families) text += family.schfamily().name();
    return text;
  }

  // Counts what the table servers store, past the client. A row that is still here proves that no
  // removal has begun to empty the bucket.
  size_t CountRows(const std::string& path) {
    return cluster_.tables().Rows(cluster_.tables().Find(path)).size();
  }
  // What can be read of a bucket's index.
  test::Rows ListObjects(KivClient& client, const standin::Fid& olt) {
    // A table that can't be opened or read to its end counts as empty, since others may be
    // removing the bucket just then. Rows read before the failure are dropped.
    test::Rows rows;
    InodeRef table;
    if (client.OpenTableWithFid({olt.cid, olt.cinum, olt.uniq}, &table) != 0 ||
        test::Scan(*table, "", "", false, &rows) != 0) {
      rows.clear();
    }
    return rows;
  }
  // Enters an object into it.
  int PutObject(KivClient& client, const standin::Fid& olt, const std::string& key) {
    InodeRef table;
    if (int err = client.OpenTableWithFid({olt.cid, olt.cinum, olt.uniq}, &table)) return err;
    if (int err = test::Put(*table, key, "v")) return err;
    // Puts are buffered, so the result of the flush is the one that says whether the row has
    // arrived.
    return table->FlushPutBuffers();
  }
  int PutObject(const std::string& path, const std::string& key) {
    return PutObject(*client_, cluster_.tables().Find(path), key);
  }

  // Lets `meanwhile` happen on a thread of its own before the caller learns that its answer is
  // lost.
  void LoseAnswerAfter(standin::Call* call, std::jthread* thread, std::function<void()> meanwhile) {
    // The answer is held before the thread starts, so it can't go out ahead of `meanwhile`. The
    // thread copies both callables, because this function returns at once and its parameters end
    // with it.
    const auto loseAnswer = call->Hold(std::chrono::minutes(1), Fault::Drop().after);
    *thread = std::jthread([=] {
      meanwhile();
      loseAnswer();
    });
  }

  // The order of these members matters, as they are destroyed from the last to the first: the
  // client goes before the cluster it talks to, and so do the store and the home, which are given
  // a pointer to the cluster.
  FakeClock clock_;
  standin::StandInCluster cluster_;
  standin::ObjectStores store_{&cluster_};
  standin::KivoHome home_{{&cluster_}};
  std::shared_ptr<KivClient> client_;
  std::string error_;
};

TEST_F(ObjectStoreTest, AccountsAndBucketsComeAndGo) {
  ASSERT_EQ(MakeAccount(), 0) << error_;
  for (const char* table : {"user", "username_id", "policies", "policyname_id", "groups",
                            "groupname_id", "role", "BucketListTable"}) {
    EXPECT_EQ(Layout(kRoot + std::string("/meta/") + table), "meta DefaultCf") << table;
  }
  EXPECT_EQ(MakeAccount(), EEXIST);
  EXPECT_EQ(error_, "account sales::acme create failed[17]: File exists ");

  // Two names that are alike in their first 64 characters; whatever cut names at that length would
  // mix the two buckets up.
  const std::string twin(64, 'b');
  ASSERT_EQ(MakeBucket(twin + "1"), 0) << error_;
  ASSERT_EQ(MakeBucket(twin + "2", "/my/own"), 0) << error_;
  ASSERT_EQ(MakeBucket("ec", "", /*isEc=*/true), 0) << error_;
  ASSERT_EQ(MakeBucket("worm", "", false, /*worm=*/true), 0) << error_;
  const std::string first = kRoot + ("/buckets/" + twin + "1");
  EXPECT_EQ(Layout(first + "/olt"), "meta olt oltdef");
  EXPECT_EQ(Layout(first + "/odt"), "osdef");
  EXPECT_EQ(Layout(first + "/f2o"), "meta osdef");
  EXPECT_EQ(Layout(kRoot + std::string("/BucketListTable")), "DefaultCf");
  // There is no "/buckets" in this path, unlike in that of the first bucket: GetParentLocation
  // adds it only in volumes whose name has the prefix of account root volumes, and this one is
  // called kivo.s3.7.ec.
  EXPECT_TRUE(Exists("/var/objstore/domains/sales/volumes/7.ec/ec/olt"));
  const int ec = With([&] { return cluster_.FindVolume(0, "kivo.s3.7.ec")->id; });
  EXPECT_EQ(Layout(standin::kTierPath + ("/" + std::to_string(ec)) + "/fidevent.db"), "DefaultCf");
  // Asked for without erasure coding this time, and refused all the same: the lookup by domain and
  // name comes before any choice of a volume.
  EXPECT_EQ(MakeBucket("ec"), EEXIST);
  EXPECT_EQ(error_, "createS3Bucket Failed[ec]: BucketExist");

  EXPECT_EQ(DeleteAccount(), ENOTEMPTY);
  ASSERT_EQ(RemoveBucket(twin + "1"), 0);
  EXPECT_FALSE(Exists(first));
  EXPECT_TRUE(Exists("/my/own/" + twin + "2/olt"));
  EXPECT_EQ(RemoveBucket(twin + "1"), ENOENT);
  for (const std::string& name : {twin + "2", std::string("ec"), std::string("worm")}) {
    EXPECT_EQ(RemoveBucket(name), 0);
  }
  // Three volumes take two pages.
  ASSERT_EQ(DeleteAccount(), 0) << error_;
  EXPECT_TRUE(With([&] { return store_.volumes.empty() && store_.accounts.empty(); }));
  // The root volume must be the last to go, so its command is the last one recorded.
  EXPECT_EQ(With([&] { return store_.commands.back(); }),
            "-name kivo.s3.internal.objectstore.account.7 -force true -json");
  EXPECT_FALSE(Exists(kRoot));
}

TEST_F(ObjectStoreTest, NothingButABucketIsTakenOverOrEmptied) {
  for (const char* domain : {"a b", "..", "a/b", "-x", ""})
    EXPECT_EQ(MakeAccount("acme", domain), EINVAL);
  // A domain becomes a part of paths and commands, so a bad one has to be refused before the first
  // request is sent.
  EXPECT_EQ(cluster_.calls(standin::kAccountServers, S3AccountCreateInitProc), 0u);
  cluster_.Inject(standin::kAccountServers, S3AccountCreateInitProc,
                  Fault::Alter<S3AccountCreateInitResponse>(
                      [](auto& reply, auto&) { reply.clear_accountid(); }));
  EXPECT_EQ(MakeAccount(), EPROTO);
  EXPECT_TRUE(With([&] { return store_.commands.empty(); }));

  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeBucket("real", "/p"), 0);
  Fid plain, parent;
  ASSERT_EQ(client_->TraverseAndCreateDirs("/p/plain/keep", "", {}, true, &plain), 0);
  // The call before gives the directory at the end of its path, which is "keep"; the tests below
  // need its parent.
  ASSERT_EQ(client_->LookupFid("/p/plain", &plain), 0);
  ASSERT_EQ(client_->LookupFid("/p", &parent), 0);
  ASSERT_EQ(client_->createSymlink(parent, "real", "link"), 0);
  EXPECT_EQ(MakeBucket("plain", "/p"), EEXIST);
  // The link leads to a real bucket, but the lookup does not follow it and sees an entry that is
  // no bucket directory. If it did follow, "link" would take over the tables of "real".
  EXPECT_EQ(MakeBucket("link", "/p"), EEXIST);
  EXPECT_FALSE(Exists("/p/plain/olt"));
  EXPECT_EQ(With([&] { return store_.buckets.size(); }), 1u);

  cluster_.Inject(
      standin::kAccountServers, S3LookupBucketProc,
      Fault::Alter<S3LookupBucketResponse>([](auto& reply, auto&) { reply.clear_bucketprops(); }));
  // Without properties the directory's cid is 0, and removeS3Bucket stops before it touches
  // anything.
  EXPECT_EQ(RemoveBucket("real"), EPROTO);
  // Now the registration points to an ordinary directory. Its attributes give it away, so it is
  // neither moved nor emptied, and "keep" survives.
  With([&] { plain.Put(store_.buckets.at({"sales", "real"}).mutable_bucketdirfid()); });
  EXPECT_EQ(RemoveBucket("real"), EINVAL);
  EXPECT_TRUE(Exists("/p/plain/keep"));
}

// Servers hear of it late; or never, when somebody has removed it.
TEST_F(ObjectStoreTest, ANewAccountIsConfirmedWithinAMinuteOrNotAtAll) {
  const auto isUnknown = [&](int times) {
    cluster_.Inject(standin::kAccountServers, S3AccountCreateConfirmProc, Fault::Status(ENOENT),
                    times);
  };
  // Three refusals are fewer than the client's tries, so the creation still succeeds. When each
  // try is refused, the ENOENT is passed on.
  isUnknown(3);
  EXPECT_EQ(MakeAccount(), 0);
  isUnknown(Procedures::kAlways);
  EXPECT_EQ(MakeAccount("other"), ENOENT);
}

TEST_F(ObjectStoreTest, AVolumeCountsOnceItIsMountedWhereItBelongs) {
  With([&] { store_.outcome = "PARTIAL", store_.mountsNewVolumes = false; });
  EXPECT_EQ(MakeAccount(), -1);  // it is mounted, but the command does not say so
  With([&] { store_.outcome = "", store_.volumes.begin()->second.path = "/elsewhere"; });
  EXPECT_EQ(MakeAccount(), -1);
  With([&] { store_.volumes.begin()->second.path = kRoot; });
  EXPECT_EQ(MakeAccount(), 0);
  // The outcome is still the empty one set above, so the command does not report success and the
  // deletion fails. Repeating it is enough, with nothing else changed in between.
  EXPECT_EQ(DeleteAccount(), -1);
  EXPECT_EQ(error_, "Volume remove failed in hoststats");
  EXPECT_EQ(DeleteAccount(), 0);
}

TEST_F(ObjectStoreTest, AFailedRemovalLeavesTheBucketOrItsNameFree) {
  ASSERT_EQ(MakeAccount(), 0);
  const struct {
    Fault fault;
    int program = Procedures::kAny;
    int times = 1;
  } faults[] = {{Fault::Status(EACCES)},
                {Fault::Drop()},
                {Fault::Status(EACCES), standin::kAccountServers, Procedures::kAlways}};
  for (const auto& [fault, program, times] : faults) {
    std::atomic<bool> isHit = true;
    // Moves the fault one request further each round: with skip 0 it strikes the first request of
    // the removal, with skip 1 the second, and so on. The loop ends after the round in which the
    // removal needed too few requests to reach it.
    for (int skip = 0; isHit; ++skip) {
      SCOPED_TRACE(testing::Message()
                   << fault.status << " at " << skip << ", " << times << " times");
      // This also checks the round before: if the bucket was forgotten, its name must be free at
      // once, and the row count below shows that no old object has come along.
      ASSERT_EQ(MakeBucket("b", "/p"), 0) << error_;
      ASSERT_EQ(CountRows("/p/b/olt"), 0u);
      ASSERT_EQ(PutObject("/p/b/olt", "object"), 0);
      // Reset only now, after the setup, and before the fault is armed, so that it tells of the
      // removal alone.
      isHit = false;
      cluster_.Inject(program, Procedures::kAny,
                      {fault.status,
                       [&, after = fault.after](standin::Call& call) {
                         isHit = true;
                         if (after) after(call);
                       }},
                      times, skip);
      const int err = RemoveBucket("b");
      cluster_.Heal();
      // Once the service has forgotten the bucket, either result is right, as emptying the
      // directory may have failed afterwards. While it is still registered, the removal must
      // report an error and the object must be back under /p/b.
      if (With([&] { return store_.buckets.empty(); })) continue;
      ASSERT_NE(err, 0);
      ASSERT_EQ(CountRows("/p/b/olt"), 1u);
      ASSERT_EQ(RemoveBucket("b"), 0);
    }
  }
}

// The location service may know a bucket by its new name before the file servers do.
TEST_F(ObjectStoreTest, ABucketThatIsJustBeingRenamedIsNotEmptied) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeBucket("b", "/p"), 0);
  ASSERT_EQ(PutObject("/p/b/olt", "object"), 0);
  // Renames the bucket in the location service only; the file servers still have the directory as
  // "b". That is why the rows are looked for under the old name.
  const auto rename = [&](const char* from, const char* to) {
    With([&] {
      auto bucket = store_.buckets.extract({"sales", from});
      bucket.key().second = to;
      store_.buckets.insert(std::move(bucket));
    });
  };
  const auto isRenamed = [&](standin::Call&) { rename("b", "c"); };
  for (const bool isFoundBefore : {false, true}) {
    SCOPED_TRACE(isFoundBefore);
    if (isFoundBefore) {
      // The first lookup is that of removeS3Bucket, the second the look that Forget takes before
      // its request. By then the directory has been moved aside, so it must be put back.
      cluster_.Inject(standin::kAccountServers, S3LookupBucketProc, {0, isRenamed}, 1, /*skip=*/1);
    } else {
      cluster_.Inject(standin::kFileServers, RenameProc, {0, isRenamed});
    }
    EXPECT_EQ(RemoveBucket("b"), ENOENT);
    EXPECT_EQ(CountRows("/p/b/olt"), 1u);
    rename("c", "b");
  }
}

// The bucket is moved for one removal, or put back, and the answer is lost. Meanwhile another has
// it forgotten, but can't empty it.
TEST_F(ObjectStoreTest, ARemovalPutsNothingBackThatAnotherHasTakenOver) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeAccount("staff", "hr"), 0);
  for (const bool isOnItsWayBack : {false, true}) {
    SCOPED_TRACE(isOnItsWayBack);
    ASSERT_EQ(MakeBucket("b", "/p"), 0) << error_;
    ASSERT_EQ(PutObject("/p/b/olt", "object"), 0);
    std::jthread other;
    const auto letOtherPass = [&](standin::Call& call) {
      LoseAnswerAfter(&call, &other, [this] {
        cluster_.Inject(standin::kFileServers, UnlinkProc, Fault::Status(EACCES));
        std::string error;
        EXPECT_EQ(client_->removeS3Bucket("b", "sales", &error), EACCES);
      });
    };
    if (isOnItsWayBack) {
      cluster_.Inject(standin::kAccountServers, S3RemoveBucketProc, Fault::Status(EACCES));
    }
    // On the way out the first rename is hit. On the way back that one is skipped: the refusal
    // injected above makes Forget call PutBack, whose rename is the second.
    cluster_.Inject(standin::kFileServers, RenameProc, {0, letOtherPass, !isOnItsWayBack}, 1,
                    isOnItsWayBack);
    EXPECT_EQ(RemoveBucket("b"), isOnItsWayBack ? EACCES : ENOENT);
    EXPECT_FALSE(Exists("/p/b"));
    // If the repeated rename had brought the old directory back to /p/b, its object would make
    // this creation fail with EEXIST.
    ASSERT_EQ(MakeBucketOfHr("b", "/p"), 0) << error_;
    ASSERT_EQ(client_->removeS3Bucket("b", "hr", &error_), 0);
  }
}

TEST_F(ObjectStoreTest, ARemovalWhoseAnswerIsLostLeavesTheNameToTheNextBucket) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeBucket("b", "/p"), 0);
  std::jthread other;
  const auto letOtherPass = [&](standin::Call& call) {
    LoseAnswerAfter(&call, &other, [this] { EXPECT_EQ(MakeBucket("b", "/p"), 0) << error_; });
  };
  cluster_.Inject(standin::kAccountServers, S3RemoveBucketProc, {0, letOtherPass});
  // The repeated request begins with a look, which finds another directory under the name. As the
  // first request had no answer, Forget takes this to mean that it was carried out, and returns 0
  // without touching the new bucket.
  EXPECT_EQ(RemoveBucket("b"), 0);
  ASSERT_EQ(PutObject("/p/b/olt", "object"), 0);

  // Nor does the old one keep the name when nobody tells whether it was forgotten.
  cluster_.Inject(standin::kAccountServers, S3RemoveBucketProc, Fault::Drop());
  // Skips two lookups, that of removeS3Bucket and the first look of Forget, and refuses the one
  // before the repetition. The removal then can't know whether the bucket was forgotten, and must
  // not put the directory back.
  cluster_.Inject(standin::kAccountServers, S3LookupBucketProc, Fault::Status(EACCES), 1, 2);
  EXPECT_EQ(RemoveBucket("b"), EACCES);
  EXPECT_EQ(MakeBucket("b", "/p"), 0) << error_;
}

// The service puts a removal off. Before it is asked again, another removal ends, and the next
// bucket has the name.
TEST_F(ObjectStoreTest, ARemovalThatIsPutOffLeavesTheNextBucketAlone) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeBucket("b", "/p"), 0);
  std::jthread other;
  const auto letOtherPass = [&](standin::Call& call) {
    // Nothing is done to the answer when it is let go, so the client does get its EAGAIN. Unlike
    // after a lost answer, it knows that its request was not carried out, and the result is ENOENT
    // instead of 0.
    const auto answer = call.Hold(std::chrono::minutes(1), [](standin::Call&) {});
    other = std::jthread([=, this] {
      std::string error;
      EXPECT_EQ(client_->removeS3Bucket("b", "sales", &error), 0);
      EXPECT_EQ(MakeBucket("b", "/p"), 0) << error_;
      answer();
    });
  };
  cluster_.Inject(standin::kAccountServers, S3RemoveBucketProc, {EAGAIN, letOtherPass});
  EXPECT_EQ(RemoveBucket("b"), ENOENT);
  EXPECT_EQ(With([&] { return store_.buckets.size(); }), 1u);
  EXPECT_TRUE(Exists("/p/b/olt"));
}

// Another removal takes a bucket over that is just being forgotten for the first.
TEST_F(ObjectStoreTest, NothingIsLeftOfABucketThatTwoRemove) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeBucket("b", "/p"), 0);
  cluster_.Inject(standin::kAccountServers, S3RemoveBucketProc,
                  {0, [&](standin::Call&) {
                     With([&] {
                       standin::Node* in = cluster_.Walk("/p");
                       // The bucket is all there is in /p, so the first entry is its directory
                       // under the name that the removal has given it. With one more character,
                       // End gets ENOENT for the name it knows and has to ask for the current one.
                       const std::string name = in->entries.begin()->second.name;
                       cluster_.tree.Link(in, name + "2", cluster_.tree.Unlink(in, name));
                     });
                   }});
  EXPECT_EQ(RemoveBucket("b"), 0);
  EXPECT_TRUE(With([&] { return cluster_.Walk("/p")->entries.empty(); }));
}

TEST_F(ObjectStoreTest, ADirectoryIsTakenOverOnlyIfItIsNobodyElses) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeAccount("staff", "hr"), 0);
  for (const char* name : {"empty", "full"}) ASSERT_EQ(MakeBucket(name, "/p"), 0);
  // Even a row with an internal key makes a bucket count as full.
  ASSERT_EQ(PutObject("/p/full/olt", "  _kivo.internal.bkt.policy"), 0);
  for (const std::string name : {"empty", "full"}) {
    // The two fail at different points. "full" is refused because it has objects; "empty" passes
    // that check and is refused only after the request to register it, when the lookup in domain
    // hr does not find this directory.
    EXPECT_EQ(MakeBucketOfHr(name, "/p"), EEXIST);
    EXPECT_EQ(error_, "createS3Bucket Failed[" + name + "]: BucketExist");
  }
  EXPECT_EQ(With([&] { return store_.buckets.size(); }), 2u);

  // A file server that renames no bucket leaves what it does not remove where it was.
  cluster_.Inject(standin::kFileServers, RenameProc, Fault::Status(EPERM), Procedures::kAlways);
  // With the rename refused and the directory still under its name, TryToTake lets the removal go
  // on in place. The refusal stays in force for the rest of the test, so "full" is left as /p/full
  // below.
  EXPECT_EQ(RemoveBucket("empty"), 0);
  cluster_.Inject(standin::kFileServers, UnlinkProc, Fault::Status(EACCES));
  EXPECT_EQ(RemoveBucket("full"), EACCES);
  EXPECT_EQ(MakeBucket("full", "/p"), EEXIST);
  EXPECT_EQ(error_, "createS3Bucket Failed[full]: BucketExist");
  EXPECT_EQ(MakeBucketOfHr("empty", "/p"), 0) << error_;

  // Just when a directory is made, what another removal has left comes back in its place.
  cluster_.Inject(standin::kFileServers, S3CreateBucketDirProc,
                  {0, [&](standin::Call&) {
                     With([&] {
                       standin::Node* in = cluster_.Walk("/p");
                       cluster_.tree.Remove(cluster_.tree.Unlink(in, "new"));
                       cluster_.tree.Link(in, "new", cluster_.tree.Unlink(in, "full"));
                     });
                   }});
  // Mkdir has reported a new directory, but the lookup after it finds another fid under the name.
  // So it is not treated as new, and its object gives it away.
  EXPECT_EQ(MakeBucketOfHr("new", "/p"), EEXIST);
}

// Two gateways of ten threads each, in two domains and under two given parents. Requests and
// replies fail now and then, and the file servers rename buckets.
TEST_F(ObjectStoreTest, ManyWhoMakeAndRemoveTheSameBucketsMixNoRows) {
  ASSERT_EQ(MakeAccount(), 0);
  ASSERT_EQ(MakeAccount("staff", "hr"), 0);
  const std::shared_ptr<KivClient> gateways[] = {client_, OpenTestClient()};
  const unsigned seed = ::testing::UnitTest::GetInstance()->random_seed();
  SCOPED_TRACE("--gtest_random_seed=" + std::to_string(seed));
  SetClientClock(nullptr);      // who waits for others lets them go on
  std::atomic<int> events = 0;  // numbers the rows and the creations
  std::atomic<int> made = 0, put = 0, removed = 0;
  const auto use = [&](int number) {
    // Each thread has its own sequence, so a seed repeats the choices of every thread, though not
    // the order in which they meet.
    std::minstd_rand random(seed + number);
    KivClient& gateway = *gateways[number % 2];
    const auto find = [&](auto isWanted) {
      return With([&] {
        const auto found = std::ranges::find_if(store_.buckets, isWanted);
        return found == store_.buckets.end() ? standin::Fid() : found->second.oltfid();
      });
    };
    const auto hasRow = [&](const standin::Fid& olt, auto isWanted) {
      try {
        return std::ranges::any_of(cluster_.tables().Rows(olt), isWanted);
      } catch (const std::out_of_range&) {  // there is no such table any more
        return false;
      }
    };
    // All but the renaming: a server that refuses that, too, leaves its rows in everybody's way.
    static constexpr std::pair<int, int> kCanFail[] = {
        {standin::kAccountServers, S3LookupBucketProc},
        {standin::kAccountServers, S3RemoveBucketProc},
        {standin::kFileServers, MkdirProc},
        {standin::kFileServers, UnlinkProc},
        {standin::kFileServers, RmdirProc},
        {standin::kFileServers, S3BucketCreateFinishProc},
        {standin::kTableServers, ScanProc},
        {standin::kTableServers, PutProc}};
    for (int step = 0; step < 25; ++step) {
      if (random() % 20 == 0) {
        const auto [program, procedure] = kCanFail[random() % std::size(kCanFail)];
        const bool isReplyLost = program != standin::kAccountServers && random() % 2;
        cluster_.Inject(program, procedure, isReplyLost ? Fault::Drop() : Fault::Status(EACCES));
      }
      if (random() % 100 == 0) cluster_.Inject(standin::kFileServers, RenameProc, Fault::Drop());
      const bool isHr = random() % 2;
      const std::string domain = isHr ? "hr" : "sales", name = std::string(1, 'a' + random() % 5),
                        parent = random() % 2 ? "/p" : "/q";
      std::string error;
      switch (random() % 6) {
        case 0:
        case 1: {
          const uint64_t before = ++events;  // which the bucket carries as its owner
          if (gateway.createS3Bucket({.parent = parent,
                                      .name = name,
                                      .domain = domain,
                                      .account = isHr ? "staff" : "acme",
                                      .ownerUid = before},
                                     &error) != 0) {
            break;
          }
          ++made;
          // The name may have passed to another bucket since the creation; the number in owneruid
          // is unique and follows the bucket through renames.
          const auto olt = find([&](const auto& it) { return it.second.owneruid() == before; });
          for (const auto& [key, value] : ListObjects(gateway, olt)) {
            EXPECT_TRUE(key.starts_with(domain)) << key;
            // Numbers only grow, so a row put into this bucket has a higher one than its creation.
            // If the bucket was created with 40, "hr41" may be its own, while "hr37" would be left
            // from an earlier bucket.
            EXPECT_GT(strtoull(&key[domain.size()], nullptr, 10), before) << name;
          }
          break;
        }
        case 2: {
          // One lock spans the whole exchange, so that no request sees the directory renamed but
          // the registration not. It is skipped unless the entry is the registered directory and
          // the new name is free in both places.
          With([&] {  // as the servers do for a host that asks them
            const std::string next(1, 'a' + random() % 5);
            standin::Node* in = cluster_.Walk(parent);
            const standin::Node* moved = in ? cluster_.tree.Child(*in, name) : nullptr;
            const auto bucket = store_.buckets.find({domain, name});
            if (!moved || bucket == store_.buckets.end() ||
                moved->fid != standin::Fid(bucket->second.bucketdirfid()) ||
                cluster_.tree.Child(*in, next) || store_.buckets.contains({domain, next})) {
              return;
            }
            cluster_.tree.Link(in, next, cluster_.tree.Unlink(in, name));
            store_.buckets[{domain, next}] = bucket->second;
            store_.buckets.erase(bucket);
          });
          break;
        }
        case 3:
          removed += gateway.removeS3Bucket(name, domain, &error) == 0;
          break;
        default: {
          const standin::ObjectStores::Name wanted(domain, name);
          const auto olt = find([&](const auto& it) { return it.first == wanted; });
          const std::string key = domain + std::to_string(++events);
          if (olt.cid == 0 || PutObject(gateway, olt, key) != 0) break;
          ++put;
          // The row must be looked for before the registration. The other way round, a bucket
          // removed between the two looks would seem registered and its row lost. With this order,
          // a missing row in a bucket that is still registered is a real loss.
          const bool isThere = hasRow(olt, [&](const auto& row) { return row.first == key; });
          // It goes only with its bucket.
          const bool isRegistered = find([&](const auto& it) {
                                      return standin::Fid(it.second.oltfid()) == olt;
                                    }).cid != 0;
          EXPECT_TRUE(isThere || !isRegistered) << key;
        }
      }
    }
  };
  {
    // The threads are joined at the end of this block, before the faults are lifted and the
    // counters read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 20; ++i) threads.emplace_back(use, i);
  }
  cluster_.Heal();
  // Five names in two domains allow ten buckets at a time, so more than ten creations mean that
  // some names were used again.
  EXPECT_GT(made, 10);  // of some 40
  EXPECT_GT(put, 10);
  EXPECT_GT(removed, 0);
  for (const char* domain : {"hr", "sales"}) {
    for (char name = 'a'; name <= 'e'; ++name) {
      const int err = client_->removeS3Bucket(std::string(1, name), domain, &error_);
      EXPECT_TRUE(err == 0 || err == ENOENT) << domain << name << err;
    }
  }
  for (const char* name : {"a", "b", "c", "d", "e"}) {
    // Creations succeed only if no directory with objects is left under the name, so this shows
    // that the race has blocked none of them here.
    EXPECT_EQ(MakeBucket(name, "/p"), 0) << error_;
    EXPECT_EQ(MakeBucketOfHr(name, "/q"), 0) << error_;
  }
}

// Each request in turn is refused, or loses its reply.
TEST_F(ObjectStoreTest, WhatAFailureInterruptsIsFinishedByRepeatingIt) {
  for (const Fault& fault : {Fault::Status(EACCES), Fault::Drop()}) {
    // Goes on as long as at least one of the four steps below is long enough to reach the fault;
    // `hit` starts at 1 only to enter the loop.
    for (int skip = 0, hit = 1; hit > 0; ++skip) {
      SCOPED_TRACE(std::to_string(fault.status) + " at " + std::to_string(skip));
      hit = 0;
      const auto interrupted = [&](auto step) {
        // Shared with the handler, which holds a copy of the pointer and may outlive this call.
        const auto happened = std::make_shared<std::atomic<bool>>();
        cluster_.Inject(Procedures::kAny, Procedures::kAny,
                        {fault.status,
                         [=](standin::Call& call) {
                           *happened = true;
                           if (fault.after) fault.after(call);
                         }},
                        1, skip);
        const int err = step();
        cluster_.Heal();
        hit += *happened;
        return err;
      };
      const auto finished = [&](auto step, int ifDone) {
        // A step that failed is repeated once without faults. EEXIST or ENOENT is then as good as
        // 0, because the first try may have done all its work and lost only the last answer.
        const int err = interrupted(step) == 0 ? 0 : step();
        return err == 0 || err == ifDone;
      };
      ASSERT_TRUE(finished([&] { return MakeAccount(); }, EEXIST)) << error_;
      ASSERT_TRUE(finished([&] { return MakeBucket("b", "", true); }, EEXIST)) << error_;
      // Each round makes a new account, so the number has to be asked for.
      const std::string id = std::to_string(With([&] { return store_.lastAccount; }));
      const std::string domain = "/var/objstore/domains/sales/";
      ASSERT_EQ(Layout(domain + "accounts/" + id + "/meta/BucketListTable"), "meta DefaultCf");
      ASSERT_EQ(Layout(domain + "volumes/" + id + ".ec/b/f2o"), "meta osdef");
      ASSERT_EQ(Layout(domain + "volumes/" + id + ".ec/BucketListTable"), "DefaultCf");
      ASSERT_TRUE(With(
          [&] { return store_.accounts.begin()->second.confirmed && store_.buckets.size() == 1; }));
      ASSERT_TRUE(finished([&] { return RemoveBucket("b"); }, ENOENT));
      ASSERT_TRUE(finished([&] { return DeleteAccount(); }, ENOENT)) << error_;
      // The next round relies on this: it takes the first account in the store for its own and
      // expects exactly one bucket.
      ASSERT_TRUE(With([&] { return store_.volumes.empty() && store_.accounts.empty(); }));
    }
  }
}

}  // namespace
}  // namespace kivo::fs
