// Extended attributes of files.
#include <array>

#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

int CheckName(const std::string& name) {
  constexpr std::array<std::string_view, 5> kClasses = {"user", "trusted", "system", "security",
                                                        "raw"};
  if (name == "ace") return 0;
  const size_t dot = name.find('.');
  if (dot != name.npos && dot + 1 == name.size()) {
    KTRACE(Client, Err, "XAttr name cannot be empty");
    return EINVAL;
  }
  const std::string_view prefix = std::string_view(name).substr(0, dot);
  if (dot != name.npos && std::find(kClasses.begin(), kClasses.end(), prefix) != kClasses.end()) {
    return 0;
  }
  KTRACE(Client, Err, "An XAttr name must be prefixed with user/trusted, followed by a '.'");
  return EINVAL;
}

template <class Request, class Response>
int CallForXAttr(KivClient& client, const FsCall& call, const std::string& name, Request* request,
                 Response* response) {
  if (int err = CheckName(name)) return err;
  // The policies of a file are none of its attributes.
  if (name == FSDefaults::default_instance().securitypolicyxattrname()) return EOPNOTSUPP;
  call.fid.Put(request->mutable_node());
  request->set_name(name);
  return CallFileServer(client, call, request, response);
}

}  // namespace

int FileNames::SetXAttr(const Fid& fid, const std::string& name, const std::string& value) {
  SetXAttrRequest request;
  SetXAttrResponse response;
  request.set_value(value);
  return CallForXAttr(client(), {SetXAttrProc, "SetXAttrProc", fid, true}, name, &request,
                      &response);
}

int FileNames::GetXAttr(const Fid& fid, const std::string& name, std::string* value) {
  GetXAttrRequest request;
  GetXAttrResponse response;
  const int err =
      CallForXAttr(client(), {GetXAttrProc, "GetXAttrProc", fid}, name, &request, &response);
  if (err == 0) *value = response.value();
  return err;
}

int FileNames::RemoveXAttr(const Fid& fid, const std::string& name) {
  RemoveXAttrRequest request;
  RemoveXAttrResponse response;
  return CallForXAttr(client(), {RemoveXAttrProc, "RemoveXAttrProc", fid, true}, name, &request,
                      &response);
}

}  // namespace kivo::fs
