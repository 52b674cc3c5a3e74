/*
 * Reads the rows of a producer's topics again, on request or when they have reached their greatest
 * age, and prunes idle topics. Each Step tells the listener what earlier look-ups found, prunes if
 * it is time, then groups the topics to be read by stream and starts one job for each. A job puts
 * fresh rows into the topic map, removes topics that are gone, and wakes the thread, so that the
 * next Step can report them. The mutex guards only the sets that requests, steps and jobs share.
 */
#include "fs/client/skarel/cc/producer/refresher.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kPruneIntervalMillis = 5000;
// The end of a look-up wakes the thread, which must not begin the next for that.
constexpr uint64_t kShortestAgeMillis = 1000;
constexpr size_t kTopicsInOneRead = 100;

thread_local bool t_isRefresher = false;

}  // namespace

TopicMetadataRefresher::TopicMetadataRefresher(SkarelProducer& producer, TopicListener listener)
    : producer_(producer),
      listener_(std::move(listener)),
      jobs_(std::make_shared<JobLanes>("TopicLookUp", producer.user())) {}

int TopicMetadataRefresher::Start() {
  // Both begin at the present, so the first step neither prunes nor reads all topics again.
  lastPrunedAt_ = lastRefreshedAt_ = NowMillis();
  return thread_.Start("TopicRefresher", std::chrono::seconds(1), [this] { Step(); });
}

void TopicMetadataRefresher::Stop() {
  // The order matters. The flag is set before sleepers are woken, so that they find it set. The
  // thread ends before the gate closes, so no step starts more look-ups. Then Drain waits for the
  // jobs that got through the gate, as they use this object.
  stops_ = true;
  WakeSleepers();
  thread_.Stop();
  lookUps_->Close();
  lookUps_->Drain();
}

bool TopicMetadataRefresher::IsOnRefresher() { return t_isRefresher; }

void TopicMetadataRefresher::RefreshTopicMetadataForTopic(const std::string& topicFullName) {
  std::unique_lock lock(mutex_);
  // Requests for a topic that is already waiting are one request, and wake the thread once.
  const bool isNew = requested_.insert(topicFullName).second;
  lock.unlock();
  if (isNew) thread_.Wake();
}

void TopicMetadataRefresher::Step() {
  t_isRefresher = true;
  std::vector<ProducerTopicRef> refreshed;
  {
    std::lock_guard lock(mutex_);
    refreshed.swap(refreshed_);
  }
  Tell(refreshed, /*isPruned=*/false);
  const uint64_t now = NowMillis();
  if (now - lastPrunedAt_ >= kPruneIntervalMillis) {
    lastPrunedAt_ = now;
    Tell(producer_.topics().PruneIdleTopics(), /*isPruned=*/true);
  }
  // A configured age of 200 ms counts as 1000.
  const uint64_t maxAge =
      std::max<uint64_t>(producer_.config().maxMetadataAgeMillis(), kShortestAgeMillis);
  const bool refreshAll = now - lastRefreshedAt_ >= maxAge;
  if (refreshAll) lastRefreshedAt_ = now;
  RefreshTopics(refreshAll);
}

void TopicMetadataRefresher::Tell(std::span<const ProducerTopicRef> topics, bool isPruned) const {
  std::vector<TopicCount> counts;
  for (const ProducerTopicRef& topic : topics) {
    counts.push_back({topic->streamTopicName(), isPruned ? 0 : topic->numFeeds()});
  }
  if (listener_ && !counts.empty()) listener_(counts);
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
    // The full list covers them.
    requested.clear();
  }
  for (const std::string& name : requested) {
    // The request holds just a name, and the topic may have been pruned or removed since.
    if (const ProducerTopicRef topic = producer_.topics().Find(name)) {
      add(topic);
    } else {
      KTRACE(StreamsClient, Err, "TopicEntry not found for requested refresh topic %s",
             PrintableName(name).c_str());
    }
  }
  for (auto& [path, topics] : byStream) StartLookUp(std::move(topics));
}

void TopicMetadataRefresher::StartLookUp(std::vector<ProducerTopicRef> ofStream) {
  std::unique_lock lock(mutex_);
  // One job for each stream at a time. The job keeps the iterator, which stays valid while other
  // streams come and go, since a set does not move its elements.
  const auto [stream, isNew] = lookedUp_.emplace(ofStream.front()->streamName());
  if (!isNew) {  // they have their turn when that has ended
    for (const ProducerTopicRef& topic : ofStream) requested_.insert(topic->streamTopicName());
    return;
  }
  lock.unlock();
  auto look = [this, lookUps = lookUps_, stream, its = std::move(ofStream)] {
    // The job holds its own reference to the gate. If it begins after Stop, it gets no pass and
    // returns without touching this object, which may be gone by then.
    const Gate::Pass isWanted(*lookUps);
    if (!isWanted) return;
    LookUp(its);
    {
      std::lock_guard lock(mutex_);
      // Erased before the wake; otherwise the next step could find the stream still taken and put
      // its topics back once more.
      lookedUp_.erase(stream);
    }
    thread_.Wake();
  };
  jobs_->Run(jobs_, {&*stream, 0}, std::move(look), producer_.MetaServerPlace(*stream));
}

void TopicMetadataRefresher::LookUp(std::span<const ProducerTopicRef> ofStream) {
  const StopsWith ends(&stops_);
  const StringRef path = ofStream.front()->streamName();
  while (!ofStream.empty() && !producer_.shuttingDown()) {
    // 250 topics are read as 100, 100 and 50, with the stream opened anew for each. If an opening
    // fails, the rest keep the entries they have.
    const std::span batch = ofStream.first(std::min(ofStream.size(), kTopicsInOneRead));
    ofStream = ofStream.subspan(batch.size());
    StreamUse stream;
    if (int err = stream.Open(producer_, path)) {
      KTRACE(StreamsClient, Err, "TopicMetadataRefresher: error opening stream %s (%d)",
             PrintableName(path).c_str(), err);
      return;
    }
    stream.Done(RefreshBatch(stream, batch));
  }
}

int TopicMetadataRefresher::RefreshBatch(const StreamUse& stream,
                                         std::span<const ProducerTopicRef> topics) {
  std::vector<StringRef> names;
  for (const ProducerTopicRef& topic : topics) names.push_back(topic->topicName());
  std::vector<TopicRow> rows;
  const int result = producer_.LookupTopicMetaEntries(stream, names, false, &rows);
  for (size_t i = 0; i < topics.size(); ++i) {
    const ProducerTopicEntry& topic = *topics[i];
    // If the path now leads to a stream with another fid, the entry belongs to the former one, so
    // whatever the row says, the topic is removed below.
    const int err = topic.streamFid() == stream->fid() ? rows[i].err : ESTALE;
    if (err == 0) {
      // Adds nothing: a topic that was pruned during the look-up stays away.
      if (producer_.topics().Apply(topic.streamTopicName(), stream->fid(), std::move(rows[i].entry),
                                   false)) {
        std::lock_guard lock(mutex_);
        refreshed_.push_back(topics[i]);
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
