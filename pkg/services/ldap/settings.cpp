/*
 * Turns the LDAP file into a validated configuration that callers share and can't change. The text
 * goes through variable expansion and TOML parsing, then each server is checked and completed, and
 * the first failure ends the load. Two locks split the work: `reading` admits one caller at a time
 * to the file, while `holding` guards the pointer `held` just long enough to copy or replace it. A
 * caller that finds a held configuration therefore never waits for a file read.
 */
#include "pkg/services/ldap/settings.h"

#include <algorithm>

#include "base/os/file.h"
#include "base/text/unicode.h"
#include "base/time/duration_text.h"
#include "base/toml/toml.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/expanders.h"

namespace lumeris::ldap {

DESCRIBE(AttributeMap, FIELD(Username), FIELD(Name), FIELD(Surname), FIELD(Email),
         FIELD(MemberOf, .yaml = "member_of"));
DESCRIBE(GroupToOrgRole, FIELD(GroupDN, .yaml = "group_dn"), FIELD(OrgId, .yaml = "org_id"),
         FIELD(IsZephrinAdmin, .yaml = "zephrin_admin"), FIELD(OrgRole, .yaml = "org_role"));
DESCRIBE(ServerConfig, FIELD(Host), FIELD(Port), FIELD(UseSSL, .yaml = "use_ssl"), FIELD(StartTLS, .yaml = "start_tls"),
         FIELD(SkipVerifySSL, .yaml = "ssl_skip_verify"), FIELD(RootCACert, .yaml = "root_ca_cert"),
         FIELD(ClientCert, .yaml = "client_cert"), FIELD(ClientKey, .yaml = "client_key"),
         FIELD(BindDN, .yaml = "bind_dn"), FIELD(BindPassword, .yaml = "bind_password"), FIELD(Timeout),
         FIELD(Attr, .yaml = "attributes"), FIELD(SearchFilter, .yaml = "search_filter"),
         FIELD(SearchBaseDNs, .yaml = "search_base_dns"), FIELD(GroupSearchFilter, .yaml = "group_search_filter"),
         FIELD(GroupSearchFilterUserAttribute, .yaml = "group_search_filter_user_attribute"),
         FIELD(GroupSearchBaseDNs, .yaml = "group_search_base_dns"), FIELD(Groups, .yaml = "group_mappings"),
         FIELD(RequestTimeout, .yaml = "-"));
DESCRIBE(Config, FIELD(Servers));

namespace {

constexpr int64_t DefaultOrgID = 1;
constexpr int64_t DefaultTimeoutSeconds = 10;

Result<> AssertNotEmptyCfg(const auto& value, std::string_view name) {
  if (value.empty()) {
    return errors::Format("LDAP config file is missing option: %q", name);
  }
  return {};
}

// Changes the server in place; on an error it may be left half completed, which is harmless
// because ReadConfig then drops the whole Config.
Result<> ValidateAndComplete(ServerConfig& server) {
  TRY_OR(AssertNotEmptyCfg(server.SearchFilter, "search_filter"),
         errors::Format("Failed to validate SearchFilter section: %w", error));
  TRY_OR(AssertNotEmptyCfg(server.SearchBaseDNs, "search_base_dns"),
         errors::Format("Failed to validate SearchBaseDNs section: %w", error));
  for (GroupToOrgRole& mapping : server.Groups) {
    // An explicit false counts as a status: `{zephrin_admin = false}` passes without a role, while
    // `{group_dn = '*'}` alone is refused.
    if (mapping.OrgRole.Empty() && !mapping.IsZephrinAdmin.has_value()) {
      return errors::New("LDAP group mapping: organization role or Lumeris admin status is required");
    }
    if (mapping.OrgId == 0) {
      mapping.OrgId = DefaultOrgID;
    }
  }
  if (server.Timeout == 0) {
    server.Timeout = DefaultTimeoutSeconds;
  }
  // A Timeout of 3 leaves the preset 30 seconds, one of 90 raises them to 90.
  server.RequestTimeout = std::max(server.RequestTimeout, SpanOf(server.Timeout, 1s));
  return {};
}

// Wraps with %w, so a caller can still test for the cause, such as os::ErrNotExist.
Error FailedToLoad(const Error& cause) {
  return errors::Format("Failed to load LDAP config file: %w", cause);
}

Result<std::shared_ptr<const Config>> ReadConfig(const std::string& path) {
  log::New("ldap").Info("LDAP enabled, reading config file", "file", path);
  const std::string written = TRY_OR(os::ReadFile(path), FailedToLoad(error));
  // Expansion sees the raw text, before TOML is parsed, so a reference inside a TOML comment is
  // resolved too and can fail the load.
  const std::string expanded =
      TRY_OR(setting::ExpandVar(written), errors::Format("Failed to expand variables: %w", error));
  Config config;
  TRY_OR(toml::Unmarshal(expanded, config), FailedToLoad(error));
  // An empty file is valid TOML, so parsing alone would let it through.
  if (config.Servers.empty()) {
    return errors::New("LDAP enabled but no LDAP servers defined in config file");
  }
  for (ServerConfig& server : config.Servers) {
    TRY(ValidateAndComplete(server));
  }
  return std::make_shared<const Config>(std::move(config));
}

}  // namespace

bool GroupToOrgRole::Matches(std::span<const std::string> groups) const {
  return GroupDN == "*" ||
         std::ranges::any_of(groups, [&](const std::string& group) { return text::EqualFold(group, GroupDN); });
}

bool ConfigFile::IsEnabled() const {
  return cfg.LDAPEnabled;
}

Result<std::shared_ptr<const Config>> ConfigFile::GetConfig(const Context& ctx) {
  if (!IsEnabled()) {
    return std::shared_ptr<const Config>();
  }
  // Looked up before taking `reading`, so a slow reload doesn't delay callers while a
  // configuration is held.
  if (std::shared_ptr<const Config> config = Held()) {
    return config;
  }
  const auto lock = TRY(reading.Lock(ctx));
  // The result isn't stored in `held`, so the next call reads the file again.
  return ReadConfig(cfg.LDAPConfigFile);
}

Result<> ConfigFile::ReloadConfig(const Context& ctx) {
  if (!IsEnabled()) {
    return {};
  }
  const auto lock = TRY(reading.Lock(ctx));
  // Read before `holding` is taken, which keeps Held() from blocking on the disk.
  const Result<std::shared_ptr<const Config>> config = ReadConfig(cfg.LDAPConfigFile);
  const std::lock_guard guard(holding);
  // A failed reload also drops the former configuration, so GetConfig goes back to the file and
  // reports its errors. Callers that already have the old pointer keep it alive.
  held = config.Ok() ? *config : nullptr;
  return config.Status();
}

std::shared_ptr<const Config> ConfigFile::Held() {
  const std::lock_guard guard(holding);
  return held;
}

}  // namespace lumeris::ldap
