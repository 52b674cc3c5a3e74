// Java opens tables. closeFile closes them.
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"

namespace kivo::fs::java {

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_opentable, jobject, jlong clntPtr, jstring jpath,
            ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "OpenTable", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "OpenTable failed, could not get path name ");
  InodeRef table;
  return call.As(userInfo).Make(
      [&] { return call.client().OpenTable(path, &table, call.scope().trailpath); },
      [&] { return HoldTable(call.lease(), std::move(table)); });
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_opentablewithfid, jobject, jlong clntPtr,
            jstring indexFid, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "OpenTable", clntPtr, errorValue);
  const Chars text = call.Path(indexFid, "OpenTable failed, could not get indexFid ");
  const Fid fid = call.As(userInfo).FidOf(text);
  InodeRef table;
  return call.Make([&] { return call.client().OpenTableWithFid(fid, &table); },
                   [&] { return HoldTable(call.lease(), std::move(table)); });
}

}  // namespace kivo::fs::java
