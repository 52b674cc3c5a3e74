// A table stores a document in parts, one for each column family. A family holds what lies at its
// path; the default family, whose path is empty, holds the rest.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "fs/common/compress/compress.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class Arena;
class DocKeyValue;
class Document;

using IdToJsonPath = std::map<uint32_t, std::string>;

// The name of the one field in the part of a family that is not the default one.
inline constexpr char kdummyKeyName[] = "v";

enum class SerAction : uint32_t {
  Unknown,
  NoAction,   // the document has nothing at the family's path
  SetBuffer,  // it has
  DeleteCF,   // a value on the path has no fields, or the field is deleted: the content goes
};

struct SerFamInfo {
  explicit SerFamInfo(uint32_t id) : famId(id) {}

  uint32_t getFamId() const { return famId; }
  SerAction getSerializeAction() const { return action; }
  const char* getSerializedBuffer() const { return serBuf; }
  uint32_t getSerializedBufferSize() const { return serBufSize; }

  uint32_t famId;
  const char* jsonPath = nullptr;  // the caller's bytes
  uint32_t jsonPathSz = 0;
  uint32_t clientCompressionType = CompressionType::OFF;  // only carried
  const char* serBuf = nullptr;                           // null: nothing to write
  uint32_t serBufSize = 0;
  SerAction action = SerAction::Unknown;
  DocKeyValue* cfRootKeyValue = nullptr;  // the field at the path; none for the default family
};

inline bool isDefaultPath(const char*, uint32_t pathSz) { return pathSz == 0; }

// Finds one family's root and takes it out of the document. EINVAL for a malformed path.
[[nodiscard]] int setUpFamilyInfo(SerFamInfo* si, StringRef path, Document* doc);

// Stores the document, which is taken apart by this, and returns one record in the arena for each
// of `cfIds`. Where paths nest, the longest wins. Null on any failure, as for an id without a path.
// Without compression types all are OFF.
SerFamInfo** getPerFamilySerBuffers(Arena* arena, Document* doc, const IdToJsonPath* cfIdToPath,
                                    const std::vector<uint32_t>* cfIds,
                                    const std::vector<uint32_t>* clientCompressionTypes);

// Searches from `startHint` round, and moves that to the family found.
bool isFamilyRoot(SerFamInfo* const* serInfo, uint32_t numSer, const DocKeyValue* kv,
                  uint32_t& startHint);

}  // namespace kivo::fs
