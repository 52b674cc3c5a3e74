// Which sealed buffer of a table was the last to have a row key, as told by the key's hash. Two
// keys with one hash only make somebody wait who need not. That must be rare also among very many:
// the wait may be for a user about whom nobody answers.
#pragma once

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
  // The low half tells where to look for the key, the high one, which is never 0, if it is there.
  static uint64_t Hash(StringRef key) { return std::hash<StringRef>()(key) | uint64_t{1} << 32; }

  bool HasRoomFor(size_t keys) const { return 2 * (used_ + keys) <= slots_.size(); }
  // Forgets all, and makes room for more than so many.
  void Reset(size_t keys) {
    slots_ = std::vector<Slot>(std::bit_ceil(3 * keys + 1024));
    used_ = 0;
  }

  // Returns the ticket that the key had before, or 0. Tickets rise from call to call.
  uint64_t Exchange(uint64_t hash, uint64_t ticket) {
    const Slot before =
        std::exchange(slots_[Find(hash)], {High(hash), static_cast<uint32_t>(ticket)});
    if (before.key != 0) return TicketOf(before, ticket);
    ++used_;
    return 0;
  }
  // The key's ticket, or 0; `newest` is the last one that any key has been given.
  uint64_t Last(uint64_t hash, uint64_t newest) const {
    if (slots_.empty()) return 0;
    const Slot& slot = slots_[Find(hash)];
    return slot.key != 0 ? TicketOf(slot, newest) : 0;
  }

 private:
  struct Slot {
    uint32_t key = 0;     // the high half of its hash; 0: free
    uint32_t ticket = 0;  // its low bits
  };

  static uint32_t High(uint64_t hash) { return hash >> 32; }
  static uint64_t TicketOf(const Slot& slot, uint64_t newest) {
    return newest - static_cast<uint32_t>(newest - slot.ticket);
  }
  size_t Find(uint64_t hash) const {
    size_t at = hash & (slots_.size() - 1);
    while (slots_[at].key != 0 && slots_[at].key != High(hash)) at = (at + 1) & (slots_.size() - 1);
    return at;
  }

  std::vector<Slot> slots_;
  size_t used_ = 0;
};

}  // namespace kivo::fs
