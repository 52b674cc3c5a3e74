/*
 * Feeds tables of outcomes into JudgeReply and JudgeReport and checks the verdict on each: the
 * resulting error, the new count of tries, the delay before the next one and, for JudgeReply, the
 * repair. Series passes each count back in, as a loop of retries would, to show where a row of
 * equal failures ends. A count of 10 ends the tries on a hard mount and 3 on a soft one, so these
 * numbers in a row mean that the call is given up.
 */
#include "fs/client/fileclient/cc/base/rpc_reply.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <vector>

#include "fs/common/errors.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

constexpr bool kRead = false, kUpdate = true;
constexpr bool kSoft = false, kHard = true;
constexpr int kRandom = -1;  // a tenth to half a second

// The procedure stays GetattrProc even for an update unless a test names another, so that between
// such rows only the flag differs. The other flags keep their defaults, and tests set them on the
// record they get back.
RpcTry Try(bool isUpdate, uint16_t procedure = GetattrProc,
           uint16_t program = FileServerProgramId) {
  return {.progId = program, .procId = procedure, .fid = {2049, 16, 2}, .isUpdate = isUpdate};
}

// A random delay passes anywhere from 100 to 500, both included. Any other has to match to the
// millisecond.
bool Waits(const Judgement& judgement, int millis) {
  const auto delay = judgement.delay.count();
  return millis == kRandom ? delay >= 100 && delay <= 500 : delay == millis;
}

TEST(JudgeReply, FirstOutcomes) {
  // The first three fields go in, the others are expected back. At most one of `err`, from the
  // transport, and `status`, from the server, is set in a row, because the same number can mean
  // different things: ESRCH for an update is reported as a status, but drops the container as an
  // `err`.
  const struct {
    bool isUpdate;
    int err, status;
    int result, numTries, millis;
    Repair repair;
  } cases[] = {
      {kRead, 0, 0, 0, 0, 0, Repair::kNone},
      {kRead, 0, ENOENT, ENOENT, 10, 0, Repair::kNone},
      {kRead, 0, ESRCH, ESRCH, 1, kRandom, Repair::kDropContainer},
      {kRead, 0, ENODEV, EAGAIN, 1, 0, Repair::kNotOnServer},
      {kRead, 0, ESTALE, EAGAIN, 1, 0, Repair::kDropContainer},
      {kRead, 0, kErrServerRetry, EAGAIN, 1, 1000, Repair::kNone},
      {kRead, 0, kErrTiered, kErrTiered, 1, 0, Repair::kNone},
      {kRead, 0, kErrQuickRetry, EAGAIN, 1, 10, Repair::kNone},
      {kRead, kErrAuthenticateAgain, 0, EAGAIN, 1, 1000, Repair::kNone},
      {kRead, ETIMEDOUT, 0, EAGAIN, 1, 1000, Repair::kDropServer},
      {kUpdate, ETIMEDOUT, 0, EAGAIN, 0, 0, Repair::kReportFailure},
      // A master that is none is reported. The same said by the transport is old knowledge.
      {kUpdate, 0, ESRCH, EAGAIN, 0, 0, Repair::kReportFailure},
      {kUpdate, 0, ENODEV, EAGAIN, 0, 0, Repair::kReportFailure},
      {kUpdate, ESRCH, 0, ESRCH, 1, kRandom, Repair::kDropContainer},
      // Without a ticket no server can help.
      {kRead, kErrNoTicket, 0, kErrNoTicket, 0, 0, Repair::kNone},
      {kUpdate, EKEYEXPIRED, 0, EKEYEXPIRED, 0, 0, Repair::kNone},
      {kRead, kErrInvalidTicket, 0, EAGAIN, 1, 1000, Repair::kDropServer},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << test.isUpdate << ' ' << test.err << ' ' << test.status);
    // Each row is a first try on a hard mount. The last argument is false only for the rows of
    // dispatcher queues, tested further down.
    const Judgement got = JudgeReply(Try(test.isUpdate), test.err, test.status, 0, kHard, true);
    EXPECT_EQ(got.err, test.result);
    EXPECT_EQ(got.numTries, test.numTries);
    EXPECT_TRUE(Waits(got, test.millis)) << got.delay.count();
    EXPECT_EQ(got.repair, test.repair);
  }
}

// The counts that a series of equal outcomes goes through, until it ends.
std::vector<int> Series(const RpcTry& sent, int err, int status, bool hard, size_t most = 12) {
  std::vector<int> counts;
  int numTries = 0;
  do {
    const Judgement got = JudgeReply(sent, err, status, numTries, hard, true);
    numTries = got.numTries;
    counts.push_back(numTries);
    if (got.err == 0 || got.err == ENOSYS) break;
  } while (numTries < MaxTries(hard) && counts.size() < most);
  return counts;
}

TEST(JudgeReply, SeriesEndOnASoftMountOnly) {
  using Counts = std::vector<int>;
  EXPECT_EQ(Series(Try(kRead), ETIMEDOUT, 0, kSoft), (Counts{1, 2, 3}));
  // The count stops rising at 9, one below the limit, so only `most` ends this series, after
  // twelve entries.
  EXPECT_EQ(Series(Try(kRead), ETIMEDOUT, 0, kHard), (Counts{1, 2, 3, 4, 5, 6, 7, 8, 9, 9, 9, 9}));
  // After 9 the count starts again at 0, so a hard mount never gives up here either.
  EXPECT_EQ(Series(Try(kRead), 0, ESRCH, kHard), (Counts{1, 2, 3, 4, 5, 6, 7, 8, 9, 0, 1, 2}));
  // A second ESTALE in a row is believed: the count jumps from 1 to 10, which ends the tries.
  EXPECT_EQ(Series(Try(kRead), 0, ESTALE, kHard), (Counts{1, 10}));
  EXPECT_EQ(Series(Try(kRead), 0, ENOSYS, kHard), (Counts{1, 2, 10}));

  // Another failure says nothing of where the file is.
  RpcTry sent = Try(kRead);
  // With this flag an ESTALE at a count of 2 still leads to another try, even on a soft mount. At
  // 3 it becomes the result.
  sent.mayHaveMoved = true;
  const Judgement moved = JudgeReply(sent, 0, ESTALE, 2, kSoft, true);
  EXPECT_EQ(moved.repair, Repair::kDropContainer);
  EXPECT_TRUE(TriesAgain(moved.err, moved.numTries, kSoft));
  EXPECT_EQ(JudgeReply(sent, 0, ESTALE, 3, kSoft, true).err, ESTALE);

  // The last one changes nothing any more.
  const Judgement last = JudgeReply(Try(kRead), 0, ESRCH, 2, kSoft, true);
  EXPECT_EQ(last.err, EAGAIN);
  EXPECT_EQ(last.repair, Repair::kNone);
  EXPECT_EQ(last.delay.count(), 0);
}

TEST(JudgeReply, UnknownProcedures) {
  const struct {
    int program, procedure;
    bool needsNewer;
    int result;
    Repair repair;
  } cases[] = {
      {FileServerProgramId, FileReadMCProc, false, EAGAIN, Repair::kOlderProcedure},
      {FileServerProgramId, MkdirSUProc, false, EAGAIN, Repair::kOlderProcedure},
      {FileServerProgramId, FileWriteMCProc, true, ENOSYS, Repair::kNone},
      {FileServerProgramId, HardLinkProc, false, ENOSYS, Repair::kNone},
      {DBServerProgramId, 3, false, ENOSYS, Repair::kNone},
      {FileServerProgramId, SyncFileProc, false, EAGAIN, Repair::kReportFailure},
      {FileServerProgramId, S3BucketRenameProc, true, ENOSYS, Repair::kNone},
  };
  for (const auto& test : cases) {
    // ENOSYS comes as the transport's error on the first try of an update. What differs is whether
    // the verdict falls back to an older procedure, reports the server or gives up, and
    // `needsNewer` rules out the first.
    RpcTry sent = Try(kUpdate, test.procedure, test.program);
    sent.needsNewer = test.needsNewer;
    const Judgement got = JudgeReply(sent, ENOSYS, 0, 0, kHard, true);
    EXPECT_EQ(got.err, test.result) << test.procedure;
    EXPECT_EQ(got.repair, test.repair) << test.procedure;
  }
}

TEST(JudgeReply, DispatcherQueuesDifferInAFewRows) {
  // With true as the last argument, a first ENODEV gives EAGAIN with no delay. Here the error
  // itself comes back, with a second to wait.
  Judgement got = JudgeReply(Try(kRead), 0, ENODEV, 1, kHard, false);
  EXPECT_EQ(got.err, ENODEV);
  EXPECT_EQ(got.delay.count(), 1000);
  got = JudgeReply(Try(kUpdate), kErrAuthenticateAgain, 0, 0, kHard, false);
  EXPECT_EQ(got.err, EAGAIN);
  EXPECT_EQ(got.repair, Repair::kNone);
  // These end at once with the status as the result, where kErrQuickRetry would otherwise be tried
  // again after 10 ms.
  for (int status : {ENOSYS, kErrQuickRetry, kErrAuthenticateAgain}) {
    got = JudgeReply(Try(kRead), 0, status, 0, kHard, false);
    EXPECT_EQ(got.err, status);
    EXPECT_EQ(got.numTries, 10);
  }
}

TEST(JudgeReport, FollowsTheDiva) {
  const struct {
    int report;
    bool hard;
    int numTries;
    int result, newTries, millis;
  } cases[] = {
      {0, kHard, 0, EAGAIN, 1, kRandom},
      {EAGAIN, kHard, 4, EAGAIN, 5, 5000},
      {ECONNRESET, kHard, 0, ECONNRESET, 1, 15000},
      {ECONNRESET, kHard, 1, ECONNRESET, 2, 5000},
      {ECONNRESET, kHard, 9, ECONNRESET, 9, 3000},
      {ECONNRESET, kSoft, 1, ECONNRESET, 2, 1000},
      {ECONNRESET, kSoft, 2, ECONNRESET, 3, 0},
      {ENOENT, kHard, 0, ETIMEDOUT, 10, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << test.report << ' ' << test.hard << ' ' << test.numTries);
    // ETIMEDOUT is the failure that was reported. It is the result only in the ENOENT row, whose
    // count of 10 ends the tries. On a soft mount the step from 2 to 3 is the last, so it has no
    // delay.
    const Judgement got = JudgeReport(ETIMEDOUT, test.report, test.numTries, test.hard, true);
    EXPECT_EQ(got.err, test.result);
    EXPECT_EQ(got.numTries, test.newTries);
    EXPECT_TRUE(Waits(got, test.millis)) << got.delay.count();
  }
}

}  // namespace
}  // namespace kivo::fs
