/*
 * Tests the middlewares, the clients built from options, and the provider that combines its own
 * options with a client's. The middleware tests run a chain over a fake transport and look at the
 * header that arrives there. The TLS and provider tests talk to a real test server, because
 * handshakes and the final order of middlewares show only in a whole exchange. Marking leaves a
 * trace in the "Passed" header, and Reporting adds a trace of the hooks that were called.
 */
#include "plugin-sdk/backend/httpclient/http_client.h"

#include "base/http/testkit/calls.h"
#include "base/http/testkit/test_server.h"
#include "base/net/testkit/certificates.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/backend/httpclient/provider.h"

namespace lumeris::backend::httpclient {
namespace {

using http::testkit::OutgoingRequest;
using testing::ElementsAre;
using Middlewares = std::vector<Middleware>;

/// Leaves its name in the request.
Middleware Marking(const std::string& name) {
  // The outer function runs when a chain is built, the inner one for each request. The name is
  // added before the request moves on, so the values of "Passed" run from the outermost middleware
  // to the innermost.
  const auto create = [name](const Options&, http::Sender next) {
    return http::RoundTripperFunc([name, next](http::Request request) {
      request.Header.Add("Passed", name);
      return next->RoundTrip(std::move(request));
    });
  };
  return {name, create};
}

std::vector<std::string> NamesOf(const Middlewares& middlewares) {
  std::vector<std::string> names;
  for (const Middleware& middleware : middlewares) {
    names.push_back(middleware.Name);
  }
  return names;
}

// Calls Chain directly, so neither the filling in of defaults nor any hook plays a part.
http::Header SentWithDefaults(const Options& options, http::Request request) {
  const auto transport = std::make_shared<http::testkit::FakeTransport>();
  EXPECT_OK(Chain(options, DefaultMiddlewares(), transport)->RoundTrip(std::move(request)));
  return transport->Requests.at(0).Header;
}

TEST(Middlewares, DecideOnTheAuthorization) {
  const BasicAuthOptions user{"a", "b"};
  // An empty header of the request's own counts as no authorization, so basic credentials take its
  // place; "YTpi" is "a:b" in Base64. A header from the options replaces even the request's own,
  // and its lower-case name still matches.
  const struct {
    Options options;
    std::string_view own, sent;
  } cases[] = {
      {{}, "", ""},
      {{.BasicAuth = user}, "", "Basic YTpi"},
      {{.BasicAuth = user}, "Bearer own", "Bearer own"},
      {{.BasicAuth = user, .Headers = {{"authorization", "custom"}}}, "Bearer own", "custom"},
  };
  for (const auto& example : cases) {
    const http::Request request = OutgoingRequest("GET", "http://a.test", {{"Authorization", example.own}});
    EXPECT_THAT(SentWithDefaults(example.options, request).Values("Authorization"), ElementsAre(example.sent));
  }
}

TEST(Middlewares, OfAContextRunInTheOrderOfTheirAdding) {
  const Context outer = WithContextualMiddleware({}, {Marking("a"), Marking("b")});
  const Context inner = WithContextualMiddleware(outer, {Marking("c")});
  const http::Request request = OutgoingRequest("GET", "http://a.test");
  EXPECT_THAT(SentWithDefaults({}, request.WithContext(inner)).Values("Passed"), ElementsAre("a", "b", "c"));
  // Adding "c" made a new context and must leave the outer one as it was.
  EXPECT_THAT(SentWithDefaults({}, request.WithContext(outer)).Values("Passed"), ElementsAre("a", "b"));
}

TEST(NewClient, FillsInDefaults) {
  Options seen;
  http::TransportOptions transport;
  // The hook copies what it was given, and each call of New overwrites both copies, so they have
  // to be checked before the next one.
  Options options{.ConfigureTransport = [&](const Options& filledIn, http::TransportOptions& built) {
    seen = filledIn;
    transport = built;
  }};
  EXPECT_EQ(New(options)->Timeout, 30s);
  EXPECT_THAT(NamesOf(*seen.Middlewares), ElementsAre("BasicAuth", "CustomHeaders", "contextual-middleware"));
  EXPECT_EQ(transport.MaxIdleConnsPerHost, 100);

  // An empty list counts as set, so the defaults must not come back.
  options.Middlewares = Middlewares();
  options.Timeouts = {1s, 2s, 3s, 4s, 5s, 6, 7, 8, 9s};
  EXPECT_EQ(New(options)->Timeout, 1s);
  EXPECT_TRUE(seen.Middlewares->empty());
  // The dial timeout of 2s and the keep-alive of 3s are missing here because they disappear into
  // the Dial function.
  EXPECT_EQ(std::tie(transport.ResponseHeaderTimeout, transport.TLSHandshakeTimeout, transport.ExpectContinueTimeout,
                     transport.MaxConnsPerHost, transport.MaxIdleConns, transport.MaxIdleConnsPerHost,
                     transport.IdleConnTimeout),
            std::tuple(1s, 4s, 5s, 6, 7, 8, 9s));

  EXPECT_EQ(New().Timeout, 0s);
  EXPECT_EQ(New().Transport, http::DefaultTransport());
}

TEST(NewClient, FollowsItsTLSOptions) {
  const net::testkit::Authority authority;
  const net::testkit::Credentials server = authority.Issue();
  const net::testkit::Credentials own = authority.Issue();
  // The server demands a client certificate from the authority and stops at TLS 1.2. That makes
  // the last row below fail, whose minimum version is higher.
  net::TLSConfig demanding{.Certificate = MUST(net::KeyPair::FromPEM(server.Certificate, server.Key)),
                           .MaxVersion = net::TLSVersion::V12};
  demanding.ClientCAs.emplace().AppendCertsFromPEM(authority.Root());
  const testkit::CapturedLog log;
  const http::testkit::TestServer peer([](http::ResponseWriter&, http::Request&) {}, {.TLS = demanding, .Log = &log});

  const std::string& root = authority.Root();
  // The failing rows each spoil one thing: the client's key, the root, the server's name, then the
  // version. The fourth row has no root either, but passes because it skips the verification.
  const std::pair<TLSOptions, bool> cases[] = {
      {{root, own.Certificate, own.Key}, true},
      {{root, own.Certificate, ""}, false},
      {{"", own.Certificate, own.Key}, false},
      {{.ClientCertificate = own.Certificate, .ClientKey = own.Key, .InsecureSkipVerify = true}, true},
      {{root, own.Certificate, own.Key, false, "other.test"}, false},
      {{root, own.Certificate, own.Key, false, "", 0x0304}, false},
  };
  for (const auto& [tls, accepted] : cases) {
    // New itself succeeds in every row; what is refused is the connection, when Get makes the
    // handshake.
    EXPECT_EQ(MUST(New({.TLS = tls})).Get({}, peer.URL()).Ok(), accepted);
  }
  EXPECT_FAILS(New({.TLS = TLSOptions{.CACertificate = "junk"}}), "failed to parse TLS CA PEM certificate");
  // The key belongs to another certificate, so the pair is already rejected when the client is
  // built.
  EXPECT_FALSE(New({.TLS = TLSOptions{root, own.Certificate, server.Key}}).Ok());
}

// Works for Options and ProviderOptions alike, as both have these fields. The hooks keep a
// reference to calls, which must outlive them.
template <class AnyOptions>
AnyOptions Reporting(const std::string& who, std::vector<std::string>& calls) {
  AnyOptions options;
  options.Middlewares = {Marking(who)};
  // Appends to the list it is handed, so the final order shows what was in that list before each
  // hook ran.
  options.ConfigureMiddleware = [who](const Options&, Middlewares middlewares) {
    middlewares.push_back(Marking(who + "'s hook"));
    return middlewares;
  };
  options.ConfigureTLSConfig = [who, &calls](const Options&, auto&) { calls.push_back(who + " TLS"); };
  options.ConfigureTransport = [who, &calls](const Options&, auto&) { calls.push_back(who + " transport"); };
  options.ConfigureClient = [who, &calls](const Options&, auto&) { calls.push_back(who + " client"); };
  return options;
}

TEST(Provider, ComesAfterTheClientsOwnOptions) {
  const http::testkit::TestServer peer([](http::ResponseWriter& writer, http::Request& request) {
    writer.Write(text::Join(request.Header.Values("Passed"), ", ")).Ignore();
  });
  std::vector<std::string> calls;
  const Provider provider = NewProvider(Reporting<ProviderOptions>("provider", calls));

  const http::Client client = MUST(provider.New(Reporting<Options>("own", calls)));
  // The provider's TLS hook comes only after the client's own transport hook. The client hooks are
  // last, since the transport is finished before there is a client.
  EXPECT_THAT(calls, ElementsAre("own TLS", "own transport", "provider TLS", "provider transport", "own client",
                                 "provider client"));
  // Both lists of middlewares are joined before either hook adds to them.
  EXPECT_EQ(MUST(http::testkit::BodyOf(client.Get({}, peer.URL()))), "own, provider, own's hook, provider's hook");

  // These options name no middlewares and have no hooks, so only the provider's two marks arrive.
  const http::Sender bare = MUST(provider.GetTransport({.BasicAuth = BasicAuthOptions{"a", "b"}}));
  EXPECT_EQ(MUST(http::testkit::BodyOf(bare->RoundTrip(OutgoingRequest("GET", peer.URL())))),
            "provider, provider's hook");

  calls.clear();
  ASSERT_OK(provider.GetTLSConfig(Reporting<Options>("own", calls)));
  // The client's options have a TLS hook too, but asking for the configuration alone calls just
  // the provider's.
  EXPECT_THAT(calls, ElementsAre("provider TLS"));
}

TEST(Provider, LendsItsTimeoutsAndTLSOnlyWhereNoOptionsAreGiven) {
  const Provider provider =
      NewProvider({.Timeout = TimeoutOptions{.Timeout = 5s}, .TLS = TLSOptions{.ServerName = "a"}});
  EXPECT_EQ(provider.New()->Timeout, 5s);
  EXPECT_EQ(provider.GetTLSConfig()->ServerName, "a");
  // Empty options still count as given, so the usual 30s apply and not the provider's 5s.
  EXPECT_EQ(provider.New(Options())->Timeout, 30s);
  EXPECT_EQ(provider.GetTLSConfig(Options())->ServerName, "");
  EXPECT_EQ(NamesOf(*provider.Opts().Middlewares), NamesOf(DefaultMiddlewares()));
}

}  // namespace
}  // namespace lumeris::backend::httpclient
