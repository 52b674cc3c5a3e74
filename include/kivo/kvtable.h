// Small tables of values under 32-bit keys, each kept by a file server in a key-value store: a file
// of its own type.
//
//   KivClient* client = GetClientOfFS(fs);                      // libdb.h
//   const auto queue = NewRpcEventQueue(client);
//   KVTable<unsigned> table;
//   int err = table.Init(client, "/state", "counters", UintKey, &creds, queue.get());
//   err = table.Insert(7, "seven", 5);
//
// The messages are those of fs/proto/fileserver.proto, which a program compiles itself: see
// libdb.h. Results are 0 or an error number. A child that was forked after the client connected
// gets ENOTCONN. Client, queue and table stay until all operations have ended.
#ifndef KIVO_KVTABLE_H_
#define KIVO_KVTABLE_H_

#include <cstddef>
#include <memory>

#include "libdb.h"

namespace kivo::fs {

class CredentialsMsg;
class KvList;
class KvStoreKey;
class Op;
class RpcEventQueue;
enum FSKeyType : int;

#pragma GCC visibility push(default)

// What a table needs for the forms with a callback, and for scanners. Null without a client.
std::shared_ptr<RpcEventQueue> NewRpcEventQueue(KivClient* client);

// The memory of one operation with a callback. It is the operation's until the callback comes,
// which may free it or use it again.
class KVWorkArea {
 public:
  KVWorkArea();
  ~KVWorkArea();
  Op& op() { return *op_; }

 private:
  const std::unique_ptr<Op> op_;
};
struct KVStoreMultiopWA : KVWorkArea {};
struct KVStoreLookupWA : KVWorkArea {};
template <class Key>
struct KVScannerWA : KVWorkArea {};

// Any number of threads may use an open table at once; Init and DeleteKv want it for themselves.
template <class Key>
class KVTable {
 public:
  static constexpr size_t MaxPathSize = 4096;

  KVTable();
  ~KVTable();  // the store stays

  // Opens the store `kvName` in a directory, and makes it if there is none: UintKey or LongKey.
  // EEXIST when the table is open, EINVAL when the name is that of something else.
  int Init(KivClient* kivClient, const char* kvDir, const char* kvName, FSKeyType keyType,
           const CredentialsMsg* creds, RpcEventQueue* eventQueue);
  bool Exist() const;  // whether it is open
  int DeleteKv();      // removes the store, and closes the table
  static int IsEmpty(KivClient* kivClient, const char* kvDir, const char* kvName, bool* empty);

  int GetKVFid(FidMsg* kvFid) const;
  int GetKvPath(char** kvPath) const;  // a copy, for the caller to free()

  KvStoreKey BuildKVKey(Key key) const;
  KvStoreKey BuildMinKVKey() const;
  KvStoreKey BuildMaxKVKey() const;

  // These wait, on a hard mount for as long as it takes. EPERM for a table that is not open.
  // A look-up is told in *length how much room there is, and tells the length of the value: with
  // ERANGE, and nothing copied, when that is more. ENOENT for a key that has none. It asks in the
  // name of the calling thread's user, all others with the credentials of Init.
  int Insert(Key key, const void* value, size_t length);
  int Lookup(Key key, void* value, size_t* length);
  int Delete(Key key);

  // These give up after three tries. The callback comes once, on a thread of the library that must
  // not be kept waiting, or inside the call: with EINVAL for a table that is not open or has no
  // queue. A value to be inserted is copied at once.
  void InsertAsync(Key key, const void* value, size_t length, CallbackFunc cb, void* cbarg,
                   KVStoreMultiopWA* wa);
  void LookupAsync(Key key, void* value, size_t* length, CallbackFunc cb, void* cbarg,
                   KVStoreLookupWA* wa);
  void DeleteAsync(Key key, CallbackFunc cb, void* cbarg, KVStoreMultiopWA* wa);

  // The same, waited for. EDEADLK in a callback.
  int SyncInsert(Key key, const void* value, size_t length);
  int SyncLookup(Key key, void* value, size_t* length);
  int SyncDelete(Key key);

 private:
  struct __attribute__((visibility("hidden"))) State;
  State* const state_;

  KVTable(const KVTable&) = delete;
  KVTable& operator=(const KVTable&) = delete;
};

class KvScannerCallback {
 public:
  virtual void OnBatch(KvList* list, int status) = 0;  // the status of the server's reply
  virtual void OnDone(int err) = 0;                    // right after it

 protected:
  ~KvScannerCallback() = default;
};

// Reads a table in the order of its keys, one batch into the list for each Next or DoScan. A batch
// ends with ENOSPC when more follow, with 0 when it was the last; after another error the same one
// can be asked for again. The callback may ask for the next. A scanner stays until it has come.
template <class Key>
class KVScanner {
 public:
  KVScanner();
  ~KVScanner();

  // For Next. A second Init changes nothing.
  int Init(KVTable<Key>* table, const CredentialsMsg* creds, KivClient* client,
           RpcEventQueue* eventQueue, KvList* list, KVScannerWA<Key>* wa, CallbackFunc cb,
           void* cbarg);
  // Calls back with ENODEV while a batch is on its way, and behind the last with 0 and no entries.
  void Next();

  // For DoScan. EPERM for a table that is not open.
  int Init(KVTable<Key>* table, const CredentialsMsg* creds, KivClient* client,
           RpcEventQueue* eventQueue, KvScannerCallback* callback, KvList* list);
  // EBUSY while a batch is on its way. After an error nobody is called. Behind the last batch
  // OnDone gets ENOENT.
  int DoScan();

  bool ScanComplete() const;

 private:
  struct __attribute__((visibility("hidden"))) State;
  State* const state_;

  KVScanner(const KVScanner&) = delete;
  KVScanner& operator=(const KVScanner&) = delete;
};

extern template class KVTable<unsigned int>;
extern template class KVScanner<unsigned int>;

#pragma GCC visibility pop

}  // namespace kivo::fs

#endif  // KIVO_KVTABLE_H_
