/*
 * Reports results to Java in two ways: codes of the security layer go into an error object through
 * its setter, and wrong arguments become exceptions that start with the native's name.
 */
#include "baseutils/src/cc/java/security_call.h"

namespace kivo::fs::java {
namespace {

struct MutableErrMethods : jni::Handles<MutableErrMethods, MutableErr> {
  using Handles::Handles;
  Method<void(jint)> setValue{this, "SetValue",
                              "Could not find JNI methodid for mutableIntSerValue method"};
};

}  // namespace

int SecurityCacheAndRefClasses(jni::Env& env) {
  constexpr char kMissing[] = "Could not find Key class com/kivo/security/JNISecurity$MutableErr";
  return jni::ClassOf<MutableErr>(env, kMissing) ? 0 : 1;
}

void SetMutableInt(jni::Env& env, MutableErr errobj, int value) {
  if (const auto* methods = MutableErrMethods::GetInfo(env, errobj))
    methods->setValue(env, errobj, value);
}

jbyteArray BytesOrError(jni::Env& env, int err, std::string_view bytes, MutableErr errobj) {
  if (err == 0) return jni::BytesToJava(env, bytes);
  SetMutableInt(env, errobj, err);
  return nullptr;
}

bool CheckArgument(jni::Env& env, bool condition, const char* native, const char* complaint) {
  if (!condition) {
    env.Throw("java/lang/IllegalArgumentException",
              std::string("JNISecurity_") + native + ": " + complaint);
  }
  // An exception that was already pending also gives false, even when the condition holds, so a
  // native stops instead of working on with it.
  return !env.failed();
}

}  // namespace kivo::fs::java
