// How a host's own tables hash and compare the ids that stand for lists of security policies.
#pragma once

#include <cstdint>

#include "fs/common/export.h"

namespace kivo::fs {

KIVO_EXPORT uint64_t CompositeIdHash(uint32_t id);
KIVO_EXPORT bool CompositeIdCompare(uint32_t a, uint32_t b);

}  // namespace kivo::fs
