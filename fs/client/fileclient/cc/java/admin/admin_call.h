// The frame of a native for administration: a ClientCall that also parses wire messages, opens
// tables and tells of a server's explained refusal.
//
//   AdminCall call(jniEnv, "ListtableUpstreams", clntPtr, errorValue);
//   const Chars path = call.Name(jtpath, "path name ");
//   TableUpstreamListResponse upstreams;
//   call.As(userInfo).OnTable(path, [&](Inode& table) { return ...; });
//   return call.Reply(upstreams);
#pragma once

#include <string>

#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/proto/error.pb.h"

namespace kivo::fs::java {

class AdminCall : public ClientCall {
 public:
  AdminCall(JNIEnv* jniEnv, const char* name, jlong clntPtr, ErrorValue errorValue = nullptr,
            ErrorForm form = kFull)
      : ClientCall(jniEnv, name, clntPtr, errorValue, form), name_(name), errorValue_(errorValue) {}

  // ---- Arguments. Null fails with EINVAL and the log line "<name> failed, could not get <what>".

  void Need(bool isThere, const char* what) {
    if (!isThere) Refuse(std::string(", could not get ") + what);
  }
  // EINVAL and the log line "<name> failed<why>".
  void Refuse(const std::string& why) {
    Require(false, (std::string(name_) + " failed" + why).c_str());
  }

  // Not empty either.
  Chars Name(jstring text, const char* what) {
    Chars name(env, text);
    Need(!name.empty(), what);
    return name;
  }
  // May be empty. This one has the whole log line.
  Chars Text(jstring text, const char* ifNull, NullPath null = {}) {
    return text ? Chars(env, text) : Path(text, ifNull, nullptr, null);
  }
  std::string Bytes(jbyteArray bytes, const char* what) {
    Need(bytes, what);
    return jni::FromJava(env, bytes);
  }
  // "<name> failed<unparsable> could not be parsed." is the line for bytes that are no T.
  template <class T>
  T Message(jbyteArray bytes, const char* what, const char* unparsable) {
    T message;
    if (!message.ParseFromString(Bytes(bytes, what))) {
      Refuse(std::string(unparsable) + " could not be parsed.");
    }
    return message;
  }

  AdminCall& As(UserInfo userInfo) {
    ClientCall::As(userInfo);
    return *this;
  }

  // ---- The end

  // For the work. A code in it is reported in place of the work's, with the policy that refused.
  ExtendedError* eerror() { return &eerror_; }

  template <class Work>
  int Run(Work work) {
    const int err = ClientCall::Run(work);
    if (err != 0 && eerror_.ecode() != 0) {
      FillExtendedErrorAndTrailPath(env, eerror_.ecode(), errorValue_, {}, nullptr,
                                    eerror_.esecuritypolicyid());
    }
    return err;
  }
  // The work's code keeps its sign.
  template <class Work>
  int RunSigned(Work work) {
    return Run([&] {
      Fail(work());
      return 0;
    });
  }

  // Runs work(Inode&) on the table of a path or a fid. Unless told otherwise, the puts that wait
  // for it are sent afterwards, and waited for as before a scan: not for long if they are other
  // users'. The callers that have put them hear how they fared.
  template <class Table, class Work>
  int OnTable(const Table& which, Work work, bool flush = true) {
    return Run([&] {
      InodeRef table;
      if (int err = Open(which, &table)) return err;
      const int err = work(*table);
      Op op(client());
      if (flush) (void)op.Wait(ops::FlushBeforeScan(op, *table, "", ""));
      return err;
    });
  }

  // Null after a failure.
  template <class T>
  jbyteArray Reply(const T& message) {
    return ok() ? jni::MessageToJava(env, message) : nullptr;
  }

 private:
  int Open(const std::string& path, InodeRef* table) {
    return client().OpenTable(path, table, scope().trailpath);
  }
  int Open(const Fid& fid, InodeRef* table) { return client().OpenTableWithFid(fid, table); }

  const char* const name_;
  const ErrorValue errorValue_;
  ExtendedError eerror_;
};

// "host:port" of a container's master. Empty when none is known.
[[nodiscard]] int GetMasterOf(KivClient& client, uint32_t cid, std::string* server);

}  // namespace kivo::fs::java
