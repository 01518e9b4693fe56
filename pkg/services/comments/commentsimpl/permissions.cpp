/*
 * Decides on comments by handing the question to the dashboard they belong to. A feature toggle
 * must first open the kind of object; a dashboard is then looked up by its uid, an annotation by
 * the dashboard it sits on, and a guardian made for that dashboard and user gives the answer.
 * Objects of any other kind, organizations included, get a no.
 */
#include "pkg/services/comments/commentsimpl/permissions.h"

#include "base/text/numbers.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/guardian/guardian.h"

namespace lumeris::comments {
namespace {

using user::SignedInUser;

/// What a guardian is asked. Its failure is a no.
using Right = Result<bool> (guardian::DashboardGuardian::*)();

class Checker final : public PermissionChecker {
 public:
  explicit Checker(const PermissionSources& sources) : sources(sources) {}

  Result<bool> CheckReadPermissions(const Context& ctx, int64_t orgID, const SignedInUser& user,
                                    std::string_view objectType, std::string_view objectID) override {
    if (IsOpen(objectType, ObjectTypeDashboard, featuremgmt::FlagDashboardComments)) {
      return Has(ctx, orgID, user, {.Uid = std::string(objectID)}, &guardian::DashboardGuardian::CanView);
    }
    // A dashboard whose toggle is off also ends up here, and gets its no because its type doesn't
    // match.
    if (!IsOpen(objectType, ObjectTypeAnnotation, featuremgmt::FlagAnnotationComments)) {
      return false;
    }
    const int64_t dashboardID = DashboardOfAnnotation(ctx, orgID, user, objectID);
    return dashboardID != 0 ? Has(ctx, orgID, user, {.Id = dashboardID}, &guardian::DashboardGuardian::CanView)
                            : Result<bool>(false);
  }

  Result<bool> CheckWritePermissions(const Context& ctx, int64_t orgID, const SignedInUser& user,
                                     std::string_view objectType, std::string_view objectID) override {
    if (IsOpen(objectType, ObjectTypeDashboard, featuremgmt::FlagDashboardComments)) {
      return Has(ctx, orgID, user, {.Uid = std::string(objectID)}, &guardian::DashboardGuardian::CanEdit);
    }
    if (!IsOpen(objectType, ObjectTypeAnnotation, featuremgmt::FlagAnnotationComments)) {
      return false;
    }
    // With access control on, the user needs the right to write dashboard annotations as well as
    // the right to edit the dashboard. With it off, the guardian alone decides.
    if (!sources.AccessControl.IsDisabled() &&
        !TRY(sources.AccessControl.Evaluate(
            ctx, user, {accesscontrol::ActionAnnotationsWrite, accesscontrol::AnnotationsDashboardTypeScope}))) {
      return false;
    }
    const int64_t dashboardID = DashboardOfAnnotation(ctx, orgID, user, objectID);
    // When the dashboard can't be loaded, the answer is a no, whereas reading passes that failure
    // on.
    return dashboardID != 0 &&
           Has(ctx, orgID, user, {.Id = dashboardID}, &guardian::DashboardGuardian::CanEdit).Or(false);
  }

 private:
  bool IsOpen(std::string_view objectType, std::string_view kind, std::string_view toggle) const {
    return objectType == kind && sources.Features.IsEnabled(toggle);
  }

  // Callers name the dashboard by uid or id, and the organization is filled in here for both. A
  // failed lookup is returned as a failure; only the guardian's own failure turns into a no.
  Result<bool> Has(const Context& ctx, int64_t orgID, const SignedInUser& user, models::GetDashboardQuery query,
                   Right right) const {
    query.OrgId = orgID;
    query.WithoutData = true;
    const int64_t id = TRY(sources.Dashboards.GetDashboard(ctx, query)).Id;
    return (*sources.Guardians.New(ctx, id, orgID, user).*right)().Or(false);
  }

  /// 0 when the user can't find the annotation, or it has no dashboard.
  int64_t DashboardOfAnnotation(const Context& ctx, int64_t orgID, const SignedInUser& user,
                                std::string_view objectID) const {
    // Text that isn't a number is treated like the id 0 and ends without a search.
    const int64_t id = text::ParseInt(objectID).Or(0);
    if (id == 0) {
      return 0;
    }
    // The search runs as the user. A failure, no hit and several hits all give 0, so only a single
    // clear match leads to a dashboard.
    const auto found = sources.Annotations.Find(ctx, {.OrgId = orgID, .AnnotationId = id, .SignedInUser = &user});
    return found && found->size() == 1 ? found->front().DashboardId : 0;
  }

  const PermissionSources sources;
};

}  // namespace

std::unique_ptr<PermissionChecker> NewPermissionChecker(const PermissionSources& sources) {
  return std::make_unique<Checker>(sources);
}

}  // namespace lumeris::comments
