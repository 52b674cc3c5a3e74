// The entries of gniFileClientCalls, which include/kivo/gni.h describes.
#pragma once

#include <type_traits>

#include "include/kivo/gni.h"

namespace kivo::fs::gateway {

// Takes the function type from the pointer in the table, so a declaration cannot differ from its
// entry. The definition must repeat that very parameter list: with another it would be a separate
// overload, and the function declared here would stay undefined.
#define KIVO_ENTRY(member) std::remove_pointer_t<decltype(GniFileClientCalls::member)>

// start.cc, for gniRpcCalls
int InitSecurity(bool server);

// files.cc
KIVO_ENTRY(fileOpen) Open;
KIVO_ENTRY(openFid) OpenFid;
KIVO_ENTRY(fileClose) Close;
KIVO_ENTRY(fileRead) ReadFile;
KIVO_ENTRY(fileWrite) WriteFile;
KIVO_ENTRY(syncFileAndConfirm) SyncFileAndConfirm;
// The table's member stands in the parentheses and the function behind them. Their names may
// differ: statFid is FidStat here, and statFile is FileStat below.
KIVO_ENTRY(statFid) FidStat;
KIVO_ENTRY(importFileChunks) ImportFileChunks;
KIVO_ENTRY(fetchFids) FetchFids;
KIVO_ENTRY(createDanglingFid) CreateDanglingFid;
KIVO_ENTRY(deleteFid) DeleteDangling;
KIVO_ENTRY(adviseFid) AdviseFid;

// paths.cc
KIVO_ENTRY(statFile) FileStat;
KIVO_ENTRY(pathWalk) PathWalk;
KIVO_ENTRY(getPathFromFid) GetPathFromFid;
KIVO_ENTRY(invalClntCaches) InvalClntCaches;
KIVO_ENTRY(createBucket) CreateS3Bucket;
KIVO_ENTRY(removeBucket) RemoveS3Bucket;
KIVO_ENTRY(createAccount) CreateS3Account;
KIVO_ENTRY(deleteAccount) DeleteS3Account;

// requests.cc
KIVO_ENTRY(sendRequestToYorm) SendRequestToYorm;
KIVO_ENTRY(sendRequestToLocalService) SendRequestToLocalService;
KIVO_ENTRY(getInterfaces) GetInterfaces;
KIVO_ENTRY(getVipInterfaces) GetVipInterfaces;

#undef KIVO_ENTRY

}  // namespace kivo::fs::gateway
