// Bounds the memory that a consumer's fetches take, from the request until a poll has used the
// rows. Guarded by the consumer's main lock.
#pragma once

#include <algorithm>
#include <cstdint>

namespace kivo::fs {

class FetchBudget {
 public:
  static constexpr int64_t kMemoryNeededPerRPC = 65536;

  explicit FetchBudget(int64_t limit) : limit_(std::max<int64_t>(limit, 1)) {}

  // A server that has no call yet gets one whatever others have reserved: they may never answer.
  bool AllowsCall(bool isServersFirst) const {
    return held_ + (isServersFirst ? 0 : reserved_) < limit_;
  }

  // For a reply of up to so many bytes. Returns what to give to EndCall.
  int64_t BeginCall(int64_t replyBytes) {
    const int64_t claim = replyBytes * costPerRPC_ / kMemoryNeededPerRPC;
    reserved_ += claim;
    return claim;
  }
  void EndCall(int64_t claim) { reserved_ -= claim; }

  // Small messages take several times their bytes once they are decoded.
  void LearnCost(int64_t replyBytes, int64_t memory) {
    if (replyBytes >= kMemoryNeededPerRPC / 4)
      costPerRPC_ = memory * kMemoryNeededPerRPC / replyBytes;
  }

  // Rows have come, or for a negative size gone.
  void Hold(int64_t memory) { held_ += memory; }
  int64_t held() const { return held_; }

 private:
  const int64_t limit_;
  int64_t held_ = 0;
  int64_t reserved_ = 0;
  int64_t costPerRPC_ = 4 * kMemoryNeededPerRPC;  // until a reply tells
};

}  // namespace kivo::fs
