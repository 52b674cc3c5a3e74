#include "fs/client/fileclient/cc/core/client_init_params.h"

#include <atomic>

namespace kivo::fs {
namespace {

const KivClientInitParams& BuiltIn() {
  static const auto* params = new KivClientInitParams;
  return *params;
}

std::atomic<const KivClientInitParams*> g_settings = nullptr;

}  // namespace

const KivClientInitParams& ClientSettings() {
  const KivClientInitParams* settings = g_settings.load(std::memory_order_acquire);
  return settings ? *settings : BuiltIn();
}

// The record stays for good: whoever reads it holds no reference that would tell.
void SetClientSettings(const KivClientInitParams& params) {
  g_settings.store(new KivClientInitParams(params), std::memory_order_release);
}

}  // namespace kivo::fs
