// The security policies of a file, or of a directory with all below it. A path may lead into
// another cluster. An entry that fails does not end a walk, whose result is the first error.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/openfile/client_registry.h"

namespace kivo::fs {

// EINVAL when an id is there twice.
[[nodiscard]] int sortAndCheckDuplicatePolicies(std::vector<uint32_t>* ids);

enum class PolicyChange { kAdd, kSet, kRemove };

// `ids` ascend. An entry that has what it should is not written. When the cluster refuses one of
// the policies to be given, the walk ends with that error; nothing is undone. Symbolic links below
// the path are left alone: they may lead anywhere.
[[nodiscard]] int ChangeSecurityPolicies(const ClientLease& client, const std::string& path,
                                         PolicyChange change, const std::vector<uint32_t>& ids,
                                         bool recursive);

// A line for each entry: its path, and the names of its policies. This one follows links.
[[nodiscard]] int PrintSecurityPolicies(const ClientLease& client, const std::string& path,
                                        bool recursive, FILE* out);

}  // namespace kivo::fs
