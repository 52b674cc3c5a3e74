// The VM as one call of one thread sees it.
#pragma once

#include <jni.h>

#include <string>
#include <type_traits>

namespace kivo::fs::jni {

// JNI allows next to nothing while an exception is pending. So after the first failure everything
// done through an Env does nothing and gives 0 or null: a native looks once, before it acts on what
// it has read. The exception reaches Java when the native returns.
class Env {
 public:
  explicit Env(JNIEnv* env) : env_(env) {}
  Env(const Env&) = delete;
  Env& operator=(const Env&) = delete;

  bool failed() const { return failed_; }
  JNIEnv* raw() const { return env_; }

  // Calls a function of JNI that cannot fail: env.Use(&JNIEnv::GetArrayLength, array)
  template <class Result, class... Parameters>
  Result Use(Result (JNIEnv::*function)(Parameters...),
             std::type_identity_t<Parameters>... arguments) {
    return failed_ ? Result() : (env_->*function)(arguments...);
  }

  // The same for one that can leave an exception.
  template <class Result, class... Parameters>
  Result Try(Result (JNIEnv::*function)(Parameters...),
             std::type_identity_t<Parameters>... arguments) {
    if (failed_) return Result();
    if constexpr (std::is_void_v<Result>) {
      (env_->*function)(arguments...);
      failed_ = env_->ExceptionCheck();
    } else {
      const Result result = (env_->*function)(arguments...);
      failed_ = env_->ExceptionCheck();
      return failed_ ? Result() : result;
    }
  }

  // The same for one that makes an object and fails by null, which saves asking.
  template <class Result, class... Parameters>
  Result Make(Result (JNIEnv::*function)(Parameters...),
              std::type_identity_t<Parameters>... arguments) {
    const Result result = Use(function, arguments...);
    if (!result) OutOfMemory();
    return result;
  }

  // Fails the call with an exception, "java/lang/SecurityException", unless it has failed already.
  void Throw(const char* className, const std::string& message);
  void OutOfMemory();
  // Drops the exception of something that may fail.
  void Forgive();

 private:
  JNIEnv* const env_;
  bool failed_ = false;
};

}  // namespace kivo::fs::jni
