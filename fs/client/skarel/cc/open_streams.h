// Open streams, and for whom they are used.
//
//   StreamUse stream;
//   if (int err = stream.Open(client, "/apps/s1")) return err;
//   return stream.Done(stream->inode().UpdateSchema());
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class SkarelClient;

// A stream's table, held open. Nothing here flushes its puts: the code that makes them does.
class SkarelStreamInfo {
 public:
  SkarelStreamInfo(StringRef name, InodeRef inode) : streamName_(name), inode_(std::move(inode)) {}

  const std::string& streamName() const { return streamName_; }  // normalised
  Inode& inode() const { return *inode_; }
  KivClient& kivClient() const { return inode_->client(); }
  const Fid& fid() const { return inode_->primaryFid_; }

 private:
  const std::string streamName_;
  const InodeRef inode_;
};
using StreamRef = std::shared_ptr<const SkarelStreamInfo>;

// Those that a client keeps open. Any thread may use it.
class OpenStreams {
 public:
  // Null when there is none. Of a stream with several names, the fid finds the first.
  StreamRef Find(StringRef name) const;
  StreamRef Find(const Fid& fid) const;
  // Returns the one that is listed then: another thread may have come first.
  StreamRef Add(const StreamRef& stream);
  // This very one, not one that took its place.
  void Remove(const SkarelStreamInfo& stream);
  void Clear();

 private:
  mutable std::mutex openStreamMutex_;  // guards both
  std::map<StringRef, StreamRef> openStreams_;
  std::unordered_map<Fid, StreamRef> openFids_;
};

// One use of an open stream, on one thread, which acts as the client's user until it ends.
class StreamUse {
 public:
  StreamUse() = default;
  StreamUse(const StreamUse&) = delete;
  StreamUse& operator=(const StreamUse&) = delete;

  // A stream that the client keeps is used in any case; `canCache` makes it keep a new one. EINVAL
  // for all that can't be opened as a stream, ENOTCONN in a forked child, or the user's error.
  [[nodiscard]] int Open(const SkarelClient& client, StringRef path, bool canCache = true);
  // Ends the use, if there is one, and returns `err`. After ESTALE, of either sign, the next use
  // opens the stream anew. The destructor is Done(0).
  int Done(int err);
  // After Open has failed: whether a server has said that there is nothing by that name.
  bool isAbsent() const { return isAbsent_; }

  const SkarelClient& client() const { return *client_; }
  const StreamRef& info() const { return info_; }
  const SkarelStreamInfo* operator->() const { return info_.get(); }

 private:
  [[nodiscard]] int OpenTable(StringRef path, StringRef name);

  const SkarelClient* client_ = nullptr;
  std::optional<ScopedIdentity> identity_;
  StreamRef info_;
  bool isAbsent_ = false;
};

}  // namespace kivo::fs
