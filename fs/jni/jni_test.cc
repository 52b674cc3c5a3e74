/*
 * Tests the JNI helpers without a running VM. Signature checks are settled while compiling; the
 * other tests call the helpers directly with hand-made input. The waiting test works on static
 * state that all Patience objects share, so its steps depend on their order.
 */
#include <gtest/gtest.h>

#include "fs/jni/long_trace.h"
#include "fs/jni/native.h"
#include "fs/jni/patience.h"
#include "fs/jni/strings.h"
#include "fs/jni/vm.h"

namespace kivo::fs::jni {
namespace {

// The check of KIVO_NATIVE tells a native from its near misses.
using Error = Obj<"com/kivo/fs/jni/ErrorValue">;
using User = Obj<"com/kivo/fs/jni/KivoUserInfo">;
// The null pointer is never called: its type alone carries the signature into IsDeclared.
template <class Result, class... Parameters>
constexpr bool kIsTruncate = IsDeclared("Java_com_kivo_fs_jni_KivoClient_truncate",
                                        static_cast<Result (*)(JNIEnv*, Parameters...)>(nullptr));
static_assert(kIsTruncate<jint, jobject, jlong, jstring, jlong, Error, User>);
// Both are object references, but their class names stand in the descriptor, so a swapped order is
// noticed.
static_assert(!kIsTruncate<jint, jobject, jlong, jstring, jlong, User, Error>);
static_assert(!kIsTruncate<jint, jclass, jlong, jstring, jlong, Error, User>);
static_assert(!kIsTruncate<jlong, jobject, jlong, jstring, jlong, Error, User>);
// Refused only while the table has real entries; with the last one alone, IsDeclared accepts every
// named symbol.
static_assert(!IsDeclared("Java_None_such", static_cast<void (*)(JNIEnv*, jclass)>(nullptr)));

TEST(Strings, AnyBytesDecode) {
  using namespace std::string_view_literals;
  // A refused sequence costs one byte and decoding resumes at the next: F4 90 80 80 would be
  // 0x110000, so each of its four bytes is replaced.
  const std::pair<std::string_view, std::u16string_view> cases[] = {
      {"a\xc3\xa9\xe2\x82\xac", u"a\u00e9\u20ac"},
      {"\xf0\x9f\x98\x80z", u"\U0001f600z"},
      {"\xed\xa0\xbd\xed\xb8\x80z", u"\U0001f600z"},  // as Java spells it
      {"\xc0\x80", u"\0"sv},
      {"\xc0\xaf", u"\ufffd\ufffd"},  // a slash in disguise
      {"\x80z\xff", u"\ufffdz\ufffd"},
      {"z\xe2\x82", u"z\ufffd\ufffd"},
      {"\xf4\x90\x80\x80", u"\ufffd\ufffd\ufffd\ufffd"},
  };
  for (const auto& [bytes, text] : cases) EXPECT_TRUE(DecodeUtf8(bytes) == text) << bytes;
}

TEST(LongTrace, IsCutIntoPieces) {
  const std::string text(5000, 'x');
  // A piece holds 189 characters, so 190 spill one into a second. 5000 would need 27 pieces, but
  // the cut ends after 21, the last of them full.
  for (const auto& [length, pieces, last] :
       {std::tuple(189, 1u, 189u), {190, 2, 1}, {5000, 21, 189}}) {
    const auto cut = PiecesOf(std::string_view(text).substr(0, length));
    ASSERT_EQ(cut.size(), pieces);
    EXPECT_EQ(cut.back().size(), last);
  }
  EXPECT_TRUE(PiecesOf("").empty());
}

TEST(Vm, AHeapThatStaysFullHoldsUpTheFirstCallbackOnly) {
  // The pauses are 100 ms and 200 ms, so the third call finds about 300 ms gone, more than the 150
  // allowed.
  Patience::mostMillis_ = 150;
  Patience first, second;
  EXPECT_TRUE(first.Wait());
  EXPECT_TRUE(first.Wait());
  EXPECT_FALSE(first.Wait());
  // With an hour allowed, only the shared time that `first` has set can make these two fail at
  // once.
  Patience::mostMillis_ = 3'600'000;
  EXPECT_FALSE(second.Wait() || Patience().Wait());
  Patience();  // of one that has found room
  EXPECT_TRUE(Patience().Wait());
}

TEST(Vm, NothingHappensWithoutOne) {
  // A null environment stores nothing. The next check relies on no earlier code in the process
  // having stored a VM.
  InitGlobalJVM(nullptr);
  EXPECT_EQ(GetJniEnv(), nullptr);
  EXPECT_EQ(DetachThread(), JNI_OK);
}

}  // namespace
}  // namespace kivo::fs::jni
