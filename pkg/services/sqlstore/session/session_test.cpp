/*
 * Checks plain sessions against real tables on each database that the test kit offers. The fixture
 * makes one table through the migrator, and the tests write to it by name or position, then read
 * it back as records or single values. The failing cases match parts of the error texts, so a
 * change of wording in the session code shows up here.
 */
#include "pkg/services/sqlstore/session/session.h"

#include <map>

#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "pkg/services/sqlstore/migrator/migration.h"
#include "pkg/services/sqlstore/text_too_long.h"

namespace lumeris::sqlstore::session {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

struct Owned {
  int64_t OrgID = 0;

  bool operator==(const Owned&) const = default;
};
DESCRIBE(Owned, FIELD(OrgID, .db = "org_id"));

// The embedded part puts org_id beside the record's own columns. Expires is the only optional
// field, so it alone can take the NULL that its column allows.
struct Key : Owned {
  int64_t Id = 0;
  std::string Name;
  std::optional<int64_t> Expires;
  bool Revoked = false;
  Time Created;

  bool operator==(const Key&) const = default;
};
DESCRIBE(Key, EMBEDDED(Owned), FIELD(Id), FIELD(Name), FIELD(Expires), FIELD(Revoked), FIELD(Created));

class PlainSessionTest : public sql::testkit::DatabaseTest {
 protected:
  PlainSessionTest() {
    using namespace migrator;
    const Table table{
        "keys_of_org",
        {IdColumn(), Column("org_id", BigInt).Null(), Column("name", NVarchar(40)), Column("expires", BigInt).Null(),
         Column("revoked", Bool).Null(), Column("created", DateTime).Null()}};
    // The members below are initialised before this body runs, so the session is ready. The
    // dialect must match the driver, as the table's SQL differs between servers.
    MUST(session.Exec(ctx, AddTableMigration(table).SQL(*NewDialect(database.Driver))));
  }

  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    MUST(session.Select(ctx, names, "SELECT name FROM keys_of_org ORDER BY id"));
    return names;
  }

  const Context ctx;
  // Declared before the session, which keeps a reference to the pool and so has to be destroyed
  // first.
  const std::unique_ptr<sql::DB> db = database.Open();
  const SessionDB session{*db, database.Driver};
};
ON_ALL_DATABASES(PlainSessionTest);

TEST_P(PlainSessionTest, WritesAndReadsRecordsByName) {
  // The two keys differ in each field but the organisation, so that swapped columns or rows would
  // show.
  const std::vector<Key> keys = {
      {{7}, 1, "a", std::nullopt, false, Time::FromUnix(1'700'000'000)},
      {{7}, 2, "b", 60, true, Time::FromUnix(1'600'000'000)},
  };
  for (const Key& key : keys) {
    MUST(session.NamedExec(ctx, "INSERT INTO keys_of_org VALUES (:id, :org_id, :name, :expires, :revoked, :created)",
                           key));
  }
  std::vector<Key> all;
  EXPECT_OK(session.Select(ctx, all, "SELECT * FROM keys_of_org WHERE org_id = ? AND id > ? ORDER BY id", {7, 0}));
  EXPECT_EQ(all, keys);

  // Starting from the other key proves that old values are overwritten: Expires goes from 60 to
  // none, and Revoked from true to false.
  Key one = keys[1];
  EXPECT_OK(session.Get(ctx, one, "SELECT * FROM keys_of_org ORDER BY id"));
  EXPECT_EQ(one, keys[0]);

  // The map has no entry "30", so the update would fail if the colon in the quoted time were taken
  // for a name.
  const std::map<std::string, sql::Value> wanted{{"name", "b"}};
  MUST(session.NamedExec(ctx, "UPDATE keys_of_org SET name = 'at 12:30' WHERE name = :name", wanted));
  EXPECT_THAT(Names(), ElementsAre("a", "at 12:30"));
}

TEST_P(PlainSessionTest, SaysWhatDoesNotFit) {
  Key key;
  int64_t number = 0;
  // The table is still empty here; its columns fit the record, so the missing row is what gets
  // reported.
  EXPECT_FAILS(session.Get(ctx, key, "SELECT * FROM keys_of_org"), sql::ErrNoRows);
  EXPECT_FAILS(session.Get(ctx, key, "SELECT 1 AS stranger"), HasSubstr("missing destination name stranger"));
  EXPECT_FAILS(session.Get(ctx, key, "SELECT NULL AS name"), HasSubstr("converting NULL"));
  // A single value has room for one column only.
  EXPECT_FAILS(session.Get(ctx, number, "SELECT 1, 2"), HasSubstr("2 columns"));
  EXPECT_FAILS(session.NamedExec(ctx, "SELECT :stranger", key), HasSubstr("could not find name stranger"));
}

TEST_P(PlainSessionTest, ExplainsWhatNoColumnHolds) {
  if (database.IsSQLite()) {
    return;  // SQLite takes any length.
  }
  // One character more than the 40 that the name column holds.
  const std::string name(41, 'x');
  const std::string reason = database.IsMySQL() ? "name too long" : "text too long, max 40 characters";
  // Both ways to insert are tried because on PostgreSQL the second one reads the id through Get
  // and not through Exec.
  const Result<> failures[] = {
      session.Exec(ctx, "INSERT INTO keys_of_org (name) VALUES (?)", {name}).Status(),
      session.ExecWithReturningId(ctx, "INSERT INTO keys_of_org (name) VALUES (?)", {name}).Status(),
  };
  for (const Result<>& failure : failures) {
    ASSERT_FAILS(failure, HasSubstr("too long for"));
    const auto* explained = failure.Err().As<TextTooLong>();
    ASSERT_NE(explained, nullptr);
    EXPECT_EQ(explained->Reason, reason);
  }
}

TEST_P(PlainSessionTest, TransactionsCommitOnlyOnSuccess) {
  // Inserts a row first and returns the verdict afterwards, so a failing verdict leaves something
  // to roll back.
  const auto add = [&](const char* name, const Result<>& verdict) {
    return session.WithTransaction(ctx, [&](const SessionTx& tx) -> Result<> {
      TRY(tx.Exec(ctx, "INSERT INTO keys_of_org (name) VALUES (?)", {name}));
      return verdict;
    });
  };
  EXPECT_OK(add("kept", {}));
  // The row "kept" took id 1 in the fresh table.
  EXPECT_EQ(MUST(session.ExecWithReturningId(ctx, "INSERT INTO keys_of_org (name) VALUES (?)", {"second"})), 2);
  EXPECT_FAILS(add("dropped", errors::New("no")), "no");
  EXPECT_THAT(Names(), ElementsAre("kept", "second"));
}

}  // namespace
}  // namespace lumeris::sqlstore::session
