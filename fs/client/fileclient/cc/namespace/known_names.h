// Tells a client's name caches what the caller has learnt by its own requests. Any thread may call
// these. They do nothing for a client that remembers no names.
#pragma once

#include <cstdint>
#include <string_view>

#include "fs/client/fileclient/cc/names/namecaches.h"

namespace kivo::fs {

class KivClient;
class PathWalkPlusRequest;
class PathWalkPlusResponse;

// A path whose directories are not known: it counts until one of its names is removed from any.
void RememberPath(KivClient& client, std::string_view path, FidOfPath known);

// Of the directory in which an absolute path ends; not of the root.
void InsertParentFidCache(KivClient& client, std::string_view path, const Fid& pfid, uint32_t uid);
void RemoveParentFidCache(KivClient& client, std::string_view path);

// The names that a walk from `start` has resolved. `asked` is a moment before it was sent.
void InsertDirentCache(KivClient& client, const Fid& start, const PathWalkPlusRequest& request,
                       const PathWalkPlusResponse& response, uint32_t uid,
                       const LookupCache::Moment& asked);

}  // namespace kivo::fs
