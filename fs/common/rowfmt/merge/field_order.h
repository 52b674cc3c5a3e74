// The order in which the fields of a merged map were first written.
#pragma once

#include <cstdint>

#include "fs/common/rowfmt/time_and_uniq.h"

namespace kivo::fs {

class Arena;
class Document;

// Has the JSON reducer print what it reads and makes on standard output.
inline bool printJsonDocs = false;

// The order number of a field that is to come after all others.
inline constexpr uint32_t kUnplacedField = INT32_MAX;

struct PerElemInfo {
  uint32_t index;  // the field's slot in the merged map
  uint32_t orderOfField;
  const TimeAndUniq* createTime;
};

// The fields of a merged map that one of its versions was the first to have.
struct DocInfo {
  // Like Document::ToString.
  void ToString(char* buf, uint32_t len, uint32_t* offset) const;

  PerElemInfo* elems = nullptr;
  uint32_t numElems = 0;
  uint32_t maxNumElems = 0;
};

// Numbers the listed fields of `mDoc` from 0. Those of one version keep their order, and the
// version whose next field was created first goes first.
void UpdateAndMergeOrderOfField(bool projectionNeeded, Arena* arena, Document* mDoc,
                                const DocInfo* docInfo, uint32_t numDocs);

}  // namespace kivo::fs
