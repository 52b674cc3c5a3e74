// A request and its reply, for the loops that send them again and again: as messages, or as bytes
// for a host that has messages of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/proto/reply.h"

namespace kivo::fs {

// Gets the bytes of a reply on an RPC thread, and copies what it needs.
using CopyCallbackFunc = void (*)(int length, uint8_t* bytes, void* arg);

using StatusOfBytesFn = int (*)(uint16_t programId, uint16_t procedureId, int length,
                                uint8_t* bytes);

struct Exchange {
  static Exchange Raw(const void* bytes, int length, CopyCallbackFunc copyCb, void* copyCbArg,
                      StatusOfBytesFn statusOfBytes) {
    return {.requestBytes = {const_cast<void*>(bytes), static_cast<size_t>(std::max(length, 0))},
            .copyCb = copyCb,
            .copyCbArg = copyCbArg,
            .statusOfBytes = statusOfBytes};
  }

  const google::protobuf::MessageLite* request = nullptr;  // null: the bytes below count
  google::protobuf::MessageLite* response = nullptr;
  GetStatusFn getStatus = nullptr;  // null: as the procedure has it
  // Of the request, made anew for each try. Null: it stays as it is.
  CredentialsMsg* creds = nullptr;
  bool isTiering = false;  // in its place: the table of ReplyReader::kTiering, or else 0

  iovec requestBytes = {};
  CopyCallbackFunc copyCb = nullptr;  // for every reply that is not empty
  void* copyCbArg = nullptr;
  StatusOfBytesFn statusOfBytes = nullptr;

  uint32_t timeoutSeconds = 0;  // 0: that of all calls
  bool* neverSent = nullptr;    // RpcCallOptions has it
};

// Empties the response, and fills in the credentials unless the operation has done so: a user who
// is refused hears of it before anything is sent.
[[nodiscard]] int BeginExchange(Op& op, const Exchange& exchange);

// Whether a change that a server refuses with `err` is this call's own, made by a try whose reply
// was lost. Gives 0 then, having put into the reply what the caller takes from it; else `err`.
using IsOurs = std::function<Task<int>(Op&, int err)>;

// Whether an entry has all that was sent of it. A server may have added fields, and whole lists.
template <class Message>
bool HasAllOf(const Message& entry, const Message& sent) {
  Message both = entry, twice = entry;
  both.MergeFrom(sent);  // it appends lists
  twice.MergeFrom(entry);
  const std::string bytes = both.SerializeAsString();
  return bytes == entry.SerializeAsString() || bytes == twice.SerializeAsString();
}

// One try. Returns the error of the transport; without one, *status is that of the reply, EPROTO
// for an empty one in bytes.
Task<int> SendOnce(Op& op, RpcBinding* binding, uint16_t programId, uint16_t procedureId,
                   const Exchange& exchange, int* status, Here here = Here::current());

// The status of a reply in bytes. EPROTONOSUPPORT, and a log line, for a procedure that is not
// known, and without the name of a `service`.
int StatusOfBytes(const char* service, uint16_t programId, uint16_t procedureId, int length,
                  const uint8_t* bytes);

}  // namespace kivo::fs
