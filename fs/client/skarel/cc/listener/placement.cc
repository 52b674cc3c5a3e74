// The jobs that bring a partition to the fetcher of its server: at first, when it has read on into
// another tablet, and after a failure.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/skarel/cc/listener/message_fetcher.h"
#include "fs/client/skarel/cc/listener/topic_entry.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr int kMaxRepliesAhead = 8;
constexpr size_t kMaxBytesAhead = 65536;

// The start key of the scanner's request tells where it would read on, and so which tablet is
// next.
std::string NextKey(const Scanner& scanner) {
  ScanRequest request;
  scanner.CopyScanRequest(&request);
  return request.startkey();
}

// In the calling thread's name.
int InitNewScanner(const FeedBuffer& feed, int64_t position, uint64_t consumerId,
                   std::shared_ptr<Scanner>* scanner) {
  const std::string startKey = feed.StartKeyFor(position);
  KTRACE(StreamsListener, Info, "Constructed start key:[%s] stop key:[%s] startOffset %ld",
         PrintableKey(startKey).c_str(), PrintableKey(feed.endKey).c_str(), position);
  *scanner = std::make_shared<Scanner>();
  // On an error the scanner is handed out all the same; Place then returns without storing it in
  // the partition.
  const int err = (*scanner)->InitMultipleFetcher(feed.stream->inode(), startKey, feed.endKey, {},
                                                  {.isStreamsConsumer = true}, kMaxRepliesAhead,
                                                  kMaxBytesAhead);
  (*scanner)->SetConsumerId(consumerId);
  return err;
}

int ReadTagAgain(const SkarelClient& client, const FeedBuffer& feed) {
  StreamUse stream;
  if (int err = stream.Open(client, feed.name->streamName())) return err;
  SkarelTopicMetaEntry entry;
  if (int err = client.LookupTopicMetaEntry(stream, feed.name->topicName(), &entry)) return err;
  // A different topicuniq means that the name now stands for another topic. Its tag is not taken,
  // and that is no error here.
  if (entry.topicuniq() == feed.topicUniq && entry.has_tag()) feed.tag->Update(entry.tag());
  return 0;
}

}  // namespace

void Partitions::FailJob(const FeedTicket& ticket, int err) {
  if (err == 0) return;
  // Takes the lock, so callers must have released it. The ticket is checked under that lock, for
  // the partition may have moved on while the job ran.
  Change change(*this);
  if (ticket.IsValid()) Fail(*ticket.feed, err);
}

void Partitions::RunForEachStream(Tickets tickets, StreamLane lane,
                                  const std::function<void(const Tickets&)>& job) {
  // One job for each stream: five tickets of two streams make two jobs, each in the lane of its
  // stream and kind.
  std::map<const SkarelStreamInfo*, Tickets> byStream;
  for (FeedTicket& ticket : tickets) {
    const SkarelStreamInfo* stream = ticket.feed->stream.get();
    byStream[stream].push_back(std::move(ticket));
  }
  for (auto& [stream, its] : byStream) {
    RunRead({stream, lane}, [job, its = std::move(its)] { job(its); },
            {&stream->kivClient(), stream->fid().cid});
  }
}

// Looks the key up, and gives the job to the lane of its tablet's container.
void Partitions::RunAtTablet(const FeedTicket& ticket, StringRef key, std::function<void()> job) {
  const SkarelStreamInfo& stream = *ticket.feed->stream;
  // Has to live until the lookup below is done, which is made as the user. The job may run in
  // another thread, so Place takes on the identity again.
  std::optional<ScopedIdentity> identity;
  TabletRef tablet;
  int err = listener_.ActAsUser(stream.kivClient(), &identity);
  if (err == 0) err = stream.inode().GetTabletEntry(key, &tablet);
  // The job is dropped then. Failing the partition starts a pause, after which it is filed for a
  // server again.
  if (err != 0) return FailJob(ticket, err);
  const uint32_t cid = tablet->fid.cid;
  RunRead({&stream.kivClient(), cid}, std::move(job), {&stream.kivClient(), cid, JobPlace::kScans});
}

void Partitions::FindTablets(const Tickets& tickets) {
  for (const FeedTicket& ticket : tickets) {
    const FeedBuffer& feed = *ticket.feed;
    // Held just to check the ticket and read the position. The lookup may wait for a server, and
    // FailJob locks the same mutex, so it is released before RunAtTablet.
    std::unique_lock lock(listenerMtx_);
    if (!ticket.IsValid()) continue;
    const std::string key =
        feed.scanner ? NextKey(*feed.scanner) : feed.StartKeyFor(*feed.position());
    lock.unlock();
    RunAtTablet(ticket, key, [this, ticket] { Place(ticket); });
  }
}

MessageFetcher& Partitions::LookupAndCreate(KivClient& client,
                                            std::span<RpcBinding* const> bindings) {
  for (const auto& fetcher : fetchers_) {
    // Bindings are compared by the address of their array, not by content, so two partitions share
    // a fetcher when the cache gives both the same array.
    if (fetcher->Serves(client, bindings)) return *fetcher;
  }
  return *fetchers_.emplace_back(std::make_unique<MessageFetcher>(*this, client, bindings));
}

// Works in three steps: it copies what it needs under the lock, talks to servers without it, and
// files the result in a Change if the ticket still holds.
void Partitions::Place(const FeedTicket& ticket) {
  FeedBuffer& feed = *ticket.feed;
  KivClient& client = feed.stream->kivClient();
  std::unique_lock lock(listenerMtx_);
  if (!ticket.IsValid()) return;
  // A reference of its own keeps the scanner alive if the partition is restarted meanwhile.
  std::shared_ptr<Scanner> scanner = feed.scanner;
  const int64_t position = *feed.position();
  // If the budget refuses, the direct scan is left out and the fetcher brings the rows instead.
  const bool scans = feed.needsDirectScan && budget_.AllowsCall(/*isServersFirst=*/true);
  const bool readsTag = feed.needsTag;
  lock.unlock();

  std::optional<ScopedIdentity> identity;
  Asker asker;
  int err = listener_.ActAsUser(client, &identity);
  if (err == 0) err = client.NameCaller(&asker);
  if (err == 0 && readsTag) err = ReadTagAgain(listener_, feed);
  if (err == 0 && !scanner) {
    err = InitNewScanner(feed, position, listener_.config().clientIdNum(), &scanner);
  }
  if (err != 0) return FailJob(ticket, err);

  Scanner::Added added;
  if (scans) {
    added = scanner->FetchData(feed.hooks());
    err = scanner->fetchererr();
    // The error is kept in err and cleared in the scanner, because the scanner is stored below
    // even after a failure and used again after the pause.
    scanner->setFetchererr(0);
  }
  TabletRef tablet;
  std::span<RpcBinding* const> bindings;
  // Looked up after the scan, which may have moved the next key into another tablet.
  if (err == 0) err = feed.stream->inode().GetTabletEntry(NextKey(*scanner), &tablet);
  if (err == 0)
    err = client.cidCache_->GetAllBindings(tablet->fid.cid, !feed.isSnapshot, &bindings);
  // A fetcher without bindings would have nowhere to send its calls.
  if (err == 0 && bindings.empty()) err = ENODEV;

  Change change(*this);
  // If the partition was restarted, what was read goes with the local scanner. That was declared
  // before the Change, so it is freed after the unlock.
  if (!ticket.IsValid()) return;
  feed.scanner = scanner;
  feed.needsTag = false;
  // Done before the error is looked at: rows that came before a failure are in the stored scanner,
  // so they must be charged and shown to the polls.
  Charge(feed, added.memory);
  if (added.memory > 0) AddFeedToHasDataList(feed);
  if (err != 0) return Fail(feed, err);
  MessageFetcher& fetcher = LookupAndCreate(client, bindings);
  fetcher.asker = std::move(asker);
  if (feed.fetcher && feed.fetcher != &fetcher) {
    KTRACE(StreamsListener, Info, "Moving feedbuffer %p from server %p -> %p (%p)", &feed,
           feed.fetcher, &fetcher, bindings.data());
  }
  feed.fetcher = &fetcher;
  feed.tablet = std::move(tablet);
  // Cleared on success alone; after a failure the next attempt may scan directly again.
  feed.needsDirectScan = false;
  // Marks calls that left earlier as too old to park the partition. It files just parked or
  // resting ones, so File has to follow, and that needs the fetcher set above.
  Activate(feed);
  File(feed, State::kActive);
}

}  // namespace kivo::fs
