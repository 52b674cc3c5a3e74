// Where the installation keeps the files that the library reads.
#pragma once

#include <string>
#include <string_view>

namespace kivo::fs {

// The environment variable KIVO_HOME, else "/opt/kivo/". Read once per process.
const std::string& kivo_install_dir();

// The path of a file below the installation directory. `file` begins with a slash.
std::string InstallPath(std::string_view file);

// The installation's clusters file.
std::string GetClusterConfFile();

// The rest of the first line "key=..." of conf/daemon.conf. Returns 0, ENOENT without the file or
// the line, or EINVAL if the file ends with the "=".
[[nodiscard]] int ReadDaemonSetting(std::string_view key, std::string* value);

// Finds the Hadoop site file. A path given by the caller is looked for below the installation
// directory, then by itself, and holds even when there is no such file: the defaults then apply.
// Without one it is the site file of the installed Hadoop; gives -1, and errno, when that cannot be
// read.
[[nodiscard]] int GetCoreSiteXmlPath(const char* coreSitePath, std::string* path);

std::string GetHadoopVersion();

}  // namespace kivo::fs
