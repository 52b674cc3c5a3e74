/*
 * Fetches messages for partitions over a set of server connections. NextCall first hands out the
 * notification call, of which at most one is out, and then scans filled from the active list; Send
 * runs a call without the lock. Decode puts the rows into the scanners on the way, and Ended then
 * opens a Partitions::Change and files each partition by its outcome. A notice from the server
 * parks a partition that has nothing to read, until another notice, a failed notification call or
 * time activates it. A call without partitions counts as a notification throughout, so a scan call
 * must not go out empty.
 */
#include "fs/client/skarel/cc/listener/message_fetcher.h"

#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/common/errors.h"
#include "fs/common/skarel/key_format.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

using std::chrono::steady_clock;

constexpr int64_t kScanBytes = FetchBudget::kMemoryNeededPerRPC;  // for one partition
// A reply is capped at four scans' worth, however many partitions are asked. NextCall claims the
// smaller amount: two partitions claim 2 * kScanBytes, ten claim 4 * kScanBytes and not ten.
constexpr int64_t kReplyBytes = 4 * kScanBytes;
// Between notification calls to a server that does not hold them.
constexpr std::chrono::milliseconds kShortestHold(20);
// After that a parked partition is asked for without a notice, which may be lost with any reply.
constexpr std::chrono::minutes kLongestParking(5);

void LogFailedScan(const RpcBinding* server, int err) {
#define SCAN_FAILED                                                                                \
  "Host IP %s with Binding %p scan failed with err %d", server->GetPeerSockAddr().c_str(), server, \
      err
  // These are logged at debug level only, all others as errors. The level has no bearing on what
  // happens next: either way Decode leaves the code in `asked.err` and the partition goes to
  // Retry.
  constexpr int kRoutine[] = {ESRCH, ENODEV, ERANGE, ESTALE, ENAVAIL};
  if (std::ranges::count(kRoutine, err) > 0) {
    KTRACE(StreamsListener, Debug, SCAN_FAILED);
  } else {
    KTRACE(StreamsListener, Err, SCAN_FAILED);
  }
#undef SCAN_FAILED
}

// How the log names a partition.
std::string Describe(const FeedBuffer& feed) {
  return "Stream: [" + PrintableName(feed.name->streamName()) + "] Topic: [" +
         PrintableName(feed.name->topicName()) + "] feedid " +
         std::to_string(feed.name->topicFeedID());
}

}  // namespace

MessageFetcher::MessageFetcher(Partitions& partitions, KivClient& client,
                               std::span<RpcBinding* const> bindings)
    : partitions_(partitions),
      client_(client),
      bindings_(bindings),
      listenerId_(partitions.listener_.group().listenerId()) {}

// ---- Filling

FetcherWorkItem* MessageFetcher::IdleWorkItem(bool isNotification) {
  // Work items are used again, so whatever a former call left in the request must be cleared or
  // set below. `asked` and `buffers` were already emptied by Ended.
  if (idle_.empty()) idle_.push_back(std::make_unique<FetcherWorkItem>(*this));
  FetcherWorkItem* call = idle_.back().release();  // until Ended
  idle_.pop_back();
  // Keeps the consumer alive while the call is out. Ended takes this pointer over.
  call->listener = partitions_.listener_.shared_from_this();
  // Takes the connections in turn, so there must be at least one. With three of them and numSent_
  // at 4, this call gets number 5 and connection 5 % 3 = 2.
  call->binding = bindings_[++numSent_ % bindings_.size()];
  call->home = numSent_;
  call->delay = isNotification ? notificationDelay_ : std::chrono::milliseconds(0);
  call->filledAtSeq = partitions_.activationSeq_;
  call->claim = 0;

  MessageFetchRequest& request = call->request;
  request.clear_requests();
  request.clear_creds();
  call->asker = asker;
  request.set_listenerid(listenerId_);
  request.set_consumerid(call->listener->config().clientIdNum());
  request.set_bufsz(kReplyBytes);
  request.set_canwait(isNotification);
  request.set_isnotificationrpc(isNotification);
  request.clear_notificationrpcseq();
  // Must come after filledAtSeq was taken: with the counter at 7, the call remembers 7 and sends
  // 8.
  if (isNotification) request.set_notificationrpcseq(++partitions_.activationSeq_);
  return call;
}

// Beyond two calls, partitions with little to come wait for each other.
bool MessageFetcher::IsWorthACall() {
  // numFetches_ leaves out the notification call, so stopping one short of kMaxParallelRpcs keeps
  // a place for it.
  if (active.empty() || numFetches_ == kMaxParallelRpcs - 1) return false;
  if (!partitions_.budget_.AllowsCall(numFetches_ == 0)) return false;
  if (numFetches_ < 2) return true;
  int slots = 0;
  for (FeedBuffer* feed = active.front(); feed; feed = active.next(feed)) {
    CanAddFeedToWorkItem(feed->scanner->expectedSize(), &slots);
    // Counts as PopulateFetcherWorkItem will, but moves no partition. Only partitions that fill a
    // whole call justify a third one; the others stay active until a call ends or more join them.
    if (slots >= kMaxMsgFetchSlots) return true;
  }
  return false;
}

// A partition takes one slot for each full KiB it expects and one more: 0 bytes take 1, 5000 bytes
// take 4 + 1 = 5. The limit is tested before adding, so the first partition always fits, and the
// last may carry the sum past the limit by up to kMaxMsgFetchSlots - 1.
bool MessageFetcher::CanAddFeedToWorkItem(int expectedScanSize, int* slotsReserved) {
  if (*slotsReserved >= kMaxMsgFetchSlots) return false;
  *slotsReserved += std::min((expectedScanSize >> 10) + 1, kMaxMsgFetchSlots);
  return true;
}

// Each turn either files the front partition under another state or stops, which is what ends the
// loop. Partitions that no longer fit stay active for the next call.
void MessageFetcher::PopulateFetcherWorkItem(FetcherWorkItem* call) {
  int slots = 0;
  while (FeedBuffer* feed = active.front()) {
    if (!feed->scanner->NeedsRefill()) {
      // Done before slots are reserved, so a full partition takes no room in the call.
      partitions_.File(*feed, State::kFull);
      continue;
    }
    if (!CanAddFeedToWorkItem(feed->scanner->expectedSize(), &slots)) break;
    ScanRequest& scan = *call->request.add_requests();
    feed->scanner->CopyScanRequest(&scan);
    if (!feed->tablet->Holds(scan.startkey())) {
      // The request has to go again, since `requests` and `asked` are matched by index when the
      // reply comes.
      call->request.mutable_requests()->RemoveLast();
      feed->tablet = nullptr;
      partitions_.File(*feed, State::kNeedsServer);
      continue;
    }
    const Inode& stream = feed->stream->inode();
    feed->tablet->fid.Put(scan.mutable_tablet());
    scan.set_bufsz(kScanBytes);
    scan.set_skarelcompactedrowok(true);
    scan.set_schemaversion(stream.schemaVersion());
    scan.set_schemaversionpri(stream.schemaVersionPri());
    feed->isDry = false;
    partitions_.File(*feed, State::kInCall);
    // The scanner is kept beside the ticket so that Decode can fill it without the lock; whether
    // the partition still wants the result is asked of the ticket later, in
    // UpdateFetcherWithResponse.
    call->asked.push_back({FeedTicket(*feed), feed->scanner, feed->tablet->endKey.empty()});
  }
}

FetcherWorkItem* MessageFetcher::NextCall() {
  if (!isNotificationOut_ && (!parked.empty() || isIntroductionDue_)) {
    isIntroductionDue_ = false;
    isNotificationOut_ = true;
    return IdleWorkItem(/*isNotification=*/true);
  }
  while (IsWorthACall()) {
    FetcherWorkItem* call = IdleWorkItem(/*isNotification=*/false);
    PopulateFetcherWorkItem(call);
    // Happens when all the partitions in front were full or had left their tablet. They are off
    // the active list now, so trying again comes to an end.
    if (call->asked.empty()) {
      // An idle item must not hold the consumer, or it would keep it alive with no call out.
      call->listener = nullptr;
      idle_.emplace_back(call);
      continue;
    }
    ++numFetches_;
    const auto numFeeds = static_cast<int64_t>(call->asked.size());
    call->claim = partitions_.budget_.BeginCall(std::min(numFeeds * kScanBytes, kReplyBytes));
    return call;
  }
  return nullptr;
}

// ---- On its way, without the lock

void MessageFetcher::Send(FetcherWorkItem* call) {
  // Once started, the call belongs to the operation and then to Ended, which may give it out
  // again. Do not touch it after Start.
  call->op.Enter(client_, call->asker);
  call->op.Start(GetYormCpuQid(call->home), FetchMessagesForWI(call->op, call), &Ended, call,
                 {.postFirst = true});
}

Task<int> MessageFetcher::FetchMessagesForWI(Op& op, FetcherWorkItem* call) {
  const std::atomic<bool>& closing = call->listener->closing();
  (void)co_await Delay(op, call->delay, &closing);
  if (closing) co_return ECANCELED;
  // Taken after the delay, so that NotificationEnded measures how long the server held the call
  // and not our own pause.
  if (call->asked.empty()) call->sentAt = steady_clock::now();
  CredentialsMsg* const creds = call->request.mutable_creds();
  if (int err = op.AddCredentials(creds)) co_return err;
  for (bool hasNewLeave = false;;) {
    (void)co_await op.RenewCredentials(creds);
    // Each scan carries its own copy of the credentials, so the copies are made anew in every
    // round, after the renewal.
    for (ScanRequest& scan : *call->request.mutable_requests()) *scan.mutable_creds() = *creds;
    const int err = co_await ops::SkarelMessageFetchRPC(op, call->binding, &call->request,
                                                        &call->response, &call->buffers);
    if (err == 0) break;
    // Only the first ETIME leads to a new leave and another try; a second one is returned.
    if (err != ETIME || std::exchange(hasNewLeave, true)) co_return err;
    const bool isWorthATry = co_await op.RenewLeave();
    if (!isWorthATry) co_return err;
  }
  // The server may leave partitions out, but not all.
  if (call->response.responses().empty() && !call->asked.empty()) co_return EPROTO;
  if (!closing) Decode(call);
  co_return 0;
}

// Runs without the lock and so only writes to `asked` and the scanners; filing is left to Ended.
// An error concerns its own partition, and the others in the reply are still taken.
void MessageFetcher::Decode(FetcherWorkItem* call) {
  for (int i = 0; i < call->response.responses_size(); ++i) {
    ScanResponse& reply = *call->response.mutable_responses(i);
    FetcherWorkItem::Asked& asked = call->asked[i];
    FeedBuffer& feed = *asked.ticket.feed;
    asked.err = PositiveCode(reply.status());
    if (asked.err != 0) {
      LogFailedScan(call->binding, asked.err);
      continue;
    }
    if (reply.schemaversionold()) {
      const uint64_t old = call->request.requests(i).schemaversion();
      const auto update = [&listener = *call->listener, stream = feed.stream, old] {
        std::optional<ScopedIdentity> identity;
        // Several replies may report the same old version. Once one job has updated the schema,
        // the versions differ and the later jobs have nothing to do.
        if (stream->inode().schemaVersion() != old) return;
        if (listener.ActAsUser(stream->kivClient(), &identity) != 0) return;
        (void)stream->inode().UpdateSchema();  // else the next reply asks again
      };
      partitions_.RunRead({feed.stream.get(), Partitions::kSchema}, update,
                          {&client_, feed.stream->fid().cid, JobPlace::kScans});
    }
    // Behind the last tablet there is none, so its end key ends the scan.
    if ((reply.nextkey().empty() && asked.isLastTablet) || reply.nextkey() >= feed.endKey) {
      // UpdateFeedBuffer takes a missing next key as the sign that nothing is left to scan.
      reply.clear_nextkey();
    }
    // Must be read before the buffer is moved into the scanner below.
    asked.bytes = call->buffers[i].rows.size();
    Scanner::Added added;
    asked.err = asked.scanner->UpdateScanAheadBuffer(reply, std::move(call->buffers[i]),
                                                     feed.hooks(), &added);
    asked.memory = added.memory;
  }
}

void MessageFetcher::Ended(void* arg, int err) {
  auto* call = static_cast<FetcherWorkItem*>(arg);
  MessageFetcher& fetcher = call->fetcher;
  call->buffers.clear();
  // The order of these locals matters, as they go in reverse: `change` ends first, then the
  // scanners in `asked` are released, and the consumer last, since `change` still works on its
  // partitions.
  const std::shared_ptr<ListenerImpl> listener = std::move(call->listener);
  std::vector<FetcherWorkItem::Asked> asked;  // may be the last to hold a scanner
  Partitions::Change change(fetcher.partitions_);
  if (!listener->closing()) fetcher.UpdateFetcherWithResponse(call, err);
  asked.swap(call->asked);
  fetcher.idle_.emplace_back(call);
}

// ---- Filing a reply

void MessageFetcher::UpdateFetcherWithResponse(FetcherWorkItem* call, int err) {
  partitions_.deferred().pumps = true;
  if (call->asked.empty()) {
    NotificationEnded(*call, err);
  } else {
    --numFetches_;
    // The claim was an estimate. It is given back before UpdateFeedBuffer charges the memory that
    // the rows really take.
    partitions_.budget_.EndCall(call->claim);
  }
  // Those that wait follow at once, and first: their jobs would wait for the scans of the others.
  const bool isSilent = err == ETIMEDOUT && !call->asked.empty();
  // Empties the whole active list, including partitions that this call did not ask for.
  while (isSilent && !active.empty()) {
    FeedBuffer& feed = *active.front();
    AskForServer(feed);
    partitions_.File(feed, State::kNeedsServer);
  }
  for (int i = 0; i < static_cast<int>(call->asked.size()); ++i) {
    const FetcherWorkItem::Asked& asked = call->asked[i];
    if (!asked.ticket.IsValid()) {
      // If the server came to it after a later call, it has the partition for active again, and
      // gives no notice. The consumer may have subscribed to it anew.
      const FeedBuffer& old = *asked.ticket.feed;
      for (FeedBuffer* feed : partitions_.FindNamed(client_, old.stream->fid(), old.seqPrefix)) {
        partitions_.Activate(*feed);
      }
      continue;
    }
    if (err != 0 || asked.err != 0) {
      if (isSilent) AskForServer(*asked.ticket.feed);
      Retry(*asked.ticket.feed);
    } else if (i < call->response.responses_size()) {
      UpdateFeedBuffer(*call, i);
    } else {
      // The server left it out, which is no failure. Of five partitions asked and three answered,
      // those at index 3 and 4 are simply active again.
      partitions_.File(*asked.ticket.feed, State::kActive);
    }
  }
  // Has to follow the filing: a partition still marked as in a call would be passed over by the
  // notices that park.
  if (err == 0) ApplyNotices(*call);
}

// Another one may have been given the container while this one was silent.
void MessageFetcher::AskForServer(const FeedBuffer& feed) {
  partitions_.deferred().containersToFind.emplace(&client_, feed.tablet->fid.cid);
}

void MessageFetcher::UpdateFeedBuffer(const FetcherWorkItem& call, int index) {
  const FetcherWorkItem::Asked& asked = call.asked[index];
  const ScanResponse& reply = call.response.responses(index);
  FeedBuffer& feed = *asked.ticket.feed;
  KTRACE(StreamsListener, Info, "MsgsRcvd %s binding %p helper 1 lastReadOff %ld bufSz %d",
         Describe(feed).c_str(), call.binding, feed.lastRead.value_or(-1), asked.memory);
  partitions_.Charge(feed, asked.memory);
  partitions_.budget_.LearnCost(asked.bytes, asked.memory);
  feed.failures = feed.error = 0;
  feed.reachedEnd = !reply.has_nextkey() && LeftSinceActivation(call, feed);
  feed.isDry = !reply.has_nextkey() && reply.rows().empty();
  // Counts empty replies in a row at the end, and starts over at any other reply. The first gives
  // 1 and the partition is asked again at once; the second gives 2 and it rests.
  feed.emptyReplies = feed.reachedEnd && feed.isDry ? std::min(feed.emptyReplies + 1, 1000) : 0;
  if (!reply.rows().empty() || partitions_.IsEndDue(feed)) partitions_.AddFeedToHasDataList(feed);
  const bool rests = feed.emptyReplies > 1;
  // Makes NextCall send a notification call even when nothing is parked yet.
  isIntroductionDue_ |= rests;
  partitions_.File(feed, rests ? State::kResting : State::kActive);
}

// A scan of its own follows the tablet, and knows which failures are the caller's.
void MessageFetcher::Retry(FeedBuffer& feed) {
  feed.needsDirectScan = true;
  // A good reply sets `failures` back to 0, so this is the second failure in a row. The first one
  // only sends the partition to look for its server again.
  if (feed.failures > 0) return partitions_.Fail(feed, 0);
  ++feed.failures;
  partitions_.File(feed, State::kNeedsServer);
}

void MessageFetcher::NotificationEnded(const FetcherWorkItem& call, int err) {
  isNotificationOut_ = false;
  failedNotifications_ = err == 0 ? 0 : std::min(failedNotifications_ + 1, 1000);
  // Looks at `parked` before this reply's own notices are applied, so a call that parks the first
  // partition still counts as vain; the next one resets the count.
  vainIntroductions_ = err == 0 && parked.empty() ? std::min(vainIntroductions_ + 1, 1000) : 0;
  // The first vain call costs no pause, as 1 - 1 = 0; the second counts like one failure, the
  // third like two.
  notificationDelay_ = PauseAfter(std::max(failedNotifications_, vainIntroductions_ - 1));
  if (err == 0 && !call.response.isnewlistener()) {
    // Keeps an empty answer from causing a tight loop. One that comes after 3 ms delays the next
    // call by at least 20 ms; one held for 500 ms adds nothing.
    if (call.response.inactivetoactivefeeds().empty() &&
        steady_clock::now() - call.sentAt < kShortestHold) {
      notificationDelay_ = std::max(notificationDelay_, kShortestHold);
    }
    const auto longAgo = steady_clock::now() - kLongestParking;
    // Stops at the first partition parked recently enough, and so relies on the list being ordered
    // by parkedAt, oldest first.
    while (!parked.empty() && parked.front()->parkedAt < longAgo) {
      partitions_.Activate(*parked.front());
    }
    return;
  }
  // Notices may be lost, or the server may have forgotten what is parked.
  allActivatedAtSeq_ = ++partitions_.activationSeq_;
  while (FeedBuffer* feed = parked.front()) partitions_.Activate(*feed);
}

std::vector<FeedBuffer*> MessageFetcher::FindNamed(const MessageFetchResponse_FeedInfo& notice) {
  StringRef prefix;
  // The notice's topic name is an encoded key prefix. One that can't be decoded names no
  // partition, and the notice has no effect.
  if (!SkarelKeyFormat::DecodeSeqPrefix(notice.topicname(), nullptr, nullptr, nullptr, &prefix)) {
    return {};
  }
  return partitions_.FindNamed(client_, notice.tablefid(), prefix);
}

// Replies to scans bring notices as well as those to notification calls. Parking comes first, so a
// partition named in both lists ends up active.
void MessageFetcher::ApplyNotices(const FetcherWorkItem& call) {
  for (const auto& notice : call.response.activetoinactivefeeds()) {
    const std::vector<FeedBuffer*> named = FindNamed(notice);
    if (named.size() != 1) continue;  // a call for one of two ends the parking of both
    FeedBuffer& feed = *named.front();
    if (feed.state != State::kActive && feed.state != State::kResting) continue;
    KTRACE(StreamsListener, Info,
           "NotifyInactive %s binding %p helper %d activatedSeq %lu prevNSeq %lu",
           Describe(feed).c_str(), call.binding, !call.request.isnotificationrpc(),
           feed.activatedAtSeq, call.filledAtSeq);
    // The server's view may be older than ours. Parking a partition that has not been read to its
    // end, or was activated since the call was filled, could leave messages unread until the next
    // notice or the end of kLongestParking.
    if (feed.fetcher != this || !feed.reachedEnd || !LeftSinceActivation(call, feed)) continue;
    KTRACE(StreamsListener, Info, "Deactivating Feed %s", Describe(feed).c_str());
    partitions_.File(feed, State::kParked);
  }
  for (const auto& notice : call.response.inactivetoactivefeeds()) {
    // Needs none of the checks made for parking, and takes every partition of that name: a
    // needless activation costs a scan, a missed one delays messages.
    for (FeedBuffer* feed : FindNamed(notice)) {
      KTRACE(StreamsListener, Info,
             "NotifyActive %s binding %p helper %d listType %d activatedSeq %lu",
             Describe(*feed).c_str(), call.binding, !call.request.isnotificationrpc(),
             static_cast<int>(feed->state), feed->activatedAtSeq);
      partitions_.Activate(*feed);
      KTRACE(StreamsListener, Info, "Activating Feed %s to binding %p with seq %lu",
             Describe(*feed).c_str(), call.binding, feed->activatedAtSeq);
    }
  }
}

}  // namespace kivo::fs
