/*
 * Gives the provisioned resources their JSON form and converts rules and groups to and from the
 * models. Provenance goes only outwards in these conversions: it is added when a model is shown
 * and dropped when one is made. A contact point depends on its type, by which the channel factory
 * judges the settings and the catalogue tells which of them are secret. Valid has to run before
 * ExtractSecrets, which removes part of what Valid looks at.
 */
#include "pkg/services/ngalert/definitions/provisioning.h"

#include <algorithm>

#include "alertmanager/textform/keys.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/services/ngalert/notifier/catalogue/catalogue.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"

namespace lumeris::ngalert::definitions {

DESCRIBE(ProvisionedAlertRule, FIELD(ID, .json = "id"), FIELD(UID, .json = "uid"), FIELD(OrgID, .json = "orgID"),
         FIELD(FolderUID, .json = "folderUID"), FIELD(RuleGroup, .json = "ruleGroup"), FIELD(Title, .json = "title"),
         FIELD(Condition, .json = "condition"), FIELD(Data, .json = "data"), FIELD(Updated, .json = "updated"),
         FIELD(NoDataState, .json = "noDataState"), FIELD(ExecErrState, .json = "execErrState"),
         FIELD(For, .json = "for"), FIELD(Annotations, .json = "annotations,omitempty"),
         FIELD(Labels, .json = "labels,omitempty"), FIELD(Provenance, .json = "provenance,omitempty"));
// The folder's key is "folderUid" here but "folderUID" in a rule. Clients see both spellings, so
// making them alike would break one of the two forms.
DESCRIBE(AlertRuleGroup, FIELD(Title, .json = "title"), FIELD(FolderUID, .json = "folderUid"),
         FIELD(Interval, .json = "interval"), FIELD(Rules, .json = "rules"));
DESCRIBE(EmbeddedContactPoint, FIELD(UID, .json = "uid"), FIELD(Name, .json = "name"), FIELD(Type, .json = "type"),
         FIELD(Settings, .json = "settings"), FIELD(DisableResolveMessage, .json = "disableResolveMessage"),
         FIELD(Provenance, .json = "provenance,omitempty"));
DESCRIBE(MuteTimeInterval, EMBEDDED(alertmanager::config::MuteTimeInterval), KEY_IF_SET(Provenance, "provenance"));
DESCRIBE(MessageTemplate, KEY(Name, "name"), KEY(Template, "template"), KEY_IF_SET(Provenance, "provenance"));
DESCRIBE(MessageTemplateContent, FIELD(Template, .json = "template"));

// The model has no place for the provenance, so a caller that needs it must take it from this rule
// separately.
models::AlertRule ProvisionedAlertRule::UpstreamModel() const {
  return {.ID = ID,
          .OrgID = OrgID,
          .Title = Title,
          .Condition = Condition,
          .Data = Data,
          .Updated = Updated,
          .UID = UID,
          .NamespaceUID = FolderUID,
          .RuleGroup = RuleGroup,
          .NoDataState = NoDataState,
          .ExecErrState = ExecErrState,
          .For = For,
          .Annotations = {Annotations.begin(), Annotations.end()},
          .Labels = {Labels.begin(), Labels.end()}};
}

ProvisionedAlertRule NewAlertRule(const models::AlertRule& rule, const models::Provenance& provenance) {
  return {.ID = rule.ID,
          .UID = rule.UID,
          .OrgID = rule.OrgID,
          .FolderUID = rule.NamespaceUID,
          .RuleGroup = rule.RuleGroup,
          .Title = rule.Title,
          .Condition = rule.Condition,
          .Data = rule.Data,
          .Updated = rule.Updated,
          .NoDataState = rule.NoDataState,
          .ExecErrState = rule.ExecErrState,
          .For = rule.For,
          .Annotations = {rule.Annotations.begin(), rule.Annotations.end()},
          .Labels = {rule.Labels.begin(), rule.Labels.end()},
          .Provenance = provenance};
}

// The group's provenance keeps its default, and those of the rules are lost. Going to the model
// and back therefore doesn't preserve them.
models::AlertRuleGroup AlertRuleGroup::ToModel() const {
  models::AlertRuleGroup group{.Title = Title, .FolderUID = FolderUID, .Interval = Interval};
  std::ranges::transform(Rules, std::back_inserter(group.Rules), &ProvisionedAlertRule::UpstreamModel);
  return group;
}

AlertRuleGroup NewAlertRuleGroupFromModel(const models::AlertRuleGroup& group) {
  AlertRuleGroup shown{.Title = group.Title, .FolderUID = group.FolderUID, .Interval = group.Interval};
  for (const models::AlertRule& rule : group.Rules) {
    // A group has one provenance, which every rule in it is shown with.
    shown.Rules.push_back(NewAlertRule(rule, group.Provenance));
  }
  return shown;
}

Result<> EmbeddedContactPoint::Valid(const setting::NotificationServicesSettings& services) const {
  if (Type.empty()) {
    return errors::New("type should not be an empty string");
  }
  if (Settings.IsZero()) {
    return errors::New("settings should not be empty");
  }
  const channels::FactoryFunc factory = channels::Factory(Type);
  if (factory == nullptr) {
    return errors::Format("unknown type '%s'", Type);
  }
  // The secure options are still plain texts among the settings, so there is nothing to decrypt
  // and the fallback is returned as it is.
  const auto plain = [](const auto&, const std::string&, std::string_view fallback) { return std::string(fallback); };
  // Building the channel is the check: only the status is kept, and the channel itself is dropped.
  return factory({.Config = {.Type = Type, .Settings = Settings}, .DecryptFunc = plain, .Services = services}).Status();
}

Result<std::vector<std::string>> EmbeddedContactPoint::SecretKeys() const {
  // Built on the first call and shared by all later ones; the language makes this initialisation
  // safe between threads.
  static const std::map<std::string, std::vector<std::string>> byType = [] {
    std::map<std::string, std::vector<std::string>> keys;
    for (const alerting::NotifierPlugin& kind : catalogue::GetAvailableNotifiers()) {
      // Creates the entry even if no option turns out to be secure. A known kind without secrets
      // thus gives an empty list, and only an unknown one gives an error.
      std::vector<std::string>& ofKind = keys[kind.Type];
      for (const alerting::NotifierOption& option : kind.Options) {
        if (option.Secure) {
          ofKind.push_back(option.PropertyName);
        }
      }
    }
    return keys;
  }();
  const auto found = byType.find(Type);
  if (found == byType.end()) {
    return errors::Format("no secrets configured for type '%s'", Type);
  }
  return found->second;
}

// If the kind has the secure options password and token, and the settings hold url and password,
// the result has the password and an empty token, and only url remains. A second call would return
// empty texts, so the first result must be kept.
Result<std::map<std::string, std::string>> EmbeddedContactPoint::ExtractSecrets() {
  std::map<std::string, std::string> secrets;
  // The deletions below must not reach a JSON tree that a copy of this contact point may still
  // use.
  Settings = Settings.DeepCopy();
  for (const std::string& key : TRY(SecretKeys())) {
    secrets[key] = Settings.Get(key).MustString();
    Settings.Del(key);
  }
  return secrets;
}

Result<> MuteTimeInterval::ReadYAML(const yaml::Node& node) {
  constexpr std::string_view ProvenanceKey = "provenance";
  if (const yaml::Node* provenance = node.Find(ProvenanceKey)) {
    TRY(yaml::Read(*provenance, Provenance));
  }
  // The base type has no provenance, so its reader gets the node without that key.
  return alertmanager::config::MuteTimeInterval::ReadYAML(node.Without({ProvenanceKey}));
}

}  // namespace lumeris::ngalert::definitions
