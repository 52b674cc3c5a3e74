#include "testing/cluster/kivo_home.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "testing/cluster/standin_cluster.h"

namespace kivo::fs::standin {
namespace {

// Made with its directories.
std::ofstream File(const std::filesystem::path& path) {
  std::filesystem::create_directories(path.parent_path());
  return std::ofstream(path);
}

}  // namespace

KivoHome::KivoHome(std::vector<StandInCluster*> clusters,
                   const std::map<std::string, std::string>& settings) {
  char directory[] = "/tmp/kivo.XXXXXX";  // short: the library keeps the path in small buffers
  if (!mkdtemp(directory)) abort();
  path_ = directory;

  std::ofstream list = File(path_ + "/conf/kivo-clusters.conf");
  for (StandInCluster* cluster : clusters) {
    const auto& options = cluster->options();
    list << options.name << " secure=" << (options.serverKey.empty() ? "false" : "true");
    for (int i = 0; i < options.divas; ++i) {
      list << " 127.0.0.1:" << cluster->diva(i).port();
    }
    list << "\n";
  }

  File(path_ + "/conf/dbclient.conf") << "";

  std::ofstream site = File(path_ + "/hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml");
  site << "<configuration>\n";
  for (const auto& [name, value] : settings) {
    site << "<property><name>" << name << "</name><value>" << value << "</value></property>\n";
  }
  site << "</configuration>\n";

  setenv("KIVO_HOME", path_.c_str(), 1);
}

KivoHome::~KivoHome() {
  std::error_code ignored;  // what cannot be removed stays behind in /tmp
  std::filesystem::remove_all(path_, ignored);
}

}  // namespace kivo::fs::standin
