// Which sealed buffer of a table was the last to have a row key, as told by the key's hash. Two
// keys with one hash only make a buffer wait that need not.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// Nothing is ever taken out: what it says of buffers that are done is passed over, and its owner
// fills it anew when it is full.
class KeyOrder {
 public:
  static uint32_t Hash(StringRef key) {
    return std::max(static_cast<uint32_t>(std::hash<StringRef>()(key)), 1u);
  }

  bool HasRoomFor(size_t keys) const { return 2 * (used_ + keys) <= slots_.size(); }
  // Forgets all, and makes room for more than so many.
  void Reset(size_t keys) {
    slots_ = std::vector<Slot>(std::bit_ceil(3 * keys + 1024));
    used_ = 0;
  }

  // Returns the ticket that the key had before, or 0. Tickets rise from call to call.
  uint64_t Exchange(uint32_t hash, uint64_t ticket) {
    const Slot before = std::exchange(slots_[Find(hash)], {hash, static_cast<uint32_t>(ticket)});
    if (before.hash != 0) return TicketOf(before, ticket);
    ++used_;
    return 0;
  }
  // The key's ticket, or 0; `newest` is the last one that any key has been given.
  uint64_t Last(uint32_t hash, uint64_t newest) const {
    if (slots_.empty()) return 0;
    const Slot& slot = slots_[Find(hash)];
    return slot.hash != 0 ? TicketOf(slot, newest) : 0;
  }

 private:
  struct Slot {
    uint32_t hash = 0;    // 0: free
    uint32_t ticket = 0;  // its low bits
  };

  static uint64_t TicketOf(const Slot& slot, uint64_t newest) {
    return newest - static_cast<uint32_t>(newest - slot.ticket);
  }
  size_t Find(uint32_t hash) const {
    size_t at = hash & (slots_.size() - 1);
    while (slots_[at].hash != 0 && slots_[at].hash != hash) at = (at + 1) & (slots_.size() - 1);
    return at;
  }

  std::vector<Slot> slots_;
  size_t used_ = 0;
};

}  // namespace kivo::fs
