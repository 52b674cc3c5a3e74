#include "testing/onc/nfs_program.h"

#include <algorithm>

#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_workarea.h"
#include "testing/onc/xdr.h"

namespace kivo::fs::standin {
namespace {

enum : uint32_t { kAccepted = 0, kNoSuchProcedure = 3, kGarbage = 4 };  // how a call was taken
enum : uint32_t { kNfsOk = 0, kNfsTooBig = 27 };

}  // namespace

struct NfsProgram::Call {
  NfsProgram* program;
  RpcBinding* binding;
  RpcCallContext* context;
  uint32_t xid = 0;
  XdrWriter results = {};
  std::string head = {};
  char padding[4] = {};
  iovec vectors[3] = {};
  RpcWorkArea wa = {};

  void Read(XdrReader& in);
  void Write(XdrReader& in);
  void Reply(uint32_t taken, std::span<char> data = {});
  static void End(void* arg, int) {
    std::unique_ptr<Call> call(static_cast<Call*>(arg));
    call->program->ended++;
  }
};

void NfsProgram::RequestArrived(RpcBinding* r, RpcCallContext* ctx) {
  calls++;
  auto* call = new Call{this, r, ctx};
  XdrReader in{ctx->message()};
  call->xid = in.Word();
  in.Take(20);
  for (int i = 0; i < 2; i++) in.Word(), in.Opaque();  // credentials and verifier
  switch (ctx->getProcedureId()) {
    case kNull:
      return call->Reply(kAccepted);
    case kRead:
      return call->Read(in);
    case kWrite:
      return call->Write(in);
    default:
      return call->Reply(kNoSuchProcedure);
  }
}

void NfsProgram::Call::Read(XdrReader& in) {
  in.Opaque();
  const std::span<char> rest =
      program->file().subspan(std::min<uint64_t>(in.Hyper(), program->file_.size()));
  const uint32_t count = std::min<size_t>(in.Word(), rest.size());
  if (!in.ok) return Reply(kGarbage);
  results.Words({kNfsOk, 0, count, count == rest.size(), count});
  Reply(kAccepted, rest.first(count));
}

void NfsProgram::Call::Write(XdrReader& in) {
  in.Opaque();
  const uint64_t offset = in.Hyper();
  in.Take(8);  // the count once more, and how stable
  const uint32_t count = in.Word();
  const std::string_view here = in.rest.substr(0, count);
  const bool byRdma = context->getRdmaWA();
  const size_t sent = in.rest.size() + RpcBinding::GetGetdataLen(context);
  if (!in.ok || (!byRdma && sent != count + XdrPadding(count))) return Reply(kGarbage);
  if (offset > program->file_.size() || count > program->file_.size() - offset) {
    results.Words({kNfsTooBig, 0, 0});
    return Reply(kAccepted);
  }
  results.Words({kNfsOk, 0, 0, count, 2}).Hyper(1);
  char* const place = program->file_.data() + offset;
  std::ranges::copy(here, place);
  if (here.size() == count) return Reply(kAccepted);

  vectors[0] = {place + here.size(), count - here.size()};
  vectors[1] = {padding, XdrPadding(count)};
  auto arrived = [](void* arg, int err) {
    auto* call = static_cast<Call*>(arg);
    if (err) return call->binding->ReleaseResources(call->context, End, call, &call->wa);
    call->Reply(kAccepted);
  };
  binding->GetData(context, {vectors, byRdma ? 1u : 2u}, {}, arrived, this, &wa);
}

void NfsProgram::Call::Reply(uint32_t taken, std::span<char> data) {
  XdrWriter out;
  const size_t padded = data.size() + XdrPadding(data.size());
  if (!context->getRdmaWA()) out.Word(0x80000000 | (24 + results.bytes.size() + padded));
  head = out.Words({xid, 1, 0, 0, 0, taken}).bytes + results.bytes;
  vectors[0] = {head.data(), head.size()};
  if (context->getRdmaWA()) {
    vectors[0].iov_base = context->getReplyBuf() + context->getRdmaHeaderSize();
    std::ranges::copy(head, static_cast<char*>(vectors[0].iov_base));
  }
  vectors[1] = {data.data(), data.size()};
  vectors[2] = {padding, padded - data.size()};
  binding->SendONCReply(context,
                        {vectors, data.empty()           ? 1u
                                  : padded > data.size() ? 3u
                                                         : 2u},
                        End, this, &wa);
}

}  // namespace kivo::fs::standin
