// Which of several copies is the nearest.
//
// Every node of a cluster has a place: a path with a name for each level, like "/data/rack1/host2".
// The client learns its own from the location service.
#pragma once

#include <span>
#include <string_view>

namespace kivo::fs {

namespace diva {
class ContainerInfo;
class ContainerRootLookupResponse;
}  // namespace diva

class Topology {
 public:
  // Of a place that is not known: beyond every other.
  static constexpr int InvalDistance = 1000;

  // The levels between two places, by way of what they have in common. 0 for the same place.
  static int GetDistance(std::string_view from, std::string_view to);

  // Puts a container's servers in the order in which to try them: the reachable ones before those
  // that are not, each with the nearest first. Equally near ones take turns at being first.
  static void SortActiveServers(diva::ContainerInfo* info, std::string_view clientTopology);

  // The same for the mirrors of a volume. Those whose data is much older than the newest are left
  // out.
  static void SortMirrorContainers(diva::ContainerRootLookupResponse* response,
                                   std::string_view clientTopology);

 private:
  // Sorts both by distance, and shuffles the indexes of the nearest.
  static void SortAndShuffle(std::span<int> distance, std::span<int> index);
};

}  // namespace kivo::fs
