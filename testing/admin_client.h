// The command line of an operator: what a running process answers about its RPC modules and
// tracers. tools/rpc_admin.cc is the program; tests call the function.
#pragma once

#include <string>
#include <vector>

namespace kivo::fs::standin {

class FrameClient;

// Runs a command against the process and adds its answer to `out`. Returns 0, the error that the
// process answers, or EINVAL with the list of commands.
[[nodiscard]] int RunAdminCommand(FrameClient* client, std::vector<std::string> words,
                                  std::string* out);

}  // namespace kivo::fs::standin
