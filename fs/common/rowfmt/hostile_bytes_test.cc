// Bytes that no server should send. Worth most under the address and undefined-behaviour
// sanitizers. KIVO_MUTATE_SECONDS and KIVO_MUTATE_SEED make a longer or another run.
#include <pthread.h>

#include <chrono>

#include "fs/common/rowfmt/for_test.h"
#include "fs/common/rowfmt/fuzz_targets.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Standard output is captured around each test, so a parser that prints while it refuses bytes
// fails the test in TearDown.
class HostileBytesTest : public testing::Test {
 protected:
  void SetUp() override { testing::internal::CaptureStdout(); }
  void TearDown() override { EXPECT_EQ(testing::internal::GetCapturedStdout(), ""); }

  static void Quiet() { trace::g_levels[static_cast<size_t>(Module::DB)] = 0; }

  // In a block of just their size, so that a sanitizer sees a read behind them.
  static int Feed(fuzz::Target target, StringRef bytes, size_t maxMemory = 0) {
    const std::vector<char> exact(bytes.begin(), bytes.end());
    Arena arena;
    const int result = target(exact.data(), exact.size(), &arena);
    // The arena is new for this call, so its usage is the target's own. The default limit grows
    // with the input: 100 bytes may take 65536 + 1000 * 100 = 165536. A maxMemory of 0 chooses
    // this default.
    EXPECT_LE(arena.MemoryUsage(), maxMemory ? maxMemory : 65536 + 1000 * bytes.size());
    return result;
  }

  // Short enough to be cut everywhere.
  std::string GoodDocument(int compressor) {
    for (;;) {
      const ref::Doc doc =
          random_.OneIn(2) ? random_.AnyDoc(!random_.OneIn(4)) : random_.History(3)[2];
      const size_t size = ref::EncodeDoc(doc)->size();
      if (size > 60 && size < 900) return ref::EncodeDoc(doc, {.compressor = compressor}).value();
    }
  }

  std::string GoodRow() { return ref::EncodeRow(random_.RowVersion(random_.OneIn(2))); }

  std::string Mutated(std::string bytes) {
    // One to three changes, one on top of the other. An erase can leave nothing, and then the loop
    // must stop, since there is no position left to draw.
    for (int count = 1 + random_.Below(3); count > 0 && !bytes.empty(); count--) {
      const size_t at = random_.Below(bytes.size()), span = 1 + random_.Below(8);
      switch (random_.Below(5)) {
        case 0:
          bytes[at] ^= 1 << random_.Below(8);
          break;
        case 1:
          bytes[at] = static_cast<char>(random_.Below(256));
          break;
        case 2:
          // Near the end this also lengthens the bytes: at the last one, with a span of 8, one
          // byte gives way to eight.
          bytes.replace(at, span, span, random_.OneIn(2) ? '\xFF' : '\0');
          break;
        case 3:
          bytes.erase(at, span);
          break;
        default:
          bytes.insert(at, bytes.substr(random_.Below(bytes.size()), 4 * span));
      }
    }
    return bytes;
  }

  static int Setting(const char* name, int otherwise) {
    return getenv(name) ? atoi(getenv(name)) : otherwise;
  }

  // gtest makes a new fixture for each test, so each starts again from the seed.
  ref::RandomRows random_{static_cast<uint32_t>(Setting("KIVO_MUTATE_SEED", 9))};
};

TEST_F(HostileBytesTest, NoCutDocumentPassesAsWhole) {
  for (int round = 0; round < 15; round++) {
    const bool compressed = round % 3 == 2;
    // Rounds 2, 5, 8, 11 and 14 are compressed, with compressors 2, 1, 0, 3 and 2, so that each of
    // the four is cut at least once.
    const std::string doc = GoodDocument(compressed ? round % 4 : -1), row = GoodRow();
    ASSERT_EQ(Feed(fuzz::ParseDocument, doc), 0);
    for (size_t size = 0; size < doc.size(); size++) {
      const StringRef cut = StringRef(doc).substr(0, size);
      for (fuzz::Target target : fuzz::kDocumentTargets) {
        const int result = Feed(target, cut);
        // A target that stops early may accept a plain document that is cut behind what it read.
        // So EINVAL is demanded of the two that read everything, and of the others once the
        // document is compressed.
        const bool readsAll = target == fuzz::ParseDocument || target == fuzz::ParseLazily;
        ASSERT_TRUE(result == EINVAL || !(readsAll || compressed)) << round << " cut at " << size;
      }
    }
    for (size_t size = 0; size < row.size(); size++) {
      ref::BinaryRow shorter;  // a cut between columns can't be told
      // The reference decoder gives the verdict, and the row targets must share it; what it put
      // into `shorter` is not looked at.
      const int expected = ref::DecodeRow(row.substr(0, size), &shorter) ? 0 : -1;
      for (fuzz::Target target : fuzz::kRowTargets)
        ASSERT_EQ(Feed(target, row.substr(0, size)), expected);
    }
    Quiet();
  }
}

TEST_F(HostileBytesTest, MutationsEndWithACode) {
  Quiet();
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(Setting("KIVO_MUTATE_SECONDS", 1));
  // The codes are not compared here: Feed's memory limit, the captured output and the sanitizers
  // do the checking. A failure in Feed does not return from the test, so HasFailure has to end the
  // loop.
  for (int round = 0; std::chrono::steady_clock::now() < end && !HasFailure(); round++) {
    const std::string good = GoodDocument(round % 2 ? -1 : round / 2 % 4), goodRow = GoodRow();
    for (int i = 0; i < 50; i++) {
      const std::string doc = Mutated(good), row = Mutated(goodRow);
      const bool expands = RootTimeDescriptor::HasCompressionMask & doc[0];
      // The length of compressed bytes tells little about their unpacked size, so these get a
      // fixed 16 MiB.
      for (fuzz::Target target : fuzz::kDocumentTargets) Feed(target, doc, expands ? 1 << 24 : 0);
      for (fuzz::Target target : fuzz::kRowTargets) Feed(target, row);
      // Whatever the strict reference takes, the library reads alike.
      Arena arena;
      if (ref::Doc plain; ref::DecodeDoc(doc, &plain)) {
        Document* read = Parsed(doc, &arena);
        ASSERT_TRUE(read && ToPlain(read).root == plain.root) << round << " " << i;
      }
    }
  }
}

TEST_F(HostileBytesTest, LengthsAtTheirMaximumTakeNoMemory) {
  std::string manyChunks = Hex("10 00 5A 17 FF FF 00 E0");
  for (int i = 0; i < 65535; i++) manyChunks += Hex("01 00");
  const std::string documents[] = {
      Hex("00 00 03 F1 FF FF FF FF 00 00 61 00"),              // a text
      Hex("00 00 01 FF FF FF FF FF 00 00 61 00"),              // a name
      Hex("00 00 0A 11 00 00 61 FF FF FF FF FF 00 00 00 00"),  // a decimal
      Hex("00 00 11 11 00 00 61 01 00 00 C1 FF FF FF FF 00"),  // an index
      Hex("10 00 5A 11 FF FF 00 20"),                          // chunks that aren't there
      manyChunks,
      manyChunks + std::string(65535, 'x'),  // and that are, but make gigabytes
  };
  for (const std::string& bytes : documents) {
    // The fixed limit matters: manyChunks has 8 + 2 * 65535 = 131078 bytes, for which Feed's
    // default would allow some 131 MB.
    EXPECT_EQ(Feed(fuzz::ParseDocument, bytes, 65536), EINVAL) << &bytes - documents;
    for (fuzz::Target target : fuzz::kDocumentTargets) Feed(target, bytes, 65536);
  }
}

// Maps named "a", one inside the other; the parser does not ask for their sizes.
std::string Nested(size_t levels) {
  // Each further map adds five bytes in front and one zero at the end: 2 levels give 8 + 5 + 2 =
  // 15 bytes, a million about 6 MB.
  std::string bytes = Hex("01 05 00 00 00 00 00 05");
  const std::string map = Hex("10 01 05 00 61");
  for (size_t level = 1; level < levels; level++) bytes += map;
  return bytes.append(levels, '\0');
}

// Runs on the small stack made below. It uses EXPECT throughout, as ASSERT can't be used in a
// function that returns a value.
void* WalkDeepDocuments(void*) {
  const std::string deepest = Nested(kMaxNesting);
  std::string path = "a";
  for (uint32_t i = 1; i < kMaxNesting; i++) path += ".a";
  Arena arena;
  for (fuzz::Target target : {fuzz::ParseDocument, fuzz::ParseLazily, fuzz::ReduceDocument}) {
    EXPECT_EQ(target(deepest.data(), deepest.size(), &arena), 0);
  }
  // One level too many and a million levels must both be refused; Decompress alone is expected to
  // let them pass.
  for (const std::string& bytes : {Nested(kMaxNesting + 1), Nested(1000000)}) {
    for (fuzz::Target target : fuzz::kDocumentTargets) {
      EXPECT_EQ(target(bytes.data(), bytes.size(), &arena),
                target == fuzz::Decompress ? 0 : EINVAL);
    }
  }

  Document* doc = Document::Alloc(&arena);
  EXPECT_EQ(doc->set(path, true), 0);
  // With three levels these would be "a.a.a" and "a.a[0]", so the same place is asked for as a map
  // and as an array.
  const Strings paths({path, path.substr(0, path.size() - 2) + "[0]"});
  JsonRCRV2 reducer;
  reducer.InitReducerOnly(0, 0, 2, paths.data.data(), paths.sizes.data(), false, 0, true, true,
                          true);
  EXPECT_EQ(Stored(reducer.Reduce(&arena, 1, &doc, nullptr, nullptr)).size(),
            Stored(doc).size() + 6);
  // A map in place of the deepest value is one level more than allowed, which the size 0 reports.
  EXPECT_EQ(doc->set(path, Document::Alloc(&arena)), 0);
  EXPECT_EQ(doc->GetRowColSerializedSize(false), 0u);
  return nullptr;
}

TEST_F(HostileBytesTest, EveryWalkAtTheDeepestLevelFitsASmallStack) {
  // The stack size can be chosen for a new thread, hence the thread. A walk that needs more than
  // this crashes the process instead of failing an expectation.
  size_t stack = 1 << 20;
#if defined(__SANITIZE_ADDRESS__)
  stack *= 8;  // its guard zones are most of a frame
#elif defined(__has_feature)
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  stack *= 8;
#endif
#endif
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, stack);
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, WalkDeepDocuments, nullptr), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

}  // namespace
}  // namespace kivo::fs
