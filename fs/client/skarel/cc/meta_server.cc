// Requests to the server of a stream's first tablet.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/skarel/cc/client.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr StringRef kMetaTabletLookupKey = "";

// `asker` is how the log names the caller when there is no tablet.
int FindMetaTablet(Inode& table, const char* asker, TabletRef* tablet) {
  const int err = table.GetTabletEntry(kMetaTabletLookupKey, tablet);
  // The text has no space before "failed", so a non-empty `asker` has to end with one.
  if (err != 0) KTRACE(StreamsClient, Err, "GetTabletEntry %sfailed with error %d", asker, err);
  return err;
}

// Calls ask(table, tablet) until the tablet is where it was thought to be, and ends the use.
template <class Ask>
int AskMetaServer(StreamUse& stream, const char* asker, const Ask& ask) {
  Inode& table = stream->inode();
  // The Reroute is made once and sees all attempts, while the tablet is looked up afresh in each.
  // `ask` may therefore run several times and has to bear repeating.
  for (Reroute reroute(table);;) {
    TabletRef tablet;
    if (int err = FindMetaTablet(table, asker, &tablet)) return stream.Done(err);
    int err = ask(table, tablet->fid);
    // Success and errors that don't mean a move end the loop. After a move, 0 from Follow means
    // another round, and anything else replaces the error that is returned.
    if (!Reroute::Moved(err) || (err = reroute.Follow(err, *tablet, kMetaTabletLookupKey)) != 0) {
      return stream.Done(err);
    }
  }
}

template <class Ask>
int AskMetaServer(const SkarelClient& client, StringRef path, const char* asker, const Ask& ask) {
  StreamUse stream;
  if (int err = stream.Open(client, path)) return stream.isAbsent() ? ENOENT : err;
  return AskMetaServer(stream, asker, ask);
}

// Meant for failures only: 0 would fall to the default and come out as RPC_FAILURE.
JoinStatusCode JoinStatusOf(int err) {
  switch (err) {
    case EINVAL:
      return ARGUMENTS_INVALID;
    case ENOSYS:
      return FUNCTION_UNAVAILABLE;
    case EACCES:
      return STREAM_AUTHORIZATION_FAILED;
    default:
      return RPC_FAILURE;
  }
}

}  // namespace

int SkarelClient::GetMetaServerTablet(StringRef path, Fid* fid) const {
  // No server is asked whether it still has the tablet, so the answer is only as fresh as the
  // entry that was found.
  return AskMetaServer(*this, path, "", [&](Inode&, const Fid& tablet) {
    *fid = tablet;
    return 0;
  });
}

int SkarelClient::FindMetaServerBinding(StringRef path, RpcBinding** binding) const {
  return AskMetaServer(*this, path, "in FindMetaServerId ", [&](Inode& table, const Fid& tablet) {
    return table.client().GetMasterServerId(tablet, binding);
  });
}

// Sends no request. Without an open stream the place comes from the path's hash, so one path keeps
// one place while two paths may share it: a hash of 1000 gives 488.
JobPlace SkarelClient::MetaServerPlace(StringRef path, const SkarelStreamInfo* stream,
                                       JobPlace::Purpose purpose) {
  // Not as many places as there are threads.
  if (!stream)
    return {nullptr, static_cast<uint32_t>(std::hash<std::string_view>()(path) % 512), purpose};
  // If no tablet is cached, the stream's own container stands in for the tablet's.
  const TabletRef tablet = stream->inode().CachedTabletEntry(kMetaTabletLookupKey);
  return {&stream->kivClient(), tablet ? tablet->fid.cid : stream->fid().cid, purpose};
}

int SkarelClient::SkarelSubscriptionRequest(StringRef path, SubscriptionRequest* req,
                                            SubscriptionResponse* resp, Fid* asked) const {
  // `asked` is set before each attempt, so it tells of the last one, and stays as it was if no
  // tablet was found.
  return AskMetaServer(*this, path, "in SkarelSubscription ", [&](Inode& table, const Fid&) {
    *asked = table.primaryFid_;
    return table.client().SkarelSubscription(table, kMetaTabletLookupKey, req, resp);
  });
}

int SkarelClient::SkarelSubscriptionAck(StringRef path, SubscriptionUpdateAck* req) const {
  return AskMetaServer(*this, path, "in SkarelSubscriptionAck ", [&](Inode& table, const Fid&) {
    return table.client().SkarelSubscriptionAck(table, kMetaTabletLookupKey, req);
  });
}

void SkarelClient::SkarelJoinGroupRequest(JoinGroupRequest* req, JoinGroupResponse* resp) const {
  StreamUse stream;
  // Opened here and not by the other AskMetaServer, so that a stream that can't be opened gets a
  // status of its own.
  if (int err = stream.Open(*this, config_.consumerDefaultStreamName())) {
    KTRACE(StreamsClient, Err, "OpenStreamAndCache failed with error %d", err);
    return resp->set_joinstatus(STREAM_UNAVAILABLE);
  }
  const int err = AskMetaServer(stream, "in SkarelJoinGroup ", [&](Inode& table, const Fid&) {
    return table.client().SkarelJoinGroup(table, kMetaTabletLookupKey, req, resp);
  });
  // After a success the status that came with the response is left alone.
  if (err != 0) resp->set_joinstatus(JoinStatusOf(err));
}

Task<int> SkarelClient::InitProducerID(Op& op, Inode& stream, uint32_t* id, uint32_t* windowSize) {
  constexpr uint32_t kWidestWindow = 65'536;
  // The same loop as in AskMetaServer, but for a coroutine, which waits without holding a thread.
  Reroute reroute(stream);
  while (true) {
    TabletRef tablet;
    if (int err = co_await ops::GetTabletEntry(op, stream, kMetaTabletLookupKey, &tablet)) {
      KTRACE(StreamsClient, Err, "GetTabletEntry in InitProducerID failed with error %d", err);
      co_return err;
    }
    InitPIDRequest request;
    InitPIDResponse reply;
    // The request names the tablet, so it is built anew whenever the tablet has been looked up
    // again.
    tablet->fid.Put(request.mutable_tabletfid());
    int err = co_await ops::InitProducerID(op, stream, &request, &reply);
    if (err == 0) {
      // A window of 65536 is accepted, 0 and 65537 are not. The outputs are written only after
      // this check.
      if (reply.windowsize() == 0 || reply.windowsize() > kWidestWindow) co_return EPROTO;
      *id = reply.producerid();
      *windowSize = reply.windowsize();
      co_return 0;
    }
    // Here 0 doesn't mean success but leave to try again, after the delay below.
    err = co_await reroute.Judge(op, err, *tablet, kMetaTabletLookupKey);
    if (err != 0) co_return err;
    (void)co_await Delay(op, reroute.delay());
  }
}

}  // namespace kivo::fs
