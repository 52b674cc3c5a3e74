/*
 * Keeps the process's list of external NFS servers and carries their exports to the heartbeat.
 * UpdateReferrals gives the list to the host's callbacks and stores it; a periodic thread copies
 * it and runs a program that writes a file; FillExternalNFSServersInfo, called for a heartbeat,
 * reads that file and removes it. The list and the flag referralThrActive are shared by all
 * monitors of the process, while each has its own path, which Start sets. Until then a heartbeat
 * takes nothing along.
 */
#include "fs/client/fileclient/cc/registration/referrals.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdio>
#include <mutex>
#include <span>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/export.h"
#include "fs/common/trace/trace.h"
#include "fs/common/unique_fd.h"
#include "fs/proto/diva.pb.h"

// The host's, set when it starts the library.
extern "C" {
KIVO_EXPORT int (*addReferralsCb)(int, char**, char**) = nullptr;
KIVO_EXPORT int (*clearReferralsCb)() = nullptr;
}

namespace kivo::fs {
namespace {

constexpr size_t kMaxServers = 16;  // that the program is given,
constexpr size_t kMaxPiece = 127;   // and how long each may be
constexpr off_t kMaxFileSize = 1 << 20;

std::atomic<bool> referralThrActive = false;

std::mutex referralinfolock;  // guards the list
// Never destroyed, so a thread that still runs while the process ends finds the list intact.
auto& g_referrals = *new std::vector<Referral>;

// Runs a program, without a shell and open to signals, until it ends.
int Run(std::vector<std::string> words) {
  std::vector<char*> argv;
  for (std::string& word : words) argv.push_back(word.data());
  argv.push_back(nullptr);
  // A child inherits the mask of the calling thread, and with it any signal blocked there, such as
  // SIGTERM.
  sigset_t none;
  sigemptyset(&none);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
  posix_spawnattr_setsigmask(&attributes, &none);
  pid_t pid;
  // Returns the error itself instead of setting errno, and takes argv[0] as a path, without a
  // search. The program's exit status is not passed on: 0 means only that it was started.
  const int err = posix_spawn(&pid, argv[0], nullptr, &attributes, argv.data(), environ);
  posix_spawnattr_destroy(&attributes);
  // A signal may interrupt the wait; giving up then would leave a zombie.
  while (err == 0 && waitpid(pid, nullptr, 0) < 0 && errno == EINTR) {
  }
  return err;
}

// A second hard link would mean that the file is also known elsewhere under another name. The size
// limit, 1 MiB, also bounds the buffer that is allocated for the content.
bool IsTrusted(const struct stat& file) {
  return S_ISREG(file.st_mode) && file.st_nlink == 1 && file.st_size <= kMaxFileSize &&
         (file.st_uid == 0 || file.st_uid == geteuid());
}

}  // namespace

void UpdateReferrals(const google::protobuf::RepeatedPtrField<diva::ExternalNfsServer>& servers) {
  if (!clearReferralsCb || !addReferralsCb) return;
  clearReferralsCb();
  KTRACE(Cidcache, Info, "cleared external nfs servers received new Refs num %d", servers.size());
  std::vector<Referral> referrals;
  for (const auto& server : servers) referrals.push_back({server.name(), server.ips()});
  std::vector<char*> names, ips;
  // The pointers are taken only when the vector is complete: while it grows its strings move, and
  // the characters of a short string may lie inside the string object.
  for (Referral& referral : referrals) {
    names.push_back(referral.name.data());
    ips.push_back(referral.ips.data());
  }
  if (!referrals.empty()) addReferralsCb(servers.size(), names.data(), ips.data());
  // Comes after the callback has returned, since from here on another thread may replace the list
  // and free the strings.
  SetReferralInfoPointers(std::move(referrals));
}

void SetReferralInfoPointers(std::vector<Referral> referrals) {
  std::lock_guard lock(referralinfolock);
  // The old list ends up in the parameter and is freed after the lock is released.
  g_referrals.swap(referrals);
}

ReferralMonitor::~ReferralMonitor() {
  // Only the monitor that has the thread clears the flag; another one would otherwise allow a
  // second thread beside the first.
  if (referralThread_.started()) referralThrActive = false;
}

void ReferralMonitor::Start(uint64_t fsId) {
  if (extnfsInfoPath_.empty()) {
    // Needs at most 28 bytes: 11 for the prefix, 16 hex digits and the final zero.
    char path[32];  // a stream would group the digits as the host's locale does
    snprintf(path, sizeof path, "/tmp/extnfs%lx", fsId);
    extnfsInfoPath_ = path;
  }
  // Test and set in one step, so of two monitors starting at the same time just one gets the
  // thread.
  if (referralThrActive.exchange(true)) return;
  if (int err =
          referralThread_.Start("ReferralMonitor", std::chrono::seconds(g_FetchExportsInterval),
                                [this] { ReferralMonitorThread(); })) {
    referralThrActive = false;
    KTRACE(Cidcache, Err, "Referral Monitor thread start failed %s (%d)", STRERROR(err), err);
  }
}

// One run.
void ReferralMonitor::ReferralMonitorThread() const {
  // Works on a copy, so that UpdateReferrals need not wait for the lock while the program runs.
  std::unique_lock lock(referralinfolock);
  const std::vector<Referral> referrals = g_referrals;
  lock.unlock();
  if (referrals.empty()) return;
  std::string servers;
  // Each server gives its name and its first address: "a" with "ip1,ip2" becomes "a,ip1", and the
  // pieces are joined by commas. Servers beyond the sixteenth are left out.
  for (const Referral& server :
       std::span(referrals).first(std::min(referrals.size(), kMaxServers))) {
    if (!servers.empty()) servers += ',';
    servers +=
        (server.name + ',' + server.ips.substr(0, server.ips.find(','))).substr(0, kMaxPiece);
  }
  const std::string program = InstallPath("/server/getexportsinfo");
  if (Run({program, extnfsInfoPath_, "30", servers}) != 0) {
    const std::string command = program + ' ' + extnfsInfoPath_ + " 30 " + servers;
    KTRACE(Client, Err, "Error executing %s numRefs %zu", command.c_str(), referrals.size());
  }
}

void ReferralMonitor::FillExternalNFSServersInfo(diva::FileServerHeartbeatRequest* request) const {
  const char* path = extnfsInfoPath_.c_str();
  struct stat status;
  // No file is the usual case between two runs, so it is not logged.
  if (extnfsInfoPath_.empty() || lstat(path, &status) != 0) return;
  // Asked of the name, so that nothing strange is opened; and of what was opened.
  const UniqueFd file(IsTrusted(status) ? open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)
                                        : -1);
  if ((file && fstat(file.get(), &status) != 0) || !IsTrusted(status)) {
    KTRACE(Cidcache, Warn, "Ignoring %s: not a small regular file of root or of this user", path);
    return;
  }
  diva::GetNfsExportsResponse* info = request->mutable_extnfsserversinfo();
  // Stands until the content replaces it, so a file that can't be opened or read in full is told
  // as a failure.
  info->set_status(-1);
  if (!file) return;
  std::string bytes(status.st_size, 0);
  if (read(file.get(), bytes.data(), bytes.size()) == status.st_size) {
    (void)info->ParsePartialFromString(bytes);  // as much as it yields
  }
  // Removed so that the same answer is not sent with the next heartbeat too.
  if (unlink(path) != 0) KTRACE(Cidcache, Err, "Error deleting %s", path);
  KTRACE(Cidcache, Debug, "Exports of %d external NFS servers, status %d %s", info->server_size(),
         info->status(), info->errmsg().c_str());
}

}  // namespace kivo::fs
