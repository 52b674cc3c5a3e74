// Pages of 8 KiB in the process's own memory, kept for their next use.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <span>

#include "fs/common/export.h"

// How many pages caches may hold. Daemons see it, so it is a plain word: use MaxCachedPages.
extern "C" KIVO_EXPORT uint64_t maxCachedPages;

namespace kivo::fs {

inline std::atomic_ref<uint64_t> MaxCachedPages() { return std::atomic_ref(maxCachedPages); }

unsigned char* AllocOnePage();
void FreeOnePage(unsigned char* page);

// A page for each vector.
void AllocRegIov(std::span<iovec> iov);
// Takes back the pages that there are, and empties the vectors.
void FreeRegIov(std::span<iovec> iov);
// Lets vectors that were cut cover their whole pages again.
void ResetRegIov(std::span<iovec> iov);

// Whether a cache may take so many more pages. Nothing is set aside for it.
bool CanAllocCachedPages(int numPages);

// Describes a range of the bytes of `from`, copying none. Returns how many vectors it took; they
// cover fewer bytes than asked for where either list ends.
int CopyIovUpto(size_t lenToCopy, size_t* actualLenCopied, std::span<iovec> to,
                std::span<const iovec> from, size_t lenToSkip);

}  // namespace kivo::fs
