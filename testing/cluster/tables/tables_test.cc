#include "testing/cluster/tables/tables.h"

#include <gtest/gtest.h>

#include "fs/common/compress/checksum.h"
#include "testing/frame_client.h"
#include "testing/rows/binary_row.h"
#include "testing/rows/document.h"

namespace kivo::fs::standin {
namespace {

using rows::Named;
using rows::Token;
using Statuses = std::vector<int>;

// Serves both for what is written and for what is expected back, so the order of the tokens counts
// in a comparison.
std::string Cells(std::vector<Token> tokens) {
  return rows::EncodeRow({.columns = {{"q", std::move(tokens)}}});
}
Token Value(int64_t time, std::string value) { return {Token::kValue, {time}, std::move(value)}; }

FilterMsg Filter(const char* id, const google::protobuf::MessageLite& own) {
  FilterMsg filter;
  filter.set_id(id);
  filter.set_serializedstate(own.SerializeAsString());
  return filter;
}

class TableServer : public testing::Test {
 protected:
  void Make(const Tables::Options& options) {
    table_ = tables_.AddTable("/t", options);
    tablet_ = tables_.TabletsOf(table_)[0].fid;
  }

  // Takes the request by value because it writes the tablet's fid into it. Only the call itself is
  // checked here; a status inside the reply is left to the caller.
  template <class Reply, class Request>
  Reply Ask(int procedure, Request request, const std::string& data = "") {
    tablet_.Put(request.mutable_tablet());
    Reply reply;
    Payload received;
    EXPECT_EQ(client_.Call(kTableServers, procedure, request, &reply, Payload(data), &received), 0);
    data_ = received.text();
    return reply;
  }

  // The payload length and checksum cover key, block and trailer, the family's length the block
  // alone. A key of 1 byte with a block of 10 and no trailer gives 1, 11 and 10. The bytes must be
  // sent in the order in which the rows were described.
  static std::string Describe(const std::string& key, const std::string& block, CompressedRow* row,
                              const std::string& trailer = "") {
    const std::string bytes = key + block + trailer;
    row->set_compressedkeylength(key.size());
    row->set_payloadlength(bytes.size());
    row->set_crc(XorCrc32::Compute(bytes.data(), bytes.size()));
    row->add_families()->set_id(1);
    row->mutable_families(0)->set_length(block.size());
    return bytes;
  }

  // The statuses of the rows, or that of the request.
  Statuses Put(const std::vector<std::pair<std::string, std::string>>& rows) {
    PutRequest request;
    std::string data;
    for (const auto& [key, block] : rows)
      data += Describe(key, block, request.add_compressedrows());
    const auto reply = Ask<PutResponse>(PutProc, request, data);
    // Negated, so that a refusal of the whole request cannot be mistaken for the status of a
    // single row.
    if (reply.status()) return {-reply.status()};
    return {reply.row_status().begin(), reply.row_status().end()};
  }

  // A row that does not exist is no error: both statuses are 0 and the result is empty.
  std::string Get(const std::string& key, const RowConstraint& constraint = {}) {
    GetRequest request;
    request.add_keys()->set_key(key);
    *request.mutable_keys(0)->mutable_constraint() = constraint;
    const auto reply = Ask<GetResponse>(GetProc, request);
    EXPECT_EQ(reply.status() + reply.rows(0).row_status(), 0);
    return data_;
  }

  // The keys of one reply, then ">" and its next key, if any; or its status.
  std::string Scan(const std::string& start, const std::string& end, uint32_t bytes,
                   const FilterMsg& filter = {}) {
    ScanRequest request;
    request.set_startkey(start);
    request.set_endkey(end);
    request.set_bufsz(bytes);
    *request.mutable_filter() = filter;
    const auto reply = Ask<ScanResponse>(ScanProc, request);
    if (reply.status()) return std::to_string(reply.status());
    std::string keys;
    size_t at = 0;
    for (const ScanRow& row : reply.rows()) {
      keys += data_.substr(at, row.keylength());
      at += row.keylength() + row.values(0).length();
    }
    // The lengths in the reply must account for all the bytes that came with it.
    EXPECT_EQ(at, data_.size());
    return reply.has_nextkey() ? keys + ">" + reply.nextkey() : keys;
  }

  // Must stay ahead of the next two members, whose initializers use it.
  StandInCluster cluster_;
  Tables& tables_ = cluster_.tables();
  FrameClient client_{cluster_.server(0).port()};
  Fid table_;
  Fid tablet_;
  std::string data_;
};

TEST_F(TableServer, KeepsVersionsAndAppliesDeletesAtOnce) {
  Make({.maxVersions = 3});
  // A fixed clock gives the value sent without a time exactly 50.
  tables_.Configure([](TableSettings& s) { s.clock = [] { return 50; }; });
  ASSERT_EQ(Put({{"r", Cells({Value(1, "a"), Value(2, "b"), Value(3, "c")})},
                 {"r", Cells({Value(rows::kNoTime, "d")})}}),
            Statuses({0, 0}));
  RowConstraint all;
  all.set_maxversions(9);
  // Starts as a copy, so it also allows 9 versions. The upper bound is exclusive: 3 to 50 finds
  // the version at 3 but not the one at 50.
  RowConstraint range = all;
  range.set_mintimestamp(3);
  range.set_maxtimestamp(50);
  EXPECT_EQ(Get("r"), Cells({Value(50, "d")}));
  EXPECT_EQ(Get("r", all), Cells({Value(50, "d"), Value(3, "c"), Value(2, "b")}));
  EXPECT_EQ(Get("r", range), Cells({Value(3, "c")}));
  // The delete at 2 takes versions up to that time, here the one at 2; the one at 1 had already
  // gone as the fourth of at most three. Deletes leave no marker behind, so the value written at
  // time 1 in the same row survives.
  Put({{"r", Cells({{Token::kDeleteAll, {2}}, {Token::kDeleteExact, {50}}, Value(1, "late")})}});
  EXPECT_EQ(Get("r", all), Cells({Value(3, "c"), Value(1, "late")}));
  Put({{"r", rows::EncodeRow({.deletes = {{3}}})}});
  EXPECT_EQ(Get("r", all), "");
  EXPECT_TRUE(tables_.Rows(table_).empty());
}

TEST_F(TableServer, TellsWhereAScanGoesOnAndWhenATabletHasChanged) {
  Make({.splits = {"g"}});
  const std::string block = Cells({Value(5, "v")});
  tables_.Configure([](TableSettings& s) {
    s.rowStatus = [](std::string_view key) { return key == "e" ? EAGAIN : 0; };
  });
  // The tablet ends before "g", so that key is out of range. "d" has a block that cannot be
  // decoded and "e" is refused by the hook, which leaves a, b and c.
  EXPECT_EQ(
      Put({{"a", block}, {"b", block}, {"c", block}, {"d", "\x07"}, {"e", block}, {"g", block}}),
      Statuses({0, 0, 0, EINVAL, EAGAIN, ERANGE}));
  PrefixFilterProto prefix;
  prefix.set_prefix("b");
  // At least one row is returned however small the buffer, so a scan always advances.
  EXPECT_EQ(Scan("", "", 1), "a>b");
  EXPECT_EQ(Scan("", "", 32), "ab>c");
  // No row is left, but the tablet's end comes back as the next key, since the scan was to go on
  // past it. With "g" as the end key, there is none.
  EXPECT_EQ(Scan("d", "", 99), ">g");
  EXPECT_EQ(Scan("b", "g", 99), "bc");
  EXPECT_EQ(Scan("", "c", 32), "ab");
  EXPECT_EQ(Scan("", "", 99, Filter("e560ec58", prefix)), "b>g");
  EXPECT_EQ(Scan("", "", 99, Filter("be2b7415", prefix)), "22");

  ASSERT_TRUE(tables_.Split(table_, "b"));
  EXPECT_EQ(Scan("", "", 99), "a>b");
  EXPECT_EQ(Scan("b", "", 99), "34");
  tablet_ = tables_.TabletsOf(table_)[1].fid;
  // The first merge takes the tablet at "g" into the one at "b", the second takes that into the
  // first and so retires the fid in tablet_.
  ASSERT_TRUE(tables_.Merge(table_, "b") && tables_.Merge(table_, "a"));
  EXPECT_EQ(Scan("b", "", 99), "116");
  const Fid before = tables_.TabletsOf(table_)[0].fid;
  tables_.MoveTablet(table_, "a");
  tablet_ = tables_.TabletsOf(table_)[0].fid;
  EXPECT_NE(tablet_.cid, before.cid);
  EXPECT_EQ(Scan("", "", 99), "abc");
  tables_.AddTable("/t");
  EXPECT_EQ(Put({{"a", block}}), Statuses({-ESTALE}));
}

TEST_F(TableServer, CountsBigEndian) {
  Make({});
  // Read big-endian this is 256, so adding -1 gives 255; read little-endian it would be 2 to the
  // 48th. The explicit length keeps the zero bytes.
  Put({{"r", Cells({Value(5, std::string("\0\0\0\0\0\0\1\0", 8))})}});
  IncrementRequest request;
  request.set_key("r");
  Qualifier* cell = request.mutable_constraint()->add_qualifiers();
  cell->set_family(1);
  cell->add_qualifiers("q");
  request.add_amount(-1);
  EXPECT_EQ(Ask<IncrementResponse>(IncrementProc, request).cells(0).newvalue(), 255);
  EXPECT_EQ(tables_.Cell(table_, "r", 1, "q"), std::string("\0\0\0\0\0\0\0\xff", 8));
}

// Gives all fields the times that a client's setters do.
rows::Field Set(rows::Field field) {
  // A delete mark carries its own time in `deleted`, and is returned untouched.
  if (field.marksDelete()) return field;
  field.created = field.updated = rows::kParentTime;
  for (rows::Field& child : field.children) child = Set(child);
  return field;
}

TEST_F(TableServer, MergesProjectsAndJudgesDocuments) {
  TableAttr json;
  json.set_json(true);
  Make({.attr = json});
  const auto n = [](int number) { return rows::Number(rows::kInt64, number); };
  const auto bytes = [](std::vector<rows::Field> fields) {
    return rows::EncodeDoc({.root = Set(rows::Map(std::move(fields)))}).value();
  };
  const auto read = [&](const RowConstraint& constraint = {}) {
    rows::Doc doc;
    EXPECT_TRUE(rows::DecodeDoc(Get("r", constraint), &doc) && doc.stamp);
    return Plain(doc.root);
  };
  // Deletes x alone: the second put is merged field by field, so y and b stay and z is added.
  const rows::Field gone = {.kind = rows::kNull, .deleted = rows::kParentTime};
  Put({{"r",
        bytes({Named("a", rows::Map({Named("x", n(1)), Named("y", n(2))})), Named("b", n(3))})},
       {"r", bytes({Named("a", rows::Map({Named("x", gone), Named("z", n(4))}))})}});
  EXPECT_EQ(read(), rows::Map({Named("a", rows::Map({Named("y", n(2)), Named("z", n(4))})),
                               Named("b", n(3))}));
  RowConstraint some;
  some.add_qualifiers()->set_family(1);
  some.mutable_qualifiers(0)->add_qualifiers("a.z");
  EXPECT_EQ(read(some), rows::Map({Named("a", rows::Map({Named("z", n(4))}))}));

  // Sets b to 9 if the field is at most the limit. Returns the condition's status.
  const auto update = [&](const char* path, int limit) {
    BinaryComparatorProto operand;
    operand.set_comparable(bytes({Named("X", n(limit))}));
    ConditionFilterProto condition;
    condition.set_familyid(1);
    condition.set_fieldpath(path);
    condition.mutable_filtercomparator()->set_compareop(LESS_OR_EQUAL);
    ComparatorProto* comparator = condition.mutable_filtercomparator()->mutable_comparator();
    comparator->set_name("45a94888");
    comparator->set_serializedcomparator(operand.SerializeAsString());
    const std::string filter = Filter("8cbdcd12", condition).SerializeAsString();
    UpdateAndGetRequest request;
    auto* row = request.add_rows();
    // The filter travels behind the block as the trailer, and this length tells where it begins.
    row->set_filtermsglength(filter.size());
    const std::string data = Describe("r", bytes({Named("b", n(9))}), row->add_mutations(), filter);
    return Ask<UpdateAndGetResponse>(JsonUpdateAndGetProc, request, data)
        .rows(0)
        .condition_status();
  };
  // a.z is 4, so a limit of 3 fails, and a field that was deleted fails whatever the limit. Both
  // leave b at 3; only 4 <= 4 lets the mutation through.
  EXPECT_EQ(update("a.z", 3), 1);
  EXPECT_EQ(update("a.x", 9), 1);
  EXPECT_EQ(read().Find("b")->number, 3);
  EXPECT_EQ(update("a.z", 4), 0);
  EXPECT_EQ(read().Find("b")->number, 9);
  // The length is given because the first byte is zero, where a C string would end.
  Put({{"r", std::string("\x00\x14\x00", 3)}});
  EXPECT_EQ(Get("r"), "");
}

}  // namespace
}  // namespace kivo::fs::standin
