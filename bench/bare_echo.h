// What plain sockets and threads can do on this machine: an epoll echo server and clients that do
// the work of the RPC engine's benchmarks without its frames, tables and timers.
#pragma once

#include <atomic>
#include <cstdint>

namespace kivo::fs::bench {

// Each runs until `stop` and returns the calls it has completed. A request is as long as a small
// RPC frame, and so is its reply unless told otherwise.

// One caller that hands each call to an I/O thread and is woken by it.
uint64_t BareHandOff(const std::atomic<bool>& stop);

// Many callers, each with a socket of its own.
uint64_t BareCallers(const std::atomic<bool>& stop, int callers);

// One thread that keeps so many calls in flight on one socket, and batches what it can.
uint64_t BarePipeline(const std::atomic<bool>& stop, int inFlight);

// One caller at a time on one socket, for long replies.
uint64_t BareBulk(const std::atomic<bool>& stop, uint32_t replySize);

}  // namespace kivo::fs::bench
