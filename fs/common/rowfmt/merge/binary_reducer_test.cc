/*
 * Merges small rows with the binary reducer and compares the result with a reference model or with
 * rows written out by hand. A test configures the reducer through the fixture's Init and hands
 * decoded rows, newest first, to its Reduce, which encodes them, merges them and decodes the
 * output. The metadata of the last merge stays in the fixture for the test to look at. Malformed
 * bytes go to the reducer directly, since the helper expects success.
 */
#include "fs/common/rowfmt/merge/binary_reducer.h"

#include "fs/common/rowfmt/for_test.h"

namespace kivo::fs {
namespace {

using ref::BinaryRow;
using ref::Token;

class BinaryReducerTest : public testing::Test {
 protected:
  void Init(const ref::CellLimits& limits, bool keepDeletes, bool compress,
            const Strings& columns = Strings({}), int64_t minDelEntryTS = 0) {
    reducer_.Init(3, limits.expired, limits.until, limits.from, minDelEntryTS, limits.minVersions,
                  limits.maxVersions, columns.count(), columns.data.data(), columns.sizes.data(),
                  keepDeletes, compress);
  }

  BinaryRow Reduce(const std::vector<BinaryRow>& versions, const RowColTime* defaults = nullptr) {
    std::vector<std::string> encoded;
    for (const BinaryRow& version : versions) {
      // The size before the push is the version's index, so the second and fourth rows are encoded
      // with columnsAfterDelete and the others without.
      encoded.push_back(ref::EncodeRow(version, {.columnsAfterDelete = encoded.size() % 2 == 1}));
    }
    const Strings in(encoded);
    std::string out;
    EXPECT_EQ(reducer_.Reduce(in.count(), in.data.data(), in.sizes.data(), defaults, &meta_,
                              StringPrinter, &out),
              0);
    BinaryRow row;
    EXPECT_TRUE(out.empty() || ref::DecodeRow(out, &row));
    return row;
  }

  BinaryRowColReducerV2 reducer_;
  RowMeta meta_;
};

TEST_F(BinaryReducerTest, AgreesWithTheModel) {
  ref::RandomRows random(2);
  // The expectation keeps just a and b, so asking for aa as well must add nothing.
  const Strings all({}), some({"a", "aa", "b"});
  for (int round = 0; round < 1500; round++) {
    const bool entryTimes = round % 2;
    std::vector<BinaryRow> versions(1 + random.Below(4));
    for (BinaryRow& version : versions) version = random.RowVersion(entryTimes);
    auto below = [&](int n) { return static_cast<int>(random.Below(n)); };
    ref::CellLimits limits;
    if (random.OneIn(2)) limits = {below(8), below(5), 6 + below(6), below(3), 1 + below(4)};
    const bool projected = random.OneIn(3);
    std::vector<ref::Column> expected = ref::VisibleCells(versions, limits);
    std::erase_if(expected,
                  [&](auto& it) { return projected && it.name != "a" && it.name != "b"; });

    Init(limits, false, entryTimes, projected ? some : all);
    const BinaryRow row = Reduce(versions);
    ASSERT_TRUE(row.columns == expected && row.deletes.empty()) << round;

    // A merge that keeps its deletes can stand in for the newer versions.
    Init({}, true, entryTimes);
    // The oldest version comes last and is left out of the first merge, so hiding its values
    // depends on the deletes which that merge kept. With a single version the first merge has no
    // input.
    std::vector<BinaryRow> compacted = {Reduce({versions.begin(), versions.end() - 1}),
                                        versions.back()};
    ASSERT_TRUE(ref::VisibleCells(compacted, {}) == ref::VisibleCells(versions, {})) << round;
  }
}

TEST_F(BinaryReducerTest, KeepsOnlyTheDeletesThatMatter) {
  // The row delete {90, 65} falls to {100, 70}, which reaches further and was entered later, while
  // {100, 70} outlives {200, 60} because 70 is above 60. The column's {150, 55} falls to {200,
  // 60}, and {250, 20} to the entry bound of 30. The value at 150, entered at 10, is hidden by
  // {200, 60}.
  const BinaryRow newer{.base = 50,
                        .deletes = {{200, 60}, {100, 70}, {90, 65}},
                        .columns = {{"a",
                                     {{Token::kDeleteAll, {150, 55}},
                                      {Token::kDeleteExact, {300, 61}},
                                      {Token::kDeleteExact, {250, 20}}}}}};
  const BinaryRow older{.base = 5, .columns = {{"b", {{Token::kValue, {150, 10}, "x"}}}}};
  DBTimeRange range;
  RowColEntryTime newest;
  Init({}, true, true, Strings({}), 30);
  reducer_.SetTimeRange(&range);
  reducer_.SetMaxEntryTm(&newest);
  EXPECT_TRUE(Reduce({newer, older}) ==
              (BinaryRow{50, {{200, 60}, {100, 70}}, {{"a", {{Token::kDeleteExact, {300, 61}}}}}}));
  EXPECT_EQ(range, (DBTimeRange{100, 300}));
  EXPECT_EQ(newest.entryTS, 70);
  EXPECT_TRUE(meta_.IsDelete() && meta_.HasCompressedTimes());

  // The delete at 200 covers the one at 100 and the value at 150, so it alone remains.
  Init({}, true, false);
  EXPECT_TRUE(Reduce({{.deletes = {{200}, {100}}}, older}) == BinaryRow{.deletes = {{200}}});
}

TEST_F(BinaryReducerTest, FillsInDefaultTimesAndAsksTheFilter) {
  const RowColTime defaults[] = {{1000, 999, 7, 0}};
  Init({.maxVersions = 1}, false, true);
  reducer_.SetFilterKeyValueCB(
      [](void*, KeyValue* it) {
        return it->familyId_ == 3 && it->qualifier_ == "a" && it->value_ == "no" &&
               it->version_ == 2000;
      },
      nullptr);
  // The filter drops the first value, which must not use up the single version allowed, so the
  // second is still written. Having no time of its own, that one takes 999, 1000 and 7 from the
  // default.
  const BinaryRow put{
      .columns = {{"a", {{Token::kValue, {2000}, "no"}, {Token::kValue, {ref::kNoTime}, "yes"}}}}};
  EXPECT_TRUE(Reduce({put}, defaults) ==
              (BinaryRow{1000, {}, {{"a", {{Token::kValue, {999, 1000, 7}, "yes"}}}}}));
}

TEST_F(BinaryReducerTest, TheFirstOfHundredsOfInputsIsTheNewest) {
  std::vector<BinaryRow> versions;
  for (int i = 0; i < 300; i++) {
    versions.push_back({.columns = {{"a", {{Token::kValue, {5}, std::to_string(i)}}}}});
  }
  // The values share one column and cell time and carry no entry time, so input order alone
  // decides.
  Init({}, false, false);
  EXPECT_TRUE(Reduce(versions) == versions[0]);
}

TEST_F(BinaryReducerTest, MisplacedTokensFail) {
  const std::string time(8, '\1'), value = "\x90" + time + "\x01x";
  const std::string cases[] = {
      "",
      value,
      "\x04" + value,
      "\x94" + time,
      ref::EncodeRow({.columns = {{"b", {{}}}, {"a", {{}}}}}),
  };
  Init({}, false, false);
  for (const std::string& bytes : cases) {
    const Strings in({bytes});
    std::string out;
    EXPECT_EQ(reducer_.Reduce(1, in.data.data(), in.sizes.data(), StringPrinter, &out), -1)
        << &bytes - cases;
  }
}

}  // namespace
}  // namespace kivo::fs
