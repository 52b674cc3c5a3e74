// Reads a directory part by part, for all who list one.
#pragma once

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

class DirectoryListing {
 public:
  static constexpr uint32_t kMaxEntries = 16384;
  static constexpr uint32_t kMinBytes = 65536;
  static constexpr uint32_t kMaxBytes = 1048576;

  explicit DirectoryListing(const Fid& directory) : fid_(directory) {
    request.set_dircount(kMaxEntries);
    request.set_bytecount(kMinBytes);
  }

  const Fid& directory() const { return fid_; }

  // What to ask for; the cookie moves on by itself.
  ReaddirRequest request;

  // Asks for the next part. EIO for one that brings the listing no further.
  Task<int> Next(Op& op);
  const ReaddirResponse& part() const { return response_; }

 private:
  const Fid fid_;
  ReaddirResponse response_;
  uint64_t numParts_ = 0;
  uint64_t mark_ = 0;  // a cookie further and further on: the listing must not come back to it
};

inline bool IsDotOrDotDot(const std::string& name) { return name == "." || name == ".."; }

}  // namespace kivo::fs
