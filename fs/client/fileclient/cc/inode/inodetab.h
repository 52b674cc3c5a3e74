// The client's files in use, one Inode for each.
//
// An ordinary file is forgotten when its last user has gone: the next one asks the server anew. A
// table or a stripelet stays, with what is known of it, until its place is needed.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/common/read_mostly_mutex.h"

namespace kivo::fs {

// Holds an inode, or none. The last reference to a file that was removed meanwhile unlinks it when
// it goes, and so may wait for the server; on a dispatcher queue it leaves that to an operation of
// its own.
class InodeRef {
 public:
  InodeRef() = default;
  InodeRef(const InodeRef& other) : inode_(other.inode_) {
    if (inode_) ++inode_->ref_;
  }
  InodeRef(InodeRef&& other) noexcept : inode_(std::exchange(other.inode_, nullptr)) {}
  InodeRef& operator=(InodeRef other) noexcept {
    std::swap(inode_, other.inode_);
    return *this;
  }
  ~InodeRef();

  // Another reference to an inode that somebody holds.
  static InodeRef Of(Inode& inode) {
    ++inode.ref_;
    return InodeRef(&inode);
  }

  void Reset() { *this = InodeRef(); }
  // The same in an operation, which does the unlinking.
  Task<int> Release(Op& op);
  // Lets go unless it is the last reference. A background job lets go of its inode so, while the
  // file's users still wait for the job: then the inode ends with one of them.
  void ResetUnlessLast();
  Inode* get() const { return inode_; }
  Inode* operator->() const { return inode_; }
  Inode& operator*() const { return *inode_; }
  explicit operator bool() const { return inode_; }

 private:
  friend class InodeTab;
  explicit InodeRef(Inode* counted) : inode_(counted) {}

  Inode* inode_ = nullptr;
};

// What a caller has learnt of a file: a record, or the attributes of a reply. `asked` is what
// InodeTab::Now() said before: an answer that comes late must not undo what was changed since, or
// what a later one told.
class LearntAttrs {
 public:
  static constexpr uint64_t kNow = ~uint64_t{0};

  LearntAttrs() = default;
  LearntAttrs(const KivClntFileAttr& record, uint64_t asked = kNow)  // NOLINT: all the same thing
      : record_(&record), asked_(asked) {}
  LearntAttrs(const AttrMsg& message, uint64_t asked = kNow)  // NOLINT
      : message_(&message), asked_(asked) {}

  // With the table's mutex held. False when they are outdated.
  bool GiveTo(Inode* inode, bool touch) const;

 private:
  const KivClntFileAttr* record_ = nullptr;
  const AttrMsg* message_ = nullptr;
  uint64_t asked_ = kNow;
};

// A name that stays only as long as its file has users.
struct HiddenName {
  Fid file;
  Fid parent;
  std::string name;
  std::optional<Asker> remover;
};

class InodeTab {
 public:
  static constexpr size_t MaxInodeCount = 12288;  // kept without a user

  explicit InodeTab(KivClient& client) : client_(client) {}
  ~InodeTab();
  InodeTab(const InodeTab&) = delete;
  InodeTab& operator=(const InodeTab&) = delete;

  KivClient& client() const { return client_; }

  // What happens to the attributes that a caller brings along.
  enum class Update : uint8_t {
    kIfNew,   // a file that is known already keeps its own
    kAlways,  // they are at least as good
    kTouch,   // they come straight from the server
  };
  // Opens a file: finds its inode or makes one.
  InodeRef CreateOrUpdate(const Fid& fid, const LearntAttrs& attrs = {},
                          Update update = Update::kAlways);
  // Takes over what the server just told of a file, if the file is known. Nothing is remembered of
  // others: nobody would hear of their changes. Without `touch` it was not all there is to tell.
  void Refresh(const Fid& fid, const LearntAttrs& attrs, bool touch = true);
  // The same when this client has changed them, with `resized` the size, too.
  void Changed(const Fid& fid, const LearntAttrs& attrs, bool resized);
  // The moment at which a server is asked: no two are the same.
  uint64_t Now() { return ++changes_; }
  // The inode of a file that somebody uses, else none.
  InodeRef Lookup(const Fid& fid);

  // Forgets a file that nobody uses. With `force`, what is known of one in use or being opened is
  // outdated, too, until the server is asked again; its users still share one inode, and with it
  // the order of writes.
  void Invalidate(const Fid& fid, bool force);

  // ==== Files that are removed while somebody uses them

  // From before the look for users until a name of the file is gone, which may be the last. Who
  // opens the file after that look would be left with nothing: ops::RenewIfOutdated waits for the
  // outcome, and asks the server again.
  class Removal {
   public:
    Removal(InodeTab& table, const Fid& file);
    Removal(const Removal&) = delete;
    ~Removal();

   private:
    InodeTab& table_;
    const Fid file_;
  };
  bool IsBeingRemoved(const Fid& fid);

  // Marks such a file, and returns its inode; none when nobody uses it. When its last user has gone
  // `name` in `parent` is unlinked, if there is one and it still leads to the file: in the name of
  // `remover`, or without one of that last user.
  InodeRef MarkDelete(const Fid& fid, const Fid& parent, const std::string& name = {},
                      std::optional<Asker> remover = {});
  // Takes back a mark that has no name.
  void UnmarkDelete(const Fid& fid);
  bool IsMarkedForDelete(const Fid& fid);
  // Whether the file has such a name other than this one.
  bool IsHiddenElsewhere(const Fid& fid, const Fid& parent, std::string_view name);
  // After a rename. If it was one of these names, the new one counts in its place.
  void NameMoved(const Fid& srcParent, std::string_view src, const Fid& dstParent,
                 std::string_view dst);

  // Where such files of a container gather, as last seen; no fid when that is not known.
  Fid PhantomDir(uint32_t cid);
  void SetPhantomDir(uint32_t cid, const Fid& directory);

  // ==== Attributes

  // The size of a file in use. False when nobody uses it.
  bool FileSizeFromCache(const Fid& fid, uint64_t* size);
  // Sets right what a server told of a file's size, asked at the moment `asked`, if this client has
  // changed it since, or has yet to write some of it.
  void CorrectFileSize(const Fid& fid, uint64_t asked, uint64_t* size);

  // Copies the attributes if they are good enough still: those of a table always are, others for 2
  // seconds, and longer as long as somebody uses the file and the client serves no FUSE mount.
  bool FillFattrFromInodeCache(const Fid& fid, KivClntFileAttr* attr, bool isFuse);

  // The operations of the inode, if the file is known.
  void UpdateFattrMTime(const Fid& fid, const AttrMsg& message);
  void UpdateFattrATime(const Fid& fid, const AttrMsg& message);
  void UpdateFattrATimeUpdateNeeded(const Fid& fid, const AttrMsg& message);
  void IncrementVersion(const Fid& fid, uint64_t changedFrom);

  // ==== Buffered writes of a file in use; 0 and false when nobody uses it

  Task<int> FlushBuffers(Op& op, Fid fid);
  int FlushBuffers(const Fid& fid);
  // Before somebody else gives the file that size: bytes that came later would make it grow again.
  // What is cached of it from there on counts no more.
  Task<int> FlushBuffers(Op& op, Fid fid, uint64_t filesize);
  int FlushBuffers(const Fid& fid, uint64_t filesize);
  // All of them, and then sets the size that is known of the file.
  Task<int> FlushBuffersOnTruncate(Op& op, Fid fid, uint64_t filesize);
  bool FlushBuffersOnTruncate(const Fid& fid, uint64_t filesize);
  // All of them with a callback (async/closing.cc), and then sets the size unless it is 0. *found
  // becomes true for a file in use.
  void FlushBuffers(const Fid& fid, uint64_t filesize, bool* found, const CredentialsMsg* creds,
                    CallbackFunc cb, void* cbArg, Op* wa);
  bool HasPendingBuffers(const Fid& fid);
  // Returns when no file has any that were handed over.
  void WaitForBuffers();

  // ==== The bound on tables' lists of tablets and indexes (table/table_state.cc)

  void IncreaseTableCacheSize(uint64_t bytes) { tableCachedInfoSize_ += bytes; }
  void DecreaseTableCacheSize(uint64_t bytes) { tableCachedInfoSize_ -= bytes; }
  uint64_t tableCachedInfoSize() const { return tableCachedInfoSize_; }
  // Before something is cached: whether there is too much already. And afterwards. Both drop lists
  // of tables that nobody uses, so the caller holds no table's lock.
  bool TableCacheCheckMax();
  void CheckAndReleaseCacheMemory();

 private:
  friend class Inode;
  friend class InodeRef;
  friend class KivClntWriteBuffer;

  Inode* Find(const Fid& fid);
  InodeRef Hold(Inode* inode);
  uint64_t& LastForgotten(const Fid& fid) {
    return lastForgotten_[std::hash<Fid>()(fid) % lastForgotten_.size()];
  }
  std::unique_ptr<Inode> Forget(Inode* inode);  // to be freed without the mutex
  std::vector<HiddenName> Release(Inode* inode);
  void BufferMade();
  void BufferDone();
  void ReleaseTableCaches(uint64_t downTo, size_t maxTables);

  KivClient& client_;
  std::atomic<uint64_t> tableCachedInfoSize_ = 0;

  ReadMostlyMutex itabMtx_;  // guards what follows, and in every inode what its header says
  std::unordered_map<Fid, Inode*> inodes_;
  std::unordered_multimap<Fid, HiddenName> hiddenNames_;  // by their files
  std::unordered_multiset<Fid> removals_;
  std::unordered_map<uint32_t, Fid> phantomDirs_;
  std::list<Inode*> lru_;              // those that nobody uses, the longest unused first
  std::atomic<uint64_t> changes_ = 0;  // and questions: also counted without it
  // By the hashes of files that are no longer known: the last change of one of them. What a server
  // was asked before does not tell the next user of it.
  std::array<uint64_t, 256> lastForgotten_{};

  std::mutex buffersMtx_;  // guards what follows
  int numBuffers_ = 0;     // write buffers of all inodes
  std::condition_variable noBuffers_;
};

}  // namespace kivo::fs
