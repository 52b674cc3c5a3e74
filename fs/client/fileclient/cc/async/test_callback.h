// For tests of entries with a callback:
//
//   int err = CallBack([&](auto... end) { client->Unlink(parent, "a", creds, end...); });
#pragma once

#include <future>
#include <memory>

#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

// Gives start() the callback, its argument and a work area, which the callback frees.
template <class Start>
std::future<int> StartCall(Start start) {
  struct Call {
    std::promise<int> result;
    Op wa;
  };
  auto* call = new Call;
  std::future<int> result = call->result.get_future();
  const CallbackFunc done = [](void* arg, int err) {
    std::unique_ptr<Call>(static_cast<Call*>(arg))->result.set_value(err);
  };
  start(done, static_cast<void*>(call), &call->wa);
  return result;
}

template <class Start>
int CallBack(Start start) {
  return StartCall(start).get();
}

}  // namespace kivo::fs
