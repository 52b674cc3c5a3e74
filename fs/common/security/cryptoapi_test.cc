/*
 * Checks GCM, Base64 and SHA-256, and the cipher functions of lp_ciphers.h, against fixed bytes,
 * by round trips and against one another. The helpers turn hex into bytes and back and make
 * predictable input. Several tests share kKey and kIv, so their expected strings hold only for the
 * present values of both. Seal gives the flat result with which the tests on cut lists and on work
 * in place compare theirs. Refusals are told apart by their code, EINVAL or EIO.
 */
#include "fs/common/security/cryptoapi.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <numeric>
#include <random>

#include "fs/common/security/lp_ciphers.h"

namespace kivo::fs {
namespace {

using Bytes = std::vector<uint8_t>;

// Takes two digits for each byte and drops an odd one at the end. Digits that are not hex make
// stoi throw.
Bytes FromHex(std::string_view hex) {
  Bytes bytes(hex.size() / 2);
  for (size_t i = 0; i < bytes.size(); i++) {
    bytes[i] = std::stoi(std::string(hex.substr(2 * i, 2)), nullptr, 16);
  }
  return bytes;
}

// Gives lower-case digits, so expected strings must be lower-case too.
std::string ToHex(std::span<const uint8_t> bytes) {
  std::string hex;
  for (uint8_t byte : bytes) {
    char digits[3];
    snprintf(digits, sizeof digits, "%02x", byte);
    hex += digits;
  }
  return hex;
}

// `size` bytes that count up from `first`.
Bytes Counting(size_t size, uint8_t first = 0) {
  // The values wrap after 255, so longer results repeat every 256 bytes.
  Bytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

std::span<const uint8_t> Text(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The bytes 00 to 1f. The spans below only point into these vectors, so the vectors must be
// defined before them and keep their sizes of 32 and 16.
const Bytes kKeyBytes = Counting(32);
const Bytes kIvBytes = Counting(16, 0xf0);
const CryptoKey kKey(kKeyBytes);
const CryptoIv kIv(kIvBytes);

// Uses EXPECT, since ASSERT works only in functions that return nothing.
Bytes Seal(std::span<const uint8_t> plain) {
  Bytes sealed(getGCMEncryptedBufLen(plain.size()));
  size_t length = 0;
  EXPECT_EQ(gcmEncrypt(plain, kKey, kIv, sealed, &length), 0);
  EXPECT_EQ(length, sealed.size());
  return sealed;
}

// Cuts the bytes into buffers at random, some of them empty.
std::vector<iovec> CutAtRandom(Bytes* bytes, std::minstd_rand* random) {
  std::vector<iovec> iovs;
  for (size_t at = 0; at < bytes->size();) {
    // About one buffer in three may have up to 699 bytes, the others up to 19. A length of 0 adds
    // an empty buffer and leaves `at` in place. Its base is still not null, so the list stays
    // valid.
    size_t most = (*random)() % 3 == 0 ? 700 : 20;
    size_t length = std::min((*random)() % most, bytes->size() - at);
    iovs.push_back({bytes->data() + at, length});
    at += length;
  }
  return iovs;
}

// 35 bytes: the IV f0 to ff, then d9037f for the three letters, then 16 bytes of tag.
TEST(Gcm, SealedBufferIsIvCipherTextTag) {
  EXPECT_EQ(ToHex(Seal(Text("abc"))),
            "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeffd9037fb0ba3ff2a485864f02eee7f2959bf71b");
}

TEST(Gcm, EveryWayOfCuttingGivesTheSameBytes) {
  // A fixed seed makes a failure repeatable. Still, the compiler chooses which argument of a call
  // is cut first, so the cuts may differ between compilers.
  std::minstd_rand random(7);
  Bytes plain = Counting(3000);
  const Bytes sealed = Seal(plain);
  for (int round = 0; round < 200; round++) {
    Bytes out(sealed.size());
    size_t length = 0;
    ASSERT_EQ(
        gcmEncrypt(CutAtRandom(&plain, &random), kKey, kIv, CutAtRandom(&out, &random), &length),
        0);
    ASSERT_EQ(length, sealed.size());
    ASSERT_EQ(out, sealed);
    Bytes opened(plain.size());
    ASSERT_EQ(gcmDecrypt(CutAtRandom(&out, &random), kKey, CutAtRandom(&opened, &random), &length),
              0);
    ASSERT_EQ(length, plain.size());
    ASSERT_EQ(opened, plain);
  }
}

TEST(Gcm, WorksInPlace) {
  const Bytes plain = Counting(1000);
  Bytes buffer(getGCMEncryptedBufLen(plain.size()));
  // Bytes 16 to 1015 of a buffer of 1032, the very place where the cipher text goes.
  std::span text = std::span(buffer).subspan(kCryptoIvSize, plain.size());
  std::copy(plain.begin(), plain.end(), text.begin());
  size_t length;
  ASSERT_EQ(gcmEncrypt(text, kKey, kIv, buffer, &length), 0);
  EXPECT_EQ(buffer, Seal(plain));
  ASSERT_EQ(gcmDecrypt(buffer, kKey, text, &length), 0);
  EXPECT_TRUE(std::equal(plain.begin(), plain.end(), text.begin()));
}

TEST(Gcm, RefusesDamagedAndShortInput) {
  Bytes sealed = Seal(Counting(40)), plain(100);
  size_t length;
  for (uint8_t& byte : sealed) {
    // One flipped bit in the IV, the cipher text or the tag must be enough for EIO. The second
    // flip restores the byte, so each round tests a single damage, and the message shows its
    // index.
    byte ^= 4;
    EXPECT_EQ(gcmDecrypt(sealed, kKey, plain, &length), EIO) << &byte - sealed.data();
    byte ^= 4;
  }
  const Bytes otherKey(32);
  EXPECT_EQ(gcmDecrypt(sealed, CryptoKey(otherKey), plain, &length), EIO);
  // The call before left another key in this thread's context, so this one also shows that a
  // change of key is noticed.
  EXPECT_EQ(gcmDecrypt(sealed, kKey, plain, &length), 0) << "a failure harms no later message";
  // Starts at 1 because an empty input is no error: it opens to nothing.
  for (size_t size = 1; size < 32; size++) {
    EXPECT_EQ(gcmDecrypt(std::span(sealed).first(size), kKey, plain, &length), EINVAL) << size;
  }
  // One byte short each time: 39 for a text of 40, then 71 for its sealed form of 72.
  EXPECT_EQ(gcmDecrypt(sealed, kKey, std::span(plain).first(39), &length), EINVAL);
  EXPECT_EQ(gcmEncrypt(Counting(40), kKey, kIv, std::span(sealed).first(71), &length), EINVAL);
  // The second buffer is refused for its null base although its length is 0.
  iovec noBase[] = {{plain.data(), 10}, {nullptr, 0}};
  iovec out{sealed.data(), sealed.size()};
  EXPECT_EQ(gcmEncrypt(noBase, kKey, kIv, std::span(&out, 1), &length), EINVAL);
}

TEST(Gcm, NothingStaysNothing) {
  // Starts at 1 so that the 0 expected below must have been written by the call.
  size_t length = 1;
  EXPECT_EQ(gcmEncrypt(Bytes(), kKey, kIv, std::span<uint8_t>(), &length), 0);
  EXPECT_EQ(length, 0u);
  length = 1;
  EXPECT_EQ(gcmDecrypt(Bytes(), kKey, std::span<uint8_t>(), &length), 0);
  EXPECT_EQ(length, 0u);
}

TEST(Base64, EncodesAndDecodes) {
  // Lengths 0 to 6 meet each kind of ending, with no, one or two padding characters, at least
  // twice.
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"", ""},
      {"f", "Zg=="},
      {"fo", "Zm8="},
      {"foo", "Zm9v"},
      {"foob", "Zm9vYg=="},
      {"fooba", "Zm9vYmE="},
      {"foobar", "Zm9vYmFy"},
  };
  for (auto [plain, encoded] : kCases) {
    // No byte more than needed: a write past the end is for the address sanitizer to see.
    std::vector<char> text(encoded.size());
    size_t length = 99;
    EXPECT_EQ(encodeBase64(Text(plain), text, &length), 0);
    EXPECT_EQ(std::string_view(text.data(), length), encoded);
    EXPECT_EQ(getDecodedLength(encoded), plain.size());
    Bytes decoded(plain.size());
    EXPECT_EQ(decodeBase64(encoded, decoded, &length), 0);
    EXPECT_EQ(length, plain.size());
    EXPECT_TRUE(std::ranges::equal(decoded, Text(plain)));
  }
}

TEST(Base64, RefusesBadTextAndLittleRoom) {
  std::vector<char> text(3);
  Bytes out(2);
  size_t length;
  // "foo" needs 4 characters and finds 3; next, "Zm9v" needs 3 bytes and finds 2.
  EXPECT_EQ(encodeBase64(Text("foo"), text, &length), EINVAL);
  EXPECT_EQ(decodeBase64(std::string_view("Zm9v"), out, &length), EINVAL);
  // Passes the first check, as 6 / 4 * 3 - 1 = 2 bytes, but the decoder stops at the hyphen with 3
  // bytes. So this reaches the second check of the room.
  EXPECT_EQ(decodeBase64(std::string_view("Zm9v-="), out, &length), EINVAL);
  // With ample room the size checks pass, and each EIO below comes from the decoder: a foreign
  // character, a group cut short or text after the padding.
  out.resize(20);
  for (std::string_view bad : {"Zm9*", "Zm9", "Zg==Zg==", "Z"}) {
    EXPECT_EQ(decodeBase64(bad, out, &length), EIO) << bad;
  }
  EXPECT_EQ(decodeBase64(std::string_view("Zm9v\nYg==\n"), out, &length), 0);
  EXPECT_EQ(length, 4u);
}

TEST(Sha256, PublishedDigests) {
  // The second message has 56 bytes. With SHA-256's padding of at least 9 more it no longer fits
  // one block of 64, so two blocks are hashed.
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"", "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
      {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
       "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
  };
  for (auto [message, expected] : kCases) {
    std::array<uint8_t, kSha256Size> digest;
    EXPECT_EQ(sha256(Text(message), digest), 0);
    EXPECT_EQ(ToHex(digest), expected);
  }
}

// The counter of this IV wraps within the message, in its last 32 bits only.
TEST(LpCiphers, LengthPreservingIsTheCipherTextOfGcm) {
  const Bytes iv = FromHex("ad745faf76a6c66ccda4711fec5bed2c"), plain(48);
  Bytes cipher(48), back(48);
  size_t length;
  ASSERT_EQ(LPEncrypt(plain, kKey, CryptoIv(iv), cipher, &length), 0);
  EXPECT_EQ(ToHex(cipher),
            "392772f829fbd02aa2e5339f6a7ccb5a3fb98aef12a6d183c8d0f3fed29d23dc"
            "5a9ed19465e386f56078bc645d265e74");
  ASSERT_EQ(LPDecrypt(cipher, kKey, CryptoIv(iv), back, &length), 0);
  EXPECT_EQ(back, plain);
  // One byte too little room for the 48 bytes of text.
  EXPECT_EQ(LPDecrypt(cipher, kKey, CryptoIv(iv), std::span(back).first(47), &length), EINVAL);
}

TEST(LpCiphers, CounterMode) {
  const Bytes key = FromHex("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4");
  const Bytes plain = FromHex("6bc1bee22e409f96e93d7e117393172a");
  Bytes cipher(16), back(16);
  size_t length;
  // The single block is encrypted with kIv as its counter, so the expected bytes depend on f0 to
  // ff staying as they are.
  ASSERT_EQ(FPEncrypt(plain, CryptoKey(key), kIv, cipher, &length), 0);
  EXPECT_EQ(ToHex(cipher), "601ec313775789a5b7a7f504bbf3d228");
  ASSERT_EQ(FPDecrypt(cipher, CryptoKey(key), kIv, back, &length), 0);
  EXPECT_EQ(back, plain);
}

TEST(LpCiphers, Xts) {
  const Bytes dataKey = FromHex("2718281828459045235360287471352662497757247093699959574966967627");
  const Bytes tweakKey =
      FromHex("3141592653589793238462643383279502884197169399375105820974944592");
  const Bytes tweak = FromHex("ff000000000000000000000000000000");
  const CryptoKey keyT(dataKey), keyC(tweakKey);
  const CryptoIv iv(tweak);
  Bytes cipher(32);
  size_t length;
  // keyC, made from tweakKey, goes before keyT. Both have the same type, so the compiler would not
  // notice a swap, but the fixed bytes below do.
  ASSERT_EQ(XTSEncrypt(Counting(32), keyC, keyT, iv, cipher, &length), 0);
  EXPECT_EQ(ToHex(cipher), "1c3b3a102f770386e4836c99e370cf9bea00803f5e482357a4ae12d414a3e63b");
  // One whole block, two sizes with a partial block at the end, and 256 blocks. The output is as
  // long as the input each time.
  for (size_t size : {16, 17, 31, 4096}) {
    const Bytes plain = Counting(size);
    Bytes sealed(size), back(size);
    ASSERT_EQ(XTSEncrypt(plain, keyC, keyT, iv, sealed, &length), 0);
    ASSERT_EQ(XTSDecrypt(sealed, keyC, keyT, iv, back, &length), 0);
    EXPECT_EQ(back, plain);
  }
  // Less than one block of 16 bytes is refused, here with EIO and not EINVAL.
  EXPECT_EQ(XTSEncrypt(Counting(15), keyC, keyT, iv, cipher, &length), EIO);
}

// The steps on single blocks rebuild the first block of GCM's key stream.
TEST(LpCiphers, BlockSteps) {
  // An IV of 16 bytes is hashed into GCM's first counter: `counter` starts at zero and takes in
  // the IV, then a block with the IV's length of 128 bits in its last byte. inc32 steps to the
  // counter of the first text block.
  CryptoBlock h, counter{}, stream, iv, ivBits{};
  ASSERT_EQ(AESEncrypt({}, kKey, &h), 0);
  std::ranges::copy(kIv, iv.begin());
  ivBits[15] = 128;
  ghash(h, iv, &counter);
  ghash(h, ivBits, &counter);
  inc32(&counter);
  ASSERT_EQ(AESEncrypt(counter, kKey, &stream), 0);
  Bytes expected(16);
  size_t length;
  // Zeros as plain text leave the bare key stream as cipher text.
  ASSERT_EQ(LPEncrypt(Bytes(16), kKey, kIv, expected, &length), 0);
  EXPECT_EQ(ToHex(stream), ToHex(expected));

  // Only the last four bytes wrap to zero; no carry reaches the twelve before them.
  counter.fill(0xff);
  inc32(&counter);
  EXPECT_EQ(ToHex(counter), "ffffffffffffffffffffffff00000000");
}

TEST(LpCiphers, KeyExpansion) {
  const struct {
    std::string_view key;
    int rounds;
    uint32_t lastWord;
  } kCases[] = {
      {"2b7e151628aed2a6abf7158809cf4f3c", 10, 0xb6630ca6},
      {"8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b", 12, 0x01002202},
      {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4", 14, 0x706c631e},
  };
  for (const auto& test : kCases) {
    // Room for the longest key: 14 rounds and the start take 15 round keys of 4 words.
    uint32_t rk[60];
    // Each hex digit stands for 4 bits, so 32, 48 and 64 digits give 128, 192 and 256. The last
    // word checked is number 43, 51 or 59.
    EXPECT_EQ(rijndaelKeySetupEnc(rk, FromHex(test.key).data(), test.key.size() * 4), test.rounds);
    EXPECT_EQ(rk[4 * test.rounds + 3], test.lastWord);
  }
  // A size of 100 bits must be refused before either null pointer is used.
  EXPECT_EQ(rijndaelKeySetupEnc(nullptr, nullptr, 100), -1);
}

}  // namespace
}  // namespace kivo::fs
