#include "testing/cluster/kivo_home.h"

#include <fcntl.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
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
        // Size 0 without flags only looks the segment up, so nothing happens when none was made.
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
    // GiveTickets goes through this map, so clusters without a key get no ticket.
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
  // The script writes to a second file and renames it, so a reader never finds half of the
  // arguments. It needs the mode to be run as a program.
  chmod(home->Write("server/getexportsinfo", script).c_str(), 0755);

  std::ostringstream site;
  site << "<configuration>\n";
  for (const auto& [name, value] : settings) {
    site << "<property><name>" << name << "</name><value>" << value << "</value></property>\n";
  }
  site << "</configuration>\n";
  home->Write("hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml", site.str());

  // This holds for the whole process, so the home made last decides.
  setenv("KIVO_TICKETFILE_LOCATION", (path_ + "/ticket").c_str(), 1);
  if (!serverKeys_.empty()) GiveTickets();
}

void KivoHome::GiveTickets(const Holder& holder, const std::string& cluster) {
  for (const auto& [name, key] : serverKeys_) {
    // An empty name means all clusters. Those passed over keep their tickets, as each change
    // starts from the ones given before.
    if (!cluster.empty() && name != cluster) continue;
    tickets_ = ReplaceEntry(tickets_, name, EncodeEntry(MakeTicket(key, holder)));
  }
  const std::string path = path_ + "/ticket";
  if (ReplaceFile(path, tickets_) != 0) abort();
  // Clients tell a new file by its time, in seconds.
  ticketsTime_ = std::max(time(nullptr), ticketsTime_ + 1);
  // After a file stamped 100, another within the same second gets 101, slightly ahead of the
  // clock.
  const timespec times[] = {{ticketsTime_, 0}, {ticketsTime_, 0}};
  if (utimensat(AT_FDCWD, path.c_str(), times, 0) != 0) abort();
}

}  // namespace kivo::fs::standin
