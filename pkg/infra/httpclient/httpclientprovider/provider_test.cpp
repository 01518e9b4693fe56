/*
 * Exercises the provider against a local server whose answers are dictated by the query of each
 * request. The headers that the server echoes show what reached it, while the recording tracer,
 * the metrics registry, the archive file and the captured log show what was noted on the way. The
 * fixture builds its provider when the first client is asked for, so a test has to fill in `cfg`
 * before that.
 */
#include "pkg/infra/httpclient/httpclientprovider/provider.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/net/errors.h"
#include "base/os/file.h"
#include "base/prom/exposition.h"
#include "base/prom/registry.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/httpclientprovider/forwarding.h"
#include "pkg/infra/httpclient/httpclientprovider/middleware.h"
#include "pkg/infra/httpclient/readers.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/models/validations.h"
#include "pkg/setting/cfg.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/backend/log/testkit/scoped_logger.h"

namespace lumeris::httpclientprovider {
namespace {

namespace sdk = backend::httpclient;
using http::testkit::BodyOf;
using http::testkit::OutgoingRequest;
using httpclient::Options;
using testing::HasSubstr;

// Refuses by a word in the URL, so a test picks the outcome with the redirect's target alone.
class PickyValidator final : public models::PluginRequestValidator {
 public:
  // An empty `Result<>` means that the URL is accepted.
  Result<> Validate(std::string_view url, const http::Request*) const override {
    return url.contains("forbidden") ? errors::Format("refused %s", url) : Result<>();
  }
};

/// Answers as the query says: with "status", with "location", and with the request's field "echo" or else ten bytes.
void ServeDataSource(http::ResponseWriter& writer, http::Request& request) {
  const url::Values query = request.URL.Query();
  // The field is set before `WriteHeader`, which settles the head of the response.
  if (query.Has("location")) {
    writer.Header().Set("Location", query.Get("location"));
  }
  // A status that is absent or no number becomes 200.
  writer.WriteHeader(static_cast<int>(text::ParseInt(query.Get("status")).Or(200)));
  // Repeated fields are joined with "|", so a header that was added instead of replaced shows up
  // as "old|new". A field that is absent gives an empty body, which the tests on secrets rely on.
  writer.Write(query.Has("echo") ? text::Join(request.Header.Values(query.Get("echo")), "|") : "0123456789").Ignore();
}

// Holds the settings, the doubles and the server of one test. The clients refer to the validator,
// the tracer and the registry, so these are declared before `provider` and are destroyed after it.
class ProviderTest : public testing::Test {
 protected:
  ProviderTest() { cfg.BuildVersion = "9.2.0"; }
  // `New` overwrites the SDK's global defaults. Without this, the timeouts of one test would carry
  // over into the next.
  ~ProviderTest() override { sdk::DefaultTimeoutOptions = timeoutsBefore; }

  /// The provider is made at the first call, from `cfg` as it is then.
  http::Client ClientWith(Options options) {
    // One provider serves the whole test, since `New` registers its metrics and there is a single
    // registry.
    if (!provider) {
      provider = New(cfg, validator, tracer, registry);
    }
    // Failing to make a client ends in `MUST`, so an error that `Fetch` returns comes from the
    // request or from its body.
    return MUST(provider->New(std::move(options)));
  }

  // The query goes into the URL as it is, so a caller that nests a URL in it has to escape that
  // first.
  Result<std::string> Fetch(const Options& options, std::string_view query, http::Header header = {}) {
    return BodyOf(ClientWith(options).Do(OutgoingRequest("GET", text::Concat(peer.URL(), "/?", query), header)));
  }

  std::string Exposed() const { return prom::Expose(registry.Gather()); }

  // Initialised before the test body runs, and so before `New` can change the global.
  const sdk::TimeoutOptions timeoutsBefore = sdk::DefaultTimeoutOptions;
  // The space in the name matters: metrics show it as "My_DB", whereas spans keep "My DB".
  const Options named{.Labels = {{"datasource_name", "My DB"}, {"datasource_type", "db"}}};
  setting::Cfg cfg;
  PickyValidator validator;
  tracing::testkit::RecordingTracer tracer;
  prom::Registry registry;
  // Null until the first call of `ClientWith`.
  std::unique_ptr<httpclient::Provider> provider;
  const http::testkit::TestServer peer{ServeDataSource};
};

TEST_F(ProviderTest, OrdersItsMiddlewares) {
  std::string names;
  // The hook receives the complete list and hands it back unchanged, so only the names are taken
  // from it.
  const Options listing{.ConfigureMiddleware = [&](const Options&, std::vector<httpclient::Middleware> all) {
    names = text::Join(all, " ", [](const auto& middleware) { return middleware.Name; });
    return all;
  }};
  const std::string always =
      "tracing metrics user-agent BasicAuth CustomHeaders contextual-middleware response-limit "
      "host-redirect-validation";
  // The flag is compared as written: "TRUE" leaves the logger out, and "true" below brings it in.
  cfg.PluginSettings["db"]["har_log_enabled"] = "TRUE";
  ClientWith(listing);
  EXPECT_EQ(names, always);

  cfg.SigV4AuthEnabled = true;
  cfg.PluginSettings["other"]["har_log_enabled"] = "true";
  // The fixture's provider was built from the earlier settings, so the new ones need a second
  // provider. Its own registry keeps the metrics from being registered twice.
  prom::Registry another;
  ASSERT_OK(New(cfg, validator, tracer, another)->GetTransport(listing));
  EXPECT_EQ(names, always + " sigv4 http-logger");
}

// The numbers differ so that two swapped settings would be noticed. Only 7 appears twice, as the
// total and as the per-host limit of idle connections.
TEST_F(ProviderTest, TakesDefaultTimeoutsFromTheDataProxySettings) {
  cfg.DataProxyTimeout = 1;
  cfg.DataProxyDialTimeout = 2;
  cfg.DataProxyKeepAlive = 3;
  cfg.DataProxyTLSHandshakeTimeout = 4;
  cfg.DataProxyExpectContinueTimeout = 5;
  cfg.DataProxyMaxConnsPerHost = 6;
  cfg.DataProxyMaxIdleConns = 7;
  cfg.DataProxyIdleConnTimeout = 8;
  // This has to come before the check of the global, because making the client is what runs `New`.
  EXPECT_EQ(ClientWith({}).Timeout, 1s);
  EXPECT_EQ(sdk::DefaultTimeoutOptions, (sdk::TimeoutOptions{1s, 2s, 3s, 4s, 5s, 6, 7, 7, 8s}));
}

TEST_F(ProviderTest, NamesItselfUnlessTheCallerDoes) {
  EXPECT_EQ(MUST(Fetch({}, "echo=User-Agent")), "Zephrin/9.2.0");
  // A name that the caller gave is kept and not added to, or the echo would contain a "|".
  EXPECT_EQ(MUST(Fetch({}, "echo=User-Agent", {{"User-Agent", "mine"}})), "mine");
}

TEST_F(ProviderTest, TracesEachExchange) {
  // The server echoes the header that the tracer wrote, which ties the request it saw to the
  // recorded span.
  const std::string traceID = MUST(Fetch(named, text::Concat("echo=", tracer.TraceHeader)));
  ASSERT_OK(ClientWith(named).Get({}, "http://me:secret@" + peer.Address() + "/?status=404"));
  // No response exists here, yet the span must still end, and with an error recorded.
  EXPECT_FALSE(ClientWith({}).Get({}, "ftp://a.test").Ok());
  ASSERT_OK(ClientWith({}).Get(WithSecretQuery({}), peer.URL() + "/a?p=secret"));

  // The requests ran one after another, so a span's index is the number of its request, from 0 to
  // 3.
  const std::vector<tracing::testkit::RecordedSpan> spans = tracer.Ended();
  ASSERT_EQ(spans.size(), 4);
  EXPECT_EQ(spans[0].Name, "HTTP Outgoing Request");
  EXPECT_EQ(spans[0].Options.Kind, tracing::SpanKind::Client);
  EXPECT_EQ(spans[0].TraceID, traceID);
  EXPECT_EQ(spans[0].Status, tracing::StatusCode::Unset);
  // The whole map is compared, so an additional attribute fails the test too. The password is
  // masked, the user name stays, and 10 is the length of "0123456789".
  const std::map<std::string, tracing::AttributeValue> attributes{
      {"datasource_name", "My DB"},
      {"datasource_type", "db"},
      {"http.url", "http://me:xxxxx@" + peer.Address() + "/?status=404"},
      {"http.method", "GET"},
      {"http.content_length", 10},
      {"http.status_code", 404},
  };
  EXPECT_EQ(spans[1].Attributes, attributes);
  EXPECT_EQ(spans[1].StatusDescription, "error with HTTP status code 404");
  EXPECT_EQ(spans[2].Errors.size(), 1);
  // The path survives, while "?p=secret" is gone.
  EXPECT_EQ(spans[3].Attributes.at("http.url"), tracing::AttributeValue(peer.URL() + "/a"));
}

TEST_F(ProviderTest, MeasuresOnlyNamedDataSources) {
  cfg.ResponseLimit = 4;
  EXPECT_FAILS(Fetch({}, ""), httpclient::ErrResponseBodyTooLarge);
  // A name of "!" alone is treated like no name: it produces no series.
  EXPECT_FAILS(Fetch({.Labels = {{"datasource_name", "!"}}}, ""), httpclient::ErrResponseBodyTooLarge);
  EXPECT_EQ(Exposed(), "");

  // Of the ten bytes, four are let through before reading fails, hence the size sum of 4 below.
  EXPECT_FAILS(Fetch(named, "status=404"), httpclient::ErrResponseBodyTooLarge);
  // Nothing listens on this port, so the dial is refused. It counts as the second attempt but adds
  // no response size.
  EXPECT_FALSE(ClientWith(named).Get({}, text::Format("http://127.0.0.1:%d", testkit::FreePort())).Ok());
  // The "unknown" line expects 0: a reason is exposed before any dial has failed for it.
  for (const std::string line : {
           R"(zephrin_datasource_request_total{code="404",datasource="My_DB",method="get"} 1)",
           R"(zephrin_datasource_request_duration_seconds_count{code="404",datasource="My_DB",method="get"} 1)",
           R"(zephrin_datasource_request_in_flight{datasource="My_DB"} 0)",
           R"(zephrin_datasource_response_size_bytes_sum{datasource="My_DB"} 4)",
           R"(zephrin_datasource_response_size_bytes_count{datasource="My_DB"} 1)",
           R"(net_conntrack_dialer_conn_attempted_total{dialer_name="My_DB"} 2)",
           R"(net_conntrack_dialer_conn_established_total{dialer_name="My_DB"} 1)",
           R"(net_conntrack_dialer_conn_closed_total{dialer_name="My_DB"} 1)",
           R"(net_conntrack_dialer_conn_failed_total{dialer_name="My_DB",reason="refused"} 1)",
           R"(net_conntrack_dialer_conn_failed_total{dialer_name="My_DB",reason="unknown"} 0)",
       }) {
    // The newline completes the match, as "} 1" would also be found in "} 10".
    EXPECT_THAT(Exposed(), HasSubstr(line + "\n"));
  }
}

TEST_F(ProviderTest, TellsWhyADialFailed) {
  const std::pair<Error, std::string> cases[] = {
      {net::NewOpError("dial", "tcp", "a.test:80", net::ErrTimeout), "timeout"},
      {net::NewOpError("dial", "tcp", "", net::ErrNoSuchHost), "resolution"},
      {errors::New("odd"), "unknown"},
  };
  // Each reason occurs in one case only, so its counter goes from 0 to 1 although the registry is
  // shared by all cases.
  for (const auto& example : cases) {
    Options options = named;
    // Replaces the dial with one that returns the example's error, so no network is involved. The
    // tracking still counts the outcome.
    options.ConfigureTransport = [&](const Options&, http::TransportOptions& transport) {
      transport.Dial = [&](const Context&, std::string_view) { return example.first; };
    };
    EXPECT_FAILS(Fetch(options, ""), example.first);
    EXPECT_THAT(Exposed(), HasSubstr(text::Format("reason=%q} 1", example.second)));
  }
}

TEST_F(ProviderTest, AsksTheValidatorAboutRedirects) {
  EXPECT_EQ(MUST(Fetch({}, "status=302&location=/allowed")), "0123456789");
  // A redirect status without a Location gives the validator nothing to judge and is no failure.
  EXPECT_OK(Fetch({}, "status=302"));
  // With 201, a Location is no redirect, so even a forbidden one passes.
  EXPECT_OK(Fetch({}, "status=201&location=/forbidden"));
  // The Location is relative, but the message holds the full URL: it is resolved against the
  // request's before the validator is asked.
  EXPECT_FAILS(Fetch({}, "status=300&location=/forbidden"), HasSubstr("refused " + peer.URL() + "/forbidden"));
  // A target that cannot be parsed fails the request instead of slipping past the validator.
  EXPECT_FAILS(Fetch({}, "status=300&location=http://["), HasSubstr("invalid Location header"));
}

TEST_F(ProviderTest, SignsAndRecordsForTheClientsThatAsk) {
  const testkit::TempFolder folder;
  const testkit::ScopedEnv providers("AWS_AUTH_AllowedAuthProviders", "keys");
  const testkit::ScopedEnv assumeRole("AWS_AUTH_AssumeRoleEnabled", "true");
  cfg.SigV4AuthEnabled = true;
  cfg.PluginSettings["db"] = {{"har_log_enabled", "true"}, {"har_log_path", folder / "db.har"}};

  // This client has neither SigV4 options nor the type "db", so it is not signed and leaves no
  // archive, although both middlewares are installed.
  EXPECT_EQ(MUST(Fetch({.Labels = {{"datasource_type", "other"}}}, "echo=Authorization")), "");
  EXPECT_FAILS(os::Stat(folder / "db.har"), os::ErrNotExist);

  Options options = named;
  options.SigV4 = {.AuthType = "keys", .Service = "es", .AccessKey = "id", .SecretKey = "key", .Region = "here"};
  // The scope in a SigV4 credential ends in region, service and "aws4_request", here built from
  // "here" and "es".
  EXPECT_THAT(MUST(Fetch(options, "echo=Authorization")), HasSubstr("/here/es/aws4_request"));
  // The date header is added by signing. Finding it in the archive proves that the logger sits
  // further in than the signer.
  EXPECT_THAT(MUST(os::ReadFile(folder / "db.har")), HasSubstr("X-Amz-Date"));

  // The client can still be made with a bad type; it is the request that fails.
  options.SigV4->AuthType = "magic";
  EXPECT_FAILS(Fetch(options, ""), HasSubstr("invalid SigV4 configuration: invalid auth type: magic"));
}

TEST_F(ProviderTest, KeepsSecretHeadersOutOfDumpsAndArchives) {
  const testkit::TempFolder folder;
  const testkit::ScopedEnv providers("AWS_AUTH_AllowedAuthProviders", "keys");
  const testkit::ScopedSDKLog log;
  cfg.SigV4AuthEnabled = true;
  cfg.SigV4VerboseLogging = true;
  cfg.PluginSettings["db"] = {{"har_log_enabled", "true"}, {"har_log_path", folder / "db.har"}};

  Options options = named;
  options.SigV4 = {.AuthType = "keys", .Service = "es", .AccessKey = "id", .SecretKey = "key", .Region = "here"};
  // One secret comes from the client's options and another from the request itself, so both ways
  // in are covered. "X-Open" proves that headers are recorded at all, without which the absence of
  // "hush" would mean little.
  options.Headers = {{"x-api-key", "hush"}};
  EXPECT_OK(Fetch(options, "", {{"X-ID-Token", "hush"}, {"X-Open", "shown"}}));
  for (const std::string& kept : {MUST(os::ReadFile(folder / "db.har")), text::Join(log.Lines(), "\n")}) {
    EXPECT_THAT(kept, testing::AllOf(HasSubstr("shown"), testing::Not(HasSubstr("hush"))));
  }
  // Only the records are masked: the server still receives the real value.
  EXPECT_EQ(MUST(Fetch(options, "echo=X-Api-Key")), "hush");
}

// For each way in which a secret gets into a request, follows redirects to the same server, to
// another one, and to another one and back.
TEST_F(ProviderTest, KeepsSecretsWithTheServerThatWasAsked) {
  const testkit::ScopedEnv providers("AWS_AUTH_AllowedAuthProviders", "keys");
  cfg.SigV4AuthEnabled = true;
  const oauth2::Token token{.AccessToken = "t", .Extra = json::Value::Object({{"id_token", "id"}})};
  const std::vector<httpclient::Middleware> forwarding{ForwardedCookiesMiddleware({{"a", "1"}}, {"a"}, {}),
                                                       ForwardedOAuthIdentityMiddleware(token)};
  // `header` is the field to look for at the end of the redirects, and `own` holds what the caller
  // sets on the request itself.
  const struct {
    Options options;
    std::string_view header;
    http::Header own{};
  } cases[] = {
      {{.BasicAuth = sdk::BasicAuthOptions{"a", "b"}}, "Authorization"},
      {{.SigV4 = sdk::SigV4Config{.AuthType = "keys", .Service = "es", .AccessKey = "id", .SecretKey = "key"}},
       "Authorization"},
      {{.Headers = {{"x-api-key", "hush"}}}, "X-Api-Key"},
      {{.Middlewares = forwarding}, "Cookie"},
      {{.Middlewares = forwarding}, "Authorization"},
      {{.Middlewares = forwarding}, "X-ID-Token"},
      {{}, "X-ID-Token", {{"X-ID-Token", "id"}}},
  };
  const http::testkit::TestServer other(ServeDataSource);
  for (const auto& example : cases) {
    SCOPED_TRACE(example.header);
    // A target is escaped once for each hop, so that its own "?" and "&" stay inside `location`.
    // On the way back by the other server, each server undoes one layer.
    const std::string redirect = text::Concat("status=302&location=");
    const std::string target = text::Concat("/?echo=", example.header);
    // The secret must survive a redirect within the same server. Otherwise the empty answers below
    // would prove nothing.
    EXPECT_NE(MUST(Fetch(example.options, redirect + url::QueryEscape(target), example.own)), "");
    EXPECT_EQ(MUST(Fetch(example.options, redirect + url::QueryEscape(other.URL() + target), example.own)), "");
    // A redirect back gets no secret either, since the other server may choose what is asked here.
    const std::string back = text::Concat(other.URL(), "/?", redirect, url::QueryEscape(peer.URL() + target));
    EXPECT_EQ(MUST(Fetch(example.options, redirect + url::QueryEscape(back), example.own)), "");
  }
  // Credentials in the redirect's own URL are meant for its target and are sent: "Yzpk" is "c:d"
  // in Base64, not the client's "a:b".
  const std::string own = text::Concat("http://c:d@", other.Address(), "/?echo=Authorization");
  EXPECT_EQ(MUST(Fetch(cases[0].options, "status=302&location=" + url::QueryEscape(own))), "Basic Yzpk");
}

// "c" is not on the list of allowed names, and "session" is on it but also on the last list, which
// wins. Of the request's own cookies, "a=old" is replaced and "d=4" is dropped. The result is
// ordered by name, although "b" was given first.
TEST_F(ProviderTest, ForwardsOnlyAllowedCookies) {
  const std::vector<http::Cookie> cookies{{"b", "2"}, {"session", "secret"}, {"a", "1"}, {"c", "3"}};
  const Options options{.Middlewares = {{ForwardedCookiesMiddleware(cookies, {"a", "b", "session"}, {"session"})}}};
  EXPECT_EQ(MUST(Fetch(options, "echo=Cookie", {{"Cookie", "a=old; d=4"}})), "a=1; b=2");
}

TEST_F(ProviderTest, CopesWithAsManyCookiesAsFitIntoARequest) {
  // Written out one by one, these would make a header of about 1,000,000 bytes. Equal names have
  // to collapse into a single pair.
  const std::vector<http::Cookie> cookies(200'000, {"a", "1"});
  const Options options{.Middlewares = {{ForwardedCookiesMiddleware(cookies, {"a"}, {})}}};
  EXPECT_EQ(MUST(Fetch(options, "echo=Cookie")), "a=1");
}

TEST_F(ProviderTest, ForwardsTheOAuthIdentity) {
  // Takes any JSON value, so that a case can supply an ID token that is no string, such as 7.
  const auto withIDToken = [](json::Value value) { return json::Value::Object({{"id_token", value}}); };
  // No token leaves both headers alone. A missing type becomes "Bearer", "bEARER" and "mac" get
  // their usual spelling, and the unlisted "dPoP" stays as written. An ID token that is absent,
  // empty or no string keeps the old header.
  const struct {
    std::optional<oauth2::Token> token;
    std::string_view authorization, idToken;
  } cases[] = {
      {std::nullopt, "old", "old"},
      {oauth2::Token{.AccessToken = "t", .Extra = withIDToken("id")}, "Bearer t", "id"},
      {oauth2::Token{.AccessToken = "t", .TokenType = "bEARER", .Extra = withIDToken("")}, "Bearer t", "old"},
      {oauth2::Token{.AccessToken = "t", .TokenType = "mac", .Extra = withIDToken(7)}, "MAC t", "old"},
      {oauth2::Token{.AccessToken = "t", .TokenType = "dPoP"}, "dPoP t", "old"},
  };
  // Both headers start as "old", which tells a replaced value from an untouched one.
  const http::Header before{{"Authorization", "old"}, {"X-ID-Token", "old"}};
  for (const auto& example : cases) {
    const Options options{.Middlewares = {{ForwardedOAuthIdentityMiddleware(example.token)}}};
    EXPECT_EQ(MUST(Fetch(options, "echo=Authorization", before)), example.authorization);
    EXPECT_EQ(MUST(Fetch(options, "echo=X-ID-Token", before)), example.idToken);
  }
}

}  // namespace
}  // namespace lumeris::httpclientprovider
