// How the data operations of KivClient (client/kivclient.h) are to be done.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/base/fileattr.h"

namespace kivo::fs {

class CredentialsMsg;
class SetattrMsg;
struct SecondaryFid;

struct ReadOptions {
  SecondaryFid* hint = nullptr;    // the reader's own, kept from read to read
  uint64_t* localBytes = nullptr;  // set to how many bytes came through shared memory
  bool forceRemote = false;        // never that way
  bool forceSoftMount = false;     // gives up after three tries also on a hard mount

  // Lets a server on this host write right into the buffers, if they are pages of shared memory.
  // Set when it failed at that: the read has ended, but the server may write still.
  bool* buffersLost = nullptr;
};

struct SyncOptions {
  bool confirmCreate = false;  // the file, made without a name, is to stay
  // The bytes of the file's own fid that count, the end inclusive. Without an end: all.
  uint64_t minOff = 0;
  uint64_t maxOff = 0;
  // What the server is to find, or else to refuse. 0 and null: anything.
  uint64_t verifyBlocks = 0;  // logical ones
  const Fid* verifyParent = nullptr;
  const SetattrMsg* sattr = nullptr;  // attributes to be changed with it
};

// A file to be made without a name.
struct DanglingOptions {
  FileSubType subtype{};
  uint64_t chunkSize = 0;
  bool compress = false;
  const Fid* parent = nullptr;
  const CredentialsMsg* creds = nullptr;  // whose it is; null: the calling thread's user
};

}  // namespace kivo::fs
