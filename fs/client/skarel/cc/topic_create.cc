// Making topics, and keeping those of a table's changes in step with it.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/client/skarel/cc/topic_rows.h"
#include "fs/common/errors.h"
#include "fs/common/skarel/family_merge.h"
#include "fs/common/skarel/topic_name.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {
namespace {

// Returns 0 or, with a trace, EINVAL. The limit itself is allowed, and so is zero: a caller that
// takes zero to mean a default has to put that in before.
int CheckNewTopic(StringRef topic, int numFeeds, SkarelTimestampType ttype) {
  if (numFeeds > kSkarelMaxTopicPartitions) {
    KTRACE(StreamsClient, Err, "Topic %s cannot have more than %d partitions",
           PrintableName(topic).c_str(), kSkarelMaxTopicPartitions);
  } else if (numFeeds < 0 || !SkarelTimestampType_IsValid(ttype)) {
    KTRACE(StreamsClient, Err, "Topic %s cannot have %d partitions and timestamp type %d",
           PrintableName(topic).c_str(), numFeeds, ttype);
  } else if (!CheckTopicNameIsValid(topic)) {
    KTRACE(StreamsClient, Err, "Invalid topicName %s", PrintableName(topic).c_str());
  } else {
    return 0;
  }
  return EINVAL;
}

// Partitions are numbered from zero, so three get the ids 0, 1 and 2. The update number 1 stands
// only for a row put directly; ChangeTopic() sets its own over it.
SkarelTopicMetaEntry NewTopic(uint32_t uniq, int numFeeds, SkarelTimestampType ttype,
                              const ChangelogSource& source = {}) {
  SkarelTopicMetaEntry entry;
  entry.set_topicuniq(uniq);
  entry.set_updateseq(1);
  entry.set_timestamptype(ttype);
  for (int id = 0; id < numFeeds; ++id) entry.add_feedids(id);
  if (source.upstream) *entry.mutable_tag()->mutable_upstreamdesc() = *source.upstream;
  for (const ColumnFamily& family : source.families) {
    *entry.mutable_tag()->add_srccolumnfamilymap() = family;
  }
  return entry;
}

// Whether that changes the entry; if not, it is not touched.
bool MergeInto(std::span<const ColumnFamily> families, SkarelTopicMetaEntry* entry) {
  SkarelTopicMetaEntryTag merged;
  if (!MergeColumnFamily(families, entry->tag(), &merged)) return false;
  // Swaps the families alone, so the rest of the entry's tag, such as the description of its
  // table, is kept.
  entry->mutable_tag()->mutable_srccolumnfamilymap()->Swap(merged.mutable_srccolumnfamilymap());
  return true;
}

// What becomes of a living topic that somebody wants to make.
Verdict Reuse(StringRef path, StringRef topic, const ChangelogSource& source,
              SkarelTopicMetaEntry* entry) {
  const std::string owner = entry->tag().upstreamdesc().tableuuid();
  // Without an upstream table nobody may take over a topic. One that has no owner yet goes only to
  // a caller that asked for an existing topic; one that has an owner goes only to that same table.
  // If the owner is "a", a caller with "b" gets EEXIST.
  const bool mayUse = source.upstream && (owner.empty() ? source.useExistingTopic
                                                        : owner == source.upstream->tableuuid());
  if (!mayUse) {
    KTRACE(StreamsClient, Info, "topic %s already exists in stream %s with tableuuid %s",
           PrintableName(topic).c_str(), PrintableName(path).c_str(), PrintableName(owner).c_str());
    return Verdict::End(EEXIST);
  }
  // The merge has to come first in this condition, as an unowned topic needs its families too.
  // Such a topic is written even when no family is new, because it still has to get its owner; an
  // owned one without news ends here with success and no write.
  if (!MergeInto(source.families, entry) && !owner.empty()) return Verdict::End(0);
  *entry->mutable_tag()->mutable_upstreamdesc() = *source.upstream;
  return Verdict::Write();
}

}  // namespace

// Leaves the reading, the guarded write and the retries to ChangeTopic(), and only decides what
// the row should become. On success and on EEXIST the caller's entry holds the topic's row; after
// other errors it is empty.
int SkarelClient::MatchOrCreateTopicInternal(StringRef path, StringRef topic, int numFeeds,
                                             SkarelTimestampType ttype, bool isAutoCreate,
                                             const ChangelogSource& source,
                                             SkarelTopicMetaEntry* entry) const {
  if (entry) entry->Clear();
  const std::string streamText = PrintableName(path), topicText = PrintableName(topic);
  StreamUse stream;
  StreamDefaults defaults;
  if (int err = GetStreamInodeAndDefaults(path, false, &stream, &defaults)) {
    KTRACE(StreamsClient, Err, "GetStreamInode for stream %s failed with err %d",
           streamText.c_str(), err);
    return stream.Done(err);
  }
  // Defaults go in before the check, so that they are checked as well. A stream whose default is 0
  // still gives a topic one partition.
  if (numFeeds == 0) numFeeds = std::max(defaults.defaultFeedsPerTopic, 1);
  if (ttype == NoTimestampType) ttype = defaults.timestampType;
  if (int err = CheckNewTopic(topic, numFeeds, ttype)) return err;

  bool writes = false;
  const auto decide = [&](const SkarelTopicMetaEntry* stored, SkarelTopicMetaEntry* next) {
    // ChangeTopic() calls this again after a lost race. Without the reset, a round that ends
    // without a write would be traced below as a creation.
    writes = false;
    if (!stored && source.useExistingTopic) {
      KTRACE(StreamsClient, Err,
             "topic %s not found in %s with tableuuid %s, but useExistingTopic is true",
             topicText.c_str(), streamText.c_str(),
             PrintableName(source.upstream ? StringRef(source.upstream->tableuuid()) : "").c_str());
      return Verdict::End(ENOENT);
    }
    // A deleted topic leaves its row behind, and `next` starts as a copy of it. The new topic
    // takes the next topicuniq, say 5 after 4. That number is part of the message keys, so what
    // was sent to the old topic is not taken for the new one's.
    if (!stored || stored->isdeleted()) {
      *next = NewTopic(next->topicuniq() + 1u, numFeeds, ttype, source);
    } else if (const Verdict verdict = Reuse(path, topic, source, next); !verdict.writes) {
      return verdict;
    }
    // Comes after Reuse(), so that an automatic creation which meets a living topic gets the
    // verdict on that topic, such as EEXIST, and not EPERM.
    if (isAutoCreate && !defaults.autoCreateTopics) {
      KTRACE(StreamsClient, Info, "Cannot create topic %s, Stream %s not configured for autoCreate",
             topicText.c_str(), streamText.c_str());
      return Verdict::End(EPERM);
    }
    next->set_isdeleted(false);
    // Reached only on the way to a write: a topic that Reuse() ends with success keeps the cdcinfo
    // it has.
    if (source.cdcInfo) *next->mutable_tag()->mutable_cdcinfo() = *source.cdcInfo;
    writes = true;
    return Verdict::Write();
  };
  SkarelTopicMetaEntry result;
  const int err = ChangeTopic(stream, topic, decide, &result);
  // An error without a write comes from a verdict or from the lookup, and is not reported as a
  // failed creation.
  if (writes && err != 0) {
    KTRACE(StreamsClient, Err, "Create topic %s, stream %s, partition %d failed with error %d",
           topicText.c_str(), streamText.c_str(), numFeeds, err);
  } else if (writes) {
    KTRACE(StreamsClient, Info, "Created topic %s, stream %s, partition %d", topicText.c_str(),
           streamText.c_str(), numFeeds);
  }
  // With EEXIST the result is the row as read, since ChangeTopic() copies it there before it asks
  // for a verdict.
  if (entry && (err == 0 || err == EEXIST)) *entry = std::move(result);
  return stream.Done(err);
}

// Has only the stream's fid and reads no stream defaults, so the partition count and timestamp
// type are used as given.
int SkarelClient::CreateNewTopicWithStreamFid(const Fid& streamFid, StringRef topic, int numFeeds,
                                              SkarelTimestampType ttype, KivClient& cluster) const {
  std::optional<ScopedIdentity> identity;
  if (int err = ActAsUser(cluster, &identity)) return err;
  InodeRef table;
  if (int err = cluster.OpenTableWithFid(streamFid, &table)) return err;
  GetTableSchemaResponse attributes;
  if (int err = cluster.GetTableAttr(streamFid, false, false, &attributes)) {
    KTRACE(StreamsClient, Err, "GetTableAttr() failed %d", err);
    return err;
  }
  int familyId;
  if (int err = table->GetFamilyId(skarelInternalDefaults().cftopicmeta(), &familyId)) return err;
  if (int err = CheckNewTopic(topic, numFeeds, ttype)) return err;
  FilterMsg noRow;
  // The put goes through only if the topic has no row at all; one marked as deleted stops it too.
  BuildFilterForDocExistence(&noRow, false);
  bool executed;
  const int err = PutTopicRow(*table, topic, NewTopic(1, numFeeds, ttype), noRow, false, &executed);
  if (executed) KTRACE(StreamsClient, Info, "checkAndPut executed successfully");
  return err;
}

// Adds families to a living topic. If they change nothing it succeeds without a write, so the
// row's update number stays; a missing or deleted topic gives ENOENT.
int SkarelClient::MergeTopicEntryColumnFamily(StringRef topicFullName,
                                              std::span<const ColumnFamily> families) const {
  if (families.empty()) {
    KTRACE(StreamsClient, Err, "input column family list is empty");
    return EINVAL;
  }
  StringRef path, topic;
  if (!GetTopicAndStreamNameFromFullPath(topicFullName, &path, &topic)) {
    KTRACE(StreamsClient, Err, "Invalid topicFullName %s", PrintableName(topicFullName).c_str());
    return EINVAL;
  }
  StreamUse stream;
  StreamDefaults defaults;
  if (int err = GetStreamInodeAndDefaults(path, true, &stream, &defaults)) {
    KTRACE(StreamsClient, Err, "GetStreamInode for stream %s failed with err %s (%d)",
           PrintableName(path).c_str(), STRERROR(err), err);
    return stream.Done(err);
  }
  // Tells a failed lookup or a missing row, traced below, from later failures: a deleted topic and
  // a failed put have their own traces.
  bool wasRead = false;
  const auto decide = [&](const SkarelTopicMetaEntry* stored, SkarelTopicMetaEntry* next) {
    wasRead = stored != nullptr;
    if (!stored) return Verdict::End(ENOENT);
    if (stored->isdeleted()) {
      KTRACE(StreamsClient, Err, "Cannot edit topic %s since it is deleted",
             PrintableName(topic).c_str());
      return Verdict::End(ENOENT);
    }
    return MergeInto(families, next) ? Verdict::Write() : Verdict::End(0);
  };
  const int err = ChangeTopic(stream, topic, decide);
  if (err != 0 && !wasRead) {
    KTRACE(StreamsClient, Err, "Lookup TopicMetaEntry for topic %s failed with err %s (%d)",
           PrintableName(topic).c_str(), STRERROR(err), err);
  }
  return stream.Done(err);
}

// Order counts, in the fields and in the qualifiers of each: a, b does not equal b, a. The
// comparisons take both ends, so lists of different length are unequal and not read past their
// end.
bool SkarelClient::CDCInfoEquals(const CDCInfo& a, const CDCInfo& b) {
  const auto same = [](const Qualifier& x, const Qualifier& y) {
    return x.family() == y.family() && std::equal(x.qualifiers().begin(), x.qualifiers().end(),
                                                  y.qualifiers().begin(), y.qualifiers().end());
  };
  return a.prevdatatype() == b.prevdatatype() && a.newdatatype() == b.newdatatype() &&
         std::equal(a.includefields().begin(), a.includefields().end(), b.includefields().begin(),
                    b.includefields().end(), same);
}

}  // namespace kivo::fs
