/*
 * Takes data pushed to a channel through that channel's rule, and follows what the rule sends on
 * to further channels. Data outputs run first, and what they return goes through the same steps
 * for its own channel before the converter makes frames of the original data. Each frame then
 * passes the processors and outputs of its target channel's rule, and frames that come of this are
 * followed in turn. Both walks are recursive and carry a set of visited channels, which ends
 * loops. With a tracer, spans nest as the calls do.
 */
#include "pkg/services/live/pipeline/pipelineimpl/channel_pipeline.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/util/context.h"
#include "plugin-sdk/data/frame.h"
#include "plugin-sdk/live/channel.h"

namespace lumeris::pipeline {
namespace {

/// Each step to a further channel needs some of the thread's stack.
constexpr size_t MaxVisited = 1000;

// Notes the channel, and fails if it was there already or is one too many: the 1000th passes, the
// 1001st doesn't.
Result<> Visit(std::set<std::string, std::less<>>& visited, std::string_view channel) {
  if (!visited.emplace(channel).second) {
    return errors::Format("%w: %s", ErrChannelRecursion, channel);
  }
  if (visited.size() > MaxVisited) {
    return errors::Format("the rules lead through more than %d channels", MaxVisited);
  }
  return {};
}

}  // namespace

/// A span, or nothing without a tracer.
class ChannelPipeline::Step {
 public:
  using Texts = std::initializer_list<std::pair<std::string_view, std::string_view>>;

  // Keeps a reference to `ctx`, which therefore must outlive the step.
  Step(tracing::Tracer* tracer, const lumeris::Context& ctx, std::string_view name, std::string_view detail,
       int64_t orgID, std::string_view channel, Texts texts = {})
      : ctx(ctx) {
    if (tracer == nullptr) {
      return;
    }
    span.emplace(tracer->Start(ctx, text::Concat("live.pipeline.", name, detail)));
    (*span)->SetAttributes("orgId", orgID);
    (*span)->SetAttributes("channel", std::string(channel));
    for (const auto& [key, value] : texts) {
      (*span)->SetAttributes(key, std::string(value));
    }
  }

  // Work within the step must get this context, or its spans won't lie beneath this one.
  const lumeris::Context& Context() const { return span ? span->Context() : ctx; }

  void Fail(const Error& error) {
    if (span) {
      (*span)->SetStatus(tracing::StatusCode::Error, error.Text());
    }
  }

 private:
  const lumeris::Context& ctx;
  std::optional<tracing::ScopedSpan> span;
};

Result<std::shared_ptr<const LiveChannelRule>> ChannelPipeline::Get(int64_t orgID, std::string_view channel) {
  return ruleGetter.Get(orgID, channel);
}

Result<bool> ChannelPipeline::ProcessInput(const Context& ctx, int64_t orgID, std::string_view channel,
                                           std::string_view body) {
  Step step(tracer, ctx, "process_input", {}, orgID, channel, {{"body", body}});
  // One set for each input, shared by all the channels to which its data leads.
  Visited visited;
  Result<bool> converted = ProcessInput(step.Context(), orgID, channel, body, visited);
  if (!converted.Ok()) {
    step.Fail(converted.Err());
  }
  return converted;
}

Result<bool> ChannelPipeline::ProcessInput(const Context& ctx, int64_t orgID, std::string_view channel,
                                           std::string_view body, Visited& visited) const {
  const Step step(tracer, ctx, "process_input_", channel, orgID, channel, {{"body", body}});
  const auto rule = TRY(ruleGetter.Get(orgID, channel));
  if (!rule) {
    return false;
  }
  if (!rule->DataOutputters.empty()) {
    // Only channels with data outputs are noted, as data can't go further from others. If A
    // redirects to B and B to A, A comes up a second time here and the input fails with
    // ErrChannelRecursion.
    TRY(Visit(visited, channel));
    for (const ChannelData& next : TRY(ProcessData(step.Context(), *rule, orgID, channel, body))) {
      // Whether the other channel made frames is ignored: the result tells only of this channel's
      // own rule. A failure there does end everything, before this channel's data is converted.
      TRY(ProcessInput(step.Context(), orgID, next.Channel, next.Data, visited));
    }
  }
  if (!rule->Converter) {
    return false;
  }
  for (const ChannelFrame& frame : TRY(DataToChannelFrames(step.Context(), *rule, orgID, channel, body))) {
    // A conversion may well make several frames for one channel.
    Visited visitedByFrame;
    // The frame's set starts empty and is apart from `visited`, so a frame may go to a channel
    // that the data has already passed.
    TRY_OR(ProcessChannelFrames(step.Context(), orgID, channel, {&frame, 1}, visitedByFrame),
           errors::Format("error processing frame: %w", error));
  }
  return true;
}

Result<std::vector<ChannelData>> ChannelPipeline::ProcessData(const Context& ctx, const LiveChannelRule& rule,
                                                              int64_t orgID, std::string_view channel,
                                                              std::string_view data) const {
  const Step step(tracer, ctx, "process_data_", channel, orgID, channel, {{"data", data}});
  const Vars vars = TRY(VarsOf(orgID, channel));
  std::vector<ChannelData> all;
  for (const auto& output : rule.DataOutputters) {
    const std::string_view type = output->Type();
    const Step inner(tracer, step.Context(), "data_output_", type, orgID, channel, {{"data", data}, {"output", type}});
    // The first output that fails ends the step, and what earlier outputs returned is then not
    // followed. What they have already delivered stays delivered.
    std::vector<ChannelData> made =
        TRY_OR(output->OutputData(inner.Context(), vars, data), Logged(ctx, "Error outputting frame", error));
    std::ranges::move(made, std::back_inserter(all));
  }
  return all;
}

// The rule must have a converter; ProcessInput has looked before it calls this.
Result<std::vector<ChannelFrame>> ChannelPipeline::DataToChannelFrames(const Context& ctx, const LiveChannelRule& rule,
                                                                       int64_t orgID, std::string_view channel,
                                                                       std::string_view body) const {
  const Step step(tracer, ctx, "convert_", rule.Converter->Type(), orgID, channel);
  const Vars vars = TRY(VarsOf(orgID, channel));
  return TRY_OR(rule.Converter->Convert(step.Context(), vars, body), Logged(ctx, "Error converting data", error));
}

// Goes depth first: all that comes of one frame is dealt with before the next frame. The set is
// shared by the whole walk, so a channel reached twice fails even without a loop, for instance
// when two outputs of one rule both return a frame for channel B.
Result<> ChannelPipeline::ProcessChannelFrames(const Context& ctx, int64_t orgID, std::string_view channel,
                                               std::span<const ChannelFrame> frames, Visited& visited) const {
  for (const ChannelFrame& item : frames) {
    const std::string_view target = item.Channel.empty() ? channel : std::string_view(item.Channel);
    TRY(Visit(visited, target));
    const std::vector<ChannelFrame> made = TRY(ProcessFrame(ctx, orgID, target, item.Frame));
    // Passing `target` makes an empty channel name in `made` stand for the channel whose outputs
    // returned the frame.
    TRY(ProcessChannelFrames(ctx, orgID, target, made, visited));
  }
  return {};
}

Result<std::vector<ChannelFrame>> ChannelPipeline::ProcessFrame(const Context& ctx, int64_t orgID,
                                                                std::string_view channel, FramePtr frame) const {
  std::string drawing = TRY(FormatForSpan(*frame));
  const Step step(tracer, ctx, "process_frame_", channel, orgID, channel, {{"frame", drawing}});
  // This is the rule of the frame's target, which may differ from the one whose converter made the
  // frame. Without a rule the frame ends here, and that is no failure.
  const auto rule = TRY_OR(ruleGetter.Get(orgID, channel), Logged(ctx, "Error getting rule", error));
  if (!rule) {
    logger.Debug("Rule not found", "channel", channel);
    return {};
  }
  const Vars vars = TRY(VarsOf(orgID, channel));
  for (const auto& processor : rule->FrameProcessors) {
    const std::string_view type = processor->Type();
    const Step inner(tracer, step.Context(), "apply_processor_", type, orgID, channel,
                     {{"frame", drawing}, {"processor", type}});
    // Each processor gets the result of the one before it. Null drops the frame, so neither later
    // processors nor outputs see it.
    frame = TRY_OR(processor->ProcessFrame(inner.Context(), vars, frame), Logged(ctx, "Error processing frame", error));
    if (!frame) {
      return {};
    }
    // Drawn again, so that the next span shows the frame as this processor left it.
    drawing = TRY(FormatForSpan(*frame));
  }
  std::vector<ChannelFrame> all;
  for (const auto& output : rule->FrameOutputters) {
    const std::string_view type = output->Type();
    const Step inner(tracer, step.Context(), "frame_output_", type, orgID, channel,
                     {{"frame", drawing}, {"output", type}});
    std::vector<ChannelFrame> made =
        TRY_OR(output->OutputFrame(inner.Context(), vars, frame), Logged(ctx, "Error outputting frame", error));
    std::ranges::move(made, std::back_inserter(all));
  }
  return all;
}

// Logs a bad channel name itself, so callers pass the failure on without Logged.
Result<Vars> ChannelPipeline::VarsOf(int64_t orgID, std::string_view channel) const {
  Result<plugin_sdk::live::Channel> address = plugin_sdk::live::ParseChannel(channel);
  if (!address) {
    logger.Error("Error parsing channel", "error", address.Err(), "channel", channel);
    return address.Err();
  }
  return Vars{.OrgID = orgID,
              .Channel = std::string(channel),
              .Scope = std::move(address->Scope),
              .Namespace = std::move(address->Namespace),
              .Path = std::move(address->Path)};
}

Result<std::string> ChannelPipeline::FormatForSpan(const data::Frame& frame) const {
  // Spans alone use the table, so it isn't drawn without a tracer.
  return tracer != nullptr ? frame.StringTable(32, 32) : std::string();
}

// Returns the same error, so that it can stand as the failure in TRY_OR. A cancellation isn't
// logged but still goes back to the caller.
Error ChannelPipeline::Logged(const Context& ctx, std::string_view message, const Error& error) const {
  if (!util::IsCancellation(ctx, error)) {
    logger.Error(message, "error", error);
  }
  return error;
}

}  // namespace lumeris::pipeline
