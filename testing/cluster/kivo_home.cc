#include "testing/cluster/kivo_home.h"

#include <sys/shm.h>
#include <unistd.h>

#include <sstream>

#include "fs/common/files.h"
#include "fs/common/security/key_file.h"
#include "fs/proto/security.pb.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/temp_home.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {

KivoHome::KivoHome(const std::vector<StandInCluster*>& clusters,
                   const std::map<std::string, std::string>& settings) {
  // The file server's port is the key of the segment in which daemons count. No real port is as
  // high as this one, and no other process has it.
  const int statsKey = 0x4b000000 + getpid();
  const std::shared_ptr<kivo::testing::TempHome> home(
      new kivo::testing::TempHome, [statsKey](const kivo::testing::TempHome* made) {
        if (const int id = shmget(statsKey, 0, 0); id >= 0) shmctl(id, IPC_RMID, nullptr);
        delete made;
      });
  directory_ = home;
  path_ = home->path();

  std::ostringstream list;
  for (StandInCluster* cluster : clusters) {
    const auto& options = cluster->options();
    list << options.name << " secure=" << (options.serverKey.empty() ? "false" : "true");
    for (int i = 0; i < options.divas; ++i) list << " 127.0.0.1:" << cluster->diva(i).port();
    list << "\n";
    if (!options.serverKey.empty()) serverKeys_[options.name] = options.serverKey;
  }
  home->Write("conf/kivo-clusters.conf", list.str());
  home->Write("conf/dbclient.conf", "");
  home->Write("conf/yorm.conf", "yorm.server.port=" + std::to_string(statsKey) + "\n");
  home->Write("hostname", "testhost\n");
  home->Write("hostid", (std::ostringstream() << std::hex << statsKey << "\n").str());
  // Notes how it was called, in server/getexportsinfo.args.
  const char* script =
      "#!/bin/sh\nprintf '%s\\n' \"$@\" >\"$0.new\" && mv \"$0.new\" \"$0.args\"\n";
  chmod(home->Write("server/getexportsinfo", script).c_str(), 0755);

  std::ostringstream site;
  site << "<configuration>\n";
  for (const auto& [name, value] : settings) {
    site << "<property><name>" << name << "</name><value>" << value << "</value></property>\n";
  }
  site << "</configuration>\n";
  home->Write("hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml", site.str());

  setenv("KIVO_TICKETFILE_LOCATION", (path_ + "/ticket").c_str(), 1);
  if (!serverKeys_.empty()) GiveTickets(86400);
}

void KivoHome::GiveTickets(int64_t lifetime) {
  std::string tickets;
  for (const auto& [cluster, key] : serverKeys_) {
    tickets = ReplaceEntry(tickets, cluster, EncodeEntry(MakeTicket(key, getuid(), lifetime)));
  }
  if (ReplaceFile(path_ + "/ticket", tickets) != 0) abort();
}

}  // namespace kivo::fs::standin
