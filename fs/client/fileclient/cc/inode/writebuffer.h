// Bytes of a file on their way to a file server: one request, which takes form while they gather.
//
// It has no lock of its own: the inode's guards it while it is filled, then it is its sender's.
#pragma once

#include <sys/uio.h>

#include <array>
#include <cstdint>
#include <memory>
#include <set>

#include "fs/client/fileclient/cc/base/page_set.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"

namespace google::protobuf {
class Arena;
}

namespace kivo::fs {

class CredentialsMsg;
class WriteFileRequest;
class WriteRequestBlockInfo;

class KivClntWriteBuffer final : public WriteBuffer {
 public:
  static constexpr int MaxSendIov = 64;

  // An empty one, for bytes from there on, which this operation writes: all are sent in the name of
  // its user.
  KivClntWriteBuffer(InodeRef inode, const ChunkWrite& write, const WriteOptions& options,
                     const Op& writer);
  ~KivClntWriteBuffer() override;

  CredentialsMsg* creds();  // as good as they were when it was made
  uint32_t writer() const;

  // Where its bytes lie in the file, the end inclusive. It is not empty.
  uint64_t startPos() const { return offsetInPrimary_; }
  uint64_t endPos() const;

  // Whether the next bytes need another buffer.
  bool FlushRequired(const ChunkWrite& write) const;
  // Takes bytes until there are none left or it is full, and returns whether it is to be sent now.
  // With `direct` it borrows them: the writer waits until they are sent.
  bool AddClusters(ChunkWrite* write, const WriteOptions& options, bool direct);

  // No more bytes come. The inode knows it by its ticket from now on.
  void Seal(uint64_t ticket);
  // Sends it in its writer's name, whomever the operation acts for, and tells the inode.
  Task<int> Flush(Op& op);
  int FlushWrite() override;
  bool IsAsync() const override { return true; }
  // Sends it in its turn among the buffers of its file. A reply is handled on the file's queue.
  void FlushWriteAsync(CallbackFunc cb, void* cbarg) override;
  // Its turn has come. With `postFirst` nothing is sent inside the call.
  void BeginFlush(bool postFirst);

  uint64_t idleId_ = 0;  // the idle flusher's

 private:
  friend class Inode;

  void AddCluster(ChunkWrite* write, const WriteOptions& options, bool direct);
  void AddRaw(ChunkWrite* write, int length, bool direct, bool compressFailed);
  bool AddCompressed(ChunkWrite* write, int length);
  void AddToWire(WriteRequestBlockInfo* block, void* bytes, size_t size);
  void StartFlush(bool postFirst);
  Task<int> Send(Op& op);

  InodeRef inode_;
  const uint64_t offsetInPrimary_;
  const std::unique_ptr<google::protobuf::Arena> arena_;  // of the request and all in it
  WriteFileRequest* const writeReq_;
  const Asker writer_;
  const bool asIfWaiting_;
  std::set<std::shared_ptr<Refusals>> openFiles_;  // whose bytes it has; null: of nobody's
  uint64_t ticket_ = 0;
  Op* flushWA_ = nullptr;  // of FlushWriteAsync
  AsyncTask flushed_;      // what it then calls

  // The bytes as they are sent: on pages of its own, filled up to a position, or the writer's.
  PageSet pages_;
  int ctotal_ = 0;
  std::array<iovec, MaxSendIov> sendIOV_;
  int nsendiov_ = 0;
  int wirelen_ = 0;
  bool allPagesFromShm_ = true;
};

}  // namespace kivo::fs
