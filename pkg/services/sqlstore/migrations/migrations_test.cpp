/*
 * Runs the real list of migrations on the database chosen by the test parameter and checks the
 * result from four sides. A new database must match stored lists of ids and of the schema, and a
 * second start must do nothing. Rows inserted at several points of the history must come through
 * in their expected form. Optional groups must arrive with their toggles and stay afterwards, and
 * on MySQL a rename whose log entry is missing must not stop the next start.
 */
#include "pkg/services/sqlstore/migrations/migrations.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/migrations/testkit/fixture.h"

namespace lumeris::migrations {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;
using testkit::Lines;

// The path is relative, so the tests have to run from the directory that contains pkg.
std::string Golden(std::string_view name) {
  return MUST(os::ReadFile(text::Format("pkg/services/sqlstore/migrations/testdata/%s", name)));
}

/// Each id stands between double quotes, which keeps a space at its end in sight.
std::string AsGoldenIDs(const Lines& ids) {
  // The ids a and "b " with its space come out as two lines, "a" and "b ", each ending in a line
  // break.
  return "\"" + text::Join(ids, "\"\n\"") + "\"\n";
}

/// Queries of the server's catalogue whose rows begin with a table's name: its columns in order, then its indexes.
const std::map<std::string_view, Lines> CatalogueQueries{
    {"sqlite3",
     {R"(SELECT t.name || '.' || c.name, c.type || iif(c."notnull", ' NOT NULL', '') ||
                coalesce(' DEFAULT ' || c.dflt_value, '') || iif(c.pk, ' KEY ' || c.pk, '') ||
                iif(c.pk AND t.sql LIKE '%AUTOINCREMENT%', ' AUTO', '')
         FROM sqlite_master t, pragma_table_info(t.name) c
         WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite%' ORDER BY t.name, c.cid)",
      R"(SELECT t.name, iif(i."unique", 'UNIQUE', 'INDEX'), i.name,
                (SELECT group_concat(name) FROM pragma_index_info(i.name))
         FROM sqlite_master t, pragma_index_list(t.name) i
         WHERE t.type = 'table' AND i.origin = 'c' ORDER BY i.name)"}},
    {"postgres",
     {R"(SELECT table_name || '.' || column_name,
                udt_name || coalesce('(' || character_maximum_length || ')', '') ||
                coalesce(' COLLATE ' || collation_name, '') || CASE is_nullable WHEN 'NO' THEN ' NOT NULL' ELSE '' END ||
                CASE WHEN column_default LIKE 'nextval%' THEN ' AUTO'
                     ELSE coalesce(' DEFAULT ' || split_part(column_default, '::', 1), '') END
         FROM information_schema.columns WHERE table_schema = 'public' ORDER BY table_name, ordinal_position)",
      R"(SELECT tablename,
                CASE WHEN indexname LIKE '%pkey%' THEN 'KEY'
                     WHEN indexdef LIKE '%UNIQUE%' THEN 'UNIQUE ' || indexname ELSE 'INDEX ' || indexname END,
                translate(split_part(indexdef, '(', 2), ') "', '')
         FROM pg_indexes WHERE schemaname = 'public' ORDER BY indexname)"}},
    {"mysql",
     {R"(SELECT concat(table_name, '.', column_name),
                concat(if(column_type LIKE '%char(%', column_type, data_type),
                       if(collation_name <> 'utf8mb4_unicode_ci', concat(' COLLATE ', collation_name), ''),
                       if(is_nullable = 'NO', ' NOT NULL', ''),
                       if(column_default <> 'NULL' AND data_type <> 'timestamp', concat(' DEFAULT ', column_default), ''),
                       if(extra = 'auto_increment', ' AUTO', ''))
         FROM information_schema.columns WHERE table_schema = database() ORDER BY table_name, ordinal_position)",
      R"(SELECT table_name,
                if(index_name = 'PRIMARY', 'KEY', concat(if(non_unique, 'INDEX ', 'UNIQUE '), index_name)),
                group_concat(column_name ORDER BY seq_in_index)
         FROM information_schema.statistics WHERE table_schema = database()
         GROUP BY table_name, index_name, non_unique ORDER BY binary index_name)"}},
};

// Starts without any migration applied, so each test decides how far the history runs before it
// looks at or fills the tables.
class NewDatabaseTest : public testkit::MigrationTest {
 protected:
  NewDatabaseTest() : MigrationTest(Start::Empty) {}

  // Describes the whole schema as text, one line for each column and index, grouped by table so
  // that a difference from the stored file is easy to place.
  std::string Schema() {
    Lines lines;
    for (const std::string& query : CatalogueQueries.at(GetParam())) {
      std::ranges::move(Rows(query), std::back_inserter(lines));
    }
    // The key is the part before the first dot or space, so "star.id" and "star UNIQUE" both sort
    // under "star". The sort must be stable: it keeps the columns in their order and ahead of the
    // indexes. Sorting here also makes the order of tables independent of the database's
    // collation.
    std::ranges::stable_sort(lines, {},
                             [](const std::string& line) { return line.substr(0, line.find_first_of(". ")); });
    return text::Join(lines, "\n") + "\n";
  }
};
ON_ALL_DATABASES(NewDatabaseTest);

// Lines are only ever added to migration_ids.txt: databases store these ids.
TEST_P(NewDatabaseTest, OneStartBuildsTheSchemaAndTheNextDoesNothing) {
  // With every toggle on, the optional groups are registered too, and the stored lists cover them.
  around.Cfg.IsFeatureToggleEnabled = [](std::string_view) { return true; };
  Lines ids = RegisteredIDs();
  EXPECT_EQ(AsGoldenIDs(ids), Golden("migration_ids.txt"));

  ASSERT_OK(Migrate());
  EXPECT_EQ(Schema(), Golden(text::Format("schema_%s.txt", GetParam())));
  // This migration is registered but leaves no entry of its own in the log, so it has to be taken
  // out before the comparison. The other ids must be logged in the order of registration.
  std::erase(ids, R"(clear migration entry "remove unified alerting data")");
  EXPECT_EQ(LoggedIDs(), ids);
  // The test has inserted nothing, so these two default permissions must come from the migrations
  // themselves.
  EXPECT_THAT(Rows("SELECT org_id, dashboard_id, role, permission FROM dashboard_acl"),
              UnorderedElementsAre("-1 -1 Viewer 1", "-1 -1 Editor 2"));

  // A second start finds every needed id in the log. The last "migrations completed" message must
  // report 0 performed, and the log must not have grown.
  ASSERT_OK(Migrate());
  EXPECT_EQ(log.Find("migrations completed").back().at("performed"), "0");
  EXPECT_EQ(LoggedIDs(), ids);
}

// Each stop is just before the named migration, so rows go into the table in the shape it had at
// that time. The stops follow the order of the list, as the history only runs forwards. After the
// last stop the rest runs, and new rows are added without ids to show that numbering continues
// after the old ones.
TEST_P(NewDatabaseTest, RowsOfEveryAgeSurviveAndNewOnesFollowThem) {
  // Both users still have account_id, which later reads as org_id. Bob's empty salt and rands are
  // there to be filled in by a later step.
  MigrateUpTo("drop index UQE_user_login - v1");
  InsertDated(
      "user", "id, version, login, email, salt, rands, account_id, is_admin",
      {"7, 0, 'ann', 'ann@example.com', 'kept', 'kept', 3, TRUE", "8, 0, 'bob', 'bob@example.com', '', '', 4, FALSE"});
  // The two invitations differ in status: the pending one ends with the current time in created,
  // the completed one with 0.
  MigrateUpTo("Update temp_user table charset");
  InsertDated("temp_user", "id, org_id, version, email, code, status, email_sent",
              {"1, 3, 0, 'a', 'a', 'InvitePending', TRUE", "2, 3, 0, 'b', 'b', 'Completed', TRUE"});
  MigrateUpTo("Rename table dashboard to dashboard_v1 - v1");
  InsertDated("org", "id, version, name", {"3, 0, 'Acme'"});
  // User 99 does not exist, so this membership must be gone at the end, while that of user 7
  // remains.
  InsertDated("org_user", "org_id, user_id, role", {"3, 7, 'Admin'", "3, 99, 'Admin'"});
  InsertDated("dashboard", "id, version, slug, title, data, account_id", {"42, 0, 'old', 'Old', '{}', 3"});
  // Dashboard 43 does not exist. Its tag and the star below must disappear, all the more since the
  // alerting folder later receives the id 43.
  Insert("dashboard_tag", "dashboard_id, term", {"42, 'kept'", "43, 'orphan'"});
  Insert("star", "user_id, dashboard_id", {"7, 42", "7, 43"});
  // The date in updated is not carried over to the later shape, where the old row reads 0.
  MigrateUpTo("Rename table dashboard_provisioning to dashboard_provisioning_tmp_qwerty - v1");
  Insert("dashboard_provisioning", "id, dashboard_id, name, external_id, updated",
         {"5, 42, 'files', '/a', '2016-01-02'"});
  MigrateUpTo("Add column with_credentials");
  InsertDated("data_source", "id, org_id, version, type, name, access, url, basic_auth, is_default",
              {"6, 3, 0, 't', 'n', 'proxy', 'u', FALSE, TRUE"});
  MigrateUpTo("drop index IDX_api_key_account_id - v1");
  InsertDated("api_key", "id, account_id, name, `key`, role", {"9, 3, 'robot', 'secret', 'Viewer'"});
  // Playlists take their id as uid without padding, so 11 stays "11", unlike dashboards, where 42
  // becomes "000000042".
  MigrateUpTo("Add column team_id in preferences");
  Insert("playlist", "id, name, `interval`, org_id", {"11, 'a', '5m', 3", "12, 'b', '5m', 3"});
  InsertDated("preferences", "org_id, user_id, version, home_dashboard_id, timezone, theme",
              {"3, 7, 0, 42, 'utc', 'dark'"});
  // The table has no id column yet; the pair inserted here ends up with id 1.
  MigrateUpTo("drop index UQE_alert_rule_tag_alert_id_tag_id - v1");
  Insert("alert_rule_tag", "alert_id, tag_id", {"1, 2"});
  MigrateUpTo("drop index UQE_annotation_tag_annotation_id_tag_id - v2");
  // Rows 10 and 11 are the two ends of region 10 and must become one row, with epoch 1500000000
  // turned into 1500000000000 and epoch_end into 1500000060000. Row 12 is in milliseconds already,
  // so its time must not be multiplied again; its epoch_end equals its epoch and its text is
  // emptied.
  Insert(
      "annotation", "id, alert_id, region_id, epoch, text, org_id, type, title, prev_state, new_state, data",
      {"10, 0, 10, 1500000000, 'start', 3, '', '', '', '', ''", "11, 0, 10, 1500000060, 'end', 3, '', '', '', '', ''",
       "12, 1, 0, 1500000000123, 'alert', 3, '', '', '', '', ''"});
  Insert("annotation_tag", "annotation_id, tag_id", {"10, 2"});
  MigrateUpTo("drop index IDX_login_attempt_username - v1");
  Insert("login_attempt", "id, username, ip_address, created", {"4, 'ann', '::1', '2016-01-02'"});
  // Stops before name is renamed to id; at the end both name and label must read key-1.
  MigrateUpTo("rename data_keys name column to id");
  InsertDated("data_keys", "name, active, scope, provider, encrypted_data", {"'key-1', TRUE, 'root', 'p', 'x'"});
  ASSERT_OK(Migrate());

  // No ids are given from here on. A counter that did not follow the copied rows would show up as
  // a clash or a wrong number: after users 7 and 8 the new one must be 9, after API key 9 the new
  // one 10.
  InsertDated("user", "version, login, email, org_id, is_admin", {"0, 'new', 'new@example.com', 3, FALSE"});
  Insert("temp_user", "org_id, version, email, code, status, email_sent", {"3, 0, 'c', 'c', 'Revoked', TRUE"});
  InsertDated("dashboard", "version, slug, title, data, org_id, uid", {"1, 'new', 'New', '{}', 3, 'new'"});
  Insert("dashboard_provisioning", "name, external_id", {"'new', '/b'"});
  InsertDated("api_key", "org_id, name, `key`, role", {"3, 'new', 'other', 'Admin'"});
  Insert("login_attempt", "username, ip_address", {"'new', '::1'"});

  // Pairs of a query and the rows it must give, with values separated by spaces. Dashboard 44
  // follows 43 because the General Alerting folder has taken that id during the migrations.
  const std::vector<std::pair<std::string, Lines>> expectations{
      {"SELECT id, login, org_id FROM `user` WHERE NOT is_service_account", {"7 ann 3", "8 bob 4", "9 new 3"}},
      {"SELECT salt, rands FROM `user` WHERE is_admin", {"kept kept"}},
      {"SELECT id, created FROM temp_user", {text::Format("1 %d", around.Clock.Now().Unix()), "2 0", "3 0"}},
      {"SELECT id, org_id, uid, version FROM dashboard WHERE NOT is_folder", {"42 3 000000042 1", "44 3 new 1"}},
      {"SELECT org_id, user_id FROM org_user", {"3 7"}},
      {"SELECT id, org_id, title FROM dashboard WHERE is_folder", {"43 3 General Alerting"}},
      {"SELECT version, parent_version, created_by, data FROM dashboard_version WHERE dashboard_id = 42",
       {"1 1 -1 {}"}},
      {"SELECT dashboard_id, term FROM dashboard_tag", {"42 kept"}},
      {"SELECT dashboard_id FROM star", {"42"}},
      {"SELECT id, name, updated FROM dashboard_provisioning", {"5 files 0", "6 new 0"}},
      {"SELECT id, uid, version, json_data FROM data_source", {"6 000000006 1 {}"}},
      {"SELECT id, org_id, `key` FROM api_key", {"9 3 secret", "10 3 other"}},
      {"SELECT id, uid FROM playlist", {"11 11", "12 12"}},
      {"SELECT team_id, theme FROM preferences", {"0 dark"}},
      {"SELECT id, alert_id, tag_id FROM alert_rule_tag", {"1 1 2"}},
      {"SELECT id, epoch, epoch_end, text FROM annotation",
       {"10 1500000000000 1500000060000 start", "12 1500000000123 1500000000123 "}},
      {"SELECT id, annotation_id, tag_id FROM annotation_tag", {"1 10 2"}},
      {"SELECT id, username, created FROM login_attempt", {"4 ann 0", "5 new 0"}},
      {"SELECT name, label FROM data_keys", {"key-1 key-1"}},
      {"SELECT name FROM role JOIN permission ON role_id = role.id "
       "WHERE action = 'dashboards:write' AND scope = 'dashboards:uid:000000042'",
       {"managed:builtins:editor:permissions", "managed:builtins:admin:permissions"}},
  };
  for (const auto& [query, rows] : expectations) {
    // The queries have no ORDER BY, so the rows are compared in any order; the query is printed
    // when one fails.
    EXPECT_THAT(Rows(query), testing::UnorderedElementsAreArray(rows)) << query;
  }
  // The filled-in values are random, so only their length and alphabet can be checked. Ann's
  // existing values are checked above to be unchanged.
  EXPECT_THAT(Rows("SELECT salt, rands FROM `user` WHERE id = 8"),
              ElementsAre(MatchesRegex("[A-Za-z0-9]{10} [A-Za-z0-9]{10}")));
}

// Starts from a database that already has everything except the optional groups, as the first
// expectation of the test confirms.
class ToggledGroupsTest : public testkit::MigrationTest {
 protected:
  /// The ids that a start with these toggles adds to the log.
  Lines StartWith(std::set<std::string_view> toggles) {
    // The set is captured by value because the function stays in the configuration after this call
    // has returned.
    around.Cfg.IsFeatureToggleEnabled = [toggles](std::string_view name) { return toggles.contains(name); };
    // New entries stand at the end of the log, so those beyond the earlier count are the ones this
    // start has added.
    const size_t before = LoggedIDs().size();
    MUST(Migrate());
    const Lines after = LoggedIDs();
    return {after.begin() + before, after.end()};
  }
};
ON_ALL_DATABASES(ToggledGroupsTest);

TEST_P(ToggledGroupsTest, TablesComeWithTheirToggleAndStay) {
  EXPECT_THAT(StartWith({}), IsEmpty());
  // The group stands in the middle of the list, yet it must still run on a database that is
  // already past that point.
  EXPECT_THAT(StartWith({"dashboardPreviews"}),
              ElementsAre("create dashboard_thumbnail table", "add unique indexes for dashboard_thumbnail",
                          "Add ds_uids column to dashboard_thumbnail table"));
  EXPECT_THAT(StartWith({"annotationComments"}),
              ElementsAre("create comment group table", "add index comment_group.org_id_object_type_object_id",
                          "create comment table", "add index comment.group_id", "add index comment.created"));
  // The other comment toggle registers the same ids, which are in the log by now. The next line
  // shows that the group really is registered, so the empty result comes from the log and not from
  // a toggle without effect.
  EXPECT_THAT(StartWith({"dashboardComments"}), IsEmpty());
  EXPECT_THAT(RegisteredIDs(), testing::Contains("create comment table"));

  // An unset function means that all toggles are off. The tables must remain: the query fails if
  // one of the three is missing, and gives 0 because they are empty.
  around.Cfg.IsFeatureToggleEnabled = nullptr;
  ASSERT_OK(Migrate());
  EXPECT_THAT(Rows("SELECT count(*) FROM dashboard_thumbnail, comment_group, comment"), ElementsAre("0"));
}

// A class of its own lets this test run on MySQL alone. MySQL commits a rename at once, outside
// any transaction, so a start that breaks off can leave the table renamed and the log without its
// row.
class InterruptedStartTest : public NewDatabaseTest {};
INSTANTIATE_TEST_SUITE_P(, InterruptedStartTest, testing::Values("mysql"), sql::testkit::NameOfDriver);

// Brings about that state after each rename in the list and expects the following run to accept
// the rename as done and log it.
TEST_P(InterruptedStartTest, ARenameThatMissedItsRowInTheLogCountsAsDone) {
  const Lines ids = RegisteredIDs();
  Lines renames;
  for (auto id = ids.begin(); id != ids.end(); ++id) {
    if (text::AsciiLower(*id).starts_with("rename ")) {
      // Stopping before the next id means that the rename itself has run. This needs an id after
      // it, so a rename must not be the last in the list. The same call also recovers from the
      // rename whose entry was deleted in the round before.
      MigrateUpTo(id[1]);
      MUST(store->NewSession({}).Exec("DELETE FROM migration_log WHERE migration_id = ?", *id));
      renames.push_back(*id);
    }
  }
  // Recovers from the last deleted entry, which no further round of the loop has dealt with.
  ASSERT_OK(Migrate());
  // Guards against a loop that matched no id, in which case the check after it would pass without
  // testing anything.
  EXPECT_THAT(renames, testing::Contains("Rename table user to user_v1 - v1"));
  EXPECT_THAT(LoggedIDs(), testing::IsSupersetOf(renames));
}

}  // namespace
}  // namespace lumeris::migrations
