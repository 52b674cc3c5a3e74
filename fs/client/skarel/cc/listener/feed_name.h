// How a consumer passes the names of partitions around.
#pragma once

#include <memory>
#include <span>
#include <unordered_map>

#include "fs/client/skarel/cc/topic_feed.h"

namespace kivo::fs {

using FeedList = std::span<const SkarelTopicFeed* const>;
using FeedName = std::shared_ptr<const SkarelTopicFeed>;

struct ByFeedName {
  size_t operator()(const SkarelTopicFeed* feed) const { return feed->hash(); }
  bool operator()(const SkarelTopicFeed* a, const SkarelTopicFeed* b) const {
    return a->equals(*b);
  }
};

// The keys are normalised, and each value keeps its own alive.
template <class Value>
using FeedMap = std::unordered_map<const SkarelTopicFeed*, Value, ByFeedName, ByFeedName>;

}  // namespace kivo::fs
