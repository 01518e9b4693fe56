/*
 * Builds the given rules into a tree that lasts for one call, and finds the channel's rule in it
 * by the same matching as the cache uses.
 */
#include "pkg/services/live/pipeline/pipelineimpl/rule_trial.h"

#include "pkg/services/live/pipeline/pipelineimpl/rule_cache.h"

namespace lumeris::pipeline {

// What the rules' outputs would remember isn't kept, for only converters are run.
Result<std::shared_ptr<const LiveChannelRule>> RuleTrial::FindRule(int64_t orgID, std::span<const ChannelRule> rules,
                                                                   std::string_view channel) {
  FrameStorage frames;
  // Says for each uid that there is no endpoint, which isn't an error.
  const auto findEndpoint = [](std::string_view) -> Result<std::optional<Endpoint>> { return std::nullopt; };
  const RuleTree tree = TRY(RuleTree::New(TRY(BuildLiveRules(services, frames, orgID, rules, findEndpoint))));
  // The rule is shared and outlives the tree, but `frames` ends here, so its outputs mustn't be
  // run.
  return tree.Find(channel);
}

Result<std::vector<ChannelFrame>> RuleTrial::Convert(const Context& ctx, const LiveChannelRule& rule, int64_t orgID,
                                                     std::string_view channel, std::string_view data) {
  return pipeline.DataToChannelFrames(ctx, rule, orgID, channel, data);
}

}  // namespace lumeris::pipeline
