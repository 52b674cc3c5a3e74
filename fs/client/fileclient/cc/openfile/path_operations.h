// What interfaces do with files that they know by path. To open one, see path_open.h.
//
// A path may lead into another cluster, if its scope allows. All wait for the servers and return
// their errors.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/volumes/volumes.h"

namespace kivo::fs {

struct Located;

// ==== New names (path_create.cc)

// Makes a directory and those missing above it. One that is there already will do.
[[nodiscard]] int mkdirs(const PathScope& scope, const std::string& path,
                         const MkdirOptions& options, bool createParent = true, Fid* fid = nullptr);
[[nodiscard]] int createSymlink(const PathScope& scope, const std::string& target,
                                const std::string& linkname, bool createParent,
                                const MkdirOptions& parents, bool targetMayBeEmpty = false);
// Gives a file one more name, in the directory `destination` if there is one. EISDIR for a
// directory, EEXIST when the name is taken.
[[nodiscard]] int createHardlink(const PathScope& scope, const std::string& source,
                                 const std::string& destination);

// ==== Names that go (path_remove.cc). When an entry is missing because of an earlier try, whose
// answer was lost, all is well.

struct RenameOptions {
  // For a server that replaces no file by itself: whether the file is unlinked to make room.
  bool unlinksDestination = true;
};
// Moves into `destination` if that is a directory, and replaces it if it is a file. Nothing is
// replaced by something that cannot be moved. The trail path of a destination lacks its last name.
[[nodiscard]] int rename(const PathScope& scope, const std::string& source,
                         const std::string& destination, const RenameOptions& options = {});

struct RemoveOptions {
  bool batched = false;  // of a tree goes what can, whatever fails
};
// Of links only the link itself goes, also of those to volumes.
[[nodiscard]] int remove(const PathScope& scope, const std::string& path, bool recursive,
                         const RemoveOptions& options = {});
// Empties a directory, as far as possible. The first error.
[[nodiscard]] int removeRecursive(const PathScope& scope, const std::string& path);

// ==== Attributes (path_attr.cc)

// Of a symbolic link itself.
[[nodiscard]] int lookupattr(const PathScope& scope, const std::string& path, Located* found);
// With `ofTables` that of a table names its fid: "kivo::table::2049.16.65538".
[[nodiscard]] int readlink(const PathScope& scope, const std::string& path, std::string* target,
                           bool ofTables = true);
// Changes what change.mask selects, of a link itself or of the file to which it leads. Unless the
// caller says which, the latter with ModeBit.
[[nodiscard]] int setattr(const PathScope& scope, const std::string& path,
                          const KivClntFileAttr& change, std::optional<bool> followsLink = {});
// Cuts a file that nobody uses here. EBUSY if somebody does, EPERM if it is shorter.
[[nodiscard]] int truncate(const PathScope& scope, const std::string& path, uint64_t newsize);

// ==== Listings and places (path_info.cc)

[[nodiscard]] int readdirplus(const PathScope& scope, const std::string& path,
                              const ReaddirOptions& options, std::vector<KivClntFileAttr>* entries);

// A part of a file that lies in one place.
struct Block {
  uint64_t offset;
  uint64_t length;  // that of the last one may reach past the end of the file
  Fid fid = {};     // without a container for a hole, whose servers are those of the file's name
  std::vector<std::string> hosts = {};
  std::vector<uint16_t> ports = {};
  std::string master = {};
  uint16_t masterPort = 0;
  uint64_t diskBlocks = 0;
  // It tells where the name of a file lies that has no bytes there. The range is that of the next.
  bool isNameOnly = false;
};
struct BlockOptions {
  // The first 64 KiB count as a block of their own when they lie with the file's name.
  bool usePrimaryFid = false;
  bool ofEmptyFile = false;  // that one is there even if the file is empty
  bool needDiskBlocks = false;
};
// The blocks of a range of a file; one of anything else. ENODATA when the file ends before it.
[[nodiscard]] int getBlockInfo(const PathScope& scope, const std::string& path, uint64_t start,
                               uint64_t length, const BlockOptions& options,
                               std::vector<Block>* blocks);

// The size in bytes of the container that holds a file's name; 0 when it cannot be told.
uint64_t getNameContainerSize(const PathScope& scope, const std::string& path);

// ==== From fids back to paths (fid_path.cc)

// Of a part of a file or table: the path of the whole. An index of a table has its name behind the
// table's path: "/a/table:index", and "????" when the name cannot be found.
struct FidPathOptions {
  bool withIndexName = true;
  bool ofTableStats = false;  // the statistics of a table count as a part of it
  MountPathOptions lookup = {};
};
[[nodiscard]] int GetPathFromFid(const ClientLease& client, const Fid& fid, std::string* path,
                                 const FidPathOptions& options = {});
// The name of a table's index. ENOENT when the table has no such index.
[[nodiscard]] int GetSiNameFromFids(const ClientLease& client, const Fid& table, const Fid& index,
                                    std::string* name);

}  // namespace kivo::fs
