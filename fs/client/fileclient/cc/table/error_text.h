// How log lines word the failure of an operation on a table.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/call/user_names.h"

namespace kivo::fs {

class AccessResponse;
class Inode;

// "Stale File handle 116", or when the server has told what it refused,
// "Permission denied(13), action=WRITE, user=anna, family=cf:q".
std::string ErrorString(const Inode& table, std::string_view user, int err,
                        const AccessResponse* accessResp);

// The same from a request and its reply.
template <class Request, class Reply>
std::string ErrorString(const Inode& table, const Request& request, const Reply& reply, int err) {
  if (!reply.has_accessresp()) return ErrorString(table, "", err, nullptr);
  return ErrorString(table, apiCommonGetUserName(request.creds().uid()), err, &reply.accessresp());
}

}  // namespace kivo::fs
