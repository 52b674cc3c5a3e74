// What the C++ interfaces share.
#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/client/process_init.h"

namespace kivo::fs {

// Whether a call can be made at all: 0, or the error that refuses it.
inline int Check(bool hasArguments) {
  return IsForkedChild() ? ENOTCONN : hasArguments ? 0 : EINVAL;
}

}  // namespace kivo::fs
