#pragma once

#include "base/tasks/sleeper.h"
#include "pkg/services/live/pipeline/pipelineimpl/rule_builder.h"

namespace lumeris::pipeline {

/// For developers: the same rules for every organisation, which show what rules can do. Where they write to stands in
/// the environment, in ZQ_LIVE_REMOTE_WRITE_ENDPOINT, ..._USER and ..._PASSWORD, and likewise in
/// ZQ_LIVE_ZEPHRINLOG_...; without an endpoint nothing is sent.
class DevRuleBuilder final : public RuleBuilder {
 public:
  explicit DevRuleBuilder(const RuleServices& services) : services(services) {}

  Result<LiveRules> BuildRules(const Context& ctx, int64_t orgID) override;

 private:
  const RuleServices services;
  FrameStorage frames;
};

/// For developers: pushes a sample to three channels of this server every second, with the token in ZQ_TOKEN. What
/// fails is reported and tried again.
class TestDataPoster {
 public:
  explicit TestDataPoster(tasks::Clock& clock, std::string_view server = "http://127.0.0.1:3000");

 private:
  void Post(const Context& ctx);

  const std::string endpoint;
  int64_t samples = 0;
  std::string sample;
  size_t nextChannel = 0;
  tasks::Sleeper task;
};

}  // namespace lumeris::pipeline
