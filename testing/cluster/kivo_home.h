// A temporary installation directory, by which the library finds stand-in clusters. Make it before
// anything of the library runs: it sets KIVO_HOME, which the library reads once.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "testing/ticket.h"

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

  // Renews the ticket file for one secure cluster, or for all: for another user, with other groups,
  // or with the right to act for others. Running clients notice at their next look. The constructor
  // gives this process's user the first tickets.
  void GiveTickets(const Holder& holder = {}, const std::string& cluster = "");

 private:
  std::shared_ptr<void> directory_;  // removes it
  std::string path_;
  std::map<std::string, std::string> serverKeys_;  // by cluster
  std::string tickets_;                            // the file
  time_t ticketsTime_ = 0;
};

}  // namespace kivo::fs::standin
