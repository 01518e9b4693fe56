#pragma once

#include "base/context/context.h"
#include "pkg/services/live/pipeline/channel_rule.h"

namespace lumeris::pipeline {

struct ChannelRuleCreateCmd {
  std::string Pattern;
  ChannelRuleSettings Settings;
};
RECORD(ChannelRuleCreateCmd);

struct ChannelRuleUpdateCmd {
  std::string Pattern;
  ChannelRuleSettings Settings;
};
RECORD(ChannelRuleUpdateCmd);

struct ChannelRuleDeleteCmd {
  std::string Pattern;
};
RECORD(ChannelRuleDeleteCmd);

struct WriteConfigGetCmd {
  std::string UID;
};
RECORD(WriteConfigGetCmd);

struct WriteConfigCreateCmd {
  std::string UID;
  WriteSettings Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear.
};
RECORD(WriteConfigCreateCmd);

struct WriteConfigUpdateCmd {
  std::string UID;
  WriteSettings Settings;
  std::map<std::string, std::string> SecureSettings;  ///< In the clear.
};
RECORD(WriteConfigUpdateCmd);

struct WriteConfigDeleteCmd {
  std::string UID;
};
RECORD(WriteConfigDeleteCmd);

/// The name of the one secret that a write configuration has.
inline constexpr std::string_view BasicAuthPassword = "basicAuthPassword";

/// Moves a password out of the settings to the secrets, unless these have one already.
void HidePassword(WriteSettings& settings, std::map<std::string, std::string>& secureSettings);

/// Keeps the channel rules and write configurations of all organisations; each sees its own. Safe to use from any
/// thread.
class Storage {
 public:
  virtual ~Storage() = default;

  virtual Result<std::vector<ChannelRule>> ListChannelRules(const Context& ctx, int64_t orgID) = 0;
  virtual Result<ChannelRule> CreateChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleCreateCmd& cmd) = 0;
  virtual Result<ChannelRule> UpdateChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleUpdateCmd& cmd) = 0;
  virtual Result<> DeleteChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleDeleteCmd& cmd) = 0;

  virtual Result<std::vector<WriteConfig>> ListWriteConfigs(const Context& ctx, int64_t orgID) = 0;
  virtual Result<std::optional<WriteConfig>> GetWriteConfig(const Context& ctx, int64_t orgID,
                                                            const WriteConfigGetCmd& cmd) = 0;
  virtual Result<WriteConfig> CreateWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigCreateCmd& cmd) = 0;
  virtual Result<WriteConfig> UpdateWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigUpdateCmd& cmd) = 0;
  virtual Result<> DeleteWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigDeleteCmd& cmd) = 0;
};

}  // namespace lumeris::pipeline
