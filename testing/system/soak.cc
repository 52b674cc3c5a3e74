// Many threads use a cluster through the C interface, and each remembers what its files must hold.
// Run it while servers stop, start and lose containers:
//
//   cluster --servers 3 --replicas 3 --divas 3 --compressor 2 --unrest -- soak [SECONDS]
//
// Fails when contents differ, a call fails or does not return, or the process keeps growing.
#include <hdfs.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "testing/clock/real_clock.h"
#include "testing/system/footprint.h"

namespace {

using Clock = kivo::fs::RealClock;

// Sixteen users, each on a thread, own a directory and a share of one common file, and keep in
// memory the bytes these must hold. Until time is up they take random steps that change the
// cluster and the memory alike, and compare what they read with it. At the end each compares
// everything twice, through the connection it used and through a fresh one. Meanwhile the main
// thread watches for calls that do not return, and it compares the footprint of the process early
// on with that at the end.
constexpr int kThreads = 16;
constexpr int kNames = 6;                         // of files, for each thread
constexpr int kMaxSize = 1 << 20;                 // of a file
constexpr int kShare = 100'001;                   // of each thread in the file that all write
constexpr std::chrono::seconds kLongestCall{60};  // to be waited for
constexpr long kGrowth = 16 << 10;                // KiB
constexpr char kCommon[] = "/soak/common";

hdfsFS fs;
std::atomic<uint64_t> calls{0};

// What to write: any part of it. Half of it shrinks when it is compressed.
const std::string& Noise() {
  static const std::string noise = [] {
    std::mt19937_64 random(1);
    // 4 MiB, four times the largest piece asked for at once, so Bytes has many places to start
    // from. The seed is fixed, so the bytes are the same in each run.
    std::string bytes(4 * kMaxSize, 0);
    for (size_t i = 0; i < bytes.size(); i += 8) {
      uint64_t word = random();
      // Every second stretch of 32 KiB repeats one small byte value eight times in each word: a
      // remainder of 5 gives eight bytes of 0x05.
      if (i >> 15 & 1) word = word % 16 * 0x0101010101010101;
      memcpy(&bytes[i], &word, 8);
    }
    return bytes;
  }();
  return noise;
}

[[noreturn]] void Fail(const std::string& what, const std::string& path) {
  fprintf(stderr, "%s %s: errno %d\n", path.c_str(), what.c_str(), errno);
  // Ends the process at once, without destructors or joins, since other threads are still running
  // and may be stuck in a call.
  _Exit(1);
}

// One thread runs Run and then Compare. The main thread reads the atomics meanwhile, but longest_
// only after the threads have been joined.
class User {
 public:
  explicit User(int number)
      : number_(number), random_(number), directory_("/soak/" + std::to_string(number)) {}

  void Run(Clock::time_point end) {
    Check(hdfsCreateDirectory(fs, directory_.c_str()) == 0, "create", directory_);
    share_ = Bytes(kShare);
    WriteShare(0, share_);
    while (Clock::now() < end) {
      Step();
      // Summed aside and stored in one go, so the main thread never sees half a sum.
      size_t sum = share_.size();
      for (const auto& [path, contents] : files_) sum += contents.size();
      remembered_ = sum;
    }
  }

  // Everything must be as remembered, asked through any connection.
  void Compare(hdfsFS through) {
    for (const auto& [path, contents] : files_) {
      // Asks for one byte more than expected, so that a file that is too long shows as well. The
      // share below is read at its exact size, as the bytes after it belong to the next user.
      Same(Read(through, path, 0, contents.size() + 1), contents, path);
    }
    Same(Read(through, kCommon, ShareStart(), kShare), share_, kCommon);
    CompareList(through);
    // Set only by the pass through the other connection, which therefore has to come last. From
    // then on since_ stands still, and the main thread must stop timing this user.
    done_ = through != fs;
  }

  bool done() const { return done_; }
  const auto& longest() const { return longest_; }   // call
  size_t remembered() const { return remembered_; }  // bytes
  // Since when it has been in one call, and which was the one before.
  Clock::time_point since() const { return since_; }
  const char* doing() const { return doing_; }

 private:
  // Gives 0 to limit - 1, so limit must be at least 1. Callers whose size may be 0 add 1 to it.
  int Below(int limit) { return std::uniform_int_distribution<>(0, limit - 1)(random_); }
  std::string Bytes(size_t size) { return Noise().substr(Below(Noise().size() - size), size); }
  std::string AnyName() { return directory_ + "/" + std::to_string(Below(kNames)); }
  // User 3 starts at 300,003. Shares touch but do not overlap, so users need no lock for the
  // common file.
  int64_t ShareStart() const { return int64_t{number_} * kShare; }

  // Called with the outcome of a call that has just returned. The time it measures runs from the
  // Check before, so it includes the work done in between.
  void Check(bool good, const char* what, const std::string& path) {
    if (!good) Fail(what, path);
    ++calls;
    const auto now = Clock::now();
    if (now - since_.load() > longest_.first) longest_ = {now - since_.load(), what};
    since_ = now;
    doing_ = what;
  }

  void Same(const std::string& found, const std::string& expected, const std::string& path) {
    if (found == expected) return;
    // With all four ends given, this also works for different lengths: where one is the start of
    // the other, it gives the length of the shorter.
    const size_t at =
        std::mismatch(found.begin(), found.end(), expected.begin(), expected.end()).first -
        found.begin();
    Fail("differs at " + std::to_string(at) + ", sizes " + std::to_string(found.size()) + " and " +
             std::to_string(expected.size()),
         path);
  }

  hdfsFile Open(hdfsFS through, const std::string& path, int flags) {
    const hdfsFile file = hdfsOpenFile(through, path.c_str(), flags, 0, 0, (1 + Below(4)) * 65536);
    Check(file, "open", path);
    return file;
  }

  // In pieces of all sizes.
  void Write(hdfsFile file, const std::string& path, std::string_view bytes) {
    while (!bytes.empty()) {
      // Three pieces in four are up to 200,000 bytes and the rest up to 5,000. The 1 keeps a piece
      // from being empty, which would let the loop stand still.
      const int size = std::min<int>(bytes.size(), 1 + Below(Below(4) ? 200'000 : 5'000));
      Check(hdfsWrite(fs, file, bytes.data(), size) == size, "write", path);
      bytes.remove_prefix(size);
    }
  }

  std::string Read(hdfsFS through, const std::string& path, int64_t offset, size_t size) {
    const hdfsFile file = Open(through, path, O_RDONLY);
    Check(hdfsSeek(through, file, offset) == 0, "seek", path);
    std::string bytes(size, 0);
    size_t done = 0;
    // got starts at 1 only to enter the loop. A read of 0 means the end of the file and stops it,
    // so the result may be shorter than size. A failed read exits in Check before its -1 could be
    // added to done.
    for (int got = 1; got > 0 && done < size; done += got) {
      const int piece = std::min<int>(size - done, 1 + Below(300'000));
      got = hdfsRead(through, file, &bytes[done], piece);
      Check(got >= 0, "read", path);
    }
    bytes.resize(done);
    Check(hdfsCloseFile(through, file) == 0, "close", path);
    return bytes;
  }

  void WriteShare(int64_t at, const std::string& bytes) {
    // O_APPEND keeps what the file holds. O_WRONLY alone would start it anew and lose the shares
    // of the others.
    const hdfsFile file = Open(fs, kCommon, O_WRONLY | O_APPEND);
    const int size = bytes.size();
    Check(hdfsPwrite(fs, file, ShareStart() + at, bytes.data(), size) == size, "pwrite", kCommon);
    Check(hdfsCloseFile(fs, file) == 0, "close", kCommon);
  }

  void CompareList(hdfsFS through) {
    int count = 0;
    hdfsFileInfo* list = hdfsListDirectory(through, directory_.c_str(), &count);
    Check(list, "list", directory_);
    // Maps make the order of the listing irrelevant. The names are copied before the list is
    // freed.
    std::map<std::string, size_t> found, expected;
    for (int i = 0; i < count; ++i) found[list[i].mName] = list[i].mSize;
    for (const auto& [path, contents] : files_) expected[path] = contents.size();
    hdfsFreeFileInfo(list, count);
    if (found != expected) Fail("lists other files or sizes", directory_);
  }

  // Picks one of six names. One without a file is created whatever the choice; otherwise each of
  // the ten choices is equally likely, and 0 writes the file anew.
  void Step() {
    const std::string path = AnyName();
    const auto known = files_.find(path);
    const int choice = Below(10);
    if (known == files_.end() || choice == 0) {
      // Half of the files stay below 10,000 bytes and the others below 1 MiB. Empty ones occur
      // too.
      std::string contents = Bytes(Below(Below(2) ? kMaxSize : 10'000));
      const hdfsFile file = Open(fs, path, O_WRONLY);
      Write(file, path, contents);
      if (Below(2)) Check(hdfsFlush(fs, file) == 0, "flush", path);
      Check(hdfsCloseFile(fs, file) == 0, "close", path);
      files_[path] = std::move(contents);
      return;
    }
    std::string& contents = known->second;
    switch (choice) {
      case 1: {  // grow
        const std::string more = Bytes(Below(100'000));
        const hdfsFile file = Open(fs, path, O_WRONLY | O_APPEND);
        Write(file, path, more);
        Check(hdfsCloseFile(fs, file) == 0, "close", path);
        contents += more;
        // Keeps files below 2 MiB, which the read after a rename relies on. Remove erases the
        // entry that contents refers to, so nothing may use it afterwards.
        if (contents.size() >= 2 * kMaxSize) Remove(path);
        break;
      }
      case 2: {  // change
        const std::string other = Bytes(Below(contents.size() + 1));
        // The change stays inside the file: with 10 bytes and 4 new ones, it starts at 0 to 6.
        const size_t at = Below(contents.size() - other.size() + 1);
        const hdfsFile file = Open(fs, path, O_RDWR | O_APPEND);
        Check(
            hdfsPwrite(fs, file, at, other.data(), other.size()) == static_cast<int>(other.size()),
            "pwrite", path);
        contents.replace(at, other.size(), other);
        // Reads back before the close, with one byte more than was written, to see that the next
        // one is untouched. At the end of the file both the read and the substr below come out one
        // shorter.
        std::string back(other.size() + 1, 0);
        const int got = hdfsPread(fs, file, at, back.data(), back.size());
        Check(got >= 0, "pread", path);
        back.resize(got);
        Same(back, contents.substr(at, other.size() + 1), path);
        Check(hdfsCloseFile(fs, file) == 0, "close", path);
        break;
      }
      case 3:
        contents.resize(Below(contents.size() + 1));
        // 1 means that the file has its new length already.
        Check(hdfsTruncateFile(fs, path.c_str(), contents.size()) == 1, "truncate", path);
        break;
      case 4: {
        const std::string target = AnyName();
        Rename(path, target);
        // The target may be the same name. Moving and erasing would then lose what is remembered.
        if (target == path) break;
        files_[target] = std::move(contents);
        files_.erase(path);
        // Each file is below 2 MiB, so this asks for at least one byte beyond its end.
        Same(Read(fs, target, 0, 2 * kMaxSize), files_[target], target);
        break;
      }
      case 5:
        Remove(path);
        break;
      case 6:
        CompareList(fs);
        break;
      case 7: {  // its part of the file that all write
        const std::string other = Bytes(Below(kShare));
        const int at = Below(kShare - other.size() + 1);
        WriteShare(at, other);
        share_.replace(at, other.size(), other);
        Same(Read(fs, kCommon, ShareStart(), kShare), share_, kCommon);
        break;
      }
      case 8: {  // all that it has, and back
        const std::string elsewhere = directory_ + ".moved";
        Rename(directory_, elsewhere);
        // The name is rebuilt under the new directory: "/soak/3/4" is read as "/soak/3.moved/4".
        // The keys of files_ stay as they are, so the directory has to be moved back before the
        // step ends.
        Same(Read(fs, elsewhere + path.substr(directory_.size()), 0, contents.size() + 1), contents,
             elsewhere);
        Rename(elsewhere, directory_);
        break;
      }
      default:
        Same(Read(fs, path, 0, contents.size() + 1), contents, path);
    }
  }

  void Rename(const std::string& from, const std::string& to) {
    Check(hdfsRename(fs, from.c_str(), to.c_str()) == 0, "rename", from);
    // The old name must be gone, except after a rename to itself, when it must still be there.
    Check((hdfsExists(fs, from.c_str()) == 0) == (from == to), "exists after rename", from);
  }

  void Remove(const std::string& path) {
    Check(hdfsDelete(fs, path.c_str(), 0) == 0, "delete", path);
    files_.erase(path);
    // Only ENOENT proves that the file is gone; another error would only mean that the question
    // failed.
    Check(hdfsExists(fs, path.c_str()) == -1 && errno == ENOENT, "exists after delete", path);
  }

  const int number_;
  std::mt19937 random_;
  const std::string directory_;
  std::map<std::string, std::string> files_;  // what they hold, by path
  std::string share_;
  std::atomic<Clock::time_point> since_{Clock::now()};
  std::atomic<const char*> doing_{"start"};
  std::pair<Clock::duration, const char*> longest_{};
  std::atomic<size_t> remembered_{0};
  std::atomic<bool> done_{false};
};

}  // namespace

int main(int argc, char** argv) {
  const std::chrono::seconds duration(argc > 1 ? atoi(argv[1]) : 10);
  fs = hdfsConnect("default", 0);
  // An instance of its own, so the final comparison does not rest on what fs remembers.
  const hdfsFS fresh = hdfsConnectNewInstance("default", 0);
  if (!fs || !fresh) Fail("connect", "default");
  // The result is not needed: each user creates its directory below this one and checks that.
  hdfsCreateDirectory(fs, "/soak");

  std::vector<std::unique_ptr<User>> users;
  for (int i = 0; i < kThreads; ++i) users.push_back(std::make_unique<User>(i));
  const auto remembered = [&] {
    size_t sum = 0;
    for (const auto& user : users) sum += user->remembered();
    return sum;
  };

  const auto start = Clock::now();
  std::atomic<int> running{kThreads};
  std::vector<std::jthread> threads;
  for (const auto& user : users) {
    threads.emplace_back([&, user = user.get()] {
      user->Run(start + duration);
      // Once as this connection remembers it, once as the cluster has it.
      user->Compare(fs);
      user->Compare(fresh);
      --running;
    });
  }
  Footprint early;
  while (running > 0) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // No threads means that it has not been taken yet, as a live process has at least one. Waiting
    // for a third of the time lets the process reach its usual size first.
    if (early.threads == 0 && Clock::now() > start + duration / 3) {
      early = Footprint::Take(remembered());
    }
    for (const auto& user : users) {
      if (!user->done() && Clock::now() - user->since() > kLongestCall) {
        Fail(std::string("a call does not return, after ") + user->doing(), "");
      }
    }
  }
  // Joins the users, so that longest_ can be read without a lock and their threads are not counted
  // below.
  threads.clear();
  const Footprint late = Footprint::Take(remembered());
  const User& slowest = **std::max_element(
      users.begin(), users.end(), [](auto& a, auto& b) { return a->longest() < b->longest(); });
  printf("%lu calls, the longest a %s of %.1f s\n", calls.load(), slowest.longest().second,
         std::chrono::duration<double>(slowest.longest().first).count());
  early.Print("early");
  late.Print("late");
  // Allows 16 MiB more memory and 16 more open files than early on, but no more threads.
  if (late.kib > early.kib + kGrowth || late.files > early.files + kThreads ||
      late.threads > early.threads) {
    Fail("grows", "the process");
  }
  if (hdfsDisconnect(fresh) || hdfsDisconnect(fs)) Fail("disconnect", "");
  return 0;
}
