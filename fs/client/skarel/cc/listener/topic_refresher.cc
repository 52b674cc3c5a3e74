#include "fs/client/skarel/cc/listener/topic_refresher.h"

#include "fs/common/trace/trace.h"

namespace kivo::fs {

int TopicRefresher::Register(Subscriber* who, Callback callback, const char* verb,
                             const std::function<int()>& change) {
  if (subscriptionMtxPA_.IsMine()) return EDEADLK;
  std::lock_guard lock(subscriptionMtxPA_);
  if (listener_.closing()) {
    KTRACE(StreamsListener, Err, "%s failed as ListenerImpl is marked for close", verb);
    return EINVAL;
  }
  const int64_t period = listener_.config().maxMetadataAgeMillis();
  const auto step = [this] { Refresh(); };
  if (int err = thread_.started()
                    ? 0
                    : listener_.StartLoop(&thread_, "TopicWatcher", period, true, step)) {
    KTRACE(StreamsListener, Err, "Could not start topic refresher thread, err:%d", err);
    return err;
  }
  if (int err = change()) return err;
  *who = {std::move(callback), true};
  ++numChanges_;
  thread_.Wake();
  return 0;
}

int TopicRefresher::SetRegex(const char* regex, const char* blacklist, Callback callback) {
  return Register(&ofRegex_, std::move(callback), "subscribe", [&] {
    std::optional<RegexSubscription> parsed;
    if (int err = regex ? parsed.emplace().ParseAndValidate(regex, blacklist) : 0) return err;
    regex_ = std::move(parsed);
    return 0;
  });
}

int TopicRefresher::SetList(std::span<const StringRef> topics, Callback callback) {
  return Register(&ofList_, std::move(callback), "Subscribe", [&] {
    listed_.clear();
    for (const StringRef name : topics) {
      StringRef stream, topic;
      if (SplitTopicName(name, &stream, &topic)) listed_[std::string(stream)][std::string(topic)];
    }
    return 0;
  });
}

void TopicRefresher::Close(Deadline deadline) {
  const std::unique_lock lock(subscriptionMtxPA_, deadline);
  if (lock || subscriptionMtxPA_.IsMine()) ofRegex_ = ofList_ = {};
}

void TopicRefresher::Refresh() {
  std::lock_guard lock(subscriptionMtxPA_);
  if (!listener_.closing()) UpdateRegexTopicSubscriptions();
  if (!listener_.closing()) UpdateListTopicSubscriptions();
}

bool TopicRefresher::LookUp(const std::function<void()>& ask) {
  const uint64_t before = numChanges_;
  subscriptionMtxPA_.unlock();
  ask();
  subscriptionMtxPA_.lock();
  return numChanges_ == before && !listener_.closing();
}

void TopicRefresher::Report(Subscriber* who, const std::deque<SkarelTopicFeed>& topics) {
  who->isNew = false;
  std::vector<const SkarelTopicFeed*> list;
  for (const SkarelTopicFeed& topic : topics) list.push_back(&topic);
  const Callback callback = who->callback;
  if (callback && !listener_.closing()) callback->DoUpdateTopicsCallback(list);
}

void TopicRefresher::UpdateRegexTopicSubscriptions() {
  std::vector<std::string> matching;
  if (const std::optional<RegexSubscription> regex = regex_) {
    int err = 0;
    if (!LookUp([&] {
          err = FetchTopicsForRegex(listener_, *regex, /*withDeleted=*/false, &matching);
        })) {
      return;
    }
    if (err != 0 && !MeansNoTopic(err)) return;
    if (err != 0) matching.clear();
  }
  if (matching == matching_ && !ofRegex_.isNew) return;
  matching_ = std::move(matching);
  std::deque<SkarelTopicFeed> topics;
  for (const std::string& topic : matching_) topics.emplace_back(regex_->streamName, topic, 0, 1);
  Report(&ofRegex_, topics);
}

void TopicRefresher::UpdateListTopicSubscriptions() {
  bool changed = ofList_.isNew;
  std::deque<SkarelTopicFeed> topics;
  for (auto& [stream, ofStream] : listed_) {
    std::vector<std::string> names;  // another list may take the place of this one meanwhile
    for (const auto& [name, known] : ofStream) names.push_back(name);
    TopicRows found;
    const auto ask = [&, path = stream] {
      found = LookUpTopics(listener_, path, std::vector<StringRef>(names.begin(), names.end()));
    };
    if (!LookUp(ask)) {
      ofList_.isNew |= changed;
      return;
    }
    auto row = found.rows.begin();
    for (auto& [name, known] : ofStream) {
      Listed now = IsGone(*row) ? Listed() : known;
      if (row->err == 0 && !IsGone(*row)) {
        now = {true, row->entry.topicuniq(), row->entry.feedids_size()};
      }
      changed |= std::exchange(known, now) != now;
      if (now.exists) topics.emplace_back(stream, name, 0, 1).SetTopicFeedID(now.numFeeds);
      ++row;
    }
  }
  if (changed) Report(&ofList_, topics);
}

}  // namespace kivo::fs
