#include "pkg/infra/usagestats/statscollector/service.h"

#include <atomic>

#include "base/http/client.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/kvstore/kvstoreimpl/sql.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/usagestats/service/service.h"
#include "pkg/login/social/social.h"
#include "pkg/models/alert_notification.h"
#include "pkg/plugins/testkit/store.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/model.h"

namespace lumeris::statscollector {
namespace {

using namespace std::chrono_literals;
using datasources::DataSource;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::SizeIs;

/// The rows of the table, each reached over a plain transport.
class StoredDataSources final : public datasources::testkit::IdleDataSources {
 public:
  explicit StoredDataSources(db::DB& db) : db(db) {}

  Result<std::vector<DataSource>> GetDataSourcesByType(const Context& ctx,
                                                       const datasources::GetDataSourcesByTypeQuery& query) override {
    EXPECT_EQ(query.OrgId, 0);
    return db.NewSession(ctx).Where("type = ?", query.Type).Asc("id").Find<DataSource>();
  }

  Result<http::Sender> GetHTTPTransport(const Context&, const DataSource&, const httpclient::Provider& provider,
                                        std::vector<httpclient::Middleware>) override {
    return provider.GetTransport();
  }

 private:
  db::DB& db;
};

struct TwoOAuthProviders final : social::Service {
  std::map<std::string, bool> GetOAuthProviders() const override { return {{"first", true}, {"second", false}}; }
  Result<const social::SocialConnector*> GetConnector(std::string_view) const override {
    errors::Fail("not asked for");
  }
  Result<http::Client> GetOAuthHttpClient(std::string_view) const override { errors::Fail("not asked for"); }
  const social::OAuthInfo* GetOAuthInfoProvider(std::string_view) const override { errors::Fail("not asked for"); }
  const social::OAuthInfos& GetOAuthInfoProviders() const override { errors::Fail("not asked for"); }
};

struct FixedProvider final : registry::ProvidesUsageStats {
  explicit FixedProvider(usagestats::Figures figures) : figures(std::move(figures)) {}
  usagestats::Figures GetUsageStats(const Context&) override { return figures; }

  usagestats::Figures figures;
};

class CollectorTest : public sqlstore::testkit::StoreTest {
 protected:
  /// The figures of a new report whose names begin with "stats." and `prefix`, each as "rest of the name=value".
  std::vector<std::string> Reported(const std::string& prefix, const Context& caller = {}) {
    std::vector<std::string> found;
    for (const auto& [name, value] : usageStats.GetUsageReport(caller).Metrics) {
      if (std::string_view rest = name; text::ConsumePrefix(rest, "stats." + prefix)) {
        found.push_back(text::Format("%s=%d", rest, value.AsInt64().value()));
      }
    }
    return found;
  }

  void Add(DataSource dataSource) {
    dataSource.Name = dataSource.Uid = std::to_string(++rows);
    dataSource.OrgId = 1 + rows % 2;
    dataSource.Created = dataSource.Updated = around.Clock.Now();
    ASSERT_OK(store.NewSession(ctx).Insert(dataSource));
  }

  void Add(const std::string& type, std::string_view access) {
    Add({.Type = type, .Access = datasources::DsAccess(access)});
  }

  void AddTokens(int64_t userId, int count) {
    for (int i = 0; i < count; ++i) {
      const std::string token = std::to_string(++rows);
      ASSERT_OK(store.NewSession(ctx).Exec(
          "INSERT INTO user_auth_token (user_id, auth_token, prev_auth_token, user_agent, client_ip, auth_token_seen, "
          "rotated_at, created_at, updated_at) VALUES (?, ?, ?, '', '', ?, 0, 0, 0)",
          userId, token, token, false));
    }
  }

  void RenameTable(const std::string& from, const std::string& to) {
    ASSERT_OK(store.NewSession(ctx).Exec("ALTER TABLE " + from + " RENAME TO " + to));
  }

  int64_t rows = 0;
  const testkit::LogCapture log;
  plugins::testkit::FixedStore plugins;
  const TwoOAuthProviders social;
  const featuremgmt::FeatureManager features{{{"shiny", {.Name = "shiny", .Expression = "true"}}}, false};
  StoredDataSources dataSources{store};
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  metrics::Catalogue gauges{around.Metrics};
  const std::unique_ptr<kvstore::KVStore> values = kvstore::ProvideService(store, around.Clock);
  usagestats::service::UsageStats usageStats{around.Cfg, plugins, *values, around.Clock};
  const std::unique_ptr<Service> collector = ProvideService(
      {usageStats, around.Cfg, store, social, plugins, features, dataSources, *clients, gauges, around.Clock});
};
ON_ALL_DATABASES(CollectorTest);

TEST_P(CollectorTest, DescribesTheInstance) {
  around.Cfg.Packaging = "deb";
  around.Cfg.ReportingDistributor = "us";
  around.Cfg.LDAPEnabled = true;
  plugins.Load("a", plugins::TypePanel);
  plugins.Load("b", plugins::TypePanel);
  plugins.Load("c", plugins::TypeApp);
  AddTokens(1, 7);
  EXPECT_THAT(Reported("avg_"), ElementsAre("auth_token_per_user.count=7"));

  ASSERT_OK(store.Reset());
  ASSERT_OK(store.CreateUser(ctx, {.Login = "second", .DefaultOrgRole = "Editor"}));
  around.Clock.Advance(1h + 900ms);
  EXPECT_THAT(Reported(""), IsSupersetOf({
                                "users.count=2",
                                "admins.count=1",
                                "editors.count=1",
                                "orgs.count=1",
                                "total_auth_token.count=7",
                                "avg_auth_token_per_user.count=3",
                                "packaging.deb.count=1",
                                "distributor.us.count=1",
                                "features.shiny.count=1",
                                "uptime=3600",
                                "usagestats.debug.collect.total.count=8",
                                "usagestats.debug.collect.error.count=0",
                            }));
  EXPECT_THAT(Reported("plugins."), ElementsAre("apps.count=1", "datasources.count=0", "panels.count=2"));
  EXPECT_THAT(Reported("auth_enabled."), ElementsAre("anonymous.count=0", "auth_proxy.count=0", "basic_auth.count=1",
                                                     "ldap.count=1", "oauth_first.count=1", "oauth_second.count=0"));
}

TEST_P(CollectorTest, CountsUsersByTheirTokensOnceAnHour) {
  const std::string prefix = "auth_token_per_user_le_";
  const std::vector<std::string> nobody{"12=0", "15=0", "3=0", "6=0", "9=0", "inf=0"};
  EXPECT_EQ(Reported(prefix), nobody);

  AddTokens(1, 3);
  AddTokens(2, 4);
  AddTokens(3, 16);
  around.Clock.Advance(59min);
  EXPECT_EQ(Reported(prefix), nobody);

  around.Clock.Advance(1min);
  RenameTable("user_auth_token", "elsewhere");
  EXPECT_THAT(Reported(prefix), IsEmpty());
  EXPECT_THAT(log.Find("Failed to get concurrent users stats").at(0).at("error"),
              testing::StartsWith("failed to get concurrent users stats from database: "));

  RenameTable("elsewhere", "user_auth_token");
  EXPECT_THAT(Reported(prefix), ElementsAre("12=2", "15=2", "3=1", "6=2", "9=2", "inf=3"));
}

TEST_P(CollectorTest, KeepsTheNamesOfUnsignedDataSourcesOut) {
  EXPECT_THAT(Reported("ds"), ElementsAre(".other.count=0"));

  plugins.Load("homemade", plugins::TypeDataSource, plugins::SignatureUnsigned);
  plugins.Load("signed", plugins::TypeDataSource, plugins::SignatureValid);
  Add("signed", "Proxy");
  Add("signed", "direct");
  Add("signed", "direct");
  Add("signed", "");
  Add("homemade", "proxy");
  Add("removed", "Proxy");
  EXPECT_THAT(Reported("ds."), ElementsAre("other.count=2", "signed.count=4"));
  EXPECT_THAT(Reported("ds_access."),
              ElementsAre("other.proxy.count=2", "signed.direct.count=2", "signed.proxy.count=1"));
}

TEST_P(CollectorTest, CountsElasticsearchVersionsThatAreTexts) {
  for (const char* settings : {R"({"esVersion":"7.10.0"})", R"({"esVersion":"7.10.0"})", R"({"esVersion":70})", "{}"}) {
    Add({.Type = "elasticsearch", .JsonData = MUST(simplejson::NewJson(settings))});
  }
  Add({.Type = "elasticsearch"});
  EXPECT_THAT(Reported("ds.elasticsearch."), ElementsAre("v7_10_0.count=2"));
}

TEST_P(CollectorTest, CountsNotifiersAndAsksTheProviders) {
  for (const char* name : {"a", "b"}) {
    const Time now = around.Clock.Now();
    models::AlertNotification channel{
        .Uid = name, .Name = name, .Type = "email", .Settings = simplejson::New(), .Created = now, .Updated = now};
    ASSERT_OK(store.NewSession(ctx).Insert(channel));
  }
  EXPECT_THAT(Reported("alert_notifiers."), ElementsAre("email.count=2"));

  FixedProvider first({{"stats.own.a", 1}, {"stats.own.b", 1}});
  FixedProvider second({{"stats.own.b", 2}});
  collector->RegisterProviders({&first, &second});
  EXPECT_THAT(Reported("own."), ElementsAre("a=1", "b=2"));
}

TEST_P(CollectorTest, AFailedQueryCostsOnlyItsOwnFigures) {
  RenameTable("data_source", "elsewhere");
  EXPECT_THAT(Reported("usagestats.debug.collect."), ElementsAre("error.count=5", "total.count=8"));
  for (const char* message :
       {"Failed to get system stats", "Failed to get datasource stats", "Failed to get datasource access stats",
        "Failed to get elasticsearch json data", "Failed to read all Prometheus data sources"}) {
    EXPECT_THAT(log.Find(message), SizeIs(1)) << message;
  }
}

TEST_P(CollectorTest, RefreshesTheGaugesEveryHalfHour) {
  ASSERT_OK(store.Reset());
  Add("graphite", "proxy");
  prom::Gauge& graphite = gauges.StatTotalDatasource.With({"graphite"});
  tasks::Group running;
  running.Start([&](const Context& ctx) { return collector->Run(ctx); });
  EXPECT_SOON(graphite.Value(), 1);
  EXPECT_EQ(gauges.StatTotalUsers.Value(), 1);
  EXPECT_EQ(gauges.StatTotalAdmins.Value(), 1);
  EXPECT_EQ(gauges.StatTotalViewers.Value(), 0);

  Add("graphite", "proxy");
  around.Clock.Advance(30min);
  EXPECT_SOON(graphite.Value(), 2);
  running.Cancel();
  EXPECT_FAILS(running.Wait(), ErrCanceled);
}

TEST_P(CollectorTest, LeavesTheGaugesAloneWhenTheyAreNotWanted) {
  ASSERT_OK(store.Reset());
  for (const bool endpointEnabled : {false, true}) {
    around.Cfg.MetricsEndpointEnabled = around.Cfg.MetricsEndpointDisableTotalStats = endpointEnabled;
    tasks::Group running;
    running.Start([&](const Context& ctx) { return collector->Run(ctx); });
    // Only a service that is past its first refresh takes a tick and sets its timer again.
    around.Clock.AwaitTimers(1);
    around.Clock.Advance(30min);
    around.Clock.AwaitTimers(1);
    EXPECT_EQ(gauges.StatTotalUsers.Value(), 0);
  }
}

class PrometheusVariantTest : public CollectorTest {
 protected:
  /// A data source whose server gives this answer.
  void AddServer(int status, std::string body) {
    const std::string path = text::Format("/%d", answers.size());
    answers[path + "/api/v1/status/buildinfo"] = {status, std::move(body)};
    Add({.Type = "prometheus", .Url = peer.URL() + path});
  }

  std::vector<std::string> Variants(const Context& caller = {}) { return Reported("ds.prometheus.flavor.", caller); }

  std::map<std::string, std::pair<int, std::string>> answers;
  std::atomic<int> probes = 0;
  std::function<void(http::Request&)> onProbe = [](http::Request&) {};
  http::testkit::TestServer peer{[this](http::ResponseWriter& writer, http::Request& request) {
    ++probes;
    onProbe(request);
    const auto& [status, body] = answers.at(request.URL.Path);
    writer.Header().Set("Location", "/0/api/v1/status/buildinfo");
    writer.WriteHeader(status);
    writer.Write(body).Ignore();
  }};
};
ON_ALL_DATABASES(PrometheusVariantTest);

TEST_P(PrometheusVariantTest, TellsTheKindsApart) {
  AddServer(200, R"({"data":{"application":"Lumeris Quennet","features":{}}})");
  AddServer(200, R"({"data":{"application":"other","features":{}}})");
  AddServer(200, R"({"data":{"features":null}})");
  AddServer(200, "{}");
  AddServer(404, "");
  AddServer(500, "");
  AddServer(302, "");
  Add({.Type = "prometheus", .Url = text::Format("http://127.0.0.1:%d", testkit::FreePort())});
  EXPECT_THAT(Variants(), ElementsAre("cortex-like.count=1", "quennet-like.count=1", "quennet.count=1",
                                      "unknown.count=2", "unreachable.count=1", "vanilla.count=2"));
}

TEST_P(PrometheusVariantTest, ProbesOnceAnHourHoweverManyAsk) {
  AddServer(404, "");
  tasks::Group reports;
  for (int i = 0; i < 6; ++i) {
    reports.Start([&](const Context&) -> Result<> {
      EXPECT_THAT(Variants(), ElementsAre("cortex-like.count=1"));
      return {};
    });
  }
  ASSERT_OK(reports.Wait());
  EXPECT_EQ(probes, 1);

  around.Clock.Advance(1h);
  Variants();
  EXPECT_EQ(probes, 2);
}

TEST_P(PrometheusVariantTest, WaitsForNoServerBeforeItAsksTheNext) {
  AddServer(404, "");
  AddServer(404, "");
  tasks::Signal allAsked;
  onProbe = [&](http::Request& request) {
    if (probes == 2) {
      allAsked.Set();
    }
    allAsked.Wait(request.Context).Ignore();
  };
  EXPECT_THAT(Variants(ctx.WithTimeout(30s)), ElementsAre("cortex-like.count=2"));
}

TEST_P(PrometheusVariantTest, AnAnswerThatCannotBeReadFailsTheStepAndIsNotKept) {
  AddServer(200, "<html>");
  EXPECT_THAT(Variants(), IsEmpty());
  EXPECT_EQ(log.Find("Failed to read Prometheus build info JSON").at(0).at("level"), "warn");

  answers.begin()->second.second = std::string(2 << 20, ' ') + "{}";
  EXPECT_THAT(Variants(), IsEmpty());
  EXPECT_THAT(log.Find("Failed to read Prometheus build info"), SizeIs(1));
}

TEST_P(PrometheusVariantTest, ACallerWhoLeavesMakesNoServerUnreachable) {
  AddServer(200, "{}");
  const CancelScope caller = ctx.WithCancel();
  onProbe = [&](http::Request& request) {
    if (!caller.IsDone()) {
      caller.Cancel();
      tasks::Signal().Wait(request.Context).Ignore();
    }
  };
  EXPECT_THAT(Variants(caller), IsEmpty());
  EXPECT_THAT(Variants(), ElementsAre("vanilla.count=1"));
}

TEST_P(PrometheusVariantTest, AMalformedURLStaysOutOfTheLog) {
  Add({.Type = "prometheus", .Url = "http://reader:hunter2@host:port"});
  EXPECT_THAT(Variants(), IsEmpty());
  EXPECT_THAT(log.Find("Failed to create Prometheus build info request"), SizeIs(1));
  EXPECT_THAT(log.Lines(), testing::Each(testing::Not(testing::HasSubstr("hunter2"))));
}

}  // namespace
}  // namespace lumeris::statscollector
