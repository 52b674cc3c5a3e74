#include "fs/client/skarel/cc/java/host.h"

#include "fs/client/fileclient/cc/java/user.h"

namespace kivo::fs::java {
namespace {

thread_local NativeFrame* innermost = nullptr;

// An impersonated user, as he was when his client was opened. Threads only read him.
class CopiedUser final : public ApiCommonUserInfo {
 public:
  explicit CopiedUser(ApiCommonUserInfo& from) : uid_(from.getUserID()) {
    if (const gid_t* gids = from.getGroupIDList()) gids_.assign(gids, gids + from.getNumGroupIDs());
    if (const uint8_t* leave = from.getEncryptedImpMsg()) {
      leave_.assign(leave, leave + from.getEncryptedLen());
    }
  }

  bool isImpersonatedUser() override { return true; }
  uid_t getUserID() override { return uid_; }
  gid_t* getGroupIDList() override { return gids_.data(); }
  uint32_t getNumGroupIDs() override { return gids_.size(); }
  const uint8_t* getEncryptedImpMsg() override { return leave_.data(); }
  int getEncryptedLen() override { return leave_.size(); }
  const char* getUserName() override { return nullptr; }
  const char* getFullUserName() override { return nullptr; }
  void setUserID(uid_t) override {}
  int setGroupIDList(gid_t*, uint32_t) override { return -1; }
  int setEncryptedImpersonationMsg(const uint8_t*, int) override { return -1; }

 private:
  const uid_t uid_;
  std::vector<gid_t> gids_;
  std::vector<uint8_t> leave_;
};

class JavaStreamUser final : public StreamUser {
 public:
  explicit JavaStreamUser(ApiCommonUserInfo& from) : user_(from) {}

  // Whether the process may act for him is decided as for files and tables.
  int In(KivClient& cluster, currentUserInfo* user) const override {
    const ScopedIdentity restoresTheThread(user->userID);
    if (int err = apiCommonSetThreadUser(&cluster, &user_)) return std::abs(err);
    *user = SaveThreadLocalUserInfo().value_or(*user);
    return 0;
  }

 private:
  mutable CopiedUser user_;
};

}  // namespace

NativeFrame::NativeFrame(JNIEnv* jniEnv) : env(jniEnv), outer_(std::exchange(innermost, this)) {
  jni::InitGlobalJVM(jniEnv);
}

NativeFrame::~NativeFrame() {
  innermost = outer_;
  if (thrown_.get()) env.Use(&JNIEnv::Throw, thrown_.get());
}

void NativeFrame::OnThrow(std::function<void()> then) { innermost->onThrow_ = std::move(then); }

void NativeFrame::CallBack(const std::function<void(Env&)>& call) {
  JNIEnv* jniEnv = jni::GetJniEnv();
  if (!jniEnv || (innermost && innermost->env.failed())) {
    KTRACE(StreamsClient, Err, "A Java callback is left out: this thread cannot call Java");
    return;
  }
  Env env(jniEnv);
  try {
    const jni::LocalFrame frame(env);
    call(env);
  } catch (const std::bad_alloc&) {
    env.OutOfMemory();
  }
  if (!env.failed()) return;
  const jni::Local<jthrowable> thrown(env, jniEnv->ExceptionOccurred());
  env.Forgive();
  if (innermost && !innermost->thrown_.get()) {
    innermost->thrown_ = jni::Global<jthrowable>(env, thrown);
    env.Forgive();
    if (innermost->onThrow_) innermost->onThrow_();
  } else {
    KTRACE(StreamsClient, Err, "A Java callback has thrown an exception, which is dropped");
  }
}

void TopicsToSkarelStringArrayWrapper(Env& env, std::span<const std::string> topics,
                                      const std::vector<uint32_t>* partitions,
                                      const TopicsMethod& method, jobject result) {
  using Numbers = std::span<const uint32_t>;
  std::string names;
  std::vector<uint32_t> sizes;
  for (const std::string& topic : topics) {
    names += topic;
    sizes.push_back(topic.size());
  }
  method(env, result, jni::ToJava(env, names), jni::ToJava(env, Numbers(sizes)),
         partitions ? jni::ToJava(env, Numbers(*partitions)) : nullptr, topics.size());
}

bool ReadUser(Env& env, UserInfo userInfo, std::shared_ptr<const StreamUser>* user) {
  if (!userInfo) return !env.failed();
  KivoJniUserInfo from(env, userInfo);
  if (!from.failed() && from.isImpersonatedUser()) *user = std::make_shared<JavaStreamUser>(from);
  if (from.failed()) KTRACE(StreamsClient, Err, "Unable to decode KivoUserInfo class");
  return !from.failed();
}

}  // namespace kivo::fs::java
