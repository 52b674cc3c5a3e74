/*
 * Checks the message header code and IovCursor in plain memory. Headers are put together from
 * words in host byte order, and Bytes turns them into what a peer would send. The reply test runs
 * DecodeCall, PlanReply and EncodeReply in a row on one call and compares the whole message, while
 * the others exercise one step each.
 */
#include "fs/rpc/rdma/rdma_msg.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <vector>

#include "fs/rpc/rdma/iov_cursor.h"

namespace kivo::fs {
namespace {

using Words = std::vector<uint32_t>;

Words operator+(Words a, const Words& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Segment i has handle 10 + i and lies at 2^32 + i.
Words Chunk(const Words& lengths) {
  // The leading 1 says that the chunk is present; the count of its segments follows.
  Words words = {1, uint32_t(lengths.size())};
  for (uint32_t i = 0; i < lengths.size(); i++) words = words + Words{10 + i, lengths[i], 1, i};
  return words;
}

// The odd version 7 shows that decoding accepts any and that replies return it. An entry of the
// read list may start with any word but 0, here 5; then come position 64, handle 9, length 900 and
// the two halves of the offset.
const Words kStart = {77, 7, 32, 0}, kNone = {0}, kRead = {5, 64, 9, 900, 1, 2};

std::vector<uint8_t> Bytes(const Words& words) {
  std::vector<uint8_t> bytes;
  for (uint32_t word : words)
    for (int shift : {24, 16, 8, 0}) bytes.push_back(word >> shift);
  return bytes;
}

TEST(OncHeader, EndsBehindItsListsAndNeverBehindItsBytes) {
  const std::pair<Words, size_t> cases[] = {
      {kNone + kNone + kNone, 28},
      {kRead + kNone + kNone + kNone, 52},
      {kNone + Chunk({1, 2, 3}) + kNone + kNone, 84},
      {kRead + kRead + kNone + kNone + Chunk({1}), 96},
      {kRead + kRead + kNone + Chunk({1, 2, 3}) + kNone + kNone, 132},
      {kNone + Chunk({}) + kNone + Chunk({}), 40},
  };
  CallHeader header;
  for (const auto& [lists, size] : cases) {
    // The two words at the end play the ONC message, which must not count towards the size. The
    // smallest header has four words and three ends of lists, thus 28 bytes.
    const std::vector<uint8_t> bytes = Bytes(kStart + lists + Words{1, 1});
    ASSERT_EQ(DecodeCall(bytes, &header), 0);
    EXPECT_EQ(header.size, size);
    for (uint32_t i = 0; i < header.read_chunk.count; i++) {
      EXPECT_EQ(header.read_chunk.position(i), 64u);
      EXPECT_EQ(header.read_chunk[i].length, 900u);
      EXPECT_EQ(header.read_chunk[i].offset, 0x100000002u);
    }
    // Every shorter part of the header must be refused, yet the transaction word has to be there
    // as soon as its four bytes are, since an error message needs it.
    for (size_t cut = 0; cut < size; cut++) {
      const std::vector<uint8_t> part(bytes.begin(), bytes.begin() + cut);
      EXPECT_EQ(DecodeCall(part, &header), EBADMSG) << size << " cut at " << cut;
      EXPECT_EQ(header.xid, cut < 4 ? 0u : 77u);
    }
  }
  // The first has a second write chunk. The others claim more segments than there are bytes;
  // 0x10000000 times 16 is 2^32, which 32 bits would turn into 0.
  for (const Words& lists : {kNone + Chunk({1}) + Chunk({1}) + kNone + kNone,
                             Words{0, 1, 0x10000000, 0, 0}, Words{0, 0, 1, 0xffffffff}})
    EXPECT_EQ(DecodeCall(Bytes(kStart + lists), &header), EBADMSG);
}

TEST(OncHeader, RepliesTakeTheWayThatTheCallOffers) {
  const Words three = Chunk({1000, 1000, 1000}) + kNone, empty = Chunk({});
  // An empty expected header stands for EMSGSIZE.
  const Words inlined = {RDMA_MSG, 0, 0, 0}, tooLarge = {};
  const Words twoWritten = Words{RDMA_MSG, 0} + Chunk({1000, 500}) + Words{0, 0};
  // The sizes sit at the limits: 28 + 100 + 3968 is exactly 4096, and one byte more fails. With
  // two segments written the header takes 68 bytes, so a head of 4029 is one too many. A write
  // chunk wins over a reply chunk if there is data, and is passed over if there is none.
  const struct {
    Words offered;
    size_t head, data;
    Words header;  // from the type on
    size_t inlineBytes;
  } cases[] = {
      {kNone + kNone, 100, 3968, inlined, 4068},
      {kNone + kNone, 100, 3969, tooLarge, 0},
      {empty + kNone + empty, 100, 8, inlined, 108},
      {three + kNone, 100, 0, inlined, 100},
      {three + kNone, 100, 1500, twoWritten, 100},
      {three + Chunk({50}), 100, 1500, twoWritten, 100},
      {three + kNone, 100, 3001, tooLarge, 0},
      {three + kNone, 4029, 1500, tooLarge, 0},
      {three + Chunk({200}), 100, 0, Words{RDMA_NOMSG, 0, 0} + Chunk({100}), 0},
      {kNone + Chunk({4096, 0, 4096, 9}), 100, 4900,
       Words{RDMA_NOMSG, 0, 0} + Chunk({4096, 0, 904}), 0},
      {kNone + Chunk({99}), 100, 0, tooLarge, 0},
  };
  std::vector<uint8_t> source(6000);
  // The pattern repeats only after 251 bytes, so bytes copied from a slightly wrong place show up.
  for (size_t i = 0; i < source.size(); i++) source[i] = i % 251;
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const std::vector<uint8_t> call = Bytes(kStart + kNone + c.offered);
    CallHeader header;
    ASSERT_EQ(DecodeCall(call, &header), 0);
    std::vector<uint8_t> out = source;  // the reply lies where its header is to go
    // The empty vector in the middle must make no difference.
    const iovec reply[] = {{out.data(), c.head}, {}, {out.data() + c.head, c.data}};
    ReplyPlan plan;
    ASSERT_EQ(PlanReply(header, reply, &plan), c.header.empty() ? EMSGSIZE : 0);
    if (c.header.empty()) continue;
    // The credits are those passed to EncodeReply, not the 32 of the call.
    std::vector<uint8_t> expected = Bytes(Words{77, 7, 128} + c.header);
    EXPECT_EQ(plan.headerSize, expected.size());
    expected.insert(expected.end(), source.begin(), source.begin() + c.inlineBytes);
    out.resize(EncodeReply(header, plan, 128, RdmaMessage(out.data(), kMaxRdmaMessage)));
    EXPECT_EQ(out, expected);
  }
}

TEST(OncHeader, AVersionErrorNamesTheVersions) {
  // Filled with nines to show that the first three words are left alone.
  rdma_msg message = {9, 9, 9, 9, {9, 9, 9}};
  xdr_rdma_encode_error(&message, RDMA_ERR_VERS);
  const uint32_t one = htonl(1), expected[] = {9, 9, 9, htonl(4), one, one, one};
  EXPECT_EQ(memcmp(&message, expected, sizeof expected), 0);
}

TEST(IovCursor, CutsAtTheEndsOfBuffersAndSkipsEmptyOnes) {
  char bytes[600];
  const iovec vectors[] = {{}, {bytes, 100}, {}, {bytes + 300, 300}, {}};
  IovCursor cursor(vectors);
  const struct {
    // Asking for 400 with 50 left in the buffer gives 50. Asking for 0 takes nothing, but already
    // points to the next buffer that is not empty.
    size_t most, start, length;
  } steps[] = {{50, 0, 50}, {400, 50, 50}, {0, 300, 0}, {150, 300, 150}, {400, 450, 150}};
  for (const auto& step : steps) {
    ASSERT_FALSE(cursor.done());
    const iovec piece = cursor.Take(step.most);
    EXPECT_EQ(piece.iov_base, bytes + step.start);
    EXPECT_EQ(piece.iov_len, step.length);
  }
  // The empty vector at the end does not count as something left.
  EXPECT_TRUE(cursor.done());
}

}  // namespace
}  // namespace kivo::fs
