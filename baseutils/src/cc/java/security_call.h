// What the natives of Java's security class have in common. A failure of the security layer is a
// code; only a wrong argument is an exception.
#pragma once

#include "fs/common/security/security.h"
#include "fs/jni/arrays.h"
#include "fs/jni/native.h"

namespace kivo::fs::java {

using MutableErr = jni::Obj<"com/kivo/security/JNISecurity$MutableErr">;

// 1 when Java lacks the class of the error objects, else 0.
[[nodiscard]] int SecurityCacheAndRefClasses(jni::Env& env);

void SetMutableInt(jni::Env& env, MutableErr errobj, int value);

// The end of a native that returns bytes: those, or null and the code in the error object.
jbyteArray BytesOrError(jni::Env& env, int err, std::string_view bytes, MutableErr errobj);

// Unless the condition holds, an IllegalArgumentException "JNISecurity_native: complaint". Returns
// whether the call goes on.
bool CheckArgument(jni::Env& env, bool condition, const char* native, const char* complaint);

inline Security& security() { return *Security::GetSecurityInstance(); }

}  // namespace kivo::fs::java
