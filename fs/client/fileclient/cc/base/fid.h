// The name of a file, a directory or a chunk within a cluster.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace kivo::fs {

class FidMsg;

struct Fid {
  uint32_t cid = 0;  // the container that holds it; 0: no fid
  uint32_t cinum = 0;
  uint32_t uniq = 0;

  Fid() = default;
  Fid(uint32_t cid, uint32_t cinum, uint32_t uniq) : cid(cid), cinum(cinum), uniq(uniq) {}
  Fid(const FidMsg& message);  // NOLINT: both are the same thing
  void Put(FidMsg* message) const;

  // The root directory of the volume whose first container that is.
  static Fid VolumeRoot(uint32_t cid) { return {cid, 16, 2}; }

  std::string Text() const;  // "2049.16.2"

  bool operator==(const Fid&) const = default;
};

}  // namespace kivo::fs

template <>
struct std::hash<kivo::fs::Fid> {
  size_t operator()(const kivo::fs::Fid& fid) const noexcept {
    uint64_t hash = (uint64_t{fid.cid} << 32 | fid.cinum) * 0x9e3779b97f4a7c15;
    hash = (hash ^ hash >> 32 ^ fid.uniq) * 0x9e3779b97f4a7c15;
    return hash ^ hash >> 32;
  }
};
