/*
 * Checks a server address against a pattern and wraps it unsplit in a URL.
 */
#include "pkg/tsdb/mssql/url.h"

#include "base/regex/regex.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/redaction.h"

namespace lumeris::mssql {

Result<url::URL> ParseURL(std::string_view text) {
  static const log::Logger logger = log::New("tsdb.mssql");
  // In order: host, instance, port, settings. Only the host is required, so an empty text fails.
  static const regex::Regex Address = regex::Regex::MustCompile(R"(^[^\\:]+(?:\\[^:]+)?(?::\d+)?(?:;.+)?$)");

  // The address may carry a password among its settings, so logs and error use this form.
  const std::string shown = setting::RedactedValue("url", text);
  logger.Debug("Parsing MSSQL URL", "url", shown);
  if (!Address.Matches(text)) {
    logger.Debug("Couldn't recognize as valid MSSQL URL", "url", shown);
    return errors::Format("unrecognized MSSQL URL format: %q", shown);
  }
  logger.Debug("Recognized as ODBC URL format", "url", shown);
  return url::URL{.Scheme = "sqlserver", .Host = std::string(text)};
}

}  // namespace lumeris::mssql
