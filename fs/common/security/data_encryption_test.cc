/*
 * Checks the limits and error codes of DataEncryption, the spacing of IVs within and across
 * threads and processes, and the key-file entries with and without a site key. Each test starts
 * with a fresh random key and shares the fixture's buffers, so an encryption overwrites the sealed
 * bytes of the one before.
 */
#include "fs/common/security/data_encryption.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

#include "fs/proto/security.pb.h"
#include "testing/temp_home.h"

namespace kivo::fs {
namespace {

class DataEncryptionTest : public ::testing::Test {
 protected:
  DataEncryptionTest() { EXPECT_EQ(DataEncryption::GenerateRandomKey(&key_), 0); }

  int Encrypt(int length, int capacity) {
    return DataEncryption::Encrypt(key_, plain_.data(), length, sealed_.data(), capacity, &length_);
  }

  // The IV of a new message of that length, as a number modulo 2^64.
  uint64_t NextIv(int length) {
    EXPECT_EQ(Encrypt(length, sealed_.size()), 0);
    uint64_t low;
    // The message starts with its 16-byte IV, highest byte first; bytes 8 to 15 are the low half,
    // where the increments show.
    memcpy(&low, sealed_.data() + 8, sizeof low);
    return be64toh(low);
  }

  Key key_;
  std::string plain_ = std::string(70000, 'p');
  std::string sealed_ = std::string(70100, 0);
  int length_ = -1;
};

TEST_F(DataEncryptionTest, ChecksItsArguments) {
  EXPECT_EQ(Encrypt(100, 131), ENOSPC);
  EXPECT_EQ(Encrypt(100, 132), 0);
  EXPECT_EQ(length_, 132);
  EXPECT_EQ(Encrypt(0, 0), 0);
  EXPECT_EQ(length_, 0);
  EXPECT_EQ(Encrypt(-1, 100), E2BIG);
  // The plain buffer is far shorter than the length claimed, so this relies on the refusal coming
  // before any byte is read.
  EXPECT_EQ(Encrypt((256 << 20) + 1, INT_MAX), E2BIG);
  const char* plain = plain_.data();
  char* out = sealed_.data();
  // One byte above the limit for encryptAll: the sealed size would be INT_MAX + 1.
  EXPECT_EQ(DataEncryption::Encrypt(key_, plain, INT_MAX - 31, out, INT_MAX, nullptr, true), E2BIG);
  EXPECT_EQ(DataEncryption::Encrypt(key_, nullptr, 10, out, 100, nullptr), EINVAL);
  EXPECT_EQ(DataEncryption::Encrypt(key_, plain, 10, nullptr, 100, nullptr), EINVAL);
  key_.mutable_key()->pop_back();
  EXPECT_EQ(Encrypt(100, 200), EINVAL);
  EXPECT_EQ(DataEncryption::Decrypt(key_, out, 132, out, 100, nullptr), EINVAL);
}

TEST_F(DataEncryptionTest, BuffersAndListsGiveTheSame) {
  iovec in[] = {{plain_.data(), 10}, {plain_.data(), 0}, {plain_.data(), 20}};
  // The three inputs hold 10 + 0 + 20 bytes and the sealed form adds 32, so 62 is the least that
  // fits.
  iovec out{sealed_.data(), 61};
  std::span room(&out, 1);
  EXPECT_EQ(DataEncryption::Encrypt(key_, in, room, &length_), ENOSPC);
  out.iov_len = 62;
  EXPECT_EQ(DataEncryption::Encrypt(key_, in, room, &length_), 0);
  EXPECT_EQ(length_, 62);
  std::string back(30, 0);
  EXPECT_EQ(DataEncryption::Decrypt(key_, sealed_.data(), 62, back.data(), 30, &length_), 0);
  EXPECT_EQ(length_, 30);
  EXPECT_EQ(back, plain_.substr(0, 30));
  // A null buffer is refused even with a length of 0.
  in[1].iov_base = nullptr;
  EXPECT_EQ(DataEncryption::Encrypt(key_, in, room, &length_), EINVAL);
}

// A message moves its thread's IV on by a power of 256 above its length.
TEST_F(DataEncryptionTest, NoTwoMessagesShareAnIv) {
  uint64_t first = NextIv(100);
  uint64_t second = NextIv(300);
  // The step depends on the message already sent, not on the new one: 100 fits one byte, so the
  // next IV is 256 higher; after 300 it is 65536 higher.
  EXPECT_EQ(second, first + 256);
  uint64_t third = NextIv(70000);
  EXPECT_EQ(third, second + 65536);
  EXPECT_EQ(Encrypt(0, 0), 0);
  uint64_t fourth = NextIv(1);
  // 70000 takes three bytes, hence 2^24. The empty message in between used no IV, or the distance
  // would be larger.
  EXPECT_EQ(fourth, third + (1 << 24));

  uint64_t ofThread = 0;
  std::thread([&] { ofThread = NextIv(1); }).join();
  // The unsigned difference of two random starts is spread over 2^64 values, so it falls to 2^30
  // or below about once in 2^34 runs.
  EXPECT_GT(ofThread - fourth, 1u << 30);

  int child[2];
  ASSERT_EQ(pipe(child), 0);
  if (fork() == 0) {
    uint64_t iv = NextIv(1);
    // _exit ends the child without running the remaining tests or exit handlers a second time; the
    // IV goes back through the pipe because the parent cannot see the child's variables.
    _exit(write(child[1], &iv, sizeof iv) == sizeof iv ? 0 : 1);
  }
  uint64_t ofChild = 0;
  ASSERT_EQ(read(child[0], &ofChild, sizeof ofChild), ssize_t{sizeof ofChild});
  wait(nullptr);
  // Had the child gone on with the inherited IV, the difference would be just 256.
  EXPECT_GT(ofChild - fourth, 1u << 30);
}

TEST_F(DataEncryptionTest, KeyFileEntries) {
  for (int length : {0, 1, 100, 101}) {
    int encoded = DataEncryption::GetEncodedLengthForKeyFileData(length);
    // Adds the 32 bytes of IV and tag, then rounds up to groups of three: 100 gives 134 / 3 = 44
    // groups, or 176 characters. A length of 101 leaves an incomplete group and so covers padding.
    EXPECT_EQ(encoded, length == 0 ? 0 : (length + 34) / 3 * 4);
    std::string text(encoded, 0), back(length, 0);
    EXPECT_EQ(DataEncryption::EncodeDataForWritingToKeyFile(plain_.data(), length, text.data(),
                                                            encoded, &length_),
              0);
    EXPECT_EQ(length_, encoded);
    EXPECT_EQ(DataEncryption::GetDecodedLengthForKeyFileData(text.data(), encoded), length);
    EXPECT_EQ(
        DataEncryption::DecodeDataFromKeyFile(text.data(), encoded, back.data(), length, &length_),
        0);
    EXPECT_EQ(length_, length);
    EXPECT_EQ(back, plain_.substr(0, length));
    if (length == 0) continue;

    EXPECT_EQ(DataEncryption::EncodeDataForWritingToKeyFile(plain_.data(), length, text.data(),
                                                            encoded - 1, &length_),
              ENOSPC);
    auto decode = [&](std::string entry) {
      std::string room(200, 0);
      return DataEncryption::DecodeDataFromKeyFile(entry.data(), entry.size(), room.data(), 200,
                                                   &length_);
    };
    std::string changed = text;
    // Both letters are valid Base64, so decoding succeeds and the altered IV makes the decryption
    // fail.
    changed[5] = changed[5] == 'A' ? 'B' : 'A';
    EXPECT_EQ(decode(changed), EIO);
    // The code depends on the length: for one byte of data, 30 sealed bytes remain, too few for
    // any message, while longer entries fail at the tag.
    EXPECT_NE(decode(text.substr(0, encoded - 4)), 0);
    EXPECT_EQ(decode("*" + text.substr(1)), EIO);
  }
}

TEST_F(DataEncryptionTest, KeyFileKeyOfTheSite) {
  testing::TempHome home;
  auto encode = [&] {
    std::string text(100, 0);
    int err = DataEncryption::EncodeDataForWritingToKeyFile("abc", 3, text.data(), 100, &length_);
    text.resize(err == 0 ? length_ : 0);
    return text;
  };
  auto decode = [&](const std::string& text) {
    char data[10];
    return DataEncryption::DecodeDataFromKeyFile(text.data(), text.size(), data, 10, &length_);
  };
  // There is no site key yet, so this entry is sealed under the default key.
  const std::string old = encode();
  const std::string file = home.Write("conf/keyfile.key", std::string(32, 's'));
  const std::string current = encode();
  EXPECT_EQ(decode(old), 0);
  EXPECT_EQ(decode(current), 0);
  chmod(file.c_str(), 0666);
  EXPECT_EQ(encode(), "") << "a key that anybody may change";
  chmod(file.c_str(), 0640);
  home.Write("conf/keyfile.key", std::string(31, 's'));
  // A site key of the wrong size stops encoding; it does not fall back to the default key.
  EXPECT_EQ(encode(), "");
  EXPECT_EQ(decode(old), 0);
  // With the site key unusable only the default one is tried, which opens the old entry but not
  // this one.
  EXPECT_EQ(decode(current), EIO);
}

TEST_F(DataEncryptionTest, RandomAndHash) {
  EXPECT_EQ(key_.key().size(), 32u);
  EXPECT_NE(DataEncryption::GenerateRandomNumber(), DataEncryption::GenerateRandomNumber());
  std::string digest(32, 0);
  EXPECT_EQ(DataEncryption::GetHash(7, "abc", 3, digest.data(), 31), ENOSPC);
  // The refusal left the output untouched.
  EXPECT_EQ(digest, std::string(32, 0));
  EXPECT_EQ(DataEncryption::GetHash(7, "abc", 3, digest.data(), 32), 0);
  EXPECT_EQ(digest.substr(0, 4), "\xba\x78\x16\xbf");
}

}  // namespace
}  // namespace kivo::fs
