#include "fs/client/fileclient/cc/base/step_threads.h"

#include <algorithm>
#include <thread>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/crew.h"

namespace kivo::fs {
namespace {

// Never destroyed: their threads end with the process.
LateCrew& g_lookUps = *new LateCrew("LookUp");
LateCrew& g_others = *new LateCrew("BlockingStep");
LateCrew& g_calculations = *new LateCrew("Calculation");

}  // namespace

void RunStep(const AsyncTask& task, bool othersWait) {
  othersWait ? g_lookUps.Run(task, 4) : g_others.Run(task, 10);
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
