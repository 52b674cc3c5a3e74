// The frame of a native that works with an open table:
//
//   TableCall call(jniEnv, kRules, filePtr);
//   call.Require(incrObj, -EINVAL, "Empty increment object received for table %s");
//   return call.As(userInfo).Run([&] { return ...; });
//
// The first failure counts, and after it no work is done. Codes keep the sign that they come with.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/java/table_classes.h"
#include "fs/client/fileclient/cc/table/table_call.h"

namespace kivo::fs::java {

using jni::ByteBuffer;
using jni::ElementOf;
using jni::FromJava;
using jni::LengthOf;
using jni::LocalFrame;

// In what the natives differ before their work.
struct TableRules {
  const char* name;
  int invalidTable = -EINVAL;  // for a handle that is not that of an open table
  TraceLevel invalidLevel = TraceLevel::Err;
  int flushFailed = -EIO;       // for puts that were lost unheard; 0: they are left to another call
  const char* timed = nullptr;  // what the line about a slow call names it, and where
  const char* beforeFid = " with fid ";
  const char* beforeTablet = " tablet ";
};

class TableCall {
 public:
  TableCall(JNIEnv* jniEnv, const TableRules& rules, jlong filePtr)
      : TableCall(jniEnv, rules, FindFile(filePtr)) {}
  TableCall(JNIEnv* jniEnv, const TableRules& rules, HeldFile file);

  Env env;

  bool ok() const { return err_ == 0 && !env.failed(); }
  bool isJson() const { return ok() && table().json(); }
  // Only while it is ok, and in its work.
  Inode& table() const { return *file_.inode; }
  const HeldFile& file() const { return file_; }
  std::string fidText() const { return table().primaryFid_.Text(); }

  // Fails with that code and a log line, which may have one %s for the table's path.
  void Require(bool condition, int otherwise, const char* line);
  // Fails if puts were lost that nobody has heard of. Only this call tells of them then.
  TableCall& CheckFlushes();
  // That, and then the thread acts for the user.
  TableCall& As(UserInfo userInfo);
  // The line about a slow call is to name the tablet of this key.
  void NameTabletOf(StringRef key) {
    if (rules_.timed) firstKey_ = key;
  }

  template <class Work>
  int Run(Work work) {
    if (!ok()) return err_ != 0 ? err_ : -1;
    const SlowTimer timer;
    const int err = work();
    return Finish(err, rules_.timed ? timer.Slow() : 0);
  }

 private:
  int Finish(int err, long slowMillis);

  const TableRules& rules_;
  const HeldFile file_;
  int err_ = 0;
  std::optional<std::string> firstKey_;
};

// A scanner, loader or tracker that Java holds. It keeps its table, so either may be closed first.
template <class Thing>
struct OnTable {
  using Ref = std::shared_ptr<OnTable>;

  explicit OnTable(HeldFile table) : file(std::move(table)) {}

  static jlong Hold(Ref made) { return Holds<Ref>::Get().Add(std::move(made)); }
  // These give null for a handle that is not held, or not on that table.
  static Ref Find(jlong handle) { return Holds<Ref>::Get().Find(handle); }
  static Ref Find(jlong handle, jlong filePtr) {
    const Ref found = Find(handle);
    return found && HandleOfTable(*found->file.inode) == filePtr ? found : nullptr;
  }
  static Ref Take(jlong handle) { return Holds<Ref>::Get().Take(handle); }

  const HeldFile file;
  Thing thing;  // ends first
};

}  // namespace kivo::fs::java
