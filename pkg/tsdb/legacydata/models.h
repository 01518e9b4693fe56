#pragma once

// The requests and results of data queries as the legacy alerting engine knows them.

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "pkg/components/null/float.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/tsdb/legacydata/time_range.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::datasources {
struct DataSource;
}
namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::legacydata {

struct DataSubQuery {
  std::string RefID;
  simplejson::Json Model;  ///< The query, as the data source's plug-in reads it.
  std::shared_ptr<const datasources::DataSource> DataSource;
  int64_t MaxDataPoints = 0;
  int64_t IntervalMS = 0;
  std::string QueryType;
};
RECORD(DataSubQuery);

struct DataQuery {
  DataTimeRange TimeRange;
  std::vector<DataSubQuery> Queries;
  std::map<std::string, std::string> Headers;  ///< Sent with the queries.
  bool Debug = false;
  const user::SignedInUser* User = nullptr;  ///< Or none.
};

/// A value and its time in milliseconds since 1970.
using DataTimePoint = std::array<null::Float, 2>;

struct DataTimeSeries {
  std::string Name;
  std::vector<DataTimePoint> Points;
  std::map<std::string, std::string> Tags;
};
RECORD(DataTimeSeries);

struct DataTableColumn {
  std::string Text;
};
RECORD(DataTableColumn);

struct DataTable {
  std::vector<DataTableColumn> Columns;
  std::vector<std::vector<json::Value>> Rows;
};
RECORD(DataTable);

/// Data frames, and their Arrow files once somebody has asked for those. In JSON they are the files in base64.
class DataFrames {
 public:
  explicit DataFrames(data::Frames decoded = {}, std::optional<std::vector<std::string>> encoded = {})
      : decoded(std::move(decoded)), encoded(std::move(encoded)) {}

  const data::Frames& Decoded() const { return decoded; }

  /// The first call keeps the files, so it must be the only access.
  Result<std::vector<std::string>> Encoded() const;

  Result<> WriteJSON(json::Writer& writer) const;

 private:
  data::Frames decoded;
  mutable std::optional<std::vector<std::string>> encoded;
};
RECORD(DataFrames);

/// The answer to one sub-query.
struct DataQueryResult {
  std::optional<lumeris::Error> Error;  ///< Not part of the JSON form.
  std::string ErrorString;
  std::string RefID;
  simplejson::Json Meta;
  std::vector<DataTimeSeries> Series;
  std::vector<DataTable> Tables;
  std::optional<DataFrames> Dataframes;

  Result<> WriteJSON(json::Writer& writer) const;

  /// Passes over "error" and "series".
  Result<> ReadJSON(json::Reader& reader);
};
RECORD(DataQueryResult);

struct DataResponse {
  std::map<std::string, DataQueryResult> Results;  ///< By reference id.
  std::string Message;
};
RECORD(DataResponse);

}  // namespace lumeris::legacydata
