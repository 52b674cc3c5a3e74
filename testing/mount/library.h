// The library's calls as the daemon awaits them. Each request's handler is written once; one switch
// decides whether its calls block or call back.
//
//   int err = co_await Ask<lookup_ll, lookup_async_ll>(user, &directory, name, &fid, &attr);
//
// After a call with a callback the handler goes on on one of the library's threads, and must not
// block there.
#pragma once

#include <atomic>
#include <cerrno>
#include <coroutine>
#include <exception>
#include <tuple>

#include "include/kivo/kivo_daemon.h"

namespace kivo::mount {

// Set before the first request.
inline hdfsFS g_fs = nullptr;
inline bool g_callbacks = false;

// For whom calls are made.
struct User {
  void* creds;  // for those with a callback; the others take the thread's user
};
// Makes the user the thread's. It may wait, so not for the library's threads. 0 or an error.
[[nodiscard]] int Become(uid_t uid, gid_t gid, User* user);
void ForgetUsers();

// A coroutine that starts at once, and that nobody awaits.
struct Handler {
  static inline std::atomic<int> running = 0;

  struct promise_type {
    promise_type() { ++running; }
    ~promise_type() {
      if (--running == 0) running.notify_all();
    }
    Handler get_return_object() { return {}; }
    std::suspend_never initial_suspend() { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { std::terminate(); }
  };
};

// How a call tells its result. In all of them -1 leaves the error to errno.
enum Form {
  kStatus,       // 0 or the error
  kOneForErrno,  // the same, but so does 1
  kCount,        // bytes, or the negated error; it is given on like that
};

template <auto Blocking, auto WithCallback, Form form, class... Args>
class Call {
 public:
  Call(User user, Args... args) : user_(user), args_(args...) {}

  bool await_ready() {
    if (g_callbacks) return false;
    Take(std::apply([](Args... args) { return Blocking(g_fs, args...); }, args_));
    return true;
  }
  // The handler may have ended before this returns.
  void await_suspend(std::coroutine_handle<> handler) {
    handler_ = handler;
    std::apply(
        [this](Args... args) { WithCallback(g_fs, args..., user_.creds, Done, this, nullptr); },
        args_);
  }
  int await_resume() const { return result_; }

 private:
  static void Done(void* self, int result) {
    static_cast<Call*>(self)->Take(result);
    static_cast<Call*>(self)->handler_.resume();
  }
  void Take(int result) {
    const bool inErrno = result == -1 || (form == kOneForErrno && result == 1);
    const int err = errno != 0 ? errno : EIO;
    result_ = !inErrno ? result : form == kCount ? -err : err;
  }

  User user_;
  std::tuple<Args...> args_;
  std::coroutine_handle<> handler_;
  int result_ = 0;
};

template <auto Blocking, auto WithCallback, Form form = kStatus, class... Args>
auto Ask(User user, Args... args) {
  return Call<Blocking, WithCallback, form, Args...>(user, args...);
}

// ---- Where the two forms of a call differ in their arguments

inline int ReadLink(hdfsFS fs, FuseFid* fid, const char** target) {
  return (*target = readlink_ll(fs, fid)) ? 0 : -1;
}

inline int ReadDirectory(hdfsFS fs, FuseFid* fid, bool showVols, bool needSlashKivo,
                         bool showHidden, int* count, int* err, uint64_t offset, bool withAttrs,
                         char* buf, uint32_t bufsize, readdir_resp_t* resp) {
  readdir_ll(fs, fid, showVols, needSlashKivo, showHidden, count, err, offset, withAttrs, buf,
             bufsize, resp);
  return *err;
}

inline int Open(hdfsFS fs, FuseFid* fid, int flags, hdfsFile* file) {
  return (*file = open_ll(fs, fid, flags, 0, nullptr, nullptr, nullptr, nullptr, 0, true)) ? 0 : -1;
}
inline void OpenThen(hdfsFS fs, FuseFid* fid, int flags, hdfsFile* file, void* creds,
                     CallbackFunc cb, void* arg, void* wa) {
  open_async_ll(fs, fid, flags, 0, nullptr, nullptr, 0, true, file, creds, cb, arg, wa);
}

inline int Flush(hdfsFS fs, hdfsFile file) { return flush_ll(fs, file, false); }
inline void FlushThen(hdfsFS fs, hdfsFile file, void*, CallbackFunc cb, void* arg, void* wa) {
  flush_async_ll(fs, file, cb, arg, wa);
}

}  // namespace kivo::mount
