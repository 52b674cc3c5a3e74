// What the client knows of one file, and what it has yet to write of it.
//
// There is one Inode for each file in use, which the client's InodeTab makes and InodeRef holds.
// Any thread may call anything here. What has to wait is a task (base/op.h), and has entries of the
// same name for threads that wait and with a callback.
#pragma once

#include <sys/types.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <set>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/base/fileattr.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/inode/refusals.h"
#include "fs/client/fileclient/cc/inode/table_inode.h"
#include "fs/common/guid.h"

namespace kivo::fs {

class AttrMsg;
class IOVHandler;
class InodeRef;
class InodeTab;
class KivClient;
class KivClntWriteBuffer;

// Chunks are written in clusters of blocks, both counted from the start of the chunk.
inline constexpr uint64_t BlockSize = 8192;
inline constexpr uint64_t ClusterSize = 65536;

// Bytes that go into one chunk of a file. What the write buffers take of them leaves at the front.
struct ChunkWrite {
  uint64_t offsetInPrimary;  // of the first byte in the file
  Fid filelet;               // that holds the chunk
  uint64_t clusterOff;       // of the first byte in the chunk
  int lenLeft;

  IOVHandler* data;    // vectors of any shape
  uint64_t dataStart;  // of the first byte in them

  void Advance(int length);
};

// How they are written.
struct WriteOptions {
  bool flushInline = false;  // the server has them before the call returns
  // Those of the open file that they come through. It stays until the call returns.
  const std::shared_ptr<Refusals>* refusals = nullptr;

  bool useInCompressType = false;  // go by what follows, not by the file's attributes
  bool canCompress = false;
  uint8_t compressorType = 0;
  bool markCompressFailed = false;  // the caller knows that they don't shrink
};

// What an inode tells the reads of its tiered data (tier/tier_state.h), which may outlive it.
struct TierLink {
  std::atomic<uint64_t> epoch = 0;  // grows when the client learns of a change of the bytes
  std::atomic<bool> closed = false;
};

class Inode : public TableInode {
 public:
  Inode(InodeTab& table, const Fid& fid);
  ~Inode();
  Inode(const Inode&) = delete;
  Inode& operator=(const Inode&) = delete;

  const Fid primaryFid_;
  const uint64_t number_ = UniqueNumber();  // another inode of the same file has another
  KivClient& client() const;

  // ==== Attributes, as the client knows them

  KivClntFileAttr fattr() const;
  // A single one: inode.fattr(&KivClntFileAttr::chunkSize)
  template <class T>
  T fattr(T KivClntFileAttr::* attribute) const {
    std::lock_guard lock(sizeLock_);
    return fattr_.*attribute;
  }
  std::string name() const { return fattr(&KivClntFileAttr::name); }  // for log lines
  uint64_t fileSize() const { return fattr(&KivClntFileAttr::fileSize); }

  // `touch` tells that they come straight from the server, `asked` what InodeTab::Now() said
  // before. A message's go over those there are. False, with nothing taken, for a size that is
  // older than one the server told already.
  bool SetAttrs(const KivClntFileAttr& attr, bool touch, uint64_t asked = ~uint64_t{0});
  bool SetAttrsFromMsg(const AttrMsg& message, bool touch, uint64_t asked = ~uint64_t{0});

  // Times only grow. An attribute that the message lacks stays.
  void UpdateFattrMTime(const AttrMsg& message);
  void UpdateFattrATime(const AttrMsg& message);
  void UpdateFattrATimeUpdateNeeded(const AttrMsg& message);

  // By what NextPiece (data/chunk_range.h) cuts it.
  struct Layout {
    uint64_t chunkSize;
    bool dataInPrimaryFid;
  };
  Layout layout() const {
    std::lock_guard lock(sizeLock_);
    return {fattr_.chunkSize, fattr_.dataInPrimaryFid};
  }

  // Lets the file grow to a size, and returns its size.
  uint64_t set_filesize(uint64_t size);
  // Cuts it as well.
  void SetTruncatedSize(uint64_t size);
  // Before the server is asked for the size: besides its answer only what it lacks counts.
  void ForgetWritten();

  void SetName(const Fid& parent, std::string name);

  // Whether this client unlinks the file's hidden names. Cleared where another daemon does.
  std::atomic<uint8_t> primary_ = 1;

  bool IsTable() const;
  bool IsStripelet() const;
  // Whether the data travels encrypted.
  bool IsWireSecurityEnabled() const;
  std::atomic<bool> encryptOnWire_ = false;  // because an opener wants it

  // How many chunks hold the bytes, cut to the size of the file.
  uint64_t NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid) const;

  // A cache of what the file holds compares versions: each write and each change of the size makes
  // a new one. `minSeen` is the lowest offset from which on anything ever changed.
  void incrVersion(uint64_t changedFrom);
  uint64_t version(uint64_t* minSeen = nullptr) const;

  // When its reads were last looked at for the access time, in seconds.
  std::atomic<uint32_t> lastAtimeUpdateChecked_ = 0;

  // ==== Data that lies in a tier

  std::atomic<bool> isOffloaded_ = false;  // some did: reads ask first where it is
  std::atomic<bool> openedWithFileletFid_ = false;
  // Made by the first caller.
  std::shared_ptr<TierLink> GetTierLink(std::shared_ptr<TierLink> (*make)());
  // A change has reached the server, or may have: what was learnt before of where the data lies
  // counts no more.
  void OutdateTieredTokens() const;

  // One with set-id bits, which a writer was not allowed to take off.
  std::atomic<int> modeToKeep_ = 0;

  // ==== Writing
  //
  // Bytes gather in a write buffer. It is handed over to be sent when it is full, when the next
  // bytes don't go on where it ends, when somebody needs them on the server, or when it has been
  // idle for a while. Bytes that were written later always win.

  // Takes bytes, at least one, into a buffer; call it until none are left. It waits while too much
  // is on its way. Returns the kept error: the first failure to write this file, which ends all
  // writing and stays until its last user has gone. Or, with nothing kept, what this user was
  // refused through the same open file, or the error of finding out who writes.
  [[nodiscard]] int AddClustersToBuffer(ChunkWrite* write, const WriteOptions& options);
  Task<int> AddClustersToBuffer(Op& op, ChunkWrite* write, WriteOptions options);
  void AddClustersToBufferAsync(ChunkWrite* write, const WriteOptions& options,
                                const CredentialsMsg* creds, CallbackFunc cb, void* cbarg, Op* wa);

  // Sends what is buffered, up to a position if one is given. With `wait`, returns when the server
  // has it, and the file's pending modification time, with the kept error; without, 0 unless
  // nothing was buffered. Refusals are the open files' to tell.
  int FlushBuffers(uint64_t flushToPos = 0, bool wait = true);
  Task<int> FlushBuffers(Op& op, uint64_t flushToPos = 0, bool wait = true);
  // Calls back on the executor.
  void FlushBuffers(uint64_t flushToPos, bool wait, CallbackFunc cb, void* cbArg, Op* wa);

  // The same for others than the writers, who hear of what could not be sent.
  Task<int> SendBuffers(Op& op, uint64_t endPos = ~uint64_t{0});

  // Before the bytes from `startPos` to `endPos`, inclusive, are read from the server: returns
  // when it has all that was written to them. What is read then counts for `version`.
  void CheckIfReadOverlapsWrite(uint64_t startPos, uint64_t endPos, uint64_t* version);
  Task<int> CheckIfReadOverlapsWrite(Op& op, uint64_t startPos, uint64_t endPos, uint64_t* version);

  // A write with a callback, from its entry until its bytes are in the buffers.
  class PendingWrite {
   public:
    explicit PendingWrite(Inode& inode);

   private:
    struct End {
      void operator()(Inode* inode) const;
    };
    std::unique_ptr<Inode, End> inode_;
  };
  // Waits for a moment at which there is none.
  Task<int> WaitOnPendingWrites(Op& op);

  bool HasPendingBuffers() const { return wbufCount_ > 0; }

  // The end of what is buffered; false when nothing is.
  bool MaxBufPosition(uint64_t* position) const;

  int wbufErr() const { return wbufErr_; }
  // For a flush by fid: the kept error, or else once the last refusal, unless that writer has gone
  // on since. The open file tells it still.
  int TakeNews();

  // Users about whom the server need not be asked again before a write. If one loses the right
  // later, the server notices.
  bool MayWrite(uint32_t user) const;
  void LetWrite(uint32_t user);

  // ==== Times that the server is yet to set, see idleflusher.h

  // Failures are logged.
  Task<int> SetMtime(Op& op);  // to the server's clock, now
  Task<int> SetAtime(Op& op);  // the same
  // Whether the server wants to hear of reads.
  Task<int> isAtimeUpdateNeeded(Op& op);
  // The same with a callback (async/attr.cc), for a caller who holds the inode. The last one always
  // calls back with 0.
  void SetMtime(const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, Op* wa);
  void SetAtime(const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, Op* wa);
  void isAtimeUpdateNeeded(bool* needUpdate, const CredentialsMsg* creds, CallbackFunc cb,
                           void* cbArg, Op* wa);
  // Sends what is pending of the access time.
  Task<int> FlushAtimeUpdates(Op& op);

 private:
  friend class IdleFlusherList;
  friend class InodeRef;
  friend class InodeTab;
  friend class KivClntWriteBuffer;
  friend class LearntAttrs;

  using Lock = std::unique_lock<std::mutex>;

  // A buffer that was handed over and is not done yet.
  struct Outstanding {
    uint64_t ticket;
    uint64_t startPos;
    uint64_t endPos;  // inclusive
  };

  // Awaited with the lock held, and gives it up while it waits.
  Task<int> FlushWriteBuf(Op& op, Lock& lock, std::unique_ptr<KivClntWriteBuffer>* from,
                          bool doInline);
  bool HasTooManyBuffers() const;
  uint64_t BufferedTo() const;  // with the lock held; 0 when nothing is
  static Task<int> FlushIdleBuffer(Op& op, InodeRef inode, uint64_t idleId);
  bool IsOnItsWay(const Outstanding& range) const;
  Task<int> CheckOverlapAndFlush(Op& op, uint64_t startPos, uint64_t endPos, bool wait);
  [[nodiscard]] int CreateNewBuffer(Op& op, const ChunkWrite& write, const WriteOptions& options,
                                    std::unique_ptr<KivClntWriteBuffer>* made);
  bool TakeTurn(KivClntWriteBuffer* buffer);
  void PassTurn();
  void KeepError(const KivClntWriteBuffer& buffer, int err);
  void MarkBufferClean(InodeRef* holder, uint64_t ticket);

  InodeTab& itab_;

  // ---- Guarded by the table's mutex. Only `ref_` also grows without it, when it is not 0.

  std::atomic<uint32_t> ref_ = 0;
  bool markDeleted_ = false;  // it was removed, though it has users
  uint64_t changed_ = 0;      // the last of the table's changes that was one of this file
  uint64_t outdated_ = 0;     // the last that outdated what is known of it
  std::list<Inode*>::iterator lru_;

  // ---- Attributes

  mutable std::mutex sizeLock_;  // guards what follows
  KivClntFileAttr fattr_;
  uint64_t version_ = 0;
  uint64_t minSeen_ = ~uint64_t{0};
  uint32_t lastTouched_ = 0;  // when the server told them, in seconds
  uint64_t writtenTo_ = 0;    // where what was written since the last cut ends
  uint64_t sizeAsked_ = 0;    // `asked` of the newest answer that told the size
  bool IsNewest(uint64_t asked);
  std::shared_ptr<TierLink> tier_;
  void AttrsChanged(uint64_t oldSize, uint64_t oldMtime, bool touch, uint64_t asked);
  bool HasWrittenSince(uint64_t asked) const { return wbufCount_ > 0 || lastWritten_ > asked; }
  void OutdateAttrs();

  // ---- Writing

  mutable std::mutex flushMutex_;  // guards what follows. What is atomic is also read without it.
  Condition flushed_;
  int asyncWriteReqCnt_ = 0;  // of PendingWrite
  Condition writesDoneWaiters_;
  std::unique_ptr<KivClntWriteBuffer> wbuf_;  // the one that is being filled
  std::deque<Outstanding> flushList_;         // by ticket: in the order of their bytes' age
  uint64_t lastTicket_ = 0;
  std::atomic<int> wbufCount_ = 0;  // buffers that there are
  std::atomic<int> wbufErr_ = 0;
  std::shared_ptr<Refusals> news_;  // of the open file that had the last one, until TakeNews
  std::set<uint32_t> writers_;
  std::atomic<uint64_t> lastWritten_ = 0;  // the last of the table's changes that was one's arrival

  // ---- Times to be set, by kind. Guarded by the idle flusher's mutex.

  struct DeferredOp {
    uint64_t pending = 0;  // its number there
    int running = 0;
  };
  std::array<DeferredOp, 2> deferredOps_;

  // ---- Sending. Guarded by flushMutex_.

  int numFlushing_ = 0;                      // buffers whose turn it is
  std::deque<KivClntWriteBuffer*> toFlush_;  // those that wait for theirs
  Condition hasRoom_;                        // for more buffers
};

}  // namespace kivo::fs
