// What directories hold.
#include <cstdio>
#include <deque>
#include <unordered_set>

#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/status.h"
#include "fs/client/fileclient/cc/java/values.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs::java {
namespace {

using Entries = std::vector<KivClntFileAttr>;
using KivoFileCount = Obj<"com/kivo/fs/jni/KivoFileCount">;

struct FileCountClass : Handles<FileCountClass, KivoFileCount> {
  using Handles::Handles;
  static constexpr char kNoClass[] = "KivoFileCount: Unable to obtain class KivoFileCount";
  Ctor<jlong, jlong, jlong, jlong, jlong, jlong, jlong, jlong> ctor{
      this, "KivoFileCount: Unable to obtain constructor for KivoFileCount"};
};

// A directory as the caller has named it.
class Listed {
 public:
  Listed(const char* native, const std::string& path)
      : native_(native), path_(path), prefix_(path.ends_with('/') ? path : path + '/') {}

  // Runs list(fid), which goes on behind `cookie`, for the fid given or else for that of the path,
  // twice if need be.
  template <class List>
  int Run(ClientCall& call, const Fid* given, const uint64_t& cookie, List list) {
    bool isFound = false;
    const auto listFound = [&](const Located& found) {
      isFound = true;
      return list(found.fid);
    };
    if (given) directory_.fid = *given;
    const int err = given ? listFound(directory_)
                          : ListWithStaleRetry(call.scope(), path_, &directory_, cookie, listFound);
    if (err != 0 && isFound) {
      JNI_TRACE(Err, "%s failed for dir %s, error = %s(%d)", native_, path_.c_str(), STRERROR(err),
                err);
    }
    return err;
  }

  int CheckLengths(std::span<const KivClntFileAttr> entries) const {
    for (const KivClntFileAttr& entry : entries) {
      if (prefix_.size() + entry.name.size() <= kMaxPath) continue;
      JNI_TRACE(Err, "%s failed, File Path too long,Parent Fid %s, FileName: %s", native_,
                directory_.fid.Text().c_str(), entry.name.c_str());
      return ENAMETOOLONG;
    }
    return 0;
  }

  // Good until the next call.
  const std::string& PathOf(const KivClntFileAttr& entry) {
    return whole_.assign(prefix_).append(entry.name);
  }

 private:
  const char* const native_;
  const std::string& path_;
  const std::string prefix_;
  std::string whole_;
  Located directory_;
};

// Visits the entries behind *cookie, which moves on, and holds only some of them at a time. Each
// has its type. The first error of visit(entry) ends it.
template <class Visit>
int ForEachEntry(KivClient& client, const Fid& directory, uint64_t* cookie, Visit visit) {
  ReaddirLiteOptions options{.count = 5000, .showHidden = true, .dirOnlyAttrs = true};
  for (bool eod = false; !eod;) {
    Entries entries;
    options.cookie = *cookie;
    if (int err = client.ReaddirLite(directory, &entries, options, &eod)) return err;
    // The cheapest listing need not tell types. A server that leaves one out is asked for more.
    if (options.dirOnlyAttrs && std::ranges::count(entries, FTInval, &KivClntFileAttr::fileType)) {
      options.dirOnlyAttrs = eod = false;
      options.needChildAttrs = true;
      continue;
    }
    for (const KivClntFileAttr& entry : entries) {
      if (int err = visit(entry)) return err;
      *cookie = entry.offset;
    }
  }
  return 0;
}

char LetterOf(FileType type) {
  return type == FTDirectory ? 'd'
         : type == FTSymlink ? 'l'
         : type == FTVolLink ? 'v'
         : type == FTKvstore ? 't'
                             : '-';
}

struct FileCounts {
  jlong total = 0, directories = 0, files = 0, symlinks = 0, vollinks = 0, devices = 0,
        kvstores = 0;
};

void UpdateFileTypeCounter(const KivClntFileAttr& attr, FileCounts* counts) {
  static constexpr std::pair<FileType, jlong FileCounts::*> kCounters[] = {
      {FTRegular, &FileCounts::files},    {FTDirectory, &FileCounts::directories},
      {FTSymlink, &FileCounts::symlinks}, {FTVolLink, &FileCounts::vollinks},
      {FTDevice, &FileCounts::devices},   {FTKvstore, &FileCounts::kvstores}};
  ++counts->total;
  for (const auto& [type, counter] : kCounters) {
    if (type == attr.fileType) return void(++(counts->*counter));
  }
  JNI_TRACE(Err, "getfilecount: Unknown file type, fid %s. Ignoring.", attr.fid.Text().c_str());
}

// Follows no link below the top. A directory that is gone when its turn comes has nothing in it.
int CountTree(KivClient& client, const KivClntFileAttr& top, FileCounts* counts) {
  std::deque<Fid> waiting;
  std::unordered_set<Fid> seen;  // one may be moved meanwhile, also below itself as it was
  const auto count = [&](const KivClntFileAttr& attr) {
    UpdateFileTypeCounter(attr, counts);
    if (attr.fileType == FTDirectory && seen.insert(attr.fid).second) waiting.push_back(attr.fid);
    return 0;
  };
  for (count(top); !waiting.empty(); waiting.pop_front()) {
    uint64_t cookie = 0;
    const int err = ForEachEntry(client, waiting.front(), &cookie, count);
    if (err == 0 || err == ESTALE || err == ENOENT) continue;
    JNI_TRACE(Err, "getfilecount: readdirlite failed with error = %s(%d) for fid %s", STRERROR(err),
              err, waiting.front().Text().c_str());
    return err;
  }
  return 0;
}

}  // namespace

KIVO_NATIVE(Array<JNIFileStatus>, Java_com_kivo_fs_jni_KivoClient_readdirplus, jobject,
            jlong clntPtr, jstring jpath, jboolean showVols, jboolean needSlashKivo,
            jboolean showHidden, jstring authority, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "readdirplus", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "readdirplus failed: Could not get name",
                               "readdirplus failed, invalid path, path name length of 0");
  Listed listed("readdirplus", path);
  Entries entries;
  const auto list = [&] {
    Fid named;
    const int err =
        listed.Run(call, getFidFromName(path, &named) ? &named : nullptr, 0, [&](const Fid& fid) {
          entries.clear();
          return call.client().Readdir(fid, &entries,
                                       {.showVols = showVols != 0, .showHidden = showHidden != 0});
        });
    return err != 0 ? err : listed.CheckLengths(entries);
  };
  return call.As(userInfo).Make(list, [&] {
    StatusMaker maker(call.env, call.client(), Chars(call.env, authority), needSlashKivo);
    std::string target;
    return jni::MakeArray(call.env, entries, [&](const KivClntFileAttr& entry) {
      const bool isLink =
          entry.fileType == FTSymlink && call.client().Readlink(entry.fid, &target) == 0;
      return maker.createJNIFileStatus(listed.PathOf(entry), entry, isLink ? &target : nullptr);
    });
  });
}

// One page of the directory that the fid names, or without one the path.
KIVO_NATIVE(Array<JNIFileStatus>, Java_com_kivo_fs_jni_KivoClient_readdirlite, jobject,
            jlong clntPtr, jstring jpath, jint cid, jint cinum, jint uniq, jint count, jlong cookie,
            jboolean showHidden, jstring authority, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "readdirlite", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "readdirlite failed: Could not get name",
                               "readdirlite failed, invalid path, path name length of 0");
  Listed listed("readdirlite", path);
  Entries entries;
  const auto list = [&] {
    const Fid named(cid, cinum, uniq);
    const ReaddirLiteOptions options{.cookie = static_cast<uint64_t>(cookie),
                                     .count = static_cast<uint32_t>(count),
                                     .showHidden = showHidden != 0,
                                     .dirOnlyAttrs = true};
    const int err =
        listed.Run(call, cid != 0 ? &named : nullptr, options.cookie, [&](const Fid& fid) {
          entries.clear();
          return call.client().ReaddirLite(fid, &entries, options);
        });
    return err != 0 ? err : listed.CheckLengths(entries);
  };
  return call.As(userInfo).Make(list, [&] {
    StatusMaker maker(call.env, call.client(), Chars(call.env, authority), false);
    return jni::MakeArray(call.env, entries, [&](const KivClntFileAttr& entry) {
      return maker.createJNIFileStatusLite(listed.PathOf(entry), entry);
    });
  });
}

// Prints a line for each entry on the standard output of the process.
KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_listdirlite, jobject, jlong clntPtr,
            jstring jpath, jstring /*authority*/, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "listdirlite", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "listdirlite failed: Could not get name",
                               "listdirlite failed, invalid path, path name length of 0");
  Listed listed("listdirlite", path);
  const auto print = [&](const KivClntFileAttr& entry) {
    if (int err = listed.CheckLengths({&entry, 1})) return err;
    const int printed = printf("%c %s\t%s\n", LetterOf(entry.fileType), entry.fid.Text().c_str(),
                               listed.PathOf(entry).c_str());
    return printed < 0 ? errno : 0;
  };
  return call.As(userInfo).Run([&] {
    uint64_t cookie = 0;  // a second try goes on where the first has ended
    const int err = listed.Run(call, nullptr, cookie, [&](const Fid& fid) {
      return ForEachEntry(call.client(), fid, &cookie, print);
    });
    return fflush(stdout) != 0 && err == 0 ? errno : err;  // a VM may end without doing that
  });
}

// The path may lead into another cluster.
KIVO_NATIVE(KivoFileCount, Java_com_kivo_fs_jni_KivoClient_fileCount, jobject, jlong clntPtr,
            jstring jpath, ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "getfilecount", clntPtr, errorValue);
  const Chars path = call.Path(jpath, "getfilecount failed: Name is empty");
  FileCounts counts;
  const auto count = [&] {
    Located top;
    if (int err = lookupattr(call.lease(), path, &top)) {
      JNI_TRACE(Err, "getfilecount: Error %d in lookup of %s", err, path.c_str());
      return err;
    }
    top.attr.fid = top.fid;
    return CountTree(*top.client, top.attr, &counts);
  };
  return call.As(userInfo).Make(count, [&] {
    return FileCountClass::New(call.env, counts.total, counts.directories, counts.files,
                               counts.symlinks, counts.vollinks, counts.devices, counts.kvstores,
                               /*size=*/0);
  });
}

}  // namespace kivo::fs::java
