// Access control expressions for the C interface. Files keep them in an extended attribute.
#include <unordered_set>
#include <vector>

#include "fs/client/fileclient/cc/access/aces.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/common/ace/ace_utils.h"
#include "fs/common/errors.h"
#include "fs/common/export.h"
#include "fs/proto/common.pb.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

// The longest chain of symbolic links that these calls follow.
KIVO_EXPORT int MAX_SYMLINK_HEIGHT = 8;
// From the end of one text in the caller's buffer to the next.
KIVO_EXPORT int PADDING_BUF_LEN = 5;

namespace {

// Ties a stored access type to the caller's field for it. The table is read in both directions,
// and a row's place is also the index of its text in fillGetAces.
struct Access {
  FSAccessType type;
  char* hdfsFileAces::* text;
};
constexpr Access kAccesses[] = {
    {AceRead, &hdfsFileAces::readAce},
    {AceWrite, &hdfsFileAces::writeAce},
    {AceExecute, &hdfsFileAces::executeAce},
    {AceAddChild, &hdfsFileAces::addChildAce},
    {AceDeleteChild, &hdfsFileAces::deleteChildAce},
    {AceLookupDir, &hdfsFileAces::lookupAce},
    {AceReadDir, &hdfsFileAces::readDirAce},
};

// Setting and deleting refuse other types with EINVAL, while the recursive walk passes over them.
bool CanHaveAces(FileType type) { return type == FTRegular || type == FTDirectory; }

// Calls report an error by its number, and in errno.
int ReportNumber(int err) {
  // Also runs on success and then sets errno to 0.
  errno = err;
  return err;
}

// What the caller gives, in the stored form.
int fillSetAces(const hdfsFileAces& faces, FileACEs* aces) {
  for (const Access& access : kAccesses) {
    const char* text = faces.*access.text;
    // Null means that the caller says nothing about this access. If that holds for all of them
    // there is nothing to set, and the result is EINVAL.
    if (!text) continue;
    FileACE* ace = aces->add_aces();
    ace->set_accesstype(access.type);
    if (int err = AceUtils::ToPostFix(text, ace->mutable_boolexp())) return err;
  }
  return aces->aces_size() == 0 ? EINVAL : 0;
}

// What a file has; nothing may be all.
int ReadAces(const Located& file, FileACEs* aces) {
  // A copy, because the located file is const and the attributes may have to be fetched anew.
  KivClntFileAttr attr = file.attr;
  // What is remembered of the file may be older than its expressions.
  if (!attr.hasAce) {
    if (int err = file.client->DoGetAttr(file.fid, &attr)) return err;
  }
  // No expressions is a success that leaves `aces` as it was.
  if (!attr.hasAce) return 0;
  std::string value;
  if (int err = file.client->GetXAttr(file.fid, kAceAttribute, &value)) return err;
  if (aces->ParseFromString(value)) return 0;
  KTRACE(LibHdfsApi, Err, "getace failed, FileACEs could not be parsed");
  return EIO;
}

// Gives all below a directory the same expressions, also in the volumes mounted there. Symbolic
// links are left alone: they may lead anywhere.
int SetAcesBelow(KivClient& client, const Fid& top, const std::string& value) {
  // Directories still to be listed. A list instead of recursion keeps deep trees off the call
  // stack.
  std::vector<Fid> directories = {top};
  std::unordered_set<Fid> known = {top};  // a volume may be mounted within itself
  while (!directories.empty()) {
    const Fid directory = directories.back();
    directories.pop_back();
    std::vector<KivClntFileAttr> entries;
    if (int err = client.Readdir(directory, &entries, {.keepsUnreachable = true})) {
      KTRACE(LibHdfsApi, Err, "readdir failed for dir %s, error = %s(%d)", directory.Text().c_str(),
             STRERROR(err), err);
      // The first error ends the walk. What was written up to then stays written.
      return err;
    }
    for (KivClntFileAttr& entry : entries) {
      if (entry.fileType == FTVolLink) {
        const LookupOptions options{.start = &directory, .resolveLast = false};
        // Replaces the link's fid and attributes in the entry with those the lookup finds, so the
        // checks below judge that and not the link.
        if (int err = client.LookupFid(entry.name, &entry.fid, &entry, nullptr, options)) {
          return err;
        }
      } else if (!entry.valid) {
        // The fid goes in as a copy, since the call writes to the entry that holds it.
        if (int err = client.GetAttr(Fid(entry.fid), &entry)) return err;
      }
      // Has to follow the lookups above, which may have changed the type. Symbolic links drop out
      // here.
      if (!CanHaveAces(entry.fileType)) continue;
      // Recorded before it is written, so a directory reached a second time is neither written nor
      // listed again. If the top's volume is mounted below itself, the top is already known and
      // the walk doesn't circle. Regular files are not recorded, which keeps the set small.
      if (entry.fileType == FTDirectory && !known.insert(entry.fid).second) continue;
      if (int err = WriteAces(client, entry.fid, value)) {
        KTRACE(LibHdfsApi, Err, "setAce: failed for path: %s with error: %d", entry.name.c_str(),
               err);
        return err;
      }
      if (entry.fileType == FTDirectory) directories.push_back(entry.fid);
    }
  }
  return 0;
}

// With `isSet` the given expressions replace what the file has; otherwise they are merged with the
// current ones first. The stored value is computed once, from the top, and everything below gets
// that same value rather than a merge of its own.
int SetAces(const Located& file, const FileACEs& given, bool isSet, bool isRecursive) {
  if (!CanHaveAces(file.attr.fileType)) return EINVAL;
  FileACEs aces = given;
  if (!isSet) {
    FileACEs current;
    const int err = ReadAces(file, &current);
    if (err != 0 && err != ENOENT) return err;  // there may be none any more
    MergeCurrentFileAces(std::move(current), &aces);
  }
  const std::string value = StoredAces(std::move(aces));
  KivClient& client = *file.client;
  int err = WriteAces(client, file.fid, value);
  if (err == 0 && isRecursive && file.attr.fileType == FTDirectory) {
    err = SetAcesBelow(client, file.fid, value);
  }
  // Runs after a failure too, because the top may have been written before something below it
  // failed.
  client.PurgeFidCacheEntries({&file.path, 1});
  return err;
}

// Puts the expressions into the caller's buffer, all or none.
int fillGetAces(const FileACEs& aces, char* buffer, size_t size, hdfsFileAces* faces) {
  // Texts are gathered here first, so that an error in a conversion or a short buffer leaves the
  // caller's memory untouched.
  std::string texts[std::size(kAccesses)];
  size_t needed = 0;
  for (const FileACE& ace : aces.aces()) {
    const Access* access =
        std::find_if(std::begin(kAccesses), std::end(kAccesses),
                     [&](const Access& a) { return a.type == ace.accesstype(); });
    // Entries without a row in the table, or of an unknown type, are left out and need no room.
    if (access == std::end(kAccesses) || !HasKnownType(ace)) continue;
    std::string& text = texts[access - kAccesses];
    if (int err = AceUtils::ToInfix(ace.boolexp(), &text)) {
      KTRACE(LibHdfsApi, Err, "Converting postfix: %s to infix failed", ace.boolexp().c_str());
      return err;
    }
    // Reserves more than the copying uses. Texts of 10 and 4 characters need 20 + 14 = 34 bytes,
    // but are placed at 0 and 15 and end with the terminator at 19.
    needed += text.size() + 2 * PADDING_BUF_LEN;
  }
  if (size < needed) {
    KTRACE(LibHdfsApi, Err, "Insufficient ace buffer");
    return ERANGE;
  }
  for (size_t i = 0; i < std::size(kAccesses); ++i) {
    // The caller's field for an access without a text keeps what it held.
    if (texts[i].empty()) continue;
    faces->*kAccesses[i].text = buffer;
    memcpy(buffer, texts[i].c_str(), texts[i].size() + 1);
    // The copy includes the terminator but the step counts only text and padding, so the padding
    // must be at least 1 or the next text would overwrite it.
    buffer += texts[i].size() + PADDING_BUF_LEN;
  }
  return 0;
}

// Runs the step on the file that the call's path leads to.
template <class Step>
int OnFile(const PathCall& call, LocateOptions options, const Step& step) {
  options.maxChain = MAX_SYMLINK_HEIGHT;
  Located file;
  // Tells a failure to find the file from a failure of the step, which returns through the same
  // code; only the former is logged here.
  bool wasFound = false;
  const int err =
      WithStaleRetry(*call.client, call.path, &file, options, [&](const Located& found) {
        wasFound = true;
        return step(found);
      });
  if (!wasFound)
    KTRACE(LibHdfsApi, Err, "getattr: File %s, LookupFid rpc error = %d", call.path.c_str(), err);
  return err;
}

}  // namespace

extern "C" {

KIVO_EXPORT int hdfsSetAces(hdfsFS fs, const char* path, hdfsFileAces* faces, int isSet,
                            int isRecursive) {
  // Comes before the path check, so a bad handle gives EBADF whatever the path is. Errors are
  // returned as positive numbers here, not as -1.
  if (!ClientOf(fs)) return errno;
  if (!path || !*path) {
    Refuse("Inavlid path");
    return EINVAL;
  }
  const PathCall call(fs, path);
  if (!call) return errno;
  if (!faces) {
    Refuse("Ace list is NULL");
    return EINVAL;
  }
  FileACEs aces;
  // The expressions are converted before the file is looked for, so a malformed one fails without
  // touching the cluster's file.
  if (int err = fillSetAces(*faces, &aces)) {
    Refuse("Filling aces failed", err);
    return err;
  }
  return ReportNumber(OnFile(call, {.skipCache = true}, [&](const Located& found) {
    return SetAces(found, aces, isSet != 0, isRecursive != 0);
  }));
}

KIVO_EXPORT int hdfsGetAces(hdfsFS fs, const char* path, void* aceBuf, int bufLen,
                            hdfsFileAces* faces) {
  if (!ClientOf(fs)) return errno;
  if (!path || !*path) {
    Refuse("Inavlid path");
    return EINVAL;
  }
  const PathCall call(fs, path);
  if (!call) return errno;
  if (!faces || !aceBuf || bufLen <= 0) {
    Refuse(faces ? "Invalid buffer" : "File aces are NULL");
    return EINVAL;
  }
  FileACEs aces;
  // A file without expressions gives 0 and an empty list; then no room is needed and no field is
  // set.
  int err = OnFile(call, {}, [&](const Located& found) { return ReadAces(found, &aces); });
  if (err != 0) return ReportNumber(err);
  err = fillGetAces(aces, static_cast<char*>(aceBuf), bufLen, faces);
  if (err != 0) Refuse("Failed to fillGetAces", err);
  return err;
}

KIVO_EXPORT int hdfsDeleteAces(hdfsFS fs, const char* path) {
  if (!ClientOf(fs)) return -1;
  if (!path || !*path) return Refuse("Inavlid path");
  const PathCall call(fs, path);
  if (!call) return -1;
  // Unlike setting and getting, this returns -1 and leaves the number in errno. It works on the
  // one file only, also when that is a directory.
  return Report(OnFile(call, {.skipCache = true}, [](const Located& found) {
    if (!CanHaveAces(found.attr.fileType)) return EINVAL;
    return found.client->RemoveXAttr(found.fid, kAceAttribute);
  }));
}

}  // extern "C"
