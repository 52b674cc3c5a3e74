#include "fs/client/skarel/cc/producer/refresher.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kPruneIntervalMillis = 5000;
constexpr size_t kTopicsInOneRead = 100;

thread_local bool t_isRefresher = false;

}  // namespace

int TopicMetadataRefresher::Start() {
  lastPrunedAt_ = lastRefreshedAt_ = NowMillis();
  return thread_.Start("TopicRefresher", std::chrono::seconds(1), [this] { Step(); });
}

void TopicMetadataRefresher::Stop() {
  stops_ = true;
  WakeSleepers();
  thread_.Stop();
}

bool TopicMetadataRefresher::IsOnRefresher() { return t_isRefresher; }

void TopicMetadataRefresher::RefreshTopicMetadataForTopic(const std::string& topicFullName) {
  std::unique_lock lock(mutex_);
  const bool isNew = requested_.insert(topicFullName).second;
  lock.unlock();
  if (isNew) thread_.Wake();
}

void TopicMetadataRefresher::Step() {
  t_isRefresher = true;
  const StopsWith ends(&stops_);
  const uint64_t now = NowMillis();
  if (now - lastPrunedAt_ >= kPruneIntervalMillis) {
    lastPrunedAt_ = now;
    PruneIdleTopics();
  }
  const uint64_t maxAge = producer_.config().maxMetadataAgeMillis();
  const bool refreshAll = now - lastRefreshedAt_ >= maxAge;
  if (refreshAll) lastRefreshedAt_ = now;
  RefreshTopics(refreshAll);
}

void TopicMetadataRefresher::Tell(std::span<const TopicCount> topics) const {
  const StopsWith never(nullptr);  // what the host does there is its own
  if (listener_ && !topics.empty()) listener_(topics);
}

void TopicMetadataRefresher::PruneIdleTopics() {
  const std::vector<ProducerTopicRef> idle = producer_.topics().PruneIdleTopics();
  std::vector<TopicCount> pruned;
  for (const ProducerTopicRef& topic : idle) pruned.push_back({topic->streamTopicName(), 0});
  Tell(pruned);
}

void TopicMetadataRefresher::RefreshTopics(bool refreshAll) {
  std::set<std::string> requested;
  {
    std::lock_guard lock(mutex_);
    requested.swap(requested_);
  }
  std::map<StringRef, std::vector<ProducerTopicRef>> byStream;
  const auto add = [&](const ProducerTopicRef& topic) {
    byStream[topic->streamName()].push_back(topic);
  };
  if (refreshAll) {
    std::ranges::for_each(producer_.topics().All(), add);
    requested.clear();
  }
  for (const std::string& name : requested) {
    if (const ProducerTopicRef topic = producer_.topics().Find(name)) {
      add(topic);
    } else {
      KTRACE(StreamsClient, Err, "TopicEntry not found for requested refresh topic %s",
             PrintableName(name).c_str());
    }
  }
  for (const auto& [path, topics] : byStream) {
    for (std::span rest(topics); !rest.empty() && !producer_.shuttingDown();) {
      const std::span batch = rest.first(std::min(rest.size(), kTopicsInOneRead));
      rest = rest.subspan(batch.size());
      StreamUse stream;
      if (int err = stream.Open(producer_, path)) {
        KTRACE(StreamsClient, Err, "TopicMetadataRefresher: error opening stream %s (%d)",
               PrintableName(path).c_str(), err);
        break;
      }
      std::vector<TopicCount> refreshed;
      stream.Done(RefreshBatch(stream, batch, &refreshed));
      Tell(refreshed);
    }
  }
}

int TopicMetadataRefresher::RefreshBatch(const StreamUse& stream,
                                         std::span<const ProducerTopicRef> topics,
                                         std::vector<TopicCount>* refreshed) {
  std::vector<StringRef> names;
  for (const ProducerTopicRef& topic : topics) names.push_back(topic->topicName());
  std::vector<TopicRow> rows;
  const int result = producer_.LookupTopicMetaEntries(stream, names, false, &rows);
  for (size_t i = 0; i < topics.size(); ++i) {
    const ProducerTopicEntry& topic = *topics[i];
    const int err = topic.streamFid() == stream->fid() ? rows[i].err : ESTALE;
    if (err == 0) {
      if (producer_.topics().Apply(topic.streamTopicName(), stream->fid(), std::move(rows[i].entry),
                                   false)) {
        refreshed->push_back({topic.streamTopicName(), topic.numFeeds()});
      }
      continue;
    }
    KTRACE(StreamsClient, Err, "LookupTopicMetaEntries for topic %s hit error %d",
           PrintableName(topic.streamTopicName()).c_str(), err);
    // Any other error says nothing of the topic.
    if (err == ENOENT || err == EIO || PositiveCode(err) == ESTALE) {
      producer_.topics().Remove(topics[i]);
    }
  }
  return result;
}

}  // namespace kivo::fs
