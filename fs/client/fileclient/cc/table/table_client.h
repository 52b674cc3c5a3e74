// The client's requests about tables, and about streams, which are stored in tables.
//
// Each waits for its server and returns 0, the server's status, an error of the transport, or the
// negated error of finding no server at all (-ENODEV). The caller fills the request but for what is
// told here. A tablet that has split or moved answers ERANGE or ESTALE: see table/reroute.h.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/common/callback.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class Arena;
class Inode;
class InodeRef;
class IovArray;
class Op;
class RpcBinding;
struct KivClntFileAttr;
struct ScanBuffer;  // table/row_data.h
struct TabletEntry;

class AppendRequest;
class AppendResponse;
class CheckAndPutRequest;
class CheckAndPutResponse;
class ColumnFamilyScanResponse;
class GetRequest;
class GetResponse;
class GetTableOpenAttrsResponse;
class GetTableSchemaResponse;
class HeartbeatRequest;
class HeartbeatResponse;
class ImportBucketRequest;
class ImportBucketResponse;
class ImportSegmentRequest;
class ImportSegmentResponse;
class IncrementRequest;
class IncrementResponse;
class InitPIDRequest;
class InitPIDResponse;
class JoinGroupRequest;
class JoinGroupResponse;
class KvStoreMultiOpDBRequest;
class KvStoreMultiOpDBResponse;
class MessageFetchRequest;
class MessageFetchResponse;
class MultiTabletGetRequest;
class MultiTabletGetResponse;
class PutRequest;
class PutResponse;
class ScanRequest;
class ScanResponse;
class SubscriptionRequest;
class SubscriptionResponse;
class SubscriptionUpdateAck;
class TabletLookupResponse;
class TabletStatResponse;
class TopicFeedStatInfo;
class TopicFeedStatRequest;
class TopicFeedStatResponse;
class UpdateAndGetRequest;
class UpdateAndGetResponse;
enum CompactionConfig : int;

using ClientScanRpcWA = Op;

class TableClient : public Capability<TableClient> {
 public:
  // ==== Opening (open.cc). The table comes with a schema that is fresh enough. Close flushes its
  // puts and reports those that were lost; without puts of its own a caller just drops the
  // reference.

  // EINVAL for what is no table. `trailpath` as for LookupFid.
  [[nodiscard]] int OpenTable(std::string_view path, InodeRef* table,
                              std::string* trailpath = nullptr);
  // Valid attributes in `fidAttr` spare a request; else it receives them.
  [[nodiscard]] int OpenTableWithFid(const Fid& fid, InodeRef* table,
                                     KivClntFileAttr* fidAttr = nullptr, bool forceRefresh = false);
  // The directory that holds the last name of a path. EINVAL for a path without a slash.
  [[nodiscard]] int GetParentFid(std::string_view path, Fid* pfid, KivClntFileAttr* fattr,
                                 std::string* trailpath = nullptr);

  // Whether the table lies in a snapshot or a mirror.
  bool VerifySnapshotInode(const Inode& table) const;
  // The master of the fid's container. EAGAIN while it is known to be down.
  [[nodiscard]] int GetMasterServerId(const Fid& fid, RpcBinding** outBinding);

  // ==== What a table is made of (meta_requests.cc). Nothing here is cached.

  [[nodiscard]] int FetchOpenTableAttrs(const Fid& table, bool wantBasicAttrs, bool wantBasicStats,
                                        GetTableOpenAttrsResponse* resp);
  // The families are in `cfattrlist`, whichever list the server used.
  [[nodiscard]] int ListColumnFamily(const Fid& table, bool wantAces, bool wantBasicStats,
                                     ColumnFamilyScanResponse* resp);
  [[nodiscard]] int GetTableAttr(const Fid& table, bool wantUpstreams, bool wantLcFields,
                                 GetTableSchemaResponse* resp);
  // What the servers last said of their stream formats.
  std::atomic<bool> dbStreamsV6SupportEnabled_ = false;
  std::atomic<bool> dbStreamsV6dot1SupportEnabled_ = false;

  // Up to so many tablets, from the one that holds the key on. All of them: table/tablet_map.h.
  [[nodiscard]] int GetTabletsRPC(Inode& table, StringRef key, uint32_t numFids,
                                  TabletLookupResponse* resp);
  [[nodiscard]] int LookupTabletRPC(Inode& table, StringRef key, TabletEntry* tablet,
                                    bool isIncrBL = false);
  [[nodiscard]] int LookupPartitionRPC(Inode& table, TabletEntry* tablet);
  [[nodiscard]] int TabletStat(const Fid& tablet, TabletStatResponse* resp);

  // ==== Rows (row_requests.cc)
  //
  // These set the request's tablet. Credentials that it has already are kept. The rows' bytes
  // follow the messages, encrypted if the table asks for it. EPROTO for a reply whose bytes are not
  // those that its message describes, E2BIG for a request that no server can take.

  // *iov is the rows' bytes, in the arena; every row's `offset` and lengths lie within it.
  [[nodiscard]] int DBGetRPC(Inode& table, const Fid& tablet, GetRequest* req, GetResponse* resp,
                             iovec* iov, Arena* allocator);
  // One try, of a request that is complete. The array, empty before, gets a vector for each
  // response. -ENOENT without a binding.
  [[nodiscard]] int DBMultiTabletGetRPC(Inode& table, MultiTabletGetRequest* req,
                                        MultiTabletGetResponse* resp, IovArray* iovArray,
                                        Arena* allocator, RpcBinding* binding);

  // `outBindings` may be null; else it receives all ways to the tablet's master, or none.
  [[nodiscard]] int DBScanRPC(Inode& table, const Fid& tablet, ScanRequest* req, ScanResponse* resp,
                              std::span<RpcBinding* const>* outBindings, ScanBuffer* buffer);
  // The same without waiting. All it is given stays until the callback, which may come at once.
  void DBScanAsync(Inode& table, const Fid& tablet, ScanRequest* req, ScanResponse* resp,
                   std::span<RpcBinding* const>* outBindings, ScanBuffer* buffer, CallbackFunc cb,
                   void* cbarg, ClientScanRpcWA* wa);
  static int ScanRespStatus(const ScanResponse* resp);  // -1 for null

  // What became of each row is for the caller to read.
  [[nodiscard]] int DBPutRPC(Inode& table, const Fid& tablet, PutRequest* req, PutResponse* resp,
                             std::span<const iovec> rows);

  // These change a row in a way that must not happen twice, so they are never sent again after a
  // try that may have been carried out: they fail with its error then. They always go out in the
  // calling thread's name.
  [[nodiscard]] int DBIncrementRPC(Inode& table, const Fid& tablet, IncrementRequest* req,
                                   IncrementResponse* resp);
  [[nodiscard]] int DBCheckAndPutRPC(Inode& table, const Fid& tablet, CheckAndPutRequest* req,
                                     CheckAndPutResponse* resp);
  [[nodiscard]] int DBAppendRPC(Inode& table, const Fid& tablet, AppendRequest* req,
                                AppendResponse* resp);
  // EINVAL for a request without rows.
  [[nodiscard]] int DBUpdateAndGetRPC(Inode& table, const Fid& tablet, UpdateAndGetRequest* req,
                                      UpdateAndGetResponse* resp, std::span<const iovec> rows);
  // With `wasOpen` it may happen twice. That is set when the row may have been changed by a try
  // that has no answer.
  [[nodiscard]] int DBJsonUpdateAndGetRPC(Inode& table, const Fid& tablet, UpdateAndGetRequest* req,
                                          UpdateAndGetResponse* resp, std::span<const iovec> rows,
                                          bool* wasOpen = nullptr);

  // ==== Streams (stream_requests.cc). All but the first fill in the credentials.

  // One try each, -ENOENT without a binding. The list, empty before, gets a buffer for each
  // response, fit for Scanner::UpdateScanAheadBuffer. EINVAL for bytes that the message does not
  // describe.
  [[nodiscard]] int SkarelMessageFetchRPC(RpcBinding* binding, MessageFetchRequest* req,
                                          MessageFetchResponse* resp,
                                          std::vector<ScanBuffer>* buffers);
  [[nodiscard]] int SkarelHeartbeat(RpcBinding* binding, HeartbeatRequest* req,
                                    HeartbeatResponse* resp);

  // To the tablet that holds the key, which they put into the request. They don't drop it when it
  // has moved.
  [[nodiscard]] int SkarelSubscription(Inode& stream, StringRef rowKey, SubscriptionRequest* req,
                                       SubscriptionResponse* resp);
  [[nodiscard]] int SkarelSubscriptionAck(Inode& stream, StringRef rowKey,
                                          SubscriptionUpdateAck* ack);
  [[nodiscard]] int SkarelJoinGroup(Inode& stream, StringRef rowKey, JoinGroupRequest* req,
                                    JoinGroupResponse* resp);

  // For the whole stream, or with a name for one topic.
  [[nodiscard]] int AddLogCompactionEvent(const Fid& stream, CompactionConfig config,
                                          const StringRef* topicName, int topicUniq);

  // Of all feeds in one tablet.
  [[nodiscard]] int SkarelStatFeedsOnTablet(Inode& stream, const Fid& tablet,
                                            TopicFeedStatResponse* resp);
  // Of the one feed in a range of keys, summed over its tablets wherever they move.
  [[nodiscard]] int SkarelTopicFeedStat(Inode& stream, StringRef startKey, StringRef endKey,
                                        TopicFeedStatInfo* stat, bool isPriviligedOp = false);

  // ==== Bulk loads and key-value stores (side_requests.cc)

  [[nodiscard]] int SendSegmentImportRequest(const Fid& tablet, ImportSegmentRequest* req,
                                             ImportSegmentResponse* resp);
  [[nodiscard]] int SendBucketImportRequest(const Fid& tablet, ImportBucketRequest* req,
                                            ImportBucketResponse* resp);
  [[nodiscard]] int SendKVStoreMultiOpDBRequest(const Fid& store, KvStoreMultiOpDBRequest* req,
                                                KvStoreMultiOpDBResponse* resp);
};

}  // namespace kivo::fs
