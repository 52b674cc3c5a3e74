// TLS to a KMIP server; the entry points are in kivo_hsm.h.
#pragma once

#include <chrono>

namespace kivo::fs::hsm {

// How long a server that has taken the connection may need for the handshake. Tests shorten it.
inline std::chrono::milliseconds g_handshakeLimit = std::chrono::seconds(60);

}  // namespace kivo::fs::hsm
