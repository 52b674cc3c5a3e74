// Extended attributes of files.
#include "fs/client/fileclient/cc/access/aces.h"
#include "fs/client/fileclient/cc/namespace/entries.h"

namespace kivo::fs {
namespace {

// `noCreds` and `ofFid` are for AddCreds; the response may be null.
template <class Request, class Response>
Task<int> CallForXAttr(Op& op, FsCall call, const char* noCreds, const char* ofFid,
                       Request* request, Response* response) {
  call.fid.Put(request->mutable_node());
  // Without credentials the call ends here, before a request is sent, and the error goes to the
  // caller as it is.
  if (int err = AddCreds(op, request->mutable_creds(), noCreds, call.fid, ofFid)) co_return err;
  const auto describe = [&] {
    std::string text = DescribeFsCall(call);
    // ListXAttrRequest has no name. The branch is dropped at compile time for it, which lets one
    // template serve the four kinds of request.
    if constexpr (!std::is_same_v<Request, ListXAttrRequest>) text += " name " + request->name();
    return text;
  };
  Response unwanted;
  if (!response) response = &unwanted;
  // This awaits the call instead of returning its task, because `call`, `unwanted` and `describe`
  // live in this coroutine's frame and are lent out until the answer is there.
  co_return co_await CallFileServer(op, call, request, response, describe);
}

// Others may now read the file, or no longer. Also after an error: only the answer may be lost.
void OutdateIfGoverned(Op& op, const Fid& fid, std::string_view name) {
  if (!KivClient::GovernsAccess(name)) return;
  op.client().itab_->IncrementVersion(fid, 0);
  op.client().itab_->Invalidate(fid, /*force=*/true);
}

// Common part of the GetXAttr that is awaited and the one that blocks. `name` is a view, so its
// characters must outlive the task; `fid` is copied into the frame.
Task<int> ReadXAttr(Op& op, Fid fid, std::string_view name, GetXAttrResponse* resp,
                    bool forceSoftMount, int serverIndex) {
  if (KivClient::GetXAttrNameType(name) == 0) co_return EINVAL;
  // The check above comes first, so the policy's name must pass it too. `forceSoftMount` and
  // `serverIndex` have no effect on this path.
  if (KivClient::IsSecurityPolicyOp(name))
    co_return co_await ops::GetSecurityPolicyNames(op, fid, resp);
  GetXAttrRequest request;
  request.mutable_name()->assign(name);
  FsCall call{GetXAttrProc, "GetXAttrProc", fid, /*isUpdate=*/false, forceSoftMount};
  call.serverIndex = serverIndex;
  co_return co_await CallForXAttr(op, call, "GetXAttrAsync: AddCreds err", "fid", &request, resp);
}

}  // namespace

// Returns 0 for a name that is not allowed, which the callers turn into EINVAL. "user.a" gives
// XAttrTypeUser; "username" fails, as the dot is part of the prefix.
int AccessControl::GetXAttrNameType(std::string_view name) {
  constexpr std::pair<std::string_view, XAttrType> kClasses[] = {{"user.", XAttrTypeUser},
                                                                 {"trusted.", XAttrTypeTrusted},
                                                                 {"system.", XAttrTypeSystem},
                                                                 {"security.", XAttrTypeSecurity},
                                                                 {"raw.", XAttrTypeRaw}};
  if (name == "ace") return XAttrTypeACE;
  // Catches a prefix with nothing behind it: in "user." the first dot is at 4, which is size 5
  // less 1. "user.a." passes, since its first dot is not its last character. An empty name is kept
  // out because size() - 1 would wrap to npos, which is also what find returns.
  if (!name.empty() && name.find('.') == name.size() - 1) {
    KTRACE(Client, Err, "XAttr name cannot be empty");
    return 0;
  }
  for (const auto& [prefix, type] : kClasses) {
    if (name.starts_with(prefix)) return type;
  }
  KTRACE(Client, Err, "An XAttr name must be prefixed with user/trusted, followed by a '.'");
  return 0;
}

bool AccessControl::IsSecurityPolicyOp(std::string_view name) {
  return name == FSDefaults::default_instance().securitypolicyxattrname();
}

Task<int> ops::SetXAttr(Op& op, Fid fid, std::string_view name, std::string_view value,
                        const Fid* hintAce) {
  if (KivClient::GetXAttrNameType(name) == 0) co_return EINVAL;
  // The policy is set by its own operation, which gets neither `name` nor `hintAce`.
  if (KivClient::IsSecurityPolicyOp(name)) co_return co_await SetSecurityPolicy(op, fid, value);
  SetXAttrRequest request;
  SetXAttrResponse response;
  request.mutable_name()->assign(name);
  request.mutable_value()->assign(value);
  if (hintAce) hintAce->Put(request.mutable_hintace());
  const FsCall call{SetXAttrProc, "SetXAttrProc", fid, true};
  const int err =
      co_await CallForXAttr(op, call, "SetXAttr: AddCreds err", "for fid:", &request, &response);
  // `name` is read again after the wait, so the caller's characters must last until the task ends,
  // not just until the request is filled.
  OutdateIfGoverned(op, fid, name);
  co_return err;
}

Task<int> ops::GetXAttr(Op& op, Fid fid, std::string_view name, GetXAttrResponse* resp) {
  return ReadXAttr(op, fid, name, resp, /*forceSoftMount=*/false, /*serverIndex=*/-1);
}

int GetXAttr(KivClient& client, const Fid& fid, std::string_view name, GetXAttrResponse* resp,
             int serverIndex) {
  Op op(client);
  // The Op and the references in the task stay valid because Wait does not return before the task
  // has ended.
  return op.Wait(ReadXAttr(op, fid, name, resp, /*forceSoftMount=*/true, serverIndex));
}

Task<int> ops::ListXAttr(Op& op, Fid fid, ListXAttrResponse* resp) {
  ListXAttrRequest request;
  const FsCall call{ListXAttrProc, "ListXAttrProc", fid};
  co_return co_await CallForXAttr(op, call, "ListXAttrAsync: AddCreds err", "fid", &request, resp);
}

Task<int> ops::RemoveXAttr(Op& op, Fid fid, std::string_view name) {
  if (KivClient::GetXAttrNameType(name) == 0) co_return EINVAL;
  // Removal of the policy goes through the same operation as setting it; no RemoveXAttrProc
  // request is made here.
  if (KivClient::IsSecurityPolicyOp(name)) co_return co_await SetSecurityPolicy(op, fid, "");
  RemoveXAttrRequest request;
  RemoveXAttrResponse response;
  request.mutable_name()->assign(name);
  const FsCall call{RemoveXAttrProc, "RemoveXAttrProc", fid, true};
  const int err =
      co_await CallForXAttr(op, call, "RemoveXAttr: AddCreds err", "for fid:", &request, &response);
  OutdateIfGoverned(op, fid, name);
  co_return err;
}

}  // namespace kivo::fs
