// The pages in which Java reads and writes. Their memory is the library's.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/java/classes.h"

namespace kivo::fs::java {

// The parts of a file that some pages name, and where their bytes lie.
class PageRanges {
 public:
  PageRanges() = default;

  // Takes the pages up to the first null. False when one has no buffer or a range outside of it,
  // and when all together have more bytes than an int can tell.
  [[nodiscard]] bool Read(Env& env, Array<Page> pages);
  void Add(uint64_t offset, iovec bytes);
  size_t size() const { return offsets_.size(); }

  // Calls visit(offset, vectors, length) for each run of ranges that follow one another in the
  // file, of at most so many pages, for as long as it returns true.
  template <class Visit>
  void ForEachGroup(size_t maxPages, Visit visit) const {
    for (size_t first = 0, next = 0; first < size(); first = next) {
      uint64_t end = offsets_[first];
      while (next < size() && next - first < maxPages && offsets_[next] == end) {
        end += vectors_[next++].iov_len;
      }
      const size_t length = end - offsets_[first];
      const auto group = std::span(vectors_).subspan(first, next - first);
      if (length > 0 && !visit(offsets_[first], group, length)) return;
    }
  }

 private:
  std::byte stack_[4096];  // enough for what callers usually bring
  std::pmr::monotonic_buffer_resource memory_{stack_, sizeof stack_};
  std::pmr::vector<uint64_t> offsets_{&memory_};
  std::pmr::vector<iovec> vectors_{&memory_};
};

}  // namespace kivo::fs::java
