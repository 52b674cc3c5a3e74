#include "fs/common/errors.h"

#include <cstring>

namespace kivo::fs {

const char* STRERROR(int code) {
  if (code < 0) code = -code;
  return code == 0 ? "Success" : strerror(code);
}

}  // namespace kivo::fs
