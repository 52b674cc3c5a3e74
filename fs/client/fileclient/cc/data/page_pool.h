// Pages of 8 KiB in the process's own memory, kept for the next one who needs some.
#pragma once

#include <sys/uio.h>

#include <span>

namespace kivo::fs {

// A page for each vector.
void AllocRegIov(std::span<iovec> iov);
// Takes back the pages that there are, and empties the vectors.
void FreeRegIov(std::span<iovec> iov);

}  // namespace kivo::fs
