/*
 * Serves the HTTP endpoints by which programs read and change notification policies, contact
 * points, templates, mute timings and alert rules. A handler reads the body and the path, calls
 * the service in charge with the caller's organisation, and maps known errors to statuses. Changes
 * to policies, contact points, templates and mute timings share one stored configuration per
 * organisation, so they go through `DespiteConflicts`, which queues them and repeats those that
 * lost a race. Changes to alert rules call their service directly and report a version conflict to
 * the client.
 */
#include "pkg/services/ngalert/api/provisioning/provisioning.h"

#include <algorithm>
#include <functional>

#include "base/tasks/wait.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/unchecked_body.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/provisioning/alert_rules.h"
#include "pkg/services/ngalert/provisioning/contact_points.h"
#include "pkg/services/ngalert/provisioning/errors.h"
#include "pkg/services/ngalert/provisioning/mute_timings.h"
#include "pkg/services/ngalert/provisioning/notification_policies.h"
#include "pkg/services/ngalert/provisioning/templates.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/services/ngalert/store/rules.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::EmbeddedContactPoint;
using definitions::MessageTemplate;
using definitions::ProvisionedAlertRule;
using lumeris::models::ReqContext;
using models::ProvenanceAPI;
using provisioning::InvalidObjectSpecError;
using provisioning::ObjectNotFoundError;
using request::Param;

response::NormalResponse NoContent() {
  return response::Respond(http::StatusNoContent, "");
}

response::NormalResponse NotFound() {
  return response::Respond(http::StatusNotFound, "");
}

}  // namespace

// Binds paths and methods to the handlers. Reads and writes ask for different actions, so a new
// route has to take the guard that fits what its handler does.
void ProvisioningAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const accesscontrol::Middleware authorize(services.AccessControl);
  const Endpoints endpoints(routes, services.Metrics);
  const web::Handler mayRead = authorize(middleware::RequireOrgAdmin, accesscontrol::ActionAlertingProvisioningRead);
  const web::Handler mayWrite = authorize(middleware::RequireOrgAdmin, accesscontrol::ActionAlertingProvisioningWrite);
  // The bound handlers keep `this`, so this object must live as long as the routes are served.
  const auto to = [this](auto handler) { return std::bind_front(handler, this); };

  endpoints.Get("/api/v1/provisioning/policies", mayRead, to(&ProvisioningAPI::GetPolicyTree));
  endpoints.Put("/api/v1/provisioning/policies", mayWrite, to(&ProvisioningAPI::PutPolicyTree));
  endpoints.Delete("/api/v1/provisioning/policies", mayWrite, to(&ProvisioningAPI::ResetPolicyTree));

  endpoints.Get("/api/v1/provisioning/contact-points", mayRead, to(&ProvisioningAPI::GetContactPoints));
  endpoints.Post("/api/v1/provisioning/contact-points", mayWrite, to(&ProvisioningAPI::PostContactPoint));
  endpoints.Put("/api/v1/provisioning/contact-points/:UID", mayWrite, to(&ProvisioningAPI::PutContactPoint));
  endpoints.Delete("/api/v1/provisioning/contact-points/:UID", mayWrite, to(&ProvisioningAPI::DeleteContactPoint));

  endpoints.Get("/api/v1/provisioning/templates", mayRead, to(&ProvisioningAPI::GetTemplates));
  endpoints.Get("/api/v1/provisioning/templates/:name", mayRead, to(&ProvisioningAPI::GetTemplate));
  endpoints.Put("/api/v1/provisioning/templates/:name", mayWrite, to(&ProvisioningAPI::PutTemplate));
  endpoints.Delete("/api/v1/provisioning/templates/:name", mayWrite, to(&ProvisioningAPI::DeleteTemplate));

  endpoints.Get("/api/v1/provisioning/mute-timings", mayRead, to(&ProvisioningAPI::GetMuteTimings));
  endpoints.Get("/api/v1/provisioning/mute-timings/:name", mayRead, to(&ProvisioningAPI::GetMuteTiming));
  endpoints.Post("/api/v1/provisioning/mute-timings", mayWrite, to(&ProvisioningAPI::PostMuteTiming));
  endpoints.Put("/api/v1/provisioning/mute-timings/:name", mayWrite, to(&ProvisioningAPI::PutMuteTiming));
  endpoints.Delete("/api/v1/provisioning/mute-timings/:name", mayWrite, to(&ProvisioningAPI::DeleteMuteTiming));

  endpoints.Get("/api/v1/provisioning/alert-rules/:UID", mayRead, to(&ProvisioningAPI::GetAlertRule));
  endpoints.Post("/api/v1/provisioning/alert-rules", mayWrite, to(&ProvisioningAPI::PostAlertRule));
  endpoints.Put("/api/v1/provisioning/alert-rules/:UID", mayWrite, to(&ProvisioningAPI::PutAlertRule));
  endpoints.Delete("/api/v1/provisioning/alert-rules/:UID", mayWrite, to(&ProvisioningAPI::DeleteAlertRule));
  // A group has no UID of its own: folder and group name together identify it. The handlers look
  // these parameters up by the same names, `:FolderUID` and `:Group`.
  endpoints.Get("/api/v1/provisioning/folder/:FolderUID/rule-groups/:Group", mayRead,
                to(&ProvisioningAPI::GetAlertRuleGroup));
  endpoints.Put("/api/v1/provisioning/folder/:FolderUID/rule-groups/:Group", mayWrite,
                to(&ProvisioningAPI::PutAlertRuleGroup));
}

// Runs `change` again as long as its save meets a configuration that somebody else has stored
// since it was read. The lock keeps the requests of this server apart; the repetition covers other
// servers and requests that went on without a turn. The guard lives until the function returns, so
// a turn spans all attempts.
template <class Change>
std::invoke_result_t<Change> ProvisioningAPI::DespiteConflicts(const ReqContext& c, const Change& change) const {
  // A turn that does not come is no failure: its holder may hang on a dead connection to the database.
  const Result<tasks::Mutex::Guard> turn = turns.Lock(c.Ctx().WithTimeout(longestWait), c.OrgID);
  // Without a pause now and then, a server that is further from the database would find no time for its changes.
  if (turn && ++turnsTaken % 32 == 0) {
    // Sleeps while still holding the turn, or the next request of the organisation would fill the
    // pause. The counter is shared by all organisations: turns 32, 64, 96 and so on pause, whoever
    // takes them. Requests without a turn are not counted, and an overflow keeps the rhythm, as 32
    // divides the range of the counter.
    TRY(tasks::Sleep(c.Ctx(), 100ms));
  }
  // A failed lock is ignored above, even if it failed because the client has left. This check ends
  // such a request before it changes anything.
  TRY(c.Ctx().Check());
  while (true) {
    auto changed = change();
    // Nothing but a conflict leads to another attempt. Success and other errors go back to the
    // handler, which picks the status.
    if (!changed.Is(store::ErrConfigurationHashMismatch)) {
      return changed;
    }
  }
}

// `TRY_OR` leaves the handler with its second argument if the call fails. The list given to
// `Failed` names the errors that get a status of their own, here 404 for an organisation without a
// configuration.
response::Response ProvisioningAPI::GetPolicyTree(ReqContext& c) const {
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Policies.GetPolicyTree(c.Ctx(), c.OrgID),
                               Failed(error, {{store::ErrAlertmanagerConfigurationNotFound, http::StatusNotFound}})));
}

response::Response ProvisioningAPI::PutPolicyTree(ReqContext& c) const {
  const auto tree = TRY(UncheckedBody<definitions::Route>(c));
  // The tree is captured by reference and is const, so a repeated attempt sends the same one.
  TRY_OR(DespiteConflicts(c, [&] { return services.Policies.UpdatePolicyTree(c.Ctx(), c.OrgID, tree, ProvenanceAPI); }),
         Failed(error, {{store::ErrAlertmanagerConfigurationNotFound, http::StatusNotFound},
                        {InvalidObjectSpecError, http::StatusBadRequest}}));
  return Accepted("policies updated");
}

// Answers with the tree that the reset returns, so the client sees what is in force now. A missing
// configuration is not in a list here and therefore doesn't become a 404 as it does in
// `GetPolicyTree`.
response::Response ProvisioningAPI::ResetPolicyTree(ReqContext& c) const {
  return response::JSON(
      http::StatusAccepted,
      TRY_OR(DespiteConflicts(c, [&] { return services.Policies.ResetPolicyTree(c.Ctx(), c.OrgID); }), Failed(error)));
}

response::Response ProvisioningAPI::GetContactPoints(ReqContext& c) const {
  return response::JSON(
      http::StatusOK,
      TRY_OR(services.ContactPoints.GetContactPoints(c.Ctx(), c.OrgID, c.Query("name")), Failed(error)));
}

response::Response ProvisioningAPI::PostContactPoint(ReqContext& c) const {
  // Const, because `create` may run several times and must find the same contact point each time.
  // The answer shows what the service returns, not the posted body.
  const auto posted = TRY(request::Bound<EmbeddedContactPoint>(c));
  const auto create = [&] {
    return services.ContactPoints.CreateContactPoint(c.Ctx(), c.OrgID, posted, ProvenanceAPI);
  };
  return response::JSON(
      http::StatusAccepted,
      TRY_OR(DespiteConflicts(c, create), Failed(error, {{InvalidObjectSpecError, http::StatusBadRequest}})));
}

response::Response ProvisioningAPI::PutContactPoint(ReqContext& c) const {
  auto posted = TRY(request::Bound<EmbeddedContactPoint>(c));
  // The UID of the path replaces that of the body: a PUT to `contact-points/p` with the uid
  // `other` changes `p`.
  posted.UID = Param(c, ":UID");
  TRY_OR(
      DespiteConflicts(
          c, [&] { return services.ContactPoints.UpdateContactPoint(c.Ctx(), c.OrgID, posted, ProvenanceAPI); }),
      Failed(error, {{InvalidObjectSpecError, http::StatusBadRequest}, {ObjectNotFoundError, http::StatusNotFound}}));
  return Accepted("contactpoint updated");
}

response::Response ProvisioningAPI::DeleteContactPoint(ReqContext& c) const {
  TRY_OR(DespiteConflicts(
             c, [&] { return services.ContactPoints.DeleteContactPoint(c.Ctx(), c.OrgID, Param(c, ":UID")); }),
         Failed(error));
  return Accepted("contactpoint deleted");
}

response::Response ProvisioningAPI::GetTemplates(ReqContext& c) const {
  std::vector<MessageTemplate> shown;
  // Provenance is left unset in the list, whereas the answer of `PutTemplate` comes from the
  // service and may carry it.
  for (const auto& [name, text] : TRY_OR(services.Templates.GetTemplates(c.Ctx(), c.OrgID), Failed(error))) {
    shown.push_back({name, text});
  }
  return response::JSON(http::StatusOK, shown);
}

response::Response ProvisioningAPI::GetTemplate(ReqContext& c) const {
  // Reads the templates of the whole organisation and picks one. The map needs a name, since
  // `found` points into it.
  const std::map<std::string, std::string> templates =
      TRY_OR(services.Templates.GetTemplates(c.Ctx(), c.OrgID), Failed(error));
  const auto found = templates.find(Param(c, ":name"));
  return found != templates.end() ? response::JSON(http::StatusOK, MessageTemplate{found->first, found->second})
                                  : NotFound();
}

response::Response ProvisioningAPI::PutTemplate(ReqContext& c) const {
  auto content = TRY(request::Bound<definitions::MessageTemplateContent>(c));
  // The text is moved here, outside the change that may be repeated. Inside it, a second attempt
  // would find an empty template.
  const MessageTemplate posted{Param(c, ":name"), std::move(content.Template), ProvenanceAPI};
  return response::JSON(
      http::StatusAccepted,
      TRY_OR(DespiteConflicts(c, [&] { return services.Templates.SetTemplate(c.Ctx(), c.OrgID, posted); }),
             Failed(error, {{InvalidObjectSpecError, http::StatusBadRequest}})));
}

response::Response ProvisioningAPI::DeleteTemplate(ReqContext& c) const {
  TRY_OR(DespiteConflicts(c, [&] { return services.Templates.DeleteTemplate(c.Ctx(), c.OrgID, Param(c, ":name")); }),
         Failed(error));
  return NoContent();
}

response::Response ProvisioningAPI::GetMuteTimings(ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY_OR(services.MuteTimings.GetMuteTimings(c.Ctx(), c.OrgID), Failed(error)));
}

response::Response ProvisioningAPI::GetMuteTiming(ReqContext& c) const {
  const std::vector<definitions::MuteTimeInterval> timings =
      TRY_OR(services.MuteTimings.GetMuteTimings(c.Ctx(), c.OrgID), Failed(error));
  // Names must match exactly, including case: `Night` doesn't find `night`.
  const auto found = std::ranges::find(timings, Param(c, ":name"), &definitions::MuteTimeInterval::Name);
  return found != timings.end() ? response::JSON(http::StatusOK, *found) : NotFound();
}

response::Response ProvisioningAPI::PostMuteTiming(ReqContext& c) const {
  auto timing = TRY(UncheckedBody<definitions::MuteTimeInterval>(c));
  // Overwrites a provenance sent by the client. It is set before the save, so the stored timing
  // and the answer agree.
  timing.Provenance = ProvenanceAPI;
  TRY_OR(DespiteConflicts(c, [&] { return services.MuteTimings.CreateMuteTiming(c.Ctx(), timing, c.OrgID); }),
         Failed(error, {{InvalidObjectSpecError, http::StatusBadRequest}}));
  return response::JSON(http::StatusCreated, timing);
}

response::Response ProvisioningAPI::PutMuteTiming(ReqContext& c) const {
  auto timing = TRY(UncheckedBody<definitions::MuteTimeInterval>(c));
  // The name of the path wins, so a body can't rename a timing and may leave its name out.
  timing.Name = Param(c, ":name");
  timing.Provenance = ProvenanceAPI;
  // A missing timing is no error to the service but a false result. It thus passes `TRY_OR` and is
  // turned into a 404 below.
  const bool isThere =
      TRY_OR(DespiteConflicts(c, [&] { return services.MuteTimings.UpdateMuteTiming(c.Ctx(), timing, c.OrgID); }),
             Failed(error, {{InvalidObjectSpecError, http::StatusBadRequest}}));
  return isThere ? response::JSON(http::StatusAccepted, timing) : NotFound();
}

response::Response ProvisioningAPI::DeleteMuteTiming(ReqContext& c) const {
  TRY_OR(
      DespiteConflicts(c, [&] { return services.MuteTimings.DeleteMuteTiming(c.Ctx(), Param(c, ":name"), c.OrgID); }),
      Failed(error));
  return NoContent();
}

response::Response ProvisioningAPI::GetAlertRule(ReqContext& c) const {
  const provisioning::ProvisionedRule found =
      TRY_OR(services.AlertRules.GetAlertRule(c.Ctx(), c.OrgID, Param(c, ":UID")), Failed(error));
  return response::JSON(http::StatusOK, definitions::NewAlertRule(found.Rule, found.Provenance));
}

response::Response ProvisioningAPI::PostAlertRule(ReqContext& c) const {
  auto posted = TRY(request::Bound<ProvisionedAlertRule>(c));
  // The organisation comes from the signed-in caller, whatever the body claims: `orgID` 7 sent by
  // a caller of organisation 1 is stored as 1.
  posted.OrgID = c.OrgID;
  // Not wrapped in `DespiteConflicts`: a version conflict reaches the client as 409, and it is up
  // to the client to try again. An exhausted quota gives 403.
  const models::AlertRule created =
      TRY_OR(services.AlertRules.CreateAlertRule(c.Ctx(), posted.UpstreamModel(), ProvenanceAPI, c.UserID),
             Failed(error, {{models::ErrAlertRuleInvalid, http::StatusBadRequest},
                            {store::ErrVersionConflict, http::StatusConflict},
                            {models::ErrQuotaExceeded, http::StatusForbidden}}));
  return response::JSON(http::StatusCreated, definitions::NewAlertRule(created, ProvenanceAPI));
}

response::Response ProvisioningAPI::PutAlertRule(ReqContext& c) const {
  auto posted = TRY(request::Bound<ProvisionedAlertRule>(c));
  posted.OrgID = c.OrgID;
  posted.UID = Param(c, ":UID");
  // A missing rule gets the empty 404 of `NotFound`, and the remaining errors go through `Failed`.
  const models::AlertRule updated = TRY_OR(
      services.AlertRules.UpdateAlertRule(c.Ctx(), posted.UpstreamModel(), ProvenanceAPI),
      error.Is(models::ErrAlertRuleMissing) ? NotFound()
                                            : Failed(error, {{models::ErrAlertRuleInvalid, http::StatusBadRequest},
                                                             {store::ErrVersionConflict, http::StatusConflict}}));
  return response::JSON(http::StatusOK, definitions::NewAlertRule(updated, ProvenanceAPI));
}

response::Response ProvisioningAPI::DeleteAlertRule(ReqContext& c) const {
  TRY_OR(services.AlertRules.DeleteAlertRule(c.Ctx(), c.OrgID, Param(c, ":UID"), ProvenanceAPI), Failed(error));
  return NoContent();
}

response::Response ProvisioningAPI::GetAlertRuleGroup(ReqContext& c) const {
  const models::AlertRuleGroup group =
      TRY_OR(services.AlertRules.GetRuleGroup(c.Ctx(), c.OrgID, Param(c, ":FolderUID"), Param(c, ":Group")),
             Failed(error, {{store::ErrRuleGroupMissing, http::StatusNotFound}}));
  return response::JSON(http::StatusOK, definitions::NewAlertRuleGroupFromModel(group));
}

response::Response ProvisioningAPI::PutAlertRuleGroup(ReqContext& c) const {
  auto group = TRY(request::Bound<definitions::AlertRuleGroup>(c));
  // Folder and title of the path replace those of the body before the conversion, so a request
  // can't write to another group than the one it addresses.
  group.FolderUID = Param(c, ":FolderUID");
  group.Title = Param(c, ":Group");
  TRY_OR(services.AlertRules.ReplaceRuleGroup(c.Ctx(), c.OrgID, group.ToModel(), c.UserID, ProvenanceAPI),
         Failed(error, {{models::ErrAlertRuleInvalid, http::StatusBadRequest},
                        {store::ErrVersionConflict, http::StatusConflict}}));
  // Echoes the request with the folder and title set above; the group is not read again. Rules
  // that are stored but were not sent are therefore absent from the answer.
  return response::JSON(http::StatusOK, group);
}

}  // namespace lumeris::ngalert::api
