#pragma once

#include <string>

namespace kivo::fs {

// On a secure cluster, lets this process use the key of its user's ticket as the key of the file
// servers' utilities. Only the first cluster's counts.
void SetUserKeyAsYormUtilKey(const std::string& clusterName);

}  // namespace kivo::fs
