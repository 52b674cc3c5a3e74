/*
 * Looks up users and groups through the reentrant calls of the C library, and lists the groups of
 * a user or of this process. The four lookups share Find, which supplies the buffer and repeats
 * the call with a larger one when it was too small. An overload of Take then copies the entry,
 * whose strings point into that buffer, before the buffer goes.
 */
#include "fs/common/host_users.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace kivo::fs {
namespace {

constexpr size_t kFirstBuffer = 1024;
constexpr size_t kLastBuffer = 8 << 20;  // groups may list a great many members

void Take(const passwd& entry, HostUser* user) {
  *user = {entry.pw_uid, entry.pw_gid, entry.pw_name};
}
void Take(const group& entry, HostGroup* found) {
  *found = {entry.gr_gid, entry.gr_name};
  // The list ends with a null pointer. The assignment above has emptied `members`, so a reused
  // HostGroup keeps none of its earlier ones.
  for (char** member = entry.gr_mem; member && *member; ++member) found->members.push_back(*member);
}

// `find` is one of getpwnam_r and its like.
template <class Entry, class Key, class Found>
int Find(int (*find)(Key, Entry*, char*, size_t, Entry**), Key key, Found* out) {
  int err = ERANGE;
  // Tries 1 KiB, 2 KiB and so on up to 8 MiB. If that is still too small, the caller gets ERANGE.
  for (size_t size = kFirstBuffer; err == ERANGE && size <= kLastBuffer; size *= 2) {
    std::vector<char> buffer(size);
    Entry entry;
    Entry* found = nullptr;
    err = find(key, &entry, buffer.data(), size, &found);
    if (err == 0) {
      if (!found) return ENOENT;
      Take(*found, out);
    }
  }
  return err;
}

}  // namespace

int FindHostUser(const char* name, HostUser* user) { return Find(getpwnam_r, name, user); }
int FindHostUser(uint32_t uid, HostUser* user) { return Find(getpwuid_r, uid, user); }
int FindHostGroup(const char* name, HostGroup* group) { return Find(getgrnam_r, name, group); }
int FindHostGroup(uint32_t gid, HostGroup* group) { return Find(getgrgid_r, gid, group); }

// Both lists may grow between the question how long they are and the next one.

std::vector<uint32_t> GroupsOf(const HostUser& user) {
  std::vector<uint32_t> gids(32);
  int count = static_cast<int>(gids.size());
  while (getgrouplist(user.name.c_str(), user.gid, gids.data(), &count) < 0) {
    // The failed call has set `count` to the number it needs, say 40 instead of 32. Growing by at
    // least one makes sure that the loop gets ahead in any case.
    count = std::max<int>(count, static_cast<int>(gids.size()) + 1);
    gids.resize(count);
  }
  gids.resize(count);
  const auto primary = std::find(gids.begin(), gids.end(), user.gid);
  if (primary != gids.end()) std::iter_swap(gids.begin(), primary);
  return gids;
}

std::vector<uint32_t> GroupsOfProcess() {
  std::vector<uint32_t> gids;
  int count;
  do {
    gids.resize(std::max(getgroups(0, nullptr), 0));
    // With a size of 0 getgroups only counts and fills nothing, so an empty list must not be
    // passed on. EINVAL means that the list has outgrown the buffer since it was counted.
    count = gids.empty() ? 0 : getgroups(static_cast<int>(gids.size()), gids.data());
  } while (count < 0 && errno == EINVAL);
  gids.resize(std::max(count, 0));
  return gids;
}

}  // namespace kivo::fs
