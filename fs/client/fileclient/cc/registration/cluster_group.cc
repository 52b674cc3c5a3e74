/*
 * Turns the members of a cluster group into the text of two files and puts these in place. A group
 * comes in through the RPC at the end or straight from a caller of UpdateGlobalNsClusters, which
 * builds both texts in memory, then takes the lock, adds the other clusters of the local file and
 * installs the result. The cluster table is switched to the clusters file once that is in place,
 * and switched back before the file is removed. A member whose name or hosts LineOf rejects adds
 * nothing to either file.
 */
#include "fs/client/fileclient/cc/registration/cluster_group.h"

#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <sstream>
#include <vector>

#include "baseutils/src/cc/security_helper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/security/ossl_dynlib.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

using Member = diva::ClusterGroupConf;

constexpr size_t kMaxHosts = 1023;
// Counts the newline. A member with a longer line is left out whole, not cut.
constexpr size_t kMaxLine = 4095;

std::mutex g_updateMutex;  // one update at a time; held over the files

// Appends "address:port" for each address of the list that is one.
void CreateClusterString(const google::protobuf::RepeatedPtrField<IPPort>& list,
                         std::vector<std::string>* items) {
  for (const IPPort& entry : list) {
    const auto add = [&](const auto& address) {
      IpAddr ip;
      ip.CopyFrom(address);
      if (ip.has_address())
        items->push_back(ip.toString() + ':' + std::to_string(entry.port() & 0xffff));
    };
    for (const uint32_t host : entry.hosts()) add(host);
    for (const IpAddrMsg& host : entry.hostipaddrs()) add(host);
  }
}

// Empty for a member whose texts would say more in the file than its name and its hosts.
std::string LineOf(const Member& member) {
  const std::string& name = member.clustername();
  // The structured node list wins; the ready-made text counts only when there are no nodes.
  const std::string hosts = member.divanodeipports().empty()
                                ? member.divaips()
                                : GetDivaIpsString(member.divanodeipports());
  const std::string line = name + " secure=true " + hosts + '\n';
  // A newline would start a line for another cluster, and an "=" in the hosts could pass for an
  // option such as "secure=false". The char is unsigned so that bytes above 0x7f pass instead of
  // comparing as negative. The check runs over name and hosts, since the line itself holds an "="
  // and a newline.
  const auto isPlain = [](unsigned char c) { return c >= ' ' && c != 0x7f && c != '='; };
  if (!name.empty() && name[0] != '#' && name.find(' ') == name.npos && line.size() <= kMaxLine &&
      std::ranges::all_of(name + hosts, isPlain)) {
    return line;
  }
  KTRACE(Cidcache, Err, "Skipping a member of the cluster group: its name or hosts are malformed");
  return {};
}

// The lines of the local file that are about other clusters.
std::string MergeLocalClusterConf(const std::string& path,
                                  const std::vector<std::string>& members) {
  std::string local, lines;
  if (int err = ReadFile(path, &local)) {
    KTRACE(Cidcache, Err, "Failed to open %s err: %d", path.c_str(), err);
    return {};
  }
  std::istringstream file(local);
  for (std::string line; std::getline(file, line);) {
    std::string_view rest = line;
    const std::string name(NextWord(&rest, ' '));
    if (name.empty()) {
      KTRACE(Cidcache, Warn, "Failed to read kivo-clusters.conf file line %s : ", line.c_str());
    } else if (name[0] != '#' && std::ranges::count(members, name) == 0) {
      // Comment lines are dropped, and so is the local line of a member: what the group says of a
      // cluster replaces what the local file says.
      lines += name + std::string(rest.empty() ? " " : rest) + '\n';
    }
  }
  return lines;
}

// Heartbeats repeat the group, so mostly there is nothing to write.
bool Install(const std::string& path, const std::string& text) {
  // A file that cannot be read counts as different, so a missing one gets written.
  if (std::string now; ReadFile(path, &now) == 0 && now == text) return true;
  // The text goes to a second file first, so a failed write leaves the old one untouched. The pid
  // keeps processes apart; threads of one process would share the name, which is why callers hold
  // g_updateMutex.
  const std::string temporary = path + ".tmp." + std::to_string(getpid());
  if (int err = ReplaceFile(temporary, text, 0644)) {
    KTRACE(Cidcache, Err, "Failed Opening %s errno %d", temporary.c_str(), err);
    return false;
  }
  if (FCClusterConfParser::RenameGlobalClusterConfFile(temporary, path) == 0) return true;
  unlink(temporary.c_str());
  return false;
}

void LogOpenSslError(const char* function) {
  // ERR_error_string is given no length and needs room for 256 bytes.
  char text[256] = {};
  const unsigned long code = ERR_get_error();
  ERR_error_string(code, text);
  KTRACE(Cidcache, Err, "%s: err=%s(%d)", function, text, static_cast<int>(code));
}

// What the two files are to hold of the members.
struct GroupTexts {
  void Add(const Member& member, bool isNfs4Server) {
    const std::string line = LineOf(member);
    // This comes before the ticket and the certificate, so that a rejected member leaves no trace
    // of those either.
    if (line.empty()) return;
    names.push_back(member.clustername());
    clusters += line;
    // Both log their failures, and the member is of use without them.
    if (isNfs4Server && member.has_serverticket()) {
      (void)SecurityHelper::SetTicketAndKeyWithEncodedString(member.clustername().c_str(),
                                                             member.serverticket());
    }
    if (!member.rootcacontent().empty())
      (void)SaveClusterCerts(member.rootcacontent(), &trustStore);
  }

  // Accepted members only. The local line of a rejected one therefore survives the merge.
  std::vector<std::string> names;
  std::string clusters;
  std::string trustStore;
};

}  // namespace

std::string GetDivaIpsString(const google::protobuf::RepeatedPtrField<DIVANodeIpPorts>& nodes) {
  std::string text;
  for (const DIVANodeIpPorts& node : nodes) {
    std::vector<std::string> items;
    CreateClusterString(node.internalipports(), &items);
    CreateClusterString(node.externalipports(), &items);
    // The first item of a node gets a space before it, or nothing at the start of the text;
    // std::exchange then makes it ";" for the others. A node without addresses leaves no separator
    // behind.
    const char* separator = text.empty() ? "" : " ";
    for (const std::string& item : items) {
      const std::string next = std::exchange(separator, ";") + item;
      // Tested before appending, so the text ends with a whole address. The first that does not
      // fit ends the list, later nodes included.
      if (text.size() + next.size() > kMaxHosts) {
        KTRACE(Cidcache, Err, "Receivied Divas Nodes(%d) Info is more than allocated Len",
               nodes.size());
        return text;
      }
      text += next;
    }
  }
  return text;
}

int SaveClusterCerts(const std::string& certBuf, std::string* trustStore) {
  const auto freeBio = [](BIO* bio) { BIO_free(bio); };
  const auto freeCertificate = [](X509* certificate) { X509_free(certificate); };
  // The BIO reads certBuf in place and does not copy it, so the string must stay unchanged until
  // the certificate is parsed.
  const std::unique_ptr<BIO, decltype(freeBio)> in(
      BIO_new_mem_buf(certBuf.data(), static_cast<int>(certBuf.size())));
  // Without a password, OpenSSL would ask at the terminal for that of an encrypted text.
  char noPassword[] = "";
  const std::unique_ptr<X509, decltype(freeCertificate)> certificate(
      in ? PEM_read_bio_X509(in.get(), nullptr, nullptr, noPassword) : nullptr);
  if (!certificate) return LogOpenSslError("PEM_read_X509"), EINVAL;

  char* text = nullptr;
  size_t size = 0;
  FILE* out = open_memstream(&text, &size);
  if (!out) return errno;
  const bool written = PEM_write_X509(out, certificate.get()) == 1;
  // fclose comes first in the expression so that it runs even after a failed write. Only after it
  // are text and size sure to be complete.
  const bool whole = fclose(out) == 0 && written;
  // What is appended is the parsed certificate written anew, so other text around it in certBuf
  // does not get into the trust store. On failure the trust store text stays as it was.
  whole ? void(trustStore->append(text, size)) : LogOpenSslError("PEM_write_X509");
  // open_memstream allocates the buffer, and the caller has to free it in either case.
  free(text);
  return whole ? 0 : EIO;
}

void UpdateGlobalNsClusters(const ClusterGroup& ccconfs, bool isNfs4Server, OldGroupFiles old) {
  // Read once, so that the check for null and all later uses see the same table.
  FCClusterConfParser* table = ccp;
  if (g_ignoreClusterGroup || !table) return;

  // The default cluster is the first of a clusters file.
  const char* defaultName = table->GetDefaultClusterName();
  const auto isDefault = [&](const Member& member) {
    return defaultName && member.clustername() == defaultName;
  };
  GroupTexts texts;
  if (const auto first = std::find_if(ccconfs.begin(), ccconfs.end(), isDefault);
      first != ccconfs.end()) {
    texts.Add(*first, isNfs4Server);
  }
  for (const Member& member : ccconfs) {
    // Skips by name, not by position: a second member with the default cluster's name is dropped,
    // and the first one's hosts hold.
    if (!isDefault(member)) texts.Add(member, isNfs4Server);
  }

  const std::string clustersFile = InstallPath(kGlobalClustersFile);
  const std::string trustStore = InstallPath(kGlobalTrustStore);
  const auto switchTo = [table](const std::string& file) {
    if (table->ConfFile() != file) table->SetNewClusterConfFile(file.c_str());
  };
  std::lock_guard lock(g_updateMutex);
  // Looks at the certificates alone, so the old trust store can go while the group still has
  // members.
  if (old == OldGroupFiles::kRemove && texts.trustStore.empty()) unlink(trustStore.c_str());
  if (!texts.names.empty()) {
    // Merges from the local file, not from ConfFile(), which may already be the generated one.
    // Otherwise a cluster that has left the group would stay in the list.
    texts.clusters += MergeLocalClusterConf(table->LocalConfFile(), texts.names);
    // On failure the table keeps the file it reads, and the new certificates are not installed.
    if (!Install(clustersFile, texts.clusters)) return;
    switchTo(clustersFile);
    if (!texts.trustStore.empty()) Install(trustStore, texts.trustStore);
  } else if (old == OldGroupFiles::kRemove) {
    // The table must leave the file before it is removed.
    switchTo(table->LocalConfFile());
    unlink(clustersFile.c_str());
  }
}

diva::ClusterGroupListResponse CidCache::GetCGInfoAndUpdateGlobalConf() {
  // A connection to a cluster that is not known yet asks this first. It must not wait without end
  // for another cluster, or for one that knows of no groups.
  constexpr DivaPolicy kList{.procedure = diva::ClusterGroupListProc,
                             .name = "ClusterGroupList",
                             .needsMaster = true,
                             .mayBeUnknown = true,
                             .callerJudges = true,
                             .givesUp = true,
                             .maxNotReady = 4,
                             .endsWithEagain = true};
  diva::ClusterGroupListRequest request;
  diva::ClusterGroupListResponse reply;
  int err = client_.AddCredentials(request.mutable_creds());
  if (err == 0) err = divas_->Call(kList, request, &reply);
  if (err != 0) {
    KTRACE(Cidcache, Err, "%s: Failed to fetch CGInfo with error %s(%d)", __func__, STRERROR(err),
           err);
    // Clears whatever a failed call may have left, so that the caller finds just the error, as
    // status and as text.
    reply.Clear();
    reply.set_status(err);
    reply.set_errmsg(std::string(__func__) + ": Failed to fetch CGInfo with error " +
                     STRERROR(err) + " (" + std::to_string(err) + ")");
  } else if (!reply.ccconfs().empty()) {
    // An empty list does not get here and changes no file. Here the default kKeep applies, so
    // members without certificates leave the old trust store in place.
    KTRACE(Cidcache, Info, "Received Cluster Group info numClusters %d", reply.ccconfs_size());
    UpdateGlobalNsClusters(reply.ccconfs(), /*isNfs4Server=*/false);
  }
  return reply;
}

}  // namespace kivo::fs
