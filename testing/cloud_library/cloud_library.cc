// Stands in for libKivoCloudSdk.so, and shares nothing with the cluster or the client. An object's
// key spells the fids of the two files in which it may lie: "3002.17.1005 3003.17.1006". The keys
// "error", "corrupt" and "three" give what they say.
//
// Clients that are made and deleted are told in $KIVO_HOME/cloud.log.
#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

namespace {

struct VcdLocFrag {
  uint32_t cid, cinum, uniq;
  uint64_t off;
  int32_t len;
  uint64_t cookie;
};
struct VcdLoc {
  VcdLocFrag frags[2];
  uint8_t numFrags;
  bool isCorrupted;
};
static_assert(sizeof(VcdLocFrag) == 40 && sizeof(VcdLoc) == 88 && offsetof(VcdLoc, numFrags) == 80);

struct Client {
  uint64_t volId;
  uint32_t stripeDepth;
};

std::atomic<bool> hasTracer = false;

template <class... Words>
void Log(const char* first, Words... words) {
  std::ostringstream line;
  line << first;
  ((line << ' ' << +words), ...);
  std::ofstream(getenv("KIVO_HOME") + std::string("/cloud.log"), std::ios::app)
      << line.str() + '\n';
}

}  // namespace

#pragma GCC visibility push(default)
extern "C" {

void initECClientGTrace(void*) { hasTracer = true; }

void* createECClient(uint64_t volId, bool wireSecurity, uint8_t data, uint8_t parity,
                     uint8_t localParity, uint32_t stripeDepth, uint32_t infoCache,
                     uint32_t bindingCache, void* client) {
  if (!hasTracer || !client) return nullptr;
  Log("create", volId, wireSecurity, data, parity, localParity, stripeDepth, infoCache,
      bindingCache);
  return new Client{volId, stripeDepth};
}

void deleteECClient(void* client) {
  Log("delete", static_cast<Client*>(client)->volId);
  delete static_cast<Client*>(client);
}

#ifndef LACKS_A_SYMBOL
int getECObjectLocationInfo(void* client, const char* key, uint32_t offset, uint32_t length,
                            VcdLoc* location) {
  const std::string word = key;
  location->isCorrupted = word == "corrupt";
  location->numFrags = word == "three" ? 3 : 0;
  if (word == "corrupt" || word == "three") return 0;
  auto& [first, last] = location->frags;
  if (sscanf(key, "%u.%u.%u %u.%u.%u", &first.cid, &first.cinum, &first.uniq, &last.cid,
             &last.cinum, &last.uniq) != 6) {
    return ENXIO;
  }
  first.off = offset;
  first.len = std::min(length, static_cast<Client*>(client)->stripeDepth - offset);
  last.off = 0;
  last.len = length - first.len;
  location->numFrags = last.len == 0 ? 1 : 2;
  return 0;
}
#endif
}
#pragma GCC visibility pop
