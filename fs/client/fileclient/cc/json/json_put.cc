// Writing documents: through the put buffers, and under a condition.

#include <deque>
#include <mutex>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/json/codec.h"
#include "fs/client/fileclient/cc/json/jsonops.h"
#include "fs/client/fileclient/cc/putbuffer/encode.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/client/fileclient/cc/tableops/row_ops.h"
#include "fs/client/fileclient/cc/tablerows/put.h"
#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

// The documents of one call, until its caller has been told of all. Then it deletes itself.
class JsonPutCall {
 public:
  // `count` decides when the call ends. Each index below it must go once to Add or to Refuse, or
  // numDone_ would not reach it and the object would stay.
  JsonPutCall(Arena* arena, size_t count, cbJsonFunc cb, void* ctx)
      : userArena_(arena), userCB_(cb), userCBCtx_(ctx), numPuts_(count) {}

  // Each document is given to one of these two.
  template <class... Args>
  KivoCPut& Add(int index, Args... args) {
    // A deque leaves its elements where they are as it grows. The callback is given the put's
    // address, which a vector would make stale.
    Put& put = puts_.emplace_back(this, index, args...);
    put.setCallBackMethod(&JsonPutCBImpl);
    put.setCallBackParam(&put);
    return put;
  }
  void Refuse(int index, int err) { refused_.emplace_back(index, err); }

  // Any step of this may end the call, once all before it are done.
  static int Submit(std::unique_ptr<JsonPutCall> owner, Inode& table) {
    // With no documents there is no Done that could end the call, so the caller is told here and
    // `owner` frees the object.
    if (owner->numPuts_ == 0) {
      owner->userCB_(owner->userCBCtx_, nullptr, nullptr, 0);
      return 0;
    }
    // From here on the last Done deletes the call, so the unique pointer has to let go of it
    // first.
    JsonPutCall* call = owner.release();
    std::vector<ApiCommonPut*> puts;
    for (Put& put : call->puts_) puts.push_back(&put);
    // If all were refused, the last Done deletes the call within this loop. So the list is moved
    // out into a temporary that outlives it, and the pointers to the puts were gathered before.
    for (const auto& [index, err] : std::exchange(call->refused_, {})) call->Done(index, err);
    size_t taken;
    // Callbacks may come on other threads before this returns, and the last of them deletes the
    // call. What follows uses locals, and just those puts that were not taken.
    const int err = apiCommonPutOrDelete(puts, table, {}, &taken);
    // The puts from `taken` on got no callback from the buffers, so they are told the error here:
    // if 2 of 5 were taken, the last 3. As long as one is untold the call still exists.
    for (ApiCommonPut* put : std::span(puts).subspan(taken)) put->callBack(err);
    return err;
  }

 private:
  static constexpr size_t kMostUntold = 20;

  struct Put : KivoCPut {
    template <class... Args>
    Put(JsonPutCall* of, int index, Args... args) : KivoCPut(args...), call(of), putIndex(index) {}

    JsonPutCall* const call;
    const int putIndex;
  };

  static void JsonPutCBImpl(int status, void* param) {
    // The parameter was set from a pointer to Put, so the cast goes back to the very type it came
    // from.
    const Put& put = *static_cast<Put*>(param);
    put.call->Done(put.putIndex, status);
  }

  // The thread that is telling the caller also tells what ends meanwhile.
  void Done(int index, int err) {
    std::unique_lock lock(listLock_);
    doneIndexList_.push_back(index);
    errList_.push_back(err);
    ++numDone_;
    // Whoever finds the flag set leaves its result in the lists and goes. The telling thread sees
    // it when it tests its loop again under the lock, so the callbacks don't overlap.
    if (std::exchange(isTelling_, true)) return;
    // Told when more than 20 wait, or when nothing is left to come. Of 25 that end one by one, the
    // twenty-first brings a batch of 21 and the last one a batch of 4.
    while (errList_.size() > kMostUntold || numDone_ == numPuts_) {
      // Settled under the lock along with the lists. What ends during the callback belongs to the
      // next round, even if it completes the count.
      const bool isLast = numDone_ == numPuts_;
      const auto count = static_cast<int>(errList_.size());
      int* errors = Take(errList_);
      int* indexes = Take(doneIndexList_);
      // Released for the callback, so that other threads can add their results meanwhile and are
      // not held up by the caller's code.
      lock.unlock();
      userCB_(userCBCtx_, errors, indexes, count);
      // All puts have been counted, so no other Done will come. The callback may have freed the
      // arena, and nothing in it is touched any more. The lock is not held, since the mutex goes
      // with the object.
      if (isLast) return delete this;
      lock.lock();
    }
    isTelling_ = false;
  }

  // Called with listLock_ held. The list is emptied for the next round, while the caller keeps the
  // copy in its arena.
  int* Take(std::vector<int>& list) {
    int* copy = ArenaArray<int>(userArena_, list.size());
    std::ranges::copy(list, copy);
    list.clear();
    return copy;
  }

  Arena* const userArena_;
  const cbJsonFunc userCB_;
  void* const userCBCtx_;
  const size_t numPuts_;
  std::deque<Put> puts_;
  std::vector<std::pair<int, int>> refused_;

  std::mutex listLock_;  // guards what follows
  std::vector<int> errList_;
  std::vector<int> doneIndexList_;
  size_t numDone_ = 0;
  bool isTelling_ = false;
};

// It may outlast a caller who is not allowed to wait, so it is its buffer's, with its key.
class WaitedDelete final : public KivoCPut {
 public:
  // The key is set in the body because the base is constructed before id_ has its bytes.
  explicit WaitedDelete(StringRef id) : KivoCPut(TYPE_DELETE_ROW, {}, true), id_(id) { key = id_; }
  bool shouldBeFreedDuringFlush() override { return true; }

 private:
  const std::string id_;
};

int LogDelete(int err) {
  if (err != 0) KTRACE(ApiCommon, Err, "ERROR: %d during delete.\n", err);
  return err;
}

// Names the elements of arrays by their places, and not by when they were stored before.
void NumberElements(const Document& doc) {
  // Slots without a field still count: in an array whose second slot is null, the third element
  // gets the position 2. An element that already has a position keeps it.
  for (uint32_t slot = 0; slot < doc.NumChild(); ++slot) {
    DocKeyValue* field = doc.GetChildAt(slot);
    if (!field) continue;
    ArrayIndexDescriptor* index = field->GetArrayIndexDescriptor();
    if (index && !index->HasPosition()) index->SetAssocIndexAsAbsIndex(slot);
    if (field->Container()) NumberElements(*field->Container());
  }
}

// Stores a document as a new one, though it may have been read: with its old time it would be no
// newer than what it replaces. One that is merged keeps that time, and the names of its elements.
int EncodeAnew(Arena* arena, Inode& table, JsonRecord* record, std::span<PerCFRowCol>* parts) {
  Document* doc = record ? record->getDocument() : nullptr;
  const TimeDescriptor times = doc ? doc->timeDescriptor() : TimeDescriptor();
  const bool merges = times.GetCreateTime()->IsValid() && !times.GetDeleteTime()->IsValid();
  // A valid create time without a delete time means a merge, which is encoded as it stands.
  if (!doc || merges) return JsonCoDec::encode(arena, table, record, parts);
  // Comes before the numbering, which has to meet the fields and elements at all depths.
  if (int err = doc->EnsureFullyDecoded()) return err;
  NumberElements(*doc);
  const TimeAndUniq before = doc->GetRowTs();
  doc->SetRowTs({});
  const int err = JsonCoDec::encode(arena, table, record, parts);
  // Put back whether or not the encoding worked, so the caller's record keeps the time that it was
  // read with.
  doc->SetRowTs(before);
  return err;
}

// Servers leave a family alone that a put does not name. So a document that replaces the stored one
// has empty parts for those in which it has nothing, and so deletes them. The rows of a stream are
// put family by family.
int Encode(Arena* arena, Inode& table, JsonRecord* record, bool isDelete,
           std::vector<PerCFRowCol>* parts) {
  std::span<PerCFRowCol> own;
  if (int err = EncodeAnew(arena, table, record, &own)) return err;
  parts->assign(own.begin(), own.end());
  const bool replaces =
      !isDelete && record->getDocument()->timeDescriptor().GetDeleteTime()->IsValid();
  // A document without parts stays without them, so that jsonPut can refuse it. Empty parts for
  // all families would turn it into a delete of the row.
  if (own.empty() || !replaces || table.skarel()) return 0;
  const SchemaRef schema = table.schema();
  for (const uint32_t id : schema->sortedCFIds) {
    const auto family = static_cast<int>(id);
    // With families 1 to 4 and bytes for 1 and 3, empty parts are added for 2 and 4.
    if (std::ranges::find(own, family, &PerCFRowCol::cfid) == own.end()) {
      parts->push_back({family, {}});
    }
  }
  // The empty parts were added at the end, and this restores the ascending order that encode gave.
  std::ranges::sort(*parts, {}, &PerCFRowCol::cfid);
  return 0;
}

int jsonCheckAndHelper(Arena* arena, Inode& table, std::span<const FilterMsg* const> filters,
                       std::span<JsonRecord* const> records, int** errorsOut, bool** executedOut,
                       bool isDelete, bool isChangelog, bool* wasOpen = nullptr) {
  // Refused before the two arrays are made, so the caller's pointers stay as they were.
  if (!filters.empty() && filters.size() != records.size()) return EINVAL;
  int* errors = *errorsOut = ArenaArray<int>(arena, records.size());
  bool* executed = *executedOut = ArenaArray<bool>(arena, records.size());
  for (size_t i = 0; i < records.size(); ++i) {
    std::vector<PerCFRowCol> parts;
    if ((errors[i] = Encode(arena, table, records[i], isDelete, &parts)) != 0) {
      KTRACE(ApiCommon, Err, "ERROR %d during encoding @ %zu. Ret col = %p\n", errors[i], i,
             parts.data());
      // A record that can't be encoded keeps its error and is not executed, and the next one is
      // still tried.
      continue;
    }
    std::string condition;
    // The partial form also serializes a message that lacks required fields. Such a message is
    // refused afterwards unless it gave no bytes at all, so an empty filter passes as an empty
    // condition.
    if (const FilterMsg* filter = filters.empty() ? nullptr : filters[i];
        filter && !(filter->SerializePartialToString(&condition) &&
                    (condition.empty() || filter->IsInitialized()))) {
      KTRACE(ApiCommon, Err, "ERROR during serialization of filter @ %zu.\n", i);
      errors[i] = EINVAL;
      continue;
    }
    std::vector<StringRef> bytes;
    std::vector<int> ids;
    RowConstraint families;
    // The two lists match by place and include the empty parts, which delete their families. The
    // constraint names just those with bytes.
    for (const PerCFRowCol& part : parts) {
      bytes.push_back(part.cfRowCol);
      ids.push_back(part.cfid);
      if (!part.cfRowCol.empty()) families.add_qualifiers()->set_family(part.cfid);
    }
    KivoCUpdateAndGet outcome;
    errors[i] =
        apiCommonUpdateAndGetRPC(&outcome, table, /*shouldFlush=*/true, records[i]->getKey(),
                                 {.recordRefs = bytes,
                                  .mutationsFamilyIds = ids,
                                  .serRowConstraint = families.SerializeAsString(),
                                  .condRef = condition,
                                  .isDelete = isDelete,
                                  .isChangelog = isChangelog,
                                  .wasOpen = wasOpen});
    executed[i] = errors[i] == 0 && outcome.getConditionStatus() == 0;
  }
  return records.empty() ? 0 : errors[records.size() - 1];
}

}  // namespace

int jsonPut(Arena* arena, Inode& table, std::span<JsonRecord* const> records, cbJsonFunc cb,
            void* ctx, bool isPrivilegedOp, TimeAndUniq userTs) {
  auto call = std::make_unique<JsonPutCall>(arena, records.size(), cb, ctx);
  for (int i = 0; i < std::ssize(records); ++i) {
    std::vector<PerCFRowCol> parts;
    // No parts and no error means a document without fields. It becomes EINVAL for the callback,
    // and the rest of the list goes on.
    if (int err = Encode(arena, table, records[i], false, &parts); err != 0 || parts.empty()) {
      KTRACE(ApiCommon, Err, "ERROR %d during encoding @ %d. Ret col = %p, cfs=0\n", err, i,
             parts.data());
      call->Refuse(i, err != 0 ? err : EINVAL);
      continue;
    }
    KivoCPut& put = call->Add(i, TYPE_PUT_ROW_ASYNC, records[i]->getKey(), /*json=*/true,
                              isPrivilegedOp, records[i]->HasDeletes(), userTs);
    for (const auto& [family, bytes] : parts) {
      // An empty part goes into the buffers as jsondeleteCFBuf(), whereas the conditional calls
      // send its empty bytes as they are.
      put.addFamily(family, bytes.empty() ? jsondeleteCFBuf() : bytes);
    }
  }
  const int err = JsonPutCall::Submit(std::move(call), table);
  if (err != 0) KTRACE(ApiCommon, Err, "ERROR %d during put submission\n", err);
  return err;
}

int jsonDelete(Arena* arena, Inode& table, std::span<const StringRef> ids, cbJsonFunc cb,
               void* ctx) {
  auto call = std::make_unique<JsonPutCall>(arena, ids.size(), cb, ctx);
  for (int i = 0; i < std::ssize(ids); ++i) {
    // The id is passed on as a reference to the caller's bytes, and has to last until the
    // callback.
    call->Add(i, TYPE_DELETE_ROW_ASYNC, ids[i], /*json=*/true);
  }
  return LogDelete(JsonPutCall::Submit(std::move(call), table));
}

int jsonDelete(Arena* arena, Inode& table, std::span<const StringRef> ids, int** errors) {
  if (!errors) return EINVAL;
  std::vector<ApiCommonPut*> deletes;
  // Plain `new`, since a put that is taken gets freed by the flush.
  for (const StringRef id : ids) deletes.push_back(new WaitedDelete(id));
  size_t taken;
  const int err =
      apiCommonPutOrDelete(deletes, table, {.shouldFlush = true, .shouldBlock = true}, &taken);
  // Those from `taken` on still belong to this function. Deleting one that was taken would free it
  // twice.
  for (ApiCommonPut* refused : std::span(deletes).subspan(taken)) delete refused;
  *errors = ArenaArray<int>(arena, ids.size());
  // The deletes have no callbacks of their own, so the one result stands for each id.
  std::fill_n(*errors, ids.size(), err);
  return LogDelete(err);
}

int jsonCheckAndPut(Arena* arena, Inode& table, std::span<const FilterMsg* const> filters,
                    std::span<JsonRecord* const> jsonRecs, int** errors, bool** executed,
                    bool isChangelog, bool* wasOpen) {
  return jsonCheckAndHelper(arena, table, filters, jsonRecs, errors, executed, false, isChangelog,
                            wasOpen);
}

int jsonCheckAndDelete(Arena* arena, Inode& table, std::span<const FilterMsg* const> filters,
                       std::span<JsonRecord* const> jsonRecs, int** errors, bool** executed,
                       bool isChangelog) {
  return jsonCheckAndHelper(arena, table, filters, jsonRecs, errors, executed, true, isChangelog);
}

}  // namespace kivo::fs
