// Error codes. Everything reports 0, an errno value, or one of the system's own codes below.
#pragma once

#include <cerrno>
#include <climits>

namespace kivo::fs {

inline constexpr int kErrServerRetry = 119;         // the server asks for another try later
inline constexpr int kErrPathInOtherCluster = 136;  // the rest of the path lies in another cluster
inline constexpr int kErrInvalidRegionSize = 137;
inline constexpr int kErrNoTicket = 20020;       // no ticket to talk to the server with
inline constexpr int kErrInvalidTicket = 20021;  // the server refused the ticket
inline constexpr int kErrTiered = 20022;         // the data lies in a tier
inline constexpr int kErrTieredVolume = 20023;
inline constexpr int kErrTierOverwrite = 20024;      // the range was overwritten during a tier read
inline constexpr int kErrAuthenticateAgain = 20025;  // the server wants to see the ticket again
inline constexpr int kErrQuickRetry = 20028;         // the server asks for another try at once

// An error code of either sign as a positive one: callers tell failures by their sign.
constexpr int PositiveCode(int code) { return code >= 0 ? code : code == INT_MIN ? EIO : -code; }

// The text of an error code, of either sign. Never null.
const char* STRERROR(int code);

}  // namespace kivo::fs
