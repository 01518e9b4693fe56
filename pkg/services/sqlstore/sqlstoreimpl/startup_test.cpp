/*
 * Runs whole starts and single steps of them against real databases: first and repeated starts,
 * SQLite's journal files, a full disk, and the making of the first administrator. The outcome is
 * read from the rows, the captured log and the registry. `FirstAdministratorTest` begins with a
 * migrated store without users and calls `Reset` itself, with settings changed after the store was
 * built.
 */
#include <thread>

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "brelko/engine.h"
#include "pkg/events/events.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/model.h"
#include "pkg/util/encoding.h"

namespace lumeris::sqlstore {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::IsEmpty;
using ::testing::SizeIs;

template <class Record>
std::vector<Record> AllRows(SQLStore& store) {
  return MUST(store.NewSession({}).Find<Record>());
}

class StartupTest : public sql::testkit::DatabaseTest {};
ON_ALL_DATABASES(StartupTest);

// Both rounds use the same database with fresh surroundings, so what differs in the second comes
// from the rows and the schema left by the first.
TEST_P(StartupTest, TheFirstStartMakesEverythingAndTheSecondNothing) {
  for (const bool isFirst : {true, false}) {
    testkit::Surroundings around(testkit::DatabaseSettings(database) +
                                 "[security]\nadmin_user = boss\nadmin_password = pw");
    // With this toggle the lock is taken at every start, even when no migration is left to run,
    // hence one line in each round.
    around.Cfg.IsFeatureToggleEnabled = [](std::string_view name) { return name == "migrationLocking"; };
    int announced = 0;
    around.Bus.AddEventListener<events::OrgCreated>([&](const Context&, const events::OrgCreated&) -> Result<> {
      announced++;
      return {};
    });
    const lumeris::testkit::LogCapture log;
    auto store = MUST(ProvideService(around.ForStore()));
    EXPECT_EQ(log.Find("Executing migration").empty(), !isFirst);
    EXPECT_THAT(log.Find("Locking database"), SizeIs(1));
    EXPECT_EQ(announced, isFirst ? 1 : 0);

    const auto users = AllRows<user::User>(*store);
    ASSERT_THAT(users, SizeIs(1));
    EXPECT_EQ(users[0].Login, "boss");
    EXPECT_TRUE(users[0].IsAdmin);
    EXPECT_EQ(users[0].OrgID, 1);
    // The hash is made again with the salt stored in the row, since the password itself is not
    // kept.
    EXPECT_EQ(users[0].Password, util::EncodePassword("pw", users[0].Salt));
    EXPECT_THAT(AllRows<models::Org>(*store), ElementsAre(Field(&models::Org::Name, "Main Org.")));
    EXPECT_THAT(AllRows<models::OrgUser>(*store), ElementsAre(Field(&models::OrgUser::Role, roletype::RoleAdmin)));

    const auto poolMetric = Field(&prom::Family::Name, "zephrin_database_conn_open");
    EXPECT_THAT(around.Metrics.Gather(), Contains(poolMetric));
    store.reset();
    EXPECT_THAT(around.Metrics.Gather(), ::testing::Not(Contains(poolMetric)));
  }
}

// The start fails at counting the users, as there is no table for them. That `migration_log` is
// absent too shows that the migrator did not even begin.
TEST_P(StartupTest, SkippingMigrationsLeavesTheSchemaAlone) {
  testkit::Surroundings around(testkit::DatabaseSettings(database) + "skip_migrations = true");
  EXPECT_FAILS(ProvideService(around.ForStore()), ::testing::StartsWith("could not determine if admin user exists: "));
  EXPECT_FALSE(database.Open()->Exec({}, "SELECT * FROM migration_log").Ok());
}

class SQLiteStartupTest : public ::testing::Test {
 protected:
  const lumeris::testkit::TempFolder folder;
  const std::string file = folder / "store.db";
  testkit::Surroundings around{text::Format("[database]\npath = %s\n", file)};
};

TEST_F(SQLiteStartupTest, RunsWithTheWriteAheadLogAndLeavesOneFile) {
  auto store = MUST(ProvideService(around.ForStore()));
  sql::DB& db = store->Engine().DB();
  EXPECT_EQ(MUST(db.QueryValue({}, "PRAGMA journal_mode")), "wal");
  // SQLite reports the level FULL as 2.
  EXPECT_EQ(MUST(db.QueryValue({}, "PRAGMA synchronous")), 2);
  EXPECT_EQ(MUST(db.QueryValue({}, "PRAGMA page_size")), 16384);
  EXPECT_EQ(MUST(os::Stat(file + "-wal")).Permissions, MUST(os::Stat(file)).Permissions);

  // Closing the last connection makes SQLite fold the log into the database and remove both side
  // files.
  store.reset();
  EXPECT_FAILS(os::Stat(file + "-wal"), os::ErrNotExist);
  EXPECT_FAILS(os::Stat(file + "-shm"), os::ErrNotExist);
}

TEST_F(SQLiteStartupTest, KeepsTheOldJournalWhereTheLogCannotBeHad) {
  // A directory where SQLite wants its shared memory file keeps it from using the write-ahead log.
  MUST(os::MakeDirectories(file + "-shm", 0700));
  const lumeris::testkit::LogCapture log;
  const auto store = MUST(ProvideService(around.ForStore()));
  EXPECT_EQ(MUST(store->Engine().DB().QueryValue({}, "PRAGMA journal_mode")), "delete");
  EXPECT_THAT(log.Find("SQLite database cannot use a write-ahead log"), SizeIs(1));
}

TEST_F(SQLiteStartupTest, AFirstStartThatRunsOutOfRoomSaysSo) {
  const auto store = MUST(SQLStore::New(around.ForStore()));
  // SQLite keeps `max_page_count` for each connection, so the migrations must run on the very
  // connection that was given the limit.
  store->Engine().SetMaxOpenConns(1);
  // Each start is refused another statement, and only some of them cost the whole transaction.
  for (int pages = 2; pages < 40; pages++) {
    MUST(store->NewSession({}).Exec(text::Format("PRAGMA max_page_count = %d", pages)));
    // When the disk is full, SQLite may roll back the transaction by itself, and a later rollback
    // then fails. The error has to name the first cause, not that one.
    EXPECT_FAILS(store->Migrate(false), ::testing::AllOf(::testing::EndsWith(": database or disk is full"),
                                                         ::testing::Not(::testing::HasSubstr("rolled back"))));
  }
}

class FirstAdministratorTest : public testkit::StoreTest {};
ON_ALL_DATABASES(FirstAdministratorTest);

TEST_P(FirstAdministratorTest, WithoutOneThereIsStillTheMainOrgAndNewOrgsFollowIt) {
  around.Cfg.DisableInitAdminCreation = true;
  ASSERT_OK(store.Reset());
  // Without a user the second call does not return early, so it has to cope with the organisation
  // made by the first.
  ASSERT_OK(store.Reset());
  EXPECT_THAT(AllRows<user::User>(store), IsEmpty());

  models::Org second{.Name = "second", .Created = around.Clock.Now(), .Updated = around.Clock.Now()};
  ASSERT_OK(store.NewSession(ctx).Insert(second));
  // The main organisation has ID 1, and the database's own numbering must continue after it. A
  // collision would fail the insert.
  EXPECT_EQ(second.Id, 2);
}

TEST_P(FirstAdministratorTest, WithoutOneAndWithoutAutomaticAssignmentTheNextStartsSucceed) {
  around.Cfg.DisableInitAdminCreation = true;
  around.Cfg.AutoAssignOrg = false;
  ASSERT_OK(store.Reset());
  EXPECT_OK(store.Reset());
  EXPECT_THAT(AllRows<models::Org>(store), ElementsAre(Field(&models::Org::Name, "Main Org.")));

  // Once creation is allowed, the next start adds the administrator beside the organisation that
  // is already there.
  around.Cfg.DisableInitAdminCreation = false;
  EXPECT_OK(store.Reset());
  EXPECT_THAT(AllRows<user::User>(store), SizeIs(1));
}

TEST_P(FirstAdministratorTest, AnInstanceThatLosesTheRaceForItStillStarts) {
  // On SQLite the second instance cannot even count the users before the first has committed.
  const char* lastWordsBeforeWaiting = database->IsSQLite() ? "migrations completed" : "Creating default admin user";
  const lumeris::testkit::LogCapture log;
  testkit::Surroundings other(testkit::DatabaseSettings(*database));
  // Declared outside the transaction on purpose. A thread that was joined inside it would wait for
  // the commit, which in turn waits for the work to return.
  std::jthread loser;
  ASSERT_OK(store.InTransaction(ctx, [&](const Context& inside) -> Result<> {
    TRY(store.CreateUser(inside, {.Login = other.Cfg.AdminUser, .IsAdmin = true}));
    loser = std::jthread([&] { EXPECT_OK(ProvideService(other.ForStore())); });
    // Holds the commit back until the other instance has gone as far as it can. It then loses on
    // the unique index, or on SQLite finds the user once it may read.
    EXPECT_SOON(log.Find(lastWordsBeforeWaiting), Not(IsEmpty()));
    return {};
  }));
  loser.join();
  EXPECT_THAT(AllRows<user::User>(store), SizeIs(1));
  EXPECT_THAT(AllRows<models::Org>(store), SizeIs(1));
}

TEST_P(FirstAdministratorTest, AFailureLeavesNothingBehind) {
  // No organisation has this ID, so the administrator cannot be assigned to one.
  around.Cfg.AutoAssignOrgId = 7;
  EXPECT_FAILS(store.Reset(), "failed to create admin user: could not create user: organization ID 7 does not exist");

  // The administrator's own organisation takes the name that the main one needs.
  around.Cfg.AutoAssignOrg = false;
  around.Cfg.AdminEmail = MainOrgName;
  EXPECT_FAILS(store.Reset(), ::testing::StartsWith("failed to create default organization: "));
  // The administrator had been inserted before the organisation failed, so an empty table shows
  // that the transaction took him back.
  EXPECT_THAT(AllRows<user::User>(store), IsEmpty());
  EXPECT_THAT(AllRows<models::Org>(store), IsEmpty());
}

}  // namespace
}  // namespace lumeris::sqlstore
