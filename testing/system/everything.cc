// One process uses files, the calls for daemons, a table and a stream at once, for two users:
//
//   cluster --secure --renewals --servers 3 --replicas 3 --divas 3 --unrest --table /t
//           --stream /s:4 -- everything SECONDS
//
// Fails when something acknowledged is not read back, a call does not return, or the process keeps
// growing. With "leave" for the seconds it returns from main while all that is under way.
#include <kivo_daemon.h>
#include <pwd.h>
#include <streams.h>

#include <algorithm>
#include <future>
#include <map>
#include <random>
#include <thread>

#include "testing/clock/real_clock.h"
#include "testing/system/check.h"
#include "testing/system/footprint.h"
#include "testing/table_calls.h"

namespace {

using namespace kivo::pelq;  // NOLINT
using namespace std::chrono_literals;
using Clock = kivo::fs::RealClock;

// The limit holds for one round, or for Finish, not for the whole job: Run sets since_ anew before
// each of them.
constexpr auto kLongestRound = 100s;

struct User {
  const char* name;
  uid_t uid;
  gid_t gid;
};

// One thread's job: rounds until it is told to stop.
class Worker {
 public:
  Worker(const char* job, const User& user) : job_(job), user_(user), random_(user.uid) {}
  virtual ~Worker() = default;

  // Looks at `stop` between rounds, so a round under way is finished first. Setting since_ again
  // before Finish gives the last checks their own full time; without it they would be charged with
  // the last round's time too.
  void Run(const std::atomic<bool>& stop) {
    for (; !stop; ++rounds_) {
      since_ = Clock::now();
      Round();
      longest_ = std::max(longest_, Clock::now() - since_.load());
      std::this_thread::sleep_for(10ms);
    }
    since_ = Clock::now();
    Finish();
    done_ = true;
  }

  bool done() const { return done_; }
  int rounds() const { return rounds_; }
  // Called from main's thread while the worker is busy, which is why it reads atomics alone. A
  // worker stuck inside a blocking call can't be ended from outside, so the whole process aborts
  // with the job's name.
  void CheckProgress() const {
    if (done_ || Clock::now() - since_.load() < kLongestRound) return;
    fprintf(stderr, "%s of %s: round %d does not end\n", job_, user_.name, rounds());
    abort();
  }
  void Print() const {
    printf("%s of %s: %d rounds, the longest %.1f s\n", job_, user_.name, rounds(),
           std::chrono::duration<double>(longest_).count());
  }

 protected:
  virtual void Round() = 0;
  virtual void Finish() = 0;

  // Gives 1 to `most` bytes: the low byte of the round number throughout, with a random byte at 0,
  // 61, 122 and so on. In round 3 a stale block from round 2 shows up as twos among threes. The
  // generator is seeded with the user's id, so the lengths repeat from run to run.
  std::string Noise(size_t most) {
    std::string bytes(1 + random_() % most, static_cast<char>(rounds()));
    for (size_t i = 0; i < bytes.size(); i += 61) bytes[i] = static_cast<char>(random_());
    return bytes;
  }
  std::string Name(const char* prefix) const { return prefix + std::string(user_.name); }

  const char* const job_;
  const User user_;
  std::mt19937 random_;

 private:
  std::atomic<int> rounds_ = 0;
  std::atomic<Clock::time_point> since_ = Clock::now();
  // Not atomic, unlike its neighbours: the worker's thread writes it, so Print may be called only
  // after done() has been seen true.
  Clock::duration longest_{};
  std::atomic<bool> done_ = false;
};

// Holds what was written, and belongs to its writer.
void CheckFile(hdfsFS fs, const std::string& path, const std::string& bytes, const User& user) {
  const hdfsFile file = hdfsOpenFile(fs, path.c_str(), O_RDONLY, 0, 0, 0);
  CHECK(file);
  // One byte more than expected, so that a file that is too long is noticed: for 10 bytes 11 are
  // asked for, and an answer of 11 fails as much as one of 9.
  std::string found(bytes.size() + 1, 0);
  CHECK(hdfsRead(fs, file, found.data(), found.size()) == std::ssize(bytes));
  CHECK(found.starts_with(bytes) && hdfsCloseFile(fs, file) == 0);
  hdfsFileInfo* info = hdfsGetPathInfo(fs, path.c_str());
  CHECK(info && strcmp(info->mOwner, user.name) == 0);
  hdfsFreeFileInfo(info, 1);
}

// Each user has four files that are replaced in turn, so round 5 rewrites file-1. files_ holds the
// latest contents of each for Finish.
class Files : public Worker {
 public:
  explicit Files(const User& user) : Worker("files", user) { CHECK(fs_); }

 private:
  void Round() override {
    const std::string path = Name("/all/file-") + std::to_string(rounds() % 4),
                      bytes = Noise(1 << 19);
    // The name is not there in a first round on an empty directory, hence ENOENT. Deleting first
    // makes the open below create a new file instead of overwriting one.
    CHECK(hdfsDelete(fs_, path.c_str(), 0) == 0 || errno == ENOENT);
    const hdfsFile file = hdfsOpenFile(fs_, path.c_str(), O_WRONLY, 0, 0, 1 << 17);
    CHECK(file && hdfsWrite(fs_, file, bytes.data(), bytes.size()) == std::ssize(bytes));
    CHECK(hdfsCloseFile(fs_, file) == 0);
    // Remembered only after write and close have both succeeded, as from here on the bytes count
    // as acknowledged.
    CheckFile(fs_, path, files_[path] = bytes, user_);
  }
  void Finish() override {
    // A new connection, so that the last check does not go through the one that wrote the files.
    const hdfsFS fresh = hdfsConnectNewInstance("default", 0);
    for (const auto& [path, bytes] : files_) CheckFile(fresh, path, bytes, user_);
    CHECK(hdfsDisconnect(fresh) == 0 && hdfsDisconnect(fs_) == 0);
  }

  const hdfsFS fs_ = hdfsConnectAsUser("default", 0, user_.name);
  std::map<std::string, std::string> files_;
};

// Writes by callback, and reads blocking.
class Daemon : public Worker {
 public:
  // Runs on main's thread and needs /all to exist already. The credentials got here are handed to
  // the later calls and given back in Finish.
  Daemon(const User& user, hdfsFS fs) : Worker("daemon", user), fs_(fs) {
    pathwalk_resp_t found;
    CHECK(pathwalk(fs_, "/all", 1, &found) == 0);
    directory_ = found.fid;
    FuseCreds who{user.uid, user.gid, 0};
    CHECK(Call(get_client_creds, &who, &creds_) == 0);
  }

 private:
  // Makes a callback call blocking. The lambda captures nothing, so it can become a plain function
  // pointer, and it finds the Answer through `arg`. Waiting here keeps the Answer, and whatever
  // the arguments point to, alive until the result is in.
  template <class Entry, class... Args>
  int Call(Entry entry, Args... args) {
    Answer answer;
    entry(
        fs_, args..., [](void* arg, int result) { Answer::Ended(result, nullptr, arg); }, &answer,
        nullptr);
    return answer.Wait();
  }

  // The name is the same in each round and is not removed, so from the second round on the create
  // has to succeed for a file that exists.
  void Round() override {
    const std::string name = Name("daemon-");
    std::string bytes = Noise(1 << 18);
    FuseFid fid;
    FuseFileAttr attr;
    hdfsFile file;
    CHECK(Call(create_async_ll, &directory_, name.c_str(), 0, 0, S_IFREG | 0644, nullptr, nullptr,
               &fid, &attr, creds_) == 0);
    CHECK(attr.stbuf.st_uid == user_.uid);
    // O_TRUNC matters because lengths vary: if 100 bytes were followed by 40, the read below would
    // ask for 41, get 41 and fail.
    CHECK(Call(open_async_ll, &fid, O_RDWR | O_TRUNC, 0, nullptr, nullptr, 0, false, &file,
               creds_) == 0);
    iovec data{bytes.data(), bytes.size()};
    CHECK(Call(writev_async_ll, file, &data, 1, 0, bytes.size(), creds_) == std::ssize(bytes));
    CHECK(Call(flush_async_ll, file) == 0);

    std::string found(bytes.size() + 1, 0);
    // fuseRead takes no credentials, unlike the calls above, so the thread itself is given the
    // user's ids first.
    CHECK(fusePopulateUserInfo(fs_, user_.uid, user_.gid, 0) == 0);
    CHECK(fuseRead(fs_, file, found.data(), found.size(), 0, 0, 1) == std::ssize(bytes));
    CHECK(found.starts_with(bytes) && Call(closefile_async_ll, file, true, creds_) == 0);
    last_ = std::move(bytes);
  }
  void Finish() override {
    const hdfsFS fresh = hdfsConnectNewInstance("default", 0);
    CheckFile(fresh, Name("/all/daemon-"), last_, user_);
    CHECK(hdfsDisconnect(fresh) == 0);
    // fs_ stays connected, since main passes the same one to the Daemon workers of both users.
    clear_client_creds(fs_, creds_);
  }

  const hdfsFS fs_;
  FuseFid directory_;
  void* creds_;
  std::string last_;
};

class Table : public Worker {
 public:
  explicit Table(const User& user) : Worker("table", user) {
    CHECK(pelq_connection_create(nullptr, nullptr, &connection_, user.name) == 0);
    CHECK(pelq_client_create(connection_, &client_) == 0);
  }

 private:
  // Each round has a later time, so that it wins over what an earlier one sends twice.
  void Round() override {
    // A callback gets the address of `answer`, so a Put must not move. Nodes of a std::map stay
    // where they are while others are added.
    struct Put {
      std::string key, value;
      hb_put_t handle;
      Answer answer;
    };
    std::map<std::string, Put> puts;
    for (int i = 0; i < 20; ++i) {
      const std::string key = Name("") + std::to_string(random_() % 200);
      // Puts of one round share one timestamp, so two for the same key would leave open which
      // value wins. The key is skipped, and a round sends between 1 and 20 puts.
      if (puts.contains(key)) continue;
      Put& put = puts[key];
      put.handle =
          NewPut("/t", put.key = key, CellOf("f", "q", put.value = Noise(300), 1 + rounds()));
      hb_mutation_send(client_, put.handle, &Answer::OfRow, &put.answer);
    }
    // Flushed before the waiting starts, so that no put is still held back in the client while its
    // answer is awaited.
    CHECK(Await(hb_client_flush, client_) == 0);
    // rows_ takes over a value only once its put was answered with 0; Scan compares the table with
    // exactly these.
    for (auto& [key, put] : puts) {
      CHECK(put.answer.Wait() == 0 && hb_mutation_destroy(put.handle) == 0);
      rows_[key] = put.value;
    }
    // There is always a first one, as the first pass of the loop above can't meet a duplicate.
    const Put& some = puts.begin()->second;
    Row row;
    CHECK(Fetch(client_, NewGet("/t", some.key), &row) == 0 && row.cells.at(0).value == some.value);
    if (rounds() % 8 == 0) Scan();
  }
  // The table holds rows of both users, told apart by the key's prefix; neither "daemon" nor "bin"
  // begins with the other. A key that comes twice fails at the emplace, and a lost or an unknown
  // row at the comparison, so the table must start without rows of these users.
  void Scan() {
    std::vector<Row> all;
    CHECK(ScanAll(NewScanner(client_, "/t"), &all) == 0);
    std::map<std::string, std::string> mine;
    for (const Row& row : all) {
      if (row.key.starts_with(user_.name))
        CHECK(mine.emplace(row.key, row.cells.at(0).value).second);
    }
    CHECK(mine == rows_);
  }
  void Finish() override {
    Scan();
    // The client goes first, as it was created from the connection.
    CHECK(Await(hb_client_destroy, client_) == 0 && pelq_connection_destroy(connection_) == 0);
  }

  pelq_connection_t connection_;
  pelq_client_t client_;
  std::map<std::string, std::string> rows_;
};

// A producer, and a group of two that reads what was acknowledged before the next is sent.
class Stream : public Worker {
 public:
  explicit Stream(const User& user) : Worker("stream", user) {}

 private:
  using Place = std::pair<int, int64_t>;  // partition and offset
  struct Message {
    std::string value;
    std::promise<Place> place;
  };

  // Called from the first round and not from the constructor, because constructors run on main's
  // thread.
  void Open() {
    fs_ = hdfsConnectAsUser("default", 0, user_.name);
    CHECK(hdfsExists(fs_, "/s") == 0);  // the thread is the user's now
    streams_config_t config;
    CHECK(streams_config_create(&config) == 0);
    // A group without a committed offset then starts at the oldest message. Otherwise one sent
    // before the members had their partitions could be passed over, and Round would wait for it in
    // vain.
    CHECK(streams_config_set(config, "auto.offset.reset", "earliest") == 0);
    CHECK(streams_config_set(config, "enable.auto.commit", "false") == 0);
    // Both members join one group and share the partitions of the topic; the other user's group is
    // separate.
    CHECK(streams_config_set(config, "group.id", user_.name) == 0);
    CHECK(streams_producer_create(config, &producer_) == 0);
    const std::string topic = Name("/s:");
    const char* name = topic.c_str();
    int partitions;
    CHECK(streams_producer_get_num_partitions(producer_, name, &partitions) == 0);
    CHECK(streams_topic_partition_create(name, -1, &topic_) == 0);
    for (streams_consumer_t& member : members_) {
      CHECK(streams_consumer_create(config, &member) == 0);
      CHECK(streams_consumer_subscribe_topics(member, &name, 1, nullptr, nullptr, nullptr) == 0);
    }
    CHECK(streams_config_destroy(config) == 0);
  }

  void Round() override {
    if (rounds() == 0) Open();
    // Tells the round where a message was stored. The promise is moved out of the Message before
    // it is set, because the round may go on at once and destroy `messages` while set_value is
    // still returning.
    const auto stored = [](int32_t err, void* record, int partition, int64_t offset, void* sent) {
      CHECK(err == 0 && streams_producer_record_destroy(record) == 0);
      std::promise(std::move(static_cast<Message*>(sent)->place)).set_value({partition, offset});
    };
    // Made at its full size, since the callbacks get pointers to its elements and growing would
    // move them.
    std::vector<Message> messages(30);
    std::vector<std::future<Place>> places;
    for (Message& message : messages) {
      message.value = Noise(200);
      places.push_back(message.place.get_future());
      streams_producer_record_t record;
      CHECK(streams_producer_record_create(topic_, nullptr, 0, message.value.data(),
                                           message.value.size(), &record) == 0);
      CHECK(streams_producer_send(producer_, record, stored, &message) == 0);
    }
    CHECK(streams_producer_flush(producer_) == 0);
    for (size_t i = 0; i < messages.size(); ++i) {
      // Waits for the callback of message i. Two messages with the same partition and offset would
      // make the emplace fail.
      CHECK(unread_.emplace(places[i].get(), messages[i].value).second);
    }
    // Ends only when each message of this round has been read by one of the members. If one is
    // lost the loop goes on until CheckProgress aborts the process.
    while (!unread_.empty()) {
      for (streams_consumer_t member : members_) {
        while (Poll(member)) {
        }
      }
    }
    // It may fail while the group shares its partitions anew; they are read again then.
    if (rounds() % 4 == 0) streams_consumer_commit_all_sync(members_[rounds() / 4 % 2]);
  }

  // Returns whether messages came, so that the caller drains one member before turning to the
  // next. `count` is first the number of records and then that of the messages in the first.
  bool Poll(streams_consumer_t member) {
    streams_consumer_record_t* records;
    uint32_t count, size;
    CHECK(streams_consumer_poll(member, 10, &records, &count) == 0);
    if (count == 0) return false;
    CHECK(streams_consumer_record_get_message_count(records[0], &count) == 0);
    for (uint32_t i = 0; i < count; ++i) {
      Place place;
      void *partition, *value;
      CHECK(streams_consumer_record_get_topic_partition(records[0], &partition) == 0);
      CHECK(streams_topic_partition_get_partition_id(partition, &place.first) == 0);
      CHECK(streams_msg_get_offset(records[0], i, &place.second) == 0);
      CHECK(streams_msg_get_value(records[0], i, &value, &size) == 0);
      // Takes the message off the list. One delivered again, say (2, 57) after the partitions were
      // shared anew, is no longer there and passes; one still on the list must have the value that
      // was sent.
      const auto sent = unread_.extract(place);
      CHECK(!sent || sent.mapped() == std::string_view(static_cast<char*>(value), size));
    }
    CHECK(streams_consumer_record_destroy(records[0]) == 0);
    return count > 0;
  }

  // Relies on Open, and so on at least one round having run; main sees to that by waiting for two.
  void Finish() override {
    for (streams_consumer_t member : members_) CHECK(streams_consumer_destroy(member) == 0);
    CHECK(streams_producer_destroy(producer_) == 0 && streams_topic_partition_destroy(topic_) == 0);
    CHECK(hdfsDisconnect(fs_) == 0);
  }

  hdfsFS fs_;
  streams_producer_t producer_;
  streams_topic_partition_t topic_;
  streams_consumer_t members_[2];
  std::map<Place, std::string> unread_;
};

}  // namespace

int main(int argc, char** argv) {
  CHECK(argc == 2);
  const bool leaves = strcmp(argv[1], "leave") == 0;
  init_params_t params{};
  params.asyncMode = true;
  hdfsFS daemons;
  CHECK(fuseInit(nullptr, &params) == 0 && fuseConnectCluster("default", &daemons, nullptr) == 0);
  // Has to come before the Daemon workers are made, as they look it up. Its mode lets both users
  // create files in it, and EEXIST allows for an earlier run.
  CHECK(fuseCreateDirectory(daemons, "/all", 0, 0777) == 0 || errno == EEXIST);

  // Not destroyed: the workers may outlive main.
  static std::atomic<bool> stop = false;
  static auto& workers = *new std::vector<std::unique_ptr<Worker>>;
  for (const char* name : {"daemon", "bin"}) {
    const passwd* known = getpwnam(name);
    CHECK(known);
    // The ids are copied at once, because the next getpwnam may overwrite what `known` points to.
    // The name is a literal and stays valid.
    const User user{name, known->pw_uid, known->pw_gid};
    workers.push_back(std::make_unique<Files>(user));
    workers.push_back(std::make_unique<Daemon>(user, daemons));
    workers.push_back(std::make_unique<Table>(user));
    workers.push_back(std::make_unique<Stream>(user));
  }
  // Detached, as main may return while they run, and destroying a joinable std::thread would
  // terminate the process. Their end is seen through done() instead.
  for (auto& worker : workers) std::thread(&Worker::Run, worker.get(), std::cref(stop)).detach();

  // Waits until the time is over and `isFar` holds for all workers, looking for stuck ones every
  // 50 ms. A worker that hangs thus ends the wait by aborting.
  const auto watch = [&](Clock::duration atLeast, auto isFar) {
    for (const auto end = Clock::now() + atLeast;
         Clock::now() < end || !std::ranges::all_of(workers, isFar);) {
      std::this_thread::sleep_for(50ms);
      for (const auto& worker : workers) worker->CheckProgress();
    }
  };
  // For "60" the first wait is at least 20 s and the second 40 s. atoi makes 0 of "leave", so then
  // the two rounds alone decide.
  const std::chrono::milliseconds duration(1000 * atoi(argv[1]));
  // After two rounds each worker has its connections and has used them, so their cost is already
  // part of the early footprint.
  watch(duration / 3, [](const auto& worker) { return worker->rounds() >= 2; });
  if (leaves) return 0;
  const Footprint early = Footprint::Take();
  watch(duration * 2 / 3, [](const auto&) { return true; });
  // Taken before `stop` is set, so that both footprints show the workers in full activity. Memory
  // may have grown by 16 << 10 KiB, which is 16 MiB.
  const Footprint late = Footprint::Take();
  stop = true;
  watch(0s, [](const auto& worker) { return worker->done(); });

  for (const auto& worker : workers) worker->Print();
  early.Print("early");
  late.Print("late");
  // Connections and the threads of consumers' jobs come and go.
  CHECK(late.kib <= early.kib + (16 << 10) && late.files <= early.files + 8 &&
        late.threads <= early.threads + 16);
}
