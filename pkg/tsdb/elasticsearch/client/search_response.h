#pragma once

// What the server answers to a multi-search.

#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"

namespace lumeris::es {

struct SearchResponseHits {
  std::vector<json::Value> Hits;
};
RECORD(SearchResponseHits);

/// The answer to one search. Numbers are held as doubles, so `AsInt64` cuts their fractions off.
struct SearchResponse {
  json::Value Error;         ///< An object, or null when the search went well.
  json::Value Aggregations;  ///< An object, or null.
  SearchResponseHits Hits;
};
RECORD(SearchResponse);

struct SearchRequestInfo {
  std::string Method;
  std::string Url;
  std::string Data;
};
RECORD(SearchRequestInfo);

struct SearchResponseInfo {
  int Status = 0;
  json::Value Data;
};
RECORD(SearchResponseInfo);

/// The exchange as it was, for `json::ToValue`.
struct SearchDebugInfo {
  SearchRequestInfo Request;
  SearchResponseInfo Response;
};
RECORD(SearchDebugInfo);

struct MultiSearchResponse {
  int Status = 0;  ///< That of the HTTP response.
  std::vector<SearchResponse> Responses;
  std::optional<SearchDebugInfo> DebugInfo;  ///< Only from a client that records.
};
RECORD(MultiSearchResponse);

/// The reason that an "error" object gives: that of its first root cause, or else its own. Empty when it gives none.
std::string ErrorReason(const json::Value& error);

}  // namespace lumeris::es
