#pragma once

#include <optional>
#include <string>
#include <vector>

#include "alertmanager/api/v2/models/models.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"

// What the routes of alert managers take and answer besides the configuration and the objects of
// alertmanager/api/v2/models.
namespace lumeris::ngalert::definitions {

struct GettableStatus {
  std::optional<alertmanager::models::ClusterStatus> Cluster;
  PostableApiAlertingConfig Config;
  std::optional<alertmanager::models::DateTime> Uptime;
  std::optional<alertmanager::models::VersionInfo> VersionInfo;

  /// Reads an external alert manager's status, whose configuration is a YAML text.
  Result<> ReadJSON(json::Reader& reader);
};
RECORD(GettableStatus);

struct PostSilencesOKBody {
  std::string SilenceID;
};
RECORD(PostSilencesOKBody);

/// The labels and annotations of the alert that a test sends.
struct TestReceiversConfigAlertParams {
  alertmanager::types::LabelSet Annotations;
  alertmanager::types::LabelSet Labels;
};
RECORD(TestReceiversConfigAlertParams);

/// Contact points to be tried out before they are saved.
struct TestReceiversConfigBodyParams {
  std::optional<TestReceiversConfigAlertParams> Alert;
  std::vector<PostableApiReceiver> Receivers;
};
RECORD(TestReceiversConfigBodyParams);

struct TestReceiverConfigResult {
  std::string Name;
  std::string UID;
  std::string Status;
  std::string Error;
};
RECORD(TestReceiverConfigResult);

struct TestReceiverResult {
  std::string Name;
  std::vector<TestReceiverConfigResult> Configs;
};
RECORD(TestReceiverResult);

struct TestReceiversResult {
  TestReceiversConfigAlertParams Alert;
  std::vector<TestReceiverResult> Receivers;
  Time NotifiedAt;
};
RECORD(TestReceiversResult);

}  // namespace lumeris::ngalert::definitions
