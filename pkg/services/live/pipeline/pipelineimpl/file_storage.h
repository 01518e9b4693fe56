#pragma once

#include "base/tasks/mutex.h"
#include "pkg/services/live/pipeline/pipelineimpl/rule_builder.h"

namespace lumeris::pipeline {

/// Keeps rules and write configurations in two JSON files, which docs/live.md describes. Each operation reads them
/// anew, so they may also be written by hand. A missing file is an error. New rules that can't be built are refused,
/// since each would hold up all others of its organisation.
class FileStorage final : public Storage {
 public:
  FileStorage(std::string_view dataPath, const RuleServices& services, secrets::Service& secrets);

  Result<std::vector<ChannelRule>> ListChannelRules(const Context& ctx, int64_t orgID) override;
  Result<ChannelRule> CreateChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleCreateCmd& cmd) override;
  Result<ChannelRule> UpdateChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleUpdateCmd& cmd) override;
  Result<> DeleteChannelRule(const Context& ctx, int64_t orgID, const ChannelRuleDeleteCmd& cmd) override;

  Result<std::vector<WriteConfig>> ListWriteConfigs(const Context& ctx, int64_t orgID) override;
  Result<std::optional<WriteConfig>> GetWriteConfig(const Context& ctx, int64_t orgID,
                                                    const WriteConfigGetCmd& cmd) override;
  Result<WriteConfig> CreateWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigCreateCmd& cmd) override;
  Result<WriteConfig> UpdateWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigUpdateCmd& cmd) override;
  Result<> DeleteWriteConfig(const Context& ctx, int64_t orgID, const WriteConfigDeleteCmd& cmd) override;

 private:
  enum class Existing : uint8_t { Refused, Replaced };

  Result<ChannelRule> Put(const Context& ctx, ChannelRule rule, Existing existing);
  Result<WriteConfig> Put(const Context& ctx, WriteConfig config, std::map<std::string, std::string> secureSettings,
                          Existing existing);

  const std::string rulesPath;
  const std::string configsPath;
  const RuleServices services;
  secrets::Service& secrets;
  tasks::Mutex mutex;
};

}  // namespace lumeris::pipeline
