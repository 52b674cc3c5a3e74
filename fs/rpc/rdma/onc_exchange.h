// An ONC call that came by RDMA, from its arrival until its answer has left.
#pragma once

#include <memory>
#include <vector>

#include "fs/common/memory/work_area_pool.h"
#include "fs/rpc/rdma/queue_pair.h"
#include "fs/rpc/rdma/rdma_buffer_pool.h"
#include "fs/rpc/rdma/rdma_msg.h"

namespace kivo::fs {

class IovCursor;
class OncConnection;

// The engine has it as `recvRdmaWA` while the program works on the call; each of the table's
// entries passes it to the RDMA thread. Any number of reads, one after the other, and then one
// answer.
class OncExchange {
 public:
  using Vectors = std::span<const iovec>;

  // Hands the call to the engine, or answers a bad header.
  static void OncRdmaDataArrived(std::shared_ptr<OncConnection> conn, uint32_t sock,
                                 RdmaBuffer call, uint32_t length, RdmaBuffer reply);

  // The table's entries, from any thread. `done` runs on the RDMA thread, with 0 or
  //   -1        the connection has ended since the call came
  //   EMSGSIZE  the reply is too large for the way that the call offers (see PlanReply)
  //   EFAULT    a vector for a chunk lies neither in the registered memory nor in the call's
  //   buffers
  // or the error of a transfer, which ends the connection.

  // What the call's read chunks do not fill is zeroed.
  static void OncSendRdmaRead(void* recvRdmaWA, Vectors buffers, CallbackFunc done, void* arg);
  // The reply begins in the call's reply buffer, behind the room for the header; the first vector
  // may include that room. For a reply that cannot be sent the client gets an error message.
  static void OncSendRdmaReply(void* recvRdmaWA, Vectors reply, CallbackFunc done, void* arg);
  static void OncSendRdmaErrReply(void* recvRdmaWA);
  static void OncDropRdmaCall(void* recvRdmaWA);

  // For the slab.
  WADebugInfo dbgInfo;
  void* cbarg = nullptr;
  OncExchange* anext;
  OncExchange* aprev;

 private:
  using Step = void (OncExchange::*)(int err);
  template <Step kStep>
  static void Call(void* self, int err) {
    (static_cast<OncExchange*>(self)->*kStep)(err);
  }
  template <Step kStep>
  static void Begin(void* self, Vectors vectors, CallbackFunc done, void* arg, int err);

  void OncRdmaRead(int);
  void ReadDone(int err);
  void OncRdmaWrite(int);
  void WriteDone(int err);
  void OncRdmaSend(int err);
  void SendDone(int err);
  void Drop(int);
  void Free();

  [[nodiscard]] int OncRdmaPrepareSgList(ibv_wr_opcode opcode, const RdmaChunk& chunk,
                                         IovCursor* cursor);
  void Post(CallbackFunc done);
  void PrintRdmaWA() const;

  std::shared_ptr<OncConnection> conn_;
  RdmaBuffer recvRdmaBuf_, replyRdmaBuf_;
  CallHeader header_;  // its size is 0 for a bad one

  // Of the step under way. The slab keeps the vectors' room for the next call.
  CallbackFunc doneCb_ = nullptr;
  std::vector<iovec> inIov_;
  ReplyPlan plan_;
  int svdErr_ = 0;
  std::vector<ibv_send_wr> chain_;
  std::vector<ibv_sge> pieces_;
  RdmaTransfer transfer_;
  GlobalDispatchWA globalWA_;
};

}  // namespace kivo::fs
