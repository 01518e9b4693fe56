#pragma once

#include <string>

#include "base/http/client.h"
#include "pkg/tsdb/prometheus/models/query.h"
#include "plugin-sdk/backend/resource.h"

namespace lumeris::prometheus::client {

/// One of the requests that a query makes.
struct Call {
  std::string_view Path;
  url::Values Parameters;
};

Call RangeCall(const models::Query& query);
Call InstantCall(const models::Query& query);
Call ExemplarsCall(const models::Query& query);

/// A request for `path` below the base URL, which can't lead out of it. It has the base URL's own parameters.
Result<http::Request> NewRequest(const Context& ctx, std::string_view method, std::string_view baseUrl,
                                 std::string_view path, std::string body, http::Header header);

/// A request for a call, whose parameters travel in the URL and replace those of the base URL with the same names.
Result<http::Request> NewRequest(const Context& ctx, std::string_view method, std::string_view baseUrl,
                                 const Call& call, http::Header header);

/// Sends the requests of one data source and hands back the responses as they come, whatever their status.
class Client {
 public:
  /// Without a method, queries are sent as GET. Their parameters travel in the URL, also with POST.
  Client(http::Client doer, std::string method, std::string baseUrl)
      : doer(std::move(doer)), method(std::move(method)), baseUrl(std::move(baseUrl)) {}

  Result<http::Response> QueryRange(const Context& ctx, const models::Query& query, http::Header header) const;
  Result<http::Response> QueryInstant(const Context& ctx, const models::Query& query, http::Header header) const;
  Result<http::Response> QueryExemplars(const Context& ctx, const models::Query& query, http::Header header) const;

  Result<http::Response> QueryResource(const Context& ctx, const backend::CallResourceRequest& request) const;

 private:
  Result<http::Response> Send(const Context& ctx, const Call& call, http::Header header) const;

  const http::Client doer;
  const std::string method;
  const std::string baseUrl;
};

}  // namespace lumeris::prometheus::client
