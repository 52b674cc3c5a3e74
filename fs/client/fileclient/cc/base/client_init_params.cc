#include "fs/client/fileclient/cc/base/client_init_params.h"

#include <atomic>

namespace kivo::fs {
namespace {

// Records stay for good: whoever reads one holds no reference that would tell.
struct Settings {
  KivClientInitParams params = {};
  const Settings* before = nullptr;
};

std::atomic<const Settings*> g_settings = nullptr;

}  // namespace

const KivClientInitParams& ClientSettings() {
  static const auto* builtIn = new Settings;
  const Settings* settings = g_settings.load(std::memory_order_acquire);
  return (settings ? settings : builtIn)->params;
}

void SetClientSettings(const KivClientInitParams& params) {
  auto* settings = new Settings{params, g_settings};
  // Java programs bring numbers that nobody has checked. Without a pause a monitor never rests.
  int& cycle = settings->params.ticketRefreshInterval;
  if (cycle <= 0) cycle = KivClientInitParams().ticketRefreshInterval;
  g_settings.store(settings, std::memory_order_release);
}

}  // namespace kivo::fs
