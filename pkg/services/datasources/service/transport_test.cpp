/*
 * Checks how the service turns data sources into HTTP options and when it reuses a transport. The
 * tests add data sources to a test server's real service and hand it a provider that records the
 * options instead of connecting anywhere. Most checks then read the options recorded last, which
 * works because a newly added data source has no cached transport and so makes the provider record
 * again.
 */
#include <any>

#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/datasources/service/service.h"
#include "pkg/setting/cfg.h"

namespace lumeris::datasources::service {
namespace {

using httpclient::Options;

/// Keeps the options that it is given.
class RecordingProvider : public httpclient::Provider {
 public:
  // Wraps a new function each time, so a transport that is made again can be told from the cached
  // one. Sending a request through it fails.
  Result<http::Sender> GetTransport(Options options) const override {
    Seen.push_back(std::move(options));
    return http::RoundTripperFunc([](const http::Request&) -> Result<http::Response> { return errors::New("unused"); });
  }
  Result<net::TLSConfig> GetTLSConfig(Options options) const override {
    return net::TLSConfig{.ServerName = options.TLS->ServerName};
  }
  // The service is expected to pass options, so the other ways of asking a provider end the test.
  Result<http::Client> New(Options) const override { errors::Fail("not asked for"); }
  Result<http::Client> New() const override { errors::Fail("not asked for"); }
  Result<http::Sender> GetTransport() const override { errors::Fail("not asked for"); }
  Result<net::TLSConfig> GetTLSConfig() const override { errors::Fail("not asked for"); }

  // Mutable because the provider's methods are const. Its size tells how many transports were
  // made.
  mutable std::vector<Options> Seen;
};

class DataSourceTransportTest : public ::testing::Test {
 protected:
  // The number is static and goes on counting across tests, which keeps the names different, as an
  // organisation cannot hold the same name twice.
  DataSource Add(AddDataSourceCommand command) {
    static int number = 0;
    command.Name = text::Format("source %d", ++number);
    command.OrgId = testkit::MainOrgID;
    return MUST(service.AddDataSource(ctx, command));
  }

  /// What a new data source's transport is made with.
  Options OptionsOf(AddDataSourceCommand command) {
    // The data source is new, so the cache cannot answer and the last options recorded are its
    // own.
    MUST(service.GetHTTPTransport(ctx, Add(std::move(command)), provider, {}));
    return provider.Seen.back();
  }

  Options OptionsOf(std::string_view jsonData, std::map<std::string, std::string> secure = {}) {
    return OptionsOf(
        {.Type = "prometheus", .JsonData = MUST(simplejson::NewJson(jsonData)), .SecureJsonData = std::move(secure)});
  }

  const Context ctx;
  // Signing and the proxy header are switched on for the whole server, since the service heeds
  // both only then.
  testkit::Console console{
      "[auth]\nsigv4_auth_enabled = true\n[auth.proxy]\nenabled = true\nheader_name = X-Proxy-User"};
  Service& service = dynamic_cast<Service&>(*console.Services().DataSources);
  const RecordingProvider provider;
};

// The first call makes the transport with its middleware; the next two get the same one, although
// they pass none.
TEST_F(DataSourceTransportTest, IsSharedUntilTheDataSourceChanges) {
  const DataSource dataSource = Add({.Type = "mysql", .SecureJsonData = {{"password", "a"}}});
  const http::Sender first = MUST(service.GetHTTPTransport(ctx, dataSource, provider, {{.Name = "mine"}}));
  EXPECT_EQ(provider.Seen.at(0).Middlewares->at(0).Name, "mine");
  EXPECT_EQ(MUST(service.GetHTTPTransport(ctx, dataSource, provider, {})), first);
  EXPECT_EQ(MUST(service.GetHTTPClient(ctx, dataSource, provider)).Transport, first);

  // Twice within a second.
  for (const std::string password : {"b", "c"}) {
    // Each update moves Updated on by at least a second, even if the clock has hardly moved, and
    // that makes the cached transport outdated. The user is set because the password is used only
    // together with one.
    MUST(service.UpdateDataSource(ctx, {.Name = dataSource.Name,
                                        .User = "u",
                                        .SecureJsonData = {{"password", password}},
                                        .OrgId = dataSource.OrgId,
                                        .Id = dataSource.Id}));
    const DataSource changed = MUST(service.GetDataSource(ctx, {.Id = dataSource.Id, .OrgId = dataSource.OrgId}));
    EXPECT_NE(MUST(service.GetHTTPTransport(ctx, changed, provider, {})), first);
    EXPECT_EQ(provider.Seen.back().BasicAuth->Password, password);
  }
  // One transport for the original and one for each of the two passwords. The repeated calls at
  // the start added none.
  EXPECT_EQ(provider.Seen.size(), 3U);
}

/// Makes no transport before it is told to.
class SlowProvider final : public RecordingProvider {
 public:
  // Signals that it was reached, then blocks until the test answers, so the caller stays inside
  // the lock of its data source for as long as the test wants.
  Result<http::Sender> GetTransport(Options options) const override {
    begun.Set();
    TRY(answer.Wait({}));
    return RecordingProvider::GetTransport(std::move(options));
  }

  mutable tasks::Signal begun;
  mutable tasks::Signal answer;
};

// Two callers ask for the same slow data source while the test asks for another one. A lock shared
// by all data sources would hold up that third request.
TEST_F(DataSourceTransportTest, ASlowOneHoldsUpNoOtherDataSource) {
  const DataSource slow = Add({.Type = "mysql"});
  const SlowProvider slowProvider;
  tasks::Group callers;
  const auto ask = [&](const Context& asking) {
    return service.GetHTTPTransport(asking, slow, slowProvider, {}).Status();
  };
  callers.Start(ask);
  callers.Start(ask);
  // From here on one caller is sure to be inside the provider, holding the lock of the slow data
  // source.
  MUST(slowProvider.begun.Wait(ctx));
  // The limit turns a blocked request into a failure instead of a test that hangs.
  EXPECT_OK(service.GetHTTPTransport(ctx.WithTimeout(60s), Add({.Type = "mysql"}), provider, {}));
  slowProvider.answer.Set();
  EXPECT_OK(callers.Wait());
  // The second caller found the transport that the first had made, so the provider was asked once.
  EXPECT_EQ(slowProvider.Seen.size(), 1U);
}

// 60 and "60" both give a minute. Zero, a negative number, text that is no number and a missing
// setting all fall back to the usual limit.
TEST_F(DataSourceTransportTest, ReadsTheTimeLimitAsNumberOrText) {
  const Duration usual = backend::httpclient::DefaultTimeoutOptions.Timeout;
  const std::pair<std::string_view, Duration> cases[] = {
      {R"({"timeout":60})", 60s},   {R"({"timeout":"60"})", 60s},  {R"({"timeout":0})", usual},
      {R"({"timeout":-1})", usual}, {R"({"timeout":"x"})", usual}, {"{}", usual},
  };
  for (const auto& [jsonData, expected] : cases) {
    const DataSource dataSource = Add({.JsonData = MUST(simplejson::NewJson(jsonData))});
    // The limit is set in two places, on the client and in the options of its transport, and both
    // have to agree.
    EXPECT_EQ(MUST(service.GetHTTPClient(ctx, dataSource, provider)).Timeout, expected) << jsonData;
    EXPECT_EQ(provider.Seen.back().Timeouts->Timeout, expected) << jsonData;
    EXPECT_EQ(provider.Seen.back().Timeouts->DialTimeout, backend::httpclient::DefaultTimeoutOptions.DialTimeout);
  }
}

// Value 3 is missing on purpose. Where name 3 exists, its header is left out and number 4 is still
// sent; where the name is missing too, the count ends before 4.
TEST_F(DataSourceTransportTest, SendsTheNumberedHeadersUpToAGap) {
  const std::map<std::string, std::string> secure{
      {"httpHeaderValue1", "1"}, {"httpHeaderValue2", "2"}, {"httpHeaderValue4", "4"}};
  using Headers = std::map<std::string, std::string>;
  const std::pair<std::string_view, Headers> cases[] = {
      {R"({"httpHeaderName1":"X-A","httpHeaderName2":"X-B"})", {{"X-A", "1"}, {"X-B", "2"}}},
      {R"({"httpHeaderName1":"X-A","httpHeaderName2":"X-B","httpHeaderName4":"X-D"})", {{"X-A", "1"}, {"X-B", "2"}}},
      {R"({"httpHeaderName1":"X-A","httpHeaderName2":"X-B","httpHeaderName3":"X-C","httpHeaderName4":"X-D"})",
       {{"X-A", "1"}, {"X-B", "2"}, {"X-D", "4"}}},
      {R"({"httpHeaderName1":"x-proxy-user","httpHeaderName2":"X-B"})", {{"X-B", "2"}}},
      {R"({"httpHeaderName2":"X-B"})", {}},
  };
  for (const auto& [jsonData, expected] : cases) {
    EXPECT_EQ(OptionsOf(jsonData, secure).Headers, expected) << jsonData;
  }
}

// Both secrets are saved in each case, so the result shows which user and password were chosen.
// The switch selects the first pair even with an empty user name, and without it the basic user is
// ignored.
TEST_F(DataSourceTransportTest, ChoosesTheCredentials) {
  const std::map<std::string, std::string> secure{{"basicAuthPassword", "basic"}, {"password", "plain"}};
  const auto credentials = [&](bool basicAuth, std::string_view basicAuthUser, std::string_view user) {
    const Options options = OptionsOf({.User = std::string(user),
                                       .BasicAuth = basicAuth,
                                       .BasicAuthUser = std::string(basicAuthUser),
                                       .SecureJsonData = secure});
    return options.BasicAuth ? options.BasicAuth->User + ":" + options.BasicAuth->Password : "none";
  };
  EXPECT_EQ(credentials(true, "bob", "ann"), "bob:basic");
  EXPECT_EQ(credentials(true, "", ""), ":basic");
  EXPECT_EQ(credentials(false, "bob", "ann"), "ann:plain");
  EXPECT_EQ(credentials(false, "bob", ""), "none");
}

TEST_F(DataSourceTransportTest, TakesCertificatesOnlyWhenTheyAreSwitchedOn) {
  const std::map<std::string, std::string> secure{
      {"tlsCACert", "ca"}, {"tlsClientCert", "cert"}, {"tlsClientKey", "key"}};
  // Joins the fields in the order authority, certificate, key, server name and skipped
  // verification, so "|cert|key|db|false" means that no authority was taken over.
  const auto tls = [&](std::string_view jsonData) {
    const backend::httpclient::TLSOptions options = *OptionsOf(jsonData, secure).TLS;
    return text::Format("%s|%s|%s|%s|%v", options.CACertificate, options.ClientCertificate, options.ClientKey,
                        options.ServerName, options.InsecureSkipVerify);
  };
  // All three secrets are saved, yet none is used without its switch.
  EXPECT_EQ(tls("{}"), "||||false");
  EXPECT_EQ(tls(R"({"tlsAuth":true,"serverName":"db"})"), "|cert|key|db|false");
  EXPECT_EQ(tls(R"({"tlsAuthWithCACert":true,"tlsSkipVerify":true})"), "ca||||true");
  const DataSource named = Add({.JsonData = MUST(simplejson::NewJson(R"({"serverName":"db"})"))});
  EXPECT_EQ(MUST(service.GetTLSConfig(ctx, named, provider)).ServerName, "db");
}

TEST_F(DataSourceTransportTest, SignsForTheServicesThatCheckIt) {
  const simplejson::Json jsonData = MUST(simplejson::NewJson(R"({"sigV4Auth":true,"sigV4Region":"eu"})"));
  const auto signing = [&](std::string_view type) {
    return OptionsOf({.Type = std::string(type), .JsonData = jsonData, .SecureJsonData = {{"sigV4SecretKey", "k"}}});
  };
  const Options options = signing("prometheus");
  // Service "aps", region "eu" and secret "k" in a row.
  EXPECT_EQ(options.SigV4->Service + options.SigV4->Region + options.SigV4->SecretKey, "apseuk");
  // Custom options hold the setting as a JSON value, not as a string, and a cast to another type
  // would throw.
  EXPECT_EQ(std::any_cast<json::Value>(options.CustomOptions.at("sigV4Region")), json::Value("eu"));
  EXPECT_EQ(options.Labels.at("datasource_type"), "prometheus");
  EXPECT_EQ(signing("elasticsearch").SigV4->Service, "es");
  // The type is refused while the options are put together, before the provider is asked.
  EXPECT_FAILS(service.GetHTTPTransport(ctx, Add({.Type = "mysql", .JsonData = jsonData}), provider, {}),
               R"(Unsupported datasource "mysql")");

  // With signing off for the server, the same type that just failed gets a transport, and its own
  // sigV4Auth setting has no effect.
  console.Services().Cfg->SigV4AuthEnabled = false;
  EXPECT_FALSE(signing("mysql").SigV4);
}

}  // namespace
}  // namespace lumeris::datasources::service
