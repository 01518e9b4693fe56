/*
 * Turns the text of an alerting provisioning file into an AlertingFile in two stages. ParseConfig
 * reads the YAML into the V1 structs, which mirror the file's layout; the MapToModel overloads and
 * the Map helpers then check those values, fill in defaults and build the model types. Work stops
 * at the first failure, and the functions further up put the rule title, contact point name,
 * section or file name before the message. Mapping consumes the V1 tree, since policies, mute
 * times and templates are moved out of it. The caller gets a whole AlertingFile, nothing for an
 * empty document, or an error.
 */
#include "pkg/services/provisioning/alerting/config.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "base/yaml/yaml.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/values/values.h"

namespace lumeris::provisioning::alerting {
namespace {

using ngalert::definitions::EmbeddedContactPoint;
using ngalert::models::AlertQuery;
using ngalert::models::AlertRule;

struct QueryV1 {
  values::StringValue RefID;
  values::StringValue QueryType;
  ngalert::models::RelativeTimeRange RelativeTimeRange;
  values::StringValue DatasourceUID;
  values::JSONValue Model;
};
DESCRIBE(QueryV1, FIELD(RefID, .yaml = "refId"), FIELD(QueryType, .yaml = "queryType"),
         FIELD(RelativeTimeRange, .yaml = "relativeTimeRange"), FIELD(DatasourceUID, .yaml = "datasourceUid"),
         FIELD(Model));

// A rule has no organisation of its own here: it takes that of the group that lists it. For,
// NoDataState and ExecErrState stay text until MapOptions turns them into model values.
struct AlertRuleV1 {
  values::StringValue UID;
  values::StringValue Title;
  values::StringValue Condition;
  std::vector<QueryV1> Data;
  values::StringValue DashboardUID;
  values::Int64Value PanelID;
  values::StringValue NoDataState;
  values::StringValue ExecErrState;
  values::StringValue For;
  values::StringMapValue Annotations;
  values::StringMapValue Labels;
};
DESCRIBE(AlertRuleV1, FIELD(UID), FIELD(Title), FIELD(Condition), FIELD(Data),
         FIELD(DashboardUID, .yaml = "dashboardUid"), FIELD(PanelID, .yaml = "panelId"),
         FIELD(NoDataState, .yaml = "noDataState"), FIELD(ExecErrState, .yaml = "execErrState"), FIELD(For),
         FIELD(Annotations), FIELD(Labels));

struct AlertRuleGroupV1 {
  values::Int64Value OrgID;
  values::StringValue Name;
  values::StringValue Folder;
  values::StringValue Interval;
  std::vector<AlertRuleV1> Rules;
};
DESCRIBE(AlertRuleGroupV1, FIELD(OrgID, .yaml = "orgId"), FIELD(Name), FIELD(Folder), FIELD(Interval), FIELD(Rules));

struct ReceiverV1 {
  values::StringValue UID;
  values::StringValue Type;
  values::JSONValue Settings;
  values::BoolValue DisableResolveMessage;
};
DESCRIBE(ReceiverV1, FIELD(UID), FIELD(Type), FIELD(Settings),
         FIELD(DisableResolveMessage, .yaml = "disableResolveMessage"));

// The name is written once for the whole contact point. Mapping copies it into each receiver,
// because the model's ContactPoint has no field for it.
struct ContactPointV1 {
  values::Int64Value OrgID;
  values::StringValue Name;
  std::vector<ReceiverV1> Receivers;
};
DESCRIBE(ContactPointV1, FIELD(OrgID, .yaml = "orgId"), FIELD(Name), FIELD(Receivers));

/// An entry that says which of an organisation's resources goes.
struct DeletionV1 {
  // One shape serves four lists. Rules and contact points are picked by UID, mute times and
  // templates by Name; the mapping of each list reads just the one it needs and ignores the other.
  values::Int64Value OrgID;
  values::StringValue UID;
  values::StringValue Name;
};
DESCRIBE(DeletionV1, FIELD(OrgID, .yaml = "orgId"), FIELD(UID), FIELD(Name));

/// A resource in the form that the alerting API has for it, with its organisation among its own keys.
template <class Resource>
struct OfOrg {
  values::Int64Value OrgID;
  Resource Content;

  // Splits one mapping between two readers: orgId goes to OrgID, and the rest goes to Content
  // without that key, as the API types are not meant to know it. With no orgId, OrgID keeps its
  // default.
  Result<> ReadYAML(const yaml::Node& node) {
    constexpr std::string_view OrgKey = "orgId";
    if (const yaml::Node* org = node.Find(OrgKey)) {
      TRY(yaml::Read(*org, OrgID));
    }
    return yaml::Read(node.Without({OrgKey}), Content);
  }
};
DESCRIBE_OPAQUE(OfOrg<ngalert::definitions::Route>);
DESCRIBE_OPAQUE(OfOrg<ngalert::definitions::MuteTimeInterval>);
DESCRIBE_OPAQUE(OfOrg<ngalert::definitions::MessageTemplate>);

struct AlertingFileV1 {
  std::vector<AlertRuleGroupV1> Groups;
  std::vector<DeletionV1> DeleteRules;
  std::vector<ContactPointV1> ContactPoints;
  std::vector<DeletionV1> DeleteContactPoints;
  std::vector<OfOrg<ngalert::definitions::Route>> Policies;
  std::vector<values::Int64Value> ResetPolicies;
  std::vector<OfOrg<ngalert::definitions::MuteTimeInterval>> MuteTimes;
  std::vector<DeletionV1> DeleteMuteTimes;
  std::vector<OfOrg<ngalert::definitions::MessageTemplate>> Templates;
  std::vector<DeletionV1> DeleteTemplates;
};
DESCRIBE(AlertingFileV1, FIELD(Groups), FIELD(DeleteRules, .yaml = "deleteRules"),
         FIELD(ContactPoints, .yaml = "contactPoints"), FIELD(DeleteContactPoints, .yaml = "deleteContactPoints"),
         FIELD(Policies), FIELD(ResetPolicies, .yaml = "resetPolicies"), FIELD(MuteTimes, .yaml = "muteTimes"),
         FIELD(DeleteMuteTimes, .yaml = "deleteMuteTimes"), FIELD(Templates),
         FIELD(DeleteTemplates, .yaml = "deleteTemplates"));

std::string Trimmed(const values::StringValue& text) {
  return std::string(text::TrimSpace(text.Value()));
}

// Zero and negative ids fall back to organisation 1, so 0 and -3 both give 1, while 7 stays 7.
int64_t OrgOf(const values::Int64Value& written) {
  return written.Value() > 0 ? written.Value() : 1;
}

/// Only models and settings, which others read, may have lists with empty entries.
Result<> RefuseNullItems(const yaml::Node& node) {
  // Looks at this node first; the loops below then go down through list items and mapping values,
  // so nested lists are reached too.
  TRY(utils::RefuseNullItems(node));
  for (const yaml::Node& item : node.Items()) {
    TRY(RefuseNullItems(item));
  }
  for (const auto& [key, value] : node.Entries()) {
    // The exemption goes by key name at any depth and covers all that lies below the key. An empty
    // entry in a list inside a query's model passes, while one in the data list that holds the
    // query is refused.
    if (key.Text() != "model" && key.Text() != "settings") {
      TRY(RefuseNullItems(value));
    }
  }
  return {};
}

// The model is passed on as JSON text made from its Raw form, not from Value() as the fields
// around it are.
Result<AlertQuery> MapToModel(const QueryV1& query) {
  std::string model = TRY(json::Marshal(query.Model.Raw));
  return AlertQuery{.RefID = query.RefID.Value(),
                    .QueryType = query.QueryType.Value(),
                    .RelativeTimeRange = query.RelativeTimeRange,
                    .DatasourceUID = query.DatasourceUID.Value(),
                    .Model = {std::move(model)}};
}

// Fills in what can fail once the rule has a title and a UID. The caller adds the title to these
// errors, so they need not name the rule.
Result<> MapOptions(const AlertRuleV1& written, AlertRule& rule) {
  rule.For = TRY(ParseMetricsDuration(written.For.Value()));
  const std::string execErrState = Trimmed(written.ExecErrState);
  // Blank text counts as not set, so "  " gives the Alerting state. Other text must be a state
  // name that the parser accepts, or the whole rule fails.
  rule.ExecErrState = execErrState.empty() ? ngalert::models::ExecutionErrorStateAlerting
                                           : TRY(ngalert::models::ErrStateFromString(execErrState));
  const std::string noDataState = Trimmed(written.NoDataState);
  rule.NoDataState = noDataState.empty() ? ngalert::models::NoDataStateNoData
                                         : TRY(ngalert::models::NoDataStateFromString(noDataState));
  // Compared without trimming, so a condition made of spaces gets past this check.
  if (rule.Condition.empty()) {
    return errors::New("no condition set");
  }
  for (const QueryV1& query : written.Data) {
    rule.Data.push_back(TRY(MapToModel(query)));
  }
  // Tested after the loop, so a query that can't be mapped is reported by its own error and this
  // one means that the list was empty.
  return rule.Data.empty() ? errors::New("no data set") : Result<>();
}

// The title is checked before all else because the later errors quote it. A rule titled "CPU" with
// no UID gives "rule 'CPU' failed to parse: no UID set".
Result<AlertRule> MapToModel(const AlertRuleV1& written, int64_t orgID) {
  AlertRule rule{.OrgID = orgID,
                 .Title = written.Title.Value(),
                 .Condition = written.Condition.Value(),
                 .UID = written.UID.Value(),
                 .DashboardUID = written.DashboardUID.Value(),
                 .PanelID = written.PanelID.Value(),
                 .Annotations = {written.Annotations.Raw.begin(), written.Annotations.Raw.end()},
                 .Labels = {written.Labels.Value().begin(), written.Labels.Value().end()}};
  if (rule.Title.empty()) {
    return errors::New("rule has no title set");
  }
  // The conditional keeps MapOptions from running without a UID, and lets both kinds of failure
  // share one wrapping.
  TRY_OR(rule.UID.empty() ? errors::New("no UID set") : MapOptions(written, rule),
         errors::Format("rule '%s' failed to parse: %w", rule.Title, error));
  return rule;
}

Result<AlertRuleGroup> MapToModel(const AlertRuleGroupV1& written) {
  AlertRuleGroup group{.OrgID = OrgOf(written.OrgID), .Name = written.Name.Value(), .Folder = written.Folder.Value()};
  // Trimming is for the test only: a name of spaces is refused, but " ops " is stored with its
  // spaces. The folder below is treated alike.
  if (text::TrimSpace(group.Name).empty()) {
    return errors::New("rule group has no name set");
  }
  group.Interval = TRY(ParseMetricsDuration(written.Interval.Value()));
  if (text::TrimSpace(group.Folder).empty()) {
    return errors::New("rule group has no folder set");
  }
  for (const AlertRuleV1& rule : written.Rules) {
    // Passes the group's organisation after OrgOf has settled it, so that a group and its rules
    // can't differ.
    group.Rules.push_back(TRY(MapToModel(rule, group.OrgID)));
  }
  return group;
}

// UID and type are trimmed before they are tested and stored, so blank text counts as missing. The
// result is marked as coming from a file.
Result<EmbeddedContactPoint> MapToModel(const ReceiverV1& written, const std::string& name,
                                        const setting::NotificationServicesSettings& services) {
  EmbeddedContactPoint receiver{.UID = Trimmed(written.UID),
                                .Name = name,
                                .Type = Trimmed(written.Type),
                                .Settings = simplejson::NewFromAny(written.Settings.Value()),
                                .DisableResolveMessage = written.DisableResolveMessage.Value(),
                                .Provenance = ngalert::models::ProvenanceFile};
  if (receiver.UID.empty()) {
    return errors::New("no uid is set");
  }
  if (receiver.Type.empty()) {
    return errors::New("no type is set");
  }
  // Settings that are present but empty, such as {}, are refused just like absent ones.
  if (written.Settings.Value().Size() == 0) {
    return errors::New("no settings are set");
  }
  // Comes last, so that the plain omissions above are reported in their own words before the check
  // that depends on the receiver type and the services' settings.
  TRY(receiver.Valid(services));
  return receiver;
}

Result<ContactPoint> MapToModel(const ContactPointV1& written, const setting::NotificationServicesSettings& services) {
  const std::string name = Trimmed(written.Name);
  if (name.empty()) {
    return errors::New("no name is set");
  }
  ContactPoint contactPoint{.OrgID = OrgOf(written.OrgID)};
  for (const ReceiverV1& receiver : written.Receivers) {
    // The name goes before the receiver's error, as in "ops: no type is set", since that error
    // alone doesn't tell which contact point is meant.
    contactPoint.ContactPoints.push_back(
        TRY_OR(MapToModel(receiver, name, services), errors::Format("%s: %w", name, error)));
  }
  return contactPoint;
}

Result<> MapRules(const AlertingFileV1& written, AlertingFile& file) {
  for (const AlertRuleGroupV1& group : written.Groups) {
    file.Groups.push_back(TRY(MapToModel(group)));
  }
  for (const DeletionV1& deletion : written.DeleteRules) {
    // RuleDelete declares UID before OrgID, the reverse of DeleteContactPoint. Designated
    // initialisers must follow the order of declaration, so the two can't be written alike.
    file.DeleteRules.push_back({.UID = deletion.UID.Value(), .OrgID = OrgOf(deletion.OrgID)});
  }
  return {};
}

Result<> MapContactPoints(const AlertingFileV1& written, AlertingFile& file,
                          const setting::NotificationServicesSettings& services) {
  for (const DeletionV1& deletion : written.DeleteContactPoints) {
    file.DeleteContactPoints.push_back({.OrgID = OrgOf(deletion.OrgID), .UID = deletion.UID.Value()});
  }
  for (const ContactPointV1& contactPoint : written.ContactPoints) {
    file.ContactPoints.push_back(TRY(MapToModel(contactPoint, services)));
  }
  return {};
}

// Has no checks of its own and so can't fail, unlike its siblings. It takes the tree as mutable to
// move the routes out; their Content must not be read afterwards.
void MapPolicies(AlertingFileV1& written, AlertingFile& file) {
  for (auto& policy : written.Policies) {
    file.Policies.push_back({.OrgID = OrgOf(policy.OrgID), .Policy = std::move(policy.Content)});
  }
  for (const values::Int64Value& orgID : written.ResetPolicies) {
    // Not passed through OrgOf: a 0 stays 0 here, while a policy with orgId 0 goes to organisation
    // 1.
    file.ResetPolicies.push_back(orgID.Value());
  }
}

// Works for types that have OrgID followed by Name. The entry is added before its name is tested,
// so on failure the list ends with a nameless one; MapToModel then drops the whole file.
template <class Deletion>
Result<> MapNamed(const std::vector<DeletionV1>& written, std::vector<Deletion>& deletions,
                  const std::string& complaint) {
  for (const DeletionV1& deletion : written) {
    deletions.push_back({.OrgID = OrgOf(deletion.OrgID), .Name = Trimmed(deletion.Name)});
    if (deletions.back().Name.empty()) {
      return errors::New(complaint);
    }
  }
  return {};
}

Result<> MapMuteTimes(AlertingFileV1& written, AlertingFile& file) {
  for (auto& muteTime : written.MuteTimes) {
    // Must come before the move below, which empties the content that is checked.
    TRY(muteTime.Content.Validate());
    file.MuteTimes.push_back({.OrgID = OrgOf(muteTime.OrgID), .MuteTime = std::move(muteTime.Content)});
  }
  return MapNamed(written.DeleteMuteTimes, file.DeleteMuteTimes, "delete mute time missing name");
}

Result<> MapTemplates(AlertingFileV1& written, AlertingFile& file) {
  for (auto& each : written.Templates) {
    file.Templates.push_back({.OrgID = OrgOf(each.OrgID), .Data = std::move(each.Content)});
  }
  return MapNamed(written.DeleteTemplates, file.DeleteTemplates, "delete template missing name");
}

// Takes the tree by value because the helpers move parts out of it. The result is built in a
// local, so a failure in a late section returns none of the earlier ones.
Result<AlertingFile> MapToModel(AlertingFileV1 written, const setting::NotificationServicesSettings& services) {
  AlertingFile file;
  TRY_OR(MapRules(written, file), errors::Format("failure parsing rules: %w", error));
  TRY_OR(MapContactPoints(written, file, services), errors::Format("failure parsing contact points: %w", error));
  MapPolicies(written, file);
  TRY_OR(MapMuteTimes(written, file), errors::Format("failure parsing mute times: %w", error));
  TRY_OR(MapTemplates(written, file), errors::Format("failure parsing templates: %w", error));
  return file;
}

Result<std::optional<AlertingFileV1>> ParseConfig(std::string_view text) {
  const yaml::Node document = TRY(yaml::Parse(text));
  // An empty document is no error: the empty optional tells the caller that there is nothing to
  // apply.
  if (document.IsNull()) {
    return std::nullopt;
  }
  // Runs on the nodes, where an empty entry can still be told apart. Once read into a struct, it
  // would look like an item with no keys set.
  TRY(RefuseNullItems(document));
  AlertingFileV1 file;
  TRY(yaml::Read(document, file));
  return file;
}

}  // namespace

// Shared through the header, so that other code can word a parse failure the same way.
Error ParseFailure(std::string_view name, const Error& cause) {
  return errors::Format("failure to parse file %s: %w", name, cause);
}

Result<std::optional<AlertingFile>> ParseAlertingFile(std::string_view name, std::string_view text,
                                                      const setting::NotificationServicesSettings& services) {
  std::optional<AlertingFileV1> written = TRY_OR(ParseConfig(text), ParseFailure(name, error));
  if (!written) {
    return std::nullopt;
  }
  // Says "map" where the step above says "parse", which tells bad values from text that could not
  // be read.
  AlertingFile file =
      TRY_OR(MapToModel(std::move(*written), services), errors::Format("failure to map file %s: %w", name, error));
  file.Filename = name;
  return file;
}

}  // namespace lumeris::provisioning::alerting
