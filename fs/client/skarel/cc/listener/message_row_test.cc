/*
 * Checks the row decoder on rows that are encoded in memory, with no stream or server. A helper
 * row joins a key and an encoded document and sets the lengths as a scanner would hand them over;
 * the tests then decode it and look at the fields, or spoil one thing and expect EINVAL. Field
 * names in the documents are the short ones that the decoder looks up.
 */
#include "fs/client/skarel/cc/listener/message_row.h"

#include <gtest/gtest.h>

#include "testing/rows/document.h"

namespace kivo::fs {
namespace {

using namespace standin::rows;  // NOLINT

constexpr char kRowKey[] = "\3p005tt:00000001000000000000006404";

Field Bytes(const char* name, const char* bytes) { return Named(name, Text(bytes, kBinary)); }
Field Small(const char* name, int64_t number) { return Named(name, Number(kInt8, number)); }

// Points into itself: data into bytes, and fLengths at length. A copy would still point into the
// first object, so rows are built in place.
struct StoredMessages : ScannedRow {
  explicit StoredMessages(std::vector<Field> fields, const std::string& key = kRowKey) {
    Doc doc{.stamp = {1000, 0}, .root = Map(std::move(fields))};
    doc.root.updated = kParentTime;
    bytes = key + *EncodeDoc(doc, {.fullTimes = false});
    data = bytes.data();
    keyLength = key.size();
    // Both lengths leave out the key, while data starts with it.
    rowLength = length = bytes.size() - key.size();
    fLengths = &length;
    families = 1;
  }
  int Decode() { return DecodeMessageRow(nullptr, &arena, this); }

  std::string bytes;
  int length;
  Arena arena;
};

TEST(MessageRow, GivesEachMessageItsParts) {
  // The first message has just an empty value, the second has all parts, and its second header
  // lacks a value.
  const Field headers = Array({Map({Bytes("k", "a"), Bytes("v", "b")}), Map({Bytes("k", "c")})});
  const Field messages = Named(
      "m", Array({Map({Bytes("v", "")}), Map({Bytes("k", "key"), Bytes("v", "value"), Small("d", 5),
                                              Small("e", 2), Named("h", headers)})}));
  StoredMessages row({messages, Small("t", 2), Named("p", Text("me"))});
  ASSERT_EQ(row.Decode(), 0);
  EXPECT_EQ(std::tie(row.topic, row.feedId, row.seq, row.numMsgs, row.enclRowNumMsgs),
            std::tuple("t", 5, 100, 2, 64));
  // Absent parts must come out as null pointers, not as stale arena bytes.
  EXPECT_TRUE(row.producerJson && !row.keyBinaryValues[0].data && !row.headersArray[0].headers);
  EXPECT_EQ(std::tuple(row.keyBinaryValues[1].view(), row.valueBinaryValues[1].view(),
                       row.msgTimestamps[0], row.msgTimestamps[1], row.msgOffsetDeltas[1]),
            std::tuple("key", "value", 1000, 995, 2));
  ASSERT_EQ(row.headersArray[1].numHeaders, 2);
  EXPECT_EQ(row.headersArray[1].headers[0].hVal.view(), "b");
  EXPECT_FALSE(row.headersArray[1].headers[1].hVal.data);

  // Without "t" the type falls back to LogAppendTime, so the delta of 5 is ignored and the time
  // stays 1000 instead of 995.
  StoredMessages ofServersTime({messages});
  ASSERT_EQ(ofServersTime.Decode(), 0);
  EXPECT_EQ(ofServersTime.msgTimestamps[1], 1000);
}

TEST(MessageRow, RefusesAllElse) {
  const Field value = Bytes("v", "x");
  // In turn: not a map, no value, a value that is text, a key that is a number, an offset delta
  // that is binary, one that overflows (100 + 1 + INT64_MAX), and a header without a key.
  for (const Field& message :
       {Number(kInt8, 1), Map({}), Map({Named("v", Text("text"))}), Map({value, Small("k", 1)}),
        Map({value, Bytes("e", "1")}), Map({value, Named("e", Number(kInt64, INT64_MAX))}),
        Map({value, Named("h", Array({Map({value})}))})}) {
    // The bad message comes second, so that one good message has been read when the row is refused
    // and numMsgs must still be 0.
    StoredMessages row({Named("m", Array({Map({value}), message}))});
    EXPECT_EQ(row.Decode(), EINVAL);
    EXPECT_EQ(row.numMsgs, 0);
  }
  const Field none = Named("m", Array({}));
  EXPECT_EQ(StoredMessages({none}).Decode(), 0);
  EXPECT_EQ(StoredMessages({Small("m", 1)}).Decode(), EINVAL);
  // The same empty list passes under the usual key, so here the key is what gets refused.
  EXPECT_EQ(StoredMessages({none}, "\3p005tt:000000017fffffffffffffff").Decode(), EINVAL);
  // The plus turns each lambda into a plain function pointer, which gives the list one type.
  // Changing length also changes fLengths[0] but not rowLength: one more runs past the row, one
  // less cuts the document short.
  for (void (*spoil)(StoredMessages&) :
       {+[](StoredMessages& row) { row.families = 0; }, +[](StoredMessages& row) { ++row.length; },
        +[](StoredMessages& row) { --row.length; }, +[](StoredMessages& row) { row.err = EIO; }}) {
    StoredMessages row({none});
    spoil(row);
    EXPECT_EQ(row.Decode(), EINVAL);
  }
}

}  // namespace
}  // namespace kivo::fs
