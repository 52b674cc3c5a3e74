#include "fs/common/security/key_store.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "fs/common/security/key_file.h"
#include "fs/proto/security.pb.h"
#include "testing/temp_home.h"

namespace kivo::fs {

TEST(KeyStore, KeysFromFiles) {
  Key first, second, key;
  first.set_key(std::string(32, '1'));
  second.set_key(std::string(32, '2'));
  Key large;
  large.set_key(std::string(300, '3'));
  struct {
    std::string text;
    int result;
    std::string key;  // afterwards
  } cases[] = {
      {"# none\n\n", 0, ""},
      {"# the key\n" + EncodeEntry(first) + "\n" + EncodeEntry(second) + "\n", 0, first.key()},
      {"damaged\n" + EncodeEntry(second), EBADF, first.key()},
      {EncodeEntry(large), E2BIG, first.key()},
      {"-----BEGIN PRIVATE KEY-----\n", EBADF, first.key()},
      {EncodeEntry(second), 0, second.key()},
  };
  kivo::testing::TempHome home;
  KeyStore store;
  EXPECT_EQ(store.GetKey(ServerKey, &key), ENOENT);
  EXPECT_EQ(store.SetKeyFile(ServerKey, home.path() / "missing"), ENOENT);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(store.SetKeyFile(ServerKey, home.Write("key", c.text)), c.result);
    key.Clear();
    EXPECT_EQ(store.GetKey(ServerKey, &key), c.key.empty() ? ENOENT : 0);
    EXPECT_EQ(key.key(), c.key);
  }
  EXPECT_EQ(store.GetKey(DivaKey, &key), ENOENT);
  EXPECT_EQ(store.GetKey(ServerKeyTypeMax, &key), EINVAL);
  EXPECT_EQ(store.SetKey(ServerKeyTypeMax, key), EINVAL);
}

}  // namespace kivo::fs
