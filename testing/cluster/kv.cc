// What file servers answer about key-value stores. A scan gets small pages.
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

constexpr int kPage = 7;

bool IsStore(const Node& node) {
  return node.attr->type() == FTKvstore && node.attr->subtype() == 0;
}

// Bytes that sort as the keys do. Nothing for a key that does not fit the store.
std::optional<std::string> Sortable(const Node& store, const KvStoreKey& key) {
  if (!IsStore(store) || key.type() != store.attr->keytype()) return std::nullopt;
  if (key.type() == VarKey) return key.varkey();
  if (key.type() == UintKey ? !key.has_intkey() : !key.has_longkey()) return std::nullopt;
  const uint64_t number = htobe64(key.type() == UintKey ? key.intkey() : key.longkey());
  return std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

void Tell(const Node& store, const std::string& sortable, KvStoreKey* key) {
  key->set_type(store.attr->keytype());
  if (key->type() == VarKey) return key->set_varkey(sortable);
  uint64_t number;
  memcpy(&number, sortable.data(), sizeof number);
  key->type() == UintKey ? key->set_intkey(be64toh(number)) : key->set_longkey(be64toh(number));
}

int CreateStore(StandInCluster& c, Node* parent, const CreateKvstoreRequest& request,
                CreateKvstoreResponse& reply) {
  if (int err = MayCreate(c, *parent, request.name(), request.creds())) return err;
  Node* store = c.tree.Create(*parent, FTKvstore, parent->fid.cid);
  Apply(request.sattr(), store);
  store->attr->set_keytype(request.sattr().keytype());
  c.tree.Link(parent, request.name(), store);
  store->fid.Put(reply.mutable_child());
  return 0;
}

// Without a value the key goes.
int Change(Node* store, const KvStoreKey& key, const std::string* value) {
  const auto sortable = Sortable(*store, key);
  if (!sortable) return EINVAL;
  if (value) {
    store->values[*sortable] = *value;
  } else {
    store->values.erase(*sortable);
  }
  store->attr->set_size(store->values.size() * kPageSize);
  return 0;
}

int Mutate(StandInCluster& c, const KvStoreMultiopRequest& request, KvStoreMultiopResponse&,
           Call& call) {
  if (!request.has_creds()) return EACCES;
  std::lock_guard lock(c.mutex);
  for (const KvMutationMsg& change : request.kvmutationmsg()) {
    Node* store;
    const bool sets = change.setop();
    if (int err = c.Reach(call, sets ? change.kvsetmsg().fid() : change.kvdeletemsg().fid(),
                          kChanges, &store))
      return err;
    if (int err = sets ? Change(store, change.kvsetmsg().key(), &change.kvsetmsg().value())
                       : Change(store, change.kvdeletemsg().key(), nullptr))
      return err;
  }
  return 0;
}

int MutateStore(StandInCluster&, Node* store, const KvStoreMultiOpDBRequest& request,
                KvStoreMultiOpDBResponse&) {
  if (!request.has_creds()) return EACCES;
  for (const KvList* list : {&request.inslist(), &request.updlist(), &request.dellist()}) {
    for (const KvMsg& entry : list->entries()) {
      const bool isDeleted = list == &request.dellist();
      if (int err = Change(store, entry.key(), isDeleted ? nullptr : &entry.value())) return err;
    }
  }
  return 0;
}

int Lookup(StandInCluster&, Node* store, const KvstoreLookupRequest& request,
           KvstoreLookupResponse& reply) {
  const auto key = Sortable(*store, request.key());
  if (!key) return EINVAL;
  const auto found = store->values.find(*key);
  if (found == store->values.end()) return ENOENT;
  reply.set_value(found->second);
  return 0;
}

int Scan(StandInCluster&, Node* store, const KvstoreScanRequest& request,
         KvstoreScanResponse& reply) {
  const auto first = request.has_startkey() ? Sortable(*store, request.startkey()) : "";
  const auto last = request.has_endkey() ? Sortable(*store, request.endkey()) : "";
  if (!IsStore(*store) || !first || !last) return EINVAL;
  for (auto at = store->values.lower_bound(*first); at != store->values.end(); ++at) {
    if (request.has_endkey() && at->first > *last) break;
    if (reply.kvmsg_size() == kPage) {
      reply.set_hasmore(true);
      Tell(*store, at->first, reply.mutable_cookie());
      return ENOSPC;
    }
    KvMsg* entry = reply.add_kvmsg();
    Tell(*store, at->first, entry->mutable_key());
    if (!request.keysonly()) entry->set_value(at->second);
  }
  return 0;
}

}  // namespace

void ServeKvStores(StandInCluster* c) {
  c->onNode(CreateKvstoreProc, &CreateKvstoreRequest::parent, kChanges, CreateStore);
  c->onCall(KvMultiopProc, Mutate);
  c->onNode(KvStoreMultiOpDBProc, &KvStoreMultiOpDBRequest::fid, kChanges, MutateStore);
  c->onNode(KvstoreLookupProc, &KvstoreLookupRequest::fid, kReads, Lookup);
  c->onNode(KvstoreScanProc, &KvstoreScanRequest::fid, kReads, Scan);
}

}  // namespace kivo::fs::standin
