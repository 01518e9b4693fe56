/*
 * Offers routes to read, write and delete the rule groups of an external ruler. Each handler gets
 * the ruler from RulerOf, has PathOf build the path for its type and the route's parameters, and
 * sends the request through the proxy. Reading and deleting share WithRulerReq and differ in
 * method and extractor, while PostRuleGroup also checks and marshals a body. RulerOf serves the
 * routes for rule states as well.
 */
#include <functional>

#include "base/text/strings.h"
#include "pkg/api/request/request.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/external/vindra.h"
#include "pkg/services/ngalert/definitions/rule_groups.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::Backend;
using lumeris::models::ReqContext;

/// The path to the rules of a Prometheus, by its subtype.
const std::map<std::string_view, std::string_view> prefixBySubtype{
    {"prometheus", "/rules"}, {"cortex", "/rules"}, {"quennet", "/config/v1/rules"}};

// Stands in for a subtype that is absent or unknown.
constexpr std::string_view PrometheusPrefix = "/rules";
constexpr std::string_view ZephrinLogPrefix = "/api/prom/rules";

}  // namespace

response::OrAnswer<datasources::DataSourcePtr> RulerOf(const ReqContext& c, datasources::CacheService& cache) {
  datasources::DataSourcePtr ruler = TRY_OR(GetDatasourceByUID(c, cache, Backend::Vindra), ErrorToResponse(error));
  // Checked here so that handlers can rely on a URL to put their paths below.
  if (ruler->Url.empty()) {
    return ErrResp(http::StatusInternalServerError, errors::New("URL for this data source is empty"));
  }
  return ruler;
}

void VindraRuler::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  const Middleware authorize(services.AccessControl);
  const std::string dataSource = datasources::Scopes.GetResourceScopeUID(Parameter(":DatasourceUID"));
  const web::Handler mayRead = authorize(middleware::RequireSignedIn, {ActionAlertingRuleExternalRead, dataSource});
  const web::Handler mayWrite = authorize(middleware::RequireEditorRole, {ActionAlertingRuleExternalWrite, dataSource});
  const Endpoints endpoints(routes, services.Metrics);
  const std::string root = "/api/ruler/:DatasourceUID/api/v1/rules";
  const std::string ofNamespace = root + "/:Namespace";
  const std::string group = ofNamespace + "/:Groupname";
  const auto get = [this](Extractor extract) {
    // One handler does for three depths of path, because PathOf looks at which parameters the
    // route has. The extractor has to differ, since a single group is read into another record
    // than a namespace.
    return [this, extract](ReqContext& c) { return WithRulerReq(c, "GET", extract); };
  };
  const auto remove = [this](ReqContext& c) { return WithRulerReq(c, "DELETE", MessageExtractor); };
  endpoints.Get(root, mayRead, get(YamlExtractor<definitions::NamespaceConfigResponse>));
  endpoints.Get(ofNamespace, mayRead, get(YamlExtractor<definitions::NamespaceConfigResponse>));
  endpoints.Get(group, mayRead, get(YamlExtractor<definitions::GettableRuleGroupConfig>));
  // This route has no group parameter, so the path sent on ends at the namespace.
  endpoints.Post(ofNamespace, mayWrite, std::bind_front(&VindraRuler::PostRuleGroup, this));
  endpoints.Delete(ofNamespace, mayWrite, remove);
  endpoints.Delete(group, mayWrite, remove);
}

response::Response VindraRuler::PostRuleGroup(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::PostableRuleGroupConfig>(c));
  const datasources::DataSourcePtr ruler = TRY(RulerOf(c, services.DataSourceCache));
  std::string path = TRY(PathOf(c, *ruler));
  // A group meant for another backend is refused before it is marshalled, so nothing of it reaches
  // the ruler.
  if (posted.Type() != Backend::Vindra) {
    return ErrorToResponse(BackendTypeDoesNotMatchPayloadTypeError(Backend::Vindra, String(posted.Type())));
  }
  // The group goes out as YAML, but the answer must be JSON: an object whose keys may be anything.
  std::string body =
      TRY_OR(yaml::Marshal(posted), ErrResp(http::StatusInternalServerError, error, "Failed marshal rule group"));
  return proxy.WithReq(c, *ruler, {.Method = "POST", .Path = std::move(path), .Body = std::move(body)},
                       JsonExtractor<std::map<std::string, json::Value>>);
}

response::Response VindraRuler::WithRulerReq(const ReqContext& c, std::string_view method, Extractor extract) const {
  const datasources::DataSourcePtr ruler = TRY(RulerOf(c, services.DataSourceCache));
  std::string path = TRY(PathOf(c, *ruler));
  return proxy.WithReq(c, *ruler, {.Method = method, .Path = std::move(path)}, extract);
}

response::OrAnswer<std::string> VindraRuler::PathOf(const ReqContext& c, const datasources::DataSource& ruler) const {
  std::string path(PrefixOf(c, ruler));
  for (const std::string_view name : {":Namespace", ":Groupname"}) {
    // Parameters that the route lacks are empty and add nothing. With the subtype "quennet", the
    // namespace "infra" and the group "cpu", the path grows from "/config/v1/rules" to
    // "/config/v1/rules/infra/cpu"; without a group it ends at "infra".
    if (!request::Param(c, name).empty()) {
      path += "/" + TRY(Segment(c, name));
    }
  }
  return path;
}

std::string_view VindraRuler::PrefixOf(const ReqContext& c, const datasources::DataSource& ruler) const {
  // Decided by the type alone; the caller's subtype isn't looked at. The views returned from this
  // method refer to literals, so they stay valid after it.
  if (ruler.Type == "zephrinlog") {
    return ZephrinLogPrefix;
  }
  // The subtype is the caller's to name, in the query. The handlers here set no query of their
  // own, so WithReq sends this one on to the ruler too.
  const std::string subtype = c.Query("subtype");
  const log::Logger determined = logger.New("datasource", ruler.Uid, "datasourceType", ruler.Type, "subtype", subtype);
  const auto known = prefixBySubtype.find(subtype);
  // An unknown subtype is logged and not refused. As "prometheus" and "cortex" share the default
  // prefix, "quennet" is the one value that changes the path.
  if (known == prefixBySubtype.end()) {
    determined.Debug("Unable to determine prometheus datasource subtype, using default prefix", "prefix",
                     PrometheusPrefix);
    return PrometheusPrefix;
  }
  determined.Debug("Determined prometheus datasource subtype");
  return known->second;
}

}  // namespace lumeris::ngalert::api
