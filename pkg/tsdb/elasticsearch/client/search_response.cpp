/*
 * Ties the fields of the answer and debug types to their JSON names, and picks the reason out of
 * an error object.
 */
#include "pkg/tsdb/elasticsearch/client/search_response.h"

namespace lumeris::es {

DESCRIBE(SearchResponseHits, FIELD(Hits, .json = "hits"));
DESCRIBE(SearchResponse, FIELD(Error, .json = "error"), FIELD(Aggregations, .json = "aggregations"),
         FIELD(Hits, .json = "hits"));
DESCRIBE(SearchRequestInfo, FIELD(Method, .json = "method"), FIELD(Url, .json = "url"), FIELD(Data, .json = "data"));
DESCRIBE(SearchResponseInfo, FIELD(Status, .json = "status"), FIELD(Data, .json = "data"));
DESCRIBE(SearchDebugInfo, FIELD(Request, .json = "request"), FIELD(Response, .json = "response"));
DESCRIBE(MultiSearchResponse, FIELD(Status, .json = "status"), FIELD(Responses, .json = "responses"),
         FIELD(DebugInfo, .json = "-"));

std::string ErrorReason(const json::Value& error) {
  // An empty root reason counts as none: with "outer" outside and "" in the first root cause, the
  // result is "outer". Root causes after the first are not looked at.
  const std::string_view rootReason = error["root_cause"].At(0)["reason"].AsString().value_or("");
  return std::string(!rootReason.empty() ? rootReason : error["reason"].AsString().value_or(""));
}

}  // namespace lumeris::es
