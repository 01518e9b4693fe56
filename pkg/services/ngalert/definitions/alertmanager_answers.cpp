#include "pkg/services/ngalert/definitions/alertmanager_answers.h"

#include "alertmanager/textform/keys.h"
#include "base/yaml/yaml.h"

namespace lumeris::ngalert::definitions {

DESCRIBE(GettableStatus, FIELD(Cluster, .json = "cluster"), FIELD(Config, .json = "config"),
         FIELD(Uptime, .json = "uptime"), FIELD(VersionInfo, .json = "versionInfo"));
DESCRIBE(PostSilencesOKBody, FIELD(SilenceID, .json = "silenceID,omitempty"));
DESCRIBE(TestReceiversConfigAlertParams, FIELD(Annotations, .json = "annotations,omitempty"),
         FIELD(Labels, .json = "labels,omitempty"));
DESCRIBE(TestReceiversConfigBodyParams, FIELD(Alert, .json = "alert,omitempty"),
         FIELD(Receivers, .json = "receivers,omitempty"));
DESCRIBE(TestReceiverConfigResult, FIELD(Name, .json = "name"), FIELD(UID, .json = "uid"),
         FIELD(Status, .json = "status"), FIELD(Error, .json = "error,omitempty"));
DESCRIBE(TestReceiverResult, FIELD(Name, .json = "name"), FIELD(Configs, .json = "zephrin_managed_receiver_configs"));
DESCRIBE(TestReceiversResult, FIELD(Alert, .json = "alert"), FIELD(Receivers, .json = "receivers"),
         FIELD(NotifiedAt, .json = "notified_at"));

namespace {

struct ReceiversInYAML {
  std::vector<PostableApiReceiver> Receivers;
};
DESCRIBE(ReceiversInYAML, FIELD(Receivers, .yaml = "receivers"));

}  // namespace

Result<> GettableStatus::ReadJSON(json::Reader& reader) {
  alertmanager::models::AlertmanagerStatus status;
  TRY(json::Read(reader, status));
  const yaml::Node document = TRY(yaml::Parse(status.Config ? status.Config->Original.value_or("") : ""));
  alertmanager::config::Config config;
  TRY(yaml::Read(document, config));
  ReceiversInYAML receivers;
  TRY(yaml::Read(document, receivers));

  Cluster = std::move(status.Cluster);
  Uptime = status.Uptime;
  VersionInfo = std::move(status.VersionInfo);
  Config.Global = std::move(config.Global);
  if (config.Route) {
    Config.Route = AsZephrinRoute(*config.Route);
  }
  Config.InhibitRules = std::move(config.InhibitRules);
  Config.Templates = std::move(config.Templates);
  Config.Receivers = std::move(receivers.Receivers);
  return {};
}

}  // namespace lumeris::ngalert::definitions
