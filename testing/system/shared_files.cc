// Two processes with several users each, and a third client that works on the servers' files
// itself, append to, cut, overwrite, rename, replace and read the same files, while servers restart
// and containers move:
//
//   shared_files [SECONDS [SEED]]
//
// The time is divided among all kinds of chunks that the settings accept. Of a file, one change is
// made after the other, and a model in shared memory holds what was acknowledged. Readers do not
// wait for changes: they must find all that was acknowledged before they opened the file, as far as
// nobody has touched it since. Fails when bytes differ, an appended record is lost or a call fails.
#include <fcntl.h>
#include <pthread.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <random>
#include <thread>

#include "fs/common/compress/checksum.h"
#include "fs/proto/common.pb.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

extern char** environ;

namespace {

using kivo::fs::standin::KivoHome;
using kivo::fs::standin::kPageSize;
using kivo::fs::standin::Node;
using kivo::fs::standin::StandInCluster;
using Clock = std::chrono::steady_clock;

constexpr int kFiles = 20, kUsers = 6, kProcesses = 2;
constexpr uint64_t kMaxSize = 700'000, kMark = 1024;  // bytes that are marked as changed together

// Each change keeps the bytes behind size zero, so a write beyond the end leaves a hole that
// already reads as zeros here.
struct File {
  pthread_mutex_t changing;  // guards what follows, also from the servers' point of view
  char bytes[kMaxSize];
  uint64_t size;
  uint64_t changed[kMaxSize / kMark + 1];  // the moment of each part's latest change,
  uint64_t resized;                        // of the size's
  uint64_t renamed;
  std::atomic<int> name;  // one of the two that only this file ever has
};

// Lies in zeroed shared memory and no constructor runs, so zero has to be a good start for its
// fields; only the mutexes are set up, in Run. moment is a clock that counts changes, not time.
struct Model {
  std::atomic<uint64_t> moment;
  std::atomic<bool> ends;
  std::atomic<uint64_t> changes, reads;
  File files[kFiles];
};

// Prints errno, so a caller that does something in between has to restore it. _exit skips
// destructors, and a lock that the process holds on a file stays locked.
[[noreturn]] void Fail(const std::string& path, const std::string& what) {
  fprintf(stderr, "%d: %s: %s, errno %d\n", getpid(), path.c_str(), what.c_str(), errno);
  _exit(1);
}

void Check(bool good, const std::string& path, const char* what) {
  if (!good) Fail(path, what);
}

class Lock {
 public:
  explicit Lock(File& file) : mutex_(file.changing) { pthread_mutex_lock(&mutex_); }
  ~Lock() { pthread_mutex_unlock(&mutex_); }

 private:
  pthread_mutex_t& mutex_;
};

// What all clients have in common: which change is next, and what the file holds then.
class Client {
 public:
  Client(Model* model, int seed) : model_(*model), random_(seed) {}
  virtual ~Client() = default;

  // Holds the file's lock until the call has returned, so that changes to a file follow each other
  // across all processes. New contents go into the model before the call is made, a new name after
  // it.
  void Change() {
    const int number = Below(kFiles);
    File& file = model_.files[number];
    const Lock lock(file);
    std::string path = PathOf(number, file.name);
    const uint64_t size = file.size;
    uint64_t at = size, length = 1 + Below(Below(3) ? 3000 : 150'000);
    // Size plus length within the limit also bounds an overwrite, which starts at size or before.
    // A file that is too full is cut or emptied instead.
    if (at + length > kMaxSize) {
      Resize(path, file, Below(2) ? Below(size) : 0);
    } else if (const int choice = Below(12); choice < 5) {
      Put(path, file, at, length, /*appends=*/true);
    } else if (choice < 8) {
      at = Below(size + 1);
      Put(path, file, at, length, false);
    } else if (choice == 8) {  // behind a hole
      // With size 600,000, length 3000 and a gap of 150,000, at is 697,000, so the write ends
      // exactly at the limit. It never falls below size, because size + length fits.
      at = std::min(kMaxSize - length, size + Below(200'000));
      Put(path, file, at, length, false);
    } else if (choice == 9) {
      Resize(path, file, Below(size + 1));
    } else if (choice == 10) {
      file.renamed = ++model_.moment;
      Rename(path, PathOf(number, 1 - file.name));
      // The name changes before the second moment is taken. In the other order a reader could
      // start from that moment, still take the old name and report a failure that is none.
      file.name = 1 - file.name;
      file.renamed = ++model_.moment;
    } else {
      Mark(file, 0, kMaxSize, true);
      file.size = Below(100'000);
      Fill(file.bytes, file.size);
      memset(file.bytes + file.size, 0, kMaxSize - file.size);
      Replace(path, std::string(file.bytes, file.size));
      Mark(file, 0, kMaxSize, true);
    }
    ++model_.changes;
  }

 protected:
  static std::string PathOf(int file, int name) {
    return "/shared/" + std::to_string(file) + (name ? "b" : "a");
  }
  uint64_t Below(uint64_t limit) { return limit == 0 ? 0 : random_() % limit; }

  // The subclasses carry out here what Change has decided, under the file's lock. They must return
  // only after the change is done, because the moment taken next counts as its acknowledgement.
  virtual void Write(const std::string& path, uint64_t at, const std::string& bytes,
                     bool appends) = 0;
  virtual void Truncate(const std::string& path, const std::string& left) = 0;
  virtual void Rename(const std::string& from, const std::string& to) = 0;
  virtual void Replace(const std::string& path, const std::string& bytes) = 0;

  Model& model_;

 private:
  // Never writes a zero, so that data differs from a hole. Half the time all bytes are the same,
  // such as 5 for a size of 3000, and otherwise they lie between 1 and 250.
  void Fill(char* bytes, uint64_t size) {
    const bool shrinks = Below(2);
    for (uint64_t i = 0; i < size; ++i) bytes[i] = 1 + (shrinks ? size % 7 : random_() % 250);
  }

  // Stamps whole parts: from 1500 to 3000 it marks parts 1 and 2, bytes 1024 to 3071, so unchanged
  // neighbours are excused too. Changes of size are kept apart in resized, which decides whether a
  // reader's byte count has to be right.
  void Mark(File& file, uint64_t from, uint64_t to, bool resizes) {
    const uint64_t now = ++model_.moment;
    for (uint64_t i = from / kMark; i * kMark < to; ++i) file.changed[i] = now;
    if (resizes) file.resized = now;
  }

  void Put(const std::string& path, File& file, uint64_t at, uint64_t length, bool appends) {
    // A write behind the end also changes the hole. With size 5000, at 9000 and length 100, the
    // parts from 5000 to 9100 are marked and the size grows to 9100.
    const uint64_t from = std::min(file.size, at), end = at + length;
    const bool grows = end > file.size;
    Mark(file, from, end, grows);
    Fill(file.bytes + at, length);
    file.size = std::max(file.size, end);
    Write(path, at, std::string(file.bytes + at, length), appends);
    // A reader that opened the file during the write has a moment before this one, and so may have
    // seen old or new bytes.
    Mark(file, from, end, grows);
  }

  void Resize(const std::string& path, File& file, uint64_t size) {
    // All parts are marked, even those that stay, because User may empty the file and write the
    // rest again.
    Mark(file, 0, kMaxSize, true);
    memset(file.bytes + size, 0, kMaxSize - size);
    file.size = size;
    Truncate(path, std::string(file.bytes, size));
    Mark(file, 0, kMaxSize, true);
  }

  std::mt19937_64 random_;
};

// Through the library.
class User final : public Client {
 public:
  User(Model* model, int seed, int number) : Client(model, seed) {
    // The first is the process's own, who has made the files.
    fs_ =
        number == 0 ? hdfsConnect("default", 0) : hdfsConnectAsUid("default", 0, 100'000 + number);
    Check(fs_, "default", "connect");
  }
  ~User() {
    if (kept_) hdfsCloseFile(fs_, kept_);
    Check(hdfsDisconnect(fs_) == 0, "default", "disconnect");
  }

  // Reads without a lock while others change the file, then compares with the model as it is
  // afterwards. Differences count only where nothing has been marked after since.
  void Read() {
    const int number = Below(kFiles);
    File& file = model_.files[number];
    // Has to be taken before the name and before the open: whatever was acknowledged up to here
    // must be found.
    const uint64_t since = model_.moment;
    const std::string path = PathOf(number, file.name);
    const hdfsFile open = hdfsOpenFile(fs_, path.c_str(), O_RDONLY, 0, 0, 0);
    if (!open) {
      const int err = errno;
      // Waiting for the lock lets a running change finish and leave its moment. Only a file that
      // was neither renamed, replaced nor resized since then has to open.
      const Lock lock(file);
      errno = err;
      if (std::max(file.renamed, file.resized) <= since) Fail(path, "open to read");
      return;
    }
    std::string bytes(1 + Below(Below(2) ? 10'000 : kMaxSize), 0);
    const uint64_t at = Below(2) ? 0 : Below(kMaxSize);
    const bool byPosition = Below(2);
    if (!byPosition) Check(hdfsSeek(fs_, open, at) == 0, path, "seek");
    size_t done = 0;
    for (int got = 1; got > 0 && done < bytes.size(); done += got) {
      const int piece = std::min<uint64_t>(bytes.size() - done, 1 + Below(200'000));
      got = byPosition ? hdfsPread(fs_, open, at + done, &bytes[done], piece)
                       : hdfsRead(fs_, open, &bytes[done], piece);
      // A file that was replaced is gone.
      if (got < 0) {
        const int err = errno;
        const Lock lock(file);
        errno = err;
        if (file.resized <= since) Fail(path, "read");
        hdfsCloseFile(fs_, open);
        return;
      }
    }
    Keep(open);
    ++model_.reads;

    const Lock lock(file);
    // With a size of 5000, 3000 bytes from 4000 give an expected 1000. From 6000, end is less than
    // at, and std::max makes it 0 where the subtraction would wrap around.
    const uint64_t end = std::min(file.size, at + bytes.size());
    const uint64_t expected = std::max(end, at) - at;
    if (file.resized <= since && done != expected) {
      Fail(path, std::to_string(done) + " bytes in place of " + std::to_string(expected) + " at " +
                     std::to_string(at) + " of " + std::to_string(file.size));
    }
    for (uint64_t i = 0; i < std::min<uint64_t>(done, expected); ++i) {
      // The model may be newer than what was read, so a different byte is an error only if its
      // part, such as part 2 for byte 3000, has not been marked since.
      if (bytes[i] != file.bytes[at + i] && file.changed[(at + i) / kMark] <= since) {
        Fail(path, "differs at " + std::to_string(at + i) + " of " + std::to_string(file.size));
      }
    }
  }

 private:
  // Some files stay open, so that others of this process share what is known of them.
  void Keep(hdfsFile open) {
    if (Below(2)) std::swap(open, kept_);
    if (open) hdfsCloseFile(fs_, open);  // only what was written can fail
  }

  void Write(const std::string& path, uint64_t at, const std::string& bytes,
             bool appends) override {
    const int flags = (appends || Below(2) ? O_WRONLY : O_RDWR) | O_APPEND;
    const hdfsFile file = hdfsOpenFile(fs_, path.c_str(), flags, 0, 0, 0);
    Check(file, path, "open to write");
    // The position on opening is the size that this client sees. If it is not the model's, an
    // acknowledged append was lost or has not been noticed.
    if (appends && hdfsTell(fs_, file) != static_cast<tOffset>(at)) {
      Fail(path, "appends at " + std::to_string(hdfsTell(fs_, file)) + " in place of " +
                     std::to_string(at));
    }
    for (size_t done = 0; done < bytes.size();) {
      const int piece = std::min<uint64_t>(bytes.size() - done, 1 + Below(100'000));
      const int taken = appends ? hdfsWrite(fs_, file, &bytes[done], piece)
                                : hdfsPwrite(fs_, file, at + done, &bytes[done], piece);
      Check(taken == piece, path, "write");
      done += piece;
    }
    Check(hdfsCloseFile(fs_, file) == 0, path, "close");
  }
  void Truncate(const std::string& path, const std::string& left) override {
    if (hdfsTruncateFile(fs_, path.c_str(), left.size()) == 1) return;
    Check(errno == EBUSY, path, "truncate");  // open in this process: it can still be overwritten
    // Opening with O_WRONLY alone empties the file, after which what is left is written back. In
    // between readers can find it short, which the marks of Resize excuse.
    const hdfsFile file = hdfsOpenFile(fs_, path.c_str(), O_WRONLY, 0, 0, 0);
    Check(file, path, "open to overwrite");
    Check(hdfsWrite(fs_, file, left.data(), left.size()) == static_cast<int>(left.size()), path,
          "overwrite");
    Check(hdfsCloseFile(fs_, file) == 0, path, "close");
  }
  void Rename(const std::string& from, const std::string& to) override {
    Check(hdfsRename(fs_, from.c_str(), to.c_str()) == 0, from, "rename");
  }
  void Replace(const std::string& path, const std::string& bytes) override {
    const std::string fresh = path + ".new";
    const hdfsFile file = hdfsOpenFile(fs_, fresh.c_str(), O_WRONLY, 0, 0, 0);
    Check(file, fresh, "create");
    Check(hdfsWrite(fs_, file, bytes.data(), bytes.size()) == static_cast<int>(bytes.size()), fresh,
          "write");
    Check(hdfsCloseFile(fs_, file) == 0, fresh, "close");
    // Before the rename, so that the other users can write to the file from the moment it has its
    // name.
    Check(hdfsChmod(fs_, fresh.c_str(), 0666) == 0, fresh, "chmod");
    Rename(fresh, path);
  }

  hdfsFS fs_;
  hdfsFile kept_ = nullptr;
};

// In the place of another host's client, which the two processes do not hear of.
class Stranger final : public Client {
 public:
  Stranger(Model* model, int seed, StandInCluster* cluster)
      : Client(model, seed), cluster_(*cluster) {}

  void Replace(const std::string& path, const std::string& bytes) override {
    {
      // The lock ends with this block because Write takes the same one. In between the file is
      // there but empty.
      std::lock_guard lock(cluster_.mutex);
      Node* const directory = cluster_.Walk("/shared");
      const std::string name = path.substr(path.rfind('/') + 1);
      if (Node* old = cluster_.tree.Child(*directory, name)) {
        cluster_.tree.Unlink(directory, name);
        cluster_.tree.Remove(old);
      }
      Node* const file = cluster_.tree.Create(*directory, kivo::fs::FTRegular, directory->fid.cid);
      file->attr->set_mode(0666);
      cluster_.tree.Link(directory, name, file);
    }
    Write(path, 0, bytes, false);
  }

 private:
  void Write(const std::string& path, uint64_t at, const std::string& bytes, bool) override {
    std::lock_guard lock(cluster_.mutex);
    Node* const file = cluster_.Walk(path);
    Check(file, path, "is missing");
    const uint64_t chunkSize = file->attr->chunksize();
    const auto& cids = cluster_.volumes.begin()->second.cids;
    for (size_t done = 0; done < bytes.size();) {
      const uint64_t offset = at + done, inPage = offset % kPageSize;
      const uint64_t size = std::min<uint64_t>(kPageSize - inPage, bytes.size() - done);
      // The first 65536 bytes need no chunk if they lie with the file itself. Chunks take turns
      // between two containers: chunk 0 goes to cids[1], chunk 1 to cids[2], chunk 2 to cids[1]
      // again.
      if (offset >= 65536 || !file->attr->datainprimaryfid()) {
        cluster_.tree.AllocateChunk(file, offset / chunkSize, cids[1 + offset / chunkSize % 2]);
      }
      const std::shared_ptr<char[]> page(new char[kPageSize]());
      std::copy_n(&bytes[done], size, &page[0]);
      PutBlock(file, offset, size,
               {.bytes = {page, page.get()}, .crc = kivo::fs::XorCrc32::Compute(page.get(), size)});
      done += size;
    }
    kivo::fs::standin::Stamp(file->attr->mutable_mtime());
  }
  void Truncate(const std::string& path, const std::string& left) override {
    std::lock_guard lock(cluster_.mutex);
    Node* const file = cluster_.Walk(path);
    kivo::fs::standin::Truncate(file, left.size());
    kivo::fs::standin::Stamp(file->attr->mutable_mtime());
  }
  void Rename(const std::string& from, const std::string& to) override {
    std::lock_guard lock(cluster_.mutex);
    Node* const directory = cluster_.Walk("/shared");
    // Unlink runs first, as its result is what Link gets. Both happen under one lock, so others
    // who take it never find the file without a name.
    cluster_.tree.Link(directory, to.substr(to.rfind('/') + 1),
                       cluster_.tree.Unlink(directory, from.substr(from.rfind('/') + 1)));
  }

  StandInCluster& cluster_;
};

Model* Map(int fd) {
  void* const memory = mmap(nullptr, sizeof(Model), PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
  Check(memory != MAP_FAILED, "model", "mmap");
  return static_cast<Model*>(memory);
}

// Of the six users of a process, 0 and 3 make changes and the others read. The threads are joined
// as the vector goes, and each finishes its call first, so no file stays locked.
int RunUsers(int fd, int seed) {
  Model* const model = Map(fd);
  std::vector<std::jthread> users;
  for (int i = 0; i < kUsers; ++i) {
    users.emplace_back([=] {
      User user(model, seed * 100 + i, i);
      while (!model->ends) i % 3 == 0 ? user.Change() : user.Read();
    });
  }
  return 0;
}

void Disturb(StandInCluster& cluster, std::mt19937& random) {
  const int servers = cluster.options().servers;
  const int down = random() % servers;
  cluster.server(down).StopAndWait();
  std::this_thread::sleep_for(std::chrono::milliseconds(random() % 300));
  cluster.server(down).Start();
  std::vector<int> order(servers);
  // With 3 servers, of which number 2 was stopped, order is 2, 0, 1. It is then cut to a random
  // length of at least one, so the restarted server is in it every time.
  for (int i = 0; i < servers; ++i) order[i] = (down + i) % servers;
  order.resize(1 + random() % servers);
  const uint32_t cid =
      std::next(cluster.containers.begin(), random() % cluster.containers.size())->first;
  cluster.MoveContainer(cid, order);
}

// Ends the program unless all is well with files of such chunks.
void Run(StandInCluster::Options options, std::chrono::milliseconds duration, int seed) {
  // Made without MFD_CLOEXEC, so that the users' processes inherit it and find it by the number
  // among their arguments.
  const int fd = memfd_create("model", 0);
  Check(fd >= 0 && ftruncate(fd, sizeof(Model)) == 0, "model", "create");
  Model* const model = Map(fd);
  pthread_mutexattr_t shared;
  pthread_mutexattr_init(&shared);
  pthread_mutexattr_setpshared(&shared, PTHREAD_PROCESS_SHARED);
  options.servers = options.replicas = 3;
  options.divas = 3;  // a connect may fail where the only one loses two replies in a row
  StandInCluster cluster(options);
  const KivoHome home({&cluster}, {{"dfs.block.size", std::to_string(options.chunkSize)}});
  {
    std::lock_guard lock(cluster.mutex);
    Node* const root = cluster.Walk("/");
    Node* const directory = cluster.tree.Create(*root, kivo::fs::FTDirectory, root->fid.cid);
    directory->attr->set_mode(0777);
    cluster.tree.Link(root, "shared", directory);
  }
  Stranger stranger(model, seed, &cluster);
  for (int i = 0; i < kFiles; ++i) {
    pthread_mutex_init(&model->files[i].changing, &shared);
    // The files start empty under their first name, as name is 0 in the zeroed model, and exist
    // before any user starts.
    stranger.Replace("/shared/" + std::to_string(i) + "a", "");
  }

  std::vector<pid_t> processes;
  for (int i = 0; i < kProcesses; ++i) {
    const std::string arguments[] = {"shared_files", "users", std::to_string(fd),
                                     std::to_string(seed * kProcesses + i)};
    char* argv[5] = {};
    for (int a = 0; a < 4; ++a) argv[a] = const_cast<char*>(arguments[a].c_str());
    const int err =
        posix_spawn(&processes.emplace_back(), "/proc/self/exe", nullptr, nullptr, argv, environ);
    Check(err == 0, "users", "spawn");
  }
  std::mt19937 random(seed);
  const auto end = Clock::now() + duration;
  std::jthread changes([&] {
    while (!model->ends) {
      stranger.Change();
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  });
  while (!processes.empty()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    model->ends = Clock::now() > end;
    // Happens in one of 15 turns on average, and no more once the end has come.
    if (!model->ends && random() % 15 == 0) Disturb(cluster, random);
    std::erase_if(processes, [&](pid_t process) {
      int status = 0;
      if (waitpid(process, &status, WNOHANG) == 0) return false;
      // A process that ends before it was told to has failed, even with status 0.
      if (status == 0 && model->ends) return true;
      // It may hold a file's mutex, for which all others wait.
      for (const pid_t other : processes) kill(other, SIGKILL);
      _exit(1);
    });
  }
  changes.join();
  for (int i = 0; i < kFiles; ++i) {
    const File& file = model->files[i];
    const std::string path = "/shared/" + std::to_string(i) + (file.name ? "b" : "a");
    if (cluster.Contents(path) != std::string(file.bytes, file.size))
      Fail(path, "differs at the end");
  }
  printf("chunks of %lu bytes%s: %lu changes, %lu reads\n", options.chunkSize,
         options.dataInPrimaryFid ? ", the first bytes with the file" : "", model->changes.load(),
         model->reads.load());
  munmap(model, sizeof(Model));
  close(fd);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 4 && strcmp(argv[1], "users") == 0) return RunUsers(atoi(argv[2]), atoi(argv[3]));
  const int seconds = argc > 1 ? atoi(argv[1]) : 12;
  const int seed = argc > 2 ? atoi(argv[2]) : 1;
  const uint64_t chunks[] = {8192, 16384, 65536, 73728, 1 << 20, 256 << 20};
  for (size_t i = 0; i < std::size(chunks); ++i) {
    for (const bool inFile : {true, false}) {
      // Twelve runs share the time: 12 seconds give 12,000 / 6 / 2, or 1000 ms each.
      Run({.chunkSize = chunks[i], .dataInPrimaryFid = inFile},
          std::chrono::milliseconds(seconds * 1000 / std::size(chunks) / 2), seed + i);
    }
  }
  return 0;
}
