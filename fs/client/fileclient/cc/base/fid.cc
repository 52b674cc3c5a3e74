/*
 * Copies a fid field by field from and to its protobuf message, and writes it as three decimal
 * numbers with dots.
 */
#include "fs/client/fileclient/cc/base/fid.h"

#include "fs/proto/common.pb.h"

namespace kivo::fs {

Fid::Fid(const FidMsg& message) : Fid(message.cid(), message.cinum(), message.uniq()) {}

void Fid::Put(FidMsg* message) const {
  message->set_cid(cid);
  message->set_cinum(cinum);
  message->set_uniq(uniq);
}

std::string Fid::Text() const {
  return std::to_string(cid) + '.' + std::to_string(cinum) + '.' + std::to_string(uniq);
}

}  // namespace kivo::fs
