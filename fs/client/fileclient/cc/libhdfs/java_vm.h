// How the C interface reaches a Java VM. Hosts call all this too, hence the form.
//
// No exception is left pending: each is the function's result, which is null on success. References
// that come back are local ones, strings are the caller's to free.
#pragma once

#include <jni.h>
#include <pthread.h>

#include <cstdarg>
#include <optional>
#include <string>

#include "fs/common/export.h"

namespace kivo::fs {

// The errno of a missing VM, and of an exception that stands for no other.
inline constexpr int kErrInternal = 255;

// A class path with the jars in place of each "folder/*". Nothing when a folder cannot be read.
std::optional<std::string> ExpandClassPath(const std::string& classPath);

}  // namespace kivo::fs

extern "C" {

// ---- Threads (java_vm.cc)

// Finds or starts the VM and attaches the thread until it ends. Null after saying why.
KIVO_EXPORT JNIEnv* getJNIEnv();

struct ThreadLocalState {
  JNIEnv* env;
  char* lastExceptionStackTrace;
  char* lastExceptionRootCause;
};
KIVO_EXPORT ThreadLocalState* threadLocalStorageCreate();
KIVO_EXPORT int threadLocalStorageGet(ThreadLocalState** state);
KIVO_EXPORT int threadLocalStorageSet(ThreadLocalState* state);  // destroys it when it fails
KIVO_EXPORT void hdfsThreadDestructor(void* state);

// Of the last exception that was printed on this thread. The first takes both texts over.
KIVO_EXPORT void setTLSExceptionStrings(const char* rootCause, const char* stackTrace);
KIVO_EXPORT char* getLastTLSExceptionRootCause();
KIVO_EXPORT char* getLastTLSExceptionStackTrace();

KIVO_EXPORT int mutexLock(pthread_mutex_t* m);
KIVO_EXPORT int mutexUnlock(pthread_mutex_t* m);

// ---- Classes and calls (java_calls.cc)

enum CachedJavaClass : int {
  JC_CONFIGURATION,
  JC_PATH,
  JC_FILE_SYSTEM,
  JC_FS_STATUS,
  JC_FILE_UTIL,
  JC_BLOCK_LOCATION,
  JC_DFS_HEDGED_READ_METRICS,
  JC_DISTRIBUTED_FILE_SYSTEM,
  JC_FS_DATA_INPUT_STREAM,
  JC_FS_DATA_OUTPUT_STREAM,
  JC_FILE_STATUS,
  JC_FS_PERMISSION,
  JC_READ_STATISTICS,
  JC_HDFS_DATA_INPUT_STREAM,
  JC_FUTURE_DATA_IS_BUILDER,
  JC_DOMAIN_SOCKET,
  JC_URI,
  JC_BYTE_BUFFER,
  JC_ENUM_SET,
  JC_EXCEPTION_UTILS,
  JC_CFUTURE,
  NUM_CACHED_CLASSES
};
KIVO_EXPORT jthrowable initCachedClasses(JNIEnv* env);
KIVO_EXPORT jclass getJclass(CachedJavaClass cached);
KIVO_EXPORT const char* getClassName(CachedJavaClass cached);

enum MethType : int { STATIC, INSTANCE };
KIVO_EXPORT jthrowable methodIdFromClass(jclass cls, const char* className, const char* methName,
                                         const char* methSignature, MethType methType, JNIEnv* env,
                                         jmethodID* out);
// The method's arguments follow its signature.
KIVO_EXPORT jthrowable invokeMethod(JNIEnv* env, jvalue* retval, MethType methType, jobject instObj,
                                    CachedJavaClass cached, const char* methName,
                                    const char* methSignature, ...);
KIVO_EXPORT jthrowable findClassAndInvokeMethod(JNIEnv* env, jvalue* retval, MethType methType,
                                                jobject instObj, const char* className,
                                                const char* methName, const char* methSignature,
                                                ...);
KIVO_EXPORT jthrowable constructNewObjectOfClass(JNIEnv* env, jobject* out, const char* className,
                                                 const char* ctorSignature, ...);
KIVO_EXPORT jthrowable constructNewObjectOfCachedClass(JNIEnv* env, jobject* out,
                                                       CachedJavaClass cached,
                                                       const char* ctorSignature, ...);
KIVO_EXPORT jthrowable fetchEnumInstance(JNIEnv* env, const char* className, const char* valueName,
                                         jobject* out);
KIVO_EXPORT jthrowable hadoopConfSetStr(JNIEnv* env, jobject jConfiguration, const char* key,
                                        const char* value);
KIVO_EXPORT int javaObjectIsOfClass(JNIEnv* env, jobject obj, const char* name);  // -1: no class
KIVO_EXPORT jthrowable classNameOfObject(jobject jobj, JNIEnv* env, char** name);
KIVO_EXPORT jthrowable newJavaStr(JNIEnv* env, const char* str, jstring* out);
KIVO_EXPORT jthrowable newCStr(JNIEnv* env, jstring jstr, char** out);
KIVO_EXPORT void destroyLocalReference(JNIEnv* env, jobject jObject);

// ---- Exceptions (java_exceptions.cc)

KIVO_EXPORT jthrowable getPendingExceptionAndClear(JNIEnv* env);
KIVO_EXPORT jthrowable newRuntimeError(JNIEnv* env, const char* fmt, ...);

// These print on standard error, unless `noPrintFlags` has the bit of the exception's class, and
// return the errno value that it stands for.
KIVO_EXPORT int printExceptionAndFreeV(JNIEnv* env, jthrowable exc, int noPrintFlags,
                                       const char* fmt, va_list ap);
KIVO_EXPORT int printExceptionAndFree(JNIEnv* env, jthrowable exc, int noPrintFlags,
                                      const char* fmt, ...);
KIVO_EXPORT int printPendingExceptionAndFree(JNIEnv* env, int noPrintFlags, const char* fmt, ...);
// A part of the name of the class will do.
KIVO_EXPORT void getExceptionInfo(const char* excName, int noPrintFlags, int* excErrno,
                                  int* shouldPrint);

}  // extern "C"
