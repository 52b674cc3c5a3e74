// Arrays from Java and for Java. They are copied: nothing is pinned, nothing is written back.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/net/ipaddr.h"
#include "fs/jni/handles.h"
#include "fs/jni/strings.h"

namespace kivo::fs::jni {

// A null array counts as an empty one in all of this.
inline jsize LengthOf(Env& env, jarray array) {
  return array ? env.Use(&JNIEnv::GetArrayLength, array) : 0;
}

// The index is one that the array has.
template <class Element>
Local<Element> ElementOf(Env& env, Array<Element> array, jsize index) {
  return {env, static_cast<Element>(env.Use(&JNIEnv::GetObjectArrayElement, array, index))};
}

std::string FromJava(Env& env, jbyteArray bytes);
std::vector<uint32_t> FromJava(Env& env, jintArray numbers);
std::vector<uint64_t> FromJava(Env& env, jlongArray numbers);

// An address has 4 or 16 bytes, in network order. Anything else gives an empty one.
IpAddr AddressFromJava(Env& env, jbyteArray address);
std::vector<IpAddr> AddressesFromJava(Env& env, Array<jbyteArray> addresses);

// These give null after a failure.
jbyteArray BytesToJava(Env& env, std::string_view bytes);
jintArray ToJava(Env& env, std::span<const uint32_t> numbers);
jlongArray ToJava(Env& env, std::span<const uint64_t> numbers);
jbyteArray ToJava(Env& env, const IpAddr& address);  // also for an empty one

// Wire messages travel serialized.
template <class Message>
jbyteArray MessageToJava(Env& env, const Message& message) {
  return BytesToJava(env, message.SerializePartialAsString());
}
template <class Message>
[[nodiscard]] bool MessageFromJava(Env& env, jbyteArray bytes, Message* message) {
  return bytes && message->ParseFromString(FromJava(env, bytes));
}

// An array of what build(item) makes of each item. The local references of each end with it. Null
// after a failure: there is no array with only some of its elements.
template <class Range, class Build>
auto MakeArray(Env& env, const Range& items, Build build) {
  using Element = decltype(build(*std::begin(items)));
  const jobjectArray array =
      env.Make(&JNIEnv::NewObjectArray, std::size(items), ClassOf<Element>(env), nullptr);
  jsize index = 0;
  for (const auto& item : items) {
    const LocalFrame frame(env);
    if (env.failed()) break;
    const Element element = build(item);
    env.Use(&JNIEnv::SetObjectArrayElement, array, index++, element);
  }
  return env.failed() ? nullptr : static_cast<Array<Element>>(array);
}

inline Array<jstring> ToJava(Env& env, const std::vector<std::string>& texts) {
  return MakeArray(env, texts, [&](const std::string& text) { return ToJava(env, text); });
}

}  // namespace kivo::fs::jni
