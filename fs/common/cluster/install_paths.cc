/*
 * Builds the paths of files below the installation directory, reads the daemon's settings and
 * chooses the Hadoop site file. The directory is settled on the first call of kivo_install_dir and
 * InstallPath joins file names to it. GetHadoopVersion supplies the first candidate for the site
 * file and the built-in version the second.
 */
#include "fs/common/cluster/install_paths.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

constexpr char kDefaultHadoopVersion[] = "3.3.4";

std::string SiteFileOfHadoop(const std::string& version) {
  return InstallPath("/hadoop/hadoop-" + version + "/etc/hadoop/core-site.xml");
}

// GetCoreSiteXmlPath uses the errno that a failed open leaves, so nothing may come between the
// two.
bool IsReadable(const std::string& path) { return std::ifstream(path).is_open(); }

}  // namespace

const std::string& kivo_install_dir() {
  // Stays for the library's threads, which run while the process ends.
  static const std::string& dir = *[] {
    const char* home = getenv("KIVO_HOME");
    return new std::string(home != nullptr ? home : "/opt/kivo/");
  }();
  return dir;
}

std::string InstallPath(std::string_view file) {
  std::string path = kivo_install_dir();
  // "/opt/kivo/" and "/conf" would otherwise give two slashes.
  if (path.ends_with('/')) path.pop_back();
  return path.append(file);
}

std::string GetClusterConfFile() {
  const std::string path = InstallPath("/conf/kivo-clusters.conf");
  KTRACE(Client, Debug, "ClusterConf file being used is: %s", path.c_str());
  return path;
}

int ReadDaemonSetting(std::string_view key, std::string* value) {
  std::string text;
  if (ReadFile(InstallPath("/conf/daemon.conf"), &text) != 0) return ENOENT;
  const std::string start = std::string(key) + "=";
  for (std::string_view rest = text, line; !(line = NextWord(&rest, "\r\n")).empty();) {
    // The "=" is part of the comparison, so key "a" doesn't match "ab=1".
    if (!line.starts_with(start)) continue;
    *value = line.substr(start.size());
    // An empty value is an error only if no text is left after it.
    return value->empty() && rest.empty() ? EINVAL : 0;
  }
  return ENOENT;
}

int GetCoreSiteXmlPath(const char* coreSitePath, std::string* path) {
  if (coreSitePath != nullptr) {
    *path = kivo_install_dir() + coreSitePath;
    if (IsReadable(*path)) return 0;
    KTRACE(Client, Warn, "Unable to open file %s, try opening %s", path->c_str(), coreSitePath);
    *path = coreSitePath;
    if (!IsReadable(*path)) {
      KTRACE(Client, Warn, "Unable to open file %s, applying default options", coreSitePath);
    }
    return 0;
  }
  int err = ENOENT;
  std::string unread;  // the one that is there, if any
  for (const std::string& version : {GetHadoopVersion(), std::string(kDefaultHadoopVersion)}) {
    *path = SiteFileOfHadoop(version);
    if (IsReadable(*path)) return 0;
    // An error other than ENOENT is kept: if the first file can't be opened and the second is
    // missing, the first is reported.
    if (err != ENOENT) continue;
    err = errno;
    unread = *path;
  }
  TellUser("GetCoreSiteXmlPath: could not open " + unread + " errno " + std::to_string(err) + ", " +
           STRERROR(err));
  errno = err;
  return -1;
}

std::string GetHadoopVersion() {
  std::ifstream file(InstallPath("/hadoop/hadoopversion"));
  if (!file) return kDefaultHadoopVersion;
  char text[80];
  file.read(text, sizeof text);
  std::string version(text, file.gcount());
  // Blanks inside go too: "3.4 .1\n" becomes "3.4.1". isspace needs an unsigned char, as negative
  // values are undefined.
  std::erase_if(version, [](unsigned char c) { return isspace(c) != 0; });
  return version;
}

}  // namespace kivo::fs
