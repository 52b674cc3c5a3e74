/*
 * Ties calls back into Java to the native that runs on the same thread. InNative opens a
 * NativeFrame, which heads a thread-local chain of frames. JavaCallback::Tell goes through
 * CallBack, which prepares the arguments, calls Java and gives a failure to Keep; the frame stores
 * the first one and its destructor throws it. The rest turns lists of topics into Java's arrays
 * and a Java user into a SavedIdentity.
 */
#include "fs/client/skarel/cc/java/host.h"

#include "fs/client/fileclient/cc/java/user.h"
#include "fs/jni/patience.h"

namespace kivo::fs::java {
namespace {

// Null on a thread that runs no native. Natives nest when a Java callback calls another one.
thread_local NativeFrame* innermost = nullptr;

bool IsOutOfMemory(Env& env, jthrowable thrown) {
  return env.Use(&JNIEnv::IsInstanceOf, thrown, jni::ClassOf<OutOfMemoryError>(env));
}

}  // namespace

NativeFrame::NativeFrame(JNIEnv* jniEnv) : env(jniEnv), outer_(std::exchange(innermost, this)) {
  jni::InitGlobalJVM(jniEnv);
}

NativeFrame::~NativeFrame() {
  // Must precede the Throw, after which hardly any JNI call is allowed.
  innermost = outer_;
  if (thrown_.get()) env.Use(&JNIEnv::Throw, thrown_.get());
}

// Needs a native on this thread, as `innermost` is used unchecked.
void NativeFrame::OnThrow(std::function<void()> then) { innermost->onThrow_ = std::move(then); }

void NativeFrame::CallBack(const std::function<void(Env&)>& prepare,
                           const std::function<void(Env&)>& call) {
  jni::Patience patience;
  JNIEnv* jniEnv = jni::GetJniEnv(&patience);
  // JNI allows no ordinary call while an exception is pending in the native below.
  if (!jniEnv || (innermost && innermost->env.failed())) {
    KTRACE(StreamsClient, Err, "A Java callback is left out: this thread cannot call Java");
    return;
  }
  Env env(jniEnv);
  for (bool again = true; again;) {
    bool isPrepared = false;
    try {
      const jni::LocalFrame frame(env);
      prepare(env);
      isPrepared = !env.failed();
      if (isPrepared) call(env);
    } catch (const std::bad_alloc&) {
      env.OutOfMemory();
    }
    if (!env.failed()) return;
    const jni::Local<jthrowable> thrown(env, jniEnv->ExceptionOccurred());
    env.Forgive();
    // Only the preparation is repeated. Once `call` has begun, the Java method may have done part
    // of its work, and a second call would do it twice.
    again = !isPrepared && IsOutOfMemory(env, thrown) && patience.Wait();
    if (!again) Keep(env, thrown);
  }
}

void NativeFrame::Keep(Env& env, jthrowable thrown) {
  if (innermost && !innermost->thrown_.get()) {
    innermost->thrown_ = jni::Global<jthrowable>(env, thrown);
    env.Forgive();
    if (innermost->onThrow_) innermost->onThrow_();
  } else {
    KTRACE(StreamsClient, Err, "A Java callback has thrown an exception, which is dropped");
  }
}

std::tuple<jstring, jintArray, jintArray, jint> TopicsToJava(
    Env& env, std::span<const std::string> topics, const std::vector<uint32_t>* partitions) {
  using Numbers = std::span<const uint32_t>;
  std::string names;
  std::vector<uint32_t> sizes;
  // Topics "/s:a" and "/s:bc" give "/s:a/s:bc", the sizes 4 and 5, and the count 2.
  for (const std::string& topic : topics) {
    names += topic;
    sizes.push_back(topic.size());
  }
  return {jni::ToJava(env, names), jni::ToJava(env, Numbers(sizes)),
          partitions ? jni::ToJava(env, Numbers(*partitions)) : nullptr, topics.size()};
}

void TopicsToSkarelStringArrayWrapper(Env& env, std::span<const std::string> topics,
                                      const std::vector<uint32_t>* partitions,
                                      const TopicsMethod& method, jobject result) {
  const auto [names, sizes, counts, count] = TopicsToJava(env, topics, partitions);
  method(env, result, names, sizes, counts, count);
}

bool ReadUser(Env& env, UserInfo userInfo, const SkarelConfig& config, SavedIdentity* user) {
  if (!userInfo) return !env.failed();
  KivoJniUserInfo from(env, userInfo);
  // Any other user that can be read gives true and leaves *user alone.
  const bool isOther = !from.failed() && from.isImpersonatedUser();
  int err = 0;
  if (isOther) err = SkarelClient::SetClientOptions(config.rpcTimeoutMs(), config.hardMount());
  KivClient* const cluster = SkarelClient::GetDefaultKivClient();
  if (isOther && err == 0) err = apiCommonGetUserInfo(cluster, &from);
  if (isOther && err == 0) {
    // As for Java's other objects, the full name counts where the short one says nothing.
    *user = currentUserInfo{.userID = from.getUserID(), .userName = from.getUserName()};
    const char* const fullName = from.getFullUserName();
    SavedIdentity here;
    // `here` is thrown away: only EINVAL for the short name matters.
    if (fullName && apiCommonFindUser(*cluster, *user, false, &here) == EINVAL) {
      (*user)->userName = fullName;
    }
  }
  if (err == 0 && !from.failed()) return true;
  KTRACE(StreamsClient, Err, "Unable to decode KivoUserInfo class, err %d", err);
  return false;
}

}  // namespace kivo::fs::java
