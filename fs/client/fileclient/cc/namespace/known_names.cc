/*
 * Files what requests have taught into the client's name caches. A whole path goes to `fidCache_`
 * with its names marked under no directory, while the pairs of directory and name that a walk
 * resolved go to `direntCache_`. The functions for a parent cut the last name off first and do
 * nothing for the root, a relative path or a client with `disableDirentCache_` set.
 */
#include "fs/client/fileclient/cc/namespace/known_names.h"

#include <algorithm>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// Empty when it is the root, or the path is not absolute.
std::string_view ParentOf(std::string_view path) {
  if (!path.starts_with('/')) return {};
  // "/a//b" gives "/a". For "/a" only the slash is left to search, npos + 1 is 0, and the result
  // is empty.
  return path.substr(0, path.find_last_not_of('/', path.rfind('/')) + 1);
}

}  // namespace

void RememberPath(KivClient& client, std::string_view path, FidOfPath known) {
  for (std::string_view rest = path; !rest.empty();) {
    known.names.push_back(LookupCache::MarkOf({}, NextName(&rest)));
  }
  client.fidCache_->CreateFidCacheEntry(path, std::move(known));
}

void InsertParentFidCache(KivClient& client, std::string_view path, const Fid& pfid, uint32_t uid) {
  const std::string_view parent = ParentOf(path);
  if (client.disableDirentCache_ || parent.empty()) return;
  RememberPath(client, parent, {pfid, uid, client.direntCache_->Now()});
}

void RemoveParentFidCache(KivClient& client, std::string_view path) {
  const std::string_view parent = ParentOf(path);
  if (!client.disableDirentCache_ && !parent.empty()) client.DeletePathFromCache(parent);
}

void InsertDirentCache(KivClient& client, const Fid& start, const PathWalkPlusRequest& request,
                       const PathWalkPlusResponse& response, uint32_t uid,
                       const LookupCache::Moment& asked) {
  const bool endsAtLink =
      response.pstatus() == WalkAbortedAtSymlink || response.pstatus() == WalkAbortedAtVolLink;
  const int count = std::min(response.presult_size(), request.pathcomponents_size());
  Fid parent = start;
  for (int i = 0; i < count; ++i) {
    const std::string& name = request.pathcomponents(i);
    const Fid child = response.presult(i).node();
    // VOL_LNK would say that the child is the volume's root, which the reply does not tell.
    const LinkType link = endsAtLink && i + 1 == response.presult_size() ? SYM_LNK : NO_LNK;
    // These are not remembered as names, but `parent` still moves on to where they lead.
    if (name != "." && name != "..") {
      client.direntCache_->Insert(parent, name, child, link, uid, asked);
    }
    parent = child;
  }
}

}  // namespace kivo::fs
