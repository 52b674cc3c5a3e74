// Who holds the partitions of one topic in one group.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kivo::fs {

struct AssignInfo {
  std::string stream;
  std::string topic;
  std::string groupId;
  int32_t err = 0;  // EIO, and no members, for a row that can't be read
  // The members' client ids, in the order of their lowest partitions, and the partitions of each.
  std::vector<std::string> listeners = {};
  std::vector<std::vector<int32_t>> listenerAssignment = {};
};

}  // namespace kivo::fs
