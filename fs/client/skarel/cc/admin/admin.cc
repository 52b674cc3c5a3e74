#include "fs/client/skarel/cc/admin/admin.h"

#include <algorithm>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// What an operation works on while its stream is open.
struct Subject {
  StreamUse stream;
  StreamDefaults defaults;
  StringRef topic;
};

bool SplitName(StringRef fullName, StringRef* path, StringRef* topic) {
  if (GetTopicAndStreamNameFromFullPath(fullName, path, topic)) return true;
  KTRACE(StreamsClient, Err, "Invalid topicFullName %s", PrintableName(fullName).c_str());
  return false;
}

template <class Work>
int OnStream(const SkarelClient& client, StringRef path, StringRef topic, Work work) {
  Subject subject{{}, {}, topic};
  const int err = client.GetStreamInodeAndDefaults(path, false, &subject.stream, &subject.defaults);
  if (err) {
    KTRACE(StreamsClient, Err, "GetStreamInode for stream %s failed with err %s (%d)",
           PrintableName(path).c_str(), STRERROR(err), err);
  }
  return subject.stream.Done(err ? err : work(subject));
}

template <class Work>
int OnTopic(const SkarelClient& client, StringRef fullName, Work work) {
  StringRef path, topic;
  return SplitName(fullName, &path, &topic) ? OnStream(client, path, topic, work) : EINVAL;
}

int LookupFailed(StringRef topic, int err) {
  KTRACE(StreamsClient, Err, "Lookup TopicMetaEntry for topic %s failed with err %s (%d)",
         PrintableName(topic).c_str(), STRERROR(err), err);
  return err;
}

int Lookup(const Subject& subject, SkarelTopicMetaEntry* entry) {
  const int err =
      subject.stream.client().LookupTopicMetaEntry(subject.stream, subject.topic, entry);
  return err ? LookupFailed(subject.topic, err) : 0;
}

// Lets change(topic's name, entry) decide about a topic that has a row.
template <class Change>
int ChangeExisting(const SkarelClient& client, StringRef fullName, Change change) {
  return OnTopic(client, fullName, [&](const Subject& subject) {
    bool found = false;
    const int err = client.ChangeTopic(
        subject.stream, subject.topic,
        [&](const SkarelTopicMetaEntry* stored, SkarelTopicMetaEntry* next) {
          found = stored;
          return found ? change(PrintableName(subject.topic), next) : Verdict::End(ENOENT);
        });
    return found ? err : LookupFailed(subject.topic, err);
  });
}

// The new ids follow the highest.
int Grow(const std::string& topic, int numFeeds, SkarelTopicMetaEntry* entry) {
  const int count = entry->feedids_size();
  if (numFeeds < count) {
    KTRACE(StreamsClient, Err, "Topic %s has %d partitions, cannot reduce to %d partitions",
           topic.c_str(), count, numFeeds);
    return EINVAL;
  }
  int last = count > 0 ? std::ranges::max(entry->feedids()) : -1;
  if (numFeeds > kSkarelMaxTopicPartitions || numFeeds - count > kSkarelMaxTopicPartitions - last) {
    KTRACE(StreamsClient, Err, "Topic %s cannot have more than %d partitions", topic.c_str(),
           kSkarelMaxTopicPartitions);
    return EINVAL;
  }
  while (entry->feedids_size() < numFeeds) entry->add_feedids(++last);
  return 0;
}

int Create(const SkarelClient& client, StringRef fullName, int numFeeds,
           SkarelTimestampType ttype) {
  StringRef path, topic;
  if (!SplitName(fullName, &path, &topic)) return EINVAL;
  return client.CreateTopicInternal(path, topic, numFeeds, ttype, false, nullptr);
}

}  // namespace

std::unique_ptr<SkarelAdmin> SkarelAdmin::GetAdmin(const SkarelConfig* config, SavedIdentity user) {
  std::unique_ptr<SkarelAdmin> admin(new SkarelAdmin(config, std::move(user)));
  if (admin->OpenClient() != 0) return nullptr;
  return admin;
}

int SkarelAdmin::CreateTopic(StringRef topicFullName, int numFeeds,
                             SkarelTimestampType ttype) const {
  if (numFeeds >= 1) return Create(*this, topicFullName, numFeeds, ttype);
  KTRACE(StreamsClient, Err, "numFeeds must be >= 1");
  return EINVAL;
}

int SkarelAdmin::CreateTopic(StringRef topicFullName, SkarelTimestampType ttype) const {
  return Create(*this, topicFullName, 0, ttype);
}

int SkarelAdmin::GetTopicMetaEntry(StringRef topicFullName, SkarelTopicMetaEntry* entry) const {
  return OnTopic(*this, topicFullName, [&](const Subject& subject) {
    const int err = Lookup(subject, entry);
    return err ? err : LookupLcStats(subject.stream, subject.topic, entry);
  });
}

int SkarelAdmin::EditTopic(StringRef topicFullName, int numFeeds, SkarelTimestampType ttype) const {
  if (!SkarelTimestampType_IsValid(ttype)) {
    KTRACE(StreamsClient, Err, "Invalid timestamp type %d", ttype);
    return EINVAL;
  }
  return ChangeExisting(
      *this, topicFullName, [&](const std::string& topic, SkarelTopicMetaEntry* entry) {
        if (entry->isdeleted()) {
          KTRACE(StreamsClient, Err, "Cannot edit topic %s since it is deleted", topic.c_str());
          return Verdict::End(ENOENT);
        }
        const bool newType = ttype != NoTimestampType && ttype != entry->timestamptype();
        if (newType) entry->set_timestamptype(ttype);
        if (numFeeds == 0) return Verdict::Write();
        if (numFeeds == entry->feedids_size() && !newType) return Verdict::End(0);
        const int err = Grow(topic, numFeeds, entry);
        return err ? Verdict::End(err) : Verdict::Write();
      });
}

int SkarelAdmin::DeleteTopic(StringRef topicFullName) const {
  return ChangeExisting(
      *this, topicFullName, [](const std::string& topic, SkarelTopicMetaEntry* entry) {
        if (entry->isdeleted()) {
          KTRACE(StreamsClient, Err, "Topic %s already marked for delete", topic.c_str());
          return Verdict::End(ENOENT);
        }
        entry->set_isdeleted(true);
        return Verdict::Write();
      });
}

int SkarelAdmin::CompactTopic(StringRef topicFullName) const {
  return OnTopic(*this, topicFullName, [](const Subject& subject) {
    const StreamUse& stream = subject.stream;
    const std::string topic = PrintableName(subject.topic);
    if (!subject.defaults.compact) {
      KTRACE(StreamsClient, Err, "Compaction for stream %s is not enabled. Topic %s ",
             PrintableName(stream->streamName()).c_str(), topic.c_str());
      return EINVAL;
    }
    SkarelTopicMetaEntry entry;
    if (const int err = Lookup(subject, &entry)) return err;
    if (entry.isdeleted()) {
      KTRACE(StreamsClient, Err, "Cannot compact topic %s since it is deleted", topic.c_str());
      return ENOENT;
    }
    const int err = stream->kivClient().AddLogCompactionEvent(stream->fid(), CompactionEnable,
                                                              &subject.topic, entry.topicuniq());
    if (err) KTRACE(StreamsClient, Err, "Cannot compact topic %s, error %d", topic.c_str(), err);
    return err;
  });
}

int SkarelAdmin::StatTopicFeed(StringRef topicFullName, int feedId, bool headOnly,
                               TopicFeedStatInfo* stat) const {
  return OnTopic(*this, topicFullName, [&](const Subject& subject) {
    using Keys = SkarelKeyFormat;
    const auto& [stream, defaults, topic] = subject;
    SkarelTopicMetaEntry entry;
    if (const int err = Lookup(subject, &entry)) return err;
    if (entry.isdeleted()) {
      KTRACE(StreamsClient, Err, "SkarelTopicFeedStat for topic %s, topic is deleted",
             PrintableName(topic).c_str());
      return ENOENT;
    }
    const int uniq = entry.topicuniq();
    int err = EINVAL;  // for an id that no key can hold
    if (feedId >= 0 && feedId <= kSkarelMaxTopicPartitions) {
      err = stream->kivClient().SkarelTopicFeedStat(
          stream->inode(),
          Keys::EncodeMsgKey(topic, feedId, uniq, headOnly ? Keys::kInfinity - 1 : 0, false),
          Keys::EncodeMsgKey(topic, feedId, uniq), stat);
    }
    if (err) {
      KTRACE(StreamsClient, Err,
             "SkarelTopicFeedStat for topic %s failed, err = %s (%d), partitionId = %d",
             PrintableName(topic).c_str(), STRERROR(err), err, feedId);
    } else {
      stat->set_feedid(feedId);
    }
    return err;
  });
}

int SkarelAdmin::StatFeedsOnTablet(StringRef streamName, const Fid& tablet,
                                   TopicFeedStatResponse* stats) const {
  if (!CheckStreamPathIsValid(streamName)) {
    KTRACE(StreamsClient, Err, "Invalid streamName %s", PrintableName(streamName).c_str());
    return EINVAL;
  }
  return OnStream(*this, streamName, {}, [&](const Subject& subject) {
    return subject.stream->kivClient().SkarelStatFeedsOnTablet(subject.stream->inode(), tablet,
                                                               stats);
  });
}

}  // namespace kivo::fs
