// Names and ids of users and groups. This host is asked first; whom it does not know, the default
// cluster may.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>

namespace kivo::fs {

struct HostGroup;
struct HostUser;

// By name or by id; false when there is none. A user whom the cluster gives no group has kNoGroup.
bool FindUser(const char* name, HostUser* user);
bool FindUser(uint32_t uid, HostUser* user);
bool FindGroup(const char* name, HostGroup* group);
bool FindGroup(uint32_t gid, HostGroup* group);

// An id without a name gives its digits.
std::string GetUserName(uint32_t uid);
std::string GetGroupName(uint32_t gid);

// The same from memory for 30 seconds, since listings ask for few users very often.
std::string apiCommonGetUserName(uint32_t uid);
std::string apiCommonGetGroupName(uint32_t gid);
// A user's name that the client learnt elsewhere.
void apiCommonSetIdName(uint32_t uid, const std::string& name);
void apiCommonClearIdTables();

// EINVAL when there is no such user or group.
[[nodiscard]] int GetUid(const char* username, uint32_t* uid);
[[nodiscard]] int GetGid(const char* groupname, uint32_t* gid);

// The place of an id in a list, or -1.
inline int containsGid(uint32_t gid, std::span<const uint32_t> gids) {
  const auto at = std::find(gids.begin(), gids.end(), gid);
  return at == gids.end() ? -1 : static_cast<int>(at - gids.begin());
}
inline bool containsGidSorted(uint32_t gid, std::span<const uint32_t> gids) {
  return std::binary_search(gids.begin(), gids.end(), gid);
}
inline bool containsUid(uint32_t uid, std::span<const uint32_t> uids) {
  return std::find(uids.begin(), uids.end(), uid) != uids.end();
}

}  // namespace kivo::fs
