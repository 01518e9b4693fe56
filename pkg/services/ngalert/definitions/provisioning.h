#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/config/config.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/models/provenance.h"

namespace lumeris::setting {
struct NotificationServicesSettings;
}

// The resources of alerting as programs and files provision them, one by one.
namespace lumeris::ngalert::definitions {

struct ProvisionedAlertRule {
  int64_t ID = 0;
  std::string UID;
  int64_t OrgID = 0;
  std::string FolderUID;
  std::string RuleGroup;
  std::string Title;
  std::string Condition;
  std::vector<models::AlertQuery> Data;
  Time Updated;
  models::NoDataState NoDataState;
  models::ExecutionErrorState ExecErrState;
  alertmanager::config::MetricsDuration For;
  std::map<std::string, std::string> Annotations;
  std::map<std::string, std::string> Labels;
  models::Provenance Provenance;  ///< Never taken from a client.

  models::AlertRule UpstreamModel() const;
};
RECORD(ProvisionedAlertRule);

ProvisionedAlertRule NewAlertRule(const models::AlertRule& rule, const models::Provenance& provenance);

struct AlertRuleGroup {
  std::string Title;
  std::string FolderUID;
  int64_t Interval = 0;  ///< Seconds.
  std::vector<ProvisionedAlertRule> Rules;

  models::AlertRuleGroup ToModel() const;
};
RECORD(AlertRuleGroup);

AlertRuleGroup NewAlertRuleGroupFromModel(const models::AlertRuleGroup& group);

/// One integration of a receiver, with its secure options among the others.
struct EmbeddedContactPoint {
  std::string UID;
  std::string Name;  ///< The receiver's.
  std::string Type;
  simplejson::Json Settings;
  bool DisableResolveMessage = false;
  models::Provenance Provenance;

  static std::string_view ResourceType() { return "contactPoint"; }
  const std::string& ResourceID() const { return UID; }

  /// Whether its kind accepts the settings.
  Result<> Valid(const setting::NotificationServicesSettings& services) const;
  /// The names of the secure options that its kind has.
  Result<std::vector<std::string>> SecretKeys() const;
  /// Moves the secure options out of the settings. Returns all that the kind has, empty if not given.
  Result<std::map<std::string, std::string>> ExtractSecrets();
};
RECORD(EmbeddedContactPoint);

struct MuteTimeInterval : alertmanager::config::MuteTimeInterval {
  models::Provenance Provenance;

  static std::string_view ResourceType() { return "muteTimeInterval"; }
  const std::string& ResourceID() const { return Name; }

  Result<> Validate() const;
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(MuteTimeInterval);

struct MessageTemplate {
  std::string Name;
  std::string Template;
  models::Provenance Provenance;

  static std::string_view ResourceType() { return "template"; }
  const std::string& ResourceID() const { return Name; }

  /// Also makes a text that defines no template the definition of one with this name.
  Result<> Validate();
};
RECORD(MessageTemplate);

struct MessageTemplateContent {
  std::string Template;
};
RECORD(MessageTemplateContent);

}  // namespace lumeris::ngalert::definitions
