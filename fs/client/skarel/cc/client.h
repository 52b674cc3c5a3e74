// What producers, consumers and administrators of streams have in common. docs/streams.md is the
// guide.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/skarel/cc/config.h"
#include "fs/client/skarel/cc/job_lanes.h"
#include "fs/client/skarel/cc/open_streams.h"
#include "fs/common/skarel/layout.h"

namespace kivo::fs {

class Arena;
class FilterMsg;
class JsonRecord;
class RpcBinding;
class SkarelTopicFeed;
enum CompareOpProto : int;

// A stream's settings.
struct StreamDefaults {
  int topicMetaFamilyId = 0;
  bool autoCreateTopics = false;
  int defaultFeedsPerTopic = 0;
  SkarelTimestampType timestampType = CreateTime;
  bool compact = false;
};

// What was read of one topic. ENOENT without a row, EIO for one that makes no sense. A deleted
// topic has a row, which says so.
struct TopicRow {
  int err = 0;
  SkarelTopicMetaEntry entry;
};

// The table whose changes a topic is to carry. All of it is borrowed.
struct ChangelogSource {
  std::span<const ColumnFamily> families = {};  // ascending by id
  const TableUpstreamDesc* upstream = nullptr;
  bool useExistingTopic = false;  // there must be one, and it is taken over if it names no table
  const CDCInfo* cdcInfo = nullptr;
};

// What ChangeTopic is to do with a row.
struct Verdict {
  static Verdict Write() { return {true, 0}; }
  static Verdict End(int err) { return {false, err}; }

  bool writes;
  int err;
};

// Any thread may call anything between OpenClient and CloseClient. All that asks a server waits for
// it, in the name of the client's user.
class SkarelClient : public SkarelMagic {
 public:
  // Null means the default settings, no user the process's own. One who is named is looked up in
  // each cluster.
  SkarelClient(const SkarelConfig* config, int32_t magic, SavedIdentity user = {});
  SkarelClient(const SkarelClient&) = delete;

  // ==== The client (client.cc)

  // Connects the process to the default cluster, and sees that the user is known there.
  [[nodiscard]] int OpenClient();
  // Lets go of the streams that it keeps, as the destructor does.
  void CloseClient() { openStreams_.Clear(); }

  const SkarelConfig& config() const { return config_; }
  const SavedIdentity& user() const { return user_; }
  virtual bool isChangelog() const { return false; }

  // Lets the calling thread act as the client's user in that cluster while `identity` lives.
  [[nodiscard]] int ActAsUser(KivClient& cluster, std::optional<ScopedIdentity>* identity) const;

  // ==== What all clients share, until the process ends

  // Connects the default cluster, once: later calls change nothing.
  [[nodiscard]] static int SetClientOptions(int rpcTimeoutMs, bool hardMount);
  // Null and empty before that.
  static KivClient* GetDefaultKivClient();
  static StringRef GetDefaultClusterPrefixInfo();  // "/kivo/" and its name
  // The client of the cluster that a path lies in. Null if there is none to be had.
  static KivClient* LookupOrAddCluster(StringRef path);

  // A path or a full topic name without the default cluster's prefix.
  static StringRef GetNormalizedStreamName(StringRef name);
  // Where the path within its cluster begins.
  static size_t GetIndexOfStreamPath(StringRef path);

  // ==== Streams (open_streams.cc)

  // StreamUse::Open and Done.
  [[nodiscard]] int OpenStream(StringRef path, bool canCache, StreamUse* stream) const {
    return stream->Open(*this, path, canCache);
  }
  static void CloseStream(StreamUse* stream, int err) { stream->Done(err); }
  // The stream of that table, if the client keeps it open; else null.
  StreamRef LookupFid(const Fid& fid) const { return openStreams_.Find(fid); }
  // Opens a stream and asks for its settings. Whatever the result, pass it to stream->Done.
  [[nodiscard]] int GetStreamInodeAndDefaults(StringRef path, bool canCache, StreamUse* stream,
                                              StreamDefaults* defaults) const;

  // ==== The server of a stream's first tablet, which leads its groups (meta_server.cc). What
  // asks it by the stream's path gives ENOENT when there is no such stream.

  [[nodiscard]] int GetMetaServerTablet(StringRef path, Fid* fid) const;
  [[nodiscard]] int FindMetaServerBinding(StringRef path, RpcBinding** binding) const;

  // That server for a job, as far as it is known: else whom to ask for it, or only the stream's
  // name. Neither asks anybody; the stream may be null.
  static JobPlace MetaServerPlace(StringRef path, const SkarelStreamInfo* stream,
                                  JobPlace::Purpose purpose = JobPlace::kAny);
  JobPlace MetaServerPlace(StringRef normalizedName) const {
    return MetaServerPlace(normalizedName, openStreams_.Find(normalizedName).get());
  }

  // These follow the tablet when it moves. `asked` gets the stream: soon another may have the name.
  [[nodiscard]] int SkarelSubscriptionRequest(StringRef path, SubscriptionRequest* req,
                                              SubscriptionResponse* resp, Fid* asked) const;
  [[nodiscard]] int SkarelSubscriptionAck(StringRef path, SubscriptionUpdateAck* req) const;
  // To the consumer's default stream. A failure becomes the reply's `joinstatus`.
  void SkarelJoinGroupRequest(JoinGroupRequest* req, JoinGroupResponse* resp) const;
  // An id for an idempotent producer, and how many of its rows may be unanswered.
  static Task<int> InitProducerID(Op& op, Inode& stream, uint32_t* id, uint32_t* windowSize);

  // ==== The rows of topics (topic_rows.cc)

  // Reads them in one go, and gives one for each name. The result is that of the read as a whole;
  // every row has that error then. `populateMaxSeqNum` asks for each partition's last offset, and a
  // failure of that is the row's; else each is one below the first that a partition has.
  [[nodiscard]] int LookupTopicMetaEntries(const StreamUse& stream,
                                           std::span<const StringRef> topics,
                                           bool populateMaxSeqNum,
                                           std::vector<TopicRow>* rows) const;
  // The same with a line in the log for a failure.
  [[nodiscard]] int GetTopicMetaEntries(const StreamUse& stream, std::span<const StringRef> topics,
                                        bool populateMaxSeqNum, std::vector<TopicRow>* rows) const;
  // The result is the row's.
  [[nodiscard]] int LookupTopicMetaEntry(const StreamUse& stream, StringRef topic,
                                         SkarelTopicMetaEntry* entry,
                                         bool populateMaxSeqNum = false) const;
  // Adds `lcprogress` to an entry that was read.
  [[nodiscard]] int LookupLcStats(const StreamUse& stream, StringRef topic,
                                  SkarelTopicMetaEntry* entry) const;

  // Between rows and entries, see fs/common/skarel/topic_document.h. The record borrows both
  // arguments. Reading gives the errors of a TopicRow.
  static JsonRecord* TopicMetaEntryToJsonRec(StringRef topicKey, const SkarelTopicMetaEntry& entry,
                                             Arena* arena);
  [[nodiscard]] static int JsonRecToTopicMeta(const StreamUse& stream, StringRef topic,
                                              JsonRecord* row, SkarelTopicMetaEntry* entry,
                                              bool populateMaxSeqNum);
  static bool JsonRecToLcStats(JsonRecord* row, LogCompactionProgress* progress);

  // Writes a row if the stored one still has the `updateseq` of `oldEntry`; for null, if there is
  // none. After an error of the transport it may have been written all the same.
  [[nodiscard]] int CheckAndPutTopicEntry(const StreamUse& stream, StringRef topic,
                                          int topicMetaFamilyId,
                                          const SkarelTopicMetaEntry* oldEntry,
                                          const SkarelTopicMetaEntry& newEntry,
                                          bool* putExecuted) const;

  // Reads a topic's row, lets `decide` change `next` or end the call, and writes that with the next
  // `updateseq`. Starts over after a lost race. Without a row `stored` is null and `next` empty;
  // else `next` starts as a copy. `result`, if any, gets the last `next`, written or not.
  using Decide =
      std::function<Verdict(const SkarelTopicMetaEntry* stored, SkarelTopicMetaEntry* next)>;
  [[nodiscard]] int ChangeTopic(const StreamUse& stream, StringRef topic, const Decide& decide,
                                SkarelTopicMetaEntry* result = nullptr) const;

  // Conditions for guarded puts (filters.cc).
  static void BuildFilterForDocExistence(FilterMsg* filter, bool ifExists);
  static void BuildFilterForLongValueMatch(FilterMsg* filter, CompareOpProto op, int familyId,
                                           StringRef fieldName, int64_t value);
  static void BuildFilterUnion(FilterMsg* either, const FilterMsg& first, const FilterMsg& second);

  // ==== Making topics (topic_create.cc)

  // Makes a topic, also one that was deleted. No partitions and NoTimestampType mean the stream's
  // defaults. `entry` may be null.
  //   EEXIST  there is one, which `entry` gets, and it is not that of the source's table
  //   EPERM   `isAutoCreate`, which the stream does not allow
  //   ENOENT  there is none to take over
  [[nodiscard]] int MatchOrCreateTopicInternal(StringRef path, StringRef topic, int numFeeds,
                                               SkarelTimestampType ttype, bool isAutoCreate,
                                               const ChangelogSource& source,
                                               SkarelTopicMetaEntry* entry) const;
  [[nodiscard]] int CreateTopicInternal(StringRef path, StringRef topic, int numFeeds,
                                        SkarelTimestampType ttype, bool isAutoCreate,
                                        SkarelTopicMetaEntry* entry) const {
    return MatchOrCreateTopicInternal(path, topic, numFeeds, ttype, isAutoCreate, {}, entry);
  }
  // Without defaults. 0 also when the topic has a row already, which stays as it is.
  [[nodiscard]] int CreateNewTopicWithStreamFid(const Fid& streamFid, StringRef topic, int numFeeds,
                                                SkarelTimestampType ttype,
                                                KivClient& cluster) const;
  // Adds families to a topic's tag, and renames them.
  [[nodiscard]] int MergeTopicEntryColumnFamily(StringRef topicFullName,
                                                std::span<const ColumnFamily> families) const;
  // But for the version.
  static bool CDCInfoEquals(const CDCInfo& a, const CDCInfo& b);

  // ==== Offsets (offsets.cc). Both ask again for what does not exist yet, and end with ETIME.

  // For each partition the first message of that time or later: its offset, and its time if there
  // is an array for that. -1 for both when there is none. Returns the first of `outErrors`.
  [[nodiscard]] int OffsetsForTimes(std::span<const SkarelTopicFeed* const> feeds, int timeoutMs,
                                    const int64_t* times, int64_t* outOffsets, int64_t* outTimes,
                                    int* outErrors);
  // The offset that each partition's next message will get.
  [[nodiscard]] int EndOffsetsSync(std::span<const SkarelTopicFeed* const> feeds,
                                   int64_t* outOffsets, int timeoutMs) const;

 protected:
  // For a partition that has no message as late as asked: its last offset, from a consumer that
  // reads it. The answer is then the one behind, and the time INT64_MAX.
  virtual std::optional<int64_t> LastSeqNumIfConsumed(const SkarelTopicFeed&) { return {}; }

  SkarelConfig config_;  // constant once the client is in use

 private:
  friend class StreamUse;
  struct FeedOffset;

  bool OffsetForTime(FeedOffset* asked);

  const SavedIdentity user_;
  mutable OpenStreams openStreams_;
};

// A name as log lines show it.
inline std::string PrintableName(StringRef name) { return PrintableKey(name); }

}  // namespace kivo::fs
