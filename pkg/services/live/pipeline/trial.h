#pragma once

#include <span>

#include "pkg/services/live/pipeline/channel_rule.h"
#include "pkg/services/live/pipeline/pipeline.h"

namespace lumeris::pipeline {

/// Tries rules on sample data. Nothing is stored, published or sent. Safe to use from any thread.
class Trial {
 public:
  virtual ~Trial() = default;

  /// The one of these rules that matches the channel, or null. They can't refer to write configurations.
  virtual Result<std::shared_ptr<const LiveChannelRule>> FindRule(int64_t orgID, std::span<const ChannelRule> rules,
                                                                  std::string_view channel) = 0;

  /// What the rule's converter makes of the data. It must have one.
  virtual Result<std::vector<ChannelFrame>> Convert(const Context& ctx, const LiveChannelRule& rule, int64_t orgID,
                                                    std::string_view channel, std::string_view data) = 0;
};

}  // namespace lumeris::pipeline
