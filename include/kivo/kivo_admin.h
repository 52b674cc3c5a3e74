// Administration for C++ programs: snapshots, containers and what they hold, tiered data, files
// without names, tickets of servers.
//
//   hdfsFS fs = hdfsConnect("default", 0);
//   kivo::fs::KivClient* client = kivo::fs::GetClientOfFS(fs);
//   kivo::fs::SnapshotList snapshots;
//   int err = kivo::fs::GetSnapshotList(client, cid, &snapshots);
//
// A container is known by its number, which the fids of its files begin with: a volume's first one
// holds its root directory. The messages are those of fs/proto/common.proto, diva.proto and
// fileserver.proto, which a program compiles as libdb.h tells.
//
// Any thread may call anything. Results are 0 or an error number; EINVAL for an argument that is
// missing, and EDEADLK in a callback for what would have to wait. Without another user's name, the
// calling thread's user asks, which is the connection's since GetClientOfFS.
#ifndef KIVO_ADMIN_H_
#define KIVO_ADMIN_H_

#include <cstdint>

#include "kivo_daemon.h"
#include "libdb.h"

namespace kivo::fs {

class AdviseFileRequest;
class ContainerVcdListRequest;
class ContainerVcdListResponse;
class ContainerVcdStatsResponse;
class InodeIteratorCookie;
class InodeListMsg;
class KvStoreMultiOpDBRequest;
class KvStoreMultiOpDBResponse;
class MiniInodeMsg;
class SnapshotList;
class TieredAuditRequest;
class TieredAuditResponse;
class TieredDataPurgeRequest;
enum ServerKeyType : int;

namespace diva {
class ContainersInfo;
}

#pragma GCC visibility push(default)

// ---- Snapshots. Their files are read by path, where the cluster shows its snapshots. The
// cluster's own tools remove them, and tell a volume's number.

// Makes one of the volume whose first container is `rootCid`, in the name of that user. EEXIST when
// there is one of that name. `volume` is for the log; an `expirationTime` of 0 is none.
int createSnapshot(KivClient* client, const char* volume, int volId, uint32_t rootCid,
                   const char* snapshot, bool mirrorSnapshot, int64_t expirationTime,
                   const char* username);
// Appends the snapshots of a container, and last the container itself, with the `snapid` 1.
int GetSnapshotList(KivClient* client, uint32_t cid, SnapshotList* snapshots);

// ---- Containers. Each listing gives a page; the caller asks on until there is no more.

// From the file number `startInum` on: the next page begins behind the last `cinum`. *count tells
// for how many records `inodes` has room, and then how many there are.
int GetInodesLight(KivClient* client, uint32_t cid, uint64_t startInum, uint32_t* count, bool* eof,
                   MiniInodeMsg* inodes);
// The same with attributes, as they were in the snapshot with the container `snapCid` unless that
// is 0. The cookie is empty at first, and moves on.
int GetInodes(KivClient* client, uint32_t cid, uint32_t snapCid, InodeIteratorCookie* cookie,
              bool* eof, InodeListMsg* inodes);
// At most *numCids containers of a volume from *startCid on, which both are updated. Their numbers
// go into `cids`, or with `needTirnGwInfo` their records to the end of `containers`.
int GetContainerList(KivClient* client, int volId, bool needTirnGwInfo, int* cids, int* numCids,
                     diva::ContainersInfo* containers, int* startCid, bool* hasMore);
// That of which a snapshot's container was made; any other is its own. 0 with an error.
uint32_t GetRWContainerId(KivClient* client, uint32_t cid, int* err);

// ---- Tiered data of a container

int GetVcdListFromContainer(KivClient* client, ContainerVcdListRequest* request,
                            ContainerVcdListResponse* response);
int GetContainerVcdStats(KivClient* client, uint32_t cid, ContainerVcdStatsResponse* response);
int GetOffloadReadCookie(KivClient* client, uint32_t cid, uint64_t* cookie);  // begins an offload
// ESTALE when the server names containers that are stale. *numStale tells for how many of them
// there is room, and then how many there are, which may be more.
int SendTieredDataPurgeReq(KivClient* client, uint32_t rwCid, TieredDataPurgeRequest* request,
                           uint32_t* staleCids, int* numStale);
int SendTieredAuditReq(KivClient* client, TieredAuditRequest* request,
                       TieredAuditResponse* response);

// ---- For programs that move many files with threads of their own. One hands the fids over, others
// take them in batches of up to 4 of one container, and tell how many they have done.

int newPendingFids(KivClient* client, const FuseFid* fids, int numFids, bool lastSetOfFids,
                   bool stopPrinter);
// Waits for fids, which has room for 4. *numFids is 0 after the last.
int getNextBatch(KivClient* client, FuseFid* fids, int* numFids);
void newCompletedFidCount(KivClient* client, int count);
void getFileTransferStats(KivClient* client, int* completedFids, int* numPendingFidsTotal,
                          int* currPendingFids, bool* stopPrinter);
// Prints the progress every second until it is told to stop, "5 completed/2 queued/10 total". The
// second is the entry of a thread whose argument is the client.
void printerThread(KivClient* client);
void* printerThreadStatic(void* client);
void setNumChunks(KivClient* client, int numChunks);  // the total that it shows

// ---- Files without a name

// The server deletes it after two hours, unless it is confirmed by then.
int CreateDanglingWithTimeout(KivClient* client, uint32_t cid, uint32_t chunkSize, FuseFid* fid);
int CreateConfirm(KivClient* client, const FuseFid* fid);
// Frees these clusters of 64 KiB, the last one included.
int PunchHole(KivClient* client, const FuseFid* fid, uint32_t firstCluster, uint32_t lastCluster,
              FuseFileAttr* attr);

// ---- Requests that name a file by its fid. Their `creds` are filled in.

// Inserts, updates and deletes entries of a key-value store, such as that of a KVTable.
int SendKVStoreMultiOpDBRequest(KivClient* client, KvStoreMultiOpDBRequest* request,
                                KvStoreMultiOpDBResponse* response);
// Tells a server of the container `rwCid` which ranges will be read soon, or no more.
int AdviseFidForRanges(KivClient* client, uint32_t rwCid, AdviseFileRequest* request);

// ---- For services of the cluster's own hosts

// Whether this process's requests say that it is privileged. KIVO_DAEMON=velmoran turns that on.
void enablePrivilegedProcessAccess(bool enable);

// ---- For services of a secure cluster

// Reads the tickets of clusters that are new in conf/kivoserverticket.
int AddNewKivoServerTicketEntries();
// Fetch a server key, or a ticket for another cluster, in a callback that gni.h marks with [Q]. The
// bindings are those of getBinding, to the servers of the cluster's location service. The callback
// comes on the same queue, or at once when there is nothing to fetch: with 0, 1 when this process
// may not have it, 30 when no server answered, or another error.
void PopulateKivoServerKey(const uint64_t* bindings, int numBindings, const char* cluster,
                           bool checkKeyPresence, CallbackFunc cb, void* arg);
void PopulateKivoServerTicket(const uint64_t* bindings, int numBindings, const char* cluster,
                              const char* targetCluster, ServerKeyType type, CallbackFunc cb,
                              void* arg);

#pragma GCC visibility pop

}  // namespace kivo::fs

#endif  // KIVO_ADMIN_H_
