// The natives of KvStoreClient: key-value stores below the root directory of a container whose
// server the caller knows, so that no location service need be running.
#include <map>
#include <mutex>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/server_addresses.h"
#include "fs/client/fileclient/cc/openfile/client_options.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/trace/client_tracing.h"
#include "fs/common/trace/gtrace.h"
#include "fs/jni/arrays.h"
#include "fs/jni/native.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::java {
namespace {

// A path as directory and last name.
struct Place {
  Fid parent;
  std::string name;
};

// What a handle stands for. Nothing for one that is not open.
struct KvClient {
  explicit operator bool() const { return client != nullptr; }

  // The servers look every name up: what is found is about to be removed or moved.
  int Find(std::string_view path, Fid* fid, KivClntFileAttr* attr = nullptr,
           bool resolveLast = false) const {
    return client->LookupFid(path, fid, attr, nullptr,
                             {.start = &root, .resolveLast = resolveLast, .skipCache = true});
  }

  int Split(const std::string& path, Place* place) const {
    const size_t slash = path.rfind('/');
    if (slash == path.npos || slash + 1 == path.size()) return EINVAL;
    place->name = path.substr(slash + 1);
    return Find(std::string_view(path).substr(0, slash), &place->parent);
  }

  int MakeDirectories(std::string_view path, int mode, Fid* directory) const {
    return client->TraverseAndCreateDirs(path, {}, {.mode = mode}, true, directory, nullptr, &root);
  }

  std::shared_ptr<KivClient> client;
  Fid root;
  int opens = 0;
};

std::mutex g_openMutex;     // held for a whole open or close; before the next
std::mutex g_clientsMutex;  // a leaf; guards the map
auto& g_clients = *new std::map<jlong, KvClient>;

KvClient ClientOf(jlong clntPtr) {
  if (IsForkedChild()) return {};
  std::lock_guard lock(g_clientsMutex);
  const auto found = g_clients.find(clntPtr);
  return found == g_clients.end() ? KvClient() : found->second;
}

FCClusterConfEntry* FindCluster(const char* name) {
  FCClusterConfParser& table = *ccp.load();
  if (FCClusterConfEntry* entry = table.LookupCluster(name)) return entry;
  // Either may know it; the look that follows tells.
  (void)table.RefreshClusters();
  (void)table.LookupClusterInDns(name);
  return table.LookupCluster(name);
}

std::shared_ptr<KivClient> NewClient(Env& env, const Chars& cluster, uint32_t rootCid,
                                     jbyteArray locData, jint divaPort) {
  Server server;
  if (!jni::MessageFromJava(env, locData, &server) || server.ips().empty() || divaPort <= 0 ||
      divaPort > UINT16_MAX) {
    JNI_TRACE(Err, "OpenClientWithCid: invalid server Server info");
    return nullptr;
  }
  const IpAddr address = AddressOf(server.ips(0));
  DivaIpPortInfo divas;
  divas.AddDiva({&address, 1}, divaPort);
  std::shared_ptr<KivClient> client;
  const KivClient::OpenOptions options{.clusterName = cluster,
                                       .divaIpPortInfo = &divas,
                                       .isKvStoreClient = true,
                                       .rootCid = rootCid,
                                       .rootCidServer = &server};
  if (KivClient::GetClient(options, &client) != 0) {
    JNI_TRACE(Err, "OpenClientWithCid: GetClient Failed cluster %s", cluster.c_str());
  }
  return client;
}

// An attribute of a file, or 0.
template <class Type>
jint TypeOf(JNIEnv* jniEnv, const char* native, jlong clntPtr, jbyteArray fid,
            Type KivClntFileAttr::* type) {
  Env env(jniEnv);
  const KvClient kv = ClientOf(clntPtr);
  FidMsg file;
  KivClntFileAttr attr;
  if (const int err =
          kv && jni::MessageFromJava(env, fid, &file) ? kv.client->GetAttr(file, &attr) : EINVAL) {
    JNI_TRACE(Err, "%s failed, Getattr error %s(%d)", native, STRERROR(err), err);
    return 0;
  }
  return attr.*type;
}

int Rename(const KvClient& kv, const std::string& src, const std::string& dst) {
  Place from, to;
  if (int err = kv.Split(src, &from)) return err;
  KivClntFileAttr attr;
  const int unfound = kv.Find(dst, &to.parent, &attr, true);
  if (unfound != 0 && !LeadsNowhere(unfound)) return unfound;
  if (unfound == 0 && attr.fileType == FTDirectory) {
    to.name = from.name;
  } else if (int err = kv.Split(dst, &to)) {
    JNI_TRACE_AT(LevelOf(err), "rename: File %s, LookupFid rpc error = %d", dst.c_str(), err);
    return err;
  }
  Fid moved;
  if (int err = kv.Find(src, &moved)) return err;
  return kv.client->Rename(from.parent, to.parent, from.name, to.name, moved);
}

}  // namespace

KIVO_NATIVE(jlong, Java_com_kivo_kvstore_KvStoreClient_OpenClientWithCid, jobject, jstring jcluster,
            jint rootCid, jbyteArray locData, jint divaPort, jint numRpcThreads,
            jstring coreSiteXmlPath) {
  if (IsForkedChild()) return 0;
  Env env(jniEnv);
  (void)InitGT(nullptr, nullptr, kTraceTextLength);  // says itself what went wrong
  const Chars cluster(env, jcluster), siteFile(env, coreSiteXmlPath);
  KivClientInitParams params;
  InterfaceOptions unused;
  if (!siteFile.empty() && parseOptions(siteFile.c_str(), &params, &unused) != 0) {
    JNI_TRACE(Err, "parseOptions Failed for coreSiteXmlPath: %s", siteFile.c_str());
  }
  if (int err = JavaInit(&params, std::max(numRpcThreads, 1))) {
    JNI_TRACE(Err, "OpenClientWithCid: JavaInit failed with err %d", err);
    return 0;
  }
  FCClusterConfEntry* entry = cluster.empty() ? nullptr : FindCluster(cluster.c_str());
  if (!entry || rootCid == 0) {
    JNI_TRACE(Debug, "OpenClientWithCid: LookupCluster failed to find cluster entry %s",
              cluster.c_str());
    return 0;
  }

  std::lock_guard opening(g_openMutex);
  std::shared_ptr<KivClient> client = entry->GetKVClient();
  if (!client) client = NewClient(env, cluster, rootCid, locData, divaPort);
  if (!client) return 0;
  FCClusterConfParser::SetKVClient(entry, client);
  const jlong handle = reinterpret_cast<jlong>(client.get());
  const Fid root = Fid::VolumeRoot(rootCid);
  std::lock_guard lock(g_clientsMutex);
  KvClient& held = g_clients.try_emplace(handle, KvClient{client, root}).first->second;
  if (held.root != root) return 0;
  ++held.opens;
  return handle;
}

KIVO_NATIVE(void, Java_com_kivo_kvstore_KvStoreClient_CloseClient, jobject, jlong clntPtr) {
  KvClient kv = ClientOf(clntPtr);  // it ends behind the locks
  if (!kv) return;
  std::lock_guard closing(g_openMutex);
  {
    std::lock_guard lock(g_clientsMutex);
    const auto held = g_clients.find(clntPtr);
    if (held == g_clients.end() || --held->second.opens > 0) return;
    g_clients.erase(held);
  }
  if (FCClusterConfEntry* entry = ccp.load()->LookupCluster(kv.client->clusterName_.c_str()))
    entry->SetKVClient(nullptr);
  KivClient::PutClient(kv.client);
}

KIVO_NATIVE(void, Java_com_kivo_kvstore_KvStoreClient_setNoDelete, jobject, jlong clntPtr, jint cid,
            jboolean val) {
  if (const KvClient kv = ClientOf(clntPtr)) kv.client->cidCache_->SetNoDelete(cid, val != 0);
}

KIVO_NATIVE(void, Java_com_kivo_kvstore_KvStoreClient_setLogLevel, jobject, jstring logLevel) {
  Env env(jniEnv);
  const Chars level(env, logLevel);
  if (!level.isNull()) SetClientTracing(level.c_str());
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_kvstore_KvStoreClient_lookup, jobject, jlong clntPtr,
            jstring jpath) {
  Env env(jniEnv);
  const Chars path(env, jpath);
  if (path.isNull()) JNI_TRACE(Err, "Open failed, could not get path name");
  const KvClient kv = ClientOf(clntPtr);
  InodeRef file;
  if (!kv || path.isNull() || kv.client->Open(path, &file, false, nullptr, &kv.root) != 0)
    return nullptr;
  FidMsg fid;
  file->primaryFid_.Put(&fid);
  return jni::MessageToJava(env, fid);
}

KIVO_NATIVE(jint, Java_com_kivo_kvstore_KvStoreClient_gettype, jobject, jlong clntPtr,
            jbyteArray fid) {
  return TypeOf(jniEnv, "Gettype", clntPtr, fid, &KivClntFileAttr::keytype);
}

KIVO_NATIVE(jint, Java_com_kivo_kvstore_KvStoreClient_getfiletype, jobject, jlong clntPtr,
            jbyteArray fid) {
  return TypeOf(jniEnv, "Getfiletype", clntPtr, fid, &KivClntFileAttr::fileType);
}

KIVO_NATIVE(jint, Java_com_kivo_kvstore_KvStoreClient_createdirs, jobject, jlong cptr,
            jstring jpath, jint mode) {
  Env env(jniEnv);
  const Chars path(env, jpath);
  if (path.empty()) JNI_TRACE(Err, "Create failed, could not get path name");
  const KvClient kv = ClientOf(cptr);
  if (!kv || path.empty()) return EINVAL;
  Fid directory;
  const int err = kv.MakeDirectories(path, mode, &directory);
  if (err != 0) JNI_TRACE(Err, "create failed for file %s, mkdir error %d", path.c_str(), err);
  return err;
}

KIVO_NATIVE(jint, Java_com_kivo_kvstore_KvStoreClient_create, jobject, jlong cptr, jstring jpath,
            jint mode, jint keytype) {
  Env env(jniEnv);
  const Chars path(env, jpath);
  if (path.isNull()) JNI_TRACE(Err, "Create failed, could not get path name");
  const KvClient kv = ClientOf(cptr);
  const size_t slash = path.rfind('/');
  if (!kv || slash == path.npos || path.ends_with('/') || !FSKeyType_IsValid(keytype))
    return EINVAL;
  Fid parent, store;
  if (int err = kv.MakeDirectories(std::string_view(path).substr(0, slash), mode, &parent)) {
    JNI_TRACE(Err, "create failed for file %s, parent mkdir error %d", path.c_str(), err);
    return err;
  }
  KivClntFileAttr attr;
  attr.mode = mode;
  attr.keytype = static_cast<FSKeyType>(keytype);
  return kv.client->CreateKvStore(parent, path.substr(slash + 1), attr, &store);
}

KIVO_NATIVE(jint, Java_com_kivo_kvstore_KvStoreClient_remove, jobject, jlong clntPtr,
            jstring jpath) {
  Env env(jniEnv);
  const Chars path(env, jpath);
  if (path.isNull()) {
    JNI_TRACE(Err, "remove failed, could not get path name ");
    return -1;
  }
  const KvClient kv = ClientOf(clntPtr);
  if (!kv) return EINVAL;
  Place place;
  Fid store;
  KivClntFileAttr attr;
  if (int err = kv.Split(path, &place)) return err;
  if (int err = kv.Find(path, &store, &attr)) return err;
  if (attr.fileType != FTKvstore) {
    JNI_TRACE(Err, "remove failed for file %s, it is not a kvstore.", path.c_str());
    return EINVAL;
  }
  const int err = kv.client->Unlink(place.parent, place.name);
  if (err != 0)
    JNI_TRACE(Err, "remove: File %s, rpc error, %s(%d)", path.c_str(), STRERROR(err), err);
  kv.client->itab_->Invalidate(place.parent, /*force=*/false);
  return err;
}

KIVO_NATIVE(jint, Java_com_kivo_kvstore_KvStoreClient_rename, jobject, jlong clntPtr, jstring jsrc,
            jstring jdst) {
  Env env(jniEnv);
  const Chars src(env, jsrc), dst(env, jdst);
  if (src.isNull() || dst.isNull()) {
    JNI_TRACE(Err, "rename failed, could not get name");
    return -1;
  }
  if (src.empty() || dst.empty()) {
    const char* which = src.empty() ? "source" : "destination";
    JNI_TRACE(Err, "rename failed, invalid %s, NULL %s path name", which, which);
    return EINVAL;
  }
  const KvClient kv = ClientOf(clntPtr);
  return kv ? Rename(kv, src, dst) : EINVAL;
}

}  // namespace kivo::fs::java
