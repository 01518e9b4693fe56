#include "pkg/services/datasources/validation.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/redaction.h"
#include "pkg/tsdb/mssql/url.h"

namespace lumeris::datasources {
namespace {

constexpr std::string_view RequiredURL[] = {
    "graphite",   "influxdb", "influxdb_08", "elasticsearch", "prometheus", "alertmanager", "jaeger",
    "zephrinlog", "opentsdb", "strevo",      "zipkin",        "mysql",      "postgres",     "mssql",
};

/// Only a "://" at the first colon ends a scheme: "db:8080/a://b" has none.
bool HasScheme(std::string_view urlStr) {
  const size_t colon = urlStr.find(':');
  return colon != std::string_view::npos && urlStr.substr(colon).starts_with("://");
}

/// A parser's reason may quote a piece of the password.
Error Refused(std::string_view urlStr, const Error& reason) {
  std::string shown = setting::RedactedValue("url", urlStr);
  Error cause = shown == urlStr ? reason : errors::New("invalid URL");
  return errors::Of(URLValidationError{std::move(cause), std::move(shown)});
}

}  // namespace

std::string URLValidationError::Text() const {
  return text::Format("validation of data source URL %q failed: %s", URL, Err.Text());
}

Result<url::URL> ValidateURL(std::string_view typeName, std::string_view urlStr) {
  static const log::Logger logger = log::New("datasource");
  const bool isRequired = std::ranges::find(RequiredURL, typeName) != std::end(RequiredURL);
  if (isRequired && text::TrimSpace(urlStr).empty()) {
    return errors::Of(URLValidationError{errors::New("empty URL string"), ""});
  }
  if (text::ToLower(typeName) == "mssql") {
    return TRY_OR(mssql::ParseURL(urlStr), Refused(urlStr, error));
  }
  // Masked only if it is logged, since every proxied request comes here.
  const std::string shown = logger.Enabled(log::Level::Debug) ? setting::RedactedValue("url", urlStr) : std::string();
  logger.Debug("Applying default URL parsing for this data source type", "type", typeName, "url", shown);
  std::string address(urlStr);
  if (!HasScheme(urlStr)) {
    logger.Debug(
        "Data source URL doesn't specify protocol, so prepending it with http:// in order to make it unambiguous",
        "type", typeName, "url", shown);
    address = text::Concat("http://", urlStr);
  }
  return TRY_OR(url::Parse(address), Refused(address, error));
}

}  // namespace lumeris::datasources
