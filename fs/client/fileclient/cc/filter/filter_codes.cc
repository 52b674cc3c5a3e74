/*
 * Writes a type code as text of fixed width and stores it beside a message's serialized bytes.
 */
#include "fs/client/fileclient/cc/filter/filter_codes.h"

#include <cstdio>

#include "fs/proto/dbfilters.pb.h"

namespace kivo::fs {

std::string TypeCodeText(uint32_t code) {
  // Eight digits and the terminator; 0x05f39865 keeps its leading zero.
  char text[9];
  snprintf(text, sizeof text, "%08x", code);
  return text;
}

void WrapFilter(uint32_t code, const google::protobuf::MessageLite& own, FilterMsg* out) {
  out->set_id(TypeCodeText(code));
  out->set_serializedstate(own.SerializeAsString());
}

}  // namespace kivo::fs
