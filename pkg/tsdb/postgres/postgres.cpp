/*
 * Turns the settings of a PostgreSQL data source into a connection string for libpq and a handler
 * that runs queries. `Service::QueryData` passes requests to `handlers`, which is given
 * `NewInstance` as the way to build a handler from settings. `NewInstance` has
 * `GenerateConnectionString` put together the address, account and TLS parts, then joins the
 * result with the macro engine and the converters for column types. Settings that can't be used
 * end in an error before a handler is made.
 */
#include "pkg/tsdb/postgres/postgres.h"

#include <array>

#include "base/net/shown_address.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/tsdb/postgres/macros.h"

namespace lumeris::postgres {
namespace {

/// A date that is none for us, such as "infinity" or one before Christ, comes as a text and becomes null.
Result<> AppendTime(const sql::Value& value, const sql::Column& column, data::Field& field) {
  static const sqlutil::FrameConverter Times = sqlutil::ConverterTo(data::types::NullableTime);
  if (value.Kind() == sql::Kind::Text) {
    field.PushNull();
    return {};
  }
  return Times.Append(value, column, field);
}

// Fixes the field type for the columns listed here: FLOAT4, FLOAT8 and NUMERIC all become float64,
// and dates go through `AppendTime`. A type without an entry, such as INT4, is left to code
// outside this class.
class PostgresQueryResultTransformer final : public sqleng::SqlQueryResultTransformer {
 public:
  // The span points into this object, so it is valid only while the transformer lives.
  std::span<const sqlutil::Converter> GetConverterList() const override { return converters; }
  Error TransformQueryError(const Error& error) const override { return error; }

 private:
  const std::array<sqlutil::Converter, 7> converters{{
      {.InputTypeName = "FLOAT4", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "FLOAT8", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "NUMERIC", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "INT2", .FrameConverter = sqlutil::ConverterTo(data::types::NullableInt16)},
      {.InputTypeName = "DATE", .FrameConverter = {data::types::NullableTime, AppendTime}},
      {.InputTypeName = "TIMESTAMP", .FrameConverter = {data::types::NullableTime, AppendTime}},
      {.InputTypeName = "TIMESTAMPTZ", .FrameConverter = {data::types::NullableTime, AppendTime}},
  }};
};

// `Host` is a view into the URL that was parsed, so an address must not outlive that text.
struct Address {
  std::string_view Host;  ///< Or the folder of a Unix socket.
  int64_t Port = 0;       ///< 0 for the usual one.
};

Result<int64_t> ParsePort(std::string_view port) {
  // Cutting `me:secret@db:5432` at its first colon leaves `secret@db:5432` as the port, with part
  // of a password in it. `ShownAddress` shortens that to `db:5432`; the difference is enough to
  // refuse it, and the error quotes just the shortened text.
  if (const std::string_view shown = net::ShownAddress(port); shown != port) {
    return errors::Format("invalid port in host specifier %q", shown);
  }
  return TRY_OR(text::ParseInt(port), errors::Format("invalid port in host specifier %q: %w", port, error));
}

// Takes a socket folder, a host, or an IPv6 address in brackets, the last two with or without a
// port. Without a bracket the first colon divides host and port, so `db:5432:1` fails on the port
// `5432:1`.
Result<Address> ParseURL(std::string_view url, const log::Logger& logger) {
  // A path is taken whole: a colon in it belongs to the name and starts no port.
  if (url.starts_with('/')) {
    logger.Debug("Generating connection string with Unix socket specifier", "socket", url);
    return Address{url};
  }
  const size_t bracket = url.find(']');
  if (bracket == std::string_view::npos) {
    const auto [host, port, hasPort] = text::Cut(url, ":");
    if (!hasPort) {
      logger.Debug("Generating connection string with network host", "host", host);
      return Address{host};
    }
    const int64_t number = TRY(ParsePort(port));
    logger.Debug("Generating connection string with network host/port pair", "host", host, "port", number);
    return Address{host, number};
  }
  // A bracket at index 0 or 1, as in `]` or `[]:5432`, leaves no room for a host before it.
  if (bracket < 2) {
    return errors::Format("missing host in host specifier %q", url);
  }
  // A port follows when the last colon stands right behind the bracket. In `[::1]` the bracket is
  // at 4 and the last colon at 2, so there is none; in `[::1]:5433` that colon is at 5 and the
  // port starts at 6.
  if (url.rfind(':') != bracket + 1) {
    const std::string_view host = url.substr(1, url.size() - 2);
    logger.Debug("Generating ipv6 connection string with network host", "host", host);
    return Address{host};
  }
  const int64_t port = TRY(ParsePort(url.substr(bracket + 2)));
  const std::string_view host = url.substr(1, bracket - 1);
  logger.Debug("Generating ipv6 connection string with network host/port pair", "host", host, "port", port);
  return Address{host, port};
}

// Backslashes have to be doubled first. In the other order the backslash put before a quote would
// be doubled too, and the quote would end the value.
std::string Escape(std::string_view value) {
  return text::ReplaceAll(text::ReplaceAll(value, "\\", "\\\\"), "'", "\\'");
}

// The leading space parts the pair from the one before, so this can't write the first pair of the
// string.
std::string Setting(std::string_view key, std::string_view value) {
  return text::Format(" %s='%s'", key, Escape(value));
}

}  // namespace

// Members are initialised in the order of their declaration, and `tlsManager` needs `logger`
// ready. `handlers` keeps a callback bound to `this`, so the service must stay at its address for
// as long as they are used.
Service::Service(const setting::Cfg& cfg, bus::Bus& bus, tasks::Clock& clock)
    : rowLimit(cfg.DataProxyRowLimit),
      logger(log::New("tsdb.postgres")),
      tlsManager(cfg.DataPath, logger),
      handlers(std::bind_front(&Service::NewInstance, this), bus, clock) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  return handlers.QueryData(ctx, request);
}

Result<std::string> Service::GenerateConnectionString(const sqleng::DataSourceInfo& info) {
  const Address address = TRY(ParseURL(info.URL, logger));
  std::string connection = text::Format("user='%s'", Escape(info.User)) +
                           Setting("password", info.SecureValue("password")) + Setting("host", address.Host) +
                           Setting("dbname", info.Database);
  // Port 0, which also stands for none given, and negative ones are left out, so that libpq falls
  // back to its default.
  if (address.Port > 0) {
    connection += text::Format(" port=%d", address.Port);
  }
  // Certificates that are stored in the settings are written to files by this call, since the
  // connection string can only name paths.
  const TLSSettings tls = TRY(tlsManager.GetTLSSettings(info));
  connection += Setting("sslmode", tls.Mode);
  if (!tls.RootCertFile.empty()) {
    logger.Debug("Setting server root certificate", "tlsRootCert", tls.RootCertFile);
    connection += Setting("sslrootcert", tls.RootCertFile);
  }
  // True when exactly one of the two is given. With neither, the connection goes without a client
  // certificate.
  if (tls.CertFile.empty() != tls.CertKeyFile.empty()) {
    return errors::New("TLS/SSL client certificate and key must both be specified");
  }
  if (!tls.CertFile.empty()) {
    logger.Debug("Setting TLS/SSL client auth", "tlsCert", tls.CertFile, "tlsKey", tls.CertKeyFile);
    connection += Setting("sslcert", tls.CertFile) + Setting("sslkey", tls.CertKeyFile);
  }
  logger.Debug("Generated Postgres connection string successfully");
  return connection;
}

Result<std::shared_ptr<sqleng::DataSourceHandler>> Service::NewInstance(
    const Context& /*ctx*/, const backend::DataSourceInstanceSettings& settings) {
  logger.Debug("Creating Postgres query endpoint");
  sqleng::DataSourceInfo info = TRY(sqleng::ReadDataSourceInfo(settings));
  std::string connection = TRY(GenerateConnectionString(info));
  // The text to mask is built by `Setting`, so it is escaped just as in the connection string. A
  // search for the raw password would miss one with a quote, such as `se'cret`, and log it.
  if (setting::Process().Env == setting::Dev) {
    const std::string password = Setting("password", info.SecureValue("password"));
    logger.Debug("getEngine", "connection", text::Replace(connection, password, " password='xxxxx'", 1));
  }
  // Has to read `info` before it is moved into the handler's configuration below.
  auto macroEngine = std::make_unique<PostgresMacroEngine>(info.JsonData.Timescaledb);
  auto handler =
      sqleng::NewQueryDataHandler({.Driver = "postgres",
                                   .ConnectionString = std::move(connection),
                                   .SourceInfo = std::move(info),
                                   .MetricColumnTypes = {"UNKNOWN", "TEXT", "VARCHAR", "CHAR"},
                                   .RowLimit = rowLimit},
                                  std::make_unique<PostgresQueryResultTransformer>(), std::move(macroEngine), logger);
  // The outcome is only logged here; a failure still reaches the caller through the returned
  // `Result`.
  if (handler) {
    logger.Debug("Successfully connected to Postgres");
  } else {
    logger.Error("Failed connecting to Postgres", "err", handler.Err());
  }
  return handler;
}

}  // namespace lumeris::postgres
