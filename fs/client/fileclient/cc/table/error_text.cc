/*
 * Words a failed table operation for log lines, from the error number alone or from what the
 * server says it refused; in the latter case `err` does not appear in the text.
 */
#include "fs/client/fileclient/cc/table/error_text.h"

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/common/errors.h"

namespace kivo::fs {

std::string ErrorString(const Inode& table, std::string_view user, int err,
                        const AccessResponse* accessResp) {
  if (!accessResp) return STRERROR(err) + (' ' + std::to_string(err));
  const SchemaRef schema = table.schema();
  // The family may be missing from the client's schema; its name is then left empty, as in
  // "family=:q".
  const SchemaFamily* family = schema->FindFamily(accessResp->family());
  return "Permission denied(13), action=" + AccessResponse::Action_Name(accessResp->action()) +
         ", user=" + std::string(user) + ", family=" + (family ? family->name() : "") + ':' +
         accessResp->qualifier();
}

}  // namespace kivo::fs
