// The stored form of documents: written, parsed, compressed and split by family.
#include "fs/common/rowfmt/document_compression.h"
#include "fs/common/rowfmt/family_split.h"
#include "fs/common/rowfmt/for_test.h"
#include "fs/common/rowfmt/rowcol_decoder.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/common/rowfmt/size_descriptor.h"

namespace kivo::fs {
namespace {

using namespace standin::rows;

// This is {a: 5, d: {x: true}}, with a starting at byte 2, d at 11 and x at 16. In d's size byte
// 61 the low four bits give a name of one byte and the high four a value of six, which runs from
// 02 to the 00 that ends the map. The bool has its value in the top bit of its size byte 81.
const std::string kExample =
    Hex("00 00 06 01 00 00 61 05 00 00 00 10 61 00 00 64 02 81 00 00 78 00 00");

class StoredDocumentTest : public testing::Test {
 protected:
  // Also checks that the size computed beforehand is the size that decompression then reports.
  static std::string Expanded(StringRef stored) {
    bool compressed;
    uint32_t size = 0, used = 0;
    EXPECT_EQ(Document::ComputeSizePostUncompression(stored, &compressed, &size), 0);
    std::string out(size + 8192, '?');
    EXPECT_EQ(Document::DecompressSerializedDoc(stored, out.data(), out.size(), &used), 0);
    EXPECT_EQ(used, size);
    return out.substr(0, used);
  }

  // Parses into a new document and leaves it in doc_, so that a test can look at what was read
  // before the failure.
  int ParseError(StringRef bytes, bool partial = false) {
    doc_ = Document::Alloc(&arena_);
    ByteReader reader(bytes.data(), bytes.size(), partial);
    return doc_->ParseFromRowCol(&reader);
  }

  // Must stay ahead of doc_, whose initializer allocates from it.
  Arena arena_;
  Document* doc_ = Document::Alloc(&arena_);
};

TEST_F(StoredDocumentTest, WorkedExamples) {
  const Doc example{.root = Map({Named("a", Number(kInt32, 5)),
                                 Named("d", Map({Named("x", Number(kBool, 1))}))})};
  EXPECT_EQ(Stored(ToLibrary(example, &arena_)), kExample);

  // kRefTime is stored as state 1, the parent's time. The update state sits two bits up and the
  // delete state four, so 04 | 10 makes the 14.
  doc_->SetUpdateTimeValid(kRefTime);
  doc_->SetDeleteTimeValid(kRefTime);
  EXPECT_EQ(Stored(doc_), Hex("00 14 00"));

  // In the fourth case the states are 28: update and delete times both differ from the row's. The
  // update is 1 before 1000, code 7, and the delete has the row's time but a uniquifier of four
  // bytes, code 3 above the time code. At five bits a time that is 7 << 5 | 24 << 10 = 60E0,
  // stored as E0 60, then 01 and 70 11 01 00. In the last case 10 is more than 32 bits away from
  // the row's time, so it is stored whole in six bytes.
  const std::pair<Doc, const char*> headers[] = {
      {{.stamp = {uint64_t{1} << 40, 0}}, "01 00 00 00 00 00 01 00 00"},
      {{.stamp = {0, 300}}, "04 2C 01 00 00"},
      {{.stamp = {1000, 5}, .root = {.created = {1000, 5}, .updated = {1300, 5}}},
       "03 E8 03 00 00 00 00 05 09 40 00 2C 01 00"},
      {{.stamp = {1000, 5}, .root = {.updated = {999, 5}, .deleted = {1000, 70000}}},
       "03 E8 03 00 00 00 00 05 28 E0 60 01 70 11 01 00 00"},
      {{.stamp = {uint64_t{1} << 33, 0}, .root = {.updated = {10, 0}}},
       "01 00 00 00 00 02 00 08 80 00 0A 00 00 00 00 00 00"},
  };
  for (const auto& [doc, hex] : headers) EXPECT_EQ(Stored(ToLibrary(doc, &arena_), true), Hex(hex));

  // With four bits for each length, 11 is the longest that fits. A name of 20 needs one more byte,
  // so its part is 11 + 1 = C and 14 follows; a value of 300 needs two, so its part is D. With all
  // eight bits for the value the limit is 251, and 300 gives 251 + 2 = FD.
  const std::tuple<FIELDTYPE, uint32_t, uint32_t, int8_t, const char*> sizes[] = {
      {FIELD_TYPE_UTF8, 4, 5, -1, "54"},         {FIELD_TYPE_UTF8, 20, 5, -1, "5C 14"},
      {FIELD_TYPE_UTF8, 3, 300, -1, "D3 2C 01"}, {FIELD_TYPE_UTF8, 11, 11, -1, "BB"},
      {FIELD_TYPE_UTF8, 12, 11, -1, "BC 0C"},    {FIELD_TYPE_UTF8, 0, 300, 8, "FD 2C 01"},
      {FIELD_TYPE_BOOL, 5, 1, -1, "85"},
  };
  std::string bytes;
  ByteWriter writer(StringPrinter, &bytes);
  for (const auto& [type, name, value, bits, hex] : sizes) {
    KeyValueSizeDescriptor descriptor;
    descriptor.Init(type, name, value, bits);
    descriptor.Serialize(name, value, &writer);
    // The exchange empties the buffer, so the next case sees its own bytes alone.
    EXPECT_EQ(std::exchange(bytes, ""), Hex(hex));
  }

  // As a byte, -0x2E is D2, the last one expected below.
  const int8_t digits[] = {0x04, -0x2E};
  const DecimalValue decimal{2, 4, 2, digits};
  DecimalSizeDescriptor::Serialize(&decimal, &writer);
  EXPECT_EQ(std::exchange(bytes, ""), Hex("25 04 02 04 D2"));

  DocumentSerializeContext ctx;
  ArrayIndexDescriptor index;
  auto indexBytes = [&](uint64_t rowTime, uint32_t elements) {
    // The context's parentTs points at rowTs by default, so this also changes the base that index
    // times are coded against.
    ctx.rowTs = {rowTime, 0};
    ctx.numElementsInArray = elements;
    const uint32_t size = index.GetRowColSerializedSize(&ctx);
    index.RowColSerialize(&writer, &ctx);
    EXPECT_EQ(bytes.size(), size);
    return std::exchange(bytes, "");
  };
  index.SetAbsIndex(7);
  EXPECT_EQ(indexBytes(1000, 1), Hex("00 07 00 00 00"));
  index.SetAssocIndexAsAbsIndex(5);
  EXPECT_EQ(indexBytes(1000, 300), Hex("4D E8 03 00 05"));
  index.SetAssocIndexAsAbsIndex(5);
  EXPECT_EQ(indexBytes(0, 1 << 24), Hex("C1 01 04 00 00 00 05"));
  // The 05 expected here is the distance from the row's 1000 to 1005.
  index.SetAssocIndex({1005, 0}, 0x2A, 1);
  EXPECT_EQ(indexBytes(1000, 1), Hex("03 05 2A"));

  // In chunks of 8192, 20000 bytes make two full ones and a last one of 3616, hence the 03 00 and
  // the 20 0E.
  const Doc zeros{.root = Map({Named("b", Text(std::string(19992, '\0')))})};  // 20000 of body
  const std::string stored = EncodeDoc(zeros).value();
  EXPECT_EQ(
      Document::CompressSerializedDoc(stored, false, CompressionType::LZF, &arena_).substr(0, 8),
      Hex("10 00 5A 11 03 00 20 0E"));
}

TEST_F(StoredDocumentTest, TheReferenceCodecReadsWhatIsWritten) {
  RandomRows random(5);
  for (int round = 0; round < 400; round++) {
    arena_.FreeMem();
    const Doc plain = random.AnyDoc(round % 3);
    const bool fullTimes = round % 5;
    const std::string expected = EncodeDoc(plain, {.fullTimes = fullTimes}).value();
    Document* doc = ToLibrary(plain, &arena_);
    StringRef stored;
    ASSERT_EQ(doc->SerializeToArena(&arena_, fullTimes, &stored), 0);
    ASSERT_TRUE(stored == expected && Stored(doc, fullTimes) == expected) << round;

    const StringRef packed = Document::CompressSerializedDoc(stored, fullTimes, round % 4, &arena_);
    // Documents under 32 bytes must come back unchanged, and longer ones must not.
    ASSERT_EQ(packed == stored, stored.size() < 32);
    Doc read, unpacked;
    ASSERT_TRUE(DecodeDoc(stored, &read) && DecodeDoc(packed, &unpacked) && read == unpacked);
    // Without full times each stored time becomes the parent's, so the original can't be expected
    // back.
    ASSERT_TRUE(!fullTimes || read == plain) << round;
  }
}

TEST_F(StoredDocumentTest, ReadsWhatTheReferenceCodecWrites) {
  RandomRows random(6);
  for (int round = 0; round < 400; round++) {
    arena_.FreeMem();
    Doc plain = random.AnyDoc(round % 3);
    for (Field& field : plain.root.children) field.op = static_cast<Operation>(random.Below(7));
    DocStyle style{.extensionBytes = static_cast<int>(random.Below(5)),
                   .shortDecimals = random.OneIn(2)};
    const std::string uncompressed = EncodeDoc(plain, style).value();
    style.compressor = round % 5 - 1;
    // Gives chunks of 8192 up to 57344 bytes, with the smallest size coming up most often.
    style.chunkSize = 8192 * (1 + random.Below(2) * random.Below(7));
    const std::string stored = EncodeDoc(plain, style).value();
    ASSERT_TRUE(Expanded(stored) == uncompressed) << round;

    Document *full = Parsed(stored, &arena_), *lazy = Parsed(stored, &arena_, false);
    ASSERT_TRUE(full && lazy && lazy->NumChild() == 0) << round;
    // Has to come before ToPlain, while the lazy document is still undecoded: it must then write
    // its stored bytes as they came, compression included.
    ASSERT_TRUE(Stored(lazy) == stored) << round;
    ASSERT_TRUE(ToPlain(full) == plain && ToPlain(lazy) == plain) << round;
    Doc again;
    ASSERT_TRUE(DecodeDoc(Stored(full, true), &again) && Plain(again.root) == Plain(plain.root));
  }
}

TEST_F(StoredDocumentTest, AClientsMarkersGetTheRowsTime) {
  DocValue* values[] = {DocValue::Alloc(&arena_)};
  values[0]->SetInt64(1);
  doc_->setArray("a.list", values, 1);
  std::string stored;
  RowColEncoder encoder;
  encoder.Init(StringPrinter, &stored, true, doc_);
  ASSERT_EQ(encoder.SerializeJsonDoc(), 0);
  EXPECT_EQ(encoder.JsonDocGetSerializedSize(), static_cast<int>(stored.size()));

  const TimeAndUniq rowTs{5000, 7};
  Doc expected, read;
  ASSERT_TRUE(DecodeDoc(stored, &expected, {5000, 7}));
  for (bool full : {true, false}) {
    ASSERT_EQ(RowColDecoder::DecodeJsonDocFromBuffer(&arena_, stored.data(), stored.size(), full,
                                                     &rowTs, &doc_),
              0);
    EXPECT_TRUE(DecodeDoc(Stored(doc_, true), &read) && read == expected);
  }
  // A stored time holds, with its own uniquifier.
  stored = Stamped(stored, {6000, 0});
  ASSERT_EQ(RowColDecoder::DecodeJsonDocFromBuffer(&arena_, stored.data(), stored.size(), false,
                                                   &rowTs, &doc_),
            0);
  // The uniquifier is 0, not the 7 of the time passed in.
  EXPECT_EQ(doc_->GetRowTs(), TimeAndUniq(6000, 0));
  // A change to a document that was read lazily must bring in the stored fields first, or a.list
  // would be gone from the result below.
  EXPECT_EQ(doc_->set("b", true), 0);
  EXPECT_EQ(Values(Parsed(stored = Stored(doc_), &arena_)), "{a:{list:[1]},b:1}");
}

TEST_F(StoredDocumentTest, ATimeIsCodedAgainstWhatTheReaderWillKnow) {
  Field inner = Named("x", Number(kInt8, 1));
  inner.updated = {1003, 9};
  Doc plain{.stamp = {1000, 9}, .root = Map({Named("m", Map({inner}))})};
  // The reader resolves this to 1000, the row's time, so x must be coded as 3 after that. Coded
  // against the unresolved time it would come back as another one.
  plain.root.children[0].updated = kParentTime;
  Doc read;
  ASSERT_TRUE(DecodeDoc(Stored(ToLibrary(plain, &arena_), true), &read));
  EXPECT_TRUE(read.root.children[0].children[0] == inner);

  // Without a row time there is nothing to code the time of x against, nor that of the array
  // index, so both writes must fail.
  plain.stamp = {};
  Doc indexed{.root = Map({Named("l", Array({Number(kInt8, 1)}))})};
  indexed.root.children[0].children[0].index = {true, {1000, 0}, "i"};
  for (const Doc& unwritable : {plain, indexed}) {
    StringRef stored;
    EXPECT_EQ(ToLibrary(unwritable, &arena_)->SerializeToArena(&arena_, true, &stored), EINVAL);
  }
}

TEST_F(StoredDocumentTest, AWriteFailsWithoutRoomOrEnd) {
  doc_->set("a", "some text");
  // One byte less than the document needs.
  std::string buffer(doc_->GetRowColSerializedSize(false) - 1, '\0');
  WriteContext sink(buffer.data(), buffer.size());
  ByteWriter writer(CopyEncBytes, &sink);
  EXPECT_EQ(doc_->RowColSerialize(&writer, false), EINVAL);

  // The nesting has no end, and a size of 0 is how the failure shows.
  doc_->set("itself", doc_);
  EXPECT_EQ(doc_->GetRowColSerializedSize(false), 0u);
}

TEST_F(StoredDocumentTest, MalformedDocumentsFail) {
  const char* cases[] = {
      "00 00 12 01 00 00 61 00",                                      // kind 18
      "00 00 0B 91 00 00 61 01 02 03 04 05 06 07 08 09 00",           // a date of nine bytes
      "01 E8 03 00 00 00 00 03 00 00 00",                             // time state 3
      "00 02 01 00 05 00",                                            // a time against none
      "00 00 11 91 00 00 61 01 00 00 C1 01 05 00 00 00 00 00 00 00",  // five index bytes
      "10 00 5B 11 01 00 01 00 01 00 00",                             // no chunk table
      "10 00 5A 11 01 00 00 00 00 00",                                // an empty chunk
      "10 00 5A 11 01 00 02 00 02 00 00",                             // a cut chunk
  };
  // Bytes of a plain document that merely run out would give kDocumentContinues in a partial read,
  // as below, so EINVAL shows that the malformed part itself was noticed.
  for (const char* hex : cases) EXPECT_EQ(ParseError(Hex(hex), true), EINVAL) << hex;

  // The cut falls inside x, before its name. What came earlier stays: a is whole, and d is there
  // but empty.
  EXPECT_EQ(ParseError(StringRef(kExample).substr(0, 19), true), kDocumentContinues);
  EXPECT_EQ(Values(doc_), "{a:5,d:{}}");

  Document* lazy = Parsed(StringRef(kExample).substr(0, 19), &arena_, false);
  // A lazy parse accepts the cut document, and the failure appears only on decoding. Asking again
  // must repeat it, not take the half-read document for a decoded one.
  EXPECT_EQ(lazy->EnsureFullyDecoded(), EINVAL);
  EXPECT_EQ(lazy->EnsureFullyDecoded(), EINVAL);
  EXPECT_EQ(lazy->GetRowColSerializedSize(false), 0u);
}

TEST_F(StoredDocumentTest, CallbacksSeeEveryFieldAndCanStop) {
  std::string log;
  // Static, so that the lambdas below can use it without a capture; with one they would not
  // convert to the function pointers.
  static auto add = [](void* to, const std::string& event) {
    *static_cast<std::string*>(to) += event;
  };
  JsonParserCallbacks watch{
      &log, [](void* to, Document*) { add(to, "<"); },
      [](void* to, DocKeyValue* kv, int offset) {
        add(to, std::string(kv->key()) + std::to_string(offset) + "(");
        return kv->key() == "x" ? 5 : 0;
      },
      [](void* to, DocKeyValue* kv) { return add(to, Values(ToPlain(*kv->GetValue())) + ")"), 0; },
      [](void* to, Document*) { add(to, ">"); }};
  EXPECT_EQ(RowColDecoder::DecodeJsonDocFromBuffer(&arena_, kExample.data(), kExample.size(), true,
                                                   nullptr, &watch, &doc_),
            5);
  // The number after each name is the offset of the field's first byte. The 5 returned at x ends
  // the parse, so neither x nor the enclosing d gets its closing event, yet the document's end is
  // still reported.
  EXPECT_EQ(log, "<a2(5)d11(x16(>");
  EXPECT_EQ(Values(doc_), "{a:5,d:{x:0}}");
}

TEST_F(StoredDocumentTest, OnlyWhatCanBeReadBackIsCompressed) {
  const std::string text(20000, 't');
  doc_->set("a", text);
  const std::string stored = Stored(doc_), bad = Hex("00 02") + text;
  const StringRef packed = Document::CompressSerializedDoc(stored, false, 2, &arena_);
  const std::pair<StringRef, int> unchanged[] = {{stored, 31}, {stored, 4}, {packed, 1}, {bad, 1}};
  for (const auto& [bytes, type] : unchanged) {
    // Comparing addresses shows that the input itself is handed back, not an equal copy.
    EXPECT_EQ(Document::CompressSerializedDoc(bytes, false, type, &arena_).data(), bytes.data());
  }
  std::string out(RowColCompressor::ComputeBufSizeForCompression(stored.size()), '\0');
  uint32_t used;
  // Room for just the document is refused; Expanded passes 8192 bytes more.
  EXPECT_EQ(Document::DecompressSerializedDoc(packed, out.data(), stored.size(), &used), EINVAL);
  ASSERT_EQ(RowColCompressor::Compress(stored.substr(2), 3, 16384, out.data(), out.size(), &used),
            0);
  Doc read;
  // The first two bytes of the document were cut off before compression. Here 10 marks the body as
  // compressed, and 15 gives all three root times as the parent's.
  EXPECT_TRUE(DecodeDoc(Hex("10 15") + out.substr(0, used), &read));
}

TEST_F(StoredDocumentTest, EachFieldGoesToTheFamilyWithTheLongestPath) {
  const IdToJsonPath paths = {{1, ""}, {2, "a"}, {3, "a.b"}, {4, "n.x"}, {5, "absent"}, {6, "a."}};
  auto split = [&](std::vector<uint32_t> ids) {
    doc_ = Document::Alloc(&arena_);
    for (StringRef path : {"a.b.c", "a.d", "n"}) doc_->set(path, true);
    EXPECT_GT(doc_->GetRowColSerializedSize(false), 0u);
    SerFamInfo** families = getPerFamilySerBuffers(&arena_, doc_, &paths, &ids, nullptr);
    std::string text = families ? "" : "failed";
    for (const SerFamInfo* family : std::span(families, families ? ids.size() : 0)) {
      Doc part;
      if (!DecodeDoc({family->serBuf, family->serBufSize}, &part)) {
        text += "-";
        continue;
      }
      EXPECT_TRUE(part.root.updated && part.root.deleted);
      // Only a family that is written as a whole buffer carries a creation time, and it has no
      // delete markers.
      EXPECT_EQ(part.root.created && !part.hasDeletes, family->action == SerAction::SetBuffer);
      text += Values(part.root);
    }
    return text;
  };
  // Family 1 is left with n, as a belongs to family 2, which in turn loses b to family 3. Since n
  // is a bool it can't hold x, so family 4 gets a null, while family 5 has nothing to decode.
  EXPECT_EQ(split({1, 2, 3, 4, 5}), "{n:1}{v:{d:1}}{v:{c:1}}{v:null}-");
  // Results follow the order of the ids. With no family for the root, n goes nowhere.
  EXPECT_EQ(split({3, 2}), "{v:{c:1}}{v:{d:1}}");
  // A path that ends in a dot fails the whole split, and so does an id without a path.
  EXPECT_EQ(split({1, 6}), "failed");
  EXPECT_EQ(split({1, 7}), "failed");
}

}  // namespace
}  // namespace kivo::fs
