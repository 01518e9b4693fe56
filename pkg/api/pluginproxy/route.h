#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/http/request.h"
#include "base/json/value.h"
#include "base/time/time.h"
#include "pkg/plugins/models.h"

// clang-format off
namespace lumeris {
namespace setting { struct Cfg; }
namespace tokenprovider { class TokenCache; }
}  // namespace lumeris
// clang-format on

namespace lumeris::pluginproxy {

/// What the templates of a route read: the settings of a data source or of an app.
struct TemplateData {
  json::Value JsonData;
  std::map<std::string, std::string> SecureJsonData;  ///< In the clear.
};
RECORD(TemplateData);

/// The data source behind a request. Its id and time are part of the keys under which tokens are kept.
struct DSInfo {
  int64_t ID = 0;
  Time Updated;
  TemplateData Settings;
};

/// `{{.JsonData.key}}` and `{{.SecureJsonData.key}}` filled in. What is absent prints as "<no value>", and as nothing
/// through "orEmpty".
Result<std::string> InterpolateString(std::string_view text, const TemplateData& data);

/// The URL in a text that was filled in. Its errors don't quote it as the parser's do, since it may hold secure
/// settings.
Result<url::URL> ParseFilledIn(std::string_view address);

/// Sets the route's headers, up to the first that can't be rendered.
Result<> AddHeaders(http::Header& header, const plugins::Route& route, const TemplateData& data);

/// Replaces the body if the route has one.
Result<> SetBodyContent(http::Request& request, const plugins::Route& route, const TemplateData& data);

/// Makes of a data source's request what the matched route says, with its access token. `proxyPath` is the escaped path
/// that matched. What fails is logged and left out, and the data source answers for itself.
void ApplyRoute(const setting::Cfg& cfg, tokenprovider::TokenCache& tokens, http::Request& request,
                std::string_view proxyPath, const plugins::Route& route, const DSInfo& dataSource);

}  // namespace lumeris::pluginproxy
