// Key-value tables as a program uses them that knows only the installed headers: all forms of all
// operations beside a map, for both types of keys.
//
//   kv_program [SECONDS [SEED]]
#include <kvtable.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <utility>

#include "fs/proto/fileserver.pb.h"

using namespace kivo::fs;  // NOLINT: this program is about nothing else

namespace {

// Drives two tables, one for each key type, with random operations and repeats their changes on a
// std::map, which then tells what lookups and scans must return. main alternates Step between the
// two runs until the time is over, lets a forked child find that the inherited client refuses
// work, and has End compare and delete the tables. Forms that answer through callbacks are turned
// into blocking ones by Waiter, so a Run has one operation under way at a time.
unsigned seed;

// Evaluates its condition in every build, unlike assert, so conditions may hold calls that do the
// work. _Exit runs no destructors or exit handlers, which lets it end the process from a callback
// or a forked child too.
#define REQUIRE(condition)                                                     \
  if (!(condition)) {                                                          \
    fprintf(stderr, "line %d, seed %u: not %s\n", __LINE__, seed, #condition); \
    _Exit(1);                                                                  \
  }

using Model = std::map<unsigned, std::string>;

// Waits for callbacks of either kind, one at a time.
struct Waiter final : KvScannerCallback {
  // The library hands the pointer back untyped, so callers must pass the Waiter itself.
  static void Tell(void* waiter, int err) { static_cast<Waiter*>(waiter)->OnDone(err); }
  // Nothing is taken from batches here, as Scan reads its own list after Wait.
  void OnBatch(KvList*, int) override {}
  // A negative error would look like "no answer yet" to Wait, which would then block forever.
  void OnDone(int err) override {
    REQUIRE(err >= 0);
    std::lock_guard lock(mutex);
    result = err;
    told.notify_one();
  }
  // Takes the answer and sets result back to -1 for the next operation. A callback that came
  // before the call isn't missed, since the condition is tested before sleeping.
  int Wait() {
    std::unique_lock lock(mutex);
    told.wait(lock, [&] { return result >= 0; });
    return std::exchange(result, -1);
  }

  std::mutex mutex;
  std::condition_variable told;
  int result = -1;
};

// The forms that give up while a server is away are tried again.
template <class Step>
int Stubbornly(const Step& step) {
  // Tries 601 times at most, with 60 seconds of pauses, and then returns the last error. ENOENT
  // and ENOSPC are real answers, a missing key and a scan with more to come, so they end the loop
  // at once.
  for (int tries = 0;; ++tries) {
    const int err = step();
    if (err == 0 || err == ENOENT || err == ENOSPC || tries == 600) return err;
    usleep(100'000);
  }
}

class Run {
 public:
  // The name is kept as a pointer and must outlive the Run; main passes literals.
  Run(KivClient* client, const char* name, FSKeyType type) : client_(client), name_(name) {
    creds_.set_uid(getuid());
    creds_.add_gids(getgid());
    REQUIRE(table_.Init(client, "/kv", name, type, &creds_, queue_.get()) == 0);
  }

  void Step(std::mt19937& random) {
    // With 40 keys, changes often hit existing ones. Keys from 22 * 0x6000000 on have the top bit
    // set, so signed comparison would put them out of order, while 39 * 0x6000000 still fits into
    // 32 bits. Of 20 draws, one scans, seven look up, eight insert and four delete.
    const unsigned key = random() % 40 * 0x6000000u, form = random() % 3, what = random() % 20;
    if (what == 0) return Scan(form == 0);
    if (what < 8) return Lookup(key, form);
    const bool inserts = what < 16;
    // At most 49 bytes, which fits the buffer in Lookup. The value may be empty or consist of zero
    // bytes, so its length has to be carried along.
    const std::string value(random() % 50, static_cast<char>(random()));
    // Trying again does no harm, as the same value is put or the same key removed. Deleting an
    // absent key must also yield 0, because the model isn't asked first.
    REQUIRE(Stubbornly([&] {
              if (form == 0)
                return inserts ? table_.Insert(key, value.data(), value.size())
                               : table_.Delete(key);
              if (form == 1)
                return inserts ? table_.SyncInsert(key, value.data(), value.size())
                               : table_.SyncDelete(key);
              // change_ is in use until the callback comes, so Wait has to precede the next
              // change.
              inserts ? table_.InsertAsync(key, value.data(), value.size(), Waiter::Tell, &waiter_,
                                           &change_)
                      : table_.DeleteAsync(key, Waiter::Tell, &waiter_, &change_);
              return waiter_.Wait();
            }) == 0);
    // The model follows only after success. The casts to void give both branches the same type.
    inserts ? void(model_[key] = value) : void(model_.erase(key));
  }

  // Threads of the parent don't exist in the child, so operations there must fail with ENOTCONN
  // instead of waiting for an answer.
  void Fork() {
    if (fork() == 0) {
      // A child that hangs is killed by the signal, which gives the parent a status other than 0.
      alarm(20);
      KVTable<unsigned> another;
      REQUIRE(another.Init(client_, "/kv", name_, UintKey, &creds_, queue_.get()) == ENOTCONN);
      REQUIRE(table_.Insert(0, "", 0) == ENOTCONN && table_.SyncDelete(0) == ENOTCONN);
      table_.DeleteAsync(0, Waiter::Tell, &waiter_, &change_);
      REQUIRE(waiter_.Wait() == ENOTCONN);
      KVScanner<unsigned> scanner;
      REQUIRE(scanner.Init(&table_, &creds_, client_, queue_.get(), &waiter_, nullptr) == 0 &&
              scanner.DoScan() == ENOTCONN);
      // Leaves without the destructors and exit handlers of the parent's copied state, and keeps
      // the child out of the rest of main.
      _exit(0);
    }
    int status;
    // Fails for a child that broke a REQUIRE or was killed, and also if fork itself failed, since
    // there is nothing to wait for then.
    REQUIRE(wait(&status) > 0 && status == 0);
  }

  void End() {
    Scan(true);
    Scan(false);
    bool empty;
    REQUIRE(KVTable<unsigned>::IsEmpty(client_, "/kv", name_, &empty) == 0 &&
            empty == model_.empty());
    const int err = table_.DeleteKv();
    REQUIRE(err == ENOENT || (err == 0 && !table_.Exist()));  // the first after a lost reply
  }

 private:
  void Lookup(unsigned key, unsigned form) {
    char value[64];
    // Goes in as the size of the buffer and is read back as the length of the value.
    size_t length = sizeof value;
    const int err = Stubbornly([&] {
      if (form == 0) return table_.Lookup(key, value, &length);
      if (form == 1) return table_.SyncLookup(key, value, &length);
      table_.LookupAsync(key, value, &length, Waiter::Tell, &waiter_, &lookup_);
      return waiter_.Wait();
    });
    REQUIRE(model_.contains(key) ? err == 0 && model_[key] == std::string(value, length)
                                 : err == ENOENT);
  }

  // Walks the table and the model side by side. One form reports to the callback object, the other
  // to the function Tell; both end in the same Waiter.
  void Scan(bool byObject) {
    KVScanner<unsigned> scanner;
    KVScannerWA<unsigned> wa;
    KvList list;
    REQUIRE((byObject ? scanner.Init(&table_, &creds_, client_, queue_.get(), &waiter_, &list)
                      : scanner.Init(&table_, &creds_, client_, queue_.get(), &list, &wa,
                                     Waiter::Tell, &waiter_)) == 0);
    Model::iterator next = model_.begin();
    while (!scanner.ScanComplete()) {
      const int err = Stubbornly([&] {
        // The outcome of Next comes through the callback, so the comma expression just supplies
        // true.
        REQUIRE(byObject ? scanner.DoScan() == 0 : (scanner.Next(), true));
        return waiter_.Wait();
      });
      // ENOSPC says that the list is full and the scan goes on from there; 0 belongs to the last
      // batch.
      REQUIRE(err == (scanner.ScanComplete() ? 0 : ENOSPC));
      // next isn't reset between batches, so the list must hold just the newest entries each time.
      for (const KvMsg& entry : list.entries()) {
        // Entries must come in the map's ascending unsigned order. The field that the key type
        // doesn't use reads as 0, so the sum serves both types.
        REQUIRE(next != model_.end() &&
                entry.key().intkey() + entry.key().longkey() == next->first);
        REQUIRE(entry.value() == next++->second);
      }
    }
    REQUIRE(next == model_.end());
  }

  KivClient* const client_;
  const char* const name_;
  // Initialized from client_, which therefore has to be declared before it.
  const std::shared_ptr<RpcEventQueue> queue_ = NewRpcEventQueue(client_);
  CredentialsMsg creds_;
  KVTable<unsigned> table_;
  Model model_;
  Waiter waiter_;
  KVStoreMultiopWA change_;
  KVStoreLookupWA lookup_;
};

}  // namespace

int main(int argc, char** argv) {
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(argc > 1 ? atoi(argv[1]) : 3);
  seed = argc > 2 ? atoi(argv[2]) : std::random_device()();
  std::mt19937 random(seed);
  hdfsFS fs = hdfsConnect("default", 0);
  REQUIRE(fs && hdfsCreateDirectory(fs, "/kv") == 0);
  Run runs[] = {{GetClientOfFS(fs), "short", UintKey}, {GetClientOfFS(fs), "long", LongKey}};
  for (int step = 0; std::chrono::steady_clock::now() < end; ++step) {
    runs[step % 2].Step(random);
    usleep(1000);
  }
  runs[0].Fork();
  for (Run& run : runs) run.End();
  REQUIRE(hdfsDisconnect(fs) == 0);
}
