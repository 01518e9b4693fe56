/*
 * Checks how data sources are added, found, changed and deleted, and how their secrets, grants,
 * correlations and cache entries keep step with them. Tests act through the service of a console
 * and then look past it, at raw table rows, the secrets store and the events on the bus. Time is
 * the console's clock, which moves only when a test advances it, so what a service or cache still
 * remembers at a given step is exact. A second console or a Service built on the same database
 * plays another instance. Steps within a test build on each other, so their order is part of what
 * is tested.
 */
#include "pkg/services/datasources/service/service.h"

#include <atomic>

#include "base/tasks/group.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/secrets/kvstore/kvstore.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/kvstore/testkit/fixture.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::datasources::service {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::Field;
using testing::UnorderedElementsAre;
using Secure = std::map<std::string, std::string>;

// The grants test spells both ids out in its expected texts, as in "new 1" and "new 77", so
// neither can be changed here alone.
constexpr int64_t Org = testkit::MainOrgID;
constexpr int64_t OtherOrg = 77;

class DataSourcesTest : public testkit::ConsoleTest {
 protected:
  using ConsoleTest::ConsoleTest;

  // The uid stays empty. Several such commands can be added to one organisation, where a uid may
  // be taken only once, so the service gives each record a uid of its own.
  static AddDataSourceCommand Named(std::string name, int64_t orgID = Org) {
    return {.Name = std::move(name), .Type = "prometheus", .Access = DsAccess("proxy"), .OrgId = orgID};
  }

  // Copies only what identifies and types the record. The version stays 0, which skips the check
  // against the stored version, and the default mark stays false, so such an update also takes the
  // mark away unless the test sets it.
  static UpdateDataSourceCommand ChangeOf(const DataSource& dataSource) {
    return {.Name = dataSource.Name,
            .Type = dataSource.Type,
            .Access = dataSource.Access,
            .OrgId = dataSource.OrgId,
            .Id = dataSource.Id};
  }

  // For adds that have to succeed. Those that are expected to fail call the service directly and
  // look at its error.
  DataSource Add(AddDataSourceCommand command) { return MUST(service.AddDataSource(ctx, command)); }
  DataSource Stored(const DataSource& of) { return MUST(service.GetDataSource(ctx, {.Id = of.Id, .OrgId = of.OrgId})); }
  // Reads the row anew before decrypting, so the secrets are those of the present record even if
  // the caller holds an outdated one.
  Secure Decrypted(const DataSource& of) { return MUST(service.DecryptedValues(ctx, Stored(of))); }

  // Entries are kept by organisation, name and type, not by id, which is why a rename has to move
  // them. The result is the raw JSON text, or nullopt if there is no entry.
  std::optional<std::string> SecretEntry(std::string_view name) {
    return MUST(graph.SecretsStore->Get(ctx, Org, name, "datasource"));
  }

  /// A row as the database has it, with the texts of all columns.
  std::map<std::string, std::string> Row(int64_t id) {
    return MUST(store.NewSession(ctx).Query("SELECT * FROM data_source WHERE id = ?", id)).at(0);
  }

  /// While the work runs, the table is gone.
  template <class Work>
  void Without(const std::string& table, const Work& work) {
    // Renaming instead of dropping keeps the rows, so a test can go on with the same data once the
    // work is done.
    MUST(store.NewSession(ctx).Exec("ALTER TABLE " + table + " RENAME TO out_of_reach"));
    work();
    MUST(store.NewSession(ctx).Exec("ALTER TABLE out_of_reach RENAME TO " + table));
  }

  // Hears only what is published after the call, so a test has to listen before it acts.
  template <class Event>
  std::shared_ptr<std::vector<Event>> Listen() {
    // The bus keeps the listener, which may outlive the test's own copy of the pointer, so both
    // share the vector and the listener captures the pointer by value.
    auto heard = std::make_shared<std::vector<Event>>();
    graph.Bus->AddEventListener<Event>([heard](const Context&, const Event& event) -> Result<> {
      heard->push_back(event);
      return {};
    });
    return heard;
  }

  /// For a service beside that of the console, on the same database.
  Dependencies Beside(secrets::kvstore::SecretsKVStore& secretsStore) {
    // Only the secrets store and the toggles differ from the console's. The clock is the same one,
    // so advancing it ages what this service remembers too.
    return {.DB = store,
            .Secrets = *graph.Secrets,
            .SecretsStore = secretsStore,
            .Cfg = *graph.Cfg,
            .Features = features,
            .AccessControl = *graph.AccessControl,
            .Permissions = *graph.DataSourcePermissions,
            .Clock = console.Clock,
            .Metrics = *graph.Metrics,
            .Cache = *graph.LocalCache};
  }

  // The two references below are taken from this one, and members are initialised in the order of
  // their declaration, so it has to stay ahead of them.
  wiring::Graph& graph = console.Services();
  // The tests need the concrete store for sessions and raw statements. A cast to a reference
  // throws if the graph holds another kind of store.
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  DataSourceService& service = *graph.DataSources;
  testkit::Toggles features;
};
ON_ALL_DATABASES(DataSourcesTest);

TEST_P(DataSourcesTest, WritesEveryColumn) {
  const auto created = Listen<events::DataSourceCreated>();
  AddDataSourceCommand command = Named("metrics");
  command.Url = "http://db:9090";
  command.Database = "main";
  command.User = "ann";
  command.BasicAuth = command.WithCredentials = command.IsDefault = command.ReadOnly = true;
  command.BasicAuthUser = "bob";
  // The trailing zero of 1.50 is deliberate input: the column is compared as text below, and a
  // number that had passed through a double would come back as 1.5.
  command.JsonData = MUST(simplejson::NewJson(R"({"keepCookies":["a","b"],"n":1.50})"));
  command.SecureJsonData = {{"password", "s3cret"}};
  const DataSource added = Add(command);
  EXPECT_THAT(*created, ElementsAre(AllOf(Field(&events::DataSourceCreated::ID, added.Id),
                                          Field(&events::DataSourceCreated::UID, added.Uid),
                                          Field(&events::DataSourceCreated::OrgID, Org))));

  DataSource stored = Stored(added);
  EXPECT_EQ(std::tie(stored.Version, stored.Name, stored.Type, stored.Access, stored.Url, stored.User, stored.Database,
                     stored.BasicAuthUser, stored.JsonData, stored.Uid),
            std::tuple(1, "metrics", "prometheus", DsAccess("proxy"), "http://db:9090", "ann", "main", "bob",
                       command.JsonData, added.Uid));
  EXPECT_TRUE(stored.BasicAuth && stored.WithCredentials && stored.IsDefault && stored.ReadOnly);
  EXPECT_EQ(stored.Created, console.Clock.Now());
  EXPECT_EQ(stored.Updated, console.Clock.Now());
  EXPECT_THAT(stored.AllowedCookies(), ElementsAre("a", "b"));
  EXPECT_EQ(Row(added.Id)["json_data"], R"({"keepCookies":["a","b"],"n":1.50})");

  // An empty field of an update keeps its column, except for eight of them.
  MUST(store.NewSession(ctx).Exec("UPDATE data_source SET password = 'p', basic_auth_password = 'b'"));
  // The eight columns that an empty field does clear are the user, the two old password columns,
  // the four flags and the JSON data, which becomes {}. The stored version is 1 again because it
  // is the command's version plus one, and 0 + 1 = 1.
  ASSERT_OK(service.UpdateDataSource(ctx, {.Name = "metrics", .OrgId = Org, .Id = added.Id}));
  stored = Stored(added);
  EXPECT_EQ(std::tie(stored.Version, stored.Type, stored.Access, stored.Url, stored.User, stored.Database,
                     stored.BasicAuthUser, stored.Uid, stored.Password, stored.BasicAuthPassword),
            std::tuple(1, "prometheus", DsAccess("proxy"), "http://db:9090", "", "main", "bob", added.Uid, "", ""));
  EXPECT_FALSE(stored.BasicAuth || stored.WithCredentials || stored.IsDefault || stored.ReadOnly);
  EXPECT_EQ(stored.Created, console.Clock.Now());
  EXPECT_EQ(Row(added.Id)["json_data"], "{}");
  // The b from the old column has moved in among the secrets, where nothing had that name yet. The
  // p gave way to s3cret, which was there already.
  EXPECT_EQ(Decrypted(added), (Secure{{"basicAuthPassword", "b"}, {"password", "s3cret"}}));

  command = Named("metrics-2");
  command.Uid = "mine";
  const int64_t id = Add(command).Id;
  EXPECT_EQ(Row(id)["uid"], "mine");
  // Without secrets the column holds an empty object, not an empty text.
  EXPECT_EQ(Row(id)["secure_json_data"], "{}");
  ASSERT_OK(service.UpdateDataSource(ctx, {.Name = "renamed",
                                           .Type = "t",
                                           .Access = DsAccess("direct"),
                                           .Url = "u",
                                           .User = "v",
                                           .Database = "w",
                                           .BasicAuth = true,
                                           .BasicAuthUser = "x",
                                           .WithCredentials = true,
                                           .Version = 1,
                                           .Uid = "yours",
                                           .OrgId = Org,
                                           .Id = id,
                                           .ReadOnly = true}));
  std::map<std::string, std::string> row = Row(id);
  std::string texts;
  for (const char* column :
       {"name", "type", "access", "url", "user", "database", "basic_auth_user", "uid", "version"}) {
    // A column name that is missing from the row yields an empty text, so a slip in the list shows
    // up as two spaces in a row in the comparison.
    texts += row[column] + " ";
  }
  EXPECT_EQ(texts, "renamed t direct u v w x yours 2 ");
}

TEST_P(DataSourcesTest, LooksUpWithinOneOrganisationByAllThatIsGiven) {
  const DataSource one = Add(Named("b-one"));
  const DataSource two = Add(Named("a-two"));
  const DataSource foreign = Add(Named("b-one", OtherOrg));

  // A null failure stands for success, and the record found must then be the first one. All fields
  // given have to fit the same row: the id of b-one with the name a-two finds nothing, though both
  // exist. A query without an organisation, or with nothing but one, is refused with an error of
  // its own instead of being answered as not found.
  const std::pair<GetDataSourceQuery, const errors::Named*> cases[] = {
      {{.Id = one.Id, .OrgId = Org}, nullptr},
      {{.Id = one.Id, .Uid = one.Uid, .Name = "b-one", .OrgId = Org}, nullptr},
      {{.Id = one.Id, .Name = "a-two", .OrgId = Org}, &DataSourceNotFoundError},
      {{.Uid = foreign.Uid, .OrgId = Org}, &DataSourceNotFoundError},
      {{.Id = one.Id, .OrgId = OtherOrg}, &DataSourceNotFoundError},
      {{.Id = one.Id}, &DataSourceIdentifierMissingError},
      {{.OrgId = Org}, &DataSourceIdentifierMissingError},
  };
  for (const auto& [query, failure] : cases) {
    SCOPED_TRACE(text::Format("id %d, uid %q, name %q, org %d", query.Id, query.Uid, query.Name, query.OrgId));
    const Result<DataSource> found = service.GetDataSource(ctx, query);
    if (failure != nullptr) {
      EXPECT_FAILS(found, *failure);
    } else {
      EXPECT_EQ(MUST(found).Id, one.Id);
    }
  }
  // A deletion needs an organisation and an identifier just as a lookup does.
  EXPECT_FAILS(service.DeleteDataSource(ctx, {.ID = one.Id}), DataSourceIdentifierMissingError);
  EXPECT_FAILS(service.DeleteDataSource(ctx, {.OrgID = Org}), DataSourceIdentifierMissingError);

  const auto ids = [](const Result<std::vector<DataSource>>& found) { return Pluck(MUST(found), &DataSource::Id); };
  // The order is by name, so a-two comes before b-one although it was added later. The limit of
  // the next query cuts after sorting, which is why it leaves a-two.
  EXPECT_THAT(ids(service.GetDataSources(ctx, {.OrgId = Org})), ElementsAre(two.Id, one.Id));
  EXPECT_THAT(ids(service.GetDataSources(ctx, {.OrgId = Org, .DataSourceLimit = 1})), ElementsAre(two.Id));
  // Here organisation 0 matches nothing. The search by type below differs: without an organisation
  // it goes through both of them and returns the records in the order of their adding.
  EXPECT_THAT(ids(service.GetDataSources(ctx, {.OrgId = 0})), ElementsAre());
  EXPECT_EQ(ids(service.GetAllDataSources(ctx)).size(), 3U);
  EXPECT_THAT(ids(service.GetDataSourcesByType(ctx, {.Type = "prometheus"})), ElementsAre(one.Id, two.Id, foreign.Id));
  EXPECT_THAT(ids(service.GetDataSourcesByType(ctx, {.OrgId = OtherOrg, .Type = "prometheus"})),
              ElementsAre(foreign.Id));
  EXPECT_FAILS(service.GetDataSourcesByType(ctx, {.OrgId = Org}), "datasource type cannot be empty");
}

TEST_P(DataSourcesTest, AClientThatHasLeftIsNoError) {
  const DataSource added = Add(Named("metrics"));
  // Capturing starts after the add, so only lines of the cancelled lookup count.
  const testkit::LogCapture log;
  // The record exists and the database answers, so the failure can come only from the cancelled
  // context.
  const CancelScope connection = ctx.WithCancel();
  connection.Cancel();
  EXPECT_FAILS(service.GetDataSource(connection, {.Id = added.Id, .OrgId = Org}), ErrCanceled);
  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(testing::HasSubstr("level=error"))));
}

TEST_P(DataSourcesTest, AnOutageDoesNotFillTheLog) {
  const testkit::LogCapture log;
  Without("data_source", [&] {
    // The ids differ, which shows that the limit on log lines holds for the failure as such and
    // not for each id separately.
    for (int64_t id = 1; id < 4; id++) {
      EXPECT_FALSE(service.GetDataSource(ctx, {.Id = id, .OrgId = Org}).Ok());
    }
  });
  EXPECT_LE(log.CountLinesWith("Failed getting data source"), 1);  // None if another test has just had one.
}

TEST_P(DataSourcesTest, NamesAndUidsAreTakenWithinOneOrganisation) {
  AddDataSourceCommand command = Named("one");
  command.Uid = "u";
  Add(command);
  // Name and uid are both taken here, and the name is reported. With another name in the next step
  // only the uid is left to clash.
  EXPECT_FAILS(service.AddDataSource(ctx, command), DataSourceNameExistsError);
  command.Name = "two";
  EXPECT_FAILS(service.AddDataSource(ctx, command), DataSourceUidExistsError);
  // A refused add must not leave secrets behind under a name that no record has.
  EXPECT_EQ(SecretEntry("two"), std::nullopt);
  command.OrgId = OtherOrg;
  EXPECT_OK(service.AddDataSource(ctx, command));
}

TEST_P(DataSourcesTest, OfTwoWhoseChangesTakeANameOrAUidAtOnceOneIsToldSo) {
  UpdateDataSourceCommand first = ChangeOf(Add(Named("one")));
  UpdateDataSourceCommand second = ChangeOf(Add(Named("two")));
  // Both commands are captured by reference, so changes made to them between two races count for
  // the next one.
  const auto race = [&] {
    return sqlstore::testkit::Race(
        store, [&](const Context& inside) { return service.UpdateDataSource(inside, first).Status(); },
        [&] { return service.UpdateDataSource(ctx, second).Status(); });
  };
  first.Uid = second.Uid = "wanted";
  EXPECT_FAILS(race(), DataSourceUidExistsError);
  // An empty uid leaves the column as it is, so the second race is about the name alone.
  second.Uid.clear();
  first.Name = second.Name = "wanted";
  EXPECT_FAILS(race(), DataSourceNameExistsError);
}

// Grants, query history and correlations refer to a data source by its uid, so a change of uid has
// to take them along. Anything that an earlier data source left at the new uid has to go first, or
// the moved one would inherit it. Rows of another organisation with the same uid must stay as they
// are.
TEST_P(DataSourcesTest, GrantsHistoryAndCorrelationsFollowToANewUid) {
  const auto add = [&](const std::string& uid, int64_t org = Org) {
    AddDataSourceCommand command = Named(uid, org);
    command.Uid = uid;
    return Add(command);
  };
  const auto grant = [&](int64_t org, int64_t user, const std::string& uid) {
    accesscontrol::testkit::Grant(store, {.OrgID = org, .UserID = user},
                                  {{.Action = "datasources:write", .Scope = "datasources:uid:" + uid}});
  };
  const auto granted = [&] {
    std::vector<std::string> found;
    for (auto& row : MUST(store.NewSession(ctx).Query(
             "SELECT scope, org_id FROM permission INNER JOIN role ON role.id = permission.role_id"
             " WHERE action = 'datasources:write' ORDER BY scope, org_id"))) {
      // Cuts off the common prefix, so the scope datasources:uid:old in organisation 77 reads "old
      // 77".
      found.push_back(row["scope"].substr(std::string_view("datasources:uid:").size()) + " " + row["org_id"]);
    }
    return found;
  };
  const auto link = [&](const std::string& source, const std::string& target) {
    MUST(graph.Correlations->CreateCorrelation(ctx, {.TargetUID = target, .SourceUID = source, .OrgId = Org}));
  };
  // Writes the row straight to the table, past the correlations service, because the uids at its
  // ends need not belong to a data source. The row names no organisation either.
  const auto leave = [&](const std::string& source, const std::string& target) {
    sqlstore::testkit::InsertRow(
        store, "correlation",
        {{"uid", "left"}, {"source_uid", source}, {"target_uid", target}, {"label", ""}, {"description", ""}});
  };
  const auto links = [&] {
    std::vector<std::string> found;
    for (const auto& row : MUST(store.NewSession(ctx).Find<correlations::Correlation>())) {
      found.push_back(row.SourceUID + " " + row.TargetUID);
    }
    return found;
  };
  // The update finds its record by id, so the same outdated copy of the record serves for one
  // change of uid after another.
  const auto change = [&](const DataSource& dataSource, const std::string& uid) {
    UpdateDataSourceCommand command = ChangeOf(dataSource);
    command.Uid = uid;
    MUST(service.UpdateDataSource(ctx, command));
  };

  const DataSource moved = add("old");
  add("logs");
  add("shared");
  grant(Org, 5, "old");
  grant(Org, 6, "new");  // Of an earlier data source.
  grant(OtherOrg, 7, "old");
  grant(OtherOrg, 7, "new");
  link("old", "logs");
  link("logs", "old");
  link("old", "old");
  leave("new", "logs");  // Of an earlier data source.
  leave("logs", "new");
  leave("old", "new");
  for (const int64_t org : {Org, OtherOrg}) {
    sqlstore::testkit::InsertRow(store, "query_history", {{"org_id", org}, {"datasource_uid", "old"}});
  }
  // The uid is wanted in one organisation only, so just one of the two history rows may move.
  change(moved, "new");
  EXPECT_EQ(CountRows(store, "query_history", "org_id = ? AND datasource_uid = 'new'", {Org}), 1);
  EXPECT_EQ(CountRows(store, "query_history", "datasource_uid = 'old'"), 1);
  // There were four grants. In organisation 1 the one at old becomes "new 1" and the one left at
  // new is dropped; a second "new 1" would mean that user 6 had gained a right. Both grants of
  // organisation 77 are untouched.
  EXPECT_THAT(granted(), ElementsAre("new 1", "new 77", "old 77"));
  // Of six rows three remain. The links of the moved data source follow at either end, and at both
  // ends for the one to itself, while the three that were written as leftovers are gone.
  EXPECT_THAT(links(), UnorderedElementsAre("new logs", "logs new", "new new"));

  // Two data sources of another organisation have some of the correlations as well.
  add("new", OtherOrg);
  add("shared", OtherOrg);
  link("new", "shared");
  // Organisation 77 now has data sources called new and shared, but no logs. The two links with
  // logs can therefore belong only to the moved data source and follow it, while "new new" and
  // "new shared" could be the other organisation's and stay.
  change(moved, "newer");
  EXPECT_THAT(links(), UnorderedElementsAre("newer logs", "logs newer", "new new", "new shared"));

  // A new data source inherits nothing that was left at its uid.
  grant(Org, 5, "new");
  leave("next", "logs");
  leave("logs", "next");
  add("new");
  add("next");
  // The grant of user 5 at new is gone instead of passing to the new data source. "new 77" is
  // missing as well, because adding new in organisation 77 further up cleared what was left there.
  EXPECT_THAT(granted(), ElementsAre("newer 1", "old 77"));
  EXPECT_THAT(links(), UnorderedElementsAre("newer logs", "logs newer", "new new", "new shared"));
  // MySQL takes the two uids for the same.
  change(moved, "NEWER");
  // Clearing the target uid first would destroy the data source's own grants and links here if the
  // comparison ignores case, since old and new uid then match the same rows.
  EXPECT_THAT(granted(), ElementsAre("NEWER 1", "old 77"));
  EXPECT_THAT(links(), UnorderedElementsAre("NEWER logs", "logs NEWER", "new new", "new shared"));
  // Nobody gets a right on all data sources that way, or loses it.
  grant(Org, 6, "*");
  // Each step has its own trap. On the way to * the grant at NEWER is dropped, as moving it would
  // turn it into a right on everything. On the way to last the grant of user 6 on * must not come
  // along. Coming back, that grant must not be cleared as a leftover.
  for (const char* uid : {"*", "last", "*"}) {
    change(moved, uid);
    EXPECT_THAT(granted(), ElementsAre("* 1", "old 77"));
  }
  // Deleting normally removes the grants at the record's uid, but this uid is *, and the grant
  // there covers more than this record.
  MUST(service.DeleteDataSource(ctx, {.ID = moved.Id, .Name = moved.Name, .OrgID = Org}));
  EXPECT_THAT(granted(), ElementsAre("* 1", "old 77"));
}

TEST_P(DataSourcesTest, AnOrganisationHasOneDefault) {
  const auto asDefault = [](AddDataSourceCommand command) {
    command.IsDefault = true;
    return command;
  };
  EXPECT_FAILS(service.GetDefaultDataSource(ctx, Org), DataSourceNotFoundError);
  const DataSource first = Add(asDefault(Named("first")));
  const DataSource foreign = Add(asDefault(Named("foreign", OtherOrg)));
  const DataSource second = Add(asDefault(Named("second")));
  // Adding a second default takes the mark from the first one, without an update of that record by
  // the caller.
  EXPECT_FALSE(Stored(first).IsDefault);
  EXPECT_EQ(MUST(service.GetDefaultDataSource(ctx, Org)).Id, second.Id);

  UpdateDataSourceCommand change = ChangeOf(first);
  change.IsDefault = true;
  ASSERT_OK(service.UpdateDataSource(ctx, change));
  EXPECT_FALSE(Stored(second).IsDefault);
  EXPECT_EQ(MUST(service.GetDefaultDataSource(ctx, Org)).Id, first.Id);
  // Marks are moved within one organisation, so the other one still has its own default.
  EXPECT_EQ(MUST(service.GetDefaultDataSource(ctx, OtherOrg)).Id, foreign.Id);

  // A failed read must not look like an organisation without a default, since a caller could take
  // that for a normal answer.
  Without("data_source", [&] {
    const Result<DataSource> unread = service.GetDefaultDataSource(ctx, Org);
    EXPECT_FALSE(unread.Ok() || unread.Err().Is(DataSourceNotFoundError));
  });
}

TEST_P(DataSourcesTest, OneOfSeveralSimultaneousDefaultsRemains) {
  // Four users each make one add and three updates, sixteen writes that all claim the mark and
  // have to take it from whichever record holds it. No write may fail, and one mark must be left
  // at the end.
  tasks::Group users;
  for (const char* name : {"a", "b", "c", "d"}) {
    // The name is captured by value because the loop moves on to the next one while the task may
    // still be waiting to run.
    users.Start([&, name](const Context&) -> Result<> {
      AddDataSourceCommand command = Named(name);
      command.IsDefault = true;
      UpdateDataSourceCommand change = ChangeOf(TRY(service.AddDataSource(ctx, command)));
      change.IsDefault = true;
      for (int round = 0; round < 3; round++) {
        TRY(service.UpdateDataSource(ctx, change));
      }
      return {};
    });
  }
  EXPECT_OK(users.Wait());
  EXPECT_EQ(CountRows(store, "data_source", "is_default = ?", {true}), 1);
}

TEST_P(DataSourcesTest, AnUpdateNeedsTheVersionThatIsStored) {
  const DataSource dataSource = Add(Named("one"));
  // Each pair is the version sent and the version stored afterwards, with 0 for a refusal, and the
  // cases build on each other. Version 1 makes 2, so a second 1 is too old. Version 10 is ahead of
  // the stored 3 and is accepted as 11, after which 3 is too old. Negative versions are refused,
  // as is the largest integer, to which one cannot be added. Version 0 skips the check and stores
  // 1.
  const std::pair<int64_t, int64_t> cases[] = {{1, 2}, {1, 0},  {2, 3},         {10, 11},
                                               {3, 0}, {-1, 0}, {INT64_MAX, 0}, {0, 1}};
  for (const auto& [version, storedAs] : cases) {
    SCOPED_TRACE(version);
    UpdateDataSourceCommand change = ChangeOf(dataSource);
    change.Version = version;
    const DataSource before = Stored(dataSource);
    const Result<DataSource> updated = service.UpdateDataSource(ctx, change);
    if (storedAs == 0) {
      EXPECT_FAILS(updated, DataSourceOldVersionError);
      EXPECT_EQ(Stored(dataSource).Version, before.Version);
      continue;
    }
    EXPECT_OK(updated);
    // A save sets the time at least one second past the stored one, even if the clock has not
    // moved, so two saves in a row can be told apart by their time.
    EXPECT_EQ(Stored(dataSource).Version, storedAs);
    // The clock stands still.
    EXPECT_EQ(Stored(dataSource).Updated, before.Updated + 1s);
  }
  // Four of the saves above succeeded, so the stored time runs four seconds ahead of the clock. An
  // hour takes the clock past it, and from then on the clock's own time is stored.
  console.Clock.Advance(1h);
  ASSERT_OK(service.UpdateDataSource(ctx, ChangeOf(dataSource)));
  EXPECT_EQ(Stored(dataSource).Updated, console.Clock.Now());

  UpdateDataSourceCommand foreign = ChangeOf(dataSource);
  foreign.OrgId = OtherOrg;
  EXPECT_FAILS(service.UpdateDataSource(ctx, foreign), DataSourceNotFoundError);
}

TEST_P(DataSourcesTest, OneOfSeveralSimultaneousUpdatesWins) {
  UpdateDataSourceCommand change = ChangeOf(Add(Named("one")));
  // All four tasks send version 1. The first to get through stores 2, which makes the others
  // outdated, so each of them must get the version error and no other.
  change.Version = 1;
  std::atomic<int> winners = 0;
  tasks::Group users;
  for (int count = 0; count < 4; count++) {
    users.Start([&](const Context&) -> Result<> {
      const Result<DataSource> updated = service.UpdateDataSource(ctx, change);
      winners += updated ? 1 : 0;
      EXPECT_TRUE(updated || updated.Err().Is(DataSourceOldVersionError)) << testkit::ErrorText(updated);
      return {};
    });
  }
  ASSERT_OK(users.Wait());
  EXPECT_EQ(winners, 1);
}

TEST_P(DataSourcesTest, SecureSettingsAreMergedAndFollowARename) {
  AddDataSourceCommand command = Named("old");
  command.SecureJsonData = {{"password", "one"}, {"token", "two"}};
  const DataSource dataSource = Add(command);
  EXPECT_EQ(SecretEntry("old"), R"({"password":"one","token":"two"})");
  EXPECT_EQ(Stored(dataSource).SecureJsonData.size(), 2U);

  UpdateDataSourceCommand change = ChangeOf(dataSource);
  change.Name = "new";
  // Merging goes by name: token is not mentioned and keeps "two", more is added, and the empty
  // password replaces "one". An empty text is a value here and does not remove the name.
  change.SecureJsonData = {{"password", ""}, {"more", "three"}};
  ASSERT_OK(service.UpdateDataSource(ctx, change));
  const Secure merged{{"more", "three"}, {"password", ""}, {"token", "two"}};
  EXPECT_EQ(Decrypted(dataSource), merged);
  EXPECT_EQ(SecretEntry("old"), std::nullopt);
  EXPECT_EQ(MUST(service.DecryptedValue(ctx, Stored(dataSource), "token")), "two");
  EXPECT_EQ(MUST(service.DecryptedValue(ctx, Stored(dataSource), "other")), std::nullopt);

  // The column stands in for an entry that is missing or no object of texts.
  for (const std::optional<std::string>& entry : {std::optional<std::string>(), {"[]"}}) {
    // In the first round the entry stays missing. In the second a JSON array takes its place,
    // which can be parsed but holds no named texts.
    ASSERT_OK(graph.SecretsStore->Del(ctx, Org, "new", "datasource"));
    if (entry) {
      ASSERT_OK(graph.SecretsStore->Set(ctx, Org, "new", "datasource", *entry));
    }
    // After five seconds the service reads the entry again. Without this step it could answer from
    // what it remembers, and the fallback would go untested.
    console.Clock.Advance(5s);
    EXPECT_EQ(Decrypted(dataSource), merged);
  }
  // Unlike a missing entry, a JSON null counts as a valid, empty set of secrets. The column still
  // holds the merged ones but is not consulted.
  ASSERT_OK(graph.SecretsStore->Set(ctx, Org, "new", "datasource", "null"));
  console.Clock.Advance(5s);
  EXPECT_EQ(Decrypted(dataSource), Secure());
  // A missing password reads as an empty text, whereas DecryptedValue reports a missing name as
  // nullopt.
  EXPECT_EQ(MUST(service.DecryptedPassword(ctx, Stored(dataSource))), "");
}

TEST_P(DataSourcesTest, ARecordAndItsSecretsChangeTogetherOrNotAtAll) {
  AddDataSourceCommand command = Named("one");
  command.SecureJsonData = {{"password", "first"}};
  const DataSource dataSource = Add(command);
  UpdateDataSourceCommand change = ChangeOf(dataSource);
  change.Name = "renamed";
  change.SecureJsonData = {{"password", "second"}};
  // With the table for secrets gone, each of the three operations fails, and the change to the
  // record has to be undone with it. One row afterwards means that neither the add nor the
  // deletion took effect.
  Without("secrets", [&] {
    EXPECT_FALSE(service.AddDataSource(ctx, Named("two")).Ok());
    EXPECT_FALSE(service.UpdateDataSource(ctx, change).Ok());
    EXPECT_FALSE(service.DeleteDataSource(ctx, {.ID = dataSource.Id, .Name = "one", .OrgID = Org}).Ok());
  });
  EXPECT_EQ(CountRows(store, "data_source"), 1);

  // The name is taken, which shows only when the row is written.
  command = Named("renamed");
  command.SecureJsonData = {{"password", "other"}};
  Add(command);
  EXPECT_FALSE(service.UpdateDataSource(ctx, change).Ok());
  EXPECT_EQ(Stored(dataSource).Name, "one");
  EXPECT_EQ(Decrypted(dataSource), (Secure{{"password", "first"}}));
  // Secrets are kept by name, so a rename that was only half undone would have put "second" over
  // the secrets of the data source that holds the name.
  EXPECT_EQ(SecretEntry("renamed"), R"({"password":"other"})");
}

TEST_P(DataSourcesTest, ANewPasswordIsReadAtOnceByEveryInstance) {
  testkit::Console second({.Driver = GetParam(), .Beside = &console});
  DataSourceService& beside = *second.Services().DataSources;
  AddDataSourceCommand command = Named("one");
  command.SecureJsonData = {{"password", "first"}};
  const DataSource dataSource = Add(command);
  console.Clock.Advance(1min);
  // Goes through the second instance for the record as well as for the password. The clock stands
  // still between the two reads, so an instance that relied on the age of its memory alone would
  // still answer "first" after the update.
  const auto seenBeside = [&] {
    return MUST(beside.DecryptedPassword(ctx, MUST(beside.GetDataSource(ctx, {.Id = dataSource.Id, .OrgId = Org}))));
  };
  EXPECT_EQ(seenBeside(), "first");

  UpdateDataSourceCommand change = ChangeOf(dataSource);
  change.SecureJsonData = {{"password", "second"}};
  ASSERT_OK(service.UpdateDataSource(ctx, change));
  EXPECT_EQ(seenBeside(), "second");
}

// The password belongs to the address it was saved with. Whoever still holds the old record would
// send a new password to the old address, so that record has to yield the old one, however the
// record in the database was replaced.
TEST_P(DataSourcesTest, WhoHoldsAnOutdatedRecordNeverGetsNewSecretsForItsAddress) {
  testkit::Console second({.Driver = GetParam(), .Beside = &console});
  DataSourceService& beside = *second.Services().DataSources;
  // The address carries the password's text, which shows the two belong together. It is set first
  // because the next line moves the password away. The generic parameter lets both adds and
  // updates pass through.
  const auto withPassword = [](auto command, std::string password) {
    command.Url = "http://" + password;
    command.SecureJsonData = {{"password", std::move(password)}};
    return command;
  };
  const auto changed = [&](const DataSource& old) {
    MUST(beside.UpdateDataSource(ctx, withPassword(ChangeOf(old), "new")));
  };
  // The new record has the name and the uid of the old one and differs by its id, so neither name
  // nor uid is enough to recognise an outdated record.
  const auto madeAgain = [&](const DataSource& old) {
    MUST(beside.DeleteDataSource(ctx, {.ID = old.Id, .Name = old.Name, .OrgID = Org}));
    AddDataSourceCommand command = Named(old.Name);
    command.Uid = old.Uid;
    MUST(beside.AddDataSource(ctx, withPassword(command, "new")));
  };
  // The old data source lives on under another name, while the entry at its former name now holds
  // the secrets of a different one.
  const auto renamed = [&](const DataSource& old) {
    UpdateDataSourceCommand change = ChangeOf(old);
    change.Name += " of old";
    MUST(beside.UpdateDataSource(ctx, change));
    MUST(beside.AddDataSource(ctx, withPassword(Named(old.Name), "new")));
  };

  const std::pair<std::string, std::function<void(const DataSource&)>> cases[] = {
      {"changed", changed}, {"made again", madeAgain}, {"renamed", renamed}};
  for (const auto& [what, change] : cases) {
    // Covers a service that has read the secrets before the change and one that has not. The
    // second has nothing to remember and must answer from what the old record itself carries.
    for (const bool isKnown : {true, false}) {
      SCOPED_TRACE(text::Format("%s, its secrets known: %v", what, isKnown));
      const DataSource old = Add(withPassword(Named(text::Format("%s %v", what, isKnown)), "old"));
      const DataSourcePtr cached = MUST(graph.DataSourceCache->GetDatasource(ctx, old.Id, {.OrgID = Org}, false));
      if (isKnown) {
        EXPECT_EQ(MUST(service.DecryptedPassword(ctx, *cached)), "old");
      }
      change(old);
      // The first read happens while remembered secrets are still fresh, the second after they
      // have aged and the store is asked again. Both have to yield the old password.
      for (int count = 0; count < 2; count++) {
        EXPECT_EQ(MUST(service.DecryptedPassword(ctx, *cached)), "old");
        console.Clock.Advance(5s);
      }
      // In each of the three cases the name now leads to the record with the new password, so a
      // fresh lookup must not be held back by what is remembered for the old record.
      const Result<DataSource> now = service.GetDataSource(ctx, {.Name = old.Name, .OrgId = Org});
      EXPECT_EQ(now ? MUST(service.DecryptedPassword(ctx, *now)) : "", "new");
    }
  }
}

/// The console's secrets in a database that may be away. Notes until when each read would wait for it.
class SecretsOutOfReach final : public secrets::kvstore::SecretsKVStore {
 public:
  explicit SecretsOutOfReach(SecretsKVStore& real) : real(real) {}

  Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                         std::string_view type) override {
    // Noted before the outcome is decided, so reads that fail are counted as well.
    WaitsUntil.push_back(ctx.Deadline());
    return IsAway ? errors::New("the database is away") : real.Get(ctx, orgId, space, type);
  }
  Result<> Set(const Context&, int64_t, std::string_view, std::string_view, std::string_view) override {
    // Any call besides Get fails the test, which shows that decrypting does no more than read.
    errors::Fail("not asked for");
  }
  Result<> Del(const Context&, int64_t, std::string_view, std::string_view) override { errors::Fail("not asked for"); }
  Result<std::vector<secrets::kvstore::Key>> Keys(const Context&, int64_t, std::string_view,
                                                  std::string_view) override {
    errors::Fail("not asked for");
  }
  Result<> Rename(const Context&, int64_t, std::string_view, std::string_view, std::string_view) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<secrets::kvstore::Item>> GetAll(const Context&) override { errors::Fail("not asked for"); }

  bool IsAway = false;
  std::vector<Instant> WaitsUntil;

 private:
  SecretsKVStore& real;
};

TEST_P(DataSourcesTest, SecretsServeOnWhileTheDatabaseIsAway) {
  SecretsOutOfReach secrets(*graph.SecretsStore);
  // This service has a memory of its own. The records are added through the console's service, so
  // it knows none of their secrets until it decrypts them in the first round.
  Service server(Beside(secrets));
  const auto withPassword = [&](const std::string& name) {
    AddDataSourceCommand command = Named(name);
    command.SecureJsonData = {{"password", name}};
    return Add(command);
  };
  const DataSource one = withPassword("one");
  const DataSource two = withPassword("two");
  const DataSource unread = withPassword("unread");
  // The first round fills the memory. In the three others the secrets are an hour older each time
  // and are served all the same. One read with a time limit is tried per round, for the first data
  // source; once that has failed, the second is answered without another wait.
  for (const bool isAway : {false, true, true, true}) {
    secrets.IsAway = isAway;
    secrets.WaitsUntil.clear();
    EXPECT_EQ(MUST(server.DecryptedPassword(ctx, one)), "one");
    EXPECT_EQ(MUST(server.DecryptedPassword(ctx, two)), "two");
    if (isAway) {
      EXPECT_THAT(secrets.WaitsUntil, ElementsAre(testing::Lt(Never)));  // One wait is enough for both.
    }
    console.Clock.Advance(1h);
  }
  // This password was not read while the database was there, so there is nothing to fall back on
  // and the error reaches the caller. For the same reason the read has no time limit, as the
  // deadline below shows.
  EXPECT_FAILS(server.DecryptedPassword(ctx, unread), "the database is away");
  EXPECT_EQ(secrets.WaitsUntil.back(), Never);
}

/// A server beside the console, on its database, whose secrets may lie in a plug-in.
class WithPluginTest : public DataSourcesTest {
 protected:
  // The service and the migrations work on the secrets store, and members are destroyed in reverse
  // order, so the store has to come first. Holding each by pointer keeps those references good
  // when a Server is moved.
  struct Server {
    std::unique_ptr<secrets::kvstore::SecretsKVStore> SecretsStore;
    std::unique_ptr<Service> DataSources;
    std::unique_ptr<secrets::kvstore::migrations::SecretMigrationProvider> Migrations;
  };

  // Plays a restart: the database and the contents of the plug-in remain, and the rest is built
  // anew. The setting and the toggles have to be in place before anything is built from them.
  Server Start(bool usePlugin, std::string_view toggle = "") {
    graph.Cfg->Raw.Section("secrets").Key("use_plugin").SetValue(usePlugin ? "true" : "false");
    features = {toggle};
    // Replaces the connection that servers started earlier were given, so a test must use only the
    // latest Server.
    remote.emplace(*graph.Cfg, &plugin, *graph.KVStore);
    Server server;
    server.SecretsStore =
        MUST(secrets::kvstore::ProvideService(store, *graph.Secrets, *remote, features, console.Clock));
    server.DataSources = std::make_unique<Service>(Beside(*server.SecretsStore));
    server.Migrations = secrets::kvstore::migrations::ProvideSecretMigrationProvider(
        *graph.Cfg, *graph.ServerLock,
        {secrets::kvstore::migrations::ProvideDataSourceMigrationService(*server.DataSources, *server.SecretsStore,
                                                                         *graph.KVStore, features),
         secrets::kvstore::migrations::ProvideMigrateToPluginService(*server.SecretsStore, *remote, console.Clock),
         secrets::kvstore::migrations::ProvideMigrateFromPluginService(store, *graph.Secrets, *remote, console.Clock)});
    return server;
  }

  // The connection below points to this plug-in, so the plug-in is declared first and is destroyed
  // last. It belongs to the fixture, so its secrets survive from one start to the next.
  secrets::kvstore::testkit::MemoryPlugin plugin;
  std::optional<secrets::kvstore::RemotePlugin> remote;
};
ON_ALL_DATABASES(WithPluginTest);

// A plug-in takes no part in the database transaction, so it may hold new secrets before the
// record they belong to is committed. A read during the save must still get the old password.
TEST_P(WithPluginTest, SecretsOfASaveThatIsUnderWayServeNobody) {
  const Server server = Start(true);
  Service& inPlugin = *server.DataSources;
  AddDataSourceCommand command = Named("one");
  command.SecureJsonData = {{"password", "old"}};
  const DataSource old = MUST(inPlugin.AddDataSource(ctx, command));
  UpdateDataSourceCommand change = ChangeOf(old);
  change.SecureJsonData = {{"password", "new"}};

  std::string seen;
  const auto save = [&](const Context& saving) { return inPlugin.UpdateDataSource(saving, change).Status(); };
  const auto read = [&]() -> Result<> {
    seen = TRY(inPlugin.DecryptedPassword(ctx, old));
    return {};
  };
  ASSERT_OK(sqlstore::testkit::Race(store, save, read));
  EXPECT_EQ(seen, "old");
  // The record is read anew, since the new password goes with the new record and not with the
  // outdated one.
  EXPECT_EQ(MUST(inPlugin.DecryptedPassword(ctx, Stored(old))), "new");
}

TEST_P(WithPluginTest, APluginThatRefusesSecretsIsHeeded) {
  const Server server = Start(true);
  AddDataSourceCommand command = Named("one");
  command.SecureJsonData = {{"password", "one"}};
  const DataSource dataSource = MUST(server.DataSources->AddDataSource(ctx, command));
  EXPECT_EQ(MUST(server.DataSources->DecryptedPassword(ctx, dataSource)), "one");
  // The password has been read before and is remembered, but a refusal is an answer, unlike a
  // database that is away. After five seconds the service asks again and has to pass the refusal
  // on.
  plugin.Objection = [](std::string_view) { return "sealed"; };
  console.Clock.Advance(5s);
  EXPECT_FAILS(server.DataSources->DecryptedPassword(ctx, dataSource), "sealed");
}

// The plug-in keeps its entries while a start without it changes the database. On its return those
// entries are outdated, and what was saved in the meantime has to win.
TEST_P(WithPluginTest, AfterAStartWithoutItEachDataSourceHasWhatItsUsersSavedLast) {
  const auto save = [&](const Server& server, const DataSource& dataSource, const std::string& name, Secure given) {
    UpdateDataSourceCommand change = ChangeOf(dataSource);
    change.Name = name;
    change.SecureJsonData = std::move(given);
    MUST(server.DataSources->UpdateDataSource(ctx, change));
  };
  const auto add = [&](const Server& server, const std::string& name, Secure given) {
    AddDataSourceCommand command = Named(name);
    command.SecureJsonData = std::move(given);
    return MUST(server.DataSources->AddDataSource(ctx, command));
  };
  const auto remove = [&](const Server& server, const DataSource& dataSource) {
    MUST(server.DataSources->DeleteDataSource(ctx, {.ID = dataSource.Id, .Name = dataSource.Name, .OrgID = Org}));
  };
  const Secure old{{"password", "old"}};
  const Secure changed{{"password", "new"}};
  // Users may save before the migration has run or only afterwards, and the secrets have to come
  // out the same either way.
  for (const bool savedBeforeMigration : {false, true}) {
    SCOPED_TRACE(savedBeforeMigration);
    // With this toggle the column of the record stays empty, so it cannot stand in for a secret
    // that gets lost on the way.
    Server server = Start(true, featuremgmt::FlagDisableSecretsCompatibility);
    ASSERT_OK(server.Migrations->Run(ctx));
    std::map<std::string, DataSource> all;
    for (const std::string name : {"kept", "changed", "made again", "replaced"}) {
      all[name] = add(server, name, old);
    }
    all["plain"] = add(server, "plain", {});

    server = Start(false);
    // Makes the secrets from the plug-in available without it. Only then can "kept" be saved with
    // no secrets given and still have its old password at the end.
    ASSERT_OK(server.Migrations->Run(ctx));
    save(server, all["kept"], "kept", {});
    save(server, all["changed"], "changed", changed);
    remove(server, all["made again"]);
    // Added again without secrets, so the old entry in the plug-in under the same name must not
    // come back to life.
    all["made again"] = add(server, "made again", {});
    save(server, all["made again"], "made again", {});
    remove(server, all["replaced"]);
    // Here a data source without secrets takes over the name of a deleted one, for which the
    // plug-in still holds an entry.
    save(server, all["plain"], "replaced", {});

    server = Start(true, featuremgmt::FlagDisableSecretsCompatibility);
    if (savedBeforeMigration) {
      // The console's service only lists the records here. Secrets are written and read through
      // the server with the plug-in.
      for (const DataSource& dataSource : MUST(service.GetDataSources(ctx, {.OrgId = Org}))) {
        // A save without secrets merges with what is there, so it must pick up the latest values
        // from the database and not the outdated ones from the plug-in.
        save(server, dataSource, dataSource.Name, {});
      }
    }
    ASSERT_OK(server.Migrations->Run(ctx));
    std::map<std::string, Secure> found;
    for (const DataSource& dataSource : MUST(service.GetDataSources(ctx, {.OrgId = Org}))) {
      found[dataSource.Name] = MUST(server.DataSources->DecryptedValues(ctx, dataSource));
      // Removing the records lets the second round use the same names again, and it leads up to
      // the count below: no secret may be left in the database without its data source.
      remove(server, dataSource);
    }
    EXPECT_EQ(found, (std::map<std::string, Secure>{
                         {"kept", old}, {"changed", changed}, {"made again", {}}, {"replaced", {}}}));
    EXPECT_EQ(CountRows(store, "secrets"), 0);
  }
}

TEST_P(DataSourcesTest, DeletesWithItsSecretsAndOwnPermissions) {
  const auto deleted = Listen<events::DataSourceDeleted>();
  AddDataSourceCommand command = Named("one");
  command.Uid = "shared";
  const DataSource dataSource = Add(command);
  command.OrgId = OtherOrg;
  Add(command);
  // Four grants in all. The deletion in one organisation must take only its own grant on shared,
  // which leaves one there, and both on shared2, whose scope merely begins with the same text.
  for (const int64_t org : {Org, OtherOrg}) {
    accesscontrol::testkit::Grant(store, {.OrgID = org, .UserID = 1},
                                  {{.Action = "datasources:read", .Scope = "datasources:uid:shared"},
                                   {.Action = "datasources:read", .Scope = "datasources:uid:shared2"}});
  }

  const DeleteDataSourceCommand deletion{.UID = "shared", .Name = "one", .OrgID = Org};
  EXPECT_EQ(MUST(service.DeleteDataSource(ctx, deletion)), 1);
  EXPECT_EQ(SecretEntry("one"), std::nullopt);
  EXPECT_EQ(CountRows(store, "data_source", "org_id = ?", {OtherOrg}), 1);
  EXPECT_EQ(CountRows(store, "permission", "scope = 'datasources:uid:shared'"), 1);
  EXPECT_EQ(CountRows(store, "permission", "scope = 'datasources:uid:shared2'"), 2);

  // Puts an entry back with no record to go with it. Deleting then reports 0 records but clears
  // the entry all the same, so a later data source of that name cannot inherit it. No second event
  // is published, as the list below shows.
  ASSERT_OK(graph.SecretsStore->Set(ctx, Org, "one", "datasource", "{}"));
  EXPECT_EQ(MUST(service.DeleteDataSource(ctx, deletion)), 0);
  EXPECT_EQ(SecretEntry("one"), std::nullopt);
  EXPECT_THAT(*deleted, ElementsAre(AllOf(Field(&events::DataSourceDeleted::ID, dataSource.Id),
                                          Field(&events::DataSourceDeleted::UID, "shared"),
                                          Field(&events::DataSourceDeleted::OrgID, Org))));
}

TEST_P(DataSourcesTest, TheCacheAnswersForFiveSecondsAndOnlyItsOrganisation) {
  const DataSource dataSource = Add(Named("old"));
  CacheService& cache = *graph.DataSourceCache;
  const user::SignedInUser member{.OrgID = Org};
  const auto byID = [&](bool skipCache) {
    return MUST(cache.GetDatasource(ctx, dataSource.Id, member, skipCache))->Name;
  };
  const auto byUID = [&](bool skipCache) {
    return MUST(cache.GetDatasourceByUID(ctx, dataSource.Uid, member, skipCache))->Name;
  };
  const auto rename = [&](const std::string& name) {
    UpdateDataSourceCommand change = ChangeOf(dataSource);
    change.Name = name;
    MUST(service.UpdateDataSource(ctx, change));
  };
  EXPECT_EQ(byID(false), "old");
  rename("new");
  // The rename does not reach the cache, which goes on with the old name until the entry expires.
  // The lookup by uid gives the old name too, although none came before it: the one by id filled
  // both entries.
  EXPECT_EQ(byID(false), "old");
  EXPECT_EQ(byUID(false), "old");
  // Skipping the cache still refreshes it, so the next lookup by id sees the new name with no time
  // having passed.
  EXPECT_EQ(byUID(true), "new");
  EXPECT_EQ(byID(false), "new");
  rename("newer");
  // One nanosecond beyond the five seconds, so the entry has surely expired.
  console.Clock.Advance(5s + 1ns);
  EXPECT_EQ(byID(false), "newer");

  const user::SignedInUser outsider{.OrgID = OtherOrg};
  // The record is cached at this point, yet a user of another organisation gets the same answer as
  // if it did not exist.
  EXPECT_FAILS(cache.GetDatasource(ctx, dataSource.Id, outsider, false), DataSourceNotFoundError);
  EXPECT_FAILS(cache.GetDatasourceByUID(ctx, dataSource.Uid, outsider, false), DataSourceNotFoundError);
  EXPECT_FAILS(cache.GetDatasource(ctx, dataSource.Id, {}, false), DataSourceIdentifierMissingError);
  EXPECT_FAILS(cache.GetDatasourceByUID(ctx, "", member, false), "can not get data source by uid, uid is empty");
  EXPECT_FAILS(cache.GetDatasourceByUID(ctx, "x", {}, false), "can not get data source by uid, orgId is missing");
}

TEST_P(DataSourcesTest, AStartMovesThePasswordsOfOldRowsAndLeavesTheOthersAlone) {
  AddDataSourceCommand command = Named("new");
  command.SecureJsonData = {{"password", "one"}};
  const DataSource added = Add(command);
  // Written past the service, which moves such a password among the secrets when it saves, so this
  // is how a row with a plain password comes about.
  sqlstore::testkit::InsertRow(store, "data_source",
                               {{"org_id", Org}, {"name", "old"}, {"uid", "o"}, {"password", "plain"}});
  ASSERT_OK(graph.SecretMigrations->Run(ctx));
  EXPECT_EQ(MUST(service.GetDataSource(ctx, {.Uid = "o", .OrgId = Org})).Password, "");
  EXPECT_EQ(SecretEntry("old"), R"({"password":"plain"})");
  // A save through the service moves this time on by at least a second, even with the clock
  // standing still, so an equal time shows that the row was not saved again.
  EXPECT_EQ(Stored(added).Updated, added.Updated);
}

class WithoutCompatibilityTest : public DataSourcesTest {
 protected:
  // The toggle has to come in through the console's configuration, because its service is already
  // built when a test starts. The features member reaches only services made with Beside.
  WithoutCompatibilityTest() : DataSourcesTest("[feature_toggles]\nenable = disableSecretsCompatibility") {}
};
ON_ALL_DATABASES(WithoutCompatibilityTest);

TEST_P(WithoutCompatibilityTest, TheColumnStaysEmpty) {
  AddDataSourceCommand command = Named("one");
  command.SecureJsonData = {{"password", "first"}};
  const DataSource dataSource = Add(command);
  EXPECT_EQ(Row(dataSource.Id)["secure_json_data"], "{}");
  // Puts something into the column by hand. The update empties it again, and the name found there
  // does not join the secrets, because the entry in the store is what counts.
  MUST(store.NewSession(ctx).Exec(R"(UPDATE data_source SET secure_json_data = '{"a":"YQ=="}')"));
  ASSERT_OK(service.UpdateDataSource(ctx, ChangeOf(dataSource)));
  EXPECT_EQ(Row(dataSource.Id)["secure_json_data"], "{}");
  EXPECT_EQ(Decrypted(dataSource), command.SecureJsonData);
}

// With the column empty an outdated record carries no secrets of its own. The service then has
// only its memory to answer from, and if that holds nothing it must fail rather than hand out the
// secrets of the newer record.
TEST_P(WithoutCompatibilityTest, AnOutdatedRecordHasOnlyTheSecretsThatAreRemembered) {
  AddDataSourceCommand command = Named("one");
  command.SecureJsonData = {{"password", "old"}};
  const DataSource first = Add(command);
  UpdateDataSourceCommand change = ChangeOf(first);
  change.SecureJsonData = {{"password", "new"}};
  // Makes the service remember the secrets of the first record before they change. Leaving this
  // out would turn the "old" expected below into an error.
  MUST(service.DecryptedPassword(ctx, first));
  const DataSource second = MUST(service.UpdateDataSource(ctx, change));
  // Outdates the second record before its secrets have been read. Both updates send version 0 and
  // store 1, so the three states of the record share one version number and only their times tell
  // them apart.
  MUST(service.UpdateDataSource(ctx, change));
  EXPECT_EQ(MUST(service.DecryptedPassword(ctx, first)), "old");
  EXPECT_FAILS(service.DecryptedPassword(ctx, second), DataSourceChangedError);
}

}  // namespace
}  // namespace lumeris::datasources::service
