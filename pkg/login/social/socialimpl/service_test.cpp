/*
 * These tests drive the social login service from ini text to finished connector. Each one writes
 * provider sections, has `ProvideService` read them, and checks what the connectors and HTTP
 * clients then return or send. `Configured` holds the parts that one service needs, so a test can
 * build several services side by side. The token exchange runs over a fake transport.
 */
#include "pkg/login/social/socialimpl/service.h"

#include <set>

#include "base/http/testkit/calls.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/login/social/connector.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::social {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Key;
using testing::Pair;
using testing::StartsWith;

// Members are built in the order of their declaration, so `Cfg` and `Clock` exist before
// `ProvideService` gets references to them, and they are destroyed after the service. Keep
// `Social` last.
struct Configured {
  explicit Configured(std::string_view settings) : Cfg(testkit::LoadCfg(settings)) {}

  const SocialConnector& Connector(std::string_view name) const { return *MUST(Social->GetConnector(name)); }

  const setting::Cfg Cfg;
  const testkit::ManualClock Clock;
  const std::unique_ptr<Service> Social = ProvideService(Cfg, Clock);
};

TEST(SocialService, KnowsTheEnabledProviders) {
  // The empty `name` falls back to the provider's key, so the name below is "github". The value
  // "maybe" is no boolean, so gitlab counts as disabled.
  const Configured with(
      "[auth.github]\nenabled = on\nname =\n[auth.gitlab]\nenabled = maybe\n[auth.catalog_net]\nenabled = true");
  const Service& social = *with.Social;
  EXPECT_THAT(social.GetOAuthProviders(),
              ElementsAre(Pair("azuread", false), Pair("catalog_net", true), Pair("generic_oauth", false),
                          Pair("github", true), Pair("gitlab", false), Pair("google", false), Pair("okta", false)));
  // Unlike the list above, which pairs each known provider with its state, this one holds only the
  // enabled providers.
  EXPECT_THAT(social.GetOAuthInfoProviders(), ElementsAre(Key("catalog_net"), Key("github")));
  EXPECT_EQ(social.GetOAuthInfoProvider("github")->Name, "github");
  // The lookup of the info takes the bare key, whereas connectors and clients also accept it with
  // "oauth_" in front.
  EXPECT_EQ(social.GetOAuthInfoProvider("oauth_github"), nullptr);

  EXPECT_EQ(&with.Connector("oauth_github"), &with.Connector("github"));
  // Being enabled is not enough for a connector: catalog_net is listed as enabled above, yet has
  // none.
  EXPECT_FAILS(social.GetConnector("oauth_catalog_net"), R"(failed to find oauth provider for "oauth_catalog_net")");
  EXPECT_EQ(MUST(social.GetOAuthHttpClient("oauth_github")).Timeout, 30s);
  EXPECT_FAILS(social.GetOAuthHttpClient("oauth_gitlab"), R"(could not find "gitlab" in OAuth Settings)");
  // With nothing after the prefix the name is kept whole, so the message quotes "oauth_" and not
  // an empty name.
  EXPECT_FAILS(social.GetOAuthHttpClient("oauth_"), R"(could not find "oauth_" in OAuth Settings)");
}

TEST(SocialService, ReadsOnlyKeysThatAreShippedSoThatVariablesReachThem) {
  // The numbers pin the connector types' values, so that reordering the enumerators fails here.
  const std::pair<std::string, int> types[] = {{"github", 1}, {"google", 2},  {"generic_oauth", 4},
                                               {"gitlab", 6}, {"azuread", 7}, {"okta", 8}};
  const std::set<std::string> genericOnly{"email_attribute_name", "email_attribute_path", "groups_attribute_path",
                                          "team_ids_attribute_path", "teams_url"};
  const ini::Document shipped = MUST(ini::Document::Load("conf/defaults.ini"));
  for (const auto& [key, type] : types) {
    const Configured with("[auth." + key + "]\nenabled = true");
    EXPECT_EQ(static_cast<int>(with.Connector(key).Type()), type);
    // The keys are listed after the service was built. Each must stand in the shipped defaults,
    // under the same provider or, for the five generic ones, under generic_oauth: a `teams_url`
    // found in auth.github is looked up in auth.generic_oauth.
    for (const ini::Key& read : with.Cfg.Raw.Section("auth." + key).Keys()) {
      const std::string owner = genericOnly.contains(read.Name()) ? "generic_oauth" : key;
      EXPECT_TRUE(shipped.Section("auth." + owner).FindKey(read.Name())) << key << " " << read.Name();
    }
  }
}

TEST(SocialService, SendsUsersBackBelowTheRootURL) {
  // The text ends inside the okta section, so further okta keys must be appended before `[server]`
  // opens the next one.
  const std::string okta = "[auth.okta]\nenabled = true\nclient_id = c\nauth_url = /a\nscopes = x, y z\n";
  const std::string common = "/a?client_id=c&redirect_uri=https%3A%2F%2Fh%2Fsub%2Flogin%2Fokta&response_type=code";
  // Scopes split at commas as well as spaces, so "x, y z" becomes three. The root URL yields the
  // same redirect address with or without its final slash.
  EXPECT_EQ(Configured(okta + "[server]\nroot_url = https://h/sub").Connector("okta").AuthCodeURL("s"),
            common + "&scope=x+y+z&state=s");
  // `empty_scopes` drops the parameter altogether, although `scopes` is set.
  EXPECT_EQ(
      Configured(okta + "empty_scopes = true\n[server]\nroot_url = https://h/sub/").Connector("okta").AuthCodeURL("s"),
      common + "&state=s");
}

TEST(SocialService, ReadsTheAuthStyle) {
  const struct {
    std::string Written, Tried;
    // Style names match in any case. An empty style means detection without a warning, while an
    // unknown one such as "basic" means detection with one warning.
    size_t Warnings = 0;
  } cases[] = {{"InHeader", "header "}, {"inparams", "form "}, {"", "header form "}, {"basic", "header form ", 1}};
  for (const auto& [written, expected, warnings] : cases) {
    // Capturing starts before the service is built, so that warnings logged while the settings are
    // read are caught too.
    const testkit::LogCapture log;
    const Configured with("[auth.github]\nenabled = true\nclient_id = c\nauth_style = " + written);
    const auto endpoint = std::make_shared<http::testkit::FakeTransport>();
    // Refusing each attempt makes detection show its whole sequence, header first and then form. A
    // fixed style sends one request and gives up.
    endpoint->Status = http::StatusUnauthorized;
    with.Connector("github").Exchange({}, {.Transport = endpoint}, "code").Ignore();
    EXPECT_EQ(
        text::Join(endpoint->Requests, "", [](const auto& sent) { return sent.BasicAuth() ? "header " : "form "; }),
        expected);
    EXPECT_EQ(log.Find("Invalid auth style specified, defaulting to auth style AutoDetect").size(), warnings);
  }
}

TEST(SocialService, AllowsAddressesAtExactlyTheListedDomains) {
  // Okta lists no domains, which lets every address through, even "a.org" without an "@". For
  // google the case of the domain doesn't matter, but a subdomain or a longer name is refused.
  const Configured with("[auth.google]\nenabled = true\nallowed_domains = a.org B.org\n[auth.okta]\nenabled = true");
  for (const auto& [email, allowed] : {std::pair("ann@a.org", true),
                                       {"Ann@b.ORG", true},
                                       {"ann@sub.a.org", false},
                                       {"ann@b.org.evil", false},
                                       {"ann@a.org@evil", false},
                                       {"a.org", false}}) {
    EXPECT_EQ(with.Connector("google").IsEmailAllowed(email), allowed) << email;
    EXPECT_TRUE(with.Connector("okta").IsEmailAllowed(email));
  }
}

TEST(SocialService, NamesTheTLSFileThatIsAmiss) {
  const testkit::TempFolder folder;
  // The `/` binds tighter than `+`, so the path is joined before it is appended to the text. The
  // file is never created.
  const auto clientWith = [&](const std::string& key) {
    return Configured("[auth.okta]\nenabled = true\n" + key + " = " + folder / "missing")
        .Social->GetOAuthHttpClient("okta");
  };
  // Certificate and key form one pair, so setting either alone to a missing file gives the same
  // error prefix.
  EXPECT_FAILS(clientWith("tls_client_cert"), StartsWith("failed to setup TlsClientCert: "));
  EXPECT_FAILS(clientWith("tls_client_key"), StartsWith("failed to setup TlsClientCert: "));
  EXPECT_FAILS(clientWith("tls_client_ca"),
               testing::AllOf(StartsWith("failed to setup TlsClientCa: "), HasSubstr("missing")));
}

}  // namespace
}  // namespace lumeris::social
