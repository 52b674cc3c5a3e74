// What hosts written in C++ may call besides hdfs.h.
#pragma once

#include "fs/common/export.h"
#include "include/kivo/hdfs.h"

// hdfsOpenFile2. A new file gets its mode from the umask, whatever `mode` says.
KIVO_EXPORT hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int bufferSize,
                                          short replication, tSize blocksize,
                                          tSize* nameSizeInBytes, int mode);

// The hdfsStreamType of a file that is opened with these flags.
extern "C" KIVO_EXPORT int getFileTypeFromFlags(int flags);

// The rights that opening with these flags takes: 1 to read, 4 to write.
KIVO_EXPORT int getKivoAccessBits(int flags);

// hdfsCreateDirectory2 with a mode; hdfsChown with ids, of which -1 changes nothing.
KIVO_EXPORT int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, tSize* nameSizeInBytes,
                                            int mode);
KIVO_EXPORT int hdfsChown2(hdfsFS fs, const char* path, int uid, int gid);
