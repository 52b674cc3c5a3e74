#include "fs/jni/arrays.h"

#include <climits>

#include "fs/common/net/nodeutil.h"

namespace kivo::fs::jni {
namespace {

template <class Values, class JavaArray, class Element>
Values Read(Env& env, JavaArray array, void (JNIEnv::*get)(JavaArray, jsize, jsize, Element*)) {
  Values values(LengthOf(env, array), 0);
  if (!values.empty()) {
    env.Use(get, array, 0, values.size(), reinterpret_cast<Element*>(values.data()));
  }
  return values;
}

template <class Values, class JavaArray, class Element>
JavaArray Write(Env& env, Values values, JavaArray (JNIEnv::*make)(jsize),
                void (JNIEnv::*set)(JavaArray, jsize, jsize, const Element*)) {
  if (values.size() > INT_MAX) env.OutOfMemory();
  const JavaArray array = env.Make(make, values.size());
  if (!values.empty()) {
    env.Use(set, array, 0, values.size(), reinterpret_cast<const Element*>(values.data()));
  }
  return array;
}

}  // namespace

std::string FromJava(Env& env, jbyteArray bytes) {
  return Read<std::string>(env, bytes, &JNIEnv::GetByteArrayRegion);
}
std::vector<uint32_t> FromJava(Env& env, jintArray numbers) {
  return Read<std::vector<uint32_t>>(env, numbers, &JNIEnv::GetIntArrayRegion);
}
std::vector<uint64_t> FromJava(Env& env, jlongArray numbers) {
  return Read<std::vector<uint64_t>>(env, numbers, &JNIEnv::GetLongArrayRegion);
}

IpAddr AddressFromJava(Env& env, jbyteArray address) {
  const std::string bytes = FromJava(env, address);
  IpAddr ip;
  BytesToIpAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), &ip);
  return ip;
}

std::vector<IpAddr> AddressesFromJava(Env& env, Array<jbyteArray> addresses) {
  std::vector<IpAddr> ips(LengthOf(env, addresses));
  for (size_t i = 0; i < ips.size(); ++i) {
    ips[i] = AddressFromJava(env, ElementOf(env, addresses, i));
  }
  return ips;
}

jbyteArray BytesToJava(Env& env, std::string_view bytes) {
  return Write(env, bytes, &JNIEnv::NewByteArray, &JNIEnv::SetByteArrayRegion);
}
jintArray ToJava(Env& env, std::span<const uint32_t> numbers) {
  return Write(env, numbers, &JNIEnv::NewIntArray, &JNIEnv::SetIntArrayRegion);
}
jlongArray ToJava(Env& env, std::span<const uint64_t> numbers) {
  return Write(env, numbers, &JNIEnv::NewLongArray, &JNIEnv::SetLongArrayRegion);
}

jbyteArray ToJava(Env& env, const IpAddr& address) {
  uint8_t bytes[16];
  const uint32_t length = address.has_ipv4() ? 4 : 16;
  if (!IpAddrToBytes(address, bytes, length)) return nullptr;
  return BytesToJava(env, {reinterpret_cast<char*>(bytes), length});
}

}  // namespace kivo::fs::jni
