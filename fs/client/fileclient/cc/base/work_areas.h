// The pools from which hosts and the client take the work areas of operations with a callback. Each
// kind of operation has its own, so that the debug service can tell what is in flight.
//
//   Op* wa = AllocateWA(g_asyncWASlabs.pReadVWASlab_);
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

namespace diva {
enum ClientType : int;
}

// A pool is null in a kind of process that has no use for it. Set up once, before any operation.
struct AsyncWASlabs {
  using Slab = CWASlab<Op>;

  // Makes the pools of that kind of process. Those of a daemon's reads and writes keep as many idle
  // work areas as the settings say, all others none.
  void Init(diva::ClientType kind);
  // The operations in flight that have had to wait, with where they last did.
  std::vector<InFlightWork> InFlight() const;

  diva::ClientType client_{4};  // S3
  Slab* createFidWASlab_ = nullptr;
  Slab* asyncOpenFidWASlab_ = nullptr;
  Slab* pathWalkWASlab_ = nullptr;
  Slab* fileStatWASlab_ = nullptr;
  Slab* asyncWriteProcWASlab_ = nullptr;
  Slab* asyncReadWASlab_ = nullptr;
  Slab* syncConfirmWASlab_ = nullptr;
  Slab* createBucketWASlab_ = nullptr;
  Slab* removeBucketWASlab_ = nullptr;
  Slab* createAccountWASlab_ = nullptr;
  Slab* deleteAccountWASlab_ = nullptr;
  Slab* asyncImportFileChunksWASlab_ = nullptr;
  Slab* asyncAdviseFidWASlab_ = nullptr;
  Slab* asyncFetchFidsWASlab_ = nullptr;
  Slab* getPathFromFidWASlab_ = nullptr;
  Slab* deleteFidWASlab_ = nullptr;
  Slab* asyncContainerAssignWASlab_ = nullptr;
  Slab* sendDivaRequestWASlab_ = nullptr;
  Slab* sendRpcToYormWASlab_ = nullptr;
  Slab* openWASlab_ = nullptr;
  Slab* closeWASlab_ = nullptr;
  Slab* kcWriteWASlab_ = nullptr;
  Slab* readLLWASlab_ = nullptr;
  Slab* pReadVWASlab_ = nullptr;
  Slab* readVWASlab_ = nullptr;
  Slab* feReadWASlab_ = nullptr;
  Slab* tieredReadWASlab_ = nullptr;
  Slab* writevLLWASlab_ = nullptr;
  Slab* readPagesWASlab_ = nullptr;
  Slab* openLLWASlab_ = nullptr;
  Slab* setAttrLLWASlab_ = nullptr;
  Slab* statfsLLWASlab_ = nullptr;
  Slab* readLinkLLWASlab_ = nullptr;
  Slab* symLinkLLWASlab_ = nullptr;
  Slab* removeLLWASlab_ = nullptr;
  Slab* lookupLLWASlab_ = nullptr;
  Slab* setXAttrLLWASlab_ = nullptr;
  Slab* accessLLWASlab_ = nullptr;
  Slab* getXAttrLLWASlab_ = nullptr;
  Slab* createLLWASlab_ = nullptr;
  Slab* linkLLWASlab_ = nullptr;
  Slab* closeLLWASlab_ = nullptr;
  Slab* getAttrPathLLWASlab_ = nullptr;
  Slab* removeXAttrLLWASlab_ = nullptr;
  Slab* readdirLLWASlab_ = nullptr;
  Slab* renameLLWASlab_ = nullptr;
  Slab* setAttrSecondaryLLWASlab_ = nullptr;
  Slab* rmdirsWASlab_ = nullptr;
  Slab* mkdirLLWASlab_ = nullptr;
  Slab* getFidOffsetWASlab_ = nullptr;
  Slab* flushLLWASlab_ = nullptr;
  Slab* getAttrSpecialLLWASlab_ = nullptr;
};
extern AsyncWASlabs g_asyncWASlabs;

// Without a pool, from the heap.
inline Op* AllocateWA(AsyncWASlabs::Slab* slab) { return slab ? slab->Allocate() : new Op; }
inline void FreeWA(AsyncWASlabs::Slab* slab, Op* wa) {
  if (slab && wa) return slab->Free(wa);
  delete wa;
}
inline Op* AllocKivClientWriteWA() { return AllocateWA(g_asyncWASlabs.kcWriteWASlab_); }
inline void FreeKivClientWriteWA(Op* wa) { FreeWA(g_asyncWASlabs.kcWriteWASlab_, wa); }

// The work areas of the operations on file data, and of plain requests.
using AdviseFidWA = Op;
using AdviseFileWA = Op;
using AllocateFidWA = Op;
using ContainerAssignWA = Op;
using CreateDanglingWA = Op;
using DivaSendRequestWA = Op;
using FEReadWA = Op;
using FetchFidsWA = Op;
using FileReadWA = Op;
using FlushBuffersWA = Op;
using GetDataIntoCacheWA = Op;
using GetFidForIndexWA = Op;
using GetFidForOffsetWA = Op;
using ImportFileChunksWA = Op;
using KivClientWriteWA = Op;
using PReadVWA = Op;
using PReadWA = Op;
using ReadOverlapsWA = Op;
using ReadPagesWA = Op;
using ReadVWA = Op;
using RefillPageWA = Op;
using SyncFileWA = Op;
using WriteAsyncWA = Op;
using WriteBufferedAsyncWA = Op;
using YormRequestWA = Op;

}  // namespace kivo::fs
