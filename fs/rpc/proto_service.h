// Programs whose procedures take one message and answer with another that has a `status` field.
//
//   class TraceProgram final : public ProtoService {
//    public:
//     TraceProgram() : ProtoService(777, kProcedures) {}
//
//    private:
//     int Level(const LevelRequest& request, LevelResponse* reply, RpcBinding* r,
//               RpcCallContext* ctx);
//     static const Procedure kProcedures[];
//   };
//   const ProtoService::Procedure TraceProgram::kProcedures[] = {
//       {LevelProc, Serve<&TraceProgram::Level>}};
//
// What a handler returns becomes the reply's status. A request that does not parse is answered
// with EINVAL and never reaches its handler; a procedure that is not listed is rejected.
#pragma once

#include <cerrno>
#include <span>

#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {

class ProtoService : public RpcProgram {
 public:
  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) final {
    for (const Procedure& procedure : procedures_) {
      if (procedure.number == ctx->getProcedureId()) return procedure.serve(this, r, ctx);
    }
    NotServed(ctx->getProcedureId());
    r->RejectCall(ctx);
  }

 protected:
  struct Procedure {
    uint16_t number;
    void (*serve)(ProtoService* self, RpcBinding* r, RpcCallContext* ctx);
  };

  ProtoService(uint32_t programId, std::span<const Procedure> procedures)
      : RpcProgram(programId), procedures_(procedures) {}

  template <auto Handler>
  static void Serve(ProtoService* self, RpcBinding* r, RpcCallContext* ctx) {
    Answer(self, r, ctx, Handler);
  }

  // For log lines: the call is rejected, or answered with EINVAL.
  virtual void NotServed(uint16_t /*procedureId*/) {}
  virtual void NotParsed(uint16_t /*procedureId*/) {}
  // The reply has left, or could not be sent.
  virtual void ReplySent(uint16_t /*procedureId*/, int /*status*/) {}

 private:
  // Lives until the reply has left.
  template <class Reply>
  struct Answered {
    ProtoService* self;
    uint16_t procedureId;
    Reply reply;
    RpcWorkArea wa;
  };

  template <class Self, class Request, class Reply>
  static void Answer(ProtoService* self, RpcBinding* r, RpcCallContext* ctx,
                     int (Self::*handler)(const Request&, Reply*, RpcBinding*, RpcCallContext*)) {
    auto* answered = new Answered<Reply>{self, ctx->getProcedureId(), {}, {}};
    Request request;
    std::string_view bytes = ctx->message();
    int status = EINVAL;
    if (request.ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) {
      status = (static_cast<Self*>(self)->*handler)(request, &answered->reply, r, ctx);
    } else {
      self->NotParsed(ctx->getProcedureId());
    }
    answered->reply.set_status(status);
    auto sent = [](void* arg, int) {
      std::unique_ptr<Answered<Reply>> done(static_cast<Answered<Reply>*>(arg));
      done->self->ReplySent(done->procedureId, done->reply.status());
    };
    r->SendReply(ctx, &answered->reply, sent, answered, &answered->wa);
  }

  const std::span<const Procedure> procedures_;
};

}  // namespace kivo::fs
