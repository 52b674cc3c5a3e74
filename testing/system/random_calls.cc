// Two users make the same random calls in a local directory and in the cluster, and must be told
// the same. SEED and CALLS in the environment choose another run.
//
//   random_calls                 the cluster through the library's interface for daemons
//   random_calls LOCAL MOUNTED   both through the kernel
#include <fcntl.h>
#include <grp.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <optional>
#include <random>
#include <set>
#include <sstream>
#include <vector>

#include "testing/system/check.h"
#include "testing/system/file_calls.h"

namespace kivo::testing {
namespace {

int Setting(const char* name, int usual) { return getenv(name) ? atoi(getenv(name)) : usual; }

// One side's part in a run. Both sides draw the same numbers as long as they are told the same.
class Player {
 public:
  explicit Player(std::unique_ptr<FileCalls> calls) : calls_(std::move(calls)) {
    // One that all may change, one of the first user's, one for listings.
    CHECK(Mkdir({"", "open"}, 0777) == 0 && Mkdir({"", "many"}, 0777) == 0);
    calls_->Become(users_[0]);
    CHECK(Mkdir({"", "own"}, 0755) == 0);
  }

  // Makes a call. Returns what it was, and what came of it.
  std::string Step() {
    const uid_t user = users_[Below(2)];
    calls_->Become(user);
    told_ = "user " + std::to_string(user) + ":";
    const int number = Below(kFiles), kind = Below(100);
    const int result = kind >= 55 ? OnName() : access_[number] ? OnOpenFile(number) : Open(number);
    return told_ + " = " + std::to_string(result);
  }

  // Entries that stay are listed once, whatever happens to the others meanwhile.
  std::string ListWhileEntriesChange() {
    calls_->Become(geteuid());
    const auto entry = [](const char* kind, int i) {
      return Path{"many", kind + std::to_string(i)};
    };
    for (int i = 0; i < 60; ++i) CHECK(Symlink("x", entry(i % 2 ? "stays" : "goes", i)) == 0);
    std::multiset<std::string> listed;
    int changes = 0;
    const int err = calls_->List("many", [&](const std::string& name) {
      if (name.starts_with("stays")) listed.insert(name);
      if (changes == 30) return;
      CHECK(calls_->Remove(entry("goes", changes * 14 % 60)) == 0);
      CHECK(Symlink("x", entry("comes", changes++)) == 0);
    });
    told_ = "list " + std::to_string(err);
    for (const std::string& name : listed) told_ += ' ' + name;
    return told_;
  }

  // Closes all, and describes all that there is.
  std::string Finish() {
    told_.clear();
    for (int number = 0; number < kFiles; ++number)
      CHECK(!access_[number] || calls_->Close(number) == 0);
    calls_->Become(geteuid());
    for (const char* directory : {"open", "own", "many"}) {
      for (const std::string& name : Names(directory)) {
        const Path path = {directory, name};
        told_ += '\n' + name + ' ' + std::to_string(Stat(path));
        if (name[0] != 'f' || calls_->Open(0, path, O_RDONLY, 0) != 0) continue;
        CHECK(Read(0, 0, 2 * kFileSize) == 0 && calls_->Close(0) == 0);
      }
    }
    return told_;
  }

 private:
  static constexpr int kFiles = 6;
  static constexpr int kFileSize = 1200'000;  // beyond the first chunk, in the tests' clusters

  int Below(int limit) { return static_cast<int>(random_() % limit); }
  template <class T>
  T OneOf(std::initializer_list<T> choices) {
    return Note(choices.begin()[Below(static_cast<int>(choices.size()))]);
  }
  template <class T>
  T Note(T value) {
    told_ += (std::ostringstream() << ' ' << value).str();
    return value;
  }
  // Files begin with 'f', directories with 'd', symbolic links with 's'.
  Path Pick(char kind) {
    const char* directory = OneOf({"open", "open", "own"});
    return {directory, Note(kind + std::to_string(Below(kind == 'f' ? 4 : 2)))};
  }
  mode_t Mode() { return OneOf({0666, 0666, 0666, 0644, 0600, 0444, 0622}); }
  size_t Offset() { return Note(Below(Below(8) == 0 ? kFileSize : 100'000)); }
  size_t Size() { return Note(1 + Below(Below(4) == 0 ? 150'000 : 9000)); }

  std::set<std::string> Names(const std::string& directory) {
    std::set<std::string> names;
    CHECK(calls_->List(directory,
                       [&](const std::string& name) { CHECK(names.insert(name).second); }) == 0);
    CHECK(names.erase(".") + names.erase("..") == 2);
    return names;
  }

  // These two can be told that their own work exists, if a reply is lost. Then they have to look.
  template <class Make>
  int UnlessOwn(const Path& path, const Make& make) {
    struct stat s;
    const bool isFree = calls_->Stat(path, &s) == ENOENT;
    const int err = make();
    return err == EEXIST && isFree ? 0 : err;
  }
  int Mkdir(const Path& path, mode_t mode) {
    return UnlessOwn(path, [&] { return calls_->Mkdir(path, mode); });
  }
  int Symlink(const std::string& target, const Path& path) {
    return UnlessOwn(path, [&] { return calls_->Symlink(target, path); });
  }

  // Not the number of links: an open file's hidden name counts as one.
  int Stat(const Path& path) {
    struct stat s;
    if (int err = calls_->Stat(path, &s)) return err;
    for (const auto value : {s.st_mode, s.st_uid, s.st_gid}) Note(value);
    if (!S_ISDIR(s.st_mode)) Note(s.st_size);
    return 0;
  }

  int Read(int number, size_t offset, size_t size) {
    std::string bytes;
    const int err = calls_->Read(number, offset, size, &bytes);
    Note(bytes.size());
    Note(std::hash<std::string>()(bytes));
    return err;
  }

  int Open(int number) {
    Note("open"), Note(number);
    const Path path = Pick('f');
    const int access = OneOf({O_RDWR, O_RDWR, O_RDWR, O_RDONLY, O_WRONLY});
    int flags = access | OneOf({0, O_CREAT, O_CREAT, O_CREAT | O_EXCL});
    if (access != O_RDONLY) flags |= OneOf({0, 0, 0, 0, O_TRUNC, O_SYNC});
    const int err = calls_->Open(number, path, flags, Mode());
    if (err == 0) access_[number] = access;
    return err;
  }

  int OnOpenFile(int number) {
    Note(number);
    const int kind = Below(12);
    if (kind < 2) return Note("close"), access_[number].reset(), calls_->Close(number);
    if (kind < 3) return Note("sync"), calls_->Sync(number);
    const size_t offset = Offset(), size = Size();
    if (access_[number] == O_RDONLY || (kind < 8 && access_[number] == O_RDWR)) {
      return Note("read"), Read(number, offset, size);
    }
    std::string bytes(size, 0);
    for (size_t i = 0, first = Below(251); i < size; ++i)
      bytes[i] = static_cast<char>((first + i) % 251);
    return Note("write"), calls_->Write(number, offset, bytes);
  }

  int OnName() {
    const std::string_view call =
        OneOf({"stat", "stat", "truncate", "chmod", "link", "rename", "remove", "list", "xattr",
               "xattr", "directory", "symlink"});
    const Path path = Pick(call == "directory" ? 'd' : call == "symlink" ? 's' : 'f');
    if (call == "stat") return Stat(path);
    if (call == "truncate") return calls_->Truncate(path, Offset());
    if (call == "chmod") return calls_->Chmod(path, Mode());
    if (call == "rename") return calls_->Rename(path, Pick('f'));
    if (call == "xattr") return OnXattr(path);
    if (call == "link") {
      // Whether others may link to a file is a setting of the kernel's.
      if (struct stat s; calls_->Stat(path, &s) == 0) calls_->Become(s.st_uid);
      return calls_->Link(path, Pick('f'));
    }
    if (call == "list") {
      for (const std::string& name : Names(path.directory)) Note(name);
      return 0;
    }
    const int step = call == "remove" ? 0 : OneOf({0, 1, 2});
    if (step == 0) return calls_->Remove(path);
    if (call == "directory") {
      return step == 1 ? Mkdir(path, 0750) : calls_->Rename(path, {path.directory, "d0"});
    }
    if (step == 1) return Symlink(std::to_string(Below(1000)), path);
    std::string target;
    const int err = calls_->Readlink(path, &target);
    return Note(target), err;
  }

  int OnXattr(const Path& path) {
    const std::string name = OneOf({"user.a", "user.b"});
    const std::string_view call = OneOf({"set", "set", "get", "list", "remove"});
    if (call == "set")
      return calls_->SetXattr(path, name, std::string(1 + Below(40), 'a' + Below(26)));
    if (call == "remove") return calls_->RemoveXattr(path, name);
    std::string value;
    const int err = calls_->GetXattr(path, call == "get" ? name : "", &value);
    std::ranges::sort(value);  // names come in any order
    std::ranges::replace(value, '\0', '/');
    return Note(value), err;
  }

  const std::unique_ptr<FileCalls> calls_;
  // Only root can be somebody else. Every host knows these two.
  const uid_t users_[2] = {geteuid() ? geteuid() : 1, geteuid() ? geteuid() : 2};
  std::mt19937 random_{static_cast<uint32_t>(Setting("SEED", 1))};
  std::optional<int> access_[kFiles];  // of those that are open
  std::string told_;
};

int Compare(const std::string& directory, std::unique_ptr<FileCalls> inCluster) {
  std::unique_ptr<FileCalls> kernel = FileCalls::OfKernel(directory);
  FileCalls& thisThread = *kernel;
  Player local(std::move(kernel));
  thisThread.Become(geteuid());
  Player cluster(std::move(inCluster));
  std::vector<std::string> history;
  const auto same = [&](std::string (Player::*step)()) {
    const std::string expected = (local.*step)(), got = (cluster.*step)();
    history.push_back(expected);
    if (got == expected) return true;
    for (size_t i = history.size() - std::min<size_t>(history.size(), 60); i < history.size();
         ++i) {
      fprintf(stderr, "%zu %s\n", i, history[i].c_str());
    }
    fprintf(stderr, "but in the cluster:\n%s\n", got.c_str());
    return false;
  };
  bool ok = same(&Player::ListWhileEntriesChange);
  for (int i = Setting("CALLS", 2500); ok && i > 0; --i) ok = same(&Player::Step);
  ok = ok && same(&Player::Finish);
  thisThread.Become(geteuid());
  return ok ? 0 : 1;
}

}  // namespace
}  // namespace kivo::testing

int main(int argc, char** argv) {
  using kivo::testing::FileCalls;
  if (geteuid() == 0) CHECK(setgroups(0, nullptr) == 0);
  if (argc == 3) return kivo::testing::Compare(argv[1], FileCalls::OfKernel(argv[2]));
  std::string local = std::filesystem::temp_directory_path() / "kivo.XXXXXX";
  CHECK(mkdtemp(local.data()));
  const int status = kivo::testing::Compare(local, FileCalls::OfLibrary());
  std::filesystem::remove_all(local);
  return status;
}
