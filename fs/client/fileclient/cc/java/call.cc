#include "fs/client/fileclient/cc/java/call.h"

#include "fs/client/fileclient/cc/java/user.h"
#include "fs/client/fileclient/cc/java/values.h"

namespace kivo::fs::java {

void FillError(Env& env, int error, ErrorValue errorValue) {
  if (const ErrorFields* fields = ErrorFields::GetInfo(env, errorValue)) {
    fields->error.Set(env, errorValue, PositiveCode(error));
  }
}

void FillExtendedErrorAndTrailPath(Env& env, int error, ErrorValue errorValue,
                                   const std::string& trailpath, const Fid* fid,
                                   int securityPolicyId) {
  const ErrorFields* fields = error != 0 || fid ? ErrorFields::GetInfo(env, errorValue) : nullptr;
  if (!fields) return;
  if (error != 0) {
    fields->error.Set(env, errorValue, PositiveCode(error));
    fields->securityPolicyId.Set(env, errorValue, securityPolicyId);
  }
  if (error == kErrPathInOtherCluster && !trailpath.empty()) {
    fields->trailpath.Set(env, errorValue, ToJava(env, trailpath));
  }
  if (fid) fields->fid.Set(env, errorValue, ToJava(env, fid->Text()));
}

TraceLevel LevelOf(int err) {
  const bool isRoutine = err == kErrPathInOtherCluster || err == kErrTierOverwrite || err == 10019;
  return isRoutine ? TraceLevel::Debug : TraceLevel::Err;
}

ClientCall::ClientCall(JNIEnv* jniEnv, const char* name, const HeldFile& file, jlong clntPtr)
    : ClientCall(jniEnv, name, file.client ? file.client : FindClient(clntPtr)) {
  if (file.inode && trace::Enabled(Module::JniCommon, TraceLevel::Debug)) {
    subject_ = file.inode->name() + ", ";
  }
}

ClientCall::ClientCall(JNIEnv* jniEnv, const char* name, ClientLease client, ErrorValue errorValue,
                       ErrorForm form)
    : env(jniEnv), name_(name), lease_(std::move(client)), errorValue_(errorValue), form_(form) {
  if (IsForkedChild()) Fail(ENOTCONN);
  Require(static_cast<bool>(lease_), "Invalid KivClient object");
}

void ClientCall::Require(bool condition, const char* otherwise) {
  if (condition || !ok()) return;
  JNI_TRACE(Err, "%s", otherwise);
  Fail(EINVAL);
}

Chars ClientCall::Path(jstring jpath, const char* ifNull, const char* ifEmpty, NullPath null) {
  Chars path(env, jpath);
  if (path.isNull() && ok()) {
    Require(false, ifNull);
    err_ = null.result;
    reported_ = null.reported;
  }
  Require(!path.empty(), ifEmpty ? ifEmpty : ifNull);
  if (trace::Enabled(Module::JniCommon, TraceLevel::Debug)) subject_ += path + ", ";
  return path;
}

Fid ClientCall::FidOf(const std::string& text) {
  Fid fid;
  if (ok()) Fail(createFidFromStr(text.c_str(), &fid));
  return fid;
}

KnownServers ClientCall::Servers(Array<jbyteArray> jips, jintArray jports) {
  KnownServers servers;
  if (!jips || !jports) return servers;
  const std::vector<IpAddr> ips = jni::AddressesFromJava(env, jips);
  const std::vector<uint32_t> ports = jni::FromJava(env, jports);
  Require(ports.size() >= ips.size(), "There are fewer ports than addresses");
  for (size_t i = 0; ok() && i < ips.size(); ++i) {
    if (!ips[i].has_address()) continue;
    servers.ips.push_back(ips[i]);
    servers.ports.push_back(static_cast<uint16_t>(ports[i]));
  }
  return servers;
}

void ClientCall::Begin() {
  if (!std::exchange(begun_, true)) {
    JNI_TRACE(Debug, " -- Enter JNI %s -- %s", name_, subject_.c_str());
  }
}

ClientCall& ClientCall::As(UserInfo userInfo) {
  Begin();
  if (ok()) Fail(SetThreadUser(env, lease_.get(), userInfo));
  return *this;
}

int ClientCall::Finish() {
  if (form_ == kFull) {
    FillErrorAndTrailPath(env, reported_, errorValue_, trailpath_, fid_);
  } else if (reported_ != 0) {
    FillError(env, reported_, errorValue_);
  }
  if (env.failed()) Fail(-1);
  JNI_TRACE(Debug, " -- Exit JNI %s -- %serr %d", name_, subject_.c_str(), err_);
  return err_;
}

}  // namespace kivo::fs::java
