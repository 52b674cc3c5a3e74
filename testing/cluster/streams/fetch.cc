// How messages go out. A partition that has nothing new is parked for the consumer that asked, who
// learns by its notification call when that has changed.
#include "testing/cluster/streams/server.h"
#include "testing/cluster/tables/row_calls.h"

namespace kivo::fs::standin {
namespace {

void Name(const Fid& stream, const std::string& prefix, MessageFetchResponse::FeedInfo* info) {
  stream.Put(info->mutable_tablefid());
  info->set_topicname(prefix);
}

// A call from a later life of the same consumer gets a new record in place of the old one, so
// notices and held calls of the earlier life don't reach it. Partitions parked for the old record
// keep it alive through their own pointers.
std::shared_ptr<Listener> ListenerOf(StreamServer& s, const Call& call, const std::string& id) {
  std::lock_guard lock(s.mutex);
  std::shared_ptr<Listener>& listener = s.listeners[{call.server, id}];
  if (!listener || listener->life < call.life) {
    listener = std::make_shared<Listener>();
    listener->life = call.life;
  }
  return listener;
}

// A fetch makes a partition active for its consumer, who gets no notice of it then. One that finds
// nothing parks it. The tablet is still locked by the scan, so no put comes between.
void ActivateOrPark(StreamServer& s, const Visit& visit, const ScanRequest& request,
                    bool foundNothing, const std::shared_ptr<Listener>& listener,
                    MessageFetchResponse* reply) {
  const Tablet& tablet = *visit.tablet;
  const auto key = ParseMessageKey(request.startkey());
  // A start key that is no message key belongs to no partition, so nothing is parked or taken
  // back.
  if (!key) return;
  std::lock_guard lock(s.mutex);
  auto& parked = s.streams[visit.table->fid].parked;
  if (const auto old = parked.find(key->prefix); old != parked.end()) {
    // Only this consumer leaves; others parked on the partition go on waiting.
    old->second.listeners.erase(listener);
  }
  listener->notices.erase({visit.table->fid, key->prefix});
  // The partition's last possible key must lie in this tablet. Otherwise its messages may go on in
  // the next one, and an empty scan here doesn't mean that there is nothing new.
  if (!foundNothing || !tablet.Holds(RowKey(key->prefix, kInfinity))) return;
  if (s.tables.cluster.habits.parkNotified && listener->notificationCalls == 0) return;
  Name(visit.table->fid, key->prefix, reply->add_activetoinactivefeeds());
  // When others are parked already their entry stays and the consumer joins it. The tablet's fid
  // and bounds are kept for the hook in ServeFetches to compare.
  parked.try_emplace(key->prefix, Stream::Parking{tablet.fid, tablet.start, tablet.end, {}})
      .first->second.listeners.insert(listener);
}

int ScanOrReplay(StreamServer& s, const Visit& visit, const ScanRequest& request,
                 ScanResponse* response, Payload* data) {
  std::string name;
  // The name stays empty when replies are not to be replayed, which the end of the function relies
  // on.
  if (visit.settings->replayReads) {
    name =
        request.tablet().SerializeAsString() + std::to_string(request.bufsz()) + request.startkey();
    std::lock_guard lock(s.mutex);
    if (const auto known = s.replays.find(name); known != s.replays.end()) {
      std::tie(*response, *data) = known->second;
      return 0;
    }
  }
  std::string bytes;
  if (const int err = ScanRows(visit, request, response, &bytes)) return err;
  // Empty scans are not kept: replayed, they would hide the messages that arrive later.
  if (bytes.empty()) return 0;
  *data = Payload(std::move(bytes));
  if (name.empty()) return 0;
  std::lock_guard lock(s.mutex);
  s.replays[name] = {*response, *data};
  return 0;
}

// Takes the notices out as it tells them, so each is told once. Callers hold the mutex.
void TellNotices(Listener* listener, MessageFetchResponse* reply) {
  for (const auto& [stream, prefix] : std::exchange(listener->notices, {})) {
    Name(stream, prefix, reply->add_inactivetoactivefeeds());
  }
}

// `idle`: the reply has neither rows nor errors, nor leads on to another tablet.
void Notify(StreamServer& s, const std::shared_ptr<Listener>& listener,
            const MessageFetchRequest& request, bool idle, MessageFetchResponse& reply,
            Call& call) {
  std::lock_guard lock(s.mutex);
  // The count goes up before the earlier call is released, so that one finds its turn past and
  // leaves the notices to this call.
  const uint64_t turn = ++listener->notificationCalls;
  if (listener->release) std::exchange(listener->release, {})();
  if (!std::exchange(listener->greeted, true)) reply.set_isnewlistener(true);
  // A new listener is answered at once, to learn that it is new. A call that also fetches is held
  // only if the settings say so.
  const bool waits = request.canwait() && idle && !reply.isnewlistener() &&
                     (request.requests().empty() || s.settings->holdEmptyFetches);
  if (!waits || !listener->notices.empty()) return TellNotices(listener.get(), &reply);
  // Held until Wake, a newer call or the longest hold ends it.
  listener->release = call.Hold(s.settings->longestHold, [&s, listener, turn](Call& held) {
    MessageFetchResponse more;
    std::lock_guard later(s.mutex);
    if (listener->notificationCalls == turn) TellNotices(listener.get(), &more);
    held.reply.message += more.SerializeAsString();  // messages that are joined merge
  });
}

int Fetch(StreamServer& s, const MessageFetchRequest& request, MessageFetchResponse& reply,
          Call& call) {
  const std::shared_ptr<Listener> listener = ListenerOf(s, call, request.listenerid());
  Payload data;
  bool secure = false;
  for (const ScanRequest& inner : request.requests()) {
    // Checked before each scan, so a reply can exceed the limit by its last part, and a limit of 0
    // still lets rows through. Requests after the break get no response.
    if (request.has_bufsz() && data.size() > 0 && data.size() >= request.bufsz()) break;
    ScanResponse* response = reply.add_responses();
    Visit visit;
    Payload part;
    int status = s.tables.EnterRows(call, inner.tablet(), request.creds(), kReads, &visit);
    if (status == 0) status = ScanOrReplay(s, visit, inner, response, &part);
    if (status == 0) {
      ActivateOrPark(s, visit, inner, response->rows().empty(), listener, &reply);
    }
    // A failure belongs to its own request; the others go on and the call itself returns 0.
    response->set_status(status);
    for (const auto& piece : part.pieces()) data.Add(piece.bytes, piece.size);
    secure |= visit.wireSecure;
  }
  // One table that wants its rows secured on the wire decides for the whole reply.
  if (secure) {
    SendRows(call, data.text(), reply.mutable_msgfetchkey());
  } else {
    call.reply.data = std::move(data);
  }
  // True when each request ended in parking, or there were none. With two requests, one parked and
  // one with rows, it is 1 against 2. A put since the parking has left a notice, which Notify
  // finds before it waits.
  const bool idle = reply.activetoinactivefeeds_size() == request.requests_size();
  if (request.isnotificationrpc()) Notify(s, listener, request, idle, reply, call);
  return 0;
}

}  // namespace

// Needs the mutex held. The parking is removed, so a consumer gets one notice and must fetch again
// to be parked anew.
void StreamServer::Wake(const Fid& stream, const std::string& prefix) {
  const auto parking = streams[stream].parked.extract(prefix);
  if (!parking) return;
  for (const auto& listener : parking.mapped().listeners) {
    listener->notices.emplace(stream, prefix);
    if (listener->release) std::exchange(listener->release, {})();
  }
}

void StreamServer::WakeIf(const Fid& stream,
                          const std::function<bool(const Stream::Parking&)>& affected) {
  // Gathered first, because Wake takes entries out of the map that this loop walks.
  std::vector<std::string> prefixes;
  for (const auto& [prefix, parking] : streams[stream].parked) {
    if (affected(parking)) prefixes.push_back(prefix);
  }
  for (const std::string& prefix : prefixes) Wake(stream, prefix);
}

void ServeFetches(StreamServer* s) {
  // Keeps the hook that was there before and runs it first, outside the mutex.
  s->tables.hooks.reshaped = [s, other = s->tables.hooks.reshaped](const Table& table) {
    if (other) other(table);
    std::lock_guard lock(s->mutex);
    s->WakeIf(table.fid, [&](const Stream::Parking& parking) {
      // Wakes consumers whose tablet is no longer the one they scanned. If a tablet from a to m is
      // split at g, the one at a now ends at g, so they are told and can look again.
      const auto now = table.tablets.find(parking.start);
      return now == table.tablets.end() || now->second->fid != parking.tablet ||
             now->second->end != parking.end;
    });
  };
  s->on(MessageFetchProc, Fetch);
}

}  // namespace kivo::fs::standin
