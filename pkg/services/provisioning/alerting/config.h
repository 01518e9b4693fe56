#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/definitions/provisioning.h"

namespace lumeris::provisioning::alerting {

struct AlertRuleGroup {
  int64_t OrgID = 0;
  std::string Name;
  std::string Folder;  ///< Its title.
  Duration Interval{};
  std::vector<ngalert::models::AlertRule> Rules;  ///< Without folder, group and interval.
};

struct RuleDelete {
  std::string UID;
  int64_t OrgID = 0;
};

struct ContactPoint {
  int64_t OrgID = 0;
  std::vector<ngalert::definitions::EmbeddedContactPoint> ContactPoints;  ///< With their secrets in the clear.
};

struct DeleteContactPoint {
  int64_t OrgID = 0;
  std::string UID;
};

struct NotificationPolicy {
  int64_t OrgID = 0;
  ngalert::definitions::Route Policy;
};

struct MuteTime {
  int64_t OrgID = 0;
  ngalert::definitions::MuteTimeInterval MuteTime;
};

struct DeleteMuteTime {
  int64_t OrgID = 0;
  std::string Name;
};

struct Template {
  int64_t OrgID = 0;
  ngalert::definitions::MessageTemplate Data;
};

struct DeleteTemplate {
  int64_t OrgID = 0;
  std::string Name;
};

struct AlertingFile {
  std::string Filename;
  std::vector<AlertRuleGroup> Groups;
  std::vector<RuleDelete> DeleteRules;
  std::vector<ContactPoint> ContactPoints;
  std::vector<DeleteContactPoint> DeleteContactPoints;
  std::vector<NotificationPolicy> Policies;
  std::vector<int64_t> ResetPolicies;  ///< The ids of organisations, as they stand in the file.
  std::vector<MuteTime> MuteTimes;
  std::vector<DeleteMuteTime> DeleteMuteTimes;
  std::vector<Template> Templates;
  std::vector<DeleteTemplate> DeleteTemplates;
};

Error ParseFailure(std::string_view name, const Error& cause);

/// Reads a file's text, which may also be JSON, and checks all that can be told without the stored resources. Nothing
/// for one that is empty.
Result<std::optional<AlertingFile>> ParseAlertingFile(std::string_view name, std::string_view text,
                                                      const setting::NotificationServicesSettings& services);

}  // namespace lumeris::provisioning::alerting
