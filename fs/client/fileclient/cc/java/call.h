// The frame of a native that works with a client. The native converts and calls:
//
//   ClientCall call(jniEnv, "Truncate", clntPtr, errorValue);
//   const Chars path = call.Path(jpath, "Truncate failed, could not get path name");
//   return call.As(userInfo).Run([&] { return truncate(call.scope(), path, newsize); });
//
// The first failure counts, of a conversion, of the user or of the VM. After it no work is done.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/java/classes.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/common/errors.h"
#include "fs/jni/arrays.h"
#include "fs/jni/long_trace.h"
#include "fs/jni/native.h"

namespace kivo::fs::java {

using jni::Chars;
using jni::ToJava;

// Tells Java of a failure, with the trail path of kErrPathInOtherCluster; and of a fid, if there is
// one, also after a success. A null object is skipped.
void FillExtendedErrorAndTrailPath(Env& env, int error, ErrorValue errorValue,
                                   const std::string& trailpath, const Fid* fid,
                                   int securityPolicyId);
inline void FillErrorAndTrailPath(Env& env, int error, ErrorValue errorValue,
                                  const std::string& trailpath = {}, const Fid* fid = nullptr) {
  FillExtendedErrorAndTrailPath(env, error, errorValue, trailpath, fid, 0);
}
// Only the code, also 0.
void FillError(Env& env, int error, ErrorValue errorValue);

// For the log line of a failure: Debug for those that Java deals with as a matter of course.
TraceLevel LevelOf(int err);

// What comes of a path that is null: the native's result, and the code for the error object.
struct NullPath {
  int result = EINVAL;
  int reported = EINVAL;  // 0: it is left alone
};

// Servers of a container that the caller knows.
struct KnownServers {
  std::vector<IpAddr> ips;
  std::vector<uint16_t> ports;
};

class ClientCall {
 public:
  enum ErrorForm { kFull, kCodeOnly };

  // `name` is for log lines. A handle without a client fails with EINVAL. The call keeps the
  // client, which another thread may close meanwhile.
  ClientCall(JNIEnv* jniEnv, const char* name, jlong clntPtr, ErrorValue errorValue = nullptr,
             ErrorForm form = kFull)
      : ClientCall(jniEnv, name, FindClient(clntPtr), errorValue, form) {}
  ClientCall(JNIEnv* jniEnv, const char* name, ClientLease client, ErrorValue errorValue = nullptr,
             ErrorForm form = kFull);
  // Works with an open file, whose client it is, or the given one without a file.
  ClientCall(JNIEnv* jniEnv, const char* name, const HeldFile& file, jlong clntPtr);

  Env env;

  // Only for the work that Run and Make do.
  KivClient& client() const { return *lease_; }
  const ClientLease& lease() const { return lease_; }
  PathScope scope() { return {lease_, &trailpath_}; }

  bool ok() const { return err_ == 0 && !env.failed(); }
  // The code stays as it is given, with its sign. 0 changes nothing.
  void Fail(int err) {
    if (err_ == 0) err_ = reported_ = err;
  }
  // EINVAL and a log line, unless the condition holds.
  void Require(bool condition, const char* otherwise);

  // ---- Arguments

  // A path or a name, which is neither null nor empty. The texts are logged when it is.
  Chars Path(jstring path, const char* ifNull, const char* ifEmpty = nullptr, NullPath null = {});
  Fid FidOf(const std::string& text);
  // Without either array there are none. What is no address is left out.
  KnownServers Servers(Array<jbyteArray> ips, jintArray ports);
  // The thread acts for that user from now on, also after the call.
  ClientCall& As(UserInfo userInfo);
  // Has the error object tell what the fid is when the call ends.
  void ReportFid(const Fid* fid) { fid_ = fid; }

  // ---- The end

  // Does the work, which returns a code of either sign, and fills the error object. Returns the
  // first failure; that of the work as a positive code.
  template <class Work>
  int Run(Work work) {
    Begin();
    if (ok()) Fail(PositiveCode(work()));
    return Finish();
  }
  // The same for a result that build() makes of what the work has found. Null after a failure.
  template <class Work, class Build>
  auto Make(Work work, Build build) {
    return Run(work) == 0 ? build() : decltype(build())();
  }

 private:
  void Begin();
  int Finish();

  const char* const name_;
  const ClientLease lease_;
  const ErrorValue errorValue_;
  const ErrorForm form_;
  int err_ = 0;
  int reported_ = 0;
  std::string trailpath_;
  const Fid* fid_ = nullptr;
  std::string subject_;  // the paths, while they are logged
  bool begun_ = false;
};

}  // namespace kivo::fs::java
