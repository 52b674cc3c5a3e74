#include "fs/client/fileclient/cc/base/step_threads.h"

#include <mutex>

#include "fs/client/fileclient/cc/base/crew.h"

namespace kivo::fs {
namespace {

struct Steps final : Crew {
  using Crew::Crew;

  // Starts the threads with the first task.
  void Run(const AsyncTask& task, int threads) {
    Add(task);
    if (size() != 0) return;
    static std::mutex starting;
    std::lock_guard lock(starting);
    if (size() == 0) (void)Start(threads);  // which logs a failure; the next task tries again
  }
};

// Never destroyed: their threads end with the process.
Steps& g_lookUps = *new Steps("LookUp");
Steps& g_others = *new Steps("BlockingStep");

}  // namespace

void RunStep(const AsyncTask& task, bool othersWait) {
  othersWait ? g_lookUps.Run(task, 4) : g_others.Run(task, kStepThreads);
}
bool IsOnLookUpThread() { return g_lookUps.IsMine(); }

}  // namespace kivo::fs
