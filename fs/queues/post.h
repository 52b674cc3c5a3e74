// Runs a function on a dispatcher queue. It allocates; hot paths bring their own GlobalDispatchWA.
#pragma once

#include <functional>
#include <memory>

#include "fs/queues/dispatch.h"

namespace kivo::fs {

inline void PostTo(int instance, uint32_t queue, std::function<void()> step) {
  struct Posted {
    std::function<void()> step;
    GlobalDispatchWA wa = {};
  };
  auto* posted = new Posted{std::move(step)};
  auto run = [](void* arg, int) { std::unique_ptr<Posted>(static_cast<Posted*>(arg))->step(); };
  GlobalDispatch::ExecuteAt(instance, queue, run, posted, 0, &posted->wa);
}

}  // namespace kivo::fs
