/*
 * Checks the short reader of RowIndex against protobuf, which serves as the measure for good and
 * broken replies alike. One valid reply is built, then cut at each length and spoilt in each bit.
 */
#include "fs/client/fileclient/cc/table/row_data.h"

#include <gtest/gtest.h>

#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

// Whatever the bytes, the index and the rest must be what protobuf makes of them.
void ExpectAsProtobuf(const std::string& bytes) {
  // Without spare room behind the bytes, a memory checker can notice a read past their end.
  const std::vector<uint8_t> exact(bytes.begin(), bytes.end());
  ScanResponse whole, rest;
  RowIndex expected, index;
  const std::optional<uint64_t> length = index.Parse(exact, &rest);
  // Both must agree on what is no reply at all.
  ASSERT_EQ(length.has_value(), whole.ParseFromString(bytes));
  if (!length) return;
  EXPECT_EQ(*length, expected.Assign(whole));
  EXPECT_EQ(index.numbers, expected.numbers);
  EXPECT_EQ(index.numRows, expected.numRows);
  EXPECT_EQ(index.lastKeyOffset, expected.lastKeyOffset);
  EXPECT_EQ(index.lastKeyLength, expected.lastKeyLength);
  whole.clear_rows();
  EXPECT_EQ(rest.SerializeAsString(), whole.SerializeAsString());
}

TEST(RowIndex, ReadsAReplyAsProtobufDoesAlsoWhenItIsCutOrSpoilt) {
  ScanResponse reply;
  reply.set_status(0);
  // The lengths of the families of each row.
  for (const auto& lengths : std::vector<std::vector<uint32_t>>{
           {1}, {127}, {128}, {70'000}, {(1 << 28) - 1}, {1 << 28}, {5, 6}, {}, {7}}) {
    ScanRow* row = reply.add_rows();
    // Keys of 50, 100, 150 and so on: from the third row their length takes two bytes.
    row->set_keylength(50 * reply.rows_size());
    // 127 and 128 lie on either side of a one-byte number. 2^28 is the first that the short reader
    // refuses, so protobuf reads from that row on.
    for (const uint32_t length : lengths) {
      FamilyValueIndex* family = row->add_values();
      family->set_id(row->values_size());
      family->set_length(length);
    }
  }
  reply.set_nextkey("next");
  const std::string bytes = reply.SerializeAsString();
  ExpectAsProtobuf(bytes);
  // Stops at the first failure, since the others would likely repeat it.
  for (size_t at = 0; at < bytes.size() && !HasFailure(); ++at) {
    SCOPED_TRACE(at);
    ExpectAsProtobuf(bytes.substr(0, at));
    for (int bit = 0; bit < 8; ++bit) {
      std::string spoilt = bytes;
      spoilt[at] ^= 1 << bit;
      ExpectAsProtobuf(spoilt);
    }
  }
}

}  // namespace
}  // namespace kivo::fs
