/*
 * Ranks the copies of a container or the mirrors of a volume by the levels between their place and
 * the client's, so that a caller can try them from front to back. Both public sorts build a list
 * of distances beside a list of indexes, let SortAndShuffle order the two together, then rebuild
 * the protobuf lists from the indexes and swap them in. Nothing outlives a call but one random
 * generator per thread.
 */
#include "fs/client/fileclient/cc/location/topology.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

// One more than an unknown place, so that stale mirrors sort behind even those and form the tail
// that SortMirrorContainers cuts off.
constexpr int kStale = Topology::InvalDistance + 1;

// No container has that many copies, so a longer list is nonsense and not worth the time.
constexpr size_t kMostCopies = 1000;

}  // namespace

int Topology::GetDistance(std::string_view from, std::string_view to) {
  if (!from.starts_with('/') || !to.starts_with('/')) return InvalDistance;
  const auto levels = [](std::string_view path, size_t start) {
    return static_cast<int>(std::count(path.begin() + start, path.end(), '/'));
  };
  const size_t common = std::ranges::mismatch(from, to).in1 - from.begin();
  if (common == from.size() && common == to.size()) return 0;
  // One place lies within the other only if a slash follows the common part: /data/rack1 to
  // /data/rack1/host1 gives 1.
  if (common == from.size() && to[common] == '/') return levels(to, common);
  if (common == to.size() && from[common] == '/') return levels(from, common);
  // Both paths start with a slash, so common is at least 1 and a slash is found. Going back to it
  // drops a half-matched name: /data/rack1 and /data/rack10 fork at index 5 and give 1 + 1 = 2.
  const size_t fork = from.rfind('/', common - 1);
  return levels(from, fork) + levels(to, fork);
}

void Topology::SortAndShuffle(std::span<int> distance, std::span<int> index) {
  if (distance.size() > kMostCopies) return;
  // Not a stable sort: how it leaves equal distances is part of the order.
  for (size_t k = 0; k < distance.size(); ++k) {
    // Distances 4, 2, 4, 2 leave the indexes as 1, 3, 2, 0: the two farther ones have changed
    // places.
    for (size_t i = k + 1; i < distance.size(); ++i) {
      if (distance[i] >= distance[k]) continue;
      std::swap(distance[i], distance[k]);
      std::swap(index[i], index[k]);
    }
  }
  if (distance.empty() || distance[0] >= InvalDistance) return;
  static thread_local std::minstd_rand generator{std::random_device()()};
  const size_t nearest = std::ranges::upper_bound(distance, distance[0]) - distance.begin();
  // Moving the indexes alone is enough, since the distances in this range are equal.
  std::shuffle(index.begin(), index.begin() + nearest, generator);
}

void Topology::SortActiveServers(diva::ContainerInfo* info, std::string_view clientTopology) {
  using Servers = google::protobuf::RepeatedPtrField<Server>;
  Servers sorted;
  const auto append = [&](const Servers& servers, int count) {
    std::vector<int> index(count);
    std::iota(index.begin(), index.end(), 0);
    std::vector<int> distance;
    for (const int i : index) {
      const Server& server = servers[i];
      distance.push_back(server.has_topology() ? GetDistance(clientTopology, server.topology())
                                               : InvalDistance);
    }
    SortAndShuffle(distance, index);
    for (const int i : index) *sorted.Add() = servers[i];
  };
  const int unreachable = info->unreachableservers_size();
  // The unreachable servers are taken to be the last entries of aservers as well, so that many are
  // cut from its end here and appended from their own list below.
  append(info->aservers(), std::max(0, info->aservers_size() - unreachable));
  append(info->unreachableservers(), unreachable);
  info->mutable_aservers()->Swap(&sorted);
}

void Topology::SortMirrorContainers(diva::ContainerRootLookupResponse* response,
                                    std::string_view clientTopology) {
  auto& containers = *response->mutable_mirrorcontainers();
  auto& properties = *response->mutable_mirrorvolprops();
  // The two lists belong together by position, so with different lengths no mirror can be matched
  // to its properties.
  if (containers.size() < 2 || containers.size() != properties.size()) return;

  const auto made = [](const diva::VolumeProperties& volume) {
    return static_cast<int64_t>(volume.mirrorinfo().datasrcsnapcreatetimemillis());
  };
  // Age is measured against the newest mirror, not the clock, so mirrors that are all equally old
  // stay in.
  int64_t newest = 0;
  for (const auto& volume : properties) newest = std::max(newest, made(volume));
  const auto tolerance =
      static_cast<int64_t>(KivoClusterDefaults::default_instance().mirrortimeskewtolerancesec()) *
      1000;

  std::vector<int> index(containers.size());
  std::iota(index.begin(), index.end(), 0);
  std::vector<int> distance;
  for (const auto& volume : properties) {
    distance.push_back(made(volume) < newest - tolerance ? kStale
                       : volume.has_topology()
                           ? GetDistance(clientTopology, volume.topology().topologyrestricted())
                           : InvalDistance);
  }
  SortAndShuffle(distance, index);

  std::remove_reference_t<decltype(containers)> sortedContainers;
  std::remove_reference_t<decltype(properties)> sortedProperties;
  for (size_t i = 0; i < index.size() && distance[i] != kStale; ++i) {
    *sortedContainers.Add() = containers[index[i]];
    *sortedProperties.Add() = properties[index[i]];
  }
  containers.Swap(&sortedContainers);
  properties.Swap(&sortedProperties);
}

}  // namespace kivo::fs
