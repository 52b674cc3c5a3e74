/*
 * Builds the cluster's state, which is volumes, containers and one file tree, and the scripted
 * servers that answer from it. The constructor makes the root volume, registers the services and
 * only then creates the servers. The mutex guards the state: public calls such as MakeVolume and
 * Fill take it themselves, while NewVolume, Walk, FindVolume and Reach leave it to their caller.
 * Handlers go through Reach to learn whether the server that was asked holds a container and may
 * change it.
 */
#include "testing/cluster/standin_cluster.h"

#include <malloc.h>

#include <climits>
#include <random>
#include <sstream>

#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/daemons.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/cluster/tier.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

constexpr int kFirstVolume = 10;
constexpr uint32_t kRootContainer = 2049;  // of the first volume; the next has the next
constexpr uint32_t kDataContainer = 3000;
constexpr int kDataContainers = 2;  // of each volume

// Lets any test meet bad days: KIVO_HABITS="terse=1 lose=30 seed=7" sets habits, and lets one reply
// in thirty get lost.
void TakeHabitsFromEnvironment(StandInCluster* cluster) {
  const char* text = getenv("KIVO_HABITS");
  if (!text) return;
  std::map<std::string, std::atomic<int>*> known = cluster->habits.ByName();
  // The shift drops one bit, so the random seed fits an int without becoming negative.
  std::atomic<int> lose = 0, seed = std::random_device()() >> 1;
  known.insert({{"lose", &lose}, {"seed", &seed}});
  std::istringstream habits(text);
  std::string name;
  for (int number; std::getline(habits >> std::ws, name, '=') && habits >> number;) {
    // A misspelt habit ends the process instead of being ignored.
    if (!known.contains(name)) abort();
    *known[name] = number;
  }
  if (lose == 0) return;
  // Printed so that a run can be repeated by passing the same seed in KIVO_HABITS.
  fprintf(stderr, "KIVO_HABITS: seed=%d\n", seed.load());
  cluster->InjectAtRandom(Procedures::kAny, Procedures::kAny, Fault::Drop(), lose, seed);
}

}  // namespace

StandInCluster::StandInCluster(Options options) : options_(std::move(options)) {
  {
    std::lock_guard lock(mutex);
    // This has to be the first volume made, because Walk starts at kRootContainer and only volume
    // number 0 gets that root.
    Node* root = tree.Find(FileTree::Root(
        volumes[NewVolume(KivoClusterDefaults::default_instance().clusterrootname())].cids[0]));
    Node* clusters = tree.Create(*root, FTDirectory, root->fid.cid);
    tree.Link(root, "kivo", clusters);
    std::vector<std::string> names = options_.others;
    names.push_back(options_.name);
    for (const std::string& name : names) {
      Node* link = tree.Create(*root, FTSymlink, root->fid.cid);
      link->target = "/kivo/" + name;
      tree.Link(clusters, name, link);
    }
  }
  ServeNamespace(this);
  ServeData(this);
  ServeKvStores(this);
  ServeLocations(this);
  tables_ = std::make_unique<Tables>(this);
  streams_ = std::make_unique<Streams>(tables_.get());
  daemons_ = std::make_unique<Daemons>(this);
  tier_ = std::make_unique<Tier>(this);
  ServeAccess(this);
  ServeSnapshots(this);
  TakeHabitsFromEnvironment(this);
  std::lock_guard lock(mutex);  // the first servers speak of the others
  // The servers of the location service have numbers that hold no container.
  for (int i = -options_.divas * options_.divaPorts; i < options_.servers; ++i) {
    // With 2 location servers of one port each and 3 file servers, i runs from -2 to 2: the
    // negative ones go to divas_, and file server i ends up at index i of servers_, the number
    // that containers list.
    ScriptedPeer::Options peer{.serverKey = options_.serverKey, .server = i, .others = this};
    peer.rdma = options_.rdma && i >= 0;
    if (peer.rdma) peer.ip = kivo::testing::RdmaAddress();
    (i < 0 ? divas_ : servers_).push_back(std::make_unique<ScriptedPeer>(peer));
  }
}

// The servers speak of one another, so all end before the first goes.
StandInCluster::~StandInCluster() {
  tier_->StopAndWait();
  for (const auto& server : servers_) server->StopAndWait();
  for (const auto& diva : divas_) diva->StopAndWait();
}

// Blocks below 32 MiB then come from the heap instead of their own mappings, and the heap's free
// top is not trimmed, so freed memory stays with the process. The settings hold for the whole
// process.
void StandInCluster::KeepFreedMemory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);  // the most that is allowed
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
}

// The caller holds the mutex. Numbers follow from the count of volumes, so entries must not be
// erased. The second volume has number 1, id 11, root container 2050 and data containers 3002 and
// 3003; cids[0] is the root.
int StandInCluster::NewVolume(const std::string& name) {
  const int number = volumes.size();
  const int id = kFirstVolume + number;
  Volume& volume = volumes[id];
  volume.id = id;
  volume.name = name;
  const uint32_t root = kRootContainer + number;
  volume.cids.push_back(root < kDataContainer ? root : root + 1'000'000);  // beyond those for data
  for (int i = 0; i < kDataContainers; ++i) {
    volume.cids.push_back(kDataContainer + number * kDataContainers + i);
  }
  for (const uint32_t cid : volume.cids) {
    // Read before the container is inserted, so the first server moves on by one each time. With 3
    // servers and 2 replicas, the lists are 0 1, then 1 2, then 2 0. The first in a list is the
    // one that Reach lets make changes.
    const int first = containers.size() % options_.servers;
    Container& container = containers[cid] = {cid, id, {}};
    for (int replica = 0; replica < std::min(options_.replicas, options_.servers); ++replica) {
      container.servers.push_back((first + replica) % options_.servers);
    }
  }
  AttrMsg* attr = tree.CreateRoot(volume.cids[0])->attr.get();
  attr->set_chunksize(options_.chunkSize);
  attr->set_datainprimaryfid(options_.dataInPrimaryFid);
  attr->set_numreplicas(options_.replicas);
  attr->set_cancompress(options_.compressor != 0);
  attr->set_compressortype(options_.compressor);
  return id;
}

int StandInCluster::MakeVolume(const std::string& name) {
  std::lock_guard lock(mutex);
  return NewVolume(name);
}

// The directory above the last name must exist already, as it is not created here.
void StandInCluster::AddVolume(const std::string& name, const std::string& path) {
  std::lock_guard lock(mutex);
  const size_t slash = path.rfind('/');
  Node* parent = Walk(path.substr(0, slash));
  Node* link = tree.Create(*parent, FTVolLink, parent->fid.cid);
  link->attr->set_volname(name);
  link->attr->mutable_vollinkattr()->set_type(VolLinkAttrTypeDefault);
  tree.Link(parent, path.substr(slash + 1), link);
  volumes[NewVolume(name)].mount = link->fid;
}

// The first of the new servers becomes the one that takes changes. An unknown cid makes at()
// throw.
void StandInCluster::MoveContainer(uint32_t cid, std::vector<int> servers) {
  std::lock_guard lock(mutex);
  containers.at(cid).servers = std::move(servers);
  streams_->ContainerMoved(cid);
}

void StandInCluster::Fill(const Fid& directory, int files) {
  std::lock_guard lock(mutex);
  Node* parent = tree.Find(directory);
  for (int i = 0; i < files; ++i) {
    tree.Link(parent, std::to_string(i), tree.Create(*parent, FTRegular, directory.cid));
  }
}

std::optional<std::string> StandInCluster::Contents(const std::string& path) {
  std::lock_guard lock(mutex);
  const Node* file = Walk(path);
  if (!file || file->attr->type() != FTRegular) return {};
  return ReadFile(*file, 0, file->attr->size());
}

uint64_t StandInCluster::capacityMb() const {
  // The habit is atomic and read once, so the test and the result use the same value. A habit of 0
  // reports 1 << 20 MB, yet HasRoom then sets no limit.
  const int habit = habits.capacityMb;
  return habit != 0 ? habit : 1 << 20;
}

bool StandInCluster::HasRoom(uint64_t bytes) const {
  if (habits.capacityMb == 0) return true;
  return tree.CountPages() * kPageSize + bytes <= capacityMb() << 20;
}

Node* StandInCluster::Walk(const std::string& path) {
  Node* node = tree.Find(FileTree::Root(kRootContainer));
  std::istringstream names(path);
  for (std::string name; node && std::getline(names, name, '/');) {
    if (!name.empty()) node = tree.Child(*node, name);
    // Applies to the last name too, so a path that ends in a volume link gives the root of that
    // volume and not the link. Empty names are skipped, and a missing one gives null.
    if (node && node->attr->type() == FTVolLink) {
      node = tree.Find(FileTree::Root(FindVolume(0, node->attr->volname())->cids[0]));
    }
  }
  return node;
}

StandInCluster::Volume* StandInCluster::FindVolume(int id, const std::string& name) {
  for (auto& [key, volume] : volumes) {
    // An id of 0 means a search by name.
    if (id != 0 ? key == id : volume.name == name) return &volume;
  }
  return nullptr;
}

int StandInCluster::Reach(const Call& call, uint32_t cid, Access access) {
  const auto container = containers.find(cid);
  if (container == containers.end()) return ENODEV;
  const std::vector<int>& servers = container->second.servers;
  // A server outside the container's list gets ENODEV; one in the list that is not the first gets
  // ESRCH, and only for changes.
  if (std::find(servers.begin(), servers.end(), call.server) == servers.end()) return ENODEV;
  return access == kChanges && servers.front() != call.server ? ESRCH : 0;
}

int StandInCluster::Reach(const Call& call, const FidMsg& fid, Access access, Node** node,
                          int64_t* chunk) {
  // node is written only after this check has passed, so callers must not read it on an error from
  // here.
  if (const int err = Reach(call, fid.cid(), access)) return err;
  *node = tree.Find(fid, chunk);
  return *node ? 0 : ESTALE;
}

}  // namespace kivo::fs::standin
