/*
 * Reads the "timeout" setting as whole seconds, with the HTTP client's default for a value that
 * isn't positive.
 */
#include "pkg/services/datasources/timeout.h"

#include "base/text/numbers.h"
#include "base/time/duration_text.h"
#include "pkg/services/datasources/models.h"
#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::datasources {

Duration TimeoutOf(const DataSource& dataSource) {
  const simplejson::Json setting = dataSource.JsonData.Get("timeout");
  int64_t seconds = setting.MustInt();
  // A setting stored as text, such as "30", is parsed here. Text that is no number ends as 0.
  if (seconds <= 0) {
    seconds = text::ParseInt(setting.MustString()).Or(0);
  }
  return seconds > 0 ? SpanOf(seconds, 1s) : backend::httpclient::DefaultTimeoutOptions.Timeout;
}

}  // namespace lumeris::datasources
