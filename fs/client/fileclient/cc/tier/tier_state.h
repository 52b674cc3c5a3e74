// What the readers of one file remember of its tiered data. Any thread may use it; its locks are
// leaves. It ends with the inode, or with the last piece that is read ahead, which does not hold
// the inode: the last to do so may have to unlink the file.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/tier/ra_state.h"
#include "fs/client/fileclient/cc/tier/token.h"

namespace kivo::fs {

// The runs of clusters that were asked about, apart for each user: the tokens are his.
class StripeletTokenCache {
 public:
  static constexpr uint32_t kLifeSecs = 600;  // so long another client's write may go unseen
  static constexpr size_t kMaxEntries = 1024;
  static constexpr size_t kMaxSpent = 4;

  // The run that holds a cluster, as it is since `epoch`. Of the reads that miss it, one asks and
  // the others wait; an error ends only the read that has asked.
  Task<int> GetStripeletToken(Op& op, Fid fid, uint64_t clusterIdx, uint64_t epoch,
                              std::shared_ptr<const ClusterRun>* run);
  // Forgets that run, unless another has taken its place.
  void InvalidateStripeletToken(const Op& op, const Fid& fid, uint64_t clusterIdx,
                                const ClusterRun& run);
  // A run that has served as many bytes as it holds is spent, and only the last few of those stay:
  // reading a file through leaves nothing behind, and no other way to read scans more often.
  void CountServed(const Op& op, const Fid& fid, uint64_t clusterIdx, uint32_t bytes);

 private:
  using Key = std::tuple<uint32_t, uint32_t, uint32_t, uint64_t, uint32_t>;  // fid, run, user
  struct Entry {
    bool Usable(uint64_t since) const;

    std::shared_ptr<const ClusterRun> run;  // null while it is asked for
    uint64_t epoch = 0;                     // before that began
    uint32_t lastModified = 0;              // in seconds
    uint64_t serial = 0;
    uint64_t served = 0;  // bytes
  };
  static Key KeyOf(const Op& op, const Fid& fid, uint64_t clusterIdx);
  Task<int> Fill(Op& op, Fid fid, uint64_t clusterIdx, uint64_t epoch,
                 std::shared_ptr<const ClusterRun>* run);
  void MakeRoom(uint64_t epoch);

  std::mutex tokenCacheLock_;  // guards what follows
  std::map<Key, Entry> entries_;
  std::vector<Key> spent_;  // the oldest first
  uint64_t numFills_ = 0;
  Condition filled_;
};

// The last backend containers that did not answer. All are forgotten a while after the first.
class OfflineCidCache {
 public:
  static constexpr size_t kSize = 8;
  static constexpr uint32_t kLifeSecs = 300;

  bool IsContainerOffline(uint32_t cid);
  void MarkContainerOffline(uint32_t cid);

 private:
  bool IsContainerOfflineLocked(uint32_t cid);

  std::mutex mutex_;            // guards what follows
  std::vector<uint32_t> cids_;  // the oldest first
  uint32_t since_ = 0;
};

// The attributes of the backend's files that matter, for as long as attributes are trusted.
class BackendAttrs {
 public:
  struct Attr {
    uint64_t nblocks = 0;
    uint64_t fileSize = 0;
    bool wireSecurityEnabled = false;
  };
  std::optional<Attr> Find(const Fid& fid);
  void Add(const Fid& fid, const Attr& attr);

 private:
  std::mutex mutex_;  // guards what follows
  std::unordered_map<Fid, Attr> attrs_;
  uint32_t since_ = 0;
};

class TierState : public TierLink {
 public:
  static std::shared_ptr<TierState> Of(Inode& inode);

  StripeletTokenCache tokens;
  OfflineCidCache offline;
  BackendAttrs backends;

  std::mutex raLock;  // guards the detector
  RAState raState;
};

}  // namespace kivo::fs
