#include "pkg/api/pluginproxy/route.h"

#include "base/text/strings.h"
#include "base/tmpl/template.h"
#include "pkg/api/pluginproxy/matching.h"
#include "pkg/api/pluginproxy/token_provider.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/url.h"

namespace lumeris::pluginproxy {

DESCRIBE(TemplateData, FIELD(JsonData), FIELD(SecureJsonData));

namespace {

tmpl::Value OrEmpty(const tmpl::Value& value) {
  return value.IsAbsent() ? tmpl::Value("") : value;
}

Result<> SetTarget(http::Request& request, std::string_view rest, const url::URL& target) {
  request.URL.Scheme = target.Scheme;
  request.URL.Host = target.Host;
  request.Host = target.Host;
  return request.URL.SetEscapedPath(util::JoinURLFragments(target.EscapedPath(), rest));
}

Result<> AddQueryString(http::Request& request, const plugins::Route& route, const TemplateData& data) {
  url::Values query = request.URL.Query();
  for (const plugins::URLParam& param : route.URLParams) {
    const std::string name = TRY(InterpolateString(param.Name, data));
    query.Add(name, TRY(InterpolateString(param.Content, data)));
  }
  request.URL.RawQuery = query.Encode();
  return {};
}

void AddToken(const log::Logger& logger, const setting::Cfg& cfg, tokenprovider::TokenCache& tokens,
              http::Request& request, const plugins::Route& route, const DSInfo& dataSource) {
  const AccessTokenProvider provider = TRY_OR(GetTokenProvider(cfg.Azure, tokens, route, dataSource),
                                              logger.Error("Failed to resolve auth token provider", "error", error));
  if (provider) {
    const std::string token =
        TRY_OR(provider(request.Context), logger.Error("Failed to get access token", "error", error));
    request.Header.Set("Authorization", text::Concat("Bearer ", token));
  }
}

}  // namespace

Result<std::string> InterpolateString(std::string_view text, const TemplateData& data) {
  static const tmpl::Set functions({}, {{"orEmpty", OrEmpty}});
  tmpl::Set set = functions;
  TRY_OR(set.Parse("content", text), errors::Format("could not parse template %s", text));
  return TRY_OR(set.Render("content", tmpl::Value::Of(data)), errors::Format("failed to execute template %s", text));
}

Result<url::URL> ParseFilledIn(std::string_view address) {
  return TRY_OR(url::Parse(address), errors::New("invalid URL"));
}

Result<> AddHeaders(http::Header& header, const plugins::Route& route, const TemplateData& data) {
  for (const plugins::Header& added : route.Headers) {
    header.Set(added.Name, TRY(InterpolateString(added.Content, data)));
  }
  return {};
}

Result<> SetBodyContent(http::Request& request, const plugins::Route& route, const TemplateData& data) {
  if (!route.Body.Text.empty()) {
    request.SetBody(TRY(InterpolateString(route.Body.Text, data)));
  }
  return {};
}

void ApplyRoute(const setting::Cfg& cfg, tokenprovider::TokenCache& tokens, http::Request& request,
                std::string_view proxyPath, const plugins::Route& route, const DSInfo& dataSource) {
  const log::Logger logger = log::New("data-proxy-log").FromContext(request.Context);
  const TemplateData& data = dataSource.Settings;
  if (!route.URL.empty()) {
    const std::string address =
        TRY_OR(InterpolateString(route.URL, data), logger.Error("Error interpolating proxy url", "error", error));
    const url::URL target =
        TRY_OR(ParseFilledIn(address), logger.Error("Error parsing plugin route url", "error", error));
    TRY_OR(SetTarget(request, CutRoutePath(proxyPath, route.Path).value_or(proxyPath), target),
           logger.Error("Error parsing plugin route url", "error", error));
  }
  if (const Result<> added = AddQueryString(request, route, data); !added) {
    logger.Error("Failed to render plugin URL query string", "error", added.Err());
  }
  if (const Result<> added = AddHeaders(request.Header, route, data); !added) {
    logger.Error("Failed to render plugin headers", "error", added.Err());
  }
  if (const Result<> set = SetBodyContent(request, route, data); !set) {
    logger.Error("Failed to set plugin route body content", "error", set.Err());
  }
  AddToken(logger, cfg, tokens, request, route, dataSource);
  if (cfg.DataProxyLogging) {
    url::URL shown = request.URL;
    shown.RawQuery.clear();
    logger.Debug("Requesting", "url", shown.String());
  }
}

}  // namespace lumeris::pluginproxy
