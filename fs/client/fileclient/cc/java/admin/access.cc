// Java says who may use files: security policies, data masks, extended attributes and access
// control expressions.
#include "baseutils/src/cc/datamask.h"
#include "fs/client/fileclient/cc/access/aces.h"
#include "fs/client/fileclient/cc/access/policycache.h"
#include "fs/client/fileclient/cc/java/admin/admin_call.h"
#include "fs/client/fileclient/cc/java/admin_classes.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/policy_walk.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs::java {
namespace {

// Indexed by field type, in the order of datamask::app. A type added to kFieldTypes without a name
// here would leave a null pointer, from which MaskToJava cannot make a string.
constexpr const char* TYPE_IDX_TO_STRING_DATAMASK[kFieldTypes] = {
    "End of Document", "Null",   "Boolean", "String", "Byte", "Short",     "Int",      "Long",
    "Float",           "Double", "Decimal", "Date",   "Time", "Timestamp", "Interval", "Binary",
    "Document",        "Array"};

int LogWalk(const char* name, const std::string& path, int err) {
  if (err != 0)
    JNI_TRACE(Err, "%s failed for dir %s, error = %s(%d)", name, path.c_str(), STRERROR(err), err);
  return err;
}

// The common body of the add, set and remove calls. The checks do not return: each leaves its
// failure with the call, and the lines after it still run, so they must bear a path or a list that
// was refused.
int ChangePolicies(JNIEnv* jniEnv, const char* name, PolicyChange change, jlong clntPtr,
                   jstring jpath, jintArray jids, bool recursive, UserInfo userInfo) {
  AdminCall call(jniEnv, name, clntPtr);
  if (!jpath)
    call.Refuse(change == PolicyChange::kAdd ? ": Could not get name" : ": Could not get path");
  const Chars path(call.env, jpath);
  if (path.empty()) call.Refuse(", invalid path, path length of 0");
  // An empty vector does not tell null from an empty array, so for kSet the check below looks at
  // jids itself, while adding and removing need at least one id.
  std::vector<uint32_t> ids = jni::FromJava(call.env, jids);
  // An empty list takes all policies away, which null must not do.
  call.Require(change == PolicyChange::kSet ? jids != nullptr : !ids.empty(),
               (std::string(name) + ", no input policy ids given").c_str());
  // Works on ids in place, and its result becomes the call's error. It therefore comes before the
  // walk, which is given the same list.
  call.Fail(sortAndCheckDuplicatePolicies(&ids));
  return call.As(userInfo).RunSigned([&] {
    return LogWalk(name, path, ChangeSecurityPolicies(call.lease(), path, change, ids, recursive));
  });
}

// Lists the names of the field types that the mask applies to: with app set at 3 and 11 only, Java
// gets "String" and "Date".
JavaDataMask MaskToJava(Env& env, const datamask& mask) {
  std::vector<std::string> types;
  for (int type = 0; type < kFieldTypes; ++type) {
    if (mask.app[type]) types.emplace_back(TYPE_IDX_TO_STRING_DATAMASK[type]);
  }
  return KivoDataMask::New(env, mask.id, ToJava(env, mask.name), ToJava(env, mask.descr),
                           ToJava(env, types));
}

// The array or object that build() makes, with the class of `Table`. When the class is missing or
// memory is, Java hears of it by a code and not by an exception.
template <class Table, class Build>
auto Objects(AdminCall& call, const char* name, ErrorValue errorValue, Build build)
    -> decltype(build()) {
  // After a failed call build() is never run. Callers rely on this: getdatamask dereferences its
  // mask in there, and the pointer is null unless the lookup succeeded.
  if (!call.ok()) return nullptr;
  const bool hasClass = Table::GetInfo(call.env);
  // A null from build() counts as a failure to create. An array without elements is not null and
  // goes back to Java as it is.
  const auto made = hasClass ? build() : nullptr;
  if (made) return made;
  constexpr bool kIsMask = std::is_same_v<Table, KivoDataMask>;
  JNI_TRACE(Err, "%s failed, %s %s", name, hasClass ? "could not create" : "cannot get info on",
            kIsMask ? "KivoDataMask" : "KivoSecurityInfo");
  // Most JNI functions must not be called while an exception is pending, so it has to go before
  // the error is filled in.
  call.env.Forgive();
  FillErrorAndTrailPath(call.env, hasClass ? ENOMEM : EINVAL, errorValue);
  return nullptr;
}

// A call about the attributes of what a path names; of a symbolic link, its own.
class FileCall : public AdminCall {
 public:
  // The base is built first, so its env is ready when path is converted. A null path and an empty
  // one are refused with different messages, and neither stops the constructor, so callers go on
  // to OnFile in any case.
  FileCall(JNIEnv* jniEnv, const char* name, jlong clntPtr, jstring jpath, ErrorValue errorValue)
      : AdminCall(jniEnv, name, clntPtr, errorValue), path(env, jpath) {
    Need(jpath, "path");
    if (path.empty()) Refuse(", invalid path, path name length of 0");
  }

  // Runs work(const Fid&). Rights are not changed for what a remembered name leads to.
  template <class Work>
  int OnFile(UserInfo userInfo, bool changesRights, Work work) {
    return As(userInfo).Run([&] {
      Located file;
      // The work gets the fid as an argument and should not keep it: after a stale one the name is
      // looked up again, and the work may run a second time with another fid.
      return WithStaleRetry(scope(), path, &file, Options(changesRights),
                            [&](const Located& found) { return work(found.fid); });
    });
  }
  static LocateOptions Options(bool changesRights) {
    // Only the fid is used, so no attributes are asked for. Without skipCache, a remembered name
    // that by now leads to another file could have that file's rights changed.
    return {.resolveLast = false, .needsAttr = false, .skipCache = changesRights};
  }

  // Serves getxattr and getace, which differ in the name and in the server index: the first passes
  // -1, the second what Java gave. The result of OnFile is not needed here, since Reply belongs to
  // the same call, which has seen it.
  jbyteArray Get(UserInfo userInfo, std::string_view name, int serverIndex) {
    GetXAttrResponse attribute;
    OnFile(userInfo, false,
           [&](const Fid& fid) { return GetXAttr(client(), fid, name, &attribute, serverIndex); });
    return Reply(attribute);
  }
  // Has no check for the access control attribute, because delace comes here to remove just that.
  // Whoever passes a name from Java has to refuse it first, as removexattr does.
  int Remove(UserInfo userInfo, std::string_view name) {
    return OnFile(userInfo, KivClient::GovernsAccess(name),
                  [&](const Fid& fid) { return client().RemoveXAttr(fid, name); });
  }

  const Chars path;
};

}  // namespace

// ---- The policies of files

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_addsecuritypolicies, jobject, jlong clntPtr,
            jstring jpath, jintArray ids, jboolean recursive, UserInfo userInfo) {
  return ChangePolicies(jniEnv, "addsecuritypolicies", PolicyChange::kAdd, clntPtr, jpath, ids,
                        recursive, userInfo);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_setsecuritypolicies, jobject, jlong clntPtr,
            jstring jpath, jintArray ids, jboolean recursive, UserInfo userInfo) {
  return ChangePolicies(jniEnv, "setsecuritypolicies", PolicyChange::kSet, clntPtr, jpath, ids,
                        recursive, userInfo);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_removesecuritypolicies, jobject, jlong clntPtr,
            jstring jpath, jintArray ids, jboolean recursive, UserInfo userInfo) {
  return ChangePolicies(jniEnv, "removesecuritypolicies", PolicyChange::kRemove, clntPtr, jpath,
                        ids, recursive, userInfo);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_printsecuritypolicies, jobject, jlong clntPtr,
            jstring jpath, jboolean recursive, UserInfo userInfo) {
  constexpr char kName[] = "printsecuritypolicies";
  AdminCall call(jniEnv, kName, clntPtr);
  const Chars path = call.Path(jpath, "printsecuritypolicies failed: Could not get name",
                               "printsecuritypolicies failed, invalid path, path name length of 0");
  return call.As(userInfo).RunSigned([&] {
    // The listing goes to the standard output of the process. Java gets only the error code.
    return LogWalk(kName, path, PrintSecurityPolicies(call.lease(), path, recursive, stdout));
  });
}

// ---- Which policies and masks there are. The first two give what they found before a failure.

KIVO_NATIVE(jintArray, Java_com_kivo_fs_jni_KivoClient_getsecuritypolicyids, jobject, jlong clntPtr,
            jstring jnames, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "getsecuritypolicyids", clntPtr, errorValue);
  const Chars names =
      call.Path(jnames, "getsecuritypolicies failed, invalid name, name length of 0");
  std::vector<uint32_t> ids;
  call.As(userInfo).Run([&] { return apiCommonGetSecurityPolicyIds(call.client(), names, &ids); });
  // Null can mean that there are no such policies or that the call failed before it found one. The
  // array cannot tell these apart, which is what errorValue is for.
  return ids.empty() ? nullptr : ToJava(call.env, ids);
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getsecuritypolicynames, jobject, jlong clntPtr,
            jintArray jids, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "getsecuritypolicynames", clntPtr, errorValue);
  call.Need(jids, "policy ids");
  const std::vector<uint32_t> ids = jni::FromJava(call.env, jids);
  // Taken before the lookup runs, so it tells whether the request itself was sound. Read
  // afterwards, it would also be false for a failed lookup, and the names found until then would
  // be lost.
  const bool asks = call.As(userInfo).ok();
  std::string names;
  uint32_t numNames = 0;
  call.Run([&] { return apiCommonGetSecurityPolicyNames(call.client(), ids, &names, &numNames); });
  return asks ? ToJava(call.env, names) : nullptr;
}

KIVO_NATIVE(Array<KivoSecurityPolicy>, Java_com_kivo_fs_jni_KivoClient_getsecuritypolicyinfo,
            jobject, jlong clntPtr, ErrorValue errorValue, UserInfo userInfo) {
  constexpr char kName[] = "getsecuritypolicyinfo";
  AdminCall call(jniEnv, kName, clntPtr, errorValue);
  std::vector<std::pair<std::string, uint32_t>> policies;
  call.As(userInfo).Run([&] {
    // Filled inside Run but declared outside, as the Java objects are made only after it has
    // returned.
    policies = call.client().GetPolicyNameCache()->Entries();
    return 0;
  });
  // No policies give null and not an array of length 0, which Objects would otherwise return. It
  // also covers a call that was refused, where the list was never filled.
  if (policies.empty()) return nullptr;
  return Objects<KivoSecurityPolicyFieldsInfo>(call, kName, errorValue, [&] {
    return jni::MakeArray(call.env, policies, [&](const auto& policy) {
      // The entries have the name first and the id second; the Java constructor takes them the
      // other way round.
      return KivoSecurityPolicyFieldsInfo::New(call.env, policy.second,
                                               ToJava(call.env, policy.first));
    });
  });
}

KIVO_NATIVE(Array<JavaDataMask>, Java_com_kivo_fs_jni_KivoClient_getalldatamasks, jobject,
            jlong clntPtr, ErrorValue errorValue, UserInfo userInfo) {
  constexpr char kName[] = "getalldatamasks";
  AdminCall call(jniEnv, kName, clntPtr, errorValue);
  const datamask* masks = nullptr;
  size_t count = 0;
  // Whatever error the client reports becomes ENOENT. The masks are only borrowed, and nothing
  // here frees them. Unlike getsecuritypolicyinfo, a count of 0 without an error still goes
  // through MakeArray.
  call.As(userInfo).Run(
      [&] { return KivClient::GetAllDataMasks(&masks, &count) == 0 ? 0 : ENOENT; });
  return Objects<KivoDataMask>(call, kName, errorValue, [&] {
    return jni::MakeArray(call.env, std::span(masks, count),
                          [&](const datamask& mask) { return MaskToJava(call.env, mask); });
  });
}

KIVO_NATIVE(JavaDataMask, Java_com_kivo_fs_jni_KivoClient_getdatamask, jobject, jlong clntPtr,
            jstring dmName, ErrorValue errorValue, UserInfo userInfo) {
  constexpr char kName[] = "getdatamask";
  AdminCall call(jniEnv, kName, clntPtr, errorValue);
  const Chars name = call.Text(dmName, "getdatamask failed, cannot get data mask (nil)");
  const datamask* mask = nullptr;
  call.As(userInfo).Run([&] {
    if (KivClient::GetDataMask(name.c_str(), &mask) == 0) return 0;
    JNI_TRACE(Err, "getdatamask failed, cannot get data mask %s", name.c_str());
    return ENOENT;
  });
  return Objects<KivoDataMask>(call, kName, errorValue,
                               [&] { return MaskToJava(call.env, *mask); });
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getdatamasknamefromid, jobject, jlong clntPtr,
            jint id, ErrorValue errorValue, UserInfo userInfo) {
  AdminCall call(jniEnv, "getdatamasknamefromid", clntPtr, errorValue);
  const char* name = nullptr;
  call.As(userInfo).Run([&] {
    // The lookup has no error code of its own: a null name is the only sign that the id is
    // unknown, and it is turned into ENOENT for the call.
    name = KivClient::GetDataMaskNameFromId(id);
    if (!name) JNI_TRACE(Err, "getdatamasknamefromid failed, cannot find mask name for id %d", id);
    return name ? 0 : ENOENT;
  });
  return ToJava(call.env, name);
}

// ---- Extended attributes

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_setxattr, jobject, jlong clntPtr, jstring path,
            jstring jxname, jbyteArray jvalue, ErrorValue errorValue, UserInfo userInfo) {
  // Returns before there is a call, so the error is only in the return value and errorValue is not
  // touched. An array of length 0 is not null and passes.
  if (!jvalue) {
    JNI_TRACE(Debug, "setxattr failed, value not provided");
    return EINVAL;
  }
  FileCall call(jniEnv, "setxattr", clntPtr, path, errorValue);
  const Chars name = call.Name(jxname, "name");
  // The expressions are stored under an ordinary attribute name, which getace reads like any
  // other. Raw bytes written there would go past setace, which parses the message first and
  // afterwards purges what is remembered of the file.
  call.Require(name != kAceAttribute, "Invalid xattr: ace, use setace command to set fileace");
  const std::string value = jni::FromJava(call.env, jvalue);
  // Most of the way is the same for every name, but one that governs access makes the path be
  // looked up afresh and not from the cache.
  return call.OnFile(userInfo, KivClient::GovernsAccess(name),
                     [&](const Fid& fid) { return call.client().SetXAttr(fid, name, value); });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_getxattr, jobject, jlong clntPtr,
            jstring path, jstring jxname, ErrorValue errorValue, UserInfo userInfo) {
  FileCall call(jniEnv, "getxattr", clntPtr, path, errorValue);
  const Chars name = call.Name(jxname, "name");
  return call.Get(userInfo, name, /*serverIndex=*/-1);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_listxattr, jobject, jlong clntPtr,
            jstring path, ErrorValue errorValue, UserInfo userInfo) {
  FileCall call(jniEnv, "listxattr", clntPtr, path, errorValue);
  ListXAttrResponse names;
  call.OnFile(userInfo, false,
              [&](const Fid& fid) { return call.client().ListXAttr(fid, &names); });
  return call.Reply(names);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_removexattr, jobject, jlong clntPtr, jstring path,
            jstring jxname, ErrorValue errorValue, UserInfo userInfo) {
  FileCall call(jniEnv, "removexattr", clntPtr, path, errorValue);
  const Chars name = call.Name(jxname, "name");
  call.Require(name != kAceAttribute, "Invalid xattr: ace, use delace command to remove fileace");
  return call.Remove(userInfo, name);
}

// ---- Access control expressions

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_setace, jobject, jlong clntPtr, jstring path,
            jbyteArray jaces, jboolean isSet, jstring hintAcePath, ErrorValue errorValue,
            UserInfo userInfo) {
  FileCall call(jniEnv, "setace", clntPtr, path, errorValue);
  // The hint is optional: null means that there is none, while an empty path is an error. Later
  // code therefore asks hintAcePath, and not hintPath, whether to use it.
  const Chars hintPath(call.env, hintAcePath);
  call.Require(!hintAcePath || !hintPath.empty(),
               "setace failed, invalid hintace path, hintace path name length of 0");
  const auto aces = call.Message<FileACEs>(jaces, "FileACEs", ", FileACEs");
  return call.As(userInfo).Run([&] {
    const LocateOptions options = FileCall::Options(/*changesRights=*/true);
    // Both live outside the retried block: SetFileAces takes the address of the hint's fid, and
    // the path of the file is needed once the block is done. OnFile would not do here, as it
    // locates a single path and keeps the result to itself.
    Located file, hint;
    const int failed = TwiceIfStale(file, [&] {
      // Both paths are located inside the block, so a second attempt renews the hint's fid along
      // with the file's. Without a hint the 0 lets it go straight on to the file.
      if (int err = hintAcePath ? Locate(call.scope(), hintPath, &hint, options) : 0) return err;
      if (int err = Locate(call.scope(), call.path, &file, options)) return err;
      return SetFileAces(call.client(), file.fid, aces, isSet, hintAcePath ? &hint.fid : nullptr);
    });
    // What is remembered of the file dates from before its rights changed, so it is dropped, but
    // only when the change succeeded. The path is the one that Locate filled in, not the string
    // from Java.
    if (failed == 0) call.client().PurgeFidCacheEntries({&file.path, 1});
    return failed;
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_fs_jni_KivoClient_getace, jobject, jlong clntPtr,
            jstring path, ErrorValue errorValue, UserInfo userInfo, jint serveridx) {
  // The temporary call lives until the whole expression is done, so it is still there while Get
  // makes the reply.
  return FileCall(jniEnv, "getace", clntPtr, path, errorValue)
      .Get(userInfo, kAceAttribute, serveridx);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_delace, jobject, jlong clntPtr, jstring path,
            ErrorValue errorValue, UserInfo userInfo) {
  return FileCall(jniEnv, "delace", clntPtr, path, errorValue).Remove(userInfo, kAceAttribute);
}

// After a failure nothing is granted.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_getuserpermission, jobject, jlong clntPtr,
            jstring path, jint accessBitsIn, ErrorValue errorValue, UserInfo userInfo) {
  FileCall call(jniEnv, "getuserpermission", clntPtr, path, errorValue);
  int granted = 0;
  // Rights are only read here, so a remembered name will do. A failure is logged in the work
  // itself, which means that one in locating the path does not get this message.
  const int failed = call.OnFile(userInfo, false, [&](const Fid& fid) {
    const int err = call.client().GetUserPermission(fid, accessBitsIn, &granted);
    if (err != 0)
      JNI_TRACE(Err, "getuserpermission failed for file %s, %s(%d)", call.path.c_str(),
                STRERROR(err), err);
    return err;
  });
  // A failed call may already have written to granted, so its value is not passed on. A 0 can also
  // be a true answer, which Java tells from a failure by errorValue.
  return failed == 0 ? granted : 0;
}

}  // namespace kivo::fs::java
