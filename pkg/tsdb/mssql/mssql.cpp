/*
 * Answers queries to SQL Server by handing them to the shared SQL engine. `QueryData` passes each
 * request to `handlers`, which is given `NewInstance` to build a handler from a data source's
 * settings. That reads the settings, builds the driver's connection string, and joins it with this
 * engine's macros and result transformer.
 */
#include "pkg/tsdb/mssql/mssql.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/setting/redaction.h"
#include "pkg/tsdb/mssql/macros.h"
#include "pkg/tsdb/mssql/result_transformer.h"
#include "pkg/tsdb/mssql/url.h"
#include "pkg/util/address.h"

namespace lumeris::mssql {
namespace {

/// The driver's plain notation ends a value at a semicolon, and removes white space from its ends.
bool NeedsBraces(const sqleng::DataSourceInfo& info, std::string_view password) {
  const std::string_view values[] = {info.User, password, info.Database, info.JsonData.Servername,
                                     info.JsonData.RootCertFile};
  // White space matters only for the password, since the other values are trimmed in either
  // notation.
  return text::TrimSpace(password) != password ||
         std::ranges::any_of(values, [](std::string_view value) { return value.contains(';'); });
}

// A closing brace inside the value is doubled so that it doesn't end it: "a}b;c" becomes
// "{a}}b;c}".
std::string Braced(std::string_view value) {
  return text::Concat("{", text::ReplaceAll(value, "}", "}}"), "}");
}

}  // namespace

Result<std::string> GenerateConnectionString(const sqleng::DataSourceInfo& info, const log::Logger& logger) {
  // An empty URL is allowed and leads to localhost without a port.
  if (!info.URL.empty()) {
    TRY(ParseURL(info.URL));
  }
  // What follows the first semicolon is kept as driver options: "db:1433;x=y" splits into
  // "db:1433" and ";x=y".
  const std::string_view address = std::string_view(info.URL).substr(0, info.URL.find(';'));
  const std::string_view options = std::string_view(info.URL).substr(address.size());
  // Port "0" stands for none given, so that no port is written.
  const auto [host, port] = TRY(util::SplitHostPortDefault(address, "localhost", "0"));
  const bool hasPort = port != "0";
  const log::Logger shown = logger.New("url", setting::RedactedValue("url", info.URL), "host", host);
  (hasPort ? shown.New("port", port) : shown).Debug("Generating connection string");

  const std::string password = info.SecureValue("password");
  const bool braced = NeedsBraces(info, password);
  const auto written = [braced](std::string_view value) {
    // Trimming keeps the values as the plain notation would read them; the password is braced
    // untrimmed below.
    return braced ? Braced(text::TrimSpace(value)) : std::string(value);
  };
  // The options start with their own semicolon, so they follow whichever part ends the address:
  // "server=db;x=y;" without a port, or "port=1433;x=y;" with one. The "odbc:" prefix makes the
  // driver accept braces.
  std::string connection = text::Format("%sserver=%s%s;database=%s;user id=%s;password=%s;", braced ? "odbc:" : "",
                                        host, hasPort ? "" : options, written(info.Database), written(info.User),
                                        braced ? Braced(password) : password);
  if (hasPort) {
    connection += text::Format("port=%s%s;", port, options);
  }
  const sqleng::JsonData& settings = info.JsonData;
  // Any setting other than "true" and "disable" adds nothing, which leaves encryption to the
  // driver's default.
  if (settings.Encrypt == "true") {
    connection += text::Format("encrypt=true;TrustServerCertificate=%t;", settings.TlsSkipVerify);
    if (!settings.Servername.empty()) {
      connection += text::Format("hostNameInCertificate=%s;", written(settings.Servername));
    }
    if (!settings.RootCertFile.empty()) {
      connection += text::Format("certificate=%s;", written(settings.RootCertFile));
    }
  } else if (settings.Encrypt == "disable") {
    connection += "encrypt=disable;";
  }
  return connection;
}

// The bound function holds `this`, so the service must stay at its address as long as `handlers`
// may call it.
Service::Service(const setting::Cfg& cfg, bus::Bus& bus, tasks::Clock& clock)
    : rowLimit(cfg.DataProxyRowLimit),
      logger(log::New("tsdb.mssql")),
      handlers(std::bind_front(&Service::NewInstance, this), bus, clock) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  return handlers.QueryData(ctx, request);
}

Result<std::shared_ptr<sqleng::DataSourceHandler>> Service::NewInstance(
    const Context& /*ctx*/, const backend::DataSourceInstanceSettings& settings) const {
  sqleng::DataSourceInfo info = TRY(sqleng::ReadDataSourceInfo(settings));
  // Must come before `info` is moved into the handler's configuration.
  std::string connection = TRY(GenerateConnectionString(info, logger));
  // Written only in the development environment, and passed through redaction because the string
  // holds the password.
  if (setting::Process().Env == setting::Dev) {
    logger.Debug("getEngine", "connection", setting::RedactedValue("connection", connection));
  }
  return sqleng::NewQueryDataHandler({.Driver = "mssql",
                                      .ConnectionString = std::move(connection),
                                      .SourceInfo = std::move(info),
                                      .MetricColumnTypes = {"VARCHAR", "CHAR", "NVARCHAR", "NCHAR"},
                                      .RowLimit = rowLimit},
                                     std::make_unique<MSSQLQueryResultTransformer>(logger),
                                     std::make_unique<MSSQLMacroEngine>(), logger);
}

}  // namespace lumeris::mssql
