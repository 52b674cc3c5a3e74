/*
 * Follows rows out and back: puts are encoded, compared with literal bytes or read by the test
 * library's decoder, and turned into cells again by KivoCResult. The tests of cells share Encode,
 * which gives the families their ids, sorts the put and collects the key and the encoded families
 * in one string. Further tests cover the names that a result takes from a schema, and the index
 * puts whose columns turn into actions.
 */
#include "fs/client/fileclient/cc/client/test_table.h"
#include "fs/client/fileclient/cc/putbuffer/bulk_load_row.h"
#include "fs/client/fileclient/cc/tablerows/index_put.h"
#include "fs/client/fileclient/cc/tablerows/put.h"
#include "testing/rows/binary_row.h"

namespace kivo::fs::test {
namespace {

namespace rows = standin::rows;
using namespace std::string_literals;

// The key and the families of a put whose families have their names' first digits as ids.
std::string Encode(KivoCPut& put, CompressedRow* crow, BulkLoadRow* brow = nullptr) {
  for (KivoCColumnFamily& family : put.rc.columnFamilies) family.id = family.family[0] - '0';
  put.rc.Sort(put.type);
  struct Out {
    std::string bytes;
    uint64_t count;
  } out{std::string(put.key), put.key.size()};
  RowColEncoder encoder;
  encoder.Init(
      [](void* arg, const char* data, size_t length) {
        Out& to = *static_cast<Out*>(arg);
        // `count` is kept equal to the string's length, key included, because encodeRow is given
        // both its value and its address.
        to.count = to.bytes.append(data, length).size();
      },
      &out);
  if (crow) crow->set_compressedkeylength(put.key.size());
  // A failure becomes a plain word, so tests can compare it like any other outcome.
  return put.encodeRow(crow, brow, &encoder, out.count, &out.count, false) == 0 ? out.bytes
                                                                                : "failed";
}

TEST(Cells, AreEncodedAsTheirMutationsTypeAsks) {
  // The s suffix matters: these strings hold zero bytes, at which one made from a plain literal
  // would end. This is 5 in eight bytes, lowest first.
  const std::string five = "\x05\0\0\0\0\0\0\0"s;
  const std::string column = "\x84\x01\0q"s;
  const struct {
    char type;
    // An empty one asks for the delete of the family, and the expected bytes then lack the
    // `column` part.
    StringRef qualifier;
    int64_t ts;
    bool deleteColumn;
    std::string bytes;
  } cases[] = {
      {1, "q", INT64_MAX, false, column + "\x90\xff\xff\xff\xff\xff\xff\xff\x7f\x01v"},
      {1, "q", 5, true, column + "\x81" + five},
      {24, "q", 5, true, column + "\x81" + five},
      {28, "q", 5, true, column + "\x94" + five},
      {24, "", 5, true, "\x81" + five},
  };
  for (const auto& one : cases) {
    KivoCPut put(one.type, "");
    ASSERT_EQ(put.addCell("1", one.qualifier, "v", one.ts, one.deleteColumn), 0);
    CompressedRow crow;
    EXPECT_EQ(Encode(put, &crow), one.bytes);
    // The key is empty, so the single family is as long as all the bytes.
    EXPECT_EQ(crow.families(0).length(), one.bytes.size());
  }
}

// Within a column the deletes go first, then the values, each group newest first: 300, a delete at
// 150 and 400 are sent as the delete, 400, 300. Two values for the same time are cut to one in the
// TYPE_PUT_ROW_ASYNC case, while TYPE_PUT_ROW sends both in the order in which they were added.
TEST(Cells, OfOneColumnShareItAndWhatDeletesStandsFirst) {
  using rows::Token;
  constexpr auto kAll = Token::kDeleteAll, kExact = Token::kDeleteExact;
  struct Cell {
    int64_t ts;
    StringRef value;  // null: a delete
  };
  const auto v = [](int64_t ts, std::string value) { return Token{Token::kValue, {ts}, value}; };
  const struct {
    char type;
    std::vector<Cell> added;
    std::vector<Token> sent;
  } cases[] = {
      {TYPE_DELETE_VERSIONS_ASYNC, {{100, {}}, {200, {}}}, {{kExact, {200}}, {kExact, {100}}}},
      {TYPE_DELETE_COLUMNS_ASYNC, {{100, {}}, {200, {}}}, {{kAll, {200}}, {kAll, {100}}}},
      {TYPE_PUT_ROW_ASYNC,
       {{300, "new"}, {150, {}}, {400, "newer"}},
       {{kAll, {150}}, v(400, "newer"), v(300, "new")}},
      // Of two values for one version the one that was added last counts.
      {TYPE_PUT_ROW_ASYNC,
       {{INT64_MAX, "first"}, {7, "other"}, {INT64_MAX, {}}, {INT64_MAX, "last"}},
       {{kAll, {INT64_MAX}}, v(INT64_MAX, "last"), v(7, "other")}},
      {TYPE_PUT_ROW, {{5, "one"}, {5, "two"}}, {v(5, "one"), v(5, "two")}},
  };
  for (const auto& one : cases) {
    KivoCPut put(one.type, "");
    for (const Cell& cell : one.added) {
      // A null pointer marks the delete, not a length of zero, so an empty value could still be
      // told from it.
      ASSERT_EQ(put.addCell("1", "q", cell.value, cell.ts, !cell.value.data()), 0);
    }
    // Added last but sorted first, so the column under test has to be the second one, with its
    // cells still together.
    ASSERT_EQ(put.addCell("1", "p", {}, 1, true), 0);
    CompressedRow crow;
    rows::BinaryRow row;
    ASSERT_TRUE(rows::DecodeRow(Encode(put, &crow), &row));
    ASSERT_EQ(row.columns.size(), 2);
    // The type is a char; as an int it is printed as a number when a case fails.
    EXPECT_EQ(row.columns[1], (rows::Column{"q", one.sent})) << int{one.type};
  }
}

TEST(Cells, ComeBackSortedByFamilyQualifierAndNewestFirst) {
  KivoCPut put(TYPE_PUT_ROW_ASYNC, "key");
  // In one column the newer time leads (9 before 3), a prefix comes before the longer name, and
  // 0x80 follows 0x7f, which holds only if bytes are compared as unsigned.
  const std::tuple<StringRef, StringRef, int64_t> sorted[] = {{"1", "a", 9},    {"1", "a", 3},
                                                              {"1", "ab", 4},   {"1", "\x7f", 4},
                                                              {"1", "\x80", 4}, {"2", "a", 7}};
  // Each index once, out of order, so that the sorted outcome cannot come from the order of
  // adding.
  for (const int i : {5, 4, 1, 3, 0, 2}) {
    const auto& [family, qualifier, ts] = sorted[i];
    // The qualifier serves as the value too, so the check below can tell from `cell.value` which
    // column came back.
    ASSERT_EQ(put.addCell(family, qualifier, qualifier, ts), 0);
  }
  CompressedRow crow;
  std::string bytes = Encode(put, &crow);
  EXPECT_LE(bytes.size(), RowSizeEstimate(put));
  // The key is given here because extractResult of a CompressedRow fills only the families.
  KivoCResult row({}, {}, "key");
  ASSERT_EQ(row.extractResult(bytes.data(), &crow), 0);
  KivoCCell cell;
  for (size_t i = 0; i < std::size(sorted); ++i) {
    ASSERT_EQ(row.getCellAt(i, &cell), 0);
    EXPECT_EQ(std::tuple(std::to_string(cell.familyId), cell.value, cell.ts), sorted[i]);
  }
  // Six cells have positions 0 to 5, so 6 is the first one beyond.
  EXPECT_EQ(row.getCellAt(std::size(sorted), &cell), ERANGE);
  // "ab" exists, but in family 1.
  EXPECT_EQ(row.getCell(2, "ab", &cell), ENOENT);

  BulkLoadRow brow;
  // The same put must give the same bytes whichever of the two indexes is filled beside them.
  EXPECT_EQ(Encode(put, nullptr, &brow), bytes);
  ASSERT_EQ(brow.nFam, 2);
  // The oldest and the newest time of family 1, whose cells have 9, 3, 4, 4 and 4.
  EXPECT_EQ(brow.famInfos[0].timeRange, (DBTimeRange{3, 9}));
  EXPECT_EQ(brow.famInfos[1].len, crow.families(1).length());

  // A cell without a time may get any, whatever those beside it have.
  ASSERT_EQ(put.addCell("2", "b", "v", INT64_MAX), 0);
  BulkLoadRow untimed;
  ASSERT_NE(Encode(put, nullptr, &untimed), "failed");
  EXPECT_EQ(untimed.famInfos[1].timeRange, (DBTimeRange{INT64_MIN, INT64_MAX}));

  // One byte short: the first family still ends inside the payload, the second does not, so just
  // the first is left.
  crow.set_payloadlength(bytes.size() - 1);
  EXPECT_EQ(row.extractResult(bytes.data(), &crow), -EINVAL);
  EXPECT_EQ(row.getNumFam(), 1);
}

TEST(Cells, APutKnowsWhatTheEncoderWouldRefuse) {
  const std::string longest(65535, 'q');
  const std::string tooLong = longest + "q";
  // 65535 bytes is the longest qualifier that passes; one more fails.
  const std::tuple<char, StringRef, bool> cases[] = {
      {1, longest, true}, {1, tooLong, false}, {24, "a", true}, {24, "", false}};
  for (const auto& [type, qualifier, isGood] : cases) {
    KivoCPut put(type, "k");
    // With this column beside it an empty qualifier of type 24 is refused, though the first test
    // encodes one that stands alone.
    ASSERT_EQ(put.addCell("1", "b", {}, 1, true), 0);
    ASSERT_EQ(put.addCell("1", qualifier, {}, 1, true), 0);
    CompressedRow crow;
    // Asked before encoding; the two answers must agree in each case.
    EXPECT_EQ(put.CanBeEncoded(), isGood);
    EXPECT_EQ(Encode(put, &crow) != "failed", isGood);
  }
}

TEST(Cells, ALongChainIsCompletedWithoutRecursionThoughEachIsDestroyed) {
  static int completed;
  // A static outlives the test, so a repeated run has to start again from zero. It is static so
  // that the callback below needs no capture and converts to a plain function pointer.
  completed = 0;
  KivoCPut* first = nullptr;
  // Deep enough that a call within a call for each put would be likely to exhaust the stack.
  for (int i = 0; i < 200'000; ++i) {
    auto* put = new KivoCPut(TYPE_PUT_ROW_ASYNC, "k");
    // Each new put goes in front and points to the former first.
    put->setNext(std::exchange(first, put));
    put->setCallBackParam(put);
    put->setCallBackMethod([](int status, void* self) {
      completed += status == EIO;
      // The put is gone once its callback returns, so whoever walks the chain must have read the
      // next pointer before.
      delete static_cast<KivoCPut*>(self);
    });
  }
  first->callBack(EIO);
  EXPECT_EQ(completed, 200'000);
}

TEST(Result, OfAGetShowsNoFamilyDeleteAndNothingBeyondTheReply) {
  // Nine bytes that hold nothing but the delete of a family.
  std::string bytes = "\x81\x05\0\0\0\0\0\0\0"s;
  GetResponse::Row answer;
  answer.add_values()->set_id(1);
  answer.mutable_values(0)->set_length(bytes.size());
  KivoCResult row;
  EXPECT_EQ(row.extractResult({bytes.data(), bytes.size()}, answer), 0);
  EXPECT_EQ(row.getCellCount(), 0);
  // Now the family would span bytes 1 to 10 of a reply of 9.
  answer.set_offset(1);
  EXPECT_EQ(row.extractResult({bytes.data(), bytes.size()}, answer), -EINVAL);

  // The same bytes read as change data keep the delete. No key length is set, so the families
  // begin at byte 0.
  CompressedRow crow;
  *crow.mutable_families() = answer.values();
  ASSERT_EQ(row.extractResult(bytes.data(), &crow), 0);
  EXPECT_TRUE(row.getKeyValue(0, 0)->isDelete);
}

using ResultNames = TableTest;

TEST_F(ResultNames, ANewFamilyCostsARefreshAndAnUnknownOneFails) {
  Open();
  // Taken before the change, so it lacks the new family and the lookup has to go on to the table.
  SchemaRef cache = table->schema();
  tables.ChangeSchema(fid, [](standin::Schema& schema) {
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_name("new");
    EXPECT_EQ(standin::AddFamily(&schema, family), 0);
  });
  KivoCResult row;
  row.columnFamilies = {KivoCColumnFamily({}, 1), KivoCColumnFamily({}, 2)};
  ASSERT_EQ(row.populateFamilyNames(*table, &cache), 0);
  // With the cache and the table's schema let go, the names can still be read only because the
  // result holds the schema itself.
  cache.reset();
  table->ResetTable();
  EXPECT_EQ(row.columnFamilies[0].family, "f");
  EXPECT_EQ(row.columnFamilies[1].family, "new");
  // No schema has this id, so even the refresh does not help.
  row.columnFamilies[1].id = 9;
  EXPECT_EQ(row.populateFamilyNames(*table), ENOMEM);
}

std::string TextOf(const BraskRowInfo& info) {
  using std::to_string;
  // Actions that are set to 0 print as "actions: 0", those never set as nothing; the cases below
  // rely on the difference.
  std::string text = info.has_actions() ? "actions: " + to_string(info.actions()) : "";
  if (info.has_objsize()) text += " objsize: " + to_string(info.objsize());
  if (const uint64_t time = info.objlockretentiontime()) text += " until: " + to_string(time);
  if (info.isobjectpart()) text += " part";
  if (info.has_chkqual()) text += " check: " + info.chkqual() + "=" + info.chkvalue();
  return text;
}

TEST(IndexPut, ColumnsBecomeActions) {
  // 1024 in eight bytes, highest first, unlike the times in encoded cells.
  const std::string number = "\0\0\0\0\0\0\x04\0"s;
  // Case matters: inProgress sets an action, inprogress does not. A tv of 5 asks for a check
  // against 4, and a tv of 1 for one against an empty value.
  const struct {
    StringRef qualifier;
    // Having no value differs from an empty one: an empty tv is an error.
    std::optional<StringRef> value;  // none: a delete
    std::string info;
    // Zero when the column becomes an action alone, as byPassGov does, or when it is refused.
    int cells = 1;
    int err = 0;
  } cases[] = {
      {"size", number, "actions: 0 objsize: 1024"},
      {"olr", number, "actions: 128 until: 1024"},
      {"olr", {}, "actions: 256"},
      {"inProgress", "x", "actions: 4"},
      {"inProgress", {}, "actions: 8"},
      {"inprogress", "x", ""},
      {"dm", {}, ""},
      {"olm", "c", "actions: 512"},
      {"olm", "g", "actions: 1024"},
      {"olm", {}, "actions: 0"},
      {"objPart", "x", "actions: 0 part"},
      {"tv", "5", "actions: 32 check: tv=4"},
      {"tv", "1", "actions: 32 check: tv="},
      {"byPassGov", "x", "actions: 32768", 0},
      {"size", "short", "", 0, EINVAL},
      {"tv", "", "", 0, EINVAL},
  };
  for (const auto& one : cases) {
    KivoCPut put(TYPE_PUT_ROW_ASYNC, "k");
    put.MakeBraskRequest();
    EXPECT_EQ(put.addCell("f", one.qualifier, one.value.value_or(""), 18, !one.value), one.err);
    CompressedRow crow;
    put.AddBraskActionToCompressedRow(&crow, "k");
    EXPECT_EQ(TextOf(crow.braskrowinfo()), one.info) << one.qualifier;
    EXPECT_EQ(put.getNumCells(), one.cells) << one.qualifier;
  }
}

TEST(IndexPut, AVersionIdGetsRoomInTheKeyOnceAndComesBackInAResult) {
  KivoCPut put(TYPE_PUT_ROW_ASYNC, "photo");
  put.setGenerateVersionId(true);
  // Before MakeBraskRequest the flag leaves the key as it is.
  EXPECT_EQ(put.getKey(), "photo");
  put.MakeBraskRequest();
  put.setGenerateVersionId(true);
  put.setGenerateVersionId(true);
  // The suffix and ten zero bytes appear once, though the flag was set twice since the request was
  // made.
  EXPECT_EQ(put.getKey(), "photo#W" + std::string(10, 0));

  BraskPutResponse reply;
  put.ProcessBraskPutResponse(reply, 3);
  // A reply without a version id makes no result.
  EXPECT_EQ(put.result, nullptr);
  reply.set_versionid("v1");
  put.ProcessBraskPutResponse(reply, 3);
  EXPECT_EQ(put.result->braskVersionId, "v1");
  EXPECT_EQ(put.result->schemaVn, 3);
}

}  // namespace
}  // namespace kivo::fs::test
