// Java lists, measures and reshapes tablets, and reads key-value stores. A native without a user
// acts for the one whom the thread served last.
#include "fs/client/fileclient/cc/java/admin/admin_call.h"
#include "fs/client/fileclient/cc/java/values.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/tableadmin/table_tools.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs::java {
namespace {

// Runs work(KivClient&, const Fid&) for the tablet that Java names.
template <class Work>
void OnRegion(JNIEnv* jniEnv, const char* name, jlong clntPtr, jstring fidname,
              ErrorValue errorValue, Work work) {
  AdminCall call(jniEnv, name, clntPtr, errorValue, ClientCall::kCodeOnly);
  call.Need(fidname, "fid");
  const Chars text(call.env, fidname);
  if (text.empty()) call.Refuse(", invalid fid");
  const Fid tablet = call.FidOf(text);
  call.Run([&] { return work(call.client(), tablet); });
}

template <class Table>
jbyteArray GetTablets(AdminCall& call, const Table& which, jbyteArray stkey, jbyteArray endkey,
                      bool needSpaceUsage, bool prefetchTabletMap, UserInfo userInfo) {
  const std::string start = call.Bytes(stkey, "start key");
  const std::string end = call.Bytes(endkey, "end key");
  TabletLookupResponse tablets;
  call.As(userInfo).OnTable(which, [&](Inode& table) {
    return ListTablets(table, start, end, needSpaceUsage, prefetchTabletMap, &tablets);
  });
  return call.Reply(tablets);
}

// Of the index, if one is named, else of the table.
jbyteArray GetStats(AdminCall& call, const Chars& path, jstring indexFid, StringRef start,
                    StringRef end, UserInfo userInfo) {
  TableBasicStats stats;
  const auto estimate = [&](Inode& table) { return EstimateRange(table, start, end, &stats); };
  if (indexFid) {
    const Fid index = call.FidOf(Chars(call.env, indexFid));
    call.As(userInfo).OnTable(index, estimate);
  } else {
    call.As(userInfo).OnTable(path, estimate);
  }
  return call.Reply(stats);
}

// Runs work(const Fid&) for the store of a path.
template <class Work>
int OnStore(AdminCall& call, const std::string& path, Work work) {
  Located store;
  return WithStaleRetry(call.scope(), path, &store, {.needsAttr = false},
                        [&](const Located& found) { return work(found.fid); });
}

}  // namespace

// ---- Single tablets

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_splittableregion, jobject, jlong clntPtr,
            jstring fidname, jboolean ignoreRegionTooSmallError, ErrorValue errorValue) {
  OnRegion(jniEnv, "splittableregion", clntPtr, fidname, errorValue,
           [&](KivClient& client, const Fid& tablet) {
             return client.SplitTableRegion(tablet, ignoreRegionTooSmallError);
           });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_packtableregion, jobject, jlong clntPtr,
            jstring fidname, jint comtype, ErrorValue errorValue) {
  OnRegion(jniEnv, "packtableregion", clntPtr, fidname, errorValue,
           [&](KivClient& client, const Fid& tablet) {
             return client.PackTableRegion(tablet, comtype);
           });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_mergetableregion, jobject, jlong clntPtr,
            jstring fidname, ErrorValue errorValue) {
  OnRegion(jniEnv, "mergetableregion", clntPtr, fidname, errorValue,
           [](KivClient& client, const Fid& tablet) { return client.MergeTableRegion(tablet); });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_tabletstat, jobject, jlong clntPtr,
            jstring fidname, ErrorValue errorValue) {
  AdminCall call(jniEnv, "tabletstat", clntPtr, errorValue, ClientCall::kCodeOnly);
  const Fid tablet = call.FidOf(call.Path(fidname, "tabletstat failed, could not extract fid",
                                          "tabletstat failed, invalid fid, FID name length of 0"));
  TabletStatResponse stat;
  call.Run([&] { return call.client().TabletStat(tablet, &stat); });
  return call.Reply(stat);
}

// ---- Those of a table

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_gettablets, jobject, jlong clntPtr,
            jstring tpath, jbyteArray stkey, jbyteArray endkey, jboolean needSpaceUsage,
            jboolean prefetchTabletMap, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "GetTablets", clntPtr, errorValue);
  const Chars path = call.Name(tpath, "path name");
  return GetTablets(call, path, stkey, endkey, needSpaceUsage, prefetchTabletMap, userInfo);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_gettabletswithfid, jobject, jlong clntPtr,
            jstring tfid, jbyteArray stkey, jbyteArray endkey, jboolean needSpaceUsage,
            jboolean prefetchTabletMap, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "GetTabletsWithFid", clntPtr, errorValue);
  const Fid fid = call.FidOf(call.Name(tfid, "index fid"));
  return GetTablets(call, fid, stkey, endkey, needSpaceUsage, prefetchTabletMap, userInfo);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_getscanrangestats, jobject, jlong clntPtr,
            jstring tablePath, jstring indexFid, jbyteArray stkey, jbyteArray endkey,
            ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "GetScanRangeStats", clntPtr, errorValue);
  const Chars path = call.Text(tablePath, "GetScanRangeStats failed, table path cannot be null");
  const std::string start = call.Bytes(stkey, "start key");
  const std::string end = call.Bytes(endkey, "end key");
  return GetStats(call, path, indexFid, start, end, userInfo);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_gettablestats, jobject, jlong clntPtr,
            jstring tablePath, jstring indexFid, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "GetTableStats", clntPtr, errorValue);
  const Chars path = call.Text(tablePath, "GetTableStats failed, table path cannot be null");
  return GetStats(call, path, indexFid, {}, {}, userInfo);
}

// ---- Key-value stores

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_scanKV, jobject, jlong clntPtr,
            jstring jpath, jbyteArray start, jbyteArray end, jint maxkeys, jboolean fromFsck,
            ErrorValue errorValue) {
  AdminCall call(jniEnv, "scankv", clntPtr, errorValue);
  const Chars path =
      call.Path(jpath, "scankv failed: Could not get name", "scankv failed, invalid path");
  const bool hasStart = jni::LengthOf(call.env, start) > 0,
             hasEnd = jni::LengthOf(call.env, end) > 0;
  KvStoreKey startKey, endKey;
  if (hasStart) startKey = call.Message<KvStoreKey>(start, "start key", ", start key");
  if (hasEnd) endKey = call.Message<KvStoreKey>(end, "end key", ", end key");
  KvList list;
  const auto scan = [&](const Fid& store) {
    list.Clear();
    return call.client().ScanKV(store, path.c_str(), hasStart ? &startKey : nullptr,
                                hasEnd ? &endKey : nullptr, maxkeys, fromFsck, &list);
  };
  call.Run([&] {
    Located named{.client = call.lease(), .path = path, .fid = {}, .attr = {}};
    const int err = getFidFromName(path, &named.fid)
                        ? TwiceIfStale(named, [&] { return scan(named.fid); })
                        : OnStore(call, path, scan);
    if (err != 0) {
      JNI_TRACE_AT(LevelOf(err), "scanKv failed for kvstore %s, error = %s(%d)", path.c_str(),
                   STRERROR(err), err);
    }
    return err;
  });
  return call.Reply(list);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_scankvgivenfid, jobject, jlong clntPtr,
            jbyteArray jfid, jbyteArray jstkey, jbyteArray jenkey, ErrorValue errorValue) {
  AdminCall call(jniEnv, "ScanKV", clntPtr, errorValue);
  const auto store = call.Message<FidMsg>(jfid, "Fid.", ", fid");
  const auto start = call.Message<KvStoreKey>(jstkey, "start key ", ", start key");
  KvStoreKey end;
  if (jenkey) end = call.Message<KvStoreKey>(jenkey, "end key", ", end key");
  KvstoreScanResponse batch;
  call.Run(
      [&] { return call.client().ScanKVBatch(store, start, jenkey ? &end : nullptr, &batch); });
  return call.Reply(batch);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_lookupkv, jobject, jlong clntPtr,
            jstring jpath, jbyteArray jkey, ErrorValue errorValue) {
  AdminCall call(jniEnv, "LookupKV", clntPtr, errorValue);
  const Chars path = call.Name(jpath, "path name ");
  const auto key = call.Message<KvStoreKey>(jkey, "key ", ", KvStoreKey");
  KvstoreLookupResponse entry;
  call.Run([&] {
    return OnStore(call, path,
                   [&](const Fid& store) { return call.client().LookupKV(store, key, &entry); });
  });
  return call.Reply(entry);
}

}  // namespace kivo::fs::java
