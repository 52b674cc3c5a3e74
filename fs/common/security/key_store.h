// The server keys of this process: those that open and seal tickets, one for each kind.
#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <string>

namespace kivo::fs {

class Key;
enum ServerKeyType : int;

// Any thread may call at any time. EINVAL answers a kind of key that does not exist.
class KeyStore {
 public:
  static constexpr int kKeyTypes = 4;
  static bool IsValidType(ServerKeyType type) { return type >= 0 && type < kKeyTypes; }

  [[nodiscard]] int SetKey(ServerKeyType type, const Key& key);
  [[nodiscard]] int GetKey(ServerKeyType type, Key* key) const;  // ENOENT when there is none

  // Takes the key of the location service from the site's HSM when it has one, every other key from
  // the file.
  [[nodiscard]] int SetKeyFile(ServerKeyType type, const std::string& path);
  // Takes the first key in the file. One without any changes nothing and is no error.
  [[nodiscard]] int SetKeyFileInternal(ServerKeyType type, const std::string& path);

 private:
  mutable std::mutex mutex_;
  std::array<std::optional<std::string>, kKeyTypes> keys_;
};

}  // namespace kivo::fs
