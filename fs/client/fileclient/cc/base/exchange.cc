/*
 * Makes one try of a call and boils its outcome down to two numbers: the transport's error, which
 * is returned, and the reply's own status. BeginExchange comes once before the first try, then
 * SendOnce for each. A call with a request message gets its reply as a message; without one, bytes
 * go out and RawReply takes the reply as it arrives.
 */
#include "fs/client/fileclient/cc/base/exchange.h"

#include <google/protobuf/message_lite.h>

#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

struct RawReply {
  static void Take(int length, const uint8_t* constBytes, void* arg) {
    auto* reply = static_cast<RawReply*>(arg);
    // An empty reply leaves the status at EPROTO, and neither callback hears of it.
    if (length == 0) return;
    const Exchange& exchange = *reply->exchange;
    auto* bytes = const_cast<uint8_t*>(constBytes);
    if (exchange.copyCb) exchange.copyCb(length, bytes, exchange.copyCbArg);
    reply->status = exchange.statusOfBytes(reply->programId, reply->procedureId, length, bytes);
  }

  const Exchange* exchange;
  uint16_t programId;
  uint16_t procedureId;
  int status = EPROTO;
};

}  // namespace

int BeginExchange(Op& op, const Exchange& exchange) {
  if (exchange.response) exchange.response->Clear();
  return !exchange.creds || exchange.creds->has_uid() ? 0 : op.AddCredentials(exchange.creds);
}

Task<int> SendOnce(Op& op, RpcBinding* binding, uint16_t programId, uint16_t procedureId,
                   const Exchange& exchange, int* status, Here here) {
  // Lies in the coroutine's frame, as `options` points to it until Send is done. `exchange` is
  // only a reference, so the caller must keep it until the task ends.
  RawReply raw{&exchange, programId, procedureId};
  RpcCallOptions options{.timeoutSeconds = exchange.timeoutSeconds,
                         .neverSent = exchange.neverSent};
  if (exchange.request) {
    exchange.response->Clear();
  } else {
    options.requestData = std::span(&exchange.requestBytes, 1);
    options.replyBytes = &RawReply::Take;
    options.replyBytesArg = &raw;
  }
  *status = 0;
  (void)co_await op.RenewCredentials(exchange.creds);
  if (int err = co_await Send(op, binding, programId, procedureId, exchange.request,
                              exchange.response, options, here)) {
    co_return err;
  }
  if (!exchange.request) {
    *status = PositiveCode(raw.status);
  } else if (exchange.getStatus) {
    *status = PositiveCode(exchange.getStatus(exchange.response));
  } else if (exchange.isTiering) {
    *status = PositiveCode(
        StatusOf(ReplyReader::kTiering, programId, procedureId, *exchange.response).value_or(0));
  } else {
    const auto read = [&](ReplyReader reader) {
      return StatusOf(reader, programId, procedureId, *exchange.response);
    };
    // The client's reading comes first, the raw one only where that finds no status, and EINVAL
    // stands for a reply that neither can read.
    std::optional<int> found = read(ReplyReader::kClient);
    if (!found) found = read(ReplyReader::kRaw);
    *status = PositiveCode(found.value_or(EINVAL));
  }
  co_return 0;
}

int StatusOfBytes(const char* service, uint16_t programId, uint16_t procedureId, int length,
                  const uint8_t* bytes) {
  if (!service) {
    KTRACE(Client, Err, "GetStatus: progId %d is not defined", programId);
    return EPROTONOSUPPORT;
  }
  // A negative length counts as no bytes; turned into a size it would be a huge one.
  const std::optional<int> status =
      StatusOf(programId, procedureId, std::as_bytes(std::span(bytes, std::max(length, 0))));
  if (!status) KTRACE(Client, Err, "GetStatus: %s procId %d is not defined", service, procedureId);
  return status.value_or(EPROTONOSUPPORT);
}

}  // namespace kivo::fs
