// The clusters that this process may reach, and the client settings of the Hadoop site file.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <ctime>
#include <deque>
#include <iosfwd>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/cluster/clusterconf.h"
#include "fs/common/cluster/tablemapping.h"
#include "fs/common/export.h"

namespace kivo::fs {

class KivClient;
struct DivaIpPortInfo;

// One cluster of the table, with the client objects that this process has for it. Any thread may
// use it; its name and hosts never change.
class FCClusterConfEntry : public ClusterConfEntry {
 public:
  static constexpr size_t kMaxHosts = 12;

  explicit FCClusterConfEntry(ClusterConfEntry entry) : ClusterConfEntry(std::move(entry)) {
    hash_ = HashCode(GetClusterName());
  }

  // The file client and the key-value store client; null before one is set.
  std::shared_ptr<KivClient> GetClient() const;
  std::shared_ptr<KivClient> GetKVClient() const;
  void SetClient(std::shared_ptr<KivClient> client);
  void SetKVClient(std::shared_ptr<KivClient> client);

 private:
  mutable std::mutex mutex_;  // guards the two below
  std::shared_ptr<KivClient> client_;
  std::shared_ptr<KivClient> kvClient_;
};

// The table. Filled from the clusters file, it grows when callers ask for clusters that it does
// not hold yet: from the file, from DNS, or for a host named by the caller. Entries are never
// removed, so they stay valid as long as the table; the first of a name is the one that counts.
//
// Any thread may use it. The settings are read once, before the table is shared.
class KIVO_EXPORT FCClusterConfParser {
 public:
  // Reads the installation's clusters file, and the site file as GetCoreSiteXmlPath finds it. When
  // that finds none the table stays empty.
  explicit FCClusterConfParser(const char* coreSitePath = nullptr);
  FCClusterConfParser(const char* clusterConfPath, bool initGT, bool parseConfOptions,
                      const char* coreSitePath = nullptr);

  // What the table begins with. Does nothing once the clusters file was read, so whoever connects
  // can try again: a service may start before its files are there. One that comes late counts from
  // its first line on: while it is empty, somebody is about to write it.
  void ReadClusters(bool mayBeEmpty = false);

  // Each returns null when there is no such cluster. Names are compared in any case.
  FCClusterConfEntry* LookupCluster(const char* cluster);
  // By the name or an address of one of its hosts. Without a port, `host` is a cluster's name.
  FCClusterConfEntry* LookupCluster(const char* host, uint16_t tport);
  // The same for a host whose address may be known already.
  FCClusterConfEntry* LookupCluster(const char* host, uint16_t tport,
                                    std::optional<IpAddr> address);
  // Whether a cluster is known from the site file alone, or from a caller of AddCluster or
  // AddKivoDBCluster.
  bool IsOnlyNamed(const FCClusterConfEntry& entry) const;
  FCClusterConfEntry* GetDefaultClusterEntry();
  const char* GetDefaultClusterName();

  // Whether a cluster, its name given exactly, has a host with this address and port.
  bool ClusterContainsIP(const char* clustername, const IpAddr& ip, int port);

  // Fills in the addresses of a cluster's hosts and returns their number.
  static int GetClusterHostPorts(const FCClusterConfEntry* cce, DivaIpPortInfo* divaIpPortInfo);

  // A client that is null changes nothing.
  static void SetClient(FCClusterConfEntry* cce, std::shared_ptr<KivClient> clnt);
  static void SetKVClient(FCClusterConfEntry* cce, std::shared_ptr<KivClient> clnt);

  // These add a cluster, also when there is one of that name, and return null when none came of
  // it: for a line of the clusters file, and for a single host.
  FCClusterConfEntry* ParseAndAddCluster(std::string_view line);
  FCClusterConfEntry* AddCluster(const char* host, int port);
  // The same for the host of a URI kivofs://host:port. EINVAL for any other URI.
  [[nodiscard]] int ParseURI(const char* uri);
  // The host and the port, the usual one if there is none. The host may be empty.
  [[nodiscard]] static int SplitURI(const char* uri, std::string* host, uint16_t* port);

  // Adds the clusters of the file that the table does not know. -1 when it cannot be opened.
  [[nodiscard]] int RefreshClusters();
  // The same, and lists the clusters of the file, at most `num`.
  [[nodiscard]] int GetClusters(size_t num, std::vector<std::string>* names);
  // Reads another file from now on. The clusters known stay.
  bool SetNewClusterConfFile(const char* confFile);
  // The file that it was made with, and that which it reads.
  const std::string& LocalConfFile() const { return localConfFile_; }
  std::string ConfFile() const;
  // Has the default cluster tell the members of its group, so that the next refresh finds them. 0,
  // -1 without a client of that cluster, or the status of its answer. Defined with the clients, in
  // openfile/client_registry.cc.
  int UpdateClustersFromGNS();
  // Moves a file of the group into its place, for all to read. 0 or -1.
  [[nodiscard]] static int RenameGlobalClusterConfFile(const std::string& source,
                                                       const std::string& destination);
  // 1 when the file has changed since the last question, 0 when not, -1 when it cannot be told.
  int isFileModified();

  // Adds the clusters that DNS has for a name: each TXT record is a line of a clusters file. What
  // the clusters file says of a cluster always wins. -1 when DNS gave no answer.
  [[nodiscard]] int LookupClusterInDns(const char* cluster);
  [[nodiscard]] int AddClustersOfDnsAnswer(std::span<const uint8_t> answer);

  // For a list "host[:port],host[:port],...": the cluster that has one of them, and a new one. The
  // first also takes a cluster's name.
  FCClusterConfEntry* LookupKivoDBCluster(const char* hosts);
  FCClusterConfEntry* AddKivoDBCluster(const char* hosts);

  // What the site file sets.
  bool disableNameCache = false;
  bool umaskPresentInConf = false;
  bool chunkSizePresentInConf = false;
  uint64_t chunkSize = 0;            // holds when it is present
  uint64_t fuseChunkSize = 2 << 20;  // counts, not that of KivClientInitParams
  bool useKivoTableMappingRules = true;
  bool hbaseAvailable = false;       // no effect
  bool bailOutOnLibMismatch = true;  // counts, not that of KivClientInitParams
  std::string workingDir;            // no effect: that of InterfaceOptions counts
  std::optional<KivoTableMappingRules> tableMappingRules;
  static inline std::atomic<int> globalUmask = 022;

  std::atomic<bool> initSuccess = false;  // the clusters file was read

 private:
  void Init(bool initGT, bool parseConfOptions, const char* coreSitePath);
  void ApplySetting(const char* name, const char* value);
  static std::string NameOnLine(std::string_view line);
  [[nodiscard]] int OpenConfFile(std::ifstream* conf) const;
  bool IsConfigured(const std::string& cluster);
  std::vector<FCClusterConfEntry*> Entries();
  // What an earlier one says of a host wins. With clusterTableMutex_ held.
  std::array<std::deque<FCClusterConfEntry>*, 4> Lists() {
    return {&clusterTable_, &ofSiteFile_, &ofDns_, &named_};
  }
  FCClusterConfEntry* Append(ClusterConfEntry entry, std::deque<FCClusterConfEntry>* list);

  const std::string localConfFile_;
  mutable std::mutex clusterTableMutex_;         // guards what follows
  std::deque<FCClusterConfEntry> clusterTable_;  // of the clusters file
  std::deque<FCClusterConfEntry> ofSiteFile_;
  std::deque<FCClusterConfEntry> ofDns_;
  std::deque<FCClusterConfEntry> named_;  // by callers only
  std::string clusterConfFile_;

  // The site file's cluster, else the first of the clusters file. If its hosts had no address then,
  // no other takes its place as the default one: that would have the files of one cluster go to
  // another. Set once.
  std::string default_;

  std::atomic<time_t> lastModified_ = 0;
};

// The table of the process, made by the library's start-up and never destroyed.
extern std::atomic<FCClusterConfParser*> ccp;

}  // namespace kivo::fs
