// Access control expressions, and the service that keeps security policies.
#include "testing/cluster/access.h"

#include <sstream>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/policyserver.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

bool IsInGroup(const CredentialsMsg& creds, uint64_t gid) {
  return std::ranges::count(creds.gids(), gid) > 0;
}

// Answers one operand of the form letter, colon, value. Nothing comes back for a word that is no
// operand, which Holds passes on as a text that is no expression; false means a proper operand
// that does not apply.
std::optional<bool> OperandHolds(const std::string& word, const CredentialsMsg& creds,
                                 const AttrMsg& attr) {
  if (word.size() < 3 || word[1] != ':') return {};
  if (word[0] == 'r') return word.substr(2) == creds.username();
  // Only digits may follow the colon, since strtoull alone would accept a sign and would stop
  // silently at a letter: "u:5x" is no operand rather than user 5.
  if (word.find_first_not_of("0123456789", 2) != word.npos) return {};
  const uint64_t number = strtoull(word.c_str() + 2, nullptr, 10);
  const uint64_t now = time(nullptr);
  switch (word[0]) {
    case 'u':
      return creds.uid() == number;
    case 'g':
      return IsInGroup(creds, number);
    case 'm':
      // A least age: with an mtime of 1000, "m:60" holds from 1060 on.
      return attr.mtime().sec() + number <= now;
    case 'a':
      return attr.atime().sec() + number <= now;
    case 's':
      return attr.size() >= number;
  }
  return {};
}

// The access bits that an entry of this type decides, where the type's meaning depends on whether
// the node is a directory. Lookup and execute go together, as they do for the mode's x bit in
// Granted. Any other type gives 0, which leaves the rights in Granted as they are.
uint32_t RightsOf(FSAccessType type, bool isDirectory) {
  if (type == (isDirectory ? AceReadDir : AceRead)) return kReadAccess;
  if (type == (isDirectory ? AceAddChild : AceWrite)) return kWriteAccess;
  return type == (isDirectory ? AceLookupDir : AceExecute) ? kLookupAccess | kExecuteAccess : 0;
}

// ---- Policies

// By its id, or else its name. 0 when there is none.
uint32_t FindPolicy(const StandInCluster& c, uint32_t id, const std::string& name) {
  // An id of 0 selects the search by name, so 0 can't be a policy's id; AddPolicy counts from 1.
  for (const auto& [key, policy] : c.policies) {
    if (id != 0 ? key == id : policy.name == name) return key;
  }
  return 0;
}

// Those that a request names; 0 for each that does not exist.
template <class Message>
std::vector<uint32_t> PoliciesOf(const StandInCluster& c, const Message& message) {
  // Ids come first, then names, each in the order of the request. GetComposite relies on this to
  // find the name that belongs to a failed position.
  std::vector<uint32_t> ids;
  for (const uint32_t id : message.policyids()) ids.push_back(FindPolicy(c, id, ""));
  for (const std::string& name : message.policynames()) ids.push_back(FindPolicy(c, 0, name));
  return ids;
}

void DescribePolicy(const StandInCluster& c, uint32_t id, SecurityPolicyProperties* properties) {
  properties->set_policyid(id);
  properties->set_policyname(c.policies.at(id).name);
}

void DescribeComposite(const StandInCluster& c, uint32_t id, CompositePolicyInfo* info) {
  info->set_compositepolicyid(id);
  for (const uint32_t policy : c.composites.at(id)) info->add_policyids(policy);
}

// Stops at the first policy that does not exist; those before it have been added to the reply by
// then.
int LookUpPolicies(StandInCluster& c, const LookupSecurityPolicyRequest& request,
                   LookupSecurityPolicyResponse& reply) {
  for (const uint32_t id : PoliciesOf(c, request)) {
    if (id == 0) return ENOENT;
    DescribePolicy(c, id, reply.add_properties());
  }
  return 0;
}

int GetComposite(StandInCluster& c, const GetCompositePolicyIdRequest& request,
                 GetCompositePolicyIdResponse& reply) {
  if (request.compositepolicyinfos_size() != 1) return EINVAL;
  const CompositePolicyInfo& asked = request.compositepolicyinfos(0);
  // Either ids or names, not both and not neither.
  if (asked.policyids().empty() == asked.policynames().empty()) return EINVAL;
  const std::vector<uint32_t> ids = PoliciesOf(c, asked);
  for (size_t i = 0; i < ids.size(); ++i) {
    // The first policy in the request's order that is missing or refused decides the error, and
    // the reply names it. The test for 0 has to come first, because at() throws for an id that is
    // not in the map.
    if (ids[i] != 0 && !c.policies.at(ids[i]).isRefused) continue;
    SecurityPolicyProperties* failed = reply.mutable_failedpolicyprop();
    if (ids[i] != 0) {
      DescribePolicy(c, ids[i], failed);
      return EPERM;
    }
    if (asked.policyids().empty()) failed->set_policyname(asked.policynames(i));
    return ENOENT;
  }
  // Compares the lists as they stand, so policies 1 and 2 make another composite than 2 and 1.
  auto found = std::ranges::find_if(c.composites, [&](const auto& c) { return c.second == ids; });
  if (found == c.composites.end()) {
    if (!request.shouldcreate()) return ENOENT;
    // Ids go 1000, 1010, 1020, which leaves gaps in which ListComposites can be asked to start.
    found = c.composites.emplace(1000 + 10 * c.composites.size(), ids).first;
  }
  DescribeComposite(c, found->first, reply.add_retcompositepolicyinfo());
  if (!request.needsecurityproperties()) return 0;
  for (const uint32_t id : ids) DescribePolicy(c, id, reply.add_policyprops());
  return 0;
}

// From an id on: for one that does not exist the list begins with the next.
int ListComposites(StandInCluster& c, const GetCompositePolicyIdListRequest& request,
                   GetCompositePolicyIdListResponse& reply) {
  // With composites 1000 and 1010, a start at 1005 gives 1010, and a start at 1011 gives ENOENT. A
  // maxcount of 0 gives ENOENT too, as the list stays empty.
  auto next = c.composites.lower_bound(request.startcompositepolicyid());
  for (uint32_t n = 0; n < request.maxcount() && next != c.composites.end(); ++n, ++next) {
    DescribeComposite(c, next->first, reply.add_compositepolicyinfo());
  }
  reply.set_hasmore(next != c.composites.end());
  return reply.compositepolicyinfo().empty() ? ENOENT : 0;
}

// The log of requests is the record.
int Audit(StandInCluster&, Node*, const ExternalAuditRequest& request, ExternalAuditResponse&) {
  return request.programid() == kFileServers && request.procid() == SetAttrAuditProc ? 0 : EINVAL;
}

}  // namespace

// Evaluates the text as postfix, with operands put on a stack and operators working on its top.
// For user 5 outside group 7, "u:5 g:7 |" goes from true to true, false and ends as true; a
// further "!" makes it false. The text "p" holds for everybody, but only when it stands alone.
std::optional<bool> Holds(const std::string& stored, const CredentialsMsg& creds,
                          const Node& node) {
  if (stored == "p") return true;
  std::vector<bool> values;
  std::istringstream words(stored);
  for (std::string word; words >> word;) {
    if (word == "!") {
      if (values.empty()) return {};
      values.back().flip();
    } else if (word == "&" || word == "|") {
      if (values.size() < 2) return {};
      const bool last = values.back();
      values.pop_back();
      values.back() = word == "&" ? values.back() && last : values.back() || last;
    } else {
      const std::optional<bool> value = OperandHolds(word, creds, *node.attr);
      if (!value) return {};
      values.push_back(*value);
    }
  }
  // An empty text leaves no value and "u:5 g:7" leaves two; neither is an expression.
  if (values.size() != 1) return {};
  return static_cast<bool>(values[0]);
}

uint32_t Granted(const Node& node, const CredentialsMsg& creds, uint32_t access) {
  if (creds.uid() == 0) return access;
  // Only the first class that fits counts, as in POSIX: an owner whom the mode denies gets nothing
  // from the group's bits. With mode 0640 a group member has a shift of 3, and the low bits 4
  // grant reading.
  const int shift = creds.uid() == node.attr->uid()      ? 6
                    : IsInGroup(creds, node.attr->gid()) ? 3
                                                         : 0;
  const uint32_t mode = node.attr->mode() >> shift;
  uint32_t granted = 0;
  if (mode & 4) granted |= kReadAccess;
  // The w bit stands for every access bit except read, lookup and execute, so also for those that
  // have no constant in access.h.
  if (mode & 2) granted |= ~(kReadAccess | kLookupAccess | kExecuteAccess);
  if (mode & 1) granted |= kLookupAccess | kExecuteAccess;

  FileACEs aces;
  const auto stored = node.xattrs.find(kAces);
  // Entries that can't be parsed deny everything to all but user 0, who has returned above.
  if (stored != node.xattrs.end() && !aces.ParseFromString(stored->second)) return 0;
  for (const FileACE& ace : aces.aces()) {
    const uint32_t rights = RightsOf(ace.accesstype(), node.attr->type() == FTDirectory);
    // An entry replaces what the mode said about its rights, in both directions, and a later entry
    // for the same right overrides an earlier one. An expression that can't be read compares
    // unequal to true and so takes the right away.
    granted = Holds(ace.boolexp(), creds, node) == true ? granted | rights : granted & ~rights;
  }
  return access & granted;
}

uint32_t StandInCluster::AddPolicy(const std::string& name, bool isRefused) {
  std::lock_guard lock(mutex);
  const uint32_t id = policies.size() + 1;
  policies[id] = {name, isRefused};
  return id;
}

void ServeAccess(StandInCluster* c) {
  c->onLocked(PolicyServerProgramId, LookupSecurityPolicyProc, LookUpPolicies);
  c->onLocked(PolicyServerProgramId, GetCompositePolicyIdProc, GetComposite);
  c->onLocked(PolicyServerProgramId, GetCompositePolicyIdListProc, ListComposites);
  c->onNode(ExternalAuditProc, &ExternalAuditRequest::fid, kChanges, Audit);
}

}  // namespace kivo::fs::standin
