// Tables for C++ programs that encode their rows themselves, such as replication gateways.
//
//   hdfsFS fs = hdfsConnect("default", 0);
//   kivo::fs::KivClient* client = kivo::fs::GetClientOfFS(fs);
//   int err;
//   kivo::fs::InodePlus* table = kivo::fs::OpenTable(client, "/tables/t", &err);
//   err = kivo::fs::PutRow(client, table, 1, &row, vectors, 2, false, nullptr, nullptr);
//   err = kivo::fs::Flush(client, table, 1);
//   err = kivo::fs::CloseInode(client, table, true);
//
// The messages are those of fs/proto/dbserver.proto, installed under share/kivo. A program compiles
// them itself, in that folder, and links them against the libprotobuf-lite that the library uses:
//
//   protoc -I. --cpp_out=OUT fs/proto/*.proto
//
// Any thread may call anything. Results are 0 or an error number, a few of them negated; EINVAL for
// an argument that is missing. An open table belongs to the cluster where its path led, whatever
// client is passed with it.
#ifndef KIVO_LIBDB_H_
#define KIVO_LIBDB_H_

#include <sys/uio.h>

#include <cstdint>

#include "hdfs.h"
#include "streams.h"

namespace kivo::fs {

class CDCInfo;
class ColumnFamily;
class ColumnFamilyScanResponse;
class CompressedRow;
class FidMsg;
class GetTableSchemaResponse;
class InodePlus;
class KivClient;
class TableUpstreamDesc;
struct Stats;

// Tells the outcome of a row, once, on a thread of the library. It may put more rows; a flush that
// would have to wait gives EDEADLK there.
using CallbackFunc = void (*)(void* arg, int err);

// One row: its key, whole in the first vector, and its families' bytes, as `crow` describes them.
// A checksum of 0 is computed. All of it stays the caller's, and stays as it is until the callback
// has come, or without one until a flush has returned.
struct MultiPutOne {
  CompressedRow* crow;
  iovec* iov;
  int niov;
  CallbackFunc cb;  // may be null
  void* cbarg;
};

#pragma GCC visibility push(default)

// The client behind a connection, good as long as that. The calling thread acts for the
// connection's user from now on. Null, with errno set, for a handle that is none.
KivClient* GetClientOfFS(hdfsFS fs);

// Null after an error, which is stored if `perr` is not null. EINVAL for what is no table.
InodePlus* OpenTable(KivClient* client, const char* name, int* perr);
InodePlus* OpenTableWithFid(KivClient* client, FidMsg* fid, int* perr);
// Frees the table in any case. With `flush` it waits for all rows, and tells if any that had no
// callback were lost; without, they are sent within seconds.
int CloseInode(KivClient* client, InodePlus* inode, bool flush);

int ListColumnFamily(KivClient* client, InodePlus* inodep, ColumnFamilyScanResponse* scanResp);
int GetTableAttr(KivClient* client, InodePlus* inodep, GetTableSchemaResponse* schemaResp);
int GetFamilyId(KivClient* client, InodePlus* inodep, const char* cfName);  // 0: there is none
FidMsg* GetPrimaryFid(InodePlus* inodep);  // good while the table is open
bool IsSkarel(InodePlus* inodep);          // it holds a stream

// Buffers a row; `streamId` is any number by which to flush it. After an error the row is not taken
// and its callback does not come: EINVAL when its lengths disagree, EIO, once, when earlier rows
// without a callback were lost. `fakePut` has no effect.
int PutRow(KivClient* client, InodePlus* inodep, uint64_t streamId, CompressedRow* crow, iovec* iov,
           int niov, bool fakePut, CallbackFunc cb, void* cbarg);
// The same for several, up to the first that is refused. That and those behind it are called back
// with the error, inside this call. Without `canWaitForFlush` it waits only while this table has
// too much on its way, not while the process has.
int PutMultiRows(KivClient* client, InodePlus* inodep, uint64_t streamId, MultiPutOne* putList,
                 int listSz, bool fakePut, bool canWaitForFlush);
// Returns when the rows of that stream id are completed, with the first error among them; else with
// that of any earlier row without a callback.
int Flush(KivClient* client, InodePlus* inodep, uint64_t streamId);

// The process's counters; null before its first connection.
Stats* GetClientStats();

// ---- A table's changes as messages of a stream

// A producer of streams.h whose puts tell the servers that they replicate a table. Each value is
// one change: the sizes of a RawChangeData and of its row, 32 bits each in little endian, then
// these two. The row's bytes are those that PutRow takes.
int CreateChangelogProducer(streams_config_t config, streams_producer_t* producer);
// Finds or makes the topic for the changes of the table that `upstream` names by its `tableuuid`,
// and adds the column families that it lacks. `families` ascend by id. With `useExistingTopic`
// there has to be a topic, which may also be one that belongs to no table. Without `upstream` any
// will do.
//   ENOENT  there never was one, with `useExistingTopic`; one that was deleted is made again
//   EEXIST  it belongs to another table; or to none, without `useExistingTopic`
//   EPERM   it would have to be made or changed, and the stream makes no topics by itself
// `cdcInfo` needs a version, from 1 on, and both data types. It is stored when the topic is made or
// changed, and consumers then get the changes as JSON. *topicUniq tells the topic from an earlier
// one of its name. Both may be null.
int MatchAndPossiblyCreateTopic(streams_producer_t producer, const char* topicFullName,
                                const ColumnFamily* families, int numFamilies,
                                const TableUpstreamDesc* upstream, bool useExistingTopic,
                                const CDCInfo* cdcInfo, uint32_t* topicUniq);

#pragma GCC visibility pop

}  // namespace kivo::fs

#endif  // KIVO_LIBDB_H_
