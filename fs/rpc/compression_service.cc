/*
 * Runs compression, decompression, serialization, encryption and callers' own work, either in the
 * call or on background threads. Each public operation fills the caller's record and passes it to
 * Post, which picks the place. A handed-over job goes to a thread's dispatcher queue, where the
 * work function stores its outcome in the record's err, and the callback then travels back to the
 * poster's queue. Threads and in-flight counters belong to the process and are shared by all
 * Compression objects of an instance, so Initialize has to come before the first job.
 */
#include "fs/rpc/compression_service.h"

#include <google/protobuf/message_lite.h>

#include <cerrno>
#include <mutex>
#include <string>

#include "fs/common/compress/checksum.h"
#include "fs/common/compress/compress.h"
#include "fs/common/memory/iov.h"
#include "fs/common/security/data_encryption.h"
#include "fs/common/thread.h"
#include "fs/common/thread_local_store.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

constexpr int kFirstQueue = GlobalDispatch::CpuQ_Compress1;

// How many threads an instance has. They are numbered from 0 without gaps, and thread k serves
// queue kFirstQueue + k.
std::atomic<int> g_started[kMaxInstances];
std::atomic<uint64_t> g_inflightOps[kMaxInstances][Compression::MaxBGThreads];

// ---- The work

// Compressor joins and splits vectors for one chunk at most; larger jobs get a flat buffer here.
bool NeedsFlatBuffer(const CompressionWA& wa) {
  // Either side may be the large one, so the bigger of the flat length and the vector's total
  // decides.
  return wa.iov.size() > 1 && std::max<size_t>(wa.buflen, SizeOf(wa.iov)) > CompressChunkSize;
}

void DoCompress(void* arg, CompressorScratchMem* scratch) {
  auto& wa = *static_cast<CompressionWA*>(arg);
  const bool flat = NeedsFlatBuffer(wa);
  const iovec room = {scratch, sizeof *scratch};  // holds the largest input that is taken
  uint16_t length = 0;
  wa.err = Compressor::Compress(wa.compressionType, wa.buf, wa.buflen,
                                flat ? std::span(&room, 1) : wa.iov, &length, wa.crcOut);
  // With the flat buffer the compressor saw more room than the caller gave, so the caller's limit
  // is checked here, before anything is copied out. On an error *retlen is left alone.
  if (!wa.err && length > SizeOf(wa.iov)) wa.err = -E2BIG;
  if (wa.err) return;
  if (wa.retlen) *wa.retlen = length;
  if (!flat) return;
  IOVHandler out;
  out.Init(wa.iov, length);
  out.CopyIn(scratch, length, 0);
}

void DoDecompress(void* arg, CompressorScratchMem* scratch) {
  auto& wa = *static_cast<CompressionWA*>(arg);
  // The checksum covers the compressed bytes, so damaged input is refused before anything is
  // written to buf.
  if (wa.verifyCRC && XorCrc32::Compute(wa.iov) != wa.crc) {
    wa.err = EBADE;
    return;
  }
  std::span<const iovec> in = wa.iov;
  const iovec joined = {scratch,
                        std::min(SizeOf(in), sizeof *scratch)};  // longer ones are never made
  if (NeedsFlatBuffer(wa)) {
    IOVHandler pieces;
    pieces.Init(in, joined.iov_len);
    pieces.CopyOut(scratch, joined.iov_len, 0);
    in = {&joined, 1};
  }
  // Turns the compressor's negative errors into positive ones and any other result into 0: -5
  // becomes 5, 4096 becomes 0.
  wa.err = std::max(0, -Compressor::Decompress(wa.compressionType, in, wa.buf, wa.buflen));
}

void DoSerialize(void* arg, CompressorScratchMem*) {
  auto& wa = *static_cast<CompressionWA*>(arg);
  // This call also caches the sizes that SerializeWithCachedSizesToArray relies on, so the message
  // must not change between the two.
  const size_t size = wa.msgObj->ByteSizeLong();
  *wa.actualLen = size;
  if (size > wa.buflen) {
    wa.err = ENOMEM;
  } else {
    wa.msgObj->SerializeWithCachedSizesToArray(wa.buf);
  }
}

void EncryptDecryptWorker(void* arg, CompressorScratchMem*) {
  auto& wa = *static_cast<SecurityWA*>(arg);
  // The argument is the whole SecurityWA, but the outcome goes into the embedded record, the one
  // that was posted and whose err the callback receives.
  wa.compressionwa.err = wa.isEncrypt
                             ? DataEncryption::Encrypt(*wa.key, wa.inIov, wa.outIov, wa.retlen)
                             : DataEncryption::Decrypt(*wa.key, wa.inIov, wa.outIov, wa.retlen);
}

// ---- Running it

void Work(CompressionWA* wa) {
  using Idle = ThreadLocalStore<std::unique_ptr<CompressorScratchMem>>;
  // Taken from its place: the work may post another job that runs at once.
  auto scratch = Idle::getLocalStore() ? std::move(*Idle::getLocalStore()) : nullptr;
  // Left uninitialized, and a reused buffer still holds the last job's bytes, so a work function
  // must not expect zeros.
  if (!scratch) scratch = std::make_unique_for_overwrite<CompressorScratchMem>();
  wa->workerFunc(wa->workerArg, scratch.get());
  *Idle::createLocalStore() = std::move(scratch);
}

// Runs a job on the current thread. Post does not count such jobs as in flight, so no counter is
// lowered. The record is not touched after the callback, which may therefore reuse it.
void RunHere(void* arg, int) {
  auto* wa = static_cast<CompressionWA*>(arg);
  Work(wa);
  if (wa->cb) wa->cb(wa->cbarg, wa->err);
}

// Runs a job on its background thread. Once the callback has been handed over, the poster may
// reuse the record, so nothing after that point reads it. If the poster's queue is not served, the
// callback runs right here.
void HandleCompressionWork(void* arg, int) {
  auto* wa = static_cast<CompressionWA*>(arg);
  const CallbackFunc cb = wa->cb;
  Work(wa);
  if (cb && GlobalDispatch::IsServed(wa->cbQid.queue)) {
    GlobalDispatch::ExecuteAt(wa->cbQid.instance, wa->cbQid.queue, cb, wa->cbarg, wa->err,
                              &wa->globWA);
  } else if (cb) {
    cb(wa->cbarg, wa->err);
  }
  // The counter is found from this thread's own queue rather than from the record. It drops after
  // the handover, so a callback may run while its job still counts as in flight.
  const CpuQueue mine = MyCpuQueue();
  g_inflightOps[mine.instance][mine.queue - kFirstQueue]--;
}

// Sets the timer from the thread that the job was counted for, because HandleCompressionWork
// lowers the counter of the queue it runs on.
void HandleAddTimed(void* arg, int) {
  auto* wa = static_cast<CompressionWA*>(arg);
  GlobalDispatch::AddTimed(wa->afterMilliSecs, HandleCompressionWork, wa, 0, &wa->globWA);
}

// The flat side is input for DoCompress, which is why const is cast away here, and output for the
// other work functions.
void Describe(CompressionWA* wa, uint32_t type, const void* flat, uint32_t length,
              std::span<const iovec> compressed) {
  wa->compressionType = type;
  wa->buf = static_cast<uint8_t*>(const_cast<void*>(flat));
  wa->buflen = length;
  wa->iov = compressed;
}

}  // namespace

void Compression::Initialize(int numThreads, const char* processName, int instanceId, bool isYorm) {
  // One lock for all objects: two callers at once could otherwise both start thread k and bind two
  // threads to one queue.
  static std::mutex starting;
  std::lock_guard lock(starting);
  instanceId_ = instanceId;
  SetProcessName(processName);
  numThreads = std::clamp(numThreads, 0, MaxBGThreads);
  // Starts only what is missing. With 3 running, a request for 5 starts threads 3 and 4, and a
  // request for 2 starts none. The count rises only after a successful start, so a failure leaves
  // numThreads_ at what really runs.
  for (int k = g_started[instanceId]; k < numThreads; k = ++g_started[instanceId]) {
    const std::string owner = isYorm ? "yorm" + std::to_string(instanceId) + "." : processName_;
    const int err = StartThread((owner + "Compr" + std::to_string(k)).c_str(), [=] {
      GlobalDispatch::SetMyCpuQid(kFirstQueue + k, instanceId);
      for (;;) GlobalDispatch::Dispatch(true);
    });
    if (rpctrace::SystemError("compression thread", err)) break;
  }
  numThreads_ = std::min(numThreads, ThreadsOf(instanceId));
}

// A null name keeps one that was set before, and the calling thread's name is taken only if there
// is none. Longer names are cut to 15 characters.
void Compression::SetProcessName(const char* name) {
  if (name) {
    snprintf(processName_, sizeof processName_, "%s", name);
  } else if (!*processName_) {
    pthread_getname_np(pthread_self(), processName_, sizeof processName_);
  }
}

int Compression::ThreadsOf(int instanceId) { return g_started[instanceId]; }

// Includes jobs that other objects posted to the same threads. The counters are read one after
// another, so the sum is no snapshot while jobs are moving.
uint64_t Compression::InFlightOps() const {
  uint64_t sum = 0;
  for (int k = 0; k < numThreads_; k++) sum += g_inflightOps[instanceId_][k];
  return sum;
}

void Compression::Post(CompressionWA* wa, WorkerFunc work, void* arg, CallbackFunc cb, void* cbarg,
                       bool isSmall, uint64_t delayMillis) {
  const CpuQueue poster = MyCpuQueue();
  wa->err = 0;
  wa->workerFunc = work;
  wa->workerArg = arg;
  wa->afterMilliSecs = delayMillis;
  wa->cb = cb;
  wa->cbarg = cbarg;
  wa->cbQid = poster;
  const bool served = GlobalDispatch::IsServed(poster.queue);
  // An undelayed job runs in the call if there are no threads, if it is small, or if the poster
  // has no served queue for the callback to return to.
  if (delayMillis == 0 && (numThreads_ == 0 || isSmall || !served)) return RunHere(wa, 0);
  if (numThreads_ == 0) {
    if (served) return GlobalDispatch::AddTimed(delayMillis, RunHere, wa, 0, &wa->globWA);
    std::this_thread::sleep_for(std::chrono::milliseconds(delayMillis));
    return RunHere(wa, 0);
  }
  // Round robin for each posting queue. With 3 threads the first jobs go to threads 1, 2, 0 and 1.
  int thread = ++numCalls_[poster.queue] % numThreads_;
  const int own = poster.queue - kFirstQueue;
  // A delayed job posted by one of this object's own threads stays on that thread.
  if (delayMillis && poster.instance == instanceId_ && own >= 0 && own < numThreads_) thread = own;
  // Counted before the handover, since the thread could finish first and take the unsigned counter
  // below zero.
  g_inflightOps[instanceId_][thread]++;
  GlobalDispatch::ExecuteAt(instanceId_, kFirstQueue + thread,
                            delayMillis ? HandleAddTimed : HandleCompressionWork, wa, 0,
                            &wa->globWA);
}

void Compression::Compress(uint32_t type, const void* in, uint32_t length,
                           std::span<const iovec> out, uint16_t* compressedLength,
                           uint32_t* checksum, CallbackFunc cb, void* cbarg, CompressionWA* wa) {
  Describe(wa, type, in, length, out);
  wa->retlen = compressedLength;
  wa->crcOut = checksum;
  Post(wa, DoCompress, wa, cb, cbarg, length <= MinLenForCtxSwitch);
}

void Compression::Decompress(uint32_t type, std::span<const iovec> in, void* out, uint32_t length,
                             CallbackFunc cb, void* cbarg, CompressionWA* wa) {
  // The expanded length, not the compressed one, decides whether the job is small.
  Describe(wa, type, out, length, in);
  wa->verifyCRC = false;
  Post(wa, DoDecompress, wa, cb, cbarg, length <= MinLenForCtxSwitch);
}

void Compression::DecompressAndVerifyCRC(uint32_t type, std::span<const iovec> in, void* out,
                                         uint32_t length, uint32_t crc, CallbackFunc cb,
                                         void* cbarg, CompressionWA* wa) {
  Describe(wa, type, out, length, in);
  wa->verifyCRC = true;
  wa->crc = crc;
  // Never treated as small, so even a short block is handed over when there are threads.
  Post(wa, DoDecompress, wa, cb, cbarg, false);
}

void Compression::SerializeResponse(const google::protobuf::MessageLite* message,
                                    std::span<uint8_t> buffer, uint32_t* size, CallbackFunc cb,
                                    void* cbarg, CompressionWA* wa) {
  Describe(wa, 0, buffer.data(), std::min<size_t>(buffer.size(), INT32_MAX), {});
  wa->msgObj = message;
  wa->actualLen = size;
  Post(wa, DoSerialize, wa, cb, cbarg, false);
}

void Compression::EncryptDecryptCommon(bool encrypt, const Key* key, iovec in, iovec out,
                                       int* length, CallbackFunc cb, void* cbarg, SecurityWA* wa) {
  // The spans made below must stay valid until the job is done, so the iovecs are copied from the
  // parameters into the record.
  wa->inBuf = in;
  wa->outBuf = out;
  EncryptDecryptCommon(encrypt, key, std::span(&wa->inBuf, 1), std::span(&wa->outBuf, 1), length,
                       cb, cbarg, wa);
}

void Compression::EncryptDecryptCommon(bool encrypt, const Key* key, std::span<const iovec> in,
                                       std::span<const iovec> out, int* length, CallbackFunc cb,
                                       void* cbarg, SecurityWA* wa) {
  wa->isEncrypt = encrypt;
  wa->key = key;
  wa->inIov = in;
  wa->outIov = out;
  wa->retlen = length;
  Post(&wa->compressionwa, EncryptDecryptWorker, wa, cb, cbarg, SizeOf(in) <= MinLenForCtxSwitch);
}

void Compression::RunWorker(void* arg, WorkerFunc work, CallbackFunc cb, void* cbarg,
                            CompressionWA* wa) {
  Post(wa, work, arg, cb, cbarg, false);
}

void Compression::AddTimed(uint64_t delayMillis, void* arg, WorkerFunc work, CallbackFunc cb,
                           void* cbarg, CompressionWA* wa) {
  // Post takes 0 to mean no delay, so the shortest delay is 1.
  Post(wa, work, arg, cb, cbarg, false, std::max<uint64_t>(delayMillis, 1));  // never in the call
}

}  // namespace kivo::fs
