#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/records/records.h"
#include "base/time/duration.h"

namespace lumeris::sqleng {

/// A query as the editor stores it.
struct QueryJson {
  std::string RawSql;
  bool Fill = false;        ///< Whether a series gets points where it has none; the three below say how.
  double FillInterval = 0;  ///< In seconds.
  std::string FillMode;     ///< "null", "previous" or "value", in any letter case.
  double FillValue = 0;
  std::string Format = "time_series";  ///< Or "table".
};
RECORD(QueryJson);

/// Switches filling on, as the third argument of a macro asks for it: "NULL", "previous" or a number.
Result<> SetupFillmode(QueryJson& query, Duration interval, std::string_view fill);

}  // namespace lumeris::sqleng
