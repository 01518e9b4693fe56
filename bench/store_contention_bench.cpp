// The store under many callers at once, with the shipped settings. The SQLite file lies in $TMPDIR, which has to be on
// a real disk for the writers' figures to count; the two servers are started for the run.

#include <libpq-fe.h>
#include <mysql.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <thread>

#include "base/tasks/clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/output.h"
#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/model.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris {
namespace {

// Lets a number of threads repeat a call without pause for a fixed span and turns the recorded
// durations into rates and percentiles. On SQLite it compares readers with and without a writer
// beside them, and then looks at how evenly many writers are served. On PostgreSQL and MariaDB it
// compares the store's look-up of a user with the same SQL text sent through the plain client
// library. Rates are the best of the rounds, while the writers' durations are pooled over all of
// them.
constexpr int Rounds = 3;
constexpr Duration WarmUp = 300ms;
constexpr Duration Span = 1s;
constexpr int Readers = 4;
constexpr int Many = 32;
constexpr int64_t AdminID = 1;

using Call = std::function<void()>;
/// Makes the call of one thread, on that thread.
using Caller = std::function<Call()>;
using Durations = std::vector<Duration>;

/// How long each call took that ended within `Span`, or was still under way at its end.
Durations Measure(int threadCount, const Caller& caller) {
  const tasks::Clock& clock = tasks::Clock::System();
  // Lies in the future, so the threads can start, connect and get going before anything counts.
  const Instant start = clock.Monotonic() + WarmUp;
  std::vector<Durations> taken(threadCount);
  {
    // The end of this block joins the threads, so `taken` is complete when it is read below. It
    // has one place for each thread and does not grow meanwhile, so the threads need no lock.
    std::vector<std::jthread> threads;
    for (Durations& own : taken) {
      threads.emplace_back([&] {
        // Made on the thread itself, so each gets its own connection or context and sets it up
        // during the warm-up.
        const Call call = caller();
        Durations calls;
        // The end of one call is the beginning of the next, which leaves no gap. With the warm-up
        // ending at 300 ms, a call from 290 to 310 counts with its full 20 ms. One from 1,290 to
        // 1,340 counts with 50, so slow calls at the end are not lost. None begins from 1,300 on.
        for (Instant began = clock.Monotonic(); began < start + Span;) {
          call();
          const Instant ended = clock.Monotonic();
          if (ended >= start) {
            calls.push_back(ended - began);
          }
          began = ended;
        }
        own = std::move(calls);
      });
    }
  }
  Durations all;
  for (const Durations& own : taken) {
    all.insert(all.end(), own.begin(), own.end());
  }
  return all;
}

// Divides by `Span` alone, as calls that ended in the warm-up were not recorded.
double PerSecond(const Durations& calls) {
  return static_cast<double>(calls.size()) / std::chrono::duration<double>(Span).count();
}

// Takes a copy, because `nth_element` reorders it. The list must not be empty and `percent` must
// be below 100, or the place would be past the end. Of 200 calls, 99 percent is place 198, the
// second slowest.
double Percentile(Durations calls, size_t percent) {
  const auto place = calls.begin() + static_cast<ptrdiff_t>(calls.size() * percent / 100);
  std::ranges::nth_element(calls, place);
  return std::chrono::duration<double, std::milli>(*place).count();
}

/// Gives each thread a context that can end, as a request's can.
Caller WithContext(const std::function<void(const Context&)>& call) {
  // `Measure` calls the outer function once per thread, which makes that thread's context. The
  // shared pointer keeps the inner function copyable, as `std::function` demands.
  return [call] { return [call, ctx = std::make_shared<CancelScope>(Context().WithCancel())] { call(*ctx); }; };
}

void ReadersBesideAWriter(const Caller& reader, const Caller& writer) {
  double alone = 0;
  double beside = 0;
  double writes = 0;
  for (int round = 0; round < Rounds; round++) {
    alone = std::max(alone, PerSecond(Measure(Readers, reader)));
    // Measures the writer during the same warm-up and span as the readers below. The thread is
    // joined at the end of each round, so the next round's readers are alone again, and `writes`
    // is read only after the last join.
    const std::jthread writing([&] { writes = std::max(writes, PerSecond(Measure(1, writer))); });
    beside = std::max(beside, PerSecond(Measure(Readers, reader)));
  }
  std::printf("SQLite, %d readers: alone %.0f/s, beside %.0f writes/s %.0f/s, ratio %.2f (at least 0.6)\n", Readers,
              alone, writes, beside, beside / alone);
}

void ManyWriters(const Caller& writer) {
  Durations calls;
  for (int round = 0; round < Rounds; round++) {
    std::ranges::copy(Measure(Many, writer), std::back_inserter(calls));
  }
  const double median = Percentile(calls, 50);
  const double slowest = Percentile(calls, 99);
  // The durations come from all rounds, so the rate is divided by their number: 900 calls in 3
  // rounds of one second are 300/s.
  std::printf("SQLite, %d writers: %.0f/s, median %.1f ms, slowest hundredth %.1f ms, ratio %.2f (at most 3)\n", Many,
              PerSecond(calls) / Rounds, median, slowest, slowest / median);
}

void OnSQLite() {
  const testkit::TempFolder folder;
  sqlstore::testkit::Surroundings around(text::Format("[database]\npath = %s\n", folder / "store.db"));
  const auto store = MUST(sqlstore::ProvideService(around.ForStore()));
  // Shared by all writers, so each update brings a new name and none of them writes what is
  // already there.
  std::atomic<int64_t> names = 0;
  const Caller reader =
      WithContext([&](const Context& ctx) { MUST(store->GetSignedInUser(ctx, {.UserId = AdminID})); });
  const Caller writer = WithContext(
      [&](const Context& ctx) { MUST(store->UpdateUser(ctx, {.Name = std::to_string(++names), .UserId = AdminID})); });
  ReadersBesideAWriter(reader, writer);
  ManyWriters(writer);
}

// A bare client has a connection for each thread, and takes the row out as texts.

Call BarePostgres(const sql::testkit::TestDatabase& database, const std::string& query) {
  // The function returned below holds the pointer, so the connection stays open as long as that
  // function or a copy of it exists, and is then closed by `PQfinish`.
  const std::shared_ptr<PGconn> connection(PQconnectdb(database.DataSource.c_str()), PQfinish);
  return [connection, query, id = std::to_string(AdminID)] {
    const char* argument = id.c_str();
    // The null pointers leave the parameter's type to the server and need no length, as the
    // argument is text. The last 0 asks for the results as text.
    PGresult* rows = PQexecParams(connection.get(), query.c_str(), 1, nullptr, &argument, nullptr, nullptr, 0);
    // Catches failed queries as well, since a result without rows, or none at all, counts 0.
    if (PQntuples(rows) != 1) {
      errors::Fail("libpq found no user: %s", PQerrorMessage(connection.get()));
    }
    std::vector<std::string> user(PQnfields(rows));
    for (int column = 0; column < std::ssize(user); column++) {
      // Needs no check for NULL, for which libpq gives an empty string.
      user[column] = PQgetvalue(rows, 0, column);
    }
    PQclear(rows);
  };
}

// Connects with the library's own calls, and does so once per thread. A failed connection shows at
// the first query, which then yields no row.
Call BareMySQL(const sql::testkit::TestDatabase& database, const std::string& query) {
  const std::shared_ptr<MYSQL> connection(mysql_init(nullptr), mysql_close);
  const text::Halves address = text::CutLast(database.Host, ":");
  mysql_real_connect(connection.get(), std::string(address.Before).c_str(), database.User.c_str(), "",
                     database.Name.c_str(), MUST(text::ParseInt(address.After)), nullptr, 0);
  // `mysql_query` takes no arguments, so the id is written into the text, once for all calls. It
  // replaces each question mark, so the id must be the statement's only argument.
  return [connection, filled = text::ReplaceAll(query, "?", std::to_string(AdminID))] {
    MYSQL_RES* rows =
        mysql_query(connection.get(), filled.c_str()) == 0 ? mysql_store_result(connection.get()) : nullptr;
    // Null both when the query failed and when it found nobody, so one check covers the two.
    const MYSQL_ROW row = rows != nullptr ? mysql_fetch_row(rows) : nullptr;
    if (row == nullptr) {
      errors::Fail("the client library found no user: %s", mysql_error(connection.get()));
    }
    std::vector<std::string> user(mysql_num_fields(rows));
    for (size_t column = 0; column < user.size(); column++) {
      // Here a NULL column is a null pointer, from which no string may be made.
      user[column] = row[column] != nullptr ? row[column] : "";
    }
    mysql_free_result(rows);
  };
}

/// The text that the store sends for the look-up, so that both sides ask the same of the server.
std::string LookUpText(sqlstore::SQLStore& store) {
  // The look-up gets this session through its context, so the statement it ran can be read from
  // the session afterwards.
  sqlstore::DBSession session = store.NewSession({});
  MUST(store.GetUserById(Context().With(sqlstore::ContextSessionKey, &session), {.Id = AdminID}));
  return session.LastSQL().Text;
}

void OnServer(const char* name, std::string_view driver, decltype(&BarePostgres) bareClient) {
  const sql::testkit::TestDatabase database(driver);
  sqlstore::testkit::Surroundings around(sqlstore::testkit::DatabaseSettings(database));
  // Comes before the bare client's turn, which reads the tables and the administrator that the
  // store has set up.
  const auto store = MUST(sqlstore::ProvideService(around.ForStore()));
  const std::string query = LookUpText(*store);
  const Caller lookUp = WithContext([&](const Context& ctx) { MUST(store->GetUserById(ctx, {.Id = AdminID})); });
  double ours = 0;
  double bare = 0;
  for (int round = 0; round < Rounds; round++) {
    ours = std::max(ours, PerSecond(Measure(Many, lookUp)));
    // The connection is made when `Measure` asks for the call, on the thread that will use it.
    bare = std::max(bare, PerSecond(Measure(Many, [&] { return bareClient(database, query); })));
  }
  std::printf("%s, a user by id on %d threads: store %.0f/s, bare client %.0f/s, ratio %.2f (at least 0.8)\n", name,
              Many, ours, bare, ours / bare);
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  log::SetOutputs({});
  OnSQLite();
  OnServer("PostgreSQL", "postgres", BarePostgres);
  OnServer("MariaDB", "mysql", BareMySQL);
}
