#pragma once

#include <string>

namespace kivo::fs {

enum ServerKeyType : int;

// The kind of ticket that this process shows to DIVAs, and that says who its user is. An NFS server
// has one of the DIVAs' own.
ServerKeyType KeyForDiva();

// On a secure cluster, lets this process use the key of its user's ticket as the key of the file
// servers' utilities. Only the first cluster's counts.
void SetUserKeyAsYormUtilKey(const std::string& clusterName);

}  // namespace kivo::fs
