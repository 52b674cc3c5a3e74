/*
 * Carries out file operations either by system calls below a host directory or by the library's
 * low-level calls below /work in the cluster. The kernel side joins a Path into one string, while
 * the library side finds the FuseFid of the directory and looks the name up in it. Open stores a
 * descriptor or handle under the caller's number, and Read, Write, Sync and Close fetch it from
 * there, so Open has to come first. Become sets the identity for later calls. Results are brought
 * to errno values, so that the two sides can be compared.
 */
#include "testing/system/file_calls.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/fsuid.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <map>
#include <vector>

#include "include/kivo/kivo_daemon.h"
#include "testing/system/check.h"

namespace kivo::testing {
namespace {

// Turns only -1 into errno and passes everything else on. That suits system calls, which give 0,
// as well as library calls that return the error itself; a write's byte count passes through too.
int Error(long result) { return result == -1 ? errno : static_cast<int>(result); }

// For calls that fill the text and give its length.
int Cut(ssize_t length, std::string* text) {
  // Saved first, since resizing the text may change errno.
  const int err = length < 0 ? errno : 0;
  // The buffer was made larger than needed: a link of 5 characters read into 256 leaves 5, and a
  // failure leaves an empty text.
  text->resize(std::max<ssize_t>(length, 0));
  return err;
}

class KernelCalls final : public FileCalls {
 public:
  explicit KernelCalls(std::string top) : top_(std::move(top)) {
    // Holds for the whole process. With a mask of 022 a file asked for with 0666 would get 0644,
    // and modes would not be those the caller gave.
    umask(0);
    // Lets the users set by Become create entries in the top directory.
    CHECK(chmod(top_.c_str(), 0777) == 0);
  }

  // On Linux these change the ids for file access alone, and for the calling thread alone. The
  // other ids stay, so the thread can become yet another user later.
  void Become(uid_t user) override {
    setfsgid(user);
    setfsuid(user);
  }
  int Open(int number, const Path& path, int flags, mode_t mode) override {
    // A failed open stores -1, so later calls with this number give EBADF instead of reaching an
    // older file.
    return (files_[number] = open(Of(path).c_str(), flags, mode)) < 0 ? errno : 0;
  }
  int Close(int number) override { return Error(close(files_[number])); }
  int Read(int number, size_t offset, size_t size, std::string* bytes) override {
    bytes->resize(size);
    return Cut(pread(files_[number], bytes->data(), size, offset), bytes);
  }
  int Write(int number, size_t offset, const std::string& bytes) override {
    return Error(pwrite(files_[number], bytes.data(), bytes.size(), offset));
  }
  int Sync(int number) override { return Error(fsync(files_[number])); }
  int Stat(const Path& path, struct stat* attributes) override {
    return Error(lstat(Of(path).c_str(), attributes));
  }
  int Truncate(const Path& path, size_t size) override {
    return Error(truncate(Of(path).c_str(), size));
  }
  int Chmod(const Path& path, mode_t mode) override { return Error(chmod(Of(path).c_str(), mode)); }
  int Mkdir(const Path& path, mode_t mode) override { return Error(mkdir(Of(path).c_str(), mode)); }
  int Symlink(const std::string& target, const Path& path) override {
    return Error(symlink(target.c_str(), Of(path).c_str()));
  }
  int Readlink(const Path& path, std::string* target) override {
    // The kernel cuts longer targets off at this size without an error.
    target->resize(256);
    return Cut(readlink(Of(path).c_str(), target->data(), target->size()), target);
  }
  int Link(const Path& from, const Path& to) override {
    return Error(link(Of(from).c_str(), Of(to).c_str()));
  }
  int Rename(const Path& from, const Path& to) override {
    return Error(rename(Of(from).c_str(), Of(to).c_str()));
  }
  int Remove(const Path& path) override { return Error(remove(Of(path).c_str())); }
  int List(const std::string& directory, const std::function<void(std::string)>& each) override {
    const int fd = open(Of({directory, ""}).c_str(), O_RDONLY | O_DIRECTORY);
    if (fd < 0) return errno;
    // The small batch makes getdents64 run several times for a larger directory, so changes made
    // by `each` fall between the batches. The alignment is needed for the casts to dirent64.
    alignas(dirent64) char batch[512];  // a few entries at a time
    ssize_t size;
    while ((size = getdents64(fd, batch, sizeof batch)) > 0) {
      // Entries differ in length, so each one tells how far away the next is.
      for (char* at = batch; at < batch + size; at += reinterpret_cast<dirent64*>(at)->d_reclen) {
        each(reinterpret_cast<dirent64*>(at)->d_name);
      }
    }
    // After the loop `size` is 0 at the end of the directory or -1 on failure. It is judged before
    // close, which could overwrite errno.
    const int err = Error(size);
    close(fd);
    return err;
  }
  int SetXattr(const Path& path, const std::string& name, const std::string& value) override {
    return Error(setxattr(Of(path).c_str(), name.c_str(), value.data(), value.size(), 0));
  }
  int GetXattr(const Path& path, const std::string& name, std::string* value) override {
    // A value or list of names that is longer than this gives ERANGE.
    value->resize(1024);
    return Cut(name.empty()
                   ? listxattr(Of(path).c_str(), value->data(), value->size())
                   : getxattr(Of(path).c_str(), name.c_str(), value->data(), value->size()),
               value);
  }
  int RemoveXattr(const Path& path, const std::string& name) override {
    return Error(removexattr(Of(path).c_str(), name.c_str()));
  }

 private:
  // For the top directory this yields "top//name", which the kernel reads like "top/name".
  std::string Of(const Path& path) const { return top_ + '/' + path.directory + '/' + path.name; }

  const std::string top_;
  std::map<int, int> files_;
};

// Does what the kernel and a daemon do between them: it looks names up and asks for rights.
class LibraryCalls final : public FileCalls {
 public:
  LibraryCalls() {
    init_params_t params = {};
    params.ra_sessions = 4;
    params.usePhantomFilesDir = true;
    FuseFid root;
    FuseFileAttr attr;
    CHECK(fuseInit(getenv("KIVO_MOUNT_LOG"), &params) == 0);
    CHECK(fuseConnectCluster("default", &fs_, nullptr) == 0);
    CHECK(getattrpath_ll(fs_, "/", &root, &attr) == 0);
    // Must be new, so a cluster that already has /work fails here. Its fid is stored under the
    // empty name, the one by which a Path means the top directory.
    CHECK(mkdir_ll(fs_, &root, "work", 0, 0777, false, &directories_[""], &attr) == 0);
  }

  void Become(uid_t user) override { CHECK(fusePopulateUserInfo(fs_, user, user, 0) == 0); }
  int Open(int number, const Path& path, int flags, mode_t mode) override {
    FuseFid fid;
    // Without O_CREAT the error starts as EEXIST, which leads to the lookup below as if a create
    // had met an existing file. With O_CREAT and O_EXCL a real EEXIST is returned.
    int err = !(flags & O_CREAT) ? EEXIST
                                 : create_ll(fs_, In(path), path.name.c_str(), 0, 0, S_IFREG | mode,
                                             nullptr, nullptr, &fid, nullptr);
    if (err == EEXIST && !(flags & O_EXCL)) {
      const int access = flags & O_ACCMODE;
      // O_RDONLY asks for R_OK, O_WRONLY for W_OK and O_RDWR for both. A file created just now
      // skips this check, so its creator can write to it even when its mode is 0400.
      err = Find(path, &fid, (access != O_WRONLY ? R_OK : 0) | (access != O_RDONLY ? W_OK : 0));
    } else {
      // The file is new and empty, so there is nothing to cut off.
      flags &= ~O_TRUNC;
    }
    if (err != 0) return err;
    files_[number] = open_ll(fs_, &fid, flags, 0, nullptr, nullptr, nullptr, nullptr, 0, true);
    return files_[number] ? 0 : errno;
  }
  int Close(int number) override { return Error(closefile_ll(fs_, files_[number], true)); }
  int Read(int number, size_t offset, size_t size, std::string* bytes) override {
    bytes->clear();
    // One call may give less than was asked for, so reading goes on from what has arrived until
    // the size is reached or the library reports the end.
    for (bool ended = false; !ended && bytes->size() < size;) {
      // Enough for blocks of 8192 bytes when the range starts and ends inside one: 8194 bytes from
      // offset 8191 touch three blocks, and 8194 / 8192 + 2 is 3.
      std::vector<iovec> pieces(size / 8192 + 2);
      std::vector<void*> pages(pieces.size());
      int count = 0, pastCache = 0;
      if (read_ll(fs_, files_[number], pieces.data(), &count, offset + bytes->size(),
                  size - bytes->size(), &ended, pages.data(), &pastCache, 1, 0) < 0) {
        return errno;
      }
      for (int i = 0; i < count; ++i) {
        bytes->append(static_cast<char*>(pieces[i].iov_base), pieces[i].iov_len);
      }
      // Comes after the copying, because the pieces lie in the pages that are given back here.
      release_pages(files_[number], pages.data(), count, pastCache);
    }
    return 0;
  }
  int Write(int number, size_t offset, const std::string& bytes) override {
    iovec piece = {const_cast<char*>(bytes.data()), bytes.size()};
    return Error(writev_ll(fs_, files_[number], &piece, 1, offset, bytes.size()));
  }
  int Sync(int number) override { return Error(flush_ll(fs_, files_[number], true)); }
  int Stat(const Path& path, struct stat* attributes) override {
    FuseFid fid;
    FuseFileAttr attr = {};
    const int err = lookup_ll(fs_, In(path), path.name.c_str(), &fid, &attr);
    *attributes = attr.stbuf;
    return err;
  }
  int Truncate(const Path& path, size_t size) override {
    FuseFileAttr attr = {};
    attr.stbuf.st_size = static_cast<off_t>(size);
    // The mask says which field of `attr` counts; the others are just zero. The right to write is
    // asked for here, as the kernel does for truncate.
    return Change(path, W_OK, SATruncateBit, attr);
  }
  int Chmod(const Path& path, mode_t mode) override {
    FuseFileAttr attr = {};
    attr.stbuf.st_mode = mode;
    // Asks for no rights, since changing a mode depends on owning the file: an owner may do it
    // even at mode 0000.
    return Change(path, 0, SAModeBit, attr);
  }
  int Mkdir(const Path& path, mode_t mode) override {
    FuseFid fid;
    FuseFileAttr attr;
    const int err =
        mkdir_ll(fs_, In(path), path.name.c_str(), 0, mode, false, &fid, &attr) != 0 ? errno : 0;
    // Looked up even if the mkdir failed, so that a directory that already exists becomes known as
    // well, and one removed and made again gets its new fid. `err` was set before, as this call
    // may change errno.
    if (path.directory.empty() && lookup_ll(fs_, In(path), path.name.c_str(), &fid, nullptr) == 0) {
      directories_[path.name] = fid;
    }
    return err;
  }
  int Symlink(const std::string& target, const Path& path) override {
    return Error(symlink_ll(fs_, target.c_str(), In(path), path.name.c_str(), 0, nullptr, nullptr));
  }
  int Readlink(const Path& path, std::string* target) override {
    FuseFid fid;
    if (int err = Find(path, &fid)) return err;
    const char* text = readlink_ll(fs_, &fid);
    if (!text) return errno;
    *target = text;
    free(const_cast<char*>(text));
    return 0;
  }
  int Link(const Path& from, const Path& to) override {
    FuseFid fid, other;
    FuseFileAttr attr;
    if (int err = Find(from, &fid)) return err;
    // Checked after `from`, so a missing source is reported before an existing target.
    if (Find(to, &other) == 0) return EEXIST;
    return Error(link_ll(fs_, &fid, In(to), to.name.c_str(), &attr));
  }
  // A file that is replaced may be open, so it gets a name to be removed by.
  int Rename(const Path& from, const Path& to) override {
    FuseFid moved, replaced;
    FuseFileAttr attr;
    if (int err = Find(from, &moved)) return err;
    const bool replaces = lookup_ll(fs_, In(to), to.name.c_str(), &replaced, &attr) == 0;
    // Both names belong to one file, and then a rename succeeds and does nothing, as POSIX has it.
    if (replaces && moved.uniq == replaced.uniq) return 0;
    const bool keeps = replaces && S_ISREG(attr.stbuf.st_mode);
    // A second link in the target's directory keeps the replaced file in existence during the
    // rename. Callers must not use the name "spare" themselves, or this link fails.
    if (keeps && link_ll(fs_, &replaced, In(to), "spare", &attr) != 0) return errno;
    const int err = rename_ll(fs_, In(from), from.name.c_str(), In(to), to.name.c_str());
    // Done even when the rename failed, so that the extra name does not stay behind.
    if (keeps) CHECK(remove_ll(fs_, In(to), "spare", &replaced, false, true) == 0);
    return err;
  }
  int Remove(const Path& path) override {
    FuseFid fid;
    if (int err = Find(path, &fid)) return err;
    return Error(remove_ll(fs_, In(path), path.name.c_str(), &fid, false, true));
  }
  int List(const std::string& directory, const std::function<void(std::string)>& each) override {
    constexpr int kRoom = 7;
    ReadDirEntry entries[kRoom];
    FuseFid fids[kRoom];
    int aces[kRoom];
    readdir_resp_t response = {};
    response.cFid = fids;
    response.hasAce = aces;
    // Each call continues after the last entry handed out, whose offset becomes the cookie. With
    // 10 entries, a full first batch passes on 7 and the next starts behind the seventh. `count`
    // goes in as the room and comes back as the number found.
    for (uint64_t cookie = 0; !response.eod;) {
      int count = kRoom, err = 0;
      readdir_ll(fs_, In({directory, ""}), false, false, false, &count, &err, cookie, true,
                 reinterpret_cast<char*>(entries), 4096, &response);
      if (err != 0) return err;
      for (int i = 0; i < count; cookie = entries[i++].offset) each(entries[i].filename);
    }
    return 0;
  }
  int SetXattr(const Path& path, const std::string& name, const std::string& value) override {
    FuseFid fid;
    if (int err = Find(path, &fid, W_OK)) return err;
    return setxattr_ll(fs_, &fid, name.c_str(), value.data(), value.size());
  }
  int GetXattr(const Path& path, const std::string& name, std::string* value) override {
    FuseFid fid;
    // Listing the names needs no right to the file, while reading a value needs R_OK.
    if (int err = Find(path, &fid, name.empty() ? 0 : R_OK)) return err;
    char* bytes = nullptr;
    int length = 0;
    const int err = getxattr_ll(fs_, &fid, name.c_str(), &bytes, &length, 1024, name.empty());
    if (err == 0 && length > 0) value->assign(bytes, length);
    free(bytes);
    // The file itself was found above, so ENOENT can only mean the attribute here; the kernel
    // calls that ENODATA.
    return err == ENOENT ? ENODATA : err;
  }
  int RemoveXattr(const Path& path, const std::string& name) override {
    FuseFid fid;
    if (int err = Find(path, &fid, W_OK)) return err;
    const int err = removexattr_ll(fs_, &fid, name.c_str());
    return err == ENOENT ? ENODATA : err;
  }

 private:
  // Knows just the top directory and those that Mkdir has looked up; for another name at() throws.
  FuseFid* In(const Path& path) { return &directories_.at(path.directory); }

  // Looks the name up and, if rights are asked for, checks that all of them are granted: with R_OK
  // | W_OK, which is 6, a grant of 4 gives EACCES. With no rights it only tells whether the name
  // exists.
  int Find(const Path& path, FuseFid* fid, int rights = 0) {
    if (int err = lookup_ll(fs_, In(path), path.name.c_str(), fid, nullptr)) return err;
    int granted = 0;
    if (rights != 0 && access_ll(fs_, fid, rights, false, &granted) != 0) return errno;
    return (granted & rights) == rights ? 0 : EACCES;
  }

  int Change(const Path& path, int rights, int mask, FuseFileAttr attr) {
    FuseFid fid;
    if (int err = Find(path, &fid, rights)) return err;
    return Error(setattr_ll(fs_, &fid, mask, &attr, 0, nullptr, false));
  }

  static inline hdfsFS fs_ = nullptr;  // a daemon keeps it for good
  std::map<std::string, FuseFid> directories_;
  std::map<int, hdfsFile> files_;
};

}  // namespace

std::unique_ptr<FileCalls> FileCalls::OfKernel(const std::string& top) {
  return std::make_unique<KernelCalls>(top);
}
std::unique_ptr<FileCalls> FileCalls::OfLibrary() { return std::make_unique<LibraryCalls>(); }

}  // namespace kivo::testing
