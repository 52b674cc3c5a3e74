// How KivClient::ReadRPC reads.
#pragma once

#include <cstdint>

namespace kivo::fs {

struct SecondaryFid;

struct ReadOptions {
  SecondaryFid* hint = nullptr;    // the reader's own, kept from read to read
  uint64_t* localBytes = nullptr;  // set to how many bytes came through shared memory
  bool forceRemote = false;        // never that way
  bool forceSoftMount = false;     // gives up after three tries also on a hard mount
};

}  // namespace kivo::fs
