// The calls of one consumer to one server. Up to 15 fetch rows, for several partitions each. One
// more, the notification call, asks for nothing: the server holds it until a parked partition has
// new messages; some servers park none before they know this call. A fetcher has no thread; its
// replies are decoded on the client's queues.
#pragma once

#include <chrono>
#include <memory>
#include <vector>

#include "fs/client/skarel/cc/listener/partitions.h"

namespace kivo::fs {

// 100 ms, and after each further failure 100 ms more, up to a second.
constexpr std::chrono::milliseconds PauseAfter(int failures) {
  return std::chrono::milliseconds(100) * std::clamp(failures, 0, 10);
}

// One call. From NextCall until its reply is filed only the code that runs it touches it.
struct FetcherWorkItem {
  struct Asked {
    FeedTicket ticket;
    std::shared_ptr<Scanner> scanner;
    bool isLastTablet;
    // Of its response
    int err = 0;
    int32_t memory = 0;
    int64_t bytes = 0;
  };

  explicit FetcherWorkItem(MessageFetcher& fetcher) : fetcher(fetcher) {}

  MessageFetcher& fetcher;
  std::shared_ptr<ListenerImpl> listener;
  RpcBinding* binding = nullptr;
  uint32_t home = 0;
  std::chrono::milliseconds delay{0};  // before it is sent
  std::chrono::steady_clock::time_point sentAt;
  uint64_t filledAtSeq = 0;
  int64_t claim = 0;
  std::vector<Asked> asked;
  Asker asker;
  MessageFetchRequest request;
  MessageFetchResponse response;
  std::vector<ScanBuffer> buffers;
  Op op;
};

// Guarded by the consumer's main lock.
class MessageFetcher {
 public:
  static constexpr int kMaxParallelRpcs = 16;
  static constexpr int kMaxMsgFetchSlots = 64;  // of a call; each is 1 KiB that is expected

  MessageFetcher(Partitions& partitions, KivClient& client, std::span<RpcBinding* const> bindings);

  bool Serves(const KivClient& client, std::span<RpcBinding* const> bindings) const {
    return &client == &client_ && bindings.data() == bindings_.data();
  }

  // A call that is ready to leave, or null. Inside a Change.
  FetcherWorkItem* NextCall();
  // Without the lock.
  void Send(FetcherWorkItem* call);

  // Takes the slots of a partition, unless all are taken already.
  static bool CanAddFeedToWorkItem(int expectedScanSize, int* slotsReserved);

  Asker asker;  // in whose name it fetches
  List<FeedBuffer, ByState> active;
  List<FeedBuffer, ByState> parked;

 private:
  using State = FeedBuffer::State;

  FetcherWorkItem* IdleWorkItem(bool isNotification);
  bool IsWorthACall();
  void PopulateFetcherWorkItem(FetcherWorkItem* call);
  Task<int> FetchMessagesForWI(Op& op, FetcherWorkItem* call);
  void Decode(FetcherWorkItem* call);
  static void Ended(void* call, int err);
  void UpdateFetcherWithResponse(FetcherWorkItem* call, int err);
  void UpdateFeedBuffer(const FetcherWorkItem& call, int index);
  void AskForServer(const FeedBuffer& feed);
  void Retry(FeedBuffer& feed);
  void NotificationEnded(const FetcherWorkItem& call, int err);
  void ApplyNotices(const FetcherWorkItem& call);
  std::vector<FeedBuffer*> FindNamed(const MessageFetchResponse_FeedInfo& notice);
  bool LeftSinceActivation(const FetcherWorkItem& call, const FeedBuffer& feed) const {
    return call.filledAtSeq >= std::max(feed.activatedAtSeq, allActivatedAtSeq_);
  }

  Partitions& partitions_;
  KivClient& client_;
  const std::span<RpcBinding* const> bindings_;
  const std::string listenerId_;  // by which the server knows what is parked, so it stays

  std::vector<std::unique_ptr<FetcherWorkItem>> idle_;
  uint32_t numSent_ = 0;
  int numFetches_ = 0;  // on their way
  bool isNotificationOut_ = false;
  bool isIntroductionDue_ = false;  // a partition rests: the server may not know such calls yet
  int vainIntroductions_ = 0;       // in a row
  int failedNotifications_ = 0;     // in a row
  std::chrono::milliseconds notificationDelay_{0};
  uint64_t allActivatedAtSeq_ = 0;
};

}  // namespace kivo::fs
