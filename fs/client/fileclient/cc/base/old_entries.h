// Keeps a map whose entries get old from growing for ever.
#pragma once

#include <algorithm>
#include <cstddef>

namespace kivo::fs {

// One for each map, used under its mutex.
class OldEntries {
 public:
  // To call before each insertion. They go when the map has doubled, so that it costs little.
  template <class Map, class IsOld>
  void Drop(Map& map, const IsOld& isOld) {
    if (map.size() < due_) return;
    std::erase_if(map, [&](const auto& entry) { return isOld(entry.second); });
    due_ = std::max(kLeast, 2 * map.size());
  }

 private:
  static constexpr size_t kLeast = 1000;
  size_t due_ = kLeast;
};

}  // namespace kivo::fs
