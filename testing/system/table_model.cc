// Threads change and read rows through the C interface, and each remembers what its own must hold.
// Run it while tablets split and move, and servers stop and start:
//
//   cluster --servers 3 --replicas 3 --unrest -- table_model [SECONDS [SEED]]
#include <endian.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <random>
#include <set>
#include <thread>

#include "testing/clock/real_clock.h"
#include "testing/table_calls.h"

namespace kivo::pelq {
namespace {

constexpr char kTable[] = "/model";
constexpr int kThreads = 4;
// Four threads make 320 rows, with the keys k1000 to k1319.
constexpr int kRowsOfEach = 80;
constexpr int kTimes = 12;  // cells of the families a and b have one of so many
// Stands for whatever time the server gives to counters and appended text, in the family n.
constexpr int64_t kServers = 1'000'000;

unsigned seed;
std::atomic<uint64_t> numAsked = 0, numFailed = 0;  // of the calls that have a callback

// Ends the process at once, without waiting for the other threads, and prints the seed so that the
// same choices can be made again.
void Expect(bool holds, const char* what, const std::string& key = "") {
  if (holds) return;
  fprintf(stderr, "seed %u: %s %s\n", seed, what, key.c_str());
  _Exit(1);
}

// The added 1000 gives each number used here four digits, so keys sort as their numbers do. Scan
// relies on that.
std::string KeyOf(int number) { return "k" + std::to_string(1000 + number); }

using Column = std::pair<std::string, std::string>;
using State = std::map<Column, std::map<int64_t, std::string, std::greater<>>>;

// What a get or a scan asks for. The same object sets up the call and picks the expected cells
// from the model, so the two cannot differ.
struct Selection {
  // A family with an empty set stands for all of its columns.
  std::map<std::string, std::set<std::string>> columns;  // none: all
  int versions = 1;
  int64_t minTime = 0;
  // Not included itself, while minTime is.
  int64_t maxTime = INT64_MAX;

  // Yields cells by family, then qualifier, then newest first, which is the order of the maps.
  // Compare wants the server's cells in exactly this order.
  Cells Of(const State& state) const {
    Cells cells;
    for (const auto& [column, values] : state) {
      const auto family = columns.find(column.first);
      if (family == columns.end()
              ? !columns.empty()
              : !family->second.empty() && !family->second.contains(column.second)) {
        continue;
      }
      // Only versions within the time range use up the limit. With two versions and times from 3
      // up to 9, values at 11, 8, 5 and 3 give those at 8 and 5.
      for (int left = versions; const auto& [ts, value] : values) {
        if (ts >= minTime && ts < maxTime && left-- > 0) {
          cells.push_back({column.first, column.second, value, ts});
        }
      }
    }
    return cells;
  }

  template <class AddColumn>
  void ForEachColumn(AddColumn add) const {
    for (const auto& [family, qualifiers] : columns) {
      // The family goes first without a qualifier; qualifiers that follow must narrow it to
      // themselves, as Of expects.
      add(family, std::string_view());
      for (const std::string& qualifier : qualifiers) add(family, qualifier);
    }
  }
};

// Each user changes only rows whose number leaves its own number as remainder by kThreads. No
// other thread writes them, so its model needs no lock and is exact.
class User {
 public:
  User(int number, hb_connection_t connection) : number_(number), random_(seed + number) {
    hb_client_create(connection, &client_);
  }

  void Run(kivo::fs::RealClock::time_point end) {
    while (kivo::fs::RealClock::now() < end) {
      MutateSome();
      GetSome(1);
      GetSome(2 + Below(20));
      if (Below(3) == 0) Scan(AnySelection(), Below(kAllRows), 1 + Below(kAllRows));
    }
    // Asks for all columns and as many versions as a cell can have, so each of the user's rows is
    // compared in full.
    Scan({{}, kTimes}, 0, kAllRows);
    ++numAsked;
    Expect(Await(hb_client_destroy, client_) == 0, "the client's destroy fails");
  }

 private:
  static constexpr int kAllRows = kThreads * kRowsOfEach;

  // One mutation under way. The model takes over the new state only after the server's answer, so
  // a failure leaves the old one at hand.
  struct Pending {
    std::string key;
    hb_mutation_t handle = nullptr;
    State after;
    std::optional<std::string> newValue;  // that the result must show
    // A deque, since views into its strings must hold while more are added.
    std::deque<std::string> texts;        // that the handle borrows
    Answer answer;
  };

  int Below(int limit) { return static_cast<int>(random_() % limit); }
  // User 2 of 4 gets the rows 2, 6, 10 and so on up to 318.
  std::string AnyKey() { return KeyOf(Below(kRowsOfEach) * kThreads + number_); }
  Column AnyColumn() { return {Below(2) ? "a" : "b", "q" + std::to_string(Below(4))}; }

  Selection AnySelection() {
    Selection selection{{}, 1 + Below(4)};
    for (int i = Below(4); i > 0; --i) {
      const auto [family, qualifier] = AnyColumn();
      // A family may be drawn twice, once bare and once with a qualifier; then only the qualifier
      // counts, here and in the call.
      auto& qualifiers = selection.columns[Below(5) ? family : "n"];
      if (Below(2)) qualifiers.insert(qualifier);
    }
    if (Below(2)) selection.minTime = Below(kTimes);
    // Never an empty range: from 11 it ends at 12 to 23. Such an end also leaves out the family n,
    // whose times are far higher.
    if (Below(3) == 0) selection.maxTime = selection.minTime + 1 + Below(kTimes);
    return selection;
  }

  // Versions run from newest to oldest, so lower_bound finds the first that is not newer than the
  // time. With 9, 7, 4 and 2, a delete up to 7 leaves 9.
  static void EraseUpTo(int64_t time, State::mapped_type* versions) {
    versions->erase(versions->lower_bound(time), versions->end());
  }

  // Makes a mutation, and changes the state as that must.
  void Make(Pending& p) {
    const auto keep = [&](std::string text) -> std::string_view {
      return p.texts.emplace_back(std::move(text));
    };
    const Column column = AnyColumn();
    const std::string_view family = keep(column.first), qualifier = keep(column.second);
    const int64_t time = Below(kTimes);
    // Half of the mutations are puts, a third deletes of four kinds; increments and appends share
    // the rest.
    const int kind = Below(12);
    if (kind < 6) {
      p.handle = NewMutation(hb_put_create, kTable, p.key);
      // A set, so that one put never holds two values for the same column and time, where the
      // model could not tell which must win.
      std::set<std::pair<Column, int64_t>> cells;
      for (int i = Below(5); i >= 0; --i) cells.emplace(AnyColumn(), Below(kTimes));
      std::vector shuffled(cells.begin(), cells.end());
      std::shuffle(shuffled.begin(), shuffled.end(), random_);
      const bool deletes = Below(4) == 0;  // what was there before
      // Before the new cells enter the model, since the delete must spare those of its own put.
      // With a delete up to 7, an old value at 5 goes but one put at 5 now stays.
      if (deletes) EraseUpTo(time, &p.after[column]);
      for (const auto& [name, ts] : shuffled) {
        const std::string& value = p.after[name][ts] = std::string(Below(300), 'a' + Below(26));
        const hb_cell_t cell = CellOf(keep(name.first), keep(name.second), keep(value), ts);
        hb_put_add_cell(p.handle, &cell);
      }
      if (deletes) pelq_put_add_delete_column(p.handle, B(family), 1, B(qualifier), 2, time);
      hb_mutation_set_bufferable(p.handle, Below(4) > 0);
    } else if (kind < 10) {
      p.handle = NewMutation(hb_delete_create, kTable, p.key);
      // Times of up to 11 leave the family n alone, as its cells have the server's times. The
      // large one empties the whole row.
      const int64_t upTo = kind == 6 && Below(3) == 0 ? INT64_MAX - 1 : time;
      if (kind == 6) hb_delete_set_timestamp(p.handle, upTo);
      if (kind == 7) hb_delete_add_column(p.handle, B(family), 1, nullptr, 0, time);
      if (kind == 8) hb_delete_add_column(p.handle, B(family), 1, B(qualifier), 2, time);
      for (const int64_t exact : {time, int64_t{Below(kTimes)}}) {
        if (kind != 9) break;
        hb_delete_add_column_exact(p.handle, B(family), 1, B(qualifier), 2, exact);
        p.after[column].erase(exact);
      }
      for (auto& [name, values] : p.after) {
        // Kind 6 reaches all columns, 7 one family and 8 one column. Kind 9 was dealt with above,
        // at its exact times.
        if (kind == 7 ? name.first != family : kind > 7 && name != column) continue;
        if (kind != 9) EraseUpTo(upTo, &values);
      }
    } else if (kind == 10) {
      p.handle = NewMutation(hb_increment_create, kTable, p.key);
      const hb_cell_t cell = CellOf("n", "q0");
      const int64_t amount = Below(2000) - 999;
      hb_increment_add_column(p.handle, &cell, amount);
      std::string& stored = p.after[{"n", "q0"}][kServers];
      uint64_t counter = 0;
      // A counter that is not there yet is an empty string, so nothing is copied and it starts
      // from zero.
      memcpy(&counter, stored.data(), stored.size());
      counter = be64toh(counter) + amount;
      // The result shows the counter in the machine's byte order, but the cell holds it
      // big-endian. On a little-endian machine 258 begins with the bytes 2, 1 in the result and
      // ends with 1, 2 in the cell.
      p.newValue.emplace(reinterpret_cast<const char*>(&counter), 8);
      counter = htobe64(counter);
      stored.assign(reinterpret_cast<const char*>(&counter), 8);
    } else {
      p.handle = NewMutation(hb_append_create, kTable, p.key);
      const hb_cell_t cell = CellOf("n", "q1", qualifier);
      hb_append_add_column(p.handle, &cell);
      // The result must show the whole text, not just what was added: "q3" and then "q1" give
      // "q3q1".
      p.newValue = p.after[{"n", "q1"}][kServers] += qualifier;
    }
  }

  void MutateSome() {
    std::deque<Pending> batch;
    std::set<std::string> keys;
    for (int i = Below(16); i >= 0; --i) {
      const std::string key = AnyKey();
      // A row has at most one mutation in a batch, because each starts from the state before the
      // batch. A row in doubt is never changed again, or its possible states would multiply.
      if (perhaps_.contains(key) || !keys.insert(key).second) continue;
      Pending& p = batch.emplace_back();
      p.key = key;
      p.after = rows_[key];
      Make(p);
      hb_mutation_send(client_, p.handle, &Answer::OfRow, &p.answer);
    }
    numAsked += batch.size() + 1;
    Await(hb_client_flush, client_);
    for (Pending& p : batch) {
      // The flush may only call back after each mutation sent before it has done so.
      Expect(p.answer.calls() == 1, "a flush overtook the mutation of", p.key);
      Expect(hb_mutation_destroy(p.handle) == 0, "cannot destroy the mutation of", p.key);
      if (p.answer.Wait() != 0) {
        // A server may still be at it, so the row is left in doubt for good.
        ++numFailed;
        perhaps_[p.key] = p.after;
        continue;
      }
      rows_[p.key] = p.after;
      // Increments and appends bring one result, puts and deletes none.
      Expect(p.answer.results().size() == p.newValue.has_value(), "wrong result for", p.key);
      Expect(!p.newValue || p.answer.row().cells.at(0).value == p.newValue, "wrong value of",
             p.key);
    }
  }

  void Compare(const std::string& key, const Selection& selection, Cells cells) {
    // Brings the server's clock times down to the one that the model uses; the times from 0 to 11
    // stay as they are.
    for (Cell& cell : cells) cell.ts = std::min(cell.ts, kServers);
    // A row in doubt may show either state at each read, since the failed mutation can still take
    // effect between two of them.
    Expect(cells == selection.Of(rows_[key]) ||
               (perhaps_.contains(key) && cells == selection.Of(perhaps_[key])),
           "wrong cells in", key);
  }

  void GetSome(int count) {
    std::vector<std::string> keys;
    std::deque<Selection> selections;
    for (int i = 0; i < count; ++i) keys.push_back(AnyKey());
    // A single get goes through its own calls to be made and sent, but shares the setters below,
    // with index 0.
    hb_multiget_t get = count == 1 ? NewGet(kTable, keys[0]) : NewMultiGet(kTable, keys);
    for (int i = 0; i < count; ++i) {
      const Selection& selection = selections.emplace_back(AnySelection());
      selection.ForEachColumn([&](std::string_view family, std::string_view qualifier) {
        hb_multiget_add_column(get, i, family.data(), 1, B(qualifier), qualifier.size());
      });
      hb_multiget_set_num_versions(get, i, selection.versions);
      hb_multiget_set_timerange(get, i, selection.minTime, selection.maxTime);
    }
    Answer answer;
    ++numAsked;
    count == 1 ? hb_get_send(client_, get, &Answer::OfRow, &answer)
               : hb_multiget_send(client_, get, &Answer::OfRows, &answer);
    Expect(answer.Wait() == 0, "a get fails with", std::to_string(answer.Wait()));
    hb_multiget_destroy(get);
    for (int i = 0; i < count; ++i) {
      const Row row = answer.row(i);
      // Rows must come in the order asked, including those without cells and keys drawn twice.
      Expect(row.key == keys[i], "another row comes for", keys[i]);
      Compare(row.key, selections[i], row.cells);
    }
  }

  hb_scanner_t OpenScan(const Selection& selection, const std::string& start,
                        const std::string& stop) {
    hb_scanner_t scanner = NewScanner(client_, kTable);
    hb_scanner_set_start_row(scanner, B(start), start.size());
    hb_scanner_set_end_row(scanner, B(stop), stop.size());
    selection.ForEachColumn([&](std::string_view family, std::string_view qualifier) {
      hb_scanner_add_column(scanner, B(family), 1, B(qualifier), qualifier.size());
    });
    hb_scanner_set_num_versions(scanner, selection.versions);
    hb_scanner_set_timerange(scanner, selection.minTime, selection.maxTime);
    // Sets only how many rows a step may bring, so a long scan takes several steps and changes in
    // the cluster can fall between them.
    hb_scanner_set_num_max_rows(scanner, 1 + Below(150));
    return scanner;
  }
  void Scan(const Selection& selection, int first, int count) {
    constexpr int kAskAgain[] = {20025, 20028};  // a callback gets these, and its scan is over
    std::string start = KeyOf(first);  // a scanner borrows it until its first step has ended
    const std::string stop = KeyOf(first + count);
    hb_scanner_t scanner = OpenScan(selection, start, stop);
    std::map<std::string, Cells> seen;
    for (bool more = true; more;) {
      Answer answer;
      ++numAsked;
      hb_scanner_next(scanner, &Answer::OfStep, &answer);
      if (std::ranges::count(kAskAgain, answer.Wait()) > 0) {
        ++numAsked;
        Expect(Await(hb_scanner_destroy, scanner) == 0, "a scanner's destroy fails");
        // The least key above the last one seen: after k1041 it is k1041 and a zero byte, so the
        // new scanner neither repeats nor skips a row. If nothing was seen, the start stays.
        if (!seen.empty()) start = seen.rbegin()->first + '\0';
        scanner = OpenScan(selection, start, stop);
        continue;
      }
      Expect(answer.Wait() == 0, "a scan fails with", std::to_string(answer.Wait()));
      // A step without rows is the end of the scan.
      more = !answer.results().empty();
      for (hb_result_t result : answer.results()) {
        Row row = Read(result);
        Expect(
            row.key >= start && row.key < stop && (seen.empty() || row.key > seen.rbegin()->first),
            "a scan is out of order at", row.key);
        seen[row.key] = std::move(row.cells);
      }
    }
    ++numAsked;
    Expect(Await(hb_scanner_destroy, scanner) == 0, "a scanner's destroy fails");
    for (int i = first; i < std::min(first + count, kAllRows); ++i) {
      // Other users' rows are only checked for order, as they change meanwhile. A row that the
      // scan did not bring counts as one without cells, and the model must agree.
      if (i % kThreads == number_) Compare(KeyOf(i), selection, seen[KeyOf(i)]);
    }
  }

  const int number_;
  std::mt19937 random_;
  hb_client_t client_ = nullptr;
  std::map<std::string, State> rows_;
  std::map<std::string, State> perhaps_;  // the other state of a row whose mutation failed
};

void CreateTable(hb_connection_t connection) {
  hb_admin_t admin;
  hb_admin_create(connection, &admin);
  hb_columndesc families[3];
  for (int i = 0; i < 3; ++i) {
    hb_coldesc_create(B("abn") + i, 1, &families[i]);
    // Room for each of the twelve times, so the server drops no version of a and b that the model
    // keeps.
    hb_coldesc_set_maxversions(families[i], i < 2 ? kTimes : 1);
  }
  // An answer may get lost; the next try adds what is missing.
  int err = -1;
  for (int tries = 0; tries < 5 && err != 0 && err != EEXIST; ++tries) {
    err = hb_admin_table_create(admin, nullptr, kTable, families, 3);
  }
  Expect(err == 0 || err == EEXIST, "cannot create the table:", std::to_string(err));
  for (hb_columndesc family : families) hb_coldesc_destroy(family);
  ++numAsked;
  Await(hb_admin_destroy, admin);
}

}  // namespace
}  // namespace kivo::pelq

int main(int argc, char** argv) {
  using namespace kivo::pelq;  // NOLINT
  const std::chrono::seconds duration(argc > 1 ? atoi(argv[1]) : 4);
  seed = argc > 2 ? strtoul(argv[2], nullptr, 10) : std::random_device()();
  hb_connection_t connection;
  Expect(hb_connection_create(nullptr, nullptr, &connection) == 0, "cannot connect");
  CreateTable(connection);
  const auto end = kivo::fs::RealClock::now() + duration;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) threads.emplace_back([=] { User(i, connection).Run(end); });
  // Joins the users, which need the connection until they have destroyed their clients.
  threads.clear();
  hb_connection_destroy(connection);
  // Each call with a callback must have had exactly one, so both a lost and a doubled callback
  // show here.
  Expect(Answer::total == numAsked, "callbacks are not as many as calls");
  // A row fails at most once, since it is then left alone. From 160 of the 320 rows on, too little
  // would have been tested.
  Expect(numFailed < kThreads * kRowsOfEach / 2, "too many mutations fail");
  printf("seed %u: %lu calls, %lu mutations failed\n", seed, numAsked.load(), numFailed.load());
  return 0;
}
