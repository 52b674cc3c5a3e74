#include "fs/client/fileclient/cc/java/admin_classes.h"

#include "fs/jni/strings.h"

namespace kivo::fs::java {
namespace {

struct TierStatusClass : Handles<TierStatusClass, JNIFileTierStatus> {
  using Handles::Handles;
  static constexpr char kNoClass[] = "Could not find FileTierStatus constructor";
  Ctor<jint, jstring, jlong, jlong, jlong, jstring, jint, jint, jint, jint> ctor{this, kNoClass};
};

}  // namespace

JNIFileTierStatus createFileTierStatus(Env& env, int tierOpStatus, const char* gw, long shaHigh,
                                       long shaLow, long uniq, const char* message, int cf, int ff,
                                       int tf, int retOpcode) {
  return TierStatusClass::New(env, tierOpStatus, jni::ToJava(env, gw), shaHigh, shaLow, uniq,
                              jni::ToJava(env, message), cf, ff, tf, retOpcode);
}

}  // namespace kivo::fs::java
