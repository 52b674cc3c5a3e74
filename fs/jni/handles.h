// The members of a Java class, looked up once.
//
//   struct PageFields : jni::Handles<PageFields, Page> {
//     using Handles::Handles;
//     Field<jint> validLen{this, "validLen"};
//     Method<void(jstring)> rename{this, "rename"};
//     Ctor<jint, jlong> ctor{this};
//   };
//   const PageFields* fields = PageFields::GetInfo(env);
//   if (fields) fields->validLen.Set(env, page, 5);
//
// A member may be given the log line that says it is missing, a table `kNoClass` for its class.
#pragma once

#include <atomic>
#include <memory>
#include <string_view>

#include "fs/jni/refs.h"
#include "fs/jni/types.h"

namespace kivo::fs::jni {

namespace internal {

// The functions of JNI for a type.
template <class T>
struct Access {
  static constexpr auto kGet = &JNIEnv::GetObjectField;
  static constexpr auto kSet = &JNIEnv::SetObjectField;
  static constexpr auto kCall = &JNIEnv::CallObjectMethodA;
  static jvalue Value(T value) { return {.l = value}; }
};
template <>
struct Access<void> {
  static constexpr auto kCall = &JNIEnv::CallVoidMethodA;
};
#define KIVO_JNI_ACCESS(type, Name, member)                       \
  template <>                                                     \
  struct Access<type> {                                           \
    static constexpr auto kGet = &JNIEnv::Get##Name##Field;       \
    static constexpr auto kSet = &JNIEnv::Set##Name##Field;       \
    static constexpr auto kCall = &JNIEnv::Call##Name##MethodA;   \
    static jvalue Value(type value) { return {.member = value}; } \
  }
KIVO_JNI_ACCESS(jboolean, Boolean, z);
KIVO_JNI_ACCESS(jbyte, Byte, b);
KIVO_JNI_ACCESS(jshort, Short, s);
KIVO_JNI_ACCESS(jint, Int, i);
KIVO_JNI_ACCESS(jlong, Long, j);
KIVO_JNI_ACCESS(jdouble, Double, d);
#undef KIVO_JNI_ACCESS

// Puts a global reference to the class into `known`, for good.
jclass FindClass(Env& env, std::string_view descriptor, const char* missing,
                 std::atomic<jclass>* known);

}  // namespace internal

// The class of a type. Null after a failure.
template <class T>
jclass ClassOf(Env& env, const char* missing = nullptr) {
  static std::atomic<jclass> known = nullptr;
  const jclass found = known.load(std::memory_order_acquire);
  return found ? found : internal::FindClass(env, kDescriptor<T>.view(), missing, &known);
}

// What all tables have in common.
class Members {
 public:
  Members(Env& env, jclass type, std::string_view descriptor)
      : env_(&env), type_(env, type), descriptor_(descriptor) {}

  // With a null object, fields read as 0 and nothing is set or called.
  template <class T>
  class Field {
   public:
    Field(Members* of, const char* name, const char* missing = nullptr)
        : id_(of->FindField(name, kDescriptor<T>.text, missing)) {}

    explicit operator bool() const { return id_; }

    T Get(Env& env, jobject object) const {
      return object ? static_cast<T>(env.Use(internal::Access<T>::kGet, object, id_)) : T();
    }
    void Set(Env& env, jobject object, T value) const {
      if (object) env.Use(internal::Access<T>::kSet, object, id_, value);
    }

   private:
    jfieldID id_;
  };

  template <class Signature>
  class Method;
  template <class Result, class... Arguments>
  class Method<Result(Arguments...)> {
   public:
    Method(Members* of, const char* name, const char* missing = nullptr)
        : id_(of->FindMethod(name, kDescriptor<Result(Arguments...)>.text, missing)) {}

    Result operator()(Env& env, jobject object, Arguments... arguments) const {
      if (!object) return Result();
      const jvalue values[] = {internal::Access<Arguments>::Value(arguments)..., {}};
      return static_cast<Result>(env.Try(internal::Access<Result>::kCall, object, id_, values));
    }

   private:
    jmethodID id_;
  };

  // Every table that the library has, for the test that looks them all up.
  struct Listed {
    Listed(std::string_view descriptor, bool (*resolve)(Env&))
        : descriptor(descriptor), resolve(resolve), next(std::exchange(first, this)) {}

    const std::string_view descriptor;
    bool (*const resolve)(Env&);
    const Listed* const next;
    static inline const Listed* first = nullptr;
  };

 protected:
  jfieldID FindField(const char* name, const char* descriptor, const char* missing);
  jmethodID FindMethod(const char* name, const char* descriptor, const char* missing);

  Env* env_;  // while the table is filled
  Global<jclass> type_;

 private:
  void TellMissing(const char* name, const char* missing) const;

  const std::string_view descriptor_;
};

// A table is filled without a lock, since a look-up may run a static initialiser that calls a
// native. It is given out only whole, and then stays; after a failure the next caller tries again.
template <class Self, class Object>
class Handles : public Members {
 public:
  using Members::Members;
  static constexpr const char* kNoClass = nullptr;

  template <class... Arguments>
  class Ctor {
   public:
    static constexpr std::string_view kSignature = kDescriptor<void(Arguments...)>.view();

    explicit Ctor(Handles* of, const char* missing = nullptr)
        : type_(of->type_), id_(of->FindMethod("<init>", kSignature.data(), missing)) {}

    Object operator()(Env& env, Arguments... arguments) const {
      const jvalue values[] = {internal::Access<Arguments>::Value(arguments)..., {}};
      return static_cast<Object>(env.Try(&JNIEnv::NewObjectA, type_, id_, values));
    }

   private:
    jclass type_;
    jmethodID id_;
  };

  // The table of the class that `Object` names. Null after a failure.
  static const Self* GetInfo(Env& env) {
    static std::atomic<const Self*> known = nullptr;
    const Self* table = known.load(std::memory_order_acquire);
    if (table) return table;
    std::unique_ptr<Self> made = Fill(env, ClassOf<Object>(env, Self::kNoClass));
    return made && known.compare_exchange_strong(table, made.get()) ? made.release() : table;
  }

  // That of the object's class, whatever its name. Null also for a null object.
  static const Self* GetInfo(Env& env, jobject object) {
    static std::atomic<const Self*> known = nullptr;  // a list: callers may bring several classes
    if (!object) return nullptr;
    for (const Self* table = known.load(std::memory_order_acquire); table; table = table->next_) {
      if (env.Use(&JNIEnv::IsInstanceOf, object, table->type_)) return table;
    }
    std::unique_ptr<Self> made = Fill(env, Local(env, env.Use(&JNIEnv::GetObjectClass, object)));
    if (!made) return nullptr;
    while (!known.compare_exchange_weak(made->next_, made.get())) continue;
    return made.release();
  }

  // A table for one holder of the object: it keeps the object's class only as long as it lasts, for
  // classes that a host may replace. Null after a failure, and for a null object.
  static std::unique_ptr<const Self> Of(Env& env, jobject object) {
    if (!object) return nullptr;
    return Fill(env, Local(env, env.Use(&JNIEnv::GetObjectClass, object)));
  }

  // A new object, by the table's member `ctor`. Null after a failure.
  template <class... Arguments>
  static Object New(Env& env, const Arguments&... arguments) {
    const Self* table = GetInfo(env);
    return table ? table->ctor(env, arguments...) : nullptr;
  }

 private:
  static std::unique_ptr<Self> Fill(Env& env, jclass type) {
    (void)&listed_;
    auto made = std::make_unique<Self>(env, type, kDescriptor<Object>.view());
    made->env_ = nullptr;
    return env.failed() ? nullptr : std::move(made);
  }

  static bool Resolve(Env& env) { return GetInfo(env); }
  static inline const Listed listed_{kDescriptor<Object>.view(), Resolve};

  const Self* next_ = nullptr;
};

}  // namespace kivo::fs::jni
