/*
 * Checks through the store's public methods which rows of login_attempt vanish when an account is
 * created with a password, is enabled again or gets a new password, and which stay because another
 * account has the name. Most tests follow one pattern: put failures into the table, change an
 * account, count what is left. The tests built on the fixture run once for each database they are
 * registered for and may race two transactions. The last three each open one kind of database by
 * themselves, because what they check depends on its way of comparing, encoding or storing names.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/failed_logins.h"

#include "base/text/strings.h"
#include "pkg/models/login_attempt.h"
#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

class FailedLoginsTest : public AccountsTest {
 protected:
  // The context decides where the row goes: with that of a transaction the failure is recorded as
  // part of it, with the test's own `ctx` independently of it.
  Result<> Fail(const Context& inside, const std::string& name) {
    return store.WithDbSession(
        inside, [&](DBSession& session) { return session.Insert(models::LoginAttempt{.Username = name}).Status(); });
  }

  int64_t Failures() { return CountRows(store, "login_attempt"); }
};
ON_ALL_DATABASES(FailedLoginsTest);

TEST_P(FailedLoginsTest, ANewAccountWithAPasswordEndsItsOwn) {
  NewUser("ann");
  const struct {
    std::string tried;
    user::CreateUserCommand account;
    int64_t left;
    bool ldap = false;
  } cases[] = {
      {"nia", {.Login = "nia", .Password = "sesame"}, 0},
      {"mia@example.org", {.Email = "mia@example.org", .Login = "mia", .Password = "sesame"}, 0},
      {"cy", {.Login = "cy"}, 1},
      {"dee", {.Login = "dee", .Password = "sesame"}, 1, true},
      // No two accounts share a login, but the login of one may be the address of another.
      {"ann@example.org", {.Email = "eve@example.org", .Login = "ann@example.org", .Password = "sesame"}, 1},
      {"ann", {.Email = "ann", .Login = "eve", .Password = "sesame"}, 1},
  };
  for (const auto& [tried, account, left, ldap] : cases) {
    // Set anew for each case, as all share one configuration. Otherwise LDAP would stay on after
    // "dee", and the last two cases would keep their failure for the wrong reason.
    around.Cfg.LDAPEnabled = ldap;
    const int64_t before = Failures();
    MUST(Fail(ctx, tried));
    EXPECT_OK(store.CreateUser(ctx, account));
    EXPECT_EQ(Failures() - before, left) << tried;
  }
}

TEST_P(FailedLoginsTest, EnablingEndsThemOnlyIfTheAccountWasDisabled) {
  const int64_t ann = NewUser("ann");
  const auto enable = [&](const Context& inside) { return store.DisableUser(inside, {ann, false}); };
  MUST(Fail(ctx, "ann"));
  // The account is enabled already, so this must leave the failure alone, and so must the
  // disabling that follows.
  EXPECT_OK(enable(ctx));
  EXPECT_OK(store.DisableUser(ctx, {ann, true}));
  EXPECT_EQ(Failures(), 1);

  // The count reads through the same transaction, so it sees the deletion before the commit. The
  // failure added afterwards is a new one, which the other enabling must not delete.
  const auto enableAndFail = [&](const Context& inside) -> Result<> {
    TRY(enable(inside));
    EXPECT_EQ(MUST(store.FromSession(inside, [](DBSession& session) { return session.Count(models::LoginAttempt{}); })),
              0);
    return Fail(inside, "ann");
  };
  // The second call comes to an account that the first has just enabled. If it still took the
  // account for disabled, it would delete the new failure too, and the count would be 0.
  EXPECT_OK(Race(enableAndFail, [&] { return enable(ctx); }));
  EXPECT_EQ(Failures(), 1);
}

// On SQLite there is one writer at a time.
class FailedLoginsOnServersTest : public FailedLoginsTest {};
INSTANTIATE_TEST_SUITE_P(, FailedLoginsOnServersTest, testing::Values("postgres", "mysql"), sql::testkit::NameOfDriver);

TEST_P(FailedLoginsOnServersTest, OthersAreRecordedWhileAnAccountIsBeingMade) {
  for (const char* name : {"ann", "nia", "nia", "nia", "nia", "nia"}) {
    MUST(Fail(ctx, name));
  }
  // The failure of "ann" is inserted with the outer `ctx` while the deletion for "nia" isn't
  // committed yet. If that deletion had locked the whole table, the insert would wait for a
  // transaction that itself waits for the insert.
  EXPECT_OK(store.InTransaction(ctx, [&](const Context& inside) -> Result<> {
    TRY(store.CreateUser(inside, {.Login = "nia", .Password = "sesame"}));
    return Fail(ctx, "ann");
  }));
  // Of six rows the five of "nia" are gone; the first "ann" and the new one remain.
  EXPECT_EQ(Failures(), 2);
}

// To MySQL, names that differ in trailing blanks are equal.
TEST(FailedLoginsOnMySQLTest, ManySpellingsOfANameCostNoMoreQueriesThanOne) {
  const Context ctx;
  const auto database = MigratedDatabase("mysql");
  Surroundings around{DatabaseSettings(*database)};
  const auto store = MUST(SQLStore::New(around.ForStore()));
  const auto queriesToCreate = [&](const std::string& login, int spellings) {
    // For 20 spellings this stores the login with 0 to 19 trailing blanks.
    for (int blanks = 0; blanks < spellings; ++blanks) {
      InsertRow(*store, "login_attempt", {{"username", login + std::string(blanks, ' ')}});
    }
    return MUST(store->FromSharedTransaction(ctx, [&](const Context& inside) -> Result<int64_t> {
      const auto queriesSoFar = [&] {
        return store->FromSession(inside, [](DBSession& session) -> Result<int64_t> {
          int64_t queries = 0;
          // MySQL counts the SELECT statements of each connection, so both readings must come from
          // the one that creates the user; hence the shared transaction. The readings add the same
          // amount for both logins. The deletions, one for each id, don't enter this counter.
          TRY(session
                  .SQL("SELECT CAST(variable_value AS SIGNED) FROM information_schema.session_status "
                       "WHERE variable_name = 'Com_select'")
                  .Get(queries));
          return queries;
        });
      };
      const int64_t before = TRY(queriesSoFar());
      TRY(store->CreateUser(inside, {.Login = login, .Password = "sesame", .SkipOrgSetup = true}));
      return TRY(queriesSoFar()) - before;
    }));
  };
  EXPECT_EQ(queriesToCreate("nia", 1), queriesToCreate("mia", 20));
  EXPECT_EQ(CountRows(*store, "login_attempt"), 0);
}

// In SQL_ASCII, the encoding that "initdb --locale=C" chooses, PostgreSQL takes each byte for a character.
TEST(FailedLoginsInAsciiTest, ANewPasswordLeavesThoseUnderAnothersName) {
  const Context ctx;
  const auto database = MigratedDatabase("postgres");
  // PostgreSQL takes the encoding from this row when a connection starts, so the change has to
  // come before the store is opened.
  MUST(database->Open()->Exec(ctx, "UPDATE pg_database SET encoding = 0 WHERE datname = current_database()"));
  Surroundings around{DatabaseSettings(*database)};
  const auto store = MUST(SQLStore::New(around.ForStore()));
  MUST(store->CreateUser(ctx, {.Login = "Émile", .SkipOrgSetup = true}));
  const int64_t eve = MUST(store->CreateUser(ctx, {.Email = "émile", .Login = "eve", .SkipOrgSetup = true})).ID;

  for (const char* name : {"émile", "eve"}) {
    InsertRow(*store, "login_attempt", {{"username", name}});
  }
  // In this encoding LOWER leaves "É" as it is, so a search for "émile" itself would miss the
  // other account. ForgetFailedLogins searches for "%%m%le%" instead, with both bytes of "é" and
  // the "i" replaced, and then compares names that it has put in lower case itself.
  EXPECT_OK(store->ChangeUserPassword(ctx, {.NewPassword = "new", .UserId = eve}));
  EXPECT_EQ(CountRows(*store, "login_attempt", "username = ?", {"émile"}), 1);
  EXPECT_EQ(CountRows(*store, "login_attempt"), 1);
}

// Only SQLite stores such names.
TEST(FailedLoginsOnSQLiteTest, ALongNameKeepsNobodyFromANewPassword) {
  const Context ctx;
  const auto database = MigratedDatabase("sqlite3");
  Surroundings around{DatabaseSettings(*database)};
  const auto store = MUST(SQLStore::New(around.ForStore()));
  const std::string name = text::Repeat("e", 60'000);
  const int64_t eve = MUST(store->CreateUser(ctx, {.Login = name, .SkipOrgSetup = true})).ID;
  // This name also begins with the 190 letters to which the pattern is cut, so the query finds it.
  // It is one letter longer than the name that was tried and therefore must not protect that
  // failure.
  MUST(store->CreateUser(ctx, {.Login = name + "e", .SkipOrgSetup = true}));

  InsertRow(*store, "login_attempt", {{"username", name}});
  EXPECT_OK(store->ChangeUserPassword(ctx, {.NewPassword = "new", .UserId = eve}));
  EXPECT_EQ(CountRows(*store, "login_attempt"), 0);
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
