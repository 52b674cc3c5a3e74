/*
 * Turns the paths that callers give into absolute ones, and reads cluster names and table paths
 * out of them. FullPath strips the scheme with parsePath, then AbsolutePath puts the working
 * directory before what is relative. That directory is one string for the whole process, behind
 * one mutex, filled by setWorkingDirectory or by the first read that finds it empty.
 */
#include "fs/client/fileclient/cc/openfile/paths.h"

#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <optional>

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

std::mutex workingDirMutex;  // guards the directory
// Allocated and never freed, so it can still be used while static objects are destroyed. Callers
// hold workingDirMutex.
std::string& WorkingDir() {
  static auto* directory = new std::string;
  return *directory;
}

}  // namespace

const char* parsePath(const char* uri) {
  if (*uri == '/') return uri;
  const std::string_view text = uri;
  if (SameWord(text.substr(0, 9), "kivofs://")) return strchr(uri + 9, '/');
  if (SameWord(text.substr(0, 7), "kivofs:")) return uri + 7;
  return strstr(uri, "://") ? nullptr : uri;
}

std::string parseClusterName(std::string_view path, bool* uriHasCluster) {
  constexpr std::string_view kClusters = "/kivo/";
  if (path.starts_with(kClusters)) {
    path.remove_prefix(kClusters.size());
    if (uriHasCluster && !path.empty()) *uriHasCluster = true;
    return std::string(NextWord(&path, '/'));
  }
  if (uriHasCluster) *uriHasCluster = false;
  std::optional<FCClusterConfParser> table;
  // The name belongs to the table, so this one must live until the return has copied it.
  if (!ccp) table.emplace();  // the process has none yet
  const char* name = table ? table->GetDefaultClusterName() : getDefaultClusterName();
  return name ? name : "";
}

std::optional<std::string> getTablePath(std::string_view tableName) {
  std::string name(tableName);
  if (name.starts_with('/')) return name;
  // Read once, so that the check and the use see the same table.
  const FCClusterConfParser* table = ccp;
  std::optional<std::string> path;
  if (table && table->tableMappingRules) path = table->tableMappingRules->getTablePath(name);
  if (!path) {
    KTRACE(LibHdfsApiSupport, Err, "No rule to map table %s to KivoDB table path", name.c_str());
  }
  return path;
}

int normalize(std::string* path) {
  if (path->empty()) return EINVAL;
  path->erase(
      std::unique(path->begin(), path->end(), [](char a, char b) { return a == '/' && b == '/'; }),
      path->end());
  // "//a///b//" is "/a/b/" by now and loses its last slash; the size check keeps the root.
  if (path->size() > 1 && path->back() == '/') path->pop_back();
  return 0;
}

std::string getWorkingDirectory() {
  {
    std::lock_guard lock(workingDirMutex);
    if (!WorkingDir().empty()) return WorkingDir();
  }
  // A Java client has started the process. The host tells the name, as when a C program connects:
  // where paths begin must not depend on whether the cluster answers.
  HostUser user;
  if (FindHostUser(getuid(), &user) != 0) user.name = std::to_string(getuid());
  std::lock_guard lock(workingDirMutex);
  // Another thread may have set the directory during the lookup, which ran without the lock; its
  // value stays.
  if (WorkingDir().empty()) WorkingDir() = "/user/" + user.name;
  return WorkingDir();
}

int setWorkingDirectory(const std::string& path) {
  const char* within = parsePath(path.c_str());
  if (!within || !*within) return EINVAL;
  // Takes workingDirMutex for a relative path, so it has to run before the lock below.
  std::string directory = AbsolutePath(within);
  constexpr std::string_view kUser = "$USERNAME";
  if (directory.find(kUser) != std::string::npos) {
    const std::string user = apiCommonGetUserName(getuid());
    // Goes on behind the inserted name, so a name that itself holds "$USERNAME" can't keep the
    // loop going.
    for (size_t at = 0; (at = directory.find(kUser, at)) != std::string::npos; at += user.size()) {
      directory.replace(at, kUser.size(), user);
    }
  }
  std::lock_guard lock(workingDirMutex);
  WorkingDir() = std::move(directory);
  return 0;
}

std::string AbsolutePath(std::string_view path) {
  if (path.starts_with('/')) return std::string(path);
  return getWorkingDirectory().append("/").append(path);
}

int FullPath(const char* path, std::string* full) {
  const char* within = path ? parsePath(path) : nullptr;
  if (!within || !*within) return EINVAL;
  *full = AbsolutePath(within);
  return full->size() > kMaxPath ? ENAMETOOLONG : 0;
}

int SplitPath(std::string_view path, std::string* parent, std::string* leaf) {
  while (path.size() > 1 && path.back() == '/') path.remove_suffix(1);
  // Without a slash this is npos, and npos + 1 wraps to 0: all of "a" is the leaf, and its parent
  // is "/".
  const size_t slash = path.rfind('/');
  *leaf = path.substr(slash + 1);
  if (leaf->empty() || *leaf == "." || *leaf == "..") return EINVAL;
  *parent = slash == 0 || slash == path.npos ? "/" : path.substr(0, slash);
  return 0;
}

int getModeBits(int mode) { return mode & ~FCClusterConfParser::globalUmask; }

}  // namespace kivo::fs
