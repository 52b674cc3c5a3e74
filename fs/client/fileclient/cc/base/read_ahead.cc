/*
 * Passes work to one process-wide crew of threads, built on first use, as a plain function and a
 * pointer to a heap copy.
 */
#include "fs/client/fileclient/cc/base/read_ahead.h"

#include <algorithm>
#include <memory>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/crew.h"

namespace kivo::fs {
namespace {

struct ReadAheadThreads final : Crew {
  ReadAheadThreads() : Crew("ReadAhead") {
    const int asked = ClientSettings().maxRAThreads;
    // A negative setting starts no threads, 0 gives 16, and 100 is cut to 64.
    if (asked >= 0) (void)Start(asked == 0 ? 16 : std::min(asked, 64));
  }
};

// Never destroyed: its threads end with the process.
ReadAheadThreads& Threads() {
  static auto* threads = new ReadAheadThreads;
  return *threads;
}

}  // namespace

bool ReadAhead(std::function<void()> work) {
  if (Threads().size() == 0) return false;
  const auto run = [](void* arg, int) {
    // Owns the copy made by the Add call below, and deletes it once the work has run.
    const std::unique_ptr<std::function<void()>> work(static_cast<std::function<void()>*>(arg));
    (*work)();
  };
  Threads().Add({run, new std::function(std::move(work))});
  return true;
}

}  // namespace kivo::fs
