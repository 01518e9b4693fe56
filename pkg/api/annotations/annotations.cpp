/*
 * Serves the HTTP routes that list, create, change and delete annotations. A request first passes
 * a route guard; the handler then binds the body, translates a dashboard UID to an id or loads the
 * stored annotation where it needs one, checks the rights on the dashboard, and only then calls
 * the repository. Helpers return either a value or a finished answer, and TRY ends the handler
 * with that answer. An annotation with a dashboard id of 0 belongs to the whole organisation, and
 * this distinction decides which permission applies. Guards on a single annotation rely on a scope
 * resolver that is registered together with the routes.
 */
#include "pkg/api/annotations/annotations.h"

#include <set>

#include "base/text/strings.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/guardian/guardian.h"

namespace lumeris::api {
namespace {

using annotations::Item;
using annotations::ItemDTO;

constexpr std::string_view InvalidDashboardUID = "Invalid dashboard UID in annotation request";
constexpr std::string_view SaveFailed = "Failed to save annotation";
constexpr std::string_view SaveGraphiteFailed = "Failed to save Graphite annotation";
constexpr std::string_view UpdateFailed = "Failed to update annotation";

// Fields that the request leaves out keep these defaults, so a `DashboardId` of 0 means that no
// dashboard was named by id.
struct PostAnnotationsCmd {
  int64_t DashboardId = 0;
  std::string DashboardUID;
  int64_t PanelId = 0;
  int64_t Time = 0;
  int64_t TimeEnd = 0;
  std::string Text;
  std::vector<std::string> Tags;
  simplejson::Json Data;
};
DESCRIBE(PostAnnotationsCmd, FIELD(DashboardId, .json = "dashboardId"), FIELD(DashboardUID, .json = "dashboardUID"),
         FIELD(PanelId, .json = "panelId"), FIELD(Time, .json = "time"), FIELD(TimeEnd, .json = "timeEnd"),
         FIELD(Text, .json = "text"), FIELD(Tags, .json = "tags"), FIELD(Data, .json = "data"));

struct PostGraphiteAnnotationsCmd {
  int64_t When = 0;  ///< Unix seconds.
  std::string What;
  std::string Data;
  // Kept as raw JSON because clients may send either a text or a list; `GraphiteTags` sorts that
  // out.
  json::Value Tags;
};
DESCRIBE(PostGraphiteAnnotationsCmd, FIELD(When, .json = "when"), FIELD(What, .json = "what"),
         FIELD(Data, .json = "data"), FIELD(Tags, .json = "tags"));

struct UpdateAnnotationsCmd {
  int64_t Id = 0;  ///< Clients send it, but the one in the path holds.
  int64_t Time = 0;
  int64_t TimeEnd = 0;
  std::string Text;
  // Optional, so that a patch can tell tags that were left out, which keeps the stored ones, from
  // an empty list, which removes them.
  std::optional<std::vector<std::string>> Tags;
};
DESCRIBE(UpdateAnnotationsCmd, FIELD(Id, .json = "id"), FIELD(Time, .json = "time"), FIELD(TimeEnd, .json = "timeEnd"),
         FIELD(Text, .json = "text"), FIELD(Tags, .json = "tags"));

struct MassDeleteAnnotationsCmd {
  int64_t DashboardId = 0;
  int64_t PanelId = 0;
  int64_t AnnotationId = 0;
  std::string DashboardUID;
};
DESCRIBE(MassDeleteAnnotationsCmd, FIELD(DashboardId, .json = "dashboardId"), FIELD(PanelId, .json = "panelId"),
         FIELD(AnnotationId, .json = "annotationId"), FIELD(DashboardUID, .json = "dashboardUID"));

response::Response Added(std::string_view message, int64_t id) {
  return response::JSON(http::StatusOK, json::Value::Object({{"message", message}, {"id", id}}));
}

/// A text with spaces between the tags, or a list of texts.
Result<std::vector<std::string>> GraphiteTags(const json::Value& tags) {
  if (const auto written = tags.AsString()) {
    // For example, "deploy web" becomes the two tags "deploy" and "web".
    return text::Split(*written, " ");
  }
  if (!tags.IsArray()) {
    return errors::New("unsupported tags format");
  }
  std::vector<std::string> texts;
  for (const json::Value& tag : tags.Items()) {
    const auto written = tag.AsString();
    // One item that isn't a text refuses the whole list; nothing is skipped or converted.
    if (!written) {
      return errors::New("tag should be a string");
    }
    texts.emplace_back(*written);
  }
  return texts;
}

Result<std::optional<ItemDTO>> Find(const Context& ctx, annotations::Repository& annotations,
                                    const user::SignedInUser& user, int64_t id) {
  // The repository doesn't filter by an id of 0.
  if (id == 0) {
    return std::optional<ItemDTO>();
  }
  // The search is bound to the user's organisation, so an annotation of another one counts as not
  // found. An id matches one annotation at most, hence the first result is enough.
  std::vector<ItemDTO> found =
      TRY(annotations.Find(ctx, {.OrgId = user.OrgID, .AnnotationId = id, .SignedInUser = &user}));
  return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

/// The address of its author's picture.
std::string AvatarUrlOf(const setting::Cfg& cfg, const ItemDTO& annotation) {
  // Without an email the address stays empty instead of pointing to a picture made from an empty
  // text.
  return annotation.Email.empty() ? "" : dtos::GetGravatarUrl(cfg, annotation.Email);
}

/// Without access control, who may write annotations that belong to no dashboard.
bool MayWriteForOrg(const models::ReqContext& c) {
  return c.IsZephrinAdmin || c.HasUserRole(roletype::RoleEditor);
}

}  // namespace

// Turns a scope that names an annotation by id into the scope of its type, so that a permission
// granted on a type also covers the single annotation. The returned function keeps a reference to
// the repository, which must outlive the access control service that holds the function.
accesscontrol::ScopeAttributeResolver AnnotationTypeScopeResolver(annotations::Repository& annotations) {
  return [&annotations](const Context& ctx, int64_t orgID,
                        const std::string& scope) -> Result<std::vector<std::string>> {
    const int64_t id = TRY(accesscontrol::ParseScopeID(scope));
    // The lookup only has to learn the type, so it runs as a made-up user who may read every
    // dashboard and annotation of this organisation. Whether the requester has access is decided
    // afterwards, against the scope returned here. With the requester's own rights, an annotation
    // hidden from them could not be resolved at all.
    const user::SignedInUser reader{
        .OrgID = orgID,
        .Permissions = {{orgID, user::ScopesByAction{{std::string(dashboards::ActionDashboardsRead), {"dashboards:*"}},
                                                     {std::string(accesscontrol::ActionAnnotationsRead),
                                                      {std::string(accesscontrol::AnnotationsAllScope)}}}}}};
    const Result<std::optional<ItemDTO>> found = Find(ctx, annotations, reader, id);
    // A failed search and a missing annotation end in the same error, so the caller can't tell
    // them apart.
    if (!found || !*found) {
      return errors::New("could not resolve annotation type");
    }
    return std::vector{std::string((*found)->TypeScope())};
  };
}

void AnnotationsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;
  using middleware::RequireSignedIn;
  using routing::Wrap;
  // The guards made by `mayOnOne` name an annotation by the id in the path. Without this resolver,
  // permissions given by annotation type would not match them.
  services.AccessControl.RegisterScopeAttributeResolver(AnnotationScopeProvider.GetResourceScope(""),
                                                        AnnotationTypeScopeResolver(services.Annotations));
  // Each guard has two sides: the middleware named first applies while access control is disabled,
  // the action and its scope while it is enabled.
  const Middleware authorize(services.AccessControl);
  const web::Handler mayRead = authorize(RequireSignedIn, ActionAnnotationsRead);
  const auto mayOnOne = [&](std::string_view action) {
    return authorize(RequireSignedIn, {action, AnnotationByURLParamScope});
  };

  const auto addRoutes = [&](routing::RouteRegister& annotations) {
    annotations.Get("", mayRead, Wrap(this, &AnnotationsAPI::GetAnnotations));
    annotations.Post("/mass-delete", authorize(middleware::RequireOrgAdmin, ActionAnnotationsDelete),
                     Wrap(this, &AnnotationsAPI::MassDeleteAnnotations));
    // Only the action is checked here, since the body decides whether the annotation belongs to a
    // dashboard or to the organisation. `PostAnnotation` checks the matching scope once it knows.
    annotations.Post("/", authorize(RequireSignedIn, ActionAnnotationsCreate),
                     Wrap(this, &AnnotationsAPI::PostAnnotation));
    annotations.Get("/:annotationId", mayOnOne(ActionAnnotationsRead), Wrap(this, &AnnotationsAPI::GetAnnotationByID));
    annotations.Delete("/:annotationId", mayOnOne(ActionAnnotationsDelete),
                       Wrap(this, &AnnotationsAPI::DeleteAnnotationByID));
    annotations.Put("/:annotationId", mayOnOne(ActionAnnotationsWrite), Wrap(this, &AnnotationsAPI::UpdateAnnotation));
    annotations.Patch("/:annotationId", mayOnOne(ActionAnnotationsWrite), Wrap(this, &AnnotationsAPI::PatchAnnotation));
    // A Graphite annotation always belongs to the organisation, so its scope can be demanded here
    // and the handler needs no further check.
    annotations.Post(
        "/graphite",
        authorize(middleware::RequireEditorRole, {ActionAnnotationsCreate, AnnotationsOrganizationTypeScope}),
        Wrap(this, &AnnotationsAPI::PostGraphiteAnnotation));
    annotations.Get("/tags", mayRead, Wrap(this, &AnnotationsAPI::GetAnnotationTags));
  };
  routes.Group("/api/annotations", addRoutes, RequireSignedIn);
}

response::Response AnnotationsAPI::GetAnnotations(models::ReqContext& c) const {
  annotations::ItemQuery query{.OrgId = c.OrgID,
                               .From = c.QueryInt64("from"),
                               .To = c.QueryInt64("to"),
                               .UserId = c.QueryInt64("userId"),
                               .AlertId = c.QueryInt64("alertId"),
                               .DashboardId = c.QueryInt64("dashboardId"),
                               .PanelId = c.QueryInt64("panelId"),
                               .Tags = c.QueryStrings("tags"),
                               .Type = c.Query("type"),
                               .MatchAny = c.QueryBool("matchAny"),
                               .SignedInUser = &c.User(),
                               .Limit = c.QueryInt64("limit")};
  // A known UID overrides the `dashboardId` of the query; an empty one leaves it alone and counts
  // as known.
  const bool isKnown = TRY(TranslateUID(c, c.Query("dashboardUID"), query.DashboardId));
  // Going on with an unknown UID would drop that filter and could list annotations of other
  // dashboards. With the feature on, the search does go on, with whatever `dashboardId` the query
  // gave.
  if (!isKnown && !services.Features.IsEnabled(featuremgmt::FlagDashboardsFromStorage)) {
    return response::Error(http::StatusBadRequest, InvalidDashboardUID, dashboards::ErrDashboardNotFound);
  }

  std::vector<ItemDTO> found =
      TRY_OR(services.Annotations.Find(c.Ctx(), query), response::For(error, "Failed to get annotations"));
  const std::map<int64_t, std::string> uids = DashboardUIDsOf(c, found);
  for (ItemDTO& annotation : found) {
    annotation.AvatarUrl = AvatarUrlOf(services.Cfg, annotation);
    // Annotations without a dashboard, or whose dashboard wasn't found, keep the UID that they
    // came with.
    if (const auto uid = uids.find(annotation.DashboardId); uid != uids.end()) {
      annotation.DashboardUID = uid->second;
    }
  }
  return response::JSON(http::StatusOK, found);
}

std::map<int64_t, std::string> AnnotationsAPI::DashboardUIDsOf(const models::ReqContext& c,
                                                               const std::vector<ItemDTO>& annotations) const {
  // Many annotations share a dashboard, so the set asks for each id once. For example, dashboard
  // ids 4, 0, 4 and 7 leave 4 and 7, as 0 stands for no dashboard.
  std::set<int64_t> ids;
  for (const ItemDTO& annotation : annotations) {
    ids.insert(annotation.DashboardId);
  }
  ids.erase(0);
  std::map<int64_t, std::string> uids;
  // Nothing to look up. It also avoids a query whose list of ids is empty and so names no
  // dashboard.
  if (ids.empty()) {
    return uids;
  }
  const dashboards::GetDashboardsQuery query{.DashboardIds = {ids.begin(), ids.end()}, .WithoutData = true};
  // A failed lookup counts as no dashboards: the list is still answered, only without these UIDs.
  for (models::Dashboard& dashboard : services.Dashboards.GetDashboards(c.Ctx(), query).Or({})) {
    // The query names no organisation, so dashboards of others are dropped here.
    if (dashboard.OrgId == c.OrgID) {
      uids.emplace(dashboard.Id, std::move(dashboard.Uid));
    }
  }
  return uids;
}

response::Response AnnotationsAPI::PostAnnotation(models::ReqContext& c) const {
  auto command = TRY(request::Bound<PostAnnotationsCmd>(c));
  // With a known UID the id is replaced. With an unknown UID and a `dashboardId` of 5, the request
  // goes on with 5; with an unknown UID and no id it ends below, unless the feature is on.
  const bool isKnown = TRY(TranslateUID(c, command.DashboardUID, command.DashboardId));
  // Otherwise a note for a dashboard that is gone would become one for the whole organisation.
  if (!isKnown && command.DashboardId == 0 && !services.Features.IsEnabled(featuremgmt::FlagDashboardsFromStorage)) {
    return response::Error(http::StatusBadRequest, InvalidDashboardUID, dashboards::ErrDashboardNotFound);
  }
  // Comes after the translation, because the rights depend on the final dashboard id, and before
  // the check of the text, so that someone without rights gets the refusal first.
  TRY(DashboardGuardianResponse(CanCreateAnnotation(c, command.DashboardId)));
  if (command.Text.empty()) {
    return response::Error(http::StatusBadRequest, SaveFailed, errors::New("text field should not be empty"));
  }
  // The text, tags and data are moved out of the command, so nothing after this may read them.
  const Item saved = TRY_OR(services.Annotations.Save(c.Ctx(), {.OrgId = c.OrgID,
                                                                .UserId = c.UserID,
                                                                .DashboardId = command.DashboardId,
                                                                .PanelId = command.PanelId,
                                                                .Text = std::move(command.Text),
                                                                .Epoch = command.Time,
                                                                .EpochEnd = command.TimeEnd,
                                                                .Tags = std::move(command.Tags),
                                                                .Data = std::move(command.Data)}),
                            response::ErrOrFallback(http::StatusInternalServerError, SaveFailed, error));
  return Added("Annotation added", saved.Id);
}

response::Response AnnotationsAPI::PostGraphiteAnnotation(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<PostGraphiteAnnotationsCmd>(c));
  int64_t epoch = 0;
  // Clients send seconds, while annotations are stored in milliseconds: 1700000000 becomes
  // 1700000000000. A plain multiplication of a huge value would overflow a signed integer, which
  // is undefined, so such a value is answered with 400.
  if (__builtin_mul_overflow(command.When, 1000, &epoch)) {
    return response::Error(http::StatusBadRequest, request::BadRequestData, errors::New("when is out of range"));
  }
  if (command.What.empty()) {
    return response::Error(http::StatusBadRequest, SaveGraphiteFailed, errors::New("what field should not be empty"));
  }
  const std::vector<std::string> tags =
      TRY_OR(GraphiteTags(command.Tags), response::Error(http::StatusBadRequest, SaveGraphiteFailed, error));
  // "deploy" with the data "v2" gives two lines; without data there is no trailing line break.
  const std::string note = command.Data.empty() ? command.What : text::Concat(command.What, "\n", command.Data);
  const Item saved =
      TRY_OR(services.Annotations.Save(
                 c.Ctx(), {.OrgId = c.OrgID, .UserId = c.UserID, .Text = note, .Epoch = epoch, .Tags = tags}),
             response::ErrOrFallback(http::StatusInternalServerError, SaveGraphiteFailed, error));
  return Added("Graphite annotation added", saved.Id);
}

response::Response AnnotationsAPI::UpdateAnnotation(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<UpdateAnnotationsCmd>(c));
  const int64_t id = TRY(request::IDParam(c, ":annotationId"));
  // The stored annotation is needed for its dashboard, which decides who may change it. A missing
  // one ends here with 404, before any check of rights.
  const ItemDTO stored = TRY(FindAnnotationByID(c, id));
  TRY(DashboardGuardianResponse(CanSaveAnnotation(c, stored)));
  // Unlike a patch, this passes the values on as they were sent: a text or time that the body
  // leaves out goes in as empty or 0, not as the stored value. Tags stay optional, so the
  // repository can see whether they were sent.
  TRY_OR(services.Annotations.Update(c.Ctx(), {.Id = id,
                                               .OrgId = c.OrgID,
                                               .UserId = c.UserID,
                                               .Text = command.Text,
                                               .Epoch = command.Time,
                                               .EpochEnd = command.TimeEnd,
                                               .Tags = command.Tags}),
         response::ErrOrFallback(http::StatusInternalServerError, UpdateFailed, error));
  return response::Success("Annotation updated");
}

response::Response AnnotationsAPI::PatchAnnotation(models::ReqContext& c) const {
  const auto changes = TRY(request::Bound<UpdateAnnotationsCmd>(c));
  const int64_t id = TRY(request::IDParam(c, ":annotationId"));
  const ItemDTO stored = TRY(FindAnnotationByID(c, id));
  TRY(DashboardGuardianResponse(CanSaveAnnotation(c, stored)));
  // An empty text and times of 0 or less mean "keep". With a stored range of 1000 to 2000, a patch
  // that sends only a time of 1500 gives 1500 to 2000. Consequently a patch can't empty the text,
  // whereas an empty list of tags does replace the stored one.
  TRY_OR(services.Annotations.Update(c.Ctx(), {.Id = id,
                                               .OrgId = c.OrgID,
                                               .UserId = c.UserID,
                                               .Text = changes.Text.empty() ? stored.Text : changes.Text,
                                               .Epoch = changes.Time > 0 ? changes.Time : stored.Time,
                                               .EpochEnd = changes.TimeEnd > 0 ? changes.TimeEnd : stored.TimeEnd,
                                               .Tags = changes.Tags.value_or(stored.Tags)}),
         response::ErrOrFallback(http::StatusInternalServerError, UpdateFailed, error));
  return response::Success("Annotation patched");
}

response::Response AnnotationsAPI::MassDeleteAnnotations(models::ReqContext& c) const {
  auto command = TRY(request::Bound<MassDeleteAnnotationsCmd>(c));
  // Whether the UID was known is deliberately not looked at: an unknown one leaves the id as the
  // body gave it, and the checks below decide on that.
  TRY(TranslateUID(c, command.DashboardUID, command.DashboardId));
  // Otherwise a request for a dashboard that is gone would delete the annotations of the whole organisation.
  if (command.DashboardId == 0 && command.AnnotationId == 0) {
    return response::Error(http::StatusBadRequest, request::BadRequestData,
                           errors::New("a dashboard or an annotation is required for mass delete"));
  }
  // Either both are given or neither. Annotation 5 alone passes, and so do dashboard 3 with panel
  // 2; dashboard 3 alone is refused, as it would otherwise reach all its panels.
  if ((command.DashboardId == 0) != (command.PanelId == 0)) {
    return response::Error(http::StatusBadRequest, request::BadRequestData,
                           errors::New("DashboardId and PanelId are both required for mass delete"));
  }

  // Without access control the route is open to administrators alone.
  if (!services.AccessControl.IsDisabled()) {
    // When an annotation is named, the rights are checked on the dashboard it is stored under, not
    // on the one in the body, which may be a different one.
    const int64_t dashboardID =
        command.AnnotationId != 0 ? TRY(FindAnnotationByID(c, command.AnnotationId)).DashboardId : command.DashboardId;
    TRY(DashboardGuardianResponse(CanMassDeleteAnnotations(c, dashboardID)));
  }
  TRY_OR(services.Annotations.Delete(c.Ctx(), {.OrgId = c.OrgID,
                                               .Id = command.AnnotationId,
                                               .DashboardId = command.DashboardId,
                                               .PanelId = command.PanelId}),
         response::For(error, "Failed to delete annotations"));
  return response::Success("Annotations deleted");
}

response::Response AnnotationsAPI::GetAnnotationByID(models::ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":annotationId"));
  ItemDTO annotation = TRY(FindAnnotationByID(c, id));
  annotation.AvatarUrl = AvatarUrlOf(services.Cfg, annotation);
  return response::JSON(http::StatusOK, annotation);
}

response::Response AnnotationsAPI::DeleteAnnotationByID(models::ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":annotationId"));
  const ItemDTO stored = TRY(FindAnnotationByID(c, id));
  // Deleting takes the same rights as changing. The guard of the route has already checked the
  // delete action; this adds the rights on the dashboard.
  TRY(DashboardGuardianResponse(CanSaveAnnotation(c, stored)));
  TRY_OR(services.Annotations.Delete(c.Ctx(), {.OrgId = c.OrgID, .Id = id}),
         response::For(error, "Failed to delete annotation"));
  return response::Success("Annotation deleted");
}

response::Response AnnotationsAPI::GetAnnotationTags(models::ReqContext& c) const {
  // Bound to the requester's organisation. No single annotation is touched, so no dashboard is
  // checked.
  const annotations::TagsQuery query{.OrgID = c.OrgID, .Tag = c.Query("tag"), .Limit = c.QueryInt64("limit")};
  annotations::FindTagsResult found =
      TRY_OR(services.Annotations.FindTags(c.Ctx(), query), response::For(error, "Failed to find annotation tags"));
  return response::JSON(http::StatusOK, annotations::GetAnnotationTagsResponse{std::move(found)});
}

// Gives the annotation or a ready answer, 404 for a missing one, so callers can pass it straight
// to TRY. The search runs as the requester, unlike the one of the scope resolver.
response::OrAnswer<ItemDTO> AnnotationsAPI::FindAnnotationByID(const models::ReqContext& c, int64_t id) const {
  std::optional<ItemDTO> found =
      TRY_OR(Find(c.Ctx(), services.Annotations, c.User(), id), response::For(error, "Failed to find annotation"));
  if (!found) {
    return response::Error(http::StatusNotFound, "Annotation not found");
  }
  return std::move(*found);
}

// True means that `id` can be used: it was set from the UID, or there was no UID and it stays as
// it was. False means that no such dashboard exists in this organisation, and `id` is unchanged;
// each caller decides what follows. Other failures become an answer.
response::OrAnswer<bool> AnnotationsAPI::TranslateUID(const models::ReqContext& c, const std::string& uid,
                                                      int64_t& id) const {
  if (uid.empty()) {
    return true;
  }
  const Result<models::Dashboard> found =
      services.Dashboards.GetDashboard(c.Ctx(), {.Uid = uid, .OrgId = c.OrgID, .WithoutData = true});
  // Has to come before the general error handling below, which would turn an unknown UID into a
  // final answer.
  if (found.Is(dashboards::ErrDashboardNotFound)) {
    return false;
  }
  id = TRY_OR(found, response::For(error, "Failed to get dashboard")).Id;
  return true;
}

Result<bool> AnnotationsAPI::CanSaveAnnotation(const models::ReqContext& c, const ItemDTO& annotation) const {
  if (annotation.DashboardId != 0) {
    return CanEditDashboard(c, annotation.DashboardId);
  }
  // For annotations of the organisation, the route guard has already evaluated the action on this
  // very annotation when access control is enabled. Only when it is disabled does the role have to
  // decide here.
  return !services.AccessControl.IsDisabled() || MayWriteForOrg(c);
}

Result<bool> AnnotationsAPI::CanCreateAnnotation(const models::ReqContext& c, int64_t dashboardID) const {
  using namespace accesscontrol;
  // The route checked the action without a scope, so the organisation scope is evaluated here.
  if (dashboardID == 0) {
    return services.AccessControl.IsDisabled()
               ? Result<bool>(MayWriteForOrg(c))
               : services.AccessControl.Evaluate(c.Ctx(), c,
                                                 {ActionAnnotationsCreate, AnnotationsOrganizationTypeScope});
  }
  // With access control enabled, both must hold: the permission to create annotations on
  // dashboards, and the right to edit this one. When it is disabled, the evaluation is skipped and
  // the right to edit decides alone.
  if (!services.AccessControl.IsDisabled() &&
      !TRY(services.AccessControl.Evaluate(c.Ctx(), c, {ActionAnnotationsCreate, AnnotationsDashboardTypeScope}))) {
    return false;
  }
  return CanEditDashboard(c, dashboardID);
}

// Evaluates permissions without asking whether access control is enabled, so it must be called
// only when it is, as `MassDeleteAnnotations` does.
Result<bool> AnnotationsAPI::CanMassDeleteAnnotations(const models::ReqContext& c, int64_t dashboardID) const {
  using namespace accesscontrol;
  const std::string_view type = dashboardID != 0 ? AnnotationsDashboardTypeScope : AnnotationsOrganizationTypeScope;
  if (!TRY(services.AccessControl.Evaluate(c.Ctx(), c, {ActionAnnotationsDelete, type}))) {
    return false;
  }
  // For the organisation, the permission evaluated above is enough, as there is no dashboard to
  // ask about.
  return dashboardID != 0 ? CanEditDashboard(c, dashboardID) : Result<bool>(true);
}

// Expects a real dashboard id; callers handle 0 themselves. An error from the guardian is passed
// on as an error and isn't turned into a plain "no".
Result<bool> AnnotationsAPI::CanEditDashboard(const models::ReqContext& c, int64_t dashboardID) const {
  return services.Guardians.New(c.Ctx(), dashboardID, c.OrgID, c)->CanEdit();
}

}  // namespace lumeris::api
