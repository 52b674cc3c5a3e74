// Consumers against what the stand-in has stored. SEED repeats a run as far as threads allow;
// RECORDS and STEPS set its size.

#include <random>

#include "fs/client/skarel/cc/admin/admin.h"
#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "testing/clock/clock.h"
#include "testing/seal.h"

namespace kivo::fs::test {
namespace {

using std::chrono::milliseconds;

// atoi gives 0 for text that is not a number, so STEPS=x runs no step at all.
int Setting(const char* name, int usual) { return getenv(name) ? atoi(getenv(name)) : usual; }

// Base of all the models here. Each choice a test makes is drawn from the one generator below, on
// the test's own thread, so a seed gives the same sequence of choices again even where the
// servers' timing differs.
class Model : public ConsumerTest {
 protected:
  // Also the bound when a test picks a server at random, so the index passed to cluster.server
  // stays in range.
  static constexpr int kServers = 3;

  explicit Model(std::string serverKey = {})
      : ConsumerTest({.servers = kServers, .replicas = 2, .serverKey = std::move(serverKey)}) {
    // The tests look up the group's cursors under this same name. Faithful empties it again in its
    // own constructor.
    config.SetGroupId("g");
    cluster.habits.repeatDeals = Below(2);
    cluster.habits.parkNotified = Below(2);
    cluster.habits.retriedScans = Below(2) * 10;
  }
  // The seed is printed only after a failure, in the form in which the next run can take it from
  // the environment.
  void TearDown() override {
    if (HasFailure()) fprintf(stderr, "SEED=%d\n", seed);
  }
  // Gives 0 to limit - 1. The limit must be above 0, since the remainder by zero is undefined;
  // callers whose count may be zero add 1, as in Below(end + 1).
  int Below(int limit) { return random() % limit; }

  // The shift drops one bit so that the unsigned draw fits a non-negative int: 4294967295 becomes
  // 2147483647. It has to be declared before random, which is initialized from it.
  const int seed = Setting("SEED", std::random_device()() >> 1);
  std::mt19937 random{static_cast<uint32_t>(seed)};
};

// ---- From the producer to the second consumer. The parameter makes the stream wire-secure.

struct Whole : Model, testing::WithParamInterface<bool> {
  Whole() : Model(GetParam() ? standin::RandomBytes(standin::kKeySize) : "") {}
};

// Records go to random partitions and are noted in sent. One consumer reads about half of them and
// closes, a second of the same group reads the rest, and both add to the same Polled. Comparing
// that with sent per partition finds gaps, repeats and wrong order alike.
TEST_P(Whole, WhatIsSentIsReadAndASuccessorGoesOn) {
  constexpr int kPartitions = 16;
  const auto admin = SkarelAdmin::GetAdmin(nullptr);
  const SkarelStreamDescriptor descriptor;
  if (GetParam()) streams.AddStream("/made", {.partitions = kPartitions, .wireSecure = true});
  ASSERT_EQ(GetParam() ? 0 : admin->CreateStream("/made", &descriptor), 0);
  ASSERT_EQ(admin->CreateTopic("/made:t", kPartitions, CreateTime), 0);
  // A deque does not move its elements when it grows, so the feed pointers held by the records
  // stay valid. The same goes for the records themselves, which are already being sent while
  // others are added.
  std::deque<SkarelTopicFeed> feeds;
  for (int id = 0; id < kPartitions; ++id) feeds.emplace_back("/made", "t", id);

  const size_t numRecords = Setting("RECORDS", 20'000);
  std::deque<TestRecord> records;
  std::map<int, std::vector<StreamMessage>> sent;
  SkarelConfig inOrder;
  // The expected offset of a message is the number sent to its partition before it. That holds
  // only if each partition stores its records in the order of sending.
  inOrder.SetParallelFlushers(false);
  inOrder.SetIsIdempotentProducer(true);  // or it stores twice what a lost reply was about
  const Producer producer(SkarelProducer::GetProducer(&inOrder));
  for (size_t i = 0; i < numRecords; ++i) {
    const int id = Below(kPartitions);
    // Of 500 values 499 on average are shorter than 100 bytes and one may reach 39,999. The letter
    // follows the running number, so record 27 is filled with 'b'. Keys have 0 to 2 bytes, so
    // empty ones occur as well.
    StreamMessage message{.key = std::string(Below(3), 'k'),
                          .value = std::string(Below(Below(500) ? 100 : 40'000), 'a' + i % 26),
                          .time = 1'000'000 + Below(1000),
                          .offset = std::ssize(sent[id])};
    // The draw gives -7 to 2, so eight of ten messages get no header, one gets a single header and
    // one gets two with the same name.
    for (int n = Below(10) - 7; n > 0; --n) message.headers.emplace_back("h", message.key);
    // The record is built from the message before the next line moves the message away; the other
    // order would send an emptied one.
    ASSERT_EQ(records.emplace_back(&feeds[id], message).SendWith(producer.get()), 0);
    sent[id].push_back(std::move(message));
  }
  ASSERT_EQ(producer->Flush(), 0);

  // Nothing here commits explicitly. The successor finds its start through automatic commits and
  // the orderly Close of the first consumer; if a position were lost, messages would be read twice
  // and the final comparison would fail.
  config.SetAutoCommitEnabled(true);
  Consumer consumer = Subscribed({"/made:t"});
  Polled polled = Read(*consumer, numRecords / 2);
  consumer->Close(kLongMs);
  for (auto& [id, messages] : polled.messages) {
    for (StreamMessage& message : messages) {
      // The producer's name is checked and taken out in one step, because the messages in sent
      // carry none and would otherwise differ in the final comparison.
      ASSERT_EQ(std::exchange(message.producer, ""), producer->config().clientId());
    }
  }
  consumer = Subscribed({"/made:t"});
  while (polled.count < numRecords) {
    auto* set = OneMessageListenerResultSet::New(config);
    ASSERT_EQ(consumer->Poll(set, kLongMs), 0);
    // Each poll has to bring exactly one message, so the count cannot run past numRecords and an
    // empty poll fails at once.
    ASSERT_EQ(set->EncodeCResultSet().size(), 1u);
    polled.Add(*set);
    // Gives back the loop's reference to the set from New, after Add has read it.
    set->DecRefCount();
  }
  EXPECT_TRUE(polled.errors.empty());
  EXPECT_TRUE(polled.messages == sent);
}

INSTANTIATE_TEST_SUITE_P(Consumer, Whole, testing::Bool());

// ---- One consumer in a restless cluster. With the parameter its budget is always spent.

class Restless : public Model, public testing::WithParamInterface<bool> {
 protected:
  // The model of one partition. The size of mayBeGone is the end offset, and position is the next
  // offset the consumer may deliver. A true flag permits a gap there but does not demand one,
  // since a message may have been fetched before it was removed.
  struct Expected {
    std::vector<bool> mayBeGone;  // for each offset
    int64_t position = 0;
    bool paused = false;
  };

  // The value follows from the topic's life and the offset, so a read message can be checked
  // without keeping what was sent. Every seventh offset gets 3000 more bytes: offset 7 in life 0
  // is "0 7" and the dots, offset 8 just "0 8". Four long ones already exceed the budget of 10,000
  // that the parameter sets.
  static std::string ValueAt(int life, int64_t offset) {
    return std::to_string(life) + ' ' + std::to_string(offset) +
           std::string(offset % 7 == 0 ? 3000 : 0, '.');
  }
  void Send(int id, int count) {
    std::vector<bool>& offsets = model[id].mayBeGone;
    std::vector<StreamMessage> messages;
    // The flag is added after the loop body, so the size is still the offset of the message being
    // made: with 5 flags and a count of 2 the values are for 5 and 6.
    for (; count > 0; --count, offsets.push_back(false)) {
      messages.push_back({.value = ValueAt(life, offsets.size())});
    }
    streams.Append(At(id), messages);
  }
  void PollAndCheck() {
    // Half of the polls have the limit -1, the others 1 to 100 records. It is drawn before the
    // result set is built from config.
    config.SetMaxPollRecords(Below(2) ? -1 : 1 + Below(100));
    ListenerResultSet set(config);
    ASSERT_EQ(consumer->Poll(&set, Below(3)), 0);
    Polled polled;
    polled.Add(set);
    ASSERT_TRUE(polled.errors.empty()) << polled.errors.begin()->second.front();
    for (const auto& [id, messages] : polled.messages) {
      Expected& expected = model[id];
      ASSERT_FALSE(expected.paused);
      for (const StreamMessage& message : messages) {
        ASSERT_GE(message.offset, expected.position);
        ASSERT_EQ(message.value, ValueAt(life, message.offset));
        // Steps over offsets that were not delivered. With position 5 and a message at 8, offsets
        // 5 to 7 must all be marked as possibly gone, and position ends at 9. An offset below
        // position has failed before, so nothing may come twice without a seek.
        for (; expected.position < message.offset; ++expected.position) {
          ASSERT_TRUE(expected.mayBeGone[expected.position]) << id << " at " << expected.position;
        }
        ++expected.position;
      }
    }
  }
  // Sends one more message to each partition so that its last offset surely can be read. Position
  // moves only when a message arrives: if the last 3 of 10 offsets were compacted, it would stay
  // at 7, but the message at 10 takes it to 11, the full size.
  void ReadAll() {
    for (int id = 0; id < std::ssize(model); ++id) {
      SetPaused(id, false);
      Send(id, 1);
    }
    const auto isRead = [](const Expected& one) {
      return one.position == std::ssize(one.mayBeGone);
    };
    ASSERT_TRUE(Eventually([&] {
      PollAndCheck();
      // A failure ends the wait as well; otherwise a model that can no longer agree would be
      // polled until the time runs out.
      return HasFailure() || std::ranges::all_of(model, isRead);
    }));
  }
  void SetPaused(int id, bool paused) {
    const SkarelTopicFeed feed("/s", "t", id), *const feeds[] = {&feed};
    ASSERT_EQ(paused ? consumer->Pause(feeds) : consumer->Resume(feeds), 0);
    model[id].paused = paused;
  }
  // Partitions are only ever added unless the topic is made anew. In that case the model is
  // emptied and life goes up, so that a value left over from the deleted topic no longer matches
  // ValueAt. The refresh comes before the count because the consumer has to learn of the change
  // first.
  void ChangeTopic(int numPartitions, bool anew) {
    if (anew) {
      streams.DeleteTopic(stream, "t");
      model.clear();
      ++life;
    }
    streams.SetTopic(stream, "t", numPartitions);
    model.resize(numPartitions);
    consumer->RefreshTopicSubscriptions();
    ASSERT_EQ(NumAssigned(*consumer), model.size());
  }

  void Use(int id) {
    Expected& expected = model[id];
    // somewhere may equal end, which stands for the place behind the last message.
    const int64_t end = expected.mayBeGone.size(), somewhere = Below(end + 1);
    const SkarelTopicFeed feed("/s", "t", id);
    switch (Below(12)) {
      case 0:
        // Three in four seeks go to a random offset, but at most 300 before the end: with end 1000
        // and somewhere 200 the position is 700. The others go to the end, which is asked for as
        // INT64_MAX. The model then expects the partition to deliver again, even if it was paused.
        expected.position = Below(4) ? std::max(somewhere, end - 300) : end;
        expected.paused = false;
        ASSERT_EQ(Seek(*consumer, feed, expected.position < end ? expected.position : INT64_MAX),
                  0);
        break;
      case 1:
        return SetPaused(id, Below(2));
      case 2:
        // One whose reply is lost fails.
        if (consumer->CommitAll(true) == 0 && expected.position > 0) {
          // Only a successful commit says where the cursor must be. At position 0 nothing may have
          // been committed yet, and there would be no value to take.
          ASSERT_EQ(streams.Cursor(At(id), "g").value().offset, expected.position);
        }
        break;
      case 3:
        // Only the flags change, not the position, as messages fetched earlier may still be
        // delivered. With somewhere 9 the offsets 0 to 3 are marked.
        std::fill_n(expected.mayBeGone.begin(), somewhere / 2, true);
        return streams.Expire(At(id), somewhere / 2);
      case 4:
        // Marks the up to five offsets that the function below does not keep. The minimum stays
        // within the vector: with end 10 and somewhere 8 only 8 and 9 are marked.
        std::fill_n(expected.mayBeGone.begin() + somewhere, std::min<int64_t>(5, end - somewhere),
                    true);
        return streams.Compact(At(id),
                               [&](int64_t at) { return at < somewhere || at >= somewhere + 5; });
      default:
        Send(id, 1 + Below(Below(4) ? 3 : 150));
    }
  }
  void Disturb(int id) {
    standin::ScriptedPeer& server = cluster.server(Below(kServers));
    switch (Below(10)) {
      case 0:
        // The key may be that of any stored offset or of the next one to be written.
        cluster.tables().Split(stream,
                               streams.KeyOf(At(id), Below(model[id].mayBeGone.size() + 1)));
        break;
      case 1:
        cluster.tables().MoveTablet(stream, Below(4) ? streams.KeyOf(At(id)) : "");
        break;
      case 2:
        return cluster.tables().Stir(random);
      case 3:
        server.StopAndWait();
        return server.Start();
      case 4:
        // Three in four times the topic grows by one, up to 8, the number of feeds the test
        // subscribed to. One in eight changes deletes it first.
        return ChangeTopic(Below(4) ? std::min<int>(model.size() + 1, 8) : model.size(),
                           Below(8) == 0);
      case 5:
        return ReadAll();
      case 6:
        return cluster.Inject(kStreamServers, MessageFetchProc, Fault::Drop());
      default:
        // Others pass it before it is worked off, or before its reply leaves.
        const bool isWorkedLate = Below(2);
        // Everything is captured by value because the function runs after Disturb has returned.
        const auto wait = [=, this, time = milliseconds(Below(20))](standin::Call& call) {
          // A call that is already held is let through, so it is not held a second time.
          if (call.holding) return;
          call.Hold(time, [=, this](standin::Call& held) {
            // If the work is late, it is done only now that the hold is over; otherwise it was
            // done before and only the reply waited.
            if (isWorkedLate) cluster.Run(&held);
          });
        };
        cluster.Inject(kStreamServers, MessageFetchProc, {0, wait, isWorkedLate}, 3);
    }
  }

  Consumer consumer;
  // The test does not create the topic itself, so the two partitions here have to agree with what
  // the fixture starts with.
  std::vector<Expected> model{2};
  int life = 0;  // of the topic
};

// Each step changes something, sometimes disturbs the cluster, and then polls once against the
// model, so a mismatch shows up close to its cause.
TEST_P(Restless, EachPollGoesOnAtThePosition) {
  if (GetParam()) config.SetBufferMaxSize(10'000);
  std::deque<SkarelTopicFeed> feeds;
  std::vector<const SkarelTopicFeed*> all;
  // All 8 feeds are subscribed from the start although most do not exist yet; ChangeTopic relies
  // on this when it compares the assignment with the grown model. The deque keeps the addresses
  // stored in all valid.
  for (int id = 0; id < 8; ++id) all.push_back(&feeds.emplace_back("/s", "t", id));
  consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(all, ListenerImpl::REPLACE), 0);
  // An ASSERT in a helper only leaves that helper, so the loop has to ask for failures itself.
  for (int step = Setting("STEPS", 1000); step > 0 && !HasFailure(); --step) {
    Use(Below(model.size()));
    if (Below(4) == 0) Disturb(Below(model.size()));
    PollAndCheck();
  }
  ReadAll();
}

INSTANTIATE_TEST_SUITE_P(Consumer, Restless, testing::Bool());

// ---- Consumers without a group, who subscribe to topics that come, grow, go and come again while
// servers stop, fail and refuse. With the parameter they begin at "latest".

class Faithful : public Model, public testing::WithParamInterface<bool> {
 protected:
  // What one partition owes the current subscription. The first message may lie before mustHave
  // but not behind it; from then on each offset must follow the last without a gap.
  struct Feed {
    int64_t end = 0;
    int64_t mustHave = 0;              // from there on
    std::optional<int64_t> next = {};  // once something was read
  };
  struct Topic {
    std::string name;
    int life = 0;  // counts those that had the name
    std::vector<Feed> feeds = {};
  };

  Faithful() { config.SetGroupId(""); }

  void Send(Topic& topic, int id, int count) {
    Feed& feed = topic.feeds[id];
    std::vector<StreamMessage> messages;
    for (; count > 0; --count) {
      messages.push_back({.value = std::to_string(topic.life) + ' ' + std::to_string(feed.end++)});
    }
    streams.Append({stream, topic.name, id}, messages);
  }
  // Closes the old consumer before opening the next, then starts the bookkeeping over: next is
  // empty again and only end is kept. With "latest" and an end of 40, a first message at 40 or
  // before is fine, while one at 41 would mean that something was missed.
  void SubscribeAnew() {
    if (consumer) consumer->Close(kLongMs);
    consumer = Subscribed({"/s:a", "/s:b"});
    for (Topic& topic : topics) {
      for (Feed& feed : topic.feeds) feed = {feed.end, GetParam() ? feed.end : 0};
    }
  }
  void PollAndCheck() {
    ListenerResultSet set(config);
    ASSERT_EQ(consumer->Poll(&set, Below(3)), 0);
    for (const ListenerResultSetFeed* entry : set.entries()) {
      Topic& topic = topics[entry->topicFeed()->topicName() == "b"];
      for (uint32_t i = 0; i < entry->getMessageCount(); ++i) {
        const int64_t offset = entry->GetMsgOffset(i);
        const std::string life = std::to_string(topic.life) + ' ';
        const size_t id = entry->topicFeed()->topicFeedID();
        // Messages of a deleted topic may still arrive, and are told by a partition that is no
        // longer there or by an older life. The space belongs to the prefix: without it life 1
        // would also match values of life 12.
        const bool isGone = id >= topic.feeds.size() || !entry->GetMsgValue(i).starts_with(life);
        if (isGone) continue;  // with its topic
        Feed& feed = topic.feeds[id];
        ASSERT_EQ(entry->GetMsgValue(i), life + std::to_string(offset));
        if (feed.next) {
          ASSERT_EQ(offset, *feed.next) << topic.name << entry->topicFeed()->topicFeedID();
        } else {
          ASSERT_LE(offset, feed.mustHave) << topic.name << entry->topicFeed()->topicFeedID();
        }
        feed.next = offset + 1;
      }
    }
  }
  void Step() {
    Topic& topic = topics[Below(2)];
    standin::ScriptedPeer& server = cluster.server(Below(kServers));
    const int choice = Below(24);
    // Only choice 0 brings a topic back, and only then does life go up; growing keeps it. Until
    // then the deleted topic has no feeds, so whatever still arrives of it counts as gone.
    if (choice == 0 && topic.feeds.empty()) ++topic.life;
    if (choice <= 1 && topic.feeds.size() < 6 && (choice == 0 || !topic.feeds.empty())) {
      // The new feed has mustHave 0, so a partition that appears after the subscription must be
      // read from its beginning, even with "latest".
      topic.feeds.emplace_back();
      streams.SetTopic(stream, topic.name, topic.feeds.size());
    } else if (choice == 2 && !topic.feeds.empty()) {
      streams.DeleteTopic(stream, topic.name);
      topic.feeds.clear();
    } else if (choice == 3) {
      server.StopAndWait();
      // Sent while the server is down, so the consumer has to catch up on these after the restart.
      if (!topic.feeds.empty()) Send(topic, 0, 3);
      server.Start();
    } else if (choice == 4) {
      cluster.Inject(kTableServers, GetProc, Fault::Status(Below(2) ? EACCES : EIO), 1 + Below(3));
    } else if (choice == 5) {
      cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Status(EIO), 1 + Below(5));
    } else if (choice == 6) {
      cluster.tables().Stir(random);
    } else if (choice == 7) {
      clock.Advance(std::chrono::minutes(Below(5)));
    } else if (choice < 10) {
      // Choices 0 and 1 also end here when the topic is full, and 1 and 2 when there is no topic.
      consumer->RefreshTopicSubscriptions();
    } else if (choice < 12) {
      consumer->ScanUnknownTopics();
    } else if (choice == 12) {
      SubscribeAnew();
    } else if (!topic.feeds.empty()) {
      Send(topic, Below(topic.feeds.size()), 1 + Below(Below(4) ? 3 : 150));
    }
  }

  Consumer consumer;
  Topic topics[2] = {{"a"}, {"b"}};
};

TEST_P(Faithful, MissNothingFromTheSubscriptionOn) {
  ASSERT_EQ(config.SetAutoOffsetReset(GetParam() ? "latest" : "earliest"), 0);
  SubscribeAnew();
  for (int step = Setting("STEPS", 1000); step > 0 && !HasFailure(); --step) {
    Step();
    PollAndCheck();
  }
  cluster.Heal();
  for (Topic& topic : topics) {
    // Without a last message, a partition from which nothing was read would keep an empty next,
    // which never equals end, and the wait below could not succeed. If both topics are deleted
    // there is nothing to wait for.
    for (size_t id = 0; id < topic.feeds.size(); ++id) Send(topic, id, 1);
  }
  consumer->RefreshTopicSubscriptions();
  ASSERT_TRUE(Eventually([&] {
    PollAndCheck();
    return HasFailure() || std::ranges::all_of(topics, [](const Topic& topic) {
             return std::ranges::all_of(topic.feeds,
                                        [](const Feed& feed) { return feed.next == feed.end; });
           });
  }));
}

INSTANTIATE_TEST_SUITE_P(Consumer, Faithful, testing::Bool());

// ---- A group whose members come, go, die and rest, while its topic grows, is refused and, if
// members may be expelled, made again. The parameters: the write queue calls them back; they begin
// at "latest".

class Members : public Model, public testing::WithParamInterface<std::tuple<bool, bool>> {
 protected:
  // One consumer with the thread that polls it. Members live in a list, because the thread and the
  // rebalance callback keep a pointer to them.
  struct Member {
    Member(Consumer consumer, std::string name)
        : consumer(std::move(consumer)), name(std::move(name)) {}

    Consumer consumer;
    std::string name;
    std::atomic<bool> rests = false;  // it does not poll for a while
    // Declared last and so destroyed first: its destructor joins the thread while the consumer and
    // the flag that thread uses still exist.
    std::jthread thread = {};
  };
  struct Message {
    int life;  // counts the topics that had the name
    int id;
    int64_t offset;
    // Gives the order that the map and the set need: by life, then partition, then offset.
    auto operator<=>(const Message&) const = default;
  };

  Members() {
    if (std::get<0>(GetParam())) UseAsyncCallbacks();
    EXPECT_EQ(config.SetAutoOffsetReset(isLatest ? "latest" : "earliest"), 0);
    streams.SetTopic(stream, "t", numPartitions);
  }

  // From a partition's first commit on the group has to read everything.
  void Send(int id, int count) {
    // Asked before the append. With "latest", a group without a cursor may begin behind these
    // messages, so they are not demanded.
    const bool isDue = !isLatest || streams.Cursor(At(id), "g");
    const int64_t first =
        streams.Append(At(id), std::vector(count, StreamMessage{.value = std::to_string(life)}));
    std::lock_guard lock(mutex);
    // Append returned the first offset, so a count of 3 from 10 on makes 10, 11 and 12 due. A
    // member may have seen them already, which does no harm, since due and seen are compared only
    // at the end.
    for (int64_t i = 0; isDue && i < count; ++i) due.insert({life, id, first + i});
  }
  void CommitAll(const Member& member, bool sync) {
    const int err = member.consumer->CommitAll(sync);
    EXPECT_TRUE(err == 0 || mayBeExpelled || member.consumer->closing()) << err;
  }
  // A revoked member commits before it is counted out, so that the next holder begins behind what
  // this one has read. The commit is made without the mutex, as it would otherwise hold up the
  // other members and Send. Members with an odd last digit commit synchronously, so "3" does and
  // "4" does not.
  void Rebalanced(Member* member, bool isAssigned, FeedList feeds) {
    if (!isAssigned) CommitAll(*member, /*sync=*/member->name.back() % 2);
    std::lock_guard lock(mutex);
    for (const SkarelTopicFeed* feed : feeds) {
      int& count = holders[feed->topicFeedID()];
      count += isAssigned ? 1 : -1;
      EXPECT_TRUE(count <= 1 || mayBeExpelled) << "two hold " << feed->topicFeedID();
    }
  }
  // Runs on the member's thread until Poll fails, which is what must happen once CloseOne has
  // closed the consumer, as the erase there waits for this thread.
  void PollOn(Member& member) {
    int numPolls = 0;
    for (ListenerResultSet set(config); member.consumer->Poll(&set, kLongMs) == 0; set.Clear()) {
      Polled polled;
      polled.Add(set);
      // Returns at once unless the member rests. A resting one stops here with messages it has
      // read but not yet counted.
      member.rests.wait(true);
      {
        std::lock_guard lock(mutex);
        for (const auto& [id, messages] : polled.messages) {
          for (const StreamMessage& message : messages) {
            ++seen[{std::stoi(message.value), id, message.offset}];
          }
        }
      }
      // Polls 4 and 12 are followed by an asynchronous commit, 8 and 16 by a synchronous one.
      if (++numPolls % 4 == 0) CommitAll(member, /*sync=*/numPolls % 8 == 0);
    }
  }
  void Join() {
    Member* const member = &members.emplace_back(Open(), std::to_string(++numJoined));
    const auto callback = std::make_shared<OnRebalance>(
        [this, member](bool isAssigned, FeedList feeds) { Rebalanced(member, isAssigned, feeds); });
    ASSERT_EQ(member->consumer->SubscribeTopics(std::vector<StringRef>{"/s:t"}, callback), 0);
    member->thread = std::jthread([this, member] { PollOn(*member); });
  }
  Member& Any() { return *std::next(members.begin(), Below(members.size())); }
  void Rest(Member& member, bool rests) {
    member.rests = rests;
    member.rests.notify_all();
  }
  // The member is woken first: a thread still waiting in PollOn would never see the closed
  // consumer, and the erase, which joins it, would hang.
  void CloseOne() {
    const auto member = std::next(members.begin(), Below(members.size()));
    Rest(*member, false);
    member->consumer->Close(kLongMs);
    members.erase(member);
  }
  // The server hears nothing of one member, until that is expelled.
  void SilenceOne() {
    const auto owners = streams.Owners(stream, "t", "g");
    if (owners.empty()) return;
    const auto drop = [victim = owners.begin()->second](standin::Call& call) {
      if (call.request.message.find(victim) == std::string::npos) return;
      // Longer than the member timeout of 80 ms set by the one test that lets this run, so the
      // heartbeats of the victim come too late. Those of the others pass unchanged.
      call.delivery.delay = milliseconds(150);
    };
    cluster.Inject(kStreamServers, ListenerHeartbeatProc, {0, drop}, 2 * members.size());
    std::this_thread::sleep_for(milliseconds(150));
  }
  // A member who then left would go unheard.
  void RefuseOne() {
    const auto numAsked = [&] { return cluster.calls(kStreamServers, ListenerSubscriptionProc); };
    const uint64_t enough = numAsked() + 1 + Below(3);
    cluster.Inject(kStreamServers, ListenerSubscriptionProc, Fault::Status(EACCES),
                   enough - numAsked());
    Any().consumer->RefreshTopicSubscriptions();
    // Waits until the one to three refusals are used up, so that no later step closes a member
    // while they last.
    EXPECT_TRUE(Eventually([&] { return numAsked() >= enough; }));
  }
  void DeleteOrMakeTopic() {
    if (numPartitions == 0) return streams.SetTopic(stream, "t", numPartitions = 1 + Below(3));
    streams.DeleteTopic(stream, "t");
    numPartitions = 0;
    // What is still unread of the deleted topic can no longer be demanded, so due is emptied. The
    // higher life keeps the offsets of the next topic, which begin anew, apart from the old ones
    // in seen.
    ++life;
    std::lock_guard lock(mutex);
    due.clear();
  }

  void Step() {
    if (numPartitions > 0) Send(Below(numPartitions), 1 + Below(20));
    std::this_thread::sleep_for(milliseconds(Below(15)));
    const int choice = Below(24);
    if (choice < 3 && members.size() < 4) Join();
    // One member always stays, which Any and CloseOne need, since they draw from the size of the
    // list.
    if (choice >= 3 && choice < 6 && members.size() > 1) CloseOne();
    if (choice == 6) cluster.tables().MoveTablet(stream, "");
    if (choice == 7) Rest(Any(), true);
    if (choice == 8) Rest(Any(), false);
    if (choice == 9 && numPartitions > 0 && numPartitions < 8) {
      streams.SetTopic(stream, "t", ++numPartitions);
    }
    if (choice == 10) RefuseOne();
    if (!mayBeExpelled) return;
    if (choice == 11) SilenceOne();
    if (choice == 12) DeleteOrMakeTopic();
    if (choice == 13) AdvanceClock(std::chrono::hours(1));
    if (choice == 14) {
      standin::ScriptedPeer& server = cluster.server(Below(kServers));
      server.StopAndWait();
      server.Start();
    }
  }
  void Run() {
    Join();
    for (int step = Setting("STEPS", 150); step > 0 && !HasFailure(); --step) Step();
    cluster.Heal();
    for (Member& member : members) Rest(member, false);
    // From here on nobody should be expelled any more, so that the remaining members can read what
    // is due in peace.
    streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::minutes(1); });
    if (numPartitions == 0) DeleteOrMakeTopic();
    for (int id = 0; id < numPartitions; ++id) Send(id, 1);
    EXPECT_TRUE(Eventually([&] {
      std::lock_guard lock(mutex);
      return std::ranges::all_of(due, [&](const Message& one) { return seen.contains(one); });
    }));
    while (!members.empty()) CloseOne();
  }

  const bool isLatest = std::get<1>(GetParam());
  // Read by the members' threads without the mutex, so it must be set before Run starts the first
  // of them.
  bool mayBeExpelled = false;
  int life = 0;
  int numPartitions = 6;  // 0 while there is no topic
  int numJoined = 0;
  // Has to be empty before the fixture is destroyed: the mutex and the maps are declared later and
  // go first, while running threads still use them. Run therefore goes on after failures and
  // closes everyone.
  std::list<Member> members;
  std::mutex mutex;  // guards what follows
  std::map<int, int> holders;
  std::map<Message, int> seen;  // how often
  std::set<Message> due;        // of the topic that is there
};

TEST_P(Members, WhoCommitWhenRevokedSeeEachMessageOnce) {
  Run();
  // No lock is needed, as Run has closed all members and so joined their threads. This loop finds
  // repeats; Run has already looked for gaps.
  for (const auto& [message, times] : seen) {
    ASSERT_EQ(times, 1) << message.id << " at " << message.offset;
  }
}

// Here an expelled member may lose its commits, so repeats are allowed and only the check for gaps
// in Run counts.
TEST_P(Members, WhoFallSilentLeaveNoGap) {
  mayBeExpelled = true;
  streams.Configure([](auto& settings) { settings.memberTimeout = milliseconds(80); });
  Run();
}

INSTANTIATE_TEST_SUITE_P(Consumer, Members, testing::Combine(testing::Bool(), testing::Bool()));

}  // namespace
}  // namespace kivo::fs::test
