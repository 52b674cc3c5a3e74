/*
 * Gives a program a table of keys and values kept in one kv store of the file system. Init finds
 * or makes the store and fills a Store record that the later operations read, so it has to succeed
 * first. Insert, lookup and delete are each written once as a task and run in one of three ways:
 * waited for directly, waited for in the soft form, or started with a callback. Tasks and the
 * lambdas that make them hold the Store by reference, so a table has to outlive the calls it
 * started.
 */
#include "include/kivo/kvtable.h"

#include <cstring>

#include "fs/client/fileclient/cc/call/async_events.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/kv/kv_ops.h"
#include "fs/client/fileclient/cc/libdb/check.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// All that the operations need of a table.
struct Store {
  // "KvTable:/a/b, KvFid:2049.32.5"
  std::string Text() const {
    return "KvTable:" + (path.empty() ? "(nil)" : path) + ", KvFid:" + fid.Text();
  }

  // For a UintKey table the number is cut to its low 32 bits. Other types, also the InvalidKey of
  // a table not yet opened, give a long key.
  KvStoreKey KeyOf(uint64_t number) const {
    KvStoreKey key;
    key.set_type(keyType == UintKey ? UintKey : LongKey);
    keyType == UintKey ? key.set_intkey(static_cast<uint32_t>(number)) : key.set_longkey(number);
    return key;
  }

  // EPERM in a call that waits as long as it takes; else EINVAL.
  int MustBeOpen(int otherwise) const {
    // The fork check comes first, so a forked child gets ENOTCONN whether or not the table is
    // open.
    if (IsForkedChild()) return ENOTCONN;
    if (isOpen) return 0;
    KTRACE(KVTable, Err, "%s, kv table not initialized, operation not %s", Text().c_str(),
           otherwise == EPERM ? "permitted" : "allowed without initization");
    return otherwise;
  }

  int FindOrCreate();

  // Borrowed: the table does not share ownership, so the client has to outlive the table's last
  // call.
  KivClient* client = nullptr;
  Asker opener;
  std::string directory, name, path;
  Fid parent, fid;
  FSKeyType keyType = InvalidKey;
  // Records just that Init was given a queue; the queue itself is not kept here. Without one, the
  // soft and callback forms answer EINVAL.
  bool hasQueue = false;
  // Set as the last step of Init and cleared when DeleteKv succeeds. While it is false, the other
  // fields may be left from a failed or an earlier Init.
  bool isOpen = false;
};

enum Form { kDirect, kSoft };

// Looks the name up below the parent fid, creates the store on ENOENT, and on EEXIST looks again
// because the name has appeared since the first look. Other lookup errors are returned without
// creating anything.
int Store::FindOrCreate() {
  KivClntFileAttr attr;
  const LookupOptions options{.start = &parent, .skipCache = true};
  int err = client->LookupFid(name, &fid, &attr, nullptr, options);
  if (err == ENOENT) {
    KTRACE(KVTable, Info,
           "Kv store does not exists, will create one under directory:%s with name:%s",
           directory.c_str(), name.c_str());
    // The failed lookup was given attr too, so it is emptied before it describes the new store.
    attr = {};
    attr.mode = 0660;
    attr.keytype = keyType;
    err = client->CreateKvStore(parent, name, attr, &fid);
    if (err != 0 && err != EEXIST)
      KTRACE(KVTable, Err, "%s, create kvstore failed, err:%d", Text().c_str(), err);
    // A store just created needs no type check. After EEXIST the name may belong to something
    // else, which the attr of the second lookup will show.
    if (err != EEXIST) return err;
    KTRACE(KVTable, Info, "%s, kvstore already exists", Text().c_str());
    err = client->LookupFid(name, &fid, &attr, nullptr, options);
  }
  if (err != 0) return err;
  return attr.fileType == FTKvstore && attr.filesubType == 0 ? 0 : EINVAL;
}

// Sets a key's value, or without one deletes it.
Task<int> Mutate(Op& op, const Store& store, uint32_t key, std::optional<std::string> value,
                 Form form) {
  KvStoreMultiopRequest request;
  KvStoreMultiopResponse response;
  KvMutationMsg* mutation = request.add_kvmutationmsg();
  // Fills the fid and key that both kinds of mutation carry and hands the message back, so that
  // the set branch can chain its value.
  const auto address = [&](auto* change) {
    store.fid.Put(change->mutable_fid());
    *change->mutable_key() = store.KeyOf(key);
    return change;
  };
  // An empty string is still a value: inserting zero bytes sets the key, and only nullopt deletes
  // it.
  mutation->set_setop(value.has_value());
  if (value) {
    address(mutation->mutable_kvsetmsg())->set_value(std::move(*value));
  } else {
    address(mutation->mutable_kvdeletemsg());
  }
  // Lasts until the coroutine ends and so covers the request. Directly builds its Op without an
  // opener, so this is where a direct mutation gets one.
  const Op::ActingAs asOpener(op, store.opener);
  int err = co_await ops::SendKVStoreMultiOpRequest(op, store.fid, request, &response,
                                                    form == kSoft, request.mutable_creds());
  // The call can succeed although the mutation was refused; the reason then stands in the reply. A
  // reply that carries EDQUOT makes Insert return EDQUOT.
  if (err == 0) err = response.kvstoreoperrorinfo().status();
  if (err != 0 && form == kDirect) {
    KTRACE(KVTable, Err, "%s, KV %s %d", store.Text().c_str(),
           value ? "Insert failed, err :" : "Delete failed : status", err);
  }
  co_return err;
}

// Not a coroutine itself: the bytes are copied into a string before Mutate is called, so the
// caller's buffer is no longer needed once an asynchronous insert has returned. A null value is
// accepted with length 0.
Task<int> Insert(Op& op, const Store& store, uint32_t key, const void* value, size_t length,
                 Form form) {
  if (!value && length != 0) return Task<int>::Ready(EINVAL);
  const auto* bytes = static_cast<const char*>(value);
  return Mutate(op, store, key, std::string(bytes, bytes + length), form);
}

// On entry *length is the room in value; after success or ERANGE it is the size of the stored
// value, and other errors leave it alone. Null with length 0 asks for the size: a stored value of
// 5 bytes gives ERANGE and *length 5.
Task<int> Lookup(Op& op, const Store& store, uint32_t key, void* value, size_t* length, Form form) {
  if (!length || (!value && *length != 0)) co_return EINVAL;
  KvstoreLookupResponse response;
  Task<int> request = ops::LookupKV(op, store.fid, store.KeyOf(key), &response, form == kSoft);
  if (int err = co_await std::move(request)) {
    if (form == kDirect) {
      KTRACE(KVTable, Err, "%s, KV Lookup failed, err : %d", store.Text().c_str(), err);
    } else {
      KTRACE(KVTable, Err, "LookupDone, err:%d, KvFid: %s", err, store.fid.Text().c_str());
    }
    co_return err;
  }
  // Takes the old room and stores the true size in one step. With 4 bytes of room and a value of
  // 5, room is 4, *length becomes 5 and the buffer stays untouched, so the caller knows what to
  // bring next time.
  const size_t room = std::exchange(*length, response.value().size());
  if (room < *length) {
    KTRACE(KVTable, Err,
           "%s, KV Lookup, buffer size provided not enough to hold value,  provided buffer size : "
           "%zu, actual buffer size: %zu",
           store.Text().c_str(), room, *length);
    co_return ERANGE;
  }
  std::ranges::copy(response.value(), static_cast<char*>(value));
  co_return 0;
}

// The three forms of an operation; make(op) gives its task.

template <class Make>
int Directly(const Store& store, Make make) {
  if (int err = store.MustBeOpen(EPERM)) return err;
  Op op(*store.client);
  return op.Wait(make(op, kDirect));
}

// Waits like Directly, but the Op has the opener from the start and the request is told that it is
// soft.
template <class Make>
int Softly(const Store& store, Make make) {
  if (int err = store.MustBeOpen(EINVAL)) return err;
  if (!store.hasQueue) return EINVAL;
  Op op(*store.client, store.opener);
  return op.Wait(make(op, kSoft));
}

// Errors found before the start reach cb on the calling thread, before this returns, so the caller
// must not hold a lock that cb takes. Without cb nothing is started.
template <class Make>
void Start(const Store& store, KVWorkArea* wa, CallbackFunc cb, void* cbarg, Make make) {
  if (!cb) return;
  if (int err = store.MustBeOpen(EINVAL)) return cb(cbarg, err);
  if (!store.hasQueue || !wa) return cb(cbarg, EINVAL);
  // The Op belongs to the caller's work area, which has to live until cb is called.
  Op& op = wa->op();
  op.Enter(*store.client, store.opener);
  // make runs here on the calling thread, before Start is entered; this is when an insert copies
  // its bytes.
  op.Start(MyQueueOr(QueueOf(store.fid)), make(op, kSoft), cb, cbarg);
}

// Captures the pointer, not the bytes. That is enough because Directly, Softly and Start call make
// before they return.
auto Inserting(const Store& store, uint32_t key, const void* value, size_t length) {
  return [=, &store](Op& op, Form form) { return Insert(op, store, key, value, length, form); };
}
// Both pointers are written when the reply is in, so for LookupAsync value and length have to stay
// valid until the callback.
auto LookingUp(const Store& store, uint32_t key, void* value, size_t* length) {
  return [=, &store](Op& op, Form form) { return Lookup(op, store, key, value, length, form); };
}
auto Deleting(const Store& store, uint32_t key) {
  return [=, &store](Op& op, Form form) { return Mutate(op, store, key, std::nullopt, form); };
}

}  // namespace

std::shared_ptr<RpcEventQueue> NewRpcEventQueue(KivClient* client) {
  return client ? std::make_shared<RpcEventQueue>(JudgeEventsOf(*client)) : nullptr;
}

KVWorkArea::KVWorkArea() : op_(std::make_unique<Op>()) {}
// Defined here, where Op is a complete type, because unique_ptr needs that to delete it.
KVWorkArea::~KVWorkArea() = default;

// Adds nothing to Store; it lets the helpers above work on a plain type instead of being templates
// over Key.
template <class Key>
struct KVTable<Key>::State : Store {};

template <class Key>
KVTable<Key>::KVTable() : state_(new State) {}

template <class Key>
KVTable<Key>::~KVTable() {
  delete state_;
}

// Opens the table for the other calls. After a failure it stays closed and Init may be called
// again, also with other arguments; an open table answers EEXIST.
template <class Key>
int KVTable<Key>::Init(KivClient* kivClient, const char* kvDir, const char* kvName,
                       FSKeyType keyType, const CredentialsMsg* creds, RpcEventQueue* eventQueue) {
  if (IsForkedChild()) return ENOTCONN;
  Store& store = *state_;
  if (store.isOpen) {
    KTRACE(KVTable, Err, "%s, Kv store already initialized", store.Text().c_str());
    return EEXIST;
  }
  if (!kivClient || !creds) return EINVAL;
  if (!kvDir || !*kvDir) {
    KTRACE(KVTable, Err, "Kv store directory name cannot be empty");
    return EINVAL;
  }
  // Goes past the cache because somebody else may have removed the directory and made it again
  // under the same path; a remembered fid would lead to the old one.
  if (int err = kivClient->LookupFid(kvDir, &store.parent, nullptr, nullptr, {.skipCache = true})) {
    KTRACE(KVTable, Err, "Could not figure out kv store directory presence, directory:%s, err:%d",
           kvDir, err);
    return err;
  }
  if (!kvName || !*kvName) {
    KTRACE(KVTable, Err, "Kv store name cannot be empty");
    return EINVAL;
  }
  store.client = kivClient;
  store.opener = Asker::Of(*creds);
  store.directory = kvDir;
  store.name = kvName;
  store.path = store.directory + '/' + store.name;
  // Checked after path is set so that the message can name the store, and before FindOrCreate so
  // that a wrong type creates nothing.
  if (keyType != UintKey && keyType != LongKey) {
    KTRACE(KVTable, Err, "%s, Only key type UintKey and UintKey is supported",
           store.Text().c_str());
    return EINVAL;
  }
  store.keyType = keyType;
  if (int err = store.FindOrCreate()) return err;
  store.hasQueue = eventQueue != nullptr;
  store.isOpen = true;
  KTRACE(KVTable, Debug, "%s, kvstore successfully initialized", store.Text().c_str());
  return 0;
}

template <class Key>
bool KVTable<Key>::Exist() const {
  return state_->isOpen;
}

// Unlinks by the parent fid and name that Init stored. After success the table is closed and can
// be opened anew; after a failure it stays open.
template <class Key>
int KVTable<Key>::DeleteKv() {
  Store& store = *state_;
  if (int err = store.MustBeOpen(EINVAL)) return err;
  const int err = store.client->Unlink(store.parent, store.name);
  if (err == 0) store.isOpen = false;
  // Done after a failed unlink as well, which is why err is kept and returned last.
  store.client->itab_->Invalidate(store.parent, /*force=*/false);
  return err;
}

// Works from its arguments alone, so the table need not be open. A store counts as empty when its
// file size is 0, and *empty is written only on success.
template <class Key>
int KVTable<Key>::IsEmpty(KivClient* kivClient, const char* kvDir, const char* kvName,
                          bool* empty) {
  if (int err = Check(kivClient && kvDir && kvName && empty)) return err;
  Fid fid;
  const std::string path = std::string(kvDir) + '/' + kvName;
  if (int err = kivClient->LookupFid(path, &fid, nullptr, nullptr, {.skipCache = true})) {
    KTRACE(KVTable, Info, "Kv store:%s at path: %s does not exist, err: %d", kvName, kvDir, err);
    return err;
  }
  KivClntFileAttr attr;
  if (int err = kivClient->DoGetAttr(fid, &attr)) {
    KTRACE(KVTable, Err, "filesize: %lu, store: %s at %s", attr.fileSize, kvName, kvDir);
    return err;
  }
  *empty = attr.fileSize == 0;
  return 0;
}

template <class Key>
int KVTable<Key>::GetKVFid(FidMsg* kvFid) const {
  if (int err = state_->MustBeOpen(EINVAL)) return err;
  if (!kvFid) return EINVAL;
  state_->fid.Put(kvFid);
  return 0;
}

// The path comes from strdup, so the caller has to release it with free.
template <class Key>
int KVTable<Key>::GetKvPath(char** kvPath) const {
  if (int err = state_->MustBeOpen(EINVAL)) return err;
  if (!kvPath) return EINVAL;
  *kvPath = strdup(state_->path.c_str());
  return *kvPath ? 0 : ENOMEM;
}

template <class Key>
KvStoreKey KVTable<Key>::BuildKVKey(Key key) const {
  return state_->KeyOf(key);
}

template <class Key>
KvStoreKey KVTable<Key>::BuildMinKVKey() const {
  return state_->KeyOf(0);
}

// A UintKey table gets 4294967295, what is left of the number after KeyOf has cut it; a LongKey
// table gets all 64 bits set.
template <class Key>
KvStoreKey KVTable<Key>::BuildMaxKVKey() const {
  return state_->KeyOf(UINT64_MAX);
}

template <class Key>
int KVTable<Key>::Insert(Key key, const void* value, size_t length) {
  return Directly(*state_, Inserting(*state_, key, value, length));
}

template <class Key>
int KVTable<Key>::Lookup(Key key, void* value, size_t* length) {
  return Directly(*state_, LookingUp(*state_, key, value, length));
}

template <class Key>
int KVTable<Key>::Delete(Key key) {
  return Directly(*state_, Deleting(*state_, key));
}

template <class Key>
void KVTable<Key>::InsertAsync(Key key, const void* value, size_t length, CallbackFunc cb,
                               void* cbarg, KVStoreMultiopWA* wa) {
  Start(*state_, wa, cb, cbarg, Inserting(*state_, key, value, length));
}

template <class Key>
void KVTable<Key>::LookupAsync(Key key, void* value, size_t* length, CallbackFunc cb, void* cbarg,
                               KVStoreLookupWA* wa) {
  Start(*state_, wa, cb, cbarg, LookingUp(*state_, key, value, length));
}

template <class Key>
void KVTable<Key>::DeleteAsync(Key key, CallbackFunc cb, void* cbarg, KVStoreMultiopWA* wa) {
  Start(*state_, wa, cb, cbarg, Deleting(*state_, key));
}

template <class Key>
int KVTable<Key>::SyncInsert(Key key, const void* value, size_t length) {
  return Softly(*state_, Inserting(*state_, key, value, length));
}

template <class Key>
int KVTable<Key>::SyncLookup(Key key, void* value, size_t* length) {
  return Softly(*state_, LookingUp(*state_, key, value, length));
}

template <class Key>
int KVTable<Key>::SyncDelete(Key key) {
  return Softly(*state_, Deleting(*state_, key));
}

// The member bodies are in this .cc, so a Key type without a line here would fail to link. A
// LongKey table still takes unsigned keys, which KeyOf widens.
template class KVTable<unsigned int>;

}  // namespace kivo::fs
