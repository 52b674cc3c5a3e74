// Security policies: their names, their ids, and the composite ids that files carry. What the
// policy service answers is remembered, so it is first held against the question. Whoever is about
// to change a file's policies asks it anew.
#include "fs/client/fileclient/cc/access/policycache.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/proto/policyserver.pb.h"

namespace kivo::fs {
namespace {

constexpr size_t kMaxCachedIds = 16;  // of one composite

// ReadList wants a name to be shorter than this, while FillSecurityPolicyIds also takes one of
// just this length. With a limit of 128, a name of 128 bytes can be looked up but not set.
size_t MaxNameLength() {
  return KivoSharedConfigInfo::default_instance().securitypolicynamemaxlen();
}

std::vector<std::string> SplitNames(std::string_view list) {
  std::vector<std::string> names;
  while (!list.empty()) {
    // Without a further comma find gives npos, and the rest is the last name. The comma is removed
    // along with the name, but never more than is left. From ",hr,, legal," come "hr" and "
    // legal", with the space kept.
    const size_t length = std::min(list.find(','), list.size());
    if (length > 0) names.emplace_back(list.substr(0, length));
    list.remove_prefix(std::min(length + 1, list.size()));
  }
  return names;
}

// A policy that does not exist is an answer and no failure of the call. It passes as 0 here, so
// the callers must look at the status in the reply themselves.
template <class Reply>
int StatusButNoEntry(google::protobuf::MessageLite* reply) {
  const int status = PositiveCode(StatusOf<Reply>(reply));
  return status == ENOENT ? 0 : status;
}

// 0 when there is a reply, whatever its status.
Task<int> AskPolicyService(Op& op, uint16_t procedure, const char* name, Exchange exchange) {
  const DivaPolicy policy = op.waits() ? PlainDivaPolicy(PolicyServerProgramId, procedure, false)
                                       : CallbackDivaPolicy(PolicyServerProgramId, procedure, name);
  return op.client().cidCache_->divas().Call(op, policy, exchange);
}

int AddCredsFor(Op& op, CredentialsMsg* creds, const char* operation) {
  const int err = op.AddCredentials(creds);
  if (err != 0) KTRACE(Client, Err, "%s: AddCreds err %s(%d)", operation, STRERROR(err), err);
  return err;
}

// False for what is no policy, or would read as several in a list.
bool Remember(KivClient& client, const SecurityPolicyProperties& policy) {
  const std::string& name = policy.policyname();
  // A lookup in the caches gives 0 or an empty text for what is not known, so neither is fit to be
  // kept.
  if (policy.policyid() == 0 || name.empty() || name.find(',') != name.npos) return false;
  client.GetPolicyNameCache()->Insert(name, policy.policyid());
  client.GetPolicyIdCache()->Insert(policy.policyid(), name);
  return true;
}

// With `isJudged` the service has just let somebody give it to a file.
void Remember(KivClient& client, uint32_t composite, const PolicyIds& ids, bool isJudged) {
  // An empty list would look like a miss when looked up. One of 17 ids or more is not kept either,
  // so reading it asks the service again.
  if (ids.empty() || ids.size() > kMaxCachedIds) return;
  client.GetCompositeToPolicyIdCache()->Insert(composite, ids);
  // SetPolicies takes a composite from this map without asking the service, so a list that was
  // merely read must not get in.
  if (isJudged) client.GetPolicyToCompositeIdCache()->Insert(ids, composite);
}

// Asks for the policy with this id, or else this name, and fills in the other.
Task<int> LookUpPolicy(Op& op, uint32_t* id, std::string* name) {
  // A name that is not empty decides the question, and *id is then an output alone. Both stay as
  // they are when the lookup fails.
  const bool byName = !name->empty();
  LookupSecurityPolicyRequest request;
  LookupSecurityPolicyResponse response;
  if (byName) {
    request.add_policynames(*name);
  } else {
    request.add_policyids(*id);
  }
  int err = AddCredsFor(op, request.mutable_creds(),
                        byName ? "GetSecurityPolicyIds" : "GetSecurityPolicyNames");
  if (err != 0) co_return err;
  const Exchange exchange{&request, &response, getLookupSecurityPolicyStatus};
  err = co_await AskPolicyService(op, LookupSecurityPolicyProc, "LookupSecurityPolicy", exchange);
  if (err != 0) co_return err;
  // Without a policy in the reply its status is the reason, such as ENOENT for an unknown name. If
  // the status is 0 as well, the reply says nothing and gives EINVAL.
  if (response.properties().empty()) {
    co_return response.status() != 0 ? PositiveCode(response.status()) : EINVAL;
  }
  const SecurityPolicyProperties& policy = response.properties(0);
  const bool isAsked = byName ? policy.policyname() == *name : policy.policyid() == *id;
  // The comparison comes first, so an answer to another question does not reach the caches.
  if (!isAsked || !Remember(op.client(), policy)) co_return EINVAL;
  *id = policy.policyid();
  *name = policy.policyname();
  co_return 0;
}

// Returns the status it was given, also when the audit itself fails. That failure is only traced,
// so the caller still learns why its change was refused.
Task<int> AuditFailure(Op& op, Fid fid, int status, const SecurityPolicyProperties& failed) {
  ExternalAuditRequest request;
  request.set_programid(FileServerProgramId);
  request.set_procid(SetAttrAuditProc);
  SetAttrAuditMsg* event = request.mutable_setattraudit();
  event->set_status(status);
  if (failed.has_policyname()) event->set_policyname(failed.policyname());
  if (failed.has_policyid()) event->set_policyid(static_cast<int32_t>(failed.policyid()));
  if (int err = co_await ops::DoExternalAudit(op, fid, &request)) {
    KTRACE(Client, Err, "ExternalAudit failed for Fid %s with err: %d", fid.Text().c_str(), err);
  }
  co_return status;
}

// `list` names the policies by their ids or by their names; if by neither the file has none. Only a
// walk over many files has ids, and knows composites that were made since it began.
Task<int> SetPolicies(Op& op, Fid fid, const CompositePolicyInfo& list, uint32_t* failedPolicyId) {
  KivClntFileAttr change;
  change.mask = CompositePolicyIdBit;
  // A remembered composite saves the request. Names are not looked up here, since a name may have
  // got another id. A 0 from the map means unknown and leads to the service; with an empty list
  // the 0 goes on to SetAttr and takes the policies away.
  if (!list.policyids().empty()) {
    const PolicyIds ids(list.policyids().begin(), list.policyids().end());
    change.compositePolicyId = op.client().GetPolicyToCompositeIdCache()->Lookup(ids);
  }
  if (change.compositePolicyId == 0 && list.policyids_size() + list.policynames_size() > 0) {
    const int err = co_await ops::CreateCompositePolicy(op, fid, list, &change.compositePolicyId,
                                                        failedPolicyId);
    if (err != 0) co_return err;
  }
  co_return co_await ops::SetAttr(op, fid, change, /*perm=*/false, nullptr, /*flush=*/false);
}

int ReadList(const Fid& fid, std::string_view value, CompositePolicyInfo* list) {
  // A zero byte ends the value, so of hr, a zero byte and legal only hr counts.
  value = value.substr(0, value.find('\0'));
  // The list stays empty, which SetPolicies takes as the wish for no policies. Commas alone are no
  // such wish and fail below.
  if (value.empty() || value == " ") return 0;
  for (std::string& name : SplitNames(value)) {
    if (name.size() >= MaxNameLength()) return EINVAL;
    list->add_policynames(std::move(name));
  }
  if (list->policynames().empty()) {
    KTRACE(Client, Err, "Invalid policy input to Fid %s", fid.Text().c_str());
    return EINVAL;
  }
  return 0;
}

}  // namespace

int getLookupSecurityPolicyStatus(google::protobuf::MessageLite* reply) {
  return StatusButNoEntry<LookupSecurityPolicyResponse>(reply);
}
int getCompositePolicyIdStatus(google::protobuf::MessageLite* reply) {
  return StatusButNoEntry<GetCompositePolicyIdResponse>(reply);
}
int getCompositePolicyIdListStatus(google::protobuf::MessageLite* reply) {
  return StatusButNoEntry<GetCompositePolicyIdListResponse>(reply);
}

Task<int> ops::FillSecurityPolicyIds(Op& op, std::string_view names, std::vector<uint32_t>* ids) {
  ids->clear();
  std::vector<std::string> list = SplitNames(names);
  // The names are asked for one by one, without a look into the cache, and the first failure ends
  // the walk. For legal,nobody,hr the caller is left with the id of legal.
  for (std::string& name : list) {
    if (name.size() > MaxNameLength()) {
      KTRACE(Client, Err, "Invalid PolicyName %s length:%zu maxAllowed: %zu ", name.c_str(),
             name.size(), MaxNameLength() + 1);
      co_return EINVAL;
    }
    uint32_t id = 0;
    if (int err = co_await LookUpPolicy(op, &id, &name)) co_return err;
    ids->push_back(id);
  }
  co_return 0;
}

Task<int> ops::FillSecurityPolicyNames(Op& op, std::span<const uint32_t> ids, std::string* names,
                                       uint32_t* numNames) {
  // The count is kept in the caller's variable, so after a failure it tells how many names were
  // added. The names are appended, so the caller's text has to begin empty.
  for (*numNames = 0; *numNames < ids.size(); ++*numNames) {
    uint32_t id = ids[*numNames];
    std::string name = op.client().GetPolicyIdCache()->Lookup(id);
    if (name.empty()) {
      if (int err = co_await LookUpPolicy(op, &id, &name)) co_return err;
    }
    if (*numNames > 0) *names += ',';
    *names += name;
  }
  co_return 0;
}

Task<int> ops::FillCompositePolicyIds(Op& op, uint32_t compositePolicyId,
                                      std::vector<uint32_t>* ids) {
  *ids = op.client().GetCompositeToPolicyIdCache()->Lookup(compositePolicyId);
  // A file without policies has the composite 0. ENODATA tells this apart from a failure to learn
  // the policies.
  if (compositePolicyId == 0) co_return ENODATA;
  if (!ids->empty()) co_return 0;

  GetCompositePolicyIdListRequest request;
  GetCompositePolicyIdListResponse response;
  int err = AddCredsFor(op, request.mutable_creds(), "FillCompositePolicyIds");
  if (err != 0) co_return err;
  request.set_startcompositepolicyid(compositePolicyId);
  request.set_maxcount(1);
  const Exchange exchange{&request, &response, getCompositePolicyIdListStatus};
  err = co_await AskPolicyService(op, GetCompositePolicyIdListProc, "GetCompositePolicyIdList",
                                  exchange);
  if (err == 0 && response.status() == 0 && !response.compositepolicyinfo().empty()) {
    // The list goes from that id on: in place of one that does not exist comes the next.
    const CompositePolicyInfo& first = response.compositepolicyinfo(0);
    // If the file has 7 and the service answers with 8, the ids of 8 are dropped and the caller
    // gets EACCES. A reply without an id is taken as the one asked for.
    if (!first.has_compositepolicyid() || first.compositepolicyid() == compositePolicyId) {
      ids->assign(first.policyids().begin(), first.policyids().end());
    }
  }
  if (ids->empty()) {
    KTRACE(Client, Err, "GetCompositePolicyIdListProc failed for (%u,%d) with err: %d status  %d",
           compositePolicyId, 1, err, response.status());
    co_return err != 0 ? err : EACCES;
  }
  Remember(op.client(), compositePolicyId, *ids, /*isJudged=*/false);
  co_return 0;
}

Task<int> ops::FillSecurityPolicyNames(Op& op, uint32_t compositePolicyId, std::string* names,
                                       uint32_t* numNames) {
  *numNames = 0;
  PolicyIds ids;
  if (int err = co_await FillCompositePolicyIds(op, compositePolicyId, &ids)) {
    KTRACE(Client, Err, "FillSecurityPolicyIds for compositepolicyid %u failed with err %d",
           compositePolicyId, err);
    co_return err;
  }
  co_return co_await FillSecurityPolicyNames(op, ids, names, numNames);
}

// The way goes from the file's attributes to its composite, from there to the ids and then to the
// names. The value is set once all names are known, and a null `resp` is allowed.
Task<int> ops::GetSecurityPolicyNames(Op& op, Fid fid, GetXAttrResponse* resp) {
  KivClntFileAttr attr;
  if (int err = co_await GetAttr(op, fid, &attr)) co_return err;
  std::string names;
  uint32_t count;
  if (int err = co_await FillSecurityPolicyNames(op, attr.compositePolicyId, &names, &count)) {
    KTRACE(Client, Err, "GetSecurityPolicyNames failed for Fid %s with err: %d", fid.Text().c_str(),
           err);
    co_return err;
  }
  if (resp) resp->set_value(std::move(names));
  co_return 0;
}

Task<int> ops::SetSecurityPolicy(Op& op, Fid fid, std::span<const uint32_t> ids,
                                 uint32_t* failedPolicyId) {
  // A remembered composite or an empty list does not reach CreateCompositePolicy, so the variable
  // is cleared here as well.
  if (failedPolicyId) *failedPolicyId = 0;
  CompositePolicyInfo list;
  list.mutable_policyids()->Add(ids.begin(), ids.end());
  co_return co_await SetPolicies(op, fid, list, failedPolicyId);
}

Task<int> ops::SetSecurityPolicy(Op& op, Fid fid, std::string_view value) {
  CompositePolicyInfo list;
  if (int err = ReadList(fid, value, &list)) co_return err;
  co_return co_await SetPolicies(op, fid, list, nullptr);
}

Task<int> ops::CreateCompositePolicy(Op& op, Fid fid, const CompositePolicyInfo& reqCpInfo,
                                     uint32_t* compositePolicyId, uint32_t* failedPolicyId) {
  if (compositePolicyId) *compositePolicyId = 0;
  if (failedPolicyId) *failedPolicyId = 0;
  GetCompositePolicyIdRequest request;
  GetCompositePolicyIdResponse response;
  int err = AddCreds(op, request.mutable_creds(), "CreateCompositePolicy: AddCreds err", fid);
  if (err != 0) co_return err;
  *request.add_compositepolicyinfos() = reqCpInfo;
  request.set_shouldcreate(true);
  // The properties asked for here fill the name caches below, so a read right after the setting
  // needs no lookup.
  request.set_needsecurityproperties(true);
  const Exchange exchange{&request, &response, getCompositePolicyIdStatus};
  err = co_await AskPolicyService(op, GetCompositePolicyIdProc, "GetCompositePolicyId", exchange);

  // An id of 0 would take all policies from the file.
  const auto& answers = response.retcompositepolicyinfo();
  if (err != 0 || response.status() != 0 || answers.empty() ||
      answers[0].compositepolicyid() == 0) {
    KTRACE(Client, Err, "GetCompositePolicyIdProc failed for Fid %s with err: %d status: %d",
           fid.Text().c_str(), err, response.status());
    // An error of the call goes before the status of the reply. A missing policy arrives as a
    // status, since the call passes it as 0. A reply that reports success without a usable
    // composite gives EACCES.
    if (err == 0) err = response.status() != 0 ? PositiveCode(response.status()) : EACCES;
    if (failedPolicyId) *failedPolicyId = response.failedpolicyprop().policyid();
    co_return co_await AuditFailure(op, fid, err, response.failedpolicyprop());
  }
  const CompositePolicyInfo& answer = answers[0];
  // The ids come from the reply, since the request may have held names alone.
  Remember(op.client(), answer.compositepolicyid(),
           PolicyIds(answer.policyids().begin(), answer.policyids().end()), /*isJudged=*/true);
  for (const SecurityPolicyProperties& policy : response.policyprops())
    Remember(op.client(), policy);
  if (compositePolicyId) *compositePolicyId = answer.compositepolicyid();
  co_return 0;
}

// Fills the file and the credentials into the caller's request, which has to bring the event
// itself.
Task<int> ops::DoExternalAudit(Op& op, Fid fid, ExternalAuditRequest* req) {
  fid.Put(req->mutable_fid());
  if (int err = AddCreds(op, req->mutable_creds(), "DoExternalAudit: AddCreds err", fid))
    co_return err;
  ExternalAuditResponse response;
  const FsCall call{ExternalAuditProc, "ExternalAuditProc", fid, true};
  co_return co_await CallFileServer(op, call, req, &response);
}

}  // namespace kivo::fs
