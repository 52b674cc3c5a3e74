// The security object: who this process is, the tickets and keys with which it talks to secure
// clusters, the checks of tickets that others present, and the encryption of everything sent.
//
//   Security* security = Security::GetSecurityInstance();
//   if (security->IsSecurityEnabled(cluster)) {
//     TicketAndKey mine;
//     int err = security->GetTicketAndKeyForCluster(ServerKey, cluster, &mine);
//     ...
//     err = security->Encrypt(mine.userkey(), text, length, out, sizeof out, &sealedLength);
//   }
//
// Everything may be called from any thread, unless it says otherwise, and nothing waits for another
// machine. No operation writes a key or a ticket to a log.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/export.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/security/data_encryption.h"
#include "fs/common/security/key_store.h"
#include "fs/common/security/ticket_file.h"
#include "fs/common/security/ticket_store.h"

namespace kivo::fs {

class CredentialsMsg;
class ImpersonationMsg;
class Key;
class Ticket;
class TicketAndKey;
enum ServerKeyType : int;

// Whose ticket is made, and for how long. Times are seconds since the epoch.
struct TicketTerms {
  std::optional<std::string_view> userName = {};
  uint32_t uid = 0;
  std::span<const uint32_t> gids = {};
  uint64_t expiryTime = 0;
  uint64_t maxRenewalTimeSec = 0;             // 0: expiryTime alone limits the ticket
  std::optional<uint64_t> creationTime = {};  // now, unless given
  uint64_t lastRenewalTime = 0;
};

// What a ticket may carry besides. The lists belong to the caller.
struct TicketOptionalParams {
  bool canUserImpersonate = false;
  bool canUserGenerateTicket = false;  // counts only for a user who can impersonate
  bool isExternal = false;             // only external users can be blacklisted
  bool isTenant = false;
  bool isTempTicket = false;         // made for a remote user
  std::span<const IpAddr> ips = {};  // the addresses that may present the ticket; empty: any
  std::span<const uint32_t> impersonatedUids = {};
  std::span<const uint32_t> impersonatedGids = {};
  std::span<const uint32_t> rids = {};
  uint64_t clusterOpsMask = 0;
};

// A user whose tickets are refused when they were made until then.
struct BlacklistedAe {
  uint32_t uid;
  uint64_t time;  // milliseconds since the epoch
};

class Security : public DataEncryption {
 public:
  static constexpr uint64_t MAX_EXPIRY_TIME = 922337203685477;  // never, for server tickets

  // The object of the calling thread's dispatcher instance, made on first use and kept until the
  // process ends. Threads outside the dispatchers share that of instance 0. Never null.
  KIVO_EXPORT static Security* GetSecurityInstance();

  Security(const Security&) = delete;
  Security& operator=(const Security&) = delete;

  // ---- This process

  // The real user and its groups, the administrative group first.
  CredentialsMsg GetCredentials() const;
  void SetAdminGid(uint32_t gid) { adminGid_ = gid; }

  // ---- Options of a cluster, as the clusters file gives them

  KivoClusterOptions& options() const { return options_; }
  // True unless the clusters file says otherwise; false for a null name and before any clusters
  // file was read.
  bool IsSecurityEnabled(const char* cluster) const { return options_.IsSecurityEnabled(cluster); }
  bool IsKerberosEnabled(const char* cluster) const {
    return options_.IsUseKerberoseEnabled(cluster);
  }
  bool IsReplayDetectionDisabled(const char* cluster) const {
    return options_.IsReplayDetectionDisabled(cluster);
  }

  // ---- Tickets to present to others

  // Copies the ticket of that kind for the cluster, together with its session key. The user's
  // ticket file is read first when it is new or has changed; while it is damaged, the ticket read
  // before still serves. 2 when there is none, 22 for a kind that does not exist.
  [[nodiscard]] int GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster,
                                              TicketAndKey* out);
  // The same for the ticket at a position, the newest cluster first.
  [[nodiscard]] int GetTicketAndKeyEntry(ServerKeyType type, int index, std::string* cluster,
                                         TicketAndKey* out);

  // Whether the ticket can still be presented.
  static bool IsTicketAndKeyUsable(const TicketAndKey& ticket);

  [[nodiscard]] int SetTicketAndKey(ServerKeyType type, const char* cluster,
                                    const TicketAndKey& ticket) {
    return tickets_.SetTicketAndKey(type, cluster, ticket);
  }
  // One encoded record, as a line of a ticket file carries it.
  [[nodiscard]] int SetTicketAndKeyWithEncodedString(const char* cluster,
                                                     std::string_view encoded) {
    return tickets_.SetTicketAndKeyWithEncodedString(cluster, encoded);
  }
  void UseClusterTicketAsServerTicket() { tickets_.UseClusterTicketAsServerTicket(); }

  // Reads a ticket file into the store.
  [[nodiscard]] int SetTicketAndKeyFile(const std::string& path) {
    return TicketFile::Read(path, &tickets_);
  }
  // The same, and makes it the ticket file of this process: it is read again when it changes.
  [[nodiscard]] int LoadTicketFile(const std::string& path) {
    return ticketFile_.Load(path, &tickets_);
  }

  // ---- The user's ticket file

  // The path that the host program names, before the first ticket is asked for. It wins over
  // KIVO_TICKETFILE_LOCATION and the default, /tmp/kivoticket_UID.
  static void SetUserTicketPath(std::string path) { TicketFile::SetUserPath(std::move(path)); }
  static std::string GetUserTicketAndKeyFileLocation() { return TicketFile::UserPath(); }
  // When the file was written last, in nanoseconds; -1 while there is none.
  int64_t GetTicketUpdatedTime() const { return ticketFile_.ModifiedTime(); }
  // After GetTicketAndKeyForCluster has found none: "PATH: why".
  std::string TicketFileFault() const { return ticketFile_.Fault(); }
  bool IsTicketFileUpdated() const { return ticketFile_.IsUpdated(); }  // since it was read

  // ---- Tickets that others present

  // An encrypted ticket tells in the clear which kind of server key opens it.
  [[nodiscard]] static int GetTicketKeyType(const void* encryptedTicket, int length,
                                            ServerKeyType* type);
  // Opens a ticket with the server key of its kind and checks it. 0: accepted. 2: no such server
  // key. 62: expired. 128: the user was blacklisted. 22: no ticket, or not from this address.
  // 5: it does not decrypt. With 62, 128 and a wrong address the ticket is filled all the same.
  // The blacklist is that of the calling thread.
  [[nodiscard]] int DecryptTicket(const void* encryptedTicket, int length, Ticket* ticket,
                                  const IpAddr* clientIp = nullptr) const;
  // The same with the blacklist of the first RPC queue, from any thread. Waits for that queue.
  [[nodiscard]] int DecryptTicketAwait(const void* encryptedTicket, int length, Ticket* ticket,
                                       const IpAddr* clientIp = nullptr) const;
  // Whether this process has the server key that opens the ticket. Logs nothing.
  bool HasKeyOf(std::string_view encryptedTicket) const;
  // Whether the ticket has expired, and that longer ago than `leeway` seconds.
  static bool IsTicketExpired(const Ticket& ticket, uint32_t leeway = 0);

  // The RPC engine tells here how to run a step on the first RPC queue of the caller's instance
  // and wait for its result. Called on that queue itself, it runs the step at once.
  using RunOnRpcQueue = int (*)(const std::function<int()>& step);
  static void SetRunOnRpcQueue(RunOnRpcQueue run) { runOnRpcQueue_ = run; }

  // Opens the leave to act for another user that came with a request. 62: expired.
  [[nodiscard]] KIVO_EXPORT int DecryptImpersonationMsg(std::string_view encrypted,
                                                        ImpersonationMsg* out) const;

  // ---- Blacklist. Each RPC queue has its own: call these on the thread that serves it.

  // A user who is listed already keeps the later time. `reinitBlacklist` drops the others.
  static void UpdateBlacklistedAe(std::span<const BlacklistedAe> entries, bool reinitBlacklist);
  static void RemoveBlacklistedAe(std::span<const uint32_t> uids);
  static bool IsTicketBlacklisted(const Ticket& ticket);

  // ---- Server keys

  [[nodiscard]] int SetKey(ServerKeyType type, const Key& key) { return keys_.SetKey(type, key); }
  // 2 when there is none.
  [[nodiscard]] int GetKey(ServerKeyType type, Key* key) const { return keys_.GetKey(type, key); }
  // Takes the key from the site's HSM when it has one, else from the file.
  [[nodiscard]] int SetKeyFile(ServerKeyType type, const std::string& path) {
    return keys_.SetKeyFile(type, path);
  }
  [[nodiscard]] int SetKeyFileInternal(ServerKeyType type, const std::string& path) {
    return keys_.SetKeyFileInternal(type, path);
  }

  // ---- Making tickets. On failure the output stays as it was.

  // Seals the ticket with the server key of that kind from the store: 2 when there is none.
  [[nodiscard]] int GenerateTicketAndKey(ServerKeyType type, const TicketTerms& terms,
                                         const TicketOptionalParams& params,
                                         TicketAndKey* out) const;
  [[nodiscard]] int GenerateTicketAndKeyUsingServerKey(ServerKeyType type, const Key& serverKey,
                                                       const TicketTerms& terms,
                                                       const TicketOptionalParams& params,
                                                       TicketAndKey* out) const;
  // A new ticket for the same user, from now on.
  [[nodiscard]] int CloneTicketAndKey(ServerKeyType type, const TicketAndKey& in,
                                      uint64_t expiryTime, uint64_t maxRenewableTimeSec,
                                      bool isExternal, TicketAndKey* out) const;
  // The same ticket with a later end, within its limit of renewal: 116 past it.
  [[nodiscard]] int RenewTicketAndKey(ServerKeyType type, const TicketAndKey& in,
                                      std::span<const uint32_t> gids, uint64_t expiryTime,
                                      TicketAndKey* out) const;

  // A key tied to a time: the digest of both.
  [[nodiscard]] KIVO_EXPORT static int GetTierTokenKey(const Key& base, uint64_t time, Key* out);

 private:
  Security();

  static inline std::atomic<RunOnRpcQueue> runOnRpcQueue_ = nullptr;

  KivoClusterOptions& options_;
  KeyStore keys_;
  TicketAndKeyStore tickets_;
  TicketFile ticketFile_;

  const uint32_t uid_;
  const uint32_t egid_;
  std::vector<uint32_t> gids_;
  std::string username_;
  std::atomic<uint32_t> adminGid_ = 0;
};

}  // namespace kivo::fs
