// From a filter expression to the message that a get or a scan carries:
//
//   PrefixFilter('row') AND (ValueFilter(=, 'binary:a') OR SKIP QualifierFilter(!=, 'substring:b'))
//
// SKIP and WHILE bind tightest, then AND, then OR.
#pragma once

#include <cstdint>
#include <memory>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class FilterMsg;
class KivoCFilter;

class FilterSerializer {
 public:
  // Of operators above a filter. Trees are walked by recursion, here and on the servers.
  static constexpr uint32_t kMaxDepth = 1000;

  // The text needs no terminator, and may go once parseFilter has returned.
  FilterSerializer(const char* parseArray, uint32_t parseArrayLen);
  ~FilterSerializer();

  // The message, which this object owns. Null for a text that is no expression, most often after a
  // trace of the reason. Called once.
  FilterMsg* parseFilter();

  // What parseFilter gave. It stays the same, so requests on several threads may read it.
  FilterMsg* getFilterMsg() const { return message_; }

  // Says that a request is done with the message. It is kept for the next one.
  void releaseFilterMsg() const {}

 private:
  StringRef text_;
  std::unique_ptr<KivoCFilter> topFilter_;
  FilterMsg* message_ = nullptr;  // belongs to topFilter_
};

}  // namespace kivo::fs
