// A member asks for topics, takes the partitions that it is dealt, and says so. A partition is
// given away by an acknowledgement or an unsubscription, so both come after its revocation and
// after all commits for it.

#include <unistd.h>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/commit.h"
#include "fs/client/skarel/cc/listener/subscriptions.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The answer of a server that has lost the group is not waited for: a member whose request it keeps
// could not tell the next one that it is there.
template <class Request>
int AskWhileItLeads(MetaServer& server, const Request& request) {
  server.owesNothing = false;
  const StopsWith ends(&server.owesNothing);
  const int err = request();
  server.owesNothing = true;
  return err;
}

}  // namespace

// Numbers only compare within one topic.
void GroupMember::OfferUpdate(SubscrWorkQueue* queue, SubscrWorkQueue::Announced* topic,
                              TopicSubscription update) {
  std::optional<TopicSubscription>& pending = topic->update;
  const bool isOfSameTopic = pending && pending->error() == 0 && update.error() == 0 &&
                             pending->topicuniq() == update.topicuniq();
  update.set_newtopic(update.newtopic() || (isOfSameTopic && pending->newtopic()));
  // A server may repeat every second what is in force, and until it is acknowledged what is new.
  if (!pending && update.SerializeAsString() == topic->applied) {
    if (!topic->isApplying) topic->toAcknowledge = update.assignseqnum();
    return;
  }
  if (isOfSameTopic && pending->assignseqnum() >= update.assignseqnum()) {
    pending->set_newtopic(update.newtopic());
  } else {
    queue->isLookDue |= queue->mayBeExpelled && !update.feedids().empty();
    pending = std::move(update);
  }
  queue->hasUpdates = true;
}

int GroupMember::Ask(SubscrWorkQueue& queue, const SubscrWorkItem& item,
                     SubscriptionResponse* reply) {
  SubscriptionRequest request;
  request.set_listenerid(listenerId());
  request.set_listenergrpid(listener_.config().groupId());
  request.set_clientid(listener_.config().clientId());
  request.set_clientpid(getpid());
  request.set_fulldiscovery(item.type == FULL_DISCOVERY);
  for (const TopicRef& topic : item.topics) {
    *(item.type == UNSUBSCRIBE_TOPICS ? request.add_unsubscriptiontopics()
                                      : request.add_subscriptiontopics()) = topic->topicName;
  }
  const int err = AskWhileItLeads(queue.server, [&] {
    return listener_.SkarelSubscriptionRequest(queue.server.streamName, &request, reply,
                                               &queue.askedStream);
  });
  if (err != 0) {
    KTRACE(StreamsListener, Debug,
           "Got a %d error from server, calling full rediscovery for  stream %s", err,
           PrintableName(queue.server.streamName).c_str());
  }
  return PositiveCode(err);
}

void GroupMember::ProcessSubscriptionRequest(SubscrWorkQueue& queue, const SubscrWorkItem& item) {
  SubscriptionResponse reply;
  int err = Ask(queue, item, &reply);
  // Heartbeats go on looking for a server that is not found now.
  if (err == 0) (void)FindServer(&queue.server, 0);

  Lock lock(mutex_);
  // It may be the answer of a stream that has been replaced since.
  const StreamRef& found = queue.server.stream;
  if (err == 0 && (!found || found->fid() != queue.askedStream)) err = EAGAIN;
  queue.hasAsked = true;
  ++queue.server.epoch;
  if (err != 0 && item.type != FULL_DISCOVERY) return AddDiscovery(queue);
  if (err != 0) {
    queue.failedDiscoveries = std::min(queue.failedDiscoveries + 1, 30);
    queue.beatsUntilDiscovery = queue.failedDiscoveries;
    TopicSubscription gone;
    gone.set_error(err);
    for (auto& [name, topic] : queue.announced) {
      if (MeansNoTopic(err)) OfferUpdate(&queue, &topic, gone);
    }
    return;
  }
  if (item.type == FULL_DISCOVERY) queue.failedDiscoveries = queue.beatsUntilDiscovery = 0;
  for (const TopicRef& topic : item.topics) {
    SubscrWorkQueue::Announced& known = queue.announced[topic->topicName];
    if (known.topic != topic) known = {topic};
  }
  for (const TopicSubscription& update : reply.subscriptions()) {
    if (const auto named = queue.announced.find(update.topic()); named != queue.announced.end()) {
      OfferUpdate(&queue, &named->second, update);
    } else {
      KTRACE(StreamsListener, Err, "Server sent an unknown topic %s",
             PrintableName(update.topic()).c_str());
    }
  }
  queue.isBack |= item.type == FULL_DISCOVERY &&
                  std::ranges::count(queue.items, FULL_DISCOVERY, &SubscrWorkItem::type) == 0;
  // If all is as it was, nobody else has had anything.
  if (queue.isBack && !queue.hasUpdates &&
      std::cmp_equal(reply.subscriptions_size(), item.topics.size())) {
    queue.isBack = queue.mayBeExpelled = false;
  }
}

// Whatever the answer: a server that has not heard it misses the heartbeats, or gets a discovery.
void GroupMember::ProcessUnsubscription(SubscrWorkQueue& queue, const SubscrWorkItem& item) {
  listener_.committer().WaitForAccepted(queue.server.streamName);
  Lock lock(mutex_);
  if (!queue.hasAsked) return;
  int err = 0;
  for (const int pauseMs : {0, 100, 400}) {
    lock.unlock();
    SleepFor(std::chrono::milliseconds(pauseMs));
    SubscriptionResponse reply;
    err = Ask(queue, item, &reply);
    lock.lock();
    // Without a discovery the group would wait until this member is expelled.
    if (err == 0 || MeansNoTopic(err) || !queue.wanted.empty()) break;
  }
  ++queue.server.epoch;
  for (const TopicRef& topic : item.topics) queue.announced.erase(topic->topicName);
  if (err != 0) AddDiscovery(queue);
}

void GroupMember::ApplyUpdates(Lock& lock, SubscrWorkQueue& queue) {
  std::vector<TopicUpdate> updates;
  queue.hasUpdates = false;
  if (std::exchange(queue.isBack, false)) queue.mayBeExpelled = false;
  for (auto& [name, topic] : queue.announced) {
    if (!topic.update) continue;
    if (topic.IsInDoubt()) topic.toAcknowledge.reset();  // a job may be about to send it
    topic.applied = topic.update->SerializeAsString();
    topic.isApplying = true;
    updates.push_back({topic.topic, *std::exchange(topic.update, std::nullopt)});
  }
  const StreamRef stream = queue.server.stream;
  lock.unlock();
  const bool hasRevoked = listener_.subscriptions().ApplyUpdates(stream, updates);
  lock.lock();
  queue.hasRevoked |= hasRevoked;
  queue.isAckDue = true;
  for (const TopicUpdate& update : updates) {
    const auto named = queue.announced.find(update.topic->topicName);
    if (named != queue.announced.end() && named->second.topic == update.topic &&
        std::exchange(named->second.isApplying, false)) {
      named->second.toAcknowledge = update.inForce;
      named->second.topicUniq = update.said.topicuniq();
      named->second.applied =
          update.inForce == update.said.assignseqnum() ? update.said.SerializeAsString() : "";
    }
  }
}

void GroupMember::Acknowledge(Lock& lock, SubscrWorkQueue& queue) {
  SubscriptionUpdateAck ack;
  for (const auto& [name, topic] : queue.announced) {
    if (!topic.toAcknowledge || topic.IsInDoubt()) continue;
    TopicSubscription& acknowledged = *ack.add_topicacks();
    acknowledged.set_topic(name);
    acknowledged.set_assignseqnum(*topic.toAcknowledge);
  }
  ack.set_listenerid(listenerId_);
  ack.set_listenergrpid(listener_.config().groupId());
  if (ack.topicacks().empty() || listener_.closing()) return;
  // A server may repeat an assignment every second. Then there is nothing to wait for.
  const bool hasRevoked = std::exchange(queue.hasRevoked, false);
  lock.unlock();
  if (hasRevoked) listener_.committer().WaitForAccepted(queue.server.streamName);
  const int err = AskWhileItLeads(
      queue.server, [&] { return listener_.SkarelSubscriptionAck(queue.server.streamName, &ack); });
  lock.lock();
  if (err != 0) return;  // the next heartbeat has it sent again
  for (const TopicSubscription& sent : ack.topicacks()) {
    const auto named = queue.announced.find(sent.topic());
    if (named == queue.announced.end()) continue;
    std::optional<int64_t>& due = named->second.toAcknowledge;
    if (due == sent.assignseqnum()) due.reset();
  }
}

}  // namespace kivo::fs
