// How one kind of request to the location service (DIVA) is tried again: see DivaAccess::Call.
//
//   constexpr DivaPolicy kLookup{.procedure = 4, .name = "ContainerLookup"};
//
// Whatever the kind, a request goes to another DIVA when one fails, is not ready yet, or says that
// only the master can answer. On a hard mount that has no end; on a soft mount it ends when no
// usable DIVA is left.
#pragma once

#include <cstdint>
#include <functional>

namespace kivo::fs {

// For a change that must not be made twice, nor late.
struct DivaPrecondition {
  std::function<int()> check;  // before each try: anything but 0 ends the request
  bool isOpen = false;         // a try has no answer: it may have worked, or will yet
};

struct DivaPolicy {
  uint16_t procedure;
  const char* name;          // for log lines
  uint16_t program = 2345;   // the DIVA program, or another that runs on the DIVA nodes
  bool needsMaster = false;  // from the first try on; else any DIVA may answer, until one says no
  bool quiet = false;  // the caller can do without an answer: failures are no errors in the log
  bool mayBeUnknown = false;  // older DIVAs lack the procedure: their ENOSYS is an answer,
  bool allMayLackIt = false;  // or only once all of them were asked, whatever the mount
  bool needsDiva = false;     // with none in the table it ends at once, with EPIPE
  bool callerJudges = false;  // an answer is no failure, whatever its status: the result is 0
  // A question for which every DIVA has the answer. At first each has a few seconds for it, so that
  // a silent one holds nobody up. One that is slow is not blamed, and has its time later.
  bool anyCanAnswer = false;
  bool isAboutUser = false;  // one that takes longer where users come from a slow directory
  DivaPrecondition* precondition = nullptr;

  // ---- More answers that are worth another try

  bool retryLater = false;  // kErrServerRetry: another DIVA may know
  bool retryAgain = false;  // EAGAIN and ENOENT: the same DIVA will know soon

  // ---- How long it waits between two tries

  bool hurries = false;          // not at all on a soft mount, and only a second for the master
  uint8_t maxNotReadySecs = 90;  // at most, for a master that is not ready yet

  bool givesUp = false;      // as on a soft mount, whatever the mount is
  bool givesUpSoon = false;  // the same once each known DIVA had a few seconds to answer
  bool awaitsStart = false;  // of DIVAs that are not ready yet, whatever the mount is

  // ---- What else ends the tries, on a soft mount only

  bool triesOnce = false;       // any failure, unless only the master can answer
  uint8_t maxNotReady = 0;      // so many answers of DIVAs that are not ready yet; 0: no number
  bool endsWithEagain = false;  // when no usable DIVA is left; else with the last error
};

// Whether only the master can answer the procedure.
bool NeedsMasterDiva(uint16_t program, uint16_t procedure);
// That of DivaAccess::SendReqToDIVAWithErrorHandling.
DivaPolicy PlainDivaPolicy(uint16_t program, uint16_t procedure, bool needsMaster);
// How the entries with a callback try any request.
DivaPolicy CallbackDivaPolicy(uint16_t program, uint16_t procedure, const char* name);

}  // namespace kivo::fs
