// How every asynchronous operation reports its end.
#pragma once

namespace kivo::fs {

// Takes the argument the caller gave and the operation's error code, 0 for success.
using CallbackFunc = void (*)(void* arg, int err);

}  // namespace kivo::fs
