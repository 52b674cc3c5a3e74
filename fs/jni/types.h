// Java's types as C++ types. They are the only statement of a signature: the descriptors by which
// the VM knows fields and methods are computed from them.
//
//   using Page = Obj<"com/kivo/fs/jni/Page">;
//   static_assert(kDescriptor<jint(Array<Page>)>.view() == "([Lcom/kivo/fs/jni/Page;)I");
#pragma once

#include <jni.h>

#include <cstddef>
#include <string_view>
#include <type_traits>

namespace kivo::fs::jni {

template <size_t kSize>
struct Text {
  constexpr Text(const char (&text)[kSize]) {  // NOLINT: written as a literal
    for (size_t i = 0; i < kSize; ++i) chars[i] = text[i];
  }
  char chars[kSize] = {};
};

// As in jni.h, a reference points to an empty class: natives have the ABI that the VM expects.
template <Text kName>
struct Instance : _jobject {};
template <Text kName>
using Obj = Instance<kName>*;

template <class Element>
struct ArrayOf : _jobjectArray {};
template <class Element>
using Array = ArrayOf<Element>*;

using ByteBuffer = Obj<"java/nio/ByteBuffer">;

// In a fixed array: a std::string is no constant under the undefined-behaviour sanitizer.
struct Descriptor {
  constexpr void Append(const char* more) {
    while (*more) text[size++] = *more++;
  }
  constexpr std::string_view view() const { return {text, size}; }

  char text[512] = {};
  size_t size = 0;
};

namespace internal {

template <class T>
struct Type {};

// clang-format off
constexpr void Describe(Type<void>, Descriptor* to) { to->Append("V"); }
constexpr void Describe(Type<jboolean>, Descriptor* to) { to->Append("Z"); }
constexpr void Describe(Type<jbyte>, Descriptor* to) { to->Append("B"); }
constexpr void Describe(Type<jshort>, Descriptor* to) { to->Append("S"); }
constexpr void Describe(Type<jint>, Descriptor* to) { to->Append("I"); }
constexpr void Describe(Type<jlong>, Descriptor* to) { to->Append("J"); }
constexpr void Describe(Type<jdouble>, Descriptor* to) { to->Append("D"); }
constexpr void Describe(Type<jbooleanArray>, Descriptor* to) { to->Append("[Z"); }
constexpr void Describe(Type<jbyteArray>, Descriptor* to) { to->Append("[B"); }
constexpr void Describe(Type<jintArray>, Descriptor* to) { to->Append("[I"); }
constexpr void Describe(Type<jlongArray>, Descriptor* to) { to->Append("[J"); }
constexpr void Describe(Type<jobject>, Descriptor* to) { to->Append("Ljava/lang/Object;"); }
constexpr void Describe(Type<jstring>, Descriptor* to) { to->Append("Ljava/lang/String;"); }
// clang-format on

template <Text kName>
constexpr void Describe(Type<Instance<kName>*>, Descriptor* to) {
  to->Append("L");
  to->Append(kName.chars);
  to->Append(";");
}

template <class Element>
constexpr void Describe(Type<ArrayOf<Element>*>, Descriptor* to) {
  to->Append("[");
  Describe(Type<Element>(), to);
}

template <class Result, class... Arguments>
constexpr void Describe(Type<Result(Arguments...)>, Descriptor* to) {
  to->Append("(");
  (Describe(Type<Arguments>(), to), ...);
  to->Append(")");
  Describe(Type<Result>(), to);
}

}  // namespace internal

// Of a type, or of a method that is written as a function type.
template <class T>
inline constexpr Descriptor kDescriptor = [] {
  Descriptor descriptor;
  internal::Describe(internal::Type<T>(), &descriptor);
  return descriptor;
}();

}  // namespace kivo::fs::jni
