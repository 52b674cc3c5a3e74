// What the steps of the object store's administration share.
#pragma once

#include <cerrno>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

// What the output of a command says of it.
enum class ExecCmdStatus : int { Success = 0, No_Response = -1, Partial_Success = -2, Error = -3 };
ExecCmdStatus getExecCmdStatus(std::span<const std::string> output);

namespace objectstore {

// The text of a failure, for the caller. The second also logs it, and returns `err`.
void Tell(std::string* error, const char* format, ...) __attribute__((format(printf, 2, 3)));
int Fail(int err, std::string* error, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Whether a command line takes it as one value, and as nothing else.
bool IsPlainWord(std::string_view value);

// Whether the tables of a bucket's directory are missing or empty (tables.cc). One that can't be
// read may hold rows.
bool HasNoObjects(KivClient& client, const Fid& directory);

inline constexpr bool kAnyDiva = false, kMasterDiva = true;

// Returns 0 when there is a reply. "Not found" is one, and is not asked again.
template <class Reply>
[[nodiscard]] int AskDiva(KivClient& client, const DivaPolicy& policy,
                          const google::protobuf::MessageLite& request, Reply* reply) {
  return client.cidCache_->divas().Call(policy, request, reply, [](auto* answer) {
    const int status = StatusOf<Reply>(answer);
    return status == ENOENT ? 0 : status;
  });
}
template <class Reply>
[[nodiscard]] int AskDiva(KivClient& client, uint16_t program, uint16_t procedure, bool needsMaster,
                          const google::protobuf::MessageLite& request, Reply* reply) {
  return AskDiva(client, PlainDivaPolicy(program, procedure, needsMaster), request, reply);
}

// The same, but returns the reply's status.
template <class Reply>
[[nodiscard]] int StatusFromDiva(KivClient& client, uint16_t program, uint16_t procedure,
                                 bool needsMaster, const google::protobuf::MessageLite& request,
                                 Reply* reply) {
  const int err = AskDiva(client, program, procedure, needsMaster, request, reply);
  return err != 0 ? err : reply->status();
}

}  // namespace objectstore
}  // namespace kivo::fs
