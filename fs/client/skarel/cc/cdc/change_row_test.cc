/*
 * Tests DecodeCDCRecord on changes built in memory. Helpers stamp fields with times, encode them
 * and frame them as stored values; Decode runs these through a row and keeps copies of the results
 * in texts_. Fixed cases compare whole texts for cells, field times, kinds of values and damaged
 * input. Random cases build a model beside each change, read the text back with rapidjson and
 * compare the two, or ask only that a text parses.
 */
#include "fs/client/skarel/cc/cdc/change_row.h"

#include <gtest/gtest.h>
#include <rapidjson/document.h>

#include <cmath>

#include "fs/client/fileclient/cc/scanner/row_buffer.h"
#include "testing/cluster/streams/streams.h"
#include "testing/comma_locale.h"
#include "testing/rows/random_rows.h"

namespace kivo::fs {
namespace {

using namespace standin::rows;  // NOLINT: all changes are made of these
using namespace std::string_literals;
using Json = rapidjson::Value;
using Blocks = std::vector<std::pair<int, std::string>>;

constexpr uint64_t kNow = 1600000000123;

RawChangeData Header(bool json, bool initialCopy = false) {
  RawChangeData change;
  change.set_isjson(json);
  change.set_initialcopy(initialCopy);
  change.mutable_crow()->set_timestamp(kNow);
  return change;
}

// Lays out the row as its key followed by the blocks, and notes each length in the header.
// Families that `change` already has are kept, which a case with a bad length uses.
std::string Change(RawChangeData change, std::string row, const Blocks& blocks) {
  change.mutable_crow()->set_compressedkeylength(row.size());
  for (const auto& [id, block] : blocks) {
    FamilyValueIndex* family = change.mutable_crow()->add_families();
    family->set_id(id);
    family->set_length(block.size());
    row += block;
  }
  return standin::Streams::ChangeRecord(change, row);
}

// What a change did to a field: c for created, u for updated, d for deleted.
Field Did(std::string_view what, Field field) {
  // A letter that is not named clears its time, so Did replaces all three: after "cu" a field has
  // no time of deletion.
  const auto time = [&](char letter) {
    return what.find(letter) != what.npos ? Time{kNow} : Time();
  };
  field.created = time('c');
  field.updated = time('u');
  field.deleted = time('d');
  return field;
}
// Gives all three times to the field and everything below it, which reads as a value put there
// whole by this change.
Field Set(Field field) {
  for (Field& child : field.children) child = Set(child);
  return Did("cud", field);
}
Field Deleted(std::string name) { return Did("ud", Named(std::move(name), Number(kNull, 0))); }

std::string Block(Field root) {
  return EncodeDoc({.stamp = {kNow}, .root = std::move(root)}).value();
}
// The first byte of the key tells its kind: in these tests a key that begins with \3 comes out as
// text, one with \17 as binary.
std::string JsonChange(Field root, const std::string& key = "\3user1") {
  return Change(Header(true), key, {{1, Block(std::move(root))}});
}

class ChangeRowTest : public ::testing::Test {
 protected:
  // Each value lies in memory of just its size.
  int Decode(const std::vector<std::string>& values, bool mayBeOld = false) {
    Arena arena;
    std::vector<std::vector<uint8_t>> bytes;
    std::vector<BinaryValue> stored;
    for (const std::string& value : values) {
      // `bytes` may grow and move its vectors, but a moved vector keeps its buffer, so pointers
      // stored earlier stay good.
      stored.push_back({bytes.emplace_back(value.begin(), value.end()).data(),
                        static_cast<uint32_t>(value.size())});
    }
    ScannedRow row;
    row.numMsgs = stored.size();
    row.valueBinaryValues = stored.data();
    const int err = DecodeCDCRecord(&arena, &row, families_, "/s", mayBeOld);
    texts_.clear();
    for (int i = 0; i < row.numMsgs; ++i) texts_.emplace_back(row.valueBinaryValues[i].view());
    return err;
  }
  std::string TextOf(const std::string& value) {
    return Decode({value}) == 0 ? texts_[0] : "fails";
  }

  CDCFamilies families_{.jsonPaths = {{1, ""}, {2, "p.q"}}, .names = {{1, "cf1"}, {2, "cf2"}}};
  std::vector<std::string> texts_;
};

TEST_F(ChangeRowTest, CellsBecomeMutations) {
  const BinaryRow cells{.columns = {{"q1", {{Token::kValue, {100}, "value"}}},
                                    {"q2", {{Token::kDeleteAll, {kNoTime}}}},
                                    {"q3", {{Token::kDeleteExact, {50}}}}}};
  // Tells a delete of the whole family, "cf2", from a put under an empty qualifier, "cf2.".
  const BinaryRow family{.columns = {{"", {{Token::kDeleteAll, {7}}, {Token::kValue, {8}, ""}}}}};
  EXPECT_EQ(TextOf(Change(Header(false), "row1", {{1, EncodeRow(cells)}, {2, EncodeRow(family)}})),
            R"({"_id":{"$binary":"cm93MQ=="},"$opType":"$RECORD_UPDATE","$opTime":1600000000123,)"
            R"("$mutations":[{"$fieldPath":"cf1.q1","$fieldOp":"$PUT","$fieldVersion":100,)"
            R"("$fieldValue":{"$binary":"dmFsdWU="}},)"
            R"({"$fieldPath":"cf1.q2","$fieldOp":"$DELETE","$fieldVersion":1600000000123},)"
            R"({"$fieldPath":"cf1.q3","$fieldOp":"$DELETE_EXACT","$fieldVersion":50},)"
            R"({"$fieldPath":"cf2","$fieldOp":"$DELETE","$fieldVersion":7},)"
            R"({"$fieldPath":"cf2.","$fieldOp":"$PUT","$fieldVersion":8,)"
            R"("$fieldValue":{"$binary":""}}]})");
  // No bytes at all count as two lengths of 0 and an empty header, thus an update without key,
  // time or mutations.
  EXPECT_EQ(TextOf(""), R"({"_id":"","$opType":"$RECORD_UPDATE","$opTime":0,"$mutations":[]})");

  RawChangeData gone = Header(false);
  gone.mutable_crow()->set_isdelete(true);
  gone.mutable_crow()->set_rowdelentrytimestamp(456);
  // Family 9 is not in the map and its block is no row, yet there is a text, since a delete reads
  // neither.
  EXPECT_EQ(TextOf(Change(gone, "row1", {{9, "not read"}})),
            R"({"_id":{"$binary":"cm93MQ=="},"$opType":"$RECORD_DELETE","$opTime":456})");
  gone.set_isjson(true);
  // A JSON delete is expected to show the time of the row and not this one.
  gone.mutable_crow()->set_rowdelentrytimestamp(1);
  EXPECT_EQ(TextOf(Change(gone, "\17\0\1\2"s, {})),
            R"({"_id":{"$binary":"AAEC"},"$opType":"$RECORD_DELETE","$opTime":1600000000123})");
}

TEST_F(ChangeRowTest, TheTimesOfFieldsTellWhatWasDone) {
  const std::string insert =
      R"({"_id":"user1","$opType":"$RECORD_INSERT","$opTime":1600000000123,"$$document":)";
  const std::string update =
      R"({"_id":"user1","$opType":"$RECORD_UPDATE","$opTime":1600000000123,"$mutations":)";
  const Field seven = Did("cu", Named("a", Number(kInt32, 7)));
  EXPECT_EQ(TextOf(JsonChange(Did("cud", Map({seven, Deleted("b")})))),
            insert + R"({"a":{"$numberInt":7}}})");
  // The root has no times here: the mark of an initial copy is enough to make it an insert.
  EXPECT_EQ(TextOf(Change(Header(true, true), "\3user1", {{1, Block(Map({seven}))}})),
            insert + R"({"a":{"$numberInt":7}}})");

  // Differs from d below, apart from its name, only in the uniq of its creation, and that turns a
  // $SET into a $DELETE.
  Field later = Did("cud", Named("e", Map({})));
  later.created.uniq = 2;
  // The root lacks a time of deletion, so this is an update. b is only updated and empty, and
  // yields nothing; c is an array and is sent whole, without its deleted element; d has all three
  // times and is set whole; p lacks one and is entered, so its child appears as p.q.
  const Field root =
      Did("cu", Map({seven, Did("u", Named("b", Map({}))),
                     Did("u", Named("c", Array({Deleted(""), Set(Text("x"))}))),
                     Set(Named("d", Map({}))), later, Did("cu", Named("p", Map({Deleted("q")})))}));
  EXPECT_EQ(TextOf(JsonChange(root)),
            update + R"([{"$fieldPath":"a","$fieldOp":"$SET","$fieldValue":{"$numberInt":7}},)"
                     R"({"$fieldPath":"c","$fieldOp":"$SET","$fieldValue":["x"]},)"
                     R"({"$fieldPath":"d","$fieldOp":"$SET","$fieldValue":{}},)"
                     R"({"$fieldPath":"e","$fieldOp":"$DELETE"},)"
                     R"({"$fieldPath":"p.q","$fieldOp":"$DELETE"}]})");

  // Another family's part, as a client wrote it: without a time of its own.
  const Field part = Did("u", Map({Did("u", Named("v", Map({seven})))}));
  // The expected path is that of family 2, "p.q", and then a; the wrapping field v does not show.
  const std::string block = EncodeDoc({.root = part}, {.fullTimes = false}).value();
  EXPECT_EQ(
      TextOf(Change(Header(true), "\3user1", {{2, block}})),
      update + R"([{"$fieldPath":"p.q.a","$fieldOp":"$SET","$fieldValue":{"$numberInt":7}}]})");
}

TEST_F(ChangeRowTest, EveryKindOfValueHasItsTextInAnyLocale) {
  // The bytes are big-endian two's complement: 0xfb2e is 64302, less 65536 is -1234. Scale 2 puts
  // the point two places in, at -12.34; scale -3 multiplies by 1000, to -1.234E+6.
  const auto OfScale = [](int scale) {
    Field number = Text("\xfb\x2e", kDecimal);  // -1234
    number.scale = scale;
    return number;
  };
  // Held for the whole test: a float printed with a comma would be no JSON number.
  const kivo::testing::CommaLocale locale;
  // Some values worked out: 18690 days after 1970-01-01 is 2021-03-04; 45296789 ms is 12 h, 34 min
  // and 56.789 s; -93784999 ms is minus a day, 2 h, 3 min and 4.999 s, whose fraction is dropped.
  // The nine-byte decimal is 256 times 10^18 plus 7, too large for 64 bits.
  const std::pair<Field, std::string> cases[] = {
      {Number(kNull, 0), "null"},
      {Number(kBool, 1), "true"},
      {Text("\"\\\b\t\n\f\r\0\37\177é"s), R"("\"\\\b\t\n\f\r\u0000\u001f)"
                                          "\177é\""},
      {Number(kInt8, -5), R"({"$numberByte":-5})"},
      {Number(kInt16, 300), R"({"$numberShort":300})"},
      {Number(kInt64, INT64_MIN), R"({"$numberLong":-9223372036854775808})"},
      {Real(kFloat, 3.14159265), R"({"$numberFloat":3.14159})"},
      {Real(kFloat, 1e-7), R"({"$numberFloat":1e-07})"},
      {Real(kFloat, NAN), R"({"$numberFloat":"NaN"})"},
      {Real(kDouble, 1.0 / 3), "0.333333333333333"},
      {Real(kDouble, 1e21), "1e+21"},
      {Real(kDouble, -INFINITY), R"("-Infinity")"},
      {OfScale(0), R"({"$decimal":"-1234"})"},
      {OfScale(2), R"({"$decimal":"-12.34"})"},
      {OfScale(6), R"({"$decimal":"-0.001234"})"},
      {OfScale(10), R"({"$decimal":"-1.234E-7"})"},
      {OfScale(-3), R"({"$decimal":"-1.234E+6"})"},
      {Text("\x0d\xe0\xb6\xb3\xa7\x64\0\0\x07"s, kDecimal),
       R"({"$decimal":"256000000000000000007"})"},
      {Number(kDate, 18690), R"({"$dateDay":"2021-03-04"})"},
      {Number(kDate, -1), R"({"$dateDay":"1969-12-31"})"},
      {Number(kTime, 45296789), R"({"$time":"12:34:56.789"})"},
      {Number(kTimestamp, -1), R"({"$date":"1969-12-31T23:59:59.999Z"})"},
      {Number(kTimestamp, 1005), R"({"$date":"1970-01-01T00:00:01.005Z"})"},
      {Number(kInterval, -93784999), R"({"$interval":"P0Y0M-1DT-2H-3M-4S"})"},
      {Text("\xff\xfe", kBinary), R"({"$binary":"//4="})"},
      {Array({Map({}), Array({})}), "[{},[]]"}};
  for (const auto& [value, text] : cases) {
    const std::string all = TextOf(JsonChange(Set(Map({Named("x", value)}))));
    EXPECT_EQ(all.substr(all.find("\"x\":") + 4), text + "}}");
  }
}

TEST_F(ChangeRowTest, ABadChangeFailsAlone) {
  const std::string good = JsonChange(Set(Map({})));
  const std::string text = TextOf(good);
  // Each of these breaks the framing: a byte too many, a header that does not parse, lengths that
  // would fit if added in 32 bits, and less than one length. They keep their bytes, and their
  // neighbours still get texts.
  for (const std::string& noRecord :
       {good + 'x', "\1\0\0\0\0\0\0\0\xff"s, "\xff\xff\xff\xff\2\0\0\0x"s, "abc"s}) {
    EXPECT_EQ(Decode({good, noRecord, good}), EIO);
    EXPECT_EQ(texts_, (std::vector{text, noRecord, text}));
  }

  RawChangeData longKey = Header(false), longFamily = Header(true);
  longKey.mutable_crow()->set_compressedkeylength(2);
  longFamily.mutable_crow()->add_families()->set_length(UINT32_MAX);
  const std::string unknown = Change(Header(false), "k", {{3, EncodeRow({})}});
  // Framed well, but without a text: lengths beyond the bytes, a JSON change with no family,
  // blocks and a key that do not decode, a date out of range and an unknown family. The value
  // becomes empty.
  for (const std::string& noText :
       {standin::Streams::ChangeRecord(longKey, "k"), Change(longFamily, "\3k", {{1, "x"}}),
        Change(Header(true), "\3k", {}), Change(Header(true), "\3k", {{1, "\xff\xff"}}),
        Change(Header(false), "k", {{1, "\xff\xff"}}), JsonChange(Set(Map({})), "\7k"),
        JsonChange(Set(Map({Named("x", Number(kDate, INT64_MAX))}))), unknown}) {
    EXPECT_EQ(Decode({good, noText, good}), EIO);
    EXPECT_EQ(texts_, (std::vector{text, ""s, text}));
  }
  // The good change comes first and has a text, yet both values must be as stored, since the row
  // is replaced only at the end.
  EXPECT_EQ(Decode({good, unknown}, true), EAGAIN);
  EXPECT_EQ(texts_, (std::vector{good, unknown}));
  SkarelTopicMetaEntryTag tag;
  tag.add_srccolumnfamilymap()->set_id(3);
  families_.Update(tag);
  EXPECT_EQ(Decode({good, unknown}), 0);
}

// Random changes, and what a strict parser must find in their texts.
class RandomChangeTest : public ChangeRowTest {
 protected:
  // Strings that break the text if escaping slips: quotes, backslashes, control bytes, brackets,
  // and a piece that would start a member of its own. Each piece is whole UTF-8, which Parsed
  // demands. A `least` of 1 keeps the string from being empty.
  std::string Nasty(size_t least = 0) {
    static const std::string kPieces[] = {
        "\"", "\\", "\0"s, "\1", "\37", "\n", "\b",  "\177",
        "é",  "a",  "[",   "{",  ",",   "%s", "\\u", R"(","$fieldOp":")"};
    std::string text;
    for (size_t left = least + random_.Below(5); left > 0; --left) {
      text += kPieces[random_.Below(std::size(kPieces))];
    }
    return text;
  }
  std::set<std::string> Names() {
    std::set<std::string> names;
    for (size_t left = random_.Below(4); left > 0; --left) names.insert(Nasty(1));
    return names;
  }

  // At depth 0 only the first three choices are left, so the nesting ends. It makes just the kinds
  // that ValueOf can read back.
  Field AnyValue(int depth) {
    std::vector<Field> children;
    const uint64_t choice = random_.Below(depth > 0 ? 5 : 3);
    if (choice == 0) return Number(kInt64, random_.engine()());
    if (choice < 3) return Text(Nasty(), choice == 1 ? kText : kBinary);
    for (const std::string& name : Names()) {
      children.push_back(Named(choice == 3 ? name : "", AnyValue(depth - 1)));
    }
    return choice == 3 ? Map(children) : Array(children);
  }

  // A change inside a map. It adds its mutations, a delete as one without a value.
  using Mutations = std::vector<std::pair<std::string, std::optional<Field>>>;
  // Builds a map and its expected mutations side by side, in the order of the fields. A nested
  // merge only extends the path: x set within y adds "y.x" and nothing for y itself.
  Field AnyMerge(const std::string& path, int depth, Mutations* mutations) {
    std::vector<Field> fields;
    for (const std::string& name : Names()) {
      if (depth > 0 && random_.OneIn(3)) {
        fields.push_back(Named(name, AnyMerge(path + name + '.', depth - 1, mutations)));
        continue;
      }
      const auto value = random_.OneIn(3) ? std::nullopt : std::optional(AnyValue(2));
      fields.push_back(value ? Set(Named(name, *value)) : Deleted(name));
      mutations->emplace_back(path + name, value);
    }
    return Did("u", Map(fields));
  }

  // The result lies in parsed_ and the next call overwrites it, so a test must finish with one
  // record before it parses another.
  const Json& Parsed(const std::string& value) {
    const std::string text = TextOf(value);
    parsed_.Parse<rapidjson::kParseValidateEncodingFlag>(text.data(), text.size());
    EXPECT_FALSE(parsed_.HasParseError()) << text;
    return parsed_;
  }
  static std::string Str(const Json& json) { return {json.GetString(), json.GetStringLength()}; }
  // Decodes base64: each digit adds 6 bits, and a byte is taken once 8 are there. For "//4=", 63
  // and 63 give 12 bits, hence 0xff with 4 left; 56 makes it 10, hence 0xfe with 2 left.
  static std::string Bytes(const Json& json) {
    constexpr std::string_view kDigits =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string bytes;
    uint32_t bits = 0, count = 0;
    for (const char digit : Str(json["$binary"])) {
      if (digit == '=') break;
      bits = bits << 6 | kDigits.find(digit);
      if ((count += 6) >= 8) bytes += static_cast<char>(bits >> (count -= 8));
    }
    return bytes;
  }
  static Field ValueOf(const Json& json) {
    std::vector<Field> children;
    if (json.IsString()) return Text(Str(json));
    if (json.IsArray()) {
      for (const Json& element : json.GetArray()) children.push_back(ValueOf(element));
      return Array(children);
    }
    // The tags are looked for before a plain map is assumed. The pieces in Nasty cannot spell
    // them, so no random map is mistaken for a tagged value.
    if (json.HasMember("$binary")) return Text(Bytes(json), kBinary);
    if (json.HasMember("$numberLong")) return Number(kInt64, json["$numberLong"].GetInt64());
    for (const auto& member : json.GetObject()) {
      children.push_back(Named(Str(member.name), ValueOf(member.value)));
    }
    return Map(children);
  }

  RandomRows random_{1};
  rapidjson::Document parsed_;
};

TEST_F(RandomChangeTest, DocumentsAreReadBack) {
  for (int round = 0; round < 400; ++round) {
    const std::string key = Nasty();
    const Field whole = Map({Named(Nasty(1), AnyValue(3))});
    const Json& insert = Parsed(JsonChange(Set(whole), '\3' + key));
    // Exactly four members: a name that got out of its string could have added more.
    ASSERT_EQ(insert.MemberCount(), 4u);
    EXPECT_EQ(Str(insert["_id"]), key);
    EXPECT_EQ(ValueOf(insert["$$document"]), whole);

    Mutations model, read;
    const Json& update = Parsed(JsonChange(AnyMerge("", 3, &model), '\17' + key));
    ASSERT_EQ(update.MemberCount(), 4u);
    EXPECT_EQ(Bytes(update["_id"]), key);
    for (const Json& mutation : update["$mutations"].GetArray()) {
      const bool sets = Str(mutation["$fieldOp"]) == "$SET";
      ASSERT_EQ(mutation.MemberCount(), sets ? 3u : 2u);
      read.emplace_back(Str(mutation["$fieldPath"]),
                        sets ? std::optional(ValueOf(mutation["$fieldValue"])) : std::nullopt);
    }
    ASSERT_EQ(read, model) << texts_[0];
  }
}

TEST_F(RandomChangeTest, CellsAreReadBack) {
  using Cell = std::tuple<std::string, std::string, int64_t, std::string>;
  const std::pair<Token::Kind, std::string> kinds[] = {{Token::kValue, "$PUT"},
                                                       {Token::kDeleteAll, "$DELETE"},
                                                       {Token::kDeleteExact, "$DELETE_EXACT"}};
  for (int round = 0; round < 400; ++round) {
    std::vector<Cell> model, read;
    Blocks blocks;
    for (const int id : {1, 2}) {
      const std::string family = families_.names[id] = Nasty(1);
      BinaryRow row;
      // These names are not empty, so a kDeleteAll is of a column and not of the family, and each
      // expected path is family, dot, name.
      for (const std::string& name : Names()) {
        const auto& [kind, op] = kinds[random_.Below(3)];
        const Token token{kind, {round + 1}, kind == Token::kValue ? Nasty() : ""};
        row.columns.push_back({name, {token}});
        model.emplace_back(family + '.' + name, op, token.time.cell, token.value);
      }
      blocks.emplace_back(id, EncodeRow(row));
    }
    // At least one piece, because an empty key of a binary table is written as a plain empty
    // string, which Bytes could not read.
    const std::string key = Nasty(1);
    const Json& update = Parsed(Change(Header(false), key, blocks));
    ASSERT_EQ(update.MemberCount(), 4u);
    EXPECT_EQ(Bytes(update["_id"]), key);
    for (const Json& cell : update["$mutations"].GetArray()) {
      read.emplace_back(Str(cell["$fieldPath"]), Str(cell["$fieldOp"]),
                        cell["$fieldVersion"].GetInt64(),
                        cell.MemberCount() == 4 ? Bytes(cell["$fieldValue"]) : "");
    }
    ASSERT_EQ(read, model) << texts_[0];
  }
}

// Any kinds and times, whole or damaged. Names need not be UTF-8 here.
TEST_F(RandomChangeTest, WhatHasATextHasOneThatParses) {
  int texts = 0;
  for (int round = 0; round < 600; ++round) {
    const bool json = round % 3;
    const std::string block = json ? EncodeDoc(random_.AnyDoc(true)).value()
                                   : EncodeRow(random_.AnyRow(random_.OneIn(2)));
    std::string value =
        Change(Header(json, random_.OneIn(2)), "\3k", {{1 + random_.OneIn(4), block}});
    // Odd rounds damage one byte. The mask is 1 to 255 and never 0, so the byte does change.
    if (round % 2) value[random_.Below(value.size())] ^= 1 + random_.Below(255);
    if (Decode({value}) != 0) continue;
    ++texts;
    ASSERT_FALSE(parsed_.Parse(texts_[0].data(), texts_[0].size()).HasParseError()) << round;
  }
  // Guards the test itself: were most changes refused, the loop above would check next to nothing.
  EXPECT_GT(texts, 150);
}

}  // namespace
}  // namespace kivo::fs
