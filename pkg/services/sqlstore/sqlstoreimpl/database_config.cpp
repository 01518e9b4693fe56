/*
 * Turns the database settings into the one text that a driver takes. ReadConfig fills a
 * DatabaseConfig from a URL or from single keys, and BuildConnectionString hands it to the writer
 * for its server type. Each writer has its own rules for quoting, and each ends with the extra
 * parameters of the URL. Errors are worded with care, since a URL or a host can hold a password.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/database_config.h"

#include <algorithm>
#include <climits>

#include "base/net/shown_address.h"
#include "base/os/file.h"
#include "base/sql/mysql/tls.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/address.h"

namespace lumeris::sqlstore {
namespace {

// The parser repeats the URL, and quotes the offending piece, which is often a part of the password.
Error WithoutQuotations(const Error& parseError) {
  // Only the words before the first quotation mark survive: a cause such as 'invalid port ":x"
  // after host' leaves "invalid port". Without a cause the message ends after "parsed".
  const std::string_view reason = parseError.Causes().empty() ? "" : parseError.Causes().front().Text();
  const std::string_view fault = text::TrimRight(text::Cut(reason, "\"").Before, ": ");
  return errors::Format("the database url cannot be parsed%s%s", fault.empty() ? "" : ": ", fault);
}

Result<> ReadURL(std::string_view setting, DatabaseConfig& config) {
  const url::URL address = TRY_OR(url::Parse(setting), WithoutQuotations(error));
  config.Type = address.Scheme;
  config.Host = address.Host;
  // Only the first segment of the path counts: "/a/b" gives "a", and "/" gives an empty name.
  config.Name = text::Cut(text::Cut(address.Path, "/").After, "/").Before;
  if (address.User) {
    config.User = address.User->Username;
    config.Pwd = address.User->Password.value_or("");
  }
  config.UrlQueryParams = address.Query();
  return {};
}

// A plain cast would wrap: 4294967297 would become 1, while here it becomes INT_MAX.
int ClampedInt(int64_t number) {
  return static_cast<int>(std::clamp<int64_t>(number, INT_MIN, INT_MAX));
}

std::string Verbatim(std::string_view value) {
  return std::string(value);
}

// The separator precedes each parameter, so the result can be appended directly, and it is empty
// when there are none. A repeated name is written once for each value, as in "&a=1&a=2".
std::string ExtraParameters(const DatabaseConfig& config, char separator, std::string (*write)(std::string_view)) {
  std::string extra;
  for (const auto& [name, values] : config.UrlQueryParams) {
    for (const std::string& value : values) {
      extra += separator + name + "=" + write(value);
    }
  }
  return extra;
}

Result<std::string> SQLiteConnectionString(const DatabaseConfig& config, const setting::Cfg& cfg) {
  const std::string file = path::IsAbs(config.Path) ? config.Path : path::Join(cfg.DataPath, config.Path);
  // SQLite can create the file in mode rwc, but not the folders above it.
  TRY(os::MakeDirectories(path::Dir(file), 0777));
  return text::Format("file:%s?cache=%s&mode=rwc%s", file, config.CacheMode, ExtraParameters(config, '&', Verbatim));
}

Result<sql::mysql::TLSSettings> MakeCert(const DatabaseConfig& config) {
  const std::string authorities =
      TRY_OR(os::ReadFile(config.CaCertPath),
             errors::Format("could not read DB CA Cert path %q: %w", config.CaCertPath, error));
  sql::mysql::TLSSettings settings;
  // AppendCertsFromPEM has to find a certificate, or else the pool would stay empty and no server
  // could be verified.
  if (!settings.Config.RootCAs.emplace().AppendCertsFromPEM(authorities)) {
    return errors::Format("DB CA Cert path %q holds no PEM certificate", config.CaCertPath);
  }
  settings.Config.ServerName = config.ServerCertName;
  settings.Config.InsecureSkipVerify = config.SslMode == "skip-verify";
  // The certificate's name can go unset only when verification is skipped.
  if (config.ServerCertName.empty() && !settings.Config.InsecureSkipVerify) {
    return errors::New("server_cert_name is missing. Consider using ssl_mode = skip-verify");
  }
  // Both paths are needed; one alone is ignored. The files are read when the function is called
  // and not here, so a missing one does not fail the building of the text.
  if (!config.ClientCertPath.empty() && !config.ClientKeyPath.empty()) {
    settings.LoadClientCertificate = [certificate = config.ClientCertPath, key = config.ClientKeyPath] {
      log::New("tls_mysql").Debug("Loading client certificate");
      return net::KeyPair::FromFiles(certificate, key);
    };
  }
  return settings;
}

Result<std::string> MySQLConnectionString(const DatabaseConfig& config, const setting::Cfg& cfg) {
  // A host that begins with "/" is the path of a Unix socket; all others are reached over TCP.
  std::string connection =
      text::Format("%s:%s@%s(%s)/%s?collation=utf8mb4_unicode_ci&allowNativePasswords=true", config.User, config.Pwd,
                   config.Host.starts_with('/') ? "unix" : "tcp", config.Host, config.Name);
  if (config.SslMode == "true" || config.SslMode == "skip-verify") {
    // The settings cannot be written into the text, so they are registered under a name that
    // "tls=custom" refers to. A later registration takes over that name.
    TRY(sql::mysql::RegisterTLS("custom", TRY(MakeCert(config))));
    connection += "&tls=custom";
  }
  if (!config.IsolationLevel.empty()) {
    // The server expects a quoted value, and the quotes must be escaped in the query:
    // READ-COMMITTED becomes %27READ-COMMITTED%27.
    connection += "&tx_isolation=" + url::QueryEscape("'" + config.IsolationLevel + "'");
  }
  const bool newLibrary = cfg.IsFeatureToggleEnabled(featuremgmt::FlagNewDBLibrary);
  if (newLibrary || cfg.IsFeatureToggleEnabled("mysqlAnsiQuotes")) {
    // Added to the server's modes: without its strict mode, values that are too long would be cut silently.
    connection += "&sql_mode=" + url::QueryEscape("CONCAT(@@sql_mode, ',ANSI_QUOTES')");
  }
  if (newLibrary) {
    connection += "&parseTime=true";
  }
  return connection + ExtraParameters(config, '&', Verbatim);
}

bool HasBareBlank(std::string_view value) {
  for (size_t i = 0; i < value.size(); i++) {
    if (text::IsAsciiSpace(value[i]) && (i == 0 || value[i - 1] != '\\')) {
      return true;
    }
  }
  return false;
}

/// Quotes only what would otherwise swallow or spill into the next setting. Operators have learnt to quote and
/// escape in their settings files, and what they wrote keeps its meaning.
std::string PostgresValue(std::string_view value) {
  const bool isQuoted = value.size() >= 2 && value.starts_with('\'') && value.ends_with('\'');
  // An empty value falls through to become '', because with nothing after "password=" the parser
  // could take the next setting for the password.
  if (!value.empty() && (isQuoted || !HasBareBlank(value))) {
    return std::string(value);
  }
  // Backslashes go first; otherwise those added before the quotes would be doubled too. The value
  // "two \words' here" becomes 'two \\words\' here'.
  return "'" + text::ReplaceAll(text::ReplaceAll(value, "\\", "\\\\"), "'", "\\'") + "'";
}

Result<std::string> PostgresConnectionString(const DatabaseConfig& config) {
  // The host is shown through ShownAddress because an operator may have put a whole URL there,
  // account included.
  const auto invalid = [&](const Error& error) {
    return errors::Format("invalid host specifier '%s': %w", net::ShownAddress(config.Host), error);
  };
  // The port list is split off as one piece: "db1,db2:5432,5433" gives the hosts "db1,db2" and the
  // ports "5432,5433".
  const net::HostPort address = TRY_OR(util::SplitHostPortDefault(config.Host, "127.0.0.1", "5432"), invalid(error));
  // Several servers may have a port each. The driver would quote a faulty one, and it may be the end of a URL.
  const auto isPort = [](std::string_view text) { return net::ParsePort(text).Ok(); };
  if (!std::ranges::all_of(text::SplitViews(address.Port, ","), isPort)) {
    return invalid(net::ParsePort(address.Port).Err());
  }
  // An empty name stays bare, which the engine refuses; '' would connect to the account's own database.
  const std::string name = config.Name.empty() ? "" : PostgresValue(config.Name);
  // Left out when unset, so that the driver's own default applies.
  const std::string sslMode = config.SslMode.empty() ? "" : " sslmode=" + config.SslMode;
  return text::Format("user=%s password=%s host=%s port=%s dbname=%s%s sslcert=%s sslkey=%s sslrootcert=%s%s",
                      PostgresValue(config.User), PostgresValue(config.Pwd), address.Host, address.Port, name, sslMode,
                      PostgresValue(config.ClientCertPath), PostgresValue(config.ClientKeyPath),
                      PostgresValue(config.CaCertPath), ExtraParameters(config, ' ', PostgresValue));
}

}  // namespace

Result<DatabaseConfig> ReadConfig(const setting::Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("database");
  DatabaseConfig config;
  // A URL replaces all the keys of the other branch, so connection_string is not read beside it.
  // The keys after the branches are read either way; SQLite's file therefore comes from "path"
  // even with a URL.
  if (const std::string address = section.Key("url").String(); !address.empty()) {
    TRY(ReadURL(address, config));
  } else {
    config.Type = section.Key("type").MustWord();
    config.Host = section.Key("host").String();
    config.Name = section.Key("name").String();
    config.User = section.Key("user").String();
    config.ConnectionString = section.Key("connection_string").String();
    config.Pwd = section.Key("password").String();
  }
  config.MaxOpenConn = ClampedInt(section.Key("max_open_conn").MustInt(0));
  config.MaxIdleConn = ClampedInt(section.Key("max_idle_conn").MustInt(2));
  config.ConnMaxLifetime = ClampedInt(section.Key("conn_max_lifetime").MustInt(14400));
  config.SslMode = section.Key("ssl_mode").MustWord();
  config.CaCertPath = section.Key("ca_cert_path").String();
  config.ClientKeyPath = section.Key("client_key_path").String();
  config.ClientCertPath = section.Key("client_cert_path").String();
  config.ServerCertName = section.Key("server_cert_name").String();
  config.Path = section.Key("path").MustString("data/zephrin.db");
  config.IsolationLevel = section.Key("isolation_level").MustWord();
  config.CacheMode = section.Key("cache_mode").MustWord("private");
  config.SkipMigrations = section.Key("skip_migrations").MustBool(false);
  config.MigrationLockAttemptTimeout = ClampedInt(section.Key("locking_attempt_timeout_sec").MustInt(0));
  return config;
}

Result<std::string> BuildConnectionString(const DatabaseConfig& config, const setting::Cfg& cfg) {
  // Checked before the type, so any type passes here, and no folder is made and no TLS settings
  // are registered.
  if (!config.ConnectionString.empty()) {
    return config.ConnectionString;
  }
  if (config.Type == migrator::SQLite) {
    return SQLiteConnectionString(config, cfg);
  }
  if (config.Type == migrator::MySQL) {
    return MySQLConnectionString(config, cfg);
  }
  if (config.Type == migrator::Postgres) {
    return PostgresConnectionString(config);
  }
  return errors::Format("unknown database type: %s", config.Type);
}

}  // namespace lumeris::sqlstore
