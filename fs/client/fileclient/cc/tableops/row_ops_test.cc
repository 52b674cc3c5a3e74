/*
 * Runs the calls that change a row depending on its contents, the batch put and the table
 * administration calls against a test cluster, and compares both the returned code and what is
 * stored afterwards. Requests are mostly built from a put of one cell whose callback notes each
 * status it ends with. Dropped, altered or invented replies show how the client takes a lost or
 * wrong answer, and the number of calls shows whether it tried again. The sign of an error matters
 * in these checks: EINVAL and -EINVAL are different outcomes.
 */
#include "fs/client/fileclient/cc/tableops/row_ops.h"

#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/client/fileclient/cc/tablerows/put.h"

namespace kivo::fs::test {
namespace {

// Of column "q" of family 1. It notes how it ends.
struct OneCell : KivoCPut {
  // Without a value the request carries no cell; a TYPE_DELETE_ROW made so takes the whole row.
  OneCell(char typeCode, StringRef row, std::optional<StringRef> value) : KivoCPut(typeCode, row) {
    if (value) {
      EXPECT_EQ(addCell("f", "q", *value, KivoCKeyValue::kLatest), 0);
      // Encoding refuses a family whose id is 0, so the name alone would not do.
      rc.columnFamilies[0].id = 1;
    }
    // The lambda captures nothing, as it has to become a plain function pointer. The object comes
    // back through the parameter, so it must stay where it is until the callback has run.
    setCallBackMethod(
        [](int status, void* self) { static_cast<OneCell*>(self)->ends.push_back(status); });
    setCallBackParam(this);
  }
  // One entry for each callback: {0} means ended once and well, an empty vector means not ended at
  // all.
  std::vector<int> ends;
};

using RowOpsTest = TableTest;
constexpr PutOrDeleteOptions kWaited{.shouldFlush = true, .shouldBlock = true};

TEST_F(RowOpsTest, PutsAreTakenUpToTheFirstRefusalAndEndOnce) {
  Open();
  OneCell good(TYPE_PUT_ROW_ASYNC, "a", "1");
  OneCell empty(TYPE_PUT_ROW_ASYNC, "b", std::nullopt);
  // The length alone, 4 GiB, has to bring the refusal, as there are no such bytes behind the
  // pointer.
  OneCell huge(TYPE_PUT_ROW_ASYNC, "c", StringRef("", size_t{1} << 32));  // is never read
  OneCell late(TYPE_PUT_ROW_ASYNC, "d", "4");
  ApiCommonPut* const puts[] = {&good, &empty, &huge, &late};
  size_t taken;
  // As one row mutation the batch is taken whole or not at all, so the two good puts before the
  // huge one are not taken either.
  EXPECT_EQ(apiCommonPutOrDelete(puts, *table, {.isRowMut = true}, &taken), E2BIG);
  EXPECT_EQ(taken, 0);
  EXPECT_EQ(apiCommonPutOrDelete(puts, *table, kWaited, &taken), E2BIG);
  // Taken one by one, the puts at 0 and 1 pass and the one at 2 is refused, so the count is also
  // the index of the refused put.
  EXPECT_EQ(taken, 2);
  EXPECT_EQ(good.ends, std::vector{0});
  EXPECT_EQ(empty.ends, std::vector{0});
  EXPECT_TRUE(huge.ends.empty() && late.ends.empty());
  EXPECT_EQ(good.result, nullptr);
  // Stored gives "none" for a row that is not there: "1" for a, and "none" for d, which came after
  // the refusal.
  EXPECT_EQ(Stored("a") + Stored("d"), "1none");
}

TEST_F(RowOpsTest, ARowMutationIsOneRequest) {
  Open();
  ASSERT_EQ(Put(*table, "a", "old"), 0);
  ASSERT_EQ(apiCommonFlushPuts(*table), 0);
  OneCell erase(TYPE_DELETE_ROW, "a", std::nullopt);
  OneCell write(TYPE_PUT_ROW, "a", "new");
  ApiCommonPut* const puts[] = {&erase, &write};
  EXPECT_EQ(apiCommonPutOrDelete(puts, *table, {true, true, /*isRowMut=*/true}), 0);
  // One call for the flushed "old", and one for the delete and the put together.
  EXPECT_EQ(Calls(PutProc), 2);
  // The delete must not take away the value written in the same request.
  EXPECT_EQ(Stored("a"), "new");
}

TEST_F(RowOpsTest, IncrementsFollowTheTabletAndAreNeverRepeated) {
  Open();
  KivoCIncrement increment("m");
  increment.addCell({.family = "f", .qualifier = "q"}, 5);
  increment.rc.columnFamilies[0].id = 1;
  const auto add = [&] {
    EXPECT_EQ(apiCommonIncrement(&increment, *table, false), 0);
    return increment.result->getKeyValue(0, 0)->longValue;
  };
  EXPECT_EQ(add(), 5);
  // The split at "g" puts row "m" into the second tablet, so what the client knew about its place
  // is out of date.
  ASSERT_TRUE(tables.Split(fid, "g"));
  EXPECT_EQ(add(), 10);
  ASSERT_TRUE(tables.MoveTablet(fid, "m"));
  EXPECT_EQ(add(), 15);
  cluster.Inject(kTableServers, IncrementProc, Fault::Drop());
  EXPECT_NE(apiCommonIncrement(&increment, *table, false), 0);
  // 15 + 5 + 5: the increment whose answer was lost did count, and once. 20 would mean that it was
  // not carried out, 30 that it was repeated.
  EXPECT_EQ(add(), 25);

  // Two cells in the reply where one was asked for.
  Alter<IncrementResponse>(IncrementProc, [](auto& reply, auto&) { reply.add_cells(); });
  EXPECT_EQ(apiCommonIncrement(&increment, *table, false), -EINVAL);
  ASSERT_EQ(Put(*table, "m", "no counter"), 0);
  // Cleared first, so that a result found below must come from the failing call.
  increment.result.reset();
  // The flush stores the buffered "no counter" first, and the increment then meets a value that it
  // can't add to.
  EXPECT_EQ(apiCommonIncrement(&increment, *table, /*shouldFlush=*/true), EINVAL);
  EXPECT_NE(increment.result, nullptr);
  // A new table under the same path does not take the place of the one that was opened.
  tables.AddTable("/t");
  EXPECT_EQ(apiCommonIncrement(&increment, *table, false), ESTALE);
}

TEST_F(RowOpsTest, AnAppendBringsTheNewValueBack) {
  Open();
  ASSERT_EQ(Put(*table, "a", "ab"), 0);
  OneCell append(TYPE_PUT_ROW, "a", "cd");
  append.setNeedResult(true);
  // The put of "ab" may still be buffered, so the append has to flush it to arrive at "abcd".
  ASSERT_EQ(apiCommonAppend(&append, *table, true, true), 0);
  KivoCCell cell;
  ASSERT_EQ(append.result->getCellAt(0, &cell), 0);
  EXPECT_EQ(std::tie(cell.row, cell.family, cell.qualifier, cell.value),
            std::tuple("a", "f", "q", "abcd"));
  // The cell was sent without a time of its own, and the answer brings the one it was stored with.
  EXPECT_NE(cell.ts, KivoCKeyValue::kLatest);

  Alter<AppendResponse>(AppendProc, [](auto& reply, auto&) { reply.clear_newvalues(); });
  EXPECT_EQ(apiCommonAppend(&append, *table, false, true), -EINVAL);
  append.type = TYPE_DELETE_COLUMNS_ASYNC;
  EXPECT_EQ(apiCommonAppend(&append, *table, false, true), EINVAL);
}

// The key's length shifts the row within the words of the checksum, which the server verifies.
TEST_F(RowOpsTest, OfRacingCheckAndPutsOneWins) {
  Open();
  std::vector<std::future<bool>> racers;
  for (const char* value : {"0", "1", "2", "3"}) {
    racers.push_back(std::async(std::launch::async, [=, this] {
      OneCell put(TYPE_PUT_ROW, "fives", value);
      // No value is given, so the check holds while the cell does not exist, which is true for the
      // first racer alone.
      EXPECT_EQ(apiCommonCheckAndPutOrDeleteRPC(&put, *table, true, "fives", {1, "q"}), 0);
      return put.getStatus();
    }));
  }
  std::string winners;
  for (int i = 0; i < 4; ++i) winners += racers[i].get() ? std::to_string(i) : "";
  // Racer i writes the digit i, so the stored value names the winner. Two winners would give two
  // digits, and none an empty string; neither equals one stored digit.
  EXPECT_EQ(winners, Stored("fives"));

  OneCell erase(TYPE_DELETE_ROW, "fives", std::nullopt);
  // This time the check asks for the winner's value, and holds.
  EXPECT_EQ(apiCommonCheckAndPutOrDeleteRPC(&erase, *table, true, "fives", {1, "q", winners}), 0);
  EXPECT_EQ(Stored("fives"), "none");
  OneCell buffered(TYPE_PUT_ROW_BUFFERED, "fives", "x");
  EXPECT_EQ(apiCommonCheckAndPutOrDeleteRPC(&buffered, *table, true, "fives", {1, "q"}), -EINVAL);
}

TEST_F(RowOpsTest, AConditionalUpdateJudgesItsRow) {
  Open();
  OneCell put(TYPE_PUT_ROW, "a", "1");
  KivoCRowConstraint column;
  column.addColumn("f", "q").id = 1;
  const auto update = [&] {
    ApiCommonPut* const puts[] = {&put};
    return apiCommonUpdateAndGetRPC(puts, *table, true, "a", {&column, /*checkForNonExist=*/true});
  };
  // EAGAIN and ERANGE are tried 16 times and then reported as EINVAL. EACCES comes through
  // unchanged after one try, EIO as EINVAL after one.
  for (const auto& [status, expected, tries] : {std::tuple(EAGAIN, EINVAL, 16),
                                                {ERANGE, EINVAL, 16},
                                                {EACCES, EACCES, 1},
                                                {EIO, EINVAL, 1}}) {
    AnswerRows([code = status](std::string_view) { return code; });
    // The counter runs on through the test, so the tries are a difference.
    const uint64_t before = Calls(UpdateAndGetProc);
    EXPECT_EQ(update(), expected);
    EXPECT_EQ(Calls(UpdateAndGetProc) - before, tries);
  }
  AnswerRows({});
  EXPECT_EQ(update(), 0);
  // The status is the reverse of a check-and-put's: the first update finds no cell, stores "1" and
  // gets 0; the second finds that cell and gets 1.
  EXPECT_FALSE(put.getStatus());
  EXPECT_EQ(Stored("a"), "1");
  EXPECT_EQ(update(), 0);
  EXPECT_TRUE(put.getStatus());  // the condition failed

  const uint64_t before = Calls(UpdateAndGetProc);
  // A family without an id can't be encoded, so the call fails before anything is sent.
  put.rc.columnFamilies[0].id = 0;
  EXPECT_EQ(update(), EINVAL);
  EXPECT_EQ(Calls(UpdateAndGetProc), before);
}

TEST_F(RowOpsTest, TablesAreMadeByPathAndMarked) {
  Open();
  Fid made;
  const auto create = [&](const char* path, std::optional<std::span<const StringRef>> splits = {}) {
    return apiCommonCreateTable(*client, path, &made, nullptr, 0755, nullptr, nullptr, splits);
  };
  // In turn: a path that is not absolute, one without a name, one whose parent is a table, one
  // whose parent is missing, and one already in use.
  EXPECT_EQ(create("plain"), EINVAL);
  EXPECT_EQ(create("/"), EINVAL);
  EXPECT_EQ(create("/t/inside"), EINVAL);
  EXPECT_EQ(create("/no/table"), ENOENT);
  EXPECT_EQ(create("/t"), EEXIST);
  const StringRef splits[] = {"g", "p"};
  ASSERT_EQ(create("/u", splits), 0);
  // Two split keys make three tablets: before "g", from "g" to "p", and from "p" on.
  EXPECT_EQ(tables.TabletsOf(tables.Find("/u")).size(), 3);

  ObjectStoreTableAttrs attrs;
  attrs.set_preparefordeletetimestamp(7);
  S3BucketVnInfo versions;
  versions.set_corsvn("2");
  EXPECT_EQ(apiCommonModifyTableAttrOLT(*client, made), 0);
  EXPECT_EQ(apiCommonUpdateObjectStoreAttrs(*client, made, attrs), 0);
  EXPECT_EQ(apiCommonUpdateS3BucketVn(*client, made, versions, nullptr), 0);
  // Read after all three changes, so that one which wiped out another's attribute would show.
  const TableAttr attr = tables.SchemaOf(tables.Find("/u"))->attr;
  EXPECT_TRUE(attr.isolt());
  EXPECT_EQ(attr.preparefordeletetimestamp(), 7);
  EXPECT_EQ(attr.s3bucketvninfo().corsvn(), "2");
}

}  // namespace
}  // namespace kivo::fs::test
