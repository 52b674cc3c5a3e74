// Makes streams, and makes, changes and asks about topics.
#pragma once

#include "fs/client/skarel/cc/client.h"

namespace kivo::fs {

class ApiCommonUserInfo;

// Any thread may call anything. A topic is named in full, "/apps/s1:orders"; a name that is not
// valid gives EINVAL, as does a path that is no stream.
class SkarelAdmin : public SkarelClient {
 public:
  // Null when the default cluster can't be reached, or does not know the user.
  static std::unique_ptr<SkarelAdmin> GetAdmin(const SkarelConfig* config, SavedIdentity user = {});

  // The stream gets its name only when it is complete; EEXIST if something has that. It is made by
  // `userInfo`, else by the client's user, who gets each permission that the descriptor leaves out.
  [[nodiscard]] int CreateStream(StringRef streamName, const SkarelStreamDescriptor* streamDesc,
                                 ApiCommonUserInfo* userInfo = nullptr) const;

  // NoTimestampType means the stream's default, and so does the second form for the partitions.
  // EEXIST for a topic that lives; one that was deleted starts anew, without its messages.
  [[nodiscard]] int CreateTopic(StringRef topicFullName, int numFeeds,
                                SkarelTimestampType ttype) const;
  [[nodiscard]] int CreateTopic(StringRef topicFullName, SkarelTimestampType ttype) const;

  // With the state of its compaction. A topic that was deleted has an entry, which says so.
  [[nodiscard]] int GetTopicMetaEntry(StringRef topicFullName, SkarelTopicMetaEntry* entry) const;

  // These four give ENOENT for a topic that is missing or deleted.

  // 0 and NoTimestampType leave each as it is. EINVAL for fewer partitions than it has.
  [[nodiscard]] int EditTopic(StringRef topicFullName, int numFeeds,
                              SkarelTimestampType ttype) const;
  [[nodiscard]] int DeleteTopic(StringRef topicFullName) const;
  // Asks for it, and does not wait. EINVAL unless the stream allows it.
  [[nodiscard]] int CompactTopic(StringRef topicFullName) const;
  // `headOnly` asks just the last tablet for the last offset.
  [[nodiscard]] int StatTopicFeed(StringRef topicFullName, int feedId, bool headOnly,
                                  TopicFeedStatInfo* stat) const;

  [[nodiscard]] int StatFeedsOnTablet(StringRef streamName, const Fid& tablet,
                                      TopicFeedStatResponse* stats) const;

 private:
  SkarelAdmin(const SkarelConfig* config, SavedIdentity user)
      : SkarelClient(config, SKAREL_INVALID_MAGIC, std::move(user)) {}
};

}  // namespace kivo::fs
