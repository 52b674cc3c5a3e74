#include <sys/wait.h>

#include <deque>
#include <functional>
#include <future>
#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/tableapi/connection.h"
#include "fs/client/fileclient/cc/tableapi/test_api.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/eventually.h"

namespace kivo::pelq {
namespace {

// What the library has logged since the last question.
class Log {
 public:
  // file_ has its initializer in the class, so it is open before this body hands it to the
  // library.
  Log() { hb_log_set_stream(file_); }
  std::string Take() {
    // pread looks at the descriptor, past the buffer of stdio, so what is still buffered must be
    // written out first.
    fflush(file_);
    std::string text(1 << 16, 0);
    // pread takes its own offset and does not move the position at which the library goes on
    // writing. One call returns at most 64 KiB; what is beyond that comes with the next call,
    // since read_ moves only by what was read.
    text.resize(pread(fileno(file_), text.data(), text.size(), read_));
    read_ += text.size();
    return text;
  }

 private:
  FILE* const file_ = tmpfile();
  off_t read_ = 0;
};

// ---- Lifetimes

TEST_F(ApiTest, ResultsOutliveAllOtherHandles) {
  ASSERT_EQ(Put("a", "first"), 0);
  ASSERT_EQ(Put("b", "second"), 0);
  // Declared outside the block, so that the results are still held when the handles, the client,
  // the connection and the text of the names are gone.
  Answer once, again, both, scanned, appended;
  {
    // None of these has a terminating zero where it ends.
    const auto text = std::make_unique<std::string>("shortspaceabfq!");
    // The 15 bytes are cut into names: 0 to 4 "short" is the table, 5 to 9 "space" the namespace,
    // then "a" and "b" are rows, "f" the family, "q" the qualifier and "!" a value. A callee that
    // ignored a length would run on into the next name.
    const std::string_view all = *text, table = all.substr(0, 5);
    hb_get_t get = NewGet(table, all.substr(10, 1));
    hb_get_set_namespace(get, &all[5], 5);
    hb_get_add_column(get, &all[12], 1, B(all) + 13, 1);
    hb_get_send(client, get, &Answer::OfRow, &once);
    ASSERT_EQ(once.Wait(), 0);
    // The same handle asks for another row, with its column kept. The result of the first send
    // must go on saying "a", which is checked at the end.
    hb_get_set_row(get, B(all) + 11, 1);
    hb_get_send(client, get, &Answer::OfRow, &again);
    ASSERT_EQ(again.Wait(), 0);
    hb_get_destroy(get);

    // The row "missing" does not exist, but still gets a result: its key and no cells.
    const std::vector<std::string> keys = {"missing", "b"};
    get = NewMultiGet(table, keys);
    hb_multiget_send(client, get, &Answer::OfRows, &both);
    ASSERT_EQ(both.Wait(), 0);
    hb_multiget_destroy(get);

    hb_append_t append = NewMutation(hb_append_create, table, all.substr(10, 1));
    const hb_cell_t cell = CellOf(all.substr(12, 1), all.substr(13, 1), all.substr(14));
    hb_append_add_column(append, &cell);
    hb_mutation_send(client, append, &Answer::OfRow, &appended);
    ASSERT_EQ(appended.Wait(), 0);
    hb_mutation_destroy(append);

    // The scanner is made now and takes its first step only after the three other handles have
    // ended. It shares the ownership of the client's handle, so the step can still be taken.
    hb_scanner_t scanner = NewScanner(client, table);
    hb_connection_destroy(std::exchange(connection, nullptr));
    Await(hb_client_destroy, std::exchange(client, nullptr));
    Await(hb_admin_destroy, std::exchange(admin, nullptr));
    hb_scanner_next(scanner, &Answer::OfStep, &scanned);
    ASSERT_EQ(scanned.Wait(), 0);
    EXPECT_EQ(Await(hb_scanner_destroy, scanner), 0);
    // A result that only pointed into the text would now show question marks instead of its names.
    text->assign(text->size(), '?');
  }
  // Writes a row as its key, then for each cell a space and family, qualifier and value run
  // together: "a fqfirst" is row a with f, q and "first".
  const auto shown = [](const Row& row) {
    std::string text = row.key;
    for (const Cell& cell : row.cells) text += " " + cell.family + cell.qualifier + cell.value;
    return text;
  };
  EXPECT_EQ(shown(once.row()), "a fqfirst");
  EXPECT_EQ(shown(again.row()), "b fqsecond");
  EXPECT_EQ(shown(both.row(0)) + "," + shown(both.row(1)), "missing,b fqsecond");
  // The answer to an append is the whole new value, "first" and "!" together, and not only what
  // was added.
  EXPECT_EQ(shown(appended.row()), "a fqfirst!");
  EXPECT_EQ(shown(scanned.row(0)) + "," + shown(scanned.row(1)), "a fqfirst!,b fqsecond");

  hb_result_t result = once.results()[0];
  const char* name;
  size_t size;
  ASSERT_EQ(hb_result_get_namespace(result, &name, &size), 0);
  EXPECT_EQ(std::string(name, size), "space");
  const hb_cell_t *byName, *byIndex;
  // The length decides, not the text: "qx" with length 1 is the qualifier "q".
  ASSERT_EQ(hb_result_get_cell(result, B("f"), 1, B("qx"), 1, &byName), 0);
  ASSERT_EQ(hb_result_get_cell_at(result, 0, &byIndex), 0);
  EXPECT_EQ(byName, byIndex);
  EXPECT_EQ(hb_result_get_cell_at(result, 1, &byIndex), ERANGE);
  // With length 2 the qualifier is "qx", which the row does not have. The error is the same
  // whether the row has cells in the family, as in f, or not.
  for (const char* family : {"f", "g", "x"}) {
    EXPECT_EQ(hb_result_get_cell(result, B(family), 1, B("qx"), 2, &byName), ENOENT);
  }
}

// The put is sent three times by its own callback, which then flushes; the flush's callback
// destroys the client. The events are recorded in one string, so their order is checked along with
// the errors.
TEST_F(ApiTest, CallbacksResendFlushAndDestroy) {
  struct Chain {
    int sends = 0;
    std::string events;
    Answer done;
  } chain;
  static constexpr hb_client_flush_cb flushed = [](int32_t, hb_client_t client, void* extra) {
    Chain& chain = *static_cast<Chain*>(extra);
    // Destroys the client from within its own flush callback. The end must not be told before this
    // callback has returned, so no call may have been counted on the next line.
    hb_client_destroy(client, &Answer::Ended, &chain.done);
    chain.events += chain.done.calls() == 0 ? " flushed" : " destroyed too early";
  };
  // Static, so that the lambda can name itself without a capture; with a capture it could not
  // become a plain function pointer.
  static hb_mutation_cb stored;
  stored = [](int32_t err, hb_client_t client, hb_put_t put, hb_result_t result, void* extra) {
    Chain& chain = *static_cast<Chain*>(extra);
    // Adds "0" if there is neither an error nor a result. Three sends therefore give "000".
    chain.events += std::to_string(err + (result != nullptr));
    // The put is the caller's again in its callback, so it may be changed and resent here. The
    // first callback adds qualifier "1" and the second "2"; the third finds sends at 3 and goes on
    // to the flush.
    if (++chain.sends < 3) {
      hb_put_add_column(put, "g", 1, B("012") + chain.sends, 1, B("v"), 1);
      hb_mutation_send(client, put, stored, extra);
      return;
    }
    hb_mutation_destroy(put);
    hb_client_flush(client, flushed, extra);
    // Comes before " flushed" in the expected string: the flush must not call back from within
    // hb_client_flush.
    chain.events += " returns";
  };
  hb_put_t put = NewPut("/t", "a", CellOf("f", "q", "v"));
  hb_mutation_set_bufferable(put, false);
  hb_mutation_send(std::exchange(client, nullptr), put, stored, &chain);
  EXPECT_EQ(chain.done.Wait(), 0);
  EXPECT_EQ(chain.events, "000 returns flushed");
  // The cell added before the third and last send, in the second family.
  EXPECT_EQ(tables.Cell(fid, "a", 2, "2"), "v");
}

TEST_F(ApiTest, AFullPoolRefusesSendsButNoRetryAndNoEnd) {
  ASSERT_EQ(Put("a"), 0);
  // The families are in the other order than before, so f now has id 2. What was opened by the put
  // above no longer fits, and the sends below can succeed only by a retry.
  fid = tables.AddTable("/t", {.families = {"g", "f"}});  // the connection's is stale
  // The first needs the pool, and the others don't overtake it.
  hb_put_t puts[4] = {
      NewMutation(hb_put_create, "/t", "c"), NewPut("/t", "b", CellOf("f", "q", "v")),
      NewPut("/t", "d", CellOf("f", "q", "v")), NewPut("/t", "e", CellOf("f", "q", "v"))};
  hb_get_t get = NewGet("/t", "a");
  hb_scanner_t scanner = NewScanner(client, "/t");
  Answer stored[4], got, twice, stepped, flushed, closed, destroyed, adminGone;

  struct Nothing final : ClientAsyncHandle {
    void doWork() override {}
  } answered[9];
  gate.Close();
  for (Nothing& job : answered) KivoThreadPool::EnqueueAnswered(&job);  // they take no room
  // These three puts and the get below take all the room that the pool has for sends. The fourth
  // put and the step of the scanner are then refused.
  for (int i = 0; i < 3; ++i) hb_mutation_send(client, puts[i], &Answer::OfRow, &stored[i]);
  hb_get_send(client, get, &Answer::OfRow, &got);
  hb_mutation_send(client, puts[3], &Answer::OfRow, &stored[3]);
  hb_scanner_next(scanner, &Answer::OfStep, &stepped);
  EXPECT_EQ(stored[3].Wait(), ENOBUFS);
  EXPECT_EQ(stepped.Wait(), ENOBUFS);
  // A refused step has not begun the scan, so its description may still be changed.
  EXPECT_EQ(hb_scanner_set_num_max_rows(scanner, 1), 0);

  // What is in flight is not the caller's.
  hb_get_send(client, get, &Answer::OfRow, &twice);
  EXPECT_EQ(twice.Wait(), EINVAL);
  EXPECT_EQ(hb_get_set_row(get, B("x"), 1), EINVAL);
  EXPECT_EQ(hb_mutation_destroy(puts[0]), EINVAL);

  // The flush and the ends are accepted although the pool is full: a caller could do nothing about
  // a refused end.
  hb_client_flush(client, &Answer::Ended, &flushed);
  hb_scanner_destroy(scanner, &Answer::Ended, &closed);
  hb_client_destroy(std::exchange(client, nullptr), &Answer::Ended, &destroyed);
  hb_admin_destroy(std::exchange(admin, nullptr), &Answer::Ended, &adminGone);
  hb_connection_destroy(std::exchange(connection, nullptr));
  EXPECT_EQ(flushed.calls() + destroyed.calls(), 0);
  gate.Open();

  EXPECT_EQ(destroyed.Wait() + adminGone.Wait(), 0);
  // The calls are counted before any wait. Once the client's end has been told, the callbacks of
  // all that was sent before must have run already.
  for (Answer* answer : {&stored[0], &stored[1], &stored[2], &got, &flushed, &closed}) {
    ASSERT_EQ(answer->calls(), 1);
    EXPECT_EQ(answer->Wait(), 0);
  }
  // The get reached the new table, in which row a was never put. An answer from the old one would
  // have had a cell.
  EXPECT_TRUE(got.row().cells.empty());
  EXPECT_EQ(tables.Cell(fid, "d", 2, "q"), "v");
  // Rows b and d. The put of c had no cells, and that of e was refused.
  EXPECT_EQ(tables.Rows(fid).size(), 2u);
  // A refused put is its caller's again too, and can be destroyed like the others.
  for (hb_put_t put : puts) EXPECT_EQ(hb_mutation_destroy(put), 0);
  hb_get_destroy(get);
}

TEST_F(ApiTest, APutGoesPastThePoolOnlyWhileItsTableHasRoom) {
  ASSERT_EQ(Put("a"), 0);
  const KivClientInitParams before = ClientSettings();
  KivClientInitParams settings = before;
  settings.dbPutThresholdMB = 1;
  SetClientSettings(settings);
  // The servers answer no put until the count goes down, so what has been sent keeps counting
  // against the table.
  std::latch stalled(1);
  cluster.Inject(kTableServers, PutProc, {0, [&](auto&) { stalled.wait(); }}, cluster.kAlways);
  // Ten values are 1,024,000 bytes, about the threshold of 1 MB. More than ten puts must therefore
  // get through, although the closed pool has room for far fewer.
  const std::string value(100 << 10, 'v');
  // A deque, since the callbacks keep the addresses of their answers and emplace_back must not
  // move those that are there.
  std::deque<Answer> answers;
  const auto isRefused = [&] {
    const hb_mutation_cb stored = [](int32_t err, hb_client_t, hb_put_t put, hb_result_t,
                                     void* to) {
      // Nobody else keeps the handle, so the callback ends the put whether it was stored or
      // refused.
      hb_mutation_destroy(put);
      Answer::Ended(err, nullptr, to);
    };
    hb_mutation_send(client, NewPut("/t", "b", CellOf("f", "q", value)), stored,
                     &answers.emplace_back());
    // Looks for a call before it waits: a put that was accepted has no answer while the servers
    // are stalled, and a wait for it would not end.
    return answers.back().calls() > 0 && answers.back().Wait() == ENOBUFS;
  };
  gate.Close();
  while (answers.size() < 100 && !isRefused()) continue;
  EXPECT_GT(answers.size(), 10u);
  // The worker goes on to the next job, and the puts that it has left still count.
  gate.Open();
  gate.Close();
  EXPECT_TRUE(isRefused());
  stalled.count_down();
  gate.Open();
  EXPECT_EQ(Await(hb_client_flush, client), 0);
  // Two puts were refused, the one that ended the loop and the one after the gate was opened and
  // closed. The rest must have been stored.
  EXPECT_EQ(std::ranges::count(answers, 0, &Answer::Wait), std::ssize(answers) - 2);
  for (Answer& answer : answers) EXPECT_EQ(answer.calls(), 1);
  // The settings are not this client's alone, and the next test should not run with a threshold of
  // 1 MB.
  SetClientSettings(before);
}

TEST_F(ApiTest, ATableWithTooManyUnansweredGetsStillBuffersPuts) {
  ASSERT_EQ(Put("a"), 0);
  std::mutex mutex;
  std::vector<std::function<void()>> answers;
  const auto hold = [&](standin::Call& call) {
    // Calls may arrive on several threads of the servers, and the test itself empties the list
    // below.
    std::lock_guard lock(mutex);
    answers.push_back(call.Hold(std::chrono::minutes(1), [](standin::Call&) {}));
  };
  cluster.Inject(kTableServers, GetProc, {0, hold}, cluster.kAlways);
  std::atomic<int> ended = 0;
  const int sent = SendTooMany(client, "/t", &ended);
  EXPECT_EQ(Put("b"), 0);
  hb_put_t put = NewPut("/t", "c", CellOf("f", "q", "v"));
  hb_mutation_set_bufferable(put, false);  // so the pool has to send it
  EXPECT_EQ(Mutate(client, put), 0);
  // Not one get has been answered so far, so neither put can have waited for them.
  EXPECT_EQ(ended, 0);
  cluster.Heal();
  // Run again and again, as a get may reach its server only after an earlier round. The list is
  // taken out each time, so no call is answered twice.
  const auto answerAll = [&] {
    std::lock_guard lock(mutex);
    for (const auto& answer : std::exchange(answers, {})) answer();
    return ended == sent;
  };
  EXPECT_TRUE(Eventually(answerAll)) << ended << " of " << sent;
  Row row;
  EXPECT_EQ(Fetch(client, NewGet("/t", "c"), &row), 0);
}

// No string can be that long, so this needs no allocator that fails.
TEST_F(ApiTest, MemoryThatAWorkerCannotHaveFailsOnlyItsCall) {
  // Only a pointer and a length. The size has to be refused before anything is copied, since there
  // is just the literal behind it.
  const std::string_view endless("k", PTRDIFF_MAX);
  hb_append_t append = NewMutation(hb_append_create, "/t", "a");
  const hb_cell_t cell = CellOf("f", "q", endless);
  // Nothing is checked here. The failure shows only in the answer to the send below.
  hb_append_add_column(append, &cell);
  EXPECT_EQ(Mutate(client, append), ENOMEM);
  Row row;
  EXPECT_EQ(Fetch(client, NewGet("/t", endless), &row), ENOMEM);
  EXPECT_EQ(Put("a"), 0);
}

TEST_F(ApiTest, AHandleIsRetriedOnceInItsLife) {
  ASSERT_EQ(Put("a"), 0);
  hb_increment_t increment = NewMutation(hb_increment_create, "/t", "n");
  const hb_cell_t cell = CellOf("f", "q");
  hb_increment_add_column(increment, &cell, 1);
  // Each round replaces the table, so the client's open one is stale. The first send uses up the
  // handle's one retry and succeeds, and the second has none left and ends with ESTALE. The third
  // finds the stale table dropped by that failure, opens the newest itself and needs no retry.
  for (const int expected : {0, ESTALE, 0}) {
    tables.AddTable("/t");
    Answer answer;
    hb_mutation_send(client, increment, &Answer::OfRow, &answer);
    EXPECT_EQ(answer.Wait(), expected);
  }
  hb_mutation_destroy(increment);
  ASSERT_EQ(Put("a"), 0);
  ASSERT_EQ(hb_admin_table_delete(admin, nullptr, "/t"), 0);
  // The caller is to learn that the path leads nowhere, not that a table it never saw is stale.
  EXPECT_EQ(Put("a"), ENOENT);
}

// The pool's threads would soon be used up.
TEST_F(ApiTest, OnlyOneThreadWaitsForAReplacedTableThatIsSlowToOpen) {
  tables.AddTable("/u");
  // Opens /u in advance, so that the get below needs no look-up of its own while that of /t is
  // held.
  ASSERT_EQ(Put("a", "v", "/u"), 0);
  ASSERT_EQ(Put("a"), 0);
  tables.AddTable("/t");  // in its place
  std::promise<std::function<void()>> lookup;
  std::atomic<bool> isFound = false;
  const auto hold = [&](standin::Call& call) {
    lookup.set_value(call.Hold(std::chrono::seconds(30), [&](auto&) { isFound = true; }));
  };
  // Holds one look-up only: without kAlways a fault is used up by one call, and the promise could
  // not take a second value.
  cluster.Inject(standin::kFileServers, PathWalkPlusProc, {0, hold});
  std::vector<hb_put_t> puts;
  std::deque<Answer> answers;
  // One of these opens the table again. The others are put aside by the cache until that has
  // ended, instead of each keeping a thread of the pool.
  for (int i = 0; i < 300; ++i) {
    puts.push_back(NewPut("/t", "b", CellOf("f", "q", "v")));
    hb_mutation_send(client, puts.back(), &Answer::OfRow, &answers.emplace_back());
  }
  Answer flushed;
  hb_client_flush(client, &Answer::Ended, &flushed);
  const std::function<void()> answerNow = lookup.get_future().get();
  Row row;
  // Tried repeatedly, as the pool may be too full at first. That it succeeds at all shows that a
  // thread is free while the look-up is out.
  EXPECT_TRUE(Eventually([&] { return Fetch(client, NewGet("/u", "a"), &row) == 0; }));
  // Rules out that the get came through only because the look-up had ended meanwhile.
  EXPECT_FALSE(isFound);
  answerNow();
  EXPECT_EQ(flushed.Wait(), 0);
  for (Answer& answer : answers) EXPECT_EQ(answer.Wait(), 0);
  for (hb_put_t put : puts) hb_mutation_destroy(put);
}

TEST_F(ApiTest, AClosedConnectionHasSentWhatWasBuffered) {
  ASSERT_EQ(Put("a"), 0);
  // Makes a row take 50 ms, so that the connection is closed while the put is still on its way.
  tables.Configure([](standin::TableSettings& settings) {
    settings.rowStatus = [](std::string_view) {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      return 0;
    };
  });
  Answer stored;
  hb_put_t put = NewPut("/t", "b", CellOf("f", "q", "v"));
  hb_mutation_send(client, put, &Answer::OfRow, &stored);
  hb_connection_destroy(std::exchange(connection, nullptr));
  // Read at once after the close, with no wait for the put's own answer: the close itself must
  // have waited. The put holds its table, which is how the cache finds it still in use.
  EXPECT_EQ(tables.Cell(fid, "b", 1, "q"), "v");
  EXPECT_EQ(stored.Wait(), 0);
  hb_mutation_destroy(put);
}

TEST_F(ApiTest, AClosedConnectionWaitsNotForLongForAnotherUsersRows) {
  if (getuid() != 0) GTEST_SKIP() << "only root can permit impersonation";
  hb_connection_t others;
  hb_client_t other;
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, "daemon", &others), 0);
  ASSERT_EQ(hb_client_create(others, &other), 0);
  std::promise<std::function<void()>> answer;
  const auto hold = [&](standin::Call& call) {
    answer.set_value(call.Hold(std::chrono::minutes(1), [](standin::Call&) {}));
  };
  // The other user's put stays at the server for up to a minute, much longer than the close may
  // take.
  cluster.Inject(kTableServers, PutProc, {0, hold});
  Answer stored, read;
  hb_put_t put = NewPut("/t", "a", CellOf("f", "q", "v"));
  hb_mutation_set_bufferable(put, false);
  hb_mutation_send(other, put, &Answer::OfRow, &stored);
  // Returns once the put is at the server, so the close below surely meets it there.
  const std::function<void()> answerNow = answer.get_future().get();

  hb_get_t get = NewGet("/t", "b");  // it keeps the table open
  hb_get_send(client, get, &Answer::OfRow, &read);
  EXPECT_EQ(read.Wait(), 0);
  // The get's table counts as in use, so the close has it flushed and may wait up to 30 seconds.
  // Less than 10 shows that it did not sit through that limit because of the other user's row.
  const auto start = std::chrono::steady_clock::now();
  hb_connection_destroy(std::exchange(connection, nullptr));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  hb_get_destroy(get);
  answerNow();
  // The other connection is untouched by the close, and its put ends as usual.
  EXPECT_EQ(stored.Wait(), 0);
  hb_mutation_destroy(put);
  Await(hb_client_destroy, other);
  hb_connection_destroy(others);
}

TEST_F(ApiTest, AFlushWaitsOnlyForWhatCameBefore) {
  tables.AddTable("/u");
  ASSERT_EQ(Put("a", "v", "/u"), 0);
  // Its table is no longer the connection's when the flush comes.
  hb_put_t first = NewPut("/t", "a", CellOf("f", "q", "v"));
  Answer firstStored, firstFlushed, secondStored, secondFlushed;
  hb_mutation_send(client, first, &Answer::OfRow, &firstStored);
  gate.Close();
  // The flush must still find the first put, although the cache no longer knows the table that it
  // is buffered for.
  pelq_admin_table_expire(admin, nullptr, "/t");
  hb_put_t second = NewPut("/u", "b", CellOf("f", "q", "v"));
  hb_mutation_set_bufferable(second, false);  // so it waits at the gate
  EXPECT_EQ(firstStored.calls(), 0);
  hb_client_flush(client, &Answer::Ended, &firstFlushed);
  hb_mutation_send(client, second, &Answer::OfRow, &secondStored);
  hb_client_flush(client, &Answer::Ended, &secondFlushed);
  // The gate is still closed and the second put behind it, so this wait ends only if the flush
  // leaves out what was sent after it.
  firstFlushed.Wait();
  EXPECT_EQ(firstStored.calls(), 1);
  EXPECT_EQ(secondFlushed.calls(), 0);
  gate.Open();
  secondFlushed.Wait();
  EXPECT_EQ(secondStored.calls(), 1);
  for (hb_put_t put : {first, second}) hb_mutation_destroy(put);
}

// ---- Bad input

TEST_F(ApiTest, RefusedArgumentsAreLogged) {
  hb_put_t put = NewMutation(hb_put_create, "/t", "a"), nameless;
  // Has a row but no table, which is noticed only when it is sent.
  hb_put_create(B("a"), 1, &nameless);
  hb_delete_t del = NewMutation(hb_delete_create, "/t", "a");
  hb_increment_t increment = NewMutation(hb_increment_create, "/t", "a");
  // Four bytes, "/t", a zero and "x". Read as a C string it would be the existing table /t, so the
  // zero must be refused.
  hb_get_t get = NewGet(std::string_view("/t\0x", 4), "a");
  hb_scanner_t scanner = NewScanner(client, "unmapped");
  const byte_t* keys[] = {B("a"), nullptr};
  const size_t sizes[] = {1, 1};
  hb_multiget_t none;
  ASSERT_EQ(hb_multiget_create(keys, sizes, 0, &none), 0);
  const byte_t *f = B("f"), *q = B("q");
  // Marks the whole family and then a cell in it, both at time 5. Each is accepted by itself; the
  // send refuses them together.
  ASSERT_EQ(hb_delete_add_column(del, f, 1, nullptr, 0, 5), 0);
  ASSERT_EQ(hb_delete_add_column(del, f, 1, q, 1, 5), 0);
  // hollow keeps the length of its value and loses only the pointer.
  hb_cell_t cell = CellOf("f", "q", "v"), hollow = cell;
  hollow.value = nullptr;
  void* out = nullptr;
  Answer a;

  enum Way { kReturned, kCalledBack };
  // The first member tells where EINVAL must arrive: as the return value, with no callback, or in
  // the callback, with a return value of 0. The second is a piece of the line that the call must
  // log.
  const std::tuple<Way, const char*, std::function<int()>> cases[] = {
      {kReturned, "row key is NULL", [&] { return hb_put_create(nullptr, 0, nullptr); }},
      {kReturned, "row key len is 0", [&] { return hb_get_create(q, 0, &out); }},
      {kReturned, "row key at idx 1 is NULL",
       [&] { return hb_multiget_create(keys, sizes, 2, &out); }},
      {kReturned, "Incorrect enumeration type: 6",
       [&] { return pelq_put_create_common(q, 1, &out, 6); }},
      {kReturned, "value len is 0", [&] { return hb_put_add_column(put, "f", 1, q, 1, q, 0); }},
      {kReturned, "value is NULL", [&] { return hb_put_add_cell(put, &hollow); }},
      {kReturned, "this mutation type", [&] { return hb_put_add_cell(increment, &cell); }},
      {kReturned, "this mutation type", [&] { return hb_increment_add_column(put, &cell, 1); }},
      {kReturned, "this mutation type", [&] { return hb_delete_add_column(put, f, 1, q, 1, 1); }},
      {kReturned, "this mutation type", [&] { return hb_put_add_cell(del, &cell); }},
      {kReturned, "this mutation type", [&] { return hb_put_add_column(del, "f", 1, q, 1, q, 1); }},
      {kReturned, "this mutation type",
       [&] { return pelq_put_add_delete_column(del, f, 1, q, 1, 1); }},
      {kReturned, "Cannot set bufferable",
       [&] { return hb_mutation_set_bufferable(increment, 0); }},
      {kReturned, "<= specific timestamp marked for deletion",
       [&] { return hb_delete_add_column_exact(del, f, 1, q, 1, -1); }},
      {kReturned, "cannot be negative", [&] { return hb_multiget_set_timestamp(none, 7, -1); }},
      {kReturned, "index out of bounds", [&] { return hb_multiget_set_timestamp(none, 0, 1); }},
      {kReturned, "timestamp is too large", [&] { return hb_get_set_timestamp(get, INT64_MAX); }},
      {kReturned, "serialize filter string: (nil)", [&] { return hb_get_set_filter(get, q, -1); }},
      {kReturned, "serialize filter string", [&] { return hb_scanner_set_filter(scanner, q, 1); }},
      {kReturned, "cannot be <= min", [&] { return hb_scanner_set_timerange(scanner, 5, 5); }},
      {kReturned, "scanner in scanner", [&] { return pelq_scanner_set_next_row(scanner, q, 1); }},
      {kReturned, "result handle is NULL", [&] { return hb_result_destroy(nullptr); }},
      {kReturned, "descriptor handle is NULL",
       [&] { return hb_admin_table_create(admin, "", "/n", &out, 1); }},
      {kReturned, "user id for the user",
       [&] { return hb_connection_create_as_user(0, 0, "?", &out); }},
      {kReturned, "callback is NULL", [&] { return hb_mutation_send(client, put, nullptr, &a); }},
      {kCalledBack, "client handle is NULL", [&] { return hb_client_flush(nullptr, a.Ended, &a); }},
      {kCalledBack, "admin handle is NULL", [&] { return hb_admin_destroy(nullptr, a.Ended, &a); }},
      {kCalledBack, "table name not set",
       [&] { return hb_mutation_send(client, nameless, a.OfRow, &a); }},
      {kCalledBack, "beside its cells", [&] { return hb_mutation_send(client, del, a.OfRow, &a); }},
      {kCalledBack, "interpretted", [&] { return hb_get_send(client, get, a.OfRow, &a); }},
      {kCalledBack, "has no rows", [&] { return hb_multiget_send(client, none, a.OfRows, &a); }},
      {kCalledBack, "Table unmapped could", [&] { return hb_scanner_next(scanner, a.OfStep, &a); }},
  };
  Log log;
  for (const auto& [way, text, call] : cases) {
    SCOPED_TRACE(text);
    a.Reset();
    EXPECT_EQ(call(), way == kReturned ? EINVAL : 0);
    // Asserted before the wait, which would never end if the callback were missing. It must have
    // run before the call returned.
    ASSERT_EQ(a.calls(), way == kCalledBack);
    if (way == kCalledBack) {
      EXPECT_EQ(a.Wait(), EINVAL);
    }
    // Take also moves past these lines, so a case can't pass on the log of the one before it.
    EXPECT_NE(log.Take().find(text), std::string::npos);
    // A failed call that makes a handle leaves the caller's pointer as it was.
    EXPECT_EQ(out, nullptr);
  }
  for (void* mutation : {put, nameless, del, increment})
    EXPECT_EQ(hb_mutation_destroy(mutation), 0);
  for (void* read : {get, none}) EXPECT_EQ(hb_get_destroy(read), 0);
  hb_scanner_destroy(scanner, nullptr, nullptr);

  // The child has the handles but not the connection's threads, so its put must fail with ENOTCONN
  // rather than hang. _exit leaves out the destructors and the rest of the tests, which are the
  // parent's.
  if (fork() == 0) _exit(Put("a") == ENOTCONN ? 0 : 1);
  int status;
  wait(&status);
  EXPECT_EQ(status, 0);
}

TEST_F(ApiTest, ABadPutFailsAlone) {
  // One byte too many for a qualifier. Row b uses all 65536 and fails, and row d drops the first
  // and passes with 65535 and an empty value.
  const std::string tooLong(65536, 'q');
  const std::tuple<const char*, hb_cell_t, int> cases[] = {
      {"a", CellOf("f", "q", "v"), 0},
      {"b", CellOf("f", tooLong, "v"), EINVAL},
      {"c", CellOf("nowhere", "q", "v"), ENOENT},
      {"d", CellOf("f", std::string_view(tooLong).substr(1), ""), 0}};
  std::deque<std::pair<hb_put_t, Answer>> sent;
  for (const auto& [key, cell, expected] : cases) {
    auto& [put, answer] = sent.emplace_back();
    hb_mutation_send(client, put = NewPut("/t", key, cell), &Answer::OfRow, &answer);
  }
  Await(hb_client_flush, client);
  for (int i = 0; auto& [put, answer] : sent) {
    EXPECT_EQ(answer.Wait(), std::get<int>(cases[i++]));
    hb_mutation_destroy(put);
  }
  // Rows a and d.
  EXPECT_EQ(tables.Rows(fid).size(), 2u);
  // The good puts went out in one request: the bad ones between them neither split it nor had one
  // of their own.
  EXPECT_EQ(cluster.calls(kTableServers, PutProc), 1u);

  // Counts for one call, so the first put is refused and the second, otherwise the same, is
  // stored.
  cluster.Inject(kTableServers, PutProc, Fault::Status(EACCES));
  EXPECT_EQ(Put("e"), EACCES);
  EXPECT_EQ(Put("e"), 0);
}

// ---- Users

TEST_F(ApiTest, EveryRequestIsItsConnectionsUsers) {
  if (getuid() != 0) GTEST_SKIP() << "only root can permit impersonation";
  struct User {
    const char* name;
    std::string table;
    uint32_t uid = 0;
    hb_connection_t connection = nullptr;
    hb_client_t client = nullptr;
  } users[] = {{"daemon", "/daemon"}, {"bin", "/bin"}, {nullptr, "/own"}};
  for (User& user : users) {
    // No name means the user who runs the test. That is root here, so the uid stays 0.
    ASSERT_EQ(user.name ? GetUid(user.name, &user.uid) : 0, 0);
    ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, user.name, &user.connection), 0);
    hb_client_create(user.connection, &user.client);
  }
  for (int round = 0; round < 2; ++round) {  // in the second, the pool's thread opens them anew
    // Puts new tables in place of the old. In the second round the open ones are stale and each
    // user's first send has to open its table again.
    for (const User& user : users) tables.AddTable(user.table);
    for (const User& user : users) {
      Row row;
      std::vector<Row> rows;
      EXPECT_EQ(Mutate(user.client, NewPut(user.table, "a", CellOf("f", "q", "v"))), 0);
      EXPECT_EQ(Fetch(user.client, NewGet(user.table, "a"), &row), 0);
      EXPECT_EQ(ScanAll(NewScanner(user.client, user.table), &rows), 0);
      // The table has no family x. The client asks the cluster before it says so, and that
      // question must carry the user as well.
      EXPECT_EQ(Mutate(user.client, NewPut(user.table, "a", CellOf("x", "q", "v"))), ENOENT);
      const auto seen = tables.Users(tables.Find(user.table));
      EXPECT_GE(seen.size(), 5u);
      for (const auto& [procedure, uid] : seen) EXPECT_EQ(uid, user.uid) << procedure;
    }
  }
  int lookups = 0;
  for (const auto& lookup :
       cluster.requests<PathWalkPlusRequest>(standin::kFileServers, PathWalkPlusProc)) {
    for (const User& user : users) {
      if ("/" + lookup.pathcomponents(0) != user.table) continue;
      EXPECT_EQ(lookup.creds().uid(), user.uid);
      ++lookups;
    }
  }
  // Three users in two rounds, with at least one look-up each.
  EXPECT_GE(lookups, 6);
  // The calls above must not have left another user's identity on this thread.
  EXPECT_FALSE(SaveThreadLocalUserInfo());

  // His own name is good also where the location service knows no users.
  cluster.Inject(DivaProgramId, diva::ResolveUserProc, Fault::Status(EINVAL));
  hb_connection_t own;
  EXPECT_EQ(hb_connection_create_as_user(nullptr, nullptr, GetUserName(0).c_str(), &own), 0);
  hb_connection_destroy(own);

  for (User& user : users) {
    Await(hb_client_destroy, user.client);
    hb_connection_destroy(user.connection);
  }
}

// ---- Scanners

TEST_F(ApiTest, AScanGoesOnAfterAFailedFetchAndSkipsAhead) {
  for (const char* key : {"a", "b", "c", "d", "e"}) ASSERT_EQ(Put(key), 0);
  hb_scanner_t scanner = NewScanner(client, "/t");
  // Only the low 32 bits are kept, which makes 2 rows a step, as "0ab" shows below. A limit of 2
  // to the power of 32 and more would have returned all five rows.
  hb_scanner_set_num_max_rows(scanner, (size_t{1} << 32) + 2);
  // Takes a step and returns its error followed by the keys of its rows: "0ab" is no error and the
  // rows a and b.
  const auto step = [&] {
    Answer answer;
    hb_scanner_next(scanner, &Answer::OfStep, &answer);
    std::string told = std::to_string(answer.Wait());
    for (hb_result_t result : answer.results()) told += Read(result).key;
    return told;
  };
  hb_scanner_add_column(scanner, B("h"), 1, nullptr, 0);
  hb_scanner_add_column(scanner, B("f"), 1, nullptr, 0);
  // Family h does not exist yet, so setting up the scan fails with ENOENT, which is 2. The scan
  // has not begun, and the same handle can be used once the family is there.
  EXPECT_EQ(step(), "2");
  hb_columndesc family;
  hb_coldesc_create(B("h"), 1, &family);
  EXPECT_EQ(hb_admin_table_add_column_family(admin, nullptr, "/t", family), 0);
  hb_coldesc_destroy(family);

  cluster.Inject(kTableServers, ScanProc, Fault::Status(EACCES));
  // The error of a fetch comes negated, EACCES being 13. The next step starts at the same place,
  // so no row is lost.
  EXPECT_EQ(step(), "-13");
  EXPECT_EQ(step(), "0ab");
  // The scan has begun, and its description is fixed from now on. Only the next row may still be
  // set.
  EXPECT_EQ(hb_scanner_set_num_max_rows(scanner, 1), EINVAL);
  // Skips c and d, even if they were fetched ahead.
  EXPECT_EQ(pelq_scanner_set_next_row(scanner, B("e"), 1), 0);
  EXPECT_EQ(step(), "0e");
  // The end is a step with no error and no rows, and remains so if asked again.
  EXPECT_EQ(step(), "0");
  EXPECT_EQ(step(), "0");
  EXPECT_EQ(Await(hb_scanner_destroy, scanner), 0);

  // A row that can't be named leaves no silent gap.
  cluster.Inject(kTableServers, ScanProc, Fault::Alter<ScanResponse>([](auto& reply, auto&) {
                   // Gives the second row of the reply a family id that the table doesn't have.
                   reply.mutable_rows(1)->mutable_values(0)->set_id(9);
                 }));
  scanner = NewScanner(client, "/t");
  hb_scanner_set_num_max_rows(scanner, 0);  // as many as there are room for
  // The row before the bad one is still handed out. The steps after it fail with 12 each time,
  // although only one reply was altered, so that a caller can't go on as if b had not been there.
  EXPECT_EQ(step(), "0a");
  EXPECT_EQ(step(), "12");
  EXPECT_EQ(step(), "12");
  EXPECT_EQ(Await(hb_scanner_destroy, scanner), 0);
}

TEST_F(ApiTest, TheEndOfAScanMayBeginOneOfAnotherTable) {
  tables.AddTable("/u");
  struct Next {
    hb_scanner_t scanner;
    Answer step;
  } next;
  next.scanner = NewScanner(client, "/u");
  const hb_scanner_destroy_cb ended = [](int32_t, hb_scanner_t, void* extra) {
    auto& next = *static_cast<Next*>(extra);
    hb_scanner_next(next.scanner, &Answer::OfStep, &next.step);
  };
  // This scanner never took a step. Its end must be called back all the same, and in a place from
  // which another scan can begin.
  hb_scanner_destroy(NewScanner(client, "/t"), ended, &next);
  EXPECT_EQ(next.step.Wait(), 0);
  EXPECT_EQ(Await(hb_scanner_destroy, next.scanner), 0);
}

TEST_F(ApiTest, CallbacksOfScansMayWaitForTheirEnds) {
  // Blocks the thread of the callback until the scanner has ended. The end therefore must not
  // depend on that callback's return, nor on a free thread among those blocked in the same way.
  const hb_scanner_cb end = [](int32_t err, hb_scanner_t scanner, hb_result_t*, size_t,
                               void* extra) {
    Await(hb_scanner_destroy, scanner);
    Answer::Ended(err, nullptr, extra);
  };
  Answer steps[2 * Crew::kMost];  // more than a pool has threads
  for (Answer& step : steps) hb_scanner_next(NewScanner(client, "/t"), end, &step);
  for (Answer& step : steps) EXPECT_EQ(step.Wait(), 0);
}

// The other one gets the memory of the first.
TEST_F(ApiTest, ACallbackThatHasEndedItsScannerMayWaitForAnother) {
  struct {
    std::promise<void> ended;
    std::promise<hb_scanner_t> next;
    Answer answer;
  } scans;
  const hb_scanner_cb goOn = [](int32_t, hb_scanner_t scanner, hb_result_t*, size_t, void* extra) {
    auto& [ended, next, answer] = *static_cast<decltype(scans)*>(extra);
    // From here on the scanner is gone, while its callback still runs and its address may be given
    // to another.
    Await(hb_scanner_destroy, scanner);
    ended.set_value();
    std::vector<Row> rows;
    Answer::Ended(ScanAll(next.get_future().get(), &rows), nullptr, &answer);
  };
  std::vector<hb_scanner_t> others(100);  // the threads that free them keep the memory of some
  for (hb_scanner_t& other : others) other = NewScanner(client, "/t");
  const hb_scanner_t first = NewScanner(client, "/t");
  for (hb_scanner_t other : others) Await(hb_scanner_destroy, other);
  hb_scanner_next(first, goOn, &scans);
  scans.ended.get_future().wait();
  others.clear();
  // Makes scanners until one has the address of the first, or gives up at 1000. Without a match
  // the last one is used, and the test still passes, but without the case it is meant for.
  do others.push_back(NewScanner(client, "/t"));
  while (others.back() != first && others.size() < 1000);
  scans.next.set_value(others.back());
  EXPECT_EQ(scans.answer.Wait(), 0);
  // ScanAll has ended this one.
  others.pop_back();
  for (hb_scanner_t other : others) Await(hb_scanner_destroy, other);
}

// ---- Administration

TEST_F(ApiTest, TablesAreMadeChangedAndDeleted) {
  hb_columndesc families[2];
  hb_coldesc_create(B("f"), 1, &families[0]);
  hb_coldesc_create(B("gx"), 1, &families[1]);
  // The largest number of seconds. The schema holds milliseconds, 2,147,483,647,000, which fits
  // only in 64 bits.
  hb_coldesc_set_ttl(families[0], INT32_MAX);
  hb_coldesc_set_maxversions(families[0], 7);
  EXPECT_EQ(hb_admin_table_exists(admin, nullptr, "/new"), ENOENT);
  EXPECT_EQ(hb_admin_table_create(admin, nullptr, "/new", families, 1), 0);
  // The table exists with f alone, so this call adds g and succeeds. The next one finds both there
  // and returns EEXIST.
  EXPECT_EQ(hb_admin_table_create(admin, nullptr, "/new", families, 2), 0);
  EXPECT_EQ(hb_admin_table_create(admin, nullptr, "/new", families, 2), EEXIST);
  EXPECT_EQ(hb_admin_table_exists(admin, nullptr, "/new"), 0);
  hb_coldesc_set_inmemory(families[1], 2);
  EXPECT_EQ(hb_admin_table_modify_column_family(admin, nullptr, "/new", families[1]), 0);
  const auto schema = tables.SchemaOf(tables.Find("/new"));
  EXPECT_EQ(schema->families.at(1).schfamily().ttl(), INT32_MAX * int64_t{1000});
  EXPECT_EQ(schema->families.at(1).schfamily().maxversions(), 7);
  EXPECT_TRUE(schema->families.at(schema->FamilyId("g")).schfamily().inmemory());
  for (hb_columndesc family : families) hb_coldesc_destroy(family);
  cluster.AddVolume("volume", "/volume");
  // The path is taken, though not by a table.
  EXPECT_EQ(hb_admin_table_create(admin, nullptr, "/volume", nullptr, 0), EEXIST);

  EXPECT_EQ(hb_admin_table_disable(admin, nullptr, "/new"), 0);
  // No is an answer of its own here, distinct from 0 for yes and from an error such as ENOENT for
  // a table that is gone.
  EXPECT_EQ(hb_admin_table_enabled(admin, nullptr, "/new"), PELQ_ANSWER_NO);
  EXPECT_EQ(hb_admin_table_enable(admin, nullptr, "/new"), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin, nullptr, "/new"), 0);
  EXPECT_EQ(pelq_admin_table_isolt(admin, nullptr, "/new"), PELQ_ANSWER_NO);

  // A result in a caller's hands does not keep the table.
  hb_get_t get = NewGet("/new", "a");
  Answer held;
  hb_get_send(client, get, &Answer::OfRow, &held);
  ASSERT_EQ(held.Wait(), 0);
  hb_get_destroy(get);
  EXPECT_EQ(hb_admin_table_delete(admin, nullptr, "/new"), 0);
  EXPECT_EQ(hb_admin_table_exists(admin, nullptr, "/new"), ENOENT);
  EXPECT_EQ(hb_admin_table_enabled(admin, nullptr, "/new"), ENOENT);
}

TEST_F(ApiTest, TheCacheKeepsTablesInUseAndDropsTheLongestUnused) {
  FakeClock clock(NowMillis());
  auto& cache = *static_cast<KivoDBConnectionHandle*>(connection);
  const auto get = [&](const std::string& path) {
    // Gives each use its own millisecond, as the cache orders unused tables by their last use.
    clock.Advance(std::chrono::milliseconds(1));
    TableRef table;
    EXPECT_EQ(cache.getKivoTableInode(path, &table), 0);
    return table;
  };
  const TableRef held = get("/t");
  std::vector<std::weak_ptr<KivoDBTableInode>> unused;
  for (const char* path : {"/a", "/b", "/c", "/d"}) tables.AddTable(path);
  // Only weak pointers are kept, so just the cache holds these tables. /a is asked for twice,
  // which leaves /b the longest unused when /d makes one table too many; /t is older still, but in
  // use.
  for (const char* path : {"/a", "/b", "/c", "/a", "/d"}) unused.push_back(get(path));
  // A job of the pool lets go of the surplus table, and has to have had its turn before /b can be
  // gone.
  gate.Close();
  gate.Open();
  EXPECT_FALSE(unused[0].expired() || unused[2].expired());
  EXPECT_TRUE(unused[1].expired());
  EXPECT_EQ(get("/t"), held);
  // Nobody has used /t between three quarters of its time and the end, so no renewal has begun. It
  // is opened anew even though the test still holds the old one.
  clock.Advance(std::chrono::hours(1));
  EXPECT_NE(get("/t"), held);
}

TEST_F(ApiTest, ATableInSteadyUseIsOpenedAnewWithoutAWait) {
  FakeClock clock(NowMillis());
  hb_connection_t users;
  const char* const user = getuid() == 0 ? "daemon" : nullptr;  // only root may act for others
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, user, &users), 0);
  const auto get = [&] {
    TableRef table;
    EXPECT_EQ(static_cast<KivoDBConnectionHandle*>(users)->getKivoTableInode("/t", &table), 0);
    return table;
  };
  TableRef first = get();
  for (int i = 0; i < 3; ++i) {
    // The time is an hour, and a renewal is due after three quarters of it, 45 minutes. Each use
    // at 50 minutes falls between the two: it gets the same table at once and starts a renewal, so
    // the table lasts for 150 minutes in all.
    clock.Advance(std::chrono::minutes(50));
    EXPECT_EQ(get(), first);
    // The clock must not move on before the renewal has set the new time, or that would count from
    // too late.
    EXPECT_TRUE(Eventually([&] { return !first->renewal; }));
  }
  for (const auto& [procedure, uid] : tables.Users(fid)) EXPECT_EQ(uid, first->uid) << procedure;
  // This time the whole hour passes without a use, and the table is over.
  clock.Advance(std::chrono::minutes(61));
  TableRef second = get();
  EXPECT_NE(second, first);

  tables.AddTable("/t");  // in its place
  clock.Advance(std::chrono::minutes(50));
  // The renewal finds another table at the path, and so leaves the time as it was. The old table
  // is good until minute 60 and is replaced at 61.
  EXPECT_EQ(get(), second);
  EXPECT_TRUE(Eventually([&] { return !second->renewal; }));
  clock.Advance(std::chrono::minutes(11));
  EXPECT_NE(get(), second);
  // The close would otherwise find tables in use, and flush and wait for them.
  first = second = nullptr;
  hb_connection_destroy(users);
}

TEST_F(ApiTest, ATableStaysUsableWhileItIsOpenedAnewButNotForEver) {
  FakeClock clock(NowMillis());
  const auto get = [&] {
    TableRef table;
    EXPECT_EQ(static_cast<KivoDBConnectionHandle*>(connection)->getKivoTableInode("/t", &table), 0);
    return table;
  };
  const TableRef table = get();
  std::promise<std::function<void()>> lookup;
  const auto hold = [&](standin::Call& call) {
    lookup.set_value(call.Hold(std::chrono::minutes(2), [](standin::Call&) {}));
  };
  // Returns what has the look-up answered, which else takes longer than the test.
  const auto openAnew = [&] {
    // A promise gives its future only once, so each look-up that is held needs a new one.
    lookup = {};
    cluster.Inject(standin::kFileServers, PathWalkPlusProc, {0, hold});
    clock.Advance(std::chrono::minutes(50));
    EXPECT_EQ(get(), table);
    return lookup.get_future().get();
  };
  std::function<void()> answerNow = openAnew();
  // Now 109 minutes after the opening. The table's hour is over, but a renewal that runs keeps it
  // usable, and another would begin only after minute 110.
  clock.Advance(std::chrono::minutes(59));
  EXPECT_EQ(get(), table);
  answerNow();
  EXPECT_TRUE(Eventually([&] { return !table->renewal; }));
  EXPECT_EQ(get(), table);

  // Who is silent may be gone for good, and the path lead elsewhere.
  answerNow = openAnew();
  tables.AddTable("/t");
  // More than an hour after the unanswered renewal began, the next use starts another. That one is
  // not held, finds the new table and ends; as the old time is long over, a later use opens the
  // path anew.
  clock.Advance(std::chrono::minutes(61));
  EXPECT_TRUE(Eventually([&] { return get() != table; }));
  // The late answer belongs to a renewal that is no longer the table's newest, and changes
  // nothing.
  answerNow();
}

TEST(Logging, LinesAreFormattedAndCut) {
  Log log;
  hb_log_message(HBASE_LOG_LEVEL_WARN, 7, "file.c", "main", hb_format_log_message("%d rows", 3));
  // The first 23 characters of the line are left out of the comparison.
  EXPECT_EQ(log.Take().substr(23),
            " WARN  " + std::to_string(getpid()) + "@file.c(main#7): 3 rows\n");
  const std::string text(5000, 'x');
  // 4085 characters and a mark of 10 make 4095, the length that the next check shows to pass
  // uncut.
  EXPECT_EQ(hb_format_log_message("%s", text.c_str()), text.substr(0, 4085) + "...(00914)");
  EXPECT_EQ(hb_format_log_message("%.4095s", text.c_str()), text.substr(0, 4095));
  pelq_log_message(text.c_str());
  // 1020 characters, three dots and the end of the line make 1024.
  EXPECT_EQ(log.Take(), text.substr(0, 1020) + "...\n");
  hb_log_set_level(static_cast<HBaseLogLevel>(7));
  EXPECT_TRUE(log.Take().ends_with("Invalid log level: 7\n"));
  // The unknown level was reported and not taken over.
  EXPECT_EQ(hb_log_get_level(), HBASE_LOG_LEVEL_INFO);
}

}  // namespace
}  // namespace kivo::pelq
