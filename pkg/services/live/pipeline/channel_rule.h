#pragma once

#include <span>

#include "base/json/value.h"
#include "base/text/bytes.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/live/pipeline/settings.h"

namespace lumeris::pipeline {

struct ChannelAuthCheckConfig {
  roletype::RoleType RequireRole;
};
RECORD(ChannelAuthCheckConfig);

struct ChannelAuthConfig {
  std::optional<ChannelAuthCheckConfig> Subscribe;
  std::optional<ChannelAuthCheckConfig> Publish;
};
RECORD(ChannelAuthConfig);

/// What a rule does. Lists are in the order in which their components work.
struct ChannelRuleSettings {
  std::optional<ChannelAuthConfig> Auth;
  std::vector<SubscriberConfig> Subscribers;
  std::vector<DataOutputterConfig> DataOutputters;
  std::optional<ConverterConfig> Converter;
  std::vector<FrameProcessorConfig> FrameProcessors;
  std::vector<FrameOutputterConfig> FrameOutputters;
};
RECORD(ChannelRuleSettings);

/// What happens on the live channels of an organisation that match a pattern.
struct ChannelRule {
  int64_t OrgId = 0;    ///< Not in JSON. 0 counts as 1.
  std::string Pattern;  ///< Without the leading "/".
  ChannelRuleSettings Settings;

  /// Looks at the pattern and at the kinds of its own components, not into their settings. The failure's text is the
  /// reason.
  Result<> Valid() const;
};
RECORD(ChannelRule);

/// Whether the organisation's rules among these can live together: no two match the same channels. The failure's text
/// is the reason.
Result<> CheckRulesValid(int64_t orgID, std::span<const ChannelRule> rules);

struct BasicAuth {
  std::string User;
  std::string Password;
};
RECORD(BasicAuth);

struct WriteSettings {
  std::string Endpoint;
  std::optional<pipeline::BasicAuth> BasicAuth;
};
RECORD(WriteSettings);

/// A remote endpoint to which outputs refer by its uid.
struct WriteConfig {
  int64_t OrgId = 0;  ///< Not in JSON. 0 counts as 1.
  std::string UID;
  WriteSettings Settings;
  std::map<std::string, Bytes> SecureSettings;  ///< Encrypted values.

  /// The failure's text is the reason.
  Result<> Valid() const;
};
RECORD(WriteConfig);

/// A kind of component that rules may have.
struct EntityInfo {
  std::string Type;
  std::string Description;
  json::Value Example;  ///< Settings, or null.
};
RECORD(EntityInfo);

// All kinds, in the order in which they are listed.
std::span<const EntityInfo> SubscribersRegistry();
std::span<const EntityInfo> DataOutputsRegistry();
std::span<const EntityInfo> ConvertersRegistry();
std::span<const EntityInfo> FrameProcessorsRegistry();
std::span<const EntityInfo> FrameOutputsRegistry();

}  // namespace lumeris::pipeline
