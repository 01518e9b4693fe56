#include "base/sql/pool.h"

#include <thread>

#include "base/os/file.h"
#include "base/sql/db.h"
#include "base/sql/testkit/databases.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::sql {
namespace {

class PoolTest : public ::testing::Test {
 protected:
  /// Occupies a connection for as long as it lives.
  Rows Hold() { return MUST(db->Query(ctx, "SELECT 1")); }

  void AwaitWaits(int64_t count) const { EXPECT_SOON(db->Stats().WaitCount, testing::Ge(count)); }

  const Context ctx;
  lumeris::testkit::ManualClock clock;
  const std::unique_ptr<DB> db = MUST(Open("sqlite3", ":memory:", clock));
};

TEST_F(PoolTest, KeepsTwoIdleConnections) {
  {
    const std::array held{Hold(), Hold(), Hold()};
    EXPECT_EQ(db->Stats().InUse, 3);
  }
  const PoolStats stats = db->Stats();
  EXPECT_EQ(stats.OpenConnections, 2);
  EXPECT_EQ(stats.Idle, 2);
  EXPECT_EQ(stats.MaxIdleClosed, 1);

  db->SetMaxOpenConns(1);
  EXPECT_EQ(db->Stats().Idle, 1);
  db->SetMaxIdleConns(-1);
  EXPECT_EQ(db->Stats().Idle, 0);
}

TEST_F(PoolTest, SurplusConnectionsStayForAsLongAsTheyAreUsed) {
  db->SetSurplusIdleTime(1s);
  for (const int count : {5, 3, 3}) {
    clock.Advance(600ms);
    std::vector<Rows> held;
    std::generate_n(std::back_inserter(held), count, [&] { return Hold(); });
  }
  EXPECT_EQ(db->Stats().Idle, 3);
  EXPECT_EQ(db->Stats().MaxIdleClosed, 2);
  clock.Advance(1h);
  EXPECT_EQ(db->Stats().Idle, 2);
}

TEST_F(PoolTest, SurplusConnectionsGoAlthoughNobodyCalls) {
  const testkit::TestDatabase file("sqlite3");
  const auto quiet = MUST(Open(file.Driver, file.DataSource, clock));
  quiet->SetMaxIdleConns(0);
  quiet->SetSurplusIdleTime(1s);
  MUST(quiet->Exec(ctx, "PRAGMA journal_mode = WAL; CREATE TABLE item (n)"));
  // The log is there for as long as a connection is.
  EXPECT_OK(os::Stat(file.Name + "-wal"));
  clock.Advance(1s);
  EXPECT_SOON(os::Stat(file.Name + "-wal").Ok(), false);
}

TEST_F(PoolTest, AThreadGetsBackTheConnectionThatItUsedLast) {
  MUST(db->Exec(ctx, "CREATE TABLE only_on_this_connection (n)"));
  Rows own = Hold();
  Rows other = Hold();
  MUST(own.Close());
  std::jthread([&] { MUST(other.Close()); }).join();
  EXPECT_OK(db->Exec(ctx, "SELECT * FROM only_on_this_connection"));
}

TEST_F(PoolTest, ServesWaitersInTheirOrder) {
  db->SetMaxOpenConns(1);
  Rows held = Hold();
  std::vector<int> served;
  {
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 3; i++) {
      waiters.emplace_back([&, i] {
        const Rows turn = Hold();
        served.push_back(i);
      });
      AwaitWaits(i + 1);
    }
    clock.Advance(500ms);
    MUST(held.Close());
  }
  EXPECT_THAT(served, ::testing::ElementsAre(0, 1, 2));
  EXPECT_EQ(db->Stats().WaitDuration, 1500ms);
  EXPECT_EQ(db->Stats().OpenConnections, 1);
}

TEST_F(PoolTest, WaitsEndWithTheirContextOrWithThePool) {
  db->SetMaxOpenConns(1);
  Rows held = Hold();
  const CancelScope scope = ctx.WithCancel();
  std::jthread cancelled([&] { EXPECT_FAILS(db->Ping(scope), ErrCanceled); });
  std::jthread patient([&] { EXPECT_FAILS(db->Ping(ctx), ErrClosed); });
  AwaitWaits(2);
  scope.Cancel();
  cancelled.join();
  db->Close();
  patient.join();

  EXPECT_TRUE(MUST(held.Next()));
  MUST(held.Close());
  EXPECT_EQ(db->Stats().OpenConnections, 0);
}

TEST_F(PoolTest, ReplacesConnectionsThatAreTooOldOrIdleTooLong) {
  db->SetConnMaxLifetime(10min);
  db->SetConnMaxIdleTime(7min);
  MUST(db->Exec(ctx, "CREATE TABLE only_on_this_connection (n)"));
  clock.Advance(6min);
  EXPECT_OK(db->Exec(ctx, "SELECT * FROM only_on_this_connection"));
  clock.Advance(6min);
  EXPECT_FALSE(db->Exec(ctx, "SELECT * FROM only_on_this_connection").Ok());
  clock.Advance(8min);

  const PoolStats stats = db->Stats();
  EXPECT_EQ(stats.MaxLifetimeClosed, 1);
  EXPECT_EQ(stats.MaxIdleTimeClosed, 1);
  EXPECT_EQ(stats.OpenConnections, 0);
}

TEST_F(PoolTest, AFailedConnectionAttemptFreesItsPlace) {
  const auto unreachable = MUST(Open("sqlite3", "/no/such/folder/file.db"));
  unreachable->SetMaxOpenConns(1);
  EXPECT_FAILS(unreachable->Ping(ctx), "/no/such/folder/file.db: unable to open database file");
  EXPECT_FAILS(unreachable->Ping(ctx), "/no/such/folder/file.db: unable to open database file");
}

/// What the connections of `Scripted` databases do and have seen.
struct Script {
  bool ResetFails = false;
  bool TransactionStaysOpen = false;
  std::atomic<int> Room = 100;  ///< How many more connections the server takes.
  std::atomic<int> Connections = 0;
  std::atomic<int> Refusals = 0;
  int Resets = 0;
  std::function<Result<>(const Context&)> Connect;
  std::function<Result<>(const Context&)> Clear;
} script;

/// Answers every query with the results (1, 2) and (3).
class ScriptedCursor final : public driver::Cursor {
 public:
  std::shared_ptr<const std::vector<Column>> Describe() override {
    return std::make_shared<const std::vector<Column>>(1, Column{.Name = results.front().size() == 2 ? "a" : "b"});
  }
  Result<bool> Next(std::span<Value> row) override {
    if (results.front().empty()) {
      return false;
    }
    row[0] = results.front().front();
    results.front().erase(results.front().begin());
    return true;
  }
  bool HasNextResultSet() const override { return results.size() > 1; }
  void NextResultSet() override { results.erase(results.begin()); }
  Result<> Close() override { return {}; }

 private:
  std::vector<Values> results{{1, 2}, {3}};
};

class ScriptedConnection final : public driver::Connection {
 public:
  ~ScriptedConnection() override { script.Room++; }
  Result<ExecResult> Exec(const Context&, std::string_view, Args) override { return ExecResult(); }
  Result<std::unique_ptr<driver::Cursor>> Query(const Context&, std::string_view, Args) override {
    return std::make_unique<ScriptedCursor>();
  }
  Result<std::unique_ptr<driver::Statement>> Prepare(const Context&, std::string_view) override { return ErrClosed; }
  Result<> Begin(const Context&, const TxOptions&) override { return {}; }
  Result<> Commit(const Context&) override { return {}; }
  Result<> Rollback(const Context&) override { return {}; }
  bool IsBroken() const override { return false; }
  bool IsStillConnected() override { return true; }
  Result<> ResetSession(const Context&) override {
    script.Resets++;
    return script.ResetFails ? Result<>(ErrBadConnection) : Result<>();
  }
  Result<> ClearSession(const Context& ctx) override { return script.Clear(ctx); }
  bool HasOpenTransaction() const override { return script.TransactionStaysOpen; }
};

class ScriptedConnector final : public driver::Connector {
 public:
  Result<std::unique_ptr<driver::Connection>> Connect(const Context& ctx) const override {
    if (script.Connect) {
      TRY(script.Connect(ctx));
    }
    if (script.Room-- <= 0) {
      script.Room++;
      script.Refusals++;
      return ErrServerFull;
    }
    script.Connections++;
    return std::make_unique<ScriptedConnection>();
  }
  const Zone& TimeZone() const override { return Zone::UTC(); }
};

class ScriptedPoolTest : public ::testing::Test {
 protected:
  ScriptedPoolTest() { std::construct_at(&script); }

  const Context ctx;
  lumeris::testkit::ManualClock clock;
  const std::unique_ptr<DB> db =
      std::make_unique<DB>(std::make_shared<Pool>(std::make_unique<ScriptedConnector>(), nullptr, clock));
};

TEST_F(ScriptedPoolTest, AConnectionIsResetBeforeItIsUsedAgain) {
  MUST(db->Exec(ctx, ""));
  EXPECT_EQ(script.Resets, 0);
  MUST(db->Exec(ctx, ""));
  EXPECT_EQ(script.Resets, 1);
  EXPECT_EQ(script.Connections, 1);

  script.ResetFails = true;
  EXPECT_OK(db->Exec(ctx, ""));
  EXPECT_EQ(script.Connections, 2);
}

TEST_F(ScriptedPoolTest, ASessionIsClearedBehindItsUsersBackAndTheNextOneWaitsForThat) {
  tasks::Signal begun;
  tasks::Signal answer;
  script.Clear = [&](const Context& ctx) {
    EXPECT_NE(ctx.Deadline(), Never);
    begun.Set();
    return answer.Wait(ctx);
  };
  db->SetClearsSessions(true);
  MUST(db->Exec(ctx, ""));
  MUST(begun.Wait(ctx));
  {
    const std::jthread next([&] { EXPECT_OK(db->Exec(ctx, "")); });
    EXPECT_SOON(db->Stats().WaitCount, 1);
    EXPECT_OK(db->Exec(ctx, "")) << "one connection can't serve two";
    EXPECT_EQ(script.Connections, 2);
    answer.Set();
  }
  EXPECT_EQ(script.Connections, 2);

  EXPECT_SOON(db->Stats().InUse, 0);  // Those that are being cleared count.
  db->SetMaxOpenConns(1);
  script.Clear = [](const Context&) { return errors::New("refused"); };
  for (const int connections : {2, 3, 4}) {
    EXPECT_OK(db->Exec(ctx, ""));
    EXPECT_EQ(script.Connections, connections);
  }
}

TEST_F(ScriptedPoolTest, AConnectionWithAnOpenTransactionIsNotUsedAgain) {
  script.TransactionStaysOpen = true;
  MUST(db->Exec(ctx, "BEGIN"));
  EXPECT_EQ(db->Stats().OpenConnections, 0);
}

TEST_F(ScriptedPoolTest, CallersShareWhatAFullServerHasLeftThem) {
  const auto awaitWaits = [&](int64_t count) { EXPECT_SOON(db->Stats().WaitCount, testing::Ge(count)); };
  const auto succeeding = [&] { EXPECT_OK(db->Ping(ctx)); };
  script.Room = 2;
  std::array held{MUST(db->Query(ctx, "")), MUST(db->Query(ctx, ""))};
  {
    const std::jthread refused(succeeding);
    awaitWaits(1);
    const std::jthread notTrying(succeeding);
    awaitWaits(2);
    EXPECT_EQ(script.Refusals, 1);
    MUST(held[0].Close());
  }
  EXPECT_EQ(script.Connections, 2);

  held[0] = MUST(db->Query(ctx, ""));
  {
    const std::jthread first(succeeding);
    const std::jthread second(succeeding);
    awaitWaits(4);
    const int refusals = script.Refusals;
    clock.Advance(1s);
    awaitWaits(5);
    EXPECT_EQ(script.Refusals, refusals + 1) << "one of them tries again";
    script.Room = 2;
    clock.Advance(1s);
  }
  EXPECT_EQ(script.Connections, 4);
}

TEST_F(ScriptedPoolTest, WithoutAnyConnectionAFullServerIsAnError) {
  script.Room = 0;
  std::vector<std::jthread> callers;
  for (int i = 0; i < 8; i++) {
    callers.emplace_back([&] { EXPECT_FAILS(db->Ping(ctx), ErrServerFull); });
  }
  callers.clear();
  EXPECT_EQ(db->Stats().InUse, 0);
}

/// One connection is in use, and further openings hang until the test ends them.
class OpeningTest : public ScriptedPoolTest {
 protected:
  struct Caller {
    CancelScope Ctx;
    std::jthread Thread;
  };

  OpeningTest() {
    UseAgain();  // A limit of openings counts only if a connection has come free lately.
    script.Connect = [this](const Context& caller) -> Result<> {
      openings++;
      const std::optional<Error> failure = TRY(outcomes.Receive(caller));
      return failure ? Result<>(*failure) : Result<>();
    };
  }

  ~OpeningTest() override { GiveUpAll(); }

  /// Returns once each caller waits, opens a connection or has been served.
  void Call(int count) {
    for (int i = 0; i < count; i++) {
      const auto progress = [this] { return openings + served + db->Stats().WaitCount; };
      const int64_t before = progress();
      Caller& caller = callers.emplace_back(ctx.WithCancel());
      caller.Thread = std::jthread([this, called = Context(caller.Ctx)] { served += db->Ping(called).Ok() ? 1 : 0; });
      EXPECT_SOON(progress(), testing::Gt(before));
    }
  }

  void UseAgain() {
    held.reset();
    held = MUST(db->Query(ctx, ""));
  }

  void GiveUpAll() {
    for (const Caller& caller : callers) {
      caller.Ctx.Cancel();
    }
    callers.clear();
  }

  void EndOpening(std::optional<Error> failure = std::nullopt) { MUST(outcomes.Send(ctx, std::move(failure))); }

  std::atomic<int> openings = 0;
  std::atomic<int> served = 0;
  tasks::Queue<std::optional<Error>> outcomes{1};
  std::optional<Rows> held = MUST(db->Query(ctx, ""));
  std::vector<Caller> callers;
};

TEST_F(OpeningTest, HasNoLimitByDefault) {
  Call(4);
  EXPECT_EQ(openings, 4);
}

class MaxOpeningTest : public OpeningTest {
 protected:
  MaxOpeningTest() { db->SetMaxOpening(2); }

  /// Has two callers wait for two others, who are opening connections, and expects `event` to let them open their own.
  void ExpectVoidAfter(const std::function<void()>& event) {
    Call(4);
    ASSERT_EQ(openings, 2);
    event();
    EXPECT_SOON(openings.load(), 4);

    EndOpening();
    EXPECT_SOON(db->Stats().Idle, 1);
    const Rows ready = MUST(db->Query(ctx, ""));
    Call(1);
    EXPECT_EQ(openings, 4) << "the limit counts again once an opening has succeeded";
  }
};

TEST_F(MaxOpeningTest, CallersWaitForWhicheverConnectionIsFreeFirst) {
  Call(4);
  held.reset();
  EXPECT_SOON(served.load(), 2);
  EXPECT_EQ(openings, 2);

  held = MUST(db->Query(ctx, ""));
  Call(2);
  EndOpening();
  // The first of those who waited opens the next connection, and the other gets the one that is ready.
  EXPECT_SOON(std::pair(openings.load(), served.load()), testing::Pair(3, 4));
}

TEST_F(MaxOpeningTest, IsVoidOnceTheLastReadyConnectionIsGone) {
  ExpectVoidAfter([&] {
    script.TransactionStaysOpen = true;
    held.reset();
    script.TransactionStaysOpen = false;
  });
}

TEST_F(MaxOpeningTest, IsVoidOnceTheLastReadyConnectionTurnsOutBroken) {
  ExpectVoidAfter([&] {
    script.ResetFails = true;
    held.reset();
    EXPECT_SOON(openings.load(), 4);
    script.ResetFails = false;
  });
}

TEST_F(MaxOpeningTest, IsVoidAfterAFailure) {
  ExpectVoidAfter([&] { EndOpening(errors::New("refused")); });
}

TEST_F(MaxOpeningTest, IsVoidOnceNoConnectionHasComeFreeForHalfASecond) {
  ExpectVoidAfter([&] { clock.Advance(500ms); });
}

TEST_F(MaxOpeningTest, IsVoidOnceNoOpeningHasEndedForASecond) {
  Call(2);
  for (int i = 0; i < 2; i++) {
    clock.Advance(400ms);
    clock.AwaitTimers(1);
    UseAgain();
  }
  Call(2);
  callers[0].Ctx.Cancel();  // Which tells nothing about the server.
  EXPECT_SOON(openings.load(), 3);
  clock.Advance(100ms);
  clock.AwaitTimers(1);
  EXPECT_EQ(openings, 3);
  clock.Advance(100ms);
  EXPECT_SOON(openings.load(), 4);
}

TEST_F(MaxOpeningTest, CountsAfterARefusalByAFullServerAndAfterOpeningsThatWereGivenUp) {
  Call(2);
  EndOpening(ErrServerFull);
  EXPECT_SOON(db->Stats().WaitCount, 1);
  GiveUpAll();

  const int before = openings;
  Call(3);
  EXPECT_EQ(openings, before + 2);
}

TEST_F(ScriptedPoolTest, RowsLeadFromOneResultToTheNext) {
  Rows rows = MUST(db->Query(ctx, ""));
  EXPECT_EQ(rows.Columns()[0].Name, "a");
  EXPECT_TRUE(MUST(rows.Next()));
  // The second row is skipped.
  ASSERT_TRUE(MUST(rows.NextResultSet()));
  EXPECT_EQ(rows.Columns()[0].Name, "b");
  EXPECT_EQ(MUST(rows.All()), std::vector<Values>{{3}});
  EXPECT_EQ(db->Stats().InUse, 0);
  EXPECT_FALSE(MUST(rows.NextResultSet()));

  // The end of a result keeps the connection as long as there is another one.
  rows = MUST(db->Query(ctx, ""));
  EXPECT_EQ(MUST(rows.All()).size(), 2U);
  EXPECT_FALSE(MUST(rows.Next()));
  EXPECT_EQ(db->Stats().InUse, 1);
}

}  // namespace
}  // namespace lumeris::sql
