/*
 * Hands a consumer's events to plain functions, each with the `ctx_` it came with; where the
 * function is null, the event is dropped.
 */
#include "fs/client/skarel/cc/listener/callbacks.h"

#include <vector>

namespace kivo::fs {

void ListenerRebalanceCallbackC::DoPartitionAssignCallback(FeedList feeds) {
  if (assignCb_) assignCb_(feeds.data(), feeds.size(), ctx_);
}

void ListenerRebalanceCallbackC::DoPartitionRevokeCallback(FeedList feeds) {
  if (revokeCb_) revokeCb_(feeds.data(), feeds.size(), ctx_);
}

void ListenerCommitCallbackC::OnCommitCompletion(std::span<const CommitEntry> entries,
                                                 int32_t error) {
  if (!cb_) return;
  // The function takes parallel arrays: feeds[i] goes with offsets[i]. Both are freed once it
  // returns, and the entries' metadata is left out.
  std::vector<const SkarelTopicFeed*> feeds;
  std::vector<int64_t> offsets;
  for (const CommitEntry& entry : entries) {
    feeds.push_back(entry.feed.get());
    offsets.push_back(entry.offset);
  }
  cb_(feeds.data(), offsets.data(), entries.size(), error, ctx_);
}

void TopicRefresherListCallbackC::DoUpdateTopicsCallback(FeedList topics) {
  if (updateCb_) updateCb_(topics.data(), topics.size(), ctx_);
}

}  // namespace kivo::fs
