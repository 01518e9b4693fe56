#pragma once

#include <string>
#include <vector>

#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::http {
struct Request;
}

namespace lumeris::dtos {

/// A request for data.
struct MetricRequest {
  // The time range as the client wrote it.
  std::string From;
  std::string To;

  std::vector<simplejson::Json> Queries;
  bool Debug = false;
  std::string PublicDashboardAccessToken;
  /// The request that brought it, if any; valid while that is served. No part of the JSON form.
  const http::Request* HTTPRequest = nullptr;

  /// The types of the data sources that the queries name, each once.
  std::vector<std::string> GetUniqueDatasourceTypes() const;

  /// The same request for other queries, without the access token.
  MetricRequest CloneWithQueries(std::vector<simplejson::Json> queries) const;
};
RECORD(MetricRequest);

}  // namespace lumeris::dtos
