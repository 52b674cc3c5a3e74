#include "fs/jni/handles.h"

#include <string>

#include "fs/jni/long_trace.h"

namespace kivo::fs::jni {
namespace {

// "Page" of "Lcom/kivo/fs/jni/Page;"
std::string ShortName(std::string_view descriptor) {
  if (descriptor.ends_with(';')) descriptor.remove_suffix(1);
  return std::string(descriptor.substr(descriptor.rfind('/') + 1));
}

}  // namespace

jclass internal::FindClass(Env& env, std::string_view descriptor, const char* missing,
                           std::atomic<jclass>* known) {
  if (env.failed()) return nullptr;
  const bool isArray = descriptor.starts_with('[');
  const std::string name(isArray ? descriptor : descriptor.substr(1, descriptor.size() - 2));
  const Local<jclass> found(env, env.Try(&JNIEnv::FindClass, name.c_str()));
  if (!found) {
    if (!missing) {
      JNI_TRACE(Err, "Could not find %s class", ShortName(descriptor).c_str());
    } else if (*missing) {
      JNI_TRACE(Err, "%s", missing);
    }
    return nullptr;
  }
  const auto global = static_cast<jclass>(env.Make(&JNIEnv::NewGlobalRef, found));
  if (!global) {
    JNI_TRACE(Err, "Could not create global ref for %s Class", ShortName(descriptor).c_str());
    return nullptr;
  }
  jclass first = nullptr;
  if (known->compare_exchange_strong(first, global)) return global;
  env.raw()->DeleteGlobalRef(global);
  return first;
}

jfieldID Members::FindField(const char* name, const char* descriptor, const char* missing) {
  if (env_->failed()) return nullptr;
  const jfieldID id = env_->Try(&JNIEnv::GetFieldID, type_, name, descriptor);
  if (!id) TellMissing(name, missing);
  return id;
}

jmethodID Members::FindMethod(const char* name, const char* descriptor, const char* missing) {
  if (env_->failed()) return nullptr;
  const jmethodID id = env_->Try(&JNIEnv::GetMethodID, type_, name, descriptor);
  if (!id) TellMissing(*name == '<' ? "constructor" : name, missing);
  return id;
}

void Members::TellMissing(const char* name, const char* missing) const {
  if (missing) {
    JNI_TRACE(Err, "%s", missing);
  } else {
    JNI_TRACE(Err, "Could not find %s %s", ShortName(descriptor_).c_str(), name);
  }
}

}  // namespace kivo::fs::jni
