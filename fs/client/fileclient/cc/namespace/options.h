// How the namespace operations of KivClient (client/kivclient.h) are to be done.
#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>

#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class CredentialsMsg;

// For whom a blocking call is made: with all that requests say of him, or else by name. Neither:
// the calling thread's user.
struct Caller {
  const char* username = nullptr;
  const CredentialsMsg* userCreds = nullptr;
};

struct LookupOptions {
  const Fid* start = nullptr;    // the directory where the path begins; null: the cluster's root
  bool resolveLast = true;       // false: a symbolic link at the end is the answer itself
  bool skipCache = false;        // the servers look up every name
  bool abortAtS3Bucket = false;  // ends at an object-store bucket on the way
  int maxChain = 0;             // EINVAL for more symbolic links than these at the end; 0: no limit
  bool isTable = false;         // as in GetAttrOptions
  bool forceSoftMount = false;  // the same, for attributes that have to be asked for
  bool* attrFromCache = nullptr;  // set when the attributes did not come with the names
  bool* attrFromInode = nullptr;  // as in GetAttrOptions
};

// Which attributes SetAttr changes, and of which a new file or directory does not leave the choice
// to the server: KivClntFileAttr::mask.
enum BitMask : int32_t {
  UserBit = 1,
  GroupBit = 2,
  MtimeBit = 4,
  AtimeBit = 8,
  ModeBit = 16,
  ReplBit = 32,
  CompressBit = 64,
  ChunkSizeBit = 128,
  TruncateBit = 256,  // the size
  CompressorTypeBit = 512,
  ServerMtimeBit = 1024,  // the server's clock, unless MtimeBit says otherwise
  ServerCtimeBit = 2048,
  WireSecureBit = 4096,
  AuditBit = 8192,
  DiskFlushBit = 16384,
  ServerAtimeBit = 32768,
  CompositePolicyIdBit = 65536,
};

struct GetAttrOptions {
  bool forceSoftMount = false;   // gives up soon, also on a hard mount
  bool skipCacheRead = false;    // asks the server in any case
  bool isTable = false;          // the attributes of a table stay known, though nobody uses it
  bool* inodeCreated = nullptr;  // after a request: whether nobody was using the file
  // Set when no server was asked: the attributes are what the client knew of a file in use. Others
  // may have changed it since.
  bool* fromInode = nullptr;
};

// What a new directory is to be like. Unless `mask` has the bit for it, the server chooses.
struct MkdirOptions {
  int mode = 0755;
  int mask = 0;
  bool compress = true;    // with CompressBit
  uint64_t chunkSize = 0;  // with ChunkSizeBit
  bool isBucketDir = false;
  uint64_t* nameSizeInBytes = nullptr;  // receives the size of the container that holds the name
};

struct ReaddirOptions {
  uint64_t cookie = 0;            // goes on after the entry with this `offset`
  uint32_t numEntries = 0;        // in one request; 0: 16384
  uint32_t bufsize = 0;           // one request, for so many bytes; 0: the whole directory
  bool onePart = false;           // one request, whatever `bufsize` is
  bool showVols = false;          // volume links come with their volAttr
  bool showHidden = false;        // entries that the server hides otherwise, too
  bool needsChildAttrs = true;    // else an entry has little but its name, fid and type
  bool cacheFids = false;         // remembers the first entries, which will be looked up next
  bool keepsUnreachable = false;  // a link to a volume that can't be reached is listed as the link
};

struct ReaddirLiteOptions {
  uint64_t cookie = 0;  // as above
  uint32_t count = 0;   // no more entries than these; 0: all
  bool showHidden = false;
  bool needChildAttrs = false;
  bool dirOnlyAttrs = false;  // attributes of directories only
  bool lite = false;          // as few attributes as the server thinks right
};

// Tasks take them by value, which g++ 12 gets right only for such.
template <class... Options>
constexpr bool kArePlain = (std::is_trivially_copyable_v<Options> && ...);
static_assert(
    kArePlain<LookupOptions, GetAttrOptions, MkdirOptions, ReaddirOptions, ReaddirLiteOptions>);

// ---- Switches that the daemon interfaces set for the process. Off to begin with.

extern std::atomic<bool> g_isNfs4Client;  // an NFS server asks
// Files removed while somebody uses them gather in a directory of their volume.
extern std::atomic<bool> usePhantomFilesDir;

}  // namespace kivo::fs
