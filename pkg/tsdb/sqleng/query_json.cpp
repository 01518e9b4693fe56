/*
 * Ties the members of a stored query to their JSON names, and turns the fill argument of a macro
 * into the query's fill settings. SetupFillmode works on local values first and writes to the
 * query only when the argument has proved valid, so a failure leaves the query as it was.
 */
#include "pkg/tsdb/sqleng/query_json.h"

#include <cmath>

#include "base/text/numbers.h"

namespace lumeris::sqleng {

DESCRIBE(QueryJson, FIELD(RawSql, .json = "rawSql"), FIELD(Fill, .json = "fill"),
         FIELD(FillInterval, .json = "fillInterval"), FIELD(FillMode, .json = "fillMode"),
         FIELD(FillValue, .json = "fillValue"), FIELD(Format, .json = "format"));

Result<> SetupFillmode(QueryJson& query, Duration interval, std::string_view fill) {
  std::string_view mode = "value";
  // With "NULL" and "previous" the query keeps the value it had.
  double value = query.FillValue;
  if (fill == "NULL") {
    mode = "null";
  } else if (fill == "previous") {
    mode = "previous";
  } else {
    // Text that is no number becomes NAN, so one check refuses it together with a literal "NaN"
    // and the infinities.
    value = text::ParseFloat(fill).Or(NAN);
    if (!std::isfinite(value)) {
      return errors::Format("error parsing fill value %v", fill);
    }
  }
  query.Fill = true;
  query.FillInterval = std::chrono::duration<double>(interval).count();
  query.FillMode = mode;
  query.FillValue = value;
  return {};
}

}  // namespace lumeris::sqleng
