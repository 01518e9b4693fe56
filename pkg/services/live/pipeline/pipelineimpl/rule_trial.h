/*
 * Lets rules be tried on data without entering the cache: a caller first has the rule for a
 * channel found among those it passes in, then hands that rule back to have data converted.
 * Nothing is kept between the two calls.
 */
#pragma once

#include "pkg/services/live/pipeline/pipelineimpl/channel_pipeline.h"
#include "pkg/services/live/pipeline/pipelineimpl/rule_builder.h"
#include "pkg/services/live/pipeline/trial.h"

namespace lumeris::pipeline {

class RuleTrial final : public Trial {
 public:
  RuleTrial(const RuleServices& services, const ChannelPipeline& pipeline) : services(services), pipeline(pipeline) {}

  Result<std::shared_ptr<const LiveChannelRule>> FindRule(int64_t orgID, std::span<const ChannelRule> rules,
                                                          std::string_view channel) override;
  Result<std::vector<ChannelFrame>> Convert(const Context& ctx, const LiveChannelRule& rule, int64_t orgID,
                                            std::string_view channel, std::string_view data) override;

 private:
  // A copy of the references only; what they refer to must outlive this object.
  const RuleServices services;
  const ChannelPipeline& pipeline;
};

}  // namespace lumeris::pipeline
