#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/config/config.h"
#include "alertmanager/labels/matcher.h"
#include "base/context/context.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/ngalert/models/provenance.h"

// The document that holds an organisation's whole notification set-up. It is alertmanager/config's, with contact
// points, provenances and matchers of our own. Clients post it and the database keeps it in the postable shape; readers
// get the gettable one, which has no secrets. The two shapes are also exchanged with external alert managers, as YAML.
//
// Reading a document from JSON checks it whole; reading it from YAML checks only its parts.
namespace lumeris::ngalert::definitions {

/// Encrypts one value for the database.
using EncryptFn = std::function<Result<std::string>(const Context& ctx, std::string_view value)>;

/// Label matchers, each written as a list of three texts: ["team", "=~", "ops|dev"]. Reading sorts them.
struct ObjectMatchers : alertmanager::labels::Matchers {
  using alertmanager::labels::Matchers::Matchers;

  Result<> ReadJSON(json::Reader& reader);
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadYAML(const yaml::Node& node);
  Result<> WriteYAML(yaml::Writer& writer) const;
};
RECORD(ObjectMatchers);

/// A node of the notification policy tree. The root, which is the default policy, stands for the tree.
struct Route {
  std::string Receiver;
  std::vector<std::string> GroupByStr;  ///< As written; "..." stands for all labels.
  std::vector<std::string> GroupBy;     ///< Without "...". The checks fill it, and the next field.
  bool GroupByAll = false;
  std::map<std::string, std::string> Match;
  alertmanager::config::MatchRegexps MatchRE;
  alertmanager::config::Matchers Matchers;
  definitions::ObjectMatchers ObjectMatchers;
  std::vector<std::string> MuteTimeIntervals;  ///< Their names.
  bool Continue = false;
  std::vector<Route> Routes;
  std::optional<alertmanager::config::MetricsDuration> GroupWait;
  std::optional<alertmanager::config::MetricsDuration> GroupInterval;
  std::optional<alertmanager::config::MetricsDuration> RepeatInterval;
  models::Provenance Provenance;  ///< Of the whole tree, at its root.

  static std::string_view ResourceType() { return "route"; }
  static std::string_view ResourceID() { return ""; }

  /// Checks a whole tree from its root, and fills what is derived.
  Result<> Validate();
  /// Whether every node names one of these receivers.
  Result<> ValidateReceivers(const std::set<std::string>& names) const;
  /// Whether all mute time intervals that the nodes name are among these.
  Result<> ValidateMuteTimes(const std::set<std::string>& names) const;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(Route);

/// The tree as alertmanager/ takes it. Both kinds of matchers become one.
alertmanager::config::Route AsAMRoute(const Route& route);
Route AsZephrinRoute(const alertmanager::config::Route& route);

/// What both shapes of the configuration share.
struct Config {
  std::optional<alertmanager::config::GlobalConfig> Global;
  std::optional<definitions::Route> Route;  ///< Present in every document that was read from JSON.
  std::vector<alertmanager::config::InhibitRule> InhibitRules;
  std::vector<alertmanager::config::MuteTimeInterval> MuteTimeIntervals;
  std::vector<std::string> Templates;
};
RECORD(Config);

/// Whose integrations a receiver holds. They are bits, and an empty receiver has both.
enum class ReceiverType : uint8_t { Zephrin = 1, Alertmanager = 2, Empty = 3 };

/// "zephrin", "alertmanager" or "empty".
std::string_view String(ReceiverType type);

/// Whether one can pass for the other.
constexpr bool Can(ReceiverType type, ReceiverType other) {
  return (uint8_t(type) & uint8_t(other)) != 0;
}

/// One contact point.
struct PostableZephrinReceiver {
  std::string UID;
  std::string Name;
  std::string Type;  ///< Its kind; see notifier/channels.
  bool DisableResolveMessage = false;
  simplejson::Json Settings;
  /// Plain texts as they are posted. `ProcessConfig` makes them what is stored: encrypted and in base64.
  std::map<std::string, std::string> SecureSettings;
};
RECORD(PostableZephrinReceiver);

struct PostableZephrinReceivers {
  std::vector<PostableZephrinReceiver> ZephrinManagedReceivers;
};
RECORD(PostableZephrinReceivers);

/// A receiver holds contact points of ours or integrations of alertmanager/config, never both.
struct PostableApiReceiver : alertmanager::config::Receiver, PostableZephrinReceivers {
  ReceiverType Type() const;

  Result<> ReadJSON(json::Reader& reader);
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(PostableApiReceiver);

struct PostableApiAlertingConfig : Config {
  std::vector<PostableApiReceiver> Receivers;

  /// That of the first receiver that isn't empty.
  definitions::ReceiverType ReceiverType() const;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(PostableApiAlertingConfig);

struct PostableUserConfig {
  std::map<std::string, std::string> TemplateFiles;  ///< Their texts by their names.
  PostableApiAlertingConfig AlertmanagerConfig;
  /// `AlertmanagerConfig` as it was last read from JSON. The YAML form is made of this, so that an external alert
  /// manager gets exactly what was posted. Changes of the fields don't reach it.
  json::Raw AmSimple;

  /// The contact points by their uids. They belong to this document.
  std::map<std::string, const PostableZephrinReceiver*> GetZephrinReceiverMap() const;

  /// Prepares a posted document for the database: encrypts all secure settings, and gives each contact point that has
  /// no uid a new one. Once is right; a second time would encrypt what is encrypted.
  Result<> ProcessConfig(const Context& ctx, const EncryptFn& encrypt);

  Result<> ReadJSON(json::Reader& reader);
  Result<> ReadYAML(const yaml::Node& node);
  Result<> WriteYAML(yaml::Writer& writer) const;
};
RECORD(PostableUserConfig);

/// What `PostableUserConfig::ProcessConfig` does with its receivers.
Result<> ProcessReceiverConfigs(const Context& ctx, std::vector<PostableApiReceiver>& receivers,
                                const EncryptFn& encrypt);

struct GettableZephrinReceiver {
  std::string UID;
  std::string Name;
  std::string Type;
  bool DisableResolveMessage = false;
  simplejson::Json Settings;
  std::map<std::string, bool> SecureFields;  ///< True for each secure setting that holds a value.
  models::Provenance Provenance;
};
RECORD(GettableZephrinReceiver);

struct GettableZephrinReceivers {
  std::vector<GettableZephrinReceiver> ZephrinManagedReceivers;
};
RECORD(GettableZephrinReceivers);

struct GettableApiReceiver : alertmanager::config::Receiver, GettableZephrinReceivers {
  Result<> ReadJSON(json::Reader& reader);
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(GettableApiReceiver);

struct GettableApiAlertingConfig : Config {
  std::map<std::string, models::Provenance> MuteTimeProvenances;  ///< By the names of the intervals.
  std::vector<GettableApiReceiver> Receivers;

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(GettableApiAlertingConfig);

struct GettableUserConfig {
  std::map<std::string, std::string> TemplateFiles;
  std::map<std::string, models::Provenance> TemplateFileProvenances;
  GettableApiAlertingConfig AlertmanagerConfig;
  json::Value AmSimple;  ///< `AlertmanagerConfig` as it was last read from YAML.

  /// The document of an external alert manager as it is handed on: with all that it said, known or not.
  json::Value AsReceived() const;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(GettableUserConfig);

}  // namespace lumeris::ngalert::definitions
