// The client's options in the Hadoop site file.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/core/client_init_params.h"

namespace kivo::fs {

// What the file sets beside the client's own settings. For keys that the cluster table knows too,
// see clustertable.h.
struct InterfaceOptions {
  std::string workingDir;       // of relative paths; empty: the user's directory
  int staleClientCleanInt = 0;  // seconds between two looks for clients that nobody uses; 0: none
};

// Reads the options. Those that the file lacks, or that make no sense, stay as they are. -1 when
// there is no site file to be found.
[[nodiscard]] int parseOptions(const char* coreSitePath, KivClientInitParams* params,
                               InterfaceOptions* options);

}  // namespace kivo::fs
