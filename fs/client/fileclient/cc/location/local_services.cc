// Services of this host.
#include <cerrno>

#include "baseutils/src/cc/security_helper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// Asks for the loopback address, so the binding leads to this host itself. *binding is written
// either way, and a null one is reported as ENOTCONN.
int BindingTo(uint16_t port, const std::string& clusterName, ServerKeyType key,
              RpcBinding** binding) {
  RpcBindingRequest request;
  request.add_ip()->set_host(0x7f000001);
  request.set_port(port);
  request.set_clustername(clusterName);
  request.set_keytype(key);
  // The bit that server_addresses.cc calls kClientBinding, here with no address type beside it.
  request.set_flags(8);
  *binding = RpcBinding::GetBindingTo(request);
  return *binding ? 0 : ENOTCONN;
}

}  // namespace

int CidCache::GetLocalYormBinding(uint16_t port, RpcBinding** binding) const {
  constexpr int kFirstPort = 5660, kLastPort = 5691;
  // Both ends belong to the range: 5691 passes, 5692 gets EINVAL and leaves *binding as it was.
  if (port < kFirstPort || port > kLastPort) return EINVAL;
  return BindingTo(port, client_.clusterName_, ServerKey, binding);
}

int CidCache::GetLocalServiceBinding(uint16_t port, RpcBinding** binding) {
  if (client_.securityEnabled_ && !hasLocalTicket_) {
    if (int err = SecurityHelper::PopulateYormUtilsTicket()) {
      KTRACE(Cidcache, Err, "Could not generate the ticket to communicate to r3ore, err %d", err);
      return err;
    }
    // Set after a success alone, so the next call tries again after a failure.
    hasLocalTicket_ = true;
  }
  return BindingTo(port, client_.clusterName_, YormUtilKey, binding);
}

}  // namespace kivo::fs
