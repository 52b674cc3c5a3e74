/*
 * Holds the cluster table in four lists, one for each source of a cluster, and fills it in two
 * steps. Init applies the site file's settings, which may name a default cluster, then
 * ReadClusters takes in the clusters file, once for the life of the table. Lookups copy the entry
 * pointers under clusterTableMutex_ and compare names, hosts and addresses without it, so slow
 * address lookups hold up no other thread. Later additions go through Append, which puts an entry
 * at the end of one list. That mutex is not recursive: code that holds it must not call ConfFile,
 * Entries or another method that locks it.
 */
#include "fs/common/cluster/clustertable.h"

#include <sys/stat.h>
#include <uriparser/Uri.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/cluster/site_file.h"
#include "fs/common/errors.h"
#include "fs/common/trace/client_tracing.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

using Table = FCClusterConfParser;

constexpr int64_t kMaxFuseChunkSize = 256 << 20;
// Stands apart from kSettings because ApplySetting acts on this key even when its value is null:
// the rules are then cleared.
constexpr char kMappingsKey[] = "hbase.table.namespace.mappings";

// Reading stops at the first character that is no digit, so "64k" gives 64, and text without a
// number gives 0. A value too large for 64 bits becomes the largest int64_t.
int64_t Number(const char* value) { return strtoll(value, nullptr, 10); }

// Chunks end where pages do. In a directory of another chunk size no file can be written.
void SetChunkSize(Table& table, const char* value) {
  constexpr int64_t kPageSize = 8192;
  // Text without a number gives 0, which passes this test and fails the next, so it is dropped
  // without a trace. 65536 is 8 pages and is taken; 10000 leaves a rest of 1808 and is logged. In
  // both cases an earlier size stays.
  if (Number(value) % kPageSize != 0) {
    KTRACE(LibHdfsFCClusterConf, Err, "A block size of %s is ignored: not a multiple of 8192 bytes",
           value);
  } else if (Number(value) > 0) {
    table.chunkSize = Number(value);
    table.chunkSizePresentInConf = true;
  }
}

void SetUmask(Table& table, const char* value) {
  const auto mask = static_cast<int32_t>(Number(value));
  // A mask that is not positive leaves both the old mask and the flag alone, so dfs.umask can
  // still supply one. The mask is static and thus shared by all tables of the process.
  if (mask <= 0) return;
  Table::globalUmask = mask;
  table.umaskPresentInConf = true;
}

// The entry is named after its endpoint: "db1" and 7000 give the cluster "db1:7000". Init relies
// on this form when it cuts the port off the default name again.
ClusterConfEntry SingleHost(const char* host, int port) {
  const std::string endpoint = host + (":" + std::to_string(port));
  ClusterConfEntry entry(endpoint);
  entry.AddHost(endpoint);
  return entry;
}

// The keys of the site file that concern the table, and what they do. Other readers take the rest.
constexpr struct {
  const char* name;
  // ApplySetting calls this with a value that is never null, so the functions below need not
  // check.
  void (*apply)(Table& table, const char* value);
} kSettings[] = {
    // The URI of another file system names no cluster of ours.
    {"fs.default.name", [](Table& table, const char* value) { (void)table.ParseURI(value); }},
    {"fs.kivo.disable.namecache",
     [](Table& table, const char* value) { table.disableNameCache |= SameWord(value, "true"); }},
    {"fs.kivo.trace", [](Table&, const char* value) { SetClientTracing(value); }},
    {"fs.kivo.block.size", SetChunkSize},
    {"dfs.block.size",
     [](Table& table, const char* value) {
       // The result is the same whichever of the two keys comes first in the file: after
       // fs.kivo.block.size this one is skipped, and before it this one is overwritten. A refused
       // size does not set the flag, so the other key still counts.
       if (!table.chunkSizePresentInConf) SetChunkSize(table, value);
     }},
    {"fs.kivo.fuseshard.chunksize",
     [](Table& table, const char* value) {
       const int64_t size = Number(value);
       // Sizes from 1 to 268435456 bytes are taken; any other keeps the size set before.
       if (size > 0 && size <= kMaxFuseChunkSize) table.fuseChunkSize = size;
     }},
    {"fs.kivo.bailout.on.library.mismatch",
     [](Table& table, const char* value) {
       // Only the word "false" switches this off, and once off it stays off, whatever a repeated
       // key says.
       table.bailOutOnLibMismatch &= !SameWord(value, "false");
     }},
    {"dfs.umaskmode", SetUmask},
    {"dfs.umask",
     [](Table& table, const char* value) {
       if (!table.umaskPresentInConf) SetUmask(table, value);
     }},
    {"fs.kivo.working.dir", [](Table& table, const char* value) { table.workingDir = value; }},
    {"hbase.mappingrule.impl",
     [](Table& table, const char* value) {
       table.useKivoTableMappingRules = SameWord(value, "com.kivo.fs.KivoTableMappingRules");
     }},
    {"hbase.available",
     [](Table& table, const char* value) { table.hbaseAvailable = SameWord(value, "true"); }},
};

}  // namespace

std::atomic<FCClusterConfParser*> ccp = nullptr;

// Returns a second owner of the client, so a caller can go on using it while another thread
// replaces it with SetClient.
std::shared_ptr<KivClient> FCClusterConfEntry::GetClient() const {
  std::lock_guard lock(mutex_);
  return client_;
}

std::shared_ptr<KivClient> FCClusterConfEntry::GetKVClient() const {
  std::lock_guard lock(mutex_);
  return kvClient_;
}

// The client replaced goes with the argument, after the lock: its end joins threads.
void FCClusterConfEntry::SetClient(std::shared_ptr<KivClient> client) {
  std::lock_guard lock(mutex_);
  client_.swap(client);
}

void FCClusterConfEntry::SetKVClient(std::shared_ptr<KivClient> client) {
  std::lock_guard lock(mutex_);
  kvClient_.swap(client);
}

FCClusterConfParser::FCClusterConfParser(const char* coreSitePath)
    : FCClusterConfParser(GetClusterConfFile().c_str(), true, true, coreSitePath) {}

// The path must not be null. Both members begin with it, but only clusterConfFile_ follows
// SetNewClusterConfFile later.
FCClusterConfParser::FCClusterConfParser(const char* clusterConfPath, bool initGT,
                                         bool parseConfOptions, const char* coreSitePath)
    : localConfFile_(clusterConfPath), clusterConfFile_(clusterConfPath) {
  Init(initGT, parseConfOptions, coreSitePath);
}

// The order matters: tracing starts before anything is logged, and the site file is read before
// the clusters file, because ReadClusters picks a default cluster only if none is set yet.
void FCClusterConfParser::Init(bool initGT, bool parseConfOptions, const char* coreSitePath) {
  if (initGT) InitGT(nullptr, nullptr, kTraceTextLength);
  if (parseConfOptions) {
    std::string path;
    // Leaves initSuccess false, so a later call of ReadClusters can still fill the table.
    if (GetCoreSiteXmlPath(coreSitePath, &path) != 0) return;
    const std::string fault = ReadSiteFile(
        path, [this](const char* name, const char* value) { ApplySetting(name, value); });
    if (!fault.empty()) {
      TellUser("All settings of " + path + " are ignored, for it can't be read: " + fault);
    }
  }
  // The pointer stays good while other lists grow, and also if this one did, since appending to a
  // deque moves no element. If the site file names several clusters, the first counts.
  const FCClusterConfEntry* site = ofSiteFile_.empty() ? nullptr : &ofSiteFile_.front();
  if (site) default_ = site->GetClusterName();
  ReadClusters(/*mayBeEmpty=*/true);
  if (!site) return;
  // The clusters file may know the host's cluster: by the name that its tickets have, and as secure
  // or not.
  const std::string host = default_.substr(0, default_.rfind(':'));
  // There is a first host, because Append refuses an entry without any.
  const DIVAHost& diva = site->GetDIVAHosts().front();
  // Lists() puts the clusters file first, so its cluster is found before the site file's own
  // entry. If only the latter matches, the default name stays as it is.
  const auto* known = LookupCluster(host.c_str(), diva.GetPort(), diva.GetOneIP(0));
  if (known) default_ = known->GetClusterName();
}

// Parses into a local vector without the lock, since finding addresses may take long, and moves
// the result into the table in one step at the end.
void FCClusterConfParser::ReadClusters(bool mayBeEmpty) {
  // Stays silent when the table has a cluster from another source, for then the missing file
  // leaves the user with something to connect to.
  const auto tellIfNoneIsKnown = [this](const std::string& why) {
    if (!GetDefaultClusterName()) TellUser("No cluster is known: " + ConfFile() + why);
  };
  std::ifstream conf;
  if (int err = OpenConfFile(&conf)) {
    return tellIfNoneIsKnown(std::string(" can't be read: ") + STRERROR(err));
  }
  std::vector<ClusterConfEntry> clusters;
  std::string first;  // also without an address
  int number = 0;
  for (std::string line; GetNextClusterLine(conf, &line, &number);) {
    ClusterConfEntry entry;
    const bool isGood = entry.Parse(line, FCClusterConfEntry::kMaxHosts);
    // A line whose hosts merely lack addresses still gives the default name. If the lines name "a"
    // and "b" and only "b" has an address, the default is "a", and GetDefaultClusterEntry tries
    // later to add it.
    if (first.empty() && (isGood || entry.lacksAddresses())) first = entry.GetClusterName();
    if (isGood) {
      clusters.push_back(std::move(entry));
      continue;
    }
    TellUser("Line " + std::to_string(number) + " of " + ConfFile() + " is left out: " +
             (entry.lacksAddresses()
                  ? "no host of the cluster " + entry.GetClusterName() + " has an address"
                  : "it has an option that is refused, or names no host"));
  }
  // Returns before initSuccess is set, so the next call reads the file again.
  if (first.empty() && !mayBeEmpty) return tellIfNoneIsKnown(" names none");
  // Comes last, so that clusters of the file win a search by port and address. It never becomes
  // `first`; yet with an empty file and no site cluster, GetDefaultClusterName falls back to it.
  clusters.push_back(SingleHost("127.0.0.1", DIVAHost::kDefaultPort));
  SetClusterConfParsingDone();
  std::lock_guard lock(clusterTableMutex_);
  // Tested and set under the lock, so of several threads that parsed the file just one adds its
  // clusters; the others drop theirs.
  if (initSuccess.exchange(true)) return;  // another thread was faster
  if (default_.empty()) default_ = first;
  for (ClusterConfEntry& entry : clusters) clusterTable_.emplace_back(std::move(entry));
}

void FCClusterConfParser::ApplySetting(const char* name, const char* value) {
  if (SameWord(name, kMappingsKey)) {
    // Reset comes first, so a repeated key replaces the earlier rules instead of adding to them.
    // The flag tested next is the one that holds when this key is read.
    tableMappingRules.reset();
    if (value == nullptr || !useKivoTableMappingRules) return;
    tableMappingRules.emplace(value);
    tableMappingRules->dumpAllRules();
  } else if (value != nullptr) {
    for (const auto& setting : kSettings) {
      if (SameWord(name, setting.name)) setting.apply(*this, value);
    }
  }
}

// A copy of the list, to be walked without the lock: entries neither move nor go.
std::vector<FCClusterConfEntry*> FCClusterConfParser::Entries() {
  // Only the pointers are copied. An entry appended after this call is missing from the copy.
  std::lock_guard lock(clusterTableMutex_);
  std::vector<FCClusterConfEntry*> entries;
  for (auto* list : Lists()) {
    for (FCClusterConfEntry& entry : *list) entries.push_back(&entry);
  }
  return entries;
}

// Follows the order of Lists(), so of several entries with one name the clusters file's comes
// first, and one named by callers last.
FCClusterConfEntry* FCClusterConfParser::LookupCluster(const char* cluster) {
  if (cluster == nullptr || *cluster == 0) return nullptr;
  for (FCClusterConfEntry* entry : Entries()) {
    if (SameWord(entry->GetClusterName(), cluster)) return entry;
  }
  return nullptr;
}

FCClusterConfEntry* FCClusterConfParser::LookupCluster(const char* host, uint16_t tport) {
  return LookupCluster(host, tport, std::nullopt);
}

FCClusterConfEntry* FCClusterConfParser::LookupCluster(const char* host, uint16_t tport,
                                                       std::optional<IpAddr> address) {
  // Without a port the host is taken as a cluster's name; that overload also deals with null and
  // empty text.
  if (tport == 0 || host == nullptr || *host == 0) return LookupCluster(host);
  for (FCClusterConfEntry* entry : Entries()) {
    for (const DIVAHost& diva : entry->GetDIVAHosts()) {
      if (diva.GetPort() != tport) continue;
      if (SameWord(diva.GetHostName(), host)) return entry;
      // Reached only when a port matches and the name does not, so many searches need no address
      // at all. The optional is filled even if parsing fails, and the attempt is not repeated for
      // the next host.
      if (!address) address.emplace().parseString(host, false);  // once
      if (diva.ContainsIP(*address)) return entry;
    }
  }
  return nullptr;
}

// Compares addresses of objects, not names, so the argument must be the table's own entry; a copy
// would give false.
bool FCClusterConfParser::IsOnlyNamed(const FCClusterConfEntry& entry) const {
  std::lock_guard lock(clusterTableMutex_);
  const auto isIt = [&](const FCClusterConfEntry& other) { return &other == &entry; };
  return std::ranges::any_of(ofSiteFile_, isIt) || std::ranges::any_of(named_, isIt);
}

FCClusterConfEntry* FCClusterConfParser::GetDefaultClusterEntry() {
  const char* name = GetDefaultClusterName();
  if (name == nullptr) return nullptr;
  // The default name may belong to a cluster that had no address when the file was read.
  // Refreshing parses its line again; if that fails too, the second lookup returns null.
  if (FCClusterConfEntry* entry = LookupCluster(name)) return entry;
  (void)RefreshClusters();
  return LookupCluster(name);
}

// The text returned outlives the lock: default_ is not changed once the table is made and it is
// set, and entries are never removed.
const char* FCClusterConfParser::GetDefaultClusterName() {
  std::lock_guard lock(clusterTableMutex_);
  if (!default_.empty()) return default_.c_str();
  for (const auto* list : Lists()) {
    if (!list->empty()) return list->front().GetClusterName().c_str();
  }
  return nullptr;
}

bool FCClusterConfParser::ClusterContainsIP(const char* clustername, const IpAddr& ip, int port) {
  for (const FCClusterConfEntry* entry : Entries()) {
    // Goes on after an entry of the right name without the address, because several entries may
    // share a name. The name must not be null.
    if (entry->GetClusterName() == clustername && entry->ContainsIP(ip, port)) return true;
  }
  return false;
}

int FCClusterConfParser::GetClusterHostPorts(const FCClusterConfEntry* cce,
                                             DivaIpPortInfo* divaIpPortInfo) {
  if (cce == nullptr || divaIpPortInfo == nullptr) return 0;
  divaIpPortInfo->numDivas = 0;
  int count = 0;
  for (const DIVAHost& host : cce->GetDIVAHosts()) {
    // AddDiva tells how many addresses it took. If a host has 4 and 3 are taken, 1 is logged as
    // left out and the count grows by 3.
    const int added = divaIpPortInfo->AddDiva(host.GetIPs(), host.GetPort());
    if (added < host.GetNumIps()) {
      KTRACE(LibHdfsFCClusterConf, Warn, "Cluster %s has too many DIVA addresses, %d left out",
             cce->GetClusterName().c_str(), host.GetNumIps() - added);
    }
    count += added;
  }
  return count;
}

void FCClusterConfParser::SetClient(FCClusterConfEntry* cce, std::shared_ptr<KivClient> clnt) {
  if (clnt != nullptr) cce->SetClient(std::move(clnt));
}

void FCClusterConfParser::SetKVClient(FCClusterConfEntry* cce, std::shared_ptr<KivClient> clnt) {
  if (clnt != nullptr) cce->SetKVClient(std::move(clnt));
}

// The pointer returned stays valid as long as the table, since the lists are deques that only grow
// at their end.
FCClusterConfEntry* FCClusterConfParser::Append(ClusterConfEntry entry,
                                                std::deque<FCClusterConfEntry>* list) {
  if (entry.GetDIVAHosts().empty()) return nullptr;
  SetClusterConfParsingDone();
  std::lock_guard lock(clusterTableMutex_);
  return &list->emplace_back(std::move(entry));
}

// Does not look for an entry of the same name; GetClusters does so before it calls this.
FCClusterConfEntry* FCClusterConfParser::ParseAndAddCluster(std::string_view line) {
  ClusterConfEntry entry;
  if (!entry.Parse(line, FCClusterConfEntry::kMaxHosts)) return nullptr;
  return Append(std::move(entry), &clusterTable_);
}

FCClusterConfEntry* FCClusterConfParser::AddCluster(const char* host, int port) {
  return host == nullptr || *host == 0 ? nullptr : Append(SingleHost(host, port), &named_);
}

// A kivofs URI without a host is no error: it returns 0 and adds nothing.
int FCClusterConfParser::ParseURI(const char* uri) {
  std::string host;
  uint16_t port;
  if (int err = SplitURI(uri, &host, &port)) return err;
  if (!host.empty()) Append(SingleHost(host.c_str(), port), &ofSiteFile_);
  return 0;
}

// Use the results only when this returns 0: for a foreign scheme the host has been written
// already, but not the port.
int FCClusterConfParser::SplitURI(const char* uri, std::string* host, uint16_t* port) {
  UriUriA parts;
  if (uriParseSingleUriA(&parts, uri, nullptr) != URI_SUCCESS) return EINVAL;
  const auto text = [](const UriTextRangeA& range) {
    return range.first == nullptr ? std::string() : std::string(range.first, range.afterLast);
  };
  const std::string scheme = text(parts.scheme);
  *host = text(parts.hostText);
  const int number = atoi(text(parts.portText).c_str());
  // The ranges point into `uri` or memory of the parser, so the parts are copied into strings
  // before this.
  uriFreeUriMembersA(&parts);

  // Only the first six characters count, in any case, so a longer scheme that begins with them
  // passes too. A port that is missing, 0 or above 65535, such as 70000, becomes the default one
  // below.
  if (!SameWord(scheme.substr(0, 6), "kivofs")) return EINVAL;
  *port = number > 0 && number <= UINT16_MAX ? number : DIVAHost::kDefaultPort;
  return 0;
}

std::string FCClusterConfParser::NameOnLine(std::string_view line) {
  return std::string(NextWord(&line, ' '));
}

// Returns a copy, because SetNewClusterConfFile may replace the string in another thread.
std::string FCClusterConfParser::ConfFile() const {
  std::lock_guard lock(clusterTableMutex_);
  return clusterConfFile_;
}

int FCClusterConfParser::OpenConfFile(std::ifstream* conf) const {
  const std::string path = ConfFile();
  conf->open(path);
  if (*conf) return 0;
  // Saved at once, since tracing may change errno.
  const int err = errno;
  if (err == ENOENT) {
    KTRACE(LibHdfsFCClusterConf, Warn, "File %s not found", path.c_str());
  } else {
    KTRACE(LibHdfsFCClusterConf, Err, "error opening %s, err: %s", path.c_str(), strerror(err));
  }
  return err;
}

int FCClusterConfParser::RefreshClusters() {
  std::vector<std::string> names;
  return GetClusters(SIZE_MAX, &names);
}

int FCClusterConfParser::GetClusters(size_t num, std::vector<std::string>* names) {
  names->clear();
  std::ifstream conf;
  if (OpenConfFile(&conf) != 0) return -1;
  // The limit is tested before a line is read, so clusters beyond `num` are neither listed nor
  // added to the table.
  for (std::string line; names->size() < num && GetNextClusterLine(conf, &line);) {
    const std::string name = NameOnLine(line);
    // Parses only lines with an unknown name, so a refresh adds no duplicates. A new cluster whose
    // line does not parse is left off the list and tried again at the next call.
    if (LookupCluster(name.c_str()) || ParseAndAddCluster(line)) names->push_back(name);
  }
  return 0;
}

bool FCClusterConfParser::SetNewClusterConfFile(const char* confFile) {
  if (confFile == nullptr) {
    KTRACE(LibHdfsFCClusterConf, Err, "confFile file is empty");
    return false;
  }
  // Opened only to see that it can be read; on failure the table keeps its present file. The new
  // file's clusters come in with the next refresh.
  if (!std::ifstream(confFile)) {
    KTRACE(LibHdfsFCClusterConf, Err, "Error opening %s, err=%s\n", confFile, strerror(errno));
    return false;
  }
  {
    std::lock_guard lock(clusterTableMutex_);
    clusterConfFile_ = confFile;
  }
  KTRACE(LibHdfsFCClusterConf, Info, "Cluster conf file: %s updated\n", confFile);
  return true;
}

int FCClusterConfParser::RenameGlobalClusterConfFile(const std::string& source,
                                                     const std::string& destination) {
  if (rename(source.c_str(), destination.c_str()) != 0) {
    KTRACE(LibHdfsFCClusterConf, Err, "Failed to rename: %s to: %s err: %d ", source.c_str(),
           destination.c_str(), errno);
    return -1;
  }
  // If this fails, the file is in its new place already, although -1 is returned.
  if (chmod(destination.c_str(), 0644) == 0) return 0;
  KTRACE(LibHdfsFCClusterConf, Err, "Failed to chmod: %s err: %d", destination.c_str(), errno);
  return -1;
}

int FCClusterConfParser::isFileModified() {
  const std::string path = ConfFile();
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return -1;
  // Storing and comparing in one step lets just one of several threads see a given change. The
  // first call finds 0 stored and so reports a change for a file with any other time.
  if (lastModified_.exchange(status.st_mtime) == status.st_mtime) return 0;
  KTRACE(LibHdfsFCClusterConf, Debug, "File at %s has been modified ", path.c_str());
  return 1;
}

}  // namespace kivo::fs
