// The options of clusters, which Java reads from the clusters file and then asks for.
#include "baseutils/src/cc/java/security_call.h"

namespace kivo::fs::java {
namespace {

using jni::Chars;
using jni::Env;

constexpr char kNoCluster[] = "NULL cluster name argument";

// The answer of ask(options, cluster), or `failed` with an exception.
template <class Result, class Ask>
Result Read(Env& env, const char* native, jstring jcluster, Result failed, Ask ask) {
  // Holds the characters until ask has returned, since ask gets a bare pointer to them.
  const Chars cluster(env, jcluster);
  const KivoClusterOptions& options = security().options();
  // The second check runs only if the first one passed, so one call throws at most one of the two
  // complaints. Both come before ask, which therefore never sees a null cluster or options that
  // are still being read.
  const bool mayAsk =
      CheckArgument(env, !cluster.isNull(), native, kNoCluster) &&
      CheckArgument(env, options.IsParsingDone(), native, "called before Parsing Done");
  // std::invoke takes a lambda as well as a pointer to a member function, so natives that need no
  // conversion can name the method of KivoClusterOptions directly.
  return mayAsk ? std::invoke(ask, options, cluster.c_str()) : failed;
}

}  // namespace

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_Initialize, jclass) { return 0; }

KIVO_NATIVE(jboolean, Java_com_kivo_security_JNISecurity_IsParsingDone, jclass) {
  return security().options().IsParsingDone();
}

// Opens the getters that go through Read; before this call they throw. The order is thus
// SetClusterOption for the options, then this, then the questions.
KIVO_NATIVE(void, Java_com_kivo_security_JNISecurity_SetParsingDone, jclass) {
  security().options().SetParsingDone();
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_SetClusterOption, jclass, jstring cluster,
            jstring key, jstring value) {
  Env env(jniEnv);
  // A null key or value gets the same complaint as a null cluster. Parsing need not be done, since
  // this call is part of it.
  if (!CheckArgument(env, cluster && key && value, "SetClusterOption", kNoCluster)) return -1;
  // The three temporaries live until the end of the statement, so their pointers hold for the
  // whole call.
  return security().options().SetClusterOption(Chars(env, cluster).c_str(), Chars(env, key).c_str(),
                                               Chars(env, value).c_str());
}

KIVO_NATIVE(jstring, Java_com_kivo_security_JNISecurity_GetClusterOption, jclass, jstring jcluster,
            jstring key) {
  Env env(jniEnv);
  // A null key is passed on as a null cluster, so Read throws before the lambda would convert the
  // key. The result type is spelled out because nullptr alone would not give jstring.
  return Read<jstring>(env, "GetClusterOption", key ? jcluster : nullptr, nullptr,
                       [&](const KivoClusterOptions& options, const char* cluster) {
                         std::string value;
                         const int err =
                             options.GetClusterOption(cluster, Chars(env, key).c_str(), &value);
                         // An error code from the options becomes null without an exception.
                         return err == 0 ? jni::ToJava(env, value) : nullptr;
                       });
}

KIVO_NATIVE(jstring, Java_com_kivo_security_JNISecurity_GetDivaPrincipal, jclass,
            jstring jcluster) {
  Env env(jniEnv);
  return Read<jstring>(env, "GetDivaPrincipal", jcluster, nullptr,
                       [&](const KivoClusterOptions& options, const char* cluster) {
                         std::string principal;
                         return options.GetDivaPrincipal(cluster, &principal) == 0
                                    ? jni::ToJava(env, principal)
                                    : nullptr;
                       });
}

KIVO_NATIVE(jboolean, Java_com_kivo_security_JNISecurity_IsSecurityEnabled, jclass,
            jstring cluster) {
  Env env(jniEnv);
  // After a refused argument Java sees the exception and not this false.
  return Read(env, "IsSecurityEnabled", cluster, false, &KivoClusterOptions::IsSecurityEnabled);
}

KIVO_NATIVE(jboolean, Java_com_kivo_security_JNISecurity_IsKerberosEnabled, jclass,
            jstring cluster) {
  Env env(jniEnv);
  return Read(env, "IsKerberosEnabled", cluster, false, &KivoClusterOptions::IsUseKerberoseEnabled);
}

KIVO_NATIVE(jboolean, Java_com_kivo_security_JNISecurity_IsReplayDetectionDisabled, jclass,
            jstring cluster) {
  Env env(jniEnv);
  return Read(env, "IsReplayDetectionDisabled", cluster, false,
              &KivoClusterOptions::IsReplayDetectionDisabled);
}

KIVO_NATIVE(jint, Java_com_kivo_security_JNISecurity_GetDivaHttpsPort, jclass, jstring cluster) {
  Env env(jniEnv);
  return Read(env, "GetDivaHttpsPort", cluster, -1, &KivoClusterOptions::GetDivaHttpsPort);
}

}  // namespace kivo::fs::java
