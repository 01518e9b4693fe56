/*
 * Checks the transport options by what they do to real requests. Most tests turn a piece of JSON
 * into options, chain the resulting middlewares in front of a fake transport, send a request and
 * then look at what that transport received or at the response. The others look at the options or
 * at the error alone. Azure tokens come from a local test server that stands in for the identity
 * endpoint.
 */
#include "pkg/tsdb/prometheus/buffered/transport_options.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/readers.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::buffered {
namespace {

using http::testkit::OutgoingRequest;

// The fake server and the configuration are made anew for each test, so a test may change cfg
// freely, as long as it does so before it calls Send or OptionsOf.
class PrometheusTransport : public testing::Test {
 protected:
  PrometheusTransport() { setting::ReadAzureSettings(cfg); }

  Result<backend::httpclient::Options> OptionsOf(std::string json) const {
    // The secret is the value for a header that the JSON may name as httpHeaderName1; only the
    // test on compression does so.
    return CreateTransportOptions(
        cfg, log::New("tsdb.prometheus"),
        {.JSONData = std::move(json), .DecryptedSecureJSONData = {{"httpHeaderValue1", "gzip"}}});
  }

  /// Through the data source's own middlewares.
  http::Response Send(const std::string& json, http::Request request) const {
    const backend::httpclient::Options options = MUST(OptionsOf(json));
    // The options are built again for every request, so a change to cfg between two calls takes
    // effect.
    return MUST(backend::httpclient::Chain(options, *options.Middlewares, server)->RoundTrip(std::move(request)));
  }

  setting::Cfg cfg;
  const std::shared_ptr<http::testkit::FakeTransport> server = std::make_shared<http::testkit::FakeTransport>();
};

TEST_F(PrometheusTransport, AddsTheConfiguredParameters) {
  // Configured values are added after the request's own value of that name and keep their order,
  // while names come out sorted. Where nothing can be added, the query stays as it was, unsorted:
  // timeout still precedes q.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"("timeout=60s&dedup=false&timeout=1s")", "dedup=false&q=1&timeout=5s&timeout=60s&timeout=1s"},
      {R"("")", "timeout=5s&q=1"},
      {"7", "timeout=5s&q=1"},
      {R"("a=1;b=2")", "timeout=5s&q=1"},
  };
  // It must exist before the requests are sent, since it is searched for what they log.
  const testkit::LogCapture capture;
  for (const auto& [parameters, query] : cases) {
    Send(text::Concat(R"({"customQueryParameters":)", parameters, "}"),
         OutgoingRequest("GET", "http://db/?timeout=5s&q=1"));
    EXPECT_EQ(server->Requests.back().URL.RawQuery, query) << parameters;
  }
  // One of the four cases may log this; the others that add nothing pass silently.
  EXPECT_EQ(capture.Find("Failed to parse custom query parameters, skipping middleware").size(), 1);
}

TEST_F(PrometheusTransport, NobodyCompressesForHisOwnMachine) {
  const std::string own = R"({"httpHeaderName1":"accept-encoding"})";
  const std::tuple<std::string, std::string, http::Header, std::vector<std::string_view>> cases[] = {
      {"http://localhost:9090", "{}", {}, {"identity"}},
      {"http://127.0.3.4", "{}", {}, {"identity"}},
      {"http://[::1]:9090", "{}", {}, {"identity"}},
      {"http://localhost.example.org", "{}", {}, {}},
      {"http://10.0.0.1", "{}", {}, {}},
      {"http://localhost", own, {}, {"gzip"}},
      // What a browser can read gets there as it is.
      {"http://localhost", "{}", {{"Accept-Encoding", "br"}}, {"br"}},
  };
  for (const auto& [url, json, header, accepted] : cases) {
    http::Request request = OutgoingRequest("GET", url);
    request.Header = header;
    Send(json, std::move(request));
    EXPECT_EQ(server->Requests.back().Header.Values("Accept-Encoding"), accepted) << url;
  }
}

TEST_F(PrometheusTransport, CanForceGet) {
  // The setting counts in either case of letters.
  for (const std::string_view method : {"get", "GET"}) {
    const std::string json = text::Format(R"({"httpMethod":%q})", method);
    const http::Response refusal = Send(json, OutgoingRequest("POST", "http://db/"));
    EXPECT_EQ(refusal.StatusCode, 405);
    EXPECT_TRUE(refusal.Header.empty());
    EXPECT_EQ(MUST(io::ReadAll(*refusal.Body)), "");
    // The refusal comes from the middleware itself, so nothing may have reached the server. This
    // has to be checked before the requests below, which do get through.
    EXPECT_TRUE(server->Requests.empty());
  }
  // Forcing GET turns away POST but lets PUT pass.
  EXPECT_EQ(Send(R"({"httpMethod":"GET"})", OutgoingRequest("PUT", "http://db/")).StatusCode, 200);
  EXPECT_EQ(Send(R"({"httpMethod":"POST"})", OutgoingRequest("POST", "http://db/")).StatusCode, 200);
}

TEST_F(PrometheusTransport, SignsForTheManagedService) {
  EXPECT_EQ(MUST(OptionsOf(R"({"sigV4Auth":true})")).SigV4->Service, "aps");
  EXPECT_FALSE(MUST(OptionsOf("{}")).SigV4);
}

TEST_F(PrometheusTransport, AsksForAzureTokensOfTheRightAudience) {
  // Holds the audience of the latest token request. It is declared before the server, whose
  // handler writes to it.
  std::string resource;
  http::testkit::TestServer identity([&](http::ResponseWriter& writer, http::Request& request) {
    resource = request.URL.Query().Get("resource");
    writer.Write(R"({"access_token":"t","expires_in":"3600"})").Ignore();
  });
  const testkit::ScopedEnv endpoint("IDENTITY_ENDPOINT", identity.URL());
  const testkit::ScopedEnv header("IDENTITY_HEADER", "h");
  cfg.AzureAuthEnabled = true;
  cfg.Azure.ManagedIdentityEnabled = true;
  // Each case holds the configured cloud, further JSON members and the expected audience. The
  // members follow the credentials object directly, so they start with a comma. The last cloud has
  // no audience of its own and works only because the settings name one, whose final slash is
  // dropped.
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {"", "", "https://prometheus.monitor.azure.com"},
      {"AzureChinaCloud", R"(,"azureEndpointResourceId":"")", "https://prometheus.monitor.azure.cn"},
      {"AzureUSGovernment", "", "https://prometheus.monitor.azure.us"},
      {"AzureGermanCloud", R"(,"azureEndpointResourceId":"https://own.test/a/")", "https://own.test/a"},
  };
  for (const auto& [cloud, members, audience] : cases) {
    cfg.Azure.Cloud = cloud;
    Send(text::Concat(R"({"azureCredentials":{"authType":"msi"})", members, "}"), OutgoingRequest("GET", "http://db"));
    EXPECT_EQ(server->Requests.back().Header.Get("Authorization"), "Bearer t");
    EXPECT_EQ(resource, audience);
  }
  // Azure authentication is still on here, but without credentials in the settings a request goes
  // out unsigned.
  Send("{}", OutgoingRequest("GET", "http://db"));
  EXPECT_FALSE(server->Requests.back().Header.Has("Authorization"));
}

TEST_F(PrometheusTransport, RefusesBadSettings) {
  // The first place takes the cloud, the second takes further members, which again bring their own
  // comma.
  const std::string app =
      R"({"azureCredentials":{"authType":"clientsecret","azureCloud":"%s","tenantId":"t","clientId":"c"}%s})";
  const std::pair<std::string, std::string> cases[] = {
      {R"({"azureCredentials":1})", "invalid Azure credentials: the field 'azureCredentials' should be an object"},
      {text::Format(app, "AzureGermanCloud", ""),
       "the Azure cloud 'AzureGermanCloud' not supported by Prometheus datasource"},
      {text::Format(app, "AzureCloud", R"(,"azureEndpointResourceId":7)"), "overridden resource ID (audience) invalid"},
      {text::Format(app, "AzureCloud", R"(,"azureEndpointResourceId":"own.test")"),
       "overridden endpoint resource ID (audience) 'own.test' invalid"},
  };
  cfg.AzureAuthEnabled = true;
  for (const auto& [json, error] : cases) {
    EXPECT_FAILS(OptionsOf(json), "error configuring Azure auth: " + error);
  }
  // The same malformed credentials do no harm once Azure authentication is off.
  cfg.AzureAuthEnabled = false;
  EXPECT_OK(OptionsOf(cases[0].first));
  EXPECT_FAILS(OptionsOf(""), testing::StartsWith("error reading settings: error unmarshalling JSONData: "));
}

}  // namespace
}  // namespace lumeris::buffered
