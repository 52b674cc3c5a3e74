#include "testing/cluster/kivo_home.h"

#include <sstream>

#include "testing/cluster/standin_cluster.h"
#include "testing/temp_home.h"

namespace kivo::fs::standin {

KivoHome::KivoHome(const std::vector<StandInCluster*>& clusters,
                   const std::map<std::string, std::string>& settings) {
  const auto home = std::make_shared<kivo::testing::TempHome>();
  directory_ = home;
  path_ = home->path();

  std::ostringstream list;
  for (StandInCluster* cluster : clusters) {
    const auto& options = cluster->options();
    list << options.name << " secure=" << (options.serverKey.empty() ? "false" : "true");
    for (int i = 0; i < options.divas; ++i) list << " 127.0.0.1:" << cluster->diva(i).port();
    list << "\n";
  }
  home->Write("conf/kivo-clusters.conf", list.str());
  home->Write("conf/dbclient.conf", "");

  std::ostringstream site;
  site << "<configuration>\n";
  for (const auto& [name, value] : settings) {
    site << "<property><name>" << name << "</name><value>" << value << "</value></property>\n";
  }
  site << "</configuration>\n";
  home->Write("hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml", site.str());
}

}  // namespace kivo::fs::standin
