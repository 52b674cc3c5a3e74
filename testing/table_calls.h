// The table interface for tests that want to wait. It links only the shared library.
#pragma once

#include <atomic>
#include <charconv>
#include <chrono>
#include <climits>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "fs/common/futex.h"
#include "include/kivo/hb.h"

namespace kivo::pelq {

inline const byte_t* B(std::string_view text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

struct Cell {
  std::string family;
  std::string qualifier;
  std::string value;
  int64_t ts = 0;
  bool operator==(const Cell&) const = default;
};
using Cells = std::vector<Cell>;

struct Row {
  std::string key;
  Cells cells;
};

// Copies every byte that a result shows.
inline Row Read(hb_result_t result) {
  const auto text = [](const byte_t* bytes, size_t size) {
    return std::string(bytes, bytes + size);
  };
  const byte_t* key;
  const hb_cell_t** cells;
  size_t size, count;
  if (hb_result_get_key(result, &key, &size) || hb_result_get_cells(result, &cells, &count))
    abort();
  Row row{text(key, size), {}};
  for (size_t i = 0; i < count; ++i) {
    const hb_cell_t& cell = *cells[i];
    row.cells.push_back({text(cell.family, cell.family_len),
                         text(cell.qualifier, cell.qualifier_len), text(cell.value, cell.value_len),
                         cell.ts});
  }
  return row;
}

// The `extra` of the callbacks below. It owns the results that they bring.
class Answer {
 public:
  Answer() = default;
  ~Answer() { Reset(); }

  // The kernel puts the thread to sleep only if calls_ is still 0, so a callback between the test
  // and the wait is not missed, and the loop takes care of a wake without a call. It returns at
  // once if the callback came before.
  int Wait() {
    while (calls_ == 0) fs::Futex(&calls_, FUTEX_WAIT, 0);
    return err_;
  }
  int calls() const { return calls_; }
  const std::vector<hb_result_t>& results() const { return results_; }
  Row row(size_t index = 0) const { return Read(results_.at(index)); }
  // Needed before an Answer is used again: Wait would return at once on the old count, and Take
  // would overwrite the old handles without destroying them. Null handles are skipped.
  void Reset() {
    for (hb_result_t result : results_) {
      if (result) hb_result_destroy(result);
    }
    results_.clear();
    calls_ = 0;
  }

  static void Ended(int32_t err, void*, void* extra) { Take(extra, err, nullptr, 0); }
  static void OfRow(int32_t err, hb_client_t, void*, hb_result_t result, void* extra) {
    Take(extra, err, &result, result != nullptr);
  }
  static void OfRows(int32_t err, hb_client_t, hb_multiget_t get, hb_result_t* rows, void* extra) {
    // The number of rows is asked of the get, which must therefore live until its callback.
    Take(extra, err, rows, rows ? pelq_multiget_get_batch_size(get) : 0);
  }
  static void OfStep(int32_t err, hb_scanner_t, hb_result_t* rows, size_t count, void* extra) {
    Take(extra, err, rows, count);
  }

  static inline std::atomic<uint64_t> total = 0;  // callbacks of the process

 private:
  // Stores the outcome first and counts last, as the count is what Wait looks at. From then on the
  // waiter may return and end the Answer, a local one in Await, so the wake uses an address that
  // was taken before and touches nothing else of self.
  static void Take(void* extra, int err, hb_result_t* results, size_t count) {
    auto& self = *static_cast<Answer*>(extra);
    ++total;
    self.err_ = err;
    self.results_.assign(results, results + count);
    std::atomic<uint32_t>* const calls = &self.calls_;
    ++*calls;
    fs::Futex(calls, FUTEX_WAKE, INT_MAX);
  }

  std::atomic<uint32_t> calls_ = 0;
  int err_ = 0;
  std::vector<hb_result_t> results_;
};

// Waits for a flush or a destroy.
template <class Call>
int Await(Call call, void* handle) {
  Answer answer;
  call(handle, &Answer::Ended, &answer);
  return answer.Wait();
}

// All that these are given must stay.
inline hb_mutation_t NewMutation(decltype(hb_put_create) create, std::string_view table,
                                 std::string_view key) {
  hb_mutation_t mutation = nullptr;
  create(B(key), key.size(), &mutation);
  hb_mutation_set_table(mutation, table.data(), table.size());
  return mutation;
}
inline hb_get_t NewGet(std::string_view table, std::string_view key) {
  hb_get_t get = nullptr;
  hb_get_create(B(key), key.size(), &get);
  hb_get_set_table(get, table.data(), table.size());
  return get;
}
inline hb_multiget_t NewMultiGet(std::string_view table, const std::vector<std::string>& keys) {
  std::vector<const byte_t*> rows;
  std::vector<size_t> sizes;
  for (const std::string& key : keys) {
    rows.push_back(B(key));
    sizes.push_back(key.size());
  }
  hb_multiget_t get = nullptr;
  hb_multiget_create(rows.data(), sizes.data(), keys.size(), &get);
  hb_multiget_set_table(get, table.data(), table.size());
  return get;
}
inline hb_scanner_t NewScanner(hb_client_t client, std::string_view table) {
  hb_scanner_t scanner = nullptr;
  hb_scanner_create(client, &scanner);
  hb_scanner_set_table(scanner, table.data(), table.size());
  return scanner;
}
inline hb_cell_t CellOf(std::string_view family, std::string_view qualifier,
                        std::string_view value = {}, int64_t ts = INT64_MAX) {
  const auto bytes = [](std::string_view text) { return const_cast<byte_t*>(B(text)); };
  return {nullptr,
          0,
          bytes(family),
          family.size(),
          bytes(qualifier),
          qualifier.size(),
          bytes(value),
          value.size(),
          ts,
          0,
          nullptr};
}
inline hb_put_t NewPut(std::string_view table, std::string_view key, const hb_cell_t& cell) {
  hb_put_t put = NewMutation(hb_put_create, table, key);
  hb_put_add_cell(put, &cell);
  return put;
}

// Each waits for a handle's outcome, and destroys the handle.
inline int Mutate(hb_client_t client, hb_mutation_t mutation, Row* row = nullptr) {
  Answer answer;
  hb_mutation_send(client, mutation, &Answer::OfRow, &answer);
  Await(hb_client_flush, client);
  const int err = answer.Wait();
  hb_mutation_destroy(mutation);
  if (row && !answer.results().empty()) *row = answer.row();
  return err;
}
inline int Fetch(hb_client_t client, hb_get_t get, Row* row) {
  Answer answer;
  hb_get_send(client, get, &Answer::OfRow, &answer);
  const int err = answer.Wait();
  hb_get_destroy(get);
  if (err == 0) *row = answer.row();
  return err;
}
inline int ScanAll(hb_scanner_t scanner, std::vector<Row>* rows) {
  int err;
  // Ends at an error or at a step without rows, which marks the end of the scan. The results of a
  // step are destroyed by Reset, those of the last one by the Answer, before the scanner goes.
  // Rows read before an error stay in the vector.
  for (Answer answer;; answer.Reset()) {
    hb_scanner_next(scanner, &Answer::OfStep, &answer);
    if ((err = answer.Wait()) != 0 || answer.results().empty()) break;
    for (hb_result_t result : answer.results()) rows->push_back(Read(result));
  }
  Await(hb_scanner_destroy, scanner);
  return err;
}

// Sends gets whose answers stay away, until the table takes no more, nor any two seconds later.
// Returns how many it took. Each counts itself when it has ended well.
inline int SendTooMany(hb_client_t client, std::string_view table, std::atomic<int>* ended) {
  struct Get {
    static void Ended(int32_t err, hb_client_t, hb_get_t handle, hb_result_t result, void* extra) {
      const std::unique_ptr<Get> self(static_cast<Get*>(extra));
      hb_get_destroy(handle);
      // A refusal is told while hb_get_send still runs, so isRefused may point to a local
      // variable. Later answers leave it alone and use ended, which the caller must keep until all
      // gets that were taken have ended.
      if (err == ENOBUFS) *self->isRefused = true;  // inside the call
      if (result) hb_result_destroy(result);
      *self->ended += err == 0;
    }
    std::atomic<int>* ended;
    bool* isRefused;
  };
  int taken = 0;
  // Ends after two refusals in a row with two seconds between them. After the first, wasRefused is
  // set and isRefused cleared for another try; if that one is taken, the pair starts anew.
  for (bool wasRefused = false, isRefused = false; !wasRefused || !isRefused;) {
    wasRefused = std::exchange(isRefused, false);
    if (wasRefused) std::this_thread::sleep_for(std::chrono::seconds(2));
    hb_get_send(client, NewGet(table, "row"), &Get::Ended, new Get{ended, &isRefused});
    taken += !isRefused;
  }
  return taken;
}

// Puts so many rows of 100 bytes into the family f, with up to 5,000 in flight. Returns how many
// failed.
inline int PutMany(hb_client_t client, std::string_view table, size_t first, size_t count) {
  // The keys lie in two halves of 2,500 that take turns, as the puts refer to these bytes until
  // they end.
  constexpr size_t kHalf = 2500, kKey = 9;
  const std::string value(77, 'v');
  std::vector<char> keys(2 * kHalf * kKey, '0');
  std::atomic<int> failed = 0;
  const auto stored = [](int32_t err, hb_client_t, hb_put_t put, hb_result_t, void* failed) {
    if (err != 0) ++*static_cast<std::atomic<int>*>(failed);
    hb_mutation_destroy(put);
  };
  Answer flushed[2];
  for (size_t done = 0, turn = 0; done < count; ++turn) {
    // Turn 2 writes over the keys of turn 0, so it first waits for the flush that was sent after
    // them. Turns 0 and 1 have no earlier flush to wait for.
    if (turn >= 2) flushed[turn % 2].Wait();
    flushed[turn % 2].Reset();
    for (size_t i = 0; i < kHalf && done < count; ++i, ++done) {
      char* const key = &keys[(turn % 2 * kHalf + i) * kKey];
      // Gives nine digits, without a terminator, as long as first + done stays below 900,000,000,
      // so keys sort like their numbers: 42 becomes 100000042.
      std::to_chars(key, key + kKey, 100'000'000 + first + done);
      hb_mutation_send(client, NewPut(table, {key, kKey}, CellOf("f", "q", value)), stored,
                       &failed);
    }
    hb_client_flush(client, &Answer::Ended, &flushed[turn % 2]);
  }
  // Puts still under way use keys and failed, which end with this function.
  Await(hb_client_flush, client);
  return failed;
}

// Looks at the cells of all rows. Returns how many there are; 0 after an error.
inline size_t CountCells(hb_client_t client, std::string_view table) {
  struct Count {
    // Runs as the callback of one step and asks for the next itself, so the calling thread waits
    // once, for the end. Results are destroyed as soon as they are counted.
    static void Step(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t size,
                     void* extra) {
      Count& self = *static_cast<Count*>(extra);
      for (size_t i = 0, count; i < size; ++i) {
        const hb_cell_t** cells;
        if (hb_result_get_cells(rows[i], &cells, &count) == 0) self.cells += count;
        hb_result_destroy(rows[i]);
      }
      // A step without rows is the end or an error, and err tells which. After Ended the waiting
      // thread may go on and count may be gone, so nothing may follow it.
      if (size == 0) return Answer::Ended(err, scanner, &self.ended);
      hb_scanner_next(scanner, &Step, extra);
    }
    size_t cells = 0;
    Answer ended;
  } count;
  hb_scanner_t scanner = NewScanner(client, table);
  hb_scanner_next(scanner, &Count::Step, &count);
  const int err = count.ended.Wait();
  Await(hb_scanner_destroy, scanner);
  return err == 0 ? count.cells : 0;
}

}  // namespace kivo::pelq
