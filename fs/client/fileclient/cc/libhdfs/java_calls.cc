// Calls of Java methods by their names, with arguments as C passes them.
#include <atomic>
#include <cstring>

#include "fs/client/fileclient/cc/libhdfs/java_vm.h"
#include "fs/common/trace/standard_error.h"
#include "fs/jni/refs.h"
#include "fs/jni/strings.h"

using namespace kivo::fs::jni;
using kivo::fs::PrintError;

namespace {

struct javaClassAndName {
  const char* className;
  std::atomic<jclass> javaClass = nullptr;  // a global reference, for good
};

javaClassAndName cachedJavaClasses[NUM_CACHED_CLASSES] = {
    {"org/apache/hadoop/conf/Configuration"},
    {"org/apache/hadoop/fs/Path"},
    {"org/apache/hadoop/fs/FileSystem"},
    {"org/apache/hadoop/fs/FsStatus"},
    {"org/apache/hadoop/fs/FileUtil"},
    {"org/apache/hadoop/fs/BlockLocation"},
    {"org/apache/hadoop/hdfs/DFSHedgedReadMetrics"},
    {"org/apache/hadoop/hdfs/DistributedFileSystem"},
    {"org/apache/hadoop/fs/FSDataInputStream"},
    {"org/apache/hadoop/fs/FSDataOutputStream"},
    {"org/apache/hadoop/fs/FileStatus"},
    {"org/apache/hadoop/fs/permission/FsPermission"},
    {"org/apache/hadoop/hdfs/ReadStatistics"},
    {"org/apache/hadoop/hdfs/client/HdfsDataInputStream"},
    {"org/apache/hadoop/fs/FutureDataInputStreamBuilder"},
    {"org/apache/hadoop/net/unix/DomainSocket"},
    {"java/net/URI"},
    {"java/nio/ByteBuffer"},
    {"java/util/EnumSet"},
    {"org/apache/commons/lang3/exception/ExceptionUtils"},
    {"java/util/concurrent/CompletableFuture"},
};

bool IsCached(CachedJavaClass cached) { return cached >= 0 && cached < NUM_CACHED_CLASSES; }

// Runs use(class), unless there is no such class.
template <class Use>
jthrowable WithClass(JNIEnv* jniEnv, const char* className, Use use) {
  Env env(jniEnv);
  const Local<jclass> found(env, env.Try(&JNIEnv::FindClass, className));
  return found ? use(found.get()) : getPendingExceptionAndClear(jniEnv);
}

jthrowable invokeMethodOnJclass(JNIEnv* env, jvalue* retval, MethType methType, jobject instObj,
                                jclass cls, const char* className, const char* methName,
                                const char* methSignature, va_list args) {
  jmethodID id;
  if (jthrowable thrown =
          methodIdFromClass(cls, className, methName, methSignature, methType, env, &id)) {
    return thrown;
  }
  if (methType == INSTANCE && !instObj) return newRuntimeError(env, "%s has no object", methName);
  const auto call = [&](auto ofClass, auto ofObject) {
    return methType == STATIC ? (env->*ofClass)(cls, id, args)
                              : (env->*ofObject)(instObj, id, args);
  };
  jvalue unused;
  jvalue& result = retval ? *retval : unused;
  switch (strchr(methSignature, ')')[1]) {
    case 'L':
    case '[':
      result.l = call(&JNIEnv::CallStaticObjectMethodV, &JNIEnv::CallObjectMethodV);
      break;
    case 'Z':
      result.z = call(&JNIEnv::CallStaticBooleanMethodV, &JNIEnv::CallBooleanMethodV);
      break;
    case 'S':
      result.s = call(&JNIEnv::CallStaticShortMethodV, &JNIEnv::CallShortMethodV);
      break;
    case 'I':
      result.i = call(&JNIEnv::CallStaticIntMethodV, &JNIEnv::CallIntMethodV);
      break;
    case 'J':
      result.j = call(&JNIEnv::CallStaticLongMethodV, &JNIEnv::CallLongMethodV);
      break;
    case 'V':
      call(&JNIEnv::CallStaticVoidMethodV, &JNIEnv::CallVoidMethodV);
      break;
    default:
      return newRuntimeError(env, "%s has a result that is not supported", methName);
  }
  return getPendingExceptionAndClear(env);
}

jthrowable constructNewObjectOfJclass(JNIEnv* env, jobject* out, jclass cls, const char* className,
                                      const char* ctorSignature, va_list args) {
  jmethodID id;
  if (jthrowable thrown =
          methodIdFromClass(cls, className, "<init>", ctorSignature, INSTANCE, env, &id)) {
    return thrown;
  }
  *out = env->NewObjectV(cls, id, args);
  return getPendingExceptionAndClear(env);
}

}  // namespace

// Without a lock: a class's static initialiser may call us.
jthrowable initCachedClasses(JNIEnv* env) {
  for (javaClassAndName& cached : cachedJavaClasses) {
    if (cached.javaClass) continue;
    const auto keep = [&](jclass found) {
      jclass none = nullptr;
      const auto global = static_cast<jclass>(env->NewGlobalRef(found));
      if (!global) return newRuntimeError(env, "initCachedClasses: out of memory");
      if (!cached.javaClass.compare_exchange_strong(none, global)) env->DeleteGlobalRef(global);
      return jthrowable();
    };
    if (jthrowable thrown = WithClass(env, cached.className, keep)) return thrown;
  }
  return nullptr;
}

jclass getJclass(CachedJavaClass cached) {
  return IsCached(cached) ? cachedJavaClasses[cached].javaClass.load() : nullptr;
}
const char* getClassName(CachedJavaClass cached) {
  return IsCached(cached) ? cachedJavaClasses[cached].className : nullptr;
}

jthrowable methodIdFromClass(jclass cls, const char* className, const char* methName,
                             const char* methSignature, MethType methType, JNIEnv* env,
                             jmethodID* out) {
  if (methType != STATIC && methType != INSTANCE) {
    return newRuntimeError(env, "validateMethodType(methType=%d): illegal method type.\n",
                           methType);
  }
  if (!cls) return newRuntimeError(env, "%s has no class", methName);
  *out = methType == STATIC ? env->GetStaticMethodID(cls, methName, methSignature)
                            : env->GetMethodID(cls, methName, methSignature);
  if (*out) return nullptr;
  PrintError("could not find method %s from class %s with signature %s\n", methName, className,
             methSignature);
  return getPendingExceptionAndClear(env);
}

jthrowable invokeMethod(JNIEnv* env, jvalue* retval, MethType methType, jobject instObj,
                        CachedJavaClass cached, const char* methName, const char* methSignature,
                        ...) {
  va_list args;
  va_start(args, methSignature);
  const jthrowable thrown =
      invokeMethodOnJclass(env, retval, methType, instObj, getJclass(cached), getClassName(cached),
                           methName, methSignature, args);
  va_end(args);
  return thrown;
}

jthrowable findClassAndInvokeMethod(JNIEnv* env, jvalue* retval, MethType methType, jobject instObj,
                                    const char* className, const char* methName,
                                    const char* methSignature, ...) {
  va_list args;
  va_start(args, methSignature);
  const jthrowable thrown = WithClass(env, className, [&](jclass cls) {
    return invokeMethodOnJclass(env, retval, methType, instObj, cls, className, methName,
                                methSignature, args);
  });
  va_end(args);
  return thrown;
}

jthrowable constructNewObjectOfClass(JNIEnv* env, jobject* out, const char* className,
                                     const char* ctorSignature, ...) {
  va_list args;
  va_start(args, ctorSignature);
  const jthrowable thrown = WithClass(env, className, [&](jclass cls) {
    return constructNewObjectOfJclass(env, out, cls, className, ctorSignature, args);
  });
  va_end(args);
  return thrown;
}

jthrowable constructNewObjectOfCachedClass(JNIEnv* env, jobject* out, CachedJavaClass cached,
                                           const char* ctorSignature, ...) {
  va_list args;
  va_start(args, ctorSignature);
  const jthrowable thrown = constructNewObjectOfJclass(env, out, getJclass(cached),
                                                       getClassName(cached), ctorSignature, args);
  va_end(args);
  return thrown;
}

jthrowable fetchEnumInstance(JNIEnv* env, const char* className, const char* valueName,
                             jobject* out) {
  return WithClass(env, className, [&](jclass cls) {
    const std::string descriptor = std::string("L") + className + ';';
    if (descriptor.size() >= 256) {
      return newRuntimeError(env, "fetchEnum(%s, %s): class name too long.", className, valueName);
    }
    const jfieldID id = env->GetStaticFieldID(cls, valueName, descriptor.c_str());
    if (id) *out = env->GetStaticObjectField(cls, id);
    return getPendingExceptionAndClear(env);
  });
}

jthrowable hadoopConfSetStr(JNIEnv* jniEnv, jobject jConfiguration, const char* key,
                            const char* value) {
  Env env(jniEnv);
  const Local<jstring> jkey(env, ToJava(env, key)), jvalue(env, ToJava(env, value));
  if (env.failed()) return getPendingExceptionAndClear(jniEnv);
  return invokeMethod(jniEnv, nullptr, INSTANCE, jConfiguration, JC_CONFIGURATION, "set",
                      "(Ljava/lang/String;Ljava/lang/String;)V", jkey.get(), jvalue.get());
}

int javaObjectIsOfClass(JNIEnv* env, jobject obj, const char* name) {
  int is = -1;
  const jthrowable thrown = WithClass(env, name, [&](jclass cls) {
    is = env->IsInstanceOf(obj, cls);
    return jthrowable();
  });
  if (thrown) printExceptionAndFree(env, thrown, 0, "javaObjectIsOfClass(%s)", name);
  return is;
}

jthrowable classNameOfObject(jobject jobj, JNIEnv* jniEnv, char** name) {
  Env env(jniEnv);
  const Local<jclass> cls(env, jobj ? jniEnv->GetObjectClass(jobj) : nullptr);
  jvalue result;
  if (jthrowable thrown = findClassAndInvokeMethod(
          jniEnv, &result, INSTANCE, cls, "java/lang/Class", "getName", "()Ljava/lang/String;")) {
    return thrown;
  }
  return newCStr(jniEnv, Local(env, static_cast<jstring>(result.l)), name);
}

jthrowable newJavaStr(JNIEnv* jniEnv, const char* str, jstring* out) {
  Env env(jniEnv);
  *out = ToJava(env, str);
  return getPendingExceptionAndClear(jniEnv);
}

jthrowable newCStr(JNIEnv* jniEnv, jstring jstr, char** out) {
  Env env(jniEnv);
  const Chars text(env, jstr);
  *out = text.isNull() ? nullptr : strdup(text.c_str());
  return jstr && !*out ? newRuntimeError(jniEnv, "newCStr: out of memory") : nullptr;
}

void destroyLocalReference(JNIEnv* env, jobject jObject) {
  if (jObject) env->DeleteLocalRef(jObject);
}
