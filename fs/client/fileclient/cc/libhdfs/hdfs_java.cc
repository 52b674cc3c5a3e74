// The calls of the C interface that a Java VM serves: settings, and reads of Java's streams.
#include <cstdlib>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/libhdfs/java_vm.h"
#include "fs/common/trace/standard_error.h"
#include "fs/jni/refs.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

// What a caller wants of its zero-copy reads. It can serve many reads, but each may write to it,
// since the first one fills in cachedEnumSet, and there is no lock. The set depends on
// skipChecksums, so whoever changes that has to drop the set.
struct hadoopRzOptions {
  bool skipChecksums = false;
  jni::Global<jobject> byteBufferPool;
  jni::Global<jobject> cachedEnumSet;  // of the options of a read, made for the first one
};

// The result of one zero-copy read. `ptr` leads either into the memory of the Java buffer, which
// the global reference keeps alive, or into `copy`. Both end with hadoopRzBufferFree, and so does
// the use of `ptr`.
struct hadoopRzBuffer {
  jni::Global<jobject> byteBuffer;  // none at the end of the file
  const void* ptr = nullptr;
  int32_t length = 0;
  std::vector<jbyte> copy;  // of a buffer in Java's heap
};

namespace {

constexpr char kReadOption[] = "org/apache/hadoop/fs/ReadOption";

// Does work(env) in the VM, and returns its errno value. Its local references end with it, for the
// thread may never return to Java.
template <class Work>
int InVm(Work work) {
  JNIEnv* const jniEnv = getJNIEnv();
  if (!jniEnv) return kErrInternal;
  jni::Env env(jniEnv);
  // The frame is popped when this function returns, after work() is done. An object that has to
  // outlive the call must therefore be turned into a global reference by Keep while work() still
  // runs.
  const jni::LocalFrame frame(env);
  return env.failed() ? printPendingExceptionAndFree(jniEnv, 0, "PushLocalFrame") : work(jniEnv);
}

// 0 without an exception.
template <class... Arguments>
int Printed(JNIEnv* env, jthrowable thrown, const char* format, Arguments... arguments) {
  return thrown ? printExceptionAndFree(env, thrown, 0, format, arguments...) : 0;
}

jthrowable Keep(JNIEnv* jniEnv, jobject object, jni::Global<jobject>* kept) {
  jni::Env env(jniEnv);
  *kept = jni::Global<jobject>(env, object);
  // Making a global reference can fail with an exception in the VM, so success is known only after
  // asking for one. The exception is cleared, as further JNI calls must not be made while it is
  // pending.
  return getPendingExceptionAndClear(jniEnv);
}

// Why a file is no stream of Java's to read from: `ifNative` for one of our own.
int CheckStream(hdfsFile file, int ifNative) {
  // The order gives each case its own error: EBADF for no open file, EINVAL for one not open for
  // reading, and the caller's choice for a native one. readDirect chooses EINVAL, hadoopReadZero
  // chooses EPROTONOSUPPORT, which tells its caller to fall back to an ordinary read.
  if (!file || file->type() == UNINITIALIZED) return EBADF;
  if (file->type() == INPUT_STREAM) return file->stream ? 0 : ifNative;
  PrintError("Cannot read from a non-InputStream object!\n");
  return EINVAL;
}

jobject StreamOf(hdfsFile file) { return static_cast<jobject>(file->stream); }

jthrowable MakeEnumSet(JNIEnv* env, hadoopRzOptions* opts) {
  if (opts->cachedEnumSet) return nullptr;
  // Holds a constant of the enum when checksums are skipped, and otherwise its class: EnumSet.of
  // takes a member, while an empty set from EnumSet.noneOf can learn its type only from the class.
  // That is why the method and its signature are chosen together below.
  jobject argument = nullptr;
  if (opts->skipChecksums) {
    if (jthrowable thrown = fetchEnumInstance(env, kReadOption, "SKIP_CHECKSUMS", &argument))
      return thrown;
  } else if (!(argument = env->FindClass(kReadOption))) {
    // A failed FindClass leaves an exception pending, which has to go before the new error can be
    // built through JNI.
    env->ExceptionClear();
    return newRuntimeError(env, "failed to find class for %s", kReadOption);
  }
  const auto [method, signature] =
      opts->skipChecksums ? std::pair("of", "(Ljava/lang/Enum;)Ljava/util/EnumSet;")
                          : std::pair("noneOf", "(Ljava/lang/Class;)Ljava/util/EnumSet;");
  jvalue set;
  const jthrowable thrown =
      invokeMethod(env, &set, STATIC, nullptr, JC_ENUM_SET, method, signature, argument);
  return thrown ? thrown : Keep(env, set.l, &opts->cachedEnumSet);
}

int hadoopReadZeroExtractBuffer(JNIEnv* env, const hadoopRzOptions& opts, hadoopRzBuffer* buffer) {
  const auto ask = [&](const char* method, const char* signature, jvalue* answer) {
    const jthrowable thrown =
        invokeMethod(env, answer, INSTANCE, buffer->byteBuffer, JC_BYTE_BUFFER, method, signature);
    return Printed(env, thrown, "hadoopReadZeroExtractBuffer: ByteBuffer#%s failed: ", method);
  };
  jvalue remaining, position, array, offset;
  if (int err = ask("remaining", "()I", &remaining)) return err;
  if (int err = ask("position", "()I", &position)) return err;
  // The length counts from the buffer's position, not from its start, so both ways of reaching the
  // bytes below have to add the position.
  buffer->length = remaining.i;
  // For a direct buffer nothing is copied. JNI gives the address of its element 0, so with
  // position 16 and 100 bytes remaining, `ptr` is that address plus 16 and the length is 100.
  if (const void* direct = env->GetDirectBufferAddress(buffer->byteBuffer)) {
    buffer->ptr = static_cast<const char*>(direct) + position.i;
    return 0;
  }
  // Only a pool given by the caller accounts for a buffer in Java's heap. Without one the read was
  // meant to be free of copies, so a missing address is an error.
  if (!opts.byteBufferPool) {
    PrintError(
        "hadoopReadZeroExtractBuffer: we read through the zero-copy path, but failed to get "
        "the address of the buffer via GetDirectBufferAddress.  Please make sure your JVM "
        "supports GetDirectBufferAddress.\n");
    return EOPNOTSUPP;
  }
  if (int err = ask("array", "()[B", &array)) return err;
  if (int err = ask("arrayOffset", "()I", &offset)) return err;  // not 0 for a slice
  if (!array.l) {
    PrintError("hadoopReadZeroExtractBuffer: ByteBuffer#array returned NULL.");
    return EIO;
  }
  // Sized before `ptr` is taken, since growing the vector later would move its bytes. The index
  // into the array adds both offsets: a slice that starts at 8 and stands at position 4 is copied
  // from element 12.
  buffer->copy.resize(buffer->length);
  buffer->ptr = buffer->copy.data();
  env->GetByteArrayRegion(static_cast<jbyteArray>(array.l), offset.i + position.i, buffer->length,
                          buffer->copy.data());
  // GetByteArrayRegion returns nothing, so a range outside the array shows only as a pending
  // exception.
  return Printed(env, getPendingExceptionAndClear(env),
                 "hadoopReadZeroExtractBuffer: GetByteArrayRegion failed: ");
}

int ReadZero(JNIEnv* env, hdfsFile file, hadoopRzOptions* opts, int32_t maxLength,
             hadoopRzBuffer* buffer) {
  if (int err = Printed(env, MakeEnumSet(env, opts),
                        "hadoopReadZero: hadoopRzOptionsGetEnumSet failed: ")) {
    return err;
  }
  jvalue read;
  if (const jthrowable thrown = invokeMethod(
          env, &read, INSTANCE, StreamOf(file), JC_FS_DATA_INPUT_STREAM, "read",
          "(Lorg/apache/hadoop/io/ByteBufferPool;ILjava/util/EnumSet;)Ljava/nio/ByteBuffer;",
          opts->byteBufferPool.get(), maxLength, opts->cachedEnumSet.get())) {
    // So a stream says that it would have to copy.
    if (javaObjectIsOfClass(env, thrown, "java/lang/UnsupportedOperationException") == 1) {
      // An expected answer, so it is not printed. The code is the one hadoopReadZero gives for a
      // native file, and callers need only one test for their fallback.
      return EPROTONOSUPPORT;
    }
    return Printed(env, thrown, "hadoopZeroCopyRead: ZeroCopyCursor#read failed");
  }
  // Null from Java means the end of the file. The buffer stays as it was made, with no byteBuffer,
  // a null `ptr` and length 0, and the read counts as a success.
  if (!read.l) return 0;
  // The reference is stored before the bytes are extracted, so if that fails hadoopRzBufferFree
  // can still return the Java buffer to its stream.
  const int err = Printed(env, Keep(env, read.l, &buffer->byteBuffer),
                          "hadoopReadZero: failed to create global ref to ByteBuffer");
  return err != 0 ? err : hadoopReadZeroExtractBuffer(env, *opts, buffer);
}

// Runs get(env, configuration, key) with a new configuration. `type` is for messages.
template <class Get>
int ConfGet(const char* type, const char* key, const void* val, Get get) {
  const auto work = [&](JNIEnv* env) {
    jobject configuration;
    jthrowable thrown =
        constructNewObjectOfCachedClass(env, &configuration, JC_CONFIGURATION, "()V");
    if (thrown) return Printed(env, thrown, "hdfsConfGet%s(%s): new Configuration", type, key);
    jstring jkey;
    // Each step runs only if the one before it threw nothing, and a single Printed then handles
    // whichever exception there is.
    if (!(thrown = newJavaStr(env, key, &jkey))) thrown = get(env, configuration, jkey);
    return Printed(env, thrown, "hdfsConfGet%s(%s): hadoopConfGet%s", type, key, type);
  };
  // Null arguments are refused without touching the VM. The error is returned as a positive errno
  // value as well as being reported, unlike the -1 of most calls here.
  const int err = key && val ? InVm(work) : EINVAL;
  Report(err);
  return err;
}

}  // namespace

extern "C" {

// Asks for equality, so a file of type READ_WRITE_STREAM gets 0 from this and from the next
// function.
KIVO_EXPORT int hdfsFileIsOpenForRead(hdfsFile file) {
  return file && file->type() == INPUT_STREAM;
}

KIVO_EXPORT int hdfsFileIsOpenForWrite(hdfsFile file) {
  return file && file->type() == OUTPUT_STREAM;
}

KIVO_EXPORT int hdfsFileUsesDirectRead(hdfsFile file) {
  return file && (file->flags & hdfsFile_internal::kDirectRead);
}

KIVO_EXPORT void hdfsFileDisableDirectRead(hdfsFile file) {
  if (file) file->flags &= ~hdfsFile_internal::kDirectRead;
}

KIVO_EXPORT tSize readDirect(hdfsFS, hdfsFile file, void* buffer, tSize length) {
  if (Report(CheckStream(file, EINVAL))) return -1;
  if (!buffer || length < 0) return Report(EINVAL);
  jvalue count{.i = 0};
  const int err = InVm([&](JNIEnv* env) {
    // Wraps the caller's memory, so Java writes straight into it. The wrapper is a local reference
    // and ends with the frame of InVm, before the memory goes back to the caller.
    const jobject into = env->NewDirectByteBuffer(buffer, length);
    if (!into) {
      const int told = printPendingExceptionAndFree(env, 0, "readDirect: NewDirectByteBuffer");
      // A null without an exception would otherwise pass as error 0, and the read would seem to
      // have succeeded with no bytes.
      return told != 0 ? told : kErrInternal;
    }
    return Printed(env,
                   invokeMethod(env, &count, INSTANCE, StreamOf(file), JC_FS_DATA_INPUT_STREAM,
                                "read", "(Ljava/nio/ByteBuffer;)I", into),
                   "readDirect: FSDataInputStream#read");
  });
  // Java reports the end of the file as -1, which in C would mean a failure, so it becomes 0.
  return err != 0 ? Report(err) : std::max(count.i, 0);
}

KIVO_EXPORT hadoopRzOptions* hadoopRzOptionsAlloc() { return new hadoopRzOptions; }

KIVO_EXPORT int hadoopRzOptionsSetSkipChecksum(hadoopRzOptions* opts, int skip) {
  if (!opts) return Report(EINVAL);
  // The cached set was made for the former choice. The next read makes a new one.
  opts->cachedEnumSet = {};
  opts->skipChecksums = skip != 0;
  return 0;
}

KIVO_EXPORT int hadoopRzOptionsSetByteBufferPool(hadoopRzOptions* opts, const char* className) {
  if (!opts) return Report(EINVAL);
  if (!className) {
    // No class name takes the pool away again, and then only direct buffers are accepted.
    opts->byteBufferPool = {};
    return 0;
  }
  return Report(InVm([&](JNIEnv* env) {
    jobject pool;
    jthrowable thrown = constructNewObjectOfClass(env, &pool, className, "()V");
    // JNI would hand the stream an object of any class.
    if (!thrown && javaObjectIsOfClass(env, pool, "org/apache/hadoop/io/ByteBufferPool") != 1) {
      thrown = newRuntimeError(env, "%s is no ByteBufferPool", className);
    }
    // Reached only by an object of the right kind, so after a failure to make or check the new
    // pool the former one stays in use. Whatever goes wrong inside becomes EINVAL, while a VM that
    // cannot be entered keeps its own code.
    if (!thrown) thrown = Keep(env, pool, &opts->byteBufferPool);
    return Printed(env, thrown, "hadoopRzOptionsSetByteBufferPool(className=%s): ", className)
               ? EINVAL
               : 0;
  }));
}

KIVO_EXPORT void hadoopRzOptionsFree(hadoopRzOptions* opts) { delete opts; }

KIVO_EXPORT hadoopRzBuffer* hadoopReadZero(hdfsFile file, hadoopRzOptions* opts,
                                           int32_t maxLength) {
  if (Report(opts ? CheckStream(file, EPROTONOSUPPORT) : EINVAL)) return nullptr;
  auto* buffer = new hadoopRzBuffer;
  const int err = InVm([&](JNIEnv* env) { return ReadZero(env, file, opts, maxLength, buffer); });
  // The buffer may already hold a Java reference, so it is given back in full rather than just
  // deleted, and null is returned.
  if (err != 0) hadoopRzBufferFree(file, std::exchange(buffer, nullptr));
  // Set last, because giving the buffer back calls into the VM and may change errno. At the end of
  // the file the caller sees a buffer of length 0 with errno 0, and after a failure a null with
  // the reason.
  errno = err;
  return buffer;
}

KIVO_EXPORT int32_t hadoopRzBufferLength(const hadoopRzBuffer* buffer) {
  return buffer ? buffer->length : 0;
}

KIVO_EXPORT const void* hadoopRzBufferGet(const hadoopRzBuffer* buffer) {
  return buffer ? buffer->ptr : nullptr;
}

KIVO_EXPORT void hadoopRzBufferFree(hdfsFile file, hadoopRzBuffer* buffer) {
  // A buffer from the end of the file has no reference and needs no call into the VM. The others
  // go back to the stream they came from, so they have to be freed before the file is closed. The
  // C++ object is deleted in either case, and null is accepted.
  if (buffer && buffer->byteBuffer && file && file->stream) {
    // There is nobody to tell of a failure but standard error.
    (void)InVm([&](JNIEnv* env) {
      return Printed(
          env,
          invokeMethod(env, nullptr, INSTANCE, StreamOf(file), JC_FS_DATA_INPUT_STREAM,
                       "releaseBuffer", "(Ljava/nio/ByteBuffer;)V", buffer->byteBuffer.get()),
          "hadoopRzBufferFree: releaseBuffer failed: ");
    });
  }
  delete buffer;
}

// The text stored in *val belongs to the caller, who gives it back with hdfsConfStrFree.
KIVO_EXPORT int hdfsConfGetStr(const char* key, char** val) {
  return ConfGet("Str", key, val, [&](JNIEnv* env, jobject configuration, jstring jkey) {
    jvalue value;
    const jthrowable thrown = invokeMethod(env, &value, INSTANCE, configuration, JC_CONFIGURATION,
                                           "get", "(Ljava/lang/String;)Ljava/lang/String;", jkey);
    return thrown ? thrown : newCStr(env, static_cast<jstring>(value.l), val);
  });
}

KIVO_EXPORT int hdfsConfGetInt(const char* key, int32_t* val) {
  return ConfGet("Int", key, val, [&](JNIEnv* env, jobject configuration, jstring jkey) {
    jvalue value;
    // *val is read as well as written: it goes in as the default that getInt returns for a key
    // that is not set, so the caller has to initialise it. After an exception it keeps its value.
    const jthrowable thrown = invokeMethod(env, &value, INSTANCE, configuration, JC_CONFIGURATION,
                                           "getInt", "(Ljava/lang/String;I)I", jkey, *val);
    if (!thrown) *val = value.i;
    return thrown;
  });
}

KIVO_EXPORT void hdfsConfStrFree(char* val) { free(val); }

// Calls a static method, so the change holds for the whole VM and not for one file system.
KIVO_EXPORT int hdfsDisableDomainSocketSecurity() {
  return Report(InVm([](JNIEnv* env) {
    return Printed(env,
                   invokeMethod(env, nullptr, STATIC, nullptr, JC_DOMAIN_SOCKET,
                                "disableBindPathValidation", "()V"),
                   "DomainSocket#disableBindPathValidation");
  }));
}

}  // extern "C"
