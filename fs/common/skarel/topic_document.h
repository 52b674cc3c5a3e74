// A topic's rows as documents: what describes the topic, and how far its compaction has come.
#pragma once

#include "fs/common/skarel/layout.h"

namespace kivo::fs {

class Arena;
class DocValue;
class Document;

// Sets the field "topicMeta" of a row's root, which borrows the entry's texts from then on.
void WriteTopicMeta(const SkarelTopicMetaEntry& entry, Document* row);

// False, and the entry stays as it was, for a row without that field, with a partition id that is
// none or with more of them than there are. Other fields that are missing or of a wrong type stay
// unset; so does a malformed tag.
bool ReadTopicMeta(Document* row, SkarelTopicMetaEntry* entry);

// Reads the tag of a topic that carries the changes of a table.
struct SkarelMetaDecoder {
  // False for null, and for one that is malformed: `tag` is to be dropped then.
  static bool ExtractSkarelTopicMetaEntryTag(const DocValue* value, SkarelTopicMetaEntryTag* tag);
  static bool ExtractSkarelTopicMetaEntryTag(Document* topicMeta, SkarelTopicMetaEntryTag* tag);
};

// Fills in the partitions that `progress` lists. False for a malformed row; what was read before
// the fault stays.
bool ReadLcStats(Document* row, LogCompactionProgress* progress);

}  // namespace kivo::fs
