#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/http/client.h"
#include "pkg/tsdb/zephrinlog/query.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::zephrinlog {

/// Speaks HTTP to one log database on behalf of one caller. Any number of tasks may use it.
class ZephrinLogAPI {
 public:
  /// The headers go along with every request.
  ZephrinLogAPI(const http::Client& client, std::string url, std::map<std::string, std::string> headers)
      : client(client), url(std::move(url)), headers(std::move(headers)) {}

  /// The frames as they are read: see `AdjustFrame`.
  Result<data::Frames> DataQuery(const Context& ctx, const ZephrinlogQuery& query) const;

  /// The answer's body. `path` is escaped, may have a query string, and goes below the data source's own.
  Result<std::string> RawQuery(const Context& ctx, std::string_view path) const;

 private:
  Result<http::Request> MakeDataRequest(const Context& ctx, const ZephrinlogQuery& query) const;
  Result<http::Request> MakeRawRequest(const Context& ctx, std::string_view path) const;
  Result<http::Request> MakeRequest(const Context& ctx, std::string_view escapedPath, std::string rawQuery) const;
  Result<http::Response> Send(http::Request request) const;

  const http::Client client;
  const std::string url;
  const std::map<std::string, std::string> headers;
};

}  // namespace lumeris::zephrinlog
