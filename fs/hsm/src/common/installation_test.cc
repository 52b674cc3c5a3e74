// The files beside the store: settings, log, old keys; and the texts that they hold.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <syslog.h>

#include <regex>

#include "include/kivo/kivo_hsm.h"
#include "testing/hsm/soft_token.h"
#include "testing/seal.h"

namespace {

using kivo::testing::HsmHome;
using std::string;

TEST(HsmSettings, StoringChangesOnlyTheLinesThatDiffer) {
  HsmHome home;
  // Lines that must come through byte for byte: comment, empty line, no equals sign, stray
  // separators, an unknown name with a carriage return, a number with a unit, and a very long
  // value.
  const string kept =
      "# comment\n\nno value\n=objectstore.backend == file = db # why\nunknown = 1\r\n"
      "token.kmip.read.timeout = 12s\nlog.level = " +
      string(2000, 'x') + "\n";
  // The last line has no line break, and is the one to be changed.
  const string path =
      home.Write("conf/kivohsm.conf", kept + "objectstore.usealtbackend=FALSE # off");
  chmod(path.c_str(), 0640);
  // Root can give the file to another user, which shows whether storing keeps the owner. Anyone
  // else can merely name themselves, and the chown changes nothing.
  const uid_t owner = geteuid() == 0 ? 1234 : geteuid();
  ASSERT_EQ(chown(path.c_str(), owner, -1), 0);
  Configuration* settings = Configuration::i();
  // Read from "=objectstore.backend == file = db # why": equals signs before the name and doubled
  // ones are skipped, and the value ends at the next.
  EXPECT_EQ(getBackendStoreType(), "file");
  EXPECT_EQ(settings->getInt("token.kmip.read.timeout", 0), 12);
  EXPECT_FALSE(settings->getBool("objectstore.usealtbackend", true));
  // The file has this name, but a setting that the library doesn't know isn't taken in, so the
  // default comes back.
  EXPECT_EQ(settings->getString("unknown", "none"), "none");
  EXPECT_NE(home.Read("logs/kivohsm.log").find("Bad format on line 3, skip"), string::npos);

  settings->setBool("objectstore.usealtbackend", true);
  // Storing changes lines and adds none, so this value is gone after the reload. That is why the
  // backend is "kmip", the default, further down, although the alternate is on.
  settings->setString("objectstore.altbackend", "has no line");
  ASSERT_TRUE(settings->store() && settings->reload());
  // The changed line is written anew, without its comment and with a line break.
  EXPECT_EQ(home.Read("conf/kivohsm.conf"), kept + "objectstore.usealtbackend = true\n");
  EXPECT_EQ(getConfiguredBackend(), "kmip");
  struct stat status;
  stat(path.c_str(), &status);
  EXPECT_TRUE((status.st_mode & 0777) == 0640 && status.st_uid == owner);
  unlink(path.c_str());
  // Without the file the reload fails, and that gives the empty text.
  EXPECT_EQ(getBackendStoreType(), "");
}

TEST(HsmLog, LinesHaveTheirFormAndFollowNoLink) {
  HsmHome home;
  const auto log = home.path() / "logs/kivohsm.log";
  // A log that is a link must not be written through: the line is lost, and the target stays
  // empty.
  std::filesystem::create_symlink(home.Write("victim", ""), log);
  kivoHSMLog(true, true, LOG_ERR, "f", "file", 1, "lost");
  EXPECT_EQ(home.Read("victim"), "");
  std::filesystem::remove(log);

  // Below the level set at the start, so it is dropped. The match of the whole log further down
  // would fail if it were there.
  kivoHSMLog(true, true, LOG_DEBUG, "f", "file", 1, "too detailed");
  ASSERT_TRUE(setLogLevel("DEBUG"));
  kivoHSMLog(true, true, LOG_DEBUG, "f", "file", 7, "%s %s", get_p11_error_string(0x1C3),
             get_p11_error_string(0x140));
  // The first line is the message with its function, file and line number; the second is about the
  // log's owner. regex_match covers the whole text, so a third line would fail.
  const std::regex lines(
      R"(\w{3} \w{3} [ \d]\d \d\d:\d\d:\d\d \d{4} DEBUG file\(7\) f: CKR_PIN_TOO_WEAK UNKNOWN_PKCS11_ERROR\n)"
      R"(.* ownership to Kivo administrator .*\n)");
  EXPECT_TRUE(std::regex_match(home.Read("logs/kivohsm.log"), lines))
      << home.Read("logs/kivohsm.log");
  // Level names must be in capitals.
  EXPECT_FALSE(setLogLevel("info"));
}

TEST(HsmLog, NamesTheStoreThatKeepsAKeyFileFromBeingRead) {
  HsmHome home;
  // With no store at all the feature is off, and key files may be used.
  EXPECT_FALSE(KivoHSMClient().isFeatureEnabled());
  // A store that can't be read might hold the key, so the feature counts as enabled.
  const string path = home.Write("conf/tokens/kvohsm-file.conf", "left over");
  EXPECT_TRUE(KivoHSMClient().isFeatureEnabled());
  const string log = home.Read("logs/kivohsm.log");
  // The first and the last place are the same, so the path is logged once. If it were missing both
  // would be npos, which the check of the ending catches.
  EXPECT_EQ(log.find(path), log.rfind(path));
  EXPECT_TRUE(log.ends_with(": " + path + "\n")) << log;
}

TEST(HsmInstallation, OnlyWholeKeysAreTakenFromKeyFiles) {
  HsmHome home;
  string key(32, 0);
  uint32_t length;
  // The two functions report a missing file differently.
  EXPECT_EQ(getExistingDIVAKey(key.data(), &length), -1);
  EXPECT_EQ(getExistingDAREKey(key.data(), &length), ENOENT);
  // No digits, an odd number, one byte too many, a letter that is no digit, and a sign. The last
  // two have the right length of 64, so the digits themselves must be checked.
  for (const string& text : {string(), string(63, 'A'), string(66, 'A'), string(63, 'A') + "G",
                             "-1" + string(62, 'A')}) {
    home.Write("conf/dare.master.key", text);
    EXPECT_EQ(getExistingDAREKey(key.data(), &length), EINVAL) << text;
  }

  // Seals a message under a key of 32 equal characters and writes it in the URL alphabet, which
  // the reader takes as well.
  const auto file = [](char fileKey, const string& message) {
    return base64_encode(kivo::fs::standin::Seal(string(32, fileKey), message), true);
  };
  // The site's own key. Files sealed with 'K' must open beside it, those with 'S' as well, and 'X'
  // is no key that is tried.
  chmod(home.Write("conf/keyfile.key", string(32, 'S')).c_str(), 0600);
  const string message = "\x0a\x20" + string(32, 'd');
  // In turn: no Base64, an unknown key, no valid message, a key of one byte, and two good files.
  // The failures must come first, because the buffer is expected to be still zero after each of
  // them.
  const std::pair<string, int> cases[] = {
      {"not Base64", EINVAL},           {file('X', message), EIO}, {file('K', "\xff"), EIO},
      {file('K', "\x0a\x01x"), EINVAL}, {file('K', message), 0},   {file('S', message), 0},
  };
  for (const auto& [text, result] : cases) {
    home.Write("conf/diva.key", text);
    EXPECT_EQ(getExistingDIVAKey(key.data(), &length), result) << text;
    EXPECT_EQ(key, string(32, result == 0 ? 'd' : 0));
  }

  char name[8];
  size_t room = sizeof name;
  // The comment and the empty line are skipped on the way to the first cluster.
  home.Write("conf/kivo-clusters.conf", "# ours\n\nc1 secure=true host:7222\n");
  EXPECT_TRUE(get_current_cluster_name(name, &room) == 0 && name == string("c1") && room == 2);
  // room is 2 since the first call, and "c1" needs 3 bytes with its terminator.
  EXPECT_EQ(get_current_cluster_name(name, &room), EIO);
}

TEST(HsmTexts, AreWrittenAndRead) {
  // Groups with two, one and no padding characters; the last text also has a slash, which differs
  // between the alphabets.
  const std::pair<string, string> base64[] = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foob\xfb\xff", "Zm9vYvv/"}};
  for (const auto& [bytes, text] : base64) {
    EXPECT_EQ(base64_encode(bytes), text);
    EXPECT_EQ(base64_decode(text), bytes);
  }
  EXPECT_EQ(base64_encode("\xfb\xff", true), "-_8.");
  // Both alphabets in one text, padding in the middle, and a last group with one padding character
  // where two are usual.
  EXPECT_EQ(base64_decode("-/8.Zg="),
            "\xfb\xff"
            "f");
  // Missing padding, padding after a single digit, a line break and a blank.
  for (const char* bad : {"Zg", "Zm8", "Z===", "Zg==\n", "Z g="})
    EXPECT_THROW(base64_decode(bad), const char*) << bad;
  // 48 bytes fill a line of 64 characters, and the 49th goes to the next. The 57 bytes below fill
  // 76 exactly, and no break follows.
  EXPECT_EQ(base64_encode_pem(string(49, 0)), string(64, 'A') + "\nAA==");
  EXPECT_EQ(base64_encode_mime(string(57, 0)), string(76, 'A'));

  char text[7];
  // Three bytes take six digits and a terminator, so a room of 6 is one too few and 7 is enough.
  uint32_t room = 6;
  EXPECT_EQ(binaryToHexadecimal("\0\xab\x7f", 3, text, &room), EINVAL);
  EXPECT_TRUE(binaryToHexadecimal("\0\xab\x7f", 3, text, &++room) == 0 && text == string("00AB7F"));
  EXPECT_EQ(hexadecimalToBinary("0A0B", text, &(room = 1)), EINVAL);
  EXPECT_TRUE(isValidPortNumber("65535"));
  // Out of range at both ends, then a leading zero, a sign, a blank and no text.
  for (const char* bad : {"65536", "0", "080", "+80", "80 ", ""})
    EXPECT_FALSE(isValidPortNumber(bad)) << bad;
  kmip_version version;
  EXPECT_TRUE(getKMIPVersionEnum("1.4", &version) == 0 && version == KMIP_1_4);
  // A version that the enum has and the table of texts has not.
  EXPECT_EQ(getKMIPVersionString(KMIP_2_0), "");
}

}  // namespace
