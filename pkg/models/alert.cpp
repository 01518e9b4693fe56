#include "pkg/models/alert.h"

namespace lumeris::models {

DESCRIBE_AS(AlertStateType, std::string);
DESCRIBE_AS(NoDataOption, std::string);
DESCRIBE_AS(ExecutionErrorOption, std::string);

DESCRIBE(Alert, FIELD(Id), FIELD(Version), FIELD(OrgId), FIELD(DashboardId), FIELD(PanelId), FIELD(Name),
         FIELD(Message), FIELD(Severity), FIELD(State), FIELD(Handler), FIELD(Silenced), FIELD(ExecutionError),
         FIELD(Frequency), FIELD(For), FIELD(EvalData), FIELD(NewStateDate), FIELD(StateChanges), FIELD(Created),
         FIELD(Updated), FIELD(Settings));

DESCRIBE(AlertListItemDTO, FIELD(Id, .json = "id"), FIELD(DashboardId, .json = "dashboardId"),
         FIELD(DashboardUid, .json = "dashboardUid"), FIELD(DashboardSlug, .json = "dashboardSlug"),
         FIELD(PanelId, .json = "panelId"), FIELD(Name, .json = "name"), FIELD(State, .json = "state"),
         FIELD(NewStateDate, .json = "newStateDate"), FIELD(EvalDate, .json = "evalDate"),
         FIELD(EvalData, .json = "evalData"), FIELD(ExecutionError, .json = "executionError"),
         FIELD(Url, .json = "url"));

DESCRIBE(AlertStateInfoDTO, FIELD(Id, .json = "id"), FIELD(DashboardId, .json = "dashboardId"),
         FIELD(PanelId, .json = "panelId"), FIELD(State, .json = "state"), FIELD(NewStateDate, .json = "newStateDate"));

bool AlertStateType::IsValid() const {
  return IsOneOf(AlertStateOK, AlertStateNoData, AlertStatePaused, AlertStatePending, AlertStateAlerting,
                 AlertStateUnknown);
}

bool NoDataOption::IsValid() const {
  return IsOneOf(NoDataSetNoData, NoDataSetAlerting, NoDataKeepState, NoDataSetOK);
}

bool ExecutionErrorOption::IsValid() const {
  return IsOneOf(ExecutionErrorSetAlerting, ExecutionErrorKeepState, ExecutionErrorSetOK);
}

bool Alert::ContainsUpdates(const Alert& other) const {
  const bool textsDiffer = Name != other.Name || Message != other.Message;
  if (Settings.IsZero() || other.Settings.IsZero()) {
    return textsDiffer;
  }
  const std::string ours = TRY_OR(Settings.Encode(), false);
  const std::string theirs = TRY_OR(other.Settings.Encode(), false);
  return textsDiffer || ours != theirs;
}

std::vector<tag::Tag> Alert::GetTagsFromSettings() const {
  std::vector<tag::Tag> tags;
  for (const json::Member& member : Settings.Interface()["alertRuleTags"].Members()) {
    tags.push_back({.Key = std::string(member.Key()), .Value = std::string(member.GetValue().AsString().value_or(""))});
  }
  return tags;
}

}  // namespace lumeris::models
