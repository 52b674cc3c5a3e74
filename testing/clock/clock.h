// Time that passes at once, for caches, leaves, refreshes and idle times.
//
//   AdvanceClock(1h);
//
// All clocks of the process are ahead by that from then on, also for a stand-in cluster within it;
// only CLOCK_MONOTONIC_RAW goes on evenly, for limits that a test sets itself. Waits until a
// time and the timers of event loops end early by as much; threads that merely sleep sleep on.
// Every program of kivo_test() has this, also under the sanitizers; for others see `cluster
// --leaps`.
#pragma once

#include <chrono>
#include <cstdint>

extern "C" {
void KivoAdvanceClock(int64_t nanos);
// Programs that start with the environment which this sets have this process's clock from then on.
void KivoShareClock();
}

namespace kivo::fs {

// Returns when all who waited have noticed.
inline void AdvanceClock(std::chrono::nanoseconds by) { KivoAdvanceClock(by.count()); }

}  // namespace kivo::fs
