/*
 * Connects the common SQL engine to MySQL. Queries go straight to the handlers, which call
 * NewInstance when they need a handler for a data source. That reads the settings, registers the
 * TLS configuration with the driver under a name, writes the connection string that refers to this
 * name, and passes it on with the macros and the result transformer. On the way back, the
 * transformer converts columns and decides which server errors the user may read.
 */
#include "pkg/tsdb/mysql/mysql.h"

#include <array>

#include "base/sql/mysql/mysql.h"
#include "base/sql/mysql/tls.h"
#include "base/text/strings.h"
#include "base/url/escape.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/tsdb/mysql/macros.h"

namespace lumeris::mysql {
namespace {

/// The server's numbers for mistakes in a query, which its user should see.
constexpr int UnknownColumn = 1054;
constexpr int SyntaxError = 1064;
constexpr int UnknownTable = 1146;

constexpr errors::Named ErrQueryFailed{"query failed - please inspect Ardentix lumeris server log for details"};

class MySQLQueryResultTransformer final : public sqleng::SqlQueryResultTransformer {
 public:
  explicit MySQLQueryResultTransformer(log::Logger logger) : logger(std::move(logger)) {}

  std::span<const sqlutil::Converter> GetConverterList() const override { return converters; }

  // Errors that do not come from the server, and the three about mistakes in the query, pass
  // unchanged. Another server error, such as 1045 for denied access, is logged and replaced by the
  // general text.
  Error TransformQueryError(const Error& error) const override {
    const auto* refusal = error.As<sql::mysql::ServerError>();
    if (refusal == nullptr || refusal->Number == UnknownColumn || refusal->Number == SyntaxError ||
        refusal->Number == UnknownTable) {
      return error;
    }
    logger.Error("query error", "err", error);
    return ErrQueryFailed;
  }

 private:
  const log::Logger logger;
  // Kept in the object, so the span handed out is valid only as long as the transformer lives.
  const std::array<sqlutil::Converter, 11> converters{{
      {.InputTypeName = "DOUBLE", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "BIGINT", .FrameConverter = sqlutil::ConverterTo(data::types::NullableInt64)},
      {.InputTypeName = "DECIMAL", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
      {.InputTypeName = "DATETIME", .FrameConverter = sqlutil::ConverterTo(data::types::NullableTime)},
      {.InputTypeName = "DATE", .FrameConverter = sqlutil::ConverterTo(data::types::NullableTime)},
      {.InputTypeName = "TIMESTAMP", .FrameConverter = sqlutil::ConverterTo(data::types::NullableTime)},
      {.InputTypeName = "YEAR", .FrameConverter = sqlutil::ConverterTo(data::types::NullableInt64)},
      {.InputTypeName = "TINYINT", .FrameConverter = sqlutil::ConverterTo(data::types::NullableInt64)},
      {.InputTypeName = "SMALLINT", .FrameConverter = sqlutil::ConverterTo(data::types::NullableInt64)},
      {.InputTypeName = "INT", .FrameConverter = sqlutil::ConverterTo(data::types::NullableInt64)},
      {.InputTypeName = "FLOAT", .FrameConverter = sqlutil::ConverterTo(data::types::NullableFloat64)},
  }};
};

/// Escapes the characters as in a URL, and with them the percent sign, so that every text comes back as it was.
std::string CharacterEscape(std::string_view text, std::string_view characters) {
  std::string escaped;
  for (const char character : text) {
    // With ":" to escape, "a:b%" becomes "a%3Ab%25".
    if (character == '%' || characters.contains(character)) {
      escaped += url::QueryEscape({&character, 1});
    } else {
      escaped += character;
    }
  }
  return escaped;
}

/// Doubled, quotes and backslashes mean themselves. With NO_BACKSLASH_ESCAPES no quote ends the text either.
std::string EscapeQuoted(std::string_view text) {
  // For example, `a\'b` becomes `a\\''b`.
  return text::ReplaceAll(text::ReplaceAll(text, "\\", "\\\\"), "'", "''");
}

}  // namespace

// Each part is escaped for the characters that would end it: a colon ends the user, a bracket the
// address, a slash or question mark the database. An address that starts with a slash is the path
// of a Unix socket. An empty tls leaves that parameter out.
std::string ConnectionString(const sqleng::DataSourceInfo& info, std::string_view password, std::string_view tls) {
  std::string connection = text::Format(
      "%s:%s@%s(%s)/%s?collation=utf8mb4_unicode_ci&parseTime=true&loc=UTC&allowNativePasswords=true"
      "&escaped=true",
      CharacterEscape(info.User, ":"), password, info.URL.starts_with('/') ? "unix" : "tcp",
      CharacterEscape(info.URL, ")@"), CharacterEscape(info.Database, "?/"));
  if (!tls.empty()) {
    connection += text::Format("&tls=%s", tls);
  }
  if (!info.JsonData.Timezone.empty()) {
    // The driver receives the value as quoted SQL text inside a URL parameter, so it is escaped
    // for SQL first and for the URL last. Europe/Berlin becomes 'Europe%2FBerlin'.
    connection += text::Format("&time_zone='%s'", url::QueryEscape(EscapeQuoted(info.JsonData.Timezone)));
  }
  return connection;
}

// The callback given to the handlers holds this, so the service must stay at its place in memory
// as long as they may call it.
Service::Service(const setting::Cfg& cfg, const httpclient::Provider& clients, bus::Bus& bus, tasks::Clock& clock)
    : rowLimit(cfg.DataProxyRowLimit),
      clients(clients),
      logger(log::New("tsdb.mysql")),
      handlers(std::bind_front(&Service::NewInstance, this), bus, clock) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  return handlers.QueryData(ctx, request);
}

// Returns the name under which the driver finds the configuration, or an empty one if the settings
// bring neither root certificates nor a client certificate. The name comes from the ID, "ds7" for
// 7, so it stays the same when the data source is set up again.
Result<std::string> Service::RegisterTLS(const backend::DataSourceInstanceSettings& settings) const {
  const net::TLSConfig config = TRY(clients.GetTLSConfig(TRY(settings.HTTPClientOptions())));
  if (!config.RootCAs && !config.Certificate) {
    return "";
  }
  std::string name = text::Format("ds%d", settings.ID);
  TRY(sql::mysql::RegisterTLS(name, {.Config = config}));
  return name;
}

Result<std::shared_ptr<sqleng::DataSourceHandler>> Service::NewInstance(
    const Context& /*ctx*/, const backend::DataSourceInstanceSettings& settings) const {
  sqleng::DataSourceInfo info = TRY(sqleng::ReadDataSourceInfo(settings));
  // Registered before the connection string is used, since that holds only the name.
  const std::string tls = TRY(RegisterTLS(settings));
  if (setting::Process().Env == setting::Dev) {
    // The log gets a placeholder where the password would stand.
    logger.Debug("getEngine", "connection", ConnectionString(info, "xxxxx", tls));
  }
  // Must be built before info is moved into the configuration below.
  std::string connection = ConnectionString(info, info.SecureValue("password"), tls);
  // The column "time_sec" counts as a time because `$__time` and `$__timeEpoch` produce that name.
  return sqleng::NewQueryDataHandler(
      {.Driver = "mysql",
       .ConnectionString = std::move(connection),
       .SourceInfo = std::move(info),
       .TimeColumnNames = {"time", "time_sec"},
       .MetricColumnTypes = {"CHAR", "VARCHAR", "TINYTEXT", "TEXT", "MEDIUMTEXT", "LONGTEXT"},
       .RowLimit = rowLimit},
      std::make_unique<MySQLQueryResultTransformer>(logger), std::make_unique<MySQLMacroEngine>(logger), logger);
}

}  // namespace lumeris::mysql
