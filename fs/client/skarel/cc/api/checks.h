// What stands behind the handles of the C interface, and how its calls check their arguments.
#pragma once

#include <cxxabi.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <vector>

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/skarel/cc/listener/feed_name.h"
#include "fs/common/errors.h"
#include "fs/common/export.h"
#include "fs/common/guarded.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace.h"
#include "include/kivo/streams.h"

namespace kivo::fs::streams_api {

// A handle is the address of this base. C has no handles to const.
inline void* HandleOf(const SkarelMagic* object) { return const_cast<SkarelMagic*>(object); }

// A partition that the caller may destroy. Every other SkarelTopicFeed is only lent.
class OwnedFeed final : public SkarelTopicFeed {
 public:
  using SkarelTopicFeed::SkarelTopicFeed;
  explicit OwnedFeed(const SkarelTopicFeed& feed) : SkarelTopicFeed(feed) {}

  // Makes it the library's to delete. Null for one that is lent, or taken already.
  static const OwnedFeed* Take(const SkarelTopicFeed* feed) {
    const auto* owned = dynamic_cast<const OwnedFeed*>(feed);
    return owned && !owned->isTaken_.exchange(true) ? owned : nullptr;
  }
  void GiveBack() const { isTaken_ = false; }

 private:
  mutable std::atomic<bool> isTaken_ = false;
};

struct Free {
  void operator()(void* memory) const { free(memory); }
};
template <class T>
using Malloced = std::unique_ptr<T[], Free>;

// Zeros that will change hands. Null for none; runs out of memory as `new` does.
template <class T>
Malloced<T> Allocate(size_t count) {
  Malloced<T> array(count > 0 ? static_cast<T*>(calloc(count, sizeof(T))) : nullptr);
  if (count > 0 && !array) throw std::bad_alloc();
  return array;
}

inline Malloced<char> CopyOf(StringRef text) {
  Malloced<char> copy = Allocate<char>(text.size() + 1);
  text.copy(copy.get(), text.size());
  return copy;
}

// The caller's function may be C++, and throw. That must stop no other callback.
template <class Callback, class... Arguments>
void CallBack(Callback callback, Arguments... arguments) {
  try {
    if (callback) callback(arguments...);
  } catch (const abi::__forced_unwind&) {
    throw;  // its thread is being cancelled
  } catch (...) {
    KTRACE(StreamsClient, Err, "A callback has thrown an exception");
  }
}

inline constexpr char kNoConsumer[] = "consumer handle is NULL";
inline constexpr char kBadConsumer[] = "Invalid streams_consumer_t";
inline constexpr char kNoPartitionArray[] = "topic partition array is NULL";
inline constexpr char kBadPartitionId[] = "Invalid topic partition Id";

// The checks of one call, in their order. The first that fails writes its text to standard error;
// all later steps do nothing then, and give null.
class Checks {
 public:
  bool ok() const { return err_ == 0; }

  bool That(bool holds, const char* text) {
    if (ok() && !holds) [[unlikely]] {
      PrintError("%s\n", text);
      err_ = EINVAL;
    }
    return ok();
  }
  bool Given(const void* pointer, const char* text) { return That(pointer, text); }

  // A forked child lacks the library's threads, and would wait for them for ever.
  void HasThreads() {
    if (ok() && IsForkedChild()) err_ = ENOTCONN;
  }

  template <class T>
  T* As(void* handle, int32_t magic, const char* text) {
    auto* object = static_cast<SkarelMagic*>(handle);
    if (!ok() || !That(object && object->getSkarelMagic() == magic, text)) return nullptr;
    return static_cast<T*>(object);
  }

  const SkarelTopicFeed* Feed(streams_topic_partition_t tp) {
    return As<SkarelTopicFeed>(tp, SKAREL_TOPIC_PARTITION_MAGIC,
                               "Invalid streams_topic_partition_t");
  }

  // One that is fixed, normalised.
  const SkarelTopicFeed* Partition(streams_topic_partition_t tp, const char* negativeId) {
    const SkarelTopicFeed* feed = Feed(tp);
    if (!feed || !That(feed->topicFeedID() >= 0, negativeId)) return nullptr;
    feed->Normalize();
    return feed;
  }

  std::vector<const SkarelTopicFeed*> Partitions(const streams_topic_partition_t* tps,
                                                 uint32_t count, const char* negativeId,
                                                 const int64_t* cursors = nullptr) {
    std::vector<const SkarelTopicFeed*> feeds;
    for (uint32_t i = 0; i < count && ok(); ++i) {
      const SkarelTopicFeed* feed = Partition(tps[i], negativeId);
      if (cursors) That(cursors[i] >= 0, "cursor value is negative");
      err_ = Run([&] { feeds.push_back(feed); });
    }
    return feeds;
  }

  // The call's result: that of the checks, else that of the work, 0 if it has none. What is asked
  // of tables may fail with a negated code.
  template <class Work>
  int32_t Run(Work work) const {
    return ok() ? PositiveCode(Guarded(std::move(work))) : err_;
  }

 private:
  int32_t err_ = 0;
};

}  // namespace kivo::fs::streams_api
