// What the protocol-buffer runtime has to say.
#pragma once

namespace kivo::fs {

// From now on the runtime's complaints about our messages go to the trace facility, not to the
// standard error of a process that is not ours. What it says about other messages still goes where
// the host wants it. Call it before other threads use messages; a second call does nothing.
void TraceProtobufRuntime();

}  // namespace kivo::fs
