#include <barrier>

#include "base/sql/sqlite/sqlite.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "brelko/engine.h"
#include "pkg/events/events.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::sqlstore {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

constexpr errors::Named ErrRefused{"refused"};

Error Busy() {
  return errors::Format("saving: %w",
                        errors::Of(sql::sqlite::EngineError{sql::sqlite::Busy, sql::sqlite::Busy, "busy"}));
}

class TransactionsTest : public testkit::StoreTest {
 protected:
  TransactionsTest() {
    // A call that takes a second connection where it should not now waits, until the test's context ends.
    store.Engine().SetMaxOpenConns(1);
    MUST(store.NewSession(ctx).Exec("CREATE TABLE entry (n INTEGER)"));
    around.Bus.AddEventListener<events::OrgCreated>([this](const Context&, const events::OrgCreated& event) {
      published.push_back(event.Id);
      return event.Id < 0 ? ErrRefused : Result<>();
    });
  }

  static Result<> Add(DBSession& session, int64_t number) {
    session.PublishAfterCommit(events::OrgCreated{.Id = number});
    return session.Exec("INSERT INTO entry VALUES (?)", number).Status();
  }

  static DBTransactionFunc Adding(int64_t number) {
    return [number](DBSession& session) { return Add(session, number); };
  }

  std::vector<int64_t> Stored(const Context& within) {
    return MUST(store.FromSession(
        within, [](DBSession& session) { return session.SQL("SELECT n FROM entry ORDER BY n").Find<int64_t>(); }));
  }

  const CancelScope patient = ctx.WithTimeout(60s);
  std::vector<int64_t> published;
};
ON_ALL_DATABASES(TransactionsTest);

TEST_P(TransactionsTest, InnerCallsJoinAndOnlyTheOutermostDecides) {
  const auto run = [&](const Result<>& verdict) {
    return store.InTransaction(patient, [&](const Context& inner) -> Result<> {
      TRY(store.WithDbSession(inner, Adding(1)));
      TRY(store.InTransaction(
          inner, [&](const Context& deeper) { return store.WithTransactionalDbSession(deeper, Adding(2)); }));
      EXPECT_FAILS(store.WithTransactionalDbSession(inner, [](DBSession&) -> Result<> { return ErrRefused; }),
                   ErrRefused);
      EXPECT_THAT(Stored(inner), ElementsAre(1, 2));
      EXPECT_THAT(published, IsEmpty());
      return verdict;
    });
  };
  EXPECT_FAILS(run(ErrRefused), ErrRefused);
  EXPECT_THAT(Stored(patient), IsEmpty());
  EXPECT_OK(run({}));
  EXPECT_THAT(Stored(patient), ElementsAre(1, 2));
  EXPECT_THAT(published, ElementsAre(1, 2));
}

TEST_P(TransactionsTest, TheOuterContextHoldsAgainAfterAnInnerCall) {
  EXPECT_OK(store.InTransaction(patient, [&](const Context& inner) -> Result<> {
    EXPECT_FAILS(store.WithDbSession(inner.WithTimeout(0s), Adding(1)), ErrDeadlineExceeded);
    return Add(**inner.Value(ContextSessionKey), 2);
  }));
  EXPECT_THAT(Stored(patient), ElementsAre(2));
}

TEST_P(TransactionsTest, EndsProperlyWhenItsContextIsCancelled) {
  const CancelScope failing = ctx.WithCancel();
  EXPECT_FAILS(store.WithTransactionalDbSession(failing,
                                                [&](DBSession& session) -> Result<> {
                                                  TRY(Add(session, 1));
                                                  failing.Cancel();
                                                  return Add(session, 2);
                                                }),
               ErrCanceled);

  const CancelScope finished = ctx.WithCancel();
  EXPECT_OK(store.WithTransactionalDbSession(finished, [&](DBSession& session) {
    const Result<> added = Add(session, 3);
    finished.Cancel();
    return added;
  }));
  EXPECT_THAT(Stored(patient), ElementsAre(3));
}

TEST_P(TransactionsTest, AHardFailureRollsBack) {
  const auto crash = [](DBSession& session) -> Result<> {
    TRY(Add(session, 1));
    errors::Fail("crash");
  };
  EXPECT_THROW(store.WithTransactionalDbSession(patient, crash).Ignore(), errors::HardFailure);
  EXPECT_THAT(Stored(patient), IsEmpty());
}

TEST_P(TransactionsTest, BusyWorkGetsSixAttempts) {
  const lumeris::testkit::LogCapture log;
  int attempts = 0;
  const auto busyUntil = [&](int attempt) {
    attempts = 0;
    return store.WithTransactionalDbSession(patient, [&](DBSession& session) -> Result<> {
      TRY(Add(session, ++attempts));
      return attempts < attempt ? Busy() : Result<>();
    });
  };
  EXPECT_OK(busyUntil(6));
  const auto retries = log.Find("Database locked, sleeping then retrying");
  ASSERT_THAT(retries, SizeIs(5));
  EXPECT_EQ(retries[4].at("retry"), "4");

  EXPECT_FAILS(busyUntil(7), "saving: busy");
  EXPECT_EQ(attempts, 6);
  EXPECT_THAT(Stored(patient), ElementsAre(6));
  EXPECT_THAT(published, ElementsAre(6));
}

TEST_P(TransactionsTest, WhoLosesADeadlockRunsAgain) {
  if (database->IsSQLite()) {
    return;  // A second writer cannot even begin.
  }
  store.Engine().SetMaxOpenConns(2);
  MUST(store.NewSession(ctx).Exec("CREATE TABLE rival (n INTEGER)"));
  MUST(store.NewSession(ctx).Exec("INSERT INTO rival VALUES (1)"));
  MUST(store.NewSession(ctx).Exec("INSERT INTO entry VALUES (1)"));

  std::barrier bothHoldOne(2);
  tasks::Group writers;
  for (const auto& [first, second] : {std::pair("entry", "rival"), std::pair("rival", "entry")}) {
    writers.Start([&, first = first, second = second](const Context&) {
      int attempts = 0;
      return store.WithTransactionalDbSession(patient, [&](DBSession& session) -> Result<> {
        TRY(session.Exec(text::Format("UPDATE %s SET n = n * 2", first)));
        if (++attempts == 1) {
          bothHoldOne.arrive_and_wait();
        }
        const Result<> done =
            session.InSavepoint([&] { return session.Exec(text::Format("UPDATE %s SET n = n * 2", second)).Status(); });
        // On MySQL the first update is lost too, so the commit has to fail.
        return database->IsMySQL() ? Result<>() : done;
      });
    });
  }
  EXPECT_OK(writers.Wait());
  EXPECT_THAT(Stored(patient), ElementsAre(4));
}

TEST_P(TransactionsTest, WhoAddsARowTooLateFindsIt) {
  store.Engine().SetMaxOpenConns(3);
  MUST(store.NewSession(ctx).Exec("CREATE UNIQUE INDEX once ON entry (n)"));
  const auto addUnlessThere = [&](const Context& within) {
    return store.WithTransactionalDbSession(within, [](DBSession& session) -> Result<> {
      const bool there = !TRY(session.SQL("SELECT n FROM entry WHERE n = 1").Find<int64_t>()).empty();
      return there ? ErrRefused : Add(session, 1);
    });
  };
  EXPECT_FAILS(Race(addUnlessThere, [&] { return addUnlessThere(patient); }), ErrRefused);

  int attempts = 0;
  const auto add = [&](DBSession& session) {
    ++attempts;
    return Add(session, 1);
  };
  EXPECT_FALSE(store.WithTransactionalDbSession(patient, add));
  EXPECT_EQ(attempts, database->IsSQLite() ? 1 : 2);
}

TEST_P(TransactionsTest, EventsNeedACommitAndCannotUndoIt) {
  const lumeris::testkit::LogCapture log;
  EXPECT_OK(store.WithDbSession(patient, Adding(1)));
  EXPECT_OK(store.WithTransactionalDbSession(patient, [](DBSession& session) -> Result<> {
    TRY(Add(session, -2));
    return Add(session, 3);
  }));
  EXPECT_THAT(published, ElementsAre(-2, 3));
  EXPECT_THAT(log.Find("Failed to publish event after commit."), SizeIs(1));
}

TEST_P(TransactionsTest, OnlyTheAttemptThatCommitsKeepsItsValuesAndRunsItsHooks) {
  static constexpr SessionKey<std::vector<int>> Seen;
  static constexpr SessionKey<std::vector<int>> Other;
  std::vector<std::vector<int>> heard;
  int attempts = 0;
  EXPECT_EQ(CarriedTransaction(patient), nullptr);
  EXPECT_OK(store.InTransaction(patient, [&](const Context& inner) -> Result<> {
    CarriedTransaction(inner)->Value(Seen).push_back(++attempts);
    TRY(store.WithTransactionalDbSession(inner, [&](DBSession& session) {
      session.Value(Other).push_back(-1);
      session.AfterCommit([&, inner] {
        EXPECT_EQ(CarriedTransaction(inner), nullptr);
        EXPECT_THAT(Stored(patient), ElementsAre(2));
        EXPECT_THAT(published, IsEmpty());
        heard.push_back(session.Value(Seen));
      });
      return Add(session, attempts);
    }));
    return attempts == 1 ? Busy() : Result<>();
  }));
  EXPECT_THAT(heard, ElementsAre(ElementsAre(2)));
}

TEST_P(TransactionsTest, AStepThatFailsIsUndoneAlone) {
  static constexpr SessionKey<std::vector<int64_t>> Seen;
  static constexpr SessionKey<int64_t> Late;
  MUST(store.NewSession(ctx).Exec("CREATE UNIQUE INDEX once ON entry (n)"));
  std::vector<int64_t> heard;
  const auto add = [&](const Context& within, int64_t number) {
    return store.WithDbSession(within, [&](DBSession& session) {
      session.Value(Seen).push_back(number);
      session.AfterCommit([&heard, number] { heard.push_back(number); });
      return Add(session, number);
    });
  };
  const CancelScope leaving = patient.WithCancel();
  EXPECT_OK(store.InTransaction(leaving, [&](const Context& inner) -> Result<> {
    DBSession& session = *CarriedTransaction(inner);
    const auto step = [&](std::vector<int64_t> numbers) {
      return [&, numbers = std::move(numbers)]() -> Result<> {
        for (const int64_t number : numbers) {
          TRY(add(inner, number));
        }
        return {};
      };
    };
    TRY(add(inner, 1));
    EXPECT_FALSE(session.InSavepoint(step({2, 3, 1})).Ok());
    TRY(session.InSavepoint([&]() -> Result<> {
      TRY(add(inner, 4));
      EXPECT_FALSE(session.InSavepoint(step({5, 4})).Ok());
      TRY(session.InSavepoint(step({6})));
      return add(inner, 7);
    }));
    EXPECT_FAILS(session.InSavepoint([&]() -> Result<> {
      session.Value(Late) = 1;
      TRY(session.InSavepoint(step({8})));
      return ErrRefused;
    }),
                 ErrRefused);
    EXPECT_EQ(session.Value(Late), 0);
    EXPECT_THAT(session.Value(Seen), ElementsAre(1, 4, 6, 7));
    EXPECT_FAILS(session.InSavepoint([&] {
      MUST(add(inner, 9));
      leaving.Cancel();
      return add(inner, 10);
    }),
                 ErrCanceled);
    return {};
  }));
  EXPECT_THAT(Stored(patient), ElementsAre(1, 4, 6, 7));
  EXPECT_THAT(published, ElementsAre(1, 4, 6, 7));
  EXPECT_THAT(heard, ElementsAre(1, 4, 6, 7));
}

TEST_P(TransactionsTest, AReadTransactionWaitsForNoWriterAndCannotWrite) {
  store.Engine().SetMaxOpenConns(2);
  const auto count = [](DBSession& session) { return session.Table("entry").Count(); };
  EXPECT_OK(store.InTransaction(patient, [&](const Context& inner) -> Result<> {
    TRY(store.WithDbSession(inner, Adding(1)));
    EXPECT_EQ(TRY(store.FromReadTransaction(patient, count)), 0);
    EXPECT_EQ(TRY(store.FromReadTransaction(inner, count)), 1);
    return {};
  }));
  EXPECT_FALSE(store.WithReadTransaction(patient, Adding(2)).Ok());
  EXPECT_THAT(Stored(patient), ElementsAre(1));
}

TEST_P(TransactionsTest, ASessionWithoutATransactionCannotBeJoinedForOne) {
  DBSession plain = store.NewSession(patient);
  EXPECT_FAILS(store.WithTransactionalDbSession(patient.With(ContextSessionKey, &plain), Adding(1)),
               "cannot reuse existing session that did not start transaction");
}

}  // namespace
}  // namespace lumeris::sqlstore
