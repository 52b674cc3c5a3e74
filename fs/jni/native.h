// Defines a native method. The build stops when it differs from its declaration in
// testing/java/api: in a parameter, in the result, or in being static (jclass) or not (jobject).
//
//   KIVO_NATIVE(jint, Java_com_kivo_fs_jni_RpcNative_getIPStatSize, jclass) { return 36; }
//
// The body has the VM's environment as `jniEnv`, of which it makes an Env. Natives are not
// overloaded.
#pragma once

#include <iterator>

#include "fs/common/export.h"
#include "fs/jni/env.h"
#include "fs/jni/types.h"

#define KIVO_NATIVE(Result, name, ...)                                                   \
  extern "C" KIVO_EXPORT Result name(JNIEnv*, __VA_ARGS__);                              \
  static_assert(::kivo::fs::jni::IsDeclared(#name, name), #name " differs from Java's"); \
  Result name([[maybe_unused]] JNIEnv* jniEnv, __VA_ARGS__)

namespace kivo::fs::jni {

struct Declaration {
  std::string_view symbol;
  bool isStatic;
  std::string_view descriptor;
};

// Has nothing but its last entry in a build without tests.
inline constexpr Declaration kDeclarations[] = {
#include "fs/jni/declarations.inc"
    {"", false, ""}};

template <class Result, class This, class... Arguments>
constexpr bool IsDeclared(std::string_view symbol, Result (*)(JNIEnv*, This, Arguments...)) {
  for (const Declaration& declared : kDeclarations) {
    if (declared.symbol != symbol) continue;
    return declared.isStatic == std::is_same_v<This, jclass> &&
           declared.descriptor == kDescriptor<Result(Arguments...)>.view();
  }
  return std::size(kDeclarations) == 1;
}

}  // namespace kivo::fs::jni
