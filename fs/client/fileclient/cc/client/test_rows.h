// Rows for the tests and benchmarks of tables: each has one cell, in column "q" of family 1.
#pragma once

#include <functional>
#include <future>
#include <map>
#include <string>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/putbuffer/put.h"
#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "testing/rows/binary_row.h"

namespace kivo::fs::test {

using Rows = std::vector<std::pair<std::string, std::string>>;  // keys and values

// "k00000042"
inline std::string KeyOf(int number) {
  char key[16];
  // Eight digits with leading zeros keep the byte order of keys the same as that of numbers from 0
  // to 99999999.
  snprintf(key, sizeof key, "k%08d", number);
  return key;
}

inline std::string BlockOf(const std::string& value, int64_t time = INT64_MAX) {
  return standin::rows::EncodeRow({.columns = {{"q", {{.time = {time}, .value = value}}}}});
}

inline std::string ValueOf(StringRef block) {
  standin::rows::BinaryRow row;
  // Anything but a decodable row of exactly one column yields the text "(no cell)", so a test
  // fails on comparison instead of reading past the end.
  const bool isSound = standin::rows::DecodeRow(block, &row) && row.columns.size() == 1;
  return isSound ? row.columns[0].tokens[0].value : "(no cell)";
}

// A row as a gateway has it.
struct EncodedRow {
  // The payload is the key followed by the block, and the family covers what the key leaves: a key
  // of 9 bytes and a block of 30 give a payload of 39 and a family of 30.
  EncodedRow(const std::string& key, const std::string& value) : bytes(key + BlockOf(value)) {
    crow.set_compressedkeylength(key.size());
    crow.set_payloadlength(bytes.size());
    FamilyValueIndex& family = *crow.add_families();
    family.set_id(1);
    family.set_length(bytes.size() - key.size());
  }
  // A copied vector would still point into the bytes of the original.
  EncodedRow(const EncodedRow&) = delete;

  [[nodiscard]] int PutInto(Inode& table, uint64_t streamId = 0, CallbackFunc cb = nullptr,
                            void* cbarg = nullptr) {
    auto* put = new EncodedPut({&crow, &vector, 1, streamId, cb, cbarg});
    const int err = table.PutRow(put, put->getRowSize());
    // On success the put belongs to the table; on error it is still ours to delete.
    if (err != 0) delete put;
    return err;
  }

  // Declared before vector, whose initialiser takes its address and size.
  std::string bytes;
  CompressedRow crow;
  iovec vector = {bytes.data(), bytes.size()};
};

// A put of one cell, or without a value the delete of its row. With `done` it is asynchronous.
class CellPut final : public ApiCommonPut {
 public:
  CellPut(std::string key, std::optional<std::string> value, std::function<void(int)> done = {})
      : key_(std::move(key)), value_(std::move(value)), done_(std::move(done)) {}

  StringRef getKey() override { return key_; }
  // 0 is a put and 17 a delete, plus 1 when asynchronous: an asynchronous delete is 18.
  char getType() override { return (value_ ? 0 : 17) + (done_ ? 1 : 0); }
  int getNumCells() override { return value_.has_value(); }
  int getNumFamilies() override { return value_.has_value(); }
  int getRowSize() override { return key_.size() + (value_ ? value_->size() : 0); }
  bool shouldBeFreedDuringFlush() override { return true; }

  using ApiCommonPut::encodeRow;
  // Needs a value: value_ is dereferenced unchecked. A delete reports no cells and no families
  // instead.
  int encodeRow(CompressedRow* crow, BulkLoadRow*, RowColEncoder* encoder, uint64_t start,
                uint64_t* counter, bool) override {
    encoder->Reset();
    if (encoder->PutColumn("q", 1) != 0 || encoder->PutValue(time, true) != 0 ||
        encoder->PutBinary(value_->data(), value_->size()) != 0) {
      return EINVAL;
    }
    FamilyValueIndex& family = *crow->add_families();
    family.set_id(1);
    // What the counter has gained since start: from 100 to 130 it is 30.
    family.set_length(*counter - start);
    return encodeError;
  }

  void setNext(ApiCommonPut* next) override { next_ = static_cast<CellPut*>(next); }
  void callBack(int status) override {
    // One call serves the whole chain built by setNext. An empty done_ would throw, so each put in
    // the chain must be asynchronous.
    for (CellPut* put = this; put; put = put->next_) put->done_(status);
  }

  int64_t time = INT64_MAX;
  int encodeError = 0;

 private:
  const std::string key_;
  const std::optional<std::string> value_;
  const std::function<void(int)> done_;
  CellPut* next_ = nullptr;
};

[[nodiscard]] inline int Put(Inode& table, std::unique_ptr<CellPut> put,
                             const PutOptions& options = {}) {
  CellPut* given = put.release();
  const int err = table.PutRow(given, RowSizeEstimate(*given), options);
  if (err != 0) delete given;
  return err;
}

[[nodiscard]] inline int Put(Inode& table, std::string key, std::optional<std::string> value,
                             std::function<void(int)> done = {}, const PutOptions& options = {}) {
  return Put(table, std::make_unique<CellPut>(std::move(key), std::move(value), std::move(done)),
             options);
}

// Calls send(tablet) until the tablet is the right one.
template <class Send>
[[nodiscard]] int OnTabletOf(Inode& table, StringRef key, const Send& send) {
  Reroute reroute(table);
  while (true) {
    TabletRef tablet;
    // Looked up anew in each round, since Follow returns 0 when the row should be tried again.
    // send may therefore run several times and must start from a fresh reply.
    if (int err = table.GetTabletEntry(key, &tablet)) return err;
    int err = send(tablet->fid);
    if (!Reroute::Moved(err)) return err;
    if ((err = reroute.Follow(err, *tablet, key)) != 0) return err;
  }
}

// Nothing for a row that is not there.
[[nodiscard]] inline int Get(Inode& table, const std::string& key,
                             std::optional<std::string>* value) {
  // Puts may still be buffered in the client; without the flush the server would answer without
  // them.
  if (int err = table.FlushRange(key)) return err;
  GetRequest request;
  request.add_keys()->set_key(key);
  request.set_schemaversion(table.schemaVersion());
  return OnTabletOf(table, key, [&](const Fid& tablet) {
    GetResponse reply;
    Arena arena;
    iovec bytes;
    if (int err = table.client().DBGetRPC(table, tablet, &request, &reply, &bytes, &arena)) {
      return err;
    }
    if (reply.rows_size() != 1) return EINVAL;
    const GetResponse::Row& row = reply.rows(0);
    // Goes back through OnTabletOf, so a status that says the tablet moved is followed just like
    // an RPC error.
    if (row.row_status() != 0) return row.row_status();
    // Cleared before the empty check, so a missing row gives 0 and no value even if *value held
    // one. ValueOf returns a string of its own, which outlives arena.
    value->reset();
    if (row.values().empty()) return 0;
    *value = ValueOf({static_cast<char*>(bytes.iov_base) + row.offset(), row.values(0).length()});
    return 0;
  });
}

[[nodiscard]] inline int Increment(Inode& table, const std::string& key, int64_t* newValue) {
  IncrementRequest request;
  request.set_key(key);
  Qualifier& cell = *request.mutable_constraint()->add_qualifiers();
  cell.set_family(1);
  cell.add_qualifiers("q");
  request.add_amount(1);
  return OnTabletOf(table, key, [&](const Fid& tablet) {
    IncrementResponse reply;
    if (int err = table.client().DBIncrementRPC(table, tablet, &request, &reply)) return err;
    if (reply.cells_size() != 1) return EINVAL;
    *newValue = reply.cells(0).newvalue();
    // *newValue is written whatever the status, so it counts only when 0 is returned.
    return reply.cells(0).status();
  });
}

// One call of Next, in either form.
[[nodiscard]] inline int Next(Scanner& scanner, bool byCallback, int numRows, Rows* rows,
                              int* count) {
  std::vector<ScannedRow> batch(numRows);
  int err;
  if (byCallback) {
    // On the heap and freed by the callback: on the stack it could go out of scope while set_value
    // still runs in another thread. The future is taken first because the callback may free the
    // promise before Next returns.
    auto* done = new std::promise<int>;
    std::future<int> result = done->get_future();
    const auto tell = [](void* arg, int err) {
      std::unique_ptr<std::promise<int>>(static_cast<std::promise<int>*>(arg))->set_value(err);
    };
    scanner.Next(numRows, batch.data(), count, nullptr, tell, done);
    err = result.get();
  } else {
    err = scanner.Next(numRows, batch.data(), count);
  }
  // Rows are collected before err is returned, so *count must hold at most numRows on failure too.
  for (const ScannedRow& row : std::span(batch).first(*count)) {
    rows->emplace_back(row.key(), ValueOf({row.data + row.keyLength, row.rowLength}));
  }
  return err;
}

[[nodiscard]] inline int ReadToEnd(Scanner& scanner, bool byCallback, Rows* rows) {
  // Starts at 1 to enter the loop; a batch of no rows ends it, a short one does not.
  for (int count = 1; count > 0;) {
    if (int err = Next(scanner, byCallback, 200, rows, &count)) return err;
  }
  return 0;
}

[[nodiscard]] inline int Scan(Inode& table, StringRef start, StringRef stop, bool byCallback,
                              Rows* rows) {
  Scanner scanner;
  if (int err = scanner.Init(table, start, stop, {}, {.shouldFlush = true})) return err;
  return ReadToEnd(scanner, byCallback, rows);
}

}  // namespace kivo::fs::test
