/*
 * Turns lines of the clusters file into entries, one at a time. GetNextClusterLine drops empty
 * lines and comments, ClusterConfEntry::Parse splits the rest into name, options and hosts, and
 * DIVAHost splits a host into addresses. The parser keeps one stream and one entry_, which each
 * parsed line overwrites, so a returned pointer is good only until the next line is parsed.
 * Options don't stay in the entry: unless skipped, they go to ParseClusterOptions, which can
 * refuse the line.
 */
#include "fs/common/cluster/clusterconf.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/words.h"

namespace kivo::fs {

uint64_t HashCode(std::string_view text) {
  uint32_t hash = 0;
  // Wraps at 32 bits; `ab` gives 97 * 31 + 98 = 3105. The cast makes bytes above 127 count as
  // negative also on platforms whose char is unsigned.
  for (const char c : text) hash = hash * 31 + static_cast<signed char>(c);
  return hash;
}

bool ConvertIP(const char* ipaddr, uint32_t* ip) {
  uint32_t part[4];
  const bool good = sscanf(ipaddr, "%u.%u.%u.%u", &part[0], &part[1], &part[2], &part[3]) == 4;
  *ip = good ? part[0] << 24 | part[1] << 16 | part[2] << 8 | part[3] : 0;
  return good;
}

DIVAHost::DIVAHost(std::string_view word) {
  std::string_view item;
  while (ips_.size() < kMaxIps && !(item = NextWord(&word, ';')).empty()) ParseDivaInfo(item);
}

bool DIVAHost::ParseDivaInfo(std::string_view item) {
  const size_t comma = item.find(',');
  std::string_view address = comma == std::string_view::npos ? item : item.substr(comma + 1);

  IpAddr ip;
  uint16_t port = 0;
  // An item with a port sets the port of the whole host, so with 5181 and then 5182 in one word,
  // 5182 holds for all its addresses. An item that is refused changes nothing.
  if (ip.parseSocket(address, &port)) {
    port_ = port;
    address = address.substr(0, address.rfind(':'));
  } else if (!ip.parseString(std::string(address), false)) {
    return false;
  }
  ips_.push_back(ip);

  // A name before the comma wins; otherwise the address text becomes the name unless it reads as a
  // plain address, so `localhost:5181` leaves the name `localhost`.
  if (comma != std::string_view::npos) {
    host_ = item.substr(0, comma);
  } else if (!address.starts_with('[') && !IpAddr().parseString(std::string(address), true)) {
    host_ = address;
  }
  return true;
}

bool DIVAHost::ResolveName(const std::string& hostname) {
  IpAddr ip;
  if (!ip.parseHostName(hostname, IPV4)) return false;
  ips_.push_back(ip);
  return true;
}

bool DIVAHost::ContainsIP(const IpAddr& ip) const {
  return std::any_of(ips_.begin(), ips_.end(), [&](const IpAddr& own) { return own.Equals(ip); });
}

bool ClusterConfEntry::Parse(std::string_view line, size_t maxHosts, Options options) {
  vec_.clear();
  lacksAddresses_ = false;
  bool hasHosts = false;
  // Taken before NextWord consumes the line, so it covers options and spacing as well as hosts.
  hash_ = HashCode(line);
  name_ = NextWord(&line, ' ');
  for (std::string_view word; !(word = NextWord(&line, ' ')).empty();) {
    if (word.find('=') != std::string_view::npos) {
      if (options == Options::kKeep &&
          ParseClusterOptions(name_.c_str(), std::string(word).c_str()) != 0) {
        return false;
      }
    } else if (vec_.size() < maxHosts) {
      AddHost(word);
      hasHosts = true;
    }
  }
  // True only when there were host words and none gave an address. A refused option has returned
  // earlier with false here, so GetDefaultClusterName passes over such a line instead of stopping
  // at it.
  lacksAddresses_ = hasHosts && vec_.empty();
  if (hasHosts && options == Options::kKeep) SetClusterConfParsingDone();
  return !vec_.empty();
}

void ClusterConfEntry::AddHost(std::string_view word) {
  DIVAHost host(word);
  if (host.GetNumIps() > 0) vec_.push_back(std::move(host));
}

bool ClusterConfEntry::ContainsIP(const IpAddr& ip, int port) const {
  return std::any_of(vec_.begin(), vec_.end(), [&](const DIVAHost& host) {
    return host.GetPort() == port && host.ContainsIP(ip);
  });
}

ClusterConfParser::ClusterConfParser(const char* confFile, Options options) : options_(options) {
  Open(confFile != nullptr ? confFile : GetClusterConfFile());
}

ClusterConfParser::ClusterConfParser(const char* confStr, int confStrSize)
    : options_(Options::kKeep) {
  if (confStr == nullptr || confStrSize <= 0) {
    printf("Zero size string passed for configuration");
    return;
  }
  // Copies the text, so the caller's buffer need not outlive this call.
  conf_ = std::make_unique<std::istringstream>(std::string(confStr, confStrSize));
}

bool ClusterConfParser::Open(const std::string& path) {
  conf_ = std::make_unique<std::ifstream>(path);
  if (*conf_) return true;
  printf("error opening %s, err=%s\n", path.c_str(), strerror(errno));
  // A null stream is what the reading methods take as having no entries.
  conf_.reset();
  return false;
}

const ClusterConfEntry* ClusterConfParser::GetNextEntry() {
  std::string line;
  while (conf_ != nullptr && GetNextClusterLine(*conf_, &line)) {
    if (entry_.Parse(line, ClusterConfEntry::kMaxHosts, options_)) return &entry_;
  }
  return nullptr;
}

const char* ClusterConfParser::GetDefaultClusterName() {
  rewind();
  std::string line;
  while (conf_ != nullptr && GetNextClusterLine(*conf_, &line)) {
    // No other takes the place of one whose hosts have no address just now.
    if (entry_.Parse(line, ClusterConfEntry::kMaxHosts, options_) || entry_.lacksAddresses()) {
      return entry_.GetClusterName().c_str();
    }
  }
  return nullptr;
}

const ClusterConfEntry* ClusterConfParser::FindEntry(const char* clustername) {
  rewind();
  // Each search parses the lines again from the top and, unless skipped, offers their options
  // again; SetClusterOption accepts a repeated value.
  while (const ClusterConfEntry* entry = GetNextEntry()) {
    if (SameWord(entry->GetClusterName(), clustername)) return entry;
  }
  return nullptr;
}

bool ClusterConfParser::ClusterContainsIP(const char* clustername, const IpAddr& ip, int port) {
  const ClusterConfEntry* entry = FindEntry(clustername);
  return entry != nullptr && entry->ContainsIP(ip, port);
}

bool ClusterConfParser::SetNewClusterConfFile(const char* confFile) {
  if (confFile == nullptr) {
    printf("confFile file is empty");
    return false;
  }
  if (!Open(confFile)) return false;
  printf("Cluster conf file: %s updated\n", confFile);
  return true;
}

void ClusterConfParser::rewind() {
  if (conf_ == nullptr) return;
  // An earlier read to the end leaves failbit set, with which seekg would do nothing.
  conf_->clear();
  conf_->seekg(0);
}

bool GetNextClusterLine(std::istream& conf, std::string* line, int* number) {
  while (std::getline(conf, *line)) {
    if (number) ++*number;
    if (line->ends_with('\r')) line->pop_back();
    const size_t start = line->find_first_not_of(' ');
    if (start != std::string::npos && (*line)[start] != '#') return true;
  }
  return false;
}

}  // namespace kivo::fs
