/*
 * Checks how a session lives and ends: transactions and savepoints, closures and processors,
 * contexts, threads, prepared statements, engine groups and the SQL log. Watched beans are stored
 * as members and write each event with their id into a journal that the fixture owns too. The
 * journal's text is therefore the order of the calls, and TakeJournal empties it for the next
 * step.
 */
#include <thread>

#include "brelko/beans/processors.h"
#include "brelko/engine/engine_group.h"
#include "brelko/testkit/sessions.h"

namespace lumeris::brelko {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using testkit::Member;

/// A member that tells a journal what happens to it.
struct Watched {
  int64_t Id = 0;
  std::string Login;
  // Shared, so that copies of a bean made for later work still write to the same journal. Tell
  // dereferences it unchecked, so a bean has to be made with one, as the fixture's Bean does.
  std::shared_ptr<std::string> Journal;

  static std::string TableName() { return "member"; }

  void BeforeInsert() { Tell("before-insert"); }
  void AfterInsert() { Tell("inserted"); }
  void BeforeUpdate() { Tell("before-update"); }
  void AfterUpdate() { Tell("updated"); }
  void BeforeDelete() { Tell("before-delete"); }
  void AfterDelete() { Tell("deleted"); }

  void Tell(std::string_view event) const { *Journal += text::Format("%s:%d ", event, Id); }
};
DESCRIBE_WITH(Watched, FACETS(Processors), FIELD(Id), FIELD(Login), FIELD(Journal, .orm = "-"));

class SessionLifeTest : public testkit::SessionTest {
 protected:
  Watched Bean(int64_t id, std::string login = {}) const { return {id, std::move(login), journal}; }
  std::string TakeJournal() { return std::exchange(*journal, {}); }

  static BeanClosure Telling(std::string event) {
    // The cast is unchecked, so such a closure may only be chained onto operations with Watched
    // beans.
    return [event](records::Ref bean) { static_cast<Watched*>(bean.value)->Tell(event); };
  }

  std::shared_ptr<std::string> journal = std::make_shared<std::string>();
};
ON_ALL_DATABASES(SessionLifeTest);

TEST_P(SessionLifeTest, OnlyACommitMakesChangesLast) {
  // Asks through the engine, outside the session's transaction, and so sees only what has been
  // committed.
  const auto count = [&] { return MUST(engine->Count(Member{})); };
  EXPECT_OK(session.Commit());
  ASSERT_OK(session.Begin());
  ASSERT_OK(session.Delete(Member{.Id = 1}));
  // Beginning again inside an open transaction joins it: the single Commit below makes both
  // deletions last.
  ASSERT_OK(session.Begin());
  // A clone works in the same transaction, so the session sees its deletion at once: 4 - 2 = 2.
  ASSERT_OK(session.Clone().Delete(Member{.Id = 2}));
  EXPECT_EQ(MUST(session.Count(Member{})), 2);
  EXPECT_EQ(count(), 4);
  ASSERT_OK(session.Commit());
  // Nothing is open any more, so this succeeds without sending anything, and the last SQL is still
  // COMMIT.
  EXPECT_OK(session.Rollback());
  EXPECT_EQ(session.LastSQL().Text, "COMMIT");
  EXPECT_EQ(count(), 2);

  // Ways to leave a transaction without a commit: rolling back, closing, assigning another session
  // over it, and a failing statement under AutoClose. Each must undo the deletion and give the
  // connection back.
  void (*const endings[])(Session&) = {
      [](Session& open) { EXPECT_OK(open.Rollback()); },
      [](Session& open) { open.Close(); },
      [](Session& open) { open = open.GetEngine().NewSession(); },
      [](Session& open) { EXPECT_FALSE(open.AutoClose().Exec("no statement").Ok()); },
  };
  for (const auto end : endings) {
    ASSERT_OK(session.Begin());
    ASSERT_OK(session.Exec("DELETE FROM member"));
    end(session);
    EXPECT_FALSE(session.InTransaction());
    EXPECT_EQ(count(), 2);
    EXPECT_EQ(engine->DB().Stats().InUse, 0);
  }
  EXPECT_TRUE(session.IsClosed());
}

TEST_P(SessionLifeTest, ClosuresAndProcessorsSurroundOneStatement) {
  // The closures belong to the statement of the first bean and are used up by it. The second bean
  // has only its own processors.
  ASSERT_OK(session.Before(Telling("first")).After(Telling("then")).Insert(Bean(0), Bean(0)));
  EXPECT_EQ(TakeJournal(), "first:0 before-insert:0 then:5 inserted:5 before-insert:0 inserted:6 ");

  // A list is one statement, so all its beans are prepared before it runs, and each is finished
  // after it.
  ASSERT_OK(session.After(Telling("then")).Insert(std::vector{Bean(7), Bean(8)}));
  EXPECT_EQ(TakeJournal(), "before-insert:7 before-insert:8 then:7 inserted:7 then:8 inserted:8 ");

  // Id 1 is taken, so the insert fails. Its After closure must be dropped, not passed on to the
  // delete that follows.
  EXPECT_FALSE(session.After(Telling("never")).Insert(Bean(1)).Ok());
  ASSERT_OK(session.Delete(Bean(1)));
  EXPECT_EQ(TakeJournal(), "before-insert:1 before-delete:1 deleted:1 ");
}

TEST_P(SessionLifeTest, AfterWorkWaitsForTheCommitAndOutlivesTheBean) {
  const auto shared = std::make_shared<Watched>(Bean(0));
  ASSERT_OK(session.Begin());
  // The beans passed here and in the next line are temporaries, gone before the commit calls their
  // processors.
  ASSERT_OK(session.Delete(Bean(1)));
  ASSERT_OK(session.ID(2).Update(Bean(2, "bobby")));
  ASSERT_OK(session.After([](records::Ref bean) { static_cast<Watched*>(bean.value)->Login = "seen"; }).Insert(shared));
  // The id is written back at once; only the After closures and processors wait.
  EXPECT_EQ(shared->Id, 5);
  EXPECT_EQ(TakeJournal(), "before-delete:1 before-update:2 before-insert:0 ");

  ASSERT_OK(session.Commit());
  // The commit runs the work after inserts first, then updates, then deletes, whatever the order
  // of the statements was.
  EXPECT_EQ(TakeJournal(), "inserted:5 updated:2 deleted:1 ");
  EXPECT_EQ(shared->Login, "seen");
}

TEST_P(SessionLifeTest, AfterWorkDiesWithItsTransaction) {
  ASSERT_OK(session.Begin());
  ASSERT_OK(session.Delete(Bean(1)));
  ASSERT_OK(session.Rollback());

  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  ASSERT_OK(session.Begin());
  ASSERT_OK(session.Delete(Bean(2)));
  // The commit fails under the canceled context, and the processor for bean 2 is not called
  // either.
  EXPECT_FAILS(session.Context(ended).Commit(), ErrCanceled);

  ASSERT_OK(session.Context({}).Begin());
  // Puts one entry into each of the three lists of waiting work. Undoing the savepoint must take
  // them all back, while the transaction around it can still commit.
  EXPECT_FAILS(session.InSavepoint([&]() -> Result<> {
    TRY(session.Delete(Bean(3)));
    TRY(session.ID(4).Update(Bean(4, "undone")));
    TRY(session.Insert(Bean(0)));
    return ErrCanceled;
  }),
               ErrCanceled);
  ASSERT_OK(session.Commit());
  EXPECT_EQ(TakeJournal(), "before-delete:1 before-delete:2 before-delete:3 before-update:4 before-insert:0 ");
  EXPECT_EQ(MUST(session.Count(Member{})), 4);
  // A savepoint needs an open transaction.
  EXPECT_FALSE(session.InSavepoint([] { return Result<>(); }).Ok());
}

TEST_P(SessionLifeTest, TheEndOfTheContextInterruptsARunningStatement) {
  // SQLite has no sleep function, so it counts upwards without end instead.
  const std::string endless =
      database.IsSQLite() ? "WITH RECURSIVE up(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM up) SELECT max(n) FROM up"
      : database.IsPostgres() ? "SELECT pg_sleep(3600)"
                              : "SELECT sleep(3600)";
  ASSERT_OK(session.Begin());
  // Leaves a change and its lock behind, so that the last deletion of the same row can show that
  // both are gone.
  ASSERT_OK(session.Delete(Member{.Id = 1}));
  const CancelScope brief = Context().WithTimeout(50ms);
  EXPECT_FAILS(session.Context(brief).SQL(endless).Get<std::string>(), ErrDeadlineExceeded);
  session.Close();

  const CancelScope another = Context().WithTimeout(50ms);
  EXPECT_FAILS(session.Context(another).Exec(endless), ErrDeadlineExceeded);
  // Nothing holds a lock any more, and the transaction is undone.
  EXPECT_EQ(MUST(session.Context({}).Delete(Member{.Id = 1})), 1);
}

TEST_P(SessionLifeTest, SessionsShareAnEngineAcrossThreads) {
  constexpr int Writers = 4;
  constexpr int Rounds = 10;
  std::vector<std::jthread> writers;
  for (int i = 0; i < Writers; ++i) {
    writers.emplace_back([&] {
      Session own = engine->NewSession();
      for (int round = 0; round < Rounds; ++round) {
        ASSERT_OK(own.Begin());
        // The row lock keeps the others from reading the age until this round commits. Without it
        // two threads could write the same sum, and the total would fall short of 30 + 4 * 10 =
        // 70.
        const Member ann = MUST(own.ForUpdate().ID(1).Get<Member>()).value();
        ASSERT_OK(own.ID(1).Update(Member{.Age = ann.Age + 1}));
        ASSERT_OK(own.Commit());
      }
    });
  }
  // Destroying the threads joins them, so the age is read after the last commit.
  writers.clear();
  EXPECT_EQ(MUST(session.ID(1).Get<Member>())->Age, 30 + Writers * Rounds);
}

TEST_P(SessionLifeTest, PreparedStatementsTakeNewArguments) {
  session.Prepare();
  // The second round sends the same texts with id 2, so a reused statement that kept its old
  // arguments would change or read row 1.
  for (const int64_t id : {1, 2}) {
    EXPECT_EQ(MUST(session.ID(id).Update(Member{.Age = id})), 1);
    EXPECT_EQ(MUST(session.ID(id).Get<Member>())->Age, id);
  }
  EXPECT_FALSE(session.Exec("no statement").Ok());
}

TEST_P(SessionLifeTest, AGroupReadsFromItsReplicaButWritesToItsMaster) {
  const sql::testkit::TestDatabase lagging(GetParam());
  // A separate database that nothing copies to. An answer of 0 therefore proves that the replica
  // was read.
  std::vector<std::unique_ptr<Engine>> replicas;
  replicas.push_back(MUST(NewEngine(lagging.Driver, lagging.DataSource)));
  ASSERT_OK(replicas.front()->CreateTables({Member{}}));
  EngineGroup group(MUST(engine->Clone()), std::move(replicas));

  Session grouped = group.NewSession();
  ASSERT_OK(grouped.Insert(Member{.Login = "eve"}));
  EXPECT_EQ(MUST(grouped.Count(Member{})), 0);
  ASSERT_OK(grouped.Begin());
  // Inside a transaction reads go to the master too, where eve makes it 4 + 1 = 5.
  EXPECT_EQ(MUST(grouped.Count(Member{})), 5);
}

TEST_P(SessionLifeTest, QueriesFollowTheSessionsSwitchAndOtherStatementsTheEngines) {
  const auto work = [&] {
    MUST(session.Begin());
    MUST(session.Query("SELECT 1"));
    MUST(session.Exec("DELETE FROM note"));
    MUST(session.Rollback());
    return log->Take();
  };
  EXPECT_THAT(work(), IsEmpty());
  engine->ShowSQL();
  // The engine's switch covers the Exec but neither the query nor the transaction's markers.
  EXPECT_THAT(work(), ElementsAre("[SQL] DELETE FROM note"));
  engine->ShowSQL(false);
  // Stays on for the runs that follow, unlike settings that hold for one operation.
  session.MustLogSQL();
  EXPECT_THAT(work(), ElementsAre("[SQL] BEGIN TRANSACTION", "[SQL] SELECT 1", "[SQL] ROLL BACK"));
  engine->ShowExecTime();
  // With times shown, the query's line carries its duration and the transaction's markers are no
  // longer logged.
  EXPECT_THAT(work(), ElementsAre(StartsWith("[SQL] SELECT 1 - took: ")));
}

}  // namespace
}  // namespace lumeris::brelko
