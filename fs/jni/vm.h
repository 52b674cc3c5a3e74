// The process's Java VM, for threads that call into Java without having come from there.
#pragma once

#include <jni.h>

namespace kivo::fs::jni {

class Patience;

// Remembers the VM of that environment, which may be null. The first one counts.
void InitGlobalJVM(JNIEnv* env);

// The calling thread's environment. A thread that the VM does not know is attached as a daemon and
// detached when it ends. Null without a VM, and when the VM takes no more threads. It may have no
// room for one just now: with patience, that is waited for.
JNIEnv* GetJniEnv(Patience* patience = nullptr);
// The same with a given VM. Returns the code of JNI.
[[nodiscard]] int AttachThread(JavaVM* vm, bool asDaemon, JNIEnv** env);
// For the thread that has created the VM: it counts as attached by us.
void AdoptThread(JavaVM* vm);

// Detaches the calling thread now, if it was we who attached it. Returns the code of JNI.
int DetachThread();

}  // namespace kivo::fs::jni
