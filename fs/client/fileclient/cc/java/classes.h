// The Java classes that natives of the file client take and make.
#pragma once

#include "fs/jni/handles.h"

namespace kivo::fs::java {

using jni::Array;
using jni::Env;
using jni::Handles;
using jni::Obj;

// These four are known by their members only: their tables are those of the objects that come.
using ErrorValue = Obj<"com/kivo/fs/jni/ErrorValue">;
using UserInfo = Obj<"com/kivo/fs/jni/KivoUserInfo">;
using Settings = Obj<"com/kivo/fs/jni/ClientSettings">;
using JavaSecondaryFid = Obj<"com/kivo/fs/jni/SecondaryFid">;

using Page = Obj<"com/kivo/fs/jni/Page">;
using InodeAttributes = Obj<"com/kivo/fs/jni/InodeAttributes">;
using JNIFileStatus = Obj<"com/kivo/fs/jni/JNIFileStatus">;
using JNIFsStatus = Obj<"com/kivo/fs/jni/JNIFsStatus">;
using JNIBlockLocation = Obj<"com/kivo/fs/jni/JNIBlockLocation">;
using JNIFileTierStatus = Obj<"com/kivo/fs/jni/JNIFileTierStatus">;

struct ErrorFields : Handles<ErrorFields, ErrorValue> {
  using Handles::Handles;
  Field<jint> error{this, "error"}, securityPolicyId{this, "securityPolicyId"};
  Field<jlong> fileptr{this, "fileptr"};
  Field<jstring> trailpath{this, "trailpath"}, fid{this, "fid"};
};

struct PageFields : Handles<PageFields, Page> {
  using Handles::Handles;
  Field<jboolean> isCompressed{this, "isCompressed"};
  Field<jni::ByteBuffer> bbuf{this, "bbuf"};
  Field<jint> validStart{this, "validStart"}, validLen{this, "validLen"};
  Field<jlong> pageId{this, "pageId"};
};

struct ByteBufferMethods : Handles<ByteBufferMethods, jni::ByteBuffer> {
  using Handles::Handles;
  Method<jbyteArray()> array{this, "array", "Could not find java ByteBuffer's array() method."};
  Method<jboolean()> isDirect{this, "isDirect",
                              "Could not find java ByteBuffer's isDirect() method."};
  Method<jint()> arrayOffset{this, "arrayOffset",
                             "Could not find java ByteBuffer's arrayOffset() method."};
  Method<jint()> position{this, "position", "Could not find java ByteBuffer's position() method."};
  Method<jint()> limit{this, "limit", "Could not find java ByteBuffer's limit() method."};
};

// Looks up the classes of results, so that an open fails for one that is missing, and threads of
// ours, which have not the host's class loader, find them. 1 when one is, else 0.
[[nodiscard]] int CacheAndRefClass(Env& env);

}  // namespace kivo::fs::java
