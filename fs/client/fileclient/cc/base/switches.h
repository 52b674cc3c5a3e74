// Switches that hold for all clients of the process.
#pragma once

#include <atomic>
#include <cstdint>

namespace kivo::fs {

// Milliseconds from which on a call is logged; 0: off.
inline std::atomic<int> slowOpsTraceThreshold = 0;
// A client that was disconnected is not used again.
inline std::atomic<bool> g_honorDisconnect = false;
// The process's requests say that it is privileged.
inline std::atomic<bool> isPrivilegedProcess = false;
// Chunks of a file go to all containers in turn.
inline std::atomic<bool> confEvenlySpreadData = false;
// Data may go to this host's servers in shared memory.
inline std::atomic<bool> configuredLocalIO = true;
// A write that is sent at once is copied all the same, so that it can go through shared memory.
inline std::atomic<bool> confFastLocalDirectIO = false;
// Blocking reads and writes run on the file's dispatcher queue, as those with a callback do.
inline std::atomic<bool> g_useAsyncDataProcs = false;
// The process is the object store's gateway, which sets the times of its files itself. Set when the
// gateway starts; the g_IsQuon of gateway/table_words.cc is another switch, for table puts only.
inline std::atomic<bool> g_isQuon = false;

// Cycles of the clients' monitors until a client that has RDMA switched off tries it again.
inline std::atomic<int> retryRdmaRequestTimer = 0;

// Names the process's reads to the file servers.
inline std::atomic<uint64_t> ReadaheadClientId = 0;
// The same for its scans; each puts a number of its own into the low 16 bits.
inline std::atomic<uint64_t> ScanaheadClientId = 0;

}  // namespace kivo::fs
