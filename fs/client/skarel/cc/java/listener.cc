// The natives of SkarelJniListener, the consumer.
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/skarel/cc/java/callbacks.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/result_set.h"
#include "fs/common/skarel/topic_name.h"

// Gives the code, after logging one that is not 0.
#define TOLD(code, format)                                   \
  [](int err) {                                              \
    if (err != 0) KTRACE(StreamsListener, Err, format, err); \
    return err;                                              \
  }(code)

namespace kivo::fs::java {
namespace {

using jni::Chars;
using Names = Array<jstring>;

constexpr char kNoListener[] = "Listener pointer is invalid";
constexpr char kNoClient[] = "Client cannot be null";
constexpr char kBadFeeds[] = "Error readin Java data";
constexpr char kBadFeedsAsked[] = "Error reading java data";
constexpr char kShortArray[] = "An array has fewer elements than there are partitions";
constexpr char kBadObject[] = "A callback or result object is null, or lacks its method";

struct NamesMethods : Handles<NamesMethods, jobject> {
  using Handles::Handles;
  TopicsMethod set{this, "SetStringArrayElements"};
};

// The Java method takes the metadata first and the offset second, the reverse of what its name
// suggests.
struct CursorMethods : Handles<CursorMethods, jobject> {
  using Handles::Handles;
  Method<void(jstring, jlong)> set{this, "SetOffsetAndMetadata"};
};

// Gives EINVAL each time, so that a check can log and return in one statement.
int Refuse(const char* why) {
  KTRACE(StreamsListener, Err, "%s", why);
  return EINVAL;
}

// Those that Java has not closed.
using Listeners = Holds<std::weak_ptr<ListenerImpl>>;

// Null after the close, which another thread need not have heard of when it wakes the consumer.
std::shared_ptr<ListenerImpl> ListenerOf(jlong clntPtr) {
  // The table holds weak pointers, so a handle by itself keeps no consumer alive. The caller must
  // hold the result for as long as it uses the listener.
  return Listeners::Get().Find(clntPtr).lock();
}

// The whole of a native that gives a code.
template <class Work>
jint OnListener(JNIEnv* jniEnv, jlong clntPtr, Work work, const char* noHandle = kNoListener) {
  // A callback or another thread may close the consumer meanwhile.
  const auto held = ListenerOf(clntPtr);
  // Checked before the frame is opened, so a closed handle costs no work in Java. `held` is
  // declared outside the frame and so outlives it.
  if (!held) return Refuse(noHandle);
  return InNative(jniEnv, [&](Env& env) -> int { return work(env, *held); });
}

// Gives work(adapter), unless the object lacks a method.
template <class Adapter, class Work>
int WithCallback(Env& env, jobject object, Work work) {
  // Shared, because the listener may keep the adapter long after this native has returned. A null
  // object is usable but silent; one that lacks a method is refused before `work` has changed
  // anything.
  const auto adapter = std::make_shared<Adapter>(env, object);
  return adapter->isUsable() ? work(adapter) : Refuse(kBadObject);
}

// The same for a list of topics.
template <class Adapter, class Work>
int WithTopics(Env& env, Names names, jobject object, Work work) {
  if (!names) return Refuse("StreamTopicNames array is invalid");
  // A lambda so that each way out passes through TOLD below. The null array above returns ahead of
  // it and is logged once.
  const auto subscribe = [&] {
    std::vector<std::string> topics;
    for (jsize i = 0, count = jni::LengthOf(env, names); i < count; ++i) {
      const Chars name(env, jni::ElementOf(env, names, i));
      if (name.isNull()) {
        // The index counts from 0: a null in the second of three places is logged as 1/3.
        KTRACE(StreamsListener, Err, "Received null string for topic subscription %d/%d", i, count);
        return EINVAL;
      }
      topics.push_back(name);
    }
    // The views point into `topics`, so they are made only when it is complete: a vector that
    // grows moves its strings. They end with this native, so the listener must copy the names it
    // wants to keep.
    const std::vector<StringRef> views(topics.begin(), topics.end());
    return WithCallback<Adapter>(env, object, [&](auto adapter) { return work(views, adapter); });
  };
  return TOLD(subscribe(), "TopicSubscription failed with error: %d");
}

// Null for a name or an id that no partition has.
FeedName MakeFeed(StringRef fullName, int32_t id) {
  StringRef stream, topic;
  // The id is checked first, so a negative one is refused however good the name is.
  if (id < 0 || !GetTopicAndStreamNameFromFullPath(fullName, &stream, &topic)) return nullptr;
  auto feed = std::make_shared<SkarelTopicFeed>(stream, topic, id);
  feed->Normalize();
  return feed;
}

// Appends a feed for each id. After a failure `feeds` may hold the earlier ones and a null at its
// end, so the caller must drop it all.
int getFeedsFromJniData(Env& env, Names names, jintArray feedIds, std::vector<FeedName>* feeds) {
  if (!feedIds) return Refuse("Feeds array is invalid");
  if (!names) return Refuse("StreamTopicNames array is invalid");
  const std::vector<uint32_t> ids = jni::FromJava(env, feedIds);
  // Names beyond the number of ids are ignored. With no ids at all the result is an empty list and
  // the code 0.
  if (jni::LengthOf(env, names) < std::ssize(ids)) return Refuse(kShortArray);
  for (size_t i = 0; i < ids.size(); ++i) {
    const Chars name(env, jni::ElementOf(env, names, i));
    if (name.isNull()) return Refuse("getFeedFromJniData failed:  null streamTopicName");
    // The ids were read as unsigned, and MakeFeed's int32_t turns them back: Java's -1 arrives as
    // 4294967295, becomes -1 again and is refused. The feed is stored before it is tested, which
    // is how a null can end up in the vector.
    if (!feeds->emplace_back(MakeFeed(name, ids[i]))) {
      KTRACE(StreamsListener, Err, "Creating SkarelTopicFeed for %s failed with %d", name.c_str(),
             EINVAL);
      return EINVAL;
    }
  }
  // An exception while the arrays were read counts as a failure even if the loop found nothing
  // wrong. Otherwise ids that could not be read might pass for an empty list.
  return env.failed() ? EINVAL : 0;
}

// The whole of a native that takes partitions, and arrays with an element for each.
struct FeedArguments {
  Names names;
  jintArray ids;
  // An initializer_list only views an array that belongs to the caller's expression, so a
  // FeedArguments must not be kept beyond the call that it is written in.
  std::initializer_list<jarray> parallel = {};
  // This text and the next differ between natives for the log's sake. The code is EINVAL in either
  // case.
  const char* refusal = kBadFeeds;
  const char* noHandle = kNoListener;
};

// Turns the names and ids into a FeedList and then runs work(env, listener, feeds). Nothing is
// asked of the listener until the arrays have passed their checks.
template <class Work>
jint OnFeeds(JNIEnv* jniEnv, jlong clntPtr, const FeedArguments& given, Work work) {
  const auto convert = [&](Env& env, ListenerImpl& listener) -> int {
    std::vector<FeedName> held;
    if (getFeedsFromJniData(env, given.names, given.ids, &held) != 0) return Refuse(given.refusal);
    // ReadLongs and WriteLongs rely on this check, as they take the number of partitions for the
    // length. An array that is left out of `parallel` must be checked by the native itself, as
    // Commit does for its metadata.
    for (const jarray array : given.parallel) {
      if (jni::LengthOf(env, array) < std::ssize(held)) return Refuse(kShortArray);
    }
    // Raw pointers into `held`, which owns the feeds until `work` has returned. What the listener
    // needs for longer it must copy.
    std::vector<const SkarelTopicFeed*> feeds;
    for (const FeedName& feed : held) feeds.push_back(feed.get());
    return work(env, listener, FeedList(feeds));
  };
  return OnListener(jniEnv, clntPtr, convert, given.noHandle);
}

// The array has at least so many.
std::vector<int64_t> ReadLongs(Env& env, jlongArray array, size_t count) {
  // The elements start as 0, and stay so if the region can't be read. For no partitions the array
  // isn't touched.
  std::vector<int64_t> longs(count);
  if (count > 0) env.Use(&JNIEnv::GetLongArrayRegion, array, 0, count, longs.data());
  return longs;
}

// Copies back as many elements as there are partitions, and leaves the rest of a longer array as
// it is.
void WriteLongs(Env& env, jlongArray array, std::span<const int64_t> longs) {
  if (!longs.empty()) env.Use(&JNIEnv::SetLongArrayRegion, array, 0, longs.size(), longs.data());
}

// `list` picks the question, assigned or paused partitions. If the listener gives an error,
// `result` keeps what it had.
jint ListFeeds(JNIEnv* jniEnv, jlong clntPtr, NativeData result,
               int (ListenerImpl::*list)(std::vector<FeedName>*) const) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, const ListenerImpl& listener) {
    if (!result) return Refuse(kBadObject);
    std::vector<FeedName> feeds;
    if (int err = (listener.*list)(&feeds)) return err;
    FeedToNativeResult(env, feeds, result);
    return 0;
  });
}

// The partition that a query is about, or null.
FeedName AskedFeed(Env& env, const char* query, jstring streamTopicName, jint feedId) {
  // `query` is only the name for the log. The reason for a null is logged here, so the callers
  // return EINVAL with no message of their own.
  const Chars name(env, streamTopicName);
  const FeedName feed = MakeFeed(name, feedId);
  if (name.isNull()) {
    KTRACE(StreamsListener, Err, "%s failed, streamTopicName is null", query);
  } else if (!feed) {
    KTRACE(StreamsListener, Err, "%s failed, invalid topic name, err %d", query, EINVAL);
  }
  return feed;
}

}  // namespace

// ---- Life

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_SkarelJniListener_OpenListener, jobject, jstring clientId,
            jstring groupId, jint rpcTimeoutMs, jboolean hardMount, jboolean autoCommitEnabled,
            jlong autoCommitIntervalMillis, jobject autoCommitCb, jlong metadataMaxAgeMillis,
            jint fetchMsgMaxBytesPerPartition, jint fetchMsgMaxBytes, jint fetchMinBytes,
            jint fetchMaxWaitMs, jstring autoResetEarliest, jstring defaultStream,
            jlong bufferMaxSize, jboolean negativeOffsetOnEof, UserInfo userInfo, jint cdcOFType,
            jint maxPollRecords) {
  // Fills a config, checks what can fail on the Java side, and opens the consumer last. A 0 means
  // that there is none, so there is nothing to close.
  return InNative(jniEnv, [&](Env& env) -> jlong {
    SkarelConfig config;
    config.SetClientId(Chars(env, clientId));
    config.SetGroupId(Chars(env, groupId));
    config.SetRpcTimeoutMs(rpcTimeoutMs);
    config.SetHardMount(hardMount);
    config.SetAutoCommitEnabled(autoCommitEnabled);
    config.SetAutoCommitIntervalMillis(autoCommitIntervalMillis);
    config.SetMetadataMaxAgeMillis(metadataMaxAgeMillis);
    config.SetFetchMsgMaxBytesPerPartition(fetchMsgMaxBytesPerPartition);
    config.SetFetchMsgMaxBytes(fetchMsgMaxBytes);
    config.SetFetchMsgMinBytes(fetchMinBytes);
    config.SetFetchMaxWaitMs(fetchMaxWaitMs);
    // Any other text, such as "latest", is not passed on, and the config's own default stays in
    // force.
    if (const Chars reset(env, autoResetEarliest); reset == "earliest" || reset == "none") {
      (void)config.SetAutoOffsetReset(reset.c_str());  // it knows both
    }
    config.SetConsumerStream(Chars(env, defaultStream));
    config.SetBufferMaxSize(bufferMaxSize);
    config.SetNegativeOffsetOnEof(negativeOffsetOnEof);
    config.SetCDCOpenFormatType(cdcOFType);
    config.SetMaxPollRecords(maxPollRecords);

    // Here, for a thread of ours would ask another class loader.
    if (!SkarelNativeDataFieldsInfo::GetInfo(env) || !jni::ClassOf<jstring>(env)) return 0;
    // Used for the automatic commits. Java may give null here, and the adapter then does nothing.
    const auto callback = std::make_shared<ListenerCommitCallbackJNI>(env, autoCommitCb);
    SavedIdentity user;
    // The callback is judged first, so an object without its method is refused before ReadUser
    // goes to the cluster.
    if (!callback->isUsable() || !ReadUser(env, userInfo, config, &user)) return 0;
    const auto opened = ListenerImpl::GetListener(&config, user, callback);
    // The table gets a weak pointer, and `opened` ends with this call. The consumer has to be kept
    // alive by other references than these two.
    return opened ? Listeners::Get().Add(opened) : 0;
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_SkarelJniListener_CloseListener, jobject, jlong clntPtr,
            jlong timeout) {
  const auto listener = ListenerOf(clntPtr);
  // Closing an unknown handle, or one that was closed before, does nothing.
  if (!listener) return;
  // The frame ends with this statement. If a callback threw during the close, the exception is
  // already pending on the next line, so nothing after this may call into Java.
  InNative(jniEnv, [&](Env&) { listener->Close(timeout); });
  Listeners::Get().Take(clntPtr);  // its callbacks have used the handle until now
}

// ---- What to read

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_SubscribeTopics, jobject, jlong clntPtr,
            Names streamTopicNames, jobject callbackObj) {
  // The topics are views that end with this call, while the callback is shared and may be kept for
  // later rebalances.
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    return WithTopics<ListenerRebalanceCallbackJNI>(
        env, streamTopicNames, callbackObj,
        [&](auto& topics, auto callback) { return listener.SubscribeTopics(topics, callback); });
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_SubscribeRegex, jobject, jlong clntPtr,
            jstring regex, jobject callbackObj) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    const Chars pattern(env, regex);
    // A null pattern is refused here, unlike in TopicRefresherRegex, which hands it on.
    if (pattern.isNull()) return Refuse("Regex topic name is invalid");
    const int code = WithCallback<ListenerRebalanceCallbackJNI>(
        env, callbackObj,
        [&](auto callback) { return listener.SubscribeRegex(pattern.c_str(), nullptr, callback); });
    return TOLD(code, "RegexSubscription failed with error: %d");
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_AssignFeeds, jobject, jlong clntPtr,
            Names streamTopicNames, jintArray feedIds) {
  // An empty list of ids passes the conversion and reaches SubscribeFeeds as an empty FeedList.
  return OnFeeds(jniEnv, clntPtr, {streamTopicNames, feedIds},
                 [](Env&, ListenerImpl& listener, FeedList feeds) {
                   return TOLD(listener.SubscribeFeeds(feeds, ListenerImpl::REPLACE),
                               "TopicFeedSubscription failed with error %d");
                 });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Unsubscribe, jobject, jlong clntPtr) {
  return OnListener(jniEnv, clntPtr,
                    [](Env&, ListenerImpl& listener) { return listener.Unsubscribe(); });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Pause, jobject, jlong clntPtr,
            Names topics, jintArray feedids) {
  // The named members leave `parallel` empty and `refusal` at its default, as a pause needs
  // nothing but the partitions.
  return OnFeeds(
      jniEnv, clntPtr, {.names = topics, .ids = feedids, .noHandle = kNoClient},
      [](Env&, ListenerImpl& listener, FeedList feeds) { return listener.Pause(feeds); });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Resume, jobject, jlong clntPtr,
            Names topics, jintArray feedids) {
  return OnFeeds(
      jniEnv, clntPtr, {.names = topics, .ids = feedids, .noHandle = kNoClient},
      [](Env&, ListenerImpl& listener, FeedList feeds) { return listener.Resume(feeds); });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_SubscriptionList, jobject, jlong clntPtr,
            jobject result) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, const ListenerImpl& listener) {
    // Looked up before the listener is asked, so an unsuitable object is refused without a wasted
    // query. Null is refused as well, since MembersOf gives no table for it.
    const auto methods = MembersOf<NamesMethods>(env, result);
    if (!methods) return Refuse(kBadObject);
    std::vector<std::string> topics;
    if (int err = listener.GetSubscriptionList(&topics)) return err;
    // A subscription has no partition counts, so Java gets null for the third argument.
    TopicsToSkarelStringArrayWrapper(env, topics, nullptr, methods->set, result);
    return 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_AssignmentList, jobject, jlong clntPtr,
            NativeData result) {
  return ListFeeds(jniEnv, clntPtr, result, &ListenerImpl::GetAssignmentList);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Paused, jobject, jlong clntPtr,
            NativeData result) {
  return ListFeeds(jniEnv, clntPtr, result, &ListenerImpl::Paused);
}

// ---- Reading

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Poll, jobject, jlong clntPtr,
            jlong timeout, NativeData nativeresult) {
  const auto poll = [&](Env& env, ListenerImpl& listener) {
    if (!nativeresult) return Refuse("NativeResult to be used for resultset is not valid");
    if (timeout < 0) return Refuse("Timout for Listener::Poll cannot be -ve");
    ListenerResultSet set(listener.config());
    // If a callback throws during the poll, Java gets the exception in place of the records.
    // Marking the set as full at that moment keeps the poll from taking more. The lambda refers to
    // `set`, so no callback may reach this frame once `poll` has returned.
    NativeFrame::OnThrow([&] { set.SetFull(); });
    const int err = listener.Poll(&set, timeout);
    // Encoded whatever `err` is, so Java's object gets new longs even after an error. `arrays`
    // must live until they have been copied.
    const ListenerResultSet::JniArrays arrays = set.EncodeJniResultSet();
    setListenerNativeData(env, nativeresult, arrays.longData,
                          arrays.longData.empty() ? std::nullopt : std::optional(arrays.byteData));
    // Java won't see these records, as it gets the exception. Giving them back lets a later poll
    // deliver them.
    if (env.failed()) listener.TakeBack(set);  // the heap may have no room for them now
    return err;
  };
  return OnListener(jniEnv, clntPtr, poll, "Listener passed is invalid");
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_SkarelJniListener_Wakeup, jobject, jlong clntPtr) {
  const auto listener = ListenerOf(clntPtr);
  if (!listener) return (void)Refuse("Listener passed is invalid");
  // Made for another thread than the one that polls. It opens no frame, as it makes no JNI calls
  // of its own.
  listener->Wakeup();
}

// ---- Commits and positions

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Commit, jobject, jlong clntPtr,
            Names streamTopicNames, jintArray feedIds, jlongArray offsets, Names jniMetadatas,
            jboolean sync, jobject callback) {
  const auto commit = [&](Env& env, ListenerImpl& listener, FeedList feeds) {
    // A null array gives no metadata at all, and otherwise there is one for each partition.
    std::vector<std::string> metadatas(jniMetadatas ? feeds.size() : 0);
    // Checked here and not through `parallel`, because this array may be null. For three
    // partitions, two elements are refused, and of four the last is ignored.
    if (jni::LengthOf(env, jniMetadatas) < std::ssize(metadatas)) return Refuse(kShortArray);
    for (size_t i = 0; i < metadatas.size(); ++i) {
      metadatas[i] = Chars(env, jni::ElementOf(env, jniMetadatas, i));
    }
    // Made after the loop has filled the strings that they point to. Both vectors must last until
    // CommitFeeds returns.
    const std::vector<StringRef> views(metadatas.begin(), metadatas.end());
    // OnFeeds has checked the length, as `offsets` is in its parallel list below.
    const std::vector<int64_t> cursors = ReadLongs(env, offsets, feeds.size());
    const int code = WithCallback<ListenerCommitCallbackJNI>(env, callback, [&](auto adapter) {
      // `sync` only goes along to the listener. The adapter is shared, so it can outlive this
      // native when the commit completes later.
      return listener.CommitFeeds(feeds, cursors, views, sync, adapter);
    });
    return TOLD(code, "Commit failed with err:%d");
  };
  return OnFeeds(jniEnv, clntPtr, {streamTopicNames, feedIds, {offsets}}, commit);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_CommitAll, jobject, jlong clntPtr,
            jboolean sync, jobject callback) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    return WithCallback<ListenerCommitCallbackJNI>(
        env, callback, [&](auto adapter) { return listener.CommitAll(sync, adapter); });
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_Seek, jobject, jlong clntPtr,
            Names streamTopicNames, jintArray feedIds, jlongArray offsets) {
  return OnFeeds(jniEnv, clntPtr, {streamTopicNames, feedIds, {offsets}},
                 [&](Env& env, ListenerImpl& listener, FeedList feeds) {
                   // Offset i belongs to partition i, in the order in which Java gave the names
                   // and ids.
                   std::vector<int64_t> wanted = ReadLongs(env, offsets, feeds.size());
                   return TOLD(listener.Seek(feeds, wanted), "Seek failed with err:%d");
                 });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_EndOffsets, jobject, jlong clntPtr,
            Names streamTopicNames, jintArray feedIds, jlongArray outOffsets, jint timeoutMs) {
  return OnFeeds(jniEnv, clntPtr, {streamTopicNames, feedIds, {outOffsets}, kBadFeedsAsked},
                 [&](Env& env, const ListenerImpl& listener, FeedList feeds) {
                   // Starts from what Java's array holds, so that a partition for which the
                   // listener sets nothing gets its old value back and not a 0.
                   std::vector<int64_t> ends = ReadLongs(env, outOffsets, feeds.size());
                   const int err = listener.EndOffsetsSync(feeds, ends.data(), timeoutMs);
                   // Done after an error too, so that the ends which were found before it still
                   // reach Java.
                   WriteLongs(env, outOffsets, ends);
                   return err;
                 });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_OffsetsForTimes, jobject, jlong clntPtr,
            Names streamTopicNames, jintArray feedIds, jint timeoutMs, jlongArray times,
            jlongArray outOffsets, jlongArray outTimes) {
  const auto ask = [&](Env& env, ListenerImpl& listener, FeedList feeds) {
    // The three arrays are all in the parallel list below, so each has an element for every
    // partition.
    const std::vector<int64_t> asked = ReadLongs(env, times, feeds.size());
    // As in EndOffsets, both output arrays are read first, and elements that get no answer are
    // written back unchanged.
    std::vector<int64_t> offsets = ReadLongs(env, outOffsets, feeds.size());
    std::vector<int64_t> found = ReadLongs(env, outTimes, feeds.size());
    std::vector<int> errors(feeds.size());
    const int err = listener.OffsetsForTimes(feeds, timeoutMs, asked.data(), offsets.data(),
                                             found.data(), errors.data());
    WriteLongs(env, outTimes, found);
    WriteLongs(env, outOffsets, offsets);
    return err;
  };
  return OnFeeds(jniEnv, clntPtr,
                 {streamTopicNames, feedIds, {times, outOffsets, outTimes}, kBadFeedsAsked}, ask);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_QueryCursor, jobject, jlong clntPtr,
            jstring streamTopicName, jint feedId, jobject result) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    const FeedName feed = AskedFeed(env, "QueryCursor", streamTopicName, feedId);
    if (!feed) return EINVAL;
    // The object is checked before the query, so one without SetOffsetAndMetadata doesn't cost a
    // question about the cursor.
    const auto methods = MembersOf<CursorMethods>(env, result);
    if (!methods) return Refuse(kBadObject);
    int64_t offset = 0;
    std::string metadata;
    if (int err = listener.QueryCommitted(*feed, &offset, &metadata)) {
      KTRACE(StreamsListener, Debug, "QueryCursor failed, err%d", err);
      return err;
    }
    // Empty metadata goes to Java as null, so the host can't tell it from none.
    methods->set(env, result, metadata.empty() ? nullptr : jni::ToJava(env, metadata), offset);
    return 0;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_QueryPosition, jobject, jlong clntPtr,
            jstring streamTopicName, jint feedId, NativeData nativeresult) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    const FeedName feed = AskedFeed(env, "QueryPosition", streamTopicName, feedId);
    if (!feed) return EINVAL;
    if (!nativeresult) return Refuse(kBadObject);
    int64_t offset = 0;
    if (int err = listener.QueryPosition(*feed, &offset)) {
      KTRACE(StreamsListener, Debug, "QueryPosition failed, err %d", err);
      return err;
    }
    // A single long, the offset, and no bytes, so byte_data keeps what it had. The span points at
    // the local, which is copied within this call.
    setListenerNativeData(env, nativeresult, {&offset, 1});
    return 0;
  });
}

// ---- Topics

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_GetTopicInfo, jobject, jlong clntPtr,
            jstring streamTopicName) {
  const auto listener = ListenerOf(clntPtr);
  // The result is a count, so an error must be negative: -EINVAL, which is -22 on Linux.
  // OnListener would give a plain 22 here, and Java would read it as 22 partitions.
  if (!listener) return -Refuse(kNoClient);
  return InNative(jniEnv, [&](Env& env) {
    const Chars name(env, streamTopicName);
    if (name.isNull()) return -Refuse("GetTopicInfo, streamTopicName is null");
    // The listener's answer goes to Java as it is, with no log and no change of sign.
    return listener->FeedCount(name);
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_GetTopicsFromStream, jobject,
            jlong clntPtr, jstring streamName, jobject result) {
  const auto list = [&](Env& env, const ListenerImpl& listener) {
    const Chars name(env, streamName);
    const auto methods = MembersOf<NamesMethods>(env, result);
    if (!methods) return Refuse(kBadObject);
    std::vector<ListenerImpl::TopicInfo> topics;
    // A null stream name is not refused here but passed on as null, for the listener to decide.
    if (int err = listener.GetTopicsFromStream(name.orNull(), &topics)) return err;
    std::vector<std::string> names;
    std::vector<uint32_t> counts;
    for (auto& topic : topics) {
      // Takes the string out of `topic`, so `topics` is of no use after the loop. Name i and count
      // i stay together.
      names.push_back(std::move(topic.fullName));
      counts.push_back(topic.numPartitions);
    }
    TopicsToSkarelStringArrayWrapper(env, names, &counts, methods->set, result);
    return 0;
  };
  return OnListener(jniEnv, clntPtr, list, kNoClient);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_TopicRefresherRegex, jobject,
            jlong clntPtr, jstring regex, jobject callbackObj) {
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    const Chars pattern(env, regex);
    const int code =
        WithCallback<TopicRefresherRegexCallbackJNI>(env, callbackObj, [&](auto callback) {
          // A null pattern arrives as null. The adapter has been checked by then, so an object
          // without updatedTopics never gets registered.
          return listener.TopicRefresherRegex(pattern.orNull(), nullptr, callback);
        });
    return TOLD(code, "RegexSubscription failed with error: %d");
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniListener_TopicRefresherList, jobject, jlong clntPtr,
            Names streamTopicNames, jobject callbackObj) {
  // Checks and logs its names as SubscribeTopics does, but reports through updatedTopics in place
  // of the rebalance methods.
  return OnListener(jniEnv, clntPtr, [&](Env& env, ListenerImpl& listener) {
    return WithTopics<TopicRefresherListCallbackJNI>(
        env, streamTopicNames, callbackObj,
        [&](auto& topics, auto callback) { return listener.TopicRefresherList(topics, callback); });
  });
}

// ---- Groups

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_SkarelJniListener_Join, jobject, jlong clntPtr,
            jbyteArray serialDesc, jobject callbackObj) {
  // Java gets a message and no code, so what goes wrong has to be told within it. The response is
  // declared outside `join` for that reason, and the refusals below fill only its status.
  return InNative(jniEnv, [&](Env& env) {
    JoinGroupResponse response;
    const auto join = [&] {
      // Looked up inside the frame, unlike in OnListener, since even a closed handle has to be
      // answered with a message.
      const auto listener = ListenerOf(clntPtr);
      if (!listener) return Refuse("listener cannot be null");
      if (!serialDesc) return Refuse("Could not get JoinGroupDesc");
      JoinGroupDesc desc;
      if (!jni::MessageFromJava(env, serialDesc, &desc)) {
        return Refuse("Could not parse JoinGroupDesc byte array");
      }
      return WithCallback<SkarelJoinCallbackJNI>(env, callbackObj, [&](auto callback) {
        response = listener->Join(desc, callback);
        // Means that the listener was asked, not that the join succeeded. Its own status is in the
        // response and must not be replaced below.
        return 0;
      });
    };
    // Reached when the handle, the descriptor or the callback was refused. The listener's Join has
    // not run then, so nothing of its answer is lost.
    if (join() != 0) response.set_joinstatus(ARGUMENTS_INVALID);
    return jni::MessageToJava(env, response);
  });
}

}  // namespace kivo::fs::java
