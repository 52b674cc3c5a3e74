// Two files that every directory seems to have, and no server knows of.
#pragma once

#include <string_view>

#include "fs/client/fileclient/cc/daemon/call.h"

namespace kivo::fs {

inline constexpr std::string_view kDfsAttributes = ".dfs_attributes";
inline constexpr std::string_view kTierAttributes = ".tier_attributes";

// Gives the file a new fid. EINVAL, whatever goes wrong.
Task<int> LookUpSpecial(Op& op, Fid directory, bool isTier, FuseFid* fid, FuseFileAttr* attr);

}  // namespace kivo::fs
