// Java mounts volumes and takes their snapshots, asks where containers are, moves files between
// tiers and makes buckets.
#include "fs/client/fileclient/cc/java/admin/admin_call.h"
#include "fs/client/fileclient/cc/java/admin_classes.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/divas3server.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs::java {
namespace {

constexpr NullPath kMinusOne{.result = -1, .reported = 0};

// The directory of a link, and its name there. -1 for a path without both.
int FindParent(KivClient& client, const std::string& path, const char* user, Fid* parent,
               std::string* leaf) {
  std::string directory;
  if (path.find('/') == path.npos || SplitPath(path, &directory, leaf) != 0) return -1;
  return client.LookupFid(directory, parent, nullptr, nullptr, {.skipCache = true},
                          {.username = user});
}

const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

// The outcome of work(std::string* error) travels in the reply. Only a failure of the call itself,
// which is its status then, goes into the error object.
template <class Response, class Work>
jbyteArray BucketReply(AdminCall& call, Work work) {
  int status = 0;
  std::string error;
  const int refused = call.Run([&] {
    status = work(&error);
    return 0;
  });
  Response response;
  response.set_status(refused != 0 ? PositiveCode(refused) : status);
  if (status != 0 && !error.empty()) response.set_errstring(error);
  return jni::MessageToJava(call.env, response);
}

}  // namespace

// ---- Volumes. The result is a code with the sign that it came with; -1 for a name that is of no
// use.

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_createVolLink, jobject, jlong clntPtr,
            jstring volName, jstring volLink, jboolean writeable, jboolean hidden,
            UserInfo userInfo) {
  AdminCall call(jniEnv, "createVolLink", clntPtr);
  const Chars volume =
      call.Text(volName, "createVolLink failed, could not extract volume name", kMinusOne);
  const std::string noLink =
      "createVolLink failed for volume " + volume + ", could not extract volLink";
  const Chars link = call.Text(volLink, noLink.c_str(), kMinusOne);
  return call.As(userInfo).RunSigned([&] {
    Fid parent;
    std::string leaf;
    if (int err = FindParent(call.client(), link, nullptr, &parent, &leaf)) {
      if (err == -1)
        JNI_TRACE(Err, "createVolLink failed for volume %s, Invalid path", link.c_str());
      return err;
    }
    const int err = call.client().createVolLink(volume, parent, leaf, writeable, hidden);
    if (err != 0)
      JNI_TRACE(Err, "createVolLink failed for link %s, error %s(%d)", link.c_str(), STRERROR(err),
                err);
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_deleteVolLink, jobject, jlong clntPtr,
            jstring volLink, UserInfo userInfo) {
  AdminCall call(jniEnv, "deleteVolLink", clntPtr);
  const Chars link =
      call.Text(volLink, "deleteVolLink failed, could not extract volume name", kMinusOne);
  return call.As(userInfo).RunSigned([&] {
    Fid parent;
    std::string leaf;
    if (FindParent(call.client(), link, nullptr, &parent, &leaf) != 0) return -1;
    const int err = call.client().deleteVolLink(parent, leaf);
    if (err != 0)
      JNI_TRACE(Err, "deleteVolLink failed for volumeLink %s, error %d", link.c_str(), err);
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_mountVolume, jobject, jlong clntPtr,
            jstring vName, jstring mName, jstring juser, UserInfo userInfo, jint mode) {
  AdminCall call(jniEnv, "mountVolume", clntPtr);
  const Chars volume =
      call.Text(vName, "volume mount failed, could not get volume name", kMinusOne);
  const std::string noPath =
      "mount failed for volume " + volume + ", could not get mount point name";
  const Chars path = call.Text(mName, noPath.c_str(), kMinusOne);
  const Chars user(call.env, juser);
  return call.As(userInfo).RunSigned([&] {
    Fid parent;
    std::string leaf;
    if (int err = FindParent(call.client(), path, user.orNull(), &parent, &leaf)) return err;
    const int err = call.client().MountVolume(parent, leaf, path, volume, user.orNull(), mode);
    if (err != 0) {
      JNI_TRACE_AT(LevelOf(err), ": Could not mount volume %s at %s, error = %d", volume.c_str(),
                   path.c_str(), err);
    }
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_unmountVolume, jobject, jlong clntPtr,
            jstring vName, jstring mName, jstring juser, jint pCid, jint pCinum, jint pUniq,
            UserInfo userInfo) {
  AdminCall call(jniEnv, "unmountVolume", clntPtr);
  const Chars volume =
      call.Text(vName, "unmount volume failed, could not get volume name", kMinusOne);
  const Chars path =
      call.Text(mName, "unmount volume failed, could not get mount point name", kMinusOne);
  const Chars user(call.env, juser);
  return call.As(userInfo).RunSigned([&] {
    std::string directory, leaf;
    if (SplitPath(path, &directory, &leaf) != 0) return -1;
    const Fid parent(static_cast<uint32_t>(pCid), static_cast<uint32_t>(pCinum),
                     static_cast<uint32_t>(pUniq));
    const int err = call.client().UnmountVolume(parent, leaf, volume, user.orNull());
    if (err != 0) {
      JNI_TRACE(Err, "unmount volume failed, could not unmount volume at %serror %s(%d)",
                path.c_str(), STRERROR(err), err);
    }
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_createSnapshotLite, jobject, jlong clntPtr,
            jstring volName, jint volId, jint rootCid, jstring snapshot, jboolean mirrorSnapshot,
            jlong expirationTime, jstring juser, UserInfo userInfo, jlong clusterOps) {
  AdminCall call(jniEnv, "createSnapshot", clntPtr);
  const Chars name =
      call.Text(snapshot, "create snapshot failed, could not get snapshot name", kMinusOne);
  const Chars volume =
      call.Text(volName, "create snapshot failed, could not get volume name", kMinusOne);
  const Chars user(call.env, juser);
  return call.As(userInfo).RunSigned([&] {
    const int err = call.client().createSnapshotLite(volume, volId, rootCid, name, mirrorSnapshot,
                                                     expirationTime, user.orNull(), clusterOps);
    if (err != 0) {
      JNI_TRACE_AT(LevelOf(err), "create snapshot failed for snapshot %s error %s%s(%d)",
                   name.c_str(), STRERROR(err),
                   err == ENOSPC ? " or snapshot containers has reached permissible limit" : "",
                   err);
    }
    return err;
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_createSnapshot, jobject self, jlong clntPtr,
            jstring volName, jint volId, jint rootCid, jstring snapshot, jboolean mirrorSnapshot,
            jlong expirationTime, jstring juser, UserInfo userInfo) {
  return Java_com_kivo_fs_jni_KivoClient_createSnapshotLite(jniEnv, self, clntPtr, volName, volId,
                                                            rootCid, snapshot, mirrorSnapshot,
                                                            expirationTime, juser, userInfo, 0);
}

// ---- Containers and clusters

int GetMasterOf(KivClient& client, uint32_t cid, std::string* server) {
  uint16_t port = 0;
  const int err = client.cidCache_->GetHostsPortsForCid(cid, nullptr, nullptr, server, &port);
  if (!server->empty()) server->append(":").append(std::to_string(port));
  return err;
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getServerForCid, jobject, jlong clntPtr,
            jint cid, ErrorValue errorValue) {
  AdminCall call(jniEnv, "getServerForCid", clntPtr, errorValue);
  std::string server;
  if (call.Run([&] { return GetMasterOf(call.client(), cid, &server); }) == 0 && !server.empty()) {
    return ToJava(call.env, server);
  }
  JNI_TRACE(Err, "getServerForCid Could not get server info for cid %u",
            static_cast<uint32_t>(cid));
  return nullptr;
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_getContainerInfo, jobject, jlong clntPtr,
            jintArray cidArray, ErrorValue errValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "getContainerInfo", clntPtr, errValue);
  call.Need(cidArray, "container ids");
  const std::vector<uint32_t> cids = jni::FromJava(call.env, cidArray);
  diva::ContainerLookupResponse containers;
  call.As(userInfo).Run([&] {
    const int err = call.client().cidCache_->getContainerInfo(cids, &containers);
    if (err != 0)
      JNI_TRACE(Err, "Failed to get the container info err %u", static_cast<unsigned>(err));
    return err;
  });
  return call.Reply(containers);
}

// A failure is the status of the reply.
KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_fetchGNSClusters, jobject, jlong clntPtr) {
  AdminCall call(jniEnv, "fetchGNSClusters", clntPtr);
  diva::ClusterGroupListResponse group;
  const int err = call.Run([&] {
    group = call.client().cidCache_->GetCGInfoAndUpdateGlobalConf();
    return 0;
  });
  if (err != 0) group.set_status(err);
  return jni::MessageToJava(call.env, group);
}

// ---- Tiers. How the operation fared is in the result, not in the error object.

KIVO_NATIVE(JNIFileTierStatus, Java_com_kivo_fs_jni_KivoClient_tierOp, jobject, jlong clntPtr,
            jint op, jstring jpath, jboolean verbose, jboolean blocking, jlong jshaHigh,
            jlong jshaLow, jlong juniq, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "tierOp", clntPtr, errorValue);
  const std::string noPath = "tierOp " + std::to_string(op) + " failed, could not get name";
  const Chars path =
      call.Path(jpath, noPath.c_str(), "tierOp failed, invalid path, path name length of 0");
  tirngateway::FileTransferResponse reply;
  const TierRequest request{.verbose = verbose != 0,
                            .blocking = blocking != 0,
                            .shaHigh = jshaHigh,
                            .shaLow = jshaLow,
                            .uniq = juniq,
                            .resp = &reply};
  TierResult result;
  int status = EINVAL;
  const int err = call.As(userInfo).Run([&] {
    if (diva::FileTierOp_IsValid(op))
      status = call.client().TierOp(path, nullptr, op, request, &result);
    return 0;
  });
  if (err != 0) return nullptr;
  if (!result.respValid) reply.Clear();
  const tirngateway::FileTransferId& id = reply.ftid();
  const auto hash = [&](int half) { return half < id.shahash_size() ? id.shahash(half) : 0; };
  const tirngateway::FileTransferStats& stats = reply.stats();
  return createFileTierStatus(call.env, status, OrNull(result.gateway), hash(0), hash(1), id.uniq(),
                              OrNull(result.message), stats.completedfids(), stats.failedfids(),
                              stats.totalfids(), result.opcode.value_or(0));
}

// ---- Buckets

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_creates3bucket, jobject, jlong clntPtr,
            jstring jParentName, jstring jBucketName, ErrorValue errorValue, UserInfo userInfo,
            jstring jDomain, jint aId, jboolean worm, jlong ownerUid) {
  AdminCall call(jniEnv, "creates3bucket", clntPtr, errorValue);
  NewBucket bucket;
  bucket.parent = Chars(call.env, jParentName);
  bucket.name = call.Name(jBucketName, "name");
  call.Need(jParentName && bucket.parent.size() + bucket.name.size() <= kMaxPath, "name");
  bucket.domain = Chars(call.env, jDomain);
  bucket.accountId = aId;
  bucket.worm = worm;
  bucket.ownerUid = ownerUid;
  return BucketReply<S3AddBucketResponse>(call.As(userInfo), [&](std::string* error) {
    return call.client().createS3Bucket(bucket, error);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_removes3bucket, jobject, jlong clntPtr,
            jstring jBucketName, ErrorValue errorValue, UserInfo userInfo, jstring jDomainName) {
  AdminCall call(jniEnv, "removes3bucket", clntPtr, errorValue);
  const Chars name = call.Path(jBucketName, "remove s3 bucket failed, empty bucket name");
  const Chars domain(call.env, jDomainName);
  return BucketReply<S3RemoveBucketResponse>(call.As(userInfo), [&](std::string* error) {
    return call.client().removeS3Bucket(name, domain, error);
  });
}

}  // namespace kivo::fs::java
