// Requests to stream servers.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/row_data.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/common/errors.h"
#include "fs/proto/skarelserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// Sets no timeout, which is why the heartbeat, with its three seconds, is written out by itself.
constexpr TableProc StreamProc(uint16_t procedure, const char* name, bool movedIsFinal = true) {
  return {SkarelServerProgramId, procedure, name, TableProc::kMasterOrAnyCopy, movedIsFinal};
}

constexpr auto kMessageFetch = StreamProc(MessageFetchProc, "SkarelMessageFetchRPC");
constexpr auto kFeedStat = StreamProc(TopicFeedStatProc, "TopicFeedStat");
// The next one has to leave before the server takes its sender for dead.
constexpr TableProc kHeartbeat = {.program = SkarelServerProgramId,
                                  .procedure = ListenerHeartbeatProc,
                                  .name = "SkarelHeartbeat",
                                  .timeoutSeconds = 3};
constexpr auto kSubscription = StreamProc(ListenerSubscriptionProc, "SkarelSubscription");
constexpr auto kSubscriptionAck = StreamProc(ListenerSubscrUpdateAckProc, "SkarelSubscriptionAck");
constexpr auto kJoinGroup = StreamProc(SkarelJoinGroupProc, "SkarelJoinGroup");
constexpr auto kLogCompaction = StreamProc(LogCompactionEventProc, "AddLogCompactionEvent");
// Alone among these calls in passing false for movedIsFinal.
constexpr auto kInitProducerId = StreamProc(InitPIDProc, "InitProducerID", false);

// Plain messages go straight into the buffers of their responses; encrypted ones by way of a block.
class FetchedMessages final : public RowsIn {
 public:
  // Keeps references to the reply and the buffers, so both must outlive it. The reply is still to
  // be filled at this point and is read only in the methods below.
  FetchedMessages(int numRequests, const MessageFetchResponse& reply,
                  std::vector<ScanBuffer>& buffers)
      : RowsIn(nullptr), numRequests_(numRequests), reply_(reply), buffers_(buffers) {}

  int AfterReply(const char* name) override {
    // The base class goes first, since rows() is used below. Its EPROTO reaches the caller as
    // EINVAL.
    if (int err = RowsIn::AfterReply(name)) return err == EPROTO ? EINVAL : err;
    // Vectors exist if Scatter() has run already, and then the bytes are in their buffers.
    // Otherwise they lie end to end in one block and are copied out here. For lengths 100, 0 and
    // 50 that makes three buffers but two copies, the second from offset 100.
    if (!vectors_.empty()) return 0;
    const byte_t* next = rows().data();
    for (const iovec& vector : Scatter()) {
      memcpy(vector.iov_base, next, vector.iov_len);
      next += vector.iov_len;
    }
    return 0;
  }

 private:
  Described Describe() override {
    // Each response gets a buffer for one request, so a reply with more responses than requests is
    // not described at all.
    if (reply_.responses_size() > numRequests_) return {};
    uint64_t length = 0;
    for (const ScanResponse& response : reply_.responses()) length += PlainLength(response);
    // The key is handed on as a pointer into the reply, not as a copy.
    return {length, reply_.has_msgfetchkey() ? &reply_.msgfetchkey() : nullptr};
  }
  byte_t* Allocate(size_t length) override {
    // Left uninitialised, as it is about to be overwritten. The member owns it because AfterReply
    // still copies from it later.
    block_ = std::make_unique_for_overwrite<byte_t[]>(length);
    return block_.get();
  }
  std::span<const iovec> Scatter() override {
    for (const ScanResponse& response : reply_.responses()) {
      // Made even for an empty response, so that the buffer at index i belongs to response i.
      ScanBuffer& buffer = buffers_.emplace_back();
      buffer.capacity = PlainLength(response);
      if (buffer.capacity == 0) continue;
      buffer.memory = std::make_unique_for_overwrite<byte_t[]>(buffer.capacity);
      buffer.rows = {buffer.memory.get(), buffer.capacity};
      // Points to the separately allocated memory and not to the ScanBuffer, so it stays valid
      // when buffers_ grows and moves its elements.
      vectors_.push_back({buffer.memory.get(), buffer.capacity});
    }
    return vectors_;
  }

  const int numRequests_;
  const MessageFetchResponse& reply_;
  std::vector<ScanBuffer>& buffers_;
  std::vector<iovec> vectors_;
  std::unique_ptr<byte_t[]> block_;
};

int FindTablet(Inode& stream, StringRef key, const char* asker, TabletRef* tablet) {
  const int err = stream.GetTabletEntry(key, tablet);
  if (err != 0) KTRACE(Client, Err, "GetTabletEntry in %s failed with error %d", asker, err);
  return err;
}

// `named` is the request's place for the tablet.
template <class Request, class Reply>
int AskTabletOf(const TableProc& proc, Inode& stream, StringRef key, Request* request,
                FidMsg* named, Reply* reply) {
  // Holds the entry for the whole call, to which its fid is passed. An error from the call is
  // returned without a second lookup.
  TabletRef tablet;
  if (int err = FindTablet(stream, key, proc.name, &tablet)) return err;
  // Needs the lookup to be done, so the caller passes a place inside the request instead of
  // filling it in.
  tablet->fid.Put(named);
  request->clear_creds();
  return CallTableServer(stream.client(), proc, tablet->fid, request, reply);
}

// Not a coroutine: it fills the request at once and returns the task of the call, so the tablet,
// request and reply must live until that has been awaited.
Task<int> StatFeeds(Op& op, Inode& stream, const Fid& tablet, TopicFeedStatRequest* request,
                    TopicFeedStatResponse* reply) {
  // Written anew on each use, because SkarelTopicFeedStat sends the same request to one tablet
  // after another.
  tablet.Put(request->mutable_tabletfid());
  request->set_schemaversion(stream.schemaVersion());
  request->clear_creds();
  return CallTableServer(op, kFeedStat, tablet, request, reply);
}

// Expects the tablets in key order. Sizes add up, the lowest sequence number comes from the first
// tablet and the highest from the last that has one: 0 to 99 and then 100 to 250 give 0 to 250.
void AddFeedStat(const TopicFeedStatInfo& ofTablet, TopicFeedStatInfo* sum) {
  sum->set_physicalsize(sum->physicalsize() + ofTablet.physicalsize());
  sum->set_logicalsize(sum->logicalsize() + ofTablet.logicalsize());
  // Has to be worked out before minseq is set, since that field marks that a tablet has been
  // added.
  const bool isFirst = !sum->has_minseq();
  if (isFirst) sum->set_minseq(ofTablet.minseq());
  if (ofTablet.has_maxseq()) sum->set_maxseq(ofTablet.maxseq());
  TimeRange& times = *sum->mutable_timerange();
  // An unset time reads as 0 and would win over every later one, so the first tablet is compared
  // with the largest value instead. After that, 500 and 300 give 300.
  times.set_mints(std::min(isFirst ? INT64_MAX : times.mints(), ofTablet.timerange().mints()));
  times.set_maxts(std::max(isFirst ? INT64_MIN : times.maxts(), ofTablet.timerange().maxts()));
}

void AddLocation(CidCache& cache, TopicFeedStatInfo* stat) {
  std::vector<std::string> hosts;
  std::vector<uint16_t> ports;
  std::string master;
  uint16_t masterPort = 0;
  // Without a known location the statistics stay as they are and the caller is told of no error.
  if (cache.GetHostsPortsForCid(stat->fid().cid(), &hosts, &ports, &master, &masterPort) != 0) {
    return;
  }
  if (!master.empty()) stat->set_master(master);
  // Set even when the master is unknown, and is then 0.
  stat->set_masterport(masterPort);
  for (const std::string& host : hosts) stat->add_servers(host);
  for (const uint16_t port : ports) stat->add_serverports(port);
}

}  // namespace

Task<int> ops::SkarelMessageFetchRPC(Op& op, RpcBinding* binding, MessageFetchRequest* req,
                                     MessageFetchResponse* resp, std::vector<ScanBuffer>* buffers) {
  // Responses are matched to buffers by index from 0, and a failure clears the whole vector, so it
  // may hold nothing of the caller's.
  if (!buffers->empty()) co_return EINVAL;
  if (!binding) {
    KTRACE(Client, Err, "MessageFetch failed as null binding passed");
    // Negative, unlike the EINVAL above, so a caller that tests for ENOENT has to mind the sign.
    co_return -ENOENT;
  }
  const SlowTimer timer;
  FetchedMessages data(req->requests_size(), *resp, *buffers);
  if (int err = co_await CallTableServerOn(op, binding, kMessageFetch, req, resp, &data)) {
    // Buffers may have been made before the call failed; the caller gets none rather than some
    // half filled.
    buffers->clear();
    co_return err;
  }
  // A slow fetch is just logged and still returns 0. Of several requests, the log names the tablet
  // of the first.
  if (const long millis = timer.Slow()) {
    const std::string tablet = req->requests().empty()
                                   ? "unspecified tablet"
                                   : "tablet " + Fid(req->requests(0).tablet()).Text() + ' ';
    KTRACE(Client, Err, "MessageFetchRPC to  server %s binding %p for %stook %ld ms",
           binding->GetPeerSockAddr().c_str(), binding, tablet.c_str(), millis);
  }
  co_return 0;
}

int TableClient::SkarelMessageFetchRPC(RpcBinding* binding, MessageFetchRequest* req,
                                       MessageFetchResponse* resp,
                                       std::vector<ScanBuffer>* buffers) {
  Op op(client());
  return op.Wait(ops::SkarelMessageFetchRPC(op, binding, req, resp, buffers));
}

Task<int> ops::SkarelHeartbeat(Op& op, RpcBinding* binding, HeartbeatRequest* req,
                               HeartbeatResponse* resp) {
  // The same negative value as for a fetch without a binding, but nothing is logged.
  if (!binding) co_return -ENOENT;
  req->clear_creds();
  co_return co_await CallTableServerOn(op, binding, kHeartbeat, req, resp);
}

int TableClient::SkarelHeartbeat(RpcBinding* binding, HeartbeatRequest* req,
                                 HeartbeatResponse* resp) {
  Op op(client());
  return op.Wait(ops::SkarelHeartbeat(op, binding, req, resp));
}

int TableClient::SkarelSubscription(Inode& stream, StringRef rowKey, SubscriptionRequest* req,
                                    SubscriptionResponse* resp) {
  return AskTabletOf(kSubscription, stream, rowKey, req, req->mutable_tabletfid(), resp);
}

int TableClient::SkarelSubscriptionAck(Inode& stream, StringRef rowKey,
                                       SubscriptionUpdateAck* ack) {
  SubscriptionUpdateAckResponse resp;
  const int err =
      AskTabletOf(kSubscriptionAck, stream, rowKey, ack, ack->mutable_tabletfid(), &resp);
  // ERANGE is returned like the others but not logged. If the lookup failed, the fid logged here
  // is whatever the ack held before.
  if (err != 0 && err != ERANGE) {
    KTRACE(Client, Err, "SkarelSubscriptionAck failed for table %s, error = %s, fid %s",
           stream.name().c_str(), STRERROR(err), Fid(ack->tabletfid()).Text().c_str());
  }
  return err;
}

int TableClient::SkarelJoinGroup(Inode& stream, StringRef rowKey, JoinGroupRequest* req,
                                 JoinGroupResponse* resp) {
  // The key leads to the tablet as in a subscription, but its fid goes into metatabletfid.
  return AskTabletOf(kJoinGroup, stream, rowKey, req, req->mutable_metatabletfid(), resp);
}

Task<int> ops::InitProducerID(Op& op, Inode& stream, InitPIDRequest* req, InitPIDResponse* resp) {
  // The caller must have filled this in, as there is no lookup; stream serves only for the log.
  // The copy stays valid across the wait and for the message after it.
  const Fid tablet = req->tabletfid();
  req->clear_creds();
  const int err = co_await CallTableServer(op, kInitProducerId, tablet, req, resp);
  if (err != 0) {
    KTRACE(Client, Err, "InitProducerID failed for table %s, error = %s, fid %s",
           stream.name().c_str(), STRERROR(err), tablet.Text().c_str());
  }
  co_return err;
}

int TableClient::AddLogCompactionEvent(const Fid& stream, CompactionConfig config,
                                       const StringRef* topicName, int topicUniq) {
  LogCompactionEventRequest req;
  LogCompactionEventResponse resp;
  // The event is addressed to the stream's own fid and not to one of its tablets.
  stream.Put(req.mutable_streamfid());
  LogCompactionEventMsgVal& event = *req.mutable_eventmsgval();
  event.set_compactionconfig(config);
  // Without a name the event carries no topic, and topicUniq is ignored.
  if (topicName) {
    event.set_topicname(std::string(*topicName));
    event.set_topicuniq(topicUniq);
  }
  const int err = CallTableServer(client(), kLogCompaction, stream, &req, &resp);
  if (err == ENOSYS) {
    KTRACE(Client, Err,
           "AddLogCompactionEvent failed as yorm.feature.db.streams.v6dot1.support feature not "
           "enabled, enable using 'kivocli cluster feature enable' command and retry ");
  }
  return err;
}

// Asks one tablet, once: it does not look for where the tablet may have moved to, and adds no
// hosts to the reply.
int TableClient::SkarelStatFeedsOnTablet(Inode& stream, const Fid& tablet,
                                         TopicFeedStatResponse* resp) {
  TopicFeedStatRequest req;
  req.set_ispriviligedop(false);
  Op op(client());
  const int err = op.Wait(StatFeeds(op, stream, tablet, &req, resp));
  if (err != 0) {
    KTRACE(Client, Err, "TopicFeedStat failed, error %s(%d), tablet %s", STRERROR(err), err,
           tablet.Text().c_str());
  }
  return err;
}

Task<int> ops::SkarelTopicFeedStat(Op& op, Inode& stream, TopicFeedStatRequest* req,
                                   TopicFeedStatInfo* stat) {
  // AddFeedStat adds to what is there and tells the first tablet by an unset minseq, so old
  // contents would spoil the sums.
  stat->Clear();
  TopicFeedStatResponse resp;
  Reroute reroute(stream);
  // Goes from tablet to tablet by moving the start key in the caller's request, which is therefore
  // changed afterwards. A start key not below the end key sends nothing and returns 0 with empty
  // statistics.
  while (req->startkey() < req->endkey()) {
    TabletRef tablet;
    if (int err = co_await GetTabletEntry(op, stream, req->startkey(), &tablet)) {
      KTRACE(Client, Err, "GetTabletEntry in SkarelTopicFeedStat failed with error %d", err);
      co_return err;
    }
    int err = co_await StatFeeds(op, stream, tablet->fid, req, &resp);
    // A next key that does not advance would keep the loop going forever. From start key "m", a
    // reply of "m" becomes ERANGE, while "p" goes on.
    if (err == 0 && resp.has_nextkey() && resp.nextkey() <= req->startkey()) err = ERANGE;
    if (Reroute::Moved(err)) {
      err = co_await reroute.Judge(op, err, *tablet, req->startkey());
      if (err == 0) {
        (void)co_await Delay(op, reroute.delay());
        // The start key is unchanged, so the same place is looked up again. Nothing has been added
        // for it yet, so the tablet is not counted twice.
        continue;
      }
      KTRACE(Client, Err, "Error in TopicFeedStat for table %s, error: %s(%d)",
             stream.name().c_str(), STRERROR(err), err);
      co_return err;
    }
    if (err != 0) {
      KTRACE(Client, Err, "TopicFeedStatProcRPC failed for table %s, error = %s, fid %s",
             stream.name().c_str(), STRERROR(err), tablet->fid.Text().c_str());
      co_return err;
    }
    if (!resp.feedinfos().empty()) AddFeedStat(resp.feedinfos(0), stat);
    // No next key means that this was the last tablet, and its fid goes into the result. If the
    // loop ends because the start key has reached the end key, the result has no fid.
    if (!resp.has_nextkey()) {
      tablet->fid.Put(stat->mutable_fid());
      break;
    }
    req->set_startkey(resp.nextkey());
    // Starts afresh, so that trouble with one tablet does not count against the next.
    reroute = Reroute(stream);
  }
  co_return 0;
}

int TableClient::SkarelTopicFeedStat(Inode& stream, StringRef startKey, StringRef endKey,
                                     TopicFeedStatInfo* stat, bool isPriviligedOp) {
  TopicFeedStatRequest req;
  req.set_startkey(std::string(startKey));
  req.set_endkey(std::string(endKey));
  req.set_ispriviligedop(isPriviligedOp);
  Op op(client());
  const int err = op.Wait(ops::SkarelTopicFeedStat(op, stream, &req, stat));
  // Without a fid there is no container to look up. A failed lookup does not change the result of
  // the call.
  if (err == 0 && stat->has_fid()) AddLocation(*client().cidCache_, stat);
  return err;
}

}  // namespace kivo::fs
