// The users and groups that this host knows.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kivo::fs {

struct HostUser {
  uint32_t uid = 0;
  uint32_t gid = 0;  // the primary group
  std::string name;
};

struct HostGroup {
  uint32_t gid = 0;
  std::string name;
  std::vector<std::string> members = {};
};

// By name or by id. 0, ENOENT when there is none, or the error of the host's database.
[[nodiscard]] int FindHostUser(const char* name, HostUser* user);
[[nodiscard]] int FindHostUser(uint32_t uid, HostUser* user);
[[nodiscard]] int FindHostGroup(const char* name, HostGroup* group);
[[nodiscard]] int FindHostGroup(uint32_t gid, HostGroup* group);

// All groups of a user, the primary one first.
std::vector<uint32_t> GroupsOf(const HostUser& user);
// The supplementary groups of this process.
std::vector<uint32_t> GroupsOfProcess();

}  // namespace kivo::fs
