// Names that go or move, and those that links and fids stand for.
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"

namespace kivo::fs::java {

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_remove, jobject, jlong clntPtr, jstring jpath,
            jboolean recursive, jboolean /*batched*/, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "remove", clntPtr, errorValue);
  const Chars path =
      call.Path(jpath, "remove failed, could not get path name ",
                "remove failed, invalid path, path name length of 0", {.result = -1});
  return call.As(userInfo).Run(
      [&] { return remove(call.scope(), path, recursive, {.batched = true}); });
}

// Without a name it empties the directory itself.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_removeFid, jobject, jlong clntPtr,
            jstring pfidname, jstring dirname, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "removeFid", clntPtr, errorValue, ClientCall::kCodeOnly);
  const Chars parent = call.Path(pfidname, "removeFid failed, could not extract parent fid",
                                 "removeFid failed, invalid parent fid, FID name length of 0");
  std::string name;
  if (dirname) {
    name = call.Path(dirname, "removeFid failed, could not extract dirname",
                     "removeFid failed, invalid directory, directory name length of 0");
  }
  call.Require(name.find('/') == name.npos, "removeFid failed, invalid directory, it is a path");
  const Fid fid = call.FidOf(parent);
  const int err =
      PositiveCode(call.As(userInfo).Run([&] { return call.client().Rmdirs(fid, name); }));
  if (err != 0)
    JNI_TRACE_AT(LevelOf(err), "removeFid failed for %s, error %d", parent.c_str(), err);
  return err;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_rename, jobject, jlong clntPtr, jstring src,
            jstring dst, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "rename", clntPtr, errorValue);
  constexpr char kNull[] = "rename failed, could not get name";
  const Chars from =
      call.Path(src, kNull, "rename failed, invalid source, NULL source path name", {-1, -1});
  const Chars to = call.Path(
      dst, kNull, "rename failed, invalid destination, NULL destination path name", {-1, -1});
  return call.As(userInfo).Run(
      [&] { return rename(call.scope(), from, to, {.unlinksDestination = false}); });
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_readlink, jobject, jlong clntPtr,
            jstring jpath, ErrorValue errorValue) {
  ClientCall call(jniEnv, "readlink", clntPtr, errorValue);
  const Chars path =
      call.Path(jpath, "readlink failed, could not get path name",
                "readlink failed, invalid path, path name length of 0", {.reported = 0});
  std::string target;
  const auto read = [&] {
    const int err = readlink(call.scope(), path, &target, /*ofTables=*/false);
    if (err != 0 && err != ENOENT) {
      JNI_TRACE_AT(LevelOf(err), "readlink failed for file %s, rpc error %s(%d)", path.c_str(),
                   STRERROR(err), err);
    }
    return err;
  };
  return call.Make(read, [&] { return ToJava(call.env, target.substr(0, kMaxPath)); });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_NewFidPath, jobject, jlong clntPtr,
            jstring /*user*/, jint cid, jint cinum, jint uniq, UserInfo userInfo, jstring jpath,
            jboolean forceUpdate) {
  ClientCall call(jniEnv, "NewFidPath", clntPtr);
  const Fid fid(cid, cinum, uniq);
  const Chars path(call.env, jpath);
  return call.As(userInfo).Run([&] {
    if (path.isNull()) {
      JNI_TRACE(Err, "NewFidPath failed for fid: %s, path: **NULL PATH**", fid.Text().c_str());
      return EINVAL;
    }
    call.client().NewFidPath(fid, path, forceUpdate);
    return 0;
  });
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getPathFromFid, jobject, jlong clntPtr,
            jstring juser, jint cid, jint cinum, jint uniq, UserInfo userInfo, jboolean useCache,
            jboolean skipFSCall) {
  ClientCall call(jniEnv, "getPathFromFid", clntPtr);
  const Chars user(call.env, juser);
  const FidPathOptions options{.withIndexName = false,
                               .ofTableStats = true,
                               .lookup = {user.orNull(), useCache != 0, skipFSCall != 0}};
  std::string path;
  return call.As(userInfo).Make(
      [&] { return GetPathFromFid(call.lease(), Fid(cid, cinum, uniq), &path, options); },
      [&] { return ToJava(call.env, path); });
}

}  // namespace kivo::fs::java
