/*
 * Gives the fields of the annotation records their names in JSON, and picks the permission scope
 * for an annotation that was found. The names on the right are what readers of the JSON see, so
 * changing one changes the interface even when the C++ field stays as it is.
 */
#include "pkg/services/annotations/models.h"

#include "pkg/services/accesscontrol/scope.h"

namespace lumeris::annotations {

// `Type` and `Title` are the only fields here without a JSON name of their own.
DESCRIBE(Item, FIELD(Id, .json = "id"), FIELD(OrgId, .json = "orgId"), FIELD(UserId, .json = "userId"),
         FIELD(DashboardId, .json = "dashboardId"), FIELD(PanelId, .json = "panelId"), FIELD(Text, .json = "text"),
         FIELD(AlertId, .json = "alertId"), FIELD(PrevState, .json = "prevState"), FIELD(NewState, .json = "newState"),
         FIELD(Epoch, .json = "epoch"), FIELD(EpochEnd, .json = "epochEnd"), FIELD(Created, .json = "created"),
         FIELD(Updated, .json = "updated"), FIELD(Tags, .json = "tags"), FIELD(Data, .json = "data"), FIELD(Type),
         FIELD(Title));

DESCRIBE(ItemDTO, FIELD(Id, .json = "id"), FIELD(AlertId, .json = "alertId"), FIELD(AlertName, .json = "alertName"),
         FIELD(DashboardId, .json = "dashboardId"), FIELD(DashboardUID, .json = "dashboardUID"),
         FIELD(PanelId, .json = "panelId"), FIELD(UserId, .json = "userId"), FIELD(NewState, .json = "newState"),
         FIELD(PrevState, .json = "prevState"), FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"),
         FIELD(Time, .json = "time"), FIELD(TimeEnd, .json = "timeEnd"), FIELD(Text, .json = "text"),
         FIELD(Tags, .json = "tags"), FIELD(Login, .json = "login"), FIELD(Email, .json = "email"),
         FIELD(AvatarUrl, .json = "avatarUrl"), FIELD(Data, .json = "data"));

DESCRIBE(TagsDTO, FIELD(Tag, .json = "tag"), FIELD(Count, .json = "count"));
DESCRIBE(FindTagsResult, FIELD(Tags, .json = "tags"));
DESCRIBE(GetAnnotationTagsResponse, FIELD(Result, .json = "result"));

// Looks at `DashboardId` alone, so it also works before a caller has filled in `DashboardUID`. An
// id of 7 gives the dashboard scope, 0 that of the organisation.
std::string_view ItemDTO::TypeScope() const {
  return DashboardId != 0 ? accesscontrol::AnnotationsDashboardTypeScope
                          : accesscontrol::AnnotationsOrganizationTypeScope;
}

}  // namespace lumeris::annotations
