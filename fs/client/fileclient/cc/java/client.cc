// Opening and closing clients.
#include <cstdlib>
#include <cstring>

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/java/held.h"
#include "fs/client/fileclient/cc/java/init_params.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "fs/common/build_version.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/trace/gtrace.h"

namespace kivo::fs::java {
namespace {

struct OpenArguments {
  jstring cluster;
  Array<jbyteArray> ipaddrs;  // those of one DIVA after the other
  jintArray ports;            // for each address; a DIVA has that of its first
  jlongArray numIpsPerDiva;
  jstring auth;
  bool dontCache;
  Settings settings;
};

int PopulateDivaIpPortInfo(Env& env, const OpenArguments& open, DivaIpPortInfo* divas) {
  const std::vector<IpAddr> ips = jni::AddressesFromJava(env, open.ipaddrs);
  const std::vector<uint32_t> ports = jni::FromJava(env, open.ports);
  const std::vector<uint64_t> counts = jni::FromJava(env, open.numIpsPerDiva);
  if (ips.size() > DivaIpPortInfo::kMaxIps || counts.size() > DivaIpPortInfo::kMaxDivas ||
      ports.size() < ips.size()) {
    return EINVAL;
  }
  size_t next = 0;
  for (const uint64_t count : counts) {
    if (count > ips.size() - next) return EINVAL;
    const size_t first = next;
    std::vector<IpAddr> valid;
    for (; next < first + count; ++next) {
      if (ips[next].has_address()) {
        valid.push_back(ips[next]);
      } else {
        JNI_TRACE(Err, "Ipport info: Invalid diva index=[%zu]", next);
      }
    }
    if (!valid.empty()) divas->AddDiva(valid, ports[first]);
  }
  return 0;
}

int Open(Env& env, const OpenArguments& open, ClientLease* client) {
  if (IsForkedChild()) return ENOTCONN;
  if (!open.settings) return EINVAL;
  const KivClientInitParams params = ReadInitParams(env, open.settings);
  if (int err = CacheAndRefClass(env)) {
    JNI_TRACE(Err, "CacheAndRef failed during configuration init");
    return err;
  }
  const Chars cluster(env, open.cluster), auth(env, open.auth);
  DivaIpPortInfo divas;
  if (int err = PopulateDivaIpPortInfo(env, open, &divas)) return err;

  const char* wanted = getenv("KIVO_CLIENT_NUM_RPC_THREADS");
  const int numRpcThreads = wanted ? std::max(atoi(wanted), 0) : 0;
  if (int err = JavaInit(&params, std::max(numRpcThreads, 1))) {
    JNI_TRACE(Err, "OpenClientInternal: JavaInit failed with err %d", err);
    return err;
  }
  jni::InitGlobalJVM(env.raw());
  if (int err = OpenCluster({cluster.c_str(), divas, params, open.dontCache}, client)) {
    JNI_TRACE(Err, "GetClient: Failed, numRpcThreads: %d", numRpcThreads);
    return err;
  }
  (*client)->OfferAuthority(auth);
  (*client)->setSeperateAuditPath_ = params.setSeperateAuditPath;
  (*client)->asyncSubscriptionCallbackEnabled_ = params.asyncSubscriptionCallbackEnabled;
  return 0;
}

// Unlike other natives it also tells the error object of a success.
jlong OpenClientInternal(Env& env, const OpenArguments& open, ErrorValue errorValue) {
  JNI_TRACE(Debug, " -- Enter JNI OpenClientInternal -- ");
  ClientLease client;
  const int err = Open(env, open, &client);
  FillError(env, err, errorValue);
  JNI_TRACE(Debug, " -- Exit JNI OpenClientInternal -- err %d", err);
  return err != 0 || env.failed() ? 0 : HoldClient(std::move(client));
}

bool IsSameBuild(const Chars& build, const Chars& patch) {
  if (build.isNull() || patch.isNull()) {
    JNI_TRACE(Err,
              "Probable mismatch of java and native libraries as java build and patch version are "
              "unknown");
    return false;
  }
  if (build == getKivoBuildVersion() && patch == getKivoBuildVersionId()) return true;
  JNI_TRACE(Err,
            "Mismatch found for java and native libraries java build version %s, native build "
            "version %s java patch version %s, native patch version %s",
            build.c_str(), getKivoBuildVersion(), patch.c_str(), getKivoBuildVersionId());
  return false;
}

bool IsMismatchAllowed() {
  const char* disabled = getenv("DISABLE_LIB_MISMATCH");
  if (!disabled || strcmp(disabled, "true") != 0) return false;
  JNI_TRACE(
      Info,
      "Skipping the library mismatch check as environment variable DISABLE_LIB_MISMATCH is true");
  return true;
}

}  // namespace

KIVO_NATIVE(jlong, Java_com_kivo_fs_jni_KivoClient_OpenClient2, jobject, jstring cluster,
            Array<jbyteArray> ipaddrs, jintArray ports, jlongArray numIpsPerDiva, jstring auth,
            jboolean dontCache, Settings settings, jstring buildVersion, jstring patchVersion,
            jboolean bailOutOnLibMismatch, ErrorValue errorValue) {
  Env env(jniEnv);
  (void)InitGT(nullptr, nullptr, kTraceTextLength);  // says itself what went wrong
  const bool isSameBuild = IsSameBuild(Chars(env, buildVersion), Chars(env, patchVersion));
  if (!IsMismatchAllowed() && !isSameBuild && bailOutOnLibMismatch) {
    JNI_TRACE(Err, "Client initialization failed.");
    return 0;
  }
  return OpenClientInternal(
      env, {cluster, ipaddrs, ports, numIpsPerDiva, auth, dontCache != 0, settings}, errorValue);
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_CloseClient, jobject, jlong clntPtr) {
  ReleaseClient(clntPtr);
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_forceLocalResolution, jobject, jlong clntPtr) {
  if (const ClientLease client = FindClient(clntPtr)) client->forceLocalResolution_ = true;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_initSpoofedUser, jclass, jstring user, jint uid,
            jstring group, jint gid) {
  Env env(jniEnv);
  return apiCommonInitSpoofedUser(Chars(env, user).orNull(), uid, Chars(env, group).orNull(), gid);
}

KIVO_NATIVE(void, Java_com_kivo_fs_jni_KivoClient_cleanup, jclass) {
  apiCommonCleanupSpoofedUser();
}

}  // namespace kivo::fs::java

// The open of hosts that tell no version. It has a C++ name: no VM finds it unless it is bound.
KIVO_EXPORT jlong Java_com_kivo_fs_jni_KivoClient_OpenClient(JNIEnv* jniEnv, jobject,
                                                             jstring cluster, jobjectArray ipaddrs,
                                                             jintArray ports,
                                                             jlongArray numIpsPerDiva, jstring auth,
                                                             jboolean dontCache, jobject settings,
                                                             jobject errorValue) {
  using namespace kivo::fs::java;
  const bool bailsOut = kivo::fs::FCClusterConfParser().bailOutOnLibMismatch;
  JNI_TRACE(Err,
            "Client initialization failed due to mismatch of libraries. Please make sure that the "
            "java library version matches the native build version %s and native patch version %s",
            getKivoBuildVersion(), getKivoBuildVersionId());
  if (!IsMismatchAllowed() && bailsOut) return 0;
  Env env(jniEnv);
  return OpenClientInternal(env,
                            {cluster, static_cast<Array<jbyteArray>>(ipaddrs), ports, numIpsPerDiva,
                             auth, dontCache != 0, static_cast<Settings>(settings)},
                            static_cast<ErrorValue>(errorValue));
}
