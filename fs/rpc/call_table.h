// The calls of a binding that wait for their reply, by call id.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {

// Ids count up, so the calls of a busy binding lie side by side, one to a bucket.
class CallTable {
 public:
  void Add(RpcWorkArea* wa) {
    if (count_ == buckets_.size()) Grow();
    RpcWorkArea*& first = Bucket(wa->callId);
    wa->callNext_ = first;
    first = wa;
    count_++;
  }

  RpcWorkArea* Find(uint32_t callId) {
    if (count_ == 0) return nullptr;
    RpcWorkArea* wa = Bucket(callId);
    while (wa && wa->callId != callId) wa = wa->callNext_;
    return wa;
  }

  // False when the call is not here.
  bool Remove(RpcWorkArea* wa) {
    if (count_ == 0) return false;
    RpcWorkArea** link = &Bucket(wa->callId);
    while (*link && *link != wa) link = &(*link)->callNext_;
    if (!*link) return false;
    *link = wa->callNext_;
    count_--;
    return true;
  }

  // Calls take(call) for every call and removes those for which it returns true.
  template <class Take>
  void TakeIf(Take take) {
    for (RpcWorkArea*& first : buckets_) {
      for (RpcWorkArea** link = &first; RpcWorkArea* wa = *link;) {
        RpcWorkArea* next = wa->callNext_;
        if (take(wa)) {
          *link = next;
          count_--;
        } else {
          link = &wa->callNext_;
        }
      }
    }
  }

  bool empty() const { return count_ == 0; }

 private:
  RpcWorkArea*& Bucket(uint32_t callId) { return buckets_[callId & (buckets_.size() - 1)]; }

  void Grow() {
    std::vector<RpcWorkArea*> old(buckets_.empty() ? 16 : 2 * buckets_.size());
    old.swap(buckets_);
    for (RpcWorkArea* wa : old) {
      while (wa) {
        RpcWorkArea* next = wa->callNext_;
        wa->callNext_ = Bucket(wa->callId);
        Bucket(wa->callId) = wa;
        wa = next;
      }
    }
  }

  std::vector<RpcWorkArea*> buckets_;  // a power of two
  size_t count_ = 0;
};

}  // namespace kivo::fs
