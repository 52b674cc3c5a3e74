#include "fs/common/guid.h"

#include <sys/random.h>
#include <sys/time.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>

#include "fs/common/compress/checksum.h"
#include "fs/common/net/nodeutil.h"

namespace kivo::fs {

void GenerateGuid(GUID* guid) {
  timeval now;
  gettimeofday(&now, nullptr);
  // Where and when it was made, and something that nobody else draws at the same moment.
  struct [[gnu::packed]] {
    std::array<uint8_t, 6> mac{};
    int64_t seconds, microseconds;
    uint64_t random = 0;
  } origin;
  static_assert(sizeof origin == 30);
  origin.seconds = now.tv_sec;
  origin.microseconds = now.tv_usec;
  (void)GetOneMacAddress(&origin.mac);  // zeros serve a host without a network
  // Without entropy, which only a host that has just started can lack, time and place remain.
  (void)!getrandom(&origin.random, sizeof origin.random, GRND_NONBLOCK);
  guid->id64[0] = MurmurHash64A(&origin, sizeof origin, 0x7fffffff);
  gettimeofday(&now, nullptr);
  guid->id64[1] = static_cast<uint64_t>(now.tv_sec) << 24 | (now.tv_usec & 0xffffff);
}

void GenerateGuidAsString(char* text) {
  GUID guid;
  GenerateGuid(&guid);
  for (int i = 0; i < 16; i++) {
    if (i == 4 || i == 6 || i == 8 || i == 10) *text++ = '-';
    text += snprintf(text, 3, "%02X", guid.id8[i]);
  }
}

uint64_t GenerateUid_64() {
  GUID guid;
  GenerateGuid(&guid);
  return guid.id64[0];
}

uint64_t UniqueNumber() {
  static std::atomic<uint64_t> last = 0;
  return ++last;
}

size_t GUIDHashFunc(const GUID* guid) { return (guid->id64[0] + guid->id64[1]) & 0x1fff; }

bool GUIDEquals(const GUID* a, const GUID* b) { return memcmp(a, b, sizeof *a) == 0; }

}  // namespace kivo::fs
