// Groups whose partitions the server deals. A partition changes hands in two steps: its owner is
// told that it has lost it, and only when it has acknowledged that, or is gone, does the next one
// get it. Nothing runs by the clock: a group is brought up to date whenever a member calls.
#include "testing/cluster/streams/server.h"

namespace kivo::fs::standin {
namespace {

// One call's work on a group, with the stream's first tablet and the server locked.
class Session {
 public:
  // A consumer without a group is alone in one.
  Session(StreamServer& s, const Visit& visit, const std::string& group, const std::string& id)
      : lock_(s.mutex),
        visit_(visit),
        name_(group),
        id_(id),
        stream_(s.streams[visit.table->fid]),
        group_(stream_.groups[group.empty() ? '\0' + id : group]) {
    // Silent members leave before anything asks known(), so one that calls too late counts as
    // unknown in this very call.
    const SteadyTime now = std::chrono::steady_clock::now();
    std::erase_if(group_.members, [&](const auto& member) {
      return now - member.second.seen > s.settings->memberTimeout;
    });
    if (known()) member().seen = now;
    Settle();
  }

  bool known() const { return group_.members.contains(id_); }
  Group::Member& member() { return group_.members[id_]; }

  // Gives each topic that a member wants a deal, then brings all deals up to date. A deal stays
  // when its last member leaves, so its number rises later instead of starting again.
  void Settle() {
    for (const auto& [id, member] : group_.members) {
      for (const auto& [topic, interest] : member.topics) group_.deals.try_emplace(topic);
    }
    for (auto& [topic, deal] : group_.deals) Settle(topic, deal);
  }

  // What the member is to acknowledge: 0 for a topic that is missing.
  int64_t NumberOf(const std::string& topic) {
    return stream_.LivingTopic(topic) ? group_.deals[topic].number : 0;
  }

  void Describe(const std::string& topic, TopicSubscription* out) {
    out->set_topic(topic);
    const SkarelTopicMetaEntry* entry = stream_.LivingTopic(topic);
    if (!entry) return out->set_error(ENOENT);
    const Group::Deal& deal = group_.deals[topic];
    const auto interest = member().topics.find(topic);
    out->set_topicuniq(entry->topicuniq());
    out->set_assignseqnum(deal.number);
    if (interest != member().topics.end() && interest->second.sawItMissing) out->set_newtopic(true);
    if (entry->has_tag()) *out->mutable_tag() = entry->tag();
    // Lists what the member holds now, not what is planned for it. While a loser has yet to
    // acknowledge, the loser already sees a shorter list and the next owner does not see the
    // partition.
    for (const auto& [partition, owner] : deal.owners) {
      if (owner == id_) out->add_feedids(partition);
    }
  }

 private:
  // With partitions 1 and 2 owned by a, let b join at number 7. The plan gives 2 to b, a becomes a
  // loser and the number turns 8. Once a acknowledges 8, the owners become the plan and the number
  // turns 9, which tells b.
  void Settle(const std::string& topic, Group::Deal& deal) {
    const SkarelTopicMetaEntry* entry = stream_.LivingTopic(topic);
    // A topic that was deleted and made again under its name has another uniq, and counts as
    // vanished though it lives.
    const bool vanished = !entry || (deal.updateSeq != 0 && deal.uniq != entry->topicuniq());
    std::vector<std::string> members;
    for (auto& [id, member] : group_.members) {
      const auto interest = member.topics.find(topic);
      if (interest == member.topics.end()) continue;
      members.push_back(id);
      const bool dealtBefore = std::ranges::binary_search(deal.members, id);
      // Needs the old deal.members, so it comes before the reset below. A member that joined after
      // the topic was made again never knew the old one and is not marked.
      if (!entry || (vanished && dealtBefore)) interest->second.sawItMissing = true;
    }
    if (vanished) {
      // The number outlives the reset, so an acknowledgement of the old topic's deal cannot match
      // a later one.
      const int64_t number = deal.number;
      deal = {};
      deal.number = number;
    }
    if (!entry) return;
    // An acknowledgement of an older number does not count. This runs before Plan, whose new
    // losers have to acknowledge the number that Raise is about to give.
    std::erase_if(deal.losers, [&](const std::string& id) {
      return !std::ranges::binary_search(members, id) ||
             group_.members[id].topics[topic].acknowledged == deal.number;
    });
    const bool replan = members != deal.members || entry->updateseq() != deal.updateSeq;
    if (replan) Plan(*entry, std::move(members), &deal);
    // Without losers a new plan is handed out in the same call, and the number rises once for
    // both.
    const bool handOut = deal.losers.empty() && deal.owners != deal.planned;
    if (handOut) deal.owners = deal.planned;
    if (replan || handOut) Raise(topic, *entry, &deal);
  }

  static void Plan(const SkarelTopicMetaEntry& entry, std::vector<std::string> members,
                   Group::Deal* deal) {
    deal->uniq = entry.topicuniq();
    deal->updateSeq = entry.updateseq();
    deal->members = std::move(members);
    deal->planned.clear();
    // Deals in turn: partitions 1, 2, 3 and members a, b give a, b, a. Without members nothing is
    // planned, which also keeps the modulo from dividing by zero.
    for (int i = 0; i < entry.feedids_size() && !deal->members.empty(); ++i) {
      deal->planned[entry.feedids(i)] = deal->members[i % deal->members.size()];
    }
    // An owner keeps a partition only if the plan leaves it there. One that is no longer a member
    // just drops out, as nobody could wait for its acknowledgement.
    std::erase_if(deal->owners, [&](const auto& held) {
      const auto& [partition, owner] = held;
      if (deal->planned.contains(partition) && deal->planned[partition] == owner) return false;
      if (std::ranges::binary_search(deal->members, owner)) deal->losers.insert(owner);
      return true;
    });
  }

  // The number passes the fence of every cursor, also of one that a consumer wrote on its own.
  void Raise(const std::string& topic, const SkarelTopicMetaEntry& entry, Group::Deal* deal) {
    for (const int partition : entry.feedids()) {
      const auto cursor =
          ReadFamily(visit_, CursorKey(topic, deal->uniq, partition, name_), kCursorFamily);
      if (cursor) deal->number = std::max(deal->number, NumberAt(*cursor, "aS"));
    }
    ++deal->number;
    // A consumer alone has no group name to file an assignment under, so it gets a number but no
    // row.
    if (name_.empty()) return;
    std::vector<rows::Field> fields = {Long("aS", deal->number), Long("nF", entry.feedids_size())};
    for (const auto& [partition, owner] : deal->owners) {
      // Partition 5 is filed as p005. The owners are members at this point, since Plan dropped all
      // others, so the lookup adds nobody.
      fields.push_back(rows::Named('p' + Hex(partition, 3),
                                   rows::Text(owner + ':' + group_.members[owner].clientId)));
    }
    WriteFamily(visit_, AssignmentKey(topic, deal->uniq, name_), kAssignmentFamily,
                rows::Map(std::move(fields)));
  }

  // Declared first, so the lock is held before stream_ and group_ are looked up and is released
  // last.
  const std::lock_guard<std::mutex> lock_;
  const Visit& visit_;
  // Refers to the caller's string, as id_ does, so a Session must not outlive the request.
  const std::string& name_;
  const std::string& id_;
  Stream& stream_;
  Group& group_;
};

int Subscribe(StreamServer& s, const SubscriptionRequest& request, SubscriptionResponse& reply,
              Call& call) {
  Visit visit;
  // EnterFirst locks the server's mutex itself, so it has to return before a Session takes the
  // same lock.
  if (const int err = s.EnterFirst(call, request.tabletfid(), request.creds(), &visit)) return err;
  if (request.listenerid().empty()) return EINVAL;
  Session session(s, visit, request.listenergrpid(), request.listenerid());
  if (!session.known() && !request.fulldiscovery() && s.settings->refuseUnknownMembers) {
    return ENOENT;
  }
  Group::Member& member = session.member();
  member.clientId = request.clientid();
  // The Session stamps only members it already knew; a new one needs its time here, or the next
  // call could expel it.
  member.seen = std::chrono::steady_clock::now();
  const auto& wanted = request.subscriptiontopics();
  // A full discovery names all the topics that the member wants, so the others are dropped.
  if (request.fulldiscovery()) {
    const std::set<std::string> kept(wanted.begin(), wanted.end());
    std::erase_if(member.topics, [&](const auto& topic) { return !kept.contains(topic.first); });
  }
  // Forgetting the acknowledgement makes heartbeats describe the topic until the member
  // acknowledges it again.
  for (const std::string& topic : wanted) member.topics[topic].acknowledged.reset();
  for (const std::string& topic : request.unsubscriptiontopics()) member.topics.erase(topic);
  // The interests have changed since the Session settled, and the reply must show the deals that
  // follow from them.
  session.Settle();
  visit.table->fid.Put(reply.mutable_fid());
  for (const std::string& topic : wanted) session.Describe(topic, reply.add_subscriptions());
  if (s.settings->emptyUnsubscriptions) return 0;
  // The member is out of these deals by now, so a living topic is described without partitions.
  for (const std::string& topic : request.unsubscriptiontopics()) {
    session.Describe(topic, reply.add_subscriptions());
  }
  return 0;
}

int Acknowledge(StreamServer& s, const SubscriptionUpdateAck& request,
                SubscriptionUpdateAckResponse&, Call& call) {
  Visit visit;
  if (const int err = s.EnterFirst(call, request.tabletfid(), request.creds(), &visit)) return err;
  Session session(s, visit, request.listenergrpid(), request.listenerid());
  if (!session.known()) return ENOENT;
  auto& topics = session.member().topics;
  for (const TopicSubscription& ack : request.topicacks()) {
    const auto interest = topics.find(ack.topic());
    // Skips topics the member does not subscribe to and numbers that a newer deal has overtaken.
    if (interest == topics.end() || ack.assignseqnum() != session.NumberOf(ack.topic())) continue;
    // Acknowledging 0 means that the member knows the topic is missing, so it is told of a new
    // topic once one appears. Any other number clears that mark.
    interest->second = {.acknowledged = ack.assignseqnum(),
                        .sawItMissing = ack.assignseqnum() == 0};
  }
  // The last loser's acknowledgement hands the partitions out at once; their new owners learn of
  // it by their next heartbeat.
  session.Settle();
  return 0;
}

int Heartbeat(StreamServer& s, const HeartbeatRequest& request, HeartbeatResponse& reply,
              Call& call) {
  if (request.hbtype() == HB_JOIN) return JoinHeartbeat(s, request, reply, call);
  bool unknown = false;
  for (const FidMsg& fid : request.streamfids()) {
    SubscriptionResponse* response = reply.add_perstreamsubscrresp();
    *response->mutable_fid() = fid;
    Visit visit;
    // A stream that cannot be entered gets ESTALE in its own part of the reply, and the other
    // streams are still served.
    response->set_status(s.EnterFirst(call, fid, request.creds(), &visit) ? ESTALE : 0);
    if (response->status()) continue;
    Session session(s, visit, request.listenergrpid(), request.listenerid());
    unknown |= !session.known();
    if (!session.known()) continue;
    for (const auto& [topic, interest] : session.member().topics) {
      // A topic that was never acknowledged has no number and so differs even from the 0 of a
      // missing one.
      const bool isKnown = interest.acknowledged == session.NumberOf(topic);
      if (isKnown && !s.tables.cluster.habits.repeatDeals) continue;
      session.Describe(topic, response->add_subscriptions());
    }
  }
  // Being unknown in one stream voids the answers for all of them.
  if (unknown) reply.Clear();
  return unknown ? ENOENT : 0;
}

}  // namespace

int StreamServer::EnterFirst(const Call& call, const FidMsg& tablet, const CredentialsMsg& creds,
                             Visit* visit) {
  if (const int err = tables.Enter(call, tablet, creds, kChanges, visit)) return err;
  if (!visit->schema->attr.isskareltable()) return EINVAL;
  if (!visit->tablet->start.empty()) return ERANGE;
  std::lock_guard lock(mutex);
  Stream& stream = streams[visit->table->fid];
  const auto [server, life] = std::exchange(stream.coordinator, {call.server, call.life});
  // The same server in another life has restarted and forgotten its members. Only they are
  // cleared: the deals and generations stay, so their numbers keep rising.
  if (server != call.server || life == call.life) return 0;
  for (auto& [name, group] : stream.groups) group.members.clear();
  for (auto& [name, group] : stream.joinedGroups) group.members.clear();
  return 0;
}

void ServeGroups(StreamServer* s) {
  s->on(ListenerSubscriptionProc, Subscribe);
  s->on(ListenerSubscrUpdateAckProc, Acknowledge);
  s->on(ListenerHeartbeatProc, Heartbeat);
  s->on(SkarelJoinGroupProc, Join);
}

}  // namespace kivo::fs::standin
