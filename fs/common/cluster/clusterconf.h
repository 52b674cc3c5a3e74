// The clusters file: which clusters there are, and the DIVA hosts through which each is entered.
//
// One line a cluster, the first being the default one; "#" begins a comment. The words of a line
// are separated by blanks: the cluster's name, then, in any order, its options (name=value, see
// cluster_options.h) and its hosts. A host is a list of addresses separated by ";", each
// [name,]address[:port]:
//
//   c1 secure=true 10.0.0.1:7222;10.0.1.1 [fe80::1]:7222 diva3,10.0.0.3:5181
//
// An address may be a host name, for which parsing waits for the system's resolver.
#pragma once

#include <cstdint>
#include <istream>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/export.h"
#include "fs/common/net/ipaddr.h"

namespace kivo::fs {

uint64_t HashCode(std::string_view text);

// Reads four numbers separated by dots, unchecked, into an IPv4 number; 0 and false without them.
KIVO_EXPORT bool ConvertIP(const char* ipaddr, uint32_t* ip);

// One host of a cluster's location database. All its addresses share a port.
class KIVO_EXPORT DIVAHost {
 public:
  static constexpr size_t kMaxIps = 16;
  static constexpr int kDefaultPort = 7222;

  DIVAHost() = default;
  explicit DIVAHost(std::string_view word);

  // Adds one address, which may bring the host's name and port along. False when it is none.
  bool ParseDivaInfo(std::string_view item);
  // Adds the IPv4 address of a name.
  bool ResolveName(const std::string& hostname);

  const std::string& GetHostName() const { return host_; }  // empty for a host without a name
  int GetPort() const { return port_; }
  int GetNumIps() const { return static_cast<int>(ips_.size()); }
  const IpAddr& GetOneIP(int index) const { return ips_[index]; }
  const std::vector<IpAddr>& GetIPs() const { return ips_; }
  bool ContainsIP(const IpAddr& ip) const;

 private:
  std::string host_;
  std::vector<IpAddr> ips_;
  int port_ = kDefaultPort;
};

// One cluster.
class KIVO_EXPORT ClusterConfEntry {
 public:
  static constexpr size_t kMaxHosts = 128;

  ClusterConfEntry() = default;
  explicit ClusterConfEntry(std::string_view name) : name_(name) {}

  enum class Options { kKeep, kSkip };

  // Reads a line without its line feed. False when it describes no cluster: it names none, gives
  // no host with an address, or has an option that is refused. Hosts beyond `maxHosts` are left
  // out. Unless skipped, the options go to the process's cluster options.
  bool Parse(std::string_view line, size_t maxHosts = kMaxHosts, Options options = Options::kKeep);

  // Adds a host, unless it has no address.
  void AddHost(std::string_view word);

  // After Parse has failed: the line names a cluster, but none of its hosts has an address just
  // now.
  bool lacksAddresses() const { return lacksAddresses_; }

  const std::string& GetClusterName() const { return name_; }
  const std::vector<DIVAHost>& GetDIVAHosts() const { return vec_; }
  uint64_t GetHash() const { return hash_; }  // of the line, in the cluster table of the name

  bool ContainsIP(const IpAddr& ip, int port) const;

 protected:
  uint64_t hash_ = 0;

 private:
  std::string name_;
  std::vector<DIVAHost> vec_;
  bool lacksAddresses_ = false;
};

// Reads the clusters file for one answer: make it, ask, and drop it. What it hands out lives until
// the next question. One thread at a time. Messages go to standard output.
class KIVO_EXPORT ClusterConfParser {
 public:
  using Options = ClusterConfEntry::Options;

  // Null reads the installation's clusters file. A file that cannot be opened has no entries.
  explicit ClusterConfParser(const char* confFile, Options options = Options::kKeep);
  // Reads a text in place of a file.
  ClusterConfParser(const char* confStr, int confStrSize);

  const ClusterConfEntry* GetNextEntry();
  // These two begin at the top. A cluster is found by its name in any case.
  const char* GetDefaultClusterName();
  const ClusterConfEntry* FindEntry(const char* clustername);

  bool ClusterContainsIP(const char* clustername, const IpAddr& ip, int port);

  // Reads another file from now on; when that fails, none.
  bool SetNewClusterConfFile(const char* confFile);

  void rewind();

 private:
  bool Open(const std::string& path);

  std::unique_ptr<std::istream> conf_;
  Options options_;
  ClusterConfEntry entry_;
};

// Takes the next line that may describe a cluster: neither empty nor a comment. `number` counts all
// lines.
bool GetNextClusterLine(std::istream& conf, std::string* line, int* number = nullptr);

}  // namespace kivo::fs
