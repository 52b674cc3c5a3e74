#include "fs/client/fileclient/cc/java/status.h"

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/java/values.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/compress/compress.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::java {
namespace {

struct InodeAttrFields : Handles<InodeAttrFields, InodeAttributes> {
  using Handles::Handles;
  Ctor<jint, jint, jint, jlong, jlong, jboolean, jlong> ctor{
      this, "Could not find InodeAttribute constructor"};
  Field<jint> cid{this, "cid"}, cinum{this, "cinum"}, uniq{this, "uniq"};
  Field<jlong> filesize{this, "filesize"}, chunksize{this, "chunksize"}, filePtr{this, "filePtr"};
  Field<jboolean> compress{this, "compress"};
};

struct StatusClass : Handles<StatusClass, JNIFileStatus> {
  using Handles::Handles;
  Ctor<jlong, jboolean, jboolean, jboolean, jint, jlong, jlong, jlong, jshort, jstring, jstring,
       jstring, jstring, jstring, jboolean, jstring, jboolean, jint, jint, jint, jstring, jint,
       jint, jint, jint, jboolean, jboolean, jint, jstring, jstring, jint, jint, jint, jint, jint,
       jlong, jlong, jlong, jboolean>
      ctor{this};
};

struct LiteStatusClass : Handles<LiteStatusClass, JNIFileStatus> {
  using Handles::Handles;
  Ctor<jint, jint, jint, jstring, jstring, jboolean, jboolean, jlong, jlong, jlong, jstring> ctor{
      this};
};

// Hosts are compiled against these.
#define S "Ljava/lang/String;"
static_assert(decltype(StatusClass::ctor)::kSignature == "(JZZZIJJJS" S S S S S "Z" S "ZIII" S
                                                         "IIIIZZI" S S "IIIIIJJJZ)V");
static_assert(decltype(LiteStatusClass::ctor)::kSignature == "(III" S S "ZZJJJ" S ")V");
#undef S

// In the mask of setattr this bit has another meaning than in that of the client.
constexpr int kPathIsFid = ServerMtimeBit;

// -1 without a name.
int32_t IdOf(ClientCall& call, jstring jname, int (*find)(const char*, uint32_t*)) {
  const Chars name(call.env, jname);
  uint32_t id = -1;
  if (name.isNull() || !call.ok()) return -1;
  int err = find(name.c_str(), &id);
  // Whom neither this host nor an open cluster knows, the default cluster may.
  ClientLease client;
  if (err != 0 && connectCluster("default", 0, &client) == 0) err = find(name.c_str(), &id);
  call.Fail(err);
  return static_cast<int32_t>(id);
}

}  // namespace

InodeAttributes createInodeAttr(Env& env, const Inode& inode, jlong handle) {
  const Fid& fid = inode.primaryFid_;
  return InodeAttrFields::New(env, fid.cid, fid.cinum, fid.uniq, inode.fileSize(),
                              inode.fattr(&KivClntFileAttr::chunkSize),
                              inode.fattr(&KivClntFileAttr::canCompress), handle);
}

uint64_t GetInodeAttrFieldIDs(Env& env, InodeAttributes iattr, const Inode& inode, jlong handle) {
  const uint64_t size = inode.fileSize();
  if (const InodeAttrFields* fields = InodeAttrFields::GetInfo(env)) {
    fields->cid.Set(env, iattr, inode.primaryFid_.cid);
    fields->cinum.Set(env, iattr, inode.primaryFid_.cinum);
    fields->uniq.Set(env, iattr, inode.primaryFid_.uniq);
    fields->filesize.Set(env, iattr, size);
    fields->chunksize.Set(env, iattr, inode.fattr(&KivClntFileAttr::chunkSize));
    fields->compress.Set(env, iattr, inode.fattr(&KivClntFileAttr::canCompress));
    fields->filePtr.Set(env, iattr, handle);
  }
  return size;
}

StatusMaker::StatusMaker(Env& env, const KivClient& client, const std::string& authority,
                         bool needSlashKivo)
    : env_(env), prefix_(needSlashKivo ? client.clusterPathSlash_ : "") {
  const std::string counts = authority.empty() ? client.getAuthority() : authority;
  if (!counts.empty()) authority_ = ToJava(env, counts);
}

template <class Key, class Name>
jstring StatusMaker::Shared(Strings<Key>* strings, Key key, Name name) {
  jni::Global<jstring>& string = (*strings)[key];
  if (!string) string = jni::Global<jstring>(env_, jni::Local(env_, ToJava(env_, name(key))));
  return string;
}

jstring StatusMaker::Literal(const char* text) { return Shared(&literals_, text, std::identity()); }

JNIFileStatus StatusMaker::createJNIFileStatus(const std::string& path, const KivClntFileAttr& attr,
                                               const std::string* sympath) {
  const bool isTable = attr.fileType == FTKvstore &&
                       (attr.filesubType == FSTKvTable || attr.filesubType == FSTKvIndexTable);
  const KivClntVolAttr* volume = attr.volAttr.get();
  const Fid link = volume ? volume->fid : Fid();
  return StatusClass::New(
      env_, attr.fileSize, attr.fileType == FTDirectory, isTable, attr.fileType == FTRegular,
      static_cast<jshort>(attr.replication), attr.chunkSize, attr.mtime, attr.atime, attr.mode,
      Shared<uint32_t>(&owners_, attr.uid, apiCommonGetUserName),
      Shared<uint32_t>(&groups_, attr.gid, apiCommonGetGroupName), authority_,
      sympath ? ToJava(env_, *sympath) : nullptr,
      prefix_.empty() ? ToJava(env_, path) : ToJava(env_, (prefix_ + path).substr(0, kMaxPath)),
      attr.canCompress, Literal(CompressionName(attr.compressorType)), attr.hasAce, attr.fid.cid,
      attr.fid.cinum, attr.fid.uniq, volume ? ToJava(env_, volume->volName) : nullptr, link.cid,
      link.cinum, link.uniq, volume ? static_cast<jint>(volume->volLinkAttrType) : 0,
      attr.wireSecurityEnabled, attr.audit, attr.nlink, Literal(GetTypeName(attr.fileType)),
      Literal(GetSubTypeName(attr.fileType, attr.filesubType)), attr.parentFid.cid,
      attr.parentFid.cinum, attr.parentFid.uniq, attr.major, attr.minor, attr.nblocks, attr.ctime,
      0, attr.diskFlushEnabled);
}

JNIFileStatus StatusMaker::createJNIFileStatusLite(const std::string& path,
                                                   const KivClntFileAttr& attr) {
  return LiteStatusClass::New(env_, attr.fid.cid, attr.fid.cinum, attr.fid.uniq, ToJava(env_, path),
                              Literal(GetTypeName(attr.fileType)), attr.fileType == FTDirectory,
                              attr.fileType == FTRegular, attr.mtime, attr.ctime, attr.offset,
                              authority_);
}

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_getAttrs, jclass, jlong /*clntPtr*/,
            jlong filePtr, InodeAttributes inoAttr) {
  Env env(jniEnv);
  const HeldFile file = FindFile(filePtr);
  const Inode* inode = file.inode.get();
  if (inode && inoAttr) return GetInodeAttrFieldIDs(env, inoAttr, *inode, filePtr);
  if (inode) {
    JNI_TRACE(Err, "getAttrs: null attr for file %s", inode->name().c_str());
  } else {
    JNI_TRACE(Err, "getAttrs: null inode");
  }
  return -1;
}

KIVO_NATIVE(JNIFileStatus, Java_com_kivo_fs_jni_KivoClient_getattr, jobject, jlong clntPtr,
            jstring jpath, jboolean needSlashKivo, jstring authority, ErrorValue errorValue,
            UserInfo userInfo) {
  ClientCall call(jniEnv, "getattr", clntPtr, errorValue);
  const Chars path =
      call.Path(jpath, "getattr failed, could not get name",
                "getattr failed, invalid path, path name length of 0", {.reported = 0});
  Located file;
  const auto find = [&] {
    const int err = lookupattr(call.scope(), path, &file);
    if (err != 0) {
      JNI_TRACE_AT(err == ENOENT ? TraceLevel::Debug : LevelOf(err),
                   "getattr failed for file %s, rpc error %s(%d)", path.c_str(), STRERROR(err),
                   err);
    }
    return err;
  };
  return call.As(userInfo).Make(find, [&] {
    std::string target;
    const bool isLink =
        file.attr.fileType == FTSymlink && call.client().Readlink(file.fid, &target) == 0;
    file.attr.fid = file.fid;
    return StatusMaker(call.env, call.client(), Chars(call.env, authority), needSlashKivo)
        .createJNIFileStatus(path, file.attr, isLink ? &target : nullptr);
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_setattr, jobject, jlong clntPtr, jstring jpath,
            jint mask, jstring user, jstring group, jlong mtime, jlong atime, jint mode,
            jshort replication, jboolean canCompress, jstring compressionName, jlong chunkSize,
            jboolean wireSecurityEnabled, jboolean audit, jboolean diskFlushEnabled,
            ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "setattr", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "setattr failed, could not get name",
                               "setattr failed, invalid path, path name length of 0", {-1, 0});
  call.As(userInfo);
  const Fid fid = mask & kPathIsFid ? call.FidOf(path) : Fid();
  KivClntFileAttr change;
  change.mask = mask & ~kPathIsFid;
  change.uid = IdOf(call, user, GetUid);
  change.gid = IdOf(call, group, GetGid);
  if (compressionName && call.ok()) {
    call.Fail(GetCompressionId(Chars(call.env, compressionName), &change.compressorType));
  }
  change.mtime = mtime;
  change.atime = atime;
  change.mode = mode;
  change.replication = replication;
  change.canCompress = canCompress;
  change.chunkSize = chunkSize;
  change.wireSecurityEnabled = wireSecurityEnabled;
  change.audit = audit;
  change.diskFlushEnabled = diskFlushEnabled;
  return call.Run([&] {
    return mask & kPathIsFid ? call.client().SetAttr(fid, change)
                             : setattr(call.scope(), path, change, /*followsLink=*/mode != -1);
  });
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_truncate, jobject, jlong clntPtr, jstring jpath,
            jlong newsize, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "Truncate", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "Truncate failed, could not get path name");
  return call.As(userInfo).Run([&] { return truncate(call.scope(), path, newsize); });
}

}  // namespace kivo::fs::java
