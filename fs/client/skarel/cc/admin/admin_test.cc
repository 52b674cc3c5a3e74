#include "fs/client/skarel/cc/admin/admin.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "fs/client/skarel/cc/admin/stream_aces.h"
#include "testing/cluster/bare_user.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kStreamServers;
using standin::kTableServers;
using Aces = std::map<int, std::string>;

template <class Message>
Aces AcesOf(const Message& message) {
  Aces aces;
  for (const auto& ace : message.aces()) aces[ace.accesstype()] = ace.booleanexpression();
  return aces;
}

// As a front end keeps a user, who is not impersonated.
class NamedUser final : public ApiCommonUserInfo {
 public:
  explicit NamedUser(const char* name) : name_(name) {}

  bool isImpersonatedUser() override { return false; }
  uid_t getUserID() override { return 0; }
  void setUserID(uid_t) override {}
  gid_t* getGroupIDList() override { return nullptr; }
  uint32_t getNumGroupIDs() override { return 0; }
  int setGroupIDList(gid_t*, uint32_t) override { return 0; }
  int setEncryptedImpersonationMsg(const uint8_t*, int) override { return 0; }
  const uint8_t* getEncryptedImpMsg() override { return nullptr; }
  int getEncryptedLen() override { return 0; }
  const char* getUserName() override { return name_; }
  const char* getFullUserName() override { return name_; }

 private:
  const char* const name_;
};

class AdminTest : public testing::Test {
 protected:
  standin::Fid Create(int partitions) {
    desc_.mutable_skarelattr()->set_defaultnumfeedspertopic(partitions);
    EXPECT_EQ(admin_->CreateStream("/s", &desc_), 0);
    return tables_.Find("/s");
  }
  // Uniq, updateseq, partitions and timestamp type.
  std::tuple<int, int, int, int> Topic() {
    SkarelTopicMetaEntry entry;
    EXPECT_EQ(admin_->GetTopicMetaEntry("/s:t", &entry), 0);
    EXPECT_EQ(entry.lcprogress().topicfeedlcstatus_size(), entry.feedids_size());
    return {entry.topicuniq(), entry.updateseq(), entry.feedids_size(), entry.timestamptype()};
  }

  standin::StandInCluster cluster_{{.servers = 3}};
  standin::Tables& tables_ = cluster_.tables();
  standin::Streams& streams_ = cluster_.streams();
  standin::KivoHome home_{{&cluster_}};
  std::unique_ptr<SkarelAdmin> admin_ = SkarelAdmin::GetAdmin(nullptr);
  SkarelStreamDescriptor desc_;
};

TEST(StreamAces, MergesGrantWhatEitherDoes) {
  const char* const cases[][3] = {{"", "u:7", "u:7"},      {"u:7", "", "u:7"},
                                  {"U:7", "u:7", "U:7"},   {"u:7", "p", "p"},
                                  {"u:7", "P", "u:7 P |"}, {"u:1", "u:2 u:1 |", "u:1 u:2 u:1 | |"}};
  for (const auto& [first, second, merged] : cases) EXPECT_EQ(MergeAces(first, second), merged);
}

TEST_F(AdminTest, AStreamIsATableWithFourFamiliesAndTheirRights) {
  desc_.set_ttlsecs(86400);
  desc_.set_clientcompression(false);
  desc_.set_produceperms("u:11");
  desc_.set_consumeperms("u:12");
  desc_.set_topicperms("");
  desc_.set_copyperms("u:14");
  const standin::Fid stream = Create(11);
  const auto tablets = tables_.TabletsOf(stream);
  ASSERT_EQ(tablets.size(), 12u);
  EXPECT_EQ(tablets.back().start, "\3p00a");

  const auto schema = tables_.SchemaOf(stream);
  EXPECT_TRUE(schema->attr.json() && schema->attr.isskareltable() &&
              schema->attr.has_clientcompression());
  const std::string me = "u:" + std::to_string(geteuid());
  const std::string all = "u:11 u:12 u:14 " + me + " | | |";
  const std::string families[][4] = {{"default", "u:12 u:14 |", "u:11 u:14 |", "u:11"},
                                     {"topicMeta", all, "u:14", ""},
                                     {"cursors", all, "u:12 u:14 |", "u:12"},
                                     {"partitionAssigns", all, "u:12 u:14 |", "u:14"}};
  for (const auto& [name, read, write, traverse] : families) {
    const ColumnFamilyAttr& family = schema->families.at(schema->FamilyId(name));
    EXPECT_EQ(AcesOf(family),
              (Aces{{22, me}, {23, me}, {24, write}, {26, read}, {27, write}, {28, traverse}}));
    EXPECT_EQ(family.jsonfamilypath(), name == "default" ? "" : name);
    EXPECT_EQ(family.schfamily().ttl(), name == "default" ? 86400000 : 0);
  }
  Aces ofTable;
  for (int type = 1; type <= 8; ++type) ofTable[type] = me;
  EXPECT_EQ(AcesOf(schema->aces), ofTable);
}

TEST_F(AdminTest, AStreamThatFailsGetsNoName) {
  using Change = void (*)(SkarelStreamDescriptor&, SkarelTableAttr&);
  for (const Change change : std::initializer_list<Change>{
           [](auto&, auto& attr) { attr.set_defaultnumfeedspertopic(0); },
           [](auto&, auto& attr) { attr.set_defaultnumfeedspertopic(4096); },
           [](auto& desc, auto&) { desc.set_ttlsecs(-1); },
           [](auto& desc, auto&) { desc.set_ttlsecs(INT64_MAX / 999); },
           [](auto&, auto& attr) { attr.set_compactionconfig(CompactionEnable); },
           [](auto&, auto& attr) { attr.set_deleteretentionms(-1); }}) {
    SkarelStreamDescriptor desc;
    change(desc, *desc.mutable_skarelattr());
    EXPECT_EQ(admin_->CreateStream("/s", &desc), EINVAL);
  }
  EXPECT_EQ(admin_->CreateStream("/s", nullptr), EINVAL);
  const std::pair<StringRef, int> paths[] = {{"s", EINVAL},
                                             {"/s:1", EINVAL},
                                             {{"/s\0x", 4}, EINVAL},
                                             {"/kivo", EEXIST},
                                             {"/no/s", ENOENT}};
  for (const auto& [path, err] : paths) EXPECT_EQ(admin_->CreateStream(path, &desc_), err) << path;
  EXPECT_EQ(cluster_.calls(kTableServers, TableCreateProc), 0u);

  for (const int step : {TableCreateProc, ColumnFamilyCreateProc, AttrModifyProc}) {
    cluster_.Inject(kTableServers, step, Fault::Status(EDQUOT), 1,
                    step == ColumnFamilyCreateProc ? 2 : 0);
    EXPECT_EQ(admin_->CreateStream("/s", &desc_), EDQUOT);
    EXPECT_EQ(tables_.Find("/s"), standin::Fid());
  }
  // The family is there, but the answer was lost.
  cluster_.Inject(kTableServers, ColumnFamilyCreateProc, Fault::Drop());
  ASSERT_EQ(admin_->CreateStream("/kivo/standin/s", &desc_), 0);
  EXPECT_EQ(tables_.TabletsOf(tables_.Find("/s")).size(), 2u);
  ASSERT_EQ(admin_->CreateTopic("/s:t", NoTimestampType), 0);
  EXPECT_EQ(Topic(), std::tuple(1, 1, 1, CreateTime));

  // A name that another client has taken away is free, though this one remembers it.
  standin::BareUser other(&cluster_);
  EXPECT_EQ(other.Rename(other.root(), "s", other.root(), "s.1"), 0);
  EXPECT_EQ(admin_->CreateStream("/s", &desc_), 0);
  EXPECT_EQ(admin_->CreateTopic("/s:t", NoTimestampType), 0) << "the old one has such a topic";
  for (const char* moved : {"s.2", "s.3"}) {
    const standin::Fid directory = other.Mkdir(other.root(), "dir");
    EXPECT_EQ(admin_->CreateStream("/dir/s", &desc_), 0);
    ASSERT_EQ(other.Rename(directory, "s", other.root(), moved), 0);
    ASSERT_EQ(other.Rmdir(other.root(), "dir"), 0);
  }
}

TEST_F(AdminTest, AStreamIsMadeByItsUserAndNotByTheThreads) {
  const ScopedIdentity stranger(currentUserInfo{.userID = 4711, .groups = {4711}});
  NamedUser known("me"), unreadable(nullptr);
  EXPECT_EQ(admin_->CreateStream("/s", &desc_, &unreadable), -1);
  ASSERT_EQ(admin_->CreateStream("/s", &desc_, &known), 0);
  ASSERT_EQ(admin_->CreateStream("/other", &desc_), 0);
  for (const char* path : {"/s", "/other"}) {
    for (const auto& [procedure, uid] : tables_.Users(tables_.Find(path)))
      EXPECT_EQ(uid, geteuid());
  }
  EXPECT_EQ(SaveThreadLocalUserInfo()->userID, 4711u);
}

TEST_F(AdminTest, ATopicGrowsIsDeletedAndBeginsAgain) {
  Create(3);
  EXPECT_EQ(admin_->CreateTopic("/s:t", 0, CreateTime), EINVAL);
  EXPECT_EQ(admin_->CreateTopic("/s:a b", CreateTime), EINVAL);
  EXPECT_EQ(admin_->DeleteTopic("/s"), EINVAL);
  EXPECT_EQ(admin_->DeleteTopic("/missing:t"), EINVAL);
  EXPECT_EQ(admin_->EditTopic("/s:t", 5, CreateTime), ENOENT);
  ASSERT_EQ(admin_->CreateTopic("/s:t", NoTimestampType), 0);
  EXPECT_EQ(admin_->CreateTopic("/s:t", 7, CreateTime), EEXIST);
  for (const int partitions : {-1, 2, 4096}) {
    EXPECT_EQ(admin_->EditTopic("/s:t", partitions, LogAppendTime), EINVAL);
  }
  EXPECT_EQ(admin_->EditTopic("/s:t", 0, static_cast<SkarelTimestampType>(0)), EINVAL);
  EXPECT_EQ(admin_->EditTopic("/s:t", 3, CreateTime), 0);
  EXPECT_EQ(Topic(), std::tuple(1, 1, 3, CreateTime));
  EXPECT_EQ(admin_->EditTopic("/s:t", 3, LogAppendTime), 0);
  EXPECT_EQ(admin_->EditTopic("/s:t", 5, NoTimestampType), 0);
  EXPECT_EQ(Topic(), std::tuple(1, 3, 5, LogAppendTime));

  EXPECT_EQ(admin_->DeleteTopic("/s:t"), 0);
  EXPECT_EQ(admin_->DeleteTopic("/s:t"), ENOENT);
  EXPECT_EQ(admin_->EditTopic("/s:t", 6, CreateTime), ENOENT);
  EXPECT_EQ(Topic(), std::tuple(1, 4, 5, LogAppendTime));
  ASSERT_EQ(admin_->CreateTopic("/s:t", 2, NoTimestampType), 0);
  EXPECT_EQ(Topic(), std::tuple(2, 5, 2, CreateTime));
}

TEST_F(AdminTest, RacingEditsLoseNeitherPartitionsNorTheTag) {
  const standin::Fid stream = Create(1);
  streams_.ChangeTopic(stream, "t", [](SkarelTopicMetaEntry& entry) {
    for (const int id : {0, 1, 7}) entry.add_feedids(id);
    entry.mutable_tag()->mutable_cdcinfo()->set_version(1);
  });
  std::vector<std::jthread> editors;
  for (int i = 0; i < 6; ++i) {
    editors.emplace_back([&, i] {
      EXPECT_EQ(admin_->EditTopic("/s:t", i == 3 ? 5 : 0, i == 4 ? LogAppendTime : NoTimestampType),
                0);
    });
  }
  editors.clear();
  const SkarelTopicMetaEntry entry = streams_.Topic(stream, "t").value();
  EXPECT_EQ(std::vector(entry.feedids().begin(), entry.feedids().end()),
            (std::vector{0, 1, 7, 8, 9}));
  EXPECT_EQ(std::tuple(entry.updateseq(), entry.timestamptype(), entry.tag().cdcinfo().version()),
            std::tuple(7, LogAppendTime, 1));
}

TEST_F(AdminTest, CompactionIsAskedForTheTopicThatLives) {
  streams_.AddStream("/plain");
  EXPECT_EQ(admin_->CompactTopic("/plain:t"), EINVAL);
  const standin::Fid stream = streams_.AddStream("/s", {.compacted = true});
  EXPECT_EQ(admin_->CompactTopic("/s:t"), ENOENT);
  streams_.SetTopic(stream, "t", 1);
  streams_.DeleteTopic(stream, "t");
  EXPECT_EQ(admin_->CompactTopic("/s:t"), ENOENT);
  streams_.SetTopic(stream, "t", 1);
  EXPECT_EQ(admin_->CompactTopic("/s:t"), 0);
  const auto events =
      cluster_.requests<LogCompactionEventRequest>(kStreamServers, LogCompactionEventProc);
  ASSERT_EQ(events.size(), 1u);
  const LogCompactionEventMsgVal& event = events[0].eventmsgval();
  EXPECT_EQ(std::tuple(event.compactionconfig(), event.topicname(), event.topicuniq()),
            std::tuple(CompactionEnable, "t", 2));
}

TEST_F(AdminTest, StatisticsCoverAllTabletsOfAPartition) {
  const standin::Partition partition{Create(2), "t", 1};
  ASSERT_EQ(admin_->CreateTopic("/s:t", CreateTime), 0);
  for (int i = 0; i < 4; ++i) streams_.Append(partition, {{.time = 10 + i}, {.time = 20 + i}});
  streams_.Expire(partition, 2);
  ASSERT_TRUE(tables_.Split(partition.stream, streams_.KeyOf(partition, 4)));
  TopicFeedStatInfo stat;
  ASSERT_EQ(admin_->StatTopicFeed("/s:t", 1, false, &stat), 0);
  EXPECT_EQ(std::tuple(stat.feedid(), stat.minseq(), stat.maxseq(), stat.timerange().mints()),
            std::tuple(1u, 2, 7, 21));
  ASSERT_EQ(admin_->StatTopicFeed("/s:t", 1, true, &stat), 0);
  EXPECT_EQ(std::tuple(stat.maxseq(), stat.logicalsize()), std::tuple(7, 0u));
  EXPECT_EQ(admin_->StatTopicFeed("/s:t", 4096, false, &stat), EINVAL);

  TopicFeedStatResponse stats;
  ASSERT_EQ(admin_->StatFeedsOnTablet("/s", Fid(stat.fid()), &stats), 0);
  ASSERT_EQ(stats.feedinfos_size(), 1);
  EXPECT_EQ(stats.feedinfos(0).minseq(), 4);
  EXPECT_EQ(admin_->StatFeedsOnTablet("s", Fid(stat.fid()), &stats), EINVAL);
  ASSERT_EQ(admin_->DeleteTopic("/s:t"), 0);
  EXPECT_EQ(admin_->StatTopicFeed("/s:t", 1, false, &stat), ENOENT);
}

}  // namespace
}  // namespace kivo::fs
