// How the cluster table finds clusters that the clusters file does not have.
#include <arpa/nameser.h>
#include <netdb.h>
#include <netinet/in.h>
#include <resolv.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include "fs/common/cluster/clustertable.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

constexpr size_t kMaxHostList = 1023;

// The text of a TXT record: its strings, each after a byte with its length, one after the other.
// It ends at a string that is longer than the record, and at a zero.
std::string TextOfRecord(std::span<const uint8_t> data) {
  std::string text;
  for (size_t at = 0; at < data.size();) {
    const size_t length = data[at++];
    if (length > data.size() - at) {
      KTRACE(LibHdfsFCClusterConf, Err,
             "QueryDns: Invalid string length received currstrlen %d, rdlen %d, parsedlen %d",
             static_cast<int>(length), static_cast<int>(data.size()), static_cast<int>(at));
      break;
    }
    text.append(reinterpret_cast<const char*>(data.data() + at), length);
    at += length;
  }
  return text.substr(0, text.find('\0'));
}

// A resolver of this call's own, closed at its end.
class Resolver {
 public:
  Resolver() : isReady_(res_ninit(&state_) == 0) { state_.retrans = 2; }
  Resolver(const Resolver&) = delete;
  ~Resolver() {
    if (isReady_) res_nclose(&state_);  // else it would close the host's descriptor 0
  }

  int QueryTxt(const char* name, std::span<uint8_t> answer) {
    return res_nsearch(&state_, name, ns_c_in, ns_t_txt, answer.data(),
                       static_cast<int>(answer.size()));
  }

  const char* error() const { return hstrerror(state_.res_h_errno); }

 private:
  struct __res_state state_ = {};
  const bool isReady_;  // not in a process without a free descriptor
};

bool IsHostList(const char* hosts) {
  if (hosts == nullptr || *hosts == 0) return false;
  if (strlen(hosts) <= kMaxHostList) return true;
  KTRACE(LibHdfsFCClusterConf, Err, "Length of hosts string too large");
  return false;
}

// Splits "host", "host:port" or "[address]:port" without asking for the host's address.
std::pair<std::string, int> SplitEndpoint(std::string_view item) {
  const size_t colon = item.rfind(':');
  if (colon == std::string_view::npos || IpAddr().parseString(std::string(item), true)) {
    return {std::string(item), DIVAHost::kDefaultPort};
  }
  std::string_view host = item.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  return {std::string(host), atoi(std::string(item.substr(colon + 1)).c_str())};
}

}  // namespace

int FCClusterConfParser::LookupClusterInDns(const char* cluster) {
  uint8_t answer[8192];
  Resolver resolver;
  const int length = resolver.QueryTxt(cluster, answer);
  if (length < 0) {
    KTRACE(LibHdfsFCClusterConf, Err, "QueryDns: res_query failed: %s", resolver.error());
    return -1;
  }
  return AddClustersOfDnsAnswer({answer, std::min<size_t>(length, sizeof answer)});
}

int FCClusterConfParser::AddClustersOfDnsAnswer(std::span<const uint8_t> answer) {
  ns_msg message;
  if (ns_initparse(answer.data(), static_cast<int>(answer.size()), &message) != 0) {
    KTRACE(LibHdfsFCClusterConf, Err, "QueryDns: ns_initparse failed: %s", strerror(errno));
    return -1;
  }
  for (int i = 0; i < ns_msg_count(message, ns_s_an); i++) {
    ns_rr record;
    if (ns_parserr(&message, ns_s_an, i, &record) != 0) {
      KTRACE(LibHdfsFCClusterConf, Err, "QueryDns: ns_parserr failed: %s", strerror(errno));
      return -1;
    }
    const std::string line =
        TextOfRecord({ns_rr_rdata(record), static_cast<size_t>(ns_rr_rdlen(record))});
    // The options of a line hold for the cluster it names. Whoever answers for DNS must not get to
    // say that a cluster of ours is not secure.
    ClusterConfEntry entry;
    if (!IsConfigured(NameOnLine(line)) && entry.Parse(line, FCClusterConfEntry::kMaxHosts)) {
      Append(std::move(entry), &ofDns_);
    }
  }
  return 0;
}

// Also a cluster whose hosts cannot be resolved just now, and which the table therefore lacks.
bool FCClusterConfParser::IsConfigured(const std::string& cluster) {
  if (LookupCluster(cluster.c_str()) != nullptr) return true;
  std::ifstream conf(ConfFile());
  for (std::string line; GetNextClusterLine(conf, &line);) {
    if (SameWord(NameOnLine(line), cluster)) return true;
  }
  return false;
}

FCClusterConfEntry* FCClusterConfParser::LookupKivoDBCluster(const char* hosts) {
  if (!IsHostList(hosts)) return nullptr;
  if (!strchr(hosts, ':')) {  // perhaps a cluster's name, about which no name server is asked
    FCClusterConfEntry* entry = LookupCluster(hosts);
    if (entry && !IsOnlyNamed(*entry)) return entry;
  }
  std::string_view list = hosts;
  for (std::string_view item; !(item = NextWord(&list, ',')).empty();) {
    const auto [host, port] = SplitEndpoint(item);
    KTRACE(LibHdfsFCClusterConf, Debug, "host: %s, port: %d", host.c_str(), port);
    if (FCClusterConfEntry* entry = LookupCluster(host.c_str(), static_cast<uint16_t>(port))) {
      return entry;
    }
  }
  return nullptr;
}

FCClusterConfEntry* FCClusterConfParser::AddKivoDBCluster(const char* hosts) {
  if (!IsHostList(hosts)) return nullptr;
  KTRACE(LibHdfsFCClusterConf, Debug, "Add %s", hosts);
  std::string_view list = hosts;
  std::string_view item = NextWord(&list, ',');
  ClusterConfEntry entry(item);  // named after its first host
  for (; !item.empty() && entry.GetDIVAHosts().size() < FCClusterConfEntry::kMaxHosts;
       item = NextWord(&list, ',')) {
    entry.AddHost(item);
  }
  return Append(std::move(entry), &named_);
}

}  // namespace kivo::fs
