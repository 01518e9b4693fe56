#include "pkg/api/dtos/metric_request.h"

#include <set>

#include "base/records/pointers.h"

namespace lumeris::dtos {

DESCRIBE(MetricRequest, FIELD(From, .json = "from"), FIELD(To, .json = "to"), FIELD(Queries, .json = "queries"),
         FIELD(Debug, .json = "debug"), FIELD(PublicDashboardAccessToken, .json = "publicDashboardAccessToken"),
         FIELD(HTTPRequest, .json = "-"));

std::vector<std::string> MetricRequest::GetUniqueDatasourceTypes() const {
  std::set<std::string> types;
  for (const simplejson::Json& query : Queries) {
    if (const auto type = query.Get("datasource").CheckGet("type")) {
      types.insert(type->MustString());
    }
  }
  return {types.begin(), types.end()};
}

MetricRequest MetricRequest::CloneWithQueries(std::vector<simplejson::Json> queries) const {
  return {.From = From, .To = To, .Queries = std::move(queries), .Debug = Debug, .HTTPRequest = HTTPRequest};
}

}  // namespace lumeris::dtos
