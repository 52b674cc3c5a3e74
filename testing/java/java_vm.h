// A Java VM in this process, with the classes of testing/java. There is only ever one.
#pragma once

#include <jni.h>

#include <sstream>
#include <string>
#include <vector>

namespace kivo::fs::standin {

class JavaVm {
 public:
  struct Options {
    bool loadsLibrary = true;  // the real libKivoClient.so
    bool checked = true;       // has the VM check each use of JNI, and starts quickly
  };

  // The thread sanitizer does not see the VM's own locks, and takes all that it does for races.
#if defined(__SANITIZE_THREAD__)
  static constexpr bool kCanRun = false;
#elif defined(__has_feature)
  static constexpr bool kCanRun = !__has_feature(thread_sanitizer);
#else
  static constexpr bool kCanRun = true;
#endif

  // Ends the program when it cannot start. It stays until the process ends.
  explicit JavaVm(Options options);

  struct Outcome {
    std::string result;  // as String.valueOf gives it
    std::string thrown;  // the stack trace, or empty
  };
  // Runs a static method, "Class.method", on the calling thread. Its parameters are strings,
  // numbers or booleans.
  template <class... Arguments>
  Outcome Run(const std::string& method, const Arguments&... arguments) {
    return RunWith({method, (std::ostringstream() << std::boolalpha << arguments).str()...});
  }

  JNIEnv* env() const;  // of the calling thread
  // Of the loaded library; null when it exports no such symbol.
  static void* Symbol(const char* name);
  // What the VM has had to say of the use of JNI, which should be nothing.
  static std::string Complaints();

 private:
  Outcome RunWith(const std::vector<std::string>& words);
};

}  // namespace kivo::fs::standin
