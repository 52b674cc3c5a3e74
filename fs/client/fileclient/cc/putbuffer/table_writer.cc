#include "fs/client/fileclient/cc/putbuffer/table_writer.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/names/uidcache.h"
#include "fs/client/fileclient/cc/putbuffer/feed_keys.h"
#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

using State = DbClntPutBuffer::State;

// Well within what one frame describes and the cipher takes, whatever the target size.
constexpr size_t kMostRows = 65536;
constexpr size_t kMostFamilies = 1'000'000;
constexpr size_t kMostBytes = 128 << 20;

// A buffer on its way costs some 10 kB, however few rows it has.
constexpr size_t kFewSealed = 1000;

// What is stuck may take so many times the memory of the rest: enough for a few users.
constexpr uint64_t kMostStuck = 8;

// After which a scan waits for other users' puts no more. It looks at the clock every second.
constexpr uint64_t kPatienceMillis = 1500;

// Buffers are sent and resumed by these threads, which must therefore not wait for one.
bool MayWait() { return !WriteQueue::IsOnFlusher() && !KivoThreadPool::IsOnClientQueue(); }

const KeyRange& RangeOf(const PutBufferRef& buffer) { return buffer->range; }

// Whether it must be sent before it takes so many more bytes. One large row may join small ones.
bool shouldFlush(const DbClntPutBuffer& buffer, size_t needed) {
  const size_t total = buffer.bytesUsed + needed;
  if (buffer.rows.size() >= kMostRows || buffer.numFamilies >= kMostFamilies ||
      total > kMostBytes) {
    return true;
  }
  const size_t target = TARGET_PUTBUFFER_SIZE();
  return needed > target ? buffer.hasLargeRow : total > target;
}

bool HasStream(const DbClntPutBuffer& buffer, uint64_t streamId) {
  return std::find(buffer.streams.rbegin(), buffer.streams.rend(), streamId) !=
         buffer.streams.rend();
}

void AddRow(DbClntPutBuffer& buffer, ApiCommonPut* put, bool callerWaits) {
  const StringRef key = put->getKey();
  buffer.rows.push_back({put, key});
  buffer.keyHashes.push_back(KeyOrder::Hash(key));
  buffer.hasRegularPuts |= !put->skarelCompactionOp();
  const ARow* encoded = put->getARow();
  buffer.numFamilies += encoded ? encoded->crow->families_size() : put->getNumFamilies();
  if (encoded && !HasStream(buffer, encoded->streamId)) buffer.streams.push_back(encoded->streamId);
  if (!callerWaits) buffer.hasUnheardPuts |= encoded ? !encoded->cb : put->isSyncRequest();
}

void PutBehind(DbClntPutBuffer& ahead, const PutBufferRef& buffer) {
  if (!ahead.behind.empty() && ahead.behind.back() == buffer) return;
  ahead.behind.push_back(buffer);
  ++buffer->numAhead;
}

}  // namespace

// The flush that let go of the table may not have left the lock yet.
TableWriter::~TableWriter() { std::lock_guard lock(mutex_); }

TableWriter& TableWriter::Of(Inode& table) {
  TableState& state = table.tableState();
  if (TableWriter* writer = state.writer.load(std::memory_order_acquire)) return *writer;
  std::lock_guard lock(state.mutex);
  if (!state.writerOwner) state.writerOwner = std::make_shared<TableWriter>(table);
  state.writer = state.writerOwner.get();
  return *state.writerOwner;
}

TableWriter* TableWriter::IfBusy(const TableInode& table) {
  const TableState* state = table.tableStateIfAny();
  TableWriter* writer = state ? state->writer.load(std::memory_order_acquire) : nullptr;
  return writer && writer->numBuffers_ > 0 ? writer : nullptr;
}

// ---- Filling

int TableWriter::Add(StringRef key, std::span<const SizedPut> puts, size_t size,
                     const PutOptions& options) {
  const SlowTimer timer;
  uint32_t uid;
  if (int err = table_.client().GetCallerUid(nullptr, &uid)) return err;
  const bool callerWaits = options.callerWaits && options.pbufs && MayWait();

  Lock lock(mutex_);
  const PutBufferRef* found = SearchPutBuffer(uid, key, size);
  if (!found || unflushedPutBytes_ > PUT_BUFFER_MEMORY_THRESHOLD()) {
    if (int err = GetPutBuffer(lock, uid, key, size, options, &found)) return err;
  }
  // The object index refuses a request as a whole, which is to hit no other put that is sent at
  // once.
  const bool goesAlone = options.pbufs && puts.size() == 1 && puts[0].put->IsBraskRequest();
  while (goesAlone && !(*found)->rows.empty()) {
    SealLocked(*found);
    if (int err = GetPutBuffer(lock, uid, key, size, options, &found)) return err;
  }
  DbClntPutBuffer& buffer = **found;
  Fill(buffer, puts, size, callerWaits);
  PutBufferList* list = options.pbufs;
  if (list && std::find(list->rbegin(), list->rend(), *found) == list->rend()) {
    list->push_back(*found);
  }
  if (const long millis = timer.Slow()) LogSlow("PutRow", millis, *buffer.tablet);
  if (goesAlone) SealLocked(*found);
  return 0;
}

bool TableWriter::AddAtOnce(const Asker& writer, uint32_t uid, ApiCommonPut* put,
                            size_t size) noexcept {
  const StringRef key = put->getKey();
  std::lock_guard lock(mutex_);
  if (unflushedPutBytes_ > PUT_BUFFER_MEMORY_THRESHOLD()) return false;
  const PutBufferRef* found = SearchPutBuffer(uid, key, size);
  if (!found) {
    if (!HasRoom(uid) || g_WriteQueue.IsFull()) return false;
    auto made = std::make_shared<DbClntPutBuffer>();
    made->tablet = table_.CachedTabletEntry(key);
    if (!made->tablet) return false;
    made->writer = writer;
    made->uid = uid;
    Aim(*made, key);
    found = File(std::move(made));
  }
  const SizedPut sized{put, size};
  Fill(**found, {&sized, 1}, size, /*callerWaits=*/false);
  return true;
}

bool TableWriter::HoldBack(uint32_t uid, size_t size, const AsyncTask& whenRoom) {
  std::lock_guard lock(mutex_);
  if (HasRoom(uid)) return false;
  const auto stuck = stuck_.find(uid);
  (stuck == stuck_.end() ? heldBack_ : stuck->second.heldBack).push_back({uid, size, whenRoom});
  return true;
}

bool TableWriter::HasRoom(uint32_t uid) const {
  const auto stuck = stuck_.find(uid);
  const uint64_t own = stuck == stuck_.end() ? 0 : stuck->second.bytes;
  return flushedPutBytes_ + own <= PUT_BUFFER_MEMORY_THRESHOLD();
}

// Who is stuck and has no room counts all, so that there is an end to them also with many users.
size_t TableWriter::NumHeldBack(uint32_t uid) {
  std::lock_guard lock(mutex_);
  size_t count = heldBack_.size();
  if (!stuck_.contains(uid) || HasRoom(uid)) return count;
  for (const auto& [user, stuck] : stuck_) count += stuck.heldBack.size();
  return count;
}

// As many as fill the room: the others would only be held back again. But all of them when nothing
// is on its way, since then no buffer would wake the rest.
std::vector<AsyncTask> TableWriter::TakeThoseWithRoom() {
  std::vector<AsyncTask> taken;
  const auto take = [&](std::deque<HeldBack>& heldBack, uint64_t onItsWay) {
    uint64_t bytes = onItsWay;
    while (!heldBack.empty() && (onItsWay == 0 || bytes <= PUT_BUFFER_MEMORY_THRESHOLD())) {
      bytes += heldBack.front().size;
      taken.push_back(heldBack.front().whenRoom);
      heldBack.pop_front();
    }
  };
  take(heldBack_, flushedPutBytes_);
  for (auto& [uid, stuck] : stuck_) take(stuck.heldBack, flushedPutBytes_ + stuck.bytes);
  return taken;
}

// While nobody answers about a user, that one's buffers may stay for ever, and so may those behind
// them. Once they are found here they take room only from their own users, until they are done: an
// answer lets them all go at once, and others are not to wait for that. When there are too many, as
// with a gateway's users while nobody answers at all, the rest take room from everybody.
void TableWriter::FindStuck() {
  UidCache& users = *table_.client().uidCache_;
  for (const auto& [ticket, buffer] : sealed_) {
    const SavedIdentity& user = buffer->writer.user;
    if (!buffer->isStuck && !(user && users.IsStuck(*user))) continue;
    SetAside(*buffer);
    for (const PutBufferRef& next : buffer->behind) SetAside(*next);
  }
}

void TableWriter::SetAside(DbClntPutBuffer& buffer) {
  if (buffer.isStuck || stuckPutBytes_ > kMostStuck * PUT_BUFFER_MEMORY_THRESHOLD()) return;
  buffer.isStuck = true;
  flushedPutBytes_ -= buffer.bytesUsed;
  stuckPutBytes_ += buffer.bytesUsed;
  const auto [user, isNew] = stuck_.try_emplace(buffer.uid);
  Stuck& stuck = user->second;
  stuck.bytes += buffer.bytesUsed;
  if (!isNew) return;
  for (const HeldBack& held : std::exchange(heldBack_, {})) {
    (held.uid == buffer.uid ? stuck.heldBack : heldBack_).push_back(held);
  }
}

void TableWriter::Fill(DbClntPutBuffer& buffer, std::span<const SizedPut> puts, size_t size,
                       bool callerWaits) {
  for (const SizedPut& sized : puts) AddRow(buffer, sized.put, callerWaits);
  buffer.bytesUsed += size;
  buffer.hasLargeRow |= size > TARGET_PUTBUFFER_SIZE();
  unflushedPutBytes_ += size;
}

// Null also when the buffer is too full: it is sealed then.
const PutBufferRef* TableWriter::SearchPutBuffer(uint32_t uid, StringRef key, size_t size) {
  const auto user = open_.find(uid);
  if (user == open_.end()) return nullptr;
  const auto found = FindFirstInRange(user->second, key, &RangeOf);
  if (found == user->second.end() || key < found->first) return nullptr;
  if (!shouldFlush(*found->second, size)) return &found->second;
  SealLocked(found->second);
  return nullptr;
}

// The slow way to a buffer, on which the limits apply. The lock is held again when it returns 0.
int TableWriter::GetPutBuffer(Lock& lock, uint32_t uid, StringRef key, size_t size,
                              const PutOptions& options, const PutBufferRef** buffer) {
  CheckMemoryLimits();
  const bool mayWait = MayWait();
  const bool mayGoBeyond = !mayWait || !options.canWaitForMemory;
  const SlowTimer forMemory;
  bufferDone_.WaitUntil(lock, [&] { return mayGoBeyond || HasRoom(uid); });
  lock.unlock();
  const long waitedForMemory = forMemory.Slow();
  const SlowTimer forQueue;
  if (mayWait && options.canWaitForFlush) g_WriteQueue.Wait();
  const long waitedForQueue = forQueue.Slow();

  PutBufferRef made;
  if (int err = CreatePutBuffer(key, &made)) {
    KTRACE(Client, Err, "Failed to create put buffer -- table: %s, key %s", table_.name().c_str(),
           PrintableKey(key).c_str());
    return err;
  }
  if (waitedForMemory != 0) {
    LogSlow("Waiting for flushedPutBytes to go below PUT_BUFFER_MEMORY_THRESHOLD", waitedForMemory,
            *made->tablet);
  }
  if (waitedForQueue != 0) LogSlow("Waiting for background threads", waitedForQueue, *made->tablet);

  lock.lock();
  *buffer = SearchPutBuffer(made->uid, key, size);
  if (!*buffer) *buffer = File(std::move(made));
  return 0;
}

// Seals the largest buffer. Among very many it seals one in 64, so that the search is seldom
// needed.
void TableWriter::CheckMemoryLimits() {
  if (unflushedPutBytes_ <= PUT_BUFFER_MEMORY_THRESHOLD()) return;
  std::vector<std::pair<size_t, const PutBufferRef*>> sizes;
  for (const auto& [uid, ranges] : open_) {
    for (const auto& [start, buffer] : ranges) sizes.emplace_back(buffer->bytesUsed, &buffer);
  }
  const auto end = sizes.begin() + (sizes.size() + 63) / 64;
  std::ranges::partial_sort(sizes, end, std::greater(), [](auto& one) { return one.first; });
  PutBufferList largest;
  for (const auto& [bytes, buffer] : std::span(sizes.begin(), end)) largest.push_back(*buffer);
  for (const PutBufferRef& buffer : largest) SealLocked(buffer);
}

int TableWriter::CreatePutBuffer(StringRef key, PutBufferRef* made) {
  auto buffer = std::make_shared<DbClntPutBuffer>();
  if (int err = table_.client().NameCaller(&buffer->writer, &buffer->uid)) {
    KTRACE(Client, Err, " CreatePutBuffer: table: %s, failed to add credentials, rc %d",
           table_.name().c_str(), err);
    return err;
  }
  if (int err = table_.GetTabletEntry(key, &buffer->tablet)) {
    KTRACE(Client, Err, " CreatePutBuffer: table: %s, %s failed to get tablet entry rc %d",
           table_.name().c_str(), table_.primaryFid_.Text().c_str(), err);
    return err;
  }
  Aim(*buffer, key);
  *made = std::move(buffer);
  return 0;
}

// Gives a new buffer, which has its tablet, the keys that it is to take and its time.
void TableWriter::Aim(DbClntPutBuffer& buffer, StringRef key) {
  if (table_.skarel()) buffer.feed = key.substr(0, GetSkarelTopicFeedSize(key));
  buffer.range = *buffer.tablet;
  if (!buffer.feed.empty()) buffer.range = GetSkarelStartAndEndKeyForPutBuffer(*buffer.tablet, key);
  buffer.ctime = NowSecs();
  table_.client().StartPeriodicFlusher();
}

// The user's buffers that it meets are of tablets that have changed since.
const PutBufferRef* TableWriter::File(PutBufferRef buffer) {
  const uint32_t uid = buffer->uid;
  while (true) {
    Ranges& ranges = open_[uid];
    const auto met = FindFirstInRange(ranges, buffer->range.startKey, &RangeOf);
    if (met == ranges.end() || !InRange({}, buffer->range.endKey, met->first)) break;
    SealLocked(met->second);
  }
  buffer->table = InodeRef::Of(table_);
  if (!buffer->feed.empty()) feeds_[buffer->feed].push_back(buffer);
  ++numBuffers_;
  table_.client().PutBufferMade(table_);
  const StringRef start = buffer->range.startKey;
  return &open_[uid].emplace(start, std::move(buffer)).first->second;
}

void TableWriter::LogSlow(const char* step, long millis, const TabletEntry& tablet) const {
  KTRACE(Client, Err, "%s for table %s with fid %s, tablet %s took %ld ms", step,
         table_.name().c_str(), table_.primaryFid_.Text().c_str(), tablet.fid.Text().c_str(),
         millis);
}

// ---- Sealing

void TableWriter::SealLocked(PutBufferRef buffer) {
  if (buffer->state != State::kOpen) return;
  if (!buffer->feed.empty() && buffer->hasRegularPuts) OrderInFeed(buffer);
  buffer->state = State::kSealed;
  buffer->ticket = ++lastTicket_;
  const auto user = open_.find(buffer->uid);
  user->second.erase(buffer->range.startKey);
  if (user->second.empty()) open_.erase(user);
  unflushedPutBytes_ -= buffer->bytesUsed;
  flushedPutBytes_ += buffer->bytesUsed;
  OrderByKeys(buffer);
  sealed_.emplace_hint(sealed_.end(), buffer->ticket, buffer);
  if (buffer->numAhead == 0) EnqueueFlush(std::move(buffer));
}

// One with regular puts has sealed all before it, and is done after them.
void TableWriter::OrderInFeed(const PutBufferRef& buffer) {
  const std::deque<PutBufferRef>& feed = feeds_.at(buffer->feed);
  for (auto older = std::next(std::find(feed.rbegin(), feed.rend(), buffer)); older != feed.rend();
       ++older) {
    SealLocked(*older);
    PutBehind(**older, buffer);
    if ((*older)->hasRegularPuts) break;
  }
}

// It is enough to wait for the last buffer that has a key: that one waits for those before.
void TableWriter::OrderByKeys(const PutBufferRef& buffer) {
  if (!keyOrder_.HasRoomFor(buffer->keyHashes.size())) {
    size_t keys = buffer->keyHashes.size();
    for (const auto& [ticket, other] : sealed_) keys += other->keyHashes.size();
    keyOrder_.Reset(keys);
    for (const auto& [ticket, other] : sealed_) {
      for (const uint64_t hash : other->keyHashes) keyOrder_.Exchange(hash, ticket);
    }
  }
  for (const uint64_t hash : buffer->keyHashes) {
    const uint64_t before = keyOrder_.Exchange(hash, buffer->ticket);
    if (before == 0) continue;
    if (const auto ahead = sealed_.find(before); ahead != sealed_.end()) {
      PutBehind(*ahead->second, buffer);
    }
  }
}

template <class Choose>
PutBufferList TableWriter::SealChosen(Choose choose) {
  std::lock_guard lock(mutex_);
  PutBufferList chosen;
  for (const auto& [ticket, buffer] : sealed_) {
    if (choose(*buffer)) chosen.push_back(buffer);
  }
  for (const auto& [uid, ranges] : open_) {
    for (const auto& [start, buffer] : ranges) {
      if (choose(*buffer)) chosen.push_back(buffer);
    }
  }
  for (const PutBufferRef& buffer : chosen) SealLocked(buffer);
  return chosen;
}

PutBufferList TableWriter::SealAll() {
  return SealChosen([](const DbClntPutBuffer&) { return true; });
}

// Every get comes here, so the open buffers are searched and not walked, and many keys don't keep
// the writers from the lock for long. The buffers of other rows are sent along while there are few,
// and never waited for: they may be a user's about whom nobody answers.
PutBufferList TableWriter::SealKeys(std::span<const StringRef> sortedKeys) {
  std::vector<uint64_t> hashes;
  for (const StringRef key : sortedKeys) hashes.push_back(KeyOrder::Hash(key));
  std::ranges::sort(hashes);
  const auto isWanted = [&](uint64_t hash) { return std::ranges::binary_search(hashes, hash); };

  std::lock_guard lock(mutex_);
  const bool areFew = sealed_.size() < kFewSealed;
  PutBufferList open;
  for (const auto& [uid, ranges] : open_) {
    for (auto key = sortedKeys.begin(); key != sortedKeys.end();) {
      const auto found = FindFirstInRange(ranges, *key, &RangeOf);
      if (found == ranges.end()) break;
      const PutBufferRef& buffer = found->second;
      const auto& [startKey, endKey] = buffer->range;
      const bool isHeld = *key >= startKey;
      if (isHeld && (areFew || std::ranges::any_of(buffer->keyHashes, isWanted))) {
        open.push_back(buffer);
      }
      if (isHeld && endKey.empty()) break;
      // On to the first key behind the buffer, or to the first that it may hold.
      key = std::lower_bound(key, sortedKeys.end(), StringRef(isHeld ? endKey : startKey));
    }
  }
  for (const PutBufferRef& buffer : open) SealLocked(buffer);

  PutBufferList last;
  for (const uint64_t hash : hashes) {
    const auto found = sealed_.find(keyOrder_.Last(hash, lastTicket_));
    if (found != sealed_.end()) last.push_back(found->second);
  }
  return last;
}

PutBufferList TableWriter::SealStream(uint64_t streamId) {
  return SealChosen([&](const DbClntPutBuffer& buffer) { return HasStream(buffer, streamId); });
}

void TableWriter::SealOlderThan(uint32_t seconds) {
  const uint32_t now = NowSecs();
  // Also when the clock has gone back: the difference is then a huge one.
  SealChosen([&](const DbClntPutBuffer& buffer) { return now - buffer.ctime >= seconds; });
  std::vector<AsyncTask> withRoom;
  {
    std::lock_guard lock(mutex_);
    const uint64_t before = flushedPutBytes_;
    FindStuck();
    if (flushedPutBytes_ != before) withRoom = TakeThoseWithRoom();
    bufferDone_.NotifyAll();  // scans may have waited long enough, too
  }
  for (const AsyncTask& task : withRoom) task.func(task.arg, task.err);
}

void TableWriter::Seal(const PutBufferList& buffers) {
  std::lock_guard lock(mutex_);
  for (const PutBufferRef& buffer : buffers) SealLocked(buffer);
}

// ---- The end

Task<int> TableWriter::WaitFor(Op& op, const PutBufferList& buffers, int* firstError) {
  Lock lock(mutex_);
  *firstError = 0;
  for (const PutBufferRef& buffer : buffers) {
    while (buffer->state != State::kDone) {
      if (op.waits() && !MayWait()) co_return EDEADLK;
      (void)co_await bufferDone_.Wait(op, lock);
    }
    if (*firstError == 0) *firstError = buffer->flushError;
  }
  co_return 0;
}

Task<int> TableWriter::WaitToScan(Op& op, const PutBufferList& buffers) {
  const uint32_t uid = op.uid();
  const uint64_t until = NowMillis() + kPatienceMillis;
  Lock lock(mutex_);
  for (const PutBufferRef& buffer : buffers) {
    while (buffer->state != State::kDone && (buffer->uid == uid || NowMillis() < until)) {
      if (op.waits() && !MayWait()) co_return EDEADLK;
      (void)co_await bufferDone_.Wait(op, lock);
    }
  }
  co_return 0;
}

void TableWriter::MarkPutBufferClean(DbClntPutBuffer& buffer, int err) {
  KivClient& client = table_.client();
  InodeRef table;
  std::vector<AsyncTask> withRoom;
  const bool isUnheard = err != 0 && buffer.hasUnheardPuts;
  if (isUnheard) {
    KTRACE(Client, Err, "Marking Flush-failed for table %s", table_.name().c_str());
  }
  {
    std::lock_guard lock(mutex_);
    buffer.state = State::kDone;
    buffer.flushError = err;
    if (isUnheard) table_.set_periodic_flush_failed(err);  // at once: else two flushes tell of it
    (buffer.isStuck ? stuckPutBytes_ : flushedPutBytes_) -= buffer.bytesUsed;
    if (buffer.isStuck) {
      Stuck& own = stuck_.at(buffer.uid);
      own.bytes -= buffer.bytesUsed;
      if (own.bytes == 0) {
        heldBack_.insert(heldBack_.end(), own.heldBack.begin(), own.heldBack.end());
        stuck_.erase(buffer.uid);
      }
    }
    sealed_.erase(buffer.ticket);
    if (const auto feed = feeds_.find(buffer.feed); feed != feeds_.end()) {
      feed->second.erase(std::ranges::find(feed->second, &buffer, &PutBufferRef::get));
      if (feed->second.empty()) feeds_.erase(feed);
    }
    for (PutBufferRef& next : std::exchange(buffer.behind, {})) {
      if (--next->numAhead == 0) EnqueueFlush(std::move(next));
    }
    if (--numBuffers_ == 0) {
      keyOrder_ = {};
      client.PutBuffersGone(table_);
    }
    table = std::move(buffer.table);
    table.ResetUnlessLast();
    bufferDone_.NotifyAll();
    withRoom = TakeThoseWithRoom();
  }
  for (const AsyncTask& task : withRoom) task.func(task.arg, task.err);
  table.Reset();
  client.PutBufferDone();
}

}  // namespace kivo::fs
