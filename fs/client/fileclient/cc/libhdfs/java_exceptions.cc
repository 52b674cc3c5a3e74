// From Java's exceptions to errno values and lines on standard error.
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/client/fileclient/cc/libhdfs/java_vm.h"
#include "fs/common/trace/standard_error.h"

using kivo::fs::PrintError;

namespace {

struct ExceptionInfo {
  const char* name;
  int noPrintFlag;
  int excErrno;
};

constexpr ExceptionInfo gExceptionInfo[] = {
    {"java.io.FileNotFoundException", 1, ENOENT},
    {"org.apache.hadoop.security.AccessControlException", 2, EACCES},
    {"org.apache.hadoop.fs.UnresolvedLinkException", 4, ENOLINK},
    {"org.apache.hadoop.fs.ParentNotDirectoryException", 8, ENOTDIR},
    {"java.lang.IllegalArgumentException", 16, EINVAL},
    {"java.lang.OutOfMemoryError", 0, ENOMEM},
    {"org.apache.hadoop.hdfs.server.namenode.SafeModeException", 0, EROFS},
    {"org.apache.hadoop.fs.FileAlreadyExistsException", 0, EEXIST},
    {"org.apache.hadoop.hdfs.protocol.QuotaExceededException", 0, EDQUOT},
    {"java.lang.UnsupportedOperationException", 0, EOPNOTSUPP},
    {"org.apache.hadoop.hdfs.server.namenode.LeaseExpiredException", 0, ESTALE},
};

ExceptionInfo InfoOf(const char* name, bool partWillDo) {
  for (const ExceptionInfo& info : gExceptionInfo) {
    if (partWillDo ? strstr(info.name, name) != nullptr : strcmp(info.name, name) == 0) return info;
  }
  return {name, 0, kivo::fs::kErrInternal};
}

// Null when it cannot be had, as before the classes are known.
char* getExceptionUtilString(JNIEnv* env, jthrowable exc, const char* methodName) {
  if (!getJclass(JC_EXCEPTION_UTILS)) return nullptr;
  jvalue result{.l = nullptr};
  char* text = nullptr;
  jthrowable thrown = invokeMethod(env, &result, STATIC, nullptr, JC_EXCEPTION_UTILS, methodName,
                                   "(Ljava/lang/Throwable;)Ljava/lang/String;", exc);
  if (!thrown) thrown = newCStr(env, static_cast<jstring>(result.l), &text);
  destroyLocalReference(env, result.l);
  destroyLocalReference(env, thrown);
  return text;
}

void PrintOr(const char* text, const char* what, const char* className) {
  if (text) {
    PrintError("%s", text);
  } else {
    PrintError("(unable to get %s for %s)\n", what, className);
  }
}

}  // namespace

jthrowable getPendingExceptionAndClear(JNIEnv* env) {
  const jthrowable thrown = env->ExceptionOccurred();
  if (thrown) env->ExceptionClear();
  return thrown;
}

jthrowable newRuntimeError(JNIEnv* env, const char* fmt, ...) {
  char text[512];
  va_list args;
  va_start(args, fmt);
  vsnprintf(text, sizeof text, fmt, args);
  va_end(args);
  jstring message;
  jobject made = nullptr;
  jthrowable thrown = newJavaStr(env, text, &message);
  if (!thrown)
    thrown = constructNewObjectOfClass(env, &made, "java/lang/RuntimeException",
                                       "(Ljava/lang/String;)V", message);
  destroyLocalReference(env, message);
  return thrown ? thrown : static_cast<jthrowable>(made);
}

int printExceptionAndFreeV(JNIEnv* env, jthrowable exc, int noPrintFlags, const char* fmt,
                           va_list ap) {
  char* found = nullptr;
  if (const jthrowable thrown = classNameOfObject(exc, env, &found)) {
    PrintError("PrintExceptionAndFree: error determining class name of exception.\n");
    destroyLocalReference(env, thrown);
  }
  const char* const name = found ? found : "(unknown)";
  const ExceptionInfo info = InfoOf(name, /*partWillDo=*/false);
  const char* rootCause = getExceptionUtilString(env, exc, "getRootCauseMessage");
  const char* stackTrace = getExceptionUtilString(env, exc, "getStackTrace");
  if (!(info.noPrintFlag & noPrintFlags)) {
    kivo::fs::VPrintError(fmt, ap);
    PrintError(" error:\n");
    PrintOr(rootCause, "root cause", name);
    PrintOr(stackTrace, "stack trace", name);
  }
  setTLSExceptionStrings(rootCause, stackTrace);
  destroyLocalReference(env, exc);
  free(found);
  return info.excErrno;
}

int printExceptionAndFree(JNIEnv* env, jthrowable exc, int noPrintFlags, const char* fmt, ...) {
  va_list args;
  va_start(args, fmt);
  const int err = printExceptionAndFreeV(env, exc, noPrintFlags, fmt, args);
  va_end(args);
  return err;
}

int printPendingExceptionAndFree(JNIEnv* env, int noPrintFlags, const char* fmt, ...) {
  int err = 0;
  va_list args;
  va_start(args, fmt);
  if (const jthrowable pending = getPendingExceptionAndClear(env)) {
    err = printExceptionAndFreeV(env, pending, noPrintFlags, fmt, args);
  } else {
    kivo::fs::VPrintError(fmt, args);
    PrintError(" error: (no exception)");
  }
  va_end(args);
  return err;
}

void getExceptionInfo(const char* excName, int noPrintFlags, int* excErrno, int* shouldPrint) {
  const ExceptionInfo info = InfoOf(excName, /*partWillDo=*/true);
  *excErrno = info.excErrno;
  *shouldPrint = !(info.noPrintFlag & noPrintFlags);
}
