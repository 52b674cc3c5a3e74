// Stands before libc with all that tells the time or waits until some time, so that a test can put
// the clocks of its process ahead.
//
// Built without sanitizers, with a lock that the thread sanitizer does not know: it would take each
// timed wait for an order between threads.
#include "testing/clock/clock.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <linux/futex.h>
#include <pthread.h>
#include <sched.h>
#include <semaphore.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <csignal>
#include <cstdarg>
#include <cstdlib>
#include <ctime>
#include <string>
#include <utility>

#define PUBLIC extern "C" __attribute__((visibility("default")))

// What libc has under this name, past the thread sanitizer.
#define REAL(name)                                                                         \
  ([] {                                                                                    \
    static const auto real = reinterpret_cast<decltype(&::name)>(dlsym(RTLD_NEXT, #name)); \
    return real;                                                                           \
  }())

namespace {

constexpr int64_t kSecond = 1'000'000'000;
constexpr char kShared[] = "KIVO_TEST_CLOCK";

struct Clock {
  std::atomic<int64_t> ahead;   // in nanoseconds
  std::atomic<uint32_t> leaps;  // a futex for other processes
};
Clock g_own;
std::atomic<Clock*> g_clock = &g_own;

decltype(&::clock_gettime) g_clockGettime;  // libc's, known once this library has started

uint32_t Leaps() { return g_clock.load()->leaps; }

void Add(int64_t nanos, timespec* time) {
  const int64_t rest = time->tv_nsec + nanos % kSecond;
  time->tv_sec += nanos / kSecond + (rest >= kSecond) - (rest < 0);
  time->tv_nsec = rest + (rest < 0 ? kSecond : rest >= kSecond ? -kSecond : 0);
}

// The time by the real clocks at which the caller's has come.
class Real {
 public:
  explicit Real(const timespec* time) : isSet_(time) {
    if (!time) return;
    time_ = *time;
    Add(-g_clock.load()->ahead, &time_);
    if (time_.tv_sec < 0) time_ = {};
  }
  operator const timespec*() const { return isSet_ ? &time_ : nullptr; }

 private:
  bool isSet_;
  timespec time_{};
};

// A wait that a leap of the clock ends, from before it begins until after its end.
class Wait {
 public:
  explicit Wait(pthread_cond_t* cond, int epoll = -1) : cond_(cond), epoll_(epoll) {
    Lock();
    leapsBefore_ = Leaps();
    next_ = std::exchange(first_, this);
    if (next_) next_->previous_ = this;
    Unlock();
  }
  ~Wait() {
    Lock();
    (previous_ ? previous_->next_ : first_) = next_;
    if (next_) next_->previous_ = previous_;
    Unlock();
  }
  Wait(const Wait&) = delete;

  // Tries again for those who were just about to wait, but not for ever: a thread can't go on while
  // somebody holds its mutex.
  static void EndAll() {
    static const int ready = eventfd(1, EFD_CLOEXEC);
    epoll_event event{.events = EPOLLIN | EPOLLONESHOT, .data = {.ptr = &first_}};
    const timespec pause{0, 1'000'000};
    for (int tries = 0, left = 1; left > 0 && tries < 1000; ++tries) {
      left = 0;
      Lock();
      for (Wait* wait = first_; wait; wait = wait->next_) {
        if (wait->leapsBefore_ == Leaps()) continue;
        ++left;
        if (wait->cond_) {
          REAL(pthread_cond_broadcast)(wait->cond_);
        } else if (REAL(epoll_ctl)(wait->epoll_, EPOLL_CTL_ADD, ready, &event) != 0) {
          REAL(epoll_ctl)(wait->epoll_, EPOLL_CTL_MOD, ready, &event);
        }
      }
      Unlock();
      if (left > 0) REAL(nanosleep)(&pause, nullptr);
    }
  }

  // Leaves out the event that ended the wait.
  static int WithoutOurs(epoll_event* events, int count) {
    for (int i = 0; i < count; ++i) {
      if (events[i].data.ptr == &first_) events[i--] = events[--count];
    }
    return count;
  }

  // For a child of fork, which has one thread.
  static void Forget() {
    first_ = nullptr;
    Unlock();
  }

 private:
  static void Lock() {
    while (locked_.test_and_set(std::memory_order_acquire)) sched_yield();
  }
  static void Unlock() { locked_.clear(std::memory_order_release); }

  static inline std::atomic_flag locked_;
  static inline Wait* first_;
  pthread_cond_t* cond_;
  int epoll_;
  uint32_t leapsBefore_;
  Wait* next_;
  Wait* previous_ = nullptr;
};

Clock* Map(int file) {
  void* const map = mmap(nullptr, sizeof(Clock), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  if (map == MAP_FAILED) abort();
  return static_cast<Clock*>(map);
}

// Ends this process's waits when another one moves the clock.
void* Watch(void*) {
  for (uint32_t seen = Leaps();;) {
    REAL(syscall)(SYS_futex, &g_clock.load()->leaps, FUTEX_WAIT, seen, nullptr, nullptr, 0);
    seen = Leaps();
    Wait::EndAll();
  }
}

__attribute__((constructor)) void Start() {
  g_clockGettime = reinterpret_cast<decltype(g_clockGettime)>(dlsym(RTLD_NEXT, "clock_gettime"));
  pthread_atfork(nullptr, nullptr, Wait::Forget);
  const char* shared = getenv(kShared);
  const int file = shared ? open(shared, O_RDWR | O_CLOEXEC) : -1;
  if (file < 0) return;
  g_clock = Map(file);
  close(file);
  pthread_t watcher;
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  if (pthread_create(&watcher, nullptr, Watch, nullptr) == 0) pthread_detach(watcher);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

}  // namespace

PUBLIC void KivoAdvanceClock(int64_t nanos) {
  Clock* const clock = g_clock;
  clock->ahead += nanos;
  ++clock->leaps;
  REAL(syscall)(SYS_futex, &clock->leaps, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
  Wait::EndAll();
}

PUBLIC void KivoShareClock() {
  const int file = memfd_create("clock", 0);
  if (file < 0 || ftruncate(file, sizeof(Clock)) != 0) abort();
  Clock* const shared = Map(file);
  shared->ahead = g_clock.load()->ahead.load();
  shared->leaps = Leaps();
  g_clock = shared;
  const std::string path = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(file);
  setenv(kShared, path.c_str(), 1);
  Dl_info library;
  if (dladdr(reinterpret_cast<void*>(KivoShareClock), &library) == 0) abort();
  setenv("LD_PRELOAD", library.dli_fname, 1);
}

PUBLIC int clock_gettime(clockid_t clock, timespec* time) noexcept {
  // Before that only the address sanitizer asks, with its allocator locked, and takes any time.
  if (!g_clockGettime) return timespec_get(time, TIME_UTC) == TIME_UTC ? 0 : -1;
  const int err = g_clockGettime(clock, time);
  const bool isMoved = clock >= 0 && clock != CLOCK_PROCESS_CPUTIME_ID &&
                       clock != CLOCK_THREAD_CPUTIME_ID && clock != CLOCK_MONOTONIC_RAW;
  if (err == 0 && isMoved) Add(g_clock.load()->ahead, time);
  return err;
}
PUBLIC int gettimeofday(timeval* time, void*) noexcept {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  *time = {now.tv_sec, now.tv_nsec / 1000};
  return 0;
}
PUBLIC time_t time(time_t* time) noexcept {
  timespec now;
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  if (time) *time = now.tv_sec;
  return now.tv_sec;
}

PUBLIC int pthread_cond_timedwait(pthread_cond_t* cond, pthread_mutex_t* mutex,
                                  const timespec* until) {
  const Wait wait(cond);
  return REAL(pthread_cond_timedwait)(cond, mutex, Real(until));
}
PUBLIC int pthread_cond_clockwait(pthread_cond_t* cond, pthread_mutex_t* mutex, clockid_t clock,
                                  const timespec* until) {
  const Wait wait(cond);
  return REAL(pthread_cond_clockwait)(cond, mutex, clock, Real(until));
}
PUBLIC int epoll_wait(int epoll, epoll_event* events, int most, int millis) {
  // The event that ends a wait comes to whoever looks next if the wait has just ended by itself.
  const auto look = [&] {
    return Wait::WithoutOurs(events, REAL(epoll_wait)(epoll, events, most, millis));
  };
  if (millis > 0) {
    const Wait wait(nullptr, epoll);
    return look();
  }
  int count = look();
  while (count == 0 && millis < 0) count = look();
  return count;
}

PUBLIC int pthread_mutex_timedlock(pthread_mutex_t* mutex, const timespec* until) noexcept {
  return REAL(pthread_mutex_timedlock)(mutex, Real(until));
}
PUBLIC int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock,
                                   const timespec* until) noexcept {
  return REAL(pthread_mutex_clocklock)(mutex, clock, Real(until));
}
PUBLIC int pthread_rwlock_timedrdlock(pthread_rwlock_t* lock, const timespec* until) noexcept {
  return REAL(pthread_rwlock_timedrdlock)(lock, Real(until));
}
PUBLIC int pthread_rwlock_clockrdlock(pthread_rwlock_t* lock, clockid_t clock,
                                      const timespec* until) noexcept {
  return REAL(pthread_rwlock_clockrdlock)(lock, clock, Real(until));
}
PUBLIC int pthread_rwlock_timedwrlock(pthread_rwlock_t* lock, const timespec* until) noexcept {
  return REAL(pthread_rwlock_timedwrlock)(lock, Real(until));
}
PUBLIC int pthread_rwlock_clockwrlock(pthread_rwlock_t* lock, clockid_t clock,
                                      const timespec* until) noexcept {
  return REAL(pthread_rwlock_clockwrlock)(lock, clock, Real(until));
}
PUBLIC int sem_timedwait(sem_t* semaphore, const timespec* until) {
  return REAL(sem_timedwait)(semaphore, Real(until));
}
PUBLIC int sem_clockwait(sem_t* semaphore, clockid_t clock, const timespec* until) {
  return REAL(sem_clockwait)(semaphore, clock, Real(until));
}
PUBLIC int clock_nanosleep(clockid_t clock, int flags, const timespec* time, timespec* left) {
  if (flags & TIMER_ABSTIME) return REAL(clock_nanosleep)(clock, flags, Real(time), left);
  return REAL(clock_nanosleep)(clock, flags, time, left);
}
PUBLIC int timerfd_settime(int file, int flags, const itimerspec* time, itimerspec* old) noexcept {
  itimerspec real = *time;
  const bool isSet = time->it_value.tv_sec != 0 || time->it_value.tv_nsec != 0;
  if ((flags & TFD_TIMER_ABSTIME) && isSet) {
    real.it_value = *static_cast<const timespec*>(Real(&time->it_value));
    if (real.it_value.tv_sec == 0) real.it_value.tv_nsec = 1;  // 0 would switch it off
  }
  return REAL(timerfd_settime)(file, flags, &real, old);
}

// std::future and the timed waits of std::atomic come this way.
PUBLIC long syscall(long number, ...) noexcept {
  va_list list;
  va_start(list, number);
  long a[6];
  for (long& argument : a) argument = va_arg(list, long);
  va_end(list);
  if (number == SYS_futex && (a[1] & FUTEX_CMD_MASK) == FUTEX_WAIT_BITSET) {
    const Real until(reinterpret_cast<const timespec*>(a[3]));
    return REAL(syscall)(number, a[0], a[1], a[2], static_cast<const timespec*>(until), a[4], a[5]);
  }
  return REAL(syscall)(number, a[0], a[1], a[2], a[3], a[4], a[5]);
}
