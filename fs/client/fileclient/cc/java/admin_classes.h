// What natives for administration tell Java: policies, data masks, the state of tiered files.
#pragma once

#include "fs/client/fileclient/cc/java/classes.h"

namespace kivo::fs::java {

using KivoSecurityPolicy = Obj<"com/kivo/fs/jni/KivoSecurityPolicy">;
using JavaDataMask = Obj<"com/kivo/fs/jni/KivoDataMask">;

struct KivoSecurityPolicyFieldsInfo : Handles<KivoSecurityPolicyFieldsInfo, KivoSecurityPolicy> {
  using Handles::Handles;
  static constexpr char kNoClass[] =
      "KivoSecurityPolicyFieldsInfo: Unable to obtain the KivoSecurityPolicy class";
  Ctor<jint, jstring> ctor{this,
                           "KivoSecurityPolicyFieldsInfo: Unable to obtain constructor of the "
                           "KivoSecurityPolicyInfo class from Java"};
  Field<jint> policyID{this, "policyID",
                       "KivoSecurityPolicyFieldsInfo: Unable to obtain source field ID for "
                       "policyID from the KivoSecurityPolicyInfo class from Java"};
  Field<jstring> policyName{this, "policyName",
                            "KivoSecurityPolicyFieldsInfo: Unable to obtain source field ID for "
                            "policyName from the KivoSecurityPolicyInfo class from Java"};
};

struct KivoDataMask : Handles<KivoDataMask, JavaDataMask> {
  using Handles::Handles;
  static constexpr char kNoClass[] = "KivoDataMask: Unable to obtain the KivoDataMask class";
  Ctor<jint, jstring, jstring, Array<jstring>> ctor{
      this, "KivoDataMask: Unable to obtain constructor of the KivoDataMask class from Java"};
  Field<jint> id{this, "id",
                 "KivoDataMask: Unable to obtain source field ID for id from the KivoDataMask "
                 "class from Java"};
  Field<jstring> name{this, "name",
                      "KivoDataMask: Unable to obtain source field ID for name from the "
                      "KivoDataMask class from Java"};
  Field<jstring> descr{this, "descr",
                       "KivoDataMask: Unable to obtain source field ID for descr from the "
                       "KivoDataMask class from Java"};
  Field<Array<jstring>> app{this, "app",
                            "KivoDataMask: Unable to obtain source field ID for app from the "
                            "KivoDataMask class from Java"};
};

// The two texts may be null. The three numbers before the last count the fids that are completed,
// that have failed, and all. Null after a failure.
JNIFileTierStatus createFileTierStatus(Env& env, int tierOpStatus, const char* gw, long shaHigh,
                                       long shaLow, long uniq, const char* message, int cf, int ff,
                                       int tf, int retOpcode);

}  // namespace kivo::fs::java
