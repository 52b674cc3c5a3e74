#include "testing/cluster/access.h"

#include <random>

#include "fs/client/fileclient/cc/access/policycache.h"
#include "fs/client/fileclient/cc/async/test_callback.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/ace/ace_utils.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/policyserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;

constexpr char kPolicies[] = "security.kivo.policy";
const Fid kRoot(2049, 16, 2);

// The parameter tells whether the entries with a callback are used.
class AccessTest : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    // The tests count on the ids that follow from this order: hr is 1, legal is 2 and locked is 4.
    // The name with a leading space is there to show that spaces belong to a name.
    for (const char* name : {"hr", "legal", " legal"}) cluster.AddPolicy(name);
    cluster.AddPolicy("locked", /*isRefused=*/true);
    ASSERT_EQ(client->Create(kRoot, "file", {}, &file), 0);
    fid = file->primaryFid_;
  }

  // CallBack hands the lambda the trailing callback arguments as a pack and gives back the error
  // number, so both forms return the same result.
  int Set(std::string_view value, std::string_view name = kPolicies) {
    if (!GetParam()) return client->SetXAttr(fid, name, value);
    return CallBack(
        [&](auto... end) { client->SetXAttr(fid, name, value, nullptr, nullptr, end...); });
  }
  int Remove(std::string_view name = kPolicies) {
    if (!GetParam()) return client->RemoveXAttr(fid, name);
    return CallBack([&](auto... end) { client->RemoveXAttr(fid, name, nullptr, end...); });
  }
  // The value, or "error" and its number.
  std::string Get(KivClient& asker, std::string_view name = kPolicies) {
    GetXAttrResponse response;
    const int err = !GetParam() ? asker.GetXAttr(fid, name, &response) : CallBack([&](auto... end) {
      asker.GetXAttr(fid, name, &response, nullptr, end...);
    });
    return err == 0 ? response.value() : "error " + std::to_string(err);
  }
  int Ids(std::string_view names, PolicyIds* ids) {
    if (!GetParam()) return client->FillSecurityPolicyIds(names, ids);
    return CallBack(
        [&](auto... end) { client->FillSecurityPolicyIds(names, ids, nullptr, end...); });
  }
  uint64_t PolicyRequests() {
    uint64_t requests = 0;
    for (const int procedure : {5, 6, 7})
      requests += cluster.calls(PolicyServerProgramId, procedure);
    return requests;
  }
  template <class Reply, class Change>
  void Alter(int procedure, Change change) {
    cluster.Inject(PolicyServerProgramId, procedure,
                   Fault::Alter<Reply>([=](Reply& reply, auto&) { change(reply); }));
  }

  // Members are built from top to bottom and destroyed in reverse. The home takes the cluster's
  // address, and the client is opened once both stand; the file is let go first.
  FakeClock clock;
  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  InodeRef file;
  Fid fid;
};

INSTANTIATE_TEST_SUITE_P(Form, AccessTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Callback" : "Blocking"; });

TEST_P(AccessTest, AttributesHaveAClassAndAnyBytes) {
  const std::string bytes("a\0b", 3);
  for (const char* name : {"user.a.b", "raw.x", "system.x", "trusted.x", "security.x"}) {
    EXPECT_EQ(Set(bytes, name), 0) << name;
    EXPECT_EQ(Get(*client, name), bytes) << name;
  }
  for (const char* name : {"", "user", "user.", ".a", "USER.a", "ace.x"}) {
    EXPECT_EQ(Set(bytes, name), EINVAL) << name;
  }
  EXPECT_EQ(Remove("raw.x"), 0);
  EXPECT_EQ(Get(*client, "raw.x"), "error 2");
  ListXAttrResponse list;
  EXPECT_EQ(client->ListXAttr(fid, &list), 0);
  EXPECT_EQ(list.names_size(), 4);
}

TEST_P(AccessTest, PoliciesReadBackAsTheyWereSet) {
  using namespace std::literals;
  // Seventeen ids are one more than the client remembers for a composite, so reading this list has
  // to ask the service.
  std::string seventeen = "hr";
  for (int i = 1; i < 17; ++i) seventeen += ",hr";
  // A lone space or an empty value takes the policies away, which reads as error 61, no data.
  // Empty items vanish while the space before legal stays, and a zero byte ends the list.
  const std::pair<std::string, std::string> kCases[] = {
      {"legal,hr", "legal,hr"}, {" ", "error 61"},    {",hr,, legal,", "hr, legal"},
      {"", "error 61"},         {"hr\0legal"s, "hr"}, {seventeen, seventeen},
  };
  for (const auto& [given, read] : kCases) {
    EXPECT_EQ(Set(given), 0) << given;
    EXPECT_EQ(Get(*client), read);
    EXPECT_EQ(Get(*OpenTestClient()), read);
  }
  // The one request is that of the setting. Its reply also brings the ids and names, so the read
  // that follows needs none.
  const uint64_t before = PolicyRequests(), version = file->version();
  EXPECT_EQ(Set("legal,hr"), 0);
  EXPECT_EQ(Get(*client), "legal,hr");
  EXPECT_EQ(PolicyRequests(), before + 1);
  EXPECT_NE(file->version(), version) << "what was read before counts no more";
  EXPECT_EQ(Remove(), 0);
  EXPECT_EQ(Get(*client), "error 61");
}

TEST_P(AccessTest, APolicyThatIsMadeAnewCountsAtOnceAndShowsSoon) {
  ASSERT_EQ(Set("hr,legal"), 0);
  {
    const std::lock_guard lock(cluster.mutex);
    cluster.policies[107] = cluster.policies.at(1);
    cluster.policies.at(1).name = "gone";
  }
  PolicyIds ids;
  // A lookup by name passes over the cache and learns 107 at once, while a reader still knows 1 as
  // hr. After 6 minutes the entries, kept for 5, are too old and 1 is asked for again. Setting the
  // names anew gives the file 107 and 2.
  EXPECT_EQ(Ids("hr", &ids), 0);
  EXPECT_EQ(ids, PolicyIds{107});
  EXPECT_EQ(Get(*client), "hr,legal");
  clock.Advance(std::chrono::minutes(6));
  EXPECT_EQ(Get(*client), "gone,legal");
  ASSERT_EQ(Set("hr,legal"), 0);
  EXPECT_EQ(Get(*OpenTestClient()), "hr,legal");
}

TEST_P(AccessTest, AListThatIsNotGrantedChangesNothing) {
  ASSERT_EQ(Set("hr"), 0);
  using Reply = GetCompositePolicyIdResponse;
  // Bare commas and a name of 128 bytes fail in the client, so there is neither a request nor a
  // record. The others reach the service once and are audited; the last two replies name no failed
  // policy, hence the empty text.
  const struct {
    std::string list;
    int err;
    const char* audited;  // the policy; null: no record
    void (*change)(Reply&) = nullptr;
  } kCases[] = {
      {",,,", EINVAL, nullptr},
      {std::string(128, 'x'), EINVAL, nullptr},
      {"hr,misspelt", ENOENT, "misspelt"},
      {"locked", EPERM, "locked"},
      {"legal", EACCES, "", [](Reply& reply) { reply.clear_retcompositepolicyinfo(); }},
      {"legal", EACCES, "",
       [](Reply& reply) { reply.mutable_retcompositepolicyinfo(0)->set_compositepolicyid(0); }},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.list);
    if (test.change) Alter<Reply>(GetCompositePolicyIdProc, test.change);
    const uint64_t audits = cluster.calls(kFileServers, ExternalAuditProc),
                   asked = PolicyRequests();
    EXPECT_EQ(Set(test.list), test.err);
    EXPECT_EQ(PolicyRequests() - asked, test.audited ? 1u : 0u);
    EXPECT_EQ(Get(*OpenTestClient()), "hr");
    const auto records = cluster.requests<ExternalAuditRequest>(kFileServers, ExternalAuditProc);
    ASSERT_EQ(records.size() - audits, test.audited ? 1u : 0u);
    if (!test.audited) continue;
    EXPECT_EQ(records.back().setattraudit().status(), test.err);
    EXPECT_EQ(records.back().setattraudit().policyname(), test.audited);
  }
  uint32_t failed = 0;
  EXPECT_EQ(client->SetSecurityPolicy(fid, PolicyIds{1, 4}, &failed), EPERM);
  EXPECT_EQ(failed, 4u);

  // Nor does it help that a file has it already.
  {
    const std::lock_guard lock(cluster.mutex);
    cluster.policies.at(1).isRefused = true;
  }
  // Reading teaches this client which policies the composite holds, but not that the list may be
  // given to a file. Setting the same list must therefore go to the service.
  const std::shared_ptr<KivClient> reader = OpenTestClient();
  EXPECT_EQ(Get(*reader), "hr");
  EXPECT_EQ(reader->SetSecurityPolicy(fid, PolicyIds{1}, &failed), EPERM);
}

TEST_P(AccessTest, AnAnswerAboutAnotherPolicyIsNotBelieved) {
  PolicyIds ids;
  // Empty items are skipped, legal yields 2, and nobody ends the walk before hr is reached. The
  // ids found until then remain.
  EXPECT_EQ(Ids(",legal,,nobody,hr", &ids), ENOENT);
  EXPECT_EQ(ids, PolicyIds{2});
  EXPECT_EQ(Ids(std::string(128, 'x'), &ids), ENOENT);
  EXPECT_EQ(Ids(std::string(129, 'x'), &ids), EINVAL);
  using Reply = LookupSecurityPolicyResponse;
  Alter<Reply>(LookupSecurityPolicyProc, [](Reply& reply) { reply.clear_properties(); });
  EXPECT_EQ(Ids("hr", &ids), EINVAL);
  Alter<Reply>(LookupSecurityPolicyProc,
               [](Reply& reply) { reply.mutable_properties(0)->set_policyname("x"); });
  EXPECT_EQ(Ids("hr", &ids), EINVAL);
  // The one that counts is legal; the altered answers about hr left nothing behind.
  EXPECT_EQ(client->GetNumSecurityPolicies(), 1u);

  // The file has a composite that does not exist: the service lists the next one, or none.
  ASSERT_EQ(Set("hr"), 0);
  KivClntFileAttr change;
  change.mask = CompositePolicyIdBit;
  for (const uint32_t composite : {7, 99999}) {
    change.compositePolicyId = composite;
    ASSERT_EQ(client->SetAttr(fid, change), 0);
    EXPECT_EQ(Get(*client), "error 13");
    EXPECT_TRUE(client->GetCompositeToPolicyIdCache()->Lookup(composite).empty());
  }
}

TEST_P(AccessTest, AnExpressionDecidesAtOnce) {
  FileACEs aces;
  aces.add_aces()->set_boolexp(" u:1001");
  ASSERT_EQ(Set(aces.SerializeAsString(), "ace"), 0);
  KivClntFileAttr attr;
  EXPECT_EQ(client->GetAttr(fid, &attr), 0);
  EXPECT_TRUE(attr.hasAce) << "though the file is in use";
  CredentialsMsg user;
  user.set_uid(1001);
  int granted = 0;
  EXPECT_EQ(CallBack([&](auto... end) {
              client->GetUserPermission(fid, AccessFull, &granted, &user, end...);
            }),
            0);
  // Of all that was asked for, reading alone is granted. So hasAccess agrees to reading, but not
  // to reading together with modifying.
  EXPECT_EQ(granted, AccessRead);
  EXPECT_EQ(client->hasAccess(fid, AccessRead, &user), 0);
  EXPECT_EQ(client->hasAccess(fid, AccessRead | AccessModify, &user), EACCES);
}

// A random expression, and whether it holds for the user 1 in the group 2 and a file of 2 KiB.
std::pair<std::string, bool> Expression(std::minstd_rand& random, int depth) {
  const std::pair<std::string, bool> kOperands[] = {
      {"u:1", true},  {"u:2", false}, {" g:2 ", true}, {"g:1", false},    {"r:me", true},
      {"r:a", false}, {"s:2k", true}, {"s:1m", false}, {"m:9999d", true}, {"a:24000d", false}};
  if (depth == 0) return kOperands[random() % std::size(kOperands)];
  // A part has a smaller depth than the whole, so the recursion ends at an operand.
  auto [text, holds] = Expression(random, random() % depth);
  // The text is an operand or a group in parentheses, perhaps negated already, so the sign applies
  // to all of it.
  if (random() % 3 == 0) return {'!' + text, !holds};
  const bool isAnd = random() % 2;
  for (int more = 1 + random() % 3; more > 0; --more) {
    const auto [next, nextHolds] = Expression(random, random() % depth);
    text += (isAnd ? "&" : " | ") + next;
    holds = isAnd ? holds && nextHolds : holds || nextHolds;
  }
  return {'(' + text + ')', holds};
}

TEST(Expressions, AreStoredAsTheyWereMeant) {
  standin::Node node;
  node.attr->set_size(2048);
  CredentialsMsg user;
  user.set_uid(1);
  user.add_gids(2);
  user.set_username("me");
  std::minstd_rand random(1);
  for (int i = 0; i < 2000; ++i) {
    auto [text, holds] = Expression(random, 4);
    // A negation begins with its sign, so text that begins with a parenthesis is one whole group,
    // and its first and last characters are a pair.
    if (i % 2 && text[0] == '(') text = text.substr(1, text.size() - 2);
    std::string stored;
    ASSERT_EQ(AceUtils::ToPostFix(text, &stored), 0) << text;
    ASSERT_EQ(standin::Holds(stored, user, node), holds) << text << " as" << stored;
  }
}

}  // namespace
}  // namespace kivo::fs
