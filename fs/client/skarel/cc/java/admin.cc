// The natives of SkarelJniAdmin.
#include "fs/client/skarel/cc/admin/admin.h"

#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/java/user.h"
#include "fs/client/skarel/cc/java/host.h"
#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs::java {
namespace {

// Those that Java has open.
using Admins = Holds<std::shared_ptr<const SkarelAdmin>>;

// Runs work(admin, name) once the handle and the name have both been resolved, and gives its code.
// A handle that finds no admin gives EINVAL with no trace, while a string that can't be read is
// logged with `kind`, which serves for nothing else.
template <class Work>
int WithName(Env& env, jlong clntPtr, jstring jname, const char* kind, Work work) {
  // The local shared_ptr keeps the admin alive until `work` has returned, even if CloseAdmin runs
  // on another thread meanwhile.
  const std::shared_ptr<const SkarelAdmin> admin = Admins::Get().Find(clntPtr);
  if (!admin) return EINVAL;
  const Chars name(env, jname);
  if (!name.isNull()) return work(*admin, name);
  KTRACE(StreamsClient, Err, "Could not extract %s from java string", kind);
  return EINVAL;
}

// A native that gives a code.
template <class Work>
jint Change(JNIEnv* jniEnv, jlong clntPtr, jstring jtopic, Work work) {
  // A handle or topic that WithName refuses comes back as EINVAL, in the same way as a code from
  // the admin itself.
  return InNative(jniEnv, [&](Env& env) { return WithName(env, clntPtr, jtopic, "topic", work); });
}

// One that gives a message, or null and a code.
template <class Reply, class Work>
jbyteArray Ask(JNIEnv* jniEnv, jlong clntPtr, jstring jname, const char* kind,
               ErrorValue errorValue, Work work) {
  // Java sees either bytes or null here, so the code needs a second way out: `errorValue`. The
  // reply lives in this lambda, and `work` fills it through the pointer.
  return InNative(jniEnv, [&](Env& env) {
    Reply reply;
    // WithName's own refusals land in `err` too, so a stale handle reaches errorValue just like an
    // error from the cluster.
    const int err = WithName(env, clntPtr, jname, kind, [&](auto& admin, StringRef name) {
      return work(env, admin, name, &reply);
    });
    // Written on failure alone. After a success Java's object still has what it had before, so the
    // caller must look at the array first.
    if (err != 0) FillError(env, err, errorValue);
    return err == 0 ? jni::MessageToJava(env, reply) : nullptr;
  });
}

// With no userInfo, ReadUser leaves `user` as it was constructed, and GetAdmin gets that. With one
// that can't be read the result is null. The empty braces are a default SkarelConfig, whose
// timeout and mount settings apply when the user has to be looked up.
std::unique_ptr<SkarelAdmin> AdminFor(Env& env, UserInfo userInfo) {
  SavedIdentity user;
  return ReadUser(env, userInfo, {}, &user) ? SkarelAdmin::GetAdmin(nullptr, user) : nullptr;
}

}  // namespace

// Gives the handle that the other natives take as clntPtr, or 0 when the user can't be read or no
// admin could be made.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_SkarelJniAdmin_OpenAdmin, jobject, UserInfo userInfo) {
  return InNative(jniEnv, [&](Env& env) -> jlong {
    std::shared_ptr<const SkarelAdmin> admin = AdminFor(env, userInfo);
    // From here on the table's reference keeps the admin, until CloseAdmin takes it out.
    return admin ? Admins::Get().Add(std::move(admin)) : 0;
  });
}

// A native still running on another thread has its own reference from WithName, so the admin goes
// with whichever reference is dropped last. No frame is needed, as nothing here calls Java.
KIVO_NATIVE(void, Java_com_kivo_fs_jni_SkarelJniAdmin_CloseAdmin, jobject, jlong clntPtr) {
  Admins::Get().Take(clntPtr);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniAdmin_CreateStream, jobject, jlong clntPtr,
            jstring jstream, jbyteArray jstreamDesc, UserInfo userInfo) {
  // Tells a missing argument from a bad handle in the log. If both are null the stream is the one
  // named. With handle 0 this is skipped, and WithName is left to judge the handle.
  if (clntPtr != 0 && (!jstream || !jstreamDesc)) {
    KTRACE(StreamsClient, Err, "%s name cannot be null", jstream ? "Streamdescriptor" : "Stream");
    return EINVAL;
  }
  return InNative(jniEnv, [&](Env& env) {
    // The descriptor is parsed before the user is read, so a bad one ends the call early. Both
    // objects are locals lent by address, for the length of admin.CreateStream.
    return WithName(env, clntPtr, jstream, "stream", [&](const SkarelAdmin& admin, StringRef path) {
      SkarelStreamDescriptor descriptor;
      if (!jni::MessageFromJava(env, jstreamDesc, &descriptor)) {
        KTRACE(StreamsClient, Err,
               "CreateStream failed, SkarelStreamDescriptor could not be parsed");
        return EINVAL;
      }
      // The caller's user is handed to the call itself here, whereas StatFeedsOnTablet makes a
      // second admin for it.
      KivoJniUserInfo user(env, userInfo);
      if (!user.failed()) return admin.CreateStream(path, &descriptor, &user);
      KTRACE(StreamsClient, Err, "Unable to decode KivoUserInfo class");
      return EINVAL;
    });
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniAdmin_CreateTopic, jobject, jlong clntPtr,
            jstring jtopic, jint nfeeds, jint jtimestampType) {
  return Change(jniEnv, clntPtr, jtopic, [&](const SkarelAdmin& admin, StringRef topic) {
    // The int becomes the enum by a plain cast, so Java's constants must keep the same numbers as
    // SkarelTimestampType.
    return admin.CreateTopic(topic, nfeeds, static_cast<SkarelTimestampType>(jtimestampType));
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniAdmin_CreateTopicWithDefaultFeeds, jobject,
            jlong clntPtr, jstring jtopic, jint jtimestampType) {
  return Change(jniEnv, clntPtr, jtopic, [&](const SkarelAdmin& admin, StringRef topic) {
    // The overload without a number of feeds. Java has a separate native for it, so no value of
    // nfeeds has to stand for the default.
    return admin.CreateTopic(topic, static_cast<SkarelTimestampType>(jtimestampType));
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniAdmin_EditTopic, jobject, jlong clntPtr,
            jstring jtopic, jint nfeeds, jint jtimestampType) {
  return Change(jniEnv, clntPtr, jtopic, [&](const SkarelAdmin& admin, StringRef topic) {
    return admin.EditTopic(topic, nfeeds, static_cast<SkarelTimestampType>(jtimestampType));
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniAdmin_DeleteTopic, jobject, jlong clntPtr,
            jstring jtopic) {
  // std::mem_fn turns work(admin, name) into admin.DeleteTopic(name). It needs one plain member:
  // an overload or a further parameter, even one with a default, would call for a lambda as in
  // CreateTopic.
  return Change(jniEnv, clntPtr, jtopic, std::mem_fn(&SkarelAdmin::DeleteTopic));
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_SkarelJniAdmin_CompactTopic, jobject, jlong clntPtr,
            jstring jtopic) {
  return Change(jniEnv, clntPtr, jtopic, std::mem_fn(&SkarelAdmin::CompactTopic));
}

// A SkarelAdmin asks in the name of its own user, so another one is made for this call's user.
KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_SkarelJniAdmin_StatFeedsOnTablet, jobject,
            jlong clntPtr, jstring jstream, jint cid, jint cinum, jint uniq, ErrorValue errorValue,
            UserInfo userInfo) {
  // Java has no unsigned int, so the casts keep the bits: a cid of -1 becomes 4294967295. Braces
  // allow no narrowing, which is why each cast is written out.
  const Fid tablet{static_cast<uint32_t>(cid), static_cast<uint32_t>(cinum),
                   static_cast<uint32_t>(uniq)};
  return Ask<TopicFeedStatResponse>(
      jniEnv, clntPtr, jstream, "stream", errorValue,
      [&](Env& env, const SkarelAdmin& admin, StringRef path, TopicFeedStatResponse* reply) {
        // The handle and the path have been checked by now, also when the handle's admin is not
        // the one that asks.
        if (!userInfo) return admin.StatFeedsOnTablet(path, tablet, reply);
        // Lives for this one query and is not entered in the table, so it costs a user lookup and
        // a new admin each time.
        const auto own = AdminFor(env, userInfo);
        // A user that can't be read gives EINVAL, which Ask puts into errorValue.
        return own ? own->StatFeedsOnTablet(path, tablet, reply) : EINVAL;
      });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_SkarelJniAdmin_StatTopicFeed, jobject, jlong clntPtr,
            jstring jtopic, jint feedId, jboolean headOnly, ErrorValue errorValue) {
  return Ask<TopicFeedStatInfo>(
      jniEnv, clntPtr, jtopic, "topic", errorValue,
      [&](Env&, const SkarelAdmin& admin, StringRef topic, TopicFeedStatInfo* reply) {
        return admin.StatTopicFeed(topic, feedId, headOnly, reply);
      });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_SkarelJniAdmin_GetTopicMetaEntry, jobject,
            jlong clntPtr, jstring jtopic, ErrorValue errorValue) {
  return Ask<SkarelTopicMetaEntry>(
      jniEnv, clntPtr, jtopic, "topic", errorValue,
      [&](Env&, const SkarelAdmin& admin, StringRef topic, SkarelTopicMetaEntry* reply) {
        return admin.GetTopicMetaEntry(topic, reply);
      });
}

}  // namespace kivo::fs::java
