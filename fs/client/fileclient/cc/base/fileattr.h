// The client's own record of a file's attributes.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/base/fid.h"

namespace kivo::fs {

class AttrMsg;
class FileTimeMsg;
enum FSKeyType : int;
enum FileSubType : int;
enum FileType : int;
enum VolLinkAttributeType : int;

// What a path walk or a listing learns about a volume link on the way to the file.
struct KivClntVolAttr {
  std::string volName;
  VolLinkAttributeType volLinkAttrType;
  Fid fid;  // of the link itself
};

// Times are in milliseconds since the epoch.
struct KivClntFileAttr {
  // What a file server tells. Until `valid` is set they are the values of a new file.
  bool valid = false;
  FileType fileType{};
  FileSubType filesubType{};
  Fid parentFid;
  int32_t mode = 0;
  int32_t uid = 0;
  int32_t gid = 0;
  int32_t nlink = 0;
  uint64_t fileSize = 0;
  uint64_t ctime = 0;
  uint64_t mtime = 0;
  uint64_t atime = 0;
  uint64_t nblocks = 0;
  uint64_t lblocks = 0;
  uint64_t chunkSize = 0;
  int32_t replication = 0;
  FSKeyType keytype{};  // of a key-value store
  uint32_t major = 0;   // of a device
  uint32_t minor = 0;
  uint32_t compositePolicyId = 0;  // 0: none
  uint8_t compressorType = 0;
  bool canCompress = true;
  bool dataInPrimaryFid = true;  // the first 64 KiB lie in the file's own fid
  bool hasAce = false;
  bool audit = false;
  bool wireSecurityEnabled = false;  // the data travels encrypted
  bool diskFlushEnabled = false;
  bool atimeUpdateNeeded = false;  // the server wants to hear of reads

  // What the caller knows.
  Fid fid;
  std::string name;
  uint64_t offset = 0;  // where a listing goes on after this entry
  int32_t mask = 0;     // of attributes to be set: which ones
  std::shared_ptr<const KivClntVolAttr> volAttr;

  void InitZero() { *this = {}; }
  void CopyFrom(const KivClntFileAttr& other) { *this = other; }
  void setVolAttr(std::string volume, const Fid& link, VolLinkAttributeType type) {
    volAttr = std::make_shared<KivClntVolAttr>(std::move(volume), type, link);
  }

  bool IsLink() const;  // a symbolic one, or one to a volume
  bool IsTable() const;
  bool IsStripelet() const;
};

// Takes over what the message has and leaves the rest as it was.
void GetAttrFromMsg(const AttrMsg& message, KivClntFileAttr* attr);

// A time of the wire in milliseconds, and back.
uint64_t TimeFromMsg(const FileTimeMsg& time);
void PutTime(uint64_t millis, FileTimeMsg* time);

}  // namespace kivo::fs
