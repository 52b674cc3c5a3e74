// Requests about open files. The kernel keeps their pages, so that they can be mapped, and their
// locks. Its handle is the library's; a special file has none.
#include <fcntl.h>

#include <latch>
#include <memory>
#include <string>

#include "testing/mount/requests.h"

namespace kivo::mount {
namespace {

constexpr int kOpenFlags = O_ACCMODE | O_DIRECT | O_SYNC | O_DSYNC;

hdfsFile FileOf(const fuse_file_info* info) { return reinterpret_cast<hdfsFile>(info->fh); }

// Nobody would hear of its error: what was written has been flushed at the close.
Handler Close(User user, FuseFid fid, hdfsFile file) {
  g_nodes.Closing(fid, file);
  (void)co_await Ask<closefile_ll, closefile_async_ll>(user, file, true);
}

Handler OpenFile(Request r, fuse_file_info* given) {
  fuse_file_info info = *given;
  if (r.node.IsSpecial()) {
    (info.flags & O_ACCMODE) == O_RDONLY ? void(fuse_reply_open(r.req, &info)) : r.Answer(EACCES);
    co_return;
  }
  hdfsFile file = nullptr;
  const int err = co_await Ask<Open, OpenThen>(r.user, &r.node.fid, info.flags & kOpenFlags, &file);
  if (err != 0) co_return r.Answer(err);
  g_nodes.Opened(r.node.fid, file);
  info.fh = reinterpret_cast<uint64_t>(file);
  if (fuse_reply_open(r.req, &info) != 0) Close(r.user, r.node.fid, file);
}

Handler CreateFile(Request r, std::string name, mode_t mode, fuse_file_info* given) {
  fuse_file_info info = *given;
  Node child = {};
  int err = co_await Create(r, name.c_str(), mode, nullptr, &child.fid);
  // Another client was faster. The kernel looks the name up again, and checks the user's rights.
  if (err == EEXIST && !(info.flags & O_EXCL)) err = ESTALE;
  FuseFileAttr attr = {};
  int present;
  if (err == 0) err = co_await GetAttr(r, &child.fid, &attr, &present);
  hdfsFile file = nullptr;
  const int flags = info.flags & kOpenFlags;
  if (err == 0) err = co_await Ask<Open, OpenThen>(r.user, &child.fid, flags, &file);
  if (err != 0) co_return r.Answer(err);
  g_nodes.Opened(child.fid, file);
  info.fh = reinterpret_cast<uint64_t>(file);
  const fuse_entry_param entry = EntryOf(child, attr.stbuf);
  if (fuse_reply_create(r.req, &entry, &info) == 0) co_return;
  g_nodes.Forget(entry.ino, 1);
  Close(r.user, child.fid, file);
}

// Its text is as long as the library says it is.
Handler ReadSpecial(Request r, size_t size, off_t offset) {
  FuseFileAttr attr = {};
  const int err = co_await Ask<special_getattr_ll, special_getattr_async_ll>(
      r.user, &r.node.directory, r.node.fid, &attr);
  if (err != 0) co_return r.Answer(err);
  std::string text = "Compression=" + std::string(attr.canCompress ? "true" : "false") +
                     "\nChunkSize=" + std::to_string(attr.chunkSize) + '\n';
  text = text.substr(std::min<size_t>(offset, text.size()), size);
  fuse_reply_buf(r.req, text.data(), text.size());
}

// The pages of one read_ll.
struct Loan {
  std::vector<void*> pages;
  int count = 0;
  int pastCache = 0;
};

// By itself the library follows only reads of 128 KiB, and fetches the next MiB half a MiB before
// it is needed, which is too late for the kernel's pace. Returns whether the file is read in
// sequence.
bool ReadAhead(hdfsFile file, uint64_t offset) {
  constexpr uint64_t kMegabyte = 1 << 20, kAhead = 4;
  const uint64_t at = offset / kMegabyte;
  const auto [streak, isNew] = g_nodes.Reads(file, at);
  if (streak < 2) return false;
  if (isNew)
    fuseReadAhead(g_fs, file, (at + 1) * kMegabyte, (at + 1 + kAhead) * kMegabyte - 1, kMegabyte);
  return true;
}

// The kernel takes a short read for the end of the file.
Handler Read(Request r, size_t size, off_t offset, fuse_file_info* info) {
  const hdfsFile file = FileOf(info);
  if (!file) co_return void(ReadSpecial(r, size, offset));
  if (g_withoutLibrary) {
    static const std::string zeros(4 << 20, 0);
    co_return void(fuse_reply_buf(r.req, zeros.data(), size));
  }
  const int watchesPattern = !ReadAhead(file, offset);
  std::vector<iovec> pieces;
  std::vector<Loan> loans;
  int got = 1;
  for (uint64_t at = offset, end = at + size; got > 0 && at < end; at += got) {
    const size_t room = (at % 8192 + (end - at) + 8191) / 8192, had = pieces.size();
    pieces.resize(had + room);
    Loan loan = {std::vector<void*>(room)};
    bool eof = false;
    got = co_await Ask<read_ll, read_async_ll, kCount>(r.user, file, &pieces[had], &loan.count, at,
                                                       uint32_t(end - at), &eof, loan.pages.data(),
                                                       &loan.pastCache, watchesPattern, 0);
    if (got < 0) break;
    pieces.resize(had + (got > 0 ? loan.count : 0));
    loans.push_back(std::move(loan));
  }
  // Once the kernel has the reply it may close the file, which has to wait for the pages.
  g_nodes.Lend(file);
  got < 0 ? r.Answer(-got) : void(fuse_reply_iov(r.req, pieces.data(), pieces.size()));
  for (Loan& loan : loans) release_pages(file, loan.pages.data(), loan.count, loan.pastCache);
  if (g_nodes.GiveBack(file)) Close(r.user, r.node.fid, file);
}

// Without `taken` the bytes are copied; with it they stay until it is counted down.
Handler WriteBytes(Request r, const char* bytes, size_t size, off_t offset, hdfsFile file,
                   std::shared_ptr<std::latch> taken) {
  const std::string copy(bytes, taken ? 0 : size);
  iovec piece = {const_cast<char*>(taken ? bytes : copy.data()), size};
  const int put = co_await Ask<writev_ll, writev_async_ll, kCount>(
      r.user, file, &piece, 1, uint64_t(offset), uint32_t(size));
  put < 0 ? r.Answer(-put) : void(fuse_reply_write(r.req, put));
  if (taken) taken->count_down();
}

// The bytes are there only as long as this lasts. To copy many takes longer than to wait.
void Write(Request r, const char* bytes, size_t size, off_t offset, fuse_file_info* info) {
  if (g_withoutLibrary) return void(fuse_reply_write(r.req, size));
  const auto taken = !g_callbacks || size > 128 << 10 ? std::make_shared<std::latch>(1) : nullptr;
  WriteBytes(r, bytes, size, offset, FileOf(info), taken);
  if (taken) taken->wait();
}

// At each close, which is the last moment at which the program hears of an error.
Handler FlushFile(Request r, fuse_file_info* info) {
  int err = 0;
  if (FileOf(info)) err = co_await Ask<Flush, FlushThen>(r.user, FileOf(info));
  r.Answer(err);
}

// It has no form with a callback.
void Sync(Request r, int, fuse_file_info* info) {
  r.Answer(FileOf(info) && flush_ll(g_fs, FileOf(info), true) != 0 ? errno : 0);
}

void Release(Request r, fuse_file_info* info) {
  if (FileOf(info) && g_nodes.GiveBack(FileOf(info))) Close(r.user, r.node.fid, FileOf(info));
  r.Answer(0);
}

}  // namespace

void ServeFiles(fuse_lowlevel_ops* table) {
  table->open = Serve<OpenFile>;
  table->create = Serve<CreateFile>;
  table->read = Serve<Read>;
  table->write = Serve<Write>;
  table->flush = Serve<FlushFile>;
  table->fsync = Serve<Sync>;
  table->release = Serve<Release>;
}

}  // namespace kivo::mount
