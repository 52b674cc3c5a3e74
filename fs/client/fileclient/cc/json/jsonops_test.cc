/*
 * Runs the JSON calls against a test table, and the decoder and the records also on their own.
 * Documents are built as Field trees, encoded by an independent codec and parsed into records;
 * after a put and a flush they are read back, serialized and compared as trees again. The table
 * has families at "a.b", "a" and "c" beside the default one, so that one document is spread over
 * several of them. Records point into the fixture's arena and its kept strings.
 */
#include "fs/client/fileclient/cc/json/jsonops.h"

#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/json/codec.h"
#include "fs/client/fileclient/cc/tableops/row_ops.h"
#include "fs/client/fileclient/cc/tablerows/put.h"
#include "fs/common/rowfmt/arena_new.h"
#include "testing/rows/document.h"
#include "testing/rows/random_rows.h"

namespace kivo::fs::test {
namespace {

namespace rows = standin::rows;
using rows::Field;
using rows::Map;
using rows::Named;

Field Int(const std::string& name, int64_t number) {
  return Named(name, rows::Number(rows::kInt64, number));
}

// What a call tells its callback.
struct Told {
  // May run on another thread, hence the lock. The emplace fails the test if an index is told
  // twice.
  static void Take(void* self, int* errors, int* indexes, int count) {
    Told& told = *static_cast<Told*>(self);
    std::lock_guard lock(told.mutex);
    told.batches.push_back(count);
    for (int i = 0; i < count; ++i) EXPECT_TRUE(told.results.emplace(indexes[i], errors[i]).second);
  }

  std::mutex mutex;
  std::vector<int> batches;
  std::map<int, int> results;
};

class JsonTest : public TableTest {
 protected:
  void OpenJson(bool compressed = false) {
    // The ids follow this order: 1 is the default, 2 has "a.b", 3 has "a" and 4 has "c". The split
    // puts the sixty keys of the round trip on two tablets.
    standin::Tables::Options options{.families = {"default", "ab=a.b", "a=a", "c=c"},
                                     .splits = {KeyOf(20)}};
    options.attr.set_json(true);
    options.attr.set_clientcompression(compressed);
    Open(options);
    // The families get LZ4 whatever the parameter says; that sets just the attribute for
    // compression by the client. The table then has to take up the changed schema.
    tables.ChangeSchema(fid, [](standin::Schema& schema) {
      for (auto& [id, family] : schema.families)
        family.mutable_schfamily()->set_compression(FCT_LZ4);
    });
    ASSERT_EQ(table->UpdateSchema(), 0);
  }

  // A deque, because a short string holds its bytes within itself. A vector would move them as it
  // grows, and earlier references would dangle.
  StringRef Keep(std::string bytes) { return kept.emplace_back(std::move(bytes)); }

  // Between the library's documents and those of the independent codec, by their stored form.
  JsonRecord* Record(const std::string& key, const Field& root) {
    const StringRef bytes = Keep(*rows::EncodeDoc({.root = Stamped(root)}, {.fullTimes = false}));
    auto* record = ArenaNew<JsonRecord>(&arena, Keep(key), &arena);
    ByteReader reader(bytes.data(), bytes.size());
    EXPECT_EQ(record->getDocument()->ParseFromRowCol(&reader), 0);
    // The delete time makes this a document that replaces the stored one. With a create time
    // alone, the put would merge it.
    record->getDocument()->SetDeleteTimeValid(kRefTime);
    return record;
  }
  static Field Stamped(Field field) {
    field.created = field.updated = rows::kParentTime;
    for (Field& child : field.children) child = Stamped(child);
    return field;
  }
  Field Content(JsonRecord* record) {
    StringRef bytes;
    rows::Doc doc;
    // A document that was not found counts as an empty map, so a comparison with it fails plainly
    // instead of following a null.
    if (!record) return Map({});
    // Goes back through the stored form, so that the comparison does not rest on the library's own
    // getters.
    EXPECT_EQ(record->getDocument()->SerializeToArena(&arena, false, &bytes), 0);
    EXPECT_TRUE(rows::DecodeDoc(bytes, &doc));
    return rows::Plain(doc.root);
  }

  void Store(std::span<JsonRecord* const> records) {
    Told told;
    ASSERT_EQ(jsonPut(&arena, *table, records, &Told::Take, &told), 0);
    // The callbacks may come as late as this flush, so the results are looked at afterwards.
    // `told` must also last until then.
    ASSERT_EQ(table->FlushPutBuffers(), 0);
    EXPECT_EQ(told.results.size(), records.size());
    for (const auto& [index, err] : told.results) EXPECT_EQ(err, 0) << index;
  }
  void Store(const std::string& key, const Field& root) { Store(std::vector{Record(key, root)}); }
  Field Load(StringRef key, std::vector<StringRef> fields = {}) {
    JsonRecord* record = nullptr;
    int* errors;
    EXPECT_EQ(jsonGet(&arena, *table, {&key, 1}, fields, &errors, &record), 0);
    return Content(record);
  }

  Arena arena;
  std::deque<std::string> kept;
};

// Maps, arrays, texts, numbers and nulls, under the names that the families' paths have.
Field AnyValue(rows::RandomRows& random, int depth, bool isMap = false) {
  // Kinds from 4 on become maps. At depth 3 just the kinds 0 to 2 are left, which have no
  // children, so the tree ends there.
  const uint64_t kind = isMap ? 5 : random.Below(depth < 3 ? 8 : 3);
  if (kind == 0) return rows::Number(rows::kInt64, random.Below(1000));
  if (kind == 1) return rows::Text(std::string(random.Below(3) * 700, 't'));
  // Lengths of 0, 700 or 1400, so there are empty texts as well as long ones.
  if (kind == 2) return {.kind = rows::kNull};
  if (kind == 3) return rows::Array({AnyValue(random, depth + 1), AnyValue(random, depth + 1)});
  std::vector<Field> fields;
  for (const char* name : {"a", "b", "bc", "c"}) {
    // Names are left out at random, so that some documents have nothing for a family.
    if (!random.OneIn(3)) fields.push_back(Named(name, AnyValue(random, depth + 1)));
  }
  // The root has "n" in any case, because a put refuses a document without fields.
  if (isMap) fields.push_back(Int("n", 1));
  return Map(fields);
}

// Nothing where the path leads nowhere.
std::optional<Field> At(const Field& root, const std::vector<std::string>& path) {
  const Field* field = &root;
  for (const std::string& name : path) {
    // A step through something that is not a map gives null, which then stays null for the rest of
    // the path.
    field = field && field->kind == rows::kMap ? field->Find(name) : nullptr;
  }
  return field ? std::optional(*field) : std::nullopt;
}

// The parameter turns the client's compression on or off.
class JsonRoundTrip : public JsonTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Compressed, JsonRoundTrip, testing::Bool());

TEST_P(JsonRoundTrip, RandomDocumentsComeBackByGetProjectionAndScan) {
  OpenJson(GetParam());
  // A fixed seed, so a failure comes back with the same documents.
  rows::RandomRows random(7);
  std::vector<Field> documents;
  std::vector<JsonRecord*> records;
  for (int i = 0; i < 60; ++i) {
    documents.push_back(rows::Plain(AnyValue(random, 0, true)));
    records.push_back(Record(KeyOf(i), documents.back()));
  }
  Store(records);
  // These cover a family with another beneath it, that inner family, a name that merely begins
  // like its path, a field within a family, and one in the default family.
  const std::pair<StringRef, std::vector<std::string>> projections[] = {
      {"a", {"a"}}, {"a.b", {"a", "b"}}, {"a.bc", {"a", "bc"}}, {"c.a", {"c", "a"}}, {"b", {"b"}}};
  for (int i = 0; i < 60; ++i) {
    SCOPED_TRACE(i);
    EXPECT_TRUE(Content(records[i]) == documents[i]) << "the put has changed its record";
    EXPECT_TRUE(Load(KeyOf(i)) == documents[i]);
    for (const auto& [field, path] : projections) {
      const Field part = Load(KeyOf(i), {field});
      // "n" lies at the root and in no projection. For "b" this also shows that a read takes
      // single fields of the default family, and not the whole of it.
      EXPECT_EQ(part.Find("n"), nullptr);
      const std::optional<Field> expected = At(documents[i], path);
      // Compared just where the document has something at the path.
      EXPECT_TRUE(!expected || At(part, path) == expected) << field;
    }
  }

  std::vector<JsonRecord*> scanned;
  {
    Scanner scanner;
    // The scanner is gone before the records are compared, so this also shows that they hold what
    // they need in the arena.
    ASSERT_EQ(scanner.Init(*table, {}, {}, {}), 0);
    int err;
    while (JsonRecord* record = jsonScanNext(&arena, scanner, &err)) scanned.push_back(record);
    EXPECT_EQ(err, 0);
  }
  ASSERT_EQ(scanned.size(), documents.size());
  for (int i = 0; i < 60; ++i) {
    // The rows come in the order of their keys, across the border between the two tablets.
    EXPECT_EQ(scanned[i]->getKey(), KeyOf(i));
    EXPECT_TRUE(Content(scanned[i]) == documents[i]) << i;
  }
}

TEST_F(JsonTest, AFieldBelongsToTheLongestPathThatEndsAtOneOfItsBoundaries) {
  OpenJson();
  // "a.bc" falls to "a" because "a.b" does not end at a boundary there, and "ab" falls to the
  // default family for the same reason.
  const std::tuple<StringRef, uint32_t, StringRef> cases[] = {
      {"a.b.c", 2, "v.c"}, {"a.b[1]", 2, "v[1]"}, {"a.bc", 3, "v.bc"},
      {"a", 3, "v"},       {"ab", 1, "ab"},       {"x.c", 1, "x.c"}};
  for (const auto& [field, id, within] : cases) {
    ColFam place;
    ASSERT_EQ(GetFamilyNameAndId(*table, field, &place), 0);
    EXPECT_EQ(std::tie(place.cfId, place.cfField), std::tie(id, within));
  }
  RowConstraint constraint;
  // The two fields of "c" are not neighbours here, yet must end up in one qualifier, after that of
  // the lower id.
  const StringRef fields[] = {"c.x", "n", "c.y"};
  ASSERT_EQ(getJsonRowConstraint(&constraint, *table, fields), 0);
  std::string asked;
  for (const Qualifier& family : constraint.qualifiers()) {
    asked += std::to_string(family.family()) + ":";
    for (const std::string& field : family.qualifiers()) asked += field + " ";
  }
  EXPECT_EQ(asked, "1:n 4:v.x v.y ");
}

TEST_F(JsonTest, EveryDocumentIsToldOfOnce) {
  OpenJson();
  std::vector<JsonRecord*> records;
  for (int i = 0; i < 25; ++i) records.push_back(Record("same tablet", Map({Int("n", i)})));
  // A document that can't be put, among 24 that can. It must be told of without disturbing the
  // others.
  records[1] = Record("empty", Map({}));
  const auto put = [&](std::span<JsonRecord* const> some, Told* told) {
    const int err = jsonPut(&arena, *table, some, &Told::Take, told);
    EXPECT_EQ(table->FlushPutBuffers(), 0);
    return err;
  };
  Told all, none, onlyBad, refused;
  EXPECT_EQ(put(records, &all), 0);
  // The refused document is told of by Submit, before the puts. It counts towards the first 21,
  // and the remaining 4 make the last batch.
  EXPECT_EQ(all.batches, (std::vector{21, 4}));
  EXPECT_EQ(std::pair(all.results[0], all.results[1]), std::pair(0, EINVAL));
  EXPECT_EQ(put({}, &none), 0);
  EXPECT_EQ(none.batches, std::vector{0});
  // The call itself succeeds, as nothing was left to submit. The refusal reaches the callback
  // alone.
  EXPECT_EQ(put({&records[1], 1}, &onlyBad), 0);
  EXPECT_EQ(onlyBad.results, (std::map<int, int>{{0, EINVAL}}));
  // From here on the table refuses puts with EIO. The documents that were not taken get that
  // error, while the empty one keeps its own.
  table->set_periodic_flush_failed(EIO);
  EXPECT_EQ(put({records.data(), 3}, &refused), EIO);
  EXPECT_EQ(refused.results, (std::map<int, int>{{0, EIO}, {1, EINVAL}, {2, EIO}}));
}

TEST_F(JsonTest, APutLeavesNothingOfTheDocumentBefore) {
  OpenJson();
  Store("k", Map({Named("a", Map({Int("b", 1)})), Int("c", 2), Int("n", 3)}));
  // Has nothing in the families of "a.b", "c" and the default, which the first document filled, so
  // the put has to empty all three.
  const Field second = Map({Named("a", Map({Int("x", 4)}))});
  Store("k", second);
  EXPECT_TRUE(Load("k") == second);

  JsonRecord* const records[] = {Record("k", Map({Int("c", 5)}))};
  int* errors;
  bool* executed;
  // The same must hold for the conditional call, here without a filter.
  ASSERT_EQ(jsonCheckAndPut(&arena, *table, {}, records, &errors, &executed), 0);
  EXPECT_TRUE(Load("k") == Map({Int("c", 5)}));
}

TEST_F(JsonTest, ADocumentThatWasReadIsPutAsANewOne) {
  OpenJson();
  JsonRecord first("k", &arena);
  // One array in a family of its own and one in the default family, so that elements are
  // renumbered in both.
  for (const StringRef field : {"c", "n"}) {
    JsonValue* elements[] = {JsonValueAlloc(&arena), JsonValueAlloc(&arena)};
    for (JsonValue* element : elements) element->SetInt64(1);
    EXPECT_EQ(first.setArray(field, elements, 2), 0);
  }
  Store(std::vector{&first});
  JsonRecord* read[2] = {};
  const StringRef id = "k";
  int* errors;
  ASSERT_EQ(jsonGet(&arena, *table, {&id, 1}, &errors, &read[0]), 0);
  // Changes one element of a document that was read. The other array must come through the second
  // put untouched.
  EXPECT_EQ(read[0]->set("c[1]", int64_t{2}), 0);
  Store(std::vector{read[0]});
  ASSERT_EQ(jsonGet(&arena, *table, {&id, 1}, &errors, &read[1]), 0);
  EXPECT_EQ(read[1]->getValue("c[1]")->INT64Value(), 2);
  EXPECT_EQ(read[1]->getValue("n[1]")->INT64Value(), 1);
  // With the time it was read with, the document would be no newer than the row it is to replace.
  EXPECT_GT(read[1]->getDocument()->GetRowTs(), read[0]->getDocument()->GetRowTs());
}

TEST_F(JsonTest, AMarkerDeletesItsFieldAlsoWhereThatIsAFamily) {
  OpenJson();
  Store("k", Map({Int("c", 1), Int("m", 2), Int("n", 3)}));
  JsonRecord change("k", &arena);
  // "c" is a whole family, and "m" a field within the default one. The record has nothing but
  // these markers and is merged, which is why "n" stays.
  for (const StringRef field : {"c", "m"}) EXPECT_EQ(change.getDocument()->setDelete(field), 0);
  Store(std::vector{&change});
  EXPECT_TRUE(Load("k") == Map({Int("n", 3)}));
}

TEST_F(JsonTest, BothDeletesRemoveAllFamilies) {
  OpenJson();
  const StringRef ids[] = {"1", "2", "3"};
  for (const StringRef id : ids) Store(std::string(id), Map({Int("c", 1), Int("n", 2)}));
  Told told;
  int* errors;
  // The first id goes through the buffers and the third by the call that waits. The second is left
  // alone, to show that a delete keeps to its own row.
  ASSERT_EQ(jsonDelete(&arena, *table, {&ids[0], 1}, &Told::Take, &told), 0);
  ASSERT_EQ(jsonDelete(&arena, *table, {&ids[2], 1}, &errors), 0);
  ASSERT_EQ(table->FlushPutBuffers(), 0);
  EXPECT_EQ(told.results, (std::map<int, int>{{0, 0}}));
  JsonRecord* found[3] = {};
  ASSERT_EQ(jsonGet(&arena, *table, ids, &errors, found), 0);
  EXPECT_TRUE(!found[0] && found[1] && !found[2]);
  // The slot of the second id is still filled from the read before, so the same array is refused.
  EXPECT_EQ(jsonGet(&arena, *table, ids, &errors, found), EINVAL);
}

TEST_F(JsonTest, ReadsTellOfFamiliesTheyDoNotKnowAndOfFailures) {
  OpenJson();
  Store("1", Map({Int("n", 1)}));
  const StringRef id = "1";
  JsonRecord* record = nullptr;
  int* errors;
  // The reply names family 9, which the table does not have. Refreshing the schema can't help, so
  // the result is EAGAIN and the record stays null.
  Alter<GetResponse>(
      GetProc, [](auto& reply, auto&) { reply.mutable_rows(0)->mutable_values(0)->set_id(9); });
  EXPECT_EQ(jsonGet(&arena, *table, {&id, 1}, &errors, &record), EAGAIN);
  EXPECT_EQ(errors[0], EAGAIN);
  EXPECT_EQ(record, nullptr);

  cluster.Inject(kTableServers, ScanProc, Fault::Status(EACCES));
  Scanner scanner;
  ASSERT_EQ(scanner.Init(*table, {}, {}, {}), 0);
  // The null record alone would look like the end of the scan; the error tells the difference.
  int err;
  EXPECT_EQ(jsonScanNext(&arena, scanner, &err), nullptr);
  EXPECT_EQ(err, -EACCES);
}

// That the field "n" has this number.
FilterMsg NumberIs(int64_t number) {
  BinaryComparatorProto operand;
  // The operand is a small document that holds the number under "v".
  operand.set_comparable(*rows::EncodeDoc({.root = Map({Int("v", number)})}));
  ConditionFilterProto condition;
  // Family 1 is the default one, which has "n" under its own name.
  condition.set_familyid(1);
  condition.set_fieldpath("n");
  condition.mutable_filtercomparator()->set_compareop(EQUAL);
  ComparatorProto& comparator = *condition.mutable_filtercomparator()->mutable_comparator();
  comparator.set_name("45a94888");
  comparator.set_serializedcomparator(operand.SerializeAsString());
  FilterMsg filter;
  filter.set_id("8cbdcd12");
  filter.set_serializedstate(condition.SerializeAsString());
  return filter;
}

TEST_F(JsonTest, OfRacingConditionalPutsOneWinsWhereverTheRowIs) {
  OpenJson();
  Store("k", Map({Int("n", 0)}));
  // The row was stored before the split, so both racers must reach it in the tablet where it lies
  // now.
  ASSERT_TRUE(tables.Split(fid, "b"));
  const FilterMsg isZero = NumberIs(0);
  const FilterMsg* filter = &isZero;
  const std::string filler(9000, 'x');  // more than a page
  const auto race = [&](int64_t number) {
    // An arena for each thread, as both fill theirs at the same time.
    Arena own;
    JsonRecord record("k", &own);
    record.set("n", number);
    // Puts bytes into a second family, so that each update writes to two of them.
    record.set("c", filler);
    JsonRecord* const list[] = {&record};
    int* errors;
    bool* executed;
    // The loser's call succeeds as well. Its filter did not hold, and `executed` alone shows that.
    EXPECT_EQ(jsonCheckAndPut(&own, *table, {&filter, 1}, list, &errors, &executed), 0);
    return executed[0] ? number : 0;
  };
  auto other = std::async(std::launch::async, race, 1);
  // The loser adds 0, so the sum is the winner's number, 1 or 2. Had both won it would be 3, which
  // no racer stores.
  const int64_t winner = race(2) + other.get();
  EXPECT_EQ(Load("k").Find("n")->number, winner);

  const FilterMsg isWinner = NumberIs(winner);
  // The first filter no longer holds, which is no error. The second record is just as empty but
  // has no condition, and gets EINVAL. The third filter holds.
  const FilterMsg* const filters[] = {&isZero, nullptr, &isWinner};
  JsonRecord* const records[] = {Record("k", Map({})), Record("k", Map({})),
                                 Record("k", Map({Int("n", 0)}))};
  int* errors;
  bool* executed;
  EXPECT_EQ(jsonCheckAndDelete(&arena, *table, filters, records, &errors, &executed), 0);
  EXPECT_EQ(std::vector(errors, errors + 3), (std::vector{0, EINVAL, 0}));
  EXPECT_EQ(std::vector(executed, executed + 3), (std::vector{false, false, true}));
  // The record that was executed names "n" alone, yet "c" has gone with it.
  EXPECT_TRUE(tables.Rows(fid).empty());
}

TEST_F(JsonTest, AnUpdateWithAnEmptyRecordDeletesItsFamily) {
  OpenJson();
  Store("k", Map({Int("c", 1), Int("n", 2)}));
  // An empty record for family 4, which has "c", stands for its deletion.
  const StringRef records[] = {{}};
  const int families[] = {4};
  const DocumentUpdate update{.recordRefs = records, .mutationsFamilyIds = families};
  KivoCUpdateAndGet outcome;
  // An error of the server must show both as the result and in the outcome.
  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Status(EOPNOTSUPP));
  EXPECT_EQ(apiCommonUpdateAndGetRPC(&outcome, *table, true, "k", update), EOPNOTSUPP);
  EXPECT_EQ(outcome.getUpdateStatus(), EOPNOTSUPP);
  // The tablet moves between the two updates, so the second has to find the row again.
  ASSERT_TRUE(tables.MoveTablet(fid, "k"));
  EXPECT_EQ(apiCommonUpdateAndGetRPC(&outcome, *table, true, "k", update), 0);
  JsonRecord* record = nullptr;
  const StringRef id = "k";
  int* errors;
  ASSERT_EQ(jsonGet(&arena, *table, {&id, 1}, &errors, &record), 0);
  int64_t number;
  EXPECT_EQ(record->getLong("c", number), EINVAL);
  EXPECT_EQ(record->getLong("n", number), 0);
}

TEST_F(JsonTest, DecodingFillsInTheRowsTimeAndMarksADeletedFamily) {
  CfIdPathMap paths;
  EXPECT_TRUE(paths.InsertOrReplace(2, "old"));
  const std::string* old = paths.Lookup(2);
  EXPECT_TRUE(paths.InsertOrReplace(2, "a.b"));
  EXPECT_FALSE(paths.InsertOrReplace(2, "a.b"));
  // The replaced text is still there for those who hold a pointer to it, though the id now leads
  // to "a.b".
  EXPECT_EQ(*old, "old");
  paths.InsertOrReplace(3, "c");

  Field deleted = Map({});
  // An empty map with a delete time is how a deleted family is stored.
  deleted.updated = deleted.deleted = rows::kParentTime;
  const auto bytesOf = [&](const Field& root) {
    return Keep(*rows::EncodeDoc({.root = root}, {.fullTimes = false}));
  };
  const PerCFRowCol parts[] = {{2, bytesOf(Stamped(Map({Int("v", 5)})))}, {3, bytesOf(deleted)}};
  JsonRecord record("k", &arena, true, false, /*init=*/false);
  // The parts were encoded without full times, so 1000 has to stand for those left open.
  ASSERT_EQ(JsonCoDec::decode(&arena, &paths, parts, &record, 1000), 0);
  // Cleared before the checks, so the document can't rest on the map's texts.
  paths.Clear();
  const Document& doc = *record.getDocument();
  EXPECT_EQ(record.getValue("a.b")->INT64Value(), 5);
  EXPECT_TRUE(doc.GetKeyValueAtPath("c", 1)->IsDeleteMarker());
  // "a" is in neither part. It is made on the way to "a.b", and must still have the time of the
  // row.
  EXPECT_EQ(doc.GetKeyValueAtPath("a", 1)->timeDescriptor().GetUpdateTime()->Time(), 1000);
  EXPECT_EQ(doc.timeDescriptor().GetUpdateTime()->Time(), 1000);
  // The record has a document by now, which is refused before the emptied map could lead to
  // EAGAIN.
  EXPECT_EQ(JsonCoDec::decode(&arena, &paths, parts, &record), EINVAL);
}

TEST_F(JsonTest, AFamilyOfManyFieldsJoinsItsMapInNoTime) {
  CfIdPathMap paths;
  // The empty path puts the content of this family at the root of the document.
  paths.InsertOrReplace(1, "");
  paths.InsertOrReplace(2, "a");
  std::vector<Field> fields;
  for (int i = 0; i < 50'000; ++i) fields.push_back(Int(KeyOf(i), i));
  const auto bytesOf = [&](const Field& root) {
    return Keep(*rows::EncodeDoc({.root = Stamped(root)}, {.fullTimes = false}));
  };
  // The first part already has a map at "a", so the 50,000 fields must join "first" there.
  // Comparing each with those before it would take about 1.25 billion steps.
  const PerCFRowCol parts[] = {{1, bytesOf(Map({Named("a", Map({Int("first", 1)}))}))},
                               {2, bytesOf(Map({Named("v", Map(fields))}))}};
  JsonRecord record("k", &arena, true, false, /*init=*/false);
  // Measures the processor time of this process rather than the time that passes, so a busy
  // machine matters less.
  const clock_t before = ::clock();
  ASSERT_EQ(JsonCoDec::decode(&arena, &paths, parts, &record, 1000), 0);
  EXPECT_LT(::clock() - before, 5 * CLOCKS_PER_SEC);  // ten seconds if each looked at all others
  EXPECT_EQ(record.getValue("a.k00049999")->INT64Value(), 49'999);
}

TEST(JsonRecordTest, WrapsNestedRecordsAndArrays) {
  Arena arena;
  JsonRecord outer("k", &arena);
  JsonRecord inner({}, &arena, false);
  JsonValue* element = JsonValueAlloc(&arena);
  element->SetInt64(4);
  EXPECT_EQ(inner.setArray("list", &element, 1), 0);
  EXPECT_EQ(outer.set("in", &inner), 0);
  EXPECT_EQ(outer.set("", true), EINVAL);
  // The nested record comes back as the same object, which needs no arena.
  EXPECT_EQ(JsonRecord::GetJsonRecordfromValue(outer.getValue("in"), nullptr), &inner);
  // An array is no record, so this gives null even with an arena at hand.
  EXPECT_EQ(JsonRecord::GetJsonRecordfromValue(outer.getValue("in.list"), &arena), nullptr);
  int size = -1;
  // The path leads through the nested record. `size` starts at -1, so the 1 must come from the
  // call.
  EXPECT_EQ(outer.getArrayAndSize("in.list", size)[0]->INT64Value(), 4);
  EXPECT_EQ(size, 1);
}

}  // namespace
}  // namespace kivo::fs::test
