/*
 * Answers two standing questions for a user, which topics match a pattern and which of a list
 * exist, and calls back when an answer changes. SetRegex and SetList pass through Register, which
 * starts a thread for each kind of question, stores the question under subscriptionMtxPA_ and
 * wakes the thread. A refresh runs with that mutex held, gives it up in LookUp while servers are
 * asked, and compares the answer with the last one before Report. A question that was replaced
 * meanwhile shows in numChanges, and its answer is dropped.
 */
#include "fs/client/skarel/cc/listener/topic_refresher.h"

#include "fs/common/trace/trace.h"

namespace kivo::fs {

int TopicRefresher::Register(Subscriber* who, void (TopicRefresher::*refresh)(), Callback callback,
                             const char* verb, const std::function<int()>& change) {
  // Callbacks run with the mutex held, so a user who subscribes from inside one would wait for
  // himself.
  if (subscriptionMtxPA_.IsMine()) return EDEADLK;
  std::lock_guard lock(subscriptionMtxPA_);
  if (listener_.closing()) {
    KTRACE(StreamsListener, Err, "%s failed as ListenerImpl is marked for close", verb);
    return EINVAL;
  }
  const int64_t period = listener_.config().maxMetadataAgeMillis();
  const auto step = [this, refresh] {
    std::lock_guard lock(subscriptionMtxPA_);
    if (!listener_.closing()) (this->*refresh)();
  };
  // The loop may run at once, but its step needs the mutex held here, so it can't see a half-made
  // change.
  if (int err = who->thread.started()
                    ? 0
                    : listener_.StartLoop(&who->thread, "TopicWatcher", period, true, step)) {
    KTRACE(StreamsListener, Err, "Could not start topic refresher thread, err:%d", err);
    return err;
  }
  // A change that fails has stored nothing, so the earlier question and its callback stay in
  // force.
  if (int err = change()) return err;
  // The old callback ends up in the parameter, which outlives the lock, so its destructor doesn't
  // run under the mutex on our account.
  who->callback.swap(callback);
  who->isNew = true;
  ++who->numChanges;
  who->thread.Wake();
  return 0;
}

int TopicRefresher::SetRegex(const char* regex, const char* blacklist, Callback callback) {
  const auto refresh = &TopicRefresher::UpdateRegexTopicSubscriptions;
  return Register(&ofRegex_, refresh, std::move(callback), "subscribe", [&] {
    std::optional<RegexSubscription> parsed;
    // A null regex leaves `parsed` empty, which ends the pattern: the next refresh reports an
    // empty list.
    if (int err = regex ? parsed.emplace().ParseAndValidate(regex, blacklist) : 0) return err;
    regex_ = std::move(parsed);
    return 0;
  });
}

int TopicRefresher::SetList(std::span<const StringRef> topics, Callback callback) {
  const auto refresh = &TopicRefresher::UpdateListTopicSubscriptions;
  return Register(&ofList_, refresh, std::move(callback), "Subscribe", [&] {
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
  // Inside a callback this thread holds the mutex already. After a mere timeout the callbacks are
  // left alone, since a refresh may be reading them.
  if (lock || subscriptionMtxPA_.IsMine()) ofRegex_.callback = ofList_.callback = nullptr;
  ofRegex_.thread.LetGo();
  ofList_.thread.LetGo();
}

// Call it with the mutex held; it is held again on return. What `ask` uses must be a copy or
// belong to the calling thread.
bool TopicRefresher::LookUp(const Subscriber& who, const std::function<void()>& ask) {
  const uint64_t before = who.numChanges;
  subscriptionMtxPA_.unlock();
  ask();
  subscriptionMtxPA_.lock();
  return who.numChanges == before && !listener_.closing();
}

void TopicRefresher::Report(Subscriber* who, const std::deque<SkarelTopicFeed>& topics) {
  who->isNew = false;
  std::vector<const SkarelTopicFeed*> list;
  for (const SkarelTopicFeed& topic : topics) list.push_back(&topic);
  // The copy keeps the object alive if the callback itself calls Close, which clears the member.
  const Callback callback = who->callback;
  if (callback && !listener_.closing()) callback->DoUpdateTopicsCallback(list);
}

void TopicRefresher::UpdateRegexTopicSubscriptions() {
  std::vector<std::string> matching;
  if (const std::optional<RegexSubscription> regex = regex_) {
    int err = 0;
    if (!LookUp(ofRegex_, [&] {
          err = FetchTopicsForRegex(listener_, *regex, /*withDeleted=*/false, &matching);
        })) {
      return;
    }
    // Such an error says nothing of the topics, so the last answer stands and isNew stays set for
    // the next try.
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
  const ByStream listed = listed_;  // another list may take its place meanwhile
  std::map<std::string, TopicRows> found;
  if (!LookUp(ofList_, [&] { found = AskForEachStream(listed); })) return;
  bool changed = ofList_.isNew;
  std::deque<SkarelTopicFeed> topics;
  for (auto& [stream, ofStream] : listed_) {
    const auto answer = found.find(stream);
    size_t i = 0;
    // Rows pair with names by position. Both follow the map's order, and LookUp has just shown
    // that the list is still the one copied above.
    for (auto& [name, known] : ofStream) {
      if (answer != found.end()) {
        const TopicRow& row = answer->second.rows[i++];
        // A topic known with 3 partitions keeps them after a timeout, but loses them after ENOENT.
        Listed now = answer->second.isStreamAbsent || IsGone(row) ? Listed() : known;
        if (row.err == 0 && !IsGone(row)) {
          now = {true, row.entry.topicuniq(), row.entry.feedids_size()};
        }
        changed |= std::exchange(known, now) != now;
      }
      if (known.exists) topics.emplace_back(stream, name, 0, 1).SetTopicFeedID(known.numFeeds);
    }
  }
  if (changed) Report(&ofList_, topics);
}

// Gives the answers that come soon. A silent server hides no change of the other streams: its own
// are left out until it has answered, which wakes the thread.
std::map<std::string, TopicRows> TopicRefresher::AskForEachStream(const ByStream& listed) {
  // One limit for all streams together, not five seconds for each.
  const Deadline patience = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  const auto isLate = std::make_shared<std::atomic<bool>>(false);
  const auto isReady = [](const Question& question, Deadline until) {
    return question.rows.wait_until(until) == std::future_status::ready;
  };
  for (auto& [stream, question] : asked_) {
    if (!listed.contains(stream)) question.topics.clear();  // its answer will be too old
  }
  std::vector<std::string> asked;
  for (const auto& [stream, topics] : listed) {
    Question& question = asked_[stream];
    // Its look-up is still under way, so no second one is queued and the stream is left out this
    // time.
    if (question.rows.valid() && !isReady(question, Deadline())) continue;
    std::vector<std::string> names;
    for (const auto& [name, known] : topics) names.push_back(name);
    asked.push_back(stream);
    if (question.rows.valid() && question.topics == names) continue;  // a late answer is one too
    question.topics = names;
    const auto look = std::make_shared<std::packaged_task<TopicRows()>>(
        [this, path = stream, names = std::move(names)] {
          if (listener_.closing()) return TopicRows();
          return LookUpTopics(listener_, path, std::vector<StringRef>(names.begin(), names.end()));
        });
    question.rows = look->get_future();
    const auto answer = [this, look, isLate] {
      (*look)();
      if (*isLate) ofList_.thread.Wake();
    };
    lookUps_.Run(listener_.shared_from_this(), {&question, 0}, answer,
                 listener_.MetaServerPlace(stream));
  }
  for (const std::string& stream : asked) {
    if (!isReady(asked_[stream], patience)) *isLate = true;
  }
  std::map<std::string, TopicRows> found;
  // Polling again after isLate is set closes a gap: an answer that read isLate as false had its
  // rows ready before, so they are found here.
  for (const std::string& stream : asked) {
    if (isReady(asked_[stream], Deadline())) found[stream] = asked_[stream].rows.get();
  }
  return found;
}

}  // namespace kivo::fs
