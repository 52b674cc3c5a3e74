// Merging versions of JSON rows, and pieces of one.
#include "fs/common/rowfmt/merge/json_reducer.h"

#include <list>
#include <set>

#include "fs/common/rowfmt/for_test.h"
#include "fs/common/rowfmt/merge/partial_decoder.h"
#include "fs/common/rowfmt/row_index.h"
#include "fs/common/rowfmt/rowcol_decoder.h"

namespace kivo::fs {
namespace {

using namespace standin::rows;

// A field that is written whole at this time, with all in it.
Field At(uint64_t ms, Field field) {
  // The times go on the field itself before its children, and the recursion below gives all of
  // them the same time, over whatever they had.
  field.created = field.updated = {ms, 0};
  for (Field& child : field.children) child = At(ms, child);
  return field;
}

Doc Version(uint64_t ms, std::vector<Field> fields) {
  // The position in the list becomes the order of the field, so the fields count as written in the
  // order in which the test names them.
  for (uint32_t i = 0; i < fields.size(); i++) fields[i].order = i;
  return {.stamp = {ms, 0}, .root = At(ms, Map(fields))};
}

Field Int(std::string name, int64_t number) { return Named(name, Number(kInt32, number)); }

class JsonReducerTest : public testing::Test {
 protected:
  void InitFinal(std::vector<std::string> paths = {}, bool readAllCFs = false) {
    // The reducer keeps pointers to these arrays and copies nothing in Init, so the strings have
    // to live in the fixture until the last merge that uses them. The next call replaces them, and
    // the reducer must then be set up again, as happens here.
    paths_.emplace(paths);
    reducer_.InitReducerOnly(0, 0, paths_->count(), paths_->data.data(), paths_->sizes.data(),
                             false, 0, true, true, readAllCFs);
  }

  Document* Reduce(const std::vector<Doc>& versions) {
    std::vector<std::string> stored;
    for (const Doc& version : versions) stored.push_back(EncodeDoc(version).value());
    // A list does not move its elements when it grows, so pointers into the bytes of earlier calls
    // stay good for as long as the fixture lives.
    const Strings& in = inputs_.emplace_back(stored);
    return reducer_.ReduceJson(&arena_, in.count(), in.data.data(), in.sizes.data(), nullptr);
  }

  Arena arena_;
  std::list<Strings> inputs_;
  std::optional<Strings> paths_;
  JsonRCRV2 reducer_;
};

TEST_F(JsonReducerTest, AgreesWithTheModelInAnyOrderAndUnderAnyProjection) {
  RandomRows random(7);
  for (int round = 0; round < 300; round++) {
    std::vector<Doc> versions = random.History(1 + random.Below(8));
    const std::optional<Field> row = ReplayHistory(versions);

    // The newer or the older versions, merged with their deletes and stored, stand in for them.
    const auto middle = versions.begin() + random.Below(versions.size());
    // The split point may be the very beginning, and then one of the halves is empty.
    std::vector<Doc> merged(versions.begin(), middle), others(middle, versions.end());
    if (round % 2) merged.swap(others);
    // This merge keeps the delete markers and is not final. Without the markers, a field that one
    // half deletes would come back from the other half in the second merge.
    reducer_.InitWithoutProjection(0, 0, true, 0, true, false, true);
    if (Document* compacted = Reduce(merged)) {
      // The merged half goes through its stored form and then to the end of the others, whether it
      // came before or after them in time. The times in it have to settle the result, not its
      // place in the list.
      ASSERT_TRUE(DecodeDoc(Stored(compacted, true), &others.emplace_back())) << round;
    }
    InitFinal();
    ASSERT_EQ(Values(Reduce(others)), Values(row)) << round;

    for (int order = 0; order < 3; order++) {
      std::ranges::shuffle(versions, random.engine());
      InitFinal();
      ASSERT_EQ(Values(Reduce(versions)), Values(row)) << round;
      const std::vector<std::string> paths = random.Paths();
      InitFinal(paths);
      // A row that does not exist must stay so under a projection, so the paths are applied only
      // when there is a row.
      ASSERT_EQ(Values(Reduce(versions)), Values(row ? KeepPaths(*row, paths) : row))
          << Values(row) << testing::PrintToString(paths);
    }
  }
}

TEST_F(JsonReducerTest, TiesGoToTheLargerKindAndValue) {
  // In each case both versions write the field a at time 5, so the time cannot decide. Of two
  // numbers the larger stays, a number beats a text, a map beats a number and an array beats a
  // map. Two maps do not compete: {x:1} and {y:2} give both fields.
  const std::tuple<Field, Field, const char*> cases[] = {
      {Number(kInt32, 1), Number(kInt32, 2), "{a:2}"},
      {Text("x"), Number(kInt8, 1), "{a:1}"},
      {Map({}), Number(kInterval, 1), "{a:{}}"},
      {Map({}), Array({}), "{a:[]}"},
      {Map({Int("x", 1)}), Map({Int("y", 2)}), "{a:{x:1,y:2}}"},
  };
  InitFinal();
  for (const auto& [one, other, expected] : cases) {
    const Doc first = Version(5, {Named("a", one)}), second = Version(5, {Named("a", other)});
    // Both orders of the arguments must give the same row, or the result of a tie would depend on
    // how the versions happen to be passed.
    EXPECT_EQ(Values(Reduce({first, second})), expected);
    EXPECT_EQ(Values(Reduce({second, first})), expected);
  }
}

TEST_F(JsonReducerTest, FieldsKeepTheOrderInWhichTheyWereFirstWritten) {
  Doc older = Version(10, {Int("z", 1), Int("m", 1)});
  // z gets almost the largest order that an int32_t can hold, while m beside it has 1, and z is
  // still expected in front of m.
  older.root.children[0].order = INT32_MAX - 1;
  InitFinal();
  Document* merged = Reduce({Version(20, {Int("b", 2), Int("m", 2), Int("a", 2)}), older});
  std::string names;
  for (uint32_t i = 0; i < 4; i++) names += merged->GetKeyValueAtOrderIndex(i)->key();
  // z and m come from time 10 and lead. The write of m at time 20 changes its value but not its
  // place, so it stays ahead of b, although b stands before it in the newer version. Only then
  // follow b and a, which are new at time 20.
  EXPECT_EQ(names, "zmba");
  EXPECT_EQ(Document::ValidateOrderOfField(merged), 0);
  // One changed order is enough to break the numbering, and the check has to turn from 0 to 1.
  merged->GetChildAt(0)->setOrderOfField(0);
  EXPECT_EQ(Document::ValidateOrderOfField(merged), 1);
}

TEST_F(JsonReducerTest, OldVersionsAndOldDeletesExpire) {
  const std::vector<Doc> versions = {Version(10, {Int("a", 1)}), Version(60, {Int("b", 1)}),
                                     Version(100, {Int("c", 1)})};
  // The bound applies to the newest version, and the ttl to the gap between a version and the next
  // newer one. The gaps are 100 - 60 = 40 and 60 - 10 = 50. So ttl 0 leaves only c, ttl 40 keeps b
  // but not a, and ttl 50 keeps all three. With bound 101 the newest version, at 100, is too old
  // itself, and no row is left.
  const std::tuple<int64_t, int, const char*> cases[] = {
      {100, 0, "{c:1}"}, {100, 40, "{b:1,c:1}"}, {100, 50, "{a:1,b:1,c:1}"}, {101, 50, "none"}};
  for (const auto& [bound, ttl, expected] : cases) {
    reducer_.InitWithoutProjection(bound, 0, false, ttl, false, true, true);
    EXPECT_EQ(Values(Reduce(versions)), expected) << ttl;
  }

  // This version does nothing but delete a at time 70; the null kind stands for a field that has
  // no value any more.
  Doc marker{.stamp = {70, 0}, .hasDeletes = true, .root = {.updated = {70, 0}}};
  marker.root.children = {{.kind = kNull, .name = "a", .updated = {70, 0}, .deleted = {70, 0}}};
  // The bound is for delete markers here. A marker at 70 is not older than 70 and stays in the
  // result as a null. With 71 it is dropped, but it still removes the value from time 10 first, so
  // the map is empty rather than {a:1}.
  for (const auto& [bound, expected] : {std::pair(70, "{a:null}"), {71, "{}"}}) {
    reducer_.InitWithoutProjection(0, bound, true, 0, false, false, true);
    DBTimeRange range;
    RowMeta meta;
    reducer_.SetTimeRange(&range);
    Document* docs[] = {ToLibrary(versions[0], &arena_), ToLibrary(marker, &arena_)};
    docs[1]->rootTimeDescriptor().SetHasDeletes(true);
    EXPECT_EQ(Values(reducer_.Reduce(&arena_, 2, docs, nullptr, &meta)), expected);
    // The range runs from the older version to the marker in both passes. The meta tells of
    // deletes even where the marker itself was dropped, but it does not call the row deleted,
    // because the root is still there.
    EXPECT_TRUE(range == (DBTimeRange{10, 70}) && meta.HasDeletes() && !meta.IsDelete());
  }
}

TEST_F(JsonReducerTest, IndexesPickElementsOnlyInAFinalReduce) {
  const Field element = Map({Int("b", 1), Int("c", 2), Int("d", 3)});
  const Doc version = Version(5, {Named("a", Array({element, element, element})), Int("z", 1)});
  // The empty brackets ask for b in all elements, while the index adds c in the element at
  // position 2 alone.
  InitFinal({"a[2].c", "a[].b"});
  Document* merged = Reduce({version});
  EXPECT_EQ(Values(merged), "{a:[{b:1},{b:1},{b:1,c:2}]}");
  EXPECT_TRUE(merged->CreatedWithJsonProjectionWithArray());
  InitFinal({"a[1].d", "z.x"});
  // The lookup uses the same index as the path that was asked for, and must find the value
  // although the other elements were not wanted.
  EXPECT_NE(Reduce({version})->getValue("a[1].d"), nullptr);

  // The count of 1 takes just the first path that is still in paths_, a[1].d, so z is not wanted.
  // As the merge is not final, the index is not applied and the whole of a is kept, as the path a
  // would do.
  reducer_.InitReducerOnly(0, 0, 1, paths_->data.data(), paths_->sizes.data(), false, 0, false,
                           false, false);
  EXPECT_EQ(Values(Reduce({version})), Values(KeepPaths(version.root, {"a"})));
  InitFinal({"a[1].x", "y"}, true);
  // The path reaches the element at position 1 but finds no x in it, which leaves an empty map.
  // Nothing matches y, and z was not asked for.
  EXPECT_EQ(Values(Reduce({version})), "{a:[{}]}");
}

TEST_F(JsonReducerTest, CallbacksSeeEveryFieldAndCanDropOne) {
  Doc version = Version(5, {Named("a", Map({Int("x", 1), Int("y", 2)}))});
  version.root.deleted = {5, 0};
  InitFinal();
  EXPECT_FALSE(Reduce({version})->IsFullyDecoded());  // nobody needs to look inside

  // The callbacks are lambdas without captures, and a static variable is what they can reach
  // without one.
  static std::string log;
  InitFinal({"a", "b"});
  reducer_.AddCallback(
      nullptr, [](void*, auto*, auto*, auto*) { log += "<"; },
      [](void*, DocKeyValue* kv) -> int { return log += kv->key(), kv->key() == "x"; },
      [](void*, DocKeyValue* kv, auto*, auto*) { return log += kv ? "+" : "-", 0; },
      [](void*, Document*) { log += ">"; });
  EXPECT_EQ(Values(Reduce({version})), "{a:{y:2}}");
  // The merge opens with <, then come a and its children x and y. No plus follows for x, which was
  // dropped; the two are for y and then for a around it. The path b is in no version, yet its name
  // is reported, with a null at its end.
  EXPECT_EQ(log, "<axy++b->");
}

TEST_F(JsonReducerTest, ADamagedVersionOrPathFailsTheMerge) {
  const Doc version = Version(5, {Int("a", 1), Int("b", 2)});
  const std::string whole = EncodeDoc(version).value();
  // The second version lacks its last two bytes. The first one is intact, but the merge must
  // report the error rather than go on with it alone.
  const Strings in({whole, whole.substr(0, whole.size() - 2)});
  InitFinal();
  EXPECT_EQ(reducer_.ReduceJson(&arena_, 2, in.data.data(), in.sizes.data(), nullptr, nullptr),
            EINVAL);

  std::string fanOut = "a", manyBrackets = "a";
  // One path goes through a hundred arrays with a name after each, the other through a hundred
  // arrays directly inside each other.
  for (int i = 0; i < 100; i++) fanOut += "[].a", manyBrackets += "[]";
  for (const std::string& path : {std::string("a["), fanOut}) {
    // The path b is well formed, so it is the other path that makes the whole merge return null.
    InitFinal({"b", path}, true);
    EXPECT_EQ(Reduce({version}), nullptr);
  }
  InitFinal({manyBrackets});
  // The long run of brackets is accepted here, and since a is no array, its number is kept as it
  // is.
  EXPECT_EQ(Values(Reduce({version})), "{a:1}");
}

TEST_F(JsonReducerTest, APieceFromEachIndexEntryGivesWhatTheWholeDoes) {
  // Three levels of maps, whose times differ from their parents' and from the row's.
  RandomRows random(8);
  // A map is created at ms and updated 300 later, and its children are made for ms + 1000. From
  // 9000 for the root, the maps below get 10000 and 11000 and the leaves 12000 or a little more,
  // so a time resolved against the wrong parent shows in the comparison.
  auto map = [&](uint64_t ms, int width, auto make) {
    Field field{.created = {ms, 0}, .updated = {ms + 300, 1}};
    for (int i = 0; i < width; i++)
      field.children.push_back(Named({'f', char('a' + i)}, make(ms + 1000)));
    return field;
  };
  auto leaf = [&](uint64_t ms) {
    Field list =
        Array({Map({Named("t", Text(std::string(random.Below(6000), 'l')))}), Number(kInt64, ms)});
    // The right side is evaluated before the assignment, so the last part still comes from the
    // time that Array() gave the element.
    for (Field& element : list.children)
      element.index = {true, {ms, 0}, {char(element.index.time.ms)}};
    return At(ms + random.Below(9),
              random.OneIn(3) ? list : Text(std::string(random.Below(9000), 't')));
  };
  Doc plain{.stamp = {5000, 3}};
  plain.root = map(9000, 6, [&](uint64_t ms) {
    return map(ms, 12, [&](uint64_t inner) { return map(inner, 10, leaf); });
  });
  RowIndexInfo index;
  const std::string stored = Stored(ToLibrary(plain, &arena_), true, &index);
  ASSERT_GT(stored.size(), 2u << 20);
  ASSERT_GT(index.rowIdxSize(), 30u);
  // The choice of leaves further down compares keys with those of the index, which works only if
  // they are in order.
  ASSERT_TRUE(std::ranges::is_sorted(index.rowIdxKeys_));
  RowIndexHeader header;
  ASSERT_EQ(RowColDecoder::DecodeRowIndexHeader(stored.data(), stored.size(), &header), 0);
  EXPECT_EQ(header.SerializeAsString(), index.rowIdxHeader.SerializeAsString());

  Document* whole = Parsed(stored, &arena_);
  uint32_t start = 0;
  // There is one more piece than there are entries: piece 0 starts with the document, and piece n
  // at entry n - 1. The last one has no next entry and ends with the document.
  for (size_t entry = 0; entry <= index.rowIdxSize(); entry++) {
    const bool last = entry == index.rowIdxSize();
    const uint32_t end = last ? stored.size() : index.rowIdx_[entry].offset();
    ASSERT_TRUE(last || end - start > kRowIndexInterval);
    PartialReadInfo piece;
    piece.buf = stored.data() + start;
    piece.readOffset = start;
    piece.readLen =
        std::min<uint32_t>(end + random.Below(40), stored.size()) - start;  // cuts a field
    piece.rowIdxHdr = header;
    if (entry > 0) {
      piece.startRIE = index.rowIdx_[entry - 1];
      piece.startKey = index.rowIdxKeys_[entry - 1];
    }
    // The next piece starts at the entry, not where this one stopped reading, so the extra bytes
    // are read by both.
    start = end;

    // Every leaf between the two keys.
    std::vector<std::string> paths;
    // The 720 leaves are 6 * 12 * 10, and the three names come from i. For 437 they are 437 / 120
    // = 3, 43 % 12 = 7 and 437 % 10 = 7, which makes fd.fh.fh.
    for (int i = 0; i < 720; i++) {
      const std::string path = {'f', char('a' + i / 120), '.', 'f', char('a' + i / 10 % 12), '.',
                                'f', char('a' + i % 10)};
      const std::string key = convertToComparable(path);
      if (key >= piece.startKey && (last || key < index.rowIdxKeys_[entry])) paths.push_back(path);
    }
    InitFinal(paths, true);
    FamilyConstraint wanted{.nFields = paths_->count(),
                            .fields = paths_->data.data(),
                            .fieldLens = paths_->sizes.data()};
    // The second piece has no buffer, so it can only succeed by using the bytes of the first. It
    // is decoded for the second path, and merging the two must not change the result.
    PartialReadInfo again = piece;
    again.skipRead = true;
    again.buf = nullptr;
    const PartialReadsVector pieces = {&piece, &again};
    Document* partial;
    ASSERT_EQ(RowColDecoder::DecodePartialJsonDocFromBuffer(&arena_, wanted, &pieces, true, nullptr,
                                                            false, &partial),
              0);
    Document* versions[] = {whole};
    ASSERT_TRUE(ToPlain(partial) ==
                ToPlain(reducer_.Reduce(&arena_, 1, versions, nullptr, nullptr)))
        << entry;
  }
}

TEST_F(JsonReducerTest, APieceLosesACutValueAndFailsOnABadOne) {
  const Doc version =
      Version(5, {Named("a", Array({Text("one"), Number(kInt64, 2), Text("three")}))});
  std::string stored = EncodeDoc(version).value();
  RowIndexHeader header;
  ASSERT_EQ(RowColDecoder::DecodeRowIndexHeader(stored.data(), stored.size(), &header), 0);
  auto decode = [&](size_t size) {
    ByteReader reader(stored.data(), size, true);
    return Values(ParseDocFromPartialRowCol(&reader, &arena_, {}, "", "a", header, 0));
  };
  // Each possible cut from here on is tried. The set has to hold exactly these five results, so
  // the array grows by whole elements and no part of a text ever shows up.
  std::set<std::string> seen;
  for (size_t size = 8; size <= stored.size(); size++) seen.insert(decode(size));
  EXPECT_EQ(seen, (std::set<std::string>{"{}", "{a:[]}", "{a:['one']}", "{a:['one',2]}",
                                         "{a:['one',2,'three']}"}));
  // This spoils the byte right behind the text while the length stays complete. Bytes that are
  // wrong, unlike bytes that are absent, must give no document at all.
  stored[stored.find("one") + 3] = 31;
  EXPECT_EQ(decode(stored.size()), "none");
}

}  // namespace
}  // namespace kivo::fs
