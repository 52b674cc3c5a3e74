#include "fs/client/fileclient/cc/base/step_threads.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/crew.h"

namespace kivo::fs {
namespace {

struct Steps final : Crew {
  using Crew::Crew;

  // Starts the threads with the first task. Where none can start, which the log tells, the task
  // waits for the next one, which tries again.
  void Run(const AsyncTask& task, int threads) {
    (void)HasThreads(threads);
    Add(task);
  }
  bool HasThreads(int threads) {
    if (size() != 0) return true;
    static std::mutex starting;
    std::lock_guard lock(starting);
    return size() != 0 || Start(threads) == 0;
  }
};

// Never destroyed: their threads end with the process.
Steps& g_lookUps = *new Steps("LookUp");
Steps& g_others = *new Steps("BlockingStep");
Steps& g_calculations = *new Steps("Calculation");

}  // namespace

void RunStep(const AsyncTask& task, bool othersWait) {
  othersWait ? g_lookUps.Run(task, 4) : g_others.Run(task, kStepThreads);
}

// Few threads that are always busy are quicker than many that have to be woken.
static int NumCalculationThreads() {
  if (const int asked = ClientSettings().maxRAThreads; asked > 0) return std::min(asked, 64);
  return std::clamp<int>(std::thread::hardware_concurrency() / 2, 2, 16);
}

bool RunCalculation(const AsyncTask& task) {
  static const int threads = NumCalculationThreads();
  if (!g_calculations.HasThreads(threads)) return false;
  g_calculations.Add(task);
  return true;
}

bool IsOnLookUpThread() { return g_lookUps.IsMine(); }

}  // namespace kivo::fs
