/*
 * Keeps a namespace and its file contents in memory. One map leads from a container and inode
 * number to a place, which holds a node; a chunk has a place too, sharing the node of its file.
 * Create puts a node into that map without a name, Link and Unlink keep a directory's two maps and
 * the link counts in step, and Remove drops the places. The free functions work on a single node,
 * on its attributes and its pages.
 */
#include "testing/cluster/file_tree.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "fs/common/compress/checksum.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::standin {
namespace {

constexpr uint32_t kFirstInode = 32;  // the lower ones are the container's own

// Holes have no page and so are not counted.
void CountBlocks(Node* file) {
  file->attr->set_nblocks(file->pages.size());
  file->attr->set_lblocks(file->pages.size());
}

// A directory gained or lost the name of a child.
void CountLink(Node* directory, Node* child, int change) {
  // A subdirectory counts as a link of its parent, any other child as a link of its own. So a new
  // file goes from 0 to 1 with its first name, while a directory's own count does not change with
  // its name.
  AttrMsg* counted = (child->attr->type() == FTDirectory ? directory : child)->attr.get();
  counted->set_nlink(counted->nlink() + change);
  // The caller must have changed the entries already, as the size is their number.
  directory->attr->set_size(directory->entries.size());
  Stamp(directory->attr->mutable_mtime());
  *directory->attr->mutable_ctime() = directory->attr->mtime();
}

// Replaces a part of a page, by zeros when `bytes` is null.
void Change(Page* page, uint64_t offset, const char* bytes, uint64_t size) {
  // Starts from zeros, so that a hole, which has no bytes, reads as zeros around the change. The
  // new page gets no packed form, since the old one would no longer match the bytes.
  const std::shared_ptr<char[]> changed(new char[kPageSize]());
  if (page->bytes) std::copy_n(page->bytes.get(), kPageSize, changed.get());
  if (bytes) {
    std::copy_n(bytes, size, &changed[offset]);
  } else {
    std::fill_n(&changed[offset], size, '\0');
  }
  *page = {.bytes = {changed, changed.get()}, .crc = XorCrc32::Compute(changed.get(), kPageSize)};
}

}  // namespace

Fid::Fid(const FidMsg& message)
    : cid(message.cid()), cinum(message.cinum()), uniq(message.uniq()) {}

void Fid::Put(FidMsg* message) const {
  message->set_cid(cid);
  message->set_cinum(cinum);
  message->set_uniq(uniq);
}

// The header only declares AttrMsg, so the pointer to it must be made and destroyed here, where
// the type is complete.
Node::Node() : attr(std::make_unique<AttrMsg>()) {}
Node::~Node() = default;

void Stamp(FileTimeMsg* time) {
  using namespace std::chrono;
  const auto now = duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
  time->set_sec(now / 1'000'000);
  // Counts units of 100 microseconds: 1,234,567 microseconds become 1 second and 2345 units.
  time->set_husec(now % 1'000'000 / 100);
}

void Apply(const SetattrMsg& change, Node* node) {
  AttrMsg* attr = node->attr.get();
  if (change.has_mode()) attr->set_mode(change.mode());
  if (change.has_uid()) attr->set_uid(change.uid());
  if (change.has_gid()) attr->set_gid(change.gid());
  if (change.has_chunksize()) attr->set_chunksize(change.chunksize());
  if (change.has_datainprimaryfid()) attr->set_datainprimaryfid(change.datainprimaryfid());
  if (change.has_cancompress()) attr->set_cancompress(change.cancompress());
  if (change.has_compressortype()) attr->set_compressortype(change.compressortype());
  if (change.has_wiresecurityenabled()) {
    attr->set_wiresecurityenabled(change.wiresecurityenabled());
  }
  if (change.has_diskflushenabled()) attr->set_diskflushenabled(change.diskflushenabled());
  if (change.has_audit()) attr->set_audit(change.audit());
  if (change.has_compositepolicyid()) attr->set_compositepolicyid(change.compositepolicyid());
  if (change.has_size64()) Truncate(node, change.size64());
  // The order decides which time wins: first the present one, the same for all times set here,
  // then those that the message itself gives.
  Stamp(attr->mutable_ctime());
  if (change.has_size64() || change.setservermtime()) *attr->mutable_mtime() = attr->ctime();
  if (change.setserveratime()) *attr->mutable_atime() = attr->ctime();
  if (change.has_mtime()) *attr->mutable_mtime() = change.mtime();
  if (change.has_atime()) *attr->mutable_atime() = change.atime();
  if (change.has_ctime()) *attr->mutable_ctime() = change.ctime();
}

Fid FileTree::Allocate(uint32_t cid) {
  // The counter starts one below and is raised before use, so a container's first inode is 32. The
  // uniq rises across all containers: the first two fids have 1001 and 1002, wherever they lie.
  uint32_t& last = lastInode_.try_emplace(cid, kFirstInode - 1).first->second;
  return {cid, ++last, ++lastUniq_};
}

Node* FileTree::CreateRoot(uint32_t cid) {
  const auto root = std::make_shared<Node>();
  root->fid = Root(cid);
  AttrMsg* attr = root->attr.get();
  attr->set_type(FTDirectory);
  attr->set_subtype(FSTInval);
  attr->set_mode(0777);
  attr->set_nlink(2);
  attr->set_uid(0);
  attr->set_gid(0);
  attr->set_size(0);
  attr->set_numreplicas(1);
  attr->set_datainprimaryfid(true);
  attr->set_childuniq(root->fid.uniq);
  // The root is its own parent, so ".." in it leads back to it.
  root->fid.Put(attr->mutable_parent());
  Stamp(attr->mutable_atime());
  *attr->mutable_mtime() = *attr->mutable_ctime() = attr->atime();
  CountBlocks(root.get());
  places_[Key(root->fid)] = {root->fid.uniq, root, -1};
  return root.get();
}

Node* FileTree::Find(const Fid& fid, int64_t* chunk) {
  const auto found = places_.find(Key(fid));
  if (found == places_.end() || (fid.uniq != 0 && fid.uniq != found->second.uniq)) return nullptr;
  // Without `chunk` only a node's own fid will do, and a chunk's gives null. With it, a node's own
  // fid gives the index -1.
  if (chunk) {
    *chunk = found->second.chunk;
  } else if (found->second.chunk >= 0) {
    return nullptr;
  }
  return found->second.node.get();
}

Node* FileTree::Child(const Node& directory, const std::string& name) {
  if (name == ".") return Find(directory.fid);
  if (name == "..") return Find(directory.attr->parent());
  const auto found = directory.serials.find(name);
  return found == directory.serials.end() ? nullptr : Find(directory.entries.at(found->second).fid);
}

Node* FileTree::Create(const Node& parent, int type, const Fid& fid) {
  const auto node = std::make_shared<Node>();
  node->fid = fid;
  AttrMsg* attr = node->attr.get();
  *attr = *parent.attr;
  attr->set_type(static_cast<FileType>(type));
  attr->set_subtype(FSTInval);
  // A file gets its first count from Link; a directory has its two from the start.
  attr->set_nlink(type == FTDirectory ? 2 : 0);
  attr->set_size(0);
  attr->clear_hasace();
  attr->set_childuniq(node->fid.uniq);
  parent.fid.Put(attr->mutable_parent());
  Stamp(attr->mutable_atime());
  *attr->mutable_mtime() = *attr->mutable_ctime() = attr->atime();
  CountBlocks(node.get());
  places_[Key(node->fid)] = {node->fid.uniq, node, -1};
  return node.get();
}

Fid FileTree::AllocateChunk(Node* file, uint64_t index, uint32_t cid) {
  if (file->chunks.size() <= index) file->chunks.resize(index + 1);
  Fid& fid = file->chunks[index];
  // A chunk that already has a fid keeps it, so asking again is harmless.
  if (fid == Fid()) {
    fid = Allocate(cid);
    // The file must be in the tree already, as the node is taken from its own place.
    places_[Key(fid)] = {fid.uniq, places_[Key(file->fid)].node, static_cast<int64_t>(index)};
  }
  return fid;
}

void FileTree::ImportChunk(Node* file, uint64_t index, Node* filelet) {
  const uint64_t start = index * file->attr->chunksize();
  // With chunks of 256 MiB, page 0 of a filelet at index 1 becomes page 32768 of the file. The
  // pages share their bytes with the filelet's.
  for (auto& [number, page] : filelet->pages) file->pages[start / kPageSize + number] = page;
  file->attr->set_size(std::max(file->attr->size(), start + filelet->attr->size()));
  CountBlocks(file);
  if (file->chunks.size() <= index) file->chunks.resize(index + 1);
  const Fid fid = file->chunks[index] = filelet->fid;
  // This place led to the filelet's node and now leads to the file. The tree's hold on the filelet
  // ends with it, so the caller must not count on that pointer afterwards.
  places_[Key(fid)] = {fid.uniq, places_[Key(file->fid)].node, static_cast<int64_t>(index)};
}

void FileTree::Link(Node* directory, const std::string& name, Node* child) {
  // Serials only rise, so a new name sorts behind the older ones. The name must be free, as an
  // earlier entry under it would stay in `entries`.
  const uint64_t serial = directory->nextSerial++;
  directory->entries[serial] = {name, child->fid};
  directory->serials[name] = serial;
  child->name = name;
  directory->fid.Put(child->attr->mutable_parent());
  CountLink(directory, child, 1);
}

Node* FileTree::Unlink(Node* directory, const std::string& name) {
  // The caller must know that the name exists and leads to a node.
  const auto serial = directory->serials.find(name);
  Node* child = Find(directory->entries.at(serial->second).fid);
  directory->entries.erase(serial->second);
  directory->serials.erase(serial);
  CountLink(directory, child, -1);
  return child;
}

void FileTree::Remove(Node* node) {
  // Unlink lowers the parent's count for a directory, not the directory's own, so that count says
  // nothing here.
  if (node->attr->type() != FTDirectory && node->attr->nlink() > 0) return;
  for (const Fid& chunk : node->chunks) places_.erase(Key(chunk));
  // Comes last, because the node may die with this place and the loop above still reads its
  // chunks.
  places_.erase(Key(node->fid));
}

uint64_t FileTree::CountPages(uint32_t cid) const {
  uint64_t pages = 0;
  for (const auto& [key, place] : places_) {
    // The places of chunks share the file's node and would count its pages again.
    if ((cid == 0 || key >> 32 == cid) && place.chunk < 0) pages += place.node->pages.size();
  }
  return pages;
}

std::vector<const Node*> FileTree::NodesOf(uint32_t cid, uint32_t first) const {
  std::vector<const Node*> nodes;
  for (const auto& [key, place] : places_) {
    if (key >> 32 == cid && place.chunk < 0 && place.node->fid.cinum >= first) {
      nodes.push_back(place.node.get());
    }
  }
  // The map has no order; within one container fids sort by inode number.
  std::ranges::sort(nodes, {}, &Node::fid);
  return nodes;
}

std::string ReadFile(const Node& file, uint64_t offset, uint64_t count) {
  const uint64_t size = file.attr->size();
  if (offset >= size) return {};
  // Holes stay the zeros set here, as the loop copies only pages that exist. In a file of 20000
  // bytes, 1000 from offset 8000 are 192 of page 0 and 808 of page 1.
  std::string bytes(std::min(count, size - offset), '\0');
  const uint64_t end = offset + bytes.size();
  for (auto page = file.pages.lower_bound(offset / kPageSize);
       page != file.pages.end() && page->first * kPageSize < end; ++page) {
    const uint64_t start = page->first * kPageSize;
    const uint64_t from = std::max(start, offset);
    const uint64_t to = std::min(start + kPageSize, end);
    std::copy_n(page->second.bytes.get() + (from - start), to - from, &bytes[from - offset]);
  }
  return bytes;
}

void PutBlock(Node* file, uint64_t offset, uint64_t size, Page block) {
  file->purged.erase(offset >> 16);
  Page& page = file->pages[offset / kPageSize];
  // A whole page keeps the checksum and the packed form it came with; for a part Change computes a
  // new checksum.
  if (size == kPageSize) {
    page = std::move(block);
  } else {
    Change(&page, offset % kPageSize, block.bytes.get(), size);
  }
  file->attr->set_size(std::max(file->attr->size(), offset + size));
  CountBlocks(file);
}

void Truncate(Node* file, uint64_t size) {
  // Clears what is cut off, so that zeros appear there if the file grows again. Growing itself
  // adds no pages.
  if (size < file->attr->size()) Punch(file, size, file->attr->size() - size);
  file->attr->set_size(size);
}

void Punch(Node* file, uint64_t offset, uint64_t size) {
  const uint64_t end = offset + size;
  auto page = file->pages.lower_bound(offset / kPageSize);
  while (page != file->pages.end() && page->first * kPageSize < end) {
    const uint64_t start = page->first * kPageSize;
    const uint64_t from = std::max(start, offset);
    const uint64_t to = std::min(start + kPageSize, end);
    file->purged.erase(start >> 16);
    // A page goes only when the range covers it whole; otherwise its part is zeroed. 12288 bytes
    // from offset 4096 zero the second half of page 0 and drop page 1. The file's size stays as it
    // is.
    if (to - from == kPageSize) {
      page = file->pages.erase(page);
    } else {
      Change(&page->second, from - start, nullptr, to - from);
      ++page;
    }
  }
  CountBlocks(file);
}

}  // namespace kivo::fs::standin
