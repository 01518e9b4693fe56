/*
 * Answers requests about the alert manager of the caller's organisation, taken from the request's
 * context. Reads and saves of the configuration go through the MultiOrgAlertmanager, while status,
 * alerts, silences and the return to the default go to the organisation's own Alertmanager,
 * obtained through AlertmanagerFor. Route guards decide first; some handlers check again where the
 * answer depends on a finer permission or on the body. Errors become statuses in NotApplied for
 * saves, in AlertmanagerFor for the lookup, and in short tables within the handlers for the rest.
 */
#include "pkg/services/ngalert/api/alertmanager/alertmanager.h"

#include <algorithm>
#include <functional>

#include "alertmanager/silence/silences.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/checks.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/ngalert/api/alertmanager/provenance_guard.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/unchecked_body.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/store/alert_configurations.h"

namespace lumeris::ngalert::api {
namespace {

using accesscontrol::FallbackOrgAdminOrEditor;
using alertmanager::silence::ErrNotFound;
using definitions::Backend;
using lumeris::models::ReqContext;

// Lets a handler answer with a status other than that of response::Success, such as the 202 of a
// saved configuration.
response::NormalResponse Message(int status, std::string_view message) {
  return response::JSON(status, json::Value::Object({{"message", message}}));
}

// A flag missing from the query counts as true, so a plain request gets active, silenced and
// inhibited alerts alike, and "silenced=false" leaves the silenced ones out. GetAlerts and
// GetAlertGroups share this reading.
notifier::AlertsQuery QueryOf(const ReqContext& c) {
  return {.Active = c.QueryBoolWithDefault("active", true),
          .Silenced = c.QueryBoolWithDefault("silenced", true),
          .Inhibited = c.QueryBoolWithDefault("inhibited", true),
          .Filter = c.QueryStrings("filter"),
          .Receiver = c.Query("receiver")};
}

// Sorts the errors of a save. The three typed errors blame the posted configuration and give 400
// with their own text. What is left goes through the table: 404 if the organisation has no alert
// manager, 409 while it isn't ready.
response::NormalResponse NotApplied(const Error& error) {
  const bool isRefused = error.As<ProvisionedError>() != nullptr ||
                         error.As<notifier::UnknownReceiverError>() != nullptr ||
                         error.As<notifier::AlertmanagerConfigRejectedError>() != nullptr;
  return isRefused ? ErrResp(http::StatusBadRequest, error)
                   : Failed(error, {{notifier::ErrOrgAlertmanagerMissing, http::StatusNotFound},
                                    {notifier::ErrOrgAlertmanagerNotReady, http::StatusConflict}});
}

/// Whoever knows a webhook's address can post there. So only those who may change contact points see where these send.
template <class Receiver>
void HideAddresses(accesscontrol::AccessControl& accessControl, const ReqContext& c, std::vector<Receiver>& receivers) {
  // Asked here and not in the route's guard, because both routes that end here can admit callers
  // who may read contact points but not change them.
  const accesscontrol::AccessCheck hasAccess = HasAccess(accessControl, c);
  if (hasAccess(FallbackOrgAdminOrEditor, accesscontrol::ActionAlertingNotificationsWrite)) {
    return;
  }
  // Works in place on the receivers of the answer. Of the settings "url" and "username" just
  // "username" is left, and whoever posts that back is refused, since a webhook without an address
  // can't be built.
  for (Receiver& receiver : receivers) {
    for (auto& contactPoint : receiver.ZephrinManagedReceivers) {
      contactPoint.Settings = contactPoint.Settings.DeepCopy();  // A status shares them with the running configuration.
      // If only the path were gone, a configuration that comes back would be accepted, and its alerts would be lost.
      contactPoint.Settings.Del("url");
      contactPoint.Settings.Del("kafkaRestProxy");
    }
  }
}

}  // namespace

// Gives the routes their guards. `authorize` takes a guard by role, the fallback without access
// control, and the permission that counts with it. The handlers hold `this`, so the object must
// outlive the routes.
void AlertmanagerAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  using middleware::RequireEditorRole;
  using middleware::RequireSignedIn;
  const Middleware authorize(services.AccessControl);
  const Endpoints endpoints(routes, services.Metrics);

  // Several routes share these two guards, so a change here reaches them all: mayWrite covers
  // saving, deleting and testing, maySeeReceivers covers the status and the receivers.
  const web::Handler mayWrite = authorize(RequireEditorRole, ActionAlertingNotificationsWrite);
  const web::Handler maySeeReceivers = authorize(RequireSignedIn, ActionAlertingNotificationsRead);
  endpoints.Get("/api/alertmanager/zephrin/config/api/v1/alerts",
                authorize(RequireEditorRole, ActionAlertingNotificationsRead),
                std::bind_front(&AlertmanagerAPI::GetConfiguration, this));
  endpoints.Post("/api/alertmanager/zephrin/config/api/v1/alerts", mayWrite,
                 std::bind_front(&AlertmanagerAPI::PostConfiguration, this));
  endpoints.Delete("/api/alertmanager/zephrin/config/api/v1/alerts", mayWrite,
                   std::bind_front(&AlertmanagerAPI::DeleteConfiguration, this));
  endpoints.Get("/api/alertmanager/zephrin/api/v2/status", maySeeReceivers,
                std::bind_front(&AlertmanagerAPI::GetStatus, this));
  endpoints.Get("/api/alertmanager/zephrin/config/api/v1/receivers", maySeeReceivers,
                std::bind_front(&AlertmanagerAPI::GetReceivers, this));
  endpoints.Post("/api/alertmanager/zephrin/config/api/v1/receivers/test", mayWrite,
                 std::bind_front(&AlertmanagerAPI::PostTestReceivers, this));

  // Alerts and silences hang on another permission than contact points, so someone can be allowed
  // to see the one without the other.
  const web::Handler maySee = authorize(RequireSignedIn, ActionAlertingInstanceRead);
  endpoints.Get("/api/alertmanager/zephrin/api/v2/alerts", maySee, std::bind_front(&AlertmanagerAPI::GetAlerts, this));
  endpoints.Get("/api/alertmanager/zephrin/api/v2/alerts/groups", maySee,
                std::bind_front(&AlertmanagerAPI::GetAlertGroups, this));

  endpoints.Get("/api/alertmanager/zephrin/api/v2/silences", maySee,
                std::bind_front(&AlertmanagerAPI::GetSilences, this));
  endpoints.Get("/api/alertmanager/zephrin/api/v2/silence/:SilenceId", maySee,
                std::bind_front(&AlertmanagerAPI::GetSilence, this));
  // Whether a silence is new or changed is known only once the body is parsed. So the guard lets
  // through whoever has either permission, and PostSilence asks for the right one.
  endpoints.Post("/api/alertmanager/zephrin/api/v2/silences",
                 authorize(RequireEditorRole, EvalAny(ActionAlertingInstanceCreate, ActionAlertingInstanceWrite)),
                 std::bind_front(&AlertmanagerAPI::PostSilence, this));
  endpoints.Delete("/api/alertmanager/zephrin/api/v2/silence/:SilenceId",
                   authorize(RequireEditorRole, ActionAlertingInstanceWrite),
                   std::bind_front(&AlertmanagerAPI::DeleteSilence, this));
}

// Doesn't go through AlertmanagerFor, so what decides here is whether a configuration is stored
// (404 if not), not whether the organisation has a running alert manager.
response::Response AlertmanagerAPI::GetConfiguration(ReqContext& c) const {
  definitions::GettableUserConfig config = TRY_OR(services.Alertmanagers.GetAlertmanagerConfiguration(c.Ctx(), c.OrgID),
                                                  error.Is(store::ErrAlertmanagerConfigurationNotFound)
                                                      ? ErrResp(http::StatusNotFound, error)
                                                      : ErrResp(http::StatusInternalServerError, error, error.Text()));
  HideAddresses(services.AccessControl, c, config.AlertmanagerConfig.Receivers);
  return response::JSON(http::StatusOK, config);
}

// Checks the parsed body step by step: a route must be there, the receivers must fit this backend,
// and then the configuration is applied. ProvenanceGuard goes along as a callback, because it has
// to compare with the configuration that is current during the save and may be called again if
// that changes meanwhile.
response::Response AlertmanagerAPI::PostConfiguration(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::PostableUserConfig>(c));
  // The client gets the same "bad request data" as for a body that can't be parsed; the missing
  // route is named in the error behind it.
  if (!posted.AlertmanagerConfig.Route) {
    return response::Error(http::StatusBadRequest, request::BadRequestData, errors::New("no route provided in config"));
  }
  const definitions::ReceiverType type = posted.AlertmanagerConfig.ReceiverType();
  // Receivers with "webhook_configs", for example, give the type "alertmanager", which doesn't go
  // with the backend "zephrin" and ends here.
  if (!Can(type, definitions::ReceiverType::Zephrin)) {
    return ErrorToResponse(BackendTypeDoesNotMatchPayloadTypeError(Backend::Zephrin, String(type)));
  }
  TRY_OR(services.Alertmanagers.ApplyAlertmanagerConfiguration(c.Ctx(), c.OrgID, posted, ProvenanceGuard),
         NotApplied(error));
  return Message(http::StatusAccepted, "configuration created");
}

// Deleting means going back: the default is saved and applied, so the organisation isn't left
// without a configuration.
response::Response AlertmanagerAPI::DeleteConfiguration(ReqContext& c) const {
  const auto alertmanager = TRY(AlertmanagerFor(c));
  TRY_OR(
      alertmanager->SaveAndApplyDefaultConfig(c.Ctx()),
      ErrResp(http::StatusInternalServerError, error, "failed to save and apply default Alertmanager configuration"));
  return Message(http::StatusAccepted, "configuration deleted; the default is applied");
}

// Hides settings by what the caller may do: without the permission to read contact points they go
// entirely, and with it but without the one to write just the addresses go.
response::Response AlertmanagerAPI::GetStatus(ReqContext& c) const {
  definitions::GettableStatus status = TRY(AlertmanagerFor(c))->GetStatus();
  const accesscontrol::AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  // Without access control the route admits whoever is signed in, so a Viewer gets this far; the
  // fallback here asks for an administrator or Editor.
  if (!hasAccess(FallbackOrgAdminOrEditor, accesscontrol::ActionAlertingNotificationsRead)) {
    for (definitions::PostableApiReceiver& receiver : status.Config.Receivers) {
      for (definitions::PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
        // Puts a new object in place of the old one instead of emptying it, because the running
        // configuration shares the old one.
        contactPoint.Settings = simplejson::New();
      }
    }
  }
  HideAddresses(services.AccessControl, c, status.Config.Receivers);
  return response::JSON(http::StatusOK, status);
}

response::Response AlertmanagerAPI::GetReceivers(ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY(AlertmanagerFor(c))->GetReceivers());
}

// Tells a faulty query (400) from alerts that can't be had at the moment (503), so a client knows
// whether it makes sense to ask again unchanged.
response::Response AlertmanagerAPI::GetAlerts(ReqContext& c) const {
  const auto alertmanager = TRY(AlertmanagerFor(c));
  return response::JSON(http::StatusOK,
                        TRY_OR(alertmanager->GetAlerts(c.Ctx(), QueryOf(c)),
                               Failed(error, {{notifier::ErrAlertsQueryBadRequest, http::StatusBadRequest},
                                              {notifier::ErrAlertsQueryUnavailable, http::StatusServiceUnavailable}})));
}

// Takes the same query as GetAlerts but has its own error for a faulty one, for example the
// receiver "(", which is no regular expression.
response::Response AlertmanagerAPI::GetAlertGroups(ReqContext& c) const {
  const auto alertmanager = TRY(AlertmanagerFor(c));
  return response::JSON(http::StatusOK,
                        TRY_OR(alertmanager->GetAlertGroups(c.Ctx(), QueryOf(c)),
                               Failed(error, {{notifier::ErrAlertGroupsQueryBadRequest, http::StatusBadRequest}})));
}

response::Response AlertmanagerAPI::GetSilences(ReqContext& c) const {
  const auto alertmanager = TRY(AlertmanagerFor(c));
  return response::JSON(http::StatusOK,
                        TRY_OR(alertmanager->ListSilences(c.Ctx(), c.QueryStrings("filter")),
                               Failed(error, {{notifier::ErrSilencesListBadRequest, http::StatusBadRequest}})));
}

// The name given to Param keeps the colon that it has in the route; the two spellings must agree.
response::Response AlertmanagerAPI::GetSilence(ReqContext& c) const {
  const auto alertmanager = TRY(AlertmanagerFor(c));
  return response::JSON(http::StatusOK, TRY_OR(alertmanager->GetSilence(request::Param(c, ":SilenceId")),
                                               Failed(error, {{ErrNotFound, http::StatusNotFound}})));
}

// Creates a silence, or changes one if the body has an ID. The permission has to be checked before
// CreateSilence, which is one call for both cases.
response::Response AlertmanagerAPI::PostSilence(ReqContext& c) const {
  const auto silence = TRY(UncheckedBody<alertmanager::models::PostableSilence>(c));
  TRY_OR(silence.Validate(), ErrResp(http::StatusBadRequest, error, "silence failed validation"));
  const auto alertmanager = TRY(AlertmanagerFor(c));
  // Without an ID the caller needs the permission to create, with one the permission to write.
  // Whoever may only create passes the route but gets 401 here for an update.
  const bool isNew = silence.ID.empty();
  const accesscontrol::AccessCheck hasAccess = HasAccess(services.AccessControl, c);
  if (!hasAccess(FallbackOrgAdminOrEditor,
                 isNew ? accesscontrol::ActionAlertingInstanceCreate : accesscontrol::ActionAlertingInstanceWrite)) {
    return ErrResp(http::StatusUnauthorized,
                   errors::Format("user is not authorized to %s silences", isNew ? "create" : "update"));
  }
  // The ID may differ from the one posted: a change can expire the old silence and make a new one,
  // so the client has to go on with the ID in the answer.
  const std::string id = TRY_OR(alertmanager->CreateSilence(c.Ctx(), silence),
                                response::For(error, errors::Format("failed to create silence: %w", error).Text(),
                                              {{ErrNotFound, http::StatusNotFound, {}},
                                               {notifier::ErrSilenceCreateBadRequest, http::StatusBadRequest, {}}}));
  return response::JSON(http::StatusAccepted, definitions::PostSilencesOKBody{id});
}

// The silence can still be read afterwards, as an expired one.
response::Response AlertmanagerAPI::DeleteSilence(ReqContext& c) const {
  const auto alertmanager = TRY(AlertmanagerFor(c));
  TRY_OR(alertmanager->DeleteSilence(request::Param(c, ":SilenceId")),
         Failed(error, {{ErrNotFound, http::StatusNotFound}}));
  return response::Success("silence deleted");
}

// A failed lookup is already a finished answer, so handlers just pass it on with TRY: 404 if the
// organisation has no alert manager, 409 if it isn't ready. The shared pointer keeps the alert
// manager alive until the handler is done, even if its owner lets go of it meanwhile.
response::OrAnswer<std::shared_ptr<notifier::Alertmanager>> AlertmanagerAPI::AlertmanagerFor(
    const ReqContext& c) const {
  return TRY_OR(services.Alertmanagers.AlertmanagerFor(c.OrgID),
                response::For(error, "unable to obtain org's Alertmanager",
                              {{notifier::ErrOrgAlertmanagerMissing, http::StatusNotFound, {}},
                               {notifier::ErrOrgAlertmanagerNotReady, http::StatusConflict, {}}}));
}

}  // namespace lumeris::ngalert::api
