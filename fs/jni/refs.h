// References to Java objects that let go by themselves.
#pragma once

#include <optional>
#include <utility>

#include "fs/jni/env.h"
#include "fs/jni/vm.h"

namespace kivo::fs::jni {

// For loops and for threads of ours. What a native makes once goes anyway when it returns.
template <class T>
class Local {
 public:
  Local(Env& env, T object) : env_(env.raw()), object_(object) {}
  Local(const Local&) = delete;
  Local& operator=(const Local&) = delete;
  ~Local() {
    if (object_) env_->DeleteLocalRef(object_);
  }

  T get() const { return object_; }
  operator T() const { return object_; }  // NOLINT: stands for the object

 private:
  JNIEnv* const env_;
  const T object_;
};

// Valid on every thread. The one that lets go of it is attached to the VM for that.
template <class T>
class Global {
 public:
  Global() = default;
  Global(Env& env, T object) {
    if (!object) return;
    InitGlobalJVM(env.raw());
    object_ = static_cast<T>(env.Make(&JNIEnv::NewGlobalRef, object));
  }
  Global(Global&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  Global& operator=(Global other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Global() {
    if (JNIEnv* env = object_ ? GetJniEnv() : nullptr) env->DeleteGlobalRef(object_);
  }

  T get() const { return object_; }
  operator T() const { return object_; }  // NOLINT: stands for the object

 private:
  T object_ = nullptr;
};

// All local references that are made while it stands end with it.
class LocalFrame {
 public:
  explicit LocalFrame(Env& env, int capacity = 16) : env_(env) {
    if (env.Use(&JNIEnv::PushLocalFrame, capacity) != 0) env.OutOfMemory();
    isOpen_ = !env.failed();
  }
  LocalFrame(const LocalFrame&) = delete;
  LocalFrame& operator=(const LocalFrame&) = delete;
  ~LocalFrame() { Keep<jobject>(nullptr); }

  // Ends the frame now, but for one object.
  template <class T>
  T Keep(T object) {
    if (!std::exchange(isOpen_, false)) return nullptr;
    return static_cast<T>(env_.raw()->PopLocalFrame(object));
  }

 private:
  Env& env_;
  bool isOpen_;
};

// The frames of a loop over many objects. A frame for each, or the end of each single reference,
// would take a tenth of the time or more.
class LoopFrames {
 public:
  LoopFrames(Env& env, int refsOfRound) : env_(env), refsOfRound_(refsOfRound) {}

  // Begins the next round. The references of the last one may end.
  void Next() {
    constexpr int kRounds = 64;
    if (round_++ % kRounds == 0) frame_.emplace(env_, kRounds * refsOfRound_);
  }

 private:
  Env& env_;
  const int refsOfRound_;
  int round_ = 0;
  std::optional<LocalFrame> frame_;
};

}  // namespace kivo::fs::jni
