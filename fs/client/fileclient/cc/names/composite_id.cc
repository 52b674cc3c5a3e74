/*
 * Hashes an id to its own value and takes only identical ids for equal.
 */
#include "fs/client/fileclient/cc/names/composite_id.h"

namespace kivo::fs {

uint64_t CompositeIdHash(uint32_t id) { return id; }
bool CompositeIdCompare(uint32_t a, uint32_t b) { return a == b; }

}  // namespace kivo::fs
