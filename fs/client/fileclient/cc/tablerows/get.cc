/*
 * Turns filter text into the serialized filter that a get carries, and a returned row into a fresh
 * result under the get's key and names.
 */
#include "fs/client/fileclient/cc/tablerows/get.h"

#include <cerrno>

#include "fs/common/trace/trace.h"

namespace kivo::fs {

int ParseFilterText(const char* text, uint32_t length, std::unique_ptr<FilterSerializer>* filtSer) {
  *filtSer = text ? std::make_unique<FilterSerializer>(text, length) : nullptr;
  if (text && (*filtSer)->parseFilter()) return 0;
  KTRACE(JniCommon, Err, "Could not serialize filter string: %s",
         text ? std::string(text, length).c_str() : "(nil)");
  // What failed to parse is dropped, so that getFilterMsg gives null instead of a half-built
  // filter.
  filtSer->reset();
  return EINVAL;
}

int KivoCGet::setResult(const iovec* iov, const GetResponse_Row& grow, bool isJson,
                        uint64_t schemaVn, Arena* userArena) {
  result = std::make_unique<KivoCResult>(nsName, tableName, rowKey, schemaVn, isJson && userArena);
  return result->extractResult(*iov, grow);
}

}  // namespace kivo::fs
