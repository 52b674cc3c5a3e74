// The change of a row of a JSON table. The times of its fields tell what it did to each: a document
// that replaces the row is an insert, any other an update with a mutation for each field touched.
#pragma once

#include "fs/client/skarel/cc/cdc/change_record.h"

namespace kivo::fs {

class Arena;
class DocKeyValue;
class DocValue;
class Document;
class TimeDescriptor;

class CDCJsonTableRecord final : public CDCRecord {
 public:
  // The document is decoded into the arena. `initialCopy`: the row was there before the change log.
  CDCJsonTableRecord(Arena* arena, const CfIdPathMap& familyPaths, const CompressedRow& crow,
                     bool initialCopy, StringRef crowbuf)
      : CDCRecord(familyPaths, crow, crowbuf), arena_(arena), initialCopy_(initialCopy) {}

  // COP_SET, COP_MERGE or COP_DELETE, which happened at the update time.
  ChangeOp getOpInfo(bool isLeaf, const TimeDescriptor& times) const;

  // For a debugger, after recAsJsonString: appends the document with all its times.
  void appendRowDebug(std::string* text) const;

 private:
  void genJsonRecStr() override;
  void appendKeyStr() override;
  void appendRowDoc() override { appendJsonDoc(*doc_); }
  void appendRowMuts() override;

  [[nodiscard]] int Decode();
  ChangeOp getOpInfo(const DocKeyValue& field) const;
  void appendJsonMuts(const Document& doc, std::string* pathPrefix);
  void appendJsonDoc(const Document& doc);
  void appendJsonValue(const DocValue& value);
  void appendTime(StringRef tag, int64_t seconds, const char* format, StringRef rest = {});
  void appendInterval(int64_t millis);

  Arena* const arena_;
  const bool initialCopy_;
  const Document* doc_ = nullptr;
};

}  // namespace kivo::fs
