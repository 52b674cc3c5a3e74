// Tickets, server keys and the blacklist. Messages travel serialized, keys as their bytes.
#include <algorithm>
#include <climits>

#include "baseutils/src/cc/java/security_call.h"
#include "baseutils/src/cc/security_helper.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "include/kivo/kivo_hsm_client.h"

namespace kivo::fs::java {
namespace {

using jni::Chars;
using jni::Env;
using jni::FromJava;

ServerKeyType TypeOf(jint keyType) { return static_cast<ServerKeyType>(keyType); }

Key KeyOf(Env& env, jbyteArray bytes) {
  Key key;
  // The bytes are the key itself and not a serialized Key message.
  key.set_key(FromJava(env, bytes));
  return key;
}

// The end of a native whose work, make(&message), gives a code.
template <class Message, class Make>
jbyteArray MessageOrError(Env& env, MutableErr errobj, Make make) {
  Message message;
  const int err = make(&message);
  // The partial form does not insist on required fields. After an error the message is serialized
  // all the same, but BytesOrError drops the bytes and returns null.
  return BytesOrError(env, err, message.SerializePartialAsString(), errobj);
}

// Whose a new ticket is, with what the terms point to.
struct Holder {
  // Copies the name and groups out of Java first and then lets the terms refer to those copies. A
  // Holder must therefore stay alive until the call that uses its terms has returned.
  Holder(Env& env, jstring jname, jint uid, jintArray jgids, jlong expiryTime, jlong maxRenewal)
      : name(env, jname), gids(FromJava(env, jgids)) {
    // Without a name the user name in the terms keeps its default, and the holder is told by uid
    // and gids.
    if (!name.isNull()) terms.userName = name;
    terms.uid = uid;
    terms.gids = gids;
    terms.expiryTime = expiryTime;
    terms.maxRenewalTimeSec = maxRenewal;
  }

  // Members are built in this order and destroyed in reverse, so what the terms refer to exists
  // before them and goes after them.
  const Chars name;
  const std::vector<uint32_t> gids;
  TicketTerms terms;
};

jbyteArray DecryptTicket(JNIEnv* jniEnv, jbyteArray encrypted, uint32_t clientIp,
                         MutableErr errobj) {
  Env env(jniEnv);
  const std::string bytes = FromJava(env, encrypted);
  IpAddr client;
  // Java has no unsigned int, so an address with its top bit set arrives negative. The conversion
  // to uint32_t keeps the bits: -1 becomes 4294967295.
  client.CopyFrom(clientIp);
  return MessageOrError<Ticket>(env, errobj, [&](Ticket* ticket) {
    // The ticket is decrypted inside MessageOrError, while bytes and client are still in scope, so
    // pointers to both may be passed.
    return security().DecryptTicketAwait(bytes.data(), bytes.size(), ticket, &client);
  });
}

}  // namespace

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_GenerateTicketAndKeyInternal, jclass,
            jint keyType, jstring userName, jint uid, jintArray gids, jintArray jrids,
            jlong expiryTime, jlong maxRenewableTimeSec, jboolean isExternal,
            jboolean canUserImpersonate, jboolean canUserGenerateTicket, jboolean isTenant,
            jni::Array<jbyteArray> ipaddrs, jintArray impersonatedUids, jintArray impersonatedGids,
            jboolean isTempTicket, jlong clusterOpsMask, MutableErr errobj) {
  Env env(jniEnv);
  const Holder holder(env, userName, uid, gids, expiryTime, maxRenewableTimeSec);
  const std::vector<IpAddr> ips = jni::AddressesFromJava(env, ipaddrs);
  // Kept as named locals, like ips, so that the lists outlast the call that gets them through
  // params.
  const std::vector<uint32_t> rids = FromJava(env, jrids),
                              forUids = FromJava(env, impersonatedUids),
                              forGids = FromJava(env, impersonatedGids);
  // A jboolean is a byte, and the comparison with 0 turns any other value into true without a
  // narrowing conversion, which the braces forbid. The mask travels as a signed jlong; the cast
  // keeps its 64 bits, so -1 means all of them set.
  const TicketOptionalParams params{.canUserImpersonate = canUserImpersonate != 0,
                                    .canUserGenerateTicket = canUserGenerateTicket != 0,
                                    .isExternal = isExternal != 0,
                                    .isTenant = isTenant != 0,
                                    .isTempTicket = isTempTicket != 0,
                                    .ips = ips,
                                    .impersonatedUids = forUids,
                                    .impersonatedGids = forGids,
                                    .rids = rids,
                                    .clusterOpsMask = static_cast<uint64_t>(clusterOpsMask)};
  return MessageOrError<TicketAndKey>(env, errobj, [&](TicketAndKey* made) {
    // Leaving a wrong address out could leave none, and such a ticket is valid anywhere.
    if (!std::ranges::all_of(ips, &IpAddr::has_address)) return EINVAL;
    // An empty list passes the check above, because all_of holds when there are no elements.
    // Asking for no addresses is thus accepted, while one bad address in a list refuses the whole
    // ticket with EINVAL.
    return security().GenerateTicketAndKey(TypeOf(keyType), holder.terms, params, made);
  });
}

KIVO_NATIVE(jbyteArray,
            Java_com_kivo_security_JNISecurity_GenerateTicketAndKeyUsingServerKeyInternal, jclass,
            jint keyType, jbyteArray key, jstring userName, jint uid, jintArray gids,
            jlong expiryTime, jlong maxRenewableTimeSec, jboolean isExternal, jlong clusterOpsMask,
            MutableErr errobj) {
  Env env(jniEnv);
  const Holder holder(env, userName, uid, gids, expiryTime, maxRenewableTimeSec);
  // Sets just two of the parameters; the others, such as the addresses and impersonation, keep
  // their defaults.
  const TicketOptionalParams params{.isExternal = isExternal != 0,
                                    .clusterOpsMask = static_cast<uint64_t>(clusterOpsMask)};
  return MessageOrError<TicketAndKey>(env, errobj, [&](TicketAndKey* made) {
    // Java may send any number, so it is checked before the cast to the enumeration and before the
    // key is copied.
    if (!ServerKeyType_IsValid(keyType)) return EINVAL;
    return security().GenerateTicketAndKeyUsingServerKey(TypeOf(keyType), KeyOf(env, key),
                                                         holder.terms, params, made);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_CloneAndGenerateTicket, jclass,
            jint keyType, jbyteArray ticketAndKey, jlong expiryTime, jlong maxRenewableTimeSec,
            jboolean isExternal, MutableErr errobj) {
  Env env(jniEnv);
  return MessageOrError<TicketAndKey>(env, errobj, [&](TicketAndKey* made) {
    TicketAndKey given;
    // Returning from inside the lambda puts EBADMSG into the error object, the same way as a code
    // from the security layer. Nothing is cloned from bytes that do not parse.
    if (!jni::MessageFromJava(env, ticketAndKey, &given)) return EBADMSG;
    return security().CloneTicketAndKey(TypeOf(keyType), given, expiryTime, maxRenewableTimeSec,
                                        isExternal, made);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_RenewTicketAndKeyInternal, jclass,
            jint keyType, jbyteArray ticketAndKey, jintArray gids, jlong expiryTime,
            MutableErr errobj) {
  Env env(jniEnv);
  return MessageOrError<TicketAndKey>(env, errobj, [&](TicketAndKey* made) {
    TicketAndKey given;
    // Parses before the groups are fetched, so a broken ticket is reported as EBADMSG whatever the
    // other arguments are.
    if (!jni::MessageFromJava(env, ticketAndKey, &given)) return EBADMSG;
    return security().RenewTicketAndKey(TypeOf(keyType), given, FromJava(env, gids), expiryTime,
                                        made);
  });
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_DecryptTicketInternal, jclass,
            jbyteArray encrypted, MutableErr errobj) {
  // Has no address from its caller and passes 0 in its place; DecryptTicketInternal2 is the
  // variant that takes one.
  return DecryptTicket(jniEnv, encrypted, 0, errobj);
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_DecryptTicketInternal2, jclass,
            jbyteArray encrypted, MutableErr errobj, jint clientIp) {
  return DecryptTicket(jniEnv, encrypted, clientIp, errobj);
}

// ---- The tickets of this process

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_GetTicketAndKeyForClusterInternal,
            jclass, jint keyType, jstring cluster, MutableErr errobj) {
  Env env(jniEnv);
  return MessageOrError<TicketAndKey>(env, errobj, [&](TicketAndKey* found) {
    // Here a null cluster is a code in the error object and not an exception, unlike in the
    // natives that use CheckArgument.
    if (!cluster) return EINVAL;
    return security().GetTicketAndKeyForCluster(TypeOf(keyType), Chars(env, cluster).c_str(),
                                                found);
  });
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_SetTicketAndKeyInternal, jclass, jint keyType,
            jstring cluster, jbyteArray ticketAndKey) {
  Env env(jniEnv);
  TicketAndKey given;
  // With no bytes to return, the code is the result itself. Missing arguments give EINVAL, and
  // bytes that are there but do not parse give EBADMSG.
  if (!cluster || !ticketAndKey) return EINVAL;
  if (!jni::MessageFromJava(env, ticketAndKey, &given)) return EBADMSG;
  return security().SetTicketAndKey(TypeOf(keyType), Chars(env, cluster).c_str(), given);
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_UseClusterTicketAsServerTicketInternal,
            jclass) {
  security().UseClusterTicketAsServerTicket();
  // The call above gives no code to pass on, so the answer is 0 in each case.
  return 0;
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_SetTicketAndKeyFileInternal, jclass,
            jstring ticketFile) {
  Env env(jniEnv);
  // The null test comes first, so no characters are asked of a missing string.
  return ticketFile ? security().LoadTicketFile(Chars(env, ticketFile)) : EINVAL;
}

KIVO_NATIVE(jstring, Java_com_kivo_security_JNISecurity_GetUserTicketAndKeyFileLocation, jclass) {
  Env env(jniEnv);
  const std::string path = Security::GetUserTicketAndKeyFileLocation();
  // A path must fit into PATH_MAX together with its terminating null, so one of exactly that size
  // is already too long. With a PATH_MAX of 4096 the longest accepted path has 4095 bytes. Java
  // gets null for a longer or empty one.
  return path.empty() || path.size() >= PATH_MAX ? nullptr : jni::ToJava(env, path);
}

// ---- Server keys

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_SetKeyFileInternal, jclass, jint keyType,
            jstring keyFile) {
  Env env(jniEnv);
  return keyFile ? security().SetKeyFile(TypeOf(keyType), Chars(env, keyFile)) : EINVAL;
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_GetKeyInternal, jclass, jint keyType,
            MutableErr errobj) {
  Env env(jniEnv);
  Key key;
  const int err = security().GetKey(TypeOf(keyType), &key);
  // Sends the bare bytes of the key, the counterpart of KeyOf, so what Java gets here can be given
  // to SetKeyInternal as it is.
  return BytesOrError(env, err, key.key(), errobj);
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_SetKeyInternal, jclass, jint keyType,
            jbyteArray key) {
  Env env(jniEnv);
  return key ? security().SetKey(TypeOf(keyType), KeyOf(env, key)) : EINVAL;
}

KIVO_NATIVE(jboolean, Java_com_kivo_security_JNISecurity_IsHSMFeatureEnabled, jclass) {
  return KivoHSMClient().isFeatureEnabled();
}

KIVO_NATIVE(jboolean, Java_com_kivo_security_JNISecurity_DoesDareKeyExist, jclass) {
  return KivoHSMClient().doesDareKeyExist();
}

KIVO_NATIVE(jbyteArray, Java_com_kivo_security_JNISecurity_GetKeyFromHSMInternal, jclass,
            jboolean isDare, MutableErr errobj) {
  Env env(jniEnv);
  KivoHSMClient hsm;
  uint8_t key[Security::KeySizeInBytes] = {};
  // Tells the client how much room the buffer has.
  uint32_t length = sizeof key;
  hsm_key_src source;
  // The feature is asked about first, so when it is off no key is requested and the error is EIO.
  const int err = !hsm.isFeatureEnabled() ? EIO
                  : isDare                ? hsm.getDareKey(key, &length, &source)
                                          : hsm.getDivaKey(key, &length, &source);
  // The Java array is made before the buffer is cleared, which is why the result waits in a
  // variable.
  const jbyteArray result =
      BytesOrError(env, err, {reinterpret_cast<char*>(key), sizeof key}, errobj);
  // Wipes the key from the stack after success and failure alike. A plain memset could be
  // optimized away, since nothing reads the buffer afterwards.
  explicit_bzero(key, sizeof key);
  return result;
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_PopulateServerKeyAndTicket, jclass,
            jlongArray bindings, jstring cluster) {
  Env env(jniEnv);
  constexpr char kName[] = "PopulateServerKeyAndTicket";
  std::vector<RpcBinding*> divas;
  for (const uint64_t handle : FromJava(env, bindings)) {
    // The handles are addresses of RpcBinding objects that Java carries as longs, so each must
    // still be alive during this call. Zeros are skipped, which means an array of nothing but
    // zeros counts as no bindings.
    if (handle != 0) divas.push_back(reinterpret_cast<RpcBinding*>(handle));
  }
  // The second check is skipped when the first fails, so a single exception describes the first
  // problem found.
  if (!CheckArgument(env, cluster, kName, "NULL cluster name argument") ||
      !CheckArgument(env, !divas.empty(), kName, "No Bindings passed in argument")) {
    return -1;
  }
  return SecurityHelper::PopulateKivoServerKeyAwait(divas, Chars(env, cluster).c_str());
}

// ---- Users who are refused

KIVO_NATIVE(void, Java_com_kivo_security_JNISecurity_BlacklistAndCloseConnections, jclass,
            jintArray juids, jlongArray blacklistTimes, jboolean reinitBlacklist) {
  Env env(jniEnv);
  constexpr char kName[] = "BlacklistAndCloseConnections";
  const std::vector<uint32_t> uids = FromJava(env, juids);
  const std::vector<uint64_t> times = FromJava(env, blacklistTimes);
  // The order matters for the message: empty lists are named as such before the lengths are
  // compared. Lists of equal length are what lets the loop below use one index for both.
  if (!CheckArgument(env, !uids.empty(), kName, "No user ids to be blacklisted.") ||
      !CheckArgument(env, !times.empty(), kName, "No blacklisting times specified.") ||
      !CheckArgument(env, uids.size() == times.size(), kName,
                     "Number of user ids does not equal number of blacklist times passed")) {
    return;
  }
  std::vector<BlacklistedAe> users;
  // User and time belong together by position: ids 7 and 9 with times 100 and 200 give the pairs
  // 7, 100 and 9, 200.
  for (size_t i = 0; i < uids.size(); ++i) users.push_back({uids[i], times[i]});
  RpcBinding::BlacklistUsersAndCloseConnections(users, reinitBlacklist);
}

KIVO_NATIVE(void, Java_com_kivo_security_JNISecurity_RemoveFromBlacklist, jclass, jintArray juids) {
  Env env(jniEnv);
  const std::vector<uint32_t> uids = FromJava(env, juids);
  // An empty list counts as a wrong argument and throws, so it does not pass for a removal that
  // had nothing to do.
  if (CheckArgument(env, !uids.empty(), "RemoveFromBlacklist", "No user ids to be removed.")) {
    RpcBinding::RemoveFromBlacklist(uids);
  }
}

}  // namespace kivo::fs::java
