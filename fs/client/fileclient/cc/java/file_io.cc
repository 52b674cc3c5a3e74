// Open files: opening, reading, writing, closing.
#include <climits>

#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/java/pages.h"
#include "fs/client/fileclient/cc/java/status.h"
#include "fs/client/fileclient/cc/java/values.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/page_cache.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs::java {
namespace {

// The group size for ForEachGroup. Each group becomes one ReadLatest or ReadRPC, so a long page
// array is read in several steps.
constexpr size_t kPagesPerRead = 64;
constexpr size_t kPagesPerWrite = 16;
// Not negative, because every negative result of readRPC already stands for a read that met the
// end of the file.
constexpr jint kReadFailed = INT_MAX;

struct SecondaryFidFields : Handles<SecondaryFidFields, JavaSecondaryFid> {
  using Handles::Handles;
  Field<jint> cid{this, "cid"}, cinum{this, "cinum"}, uniq{this, "uniq"};
  // Java's offset carries what SecondaryFid calls chunkIdx; Get and Set translate between the two.
  Field<jlong> offset{this, "offset"};

  SecondaryFid Get(Env& env, JavaSecondaryFid hint) const {
    return {static_cast<uint64_t>(offset.Get(env, hint)),
            Fid(cid.Get(env, hint), cinum.Get(env, hint), uniq.Get(env, hint))};
  }
  void Set(Env& env, JavaSecondaryFid hint, const SecondaryFid& value) const {
    offset.Set(env, hint, value.chunkIdx);
    cid.Set(env, hint, value.fid.cid);
    cinum.Set(env, hint, value.fid.cinum);
    uniq.Set(env, hint, value.fid.uniq);
  }
};

// Ends a call whose work opens a file. It stays open only if Java gets its handle.
template <class Open>
InodeAttributes HandOut(ClientCall& call, Open open) {
  // Owns the opened file until HoldFile takes it, so each early return lets it go.
  InodeRef inode;
  if (call.Run([&] { return open(&inode); }) != 0) return nullptr;
  // The number is drawn before the file is registered, because the Java object has to contain it.
  // If that object can't be made, nothing is registered and no handle exists that Java could not
  // close.
  const jlong handle = UniqueNumber();
  const InodeAttributes attributes = createInodeAttr(call.env, *inode, handle);
  if (attributes) HoldFile(call.lease(), std::move(inode), handle);
  return attributes;
}

// What a flush or close tells after the inode's own error.
int OrRefusal(const HeldFile& file, int err) {
  // The inode's error goes first, and refusals are looked at only when there is none. Tables are
  // held without refusals, so the pointer may be null.
  return err != 0 || !file.refusals ? err : file.refusals->Tell(Op(*file.client));
}

bool IsRegular(const Inode* inode) {
  return inode && inode->fattr(&KivClntFileAttr::fileType) == FTRegular;
}

// One read of Java's: of an open file, or of a name in a directory, which its first request opens.
struct PageRead {
  // With `inode` set, every group is read from it. Otherwise the first group goes by directory and
  // name, and the file which that opens serves the groups after it. Returns 0 or a negative error;
  // the byte count is in `total`.
  int Run(KivClient& client, const PageRanges& pages) {
    // Stays 0 if there are no pages, which makes an empty read a success.
    int got = 0;
    pages.ForEachGroup(
        kPagesPerRead, [&](uint64_t offset, std::span<const iovec> into, size_t length) {
          if (inode) {
            // ReadLatest wants a place for it; the value is not used here.
            uint64_t version;
            Op op(inode->client());
            got = op.Wait(ReadLatest(op, *inode, offset, into, &version, {.hint = &hint}));
          } else {
            got = client.ReadRPC(directory, name, offset, into, &eof, &opened, {.hint = &hint});
          }
          if (got < 0) return false;
          // A plain pointer into `opened`, good only as long as `opened` keeps the file.
          if (!inode) inode = opened.get();
          total += got;
          // Fewer bytes than the group has room for means the end of the file: 700 for a group of
          // 1000 sets eof and stops. A file that ends exactly with the group is not noticed until
          // a later read gets less. This also overrides what ReadRPC wrote to eof.
          eof = static_cast<size_t>(got) < length;
          return !eof;
        });
    return std::min(got, 0);
  }

  // The caller sets this, or else directory and name. It does not own the file: the caller's
  // HeldFile or `opened` does.
  Inode* inode = nullptr;
  Fid directory;
  std::string name;
  SecondaryFid hint;

  InodeRef opened;
  int total = 0;
  bool eof = false;
};

}  // namespace

// The read_write argument is not looked at. Whether the user may write is asked by writeRPC.
KIVO_NATIVE(InodeAttributes, Java_com_kivo_fs_jni_KivoClient_open, jobject, jlong clntPtr,
            jstring jpath, jint /*read_write*/, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "Open", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "Open failed, could not get path name ",
                               "Open failed, invalid path, path name length of 0");
  return HandOut(call.As(userInfo), [&](InodeRef* inode) {
    return call.client().Open(path, inode, /*failIfNotRegular=*/true, call.scope().trailpath);
  });
}

KIVO_NATIVE(InodeAttributes, Java_com_kivo_fs_jni_KivoClient_openFid, jobject, jlong clntPtr,
            jstring pfidname, jstring filename, Array<jbyteArray> ips, jintArray ports,
            ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "openFid", clntPtr, errorValue, ClientCall::kCodeOnly);
  const Fid parent = call.FidOf(call.Path(pfidname, "openFid failed, could not extract parent fid",
                                          "openFid failed, invalid fid, FID name length of 0"));
  const Chars name = call.Path(filename, "openFid failed, could not extract filename",
                               "openFid failed, invalid file, file name length of 0");
  const KnownServers servers = call.Servers(ips, ports);
  return HandOut(call.As(userInfo), [&](InodeRef* inode) {
    return call.client().OpenFid(parent, name, servers.ips, servers.ports, inode);
  });
}

// The fid is that of the file itself, not of its directory as in openFid, and the sizes are passed
// on as Java gives them.
KIVO_NATIVE(InodeAttributes, Java_com_kivo_fs_jni_KivoClient_openFidWithParams, jobject,
            jlong clntPtr, jstring fidname, Array<jbyteArray> ips, jintArray ports, jlong chunkSize,
            jlong fileSize, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "openFidWithParams", clntPtr, errorValue, ClientCall::kCodeOnly);
  const Fid fid =
      call.FidOf(call.Path(fidname, "openFidWithParams failed, could not extract fid",
                           "openFidWithParams failed, invalid fid, FID name length of 0"));
  const KnownServers servers = call.Servers(ips, ports);
  return HandOut(call.As(userInfo), [&](InodeRef* inode) {
    return call.client().OpenFidWithParams(fid, servers.ips, servers.ports, chunkSize, fileSize,
                                           inode);
  });
}

// Returns how many bytes were read, their complement when the file ended before the pages did, or
// kReadFailed. A file that it opens by name stays open if one of the two objects takes its handle.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_readRPC, jclass, jlong clntPtr, jlong filePtr,
            Array<Page> pageArray, jlong /*intendReadTillOffset*/, JavaSecondaryFid sFid,
            jstring pFidStr, Array<jbyteArray> ips, jintArray ports, jstring file,
            ErrorValue errorValue, InodeAttributes iattr, UserInfo userInfo) {
  const HeldFile held = FindFile(filePtr);
  ClientCall call(jniEnv, "readRPC", held, clntPtr);
  Env& env = call.env;
  PageRanges pages;
  call.Require(pageArray && pages.Read(env, pageArray), "readRPC failed, invalid page");
  PageRead read;
  read.inode = held.inode.get();
  if (pFidStr) read.directory = call.FidOf(Chars(env, pFidStr));
  read.name = Chars(env, file);
  // A handle other than 0 must lead to a regular file; if it is no longer held, the read fails and
  // does not fall back to the name. With 0, both directory and name are needed.
  call.Require(filePtr ? IsRegular(read.inode) : pFidStr && !read.name.empty(),
               "readRPC failed, Invalid inode");
  const KnownServers servers = call.Servers(ips, ports);
  const auto* hintFields = SecondaryFidFields::GetInfo(env, sFid);
  const auto* errorFields = ErrorFields::GetInfo(env, errorValue);
  if (hintFields) read.hint = hintFields->Get(env, sFid);

  const int err = call.As(userInfo).Run([&] {
    // The addresses have to be in the cache before the read, since ReadRPC is not given them. cid
    // stays 0 when Java named no directory.
    if (read.directory.cid != 0) {
      call.client().AddIpsToCache(read.directory.cid, servers.ips, servers.ports,
                                  "readRPC for OpenFid2");
    }
    const int failure = read.Run(call.client(), pages);
    // Only a file opened by this call still needs the check; one that came by handle passed it
    // above.
    if (failure != 0 || !read.opened || IsRegular(read.opened.get())) return failure;
    read.opened.Reset();  // the server took a link or a table for a file
    return EINVAL;
  });
  if (err != 0) return kReadFailed;

  // Java gets the hint back as the read left it and can hand it in with the next one.
  if (hintFields) hintFields->Set(env, sFid, read.hint);
  // A file just opened gets a new number, any other keeps the handle it came with.
  const jlong handle = read.opened ? UniqueNumber() : filePtr;
  // The inode is null here if there were no pages, as no request has then opened the file.
  if (read.inode && iattr) GetInodeAttrFieldIDs(env, iattr, *read.inode, handle);
  if (read.inode && errorFields) errorFields->fileptr.Set(env, errorValue, handle);
  // If Java's objects could not be filled, the handle may not have reached it. The read then
  // counts as failed although bytes arrived, and `opened` closes on return.
  if (env.failed()) return kReadFailed;
  // Must come after the last use of read.inode, because the move takes away the reference that
  // keeps it alive.
  if (read.opened && (iattr || errorValue)) HoldFile(call.lease(), std::move(read.opened), handle);
  // 700 bytes up to the end give -701, and none at all give -1, which is why the complement is
  // used: a plain minus could not tell 0 bytes at the end from 0.
  return read.eof ? ~read.total : read.total;
}

// Returns a negative code when the bytes are not taken, else the file's kept error or what the user
// was refused.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_writeRPC, jclass, jlong clntPtr, jlong filePtr,
            Array<Page> pageArray, jlong flushToPos, jboolean flushToServer, UserInfo userInfo) {
  const HeldFile file = FindFile(filePtr);
  ClientCall call(jniEnv, "writeRPC", file, clntPtr);
  Inode* const inode = file.inode.get();
  PageRanges pages;
  call.Require(IsRegular(inode), "JNI writeRPC, Invalid inode");
  // The two counts must agree, so a page that was not taken over fails the whole write and its
  // bytes are not dropped in silence.
  call.Require(pageArray && pages.Read(call.env, pageArray) &&
                   std::cmp_equal(pages.size(), jni::LengthOf(call.env, pageArray)),
               "writeRPC failed, invalid page");
  const WriteOptions options{.refusals = &file.refusals};
  // Filled in by the work below and needed again after it, to look up this user's refusals.
  uint32_t writer = 0;
  const int err = call.As(userInfo).Run([&] {
    KivClient& cluster = inode->client();
    // An open asks for no rights, and bytes that were taken are refused too late.
    if (int err = cluster.GetCallerUid(nullptr, &writer)) return err;
    // The inode remembers who may write, so the question goes to hasAccess on the first write of a
    // user and not on each one.
    if (!inode->MayWrite(writer)) {
      if (int err = cluster.hasAccess(inode->primaryFid_, AccessModify)) return err;
      inode->LetWrite(writer);
    }
    // A negative value stops the groups and becomes the result. Groups before it have been taken
    // already and are not undone.
    int taken = 0;
    pages.ForEachGroup(kPagesPerWrite, [&](uint64_t offset, std::span<const iovec> bytes, size_t) {
      return (taken = cluster.WriteBuffered(*inode, offset, bytes, options)) >= 0;
    });
    if (taken >= 0 && flushToServer) (void)inode->FlushBuffers(flushToPos);  // the error is kept
    return std::min(taken, 0);
  });
  if (err != 0) return -PositiveCode(err);
  // The file's own error hides a refusal. The refusals asked for are those of this writer.
  return inode->wbufErr() != 0 ? inode->wbufErr() : file.refusals->Of(writer);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_flushJniBuffers, jclass, jlong clntPtr,
            jlong filePtr, jlong flushToPos) {
  const HeldFile file = FindFile(filePtr);
  ClientCall call(jniEnv, "flushJniBuffers", file, clntPtr);
  call.Require(file.inode.get(), "flushJniBuffers failed, Invalid inode");
  return call.Run([&] { return OrRefusal(file, file.inode->FlushBuffers(flushToPos)); });
}

// Only one advice is passed on, type 0: that the range is not needed.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_adviseFile, jclass, jlong clntPtr, jlong filePtr,
            jint type, jlong offset, jlong count, UserInfo userInfo) {
  // Any other type succeeds at once, before the handle is even looked up.
  if (type != 0) return 0;
  const HeldFile file = FindFile(filePtr);
  ClientCall call(jniEnv, "advise DONTNEED", file, clntPtr);
  const Inode* const inode = file.inode.get();
  call.Require(inode && offset >= 0 && count >= 0, "adviseFile failed, invalid inode or range");
  return call.As(userInfo).Run(
      [&] { return inode->client().AdviseFile(*inode, ADVISE_FILE_DONTNEED, offset, count); });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_closeFile, jclass, jlong clntPtr, jlong filePtr,
            jboolean doflush) {
  ClientCall call(jniEnv, "closeFile", clntPtr);
  return call.Run([&] {
    // Takes the handle out first, so of two closes with the same handle only one gets the file.
    HeldFile file = ReleaseFile(filePtr);
    call.Require(file.inode.get(), "closeFile failed, Invalid inode");
    // Require notes the failure but does not leave the function, so this return keeps the null
    // inode from being used.
    if (!file.inode) return 0;
    // Only the inode is moved out. The client and the refusals stay in `file`, where OrRefusal
    // needs them.
    const int err = file.client->Close(std::move(file.inode), doflush);
    return doflush ? OrRefusal(file, err) : err;
  });
}

}  // namespace kivo::fs::java
