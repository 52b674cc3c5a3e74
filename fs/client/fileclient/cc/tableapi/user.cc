#include "fs/client/fileclient/cc/tableapi/user.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

int ActFor(const UserRef& user, KivClient& client) {
  SavedIdentity here;
  const int err = user ? apiCommonFindUser(client, user->who, user->couldAct, &here) : 0;
  if (err != 0) {
    KTRACE(LibHdfsApi, Err, "Error setting the thread user: %s(%d)", STRERROR(err), err);
    return err;
  }
  SetThreadLocalUserInfo(here);
  return 0;
}

}  // namespace kivo::fs
