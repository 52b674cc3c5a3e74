#include "fs/client/fileclient/cc/tableapi/table_cache.h"

#include <future>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/tableapi/handle.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/common/futex.h"

namespace kivo::fs {
namespace {

// Lets go of tables on the pool, so that no call that asks for one waits for the close of another.
class KivoDBInodeFlusherHandle final : public KivoDBHandle {
 public:
  static void Close(std::vector<TableRef> tables) {
    if (tables.empty()) return;
    KivoThreadPool::EnqueuePastLimit(new KivoDBInodeFlusherHandle(std::move(tables)));
  }
  void doWork() override { delete this; }

 private:
  explicit KivoDBInodeFlusherHandle(std::vector<TableRef> tables)
      : KivoDBHandle(PELQ_HANDLE_TYPE::INODE_FLUSHER), tables_(std::move(tables)) {}

  const std::vector<TableRef> tables_;
};

// Sends what is buffered for a user's tables, and waits for that, but no longer than a host may be
// made to, and hardly for what others have put.
class FinalFlush {
 public:
  static void Run(KivClient& client, std::vector<TableRef> tables) {
    auto* flush = new FinalFlush(client, std::move(tables));
    const std::future<void> ended = flush->ended_.get_future();
    flush->op_.Start(MyQueueOr(GetYormCpuQid(0)), flush->SendAll(), &Ended, flush);
    ended.wait_for(std::chrono::seconds(30));
  }

 private:
  FinalFlush(KivClient& client, std::vector<TableRef> tables) : tables_(std::move(tables)) {
    op_.Enter(client, tables_.front()->writer);
  }

  Task<int> SendAll() {
    const auto send = [this](Op& op, size_t i) {
      return ops::FlushBeforeScan(op, *tables_[i]->inode, "", "");
    };
    co_return co_await Parallel(op_, tables_.size(), tables_.size(), send);
  }

  // The tables go on the pool: to close one may take a while.
  static void Ended(void* arg, int) {
    const std::unique_ptr<FinalFlush> flush(static_cast<FinalFlush*>(arg));
    flush->ended_.set_value();
    KivoDBInodeFlusherHandle::Close(std::move(flush->tables_));
  }

  std::vector<TableRef> tables_;
  Op op_;
  std::promise<void> ended_;
};

// Opens a table again, for its user. If that leads to the same table and the same user, its time
// begins anew; else it ends when it would have, and whoever comes next opens what is there then.
// Until that is known the table stays usable: it may take as long as nobody answers, and no send is
// to wait for it. But who is silent may be gone for good, and the path lead elsewhere by then: so
// the first use after another hour begins anew, and what was begun before has no effect.
class Renewal final : public Op {
 public:
  static void StartIfDue(const TableRef& table) {
    constexpr uint64_t kHour = 3'600'000;
    const uint64_t now = table->lastUse;
    uint64_t due = table->renewTime;
    if (now <= due || !table->renewTime.compare_exchange_strong(due, now + kHour)) return;
    auto* renewal = new Renewal(table);
    table->renewal = renewal;
    renewal->Start(
        QueueOf(table->inode->primaryFid_), renewal->Run(), &Ended, renewal,
        {.postFirst = true, .asIfWaiting = true, .stop = &table->kivClient->closeInProgress});
  }

 private:
  explicit Renewal(const TableRef& table) : path_(table->name), table_(table) {
    Enter(*table->kivClient, table->writer);
  }

  Task<int> Run() {
    InodeRef found;
    const int err = co_await ops::OpenTable(*this, path_, &found);
    const TableRef table = table_.lock();
    if (!table || table->renewal != this) co_return err;
    if (err == 0 && table->inode.get() == found.get() && table->uid == uid()) {
      table->BeginTime(NowMillis());
    }
    table->renewal = nullptr;
    co_return err;
  }
  static void Ended(void* self, int) { delete static_cast<Renewal*>(self); }

  const std::string path_;
  const std::weak_ptr<KivoDBTableInode> table_;  // it does not count as in use
};

}  // namespace

void KivoDBTableInode::BeginTime(uint64_t now) {
  const uint64_t time = std::max(ClientSettings().tableOpenThresholdSec, 0) * uint64_t{1000};
  expireTime = now + time;
  renewTime = now + time - time / 4;
}

int KivoDBTableInode::GetFamilyId(StringRef family, int* id) const {
  return AsUser(user, *kivClient, [&] { return apiCommonGetFamilyId(*inode, family, id); });
}

int OpenTableAs(const UserRef& user, KivClient& client, const std::string& path, InodeRef* table) {
  return AsUser(user, client, [&] {
    const int err = apiCommonOpenTable(client, path, table);
    if (err != 0) {
      KTRACE(LibHdfsApi, Err, "Could not open table %s. err = %s(%d)", path.c_str(), STRERROR(err),
             err);
    }
    return err;
  });
}

int MapTableName(StringRef name, std::string* mapped, StringRef* path) {
  *path = {};
  if (!name.empty() && name.find('\0') == name.npos) {
    *path = name.starts_with('/') ? name : StringRef(*mapped = getTablePath(name).value_or(""));
  }
  if (!path->empty()) return 0;
  KTRACE(LibHdfsApi, Err, "Table %s could not be interpretted as Kivo Table",
         NameText(name).c_str());
  return EINVAL;
}

// With the mutex held, if only shared.
TableRef KivoDBTableCache::Find(StringRef path) const {
  const auto found = lookupMap_.find(path);
  const uint64_t now = NowMillis();
  if (found == lookupMap_.end()) return nullptr;
  // In this order, since a renewal sets the time before it ends.
  if (!found->second->renewal && found->second->expireTime < now) return nullptr;
  std::atomic<uint64_t>& lastUse = found->second->lastUse;
  if (lastUse.load(std::memory_order_relaxed) != now) lastUse = now;
  return found->second;
}

int KivoDBTableCache::getKivoTableInode(StringRef path, TableRef* table, ClientAsyncHandle* job) {
  TableRef found;
  if (std::shared_lock shared(mutex_); (found = Find(path))) {
    shared.unlock();
    Renewal::StartIfDue(found);
    *table = std::move(found);
    return 0;
  }
  if (KivoThreadPool::IsOnClientQueue()) return EDEADLK;

  Lock lock(mutex_);
  if (const auto opening = opening_.find(path); job && opening != opening_.end()) {
    opening->second.push_back(job);
    return kBeingOpened;
  }
  MayWaitHere();
  opened_.wait(lock, [&] { return !opening_.contains(path); });
  found = Find(path);
  if (found) {
    lock.unlock();
  } else {
    const auto mine = opening_.try_emplace(std::string(path)).first;
    lock.unlock();
    const int err = Guarded([&] { return Open(mine->first, &found); });
    lock.lock();
    const std::vector<ClientAsyncHandle*> jobs = std::move(mine->second);
    opening_.erase(mine);
    opened_.notify_all();
    lock.unlock();
    for (ClientAsyncHandle* waiting : jobs) KivoThreadPool::EnqueuePastLimit(waiting);
    if (err != 0) return err;
  }
  *table = std::move(found);
  return 0;
}

int KivoDBTableCache::Open(const std::string& path, TableRef* table) {
  auto entry = std::make_shared<KivoDBTableInode>();
  entry->kivClient = kivClient_;
  entry->user = user_;
  entry->name = path;
  if (int err = OpenTableAs(user_, *kivClient_, path, &entry->inode)) return err;
  const auto nameUser = [&] { return kivClient_->NameCaller(&entry->writer, &entry->uid); };
  if (int err = AsUser(user_, *kivClient_, nameUser)) return err;
  entry->lastUse = NowMillis();
  entry->BeginTime(entry->lastUse);

  Lock lock(mutex_);
  TableRef aged = std::exchange(lookupMap_[path], entry);
  std::vector<TableRef> surplus = getOverflowInodes();
  lock.unlock();
  if (aged) surplus.push_back(std::move(aged));
  KivoDBInodeFlusherHandle::Close(std::move(surplus));
  *table = std::move(entry);
  return 0;
}

// Takes out those that are too many and that nobody uses, the longest unused first.
std::vector<TableRef> KivoDBTableCache::getOverflowInodes() {
  const int limit = getMaxThreadPoolQueueSize();
  if (limit <= 0 || std::ssize(lookupMap_) <= limit) return {};
  std::vector<TableRef> unused;
  for (const auto& [path, table] : lookupMap_) {
    if (table.use_count() == 1) unused.push_back(table);
  }
  const auto end = unused.begin() + std::min(unused.size(), lookupMap_.size() - limit);
  std::partial_sort(unused.begin(), end, unused.end(),
                    [](const TableRef& a, const TableRef& b) { return a->lastUse < b->lastUse; });
  unused.erase(end, unused.end());
  for (const TableRef& table : unused) lookupMap_.erase(table->name);
  return unused;
}

void KivoDBTableCache::Expire(StringRef path, const KivoDBTableInode* only) {
  TableRef expired;  // goes after the lock
  const Lock lock(mutex_);
  const auto found = lookupMap_.find(path);
  if (found == lookupMap_.end() || (only && found->second.get() != only)) return;
  expired = std::move(found->second);
  lookupMap_.erase(found);
}

void KivoDBTableCache::expireInode(const TableRef& table) { Expire(table->name, table.get()); }
void KivoDBTableCache::expireTable(StringRef path) { Expire(path, nullptr); }

void KivoDBTableCache::shutdown() {
  Lock lock(mutex_);
  const auto tables = std::exchange(lookupMap_, {});
  lock.unlock();
  std::vector<TableRef> inUse;
  for (const auto& [path, table] : tables) {
    if (table.use_count() == 1) continue;
    table->inode->FlushPutBuffersNoWait();
    inUse.push_back(table);
  }
  if (inUse.empty()) return;
  KTRACE(LibHdfsApi, Warn,
         "The connection is being closed while there are pending mutations. There are %zu tables "
         "still ref'ed",
         inUse.size());
  if (!KivoThreadPool::IsOnClientQueue()) FinalFlush::Run(*kivClient_, std::move(inUse));
}

}  // namespace kivo::fs
