// The limits of the table client, from the settings in force. Read them at each use.
#pragma once

#include <algorithm>
#include <cstdint>

#include "fs/client/fileclient/cc/base/client_init_params.h"

namespace kivo::fs {

constexpr uint64_t SettingOr(int configured, uint64_t builtIn) {
  return configured > 0 ? configured : builtIn;
}

// How long a schema and a list of all tablets are used without asking again.
inline uint64_t TABLE_SCHEMA_TTL_MILLIS() {
  return SettingOr(ClientSettings().dbTableSchemaTTLMillis, 10'000);
}
inline uint64_t TABLET_MAP_TTL_MILLIS() {
  return SettingOr(ClientSettings().dbTabletMapTTLMillis, 3'600'000);
}

// Bytes of a client's lists of tablets and indexes: above the first no more are cached, above the
// second those of tables that nobody uses are dropped.
inline uint64_t TABLE_CACHE_MAX_SIZE() {
  return SettingOr(ClientSettings().dbTableCacheMaxSizeMB, 150) << 20;
}
inline uint64_t TABLE_CACHE_MAX_LRU_SIZE() {
  return std::min(SettingOr(ClientSettings().dbTableCacheMaxLruSizeMB, 128) << 20,
                  TABLE_CACHE_MAX_SIZE());
}

// The process caches fewer single tablets than this.
inline uint64_t TabletLRUlimit() {
  const uint64_t configured = SettingOr(ClientSettings().tabletLruLimitKB, 0) * 8;
  return configured > 513 ? configured : 4099;
}

// Bytes at which a put buffer is sent, and seconds after which it is.
inline uint64_t TARGET_PUTBUFFER_SIZE() {
  return SettingOr(ClientSettings().dbPutBufSize, 128 << 10);
}
inline uint64_t PUT_BUFFER_PERIODIC_FLUSH_INTERVAL() {
  return SettingOr(ClientSettings().dbPutThresholdSec, 3);
}
// Bytes that one table may have in buffers that are being filled, and as many on their way.
inline uint64_t PUT_BUFFER_MEMORY_THRESHOLD() {
  return SettingOr(ClientSettings().dbPutThresholdMB, 32) << 20;
}

}  // namespace kivo::fs
