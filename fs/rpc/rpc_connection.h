// A TCP connection to a peer.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "fs/common/memory/iov.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/unique_fd.h"
#include "fs/queues/intrusive_list.h"
#include "fs/rpc/event_loop.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/header_numbers.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_workarea.h"
#include "fs/rpc/socket_buffer.h"

namespace kivo::fs {

class RpcConnectionInfo;
class RpcHeader;
class RpcProgram;

// Lives from its connect or accept until it closes, on the module's thread. One that a peer opened
// has no binding until its first frame has told who the peer is.
//
// One to an ONC port carries ONC records in place of frames (rpc_onc.cc).
//
// Frames leave in the order in which they were handed over, many small ones in one write. What
// arrives is read as far as the socket goes and used where it lies; only bulk data, and what has to
// outlast the frame, is put elsewhere. Bulk data goes straight into its buffers.
class RpcConnection final : public SocketHandler, public ListNode<struct NewlyAccepted> {
 public:
  RpcConnection(RpcBindingInstance* module, UniqueFd socket, const IpAddr& ip, uint16_t srcPort);
  ~RpcConnection();

  // Into the event loop.
  [[nodiscard]] int Open();
  void SocketReady(uint32_t events) override;

  // Ends the connection. The calls that wait for their reply on it fail with the error; calls
  // and replies whose frame has not left to the last byte go on over the binding's other
  // connections. The object itself stays until the current step of the module is over.
  void CloseConnection(int err);

  // Puts a reply, or the handshake, on this connection and no other.
  void Queue(RpcWorkArea* wa);
  // Sends what waits here and then calls of the binding, one write's worth. False when the socket
  // is full or nothing was left to send.
  bool SendBatch();

  // The bulk data of the current frame goes into the buffers, and the call of the record ends.
  void GetData(std::span<const iovec> buffers, RpcWorkArea* wa);
  // The record does not take the bulk data after all; null: nobody has asked for it.
  void DiscardData(const RpcWorkArea* wa);

  // A call that the peer made here begins, and is over.
  void Serve(RpcCallContext* call);
  void Served(const RpcCallContext& call);

  // While this is off, nothing that arrives is looked at.
  void SetReadNotify(bool enabled);
  // Whether the message of the record would be sealed here, not only its header.
  bool SealsMessage(const RpcWorkArea& wa) const;

  // Whether the socket may still read the bulk data of a request that it has taken.
  bool MayHoldDataOf(const RpcWorkArea& wa) const {
    return out_.pipe().used() && SizeOf(wa.options.requestData) >= SplicePipe::kLeast;
  }

  void Describe(RpcConnectionInfo* info) const;
  bool rdmaConnectTried() const;
  int socket() const { return socket_.get(); }
  // Whether the peer knows by now whose connection this is, and with which key it is read.
  bool IsIntroduced() const { return sentRequest_ || knowPeerId_; }

  // Bytes that the unanswered calls of one connection may take; then it has to wait.
  static inline std::atomic<size_t> mostUnanswered_ = 64 << 20;

  RpcPeer* peer_ = nullptr;
  const IpAddr ip_;
  const uint16_t srcPort_;  // where the peer connected to, or the port that this side announces
  RpcPeer::ConnectState connectState_ = RpcPeer::Disconnect;
  bool inHandshake_ = false;  // this side's: no other answer than its own makes it Connected
  uint32_t myConnId_ = 0;     // in the frames that this side sends
  bool isONC_ = false;
  RpcPeer::Clock::time_point acceptedAt_;
  // The last ticket that came on it. It becomes the peer's once the connection is Connected.
  std::shared_ptr<const Ticket> peerTicket_;
  ServerKeyType peerKeyType_{};
  GlobalDispatchWA closedWA_;

 private:
  // Of ONC records: the word in front, what a program gets as the message, the longest.
  static constexpr size_t kRecordMark = 4, kRecordHead = 1536, kMaxRecord = (128 << 10) + 499;

  // What the next bytes of the stream are.
  enum Reading : uint8_t {
    kFrames,
    kHeldData,  // bulk data that its owner has not asked for yet
    kData,
    kDiscard,
  };

  // A frame that has arrived up to its bulk data.
  struct Frame {
    FramePrefix prefix;
    bool secure;
    std::span<uint8_t> ticket, header, message;
    // What the checks find out.
    KeyBytes key;
    std::shared_ptr<const Ticket> openedTicket;
    ServerKeyType keyType{};
    bool isAuthRequest = false;
    bool knowsSessionKey = false;

    int64_t Holder() const {
      return openedTicket ? RpcPeer::HolderOf(*openedTicket, keyType) : RpcPeer::kNobody;
    }
  };

  bool closed() const { return !socket_; }
  uint16_t PeerPort() const;  // of the socket, for log lines
  void NotifyConnected();
  void SocketFailed(int err);
  size_t WeightOf(const RpcCallContext& call) const;
  void EndCall(RpcWorkArea* wa, int err);

  // Sending (rpc_send.cc).
  void Xmit(RpcWorkArea* wa);
  struct FrameHeader;
  struct Payload;
  [[nodiscard]] int FormatMsg(RpcWorkArea* wa);
  [[nodiscard]] int MakeHeader(RpcWorkArea* wa, bool sealMessage, FrameHeader* header);
  static Payload ChoosePayload(const RpcWorkArea& wa, bool sealMessage, KeyBytes key);
  [[nodiscard]] int WriteFrame(const RpcWorkArea& wa, const FrameHeader& header,
                               const Payload& payload);
  void Sent(RpcWorkArea* wa);
  void Unsent(RpcWorkArea* wa, int err);

  // Receiving (rpc_receive.cc). The steps return false when they take more bytes.
  void Receive();
  void ReceiveLater();
  // Nothing is read while a program has yet to take bulk data, or while so many calls wait for
  // their replies to leave that a peer could fill this process's memory. When this side has called
  // the peer, the reply may lie behind them: then it takes four times as many.
  bool Pauses() const {
    return readNotifyDisabled_ || reading_ == kHeldData ||
           (reading_ == kFrames && unanswered_ > mostUnanswered_ &&
            (peer_->calls_.empty() || unanswered_ > 4 * mostUnanswered_));
  }
  // The socket need not tell of every packet of a large frame.
  void WakeForMore();
  [[nodiscard]] int Read(bool* drained);
  bool ReadFrame();
  bool ReadRecord();
  bool ReadData();
  void UseBuffers(std::span<const iovec> buffers);
  [[nodiscard]] int HeaderArrived(Frame* frame, RpcProgram** program);
  [[nodiscard]] int FrameArrived(Frame* frame);
  void RequestArrived(const Frame& frame, const RpcHeader& header, RpcProgram* program);
  // Gives a call to its program, with its message and dataLeft_ bytes of bulk data to come.
  void HandOver(std::unique_ptr<RpcCallContext> call, std::span<const uint8_t> message);
  [[nodiscard]] int ReplyArrived(const Frame& frame, const RpcHeader& header);
  [[nodiscard]] int Refuse(int err);

  // RDMA (rpc_rdma_peer.cc). The first call that could use it has a connection opened; headers
  // carry what it takes to reach the sender's memory.
  bool CanRdmaConnect(const RpcWorkArea& wa);
  void AddRdmaAccessInfo(const RpcWorkArea& wa, size_t numbersSize, std::string* header);
  void TakeRdmaAccessInfo(const RpcHeader& header);

  // Checking and opening frames (rpc_validate.cc). The error closes the connection, but for those
  // of a ticket, which the peer is told.
  [[nodiscard]] int ValidateRpcHeader(Frame* frame);
  [[nodiscard]] int OpenWithTicket(Frame* frame);
  [[nodiscard]] int OpenWithSessionKey(Frame* frame);
  [[nodiscard]] int ValidateEncryption(const Frame& frame, const RpcHeader& header) const;
  [[nodiscard]] int ValidateRequest(Frame* frame, const RpcHeader& header);
  bool IsReplayAttack(const RpcHeader& header);

  RpcBindingInstance& module_;
  UniqueFd socket_;

  List<RpcWorkArea, InRpcQueue> queue_;    // to be sent here
  List<RpcWorkArea, InRpcQueue> sending_;  // whose frames are in out_, oldest first
  SendBuffer out_;
  uint64_t sequence_ = 0;  // of the last request sent
  bool sentRequest_ = false;
  bool full_ = false;  // the socket tells when it takes more

  ReceiveBuffer in_;
  HeaderReader headerReader_;
  size_t needed_ = 0;           // unread bytes that the next frame takes, as far as is known
  bool headerChecked_ = false;  // of that frame, while its large message arrives
  Reading reading_ = kFrames;
  size_t dataLeft_ = 0;            // bulk data of the current frame that has not been read
  RpcWorkArea* reader_ = nullptr;  // takes it
  IOVHandler buffers_;             // of the reader
  size_t room_ = 0;
  size_t filled_ = 0;
  GlobalDispatchWA receiveWA_;
  bool receivesLater_ = false;
  bool paused_ = false;  // some of what has arrived may not have been looked at
  bool readNotifyDisabled_ = false;
  bool expectsData_ =
      false;           // the last ONC record had much, so the next is not read beyond its head
  int wakeAt_ = 1;     // bytes that make the socket ready
  bool ends_ = false;  // the peer has closed: nothing tells of bytes that are left once more

  List<RpcCallContext, OfRpcConnection> calls_;  // of the peer, not answered yet
  size_t unanswered_ = 0;                        // what they may take, roughly
  // The peer says with its first frames what it is capable of.
  uint16_t seenRequests_ = 0;
  uint16_t seenReplies_ = 0;
  bool settled_ = false;
  uint32_t peerCapabilities_ = 0;
  std::optional<uint32_t> rdmaConnectTried_;  // after how many disconnects of the end point

  uint32_t peerConnId_ = 0;  // what the peer's requests carry
  bool knowPeerId_ = false;
  uint64_t lastSeenSequence_ = 0;
};

}  // namespace kivo::fs
