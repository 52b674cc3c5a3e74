/*
 * Builds the requests that create, change, look up and scan key-value stores, and sends them to
 * the file server. The functions in ops return tasks that run within the caller's Op, while most
 * KvStore methods run such a task in an Op of their own and wait for it. Scans travel in batches:
 * ScanNextBatch turns one reply into list entries and moves the request's start key on, and ScanKV
 * repeats this while the result is ENOSPC. The request thus carries the position of a scan and
 * must be kept between batches.
 */
#include "fs/client/fileclient/cc/kv/kv_store.h"

#include <bit>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/kv/kv_ops.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {
namespace {

FsCall CallOf(uint16_t procedure, const char* name, const Fid& store, bool soft) {
  return {.procedure = procedure,
          .name = name,
          .fid = store,
          .isUpdate = procedure == KvMultiopProc,
          .forceSoftMount = soft,
          .triesDownServer = true};
}

Task<int> ScanBatch(Op& op, KvstoreScanRequest* request, KvstoreScanResponse* response,
                    const ops::ScanOptions& options) {
  // ENOSPC in a reply only says that more entries follow, so it becomes 0 here, or the exchange
  // would count as failed. The reply itself keeps ENOSPC for ScanNextBatch and for callers of
  // ScanKVBatch to read.
  const auto statusOf = [](google::protobuf::MessageLite* reply) {
    const int status = StatusOf<KvstoreScanResponse>(reply);
    return status == ENOSPC ? 0 : status;
  };
  FsCall call = CallOf(KvstoreScanProc, "KvstoreScanProc", request->fid(), options.soft);
  call.foundNoServer = options.foundNoServer;
  call.readsFromMaster = options.fromMaster;
  return RunFsExchange(op, call, {request, response, statusOf, request->mutable_creds()}, {});
}

// Whether a scan that goes on at `cookie` gets further. How a server orders texts is its own
// affair.
bool Advances(const KvstoreScanRequest& request, const KvStoreKey& cookie) {
  const auto numberOf = [](const KvStoreKey& key) {
    return key.has_intkey() ? key.intkey() : key.longkey();
  };
  const KvStoreKey& start = request.startkey();
  // Numbers must grow strictly: from start key 40, a cookie of 41 gets further, while 40 or 39
  // does not. Without a start key, any number will do.
  if (cookie.has_intkey() || cookie.has_longkey())
    return !request.has_startkey() || numberOf(cookie) > numberOf(start);
  // For texts only standing still is noticed, so a circle of several keys passes here and is left
  // to the mark in ScanKV. A cookie without any key fails.
  return cookie.has_varkey() && (!start.has_varkey() || cookie.varkey() != start.varkey());
}

int Logged(const char* operation, const Fid& fid, int err) {
  if (err != 0) {
    KTRACE(Client, Err, "%s failed with error %s(%d) for fid %s", operation, STRERROR(err), err,
           fid.Text().c_str());
  }
  return err;
}

}  // namespace

Task<int> ops::SendKVStoreMultiOpRequest(Op& op, const Fid& fid,
                                         const KvStoreMultiopRequest& request,
                                         KvStoreMultiopResponse* response, bool soft,
                                         CredentialsMsg* creds) {
  return RunFsExchange(op, CallOf(KvMultiopProc, "KvMultiopProc", fid, soft),
                       {&request, response, &StatusOf<KvStoreMultiopResponse>, creds},
                       [fid] { return "KvMultiopProc for FID :" + fid.Text(); });
}

Task<int> ops::LookupKV(Op& op, Fid fid, KvStoreKey key, KvstoreLookupResponse* response,
                        bool soft) {
  // The request lives in the coroutine's frame, as do `fid` and `key`, taken by value. Awaiting
  // the call here, rather than returning its task, keeps the request alive until the reply is in.
  KvstoreLookupRequest request;
  fid.Put(request.mutable_fid());
  *request.mutable_key() = std::move(key);
  const FsCall call = CallOf(KvstoreLookupProc, "KvstoreLookupProc", fid, soft);
  co_return co_await CallFileServer(op, call, &request, response);
}

KvstoreScanRequest ops::ScanRequest(const Fid& fid, const KvStoreKey* start, const KvStoreKey* end,
                                    bool fromFsck) {
  KvstoreScanRequest request;
  fid.Put(request.mutable_fid());
  if (start) *request.mutable_startkey() = *start;
  if (end) *request.mutable_endkey() = *end;
  request.set_keysonly(false);
  request.set_scandir(true);
  request.set_fromfsck(fromFsck);
  return request;
}

Task<int> ops::ScanNextBatch(Op& op, KvstoreScanRequest* request, KvList* list,
                             ScanOptions options) {
  KvstoreScanResponse response;
  const int err = co_await ScanBatch(op, request, &response, options);
  // Set before the error check, so that a caller can tell a refusal in the reply from a failed
  // exchange.
  if (options.status) *options.status = response.status();
  if (err != 0) co_return err;
  const bool hasMore = response.status() == ENOSPC || response.hasmore();
  // Checked before anything is moved, so a refused batch leaves the list and the start key as they
  // were.
  if (hasMore && !Advances(*request, response.cookie())) co_return EPROTO;
  for (KvMsg& entry : *response.mutable_kvmsg()) *list->add_entries() = std::move(entry);
  if (!hasMore) co_return 0;
  *request->mutable_startkey() = response.cookie();
  co_return ENOSPC;
}

int KvStore::CreateKvStore(const Fid& parent, const std::string& file, const KivClntFileAttr& fattr,
                           Fid* child) {
  if (!FSKeyType_IsValid(fattr.keytype)) return EINVAL;
  CreateKvstoreRequest request;
  CreateKvstoreResponse response;
  parent.Put(request.mutable_parent());
  request.set_name(file);
  SetattrMsg* sattr = request.mutable_sattr();
  sattr->set_mode(fattr.mode);
  if (fattr.keytype != InvalidKey) sattr->set_keytype(fattr.keytype);
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  sattr->mutable_mtime()->set_sec(sec);
  sattr->mutable_mtime()->set_husec(husec);
  if (int err = client().AddCredentials(request.mutable_creds(), nullptr, sattr)) return err;

  // Its time tells it from another's.
  const IsOurs isOurs = [&](Op& op, int refusal) -> Task<int> {
    // Looks the name up past the cache. A store with the very mtime sent in this request is taken
    // for the one it made, so the refusal turns into success and the fid found becomes the reply's
    // child. Anything else keeps the refusal.
    Fid store;
    KivClntFileAttr attr;
    const LookupOptions itself{.start = &parent, .resolveLast = false, .skipCache = true};
    const int err = co_await ops::LookupFid(op, file, &store, &attr, nullptr, itself);
    if (err != 0 || attr.fileType != FTKvstore || attr.mtime != TimeFromMsg(sattr->mtime())) {
      co_return refusal;
    }
    store.Put(response.mutable_child());
    co_return 0;
  };
  FsCall call{CreateKvstoreProc, "CreateKvstoreProc", parent, true};
  call.isOurs = &isOurs;
  // Taken before the request goes out, so that the cache entry is dated by the asking and not by
  // the reply.
  const LookupCache::Moment asked = client().direntCache_->Now();
  const int err = CallFileServer(client(), call, &request, &response, [&] {
    return "CreateKvstoreProc pfid " + parent.Text() + " file " + file;
  });
  KTRACE(Client, Debug, "CreateKvstore: File %s, resp status %d", file.c_str(), err);
  // Success without a valid child is of no use to the caller and becomes EIO. An error that comes
  // with a child still fills `child` below, but is not cached.
  if (!response.has_child() || !IsValid(response.child())) return err == 0 ? EIO : err;
  *child = response.child();
  if (err == 0)
    client().direntCache_->Insert(parent, file, *child, NO_LNK, request.creds().uid(), asked);
  return err;
}

int KvStore::SendKVStoreMultiOpRequest(const Fid& fid, const KvStoreMultiopRequest& req,
                                       KvStoreMultiopResponse* resp) {
  Op op(client());
  return op.Wait(ops::SendKVStoreMultiOpRequest(op, fid, req, resp, false));
}

int KvStore::LookupKV(const Fid& fid, const KvStoreKey& key, KvstoreLookupResponse* lookupResp) {
  Op op(client());
  return Logged("LookupKV", fid, op.Wait(ops::LookupKV(op, fid, key, lookupResp, false)));
}

int KvStore::ScanKVBatch(const Fid& fid, const KvStoreKey& stKey, const KvStoreKey* enKey,
                         KvstoreScanResponse* scanResp) {
  KvstoreScanRequest request;
  fid.Put(request.mutable_fid());
  *request.mutable_startkey() = stKey;
  if (enKey) *request.mutable_endkey() = *enKey;
  Op op(client());
  return Logged("ScanKVBatch", fid, op.Wait(ScanBatch(op, &request, scanResp, {})));
}

int KvStore::ScanKV(const Fid& kvfid, const char* name, const KvStoreKey* startKey,
                    const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist) {
  kvlist->Clear();
  KvstoreScanRequest request = ops::ScanRequest(kvfid, startKey, endKey, fromFsck);
  bool noServer = false;
  int err = ENOSPC, status = 0;
  std::string mark;  // in a circle, some key is met again
  uint32_t numBatches = 0;
  for (Op op(client()); err == ENOSPC;) {
    err = op.Wait(ops::ScanNextBatch(
        op, &request, kvlist, {.fromMaster = true, .foundNoServer = &noServer, .status = &status}));
    if (err == ENOSPC) {
      const std::string next = request.startkey().SerializeAsString();
      if (next == mark) err = EPROTO;
      // The mark is renewed after batches 1, 2, 4, 8 and so on, so one stored key is enough to
      // find a circle of any length. With next keys A, B, C, B, first A is marked, then B; batch 3
      // leaves the mark alone, and batch 4 meets B again and ends in EPROTO.
      if (std::has_single_bit(++numBatches)) mark = next;
    }
    // With `maxKeys` 5 and 7 entries so far, the last 2 are cut and the result is 0, even if more
    // follow. Otherwise `continue` leads to the loop's test, which ends it on anything but ENOSPC.
    if (maxKeys <= 0 || kvlist->entries_size() < maxKeys) continue;
    kvlist->mutable_entries()->DeleteSubrange(maxKeys, kvlist->entries_size() - maxKeys);
    return 0;
  }
  if (noServer) {
    KTRACE(Client, Err, "Scan failed on kvstore %s, no server found for cid %u",
           name ? name : "(nil)", kvfid.cid);
  } else if (err != 0 && err == status) {
    // An error equal to the reply's status is the server's own answer.
    KTRACE(Client, Err, "Kvstore rpc status is non zero %d", err);
  } else if (err != 0) {
    KTRACE(Client, Err, "KvstoreScan RPC failed with an error %d", err);
  }
  return err;
}

}  // namespace kivo::fs
