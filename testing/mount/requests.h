// The kernel's requests, and what their handlers share.
#pragma once

#define FUSE_USE_VERSION 35
#include <fuse_lowlevel.h>

#include "testing/mount/library.h"
#include "testing/mount/nodes.h"

namespace kivo::mount {

inline Nodes g_nodes;
// For measuring what the kernel's part costs: reads give zeros, writes are dropped.
inline bool g_withoutLibrary = false;

// Enter their handlers into the table.
void ServeNames(fuse_lowlevel_ops* table);
void ServeAttributes(fuse_lowlevel_ops* table);
void ServeFiles(fuse_lowlevel_ops* table);

inline constexpr double kCacheSeconds = 1;  // for which the kernel may trust names and attributes

struct Request {
  // Also for 0. The kernel knows none of the cluster's own codes.
  void Answer(int err) const { fuse_reply_err(req, err < 0 || err >= 512 ? EIO : err); }
  // With the entry, unless there was an error.
  void Answer(int err, const Node& child, const FuseFileAttr& attr) const;

  fuse_req_t req;
  User user;
  Node node;  // that it is about
};

// Makes a handler fit for the table. What a handler is given by pointer is libfuse's only until it
// first awaits something, so it takes names as strings.
template <auto Function, class... Args>
void Serve(fuse_req_t req, fuse_ino_t number, Args... args) {
  const fuse_ctx* caller = fuse_req_ctx(req);
  Request request = {req, {}, g_nodes.Find(number)};
  if (int err = Become(caller->uid, caller->gid, &request.user)) return request.Answer(err);
  Function(request, args...);
}

// The library gives all files the same inode number.
inline struct stat StatOf(const FuseFid& fid, struct stat attributes) {
  attributes.st_ino = uint64_t{fid.cid} << 32 | fid.cinum;
  return attributes;
}

// Counts a look-up, which is to be taken back unless the kernel hears of it.
inline fuse_entry_param EntryOf(const Node& node, const struct stat& attributes) {
  return {.ino = g_nodes.Remember(node),
          .generation = node.fid.uniq,
          .attr = StatOf(node.fid, attributes),
          .attr_timeout = kCacheSeconds,
          .entry_timeout = kCacheSeconds};
}

inline void Request::Answer(int err, const Node& child, const FuseFileAttr& attr) const {
  if (err != 0) return Answer(err);
  const fuse_entry_param entry = EntryOf(child, attr.stbuf);
  if (fuse_reply_entry(req, &entry) != 0) g_nodes.Forget(entry.ino, 1);
}

inline auto Lookup(Request& r, FuseFid* directory, const char* name, FuseFid* fid,
                   FuseFileAttr* attr) {
  return Ask<lookup_ll, lookup_async_ll>(r.user, directory, name, fid, attr);
}

inline auto GetAttr(Request& r, FuseFid* fid, FuseFileAttr* attr, int* present) {
  return Ask<getattr_ll, getattr_async_ll>(r.user, fid, attr, present, DEFAULT);
}

// Without asking for attributes, since only then a name that is taken gives EEXIST. The kernel has
// applied the umask.
inline auto Create(Request& r, const char* name, mode_t mode, dev_t* device, FuseFid* fid) {
  return Ask<create_ll, create_async_ll>(r.user, &r.node.fid, name, 0, mode_t{0}, mode, nullptr,
                                         device, fid, nullptr);
}

}  // namespace kivo::mount
