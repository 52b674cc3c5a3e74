#include "fs/jni/env.h"

#include "fs/jni/handles.h"
#include "fs/jni/strings.h"

namespace kivo::fs::jni {

// Not by ThrowNew, which takes only modified UTF-8.
void Env::Throw(const char* className, const std::string& message) {
  const Local<jclass> type(*this, Make(&JNIEnv::FindClass, className));
  const jmethodID constructor =
      Try(&JNIEnv::GetMethodID, type, "<init>", kDescriptor<void(jstring)>.text);
  const Local<jstring> text(*this, ToJava(*this, message));
  const jvalue argument{.l = text};
  const Local<jobject> exception(*this, Try(&JNIEnv::NewObjectA, type, constructor, &argument));
  Use(&JNIEnv::Throw, static_cast<jthrowable>(exception.get()));
  failed_ = true;
}

void Env::OutOfMemory() {
  if (std::exchange(failed_, true) || env_->ExceptionCheck()) return;
  if (const jclass type = env_->FindClass("java/lang/OutOfMemoryError")) {
    env_->ThrowNew(type, "in native code");
  }
}

void Env::Forgive() {
  if (std::exchange(failed_, false)) env_->ExceptionClear();
}

}  // namespace kivo::fs::jni
