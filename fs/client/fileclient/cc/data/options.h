// How the data operations of KivClient (client/kivclient.h) are to be done.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <type_traits>

#include "fs/client/fileclient/cc/base/fileattr.h"

namespace kivo::fs {

class CredentialsMsg;
class Inode;
class SetattrMsg;
class VcdAttr;
struct SecondaryFid;

struct ReadOptions {
  SecondaryFid* hint = nullptr;    // the reader's own, kept from read to read
  uint64_t* localBytes = nullptr;  // set to how many bytes came through shared memory
  bool forceRemote = false;        // never that way
  bool forceSoftMount = false;     // gives up after three tries also on a hard mount

  // Lets a server write right into the buffers, if they are pages of shared memory. Set when one on
  // this host failed at that: the read has ended, but the server may write still.
  bool* buffersLost = nullptr;

  bool readFromFid = false;  // the bytes of the file's own fid, not those of its chunks
  bool skipCRCCheck = false;
  uint32_t* postAttrLBlocks = nullptr;  // set to the logical blocks that the last reply tells

  // For offloading: takes the entries that describe the blocks, EOVERFLOW when they are too many.
  // Compressed blocks then stay so, each at the beginning of its place.
  VcdAttr* vcdList = nullptr;
  int maxVcds = 0;
  int* numVcdsIds = nullptr;
  uint64_t offloadCookie = 0;

  // For a fragment of tiered data: one request for all of the range, whatever the size of the file.
  const std::string* tieredAccessToken = nullptr;
  uint64_t tieredTokenExpiryTime = 0;
};

// One range of one fid, whatever file it belongs to.
struct FidRead {
  Fid fid;
  uint64_t offset = 0;
  const Inode* inode = nullptr;  // of the file, if the fid is one of its own
  bool encrypt = false;          // else: whether the bytes travel encrypted in a secure cluster
  bool* eof = nullptr;           // set to whether the server says that the fid ends there
  ReadOptions options = {};
};

struct AdviseOptions {
  bool adviseFid = false;  // the range is one of the file's own fid
  // For a fragment of tiered data.
  const std::string* accessToken = nullptr;
  uint64_t tokenExpiryTime = 0;
};

struct SyncOptions {
  bool confirmCreate = false;  // the file, made without a name, is to stay
  // The bytes of the file's own fid that count, the end inclusive. Without an end: all.
  uint64_t minOff = 0;
  uint64_t maxOff = 0;
  bool rangeSync = false;  // they count also without an end
  // What the server is to find, or else to refuse. 0 and null: anything.
  uint64_t verifyBlocks = 0;  // logical ones
  const Fid* verifyParent = nullptr;
  const SetattrMsg* sattr = nullptr;  // attributes to be changed with it
  // As the object store syncs: sizes, blocks and the latest time of all fids are added to the
  // attributes, and of a file with chunks that is to be confirmed only its own fid is synced.
  bool foldAttrs = false;
};

// A file to be made without a name.
struct DanglingOptions {
  FileSubType subtype{};
  uint64_t chunkSize = 0;
  bool compress = false;
  const Fid* parent = nullptr;
  const CredentialsMsg* creds = nullptr;  // whose it is; null: the calling thread's user

  bool isFilelet = false;                  // it is to become a chunk of another file,
  std::optional<int64_t> chunkIndex = {};  // this one
  std::optional<int> compressType = {};    // a FileCompressionType, in the place of `compress`
  uint64_t* snapId = nullptr;              // set to the container's snapshot
};

// They are passed to tasks, within awaits.
static_assert(std::is_trivially_copyable_v<FidRead> &&
              std::is_trivially_copyable_v<AdviseOptions> &&
              std::is_trivially_copyable_v<SyncOptions> &&
              std::is_trivially_copyable_v<DanglingOptions>);

}  // namespace kivo::fs
