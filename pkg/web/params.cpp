#include "pkg/web/params.h"

#include <algorithm>

namespace lumeris::web {
namespace {

constexpr ContextKey<RouteParams> ParamsKey;

auto Find(auto& entries, std::string_view name) {
  return std::find_if(entries.begin(), entries.end(), [name](const auto& entry) { return entry.first == name; });
}

}  // namespace

const std::string& RouteParams::operator[](std::string_view name) const {
  static const std::string absent;
  const auto found = Find(entries, name);
  return found != entries.end() ? found->second : absent;
}

bool RouteParams::Has(std::string_view name) const {
  return Find(entries, name) != entries.end();
}

void RouteParams::Set(std::string_view name, std::string_view value) {
  if (const auto found = Find(entries, name); found != entries.end()) {
    found->second = value;
  } else {
    entries.emplace_back(name, value);
  }
}

const RouteParams& Params(const http::Request& request) {
  static const RouteParams none;
  const RouteParams* params = request.Context.Value(ParamsKey);
  return params != nullptr ? *params : none;
}

void SetURLParams(http::Request& request, RouteParams params) {
  request.Context = request.Context.With(ParamsKey, std::move(params));
}

}  // namespace lumeris::web
