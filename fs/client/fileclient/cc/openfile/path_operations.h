// What interfaces do with files that they know by path. To open one, see path_open.h.
//
// A path may lead into another cluster. All wait for the servers and return their errors.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"

namespace kivo::fs {

struct Located;

// ==== New names (path_create.cc)

// Makes a directory and those missing above it. One that is there already will do.
[[nodiscard]] int mkdirs(const ClientLease& client, const std::string& path,
                         const MkdirOptions& options);
[[nodiscard]] int createSymlink(const ClientLease& client, const std::string& target,
                                const std::string& linkname, bool createParent,
                                const MkdirOptions& parents);
// Gives a file one more name, in the directory `destination` if there is one. EISDIR for a
// directory, EEXIST when the name is taken.
[[nodiscard]] int createHardlink(const ClientLease& client, const std::string& source,
                                 const std::string& destination);

// ==== Names that go (path_remove.cc)

// Moves into `destination` if that is a directory, and replaces it if it is a file. Nothing is
// replaced by something that cannot be moved.
[[nodiscard]] int rename(const ClientLease& client, const std::string& source,
                         const std::string& destination);
// Of links only the link itself goes, also of those to volumes.
[[nodiscard]] int remove(const ClientLease& client, const std::string& path, bool recursive);
// Empties a directory, as far as possible. The first error.
[[nodiscard]] int removeRecursive(const ClientLease& client, const std::string& path);

// ==== Attributes (path_attr.cc)

// Of a symbolic link itself.
[[nodiscard]] int lookupattr(const ClientLease& client, const std::string& path, Located* found);
// That of a table names its fid: "kivo::table::2049.16.65538".
[[nodiscard]] int readlink(const ClientLease& client, const std::string& path, std::string* target);
// Changes what change.mask selects: with ModeBit of the file to which a link leads, else of the
// link itself.
[[nodiscard]] int setattr(const ClientLease& client, const std::string& path,
                          const KivClntFileAttr& change);
// Cuts a file that nobody uses here. EBUSY if somebody does, EPERM if it is shorter.
[[nodiscard]] int truncate(const ClientLease& client, const std::string& path, uint64_t newsize);

// ==== Listings and places (path_info.cc)

[[nodiscard]] int readdirplus(const ClientLease& client, const std::string& path,
                              const ReaddirOptions& options, std::vector<KivClntFileAttr>* entries);

// The names of the hosts that hold a part of a file, for each of its chunks. With `usePrimaryFid`
// the first 64 KiB count as one of their own when they lie with the file's name. EINVAL when the
// file ends before the part begins.
using BlockHosts = std::vector<std::vector<std::string>>;
[[nodiscard]] int getBlockInfo(const ClientLease& client, const std::string& path, uint64_t start,
                               uint64_t length, bool usePrimaryFid, BlockHosts* blocks);

// The size in bytes of the container that holds a file's name; 0 when it cannot be told.
uint64_t getNameContainerSize(const ClientLease& client, const std::string& path);

// ==== From fids back to paths (fid_path.cc)

// Of a part of a file or table: the path of the whole. An index of a table has its name behind the
// table's path: "/a/table:index", and "????" when the name cannot be found.
[[nodiscard]] int GetPathFromFid(const ClientLease& client, const Fid& fid, std::string* path);
// The name of a table's index. ENOENT when the table has no such index.
[[nodiscard]] int GetSiNameFromFids(const ClientLease& client, const Fid& table, const Fid& index,
                                    std::string* name);

}  // namespace kivo::fs
