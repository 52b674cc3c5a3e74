// The settings as the client needs them; the switch of the backend itself is in kivo_hsm.h.
#pragma once

#include <mutex>

namespace kivo::fs::hsm {

// Guards the members of the one Configuration. It is held over a whole reload, so that nobody sees
// half of it, and from a change until that is stored, so that no reload drops it.
inline constinit std::recursive_mutex g_settingsMutex;

// Reads the settings file again, and logs a failure in the name of `function`.
[[nodiscard]] bool ReloadSettings(const char* function);

// Turns the alternate backend off, in the file.
void RestoreBackend();

}  // namespace kivo::fs::hsm
