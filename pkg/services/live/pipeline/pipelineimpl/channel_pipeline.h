#pragma once

#include <set>
#include <span>

#include "pkg/infra/log/log.h"
#include "pkg/services/live/pipeline/pipeline.h"

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::pipeline {

class ChannelPipeline final : public Pipeline {
 public:
  /// With a tracer every step is a span, which holds the data too. It may be null.
  ChannelPipeline(ChannelRuleGetter& ruleGetter, tracing::Tracer* tracer) : ruleGetter(ruleGetter), tracer(tracer) {}

  Result<std::shared_ptr<const LiveChannelRule>> Get(int64_t orgID, std::string_view channel) override;
  Result<bool> ProcessInput(const Context& ctx, int64_t orgID, std::string_view channel,
                            std::string_view body) override;

  /// The rule must have a converter.
  Result<std::vector<ChannelFrame>> DataToChannelFrames(const Context& ctx, const LiveChannelRule& rule, int64_t orgID,
                                                        std::string_view channel, std::string_view body) const;

 private:
  /// The channels that data or a frame has come to.
  using Visited = std::set<std::string, std::less<>>;
  class Step;

  Result<bool> ProcessInput(const Context& ctx, int64_t orgID, std::string_view channel, std::string_view body,
                            Visited& visited) const;
  Result<std::vector<ChannelData>> ProcessData(const Context& ctx, const LiveChannelRule& rule, int64_t orgID,
                                               std::string_view channel, std::string_view data) const;
  Result<> ProcessChannelFrames(const Context& ctx, int64_t orgID, std::string_view channel,
                                std::span<const ChannelFrame> frames, Visited& visited) const;
  Result<std::vector<ChannelFrame>> ProcessFrame(const Context& ctx, int64_t orgID, std::string_view channel,
                                                 FramePtr frame) const;
  Result<Vars> VarsOf(int64_t orgID, std::string_view channel) const;
  /// The frame as a span shows it. Nothing without a tracer.
  Result<std::string> FormatForSpan(const data::Frame& frame) const;
  Error Logged(const Context& ctx, std::string_view message, const Error& error) const;

  const log::Logger logger = log::New("live.pipeline");
  ChannelRuleGetter& ruleGetter;
  tracing::Tracer* const tracer;
};

}  // namespace lumeris::pipeline
