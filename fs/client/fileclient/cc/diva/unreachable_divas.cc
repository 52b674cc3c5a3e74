/*
 * Keeps the unreachable DIVAs of up to eight clusters in one file that is the memory image of a
 * fixed struct. Both Read and Write load the whole file first; one that fails a check counts as an
 * empty image. Read rebuilds the caller's DIVAs from a record within the bounds of its arrays.
 * Write changes one record in the image and replaces the file, so the other clusters' records go
 * along unchanged.
 */
#include "fs/client/fileclient/cc/diva/unreachable_divas.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>

#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/files.h"
#include "fs/common/trace/trace.h"
#include "fs/common/unique_fd.h"

namespace kivo::fs {
namespace {

// The file, byte for byte. The pointers in it mean nothing.
struct unreachableDiva {
  // Room for 256 characters and the closing null.
  char clusterName[257];
  DivaIpPortInfo divaIpPortInfo;
};
struct unreachableDivaInfo {
  static constexpr uint32_t kClusters = 8;

  // The records in use are those below this number; it grows up to eight and does not shrink.
  uint32_t numClusters = 0;
  int32_t lastUsedClusterIdx = 0;  // the next one to be replaced
  unreachableDiva cluster[kClusters] = {};
};
// Eight bytes of header and eight records of 3472 make 27784. The structs are the file format, so
// a changed size would make existing files unreadable.
static_assert(sizeof(unreachableDiva) == 3472 && sizeof(unreachableDivaInfo) == 27784);

// Whoever may replace this library may have written it, too: the service of the host that does runs
// as the owner of the installation.
bool IsTrusted(uid_t owner, bool isShared) {
  struct stat installation;
  return owner == 0 || owner == geteuid() ||
         (isShared && stat(kivo_install_dir().c_str(), &installation) == 0 &&
          owner == installation.st_uid);
}

bool Load(const std::string& path, bool isShared, unreachableDivaInfo* image) {
  // O_NOFOLLOW makes the open fail on a link, and O_NONBLOCK keeps a FIFO without a writer from
  // blocking it. The checks that follow use the descriptor and not the path, so they concern the
  // very file that is read.
  const UniqueFd fd(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!fd || fstat(fd.get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  if (!IsTrusted(status.st_uid, isShared)) return false;
  // A shorter file gives a smaller count and is turned down. The two numbers are used as array
  // bounds by Find and Assign, so the first must be at most 8 and the second from 0 to 7.
  return read(fd.get(), static_cast<void*>(image), sizeof *image) == sizeof *image &&
         image->numClusters <= image->kClusters && image->lastUsedClusterIdx >= 0 &&
         image->lastUsedClusterIdx < static_cast<int>(image->kClusters);
}

// Never null.
std::unique_ptr<unreachableDivaInfo> Load(const std::string& path, bool isShared) {
  auto image = std::make_unique<unreachableDivaInfo>();
  if (Load(path, isShared, image.get())) return image;
  KTRACE(Cidcache, Debug, "Persisted diva infomation not available");
  // A new image, because the failed attempt may have left part of the file in the first one.
  return std::make_unique<unreachableDivaInfo>();
}

unreachableDiva* Find(unreachableDivaInfo* image, const std::string& cluster) {
  for (uint32_t i = 0; i < image->numClusters; ++i) {
    unreachableDiva& record = image->cluster[i];
    // Bounded by the field, as a name from the file may lack its closing null.
    if (strncmp(record.clusterName, cluster.c_str(), sizeof record.clusterName) == 0) {
      return &record;
    }
  }
  return nullptr;
}

// Fills free records first, then replaces them in a ring. The ninth cluster takes record 0 and
// leaves the index at 1; after 7 it returns to 0. Rewriting a known cluster does not pass through
// here, so its age stays that of its first writing.
unreachableDiva* Assign(unreachableDivaInfo* image) {
  if (image->numClusters < image->kClusters) return &image->cluster[image->numClusters++];
  unreachableDiva* record = &image->cluster[image->lastUsedClusterIdx];
  image->lastUsedClusterIdx = (image->lastUsedClusterIdx + 1) % image->kClusters;
  return record;
}

}  // namespace

UnreachableDivas::UnreachableDivas(bool isHostStatsLocal)
    : path_(std::string(directory) + "/unreachableDivas"), isShared_(isHostStatsLocal) {
  if (!isShared_) path_ += "." + std::to_string(getuid());
}

void UnreachableDivas::Read(const std::string& cluster, DivaIpPortInfo* unreachable) const {
  *unreachable = DivaIpPortInfo();
  const auto image = Load(path_, isShared_);
  const unreachableDiva* record = Find(image.get(), cluster);
  if (!record) return;

  const DivaIpPortInfo& info = record->divaIpPortInfo;
  // The addresses of all DIVAs lie in one row: with counts of 2 and 1, the second DIVA's address
  // is at position 2.
  const IpAddr* ip = info.divaIps;
  for (int i = 0; i < info.numDivas && i < info.kMaxDivas; ++i) {
    const int count = info.numIpsPerDiva[i];
    // A count below zero or beyond the rest of the row ends the reading; the DIVAs before it are
    // kept.
    if (count < 0 || count > std::end(info.divaIps) - ip) break;
    // AddDiva sets up the result's own pointers, since those in the file are of no use.
    unreachable->AddDiva({ip, static_cast<size_t>(count)}, info.divaPort[i]);
    ip += count;
  }
  if (info.numAdditionalIpPorts > 0 && info.numAdditionalIpPorts < info.kMaxDivas) {
    unreachable->numAdditionalIpPorts = info.numAdditionalIpPorts;
  }
}

int UnreachableDivas::Write(const std::string& cluster, const DivaIpPortInfo& unreachable) const {
  // A name of 257 bytes would fill the field and leave no closing null.
  if (cluster.size() >= sizeof unreachableDiva::clusterName) return ENAMETOOLONG;
  // Other processes may still write between our reading and our writing: the last one wins.
  static std::mutex mutex;
  // The mutex is one for the whole process. Without it two threads could load the same image, and
  // the later one would wipe out the record of the earlier.
  std::lock_guard lock(mutex);
  const auto image = Load(path_, isShared_);
  unreachableDiva* record = Find(image.get(), cluster);
  if (!record) record = Assign(image.get());
  // Anybody may read the file, so it gets no pointers and nothing that lay between the fields.
  memset(static_cast<void*>(record), 0, sizeof *record);
  // Copies no closing null; the cleared record already has it.
  cluster.copy(record->clusterName, cluster.size());
  DivaIpPortInfo& info = record->divaIpPortInfo;
  info = unreachable;
  // This has to follow the assignment, which brings in pointers into this process's memory.
  memset(info.divaIpsIdx, 0, sizeof info.divaIpsIdx);
  for (IpAddr& ip : info.divaIps) {
    // The first byte after _ipflags; from there to the end of the struct may lie leftover memory.
    constexpr size_t kEnd = offsetof(IpAddr, _ipflags) + sizeof ip._ipflags;
    memset(reinterpret_cast<char*>(&ip) + kEnd, 0, sizeof ip - kEnd);
  }

  const int err = ReplaceFile(
      path_, {reinterpret_cast<const char*>(image.get()), sizeof(unreachableDivaInfo)}, 0644);
  if (err != 0) KTRACE(Cidcache, Err, "Failed to write to file:%s err: %d", path_.c_str(), err);
  return err;
}

uint64_t UnreachableDivas::DivaInfoFileModTime() const {
  struct stat status;
  return stat(path_.c_str(), &status) == 0 ? status.st_mtime : 0;
}

}  // namespace kivo::fs
