// NFS version 3 (RFC 1813) over one directory of files in memory, whose sizes and times are fixed:
// enough to be mounted, listed, read and overwritten. A file's handle is its name, the directory's
// is
// "/", and every other names the first file.
#pragma once

#include <atomic>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "fs/rpc/rpc_program.h"

namespace kivo::fs::standin {

// Serves clients over TCP and over RDMA alike, on the queue that it is exported on.
class NfsProgram final : public RpcProgram {
 public:
  static constexpr uint32_t kId = 100003, kVersion = 3, kMaxTransfer = 64 << 10;
  enum : uint32_t {
    kNull = 0,
    kGetAttr = 1,
    kLookup = 3,
    kAccess = 4,
    kRead = 6,
    kWrite = 7,
    kReadDir = 16,
    kReadDirPlus = 17,
    kFsInfo = 19,
    kPathConf = 20,
  };

  // Takes the files' names and sizes.
  explicit NfsProgram(const std::map<std::string, size_t>& sizes = {{"file", 1 << 20}});

  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override;

  // Bulk data goes straight in and out of this, so RDMA needs it registered.
  std::span<char> memory() { return memory_; }
  std::span<char> file(std::string_view name = {}) { return Find(name).bytes; }  // a part of it

  std::atomic<int> calls = 0;  // that have arrived
  std::atomic<int> ended = 0;
  std::atomic<int> lastError = 0;  // of a transfer

 private:
  struct Call;
  struct File {
    uint64_t id;
    std::span<char> bytes;
  };
  // All entries of the directory, as a reply carries them. An entry's cookie is the next one's
  // index.
  struct Listing {
    char* entries;
    std::vector<size_t> starts;  // and the end
  };

  const File& Find(std::string_view handle) const;
  std::string Attributes(std::string_view handle) const;

  std::vector<char> memory_;
  std::map<std::string, File, std::less<>> files_;
  Listing listings_[2];  // without and with attributes
};

// MOUNT version 3: every path is that directory.
class MountProgram final : public RpcProgram {
 public:
  static constexpr uint32_t kId = 100005;
  enum : uint32_t { kNull = 0, kMnt = 1, kUmnt = 3 };

  MountProgram() : RpcProgram(kId) {}

  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override;
};

}  // namespace kivo::fs::standin
