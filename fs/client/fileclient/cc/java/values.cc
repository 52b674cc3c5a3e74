#include "fs/client/fileclient/cc/java/values.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <span>

#include "fs/common/compress/compress.h"
#include "fs/jni/long_trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::java {
namespace {

// Not by sscanf, which takes a sign, and makes another file's fid of a number that is too large.
bool ParseFid(std::string_view text, Fid* fid) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
  const char *at = text.data(), *end = at + text.size();
  Fid read;
  for (uint32_t* number : {&read.cid, &read.cinum, &read.uniq}) {
    if (number != &read.cid && (at == end || *at++ != '.')) return false;
    const auto [next, error] = std::from_chars(at, end, *number);
    if (error != std::errc()) return false;
    at = next;
  }
  *fid = read;
  return true;
}

}  // namespace

int createFidFromStr(const char* name, Fid* fid) {
  if (ParseFid(name, fid)) return 0;
  JNI_TRACE(Err, "Could not parse fid %s", name);
  return EINVAL;
}

bool getFidFromName(std::string_view path, Fid* fid) {
  return path.starts_with(KivoFidPrefix) && ParseFid(path.substr(KivoFidPrefix.size()), fid);
}

const char* GetTypeName(FileType type) {
  static constexpr std::pair<FileType, const char*> kNames[] = {
      {FTRegular, "FTRegular"}, {FTDirectory, "FTDirectory"}, {FTSymlink, "FTSymLink"},
      {FTVolLink, "FTVolLink"}, {FTKvstore, "FTKvStore"},     {FTDevice, "FTDevice"}};
  for (const auto& [known, name] : kNames) {
    if (known == type) return name;
  }
  return "FTInval";
}

const char* GetSubTypeName(FileType type, FileSubType subType) {
  // Each type numbers its own, from 1.
  static constexpr const char* kOfFiles[] = {"FSTRegBucket", "FSTRegCF", "FSTRegKeyMap"};
  static constexpr const char* kOfDirectories[] = {"FSTDirS3Bucket"};
  static constexpr const char* kOfStores[] = {
      "FSTKvTable",    "FSTKvTabletMap",  "FSTKvSchema", "FSTKvTablet",      "FSTKvSegMap",
      "FSTKvSpillMap", "FSTKvTableStats", "FSTKvXattr",  "FSTKvCopyCursors", "FSTKvIndexTable"};
  static constexpr const char* kOfDevices[] = {"FSTDevPipe", "FSTDevSocket", "FSTDevBlock",
                                               "FSTDevChar"};
  std::span<const char* const> names;
  if (type == FTRegular) names = kOfFiles;
  if (type == FTDirectory) names = kOfDirectories;
  if (type == FTKvstore) names = kOfStores;
  if (type == FTDevice) names = kOfDevices;
  return subType >= 1 && static_cast<size_t>(subType) <= names.size() ? names[subType - 1]
                                                                      : "FSTInval";
}

int GetCompressionId(std::string_view name, uint8_t* compressionType) {
  for (*compressionType = 0; *compressionType <= CompressionType::ZLIB; ++*compressionType) {
    if (name == CompressionName(*compressionType)) return 0;
  }
  *compressionType = 0;
  JNI_TRACE(Err, "get compressorType failed, invalid compression type");
  return -1;
}

}  // namespace kivo::fs::java
