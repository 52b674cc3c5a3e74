/*
 * Pins down the stored form of a stream's table: exact key texts, the split of full topic paths, a
 * topic's document and the merge of column families. Keys are compared byte for byte with
 * literals, many built on kPrefix and kMessage, and decoders are given whole, cut and malformed
 * ones. The document cases write the entry of TaggedTopic, spoil one field of the finished row and
 * state, as a change to the entry, what reading must lose. The merge cases start from the same tag
 * and turn each result into a short text.
 */
#include <gtest/gtest.h>

#include "fs/common/rowfmt/document.h"
#include "fs/common/skarel/family_merge.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/skarel/topic_document.h"
#include "fs/common/skarel/topic_name.h"

namespace kivo::fs {
namespace {

using Keys = SkarelKeyFormat;
using namespace std::string_literals;

// Partition 5, topic "orders" and uniq 6699, which is 0x1a2b: 21 bytes in all.
const std::string kPrefix = "\3p005torders:00001a2b";
// Offset 100 is 0x64, padded to sixteen digits, which makes 37 bytes.
const std::string kMessage = kPrefix + "0000000000000064";

TEST(StreamKeys, AreTheStoredOnes) {
  FidMsg fid;
  // With the top bit set, the id must appear as the signed number -2147483648 and still come back
  // unchanged.
  fid.set_cid(1u << 31);
  fid.set_cinum(32);
  fid.set_uniq(131074);
  std::string start, end;
  Keys::EncodeIndexRowKeyBoundaries(10, "t", -1, &start, &end);
  // Message keys take the partition before the uniq, the cursor key takes it after. Going on by
  // -36 from offset 100 gives 64, hence the final 40, and drops the old key's count "04". Literals
  // with zero bytes need the s suffix, as a plain one would end at the first zero.
  const std::pair<std::string, std::string> cases[] = {
      {Keys::EncodeMsgKey("orders", 5, 6699, 100, false), kMessage},
      {Keys::EncodeMsgKey("orders", 5, 6699, true), kPrefix + "7fffffffffffffff\0\0"s},
      {Keys::GetInfinityKeyFromSeqPrefix(kPrefix), kPrefix + "7fffffffffffffff"},
      {Keys::GetNextMsgKey(kMessage + "04", -36), kPrefix + "0000000000000040"},
      {Keys::EncodeTopicMetaKey("a.*", true), "\3T(a.*)"},
      {Keys::EncodeTopicLcKey("t", 1), "\3Ltt:00000001"},
      {Keys::EncodeTopicAssignKey("t", 1, "g"), "\3att:00000001Gg"},
      {Keys::EncodeListenerCommitOffsetKey("orders", 0x1a2b, 5, "g"), "\3ctorders:00001a2bp005Gg"},
      {Keys::EncodeIndexRowKey(5, "orders", 6699, "k", 255, true), kPrefix + "k:00000000000000ff1"},
      {start + end, "\3p00att:ffffffff\3p00att:00000000"},
      {Keys::EncodeEventMsgKey(fid), "-2147483648.32.131074"},
      {Keys::DecodeEventMsgKey("-2147483648.32.131074").SerializeAsString(),
       fid.SerializeAsString()},
      {Keys::EncodeTopicKeyFromTopicNameAndUniq("t1", 0x1a2b), "t1:1a2b"},
  };
  for (const auto& [made, expected] : cases) EXPECT_EQ(made, expected);

  // Two characters hold seven bits of the count, low group first, and an eighth bit that tells
  // whether more follow. Each character is '0' plus four bits, low half first: 300 is the bytes ac
  // 02, so '<' (12) and ':' (10), then "20".
  for (const auto& [count, text] :
       {std::pair(1, "10"), {64, "04"}, {127, "?7"}, {128, "0810"}, {300, "<:20"}}) {
    // Enough for 28 bits at seven per pair. The returned length bounds the string, so no
    // terminator is needed.
    char out[8];
    EXPECT_EQ(std::string(out, Keys::EncodeMsgCount(count, out)), text);
    EXPECT_EQ(Keys::DecodeMsgCount(kMessage + text), count);
  }
  // The two zero bytes are room kept for a count, not a count themselves.
  EXPECT_EQ(Keys::DecodeMsgCount(kMessage + "\0\0"s), 0);
}

TEST(StreamKeys, DecodeWhatIsWholeAndNothingElse) {
  StringRef topic, prefix, uniqText, group, recordKey;
  int feed, uniq;
  int64_t seq;
  bool isTombstone;
  ASSERT_EQ(Keys::DecodeMsgKey(kMessage, &topic, &feed, &uniq, &prefix, &seq),
            SKAREL_MSG_KEY_SEQNUM);
  EXPECT_EQ(std::tie(topic, feed, uniq, prefix, seq), std::tuple("orders", 5, 6699, kPrefix, 100));
  // Topic and group contain the very characters that separate fields, so a search for the last 'G'
  // or ':' would split this key in the wrong place.
  ASSERT_TRUE(Keys::DecodeTopicAssignKey("\3atG:00000001GG:", &topic, &uniqText, &group));
  EXPECT_EQ(std::tie(topic, uniqText, group), std::tuple("G", "00000001", "G:"));
  // The record key has a colon of its own; only the one ahead of the sixteen digits and the flag
  // ends it.
  const std::string index = kPrefix + "a:b:00000000000000ff1";
  ASSERT_TRUE(Keys::DecodeIndexMsgKeyAndOffset(index, "orders", &recordKey, &seq, &isTombstone));
  EXPECT_EQ(std::tie(recordKey, seq, isTombstone), std::tuple("a:b", 255, true));

  // Passes null for all outputs, so these calls also check that the decoder needs none of them.
  const auto typeOf = [](StringRef key) { return Keys::DecodeMsgKey(key, {}, {}, {}, {}, {}); };
  EXPECT_EQ(typeOf(kPrefix + "7fffffffffffffff"), SKAREL_MSG_KEY_INFINITY);
  EXPECT_EQ(typeOf(kPrefix + "000000000000006A"), SKAREL_MSG_KEY_INVALID);
  // An empty topic name makes the key invalid, though all its digits are in order.
  EXPECT_EQ(typeOf("\3p005t:00001a2b0000000000000064"), SKAREL_MSG_KEY_INVALID);
  // Tries each proper beginning of a message key. Only the prefix decoder may accept some, from 21
  // bytes on, where the uniq is complete.
  for (size_t size = 0; size < kMessage.size(); ++size) {
    const StringRef cut = StringRef(kMessage).substr(0, size);
    EXPECT_EQ(typeOf(cut), SKAREL_MSG_KEY_INVALID);
    EXPECT_EQ(Keys::DecodeMsgCount(cut), 0);
    EXPECT_EQ(Keys::DecodeKeyIndexPrefixNoAlloc(cut, &prefix), size >= kPrefix.size());
    EXPECT_FALSE(Keys::DecodeIndexMsgKeyAndOffset(cut, "orders", {}, {}, {}));
  }
}

TEST(TopicNames, AreSplitAtTheFirstColonBehindTheLastSlash) {
  StringRef stream, topic;
  ASSERT_TRUE(GetTopicAndStreamNameFromFullPath("/a:b/c:...", &stream, &topic));
  EXPECT_EQ(std::tie(stream, topic), std::tuple("/a:b/c", "..."));
  EXPECT_TRUE(CheckFullPathIsValid("/s:" + std::string(255, 'x')));
  EXPECT_FALSE(CheckFullPathIsValid("/s:" + std::string(256, 'x')));
  // "/s:.." is refused although three dots pass above. "/s:t*" fails here because the caller gives
  // no isRegex, and passes below where it does.
  for (const char* bad :
       {"", "/", "s:t", "/s", "/:t", "/a/:t", "/s:", "/s:..", "/s:t:u", "/s:t*", "/s:t/u"}) {
    EXPECT_FALSE(CheckFullPathIsValid(bad)) << bad;
  }
  bool isRegex;
  EXPECT_TRUE(CheckFullPathIsValid("/s:t*", &isRegex) && isRegex);
  EXPECT_TRUE(CheckFullPathIsValid("/s:t", &isRegex) && !isRegex);
}

// A null path leaves the field unset, while "" sets it to an empty text; the merge and the
// document tell the two apart.
ColumnFamily Family(int id, const char* name, const char* path = nullptr) {
  ColumnFamily family;
  family.set_id(id);
  family.set_name(name);
  if (path) family.set_jsonpath(path);
  return family;
}

// Chosen for the edges: the lowest and highest partition id, a zero and a non-text byte in the
// uuid, the largest idx, and an included field with and one without qualifiers. Both families have
// a path, since one without would come back with an empty path set.
SkarelTopicMetaEntry TaggedTopic() {
  SkarelTopicMetaEntry entry;
  entry.set_topicuniq(3);
  entry.set_updateseq(9);
  entry.set_isdeleted(false);
  entry.set_timestamptype(LogAppendTime);
  for (const int id : {0, 4095}) entry.add_feedids(id);
  SkarelTopicMetaEntryTag& tag = *entry.mutable_tag();
  tag.mutable_upstreamdesc()->set_tableuuid("\0\xff"s);
  tag.mutable_upstreamdesc()->set_multiversion(true);
  tag.mutable_upstreamdesc()->set_idx(UINT32_MAX);
  *tag.add_srccolumnfamilymap() = Family(1, "default", "");
  *tag.add_srccolumnfamilymap() = Family(2, "f", "a.b");
  CDCInfo& info = *tag.mutable_cdcinfo();
  info.set_version(1);
  info.set_prevdatatype(CDT_NONE);
  info.set_newdatatype(CDT_ROW);
  info.add_includefields()->set_family(1);
  info.add_includefields()->set_family(2);
  info.mutable_includefields(1)->add_qualifiers("q");
  return entry;
}

TEST(TopicDocument, ReadsBackAndLosesOnlyWhatIsMalformed) {
  using Entry = SkarelTopicMetaEntry;
  const struct {
    const char* field;  // gets the value, or is deleted
    std::optional<int64_t> value;
    // An empty lambda means that the row is read in full, whereas no function at all means that
    // reading fails.
    std::function<void(Entry&)> loss;  // none: the row is refused
  } cases[] = {
      {"other", 1, [](Entry&) {}},
      {"ttype", 4, [](Entry& e) { e.clear_timestamptype(); }},
      {"feedIds", 1, [](Entry& e) { e.clear_feedids(); }},
      {"feedIds[1]", 4096, nullptr},
      {"feedIds[0].x", 0, nullptr},
      {"tag.columnFamilyIds",
       {},
       [](Entry& e) {  // and its changes can't be decoded
         e.mutable_tag()->clear_srccolumnfamilymap();
         e.mutable_tag()->clear_cdcinfo();
       }},
      {"tag.columnFamilyNames", {}, [](Entry& e) { e.clear_tag(); }},
      {"tag.columnFamilyNames[0]", 1, [](Entry& e) { e.clear_tag(); }},
      {"tag.upstreamDesc", 1, [](Entry& e) { e.clear_tag(); }},
      {"tag.cdcInfo.version", {}, [](Entry& e) { e.clear_tag(); }},
      {"tag.cdcInfo.newDataType", 5, [](Entry& e) { e.clear_tag(); }},
      {"tag.cdcInfo.includeFields[0]", 1, [](Entry& e) { e.clear_tag(); }},
  };
  // Declared outside the loop because the rows borrow its texts.
  const Entry written = TaggedTopic();
  for (const auto& [field, value, loss] : cases) {
    Arena arena;
    Document* row = Document::Alloc(&arena);
    WriteTopicMeta(written, row);
    Document* topic = row->getValue("topicMeta")->Container();
    ASSERT_EQ(value ? topic->setInt64(field, *value) : topic->deleteField(field), 0) << field;
    Entry read, expected = written;
    ASSERT_EQ(ReadTopicMeta(row, &read), loss != nullptr) << field;
    // A refused row leaves the output untouched, and `read` was empty before.
    loss ? loss(expected) : expected.Clear();
    EXPECT_EQ(read.SerializeAsString(), expected.SerializeAsString()) << field;
  }
}

TEST(TopicDocument, HasNoMorePartitionsThanThereAreIds) {
  for (const int count : {4096, 4097}) {
    Arena arena;
    Document* row = Document::Alloc(&arena);
    SkarelTopicMetaEntry entry;
    // The modulo keeps each id in range, so the 4097th is a second 0 and only the number of ids
    // can make the row fail.
    for (int i = 0; i < count; ++i) entry.add_feedids(i % 4096);
    WriteTopicMeta(entry, row);
    EXPECT_EQ(ReadTopicMeta(row, &entry), count == 4096);
  }
}

TEST(FamilyMerge, GivesTheUnionAndTellsOfNewIdsAndNames) {
  SkarelTopicMetaEntryTag stored = TaggedTopic().tag(), merged;
  *stored.add_srccolumnfamilymap() = Family(5, "g");
  const auto merge = [&](const std::vector<ColumnFamily>& list) {
    // `merged` is reused without clearing: "h" from one call is "g" again in the next, so the
    // merge must replace its output.
    std::string text = MergeColumnFamily(list, stored, &merged) ? "new" : "old";
    for (const ColumnFamily& family : merged.srccolumnfamilymap()) {
      text += ' ' + family.name() + (family.has_jsonpath() ? '=' + family.jsonpath() : "");
    }
    return text;
  };
  EXPECT_EQ(merge({}), "old default= f=a.b g");
  // A listed family replaces the stored path, even by an empty one, and a changed path alone does
  // not count as new.
  EXPECT_EQ(merge({Family(2, "f"), Family(5, "g", "p")}), "old default= f= g=p");
  EXPECT_EQ(merge({Family(5, "h")}), "new default= f=a.b h");
  // Id 3 lands between the stored 2 and 5, as the result is ordered by id.
  EXPECT_EQ(merge({Family(3, "x"), Family(7, "y")}), "new default= f=a.b x g y");
  EXPECT_FALSE(merged.has_cdcinfo());
}

}  // namespace
}  // namespace kivo::fs
