// The operations on names and attributes, as tasks (base/op.h). What each does is told at its
// blocking entry in file_names.h; the entries with a callback are in async/async_names.h.
//
// Who asks is the Op's user. Views and pointers, also those in options, stay valid until the task
// has ended.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/namespace/options.h"

namespace kivo::fs {

class AttrMsg;
class Inode;
class InodeRef;
class SetattrRequest;
class SetattrResponse;
enum VolLinkAttributeType : int;
struct KivClntFileAttr;

// Lets the Op of a thread that waits act for the caller.
[[nodiscard]] int ActFor(Op& op, const Caller& caller);

namespace ops {

// ---- From a path to a file

Task<int> LookupFid(Op& op, std::string_view path, Fid* fid, KivClntFileAttr* attr = nullptr,
                    std::string* trailpath = nullptr, LookupOptions options = {});
Task<int> Open(Op& op, std::string_view path, InodeRef* file, bool failIfNotRegular = false,
               std::string* trailpath = nullptr, const Fid* start = nullptr);
Task<int> Open(Op& op, Fid fid, InodeRef* file, bool failIfNotRegular = false);
// Once a file is held: asks again for attributes that are older than this client's last write to
// it. Lets go of the file if that fails.
Task<int> RenewIfOutdated(Op& op, InodeRef* opened);

// Asks for the cluster's root directory again when it is time to. Always 0: the old one may do.
Task<int> RenewRootFid(Op& op);
Task<int> GetVolumeRootFidAndAttr(Op& op, std::string_view volume, VolLinkAttributeType type,
                                  const AttrMsg* linkAttr, const Fid* link, Fid* root,
                                  KivClntFileAttr* attr = nullptr);

// ---- Attributes

Task<int> GetAttr(Op& op, Fid fid, KivClntFileAttr* attr, GetAttrOptions options = {});
Task<int> DoGetAttr(Op& op, Fid fid, KivClntFileAttr* attr, GetAttrOptions options = {});
// `attr` stays valid until the task has ended.
Task<int> SetAttr(Op& op, Fid fid, const KivClntFileAttr& attr, bool perm = true,
                  KivClntFileAttr* retAttr = nullptr, bool flush = true);
Task<int> DoSetAttr(Op& op, SetattrRequest* request, SetattrResponse* response);

// Whether the server wants to hear of reads: 1, or 0, also when it can't be asked.
Task<int> IsAtimeUpdateNeeded(Op& op, Fid fid);
// Always 0. Costs no frame unless the time is due.
Task<int> CheckAndUpdateAtime(Op& op, Inode& inode);
Task<int> DoUpdateAtime(Op& op, Fid fid);

// ---- New entries of a directory

// `path`, if there is one, is remembered as that of the new entry.
Task<int> Create(Op& op, Fid parent, std::string_view name, const KivClntFileAttr& wanted,
                 InodeRef* file, uint64_t* nameSizeInBytes = nullptr, const char* path = nullptr);
Task<int> CreateDevice(Op& op, Fid parent, std::string_view name, const KivClntFileAttr& wanted,
                       KivClntFileAttr* made = nullptr, const char* path = nullptr);
Task<int> Mkdir(Op& op, Fid parent, std::string_view name, MkdirOptions options, Fid* child,
                KivClntFileAttr* attr = nullptr, std::string* trailpath = nullptr);
Task<int> TraverseAndCreateDirs(Op& op, std::string_view parent, std::string_view child,
                                MkdirOptions options, bool createIntermediate, Fid* directory,
                                std::string* trailpath = nullptr, const Fid* start = nullptr);
Task<int> CreateSymlink(Op& op, Fid parent, std::string_view target, std::string_view name,
                        Fid* child = nullptr, KivClntFileAttr* attr = nullptr);
Task<int> Readlink(Op& op, Fid link, std::string* target);

// Whose container is asked when a request concerns two.
enum class Ask { kDestination, kSource };
Task<int> Link(Op& op, Fid file, Fid parent, std::string_view name, KivClntFileAttr* attr = nullptr,
               Ask ask = Ask::kDestination);

// ---- Listings

Task<int> Readdir(Op& op, Fid directory, std::vector<KivClntFileAttr>* entries,
                  ReaddirOptions options = {}, bool* eod = nullptr);
Task<int> ReaddirLite(Op& op, Fid directory, std::vector<KivClntFileAttr>* entries,
                      ReaddirLiteOptions options = {}, bool* eod = nullptr);

// ---- Removal and renaming

// It has its own copy of the name.
Task<int> Unlink(Op& op, Fid parent, std::string name);
Task<int> Rmdir(Op& op, Fid parent, std::string_view name);
Task<int> Rmdirs(Op& op, Fid parent, std::string_view name);
Task<int> RmdirsBatched(Op& op, Fid parent, std::string_view name);
// `moved` is the file that has the name, if the caller knows it. Without an answer the request goes
// out again, and then the file may be where it should be already.
Task<int> Rename(Op& op, Fid srcParent, Fid dstParent, std::string_view src, std::string_view dst,
                 Ask ask = Ask::kDestination, Fid moved = {});
Task<int> MakeHidden(Op& op, Fid parent, Fid file, std::string_view name, Fid* directory,
                     Ask ask = Ask::kDestination);
Task<int> GetPhantomFilesDirFid(Op& op, Fid file, Fid* directory);

}  // namespace ops

// A name out of sight for a file. Its numbers tell it from others, whatever of `name` has room.
std::string NumberedName(std::string_view name, const Fid& file);

}  // namespace kivo::fs
