/*
 * Serves the object store's accounts, buckets, volumes and index rows out of the maps in
 * ObjectStores. The constructor ties the free functions to procedure numbers, and Serve wraps most
 * of them so that they run under the cluster's mutex and return 0 or an errno value. Volumes come
 * from text commands that Execute parses; PlaceBucket then looks for them by a name derived from
 * the account's id. A bucket is finished at a file server, against the directory tree, but looked
 * up and forgotten at the location service. Accounts come and go in two steps, a begin and a
 * confirmation.
 */
#include "testing/cluster/object_store.h"

#include <sstream>

#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/tables/row_calls.h"
#include "testing/cluster/tables/store.h"

namespace kivo::fs::standin {
namespace {

using Name = ObjectStores::Name;
using Options = std::map<std::string, std::string>;

constexpr int kTier = 77;
constexpr size_t kVersionLength = 10;

// The pointer leads to the map's own key and dangles once that account is erased. Null means that
// no account has the id.
const Name* NameOfAccount(const ObjectStores& s, int id) {
  for (const auto& [name, account] : s.accounts) {
    if (account.id == id) return &name;
  }
  return nullptr;
}

// ---- The location service

int BeginAccount(ObjectStores& s, const S3AccountCreateInitRequest& request,
                 S3AccountCreateInitResponse& reply) {
  // A repeated begin finds the unconfirmed entry and gives its id again. With lastAccount at 6 a
  // new account gets 7 and lastAccount becomes 7; a repeat adds 0, so no number is used up.
  const auto [account, isNew] =
      s.accounts.try_emplace({request.domainname(), request.accountname()}, s.lastAccount + 1);
  if (account->second.confirmed) return EEXIST;
  s.lastAccount += isNew;
  reply.set_accountid(account->second.id);
  *reply.mutable_aeprops() = s.properties;
  return 0;
}

int ConfirmAccount(ObjectStores& s, const S3AccountCreateConfirmRequest& request,
                   S3AccountCreateConfirmResponse&) {
  const auto account = s.accounts.find({request.domainname(), request.accountname()});
  if (account == s.accounts.end()) return EINVAL;
  account->second.confirmed = true;
  return 0;
}

// Only checks and gives the id; the entry stays until ConfirmRemoval erases it.
int BeginRemoval(ObjectStores& s, const S3AccountRemoveInitRequest& request,
                 S3AccountRemoveInitResponse& reply) {
  if (!request.has_creds()) return EPERM;
  const auto account = s.accounts.find({request.domainname(), request.accountname()});
  if (account == s.accounts.end()) return ENOENT;
  // A bucket's key holds the domain and the bucket's name, so the account's key is put together
  // from that domain and the account name in the properties.
  for (const auto& [name, bucket] : s.buckets) {
    if (Name(name.first, bucket.accountname()) == account->first) return ENOTEMPTY;
  }
  reply.set_accountid(account->second.id);
  return 0;
}

int ConfirmRemoval(ObjectStores& s, const S3AccountRemoveConfirmRequest& request,
                   S3AccountRemoveConfirmResponse&) {
  const Name* name = NameOfAccount(s, request.accountid());
  if (!name) return ENOENT;
  // The key is copied because name points into the entry that erase destroys.
  s.accounts.erase(Name(*name));
  return 0;
}

int ListVolumes(ObjectStores& s, const diva::AeLookupVolumeListRequest& request,
                diva::AeLookupVolumeListResponse& reply) {
  // Counts this account's volumes only. With three of them and pages of two, start 0 lists two and
  // sets hasmore on meeting the third; start 2 skips two and lists the last without hasmore.
  uint32_t position = 0;
  for (const auto& [name, volume] : s.volumes) {
    if (volume.account != request.key().objectstoreaccountid()) continue;
    if (position++ < request.limiter().start()) continue;
    if (reply.volprops_size() == s.volumesInAPage) {
      reply.set_hasmore(true);
      break;
    }
    diva::VolumeProperties* listed = reply.add_volprops();
    listed->set_volumename(name);
    listed->set_iss3accountsroot(volume.isRoot);
  }
  return 0;
}

int LookUpBucket(ObjectStores& s, const S3LookupBucketRequest& request,
                 S3LookupBucketResponse& reply) {
  const auto bucket = s.buckets.find({request.domainname(), request.bucketname()});
  if (bucket == s.buckets.end()) return ENOENT;
  *reply.mutable_bucketprops() = bucket->second;
  return 0;
}

int ForgetBucket(ObjectStores& s, const S3RemoveBucketRequest& request, S3RemoveBucketResponse&) {
  const auto bucket = s.buckets.find({request.domainname(), request.bucketname()});
  if (bucket == s.buckets.end()) return ENOENT;
  if (bucket->second.accountname() != request.accountname()) return EPERM;
  s.buckets.erase(bucket);
  return 0;
}

// Buckets that are written once or erasure-coded have a volume of their kind.
int PlaceBucket(ObjectStores& s, const diva::GetBucketCreateLocationRequest& request,
                diva::GetBucketCreateLocationResponse& reply) {
  const Name* account = NameOfAccount(s, request.accountid());
  if (!account || account->first != request.domainname()) {
    reply.set_errmsg("no such account");
    return EINVAL;
  }
  const bool isEc = request.ecbuckettype() == request.INLINE_EC;
  const std::string id = std::to_string(request.accountid());
  // For account 7, inline erasure coding with WORM gives ".ec.worm", the volume kivo.s3.7.ec.worm
  // and a path ending in /volumes/7.ec.worm. With neither, kind is empty and the path ends in
  // /accounts/7.
  const std::string kind = std::string(isEc ? ".ec" : "") + (request.needsworm() ? ".worm" : "");
  const std::string domain = "/var/objstore/domains/" + account->first;
  reply.set_volumename("kivo.s3." +
                       (kind.empty() ? "internal.objectstore.account." + id : id + kind));
  reply.set_volumepath(domain + (kind.empty() ? "/accounts/" : "/volumes/") + id + kind);
  reply.set_isinlineec(isEc);
  // A volume that is not mounted counts as missing. The ENOENT still carries the name, path and
  // properties, so the reply describes the volume that is lacking.
  const auto volume = s.volumes.find(reply.volumename());
  if (volume != s.volumes.end() && !volume->second.path.empty()) return 0;
  *reply.mutable_aeproperties() = s.properties;
  return ENOENT;
}

int LookUpTier(ObjectStores&, const diva::TierLookupRequest& request,
               diva::TierLookupResponse& reply) {
  if (request.tierid() != kTier) return ENOENT;
  reply.mutable_tierproperties()->set_metavolumepath(kTierPath);
  return 0;
}

// Adds what only the object store's volumes have to the cluster's answer.
void LookUpVolume(ObjectStores& s, Call& call) {
  // The cluster answers first and its reply is then amended. One that does not parse, or names a
  // volume unknown to s.volumes, goes out as it came.
  s.cluster.Run(&call);
  diva::VolumeLookupResponse reply;
  if (!reply.ParsePartialFromString(call.reply.message)) return;
  const std::lock_guard lock(s.cluster.mutex);
  const auto volume = s.volumes.find(reply.volinfo().volproperties().volumename());
  if (volume == s.volumes.end()) return;
  diva::VolumeProperties* properties = reply.mutable_volinfo()->mutable_volproperties();
  if (!volume->second.path.empty()) properties->set_mountdir(volume->second.path);
  if (volume->second.isInlineEc) properties->mutable_tierprops()->set_tierid(kTier);
  call.reply.message = reply.SerializePartialAsString();
}

// ---- The file servers

int FinishBucket(ObjectStores& s, const S3BucketCreateFinishRequest& request, Call& call) {
  StandInCluster& c = s.cluster;
  Node* parent;
  if (const int err = c.Reach(call, request.parentfid(), kChanges, &parent)) return err;
  const S3BucketProperties& given = request.bucketprops();
  const auto has = [&](const Node* directory, const std::string& name, const Fid& fid) {
    const Node* child = directory ? c.tree.Child(*directory, name) : nullptr;
    return child && child->fid == fid;
  };
  // The order of the conditions matters: has(parent, ...) must first show that the fid belongs to
  // a linked child, because bucket->attr is read right after it.
  const Node* bucket = c.tree.Find(given.bucketdirfid());
  if (!request.has_creds() || !has(parent, request.bucketname(), given.bucketdirfid()) ||
      bucket->attr->subtype() != FSTDirS3Bucket || !has(bucket, "olt", given.oltfid()) ||
      !has(bucket, "odt", given.odtfid()) || !has(bucket, "f2o", given.f2ofid())) {
    return EINVAL;
  }
  // A request that names no account means that of the parent's volume.
  const auto volume = s.volumes.find(c.volumes.at(c.containers.at(parent->fid.cid).volume).name);
  // No account has the id -1, as ids count up from lastAccount, so a nameless request outside the
  // object store's volumes ends in ENOENT.
  const int owner = volume != s.volumes.end() ? volume->second.account : -1;
  for (const auto& [name, account] : s.accounts) {
    if (request.accountname().empty() ? account.id != owner : name.second != request.accountname())
      continue;
    // A directory can back one bucket only, so finishing it again fails even under another bucket
    // name.
    if (std::ranges::any_of(s.buckets, [&](const auto& known) {
          return Fid(known.second.bucketdirfid()) == Fid(given.bucketdirfid());
        })) {
      return EEXIST;
    }
    const auto [made, isNew] = s.buckets.try_emplace({name.first, request.bucketname()}, given);
    made->second.set_accountname(name.second);
    return isNew ? 0 : EEXIST;
  }
  return ENOENT;
}

int IndexRow(ObjectStores& s, Visit& visit, Mutation mutation, PutResponse& reply) {
  // Added before any check, so that a failed row has its response too and later ones keep their
  // places.
  BraskPutResponse* answer = reply.add_braskresponses();
  if (mutation.status != 0) return mutation.status;
  std::string key(mutation.key);
  if (mutation.row->braskrowinfo().actions() & BPTGenerateVersionId) {
    // The key must end in ten zero bytes, which the ten digits of the version replace without
    // changing its length. The first version is 4294967294 and the second 4294967293, which sorts
    // before it as text. The atomic increment gives rows put at the same time different numbers.
    if (!key.ends_with(std::string(kVersionLength, '\0'))) return EINVAL;
    // The newest comes first.
    const std::string version = std::to_string(UINT32_MAX - ++std::atomic_ref(s.lastVersion));
    answer->set_versionid(version);
    mutation.key = key.replace(key.size() - kVersionLength, kVersionLength, version);
  }
  return Store(visit, mutation);
}

// ---- The node's commands

bool Parse(const std::string& args, const std::string& known, Options* options) {
  // Reads pairs of option and value up to -json, which must be present and last: "-name a -json"
  // is accepted, "-name a" is not. An unknown or repeated option, or one without a value, refuses
  // the command.
  std::istringstream words(args);
  for (std::string option, value; words >> option;) {
    if (option == "-json") return !(words >> option);
    // The blanks make this match whole words, so -ec is not found inside -ecscheme.
    if (known.find(" " + option + " ") == known.npos || !(words >> value)) return false;
    if (!options->emplace(option, value).second) return false;
  }
  return false;
}

bool Mount(ObjectStores& s, const std::string& name, const std::string& path) {
  StandInCluster& c = s.cluster;
  const auto volume = s.volumes.find(name);
  // An empty path and "/" both walk to the root and are refused as taken, so the loop below has a
  // name to create.
  if (volume == s.volumes.end() || !volume->second.path.empty() || c.Walk(path)) return false;
  Node* parent = c.Walk("/");
  // For /var/a the first round looks up /var, making a directory if it is missing; the second
  // finds no further slash and makes the volume link a. Walk crosses volume links, so new nodes
  // land in the container of the volume that the path has reached.
  for (size_t from = 1;;) {
    const size_t end = path.find('/', from);
    Node* node = end == path.npos ? nullptr : c.Walk(path.substr(0, end));
    if (!node) {
      node = c.tree.Create(*parent, end == path.npos ? FTVolLink : FTDirectory, parent->fid.cid);
      c.tree.Link(parent, path.substr(from, end - from), node);
    }
    parent = node;
    if (end == path.npos) break;
    from = end + 1;
  }
  parent->attr->set_volname(name);
  parent->attr->mutable_vollinkattr()->set_type(VolLinkAttrTypeDefault);
  c.FindVolume(0, name)->mount = parent->fid;
  volume->second.path = path;
  return true;
}

bool Remove(ObjectStores& s, const std::string& name) {
  StandInCluster& c = s.cluster;
  if (s.volumes.erase(name) == 0) return false;
  StandInCluster::Volume& volume = *c.FindVolume(0, name);
  // The link must go together with the name: Walk dereferences what FindVolume gives for a link,
  // and that would be null once the volume is renamed.
  if (const Node* link = c.tree.Find(volume.mount)) {
    c.tree.Remove(c.tree.Unlink(c.tree.Find(link->attr->parent()), link->name));
  }
  // NewVolume derives the next id from the number of entries, so this one must stay. With ids 10
  // to 12, erasing 11 would leave two entries and give out 12 a second time.
  volume.name = "removed " + std::to_string(volume.id);  // its number is not given out again
  return true;
}

bool Execute(ObjectStores& s, clustermetrics::CommandId command, const std::string& args) {
  std::unique_lock lock(s.cluster.mutex);
  // Recorded before parsing, so refused commands are listed as well.
  s.commands.push_back(args);
  Options o;
  if (command == clustermetrics::VOLUME_MOUNT) {
    return Parse(args, " -name -path ", &o) && Mount(s, o["-name"], o["-path"]);
  }
  if (command == clustermetrics::VOLUME_REMOVE) {
    return Parse(args, " -name -force ", &o) && Remove(s, o["-name"]);
  }
  if (!Parse(args,
             " -name -path -minreplication -replication -label -nslabel -topology -dare -ecscheme"
             " -ectopology -eclabel -ecenable -objectstoreaccountid -tieringenable -allows3buckets"
             " -s3accountsroot -allows3wormbuckets -inlineec -createparent ",
             &o)) {
    return false;
  }
  // An option that was not sent reads as an empty string, which gives account 0 and false flags.
  const ObjectStores::Volume volume{atoi(o["-objectstoreaccountid"].c_str()),
                                    o["-s3accountsroot"] == "true", o["-inlineec"] == "true", ""};
  if (!s.volumes.emplace(o["-name"], volume).second) return false;
  // MakeVolume takes this mutex itself, so keeping it would deadlock. The name is already in
  // s.volumes, so another creation of it that gets in between is refused. Mount needs the volume
  // that MakeVolume adds and therefore comes last.
  lock.unlock();
  s.cluster.MakeVolume(o["-name"]);
  lock.lock();
  return !s.mountsNewVolumes || Mount(s, o["-name"], o["-path"]);
}

// Functions registered through this run with the mutex held and must not take it again. They do
// not get the Call, so one that needs to know the server asked, like FinishBucket, is registered
// by hand.
template <class Request, class Reply>
void Serve(ObjectStores* s, int program, int procedure,
           int (*function)(ObjectStores&, const Request&, Reply&)) {
  s->cluster.on<Request, Reply>(program, procedure,
                                [=](const Request& request, Reply& reply, Call&) {
                                  const std::lock_guard lock(s->cluster.mutex);
                                  return function(*s, request, reply);
                                });
}

}  // namespace

ObjectStores::ObjectStores(StandInCluster* served) : cluster(*served) {
  Serve(this, kAccountServers, S3AccountCreateInitProc, BeginAccount);
  Serve(this, kAccountServers, S3AccountCreateConfirmProc, ConfirmAccount);
  Serve(this, kAccountServers, S3AccountRemoveInitProc, BeginRemoval);
  Serve(this, kAccountServers, S3AccountRemoveConfirmProc, ConfirmRemoval);
  Serve(this, kAccountServers, S3LookupBucketProc, LookUpBucket);
  Serve(this, kAccountServers, S3RemoveBucketProc, ForgetBucket);
  Serve(this, DivaProgramId, diva::AeLookupVolumeListProc, ListVolumes);
  Serve(this, DivaProgramId, diva::GetBucketCreateLocationProc, PlaceBucket);
  Serve(this, DivaProgramId, diva::TierLookupProc, LookUpTier);
  for (int i = 0; i < cluster.options().divas; ++i) {
    cluster.diva(i).Serve(DivaProgramId, diva::VolumeLookupProc,
                          [this](Call& call) { LookUpVolume(*this, call); });
  }
  cluster.on<S3BucketCreateFinishRequest, S3BucketCreateFinishResponse>(
      kFileServers, S3BucketCreateFinishProc, [this](const auto& request, auto&, Call& call) {
        const std::lock_guard lock(cluster.mutex);
        return FinishBucket(*this, request, call);
      });

  Tables& tables = cluster.tables();
  tables.on(kIndexServers, PutProc, PutRows);
  // other is copied before the assignment replaces the hook, so rows without index information go
  // to the previous hook and not back into this one.
  tables.hooks.putRow = [this, other = tables.hooks.putRow](Visit& visit, const PutRequest& request,
                                                            const Mutation& row,
                                                            PutResponse& reply) {
    return row.row->has_braskrowinfo() ? IndexRow(*this, visit, row, reply)
                                       : other(visit, request, row, reply);
  };

  cluster.on<clustermetrics::ExecuteCommandRequest, clustermetrics::ExecuteCommandResponse>(
      HoststatsProgramId, clustermetrics::ExecuteCommandProc,
      [this](const auto& request, auto& reply, Call&) {
        if (request.commandid() < clustermetrics::VOLUME_CREATE) return 0;
        const bool worked = Execute(*this, request.commandid(), request.args());
        const std::lock_guard lock(cluster.mutex);
        // A failed command shows only in the printed status, as the call itself returns 0. With an
        // empty outcome a command that worked prints nothing.
        const std::string status = worked ? outcome : "ERROR";
        if (status.empty()) return 0;
        reply.add_stdoutlines("{");
        reply.add_stdoutlines("\t\"status\":\"" + status + "\",");
        reply.add_stdoutlines("\t\"total\":0");
        reply.add_stdoutlines("}");
        return 0;
      });
}

// The handlers hold this object's address, so the servers have to stop before its members are
// destroyed.
ObjectStores::~ObjectStores() {
  for (int i = 0; i < cluster.options().servers; ++i) cluster.server(i).StopAndWait();
  for (int i = 0; i < cluster.options().divas; ++i) cluster.diva(i).StopAndWait();
}

}  // namespace kivo::fs::standin
