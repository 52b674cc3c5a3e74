/*
 * Holds the independent codec to bytes worked out by hand, so that an error made alike in encoding
 * and decoding still shows. The frames come from SmallRequest and LargeRequest, are encoded,
 * compared in hex and read back through Decode. Further tests change single bytes and expect the
 * error of the check that should notice, and the last one does the same for the seal alone.
 */
#include "testing/frame.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

std::string Hex(std::string_view bytes) {
  std::string text;
  // As a signed char, a byte from 0x80 up would give a negative index.
  for (const unsigned char byte : bytes) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

// Takes a frame without bulk data, whose string ends with the body. A prefix that is refused
// returns before the size is compared, so wrong lengths give their error and no second failure.
int Decode(std::string_view bytes, Layout layout, const FrameKeys& keys, Frame* frame) {
  FramePrefix prefix;
  if (const int err = DecodePrefix(bytes.data(), layout, &prefix)) return err;
  EXPECT_EQ(bytes.size(), FramePrefix::Size(layout) + prefix.bodySize());
  return DecodeFrame(prefix, &bytes[FramePrefix::Size(layout)], keys, frame);
}

Frame SmallRequest() {
  Frame frame;
  frame.header.epoch = 5;
  frame.header.program = 3001;
  frame.header.procedure = 1;
  frame.header.sequence = 1;
  frame.header.callId = 7;
  frame.header.request = true;
  return frame;
}

// A header of 40 bytes, a message of 300 and 8192 bytes of data.
Frame LargeRequest() {
  Frame frame = SmallRequest();
  frame.header.rdmaAccessInfo = std::string(17, 'r');
  frame.message = std::string(300, 'm');
  frame.data = Payload(std::string(8192, 'd'));
  return frame;
}

TEST(Frame, PlainRequestMatchesItsWorkedBytes) {
  Frame frame = SmallRequest();
  frame.message = "\x08" + std::string(9, '\xff') + "\x01";
  const std::string bytes = EncodeFrame(frame, Layout::kPlain);
  // The total is 38 (0x26): 7 bytes of prefix behind the total, 20 of header, 11 of message. The
  // header's length stands high byte first (0014), the message's low byte first (0b0000). The
  // message's check byte is the xor of its bytes: 08 ^ ff ^ 01 = f6, as nine times ff leaves one.
  EXPECT_EQ(Hex(bytes),
            "0000002600140b0000e8f6"
            "080115050000001d0100b90b2001280730016000"
            "08ffffffffffffffffff01");
  Frame back;
  ASSERT_EQ(Decode(bytes, Layout::kPlain, {}, &back), 0);
  EXPECT_EQ(back.header.program, 3001);
  EXPECT_EQ(back.header.callId, 7u);
  EXPECT_TRUE(back.header.request);
  EXPECT_EQ(back.message, frame.message);

  // Bulk data counts in the total: 7 + 40 + 300 + 8192 = 8539, or 0x215b.
  EXPECT_EQ(Hex(EncodeFrame(LargeRequest(), Layout::kPlain).substr(0, 9)), "0000215b00282c0100");
}

TEST(Frame, SecureRequestCarriesItsTicketAndIsSealed) {
  Frame frame = LargeRequest();
  frame.key = RandomBytes(kKeySize);
  frame.ticket = std::string(200, 't');
  std::string bytes = EncodeFrame(frame, Layout::kSecure);
  // A seal adds 32 bytes, so the header has 72 (0x48) and the message 332 (0x14c). The total is 11
  // + 200 + 72 + 332 + 8192 = 8807, or 0x2267. Both check bytes are 0, and the ticket's first 't'
  // (0x74) follows.
  EXPECT_EQ(Hex(bytes.substr(0, 16)), "0000226701c8000000484c0100000074");
  // EncodeFrame leaves the bulk data out: 15 + 200 + 72 + 332.
  ASSERT_EQ(bytes.size(), 619u);

  const FrameKeys keys = [&](std::string_view ticket) {
    return ticket == frame.ticket ? frame.key : "";
  };
  Frame back;
  ASSERT_EQ(Decode(bytes, Layout::kSecure, keys, &back), 0);
  EXPECT_EQ(back.message, frame.message);
  EXPECT_EQ(back.key, frame.key);
  bytes.back() ^= 1;
  EXPECT_EQ(Decode(bytes, Layout::kSecure, keys, &back), EPROTO);

  frame.header.flags = kPlainMessage;
  frame.ticket.clear();
  bytes = EncodeFrame(frame, Layout::kSecure);
  // Only the header is sealed now, so the frame ends with the message as it was given.
  EXPECT_EQ(bytes.substr(bytes.size() - 300), frame.message);
  EXPECT_EQ(Decode(bytes, Layout::kSecure, [&](auto) { return frame.key; }, &back), 0);
}

TEST(Frame, HeaderKeepsEveryField) {
  Frame frame = SmallRequest();
  FrameHeader& header = frame.header;
  header.port = 5660;
  header.ipv4 = {0x7f000001, 0xffffffff};
  header.ipv6 = {std::string(16, '\1')};
  header.doNotTimeout = header.hasRdmaPayload = true;
  header.sessionKey = "session";
  header.nextSessionKey = "next";
  // Needs more than 32 bits, so a field cut to that width would come back as 0.
  header.myId = 1ull << 32;
  header.flags = 4;
  header.capabilities = 1;
  Frame back;
  ASSERT_EQ(Decode(EncodeFrame(frame, Layout::kPlain), Layout::kPlain, {}, &back), 0);
  EXPECT_EQ(back.header.port, 5660);
  EXPECT_EQ(back.header.ipv4, header.ipv4);
  EXPECT_EQ(back.header.ipv6, header.ipv6);
  EXPECT_TRUE(back.header.doNotTimeout && back.header.hasRdmaPayload);
  EXPECT_EQ(back.header.sessionKey + back.header.nextSessionKey, "sessionnext");
  EXPECT_EQ(back.header.myId, 1ull << 32);
  EXPECT_EQ(back.header.flags * 10 + back.header.capabilities, 41u);
}

TEST(Frame, WrongBytesAreRefused) {
  // This frame has no message, so its total is 7 + 20 = 27, and a 26 there is one byte short.
  const std::string good = EncodeFrame(SmallRequest(), Layout::kPlain);
  const struct {
    size_t offset;
    char value;
    int err;
  } cases[] = {
      {3, 11, EMSGSIZE},                        // shorter than any frame
      {3, 26, EMSGSIZE},                        // header and message do not fit
      {0, '\x90', EMSGSIZE}, {5, 9, EMSGSIZE},  // header too short
      {4, 3, EMSGSIZE},                         // too long
      {9, 0, EBADMSG},                          // check byte of the header
      {10, 1, EBADMSG},                         // and of the message
      {11, 0x10, EBADMSG},
  };
  Frame frame;
  for (const auto& test : cases) {
    std::string bytes = good;
    bytes[test.offset] = test.value;
    EXPECT_EQ(Decode(bytes, Layout::kPlain, {}, &frame), test.err) << test.offset;
  }
  Frame other = SmallRequest();
  other.header.version = 2;
  // The encoder writes check bytes that fit, so the refusal is of the version itself.
  EXPECT_EQ(Decode(EncodeFrame(other, Layout::kPlain), Layout::kPlain, {}, &frame), EPROTO);
}

TEST(Seal, MatchesItsWorkedBytes) {
  std::string key, iv, plain;
  for (int i = 0; i < 32; ++i) key += static_cast<char>(i);
  for (int i = 0xf0; i < 0x100; ++i) iv += static_cast<char>(i);
  const std::string sealed = Seal(key, "abc", iv);
  // Behind the first 16 bytes, as many as the iv has, stand the 3 of the text and 16 more.
  EXPECT_EQ(Hex(sealed.substr(16)), "d9037fb0ba3ff2a485864f02eee7f2959bf71b");
  EXPECT_TRUE(Unseal(key, sealed, &plain));
  EXPECT_EQ(plain, "abc");
  // One byte less than the 32 that a seal adds to an empty text.
  EXPECT_FALSE(Unseal(key, sealed.substr(0, 31), &plain));
}

}  // namespace
}  // namespace kivo::fs::standin
