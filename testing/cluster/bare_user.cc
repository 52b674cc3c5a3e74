/*
 * Turns simple file operations into requests to one file server of the cluster and hands back what
 * the replies say. A call that itself fails ends the process in Send. An error in the reply's
 * status comes back as that status from Unlink, Rmdir, Rename and Write, and as a default Fid from
 * Create and Mkdir. Data that a call brings lands in received_, which all calls of an object
 * share, so they must not overlap.
 */
#include "testing/cluster/bare_user.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "fs/common/compress/checksum.h"
#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs::standin {
namespace {

// Serves the requests that have one parent and one name; Rename has two of each and fills in its
// own.
template <class Request>
Request Named(const Fid& parent, const std::string& name) {
  Request request;
  parent.Put(request.mutable_parent());
  request.set_name(name);
  return request;
}

// The process's user owns what is made.
void SetAttr(int mode, SetattrMsg* attr) {
  attr->set_mode(mode);
  attr->set_uid(getuid());
  attr->set_gid(getgid());
}

}  // namespace

BareUser::BareUser(StandInCluster* cluster, int server) : client_(cluster->server(server).port()) {}

Fid BareUser::root() { return FileTree::Root(2049); }

void BareUser::Send(int procedure, const google::protobuf::MessageLite& request,
                    google::protobuf::MessageLite* reply, const Payload& data) {
  if (const int err =
          client_.Call(FileServerProgramId, procedure, request, reply, data, &received_)) {
    fprintf(stderr, "call %d failed: %s\n", procedure, STRERROR(err));
    abort();
  }
}

Fid BareUser::Create(const Fid& parent, const std::string& name) {
  auto request = Named<CreateRequest>(parent, name);
  SetAttr(0644, request.mutable_sattr());
  const auto reply = Ask<CreateResponse>(CreateProc, request);
  return reply.status() == 0 ? Fid(reply.child()) : Fid();
}

Fid BareUser::Mkdir(const Fid& parent, const std::string& name) {
  auto request = Named<MkdirRequest>(parent, name);
  SetAttr(0755, request.mutable_sattr());
  const auto reply = Ask<MkdirResponse>(MkdirProc, request);
  return reply.status() == 0 ? Fid(reply.child()) : Fid();
}

int BareUser::Unlink(const Fid& parent, const std::string& name) {
  return Ask<UnlinkResponse>(UnlinkProc, Named<UnlinkRequest>(parent, name)).status();
}

int BareUser::Rmdir(const Fid& parent, const std::string& name) {
  return Ask<RmdirResponse>(RmdirProc, Named<RmdirRequest>(parent, name)).status();
}

int BareUser::Rename(const Fid& from, const std::string& oldName, const Fid& to,
                     const std::string& newName) {
  RenameRequest request;
  from.Put(request.mutable_srcparent());
  to.Put(request.mutable_dstparent());
  request.set_srcname(oldName);
  request.set_dstname(newName);
  return Ask<RenameResponse>(RenameProc, request).status();
}

// Sends the bytes along with a list of blocks, each with its length and checksum. 300 bytes that
// start 100 before the end of a page make a block of 100 and one of 200. An empty string makes no
// block.
int BareUser::Write(const Fid& fid, uint64_t offset, const std::string& bytes) {
  WriteFileRequest request;
  fid.Put(request.mutable_fid());
  request.set_offset(offset);
  request.set_count(bytes.size());
  request.set_isremote(true);
  for (size_t at = 0; at < bytes.size();) {  // a block ends where its page does
    const uint64_t from = (offset + at) % kPageSize;
    const uint64_t size = std::min(kPageSize - from, bytes.size() - at);
    WriteRequestBlockInfo* block = request.add_blockinfo();
    block->set_length(size);
    // The checksum depends on where in its page the block starts, so the same bytes elsewhere may
    // need another one.
    block->set_crc(XorCrc32::Compute(&bytes[at], size, from));
    at += size;
  }
  return Ask<WriteFileResponse>(FileWriteProc, request, Payload(bytes)).status();
}

std::string BareUser::Read(const Fid& fid, uint64_t offset, uint32_t count) {
  ReadFileRequest request;
  fid.Put(request.mutable_fid());
  request.set_offset(offset);
  request.set_count(count);
  request.set_isremote(true);
  const auto reply = Ask<ReadFileResponse>(FileReadProc, request);
  // Copied before anything else is asked, because the next call receives into the same member.
  const std::string bytes = received_.text();
  uint64_t from = offset % kPageSize;
  size_t at = 0;
  for (const ReadResponseBlockInfo& block : reply.blockinfo()) {
    // The length is checked first, so that the checksum never reads past the end. The subtraction
    // can't wrap, as at grows only by lengths that have passed this check.
    if (block.length() > bytes.size() - at ||
        block.crc() != XorCrc32::Compute(&bytes[at], block.length(), from)) {
      fprintf(stderr, "a block at %zu bytes is damaged\n", at);
      abort();
    }
    at += block.length();
    // Only the first block can start within a page; the later ones begin where a page does, as in
    // Write.
    from = 0;
  }
  return bytes;
}

}  // namespace kivo::fs::standin
