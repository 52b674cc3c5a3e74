/*
 * Keeps one VM pointer for the process and attaches threads on demand. A thread attached here
 * stores the VM under a pthread key, whose destructor detaches it at its end; DetachThread does so
 * earlier. GetJniEnv gives null until InitGlobalJVM has stored a VM.
 */
#include "fs/jni/vm.h"

#include <pthread.h>

#include <atomic>

#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace.h"
#include "fs/jni/patience.h"

namespace kivo::fs::jni {
namespace {

std::atomic<JavaVM*> jvm = nullptr;

int Detach(JavaVM* vm) {
  void* env;
  if (vm->GetEnv(&env, JNI_VERSION_1_2) != JNI_OK) return JNI_OK;  // the host was faster
  const int err = vm->DetachCurrentThread();
  if (err < 0) PrintError("Failed to detach thread from JVM, error %d\n", err);
  return err;
}

// Holds the VM for the threads that we attached. Not a thread_local, whose destructor would also
// run in exit(), when the VM may have stopped.
pthread_key_t AttachedKey() {
  static const pthread_key_t key = [] {
    pthread_key_t made = -1;
    // Runs at thread end for a value that is not null, so emptying the key is enough to call it
    // off.
    pthread_key_create(&made, [](void* vm) { Detach(static_cast<JavaVM*>(vm)); });
    return made;
  }();
  return key;
}

}  // namespace

void InitGlobalJVM(JNIEnv* env) {
  JavaVM *vm = nullptr, *none = nullptr;
  if (!env || jvm || env->GetJavaVM(&vm) != JNI_OK) return;
  // Several threads may get this far together; the exchange lets one store its VM, and only that
  // one logs.
  if (jvm.compare_exchange_strong(none, vm)) KTRACE(Client, Debug, "Global jvm inited");
}

void AdoptThread(JavaVM* vm) { pthread_setspecific(AttachedKey(), vm); }

int AttachThread(JavaVM* vm, bool asDaemon, JNIEnv** env) {
  void** const out = reinterpret_cast<void**>(env);
  // A thread that the VM knows already is not marked, so neither the key nor DetachThread will
  // detach it on our account.
  if (vm->GetEnv(out, JNI_VERSION_1_2) == JNI_OK) return JNI_OK;
  const int err = asDaemon ? vm->AttachCurrentThreadAsDaemon(out, nullptr)
                           : vm->AttachCurrentThread(out, nullptr);
  if (err == JNI_OK) AdoptThread(vm);
  return err;
}

JNIEnv* GetJniEnv(Patience* patience) {
  JavaVM* const vm = jvm;
  JNIEnv* env = nullptr;
  int err;
  do {
    // Without a VM this counts as success with a null environment: no waiting, and no error
    // printed.
    err = vm ? AttachThread(vm, /*asDaemon=*/true, &env) : JNI_OK;
  } while (err != JNI_OK && patience && patience->Wait());
  if (err == JNI_OK) return env;
  PrintError("Failed to attach thread to JVM, error %d\n", err);
  return nullptr;
}

int DetachThread() {
  auto* const vm = static_cast<JavaVM*>(pthread_getspecific(AttachedKey()));
  if (!vm) return JNI_OK;
  // Emptied first, or the destructor might later detach a thread that the host has attached anew.
  pthread_setspecific(AttachedKey(), nullptr);
  return Detach(vm);
}

}  // namespace kivo::fs::jni
