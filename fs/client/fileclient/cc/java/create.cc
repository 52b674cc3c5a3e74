// New files, directories and links.
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::java {
namespace {

// Callers without a compress flag of their own, such as create and createFid, get true. The
// initializers must follow the order in which the members are declared, so mode stands before mask
// here although the parameters have them the other way round.
MkdirOptions OptionsOf(jint mask, jint mode, jlong chunkSize, bool compress = true) {
  return {.mode = mode,
          .mask = mask,
          .compress = compress,
          .chunkSize = static_cast<uint64_t>(chunkSize)};
}

// Goes down from *at through the directories of "a/b", and makes those that are missing. For
// something else in the place of the last one, `ifTaken`.
int MakeDirectories(KivClient& client, std::string_view names, const MkdirOptions& options,
                    int ifTaken, Fid* at) {
  // Each round cuts the first name off `names` and steps *at down into it. For "a/b" the first
  // round takes "a" and leaves "b", the second takes "b" and leaves nothing. On an error, *at
  // stays at the last directory reached, and those already made remain.
  while (!names.empty()) {
    // Without a slash find gives npos, which min turns into the length, so the whole rest is the
    // name.
    const size_t slash = std::min(names.find('/'), names.size());
    const std::string name(names.substr(0, slash));
    // The + 1 drops the slash as well. The last name has none, and remove_prefix may not go past
    // the end, hence the min.
    names.remove_prefix(std::min(slash + 1, names.size()));
    Fid made;
    KivClntFileAttr attr;
    const int err = client.Mkdir(*at, name, options, &made, &attr);
    // A directory that is there already is no error: the walk goes on through it. `names` has lost
    // the current name by now, so empty means that this was the last one. With a file at "a" in
    // "a/b" the answer is ENOTDIR, with a file at "b" it is `ifTaken`.
    if (err == EEXIST && attr.fileType != FTDirectory) return names.empty() ? ifTaken : ENOTDIR;
    if (err != 0 && err != EEXIST) return err;
    *at = made;
  }
  // Empty `names` also ends here, with *at as the caller set it.
  return 0;
}

// With EEXIST, *file is the regular file that has the name, if one has. EISDIR for a directory.
int Create(KivClient& client, const Fid& parent, const std::string& name,
           const MkdirOptions& options, InodeRef* file) {
  // Of the options a file takes mask, mode and chunkSize; compress is not passed on.
  KivClntFileAttr wanted;
  wanted.mask = options.mask;
  wanted.mode = options.mode;
  wanted.chunkSize = options.chunkSize;
  const int err = client.Create(parent, name, wanted, file);
  // Callers take a set *file to mean a regular file that they may open, so anything else that has
  // the name is let go. The error code stays as it was.
  if (*file && (*file)->fattr(&KivClntFileAttr::fileType) != FTRegular) file->Reset();
  return err;
}

// The file was there, and is closed when that fails. All who use it in this process share its size
// and its first failed write, so nobody gets it who may not write to it.
int OpenToWrite(KivClient& client, bool empties, InodeRef* file) {
  // *file must be set on entry. The fid is copied because the steps below work by fid.
  const Fid fid = (*file)->primaryFid_;
  KivClntFileAttr change;
  change.mask = TruncateBit;
  // Each step runs only while err is 0. The right to modify is asked for before the truncation, so
  // a user without it gets the error while the contents are still untouched.
  int err = client.hasAccess(fid, AccessModify);
  if (err == 0 && empties) err = client.SetAttr(fid, change);
  // Its size, where an append begins, may be from before this process's last writes.
  if (err == 0 && !(*file)->fattr(&KivClntFileAttr::valid)) {
    // Nothing reads the attributes from here; only the error of the request counts.
    KivClntFileAttr now;
    err = client.GetAttr(fid, &now, GetAttrOptions{.skipCacheRead = true});
  }
  if (err != 0) file->Reset();
  return err;
}

// What to do when the name is taken by a regular file. Java's append sets only `opens`, overwrite
// sets both, and with neither the file is left alone and EEXIST is an ordinary failure.
struct IfThere {
  bool opens;
  bool empties;
};

// EEXIST also tells of a file that was there and is opened.
int CreateByPath(const PathScope& scope, const std::string& path, const MkdirOptions& options,
                 bool createParent, IfThere ifThere, bool* isThere, InodeRef* file) {
  KivClient& client = *scope.client;
  Located parent;
  const int err = TwiceIfStale(parent, [&] {
    std::string name;
    // A run before this one may have left a file here, and the tests below must speak of this run
    // only.
    file->Reset();
    // MakeParent fills in both the directory and the last name of the path, which Create needs. A
    // refusal for lack of rights is logged at Debug only.
    if (int err = MakeParent(scope, path, options, createParent, &parent, &name)) {
      JNI_TRACE_AT(err == EACCES ? TraceLevel::Debug : LevelOf(err),
                   "create failed, parent mkdir error = %d", err);
      return err;
    }
    const int err = Create(client, parent.fid, name, options, file);
    // Only a file about to be emptied gets the second look. A new file, a failure, or a file that
    // is merely opened or left alone returns at once and saves the lookup.
    if (err != EEXIST || !*file || !ifThere.empties) return err;
    // The directory may have been moved since it was remembered: its file is not the one meant.
    Located now;
    // If `parent` has one fid and the path now leads to a directory with another, ESTALE is
    // returned before anything is truncated. If both agree, EEXIST goes on to the opening below.
    if (int moved = LocateParent(scope, path, &now, &name)) return moved;
    return now.fid == parent.fid ? EEXIST : ESTALE;
  });
  // The file is opened outside the lambda, once its directory is settled. Success still returns
  // EEXIST, now with *file set; a refusal returns its own code, and OpenToWrite has then emptied
  // *file.
  if (err == EEXIST && *file && ifThere.opens) {
    *isThere = true;
    const int refused = OpenToWrite(client, ifThere.empties, file);
    return refused != 0 ? refused : EEXIST;
  }
  // Whatever failed without opening the file must leave *file empty, because create makes its
  // handle from *file and not from the error.
  if (err != 0) file->Reset();
  // From here on the name is taken. A directory is told apart in the log only: Java gets EEXIST
  // for both.
  if (err != EEXIST && err != EISDIR) return err;
  JNI_TRACE(Err, "Create failed for file %s, it already exists %s", path.c_str(),
            err == EISDIR ? "as a directory" : "");
  return EEXIST;
}

// Gives 0 when there is no file or a JNI call has failed. The reference then ends with this call,
// so no file stays registered under a handle that Java never received.
jlong HandleFor(ClientCall& call, InodeRef file) {
  return file && !call.env.failed() ? HoldFile(call.lease(), std::move(file)) : 0;
}

// The name may contain directories below the parent fid; they are made on the way. Unlike
// CreateByPath, an existing file that is emptied and opened counts as plain success here.
jlong CreateByFid(JNIEnv* jniEnv, jlong clntPtr, jstring pfidname, jstring filename,
                  const MkdirOptions& options, bool overwrite, ErrorValue errorValue,
                  UserInfo userInfo) {
  ClientCall call(jniEnv, "createFid", clntPtr, errorValue, ClientCall::kCodeOnly);
  const Chars parent = call.Path(pfidname, "createFid failed, could not extract parent fid",
                                 "createFid failed, invalid fid, FID name length of 0");
  const Chars path = call.Path(filename, "createFid failed, could not extract filename",
                               "createFid failed, invalid file, file name length of 0");
  // A name that ends in a slash has no last part to create.
  call.Require(!path.ends_with('/'), "createFid failed, invalid file, file name length of 0");
  Fid at = call.FidOf(parent);
  InodeRef file;
  const int err = call.As(userInfo).Run([&] {
    // For "a/b/f" leaf is 4: "a/b/" goes to MakeDirectories and "f" to Create. Without a slash
    // rfind gives npos, and adding 1 wraps it to 0, so there are no directories to make and the
    // file goes straight into the parent.
    const size_t leaf = path.rfind('/') + 1;
    // None of these directories is the file itself, so something else in the place of the last one
    // is ENOTDIR too.
    int err = MakeDirectories(call.client(), path.substr(0, leaf), options, ENOTDIR, &at);
    if (err == 0) err = Create(call.client(), at, path.substr(leaf), options, &file);
    // Without overwrite, `file` may still hold the existing file here, but the handle below is
    // made only when err is 0, so it is let go on return.
    if (err != EEXIST || !file || !overwrite) return err == EISDIR ? EEXIST : err;
    // This replaces EEXIST in err with 0 once the file is emptied, and the handle is then given
    // out.
    if ((err = OpenToWrite(call.client(), true, &file)) != 0) {
      JNI_TRACE(Err, "createFid: file with pfid %s and name %s already exists, truncate failed",
                parent.c_str(), path.c_str());
    }
    return err;
  });
  if (err == 0) return HandleFor(call, std::move(file));
  JNI_TRACE(Err, "createFid failed for pfid %s, file %s", parent.c_str(), path.c_str());
  return 0;
}

}  // namespace

// A file that is there already and is opened comes with EEXIST in the error object.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_create, jobject, jlong clntPtr, jstring jpath,
            jint mask, jint mode, jboolean /*create*/, jboolean append, jboolean overwrite,
            jshort /*replication*/, jlong blockSize, jboolean createParent, ErrorValue errorValue,
            UserInfo userInfo) {
  ClientCall call(jniEnv, "Create", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "Create failed, could not get path name",
                               "Create failed, invalid path, NULL string");
  InodeRef file;
  call.As(userInfo).Run([&] {
    return AgainIfRemoved([&](bool* isThere) {
      return CreateByPath(call.scope(), path, OptionsOf(mask, mode, blockSize), createParent,
                          {.opens = append || overwrite, .empties = overwrite != 0}, isThere,
                          &file);
    });
  });
  // `file` decides and not the result of Run: an existing file that was opened has both a handle
  // and EEXIST.
  return HandleFor(call, std::move(file));
}

// A name that is taken gives 0 and EEXIST; the existing file is neither opened nor changed.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_createFid, jobject, jlong clntPtr,
            jstring pfidname, jstring filename, jint mask, jint mode, jlong chunkSize,
            ErrorValue errorValue, UserInfo userInfo) {
  return CreateByFid(jniEnv, clntPtr, pfidname, filename, OptionsOf(mask, mode, chunkSize), false,
                     errorValue, userInfo);
}

// As createFid, but with overwrite a regular file of that name is emptied and opened, if the user
// may modify it.
KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_createFid2, jobject, jlong clntPtr,
            jstring pfidname, jstring filename, jint mask, jint mode, jlong chunkSize,
            jboolean overwrite, ErrorValue errorValue, UserInfo userInfo) {
  return CreateByFid(jniEnv, clntPtr, pfidname, filename, OptionsOf(mask, mode, chunkSize),
                     overwrite, errorValue, userInfo);
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_mkdirs, jobject, jlong clntPtr, jstring jpath,
            jint mask, jint mode, jboolean compress, jlong chunkSize, ErrorValue errorValue,
            jboolean needFid, jboolean createParent, UserInfo userInfo) {
  ClientCall call(jniEnv, "mkdirs", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "mkdirs failed, could not get name",
                               "mkdirs failed, invalid path, path name length of 0");
  Fid made;
  // `made` is still unset here. ReportFid gets its address, and mkdirs below fills it in.
  if (needFid && call.ok()) call.ReportFid(&made);
  return call.As(userInfo).Run([&] {
    return mkdirs(call.scope(), path, OptionsOf(mask, mode, chunkSize, compress), createParent,
                  &made);
  });
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_mkdirsFid, jobject, jlong clntPtr,
            jstring pfidname, jstring dirname, jint mask, jint mode, jboolean compress,
            jlong chunkSize, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "mkdirsFid", clntPtr, errorValue, ClientCall::kCodeOnly);
  const Chars parent = call.Path(pfidname, "mkdirsFid failed, could not extract parent fid",
                                 "mkdirsFid failed, invalid fid, FID name length of 0");
  const Chars names = call.Path(dirname, "mkdirsFid failed, could not extract dirname",
                                "mkdirsFid failed, invalid directory, directory name length of 0");
  // Starts as the parent and is moved down by MakeDirectories, so after success it is the fid of
  // the last directory, whether that was made now or was there before.
  Fid at = call.FidOf(parent);
  const int err = PositiveCode(call.As(userInfo).Run([&] {
    // Here the last name is the one that was asked for, so something else in its place is EEXIST,
    // while in the middle of the names it is ENOTDIR.
    return MakeDirectories(call.client(), names, OptionsOf(mask, mode, chunkSize, compress), EEXIST,
                           &at);
  }));
  if (err == 0) return ToJava(call.env, at.Text());
  JNI_TRACE_AT(LevelOf(err), "mkdirsFid failed for fid %s, dir %s, error %d", parent.c_str(),
               names.c_str(), err);
  return nullptr;
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_createSymlink, jobject, jlong clntPtr,
            jstring jtarget, jstring src, jboolean createParent, jint mask, jint mode,
            jlong chunkSize, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "CreateSymlink", clntPtr, errorValue);
  // Read directly and not through call.Path, which takes a message for an empty name: a target may
  // be empty, only null is refused.
  const Chars target(call.env, jtarget);
  call.Require(!target.isNull(), "Open failed, Could not get target name");
  const Chars path = call.Path(
      src, "Open failed, Could not get the character represention of the symlink name from Java",
      "createsymlink failed, invalid path, path name length of 0");
  call.As(userInfo).Run([&] {
    const int err = createSymlink(call.scope(), target, path, createParent,
                                  OptionsOf(mask, mode, chunkSize), /*targetMayBeEmpty=*/true);
    if (err != 0) {
      JNI_TRACE_AT(LevelOf(err), "createsymlink failed for file %s, rpc error %s(%d)", path.c_str(),
                   STRERROR(err), err);
    }
    return err;
  });
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_createHardlink, jobject, jlong clntPtr,
            jstring src, jstring dst, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "link", clntPtr, errorValue);
  constexpr char kNull[] = "link failed, could not get name";
  const Chars from =
      call.Path(src, kNull, "link failed, invalid source, NULL source path name", {-1, -1});
  const Chars to = call.Path(
      dst, kNull, "link failed, invalid destination, NULL destination path name", {-1, -1});
  call.As(userInfo).Run([&] {
    // The branches choose the message only. The code is returned unchanged, whichever text was
    // logged.
    const int err = createHardlink(call.scope(), from, to);
    if (err == EISDIR) {
      JNI_TRACE(Err, "link: Source path is a directory %s", from.c_str());
    } else if (err == EEXIST) {
      JNI_TRACE(Err, "link: Destination path exists: %s", to.c_str());
    } else if (err == ENOTDIR) {
      JNI_TRACE(Err, "link: Parent path not a directory %s", to.c_str());
    } else if (err != 0) {
      JNI_TRACE_AT(LevelOf(err), "link: failed with error code %d from %s <-> %s", err,
                   from.c_str(), to.c_str());
    }
    return err;
  });
}

}  // namespace kivo::fs::java
