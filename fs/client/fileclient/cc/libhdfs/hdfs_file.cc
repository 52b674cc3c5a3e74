// Open files of the C interface.
#include <climits>

#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_open.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/errors.h"
#include "fs/common/export.h"
#include "include/kivo/hdfs.h"

using namespace kivo::fs;

namespace {

// The checks that calls on a file share. Null, with errno set, when one fails.
InodePlus* FileOf(hdfsFS fs, hdfsFile file) {
  // A handle without an InodePlus is refused as well. Such are the handles that only carry a
  // stream of Java's, which hdfs_java.cc reads through.
  if (!GetKivClntFromFS(fs)) return nullptr;
  if (file && file->file) return file->file.get();
  Refuse("Invalid file object");
  return nullptr;
}

InodePlus* FileFor(hdfsStreamType use, const char* otherwise, hdfsFS fs, hdfsFile file) {
  InodePlus* open = FileOf(fs, file);
  // When FileOf has failed, its null is passed on with the errno it set, and no second message
  // follows. The test is for a bit rather than for equality, so that one type can serve more than
  // one use.
  if (!open || open->io_type() & use) return open;
  Refuse(otherwise);
  return nullptr;
}

InodePlus* FileToRead(hdfsFS fs, hdfsFile file) {
  return FileFor(INPUT_STREAM, "For a read operation, file->type should be INPUT_STREAM", fs, file);
}

InodePlus* FileToWrite(hdfsFS fs, hdfsFile file) {
  return FileFor(OUTPUT_STREAM, "For a write operation, file->type should be OUTPUT_STREAM", fs,
                 file);
}

// Why the arguments of a read or write make no sense, or null.
const char* WrongRange(const void* buffer, tSize length, tOffset position = 0) {
  // The texts are literals, so the caller may hand them to Refuse without copying. Calls without a
  // position leave it at 0, which passes.
  if (!buffer) return "NULL buffer";
  if (length < 0) return "length cannot be negative";
  if (position < 0) return "position cannot be negative";
  return nullptr;
}

int OpenFile(const PathCall& call, int flags, tSize blocksize, tSize* nameSizeInBytes,
             std::unique_ptr<InodePlus>* file) {
  if (blocksize < 0) return Refuse("blocksize cannot be negative");
  // 131072 is accepted as twice 65536, 100000 is refused, and 0 passes as "no choice made". This
  // is checked for reads too, although only the creation of a file uses the size.
  if (blocksize % 65536 != 0) {
    return Refuse("blocksize should be either 0 or a multiple of 65536");
  }
  // A read ends here, so *nameSizeInBytes is not written for it. Every other access mode goes on
  // to create(), whether or not the flags hold O_CREAT.
  if ((flags & O_ACCMODE) == O_RDONLY) {
    return Report(kivo::fs::open(*call.client, call.path, INPUT_STREAM, file));
  }
  const FCClusterConfParser& settings = *ccp;
  uint64_t nameSize = 0;
  CreateOptions options{.mode = getModeBits(0777),
                        .chunkSize = static_cast<uint64_t>(blocksize),
                        .keepContents = (flags & O_APPEND) != 0};
  // A size given by the caller wins. Only for 0 does the configured one step in, and without that
  // the 0 is passed on to create().
  if (blocksize == 0 && settings.chunkSizePresentInConf) options.chunkSize = settings.chunkSize;
  // create() writes a uint64_t, but the caller's variable is a tSize, so a local one stands
  // between them.
  if (nameSizeInBytes) options.nameSizeInBytes = &nameSize;
  const hdfsStreamType type = flags & O_WRONLY ? OUTPUT_STREAM : READ_WRITE_STREAM;
  const int err = create(*call.client, call.path, type, options, file);
  // Copied back even after an error; it is 0 then unless create() had already set it.
  if (nameSizeInBytes) *nameSizeInBytes = static_cast<tSize>(nameSize);
  // A new handle is moved to the end for O_APPEND, so that the first write follows the existing
  // contents instead of replacing them.
  if (err == 0 && options.keepContents) (*file)->seek((*file)->inode().fileSize());
  return Report(err);
}

}  // namespace

// The unnamed arguments, among them buffer size and replication, have no effect. The handle is
// owned here until the open succeeds, so a failure frees it; after release() it belongs to the
// caller, and hdfsCloseFile deletes it.
hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int, short, tSize blocksize,
                              tSize* nameSizeInBytes, int) {
  const PathCall call(fs, path);
  if (!call) return nullptr;
  auto file = std::make_unique<hdfsFile_internal>();
  if (OpenFile(call, flags, blocksize, nameSizeInBytes, &file->file) != 0) return nullptr;
  return file.release();
}

int getFileTypeFromFlags(int flags) {
  return flags & O_RDWR ? READ_WRITE_STREAM : flags & O_WRONLY ? OUTPUT_STREAM : INPUT_STREAM;
}

// Reading and writing together is the union of the other two answers: 4 | 1 is 5.
int getKivoAccessBits(int flags) { return flags & O_RDWR ? 5 : flags & O_WRONLY ? 4 : 1; }

extern "C" {

KIVO_EXPORT hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize,
                                   short replication, tSize blocksize, tSize* nameSizeInBytes) {
  return hdfsOpenFileInternal(fs, path, flags, bufferSize, replication, blocksize, nameSizeInBytes,
                              0);
}

KIVO_EXPORT hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize,
                                  short replication, tSize blocksize) {
  return hdfsOpenFile2(fs, path, flags, bufferSize, replication, blocksize, nullptr);
}

KIVO_EXPORT int hdfsCloseFile(hdfsFS fs, hdfsFile file) {
  InodePlus* open = FileOf(fs, file);
  if (!open) return -1;
  // The error is kept before the delete, which destroys `open` along with its handle. The handle
  // is gone even if closing fails, so a caller must not try again with it. One that FileOf refuses
  // is not deleted.
  const int err = open->closeFile();
  delete file;
  return Report(err);
}

KIVO_EXPORT int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos) {
  InodePlus* open = FileOf(fs, file);
  if (!open) return -1;
  if (desiredPos < 0) return Refuse("desiredPos cannot be negative");
  // Only a negative position is refused here; one beyond the end of the file is passed on as it
  // is.
  open->seek(desiredPos);
  return 0;
}

KIVO_EXPORT tOffset hdfsTell(hdfsFS fs, hdfsFile file) {
  InodePlus* open = FileOf(fs, file);
  return open ? static_cast<tOffset>(open->curPos()) : -1;
}

KIVO_EXPORT tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length) {
  InodePlus* open = FileToRead(fs, file);
  if (!open) return -1;
  if (const char* wrong = WrongRange(buffer, length)) return Refuse(wrong);
  // What the file answers is returned directly, without Report, so only the checks above set errno
  // in this function. The other three transfers do the same.
  return open->read(buffer, length);
}

KIVO_EXPORT tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer,
                            tSize length) {
  InodePlus* open = FileToRead(fs, file);
  if (!open) return -1;
  if (const char* wrong = WrongRange(buffer, length, position)) return Refuse(wrong);
  return open->pread(position, buffer, length);
}

KIVO_EXPORT tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length) {
  InodePlus* open = FileToWrite(fs, file);
  if (!open) return -1;
  if (const char* wrong = WrongRange(buffer, length)) return Refuse(wrong);
  return open->write(buffer, length);
}

KIVO_EXPORT tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer,
                             tSize length) {
  InodePlus* open = FileToWrite(fs, file);
  if (!open) return -1;
  if (const char* wrong = WrongRange(buffer, length, position)) return Refuse(wrong);
  return open->pwrite(position, buffer, length);
}

KIVO_EXPORT int hdfsFlush(hdfsFS fs, hdfsFile file) {
  InodePlus* open =
      FileFor(OUTPUT_STREAM, "For a flush operation, file->type should be OUTPUT_STREAM", fs, file);
  return open ? open->flushBuffers() : -1;
}

KIVO_EXPORT int hdfsAvailable(hdfsFS fs, hdfsFile file) {
  InodePlus* open = FileOf(fs, file);
  return open ? static_cast<int>(open->inode().fileSize()) : -1;
}

KIVO_EXPORT int hdfsFileGetReadStatistics(hdfsFile file, hdfsReadStatistics** stats) {
  // The record handed out is new and zeroed, and belongs to the caller until it goes to
  // hdfsFileFreeReadStatistics.
  if (!file || !file->file || !stats) return Refuse("Invalid file object");
  *stats = new hdfsReadStatistics{};
  return 0;
}

KIVO_EXPORT int64_t hdfsReadStatisticsGetRemoteBytesRead(const hdfsReadStatistics* stats) {
  // Remote is whatever was not local: 100 bytes in total with 30 local ones give 70. `stats` must
  // not be null.
  return static_cast<int64_t>(stats->totalBytesRead - stats->totalLocalBytesRead);
}

KIVO_EXPORT void hdfsFileFreeReadStatistics(hdfsReadStatistics* stats) { delete stats; }

}  // extern "C"
