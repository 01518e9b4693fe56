/*
 * Checks both ways of locking against real databases, alone and with several tasks competing for
 * one row. The tests move a manual clock to make rows due or abandoned, and use latches to hold a
 * job open until the others have acted. The shared counter `runs` shows how often a job was
 * executed, and the number of rows shows whether a lock remains.
 */
#include "pkg/infra/serverlock/serverlock.h"

#include <atomic>
#include <latch>

#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::serverlock {
namespace {

class ServerLockTest : public sqlstore::testkit::StoreTest {
 protected:
  int64_t Rows(std::string_view condition = "") {
    return sqlstore::testkit::CountRows(store, "server_lock", condition);
  }

  // Puts the last start an hour back, far beyond the 1min interval of the tests that use it.
  void LeaveAbandonedRow() {
    sqlstore::testkit::InsertRow(store, "server_lock",
                                 {{"operation_uid", "job"}, {"last_execution", around.Clock.Now().Unix() - 3600}});
  }

  ServerLockService locks{store, around.Tracer, around.Clock};
  // Atomic, because jobs in different tasks may raise it.
  std::atomic<int> runs = 0;
  const Job count = [this](const Context&) { runs++; };
};
ON_ALL_DATABASES(ServerLockTest);

TEST_P(ServerLockTest, APeriodicJobRunsOnceInItsInterval) {
  struct Step {
    Duration Wait;
    Duration Interval;
    int Runs;
  };
  // The second step stops a second short of the hour and runs nothing; the third completes it and
  // brings the second run. An interval of 0 lets a run follow at once. The row's version keeps
  // pace with the runs.
  for (const Step step : {Step{0s, 1h, 1}, {1h - 1s, 1h, 1}, {1s, 1h, 2}, {0s, 1h, 2}, {0s, 0s, 3}}) {
    around.Clock.Advance(step.Wait);
    ASSERT_OK(locks.LockAndExecute(ctx, "job", step.Interval, count));
    EXPECT_EQ(runs, step.Runs);
    EXPECT_EQ(Rows(text::Format("version = %d", step.Runs)), 1);
  }
  ASSERT_OK(locks.LockAndExecute(ctx, "another job", 1h, count));
  EXPECT_EQ(runs, 4);
}

// A task that read the old row loses on the version, and one that comes later finds a fresh start
// time.
TEST_P(ServerLockTest, OfManyWhoFindAJobDueOneRunsIt) {
  LeaveAbandonedRow();
  tasks::Group instances;
  for (int instance = 0; instance < 8; instance++) {
    instances.Start([&](const Context& running) { return locks.LockAndExecute(running, "job", 1min, count); });
  }
  ASSERT_OK(instances.Wait());
  EXPECT_EQ(runs, 1);
}

TEST_P(ServerLockTest, OfManyWhoFindAnAbandonedLockOneTakesItOver) {
  LeaveAbandonedRow();
  constexpr int Instances = 8;
  // Keeps the winner's job going until the other seven have been refused. If it ended sooner, its
  // row would be deleted and a late task could rightly run the job again.
  std::latch allHaveTried(Instances);
  tasks::Group instances;
  for (int instance = 0; instance < Instances; instance++) {
    instances.Start([&](const Context& running) -> Result<> {
      const Result<> done = locks.LockExecuteAndRelease(running, "job", 1min, [&](const Context&) {
        runs++;
        allHaveTried.arrive_and_wait();
      });
      if (!done) {
        EXPECT_NE(done.Err().As<ServerLockExistsError>(), nullptr);
        EXPECT_FAILS(done, "there is already a lock for this actionName: job");
        allHaveTried.count_down();
      }
      return {};
    });
  }
  ASSERT_OK(instances.Wait());
  EXPECT_EQ(runs, 1);
  EXPECT_EQ(Rows(), 0);
  const auto failed = [](const auto& span) { return !span.Errors.empty(); };
  // Each refused call leaves one failed span, and the winner leaves none.
  EXPECT_EQ(std::ranges::count_if(around.Tracer.Ended(), failed), Instances - 1);
}

TEST_P(ServerLockTest, TheLockIsReleasedHoweverTheJobEnds) {
  const CancelScope ending = ctx.WithCancel();
  EXPECT_OK(locks.LockExecuteAndRelease(ending, "job", 1h, [&](const Context&) {
    EXPECT_EQ(Rows(), 1);
    // Ends the caller's context inside the job; the row must be deleted all the same.
    ending.Cancel();
  }));
  EXPECT_EQ(Rows(), 0);

  EXPECT_THROW(locks.LockExecuteAndRelease(ctx, "job", 1h, [](const Context&) { errors::Fail("broken"); }).Ignore(),
               errors::HardFailure);
  EXPECT_EQ(Rows(), 0);
}

TEST_P(ServerLockTest, ARunThatTookTooLongLeavesItsSuccessorsLock) {
  std::latch takenOver(1);
  std::latch firstHasEnded(1);
  tasks::Group successor;
  EXPECT_OK(locks.LockExecuteAndRelease(ctx, "job", 1min, [&](const Context&) {
    // Makes the running job's lock exactly old enough to count as abandoned, so the successor can
    // take it over.
    around.Clock.Advance(1min);
    successor.Start([&](const Context& running) {
      return locks.LockExecuteAndRelease(running, "job", 1min, [&](const Context&) {
        takenOver.count_down();
        firstHasEnded.wait();
      });
    });
    takenOver.wait();
  }));
  // The first run has released by now, but the remaining row carries the successor's start time.
  EXPECT_EQ(Rows(), 1);
  firstHasEnded.count_down();
  ASSERT_OK(successor.Wait());
  EXPECT_EQ(Rows(), 0);
}

}  // namespace
}  // namespace lumeris::serverlock
