// Groups that deal their work by themselves. The server only tells them who is there: whenever that
// changes, all join again, and a new generation begins.
#include "testing/cluster/streams/server.h"

namespace kivo::fs::standin {
namespace {

// The result points into desc and is null when the member does not offer the protocol.
const MemberProtocol* Offer(const JoinGroupDesc& desc, const std::string& protocol) {
  for (const MemberProtocol& offer : desc.memberprotocols()) {
    if (offer.protocol() == protocol) return &offer;
  }
  return nullptr;
}

// The first of a member's protocols that all the others know.
std::optional<std::string> CommonProtocol(const JoinedGroup& group, const std::string& id,
                                          const JoinGroupDesc& desc) {
  // The member's own order decides: if it offers x, then y, and another member knows only y, the
  // result is y. In an empty group its first offer wins.
  for (const MemberProtocol& offer : desc.memberprotocols()) {
    const auto knows = [&](const auto& other) {
      // The member's own entry is passed over, since on a new join it still holds the previous
      // description.
      return other.first == id || Offer(other.second.desc, offer.protocol());
    };
    if (std::ranges::all_of(group.members, knows)) return offer.protocol();
  }
  return {};
}

void BeginRebalance(JoinedGroup* group) {
  // A round that is already running keeps its marks, so members that have joined need not do so
  // again.
  if (std::exchange(group->rebalancing, true)) return;
  for (auto& [id, member] : group->members) member.joined = false;
}

// Ends a round once no member is awaited. It has to run after each change of the members, because
// a departure can complete a round as well as a join.
void ElectIfAllJoined(JoinedGroup* group) {
  const auto joined = [](const auto& member) { return member.second.joined; };
  if (!group->rebalancing || group->members.empty() ||
      !std::ranges::all_of(group->members, joined)) {
    return;
  }
  group->rebalancing = false;
  JoinGroupInfo& info = group->elected;
  const auto& [leader, first] = *group->members.begin();
  // The new generation is how JoinHeartbeat tells members that have yet to hear of this election.
  info.set_groupgenerationid(info.groupgenerationid() + 1);
  info.set_groupleaderid(leader);
  info.set_groupprotocol(CommonProtocol(*group, leader, first.desc).value_or(""));
  // The previous election's message is reused, so its list has to be emptied first.
  info.clear_members();
  for (const auto& [id, member] : group->members) {
    Member* listed = info.add_members();
    listed->set_memberid(id);
    const MemberProtocol* offer = Offer(member.desc, info.groupprotocol());
    if (offer) listed->set_membermetadata(offer->membermetadata());
  }
}

void ExpelSilent(const StreamSettings& settings, JoinedGroup* group) {
  const auto silent = [&](const auto& member) {
    // A member's own session timeout counts if it is above zero, otherwise the server's setting.
    const std::chrono::milliseconds own(member.second.desc.sessiontimeoutms());
    return std::chrono::steady_clock::now() - member.second.seen >
           (own.count() > 0 ? own : settings.memberTimeout);
  };
  // The round must begin before the election is tried, or the remaining members would carry on in
  // the old generation.
  if (std::erase_if(group->members, silent)) BeginRebalance(group);
  ElectIfAllJoined(group);
}

// These heartbeats name no stream. Member ids are unique in the cluster.
std::shared_ptr<Table> StreamOfMember(StreamServer& s, const HeartbeatRequest& request) {
  std::lock_guard lock(s.mutex);
  for (const auto& [fid, stream] : s.streams) {
    const auto group = stream.joinedGroups.find(request.listenergrpid());
    if (group != stream.joinedGroups.end() &&
        group->second.members.contains(request.listenerid())) {
      // Null also when the table is gone. The lock ends with this call, so the caller has to look
      // the member up again.
      return stream.table.lock();
    }
  }
  return nullptr;
}

}  // namespace

int Join(StreamServer& s, const JoinGroupRequest& request, JoinGroupResponse& reply, Call& call) {
  Visit visit;
  if (const int err = s.EnterFirst(call, request.metatabletfid(), request.creds(), &visit)) {
    return err;
  }
  const JoinGroupDesc& desc = request.joindesc();
  if (desc.groupid().empty()) return EINVAL;
  std::lock_guard lock(s.mutex);
  Stream& stream = s.streams[visit.table->fid];
  // Remembered for StreamOfMember, which has no other way from a member to its table.
  stream.table = visit.table;
  JoinedGroup& group = stream.joinedGroups[desc.groupid()];
  ExpelSilent(*s.settings, &group);
  // A member keeps its id as long as the group knows it; an expelled or new one gets the next
  // number, 26 giving member-001a.
  const std::string id = group.members.contains(desc.memberid())
                             ? desc.memberid()
                             : "member-" + Hex(++s.lastMemberId, 4);
  // Checked before the round begins, so a refused member does not disturb the group.
  if (!desc.memberprotocols().empty() && !CommonProtocol(group, id, desc)) {
    reply.set_joinstatus(INCONSISTENT_GROUP_PROTOCOL);
    return 0;
  }
  // Clears the marks of all members, so it has to come before this one is entered as joined. A
  // member alone is then elected at once.
  BeginRebalance(&group);
  group.members[id] = {desc, std::chrono::steady_clock::now(), true};
  ElectIfAllJoined(&group);
  reply.set_joinstatus(STATUS_OK);
  reply.set_memberid(id);
  return 0;
}

int JoinHeartbeat(StreamServer& s, const HeartbeatRequest& request, HeartbeatResponse& reply,
                  Call& call) {
  const std::shared_ptr<Table> table = StreamOfMember(s, request);
  if (!table) return ENOENT;
  FidMsg first;
  {
    // The cluster's lock is held just long enough to copy the id of the first tablet, the one
    // EnterFirst accepts.
    std::lock_guard lock(s.tables.cluster.mutex);
    table->tablets.begin()->second->fid.Put(&first);
  }
  Visit visit;
  if (s.EnterFirst(call, first, request.creds(), &visit)) return ESTALE;
  std::lock_guard lock(s.mutex);
  JoinedGroup& group = s.streams[table->fid].joinedGroups[request.listenergrpid()];
  // Runs before the caller is stamped, so a heartbeat that comes too late expels its own sender,
  // who gets ENOENT.
  ExpelSilent(*s.settings, &group);
  const auto member = group.members.find(request.listenerid());
  if (member == group.members.end()) return ENOENT;
  member->second.seen = std::chrono::steady_clock::now();
  JoinGroupInfo* info = reply.mutable_joininfo();
  // During a round a member that has joined is told to wait, and one that has not is told to join
  // again.
  if (group.rebalancing) {
    info->set_joinstatus(member->second.joined ? JOIN_IN_PROGRESS : REBALANCE_IN_PROGRESS);
  } else if (request.groupgenerationid() == group.elected.groupgenerationid()) {
    info->set_joinstatus(MEMBER_RUNNING);
  } else {
    *info = group.elected;
    // Set after the copy, which overwrites the whole message. A member that reports generation 3
    // while 4 is elected gets the full result here.
    info->set_joinstatus(LEADER_ELECTED);
  }
  return 0;
}

}  // namespace kivo::fs::standin
