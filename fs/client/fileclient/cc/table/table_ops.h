// The requests of TableClient that somebody awaits. What they are given stays until they have
// ended.
#pragma once

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/table/table_client.h"

namespace kivo::fs::ops {

Task<int> OpenTable(Op& op, std::string_view path, InodeRef* table,
                    std::string* trailpath = nullptr);
Task<int> ListColumnFamily(Op& op, Fid table, bool wantAces, bool wantBasicStats,
                           ColumnFamilyScanResponse* resp);
Task<int> GetTableAttr(Op& op, Fid table, bool wantUpstreams, bool wantLcFields,
                       GetTableSchemaResponse* resp);
// Ends a call whose reply said that the cached schema is old. An operation of its own refreshes the
// schema, one at a time for each table. This waits for it, since the answer at hand may have new
// families, and a call that was refused may be made again; but no longer than a second after its
// start: a silent server keeps nobody from what others have answered. If there is no new schema
// then, the next reply asks for it again.
Task<int> RefreshOldSchema(Op& op, Inode& table);
Task<int> GetTabletsRPC(Op& op, Inode& table, StringRef key, uint32_t numFids,
                        TabletLookupResponse* resp);
Task<int> LookupTabletRPC(Op& op, Inode& table, StringRef key, TabletEntry* tablet, bool isIncrBL);
Task<int> DBGetRPC(Op& op, Inode& table, Fid tablet, GetRequest* req, GetResponse* resp, iovec* iov,
                   Arena* allocator);
Task<int> DBMultiTabletGetRPC(Op& op, Inode& table, MultiTabletGetRequest* req,
                              MultiTabletGetResponse* resp, IovArray* iovArray, Arena* allocator,
                              RpcBinding* binding);
Task<int> DBPutRPC(Op& op, Inode& table, Fid tablet, PutRequest* req, PutResponse* resp,
                   std::span<const iovec> rows);
Task<int> DBIncrementRPC(Op& op, Inode& table, Fid tablet, IncrementRequest* req,
                         IncrementResponse* resp);
Task<int> DBCheckAndPutRPC(Op& op, Inode& table, Fid tablet, CheckAndPutRequest* req,
                           CheckAndPutResponse* resp);
Task<int> DBAppendRPC(Op& op, Inode& table, Fid tablet, AppendRequest* req, AppendResponse* resp);
Task<int> DBScanRPC(Op& op, Inode& table, Fid tablet, ScanRequest* req, ScanResponse* resp,
                    std::span<RpcBinding* const>* outBindings, ScanBuffer* buffer);
Task<int> SkarelMessageFetchRPC(Op& op, RpcBinding* binding, MessageFetchRequest* req,
                                MessageFetchResponse* resp, std::vector<ScanBuffer>* buffers);
Task<int> SkarelHeartbeat(Op& op, RpcBinding* binding, HeartbeatRequest* req,
                          HeartbeatResponse* resp);
// To the tablet that the request names.
Task<int> InitProducerID(Op& op, Inode& stream, InitPIDRequest* req, InitPIDResponse* resp);
// Between the request's keys, which it changes. Without the servers of the last tablet.
Task<int> SkarelTopicFeedStat(Op& op, Inode& stream, TopicFeedStatRequest* req,
                              TopicFeedStatInfo* stat);

}  // namespace kivo::fs::ops
