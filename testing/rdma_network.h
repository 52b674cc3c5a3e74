// What a test of RDMA stands on: an address with a device behind it. That is the verbs library of
// testing/verbs in a network namespace of the test's own, or a real device when the variable
// KIVO_TEST_RDMA_ADDRESS names its address.
#pragma once

#include <cstdint>
#include <string>

#include "testing/verbs/controls.h"

namespace kivo::testing {

enum class VerbsLibrary {
  kWhole,
  kLacksASymbol,  // has no rdma_get_dst_port
  kMissing,       // none of the four names can be opened
};

// Call it before the test does anything else: it starts the program anew, with the same arguments,
// inside the namespace, where the call returns true with KIVO_RDMA_SUPPORT set. Child processes
// inherit it all. False, after saying why, where the test must be skipped: namespaces are refused,
// or a real device is in use and `library` is not kWhole.
[[nodiscard]] bool EnterRdmaNetwork(VerbsLibrary library = VerbsLibrary::kWhole);

std::string RdmaAddress();  // of the device; in the namespace on "rdma0", whose peer is "rdma1"
uint32_t RdmaIp();          // the same, in host byte order

// The value of LD_LIBRARY_PATH that gives a child process this library.
std::string VerbsFolder(VerbsLibrary library);

// The faults and counters of this process's verbs library; null on a real device.
VerbsControls* SimulatedVerbs();

// A function of the verbs libraries, which are loaded on first use; null if there is none.
void* FindVerb(const char* name);

// VERB(rdma_listen)(id, 3). Posting, polling and arming are inline and need none of this.
#define VERB(name) reinterpret_cast<decltype(&::name)>(::kivo::testing::FindVerb(#name))

}  // namespace kivo::testing
