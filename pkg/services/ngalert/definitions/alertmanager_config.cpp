#include "pkg/services/ngalert/definitions/alertmanager_config.h"

#include <algorithm>
#include <set>

#include "alertmanager/textform/keys.h"
#include "base/crypto/encoding.h"
#include "base/yaml/yaml.h"
#include "pkg/util/shortid.h"

namespace lumeris::ngalert::definitions {

DESCRIBE(Config, KEY_IF_SET(Global, "global"), KEY_IF_SET(Route, "route"), KEY_IF_SET(InhibitRules, "inhibit_rules"),
         KEY_IF_SET(MuteTimeIntervals, "mute_time_intervals"),
         FIELD(Templates, .json = "templates", .yaml = "templates", .emptyAsNull = true));

DESCRIBE(PostableZephrinReceiver, KEY(UID, "uid"), KEY(Name, "name"), KEY(Type, "type"),
         KEY(DisableResolveMessage, "disableResolveMessage"), KEY(Settings, "settings"),
         KEY(SecureSettings, "secureSettings"));
DESCRIBE(PostableZephrinReceivers, KEY_IF_SET(ZephrinManagedReceivers, "zephrin_managed_receiver_configs"));
DESCRIBE(PostableApiReceiver, EMBEDDED(alertmanager::config::Receiver), EMBEDDED(PostableZephrinReceivers));
DESCRIBE(PostableApiAlertingConfig, EMBEDDED(Config), KEY_IF_SET(Receivers, "receivers"));
DESCRIBE(PostableUserConfig, KEY(TemplateFiles, "template_files"), KEY(AlertmanagerConfig, "alertmanager_config"),
         FIELD(AmSimple, .json = "-", .yaml = "-"));

DESCRIBE(GettableZephrinReceiver, KEY(UID, "uid"), KEY(Name, "name"), KEY(Type, "type"),
         KEY(DisableResolveMessage, "disableResolveMessage"), KEY(Settings, "settings"),
         KEY(SecureFields, "secureFields"), KEY_IF_SET(Provenance, "provenance"));
DESCRIBE(GettableZephrinReceivers, KEY_IF_SET(ZephrinManagedReceivers, "zephrin_managed_receiver_configs"));
DESCRIBE(GettableApiReceiver, EMBEDDED(alertmanager::config::Receiver), EMBEDDED(GettableZephrinReceivers));
DESCRIBE(GettableApiAlertingConfig, EMBEDDED(Config), KEY_IF_SET(MuteTimeProvenances, "muteTimeProvenances"),
         KEY_IF_SET(Receivers, "receivers"));
DESCRIBE(GettableUserConfig, KEY(TemplateFiles, "template_files"),
         KEY_IF_SET(TemplateFileProvenances, "template_file_provenances"),
         KEY(AlertmanagerConfig, "alertmanager_config"), FIELD(AmSimple, .json = "-", .yaml = "-"));

namespace {

using Names = std::set<std::string, std::less<>>;

constexpr std::string_view ContactPointsKey = "zephrin_managed_receiver_configs";

/// A document whose second part is still a text: JSON within JSON, or YAML within YAML.
struct Envelope {
  std::map<std::string, std::string> TemplateFiles;
  json::Raw AlertmanagerConfig;
};
DESCRIBE(Envelope, FIELD(TemplateFiles, .json = "template_files"),
         FIELD(AlertmanagerConfig, .json = "alertmanager_config"));

struct YamlEnvelope {
  std::map<std::string, std::string> TemplateFiles;
  std::string AlertmanagerConfig;
};
DESCRIBE(YamlEnvelope, FIELD(TemplateFiles, .yaml = "template_files"),
         FIELD(AlertmanagerConfig, .yaml = "alertmanager_config"));

template <class Receiver>
struct Receivers {
  std::vector<Receiver> Items;
};
DESCRIBE(Receivers<PostableApiReceiver>, FIELD(Items, .json = "receivers"));
DESCRIBE(Receivers<GettableApiReceiver>, FIELD(Items, .json = "receivers"));

/// Whether the time intervals that the policies name exist. A node's children are checked before it.
Result<> CheckTimeInterval(const Route& route, const Names& intervals) {
  for (const Route& child : route.Routes) {
    TRY(CheckTimeInterval(child, intervals));
  }
  for (const std::string& name : route.MuteTimeIntervals) {
    if (!intervals.contains(name)) {
      return errors::Format("undefined time interval %q used in route", name);
    }
  }
  return {};
}

Result<> Check(Config& config) {
  if (config.Global) {
    config.Global = alertmanager::config::DefaultGlobalConfig();
  }
  if (!config.Route) {
    return errors::New("no routes provided");
  }
  TRY(config.Route->Validate());
  for (const alertmanager::config::InhibitRule& rule : config.InhibitRules) {
    TRY(rule.CheckNames());
  }
  Names intervals;
  for (const alertmanager::config::MuteTimeInterval& interval : config.MuteTimeIntervals) {
    if (interval.Name.empty()) {
      return errors::New("missing name in mute time interval");
    }
    if (!intervals.insert(interval.Name).second) {
      return errors::Format("mute time interval %q is not unique", interval.Name);
    }
  }
  return CheckTimeInterval(*config.Route, intervals);
}

Result<> CheckReceiversOf(const Route& route, const Names& receivers) {
  if (!route.Receiver.empty() && !receivers.contains(route.Receiver)) {
    return errors::Format("unexpected receiver (%s) is undefined", route.Receiver);
  }
  for (const Route& child : route.Routes) {
    TRY(CheckReceiversOf(child, receivers));
  }
  return {};
}

ReceiverType TypeOf(const PostableApiReceiver& receiver) {
  return receiver.Type();
}

/// Never `Empty`: without contact points of ours, a receiver counts as an alert manager's.
ReceiverType TypeOf(const GettableApiReceiver& receiver) {
  return receiver.ZephrinManagedReceivers.empty() ? ReceiverType::Alertmanager : ReceiverType::Zephrin;
}

/// Whether our receivers and an alert manager's aren't mixed, and all that the policies name exist.
template <class Receiver>
Result<> CheckReceivers(const Route& root, const std::vector<Receiver>& receivers) {
  Names names;
  bool hasOurs = false;
  bool hasOthers = false;
  for (const Receiver& receiver : receivers) {
    names.insert(receiver.Name);
    hasOurs |= TypeOf(receiver) == ReceiverType::Zephrin;
    hasOthers |= TypeOf(receiver) == ReceiverType::Alertmanager;
  }
  if (hasOurs && hasOthers) {
    return errors::New("cannot mix Alertmanager & Lumeris receiver types");
  }
  return CheckReceiversOf(root, names);
}

/// Reads the shared part with its checks, and then the receivers.
template <class AlertingConfig>
Result<> ReadAlertingConfig(json::Reader& reader, AlertingConfig& config) {
  json::Raw document;
  TRY(json::Read(reader, document));
  TRY(json::Unmarshal(document.Text, static_cast<Config&>(config)));
  TRY(Check(config));
  Receivers<typename decltype(config.Receivers)::value_type> receivers;
  TRY(json::Unmarshal(document.Text, receivers));
  config.Receivers = std::move(receivers.Items);
  return CheckReceivers(*config.Route, config.Receivers);
}

/// No receiver has contact points of ours beside integrations of these kinds.
Result<> CheckIsNotMixed(const alertmanager::config::Receiver& receiver) {
  const std::pair<bool, std::string_view> integrations[]{
      {!receiver.EmailConfigs.empty(), "EmailConfigs"},       {!receiver.PagerdutyConfigs.empty(), "PagerdutyConfigs"},
      {!receiver.SlackConfigs.empty(), "SlackConfigs"},       {!receiver.WebhookConfigs.empty(), "WebhookConfigs"},
      {!receiver.OpsGenieConfigs.empty(), "OpsGenieConfigs"}, {!receiver.WechatConfigs.empty(), "WechatConfigs"},
      {!receiver.PushoverConfigs.empty(), "PushoverConfigs"}, {!receiver.VictorOpsConfigs.empty(), "VictorOpsConfigs"}};
  for (const auto& [isThere, kind] : integrations) {
    if (isThere) {
      return errors::Format("cannot have both Alertmanager %s & Lumeris receivers together", kind);
    }
  }
  return {};
}

template <class Receiver>
Result<> ReadReceiver(json::Reader& reader, Receiver& receiver) {
  TRY(json::ReadWithoutHook(reader, receiver));
  return receiver.ZephrinManagedReceivers.empty() ? Result<>() : CheckIsNotMixed(receiver);
}

bool IsEmpty(const alertmanager::config::Receiver& receiver) {
  return CheckIsNotMixed(receiver).Ok() && receiver.SNSConfigs.empty() && receiver.TelegramConfigs.empty();
}

}  // namespace

std::string_view String(ReceiverType type) {
  switch (type) {
    case ReceiverType::Zephrin:
      return "zephrin";
    case ReceiverType::Alertmanager:
      return "alertmanager";
    case ReceiverType::Empty:
      return "empty";
  }
  return "unknown";
}

ReceiverType PostableApiReceiver::Type() const {
  if (!ZephrinManagedReceivers.empty()) {
    return ReceiverType::Zephrin;
  }
  return IsEmpty(*this) ? ReceiverType::Empty : ReceiverType::Alertmanager;
}

Result<> PostableApiReceiver::ReadJSON(json::Reader& reader) {
  return ReadReceiver(reader, *this);
}

Result<> PostableApiReceiver::ReadYAML(const yaml::Node& node) {
  if (const yaml::Node* contactPoints = node.Find(ContactPointsKey)) {
    TRY(yaml::Read(*contactPoints, ZephrinManagedReceivers));
  }
  return alertmanager::config::Receiver::ReadYAML(node.Without({ContactPointsKey}));
}

ReceiverType PostableApiAlertingConfig::ReceiverType() const {
  for (const PostableApiReceiver& receiver : Receivers) {
    if (receiver.Type() != definitions::ReceiverType::Empty) {
      return receiver.Type();
    }
  }
  return definitions::ReceiverType::Empty;
}

Result<> PostableApiAlertingConfig::ReadJSON(json::Reader& reader) {
  return ReadAlertingConfig(reader, *this);
}

std::map<std::string, const PostableZephrinReceiver*> PostableUserConfig::GetZephrinReceiverMap() const {
  std::map<std::string, const PostableZephrinReceiver*> contactPoints;
  for (const PostableApiReceiver& receiver : AlertmanagerConfig.Receivers) {
    for (const PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      contactPoints[contactPoint.UID] = &contactPoint;
    }
  }
  return contactPoints;
}

Result<> PostableUserConfig::ProcessConfig(const Context& ctx, const EncryptFn& encrypt) {
  return ProcessReceiverConfigs(ctx, AlertmanagerConfig.Receivers, encrypt);
}

Result<> ProcessReceiverConfigs(const Context& ctx, std::vector<PostableApiReceiver>& receivers,
                                const EncryptFn& encrypt) {
  for (PostableApiReceiver& receiver : receivers) {
    for (PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      for (auto& [name, value] : contactPoint.SecureSettings) {
        value = crypto::Base64Encode(
            TRY_OR(encrypt(ctx, value), errors::Format("failed to encrypt secure settings: %w", error)));
      }
      if (contactPoint.UID.empty()) {
        contactPoint.UID = util::GenerateShortUID();
      }
    }
  }
  return {};
}

Result<> PostableUserConfig::ReadJSON(json::Reader& reader) {
  Envelope envelope;
  TRY(json::Read(reader, envelope));
  TemplateFiles = std::move(envelope.TemplateFiles);
  AmSimple = std::move(envelope.AlertmanagerConfig);
  if (!AmSimple.IsZero()) {
    TRY(json::Unmarshal(AmSimple.Text, AlertmanagerConfig));
  }
  if (!AlertmanagerConfig.Route) {
    return errors::New("no route provided in config");
  }
  if (AlertmanagerConfig.Route->Continue) {
    return errors::New("cannot have continue in root route");
  }
  return {};
}

Result<> PostableUserConfig::ReadYAML(const yaml::Node& node) {
  YamlEnvelope envelope;
  TRY(yaml::Read(node, envelope));
  TemplateFiles = std::move(envelope.TemplateFiles);
  return yaml::Unmarshal(envelope.AlertmanagerConfig, AlertmanagerConfig);
}

Result<> PostableUserConfig::WriteYAML(yaml::Writer& writer) const {
  json::Value posted;
  if (!AmSimple.IsZero()) {
    TRY(json::Unmarshal(AmSimple.Text, posted));
  }
  std::string document = TRY(yaml::Marshal(posted));
  return yaml::Write(writer, YamlEnvelope{TemplateFiles, std::move(document)});
}

Result<> GettableApiReceiver::ReadJSON(json::Reader& reader) {
  return ReadReceiver(reader, *this);
}

Result<> GettableApiReceiver::ReadYAML(const yaml::Node& node) {
  return alertmanager::config::Receiver::ReadYAML(node);
}

Result<> GettableApiAlertingConfig::ReadJSON(json::Reader& reader) {
  return ReadAlertingConfig(reader, *this);
}

json::Value GettableUserConfig::AsReceived() const {
  return json::Value::Object(
      {{"template_files", json::Value::ObjectOf(TemplateFiles)}, {"alertmanager_config", AmSimple}});
}

Result<> GettableUserConfig::ReadYAML(const yaml::Node& node) {
  YamlEnvelope envelope;
  TRY(yaml::Read(node, envelope));
  TemplateFiles = std::move(envelope.TemplateFiles);
  const yaml::Node document = TRY(yaml::Parse(envelope.AlertmanagerConfig));
  TRY(yaml::Read(document, AlertmanagerConfig));
  AmSimple = document.ToJson();
  return {};
}

}  // namespace lumeris::ngalert::definitions
