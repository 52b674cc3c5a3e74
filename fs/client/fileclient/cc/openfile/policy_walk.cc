/*
 * Changes or prints the security policies of directory entries, one entry at a time. An entry
 * carries a single composite id for its whole list, with 0 for none, so a change looks the list
 * up, works out the wanted one and writes it if it differs. Both public operations hand Walk a
 * step for ReaddirIter to run on entries; Walk keeps the clients of other clusters alive
 * meanwhile. The ids of a change have to be sorted first, which sortAndCheckDuplicatePolicies
 * does.
 */
#include "fs/client/fileclient/cc/openfile/policy_walk.h"

#include <algorithm>
#include <iterator>

#include "fs/client/fileclient/cc/access/policycache.h"
#include "fs/client/fileclient/cc/namespace/readdiriter.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

using Ids = std::vector<uint32_t>;

// "2049.32.5 parentFid 2049.16.2"
std::string FidsOf(const DirEntryCtx& entry) {
  return entry.fid.Text() + " parentFid " + (entry.parentFid ? *entry.parentFid : Fid()).Text();
}

// Both lists must ascend, as the set algorithms need. From {1, 3} and {2, 3}, kAdd makes {1, 2, 3}
// and kRemove {1}.
Ids Changed(const Ids& current, PolicyChange change, const Ids& ids) {
  if (change == PolicyChange::kSet) return ids;
  Ids wanted;
  if (change == PolicyChange::kAdd) {
    std::ranges::set_union(current, ids, std::back_inserter(wanted));
  } else {
    std::ranges::set_difference(current, ids, std::back_inserter(wanted));
  }
  return wanted;
}

int ChangeEntry(const DirEntryCtx& entry, PolicyChange change, const Ids& ids) {
  const uint32_t composite = entry.fattr.compositePolicyId;
  const bool removes = change == PolicyChange::kRemove;
  const char* const verb = removes ? "Remove" : change == PolicyChange::kAdd ? "Add" : "Set";
  const char* const path = entry.name.c_str();
  Ids current;
  if (int err = composite == 0 ? 0 : entry.kivClnt.FillSecurityPolicyIds(composite, &current)) {
    KTRACE(JniCommon, Err, "%sSecurityPoliciesCb %s %s fid %s,compid: %u error %d", verb,
           removes ? "path" : "failed for", path, FidsOf(entry).c_str(), composite, err);
    return err;
  }
  std::ranges::sort(current);  // they are stored as they were given
  current.erase(std::unique(current.begin(), current.end()), current.end());
  const Ids wanted = Changed(current, change, ids);
  // An unchanged list costs no write. The exception is kSet on an entry with composite id 0:
  // setting an empty list there is written although both lists are empty.
  if (wanted == current && (composite != 0 || change != PolicyChange::kSet)) return 0;

  uint32_t failedPolicyId = 0;
  const int err = entry.kivClnt.SetSecurityPolicy(entry.fid, wanted, &failedPolicyId);
  if (err == 0) return 0;
  if (removes) {
    KTRACE(JniCommon, Err, "RemoveSecurityPolicyIds fail for %s fid %s error %d", path,
           FidsOf(entry).c_str(), err);
    return err;
  }
  // Needs `ids` in ascending order. Only a refused policy that the caller asked to give stops the
  // walk; one that merely was on the entry before fails this entry alone.
  const bool aborts = std::ranges::binary_search(ids, failedPolicyId);
  if (aborts) {
    KTRACE(JniCommon, Err, "%sSecurityPolicyIds setShouldAbort on readdiriter", verb);
    entry.iter.setShouldAbort();
  }
  KTRACE(
      JniCommon, Err,
      "%sSecurityPolicyIds failed for %s, fid %s,error %d, failedPolicyId %d readdiriterabort %d",
      verb, path, FidsOf(entry).c_str(), err, static_cast<int>(failedPolicyId), aborts ? 1 : 0);
  return err;
}

// Of a mounted volume its own, not those of the link that leads there.
int FindComposite(const DirEntryCtx& entry, uint32_t* composite) {
  *composite = entry.fattr.compositePolicyId;
  // Without a parent there is no place to look the name up from, so the link's own id stays.
  if (entry.fattr.fileType != FTVolLink || !entry.parentFid) return 0;
  Fid root;
  KivClntFileAttr attr;
  const std::string name = entry.name.substr(entry.name.rfind('/') + 1);
  const int err = entry.kivClnt.LookupFid(name, &root, &attr, nullptr,
                                          {.start = entry.parentFid, .resolveLast = false});
  if (err == 0) *composite = attr.compositePolicyId;
  return err;
}

int printPolicy(const DirEntryCtx& entry, FILE* out) {
  std::string names;
  uint32_t composite = 0;
  if (int err = FindComposite(entry, &composite)) {
    KTRACE(JniCommon, Err, "printPolicy failed for volume %s, error %d", entry.name.c_str(), err);
    return err;
  }
  if (composite != 0) {
    uint32_t numNames = 0;
    if (int err = entry.kivClnt.FillSecurityPolicyNames(composite, &names, &numNames)) {
      KTRACE(JniCommon, Err, "printPolicy failed for %s, fid %s,compid: %u error %d",
             entry.name.c_str(), FidsOf(entry).c_str(), composite, err);
      return err;
    }
    // Parts the names from the path; an entry with composite id 0 gets its path alone.
    names.insert(0, 1, ' ');
  }
  return fprintf(out, "%s%s\n", entry.name.c_str(), names.c_str()) < 0 ? EIO : 0;
}

int Walk(const ClientLease& client, const std::string& path, bool recursive, bool changes,
         DirEntryCb step) {
  // The service judges each list of policies, once in a walk.
  if (changes) client->GetPolicyToCompositeIdCache()->Clear();
  // Declared before `walk`, and so destroyed after it.
  std::vector<ClientLease> others;  // held until the walk has ended
  const auto connect = [&](std::string* trail) -> std::shared_ptr<KivClient> {
    ClientLease other;
    // EnterCluster is given `trail` to write to, so the path goes in as a copy. A null client
    // tells the walk that the cluster could not be entered.
    if (EnterCluster(std::string(*trail), &other, trail) != 0) return nullptr;
    if (changes) other->GetPolicyToCompositeIdCache()->Clear();
    return others.emplace_back(std::move(other))->shared_from_this();
  };
  ReaddirIter walk(std::move(step), recursive, connect);
  if (changes) walk.setChangesEntries();
  return walk.ForEachDirEntry(client->shared_from_this(), path);
}

}  // namespace

int sortAndCheckDuplicatePolicies(Ids* ids) {
  std::ranges::sort(*ids);
  int err = 0;
  // Goes on after a duplicate so that the others are logged too: {5, 2, 5, 2} is {2, 2, 5, 5} by
  // now, which logs 2 and 5.
  for (size_t i = 1; i < ids->size(); ++i) {
    if ((*ids)[i] != (*ids)[i - 1]) continue;
    KTRACE(JniCommon, Err, "sortAndCheckDuplicatePolicies found duplicate policyId %d",
           static_cast<int>((*ids)[i]));
    err = EINVAL;
  }
  return err;
}

int ChangeSecurityPolicies(const ClientLease& client, const std::string& path, PolicyChange change,
                           const Ids& ids, bool recursive) {
  return Walk(client, path, recursive, /*changes=*/true,
              [&](const DirEntryCtx& entry) { return ChangeEntry(entry, change, ids); });
}

int PrintSecurityPolicies(const ClientLease& client, const std::string& path, bool recursive,
                          FILE* out) {
  const int err = Walk(client, path, recursive, /*changes=*/false,
                       [&](const DirEntryCtx& entry) { return printPolicy(entry, out); });
  // Flushes even after a failed walk, since printed lines may still be in the buffer. The walk's
  // error goes before EIO.
  return fflush(out) != 0 && err == 0 ? EIO : err;
}

}  // namespace kivo::fs
