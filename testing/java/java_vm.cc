#include "testing/java/java_vm.h"

#include <dlfcn.h>

#include <cstdio>
#include <filesystem>
#include <mutex>

#include "fs/jni/arrays.h"
#include "testing/java/paths.h"

// The VM causes faults on purpose and handles them, and frees nothing at the end.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "handle_segv=0:detect_leaks=0";
}

namespace kivo::fs::standin {
namespace {

// The VM's watch over its signal handlers gives false alarms while a process exits around it.
constexpr char kNoSignalCheck[] = "-XX:+AllowUserSignalHandlers";

std::mutex g_complaintsMutex;
auto& g_complaints = *new std::string;

// Most findings of -Xcheck:jni are only printed.
jint Print(FILE*, const char* format, va_list arguments) {
  char text[2000];
  const int length = vsnprintf(text, sizeof text, format, arguments);
  fputs(text, stderr);
  std::lock_guard lock(g_complaintsMutex);
  g_complaints += text;
  return length;
}

[[noreturn]] void GiveUp(const std::string& why) {
  fprintf(stderr, "No Java VM: %s\n", why.c_str());
  abort();
}

}  // namespace

JavaVm::JavaVm(Options options) {
  std::string classPath = std::string("-Djava.class.path=") + kCommonsLang;
  for (const auto& file : std::filesystem::directory_iterator(kJars)) {
    if (file.path().extension() == ".jar") classPath += ':' + file.path().string();
  }
  std::vector<const char*> words = {classPath.c_str(), "-XX:+UseSerialGC", "-XX:-UsePerfData",
                                    "-Xrs"};
  if (options.checked)
    words.insert(words.end(),
                 {"-Xcheck:jni", kNoSignalCheck, "-XX:TieredStopAtLevel=1", "-Xshare:auto"});
  // A heap of one size, all in use from the start: what grows then is the library.
  if (!options.checked) words.insert(words.end(), {"-Xms512m", "-Xmx512m", "-XX:+AlwaysPreTouch"});
  std::vector<JavaVMOption> given = {
      {const_cast<char*>("vfprintf"), reinterpret_cast<void*>(Print)}};
  for (const char* word : words) given.push_back({const_cast<char*>(word), nullptr});
  JavaVMInitArgs arguments{JNI_VERSION_1_8, static_cast<jint>(given.size()), given.data(), false};

  void* const libjvm = dlopen(kLibJvm, RTLD_NOW | RTLD_GLOBAL);
  if (!libjvm) GiveUp(dlerror());
  auto* const create =
      reinterpret_cast<decltype(&JNI_CreateJavaVM)>(dlsym(libjvm, "JNI_CreateJavaVM"));
  JavaVM* vm;
  JNIEnv* first;
  if (create(&vm, reinterpret_cast<void**>(&first), &arguments) != JNI_OK)
    GiveUp("it does not start");
  jni::InitGlobalJVM(first);
  if (!options.loadsLibrary) return;
  if (const Outcome loaded = Run("Runner.load", kLibKivoClient); !loaded.thrown.empty())
    GiveUp(loaded.thrown);
}

JNIEnv* JavaVm::env() const { return jni::GetJniEnv(); }

JavaVm::Outcome JavaVm::RunWith(const std::vector<std::string>& words) {
  jni::Env java(env());
  const jni::LocalFrame frame(java);
  const jclass runner = jni::ClassOf<jni::Obj<"Runner">>(java);
  using Words = jni::Array<jstring>;
  const jmethodID run =
      java.Try(&JNIEnv::GetStaticMethodID, runner, "run", jni::kDescriptor<Words(Words)>.text);
  const jvalue argument{.l = jni::ToJava(java, words)};
  const auto answer =
      static_cast<Words>(java.Try(&JNIEnv::CallStaticObjectMethodA, runner, run, &argument));
  if (java.failed()) {
    java.raw()->ExceptionDescribe();
    GiveUp("its runner has failed");
  }
  return {jni::Chars(java, jni::ElementOf(java, answer, 0)),
          jni::Chars(java, jni::ElementOf(java, answer, 1))};
}

void* JavaVm::Symbol(const char* name) { return dlsym(dlopen(kLibKivoClient, RTLD_NOW), name); }

std::string JavaVm::Complaints() {
  std::lock_guard lock(g_complaintsMutex);
  return g_complaints;
}

}  // namespace kivo::fs::standin
