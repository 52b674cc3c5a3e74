// Where things are: volumes, gateways, the servers of containers and of a file's blocks.
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/java/call.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/gateways.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"

namespace kivo::fs::java {
namespace {

using JavaIPPort = Obj<"com/kivo/fs/jni/IPPort">;
using GatewaySource = Obj<"com/kivo/fs/jni/GatewaySource">;

struct IPPortFieldsInfo : Handles<IPPortFieldsInfo, JavaIPPort> {
  using Handles::Handles;
  static constexpr char kNoClass[] = "IPPortFieldsInfo: Unable to obtain the IPPort class";
  Ctor<> ctor{this, "IPPortFieldsInfo: Unable to obtain constructor of the IPPort class from Java"};
  Field<Array<jbyteArray>> ips{
      this, "ips", "IPPortFieldsInfo: Unable to obtain ips field ID of the IPPort class from Java"};
  Field<jint> port{
      this, "port",
      "IPPortFieldsInfo: Unable to obtain port field ID of the IPPort class from Java"};
};

struct GatewaySourceFieldsInfo : Handles<GatewaySourceFieldsInfo, GatewaySource> {
  using Handles::Handles;
  static constexpr char kNoClass[] =
      "GatewaySourceFieldsInfo: Unable to obtain the GatewaySourceFieldsInfo class";
  Field<jint> source{this, "source",
                     "GatewaySourceFieldsInfo: Unable to obtain source field ID of the "
                     "GatewaySourceFieldsInfo class from Java"};
};

struct FsStatusClass : Handles<FsStatusClass, JNIFsStatus> {
  using Handles::Handles;
  Ctor<jlong, jlong, jlong> ctor{this};
};

struct BlockLocationClass : Handles<BlockLocationClass, JNIBlockLocation> {
  using Handles::Handles;
  Ctor<Array<jstring>, Array<jstring>, jstring, jlong, jlong, jint, jint, jint, jlong> ctor{this};
};

std::string HostAndPort(const std::string& host, uint16_t port) {
  return (host + ':' + std::to_string(port)).substr(0, 254);
}

JNIBlockLocation createJNIBlockLocation(Env& env, const Block& block) {
  std::vector<std::string> names;
  for (size_t i = 0; i < block.hosts.size(); ++i) {
    names.push_back(HostAndPort(block.hosts[i], i < block.ports.size() ? block.ports[i] : 0));
  }
  return BlockLocationClass::New(env, ToJava(env, names), ToJava(env, block.hosts),
                                 ToJava(env, HostAndPort(block.master, block.masterPort)),
                                 block.offset, block.length, block.fid.cid, block.fid.cinum,
                                 block.fid.uniq, block.diskBlocks);
}

JavaIPPort GatewayToJava(Env& env, const Gateway& gateway) {
  const IPPortFieldsInfo* fields = IPPortFieldsInfo::GetInfo(env);
  if (!fields) return nullptr;
  const JavaIPPort made = fields->ctor(env);
  fields->ips.Set(env, made, jni::MakeArray(env, gateway.ips, [&](const IpAddr& ip) {
                    return ToJava(env, ip);
                  }));
  fields->port.Set(env, made, gateway.port);
  return made;
}

jstring GetVolName(JNIEnv* jniEnv, jlong clntPtr, uint32_t volId, UserInfo userInfo,
                   bool useCache) {
  ClientCall call(jniEnv, "getVolumeName", clntPtr);
  std::string name;
  const auto find = [&] {
    const int err = call.client().GetVolumeName(volId, &name, useCache);
    if (err != 0) JNI_TRACE(Err, "getVolumeName Could not get VolumeName for volid %u", volId);
    return err;
  };
  return call.As(userInfo).Make(find, [&] { return ToJava(call.env, name); });
}

}  // namespace

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getVolName, jobject, jlong clntPtr, jint volId,
            UserInfo userInfo) {
  return GetVolName(jniEnv, clntPtr, volId, userInfo, /*useCache=*/false);
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getVolNameCached, jobject, jlong clntPtr,
            jint volId, UserInfo userInfo) {
  return GetVolName(jniEnv, clntPtr, volId, userInfo, /*useCache=*/true);
}

KIVO_NATIVE(jstring, Java_com_kivo_fs_jni_KivoClient_getZkConnectString, jclass, jlong clntPtr,
            jboolean cached) {
  ClientCall call(jniEnv, "getZkConnectString", clntPtr);
  std::string text;
  return call.Make(
      [&] { return (text = call.client().getZkConnectString(cached)).empty() ? ENOENT : 0; },
      [&] { return ToJava(call.env, text); });
}

KIVO_NATIVE(JNIFsStatus, Java_com_kivo_fs_jni_KivoClient_getStatus, jobject, jlong clntPtr) {
  ClientCall call(jniEnv, "getStatus", clntPtr);
  uint64_t capacity = 0, used = 0;
  const auto find = [&] {
    (void)call.client().cidCache_->divas().getDiskStatus(&capacity, &used);  // zeros tell enough
    return 0;
  };
  return call.Make(find,
                   [&] { return FsStatusClass::New(call.env, capacity, used, capacity - used); });
}

KIVO_NATIVE(Array<JavaIPPort>, Java_com_kivo_fs_jni_KivoClient_getGatewayIps, jclass, jlong clntPtr,
            jstring jfile, jstring jdstCluster, jboolean skipCache, GatewaySource jsource,
            ErrorValue errorValue, UserInfo userInfo) {
  ClientCall call(jniEnv, "getGatewayIps", clntPtr, errorValue);
  Env& env = call.env;
  const Chars file = call.Path(jfile, "getGatewayIps failed, could not get file path");
  const Chars cluster(env, jdstCluster);
  const auto* sourceFields = jsource ? GatewaySourceFieldsInfo::GetInfo(env) : nullptr;
  std::vector<Gateway> gateways;
  const auto find = [&] {
    uint32_t source = 0;
    const int err =
        GetGatewayIps(call.client(), cluster.orNull(), file, skipCache, &gateways, &source);
    if (sourceFields) sourceFields->source.Set(env, jsource, source);
    if (err != 0 || !gateways.empty()) return err;
    JNI_TRACE(Info, "getGatewayIps: Did not get any gateway IP addresses from server");
    return ENOENT;
  };
  return call.As(userInfo).Make(find, [&] {
    return jni::MakeArray(env, gateways,
                          [&](const Gateway& one) { return GatewayToJava(env, one); });
  });
}

// A word for each server: its IPv4 address in the upper half, its port in the lower.
KIVO_NATIVE(jlongArray, Java_com_kivo_fs_jni_KivoClient_getFidServers, jclass, jlong clntPtr,
            jint cid) {
  ClientCall call(jniEnv, "getFidServers", clntPtr);
  std::vector<uint64_t> words;
  const auto find = [&] {
    std::vector<IpAddr> ips;
    std::vector<int> ports;
    if (int err = call.client().cidCache_->GetIpPortsForCid(cid, &ips, &ports)) return err;
    for (size_t i = 0; i < ips.size(); ++i) {
      if (ips[i].has_ipv4())
        words.push_back(uint64_t{ips[i].ipv4()} << 32 | static_cast<uint16_t>(ports[i]));
    }
    return words.empty() ? ENOENT : 0;
  };
  return call.Make(find, [&] { return ToJava(call.env, words); });
}

// Null without a code when the file ends before the range.
KIVO_NATIVE(Array<JNIBlockLocation>, Java_com_kivo_fs_jni_KivoClient_getBlockInfo, jobject,
            jlong clntPtr, jstring jpath, jlong start, jlong len, jboolean usePrimaryFid,
            jboolean needDiskBlocks, jboolean fullBlockInfo, ErrorValue errorValue) {
  ClientCall call(jniEnv, "getBlockInfo", clntPtr, errorValue);
  const Chars path =
      call.Path(jpath, "getBlockInfo failed, could not get name for path",
                "getBlockInfo failed, invalid path, path name length of 0", {.reported = 0});
  call.Require(start >= 0 && len >= 0, "getBlockInfo failed, negative start or length");
  std::vector<Block> blocks;
  const auto find = [&] {
    const BlockOptions options{.usePrimaryFid = usePrimaryFid != 0,
                               .ofEmptyFile = true,
                               .needDiskBlocks = needDiskBlocks != 0};
    const int err = getBlockInfo(call.scope(), path, start, len, options, &blocks);
    return err == ENODATA ? 0 : err;
  };
  if (call.Run(find) != 0 || blocks.empty()) return nullptr;
  if (blocks.front().isNameOnly && !fullBlockInfo) blocks.erase(blocks.begin());
  return jni::MakeArray(call.env, blocks, [&](const Block& block) {
    return createJNIBlockLocation(call.env, block);
  });
}

}  // namespace kivo::fs::java
