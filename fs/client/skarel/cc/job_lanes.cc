#include "fs/client/skarel/cc/job_lanes.h"

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"

namespace kivo::fs {
namespace {

constexpr size_t kThreads = 16;
// Of a thousand streams on several servers, those of one may keep a thread each, or more.
constexpr size_t kMostThreads = 1024;
constexpr size_t kMostAtPlace = 8;
// A silent server may lead hundreds of containers. Once there are many turns at all places
// together, a place has only one at a time, and from twice as many on for all consumers and users;
// then those that are stuck go on counting, too.
constexpr size_t kManyAtPlaces = 256;

}  // namespace

// One lane's. It ends with the lane's jobs, at a place after each: a lane may always have another.
struct JobLanes::Turn {
  std::shared_ptr<const void> owner;
  JobLanes& lanes;
  Lane lane;
  JobPlace place;
  std::weak_ptr<KivClient> client;  // the place's, which a turn that waits may outlive
};

// Those of one name, and the lanes that wait for one of them.
class JobLanes::Threads final : public LateCrew {
 public:
  using LateCrew::LateCrew;
  static Threads& Named(const char* name);

  void Enter(std::unique_ptr<Turn> turn);

 private:
  using Turns = std::vector<std::unique_ptr<Turn>>;

  // Turns that are stuck stop counting: all of them when another server has taken the container
  // over, else one after a second, the next after two more, then four... That is for those that
  // wait for something else, and a server that stays silent gets few threads more by it.
  struct Asked {
    std::vector<const Turn*> counted;
    std::deque<std::unique_ptr<Turn>> waiting;
    int master = -1;
    int looks = 0;  // since a turn has ended
    int patience = kFirstPatience;
  };
  static constexpr int kFirstPatience = 2;  // looks, of which there are two a second

  void LetIn(Asked* asked, Turns* turns);  // with the mutex held
  void Start(std::unique_ptr<Turn> turn);
  void Ended(const Turn& turn);
  void Looked() override;

  std::mutex mutex_;  // guards what follows
  std::map<JobPlace, Asked> asked_;
  size_t numAtPlaces_ = 0;  // turns that have begun, whether they count or not
};

JobLanes::Threads& JobLanes::Threads::Named(const char* name) {
  static std::mutex mutex;
  // Never destroyed: their threads end with the process.
  static auto& crews = *new std::map<std::string, Threads, std::less<>>;
  std::lock_guard lock(mutex);
  return crews.try_emplace(name, name, /*mostAtOnce=*/1, kMostThreads).first->second;
}

void JobLanes::Threads::LetIn(Asked* asked, Turns* turns) {
  while (!asked->waiting.empty() &&
         asked->counted.size() < (numAtPlaces_ < kManyAtPlaces ? kMostAtPlace : 1)) {
    ++numAtPlaces_;
    asked->counted.push_back(asked->waiting.front().get());
    turns->push_back(std::move(asked->waiting.front()));
    asked->waiting.pop_front();
  }
}

void JobLanes::Threads::Enter(std::unique_ptr<Turn> turn) {
  Turns turns;
  {
    std::lock_guard lock(mutex_);
    if (numAtPlaces_ >= 2 * kManyAtPlaces) turn->place.who = 0;
    Asked& asked = asked_[turn->place];
    asked.waiting.push_back(std::move(turn));
    LetIn(&asked, &turns);
  }
  for (auto& next : turns) Start(std::move(next));
}

void JobLanes::Threads::Start(std::unique_ptr<Turn> turn) {
  const auto run = [](void* arg, int) {
    std::unique_ptr<Turn> its(static_cast<Turn*>(arg));
    Threads& threads = its->lanes.threads_;
    const bool isDone = its->lanes.Drain(*its);
    threads.Ended(*its);
    if (!isDone) threads.Enter(std::move(its));  // behind those that wait
  };
  const AsyncTask task{run, turn.release()};
  if (HasThreads(kThreads)) return Add(task);
  g_WriteQueue.ScheduleAsyncRequest([task] { task.func(task.arg, 0); });
}

void JobLanes::Threads::Ended(const Turn& turn) {
  Turns turns;
  {
    std::lock_guard lock(mutex_);
    --numAtPlaces_;
    const auto at = asked_.find(turn.place);
    if (at == asked_.end()) return;  // it had stopped counting
    Asked& asked = at->second;
    std::erase(asked.counted, &turn);
    asked.looks = 0;
    asked.patience = kFirstPatience;
    LetIn(&asked, &turns);
    if (asked.counted.empty()) asked_.erase(at);
  }
  for (auto& next : turns) Start(std::move(next));
}

void JobLanes::Threads::Looked() {
  std::map<JobPlace, std::shared_ptr<KivClient>> clients;
  {
    std::lock_guard lock(mutex_);
    for (const auto& [place, asked] : asked_) {
      if (!asked.waiting.empty()) clients[place] = asked.waiting.front()->client.lock();
    }
  }
  std::map<JobPlace, int> masters;
  for (const auto& [place, client] : clients) {
    masters[place] = client ? client->cidCache_->KnownMaster(place.cid) : -1;
  }
  Turns turns;
  {
    std::lock_guard lock(mutex_);
    for (const auto& [place, master] : masters) {
      const auto at = asked_.find(place);
      if (at == asked_.end() || at->second.waiting.empty()) continue;
      Asked& asked = at->second;
      const int before = master == -1 ? -1 : std::exchange(asked.master, master);
      if (before != -1 && before != master) {
        asked.counted.clear();
      } else if (numAtPlaces_ < 2 * kManyAtPlaces && ++asked.looks == asked.patience) {
        asked.counted.erase(asked.counted.begin());
        asked.looks = 0;
        asked.patience *= 2;
      }
      LetIn(&asked, &turns);
    }
  }
  for (auto& next : turns) Start(std::move(next));
}

// Should two users have the same number, they are counted together.
JobLanes::JobLanes(const char* threadName, const SavedIdentity& user)
    : threads_(Threads::Named(threadName)),
      user_(user ? std::hash<std::string>()(user->userName) + user->userID : 0) {}

void JobLanes::Run(std::shared_ptr<const void> owner, Lane lane, std::function<void()> job,
                   const JobPlace& place) {
  {
    std::lock_guard lock(mutex_);
    const auto [jobs, isNew] = lanes_.try_emplace(lane);
    jobs->second.push_back(std::move(job));
    if (!isNew) return;
  }
  std::unique_ptr<Turn> turn(new Turn{std::move(owner), *this, lane, place, {}});
  if (place.who == 0) turn->place.who = user_;
  if (place.client) turn->client = place.client->weak_from_this();
  threads_.Enter(std::move(turn));
}

// False when the lane needs another turn.
bool JobLanes::Drain(const Turn& turn) {
  std::unique_lock lock(mutex_);
  auto& jobs = lanes_[turn.lane];
  for (bool isFirst = true; !jobs.empty(); isFirst = false, lock.lock()) {
    if (!isFirst && turn.place.client) return false;
    const std::function<void()> job = std::move(jobs.front());
    jobs.pop_front();
    lock.unlock();
    job();
  }
  lanes_.erase(turn.lane);
  return true;
}

}  // namespace kivo::fs
