// The names and limits of a stream's table: its families, key prefixes and field names.
#pragma once

#include <cstdint>

#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs {

inline const SkarelInternalDefaults& skarelInternalDefaults() {
  return SkarelInternalDefaults::default_instance();
}

// Three of them as constants.
inline constexpr int kSkarelMaxTopicPartitions = 4095;
inline constexpr int kSkarelBatchSizeMessages = 64;  // in one row
inline constexpr int64_t kSkarelNoTimestamp = -1;

}  // namespace kivo::fs
