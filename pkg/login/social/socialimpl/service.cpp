/*
 * Sets up the configured login providers and hands them out by name. The constructor walks a fixed
 * table, reads the section of each provider and, for the enabled ones, stores the settings and
 * builds the connector. Later lookups go to these two maps, so a provider enabled afterwards does
 * not appear in them. GetOAuthProviders is the exception and reads the flags from the
 * configuration again. HTTP clients are built on request from the stored TLS settings.
 */
#include "pkg/login/social/socialimpl/service.h"

#include "base/http/transport.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/login/social/socialimpl/base.h"
#include "pkg/setting/cfg.h"

namespace lumeris::social {
namespace {

struct Provider {
  std::string_view Key;
  /// Null for a provider that is only listed.
  std::unique_ptr<SocialConnector> (*NewConnector)(const Setup&);
};

// The key serves as the name of the section after "auth.", as the last part of the redirect URL
// and as the key of both maps. A new provider needs a line here to be found at all.
constexpr Provider Providers[] = {
    {"github", NewGithub},    {"gitlab", NewGitlab},   {"google", NewGoogle}, {"generic_oauth", NewGenericOAuth},
    {"catalog_net", nullptr}, {"azuread", NewAzureAD}, {"okta", NewOkta},
};

// Two settings override others: "empty_scopes" discards whatever "scopes" says, and an empty
// "name" is replaced by the key, so there is always something to display.
OAuthInfo ReadInfo(const Settings& settings, std::string_view key) {
  const std::string name = settings.Text("name");
  return {
      .ClientId = settings.Text("client_id"),
      .ClientSecret = settings.Text("client_secret"),
      .Scopes = settings.Flag("empty_scopes") ? Texts() : settings.List("scopes"),
      .AuthUrl = settings.Text("auth_url"),
      .TokenUrl = settings.Text("token_url"),
      .Enabled = settings.Flag("enabled"),
      .EmailAttributeName = settings.Text("email_attribute_name"),
      .EmailAttributePath = settings.Text("email_attribute_path"),
      .RoleAttributePath = settings.Text("role_attribute_path"),
      .RoleAttributeStrict = settings.Flag("role_attribute_strict"),
      .GroupsAttributePath = settings.Text("groups_attribute_path"),
      .TeamIdsAttributePath = settings.Text("team_ids_attribute_path"),
      .AllowedDomains = settings.List("allowed_domains"),
      .AllowAssignZephrinAdmin = settings.Flag("allow_assign_zephrin_admin"),
      .HostedDomain = settings.Text("hosted_domain"),
      .ApiUrl = settings.Text("api_url"),
      .TeamsUrl = settings.Text("teams_url"),
      .AllowSignup = settings.Flag("allow_sign_up"),
      .Name = name.empty() ? std::string(key) : name,
      .Icon = settings.Text("icon"),
      .TlsClientCert = settings.Text("tls_client_cert"),
      .TlsClientKey = settings.Text("tls_client_key"),
      .TlsClientCa = settings.Text("tls_client_ca"),
      .TlsSkipVerify = settings.Flag("tls_skip_verify_insecure"),
      .UsePKCE = settings.Flag("use_pkce"),
  };
}

// Accepts both the bare key and the key behind AuthModulePrefix. A name that is nothing but the
// prefix is left as it is, since trimming would turn it into "".
std::string_view KeyOf(std::string_view name) {
  return name == AuthModulePrefix ? name : text::TrimPrefix(name, AuthModulePrefix);
}

class SocialService final : public Service {
 public:
  SocialService(const setting::Cfg& cfg, const tasks::Clock& clock) : cfg(cfg) {
    for (const auto& [key, newConnector] : Providers) {
      const Settings settings = SettingsOf(key);
      OAuthInfo read = ReadInfo(settings, key);
      // Disabled providers enter neither map, so the lookups report them as not found, just like
      // unknown ones.
      if (!read.Enabled) {
        continue;
      }
      // Refers to the entry in the map, because `read` has been moved from and must not be used
      // below.
      const OAuthInfo& info = oAuthProvider.emplace(key, std::move(read)).first->second;
      // One trailing slash of AppURL is removed before "/login/" is added, so the URL has a single
      // slash there whether or not AppURL ends in one. For Okta it ends in "/login/okta".
      const oauth2::Config config{.ClientID = info.ClientId,
                                  .ClientSecret = info.ClientSecret,
                                  .AuthURL = info.AuthUrl,
                                  .TokenURL = info.TokenUrl,
                                  .Style = ParseAuthStyle(settings.Section.Key("auth_style").MustWord()),
                                  .RedirectURL = text::Concat(text::TrimSuffix(cfg.AppURL, "/"), "/login/", key),
                                  .Scopes = info.Scopes};
      // A provider without a constructor, such as "catalog_net", keeps its settings in
      // `oAuthProvider` but has no connector. GetOAuthInfoProvider finds it and GetConnector
      // returns an error.
      if (newConnector != nullptr) {
        socialMap.emplace(key, newConnector({key, info, config, settings, cfg.AutoAssignOrgRole, clock}));
      }
    }
  }

  // The service keeps ownership, so the pointer must not be used after the service is gone.
  Result<const SocialConnector*> GetConnector(std::string_view name) const override {
    const auto found = socialMap.find(KeyOf(name));
    if (found == socialMap.end()) {
      return errors::Format("failed to find oauth provider for %q", name);
    }
    return found->second.get();
  }

  // Builds a new client for every call and reads the certificate files again, so replaced files
  // take effect without a restart. A file that cannot be read fails the call, not the start of the
  // service.
  Result<http::Client> GetOAuthHttpClient(std::string_view name) const override {
    const std::string_view key = KeyOf(name);
    const OAuthInfo* info = GetOAuthInfoProvider(key);
    if (info == nullptr) {
      return errors::Format("could not find %q in OAuth Settings", key);
    }
    const net::TLSConfig tls = TRY(LoadTLS(*info, key));
    return http::Client{.Transport = http::NewTransport({.TLS = tls}), .Timeout = oauth2::RequestTimeout};
  }

  // Expects the bare key, as the prefix is not removed here. Null means unknown or disabled.
  const OAuthInfo* GetOAuthInfoProvider(std::string_view key) const override {
    const auto found = oAuthProvider.find(key);
    return found != oAuthProvider.end() ? &found->second : nullptr;
  }

  const OAuthInfos& GetOAuthInfoProviders() const override { return oAuthProvider; }

  // Lists every provider of the table, the disabled ones with false. The flags come from the
  // configuration at the time of the call and may differ from what the constructor saw.
  std::map<std::string, bool> GetOAuthProviders() const override {
    std::map<std::string, bool> enabled;
    for (const Provider& provider : Providers) {
      enabled.emplace(provider.Key, SettingsOf(provider.Key).Flag("enabled"));
    }
    return enabled;
  }

 private:
  Settings SettingsOf(std::string_view key) const { return {cfg.Raw.Section(text::Concat("auth.", key))}; }

  // Case does not matter, so "InHeader" and "inheader" are the same. An empty value and
  // "autodetect" give AutoDetect silently; anything else does so with a warning that shows the
  // value as written.
  oauth2::AuthStyle ParseAuthStyle(std::string_view written) const {
    const std::string style = text::AsciiLower(written);
    if (style == "inparams") {
      return oauth2::AuthStyle::InParams;
    }
    if (style == "inheader") {
      return oauth2::AuthStyle::InHeader;
    }
    if (!style.empty() && style != "autodetect") {
      logger.Warn("Invalid auth style specified, defaulting to auth style AutoDetect", "auth_style", written);
    }
    return oauth2::AuthStyle::AutoDetect;
  }

  Result<net::TLSConfig> LoadTLS(const OAuthInfo& info, std::string_view key) const {
    net::TLSConfig tls{.InsecureSkipVerify = info.TlsSkipVerify};
    // One of the two settings is enough to try the pair, so a half-configured one goes to
    // FromFiles instead of being ignored.
    if (!info.TlsClientCert.empty() || !info.TlsClientKey.empty()) {
      const Result<net::KeyPair> pair = net::KeyPair::FromFiles(info.TlsClientCert, info.TlsClientKey);
      if (!pair) {
        logger.Error("Failed to setup TlsClientCert", "oauth", key, "error", pair.Err());
        return errors::Format("failed to setup TlsClientCert: %w", pair.Err());
      }
      tls.Certificate = *pair;
    }
    // Without this setting RootCAs stays unset. With it a new set is created, to which the
    // certificates of the file are added.
    if (!info.TlsClientCa.empty()) {
      const Result<std::string> roots = os::ReadFile(info.TlsClientCa);
      if (!roots) {
        logger.Error("Failed to setup TlsClientCa", "oauth", key, "error", roots.Err());
        return errors::Format("failed to setup TlsClientCa: %w", roots.Err());
      }
      tls.RootCAs.emplace().AppendCertsFromPEM(*roots);
    }
    return tls;
  }

  // A reference, read again by GetOAuthProviders, so the configuration must outlive the service.
  const setting::Cfg& cfg;
  // Initialised before the body of the constructor runs, which may already log through
  // ParseAuthStyle.
  const log::Logger logger = log::New("social");
  OAuthInfos oAuthProvider;
  // The keys are views of the literals in `Providers`, which last as long as the program. Being
  // declared after `oAuthProvider`, this map is destroyed first, so the connectors go before the
  // settings they were built with.
  std::map<std::string_view, std::unique_ptr<SocialConnector>> socialMap;
};

}  // namespace

std::unique_ptr<Service> ProvideService(const setting::Cfg& cfg, const tasks::Clock& clock) {
  return std::make_unique<SocialService>(cfg, clock);
}

}  // namespace lumeris::social
