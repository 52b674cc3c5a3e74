// A temporary installation directory, by which the library finds stand-in clusters. Make it before
// anything of the library runs: it sets KIVO_HOME, which the library reads once.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace kivo::fs::standin {

class StandInCluster;

class KivoHome {
 public:
  // The first cluster is the default one. `settings` go into the client's site file, like
  // {"fs.kivo.io.remoteonly", "true"}, which has data travel on the wire though the servers are on
  // this host.
  explicit KivoHome(const std::vector<StandInCluster*>& clusters,
                    const std::map<std::string, std::string>& settings = {});

  const std::string& path() const { return path_; }

  // Gives this process's user new tickets for the secure clusters, valid for `lifetime` seconds.
  // The constructor gives the first, for a day.
  void GiveTickets(int64_t lifetime);

 private:
  std::shared_ptr<void> directory_;  // removes it
  std::string path_;
  std::map<std::string, std::string> serverKeys_;  // by cluster
};

}  // namespace kivo::fs::standin
