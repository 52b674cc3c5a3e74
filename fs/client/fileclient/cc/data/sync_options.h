// How KivClient::SyncFileAndConfirm syncs.
#pragma once

#include <cstdint>

namespace kivo::fs {

struct SyncOptions {
  bool confirmCreate = false;  // the file, made without a name, is to stay
  // The bytes of the file's own fid that count, the end inclusive. Without an end: all.
  uint64_t minOff = 0;
  uint64_t maxOff = 0;
};

}  // namespace kivo::fs
