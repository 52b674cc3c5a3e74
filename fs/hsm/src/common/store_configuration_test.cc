/*
 * Checks the store's files and the gcm_ functions against independent code and a file made
 * elsewhere. The helpers build the format by hand: Record makes a record, KeyOf derives a key, and
 * Sealed puts the sealed PIN and the sealed payload together, each behind its length. The fixture
 * gives each test a home directory of its own and two configurations with the same serial. The
 * tests cover reading, writing, failed writes, damaged input and buffer limits.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "include/kivo/kivo_hsm.h"
#include "testing/hsm/soft_token.h"
#include "testing/openssl.h"
#include "testing/seal.h"

namespace {

using namespace std::string_literals;
using std::string;
namespace standin = kivo::fs::standin;

constexpr char kSerial[] = "0123456789abcdef";
constexpr char kPin[] = "12345678";
constexpr char kFile[] = "conf/tokens/kvohsm-file.conf";
const string kBegin = "-----BEGIN ENCRYPTED FILE CONFIGURATION-----\n";
const string kEnd = "-----END ENCRYPTED FILE CONFIGURATION-----\n";

// Made by another program: enabled, and all else empty.
const string kBody =
    "280000000101010101010101010101010101010199CF29317D52448E8C3EDA1C390063906BB5FAE8\n"
    "4AAFF19E8800000002020202020202020202020202020202BFCDB771DA5F83AA2934147D99B8970A\n"
    "82038FB2386F1FFDE11AC3DEF964C6022F7C53451537D4E70349233DE8846CFB8293D81E648841C2\n"
    "C2B51FE8DCBA13EE2F38415EA4EB232904DC91A8CD10C3E67F75E358F166BFBDDEE5C852A3B3BA69\n"
    "15661E37D0AEB1DB70F7C2CE78F820339CE1FE5143A8E5E0\n";

string Le(uint32_t n) { return {reinterpret_cast<char*>(&n), 4}; }
string Record(uint32_t type, const string& bytes) { return Le(bytes.size()) + Le(type) + bytes; }

// Derives the key without getAESKeyFromPassword, so that a change of salt, rounds or hash there
// shows up as a failure. The salt is the 16 characters of the serial, without the terminator.
string KeyOf(const string& password) {
  OPENSSL(PKCS5_PBKDF2_HMAC);
  OPENSSL(EVP_sha512);
  unsigned char key[32];
  PKCS5_PBKDF2_HMAC_(password.data(), password.size(),
                     reinterpret_cast<const unsigned char*>(kSerial), 16, 10000, EVP_sha512_(),
                     sizeof key, key);
  return {key, key + sizeof key};
}

// Two layers: the password's key seals the PIN, and the PIN's key seals the payload. The password
// here is the one that applies when there is no kvohsm.password file. The 32 is what IV and tag
// add.
string Sealed(const string& payload) {
  const string pin = standin::Seal(KeyOf("Tm4#rv8Kq2+Zw7&b"), kPin);
  return Le(pin.size()) + pin + Le(payload.size() + 32) + standin::Seal(KeyOf(kPin), payload);
}

class Store : public testing::Test {
 protected:
  Store() {
    file_.setSerial(kSerial);
    kmip_.setSerial(kSerial);
  }

  // Declared first, so it is set up before the configurations and outlives them.
  kivo::testing::HsmHome home_;
  FileConfiguration file_;
  KMIPConfiguration kmip_;
};

TEST_F(Store, TheFileOfAnotherProgramIsReadWithItsSerialAndPasswordOnly) {
  EXPECT_EQ(file_.readConfigFile(), -1);
  home_.Write(kFile, kBegin + "\n" + kBody + kEnd + "not read");
  // With this file present the PIN's key comes from another password, so the same text no longer
  // opens.
  const string password = home_.Write("conf/tokens/kvohsm.password", "0123456789012345");
  EXPECT_EQ(file_.readConfigFile(), -1);
  unlink(password.c_str());
  // The serial is the salt of both keys, so a wrong one fails as a wrong password does.
  file_.setSerial("another");
  EXPECT_EQ(file_.readConfigFile(), -1);
  file_.setSerial(kSerial);
  ASSERT_EQ(file_.readConfigFile(), 0);
  EXPECT_TRUE(file_.isValid() && file_.getEnabled());
  EXPECT_EQ(file_.getUserPin(), kPin);
  // 4 + 40 + 4 + 136: the PIN's 8 bytes and the payload's 104 each grow by 32, and each has a
  // four-byte length in front.
  EXPECT_EQ(file_.getSerializedLength(), 184);
}

TEST_F(Store, WhatIsWrittenIsOpenedByOtherCode) {
  const string password = home_.Write("conf/tokens/kvohsm.password", "the site's #word");
  kmip_.setUserPin(kPin);
  kmip_.setEnabled(1);
  kmip_.setIp("a, b,");
  kmip_.setCaCert("ca", 2);
  kmip_.setClientCert("cert", 4);
  kmip_.setClientKey("key", 3);
  kmip_.setKMIPVersion(KMIP_1_4);
  kmip_.setCoreKekUUID("A");
  kmip_.setCoreKekChecksum("B", 1);
  kmip_.setCommonKekUUID("C");
  kmip_.setCommonKekChecksum("D", 1);
  kmip_.setEncryptedDIVAKey("E", 1);
  kmip_.setDivaKeyUUID("F");
  kmip_.setDivaKeyChecksum("G", 1);
  kmip_.setEncryptedDareKey("H", 1);
  kmip_.setDareKeyUUID("I");
  kmip_.setDareKeyChecksum("J", 1);
  // The order matters: 4103 comes before 4102 in the file. The port 5696 was not set above, so it
  // is the default.
  string records = Record(4097, "a, b,") + Record(4098, "5696") + Record(4099, "ca") +
                   Record(4100, "cert") + Record(4101, "key") + Record(4103, Le(4)) +
                   Record(4102, Le(1));
  // Types 4104 to 4113 carry the letters A to J, in the order of the setters above.
  for (int i = 0; i < 10; i++) records += Record(4104 + i, string(1, 'A' + i));

  // A password file that others may write makes the write fail; with 0600 it goes through.
  chmod(password.c_str(), 0666);
  EXPECT_EQ(kmip_.writeConfigFile(), -1);
  chmod(password.c_str(), 0600);
  KMIPConfiguration again;
  again.setSerial(kSerial);
  for (KMIPConfiguration* writer : {&kmip_, &again}) {  // the second writes what it has read
    ASSERT_EQ(writer->writeConfigFile(), 0);
    std::istringstream text(home_.Read("conf/tokens/kvohsm.conf"));
    string line, bytes, plain;
    getline(text, line);
    EXPECT_EQ(line, "-----BEGIN ENCRYPTED KMIP CONFIGURATION-----");
    while (getline(text, line) && line[0] != '-') {
      // Checked before the line is added: only the last line may hold fewer than 40 bytes, and the
      // digits are capitals.
      EXPECT_TRUE(bytes.size() % 40 == 0 && line.size() <= 80 &&
                  line.find_first_of("abcdef") == line.npos);
      for (size_t i = 0; i < line.size(); i += 2) bytes += stoi(line.substr(i, 2), nullptr, 16);
    }
    EXPECT_EQ(line, "-----END ENCRYPTED KMIP CONFIGURATION-----");
    // The PIN's length is at 0, its 40 sealed bytes at 4, the payload's length at 44 and the
    // payload at 48.
    EXPECT_EQ(bytes.substr(0, 4) + bytes.substr(44, 4), Le(40) + Le(bytes.size() - 48));
    EXPECT_TRUE(standin::Unseal(KeyOf("the site's #word"), bytes.substr(4, 40), &plain) &&
                plain == kPin);
    EXPECT_TRUE(standin::Unseal(KeyOf(kPin), bytes.substr(48), &plain));
    // The head is the whole plaintext's length, including its own 12 bytes, then the version and
    // the KMIP magic number.
    EXPECT_EQ(plain, Le(12 + records.size()) + Le(1) + Le(881797009) + records);
    ASSERT_EQ(again.readConfigFile(), 0);
  }
  // "a, b," splits into "a", "b" and an empty third entry, with the space before b removed.
  EXPECT_EQ(again.getNumIps(), 3);
  EXPECT_EQ(again.getIp(1), "b");
  char small[2];
  uint32_t room = sizeof small;
  EXPECT_EQ(again.getClientKey(small, &room), EINVAL);
  EXPECT_EQ(again.writeCaCertToFile((home_.path() / "ca").c_str()), 0);
  EXPECT_EQ(home_.Read("ca"), "ca");
  // Writing to /dev/full fails for lack of space, so this shows that write errors are reported.
  EXPECT_EQ(again.writeCaCertToFile("/dev/full"), EIO);
}

TEST_F(Store, AFailedWriteLeavesTheOldFile) {
  const string path = home_.Write(kFile, kBegin + kBody + kEnd);
  EXPECT_EQ(file_.writeConfigFile(), -1);  // no PIN
  ASSERT_EQ(file_.readConfigFile(), 0);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // The file needs 368 hex digits for its 184 bytes, so a limit of 200 breaks off the write
  // midway.
  const rlimit small{200, before.rlim_max};
  // Ignored, so that the write returns an error instead of the signal ending the test.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  const int result = file_.writeConfigFile();
  // Restored before the expectations, so that the limit does not touch what they write.
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(result, -1);
  EXPECT_EQ(home_.Read(kFile), kBegin + kBody + kEnd);
  // A temporary file left behind would give `test` an extra word and make it fail.
  EXPECT_TRUE(home_.Run("test $(ls conf/tokens) = kvohsm-file.conf"));

  // Without an administrator it is in place, and private.
  home_.Write("conf/daemon.conf", "");
  file_.setEnabled(0);
  // The result is -1 although the new file is in place; the next line reads the changed flag from
  // it.
  EXPECT_EQ(file_.writeConfigFile(), -1);
  EXPECT_TRUE(file_.readConfigFile() == 0 && !file_.getEnabled());
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
}

TEST_F(Store, DamagedFilesGiveErrorsAndChangeNothing) {
  const auto refused = [&](const string& text) {
    home_.Write(kFile, text);
    return file_.readConfigFile() == -1;
  };
  // Stops short of the cut that would take only the last newline, because all the digits would
  // still be there.
  for (size_t cut = 0; cut < kBody.size() - 1; cut++)
    EXPECT_TRUE(refused(kBegin + kBody.substr(0, cut))) << cut;
  // The first length is digits 0 to 7. The second is at 89 to 96, since a newline follows the
  // first 80 digits. These are tried one by one, the rest in steps of 13.
  for (size_t at = 0; at < kBody.size();
       at += at < 8 || (at > 85 && at < 97) ? 1 : 13) {  // all of both lengths
    string body = kBody;
    body[at] = body[at] == 'F' ? '0' : 'F';
    EXPECT_TRUE(refused(kBegin + body + kEnd)) << at;
  }
  EXPECT_TRUE(refused(kBody + kEnd));

  // The length in the head is 0 here, and the reader accepts that. Type 4103 is unknown to a
  // FileConfiguration and is skipped.
  const string head = Le(0) + Le(1) + Le(584494149),
               good = head + Record(4102, "\1") + Record(4103, "unknown");
  // In order: too short for a head, the KMIP magic number, version 2, seven bytes where a record
  // header needs eight, a record longer than its data, a length of -8 that wraps to zero when the
  // header's 8 is added, and a number of five bytes.
  for (const string& payload :
       {"short"s, Le(0) + Le(1) + Le(881797009), Le(0) + Le(2) + Le(584494149), good + "1234567",
        good + Le(2) + Le(4108) + "x", good + Le(-8) + Le(4108), good + Record(4102, "12345")}) {
    const string bytes = Sealed(payload) + string(20, 0);
    EXPECT_EQ(file_.parseFromArray(bytes.data(), bytes.size()), EIO);
  }
  // The failed attempts have left neither a PIN nor the enabled flag behind.
  EXPECT_FALSE(file_.isValid() || file_.getEnabled());
  const string bytes = Sealed(good + Record(4104, "id\0rest"s) + Record(4104, ""));
  // The data is 139 bytes long without the twenty zeros, so 99 ends inside the sealed payload.
  EXPECT_EQ(file_.parseFromArray(bytes.data(), 99), EINVAL);
  ASSERT_EQ(file_.parseFromArray(bytes.data(), bytes.size()), 0);
  EXPECT_TRUE(file_.getEnabled());
  // The zero byte ended the text, and the empty record that followed did not clear it.
  EXPECT_EQ(file_.getCoreKekUUID(), "id");
}

TEST_F(Store, EncryptionKeepsToItsBuffersAndLeavesNoForgedText) {
  const string key(32, 'k');
  char sealed[42], plain[10];
  // One byte less than the 42 that ten characters need, yet enough for the 32 of an empty text.
  uint32_t length = 41, room = 0;
  EXPECT_EQ(gcm_encrypt("0123456789", 10, key.data(), sealed, &length), EINVAL);
  ASSERT_EQ(gcm_encrypt("", 0, key.data(), sealed, &length), 0);
  EXPECT_EQ(length, 32u);
  EXPECT_EQ(gcm_decrypt(sealed, 32, key.data(), plain, &room), 0);
  // 20 bytes cannot hold IV and tag; the wrapped length must be refused even with the largest
  // possible room.
  EXPECT_EQ(gcm_decrypt(sealed, 20, key.data(), plain, &(room = UINT32_MAX)), EINVAL);
  ASSERT_EQ(gcm_encrypt("0123456789", 10, key.data(), sealed, &(length = 42)), 0);
  EXPECT_EQ(gcm_decrypt(sealed, 42, key.data(), plain, &(room = 9)), EINVAL);
  // Changes one bit in the last byte of the tag. The text itself decrypts correctly, so the zeros
  // below show that it was wiped.
  sealed[41] ^= 1;
  EXPECT_EQ(gcm_decrypt(sealed, 42, key.data(), plain, &(room = 10)), EIO);
  EXPECT_EQ(string(plain, 10), string(10, 0));
}

}  // namespace
