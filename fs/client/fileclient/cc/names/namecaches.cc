/*
 * Forgets cached paths by their beginnings, in one pass under the cache's lock, and collects their
 * files.
 */
#include "fs/client/fileclient/cc/names/namecaches.h"

#include <algorithm>

namespace kivo::fs {

std::vector<Fid> FidCache::PurgeFidCacheEntries(std::span<const std::string> paths) {
  std::vector<Fid> purged;
  RemoveIf([&](const std::string& known, const FidOfPath& entry) {
    // Compares plain text, not whole names: "/a/b" also takes "/a/bc".
    const bool gone = std::ranges::any_of(
        paths, [&](const std::string& path) { return known.starts_with(path); });
    if (gone) purged.push_back(entry.fid);
    return gone;
  });
  return purged;
}

}  // namespace kivo::fs
