// The process's threads that read ahead for open files.
#pragma once

#include <functional>

namespace kivo::fs {

// Runs the work on one of them, soon. The first call starts them, as many as the settings say; if
// there are to be none, nothing runs and the result is false.
bool ReadAhead(std::function<void()> work);

}  // namespace kivo::fs
