/*
 * Asks the table server responsible for a file which gateways lead to a destination cluster. The
 * path is resolved to a fid, the fid directs the call, and the answer is turned into Gateway
 * entries.
 */
#include "fs/client/fileclient/cc/openfile/gateways.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

int GetGatewayIps(KivClient& client, const char* dstClusterName, const std::string& file,
                  bool skipCache, std::vector<Gateway>* gateways, uint32_t* source) {
  Fid fid;
  if (int err = client.LookupFid(file, &fid)) {
    // Passed on without a log line, unlike other lookup errors.
    if (err == kErrPathInOtherCluster) return err;
    KTRACE(Client, Err, "GetGatewayIps failed for file %s, LookupFid error %s(%d)", file.c_str(),
           STRERROR(err), err);
    return err;
  }
  GatewayLookupRequest request;
  GatewayLookupResponse response;
  // Null stands for the client's own cluster.
  request.set_clustername(dstClusterName ? dstClusterName : client.clusterName_);
  request.set_skipcache(skipCache);
  constexpr TableProc kLookup{DBServerProgramId, GatewayLookupProc, "GatewayLookup"};
  const int err = CallTableServer(client, kLookup, fid, &request, &response);
  // Comes before the error check, so that callers learn the source of a failed lookup too.
  if (response.has_source()) *source = response.source();
  if (err != 0) {
    KTRACE(Client, Err, "GetGatewayIps failed to lookup gateway IPs %s(%d)", STRERROR(err), err);
    return err;
  }
  // Entries are added to what the vector already holds; within each, the plain IPv4 hosts precede
  // the others.
  for (const IPPort& told : response.ipports()) {
    Gateway& gateway = gateways->emplace_back();
    gateway.port = static_cast<uint16_t>(told.port());
    for (const uint32_t ipv4 : told.hosts()) gateway.ips.emplace_back().CopyFrom(ipv4);
    for (const IpAddrMsg& address : told.hostipaddrs())
      gateway.ips.emplace_back().CopyFrom(address);
  }
  return 0;
}

}  // namespace kivo::fs
