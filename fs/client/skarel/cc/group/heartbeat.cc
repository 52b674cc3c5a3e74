// A member's heartbeats: one for all its streams on a server, and one for the group that it has
// joined. They need neither the subscriptions' mutex nor a thread of the write queue, so no
// callback, however slow, costs the member its place in the group.

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

bool NeedOnRejoinNotification(JoinStatusCode status) {
  return status == ILLEGAL_GENERATION || status == UNKNOWN_MEMBER_ID ||
         status == REBALANCE_IN_PROGRESS;
}

}  // namespace

struct GroupMember::Beat {
  struct Covered {
    SubscrWorkQueue* queue;  // null for the group that the member has joined
    Fid tablet;
    uint64_t epoch;
  };

  std::shared_ptr<ListenerImpl> listener;
  Pulse* pulse;
  RpcBinding* binding;
  std::vector<Covered> streams;
  HeartbeatRequest request;
  HeartbeatResponse response;
  Op op;
};

int GroupMember::StartHeartbeats() {
  Lock lock(mutex_);
  if (heartbeater_.started()) return 0;
  const int err = listener_.StartLoop(&heartbeater_, "Heartbeater", heartbeatPeriod_.count(), true,
                                      [this] { Heartbeat(); });
  if (err != 0) KTRACE(StreamsListener, Err, "Could not start heartbeat thread, err:%d", err);
  return err;
}

// ---- Where they go

// The tablet stays what it was unless `lastErr` says otherwise. To look it up is to ask the server
// of the stream's file, which may be the one that has fallen silent.
int GroupMember::FindServer(MetaServer* server, int lastErr) {
  StreamUse stream;
  if (int err = stream.Open(listener_, server->streamName)) return err;
  if (Reroute::Moved(lastErr)) {
    const TabletRef old = stream->inode().CachedTabletEntry("");
    if (old) stream->inode().InvalidateTabletEntry(*old);
  }
  Fid tablet;
  RpcBinding* binding = nullptr;
  Asker asker;
  int err = listener_.GetMetaServerTablet(server->streamName, &tablet);
  if (err == 0) err = listener_.FindMetaServerBinding(server->streamName, &binding);
  if (err == 0) err = stream->kivClient().NameCaller(&asker);

  Lock lock(mutex_);
  if (server->stream && server->stream->fid() != stream->fid()) ForgetAnswers(server);
  server->stream = stream.info();
  if (err != 0) return err;
  const bool hasMoved = server->binding && server->binding->peerId() != binding->peerId();
  server->tablet = tablet;
  server->binding = binding;
  server->asker = std::move(asker);
  lock.unlock();
  if (hasMoved && !server->owesNothing.exchange(true)) WakeSleepers();
  return 0;
}

// The stream was made again: its server may deal the same as the last one's, or with lower numbers,
// and may have heard of one topic only.
void GroupMember::ForgetAnswers(MetaServer* server) {
  ++server->epoch;
  for (auto& [name, queue] : queues_) {
    if (&queue.server != server) continue;
    for (auto& [topicName, topic] : queue.announced) topic = {topic.topic};
    AddDiscovery(queue);
  }
}

void GroupMember::LookForServer(MetaServer* server, int lastErr) {
  if (listener_.closed() || std::exchange(server->isLookedFor, true)) return;
  const auto look = [this, server, lastErr] {
    (void)FindServer(server, lastErr);  // the next heartbeat fails too, then
    Lock lock(mutex_);
    server->isLookedFor = false;
  };
  listener_.partitions().RunJob(
      {server, 0}, look,
      SkarelClient::MetaServerPlace(server->streamName, server->stream.get(),
                                    JobPlace::kHeartbeats));
}

// ---- Sending

// The one of this round for the server. Null when the last has not come back.
GroupMember::Beat* GroupMember::BeatFor(MetaServer* server, HeartbeatType type,
                                        std::map<Pulse*, Beat*>* beats) {
  if (!server->binding) {
    LookForServer(server, 0);
    return nullptr;
  }
  Pulse& pulse = pulses_[{server->binding, type}];
  if (const auto begun = beats->find(&pulse); begun != beats->end()) return begun->second;
  if (std::exchange(pulse.isOut, true)) return nullptr;
  auto* beat = (*beats)[&pulse] = new Beat();  // until BeatEnded
  beat->listener = listener_.shared_from_this();
  beat->pulse = &pulse;
  beat->binding = server->binding;
  beat->request.set_listenerid(listenerId_);
  beat->request.set_listenergrpid(type == HB_JOIN ? *joinedGroup_ : listener_.config().groupId());
  beat->request.set_hbtype(type);
  beat->op.Enter(server->stream->kivClient(), server->asker);
  return beat;
}

void GroupMember::Heartbeat() {
  std::map<Pulse*, Beat*> beats;
  Lock lock(mutex_);
  for (auto& [name, queue] : queues_) {
    if (queue.beatsUntilDiscovery > 0 && --queue.beatsUntilDiscovery == 0) AddDiscovery(queue);
    if (queue.announced.empty()) continue;
    if (Beat* beat = BeatFor(&queue.server, HB_SUBSCRIPTION, &beats)) {
      queue.server.tablet.Put(beat->request.add_streamfids());
      beat->streams.push_back({&queue, queue.server.tablet, queue.server.epoch});
    }
  }
  if (Beat* beat = joinedGroup_ ? BeatFor(&joinServer_, HB_JOIN, &beats) : nullptr) {
    beat->request.set_groupgenerationid(groupGenerationID_);
    beat->streams.push_back({nullptr, joinServer_.tablet, joinServer_.epoch});
  }
  lock.unlock();
  if (HasWorkForPoll()) WakePolls();
  for (const auto& [pulse, beat] : beats) {
    beat->op.Start(GetYormCpuQid(0),
                   ops::SkarelHeartbeat(beat->op, beat->binding, &beat->request, &beat->response),
                   &BeatEnded, beat);
  }
}

// ---- Replies

// Where the server did not answer, or not for a stream, another may have taken over, which the
// location service knows. It is asked once for each container, whatever the number of streams.
void GroupMember::ForgetContainers(const Beat& beat, int err) {
  const auto maySitElsewhere = [](int error) {
    return error != 0 && error != ENOENT && !Reroute::Moved(error);
  };
  std::set<uint32_t> cids;
  for (const Beat::Covered& stream : beat.streams) {
    if (maySitElsewhere(err)) cids.insert(stream.tablet.cid);
  }
  for (const SubscriptionResponse& reply : beat.response.perstreamsubscrresp()) {
    if (maySitElsewhere(reply.status())) cids.insert(reply.fid().cid());
  }
  for (const uint32_t cid : cids) beat.op.client().cidCache_->RemoveEntryForCid(cid);
}

void GroupMember::BeatEnded(void* arg, int err) {
  const std::unique_ptr<Beat> beat(static_cast<Beat*>(arg));
  ForgetContainers(*beat, err);
  GroupMember& member = beat->listener->group();
  Lock lock(member.mutex_);
  beat->pulse->isOut = false;
  int& missed = beat->pulse->missedServerHB;
  missed = err == 0 ? 0 : missed + (missed < INT32_MAX);
  if (err != 0) {
    KTRACE(StreamsListener, Debug, "Got a heartbeat error %d from server %p", err, beat->binding);
  }
  if (beat->request.hbtype() == HB_JOIN) {
    member.JoinerBeatEnded(*beat, err);
  } else {
    member.SubscriberBeatEnded(*beat, err);
  }
  lock.unlock();
  if (member.HasWorkForPoll()) member.WakePolls();
}

void GroupMember::SubscriberBeatEnded(const Beat& beat, int err) {
  const int missed = beat.pulse->missedServerHB;
  if (err == ENOENT || (missed > kMissedHBThreshold && (missed - kMissedHBThreshold) % 60 == 1)) {
    KTRACE(StreamsListener, Err,
           "Running full rediscovery because server %p sent err %d and missHBs %d", beat.binding,
           err, missed);
  }
  if (err != 0) {
    for (const Beat::Covered& stream : beat.streams) {
      if (err != ENOENT) LookForServer(&stream.queue->server, err);
      if (err == ENOENT || missed > kMissedHBThreshold) AddDiscovery(*stream.queue);
    }
    return;
  }
  for (const SubscriptionResponse& reply : beat.response.perstreamsubscrresp()) {
    const Fid tablet = reply.fid();
    bool isKnown = false;
    for (const Beat::Covered& stream : beat.streams) {
      if (stream.tablet != tablet) continue;
      isKnown = true;
      // What is not acknowledged comes again.
      if (stream.epoch == stream.queue->server.epoch) TakeUpdates(*stream.queue, reply);
    }
    if (isKnown) continue;
    KTRACE(StreamsListener, Err,
           "Skarelserver sent subscription updates for an unknown stream. Fid %s",
           tablet.Text().c_str());
  }
  // Also what could not be acknowledged.
  for (const Beat::Covered& stream : beat.streams) {
    for (const auto& [name, topic] : stream.queue->announced) {
      stream.queue->isAckDue |= topic.toAcknowledge.has_value();
    }
  }
  Schedule();
}

void GroupMember::TakeUpdates(SubscrWorkQueue& queue, const SubscriptionResponse& reply) {
  if (reply.status() != 0) {
    if (reply.status() != ENOENT) LookForServer(&queue.server, reply.status());
    return AddDiscovery(queue);
  }
  for (const TopicSubscription& update : reply.subscriptions()) {
    const auto named = queue.announced.find(update.topic());
    if (named != queue.announced.end()) OfferUpdate(&queue, &named->second, update);
  }
}

// ---- The group that the member has joined

JoinGroupResponse GroupMember::Join(const JoinGroupDesc& desc,
                                    std::shared_ptr<JoinCallback> callback) {
  JoinGroupRequest request;
  JoinGroupResponse response;
  *request.mutable_joindesc() = desc;
  if (!desc.has_groupid()) request.mutable_joindesc()->set_groupid(listener_.config().groupId());
  listener_.SkarelJoinGroupRequest(&request, &response);
  if (response.joinstatus() != STATUS_OK) return response;

  if (FindServer(&joinServer_, 0) != 0 || StartHeartbeats() != 0) {
    response.set_joinstatus(STREAM_UNAVAILABLE);
  }
  Lock lock(mutex_);
  listenerId_ = response.memberid();
  joinedGroup_ = request.joindesc().groupid();
  ++joinServer_.epoch;
  // What an older heartbeat asked for has just been done. An election may be the answer to this
  // join.
  if (joinNews_ && joinNews_->joinstatus() != LEADER_ELECTED) joinNews_.reset();
  if (!isLeaving_) joinCallback_.swap(callback);
  return response;
}

void GroupMember::JoinerBeatEnded(const Beat& beat, int err) {
  if (err != 0) LookForServer(&joinServer_, err);
  if ((err != 0 && err != ENOENT) || beat.streams.front().epoch != joinServer_.epoch) return;
  JoinGroupInfo info = beat.response.joininfo();
  if (err == ENOENT) info.set_joinstatus(UNKNOWN_MEMBER_ID);
  if (info.joinstatus() == LEADER_ELECTED) {
    groupGenerationID_ = info.groupgenerationid();
  } else if (!NeedOnRejoinNotification(info.joinstatus())) {
    return;
  }
  joinNews_ = std::move(info);
  if (std::exchange(isJoinCallbackDue_, true)) return;
  g_WriteQueue.ScheduleAsyncRequest([this, held = beat.listener] { InvokeJoinCallback(); });
}

// Of what comes during a callback the next one tells only the latest.
void GroupMember::InvokeJoinCallback() {
  for (Lock lock(mutex_);; lock.lock()) {
    const std::optional<JoinGroupInfo> info = std::exchange(joinNews_, std::nullopt);
    isJoinCallbackDue_ = info.has_value();
    if (!info) return;
    const std::shared_ptr<JoinCallback> callback = joinCallback_;
    lock.unlock();
    if (!callback || listener_.closing()) continue;
    if (info->joinstatus() == LEADER_ELECTED) {
      callback->OnJoin(*info);
    } else {
      callback->OnRejoin(*info);
    }
  }
}

}  // namespace kivo::fs
