#include "fs/client/fileclient/cc/libhdfs/java_vm.h"

#include <dlfcn.h>

#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <vector>

#include "fs/common/trace/standard_error.h"
#include "fs/common/words.h"
#include "fs/jni/vm.h"

namespace kivo::fs {
namespace {

// Held while the VM is found or started. Recursive: Java may call back meanwhile.
std::recursive_mutex jvmMutex;

// Holds each thread's state.
struct StateKey {
  StateKey() : err(pthread_key_create(&key, hdfsThreadDestructor)) {}
  pthread_key_t key;
  int err;
};
const StateKey& gTlsKey() {
  static const StateKey key;
  return key;
}

ThreadLocalState* StateOfThread() {
  ThreadLocalState* state = nullptr;
  return threadLocalStorageGet(&state) == 0 ? state : nullptr;
}

// A function of the VM's library, if the process has loaded that. Ours bear the same names, and
// are the ones that a lookup by name alone finds.
template <class Function>
Function* OfLoadedVm(const char* name) {
  void* const library = dlopen("libjvm.so", RTLD_NOW | RTLD_NOLOAD);
  return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}

// False after saying why.
bool AppendJars(const std::string& folder, std::vector<std::string>* entries) {
  std::error_code error;
  std::filesystem::directory_iterator file(folder, error);
  const char* step = error ? "opendir" : "readdir";
  if (error.value() == ENOENT || error.value() == EACCES || error.value() == ENOTDIR) return true;
  for (; !error && file != std::filesystem::directory_iterator(); file.increment(error)) {
    const std::string name = file->path().filename();
    if (name.ends_with(".jar") || name.ends_with(".JAR")) entries->push_back(folder + name);
  }
  if (error) {
    PrintError("wildcard_expandPath: on %s %s.: %s\n", step, folder.c_str(),
               error.message().c_str());
  }
  return !error;
}

JNIEnv* CreateVm() {
  const char* given = getenv("CLASSPATH");
  const std::optional<std::string> classPath = given ? ExpandClassPath(given) : std::nullopt;
  if (!classPath) {
    PrintError("Environment variable CLASSPATH not set!\n");
    return nullptr;
  }
  std::vector<std::string> texts = {"-Djava.class.path=" + *classPath};
  const char* more = getenv("LIBHDFS_OPTS");
  for (std::string_view left = more ? more : ""; !left.empty();) {
    if (const std::string_view word = NextWord(&left, ' '); !word.empty()) texts.emplace_back(word);
  }
  std::vector<JavaVMOption> options;
  for (std::string& text : texts) options.push_back({text.data(), nullptr});
  JavaVMInitArgs arguments{JNI_VERSION_1_2, static_cast<jint>(options.size()), options.data(),
                           /*ignoreUnrecognized=*/true};
  JavaVM* vm;
  JNIEnv* env;
  if (const jint err = JNI_CreateJavaVM(&vm, reinterpret_cast<void**>(&env), &arguments)) {
    PrintError("Call to JNI_CreateJavaVM failed with error: %d\n", err);
    return nullptr;
  }
  jni::AdoptThread(vm);
  const jthrowable thrown = findClassAndInvokeMethod(
      env, nullptr, STATIC, nullptr, getClassName(JC_FILE_SYSTEM), "loadFileSystems", "()V");
  if (!thrown) return env;
  printExceptionAndFree(env, thrown, 0, "FileSystem: loadFileSystems failed");
  jni::DetachThread();
  return nullptr;
}

JNIEnv* getGlobalJNIEnv() {
  std::lock_guard lock(jvmMutex);
  JavaVM* vm;
  jsize count = 0;
  if (const jint err = JNI_GetCreatedJavaVMs(&vm, 1, &count)) {
    PrintError("JNI_GetCreatedJavaVMs failed with error: %d\n", err);
    return nullptr;
  }
  if (count == 0) return CreateVm();
  JNIEnv* env;
  const int err = jni::AttachThread(vm, /*asDaemon=*/false, &env);
  if (err != JNI_OK) PrintError("Call to AttachCurrentThread failed with error: %d\n", err);
  return err == JNI_OK ? env : nullptr;
}

int Told(const char* what, int err) {
  if (err != 0) PrintError("%s failed with error %d\n", what, err);
  return err;
}

}  // namespace

std::optional<std::string> ExpandClassPath(const std::string& classPath) {
  std::vector<std::string> entries;
  for (std::string_view left = classPath; !left.empty();) {
    const std::string entry(NextWord(&left, ':'));
    const size_t before = entries.size();
    if (entry.ends_with("/*") && !AppendJars(entry.substr(0, entry.size() - 1), &entries))
      return {};
    if (entries.size() == before && !entry.empty()) entries.push_back(entry);
  }
  std::string expanded;
  for (const std::string& entry : entries) expanded += (expanded.empty() ? "" : ":") + entry;
  return expanded;
}

}  // namespace kivo::fs

using namespace kivo::fs;

JNIEnv* getJNIEnv() {
  ThreadLocalState* state = StateOfThread();
  // The VM is asked each time, for the host may have detached the thread since.
  if (state && state->env) return state->env = jni::GetJniEnv();
  if (!state) {
    if (!(state = threadLocalStorageCreate())) {
      PrintError("getJNIEnv: Unable to create ThreadLocalState\n");
    } else if (threadLocalStorageSet(state) != 0) {
      state = nullptr;
    }
  }
  if (JNIEnv* env = state ? getGlobalJNIEnv() : nullptr) {
    jni::InitGlobalJVM(state->env = env);
    const jthrowable thrown = initCachedClasses(env);
    if (!thrown) return env;
    printExceptionAndFree(env, thrown, 0, "initCachedClasses failed");
  }
  PrintError("getJNIEnv: getGlobalJNIEnv failed\n");
  if (state && threadLocalStorageSet(nullptr) == 0) hdfsThreadDestructor(state);
  return nullptr;
}

ThreadLocalState* threadLocalStorageCreate() {
  auto* state = static_cast<ThreadLocalState*>(calloc(1, sizeof(ThreadLocalState)));
  if (!state) PrintError("threadLocalStorageCreate: OOM - Unable to allocate thread local state\n");
  return state;
}

int threadLocalStorageGet(ThreadLocalState** state) {
  if (int err = Told("threadLocalStorageGet: pthread_key_create", gTlsKey().err)) return err;
  *state = static_cast<ThreadLocalState*>(pthread_getspecific(gTlsKey().key));
  return 0;
}

int threadLocalStorageSet(ThreadLocalState* state) {
  const int err = gTlsKey().err ? gTlsKey().err : pthread_setspecific(gTlsKey().key, state);
  if (err != 0) hdfsThreadDestructor(state);
  return Told("threadLocalStorageSet: pthread_setspecific", err);
}

void hdfsThreadDestructor(void* ended) {
  auto* const state = static_cast<ThreadLocalState*>(ended);
  if (!state) return;
  if (const int err = state->env ? jni::DetachThread() : JNI_OK) {
    char name[16] = "UNKNOWN";
    pthread_getname_np(pthread_self(), name, sizeof name);
    PrintError("hdfsThreadDestructor: Unable to detach thread %s from the JVM. Error code: %d\n",
               name, err);
  }
  free(state->lastExceptionRootCause);
  free(state->lastExceptionStackTrace);
  free(state);
}

void setTLSExceptionStrings(const char* rootCause, const char* stackTrace) {
  char *cause = const_cast<char*>(rootCause), *trace = const_cast<char*>(stackTrace);
  if (ThreadLocalState* state = StateOfThread()) {
    std::swap(state->lastExceptionRootCause, cause);
    std::swap(state->lastExceptionStackTrace, trace);
  }
  free(cause);
  free(trace);
}

char* getLastTLSExceptionRootCause() {
  const ThreadLocalState* state = StateOfThread();
  return state ? state->lastExceptionRootCause : nullptr;
}

char* getLastTLSExceptionStackTrace() {
  const ThreadLocalState* state = StateOfThread();
  return state ? state->lastExceptionStackTrace : nullptr;
}

int mutexLock(pthread_mutex_t* m) {
  return Told("mutexLock: pthread_mutex_lock", pthread_mutex_lock(m));
}
int mutexUnlock(pthread_mutex_t* m) {
  return Told("mutexUnlock: pthread_mutex_unlock", pthread_mutex_unlock(m));
}

// With these two the library loads in a process that has no VM.

KIVO_EXPORT jint JNI_GetCreatedJavaVMs(JavaVM** vmBuf, jsize bufLen, jsize* nVMs) {
  auto* const real = OfLoadedVm<decltype(JNI_GetCreatedJavaVMs)>("JNI_GetCreatedJavaVMs");
  if (real) return real(vmBuf, bufLen, nVMs);
  PrintError("GetCreatedJavaVMs is called for C library");
  return JNI_ERR;
}

KIVO_EXPORT jint JNI_CreateJavaVM(JavaVM** pvm, void** penv, void* args) {
  auto* const real = OfLoadedVm<decltype(JNI_CreateJavaVM)>("JNI_CreateJavaVM");
  if (real) return real(pvm, penv, args);
  PrintError("CreateJavaVM is called for C library");
  return JNI_ERR;
}
