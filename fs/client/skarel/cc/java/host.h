// What the natives of streams share: their frame, calls back into Java, and the user.
#pragma once

#include <functional>
#include <memory>
#include <new>
#include <tuple>

#include "fs/client/fileclient/cc/java/classes.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/common/trace/trace.h"
#include "fs/jni/arrays.h"
#include "fs/jni/native.h"

namespace kivo::fs::java {

using OutOfMemoryError = Obj<"java/lang/OutOfMemoryError">;

// Stands for one native on its thread. What the first of its callbacks throws, it throws at its
// end.
class NativeFrame {
 public:
  explicit NativeFrame(JNIEnv* jniEnv);
  ~NativeFrame();

  // Calls into Java from any thread, in a local frame. `prepare` makes the objects that the call
  // takes, again if Java had no room for them. No exception stays pending: one that no native will
  // throw is logged.
  static void CallBack(const std::function<void(Env&)>& prepare,
                       const std::function<void(Env&)>& call);

  // Has this thread's native hear at once of the exception that it will throw. Java gets that in
  // the place of a result, so it must not take anything from then on.
  static void OnThrow(std::function<void()> then);

  Env env;

 private:
  // For this thread's native to throw, if it is the first.
  static void Keep(Env& env, jthrowable thrown);

  NativeFrame* const outer_;
  jni::Global<jthrowable> thrown_;
  std::function<void()> onThrow_;
};

// The whole of a native.
template <class Work>
auto InNative(JNIEnv* jniEnv, Work work) {
  NativeFrame frame(jniEnv);
  try {
    return work(frame.env);
  } catch (const std::bad_alloc&) {
    frame.env.OutOfMemory();
    return decltype(work(frame.env))();
  }
}

// The table of an object's class, which a host may drop together with the object. Null, and no
// exception, for null or when a member is missing.
template <class Table>
std::unique_ptr<const Table> MembersOf(Env& env, jobject object) {
  if (env.failed()) return nullptr;
  std::unique_ptr<const Table> table = Table::Of(env, object);
  if (!table) env.Forgive();
  return table;
}

// A Java object with the methods of a table, for any thread. It is inert when null.
template <class Table>
class JavaCallback {
 public:
  JavaCallback(Env& env, jobject object)
      : methods_(MembersOf<Table>(env, object)),
        object_(env, object),
        // The class is looked up here, while there is room for that.
        isUsable_(jni::ClassOf<OutOfMemoryError>(env) && !env.failed() && (methods_ || !object)) {}

  bool isUsable() const { return isUsable_; }

  // Calls the method with what makeArguments(env) returns: a tuple.
  template <class... Arguments, class Make>
  void Tell(jni::Members::Method<void(Arguments...)> Table::* method, Make makeArguments) const {
    if (!methods_) return;
    std::tuple<Arguments...> made;
    const auto call = [&](Env& env) {
      std::apply((*methods_).*method,
                 std::tuple_cat(std::tie(env), std::tuple(object_.get()), made));
    };
    NativeFrame::CallBack([&](Env& env) { made = makeArguments(env); }, call);
  }

 private:
  const std::unique_ptr<const Table> methods_;
  const jni::Global<jobject> object_;
  const bool isUsable_;
};

// Topics as Java's methods take them: all names in one string, the length of each, their counts of
// partitions or null, and how many they are.
using TopicsMethod = jni::Members::Method<void(jstring, jintArray, jintArray, jint)>;
std::tuple<jstring, jintArray, jintArray, jint> TopicsToJava(
    Env& env, std::span<const std::string> topics, const std::vector<uint32_t>* partitions);
void TopicsToSkarelStringArrayWrapper(Env& env, std::span<const std::string> topics,
                                      const std::vector<uint32_t>* partitions,
                                      const TopicsMethod& method, jobject result);

inline jlongArray LongsToJava(Env& env, std::span<const int64_t> numbers) {
  return jni::ToJava(env,
                     std::span(reinterpret_cast<const uint64_t*>(numbers.data()), numbers.size()));
}

// Looks the user up in the default cluster, which it connects, and keeps the name. What the cluster
// says goes into Java's object, too. No user is the process's own. False for one who can't be read,
// or whom the cluster does not know.
[[nodiscard]] bool ReadUser(Env& env, UserInfo userInfo, const SkarelConfig& config,
                            SavedIdentity* user);

}  // namespace kivo::fs::java
