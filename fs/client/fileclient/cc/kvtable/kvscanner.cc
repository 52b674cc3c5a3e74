/*
 * Reads a table batch by batch without blocking, and reports the outcome to a listener. Init fixes
 * the listener and the key range; then Next fetches one batch for a plain callback, and DoScan one
 * for a callback object. Both take the isBusy slot before Send starts the operation, and ScanDone
 * frees it and calls the listener. The position is kept in the request, whose start key moves on
 * while more follows, so only one batch can be under way at a time.
 */
#include <atomic>
#include <cstdlib>

#include "fs/client/fileclient/cc/kv/kv_ops.h"
#include "fs/common/trace/trace.h"
#include "include/kivo/kvtable.h"

namespace kivo::fs {

template <class Key>
struct KVScanner<Key>::State {
  void Init(KVTable<Key>* scanned, const CredentialsMsg& creds, KivClient* of, KvList* into) {
    table = scanned;
    client = of;
    list = into ? into : &ownList;
    FidMsg store;
    char* text = nullptr;
    (void)table->GetKVFid(&store);  // it is open
    if (table->GetKvPath(&text) == 0)
      name = "KvTable:" + std::string(text) + ", KvFid:" + Fid(store).Text();
    free(text);
    const KvStoreKey first = table->BuildMinKVKey(), last = table->BuildMaxKVKey();
    request = ops::ScanRequest(store, &first, &last, false);
    asker = Asker::Of(creds);
  }

  // With the slot taken.
  void Send(KVWorkArea& area) {
    // The list holds one batch at a time, so a caller must be done with the last one before asking
    // for more.
    list->Clear();
    Op& op = area.op();
    op.Enter(*client, asker);
    op.Start(MyQueueOr(QueueOf(request.fid())),
             ops::ScanNextBatch(op, &request, list, {.soft = true, .status = &status}), &ScanDone,
             this);
  }

  // Once the slot is free, the scanner may be in use again, or gone.
  static void ScanDone(void* arg, int err) {
    State& scan = *static_cast<State*>(arg);
    // Set before the slot is freed, so that whoever takes it next sees the end of the scan. After
    // an error other than ENOSPC the scan stays open, and the next call asks again from the same
    // start key.
    if (err == 0) scan.isComplete = true;
    if (err != 0 && err != ENOSPC) scan.LogFailure(err);
    const Listener listener = scan.listener;
    KvList* const list = scan.list;
    const int status = scan.status;
    scan.isBusy = false;
    if (listener.cb) return listener.cb(listener.cbarg, err);
    if (!listener.object) return;
    listener.object->OnBatch(list, status);
    listener.object->OnDone(err);
  }

  void LogFailure(int err) const {
    KTRACE(KVTable, Err, "ScanDone, kvFid:%s, err: %d", Fid(request.fid()).Text().c_str(), err);
  }

  // Constant after Init.
  struct Listener {
    CallbackFunc cb = nullptr;  // for Next
    void* cbarg = nullptr;
    KvScannerCallback* object = nullptr;  // for DoScan
  } listener;
  KVTable<Key>* table = nullptr;
  KivClient* client = nullptr;
  Asker asker;
  KVWorkArea* wa = nullptr;  // the caller's, for Next
  std::string name;          // for log lines

  std::atomic<bool> isComplete = false;
  std::atomic<bool> isBusy = false;  // the slot; the call that set it has what follows
  KvstoreScanRequest request;
  int status = 0;
  KvList* list = nullptr;
  KvList ownList;
  KVWorkArea ownArea;
};

template <class Key>
KVScanner<Key>::KVScanner() : state_(new State) {}

template <class Key>
KVScanner<Key>::~KVScanner() {
  // No batch may be under way, since ScanDone will be called with this state.
  delete state_;
}

template <class Key>
int KVScanner<Key>::Init(KVTable<Key>* table, const CredentialsMsg* creds, KivClient* client,
                         RpcEventQueue* eventQueue, KvList* list, KVScannerWA<Key>* wa,
                         CallbackFunc cb, void* cbarg) {
  // A table that is set marks an earlier Init; a second one changes nothing and still returns 0.
  if (state_->table) return 0;
  if (!table || !creds || !client || !eventQueue || !list || !cb || !table->Exist()) return EINVAL;
  state_->listener = {.cb = cb, .cbarg = cbarg};
  state_->wa = wa ? wa : &state_->ownArea;
  state_->Init(table, *creds, client, list);
  return 0;
}

template <class Key>
int KVScanner<Key>::Init(KVTable<Key>* table, const CredentialsMsg* creds, KivClient* client,
                         RpcEventQueue* eventQueue, KvScannerCallback* callback, KvList* list) {
  if (state_->table) return 0;
  if (!table || !creds || !client || !eventQueue) return EINVAL;
  if (!table->Exist()) return EPERM;
  state_->listener = {.object = callback};
  state_->Init(table, *creds, client, list);
  return 0;
}

template <class Key>
void KVScanner<Key>::Next() {
  State& scan = *state_;
  if (!scan.listener.cb) {
    if (scan.listener.object) scan.listener.object->OnDone(EINVAL);
    return;
  }
  if (scan.isBusy.exchange(true)) {
    KTRACE(KVTable, Err, "%s, DoScan Next, scanner busy, err:%d, try after some time",
           scan.name.c_str(), EBUSY);
    // Goes straight to the callback and not through ScanDone, which would free a slot that another
    // call holds.
    return scan.listener.cb(scan.listener.cbarg, ENODEV);
  }
  FidMsg store;
  const int err = scan.isComplete ? 0 : scan.table->GetKVFid(&store);
  if (err != 0)
    KTRACE(KVTable, Err, "%s, DoScan Next, unable to get fid for kvstore", scan.name.c_str());
  // With nothing to send, ScanDone is called directly: it frees the slot and reports the error, or
  // 0 with an empty list once the scan is complete.
  if (err != 0 || scan.isComplete) {
    scan.list->Clear();
    return State::ScanDone(&scan, err);
  }
  *scan.request.mutable_fid() = store;
  scan.Send(*scan.wa);
}

template <class Key>
int KVScanner<Key>::DoScan() {
  State& scan = *state_;
  if (!scan.table || scan.listener.cb) return EINVAL;
  if (scan.isBusy.exchange(true)) {
    KTRACE(KVTable, Err, "%s, DoScan, scanner busy, err:%d, try after some time", scan.name.c_str(),
           EBUSY);
    return EBUSY;
  }
  // This error goes to the caller alone. As ScanDone is not run, the slot must be freed here.
  if (int err = scan.table->GetKVFid(scan.request.mutable_fid())) {
    scan.isBusy = false;
    return err;
  }
  if (scan.isComplete) {
    scan.list->Clear();
    scan.status = 0;
    // After the end the object is told ENOENT, where Next reports 0. DoScan itself still returns
    // 0.
    State::ScanDone(&scan, ENOENT);
  } else {
    scan.Send(scan.ownArea);
  }
  return 0;
}

template <class Key>
bool KVScanner<Key>::ScanComplete() const {
  return state_->isComplete;
}

// The members are defined here and not in a header, so another key type needs a line of its own.
template class KVScanner<unsigned int>;

}  // namespace kivo::fs
