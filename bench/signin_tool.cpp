// What the benchmarks of signed-in callers need beside the server:
//   signin_tool fill DATABASE COUNT      adds so many users, each with the session "session-N"
//   signin_tool statements DATABASE N THREADS SECONDS
//                                        prints how often a second the three statements of that session's request run
//   signin_tool passwords THREADS SECONDS
//                                        prints how many passwords are encoded a second

#include <sqlite3.h>

#include <atomic>
#include <cstdio>
#include <functional>
#include <thread>

#include "base/crypto/hash.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "pkg/util/encoding.h"

namespace lumeris {
namespace {

using Database = std::unique_ptr<sqlite3, decltype(&sqlite3_close)>;

/// As the script gives it to the server.
constexpr std::string_view SecretKey = "bench";

// `?1` stands in two places but is bound once. `Fill` stores the same hash in both columns, so
// either comparison finds the row.
constexpr const char* TokenSQL =
    "SELECT * FROM user_auth_token WHERE (auth_token = ?1 OR prev_auth_token = ?1) LIMIT 1";

// The left joins keep the user's row even where a joined table has nothing for it. `Fill` adds no
// rows to `user_auth`, for example, so its two columns are NULL for the users it makes.
constexpr const char* UserSQL = R"(SELECT u.id, u.is_admin, u.email, u.login, u.name, u.is_disabled, u.help_flags1,
  u.last_seen_at, (SELECT COUNT(*) FROM org_user where org_user.user_id = u.id), user_auth.auth_module,
  user_auth.auth_id, org.name, org_user.role, org.id, u.is_service_account
  FROM user as u
  LEFT OUTER JOIN user_auth on user_auth.user_id = u.id
  LEFT OUTER JOIN org_user on org_user.org_id = u.org_id and org_user.user_id = u.id
  LEFT OUTER JOIN org on org.id = org_user.org_id
  WHERE u.id = ?1)";

// `Fill` puts each user in exactly one team, which gives the single row that `ReadTheRow` insists
// on. User 2 is in team 2 % 20 + 1 = 3.
constexpr const char* TeamsSQL = R"(SELECT id FROM team WHERE org_id = 1 AND EXISTS (SELECT 1 FROM team_member
  WHERE team_member.org_id = team.org_id AND team_member.team_id = team.id AND team_member.user_id = ?1))";

/// Takes the number of users. Each is in one of twenty teams.
constexpr std::string_view FillSQL = R"(BEGIN;
  CREATE TEMP TABLE numbers AS
    WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i <= %d) SELECT i FROM n;
  INSERT INTO user (id, version, login, email, org_id, is_admin, created, updated, last_seen_at)
    SELECT i, 0, 'user' || i, i || '@example.org', 1, 0, datetime(), datetime(), datetime() FROM numbers;
  INSERT INTO org_user (org_id, user_id, role, created, updated)
    SELECT 1, i, 'Viewer', datetime(), datetime() FROM numbers;
  INSERT INTO team (id, org_id, name, created, updated)
    SELECT DISTINCT i %% 20 + 1, 1, 'team' || (i %% 20), datetime(), datetime() FROM numbers;
  INSERT INTO team_member (org_id, team_id, user_id, created, updated)
    SELECT 1, i %% 20 + 1, i, datetime(), datetime() FROM numbers;
  INSERT INTO user_auth_token (user_id, auth_token, prev_auth_token, user_agent, client_ip, auth_token_seen, seen_at,
                               rotated_at, created_at, updated_at, revoked_at)
    SELECT i, hash(i), hash(i), 'wrk', '127.0.0.1', 1, unixepoch(), unixepoch(), unixepoch(), unixepoch(), 0 FROM numbers;
  COMMIT)";

// The message belongs to the latest call on the connection, so this has to come straight after the
// call whose code it takes.
void Check(const Database& database, int code) {
  if (code != SQLITE_OK) {
    errors::Fail("%s", sqlite3_errmsg(database.get()));
  }
}

// Without SQLITE_OPEN_CREATE a missing file is an error and not a new, empty database.
// SQLITE_OPEN_NOMUTEX means that two threads must not use the connection at the same time, so each
// thread opens its own.
Database Open(const std::string& path) {
  sqlite3* handle = nullptr;
  const int code = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  // Takes ownership before the code is looked at: SQLite usually hands out a handle even when
  // opening fails, and that handle holds the message and still has to be closed.
  Database database(handle, sqlite3_close);
  Check(database, code);
  // Waits up to five seconds for another connection's lock instead of failing at once with
  // SQLITE_BUSY.
  sqlite3_busy_timeout(handle, 5000);
  return database;
}

// The form in which a session is stored: for user 2, the hex SHA-256 of "session-2" followed
// directly by `SecretKey`. Filling and looking up both go through here, so they cannot drift
// apart.
std::string HashOfSession(int64_t userID) {
  return crypto::Sha256Hex(text::Format("session-%d%s", userID, SecretKey));
}

// Adds the users with ids 2 to `count` + 1, because the recursion starts at 2 and still adds one
// while i <= `count`. With a count of 3 these are 2, 3 and 4.
void Fill(const std::string& path, int64_t count) {
  const Database database = Open(path);
  // Captures nothing, since only then does a lambda convert to the plain function pointer that
  // SQLite takes.
  const auto hash = [](sqlite3_context* call, int, sqlite3_value** arguments) {
    // The string is a temporary that ends with this statement, so SQLITE_TRANSIENT makes SQLite
    // take its own copy.
    sqlite3_result_text(call, HashOfSession(sqlite3_value_int64(arguments[0])).c_str(), -1, SQLITE_TRANSIENT);
  };
  // Has to come before the script runs, which calls `hash(i)` for the session rows. The function
  // exists on this connection only.
  Check(database, sqlite3_create_function(database.get(), "hash", 1, SQLITE_UTF8, nullptr, hash, nullptr, nullptr));
  // Runs the statements in order and stops at the first that fails. As COMMIT comes last, a
  // failure leaves none of the rows behind once the connection is closed.
  Check(database, sqlite3_exec(database.get(), text::Format(FillSQL, count).c_str(), nullptr, nullptr, nullptr));
}

/// A prepared statement with its one argument.
class Statement {
 public:
  // The argument is bound as text even where it is a number. Compared with an INTEGER column,
  // SQLite converts it first, so '2' matches the id 2.
  Statement(const Database& database, const char* text, const std::string& argument) {
    Check(database, sqlite3_prepare_v2(database.get(), text, -1, &handle, nullptr));
    Check(database, sqlite3_bind_text(handle, 1, argument.c_str(), -1, SQLITE_TRANSIENT));
  }
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;
  // Statements must go before their connection, which `sqlite3_close` refuses to close while one
  // is left. Declaring them after the `Database` in the same scope ensures this order.
  ~Statement() { sqlite3_finalize(handle); }

  // Steps to the end and asks for each column as text, so that the values are really fetched and
  // converted. An error at the first step ends the loop too and shows up as 0 rows.
  void ReadTheRow() const {
    int rows = 0;
    for (; sqlite3_step(handle) == SQLITE_ROW; ++rows) {
      for (int column = 0; column < sqlite3_column_count(handle); ++column) {
        sqlite3_column_text(handle, column);
      }
    }
    // Makes the statement ready for the next run and ends its read. The bound argument stays, so
    // it need not be bound again.
    sqlite3_reset(handle);
    if (rows != 1) {
      errors::Fail("%d rows for %s", rows, sqlite3_sql(handle));
    }
  }

 private:
  sqlite3_stmt* handle = nullptr;
};

/// Runs a step again and again until the time is over.
using Repeat = std::function<void(const std::function<void()>& step)>;

// Runs `work` on each thread. It prepares what it needs there and then hands its step to `repeat`,
// which loops until an end shared by all threads. That end is fixed before the threads start, so
// their preparation uses up part of the time.
void PrintRate(int64_t threads, int64_t seconds, const std::function<void(const Repeat&)>& work) {
  const Instant end = tasks::DeadlineAfter(std::chrono::seconds(seconds));
  std::atomic<int64_t> total = 0;
  const Repeat repeat = [&](const std::function<void()>& step) {
    int64_t steps = 0;
    // The clock is read before each step, so a step that is under way at the end is still finished
    // and counted.
    for (; tasks::Clock::System().Monotonic() < end; ++steps) {
      step();
    }
    // Added once per thread, so that the threads do not contend for the counter while they are
    // measured.
    total += steps;
  };
  std::vector<std::jthread> workers;
  for (int64_t thread = 0; thread < threads; ++thread) {
    workers.emplace_back(work, repeat);
  }
  // Destroying a `jthread` joins it. Only after this is `total` complete, and `repeat` refers to
  // locals of this function, so no thread may outlive it.
  workers.clear();
  // Whole steps a second, rounded down: 1,999 steps in 2 seconds print 999.
  std::puts(std::to_string(total / seconds).c_str());
}

void Run(const std::vector<std::string>& arguments) {
  // Reads an argument only when it is asked for, so each command needs just its own. `at` throws
  // when one is missing.
  const auto number = [&](size_t place) { return MUST(text::ParseInt(arguments.at(place))); };
  if (arguments.at(0) == "fill") {
    Fill(arguments.at(1), number(2));
  } else if (arguments.at(0) == "statements") {
    // As in the server. Otherwise these threads would queue for one lock around every allocation.
    sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    // Each thread has its own connection and prepared statements. The user number should be one
    // that `fill` made, such as 2, because each of the three statements has to find exactly one
    // row.
    PrintRate(number(3), number(4), [&](const Repeat& repeat) {
      const Database database = Open(arguments.at(1));
      const Statement token(database, TokenSQL, HashOfSession(number(2)));
      const Statement user(database, UserSQL, arguments.at(2));
      const Statement teams(database, TeamsSQL, arguments.at(2));
      repeat([&] {
        token.ReadTheRow();
        user.ReadTheRow();
        teams.ReadTheRow();
      });
    });
  } else {
    // Reached with any first argument other than the two above.
    PrintRate(number(1), number(2),
              [](const Repeat& repeat) { repeat([] { util::EncodePassword("admin", "0123456789"); }); });
  }
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  lumeris::Run({arguments + 1, arguments + count});
}
