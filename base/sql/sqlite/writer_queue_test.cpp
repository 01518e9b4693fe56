/*
 * Checks the order and the time limit of the writers' queue, first alone on a clock moved by hand,
 * then through the whole driver. `StartWaiting` makes the order of arrival certain without
 * sleeping: it returns only when its thread is about to wait, so calls made one after another line
 * up in that order. The fixtures' tests first occupy the turn, let others queue behind it, and
 * then release it or let time pass.
 */
#include "base/sql/sqlite/writer_queue.h"

#include <future>

#include "base/sql/sqlite/sqlite.h"
#include "base/sql/testkit/databases.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::sql::sqlite {
namespace {

/// Starts the work on a thread of its own, and returns once that has begun to wait.
template <class Work>
auto StartWaiting(Work work) {
  struct Observer final : tasks::WaitObserver {
    void AboutToWait() override {
      // Only the first wait counts. A second call would set the promise again, which throws.
      tasks::ObserveWaits(nullptr);
      waiting.set_value();
    }
    std::promise<void> waiting;
  };
  const auto observer = std::make_shared<Observer>();
  const std::future<void> waiting = observer->waiting.get_future();
  // The thread shares the ownership of the observer, since `ObserveWaits` gets a bare pointer and
  // this function may return first.
  auto outcome = std::async(std::launch::async, [observer, work] {
    tasks::ObserveWaits(observer.get());
    return work();
  });
  // The work must come to a wait. If it finished without one, this would block for good.
  waiting.wait();
  return outcome;
}

class WriterQueueTest : public ::testing::Test {
 protected:
  auto Queued(const Context& ctx = {}) {
    return StartWaiting([this, ctx] { return queue.Enter(ctx); });
  }

  lumeris::testkit::ManualClock clock;
  WriterQueue queue{clock};
  // Takes the free turn at once, so that whoever enters later has to wait. Declared last, it is
  // given back while the queue still exists.
  WriterQueue::Turn holder = MUST(queue.Enter({}));
};

TEST_F(WriterQueueTest, AWaitLastsWhileTheQueueMovesAndEndsWhenOneHolderStays) {
  auto first = Queued();
  auto second = Queued();
  auto third = Queued();
  for (auto* next : {&first, &second}) {
    clock.Advance(4900ms);
    // The turn must be given up first, as `get` blocks until the next writer has it.
    holder.reset();
    holder = MUST(next->get());
  }
  // The third has now waited 9.8 s, but the last hand-over was at 9.8 s too, so its limit lies at
  // 14.8 s. This step reaches it exactly.
  clock.Advance(5s);
  EXPECT_TRUE(IsBusyOrLocked(third.get().Err()));
  holder.reset();
  EXPECT_OK(queue.Enter({}));
}

TEST_F(WriterQueueTest, AWaiterWhoseContextEndsHoldsNobodyUp) {
  const CancelScope scope = Context().WithCancel();
  auto leaving = Queued(scope);
  auto staying = Queued();
  scope.Cancel();
  // Getting the result first makes sure that the waiter has left the line before the turn is
  // passed on.
  EXPECT_FAILS(leaving.get(), ErrCanceled);
  holder.reset();
  EXPECT_OK(staying.get());
}

class WritersTest : public ::testing::Test {
 protected:
  WritersTest() {
    MUST(UseWriteAheadLog(ctx, database.DataSource));
    MUST(db->Exec(ctx, "CREATE TABLE item (n)"));
  }

  Result<> Insert(Executor& executor, int number) {
    return executor.Exec(ctx, "INSERT INTO item VALUES (?)", {number}).Status();
  }

  /// In one of the three ways to write.
  Result<> Write(int number) {
    // Of the numbers 0 to 9, a lone statement writes 0, 3, 6 and 9, a query with RETURNING 1, 4
    // and 7, and a transaction 2, 5 and 8.
    if (number % 3 == 0) {
      return Insert(*db, number);
    }
    if (number % 3 == 1) {
      return db->QueryValue(ctx, "INSERT INTO item VALUES (?) RETURNING n", {number}).Status();
    }
    const auto tx = TRY(db->Begin(ctx));
    TRY(Insert(*tx, number));
    return tx->Commit();
  }

  const Context ctx;
  const testkit::TestDatabase database{"sqlite3"};
  const std::unique_ptr<DB> db = database.Open();
};

TEST_F(WritersTest, TransactionsAndLoneStatementsWriteInOrderOfArrival) {
  const auto holder = MUST(db->Begin(ctx));
  std::vector<std::future<Result<>>> writers;
  for (int number = 0; number < 9; number++) {
    writers.push_back(StartWaiting([this, number] { return Write(number); }));
  }
  MUST(holder->Rollback());
  // This call comes just as the lock changes hands, and must still line up behind those already
  // waiting.
  EXPECT_OK(Write(9));
  for (auto& writer : writers) {
    EXPECT_OK(writer.get());
  }
  EXPECT_EQ(MUST(db->QueryValue(ctx, "SELECT group_concat(n, '') FROM item")), "0123456789");
}

TEST_F(WritersTest, ACallThatLocksItselfOutFails) {
  const auto tx = MUST(db->Begin(ctx));
  // The transaction can't end while its own caller waits here, so only the limit for one holder
  // ends the wait.
  EXPECT_FAILS(Insert(*db, 1), "database is locked");
}

TEST_F(WritersTest, AWriteThatFailsOrIsLeftGivesUpItsTurn) {
  // In turn: an error during the run, as the smallest 64-bit integer has no absolute value; one
  // argument too many; rows dropped unread; a transaction dropped without an end.
  const std::array<std::function<void()>, 4> endings{
      [&] { EXPECT_FALSE(db->Exec(ctx, "INSERT INTO item VALUES (abs(-9223372036854775807 - 1))").Ok()); },
      [&] { EXPECT_FALSE(db->Exec(ctx, "INSERT INTO item VALUES (?)", {1, 2}).Ok()); },
      [&] { EXPECT_OK(db->Query(ctx, "INSERT INTO item VALUES (1), (2) RETURNING n")); },
      [&] { EXPECT_OK(db->Begin(ctx)); },
  };
  for (const auto& end : endings) {
    end();
    // The open rows keep a connection busy, so the insert needs another one and would be stopped
    // by a turn or lock left behind.
    const Rows occupyingItsConnection = MUST(db->Query(ctx, "SELECT 1"));
    EXPECT_OK(Insert(*db, 3));
  }
}

}  // namespace
}  // namespace lumeris::sql::sqlite
