/*
 * Serves the live channels of the test data source. Paths that begin with "sim/" go to the
 * simulations, and the rest are random walks, told apart by name in RunStream and sent by
 * RunTestStream. A subscriber first gets the schema, after which packets need to hold nothing but
 * data; with the live pipeline switched on, it is each packet that carries the schema instead. The
 * frame helpers are shared by both steps, so that schema and data agree.
 */
#include "base/crypto/random.h"
#include "base/regex/regex.h"
#include "base/tasks/ticker.h"
#include "base/text/strings.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/tsdb/testdatasource/testdata.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::testdatasource {
namespace {

using crypto::RandomFraction;

data::FramePtr PlainFrame() {
  data::FramePtr frame = data::NewFrame("testdata", {data::NewField<Time>("Time"), data::NewField<double>("Value"),
                                                     data::NewField<double>("Min"), data::NewField<double>("Max")});
  frame->Extend(1);
  return frame;
}

// A subscription needs it for the schema alone, while a stream fills two rows, one for each
// series.
data::FramePtr LabeledFrame(int64_t rows) {
  data::FramePtr frame = data::NewFrame("labeled", {data::NewField<std::string>("labels"), data::NewField<Time>("Time"),
                                                    data::NewField<double>("Value")});
  frame->Extend(rows);
  return frame;
}

void SetPlainRow(data::Frame& frame, const Time& time, double walker) {
  // The 0.01 keeps the minimum below and the maximum above the value even when the random part is
  // 0.
  const double min = walker - (50 * RandomFraction() + 0.01);
  const double max = walker + (50 * RandomFraction() + 0.01);
  frame.SetRow(0, {time, walker, min, max});
}

void SetLabeledRows(data::Frame& frame, const Time& time, double walker) {
  // The second label changes every 3 seconds for A and every 7 for B: at second 59 they are p19
  // and p8.
  const int second = time.ToCivil().Second;
  frame.SetRow(0, {text::Format("s=A,s=p%d,x=X", second / 3), time, walker});
  frame.SetRow(1, {text::Format("s=B,s=p%d,x=X", second / 7), time, walker + 10});
}

std::string LoginOf(const backend::PluginContext& context) {
  return context.User ? context.User->Login : "";
}

}  // namespace

/// How a random walk is sent.
struct Service::TestStream {
  Duration Interval{};
  double Drop = 0;  ///< The part of all ticks at which nothing is sent.
  bool Labeled = false;
};

// Doesn't check the names of random walks: an unknown path gets the plain schema and is refused
// later, by RunStream.
Result<backend::SubscribeStreamResponse> Service::SubscribeStream(const Context& ctx,
                                                                  const backend::SubscribeStreamRequest& request) {
  logger.FromContext(ctx).Debug("Allowing access to stream", "path", request.Path, "user",
                                LoginOf(request.PluginContext));
  if (request.Path.starts_with("sim/")) {
    return sims.SubscribeStream(request);
  }
  backend::SubscribeStreamResponse response;
  if (!features.IsEnabled(featuremgmt::FlagLivePipeline)) {
    const data::FramePtr frame = request.Path.contains("-labeled") ? LabeledFrame(1) : PlainFrame();
    response.InitialData = TRY(backend::NewInitialFrame(*frame, data::IncludeSchemaPart));
  }
  return response;
}

// Nobody may publish, whatever the path, and that is an answer and not an error.
Result<backend::PublishStreamResponse> Service::PublishStream(const Context& ctx,
                                                              const backend::PublishStreamRequest& request) {
  logger.FromContext(ctx).Debug("Attempt to publish into stream", "path", request.Path, "user",
                                LoginOf(request.PluginContext));
  return backend::PublishStreamResponse{.Status = backend::PublishStreamStatus::PermissionDenied};
}

Result<> Service::RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                            backend::StreamSender& sender) {
  // Not anchored, so the name may stand anywhere in the path and have a number after it, as in
  // "a/random-20Hz-stream-7/b". The other names must match in full.
  static const auto fast = regex::Regex::MustCompile(R"(random-20Hz-stream(-\d+)?)");
  const std::string& path = request.Path;
  logger.FromContext(ctx).Debug("New stream call", "path", path);
  if (path.starts_with("sim/")) {
    return sims.RunStream(ctx, request, sender);
  }
  if (path == "random-2s-stream") {
    return RunTestStream(ctx, path, {.Interval = 2s}, sender);
  }
  if (path == "random-flakey-stream") {
    return RunTestStream(ctx, path, {.Interval = 100ms, .Drop = 0.75}, sender);
  }
  if (path == "random-labeled-stream") {
    return RunTestStream(ctx, path, {.Interval = 200ms, .Drop = 0.2, .Labeled = true}, sender);
  }
  if (fast.Matches(path)) {
    return RunTestStream(ctx, path, {.Interval = 50ms}, sender);
  }
  return errors::Format("testdata plugin does not support path: %s", path);
}

// Runs until the context is cancelled or the sender fails. The walk starts between 0 and 100.
Result<> Service::RunTestStream(const Context& ctx, std::string_view path, const TestStream& stream,
                                backend::StreamSender& sender) const {
  double walker = 100 * RandomFraction();
  tasks::Ticker ticker(clock, stream.Interval);
  // One frame serves the whole stream, and its rows are overwritten at each tick.
  const data::FramePtr frame = stream.Labeled ? LabeledFrame(2) : PlainFrame();
  while (ticker.Wait(ctx)) {
    // With a Drop of 0 this is never true. A dropped tick leaves the walk where it was, so gaps
    // don't show as jumps.
    if (stream.Drop > RandomFraction()) {
      continue;
    }
    walker += RandomFraction() - 0.5;
    (stream.Labeled ? SetLabeledRows : SetPlainRow)(*frame, clock.Now(), walker);
    // A failure to send ends the stream with that error, as its receiver is gone.
    TRY(sender.SendFrame(
        *frame, features.IsEnabled(featuremgmt::FlagLivePipeline) ? data::IncludeBothParts : data::IncludeDataPart));
  }
  logger.FromContext(ctx).Debug("Stop streaming data for path", "path", path);
  // The loop ends when the context does, so this reports the cancellation.
  return ctx.Check();
}

}  // namespace lumeris::testdatasource
