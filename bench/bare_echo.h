// What plain sockets and threads can do on this machine: an echo server, and clients that do to it
// what the RPC engine does, without its frames, tables and timers.
#pragma once

#include <atomic>
#include <cstdint>

namespace kivo::fs::bench {

// The port of an epoll server on one thread, which answers every RPC frame with its own message;
// all replies to what one read brings leave with one write. Those of procedure kBulkProcedure come
// with kBulkSize bytes of data.
uint16_t EchoServerPort();

inline constexpr uint16_t kBulkProcedure = 2;
inline constexpr uint32_t kBulkSize = 1 << 20;

// The clients. Each runs until `stop` and returns the calls it has completed.

// One caller that hands each call to an I/O thread and is woken by it.
uint64_t BareHandOff(const std::atomic<bool>& stop);

// Many callers, each with a socket of its own.
uint64_t BareCallers(const std::atomic<bool>& stop, int callers);

// One thread that keeps so many calls in flight on one socket, and batches what it can.
uint64_t BarePipeline(const std::atomic<bool>& stop, int inFlight);

// One caller whose replies bring bulk data.
uint64_t BareBulk(const std::atomic<bool>& stop);

}  // namespace kivo::fs::bench
