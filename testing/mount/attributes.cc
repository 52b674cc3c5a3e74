// Requests about attributes, plain and extended.
#include <sys/xattr.h>

#include <string>

#include "testing/mount/requests.h"

namespace kivo::mount {
namespace {

// Ends the request with either the error or the attributes. The cast to void gives both branches
// the same type.
void AnswerWith(const Request& r, int err, const FuseFileAttr& attr) {
  const struct stat attributes = StatOf(r.node.fid, attr.stbuf);
  err != 0 ? r.Answer(err) : void(fuse_reply_attr(r.req, &attributes, kCacheSeconds));
}

Handler TellAttributes(Request r, fuse_file_info*) {
  FuseFileAttr attr = {};
  int err, present;
  // Special nodes are asked for through their directory, others by their own fid.
  if (r.node.IsSpecial()) {
    err = co_await Ask<special_getattr_ll, special_getattr_async_ll>(r.user, &r.node.directory,
                                                                     r.node.fid, &attr);
  } else {
    err = co_await GetAttr(r, &r.node.fid, &attr, &present);
  }
  AnswerWith(r, err, attr);
}

// Translates the kernel's flags into the client's mask, one by one: a change of mode and size
// gives SAModeBit | SATruncateBit. The reply carries the attributes that the call returned.
Handler SetAttributes(Request r, struct stat* wanted, int which, fuse_file_info*) {
  static constexpr std::pair<int, int> kBits[] = {
      {FUSE_SET_ATTR_MODE, SAModeBit},   {FUSE_SET_ATTR_UID, SAUserBit},
      {FUSE_SET_ATTR_GID, SAGroupBit},   {FUSE_SET_ATTR_SIZE, SATruncateBit},
      {FUSE_SET_ATTR_ATIME, SAAtimeBit}, {FUSE_SET_ATTR_MTIME, SAMtimeBit}};
  if (r.node.IsSpecial()) co_return r.Answer(EPERM);
  FuseFileAttr in = {}, out = {};
  in.stbuf = *wanted;
  // Only the permission bits are passed on, without the type of the file.
  in.stbuf.st_mode &= 07777;
  int mask = 0;
  for (const auto& bit : kBits) mask |= which & bit.first ? bit.second : 0;
  // For "now" the access time is filled in from the local clock, while the modification time is
  // left to the server, whose bit takes the place of the ordinary one.
  if (which & FUSE_SET_ATTR_ATIME_NOW) clock_gettime(CLOCK_REALTIME, &in.stbuf.st_atim);
  if (which & FUSE_SET_ATTR_MTIME_NOW) mask = (mask & ~SAMtimeBit) | SAServerMtimeBit;
  const int err = co_await Ask<setattr_ll, setattr_async_ll, kOneForErrno>(
      r.user, &r.node.fid, mask, &in, int16_t{0}, &out, false);
  AnswerWith(r, err, out);
}

Handler TellSpace(Request r) {
  constexpr uint64_t kBlock = 4096;
  uint64_t capacity = 0, used = 0;
  const int err = co_await Ask<statfs_ll, statfs_async_ll>(r.user, &r.node.fid, &capacity, &used);
  struct statvfs space = {};
  space.f_bsize = space.f_frsize = kBlock;
  space.f_blocks = capacity / kBlock;
  // Limited to the capacity, as the unsigned difference would wrap if more were used. With 40960
  // bytes and 8192 used there are 10 blocks, 8 of them free.
  space.f_bfree = space.f_bavail = (capacity - std::min(capacity, used)) / kBlock;
  space.f_namemax = 255;
  err != 0 ? r.Answer(err) : void(fuse_reply_statfs(r.req, &space));
}

// The kernel's own attributes are not kept. It asks for one of them before every write.
bool IsKept(const std::string& name) {
  // An empty name passes, which lets the listing of all names through.
  return !name.starts_with("security.") && !name.starts_with("system.");
}

// The cluster says of a missing attribute what it says of a missing file.
int ForXattr(int err) { return err == ENOENT ? ENODATA : err; }

// Fetches one value, or with list the names; the caller frees what comes back in value.
auto GetXattr(Request& r, const char* name, char** value, int* length, size_t size, bool list) {
  return Ask<getxattr_ll, getxattr_async_ll>(r.user, &r.node.fid, name, value, length, size, list);
}

// Without a name: all names.
Handler TellXattr(Request r, std::string name, size_t size) {
  if (!IsKept(name) || r.node.IsSpecial()) co_return r.Answer(EOPNOTSUPP);
  char* value = nullptr;
  int length = 0;
  const int err = co_await GetXattr(r, name.c_str(), &value, &length, size, name.empty());
  if (err != 0) {
    r.Answer(ForXattr(err));
  } else if (size == 0) {
    // A size of 0 asks only how much room is needed.
    fuse_reply_xattr(r.req, length);
  } else if (size < static_cast<size_t>(length)) {
    // The caller's buffer is too small; nothing is cut short.
    r.Answer(ERANGE);
  } else {
    fuse_reply_buf(r.req, value, length);
  }
  // Reached after each of the answers above; freeing null is harmless when nothing was fetched.
  free(value);
}

Handler SetXattr(Request r, std::string name, const char* bytes, size_t size, int flags) {
  if (!IsKept(name) || r.node.IsSpecial()) co_return r.Answer(EOPNOTSUPP);
  // Copied before the first co_await, because the bytes belong to the request and need not last
  // until the handler goes on.
  const std::string value(bytes, size);
  // The call that sets takes no flags, so they are checked by asking for the attribute first.
  if (flags != 0) {
    char* none = nullptr;
    int length;
    const int err = co_await GetXattr(r, name.c_str(), &none, &length, 0, false);
    if (err == 0 && flags & XATTR_CREATE) co_return r.Answer(EEXIST);
    // A missing attribute is fine for XATTR_CREATE, but with XATTR_REPLACE it gives ENODATA. Other
    // errors end the request in both cases.
    if (err != 0 && (ForXattr(err) != ENODATA || flags & XATTR_REPLACE)) {
      co_return r.Answer(ForXattr(err));
    }
  }
  const int err = co_await Ask<setxattr_ll, setxattr_async_ll>(r.user, &r.node.fid, name.c_str(),
                                                               value.data(), size);
  r.Answer(err);
}

Handler RemoveXattr(Request r, std::string name) {
  if (!IsKept(name) || r.node.IsSpecial()) co_return r.Answer(EOPNOTSUPP);
  const int err =
      co_await Ask<removexattr_ll, removexattr_async_ll>(r.user, &r.node.fid, name.c_str());
  r.Answer(ForXattr(err));
}

}  // namespace

// Enters the handlers in the table for libfuse; the other entries are left as they are.
void ServeAttributes(fuse_lowlevel_ops* table) {
  table->getattr = Serve<TellAttributes>;
  table->setattr = Serve<SetAttributes>;
  table->statfs = Serve<TellSpace>;
  table->getxattr = Serve<TellXattr>;
  // A listing has no name, so it is served as a get with an empty one.
  table->listxattr = [](fuse_req_t req, fuse_ino_t number, size_t size) {
    Serve<TellXattr>(req, number, "", size);
  };
  table->setxattr = Serve<SetXattr>;
  table->removexattr = Serve<RemoveXattr>;
}

}  // namespace kivo::mount
