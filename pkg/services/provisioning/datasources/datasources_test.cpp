#include "pkg/services/provisioning/datasources/datasources.h"

#include <atomic>
#include <thread>

#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/errors.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/datasources/service/service.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/provisioning/utils/passed_over.h"
#include "pkg/services/secrets/kvstore/testkit/fixture.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::provisioning::datasources {
namespace {

using lumeris::datasources::DataSource;
using lumeris::datasources::DataSourceNotFoundError;
using lumeris::testkit::Console;
using lumeris::testkit::LogCapture;
using lumeris::testkit::MainOrgID;
using lumeris::testkit::TempFolder;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class ProvisionedDataSourcesTest : public lumeris::testkit::ConsoleTest {
 protected:
  Result<> Apply(const std::string& entries, std::string_view version = "apiVersion: 1\n") {
    folder.Write("a.yaml", text::Concat(version, entries));
    return Apply(console);
  }

  Result<> Apply(Console& server) const {
    const wiring::Graph& services = server.Services();
    return Provision(
        ctx, folder.Path(),
        {.Store = *services.SQLStore, .DataSources = *services.DataSources, .Correlations = *services.Correlations});
  }

  DataSource Stored(const std::string& name, int64_t orgID = MainOrgID) const {
    return MUST(graph.DataSources->GetDataSource(ctx, {.Name = name, .OrgId = orgID}));
  }

  /// "source target label".
  std::vector<std::string> Correlations() const {
    std::vector<std::string> found;
    for (const auto& row : MUST(graph.SQLStore->NewSession(ctx).Find<correlations::Correlation>())) {
      found.push_back(text::Concat(row.SourceUID, " ", row.TargetUID, " ", row.Label));
    }
    return found;
  }

  wiring::Graph& graph = console.Services();
  const TempFolder folder;
};
ON_ALL_DATABASES(ProvisionedDataSourcesTest);

/// As on a full disk, which must not stop the start.
TEST_P(ProvisionedDataSourcesTest, MayFailToBeSavedIfTheyHaveNotChanged) {
  const std::string file =
      "datasources: [{name: abc, uid: u, type: graphite, access: direct, url: x, user: ann, database: db, "
      "basicAuth: true, basicAuthUser: bob, withCredentials: true, isDefault: true, editable: true, "
      "jsonData: {limit: 1.50, none: ~}, secureJsonData: {token: secret, empty: ''}}]";
  ASSERT_OK(Apply(file));
  MUST(graph.SQLStore->NewSession(ctx).Exec(
      graph.SQLStore->GetDialect().DriverName() == migrator::SQLite
          ? "CREATE TRIGGER refusal BEFORE UPDATE ON data_source BEGIN SELECT RAISE(ABORT, 'refusal'); END"
          : "ALTER TABLE data_source ADD CONSTRAINT refusal CHECK (created = updated)"));
  const LogCapture log;
  EXPECT_OK(Apply(file));
  EXPECT_THAT(log.Find("Failed to save a data source that hasn't changed"), SizeIs(1));
  // What is left out of the files stays.
  EXPECT_OK(Apply(text::ReplaceAll(file, "url: x, ", "")));
  EXPECT_OK(Apply(text::ReplaceAll(file, "token: secret, ", "")));
  const std::pair<std::string_view, std::string_view> changes[] = {
      {"name: abc", "name: new"},
      {"uid: u", "uid: new"},
      {"graphite", "prometheus"},
      {"direct", "proxy"},
      {"url: x", "url: new"},
      {"user: ann", "user: ''"},
      {"database: db", "database: new"},
      {"basicAuth: true", "basicAuth: false"},
      {"bob", "new"},
      {"withCredentials: true", "withCredentials: false"},
      {"isDefault: true", "isDefault: false"},
      {"editable: true", "editable: false"},
      {"limit: 1.50", "limit: 1.51"},
      {"none: ~", ""},
      {"token: secret", "token: new"},
      {"token: secret", "new: secret"},
      {"empty: ''", "empty: new"},
  };
  for (const auto& [present, changed] : changes) {
    EXPECT_FAILS(Apply(text::ReplaceAll(file, present, changed)), HasSubstr("refusal")) << changed;
  }
}

/// Deletes each data source just before an update of it, as another server might.
class DeletingDataSources final : public lumeris::datasources::testkit::IdleDataSources {
 public:
  explicit DeletingDataSources(DataSourceService& real) : real(real) {}

  Result<DataSource> GetDataSource(const Context& ctx, const lumeris::datasources::GetDataSourceQuery& query) override {
    return real.GetDataSource(ctx, query);
  }
  Result<DataSource> AddDataSource(const Context& ctx,
                                   const lumeris::datasources::AddDataSourceCommand& command) override {
    return real.AddDataSource(ctx, command);
  }
  Result<DataSource> UpdateDataSource(const Context& ctx,
                                      const lumeris::datasources::UpdateDataSourceCommand& command) override {
    TRY(real.DeleteDataSource(ctx, {.ID = command.Id, .Name = command.Name, .OrgID = command.OrgId}));
    return real.UpdateDataSource(ctx, command);
  }
  Result<std::map<std::string, std::string>> DecryptedValues(const Context& ctx,
                                                             const DataSource& dataSource) override {
    return real.DecryptedValues(ctx, dataSource);
  }

 private:
  DataSourceService& real;
};

TEST_P(ProvisionedDataSourcesTest, AreMadeAnewIfTheyAreDeletedMeanwhile) {
  ASSERT_OK(Apply("datasources: [{name: abc, type: graphite, secureJsonData: {token: secret}}]"));
  DeletingDataSources dataSources(*graph.DataSources);
  EXPECT_OK(Provision(ctx, folder.Path(),
                      {.Store = *graph.SQLStore, .DataSources = dataSources, .Correlations = *graph.Correlations}));
  EXPECT_OK(graph.DataSources->GetDataSource(ctx, {.Name = "abc", .OrgId = MainOrgID}));
}

TEST_P(ProvisionedDataSourcesTest, MatchTheirFiles) {
  const lumeris::testkit::ScopedEnv password("PROMETHEUS_PASSWORD", "pa$word");
  ASSERT_OK(Apply(R"(
datasources:
  - name: abc
    type: prometheus
    access: Proxy
    url: http://localhost:9090
    basicAuth: true
    basicAuthUser: ann
    isDefault: true
    jsonData: {httpMethod: POST, nested: {a: [1]}}
    secureJsonData: {basicAuthPassword: $PROMETHEUS_PASSWORD}
  - {name: editable, type: graphite, uid: mine, editable: true, access: direct}
)"));
  const DataSource abc = Stored("abc");
  EXPECT_EQ(abc.Uid, "PBA7816BF8F01CFEA");
  EXPECT_EQ(abc.Type + " " + abc.Access.String() + " " + abc.Url, "prometheus proxy http://localhost:9090");
  EXPECT_TRUE(abc.ReadOnly && abc.IsDefault && abc.BasicAuth);
  EXPECT_EQ(MUST(abc.JsonData.Encode()), R"({"httpMethod":"POST","nested":{"a":[1]}})");
  EXPECT_EQ(MUST(graph.DataSources->DecryptedBasicAuthPassword(ctx, abc)), "pa$word");
  EXPECT_EQ(Stored("editable").Uid, "mine");
  EXPECT_EQ(Stored("editable").Access.String(), "direct");
  EXPECT_FALSE(Stored("editable").ReadOnly);

  // What is left out of the files stays, and so does a uid that they don't give.
  ASSERT_OK(Apply("datasources: [{name: abc, type: prometheus, url: 'http://other'}]"));
  EXPECT_EQ(Stored("abc").Url, "http://other");
  EXPECT_EQ(Stored("abc").Id, abc.Id);
  EXPECT_EQ(Stored("abc").Uid, abc.Uid);
  EXPECT_EQ(Stored("editable").Uid, "mine");

  ASSERT_OK(Apply("deleteDatasources: [{name: abc}, {name: never there}]\ndatasources: [{name: abc, type: graphite}]"));
  EXPECT_NE(Stored("abc").Id, abc.Id);

  // The deprecated form has other keys, and expands nothing.
  const LogCapture log;
  ASSERT_OK(
      Apply("delete_datasources: [{name: editable}]\n"
            "datasources: [{name: old, type: graphite, org_id: 1, basic_auth: yes, basicAuthUser: x, url: $HOME}]",
            ""));
  EXPECT_TRUE(Stored("old").BasicAuth);
  EXPECT_EQ(Stored("old").BasicAuthUser + Stored("old").Url, "$HOME");
  EXPECT_FAILS(graph.DataSources->GetDataSource(ctx, {.Name = "editable", .OrgId = 1}), DataSourceNotFoundError);
  EXPECT_THAT(log.Find("[Deprecated] the datasource provisioning config is outdated. please upgrade"), SizeIs(1));
}

TEST_P(ProvisionedDataSourcesTest, AreKnownByTheirUidsOnceTheyHaveNewNames) {
  ASSERT_OK(
      Apply("datasources: [{name: old, type: graphite, uid: u, secureJsonData: {token: t}}, "
            "{name: other, type: graphite, uid: o}]"));
  const int64_t id = Stored("old").Id;
  for (const char* name : {"new", "new", "old", "new"}) {
    ASSERT_OK(Apply(text::Format("datasources: [{name: %s, type: graphite, uid: u}]", name)));
    EXPECT_EQ(Stored(name).Id, id);
    EXPECT_EQ(MUST(graph.DataSources->DecryptedValue(ctx, Stored(name), "token")), "t");
  }
  // The name can go to a successor.
  ASSERT_OK(
      Apply("datasources: [{name: old, type: graphite, uid: u}, "
            "{name: new, type: graphite, uid: successor}]"));
  EXPECT_EQ(Stored("old").Id, id);
  EXPECT_EQ(Stored("new").Uid, "successor");
  ASSERT_OK(Apply("deleteDatasources: [{name: new}]"));
  ASSERT_OK(Apply("datasources: [{name: new, type: graphite, uid: u}]"));
  // Nobody loses a data source to an entry that has its uid by mistake, and nobody waits for that to change.
  const std::string taken = R"(: data source with the same uid already exists)";
  EXPECT_FAILS(Apply("datasources: [{name: third, type: graphite, uid: u}, {name: new, type: graphite}]"),
               folder / R"(a.yaml: "third")" + taken);
  EXPECT_FAILS(Apply("datasources: [{name: new, type: graphite, uid: o}]"), folder / R"(a.yaml: "new")" + taken);
  EXPECT_EQ(Stored("new").Id, id);
  EXPECT_THAT(MUST(graph.DataSources->GetAllDataSources(ctx)), SizeIs(2));
}

TEST_P(ProvisionedDataSourcesTest, GetTheNameOfTheirFileBackIfPeopleHaveRenamedThem) {
  const std::string file = "datasources: [{name: abc, type: graphite, editable: true}]";
  ASSERT_OK(Apply(file));
  const DataSource abc = Stored("abc");
  MUST(graph.DataSources->UpdateDataSource(ctx, {.Name = "Mine", .OrgId = MainOrgID, .Id = abc.Id}));
  ASSERT_OK(Apply(file));
  EXPECT_EQ(Stored("abc").Id, abc.Id);
  EXPECT_EQ(Stored("abc").Uid, abc.Uid);

  // A later file may list it again, with another address.
  MUST(graph.DataSources->UpdateDataSource(ctx, {.Name = "Mine", .Url = "B", .OrgId = MainOrgID, .Id = abc.Id}));
  EXPECT_OK(Apply("datasources: [{name: abc, type: graphite, url: A}, {name: abc, type: graphite, url: B}]"));
  ASSERT_OK(Apply(file));

  // It is the data source of the new name if the files list that, too. Then the entry of the old name is passed over.
  MUST(graph.DataSources->UpdateDataSource(ctx, {.Name = "Mine", .OrgId = MainOrgID, .Id = abc.Id}));
  const Result<> applied = Apply("datasources: [{name: abc, type: graphite}, {name: Mine, type: prometheus}]");
  ASSERT_FAILS(applied, folder / R"(a.yaml: "abc": data source with the same uid already exists)");
  EXPECT_NE(applied.Err().As<utils::PassedOver>(), nullptr);
  EXPECT_EQ(Stored("Mine").Type, "prometheus");
}

TEST_P(ProvisionedDataSourcesTest, ExchangeTheirNamesAndKeepTheirSecrets) {
  Console second({.Beside = &console});
  std::map<std::string, int64_t> ids;
  // Entries are "uid=name". Only the first file has secrets.
  for (const std::string_view file : {"1=a 2=b 3=c", "1=b 2=a 3=c", "1=c 2=b 3=a", "1=a 4=c 2=d 3=b"}) {
    const std::vector<std::string> entries = text::Split(file, " ");
    std::string content = "apiVersion: 1\ndatasources:";
    for (const std::string& entry : entries) {
      const auto [uid, name, isComplete] = text::Cut(entry, "=");
      content += text::Format("\n  - {name: %s, uid: %s, url: %s, type: graphite, isDefault: %v, secureJsonData: {%s}}",
                              name, uid, uid == "1" && !ids.empty() ? "moved" : "shared", uid == "1",
                              ids.empty() ? text::Concat("of", uid, ": x") : "");
    }
    folder.Write("a.yaml", content);
    tasks::Group servers;
    for (Console* server : {&console, &second}) {
      servers.Start([this, server](const Context&) { return Apply(*server); });
    }
    ASSERT_OK(servers.Wait()) << file;

    std::vector<std::string> stored;
    for (const DataSource& row : MUST(graph.DataSources->GetAllDataSources(ctx))) {
      stored.push_back(row.Uid + "=" + row.Name);
      EXPECT_EQ(ids.try_emplace(row.Uid, row.Id).first->second, row.Id) << file;
      std::map<std::string, std::string> secrets = MUST(graph.DataSources->DecryptedValues(ctx, row));
      EXPECT_EQ(secrets.erase("of" + row.Uid), row.Uid == "4" ? 0 : 1) << file;
      EXPECT_THAT(secrets, IsEmpty()) << file;
    }
    EXPECT_THAT(stored, testing::UnorderedElementsAreArray(entries));
  }
}

TEST_P(ProvisionedDataSourcesTest, SendNoPasswordToTheAddressOfAnotherWhenTheirUidsChange) {
  const auto apply = [&](const std::string& entries) {
    std::string file = "deleteDatasources: [{name: d}]\ndatasources:";
    for (const std::string& entry : text::Split(entries, ", ")) {
      const std::vector<std::string> fields = text::Split(entry, " ");
      file += text::Format("\n  - {name: %s, uid: %s, url: %s, type: graphite, secureJsonData: {%s}}", fields[0],
                           fields[1], fields[2], fields.size() > 3 ? "token: " + fields[3] : "");
    }
    return Apply(file);
  };
  // "name uid address password".
  const std::string before = "a 1 A of-a, b 2 B of-b, c 3 C of-c";
  const std::pair<std::string, std::string> cases[] = {
      {"a 2 A, b 1 B", before},
      {"d 1 X, a 2 A", before},
      {"c 1 X, a 2 Y, b 3 B", before},
      {"a 2 B, b 4 X", before},
      {"b '' A, a 2 B", before},
      {"d 1 X, a 4 A", "a 4 A of-a, b 2 B of-b, c 3 C of-c, d 1 X "},
      {"d 1 A, a '' X", "a PCA978112CA1BBDCA X , b 2 B of-b, c 3 C of-c, d 1 A of-a"},
  };
  for (const auto& [file, after] : cases) {
    ASSERT_OK(apply(before));
    EXPECT_EQ(apply(file).Ok(), after != before) << file;
    const std::string stored =
        text::Join(MUST(graph.DataSources->GetAllDataSources(ctx)), ", ", [&](const DataSource& row) {
          return text::Format("%s %s %s %s", row.Name, row.Uid, row.Url,
                              MUST(graph.DataSources->DecryptedValue(ctx, row, "token")).value_or(""));
        });
    EXPECT_EQ(stored, after) << file;
  }
}

TEST_P(ProvisionedDataSourcesTest, KeepTheirPasswordsAtTheirAddressesIfPeopleGiveOneTheNameOfAnother) {
  const std::string file =
      "datasources: [{name: a, type: graphite, url: A}, {name: b, type: graphite, url: B, editable: true}]";
  ASSERT_OK(Apply(file));
  const DataSource b = Stored("b");
  MUST(graph.DataSources->DeleteDataSource(ctx, {.Name = "a", .OrgID = MainOrgID}));
  MUST(graph.DataSources->UpdateDataSource(
      ctx, {.Name = "a", .SecureJsonData = {{"token", "of b"}}, .OrgId = MainOrgID, .Id = b.Id}));

  const Result<> applied = Apply(file);
  ASSERT_FAILS(applied, HasSubstr(R"("a": its data source belongs to another entry)"));
  EXPECT_NE(applied.Err().As<utils::PassedOver>(), nullptr);
  EXPECT_OK(Apply(file));
  EXPECT_EQ(Stored("b").Id, b.Id);
  EXPECT_EQ(MUST(graph.DataSources->DecryptedValue(ctx, Stored("b"), "token")), "of b");
  EXPECT_EQ(MUST(graph.DataSources->DecryptedValue(ctx, Stored("a"), "token")), std::nullopt);
  EXPECT_EQ(Stored("a").Url, "A");
}

TEST_P(ProvisionedDataSourcesTest, NeverGetSecretsOfOthersWhenAPluginFailsDuringAnExchange) {
  graph.Cfg->Raw.Section("secrets").Key("use_plugin").SetValue("true");
  secrets::kvstore::testkit::MemoryPlugin plugin;
  secrets::kvstore::RemotePlugin remote(*graph.Cfg, &plugin, *graph.KVStore);
  const auto secretsInPlugin =
      MUST(secrets::kvstore::ProvideService(*graph.SQLStore, *graph.Secrets, remote, *graph.Toggles, console.Clock));
  lumeris::datasources::service::Service dataSources({.DB = *graph.SQLStore,
                                                      .Secrets = *graph.Secrets,
                                                      .SecretsStore = *secretsInPlugin,
                                                      .Cfg = *graph.Cfg,
                                                      .Features = *graph.Toggles,
                                                      .AccessControl = *graph.AccessControl,
                                                      .Permissions = *graph.DataSourcePermissions,
                                                      .Clock = console.Clock,
                                                      .Metrics = *graph.Metrics,
                                                      .Cache = *graph.LocalCache});
  const auto apply = [&](std::string_view entries) {
    folder.Write("a.yaml", text::Concat("apiVersion: 1\ndatasources: ", entries));
    return Provision(ctx, folder.Path(),
                     {.Store = *graph.SQLStore, .DataSources = dataSources, .Correlations = *graph.Correlations});
  };
  ASSERT_OK(
      apply("[{name: a, type: graphite, uid: 1, secureJsonData: {token: of 1}}, "
            "{name: b, type: graphite, uid: 2, secureJsonData: {token: of 2}}]"));

  bool hasFailed = true;
  for (int failing = 0; hasFailed; ++failing) {
    const std::string exchanged =
        text::Format("[{name: %s, type: graphite, uid: 1}, {name: %s, type: graphite, uid: 2}]",
                     failing % 2 == 0 ? "b" : "a", failing % 2 == 0 ? "a" : "b");
    int calls = 0;
    plugin.Objection = [&](std::string_view) -> Result<std::string> {
      return calls++ == failing ? errors::New("timeout") : Result<std::string>("");
    };
    hasFailed = !apply(exchanged).Ok();
    plugin.Objection = [](std::string_view) { return ""; };
    for (const bool isRepeated : {false, true}) {
      for (const DataSource& row : MUST(dataSources.GetAllDataSources(ctx))) {
        EXPECT_EQ(MUST(dataSources.DecryptedValue(ctx, row, "token")), "of " + row.Uid)
            << "call " << failing << (isRepeated ? ", repeated" : "");
      }
      ASSERT_OK(apply(exchanged));
    }
  }
}

TEST_P(ProvisionedDataSourcesTest, KeepTheirCorrelationsInLine) {
  // The first correlation leads to a data source that the file makes only later.
  ASSERT_OK(Apply(R"(
datasources:
  - {name: a, type: graphite, uid: a, correlations: [{targetUID: b, label: one}, {targetUID: a, label: 2}]}
  - {name: b, type: graphite, uid: b, correlations: [{targetUID: a, label: back, description: why}]}
)"));
  EXPECT_THAT(Correlations(), UnorderedElementsAre("a b one", "a a ", "b a back"));
  ASSERT_OK(Apply(R"(
datasources:
  - {name: a, type: graphite, uid: new, correlations: [{targetUID: b, label: two}]}
  - {name: b, type: graphite}
)"));
  EXPECT_THAT(Correlations(), UnorderedElementsAre("new b two", "b new back"));

  // A failure takes nothing away, and the other data sources get theirs all the same.
  EXPECT_FAILS(Apply("datasources: [{name: a, type: graphite, correlations: [{targetUID: nowhere}]}, "
                     "{name: c, type: graphite, uid: c, correlations: [{targetUID: b, label: three}]}]"),
               folder / R"(a.yaml: "a": err=target data source does not exist source=new)");
  EXPECT_FAILS(Apply("datasources: [{name: b, type: graphite, uid: other}, "
                     "{name: c, type: graphite, correlations: [{targetUID: b}]}]"),
               folder / R"(a.yaml: "c": err=target data source does not exist source=c)");
  EXPECT_FAILS(Apply("datasources: [{name: a, type: graphite, correlations: [{label: x}]}]"),
               folder / R"(a.yaml: "a": correlation missing targetUID)");
  EXPECT_FAILS(Apply("datasources: [{name: a, type: graphite, jsonData: {limit: .inf}}]"),
               folder / R"(a.yaml: "a": json: unsupported value: +Inf)");
  EXPECT_THAT(Correlations(), UnorderedElementsAre("new other two", "other new back", "c other three"));
  ASSERT_OK(Apply("deleteDatasources: [{name: b}]"));
  EXPECT_THAT(Correlations(), IsEmpty());
}

TEST_P(ProvisionedDataSourcesTest, HaveCorrelationsToThoseOfOtherFiles) {
  const std::string first = R"(
deleteDatasources: [{name: a}]
datasources:
  - {name: a, type: graphite, uid: a, correlations: [{targetUID: late, label: old}, {targetUID: gone}]}
  - {name: gone, type: graphite, uid: gone, correlations: [{targetUID: a}]}
  - {name: copied, type: graphite, uid: old, correlations: [{targetUID: a}]}
  - {name: b, type: graphite, uid: b, correlations: [{targetUID: late, label: b}, {targetUID: gone}, {targetUID: old}]}
)";
  folder.Write("b.yaml", R"(
apiVersion: 1
deleteDatasources: [{name: late}, {name: gone}]
datasources:
  - {name: late, type: graphite, uid: late}
  - {name: a, type: graphite, uid: a, correlations: [{targetUID: late, label: new}]}
  - {name: copied, type: graphite, uid: new}
)");
  for (int start = 0; start < 2; ++start) {
    ASSERT_OK(Apply(first));
    EXPECT_THAT(Correlations(), UnorderedElementsAre("a late new", "b late b", "b new "));
  }
  folder.Write("c.yaml", "apiVersion: 1\ndatasources: [{name: d, type: graphite, jsonData: {limit: .inf}}]");
  EXPECT_FAILS(Apply(first), HasSubstr("unsupported value"));
  EXPECT_THAT(Correlations(), UnorderedElementsAre("a late new", "b late b", "b new "));
}

TEST_P(ProvisionedDataSourcesTest, WaitForTheTargetThatAnotherServerIsMakingAnew) {
  folder.Write("b.yaml", "apiVersion: 1\ndeleteDatasources: [{name: c}]");
  folder.Write("a.yaml",
               "apiVersion: 1\ndatasources: [{name: a, type: graphite, uid: a, correlations: [{targetUID: late}]}]");
  std::atomic<bool> hasEnded = false;
  tasks::Group server;
  server.Start([&](const Context&) {
    const Result<> applied = Apply(console);
    hasEnded = true;
    return applied;
  });
  // It looks for the target again and again.
  EXPECT_SOON(hasEnded ? 30 : graph.Metrics->DbDatasourceQueryById.Value(), testing::Ge(30));
  MUST(graph.DataSources->AddDataSource(ctx, {.Name = "late", .Type = "graphite", .Uid = "late", .OrgId = MainOrgID}));
  ASSERT_OK(server.Wait());
  EXPECT_THAT(Correlations(), SizeIs(1));
}

TEST_P(ProvisionedDataSourcesTest, AreMadeWithoutThoseOfMissingOrganisations) {
  ASSERT_OK(Apply("datasources: [{name: Kept, type: graphite}, {name: anew, type: graphite}]"));
  const int64_t kept = Stored("Kept").Id;
  const int64_t anew = Stored("anew").Id;
  folder.Write("b.yaml",
               "apiVersion: 1\ndatasources: [{name: b, type: graphite, orgId: 8}, {name: c, type: graphite}]");
  // A mistyped number must not cost the data source that the file deletes first.
  const std::string entries = R"(
deleteDatasources: [{name: Kept}, {name: anew}]
datasources:
  - {name: kept, type: graphite, orgId: 7, isDefault: true}
  - {name: anew, type: graphite, orgId: 7}
  - {name: anew, type: graphite, isDefault: true}
)";
  EXPECT_FAILS(Apply(entries),
               text::Join({folder / R"(a.yaml: failed to provision "kept" data source: organization not found)",
                           folder / R"(a.yaml: failed to provision "anew" data source: organization not found)",
                           folder / R"(b.yaml: failed to provision "b" data source: organization not found)"},
                          "\n"));
  EXPECT_EQ(Stored("Kept").Id, kept);
  EXPECT_NE(Stored("anew").Id, anew);
  EXPECT_THAT(MUST(graph.DataSources->GetAllDataSources(ctx)), SizeIs(3));
}

TEST_P(ProvisionedDataSourcesTest, ChangeNothingWhenAFileIsWrong) {
  ASSERT_OK(Apply("datasources: [{name: kept, type: graphite}]"));
  folder.Write("b.yml", "apiVersion: 1\ndatasources: [{name: b, type: graphite, isDefault: true}]");
  folder.Write("c.YAML", "{");
  const std::pair<std::string, std::string> cases[] = {
      {"datasources: [{name: a, isDefault: true}]",
       "datasource.yaml config is invalid. Only one datasource per organization can be marked as default"},
      {"datasources: {name: a}", folder / "a.yaml: yaml: line 3: cannot read this mapping"},
      {"datasources:\n  - name: a\n  -", folder / "a.yaml: line 5: an entry of this list is empty"},
      {"datasources: [{name: a, version: x}]", folder / "a.yaml: line 3: cannot convert value int: "},
      {"datasources: [{name: a, jsonData: []}]", folder / "a.yaml: line 3: an object is needed here"},
      {"datasources: [", folder / "a.yaml: yaml: line "},
  };
  for (const auto& [file, failure] : cases) {
    EXPECT_FAILS(Apply("deleteDatasources: [{name: kept}]\n" + file), HasSubstr(failure)) << file;
  }
  EXPECT_THAT(MUST(graph.DataSources->GetAllDataSources(ctx)), SizeIs(1));
}

TEST_P(ProvisionedDataSourcesTest, AreDeletedDespiteADeadlock) {
  if (graph.SQLStore->GetDialect().DriverName() != migrator::MySQL) {
    return;  // Only there it is certain who loses a deadlock: whoever has written less.
  }
  std::string entries = "datasources:";
  for (int number = 0; number < 10; ++number) {
    entries +=
        text::Format("\n  - {name: d%d, uid: u%d, type: graphite, correlations: [{targetUID: u0}]}", number, number);
  }
  ASSERT_OK(Apply(entries));
  tasks::Group server;
  MUST(graph.SQLStore->WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
    TRY(session.Exec("UPDATE data_source SET url = 'x'"));
    const auto uids = TRY(session.SQL("SELECT uid FROM correlation ORDER BY uid").Find<std::string>());
    TRY(session.Exec("UPDATE correlation SET label = 'x' WHERE uid = ?", uids.back()));
    server.Start(
        [&](const Context& running) { return graph.Correlations->DeleteCorrelationsByTargetUID(running, {"u0"}); });
    constexpr std::string_view waiting =
        "SELECT variable_value FROM information_schema.global_status "
        "WHERE variable_name = 'INNODB_ROW_LOCK_CURRENT_WAITS' AND variable_value > 0";
    EXPECT_SOON(MUST(graph.SQLStore->NewSession(ctx).SQL(waiting).Find<int64_t>()), testing::Not(IsEmpty()));
    return session.Exec("UPDATE correlation SET label = 'x' WHERE uid = ?", uids.front()).Status();
  }));
  EXPECT_OK(server.Wait());
  EXPECT_THAT(Correlations(), IsEmpty());
}

TEST_P(ProvisionedDataSourcesTest, OfServersThatStartTogetherAreMadeAndRenamedOnce) {
  Console second({.Beside = &console});
  for (const std::string name : {"old", "new"}) {
    std::string entries = text::Format("deleteDatasources: [{name: %s0}]\ndatasources:", name);
    for (int number = 0; number < 10; ++number) {
      entries += text::Format("\n  - {name: %s%d, uid: u%d, type: graphite, correlations: [{targetUID: last}]}", name,
                              number, number);
    }
    folder.Write("a.yaml", "apiVersion: 1\n" + entries + "\n  - {name: last, type: graphite, uid: last}");
    tasks::Group servers;
    for (Console* server : {&console, &second}) {
      servers.Start([this, server](const Context&) { return Apply(*server); });
    }
    ASSERT_OK(servers.Wait());
    EXPECT_THAT(MUST(graph.DataSources->GetAllDataSources(ctx)), SizeIs(11));
    EXPECT_EQ(Stored(name + "9").Uid, "u9");
    EXPECT_THAT(Correlations(), SizeIs(10));
  }
}

}  // namespace
}  // namespace lumeris::provisioning::datasources
