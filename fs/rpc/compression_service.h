// Heavy work on buffers, done on background threads for callers on dispatcher queues.
//
//   compression.Initialize(3, "app", 0, false);
//   compression.Compress(CompressionType::LZ4, block, size, out, &length, &crc, Done, this, &wa_);
//
// cb(cbarg, err) runs on the poster's queue, if there is a callback. Until then the record, and all
// that it names, stays as it is. Work that costs less than handing it over runs at once, and so
// does all work while there are no threads or the poster serves no queue: the callback has then run
// before the operation returns.
#pragma once

#include <sys/uio.h>

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "fs/queues/dispatch.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {

class Key;

// Room for a work function, its own while it runs.
struct CompressorScratchMem {
  alignas(std::max_align_t) std::byte bytes[80928];
};

using WorkerFunc = void (*)(void* arg, CompressorScratchMem* scratch);

// One job. The operations fill it.
struct CompressionWA {
  int err = 0;                    // the outcome; a work function may set it
  CompressionWA* next = nullptr;  // for the poster's own lists

  uint32_t compressionType = 0;
  uint8_t* buf = nullptr;  // the flat side: compressed from, expanded or serialized into
  uint32_t buflen = 0;
  std::span<const iovec> iov;  // the compressed side
  uint16_t* retlen = nullptr;
  uint32_t* crcOut = nullptr;
  bool verifyCRC = false;
  uint32_t crc = 0;
  const google::protobuf::MessageLite* msgObj = nullptr;
  uint32_t* actualLen = nullptr;

  WorkerFunc workerFunc = nullptr;
  void* workerArg = nullptr;
  uint64_t afterMilliSecs = 0;
  CallbackFunc cb = nullptr;
  void* cbarg = nullptr;
  CpuQueue cbQid;
  GlobalDispatchWA globWA = {};
};

struct SecurityWA {
  CompressionWA compressionwa;
  bool isEncrypt = false;
  const Key* key = nullptr;
  std::span<const iovec> inIov, outIov;
  iovec inBuf = {}, outBuf = {};  // of the forms that take one buffer
  int* retlen = nullptr;
};

class Compression {
 public:
  static constexpr int MaxBGThreads = 5;
  static constexpr size_t MinLenForCtxSwitch = 16384;  // up to so many bytes are not handed over

  // Before the first job. The threads serve the instance's compression queues until the process
  // ends; those that run already are shared. A null name is that of the calling thread.
  void Initialize(int numThreads, const char* processName, int instanceId, bool isYorm);
  void SetProcessName(const char* name);

  int numThreads() const { return numThreads_; }
  static int ThreadsOf(int instanceId);  // that have been started
  uint64_t InFlightOps() const;          // jobs that the threads have yet to finish

  // As Compressor::Compress, with its negative errors.
  void Compress(uint32_t type, const void* in, uint32_t length, std::span<const iovec> out,
                uint16_t* compressedLength, uint32_t* checksum, CallbackFunc cb, void* cbarg,
                CompressionWA* wa);
  // As Compressor::Decompress, with positive errors. EBADE when the input has another checksum.
  void Decompress(uint32_t type, std::span<const iovec> in, void* out, uint32_t length,
                  CallbackFunc cb, void* cbarg, CompressionWA* wa);
  void DecompressAndVerifyCRC(uint32_t type, std::span<const iovec> in, void* out, uint32_t length,
                              uint32_t crc, CallbackFunc cb, void* cbarg, CompressionWA* wa);

  // Tells the size in any case; ENOMEM when the buffer is smaller.
  void SerializeResponse(const google::protobuf::MessageLite* message, std::span<uint8_t> buffer,
                         uint32_t* size, CallbackFunc cb, void* cbarg, CompressionWA* wa);

  // As those of DataEncryption. `in` and `out` are each one iovec, or both spans of them.
  template <class Buffers>
  void Encrypt(const Key* key, Buffers in, Buffers out, int* length, CallbackFunc cb, void* cbarg,
               SecurityWA* wa) {
    EncryptDecryptCommon(true, key, in, out, length, cb, cbarg, wa);
  }
  template <class Buffers>
  void Decrypt(const Key* key, Buffers in, Buffers out, int* length, CallbackFunc cb, void* cbarg,
               SecurityWA* wa) {
    EncryptDecryptCommon(false, key, in, out, length, cb, cbarg, wa);
  }
  void EncryptDecryptCommon(bool encrypt, const Key* key, iovec in, iovec out, int* length,
                            CallbackFunc cb, void* cbarg, SecurityWA* wa);
  void EncryptDecryptCommon(bool encrypt, const Key* key, std::span<const iovec> in,
                            std::span<const iovec> out, int* length, CallbackFunc cb, void* cbarg,
                            SecurityWA* wa);

  void RunWorker(void* arg, WorkerFunc work, CallbackFunc cb, void* cbarg, CompressionWA* wa);
  // The same after a delay. Without threads it passes on the poster's queue, or in the call.
  void AddTimed(uint64_t delayMillis, void* arg, WorkerFunc work, CallbackFunc cb, void* cbarg,
                CompressionWA* wa);

 private:
  void Post(CompressionWA* wa, WorkerFunc work, void* arg, CallbackFunc cb, void* cbarg,
            bool isSmall, uint64_t delayMillis = 0);

  int instanceId_ = 0;
  int numThreads_ = 0;
  char processName_[16] = {};
  std::array<std::atomic<uint64_t>, kMaxCpuQueues> numCalls_ = {};  // by the poster's queue
};

}  // namespace kivo::fs
