#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/http/request.h"

namespace lumeris::web {

/// What the wildcards of a route matched, decoded. Names keep their marker: ":id", "*", "*0", ":path", ":ext".
class RouteParams {
 public:
  using Entry = std::pair<std::string, std::string>;

  RouteParams() = default;
  RouteParams(std::initializer_list<Entry> entries) : entries(entries) {}

  /// "" when there is no such parameter.
  const std::string& operator[](std::string_view name) const;
  bool Has(std::string_view name) const;
  void Set(std::string_view name, std::string_view value);

  bool empty() const { return entries.empty(); }
  std::vector<Entry>::const_iterator begin() const { return entries.begin(); }
  std::vector<Entry>::const_iterator end() const { return entries.end(); }

 private:
  std::vector<Entry> entries;
};

/// The parameters that the router found; none for a request that it never saw. They last as long as the request.
const RouteParams& Params(const http::Request& request);

void SetURLParams(http::Request& request, RouteParams params);

}  // namespace lumeris::web
