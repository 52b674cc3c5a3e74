#include "fs/common/thread.h"

#include <pthread.h>
#include <signal.h>

#include <string>
#include <system_error>

namespace kivo::fs {

int StartThread(const char* name, std::function<void()> body, std::thread* thread) {
  sigset_t blocked, before;
  sigfillset(&blocked);
  // These tell of a fault of the thread itself, which the host's handler is to hear of.
  for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT}) sigdelset(&blocked, fault);
  pthread_sigmask(SIG_SETMASK, &blocked, &before);
  int err = 0;
  try {
    std::thread started([name = std::string(name).substr(0, 15), body = std::move(body)] {
      pthread_setname_np(pthread_self(), name.c_str());
      body();
    });
    if (thread) {
      *thread = std::move(started);
    } else {
      started.detach();
    }
  } catch (const std::system_error& e) {
    err = e.code().value();
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return err;
}

}  // namespace kivo::fs
