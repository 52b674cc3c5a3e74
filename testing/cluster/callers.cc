/*
 * Hands out leaves and grades those that come back by looking up their sealed bytes in a map; the
 * seal is not opened here. AddLeave files a leave with its user and end, and Judge has Worth grade
 * it, counts the caller and picks the status. One mutex guards both maps.
 */
#include "testing/cluster/callers.h"

#include <cerrno>
#include <ctime>
#include <ostream>

#include "fs/proto/security.pb.h"
#include "testing/procedures.h"
#include "testing/seal.h"

namespace kivo::fs::standin {

std::ostream& operator<<(std::ostream& out, const Caller& caller) {
  static constexpr const char* kWorth[] = {"no leave", "a valid leave", "an old leave",
                                           "a foreign leave"};
  out << "program " << caller.program << " procedure " << caller.procedure;
  if (caller.uid == Caller::kNobody) return out << " without credentials";
  out << " by uid " << caller.uid << " with groups";
  for (const uint32_t gid : caller.gids) out << ' ' << gid;
  return out << " and " << kWorth[static_cast<int>(caller.leave)];
}

void Callers::EndLeaves() {
  std::lock_guard lock(mutex_);
  // An end of 0 makes Worth call the leave old; erasing the entry would make it foreign instead.
  for (auto& [leave, given] : leaves_) given.end = 0;
}

std::map<Caller, uint64_t> Callers::Take() {
  // Without a key Judge counts nothing until this is set, so the first call then returns an empty
  // map.
  isAsked_ = true;
  std::lock_guard lock(mutex_);
  return std::exchange(callers_, {});
}

void Callers::AddLeave(CredentialsMsg* user) {
  if (serverKey_.empty()) return;
  ImpersonationMsg message;
  message.set_targetuid(user->uid());
  *message.mutable_targetgids() = user->gids();
  message.set_creationtime(time(nullptr));
  message.set_expirytime(time(nullptr) + leaveSeconds);
  const std::string leave = Seal(serverKey_, message.SerializeAsString());
  user->set_encryptedimpersonationmsg(leave);
  std::lock_guard lock(mutex_);
  leaves_[leave] = {user->uid(), static_cast<int64_t>(message.expirytime())};
}

Leave Callers::Worth(const CredentialsMsg& creds) const {
  if (serverKey_.empty() || !creds.has_encryptedimpersonationmsg()) return Leave::kNone;
  const auto given = leaves_.find(creds.encryptedimpersonationmsg());
  if (given == leaves_.end() || given->second.uid != creds.uid()) return Leave::kForeign;
  return given->second.end < time(nullptr) ? Leave::kOld : Leave::kValid;
}

int Callers::Judge(const Call& call, const CredentialsMsg* creds) {
  if (serverKey_.empty() && !isAsked_) return 0;
  Caller caller{call.request.header.program, call.request.header.procedure};
  if (creds) {
    caller.uid = creds->uid();
    caller.gids.assign(creds->gids().begin(), creds->gids().end());
  }
  std::lock_guard lock(mutex_);
  // Worth reads the leaves without locking, so the mutex must be held by now.
  if (creds) caller.leave = Worth(*creds);
  // Kept aside because the caller is moved into the map next.
  const Leave leave = caller.leave;
  ++callers_[std::move(caller)];
  // Requests to the location service are counted, but their leaves do not matter.
  if (call.server < 0) return 0;  // the location service
  return leave == Leave::kOld ? kOldLeave : leave == Leave::kForeign ? EACCES : 0;
}

}  // namespace kivo::fs::standin
