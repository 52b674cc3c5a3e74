// The namespace and the file contents of a stand-in cluster, in memory: what its file servers,
// all of them, serve. Nothing here locks: who uses it holds StandInCluster::mutex.
#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kivo::fs {
class AttrMsg;
class FidMsg;
class FileTimeMsg;
class SetattrMsg;
}  // namespace kivo::fs

namespace kivo::fs::standin {

struct Fid {
  uint32_t cid = 0;
  uint32_t cinum = 0;
  uint32_t uniq = 0;

  Fid() = default;
  Fid(uint32_t cid, uint32_t cinum, uint32_t uniq) : cid(cid), cinum(cinum), uniq(uniq) {}
  Fid(const FidMsg& message);  // NOLINT: both are the same thing
  void Put(FidMsg* message) const;
  auto operator<=>(const Fid&) const = default;
};

inline constexpr uint64_t kPageSize = 8192;

// One page of a file, and the compressed form in which it came, if it did. The bytes never change:
// a write makes a new page.
struct Page {
  std::shared_ptr<const char> bytes;  // kPageSize of them
  uint32_t crc = 0;

  std::shared_ptr<const char> packed = nullptr;
  uint32_t packedSize = 0;
  uint32_t packedCrc = 0;
  int compressor = 0;
};

struct Vcd;

struct Node {
  Node();
  ~Node();

  Fid fid;
  std::unique_ptr<AttrMsg> attr;  // always complete, as replies carry it
  std::string name;               // its latest

  struct Entry {
    std::string name;
    Fid fid;
  };
  std::map<uint64_t, Entry> entries;  // of a directory, by a serial number that listings resume at
  std::unordered_map<std::string, uint64_t> serials;
  uint64_t nextSerial = 3;  // after those of "." and ".."

  std::string target;  // of a symbolic link

  std::map<uint64_t, Page> pages;  // of a file, by page number; holes are absent
  std::vector<Fid> chunks;         // {} where none was allocated
  std::vector<Fid> synced;         // its own and its chunks', once for each sync
  bool confirmed = false;          // of one that was made without a name

  std::map<std::string, std::string>
      values;  // of a key-value store, by bytes that sort as its keys

  // The clusters of 64 KiB that lie in the tier (tier.h), by number. Their pages stay here, but are
  // not served. A change recalls them.
  std::map<uint64_t, std::shared_ptr<Vcd>> purged;

  std::map<std::string, std::string> xattrs;
};

class FileTree {
 public:
  // The root directory of a volume lies in its container under a fixed number.
  static Fid Root(uint32_t cid) { return {cid, 16, 2}; }
  Node* CreateRoot(uint32_t cid);

  // The node of a fid, null when there is none or no longer. A uniq of 0 fits any. For the fid of
  // a chunk gives the file, and the chunk's index.
  Node* Find(const Fid& fid, int64_t* chunk = nullptr);
  Node* Child(const Node& directory, const std::string& name);

  Fid Allocate(uint32_t cid);  // one that was never used

  // Makes a node, not yet in any directory, with attributes after `parent`'s.
  Node* Create(const Node& parent, int type, uint32_t cid) {
    return Create(parent, type, Allocate(cid));
  }
  Node* Create(const Node& parent, int type, const Fid& fid);
  Fid AllocateChunk(Node* file, uint64_t index, uint32_t cid);
  // The filelet's fid and bytes become those of a chunk.
  void ImportChunk(Node* file, uint64_t index, Node* filelet);

  // Gives a node a name, or takes one away, which leaves the node without a name for the caller
  // to link again or to remove.
  void Link(Node* directory, const std::string& name, Node* child);
  Node* Unlink(Node* directory, const std::string& name);
  // Forgets a node with its chunks, unless it has another name.
  void Remove(Node* node);

  uint64_t CountPages(uint32_t cid = 0) const;  // of the files of a container, or of all
  // The nodes of a container from an inode number on, in their order.
  std::vector<const Node*> NodesOf(uint32_t cid, uint32_t first) const;

 private:
  struct Place {
    uint32_t uniq = 0;
    std::shared_ptr<Node> node;
    int64_t chunk = -1;
  };

  static uint64_t Key(const Fid& fid) { return uint64_t{fid.cid} << 32 | fid.cinum; }

  std::unordered_map<uint64_t, Place> places_;
  std::unordered_map<uint32_t, uint32_t> lastInode_;  // by container
  uint32_t lastUniq_ = 1000;
};

// Sets a time to now.
void Stamp(FileTimeMsg* time);

// Changes what the message has.
void Apply(const SetattrMsg& change, Node* node);

// The bytes of a file from `offset` on, holes as zeros; no more than it has.
std::string ReadFile(const Node& file, uint64_t offset, uint64_t count);

// Puts the first `size` bytes of `block` at `offset`, all within one page, and grows the file to
// their end. A whole page is taken as it stands, without a copy.
void PutBlock(Node* file, uint64_t offset, uint64_t size, Page block);

// Cuts or extends a file; makes a hole in it.
void Truncate(Node* file, uint64_t size);
void Punch(Node* file, uint64_t offset, uint64_t size);

}  // namespace kivo::fs::standin
