// The library's own threads.
#pragma once

#include <functional>
#include <thread>

namespace kivo::fs {

// Starts a thread that runs `body`, named for debuggers and deaf to signals: those belong to the
// host's threads. Without `thread` to join it by, it runs until the process ends. Returns 0 or the
// system's error.
[[nodiscard]] int StartThread(const char* name, std::function<void()> body,
                              std::thread* thread = nullptr);

}  // namespace kivo::fs
