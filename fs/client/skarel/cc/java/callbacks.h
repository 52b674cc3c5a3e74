// How partitions and a consumer's events reach Java.
#pragma once

#include "fs/client/skarel/cc/java/host.h"
#include "fs/client/skarel/cc/listener/callbacks.h"
#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs::java {

using NativeData = Obj<"com/kivo/fs/jni/NativeData">;

// The strings are the names of the fields in the Java class, and each member enters itself in the
// table through `this`. Renaming a field on one side only leaves the lookup without it.
struct SkarelNativeDataFieldsInfo : Handles<SkarelNativeDataFieldsInfo, NativeData> {
  using Handles::Handles;
  Ctor<> ctor{this};
  Field<jlongArray> longData{this, "long_data"};
  Field<jbyteArray> byteData{this, "byte_data"};
};

// Without `bytes` the object keeps those that it has.
inline void setListenerNativeData(Env& env, NativeData result, std::span<const int64_t> longs,
                                  std::optional<StringRef> bytes = std::nullopt) {
  const auto* fields = SkarelNativeDataFieldsInfo::GetInfo(env);
  // Without the table the object stays as it is. Callers get no code from here, so they can't tell
  // this from a write.
  if (!fields) return;
  if (bytes) fields->byteData.Set(env, result, jni::BytesToJava(env, *bytes));
  fields->longData.Set(env, result, LongsToJava(env, longs));
}

// For each partition: length and offset of the stream's name, the same of the topic's, and its id.
// feedOf(item) points to it.
template <class Items, class FeedOf = std::identity>
NativeData FeedToNativeResult(Env& env, const Items& items, NativeData result, FeedOf feedOf = {}) {
  // Five longs for each item. Feed 3 of topic "t" in stream "/s" gives 2, 0, 1, 2, 3 and the names
  // "/st". If feed 0 of "/s" and "u" follows, it adds 2, 3, 1, 5, 0, and the names become
  // "/st/su".
  std::vector<int64_t> longs;
  std::string names;
  for (const auto& item : items) {
    // feedOf may give a raw or a shared pointer, or be a pointer to a member, as in
    // OnCommitCompletion. It must not give null, as the result is dereferenced at once.
    const SkarelTopicFeed& feed = *std::invoke(feedOf, item);
    for (const StringRef name : {feed.streamName(), feed.topicName()}) {
      longs.push_back(name.size());
      // The offset is the length before this name is appended, so it must be taken ahead of the
      // +=.
      longs.push_back(names.size());
      names += name;
    }
    longs.push_back(feed.topicFeedID());
  }
  // Names are passed even when there are no items, so a result object that is used again doesn't
  // keep the bytes of an earlier list.
  setListenerNativeData(env, result, longs, names);
  return result;
}

// The host's objects may be of any class that has the methods.
struct RebalanceMethods : Handles<RebalanceMethods, jobject> {
  using Handles::Handles;
  Method<void(NativeData)> assigned{this, "onPartitionsAssigned"};
  Method<void(NativeData)> revoked{this, "onPartitionsRevoked"};
};

struct RefresherMethods : Handles<RefresherMethods, jobject> {
  using Handles::Handles;
  Method<void(NativeData)> updated{this, "updatedTopics"};
};

struct CommitMethods : Handles<CommitMethods, jobject> {
  using Handles::Handles;
  // The first three arguments run in parallel, one element for each committed partition. The last
  // is the code of the whole commit.
  Method<void(NativeData, jlongArray, Array<jstring>, jint)> completed{this, "onComplete"};
};

struct JoinMethods : Handles<JoinMethods, jobject> {
  using Handles::Handles;
  Method<void(jbyteArray)> joined{this, "onJoin"}, rejoined{this, "onRejoin"};
};

// The NativeData is made inside the lambda because CallBack may run it again after Java was out of
// memory, and then each try starts with a new object. Tell returns after the call, so `feeds` may
// be borrowed by reference.
template <class Table>
void TellFeeds(const JavaCallback<Table>& java,
               jni::Members::Method<void(NativeData)> Table::* method, FeedList feeds) {
  java.Tell(method, [&](Env& env) {
    return std::tuple(FeedToNativeResult(env, feeds, SkarelNativeDataFieldsInfo::New(env)));
  });
}

// Passes assignments and revocations to the host's object. Made with a null object it counts as
// usable and does nothing, so a subscription without a listener needs no special case.
class ListenerRebalanceCallbackJNI final : public ListenerRebalanceCallback,
                                           public JavaCallback<RebalanceMethods> {
 public:
  using JavaCallback::JavaCallback;

  void DoPartitionAssignCallback(FeedList feeds) override {
    TellFeeds(*this, &RebalanceMethods::assigned, feeds);
  }
  void DoPartitionRevokeCallback(FeedList feeds) override {
    TellFeeds(*this, &RebalanceMethods::revoked, feeds);
  }
};

// One class does for a list and for a regex, as both report the topics through the same
// updatedTopics.
class TopicRefresherListCallbackJNI final : public TopicRefresherCallback,
                                            public JavaCallback<RefresherMethods> {
 public:
  using JavaCallback::JavaCallback;

  void DoUpdateTopicsCallback(FeedList topics) override {
    TellFeeds(*this, &RefresherMethods::updated, topics);
  }
};
using TopicRefresherRegexCallbackJNI = TopicRefresherListCallbackJNI;

class ListenerCommitCallbackJNI final : public ListenerCommitCallback,
                                        public JavaCallback<CommitMethods> {
 public:
  using JavaCallback::JavaCallback;

  bool comesAfterClose() const override { return true; }
  void OnCommitCompletion(std::span<const CommitEntry> entries, int32_t error) override {
    // The vectors are built inside the lambda, so that a std::bad_alloc while they grow is caught
    // by CallBack and tried again. They start empty each time, so a second try doesn't double the
    // entries.
    Tell(&CommitMethods::completed, [&](Env& env) {
      std::vector<int64_t> offsets;
      std::vector<std::string> metadatas;
      for (const CommitEntry& entry : entries) {
        offsets.push_back(entry.offset);
        // An entry without metadata gives an empty string, which keeps element i of each array
        // about the same partition.
        metadatas.push_back(entry.metadata.value_or(""));
      }
      const NativeData feeds = FeedToNativeResult(
          env, entries, SkarelNativeDataFieldsInfo::New(env), &CommitEntry::feed);
      return std::tuple(feeds, LongsToJava(env, offsets), jni::ToJava(env, metadatas), error);
    });
  }
};

class SkarelJoinCallbackJNI final : public JoinCallback, public JavaCallback<JoinMethods> {
 public:
  using JavaCallback::JavaCallback;

  void OnJoin(const JoinGroupInfo& info) override { NotifyEvent(info, &JoinMethods::joined); }
  void OnRejoin(const JoinGroupInfo& info) override { NotifyEvent(info, &JoinMethods::rejoined); }

 private:
  // Both events carry the same JoinGroupInfo, serialized as a message. Only the Java method tells
  // them apart.
  void NotifyEvent(const JoinGroupInfo& info,
                   jni::Members::Method<void(jbyteArray)> JoinMethods::* method) const {
    Tell(method, [&](Env& env) { return std::tuple(jni::MessageToJava(env, info)); });
  }
};

}  // namespace kivo::fs::java
