// A gateway's use of tables: it knows the installed headers and messages, and links the library.
//
//   libdb_program PATH ROWS
//
// Puts so many rows, "k00000007" with the value "7", into family "f" of the table, and one change
// into the stream /changes.
#include <libdb.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <string>
#include <vector>

#include "fs/proto/dbserver.pb.h"

using namespace kivo::fs;  // NOLINT: this program is about nothing else

// Writes rows and one stream record through the installed library and exits at the first answer
// that isn't the expected one. main checks the connection, the table and its family, then puts
// half of the rows singly and the others in one batch whose callbacks go to Count. Flush has to
// come before the counters are read. KeepChange then sends its record through the streams calls
// and adds the answer to the same counters.
#define REQUIRE(condition)                                      \
  if (!(condition)) {                                           \
    fprintf(stderr, "line %d: not %s\n", __LINE__, #condition); \
    _Exit(1);                                                   \
  }

namespace {

// Atomic, as callbacks may run on other threads.
std::atomic<int> numStored, numFailed;

void Count(void*, int err) { ++(err == 0 ? numStored : numFailed); }

// Holds a row together with the buffers that its vectors point into. It must not be copied or
// moved after construction, which is why main keeps rows in a deque.
struct Row {
  Row(int number, int family) {
    snprintf(key, sizeof key, "k%08d", number);
    const std::string value = std::to_string(number);
    // The length 13 is given because the literal contains zero bytes, at which a plain C string
    // would end. One byte with the value's length follows, then the value: for 7 that makes 13 + 1
    // + 1 = 15 bytes.
    block = std::string("\x84\x01\0q\x90\x05\0\0\0\0\0\0\0", 13) + char(value.size()) + value;
    vectors[0] = {key, 9};
    vectors[1] = {block.data(), block.size()};
    crow.set_compressedkeylength(9);
    // Covers the key and the block, so 9 + 15 = 24 for the value 7. The vectors must add up to it.
    crow.set_payloadlength(9 + block.size());
    crow.add_families()->set_id(family);
    crow.mutable_families(0)->set_length(block.size());
  }
  // The entry borrows from the Row, which has to live until its callback has come.
  MultiPutOne Entry() { return {&crow, vectors, 2, &Count, nullptr}; }

  char key[16];
  std::string block;
  iovec vectors[2];
  CompressedRow crow;
};

void KeepChange(const char* topic) {
  streams_producer_t producer;
  REQUIRE(CreateChangelogProducer(nullptr, &producer) == 0);
  ColumnFamily family;
  family.set_id(1);
  TableUpstreamDesc ours, theirs;
  ours.set_tableuuid("ours");
  theirs.set_tableuuid("theirs");
  const auto match = [&](const TableUpstreamDesc& table, uint32_t* uniq) {
    return MatchAndPossiblyCreateTopic(producer, topic, &family, 1, &table, false, nullptr, uniq);
  };
  uint32_t made = 0, found = 0;
  // The second call must find the topic of the first and report the same number.
  REQUIRE(match(ours, &made) == 0 && match(ours, &found) == 0 && made != 0 && found == made);
  // A topic belongs to one upstream table, so another one is refused.
  REQUIRE(match(theirs, nullptr) == EEXIST);
  const CDCInfo empty;
  REQUIRE(MatchAndPossiblyCreateTopic(producer, topic, &family, 1, &ours, false, &empty, &found) ==
          EINVAL);

  streams_topic_partition_t partition;
  streams_producer_record_t record;
  REQUIRE(streams_topic_partition_create(topic, 0, &partition) == 0);
  REQUIRE(streams_producer_record_create(partition, nullptr, 0, "change", 6, &record) == 0);
  // Without captures, the lambda converts to the function pointer that the C interface takes.
  const auto count = [](int32_t err, void*, int, int64_t, void*) { Count(nullptr, err); };
  REQUIRE(streams_producer_send(producer, record, count, nullptr) == 0);
  // Destroying the producer has to deliver what is still queued, since main checks the counter
  // right afterwards. The record and the partition are released after it.
  REQUIRE(streams_producer_destroy(producer) == 0);
  REQUIRE(streams_producer_record_destroy(record) == 0);
  REQUIRE(streams_topic_partition_destroy(partition) == 0);
}

}  // namespace

int main(int argc, char** argv) {
  REQUIRE(argc == 3 && !GetClientStats());
  const int numRows = atoi(argv[2]);
  hdfsFS fs = hdfsConnect("default", 0);
  KivClient* client = GetClientOfFS(fs);
  REQUIRE(client && GetClientStats());
  int err;
  REQUIRE(!OpenTable(client, "/", &err) && err == EINVAL);
  InodePlus* table = OpenTable(client, argv[1], &err);
  REQUIRE(table && err == 0 && !IsSkarel(table));

  const int family = GetFamilyId(client, table, "f");
  // An unknown family is reported as 0, not as an error.
  REQUIRE(family == 1 && GetFamilyId(client, table, "none") == 0);
  ColumnFamilyScanResponse families;
  REQUIRE(ListColumnFamily(client, table, &families) == 0 && families.cfattrlist_size() == 1);
  GetTableSchemaResponse schema;
  REQUIRE(GetTableAttr(client, table, &schema) == 0);
  REQUIRE(schema.tablefid().cinum() == GetPrimaryFid(table)->cinum());

  // Half of them one by one, without callbacks; the others together, with two that don't count.
  std::deque<Row> rows;
  std::vector<MultiPutOne> together;
  for (int i = 0; i < numRows + 2; ++i) {
    Row& row = rows.emplace_back(i, family);
    // With 5 rows, 0, 2 and 4 go singly, and 1 and 3 go together with the extra rows 5 and 6. So
    // numStored must become 5 / 2 = 2.
    if (i % 2 == 0 && i < numRows) {
      REQUIRE(PutRow(client, table, 1, &row.crow, row.vectors, 2, false, nullptr, nullptr) == 0);
    } else {
      together.push_back(row.Entry());
    }
  }
  // The first extra row now has 8 bytes of key where its header says 9. It fails, and so does the
  // row behind it, while those before it are stored.
  rows[numRows].vectors[0].iov_len--;
  REQUIRE(PutMultiRows(client, table, 2, together.data(), together.size(), false, true) == EINVAL);
  REQUIRE(Flush(client, table, 2) == 0);
  REQUIRE(numStored == numRows / 2 && numFailed == 2);
  KeepChange("/changes:t");
  REQUIRE(numStored == numRows / 2 + 1 && numFailed == 2);
  REQUIRE(CloseInode(client, table, true) == 0);
  return hdfsDisconnect(fs);
}
