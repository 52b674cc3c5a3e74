// Mounts the default cluster, through the library's installed headers alone.
//
//   kivo_mount [--callbacks] [--without-library] DIRECTORY [-- COMMAND ...]
//
// It stays in the foreground until the directory is unmounted. With a command the mount is seen by
// that alone and ends with it, so that nothing is left behind whatever happens; the exit status is
// then the command's. It is 77 where nothing can be mounted.
#include <fcntl.h>
#include <sched.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "testing/mount/requests.h"

namespace kivo::mount {
namespace {

constexpr int kSkipped = 77;

int Fail(const char* what, int err, int status = 1) {
  fprintf(stderr, "%s%s: %s\n", status == kSkipped ? "skipped: " : "", what, strerror(err));
  return status;
}

// Keeps the daemon known to the cluster.
class Registration {
 public:
  explicit Registration(std::string mount) : mount_(std::move(mount)) {}

  [[nodiscard]] int Register() {
    int shutdown = 0;
    const int err = fuseRegister(g_fs, mount_.c_str(), &id_, &shutdown, false, 1, nullptr);
    return err != 0 ? err : shutdown ? ESHUTDOWN : 0;
  }

  // Returns when asked to, or with the error for which the daemon is to stop.
  int Heartbeat(const std::stop_token& stop) {
    std::mutex mutex;
    std::condition_variable_any never;
    std::unique_lock lock(mutex);
    for (uint32_t millis = 1000; !stop.stop_requested();) {
      int again = 0;
      if (int err = fuseHeartbeat(g_fs, id_, &again, false, &millis)) Fail("heartbeat", err);
      if (int err = again ? Register() : 0) return err;
      never.wait_for(lock, stop, std::chrono::milliseconds(millis), [] { return false; });
    }
    return 0;
  }

 private:
  const std::string mount_;
  uint64_t id_ = 0;
};

int Connect() {
  init_params_t params = {};
  params.ra_sessions = 16;
  params.usePhantomFilesDir = true;
  params.asyncMode = g_callbacks;
  Node root = {};
  FuseFileAttr attr;
  if (fuseInit(getenv("KIVO_MOUNT_LOG"), &params) != 0 ||
      fuseConnectCluster("default", &g_fs, nullptr) != 0 ||
      getattrpath_ll(g_fs, "/", &root.fid, &attr) != 0) {
    return errno;
  }
  g_nodes.Remember(root);
  return 0;
}

fuse_session* NewSession() {
  fuse_lowlevel_ops table = {};
  // The kernel is to clear set-user-id bits and to cut files itself: then appends wait for a cut.
  table.init = [](void*, fuse_conn_info* kernel) {
    kernel->want &= ~(FUSE_CAP_HANDLE_KILLPRIV | FUSE_CAP_ATOMIC_O_TRUNC);
  };
  ServeNames(&table);
  ServeAttributes(&table);
  ServeFiles(&table);
  // The library leaves it to its daemon to check rights, and we leave it to the kernel.
  const char* options[] = {"kivo_mount", "-o", "default_permissions,allow_other,fsname=kivo"};
  fuse_args args = FUSE_ARGS_INIT(3, const_cast<char**>(options));
  fuse_session* session = fuse_session_new(&args, &table, sizeof table, nullptr);
  fuse_opt_free_args(&args);
  return session;
}

// With the kernel's 128 KiB a reader waits for every change of thread. Only root may set more, and
// only once the mount answers.
void WidenReadAhead(const std::string& directory) {
  struct stat mounted;
  if (stat(directory.c_str(), &mounted) != 0 || major(mounted.st_dev) != 0) return;
  std::ofstream("/sys/class/bdi/0:" + std::to_string(minor(mounted.st_dev)) + "/read_ahead_kb")
      << 1024;
}

int Run(char** command) {
  pid_t pid;
  if (int err = posix_spawnp(&pid, command[0], nullptr, nullptr, command, environ)) {
    return Fail(command[0], err, 127);
  }
  int status;
  while (waitpid(pid, &status, 0) < 0) {
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

int Mount(const std::string& directory, char** command) {
  if (access("/dev/fuse", R_OK | W_OK) != 0) return Fail("cannot open /dev/fuse", errno, kSkipped);
  // Before there are threads.
  if (command &&
      (unshare(CLONE_NEWNS) != 0 || ::mount("", "/", "", MS_REC | MS_PRIVATE, "") != 0)) {
    return Fail("cannot have mounts of our own", errno, kSkipped);
  }
  if (int err = Connect()) return Fail("cannot connect", err);
  Registration registration(directory);
  if (int err = registration.Register()) {
    return Fail("cannot register", err, err == EADDRNOTAVAIL ? kSkipped : 1);
  }
  fuse_session* session = NewSession();
  if (!session) return 1;
  if (fuse_session_mount(session, directory.c_str()) != 0)
    return Fail("cannot mount", errno, kSkipped);
  if (!command) fuse_set_signal_handlers(session);

  std::atomic<int> status = 0;
  const auto unmount = [&](int why) {
    if (why != 0) status = why;
    umount2(directory.c_str(), MNT_FORCE | MNT_DETACH);  // ends the loop
  };
  {
    const std::jthread heartbeat([&](const std::stop_token& stop) {
      if (int err = registration.Heartbeat(stop)) unmount(Fail("cannot register again", err));
    });
    const std::jthread runner([&] {
      WidenReadAhead(directory);
      if (command) unmount(Run(command));
    });
    fuse_loop_config loop = {.clone_fd = 0, .max_idle_threads = 16};
    fuse_session_loop_mt(session, &loop);
  }

  while (const int running = Handler::running) Handler::running.wait(running);
  for (const hdfsFile file : g_nodes.StillOpen()) {
    if (closefile_ll(g_fs, file, true) != 0) Fail("close", errno);
  }
  ForgetUsers();
  if (!command) fuse_remove_signal_handlers(session);
  fuse_session_unmount(session);
  fuse_session_destroy(session);
  return status;
}

}  // namespace
}  // namespace kivo::mount

int main(int argc, char** argv) {
  int at = 1;
  const auto take = [&](std::string_view word) { return at < argc && argv[at] == word && ++at; };
  kivo::mount::g_callbacks = take("--callbacks");
  kivo::mount::g_withoutLibrary = take("--without-library");
  const char* directory = argv[at++];
  const bool hasCommand = take("--");
  if (hasCommand ? at >= argc : at != argc) {
    fprintf(stderr, "usage: %s [--callbacks] [--without-library] DIRECTORY [-- COMMAND ...]\n",
            argv[0]);
    return 2;
  }
  return kivo::mount::Mount(std::filesystem::absolute(directory), hasCommand ? argv + at : nullptr);
}
