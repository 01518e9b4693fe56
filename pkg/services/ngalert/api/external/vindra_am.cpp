/*
 * Offers routes for external alert managers and turns each call into a request to the one that the
 * route names. Handlers supply the method, the body and the rest of the path; WithAMReq finds the
 * data source, has PathOf translate the endpoint's word for its implementation, joins the paths
 * and calls the proxy. The extractor that goes along decides how the answer is read: as JSON, as
 * YAML or as plain text for a message. Route parameters and bodies are read before the data source
 * is looked up, so a bad one is refused without that.
 */
#include <algorithm>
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
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::Backend;
using lumeris::models::ReqContext;

constexpr std::string_view JSONBody = "application/json";

// What PathOf needs to know of one implementation. Names are compared exactly, so "Cortex"
// wouldn't be found. The prefix has to end in a slash, because the endpoint is appended without
// one.
struct Implementation {
  std::string_view Name;
  std::string_view Prefix;  ///< Of all endpoints but "config".
  std::string_view Config;  ///< Empty where nothing can be configured.
};

constexpr Implementation Implementations[] = {
    {"cortex", "/alertmanager/api/v2/", "/api/v1/alerts"},
    {"quennet", "/alertmanager/api/v2/", "/api/v1/alerts"},
    {"prometheus", "/api/v2/", ""},
};

Result<std::string> PathOf(const datasources::DataSource& alertmanager, std::string_view endpoint) {
  // A data source that doesn't name its implementation is treated as "cortex".
  const std::string name = alertmanager.JsonData.Get("implementation").MustString("cortex");
  const auto* implementation = std::ranges::find(Implementations, name, &Implementation::Name);
  if (implementation == std::end(Implementations)) {
    return errors::Format(R"(unsupported Alert Manager implementation "%s")", name);
  }
  // "groups" is the one word that differs from its path: for "quennet" it gives
  // "/alertmanager/api/v2/alerts/groups", while "silences" for "prometheus" gives
  // "/api/v2/silences".
  if (endpoint != "config") {
    return text::Concat(implementation->Prefix, endpoint == "groups" ? "alerts/groups" : endpoint);
  }
  // The configuration has a path of its own, outside the prefix. "prometheus" has none, so its
  // configuration routes end here with an error, which WithAMReq answers with a 400.
  return !implementation->Config.empty()
             ? Result<std::string>(std::string(implementation->Config))
             : errors::Format(R"(unsupported endpoint "%s" for Alert Manager implementation "%s")", endpoint, name);
}

/// Hands a configuration on with all that it says, known or not.
Result<std::string> ConfigExtractor(const UpstreamAnswer& answer) {
  return json::Marshal(TRY(ReadYaml<definitions::GettableUserConfig>(answer)).AsReceived());
}

}  // namespace

void VindraAM::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  using middleware::RequireEditorRole;
  using middleware::RequireSignedIn;
  const Middleware authorize(services.AccessControl);
  const std::string dataSource = datasources::Scopes.GetResourceScopeUID(Parameter(":DatasourceUID"));
  const Endpoints endpoints(routes, services.Metrics);
  const std::string root = "/api/alertmanager/:DatasourceUID";
  // Makes handlers for requests without a body or a further path. They outlive this call and keep
  // the endpoint and method as views, so both must be literals or live as long as the routes. They
  // also hold `this`, so the object must outlive the routes too.
  const auto to = [this](std::string_view endpoint, std::string_view method, Extractor extract) {
    return [this, endpoint, method, extract](ReqContext& c) {
      return WithAMReq(c, endpoint, {.Method = method}, extract);
    };
  };

  const web::Handler mayRead = authorize(RequireSignedIn, {ActionAlertingNotificationsExternalRead, dataSource});
  const web::Handler mayWrite = authorize(RequireEditorRole, {ActionAlertingNotificationsExternalWrite, dataSource});
  endpoints.Get(root + "/config/api/v1/alerts", mayRead, to("config", "GET", ConfigExtractor));
  endpoints.Post(root + "/config/api/v1/alerts", mayWrite, std::bind_front(&VindraAM::PostAlertingConfig, this));
  endpoints.Delete(root + "/config/api/v1/alerts", mayWrite, to("config", "DELETE", MessageExtractor));
  endpoints.Get(root + "/api/v2/status", mayRead, to("status", "GET", JsonExtractor<definitions::GettableStatus>));

  // Alerts and silences go by the permissions for instances, but the configuration and the status
  // above go by those for notifications. A new route has to take its handler from the right pair.
  const web::Handler maySee = authorize(RequireSignedIn, {ActionAlertingInstancesExternalRead, dataSource});
  const web::Handler maySilence = authorize(RequireEditorRole, {ActionAlertingInstancesExternalWrite, dataSource});
  endpoints.Get(root + "/api/v2/alerts", maySee,
                to("alerts", "GET", JsonExtractor<alertmanager::models::GettableAlerts>));
  endpoints.Get(root + "/api/v2/alerts/groups", maySee,
                to("groups", "GET", JsonExtractor<alertmanager::models::AlertGroups>));
  endpoints.Post(root + "/api/v2/alerts", maySilence, std::bind_front(&VindraAM::PostAlerts, this));

  endpoints.Get(root + "/api/v2/silences", maySee,
                to("silences", "GET", JsonExtractor<alertmanager::models::GettableSilences>));
  endpoints.Get(root + "/api/v2/silence/:SilenceId", maySee, std::bind_front(&VindraAM::GetSilence, this));
  endpoints.Post(root + "/api/v2/silences", maySilence, std::bind_front(&VindraAM::CreateSilence, this));
  endpoints.Delete(root + "/api/v2/silence/:SilenceId", maySilence, std::bind_front(&VindraAM::DeleteSilence, this));
}

response::Response VindraAM::GetSilence(ReqContext& c) const {
  // The id comes back escaped, as Outgoing::Path requires, so it must not be escaped again. A
  // refused id ends the method here.
  std::string id = TRY(Segment(c, ":SilenceId"));
  return WithAMReq(c, "silence", {.Method = "GET", .Path = std::move(id)},
                   JsonExtractor<alertmanager::models::GettableSilence>);
}

response::Response VindraAM::CreateSilence(ReqContext& c) const {
  const auto silence = TRY(request::Bound<alertmanager::models::PostableSilence>(c));
  // The bound record is marshalled anew, so the alert manager gets the record's form of the
  // silence and not the caller's bytes.
  std::string body =
      TRY_OR(json::Marshal(silence), ErrResp(http::StatusInternalServerError, error, "Failed marshal silence"));
  return WithAMReq(c, "silences", {.Method = "POST", .Body = std::move(body), .ContentType = JSONBody},
                   JsonExtractor<definitions::PostSilencesOKBody>);
}

response::Response VindraAM::DeleteSilence(ReqContext& c) const {
  std::string id = TRY(Segment(c, ":SilenceId"));
  // MessageExtractor doesn't look at the content type, so a deletion that is answered with an
  // empty body still succeeds, with an empty message.
  return WithAMReq(c, "silence", {.Method = "DELETE", .Path = std::move(id)}, MessageExtractor);
}

response::Response VindraAM::PostAlerts(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::PostableAlerts>(c));
  // Just the list inside the posted record is sent, without the record around it.
  std::string body = TRY_OR(json::Marshal(posted.PostableAlerts),
                            ErrResp(http::StatusInternalServerError, error, "Failed marshal postable alerts"));
  return WithAMReq(c, "alerts", {.Method = "POST", .Body = std::move(body), .ContentType = JSONBody}, MessageExtractor);
}

response::Response VindraAM::PostAlertingConfig(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::PostableUserConfig>(c));
  const definitions::ReceiverType type = posted.AlertmanagerConfig.ReceiverType();
  // Receivers of a kind that an alert manager can't take are refused here, before the data source
  // is looked up or a request is made.
  if (!Can(type, definitions::ReceiverType::Alertmanager)) {
    return ErrorToResponse(BackendTypeDoesNotMatchPayloadTypeError(Backend::Alertmanager, String(type)));
  }
  // The configuration travels as YAML, unlike silences and alerts. No content type is given below,
  // so WithReq sets no such header.
  std::string body = TRY_OR(yaml::Marshal(posted), ErrResp(http::StatusInternalServerError, error,
                                                           "Failed marshal alert manager configuration "));
  return WithAMReq(c, "config", {.Method = "POST", .Body = std::move(body)}, MessageExtractor);
}

response::Response VindraAM::WithAMReq(const ReqContext& c, std::string_view endpoint, AlertingProxy::Outgoing outgoing,
                                       Extractor extract) const {
  // The shared pointer keeps the data source alive until the proxy is done, even if the cache
  // drops it meanwhile.
  const datasources::DataSourcePtr alertmanager =
      TRY_OR(GetDatasourceByUID(c, services.DataSourceCache, Backend::Alertmanager), ErrorToResponse(error));
  std::string path = TRY_OR(PathOf(*alertmanager, endpoint), ErrResp(http::StatusBadRequest, error));
  // The endpoint's path has no slash at its end, so one is put between:
  // "/alertmanager/api/v2/silence" and "abc" become "/alertmanager/api/v2/silence/abc". With
  // nothing to add, the path stays without a trailing slash.
  if (!outgoing.Path.empty()) {
    path += "/" + outgoing.Path;
  }
  outgoing.Path = std::move(path);
  return proxy.WithReq(c, *alertmanager, std::move(outgoing), extract);
}

}  // namespace lumeris::ngalert::api
