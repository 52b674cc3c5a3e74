// What the outcome of a request to a file server means: done, try again and when, or give up; and
// whether the client's knowledge of the container's servers is wrong.
//
// This is the decision alone. KivClient::HandleRpcReply acts on it for a thread that waits, the
// asynchronous requests (location/) do so with timers.
#pragma once

#include <chrono>
#include <cstdint>

#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class RpcBinding;

// One request, sent once.
struct RpcTry {
  uint16_t progId = 0;
  uint16_t procId = 0;
  Fid fid = {};                   // its container was asked for
  bool isUpdate = false;          // went to the container's master
  bool forceSoftMount = false;    // gives up soon, whatever the mount
  bool needsNewer = false;        // no older procedure can do it
  RpcBinding* binding = nullptr;  // where it went,
  int serverId = 0;               // and that server's place in the container location cache
  bool forceHardMount = false;    // goes on until the client closes, whatever the mount
  // No server has called the file stale yet: the first that does is doubted, however many tries
  // went wrong before. Else only that of the first try.
  bool mayHaveMoved = false;
};

// Errors that no further try can mend: an expired ticket, or none.
bool FatalError(int err);

// Errors of the caller's ticket, and their words: "no ticket".
bool KivoTicketErr(int err);
const char* KivoTicketErrStr(int err);

// How often a request is tried: without end on a hard mount, where the count stays below.
constexpr int MaxTries(bool hardMount) { return hardMount ? 10 : 3; }
// Whether a request is sent again after a try was judged so.
bool TriesAgain(int err, int numTries, bool hardMount);

enum class Repair : uint8_t {
  kNone,
  kDropContainer,   // CidCache::RemoveEntryForCid
  kNotOnServer,     // CidCache::HandleEnodevForCid
  kDropServer,      // CidCache::RemoveServer
  kReportFailure,   // CidCache::ReportNodeFailure, then JudgeReport goes on from its result
  kOlderProcedure,  // KivClient::UseOlderProcedure
};

struct Judgement {
  int err = 0;  // 0: done
  int numTries = 0;
  std::chrono::milliseconds delay{0};  // before it is sent again
  Repair repair = Repair::kNone;       // before the delay
};

// `waits` tells a caller on a thread of its own from one on a dispatcher queue; the two differ in
// a few rows. `err` is the transport's error, `status` that of the reply.
Judgement JudgeReply(const RpcTry& sent, int err, int status, int numTries, bool hardMount,
                     bool waits);
// After a failed update was reported to the DIVA, with the result of that.
Judgement JudgeReport(int err, int report, int numTries, bool hardMount, bool waits);

}  // namespace kivo::fs
