/*
 * Carries frames to where a channel rule wants them: into managed streams, to local subscribers,
 * to remote writers or on to other channels. NewFrameOutputter picks an output by the type string
 * of its configuration, and calls itself for outputs nested in "multiple" and "conditional".
 * Outputs that deliver a frame themselves return an empty list, whereas redirects and field
 * watchers return frames paired with their target channel and leave the sending to the caller.
 * Field watchers also keep the last compared frame in a shared FrameStorage. Streams, publisher,
 * storage and clock are held by reference, so they must outlive the outputs.
 */
#include <algorithm>
#include <ranges>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/live/pipeline/pipelineimpl/components.h"
#include "pkg/services/live/pipeline/pipelineimpl/required.h"
#include "pkg/services/live/pipeline/pipelineimpl/writers.h"
#include "pkg/services/live/publisher.h"

namespace lumeris::pipeline {
namespace {

using ChannelFrames = std::vector<ChannelFrame>;

// Looks up the stream anew for each frame by organisation, scope and namespace, while the path
// only says where in that stream the frame is pushed.
class ManagedStreamFrameOutput final : public FrameOutputter {
 public:
  explicit ManagedStreamFrameOutput(managedstream::Runner& streams) : streams(streams) {}

  std::string_view Type() const override { return "managedStream"; }

  Result<ChannelFrames> OutputFrame(const Context& ctx, const Vars& vars, const FramePtr& frame) override {
    TRY(streams.GetOrCreateStream(vars.OrgID, vars.Scope, vars.Namespace)->Push(ctx, vars.Path, *frame));
    return {};
  }

 private:
  managedstream::Runner& streams;
};

class LocalSubscribersFrameOutput final : public FrameOutputter {
 public:
  explicit LocalSubscribersFrameOutput(live::LocalPublisher& node) : node(node) {}

  std::string_view Type() const override { return "localSubscribers"; }

  Result<ChannelFrames> OutputFrame(const Context& /*ctx*/, const Vars& vars, const FramePtr& frame) override {
    // Marshalling comes first, so a frame that can't be turned into JSON fails before anything is
    // published.
    const std::string json = TRY(frame->MarshalJSON());
    // The message carries the whole JSON, so its length grows with the frame.
    TRY_OR(node.PublishLocal(vars.OrgID, vars.Channel, json), errors::Format("error publishing %s: %w", json, error));
    return {};
  }

 private:
  live::LocalPublisher& node;
};

class RedirectFrameOutput final : public FrameOutputter {
 public:
  explicit RedirectFrameOutput(std::string channel) : channel(std::move(channel)) {}

  std::string_view Type() const override { return "redirect"; }

  Result<ChannelFrames> OutputFrame(const Context& /*ctx*/, const Vars& vars, const FramePtr& frame) override {
    // The channel of a frame is known only from `vars`, so this is checked for each frame and not
    // when the rule is built.
    if (channel == vars.Channel) {
      return errors::Format("redirect to the same channel: %s", channel);
    }
    // Hands on the same shared frame under another channel; its contents aren't copied.
    return ChannelFrames{{channel, frame}};
  }

 private:
  const std::string channel;
};

// Puts a condition before one inner output. A condition that doesn't hold is no error: the result
// is an empty list, as if the output had nothing to pass on. A check that fails is returned as an
// error, and the inner output isn't called.
class ConditionalOutput final : public FrameOutputter {
 public:
  ConditionalOutput(std::unique_ptr<FrameConditionChecker> condition, std::unique_ptr<FrameOutputter> output)
      : condition(std::move(condition)), output(std::move(output)) {}

  std::string_view Type() const override { return "conditional"; }

  Result<ChannelFrames> OutputFrame(const Context& ctx, const Vars& vars, const FramePtr& frame) override {
    const bool holds = TRY(condition->CheckFrameCondition(ctx, *frame));
    return holds ? output->OutputFrame(ctx, vars, frame) : ChannelFrames();
  }

 private:
  const std::unique_ptr<FrameConditionChecker> condition;
  const std::unique_ptr<FrameOutputter> output;
};

// Gives the same frame to its outputs one after the other and joins what they return. If three
// outputs return 1, 0 and 2 frames, the caller gets 3, in the order of the outputs.
class MultipleFrameOutput final : public FrameOutputter {
 public:
  explicit MultipleFrameOutput(std::vector<std::unique_ptr<FrameOutputter>> outputs) : outputs(std::move(outputs)) {}

  std::string_view Type() const override { return "multiple"; }

  Result<ChannelFrames> OutputFrame(const Context& ctx, const Vars& vars, const FramePtr& frame) override {
    ChannelFrames all;
    for (const std::unique_ptr<FrameOutputter>& output : outputs) {
      const Result<ChannelFrames> frames = output->OutputFrame(ctx, vars, frame);
      if (!frames) {
        logger.Error("Error outputting frame", "error", frames.Err());
        // Later outputs are skipped and the frames gathered so far are dropped, but what earlier
        // outputs have already delivered isn't undone.
        return frames;
      }
      std::ranges::copy(*frames, std::back_inserter(all));
    }
    return all;
  }

 private:
  const std::vector<std::unique_ptr<FrameOutputter>> outputs;
  const log::Logger logger = log::New("live.pipeline");
};

/// The last field of that name, or null.
const data::Field* LastField(const FramePtr& frame, std::string_view name) {
  if (!frame) {
    return nullptr;
  }
  // Searched from the back, so that of several fields with the same name the last one wins. The
  // result points into the frame and is valid only as long as the frame is.
  const auto fields = std::views::reverse(frame->Fields);
  const auto field = std::ranges::find(fields, name, &data::Field::Name);
  return field != fields.end() ? field->get() : nullptr;
}

/// Watches a field, and tells another channel how it changes from one frame to the next.
class FieldWatcher : public FrameOutputter {
 public:
  FieldWatcher(std::string fieldName, std::string channel, FrameStorage& storage)
      : fieldName(std::move(fieldName)), channel(std::move(channel)), storage(storage) {}

  Result<ChannelFrames> OutputFrame(const Context& /*ctx*/, const Vars& vars, const FramePtr& frame) final {
    const data::Field* watched = LastField(frame, fieldName);
    // Without a value there is nothing to compare. The storage stays as it is, so the next frame
    // that has rows is compared with the same former frame.
    if (watched == nullptr || watched->Len() == 0) {
      return {};
    }
    // The key is the channel that is told of the changes, not the one the frame came in on. The
    // local pointer also keeps the frame alive while `former` points into it.
    const FramePtr before = storage.Get(vars.OrgID, channel);
    const data::Field* former = LastField(before, fieldName);
    // An empty former field is passed as null, because the implementations read its last row
    // without checking the length.
    const data::FramePtr changes =
        TRY(FindChanges(*watched, former != nullptr && former->Len() > 0 ? former : nullptr));
    if (!changes) {
      return {};
    }
    // Done only after the comparison has succeeded, so an error leaves the former frame in place.
    // It is also done when nothing has changed, before the row count is looked at.
    storage.Set(vars.OrgID, channel, frame);
    return changes->Rows() > 0 ? ChannelFrames{{channel, changes}} : ChannelFrames();
  }

 protected:
  /// A row for each change. `former` is what the field was before, or null; both have rows. Null when they can't be
  /// compared; then the next frame is compared with the former one again.
  virtual Result<data::FramePtr> FindChanges(const data::Field& watched, const data::Field* former) const = 0;

 private:
  const std::string fieldName;
  const std::string channel;
  FrameStorage& storage;
};

/// Nothing when there are no thresholds to watch.
Result<std::optional<std::vector<data::Threshold>>> StepsOf(const data::Field& field) {
  if (!field.Config || !field.Config->Thresholds) {
    return std::nullopt;
  }
  const data::ThresholdsConfig& thresholds = *field.Config->Thresholds;
  // Steps of another mode can't be held against raw values, so such a field makes the output fail
  // instead of being passed over.
  if (thresholds.Mode.String() != "absolute") {
    return errors::Format("unsupported threshold mode: %s", thresholds.Mode);
  }
  // An empty list counts as no thresholds, so callers that get steps have at least one.
  return thresholds.Steps && !thresholds.Steps->empty() ? thresholds.Steps : std::nullopt;
}

/// The last step that the value reaches; an empty one when it reaches none.
data::Threshold StepOf(const std::vector<data::Threshold>& steps, double value) {
  // The steps must be in ascending order, for the search ends at the first one not reached. With
  // steps at 0, 50 and 80, a value of 60 passes 0 and 50, stops at 80 and gives the step at 50,
  // while -5 gives the empty step.
  data::Threshold reached;
  for (const data::Threshold& step : steps) {
    // Negated rather than written as a greater-than, so that NaN, for which each comparison is
    // false, stops at the first step and reaches none.
    if (!(step.Value.Value <= value)) {
      break;
    }
    reached = step;
  }
  return reached;
}

// Reports when a numeric field moves into another threshold state. With "ok" from 0, "alert" from
// 80 and a former last value of 70, the rows 75, 85, 90 and 60 give two changes: 85 to "alert" and
// 60 to "ok". Neighbouring steps that share a state cause no row, since only the state is
// compared.
class ThresholdOutput final : public FieldWatcher {
 public:
  ThresholdOutput(ThresholdOutputConfig config, FrameStorage& storage, const tasks::Clock& clock)
      : FieldWatcher(std::move(config.FieldName), std::move(config.Channel), storage), clock(clock) {}

  std::string_view Type() const override { return "threshold"; }

 private:
  Result<data::FramePtr> FindChanges(const data::Field& watched, const data::Field* former) const override {
    const auto steps = TRY(StepsOf(watched));
    // Null, unlike a frame without rows, keeps FieldWatcher from storing this frame, so one with
    // gaps never becomes the base of a later comparison here.
    if (!steps || !HoldsOnlyNumbers(watched)) {
      return nullptr;
    }
    // Stays empty when there is no former field. An empty optional differs from every string, even
    // an empty one, so the first row is then reported.
    std::optional<std::string> state;
    if (former != nullptr) {
      // Only the last row of the former field counts, since the first new row follows on from it.
      const double* last =
          former->Type() == data::types::NullableFloat64 ? former->Find<double>(former->Len() - 1) : nullptr;
      if (last == nullptr) {
        return nullptr;
      }
      // The former value is judged by the steps of the new frame, so a change of the thresholds
      // alone isn't reported as a change of state.
      state = StepOf(*steps, *last).State;
    }

    const auto times = data::NewField<Time>("time");
    const auto values = data::NewField<double>("value");
    const auto states = data::NewField<std::string>("state");
    const auto colors = data::NewField<std::string>("color");
    for (int64_t row = 0; row < watched.Len(); ++row) {
      // Read without a check, because HoldsOnlyNumbers has ruled out null cells and other types.
      const double value = *watched.Find<double>(row);
      const data::Threshold step = StepOf(*steps, value);
      if (state != step.State) {
        // The time is that of the clock at the comparison, not one taken from the frame. All four
        // columns get a value for each change, which keeps them equally long.
        times->Push(clock.Now());
        values->Push(value);
        states->Push(step.State);
        colors->Push(step.Color);
        state = step.State;
      }
    }
    return data::NewFrame("state", {times, values, states, colors});
  }

  static bool HoldsOnlyNumbers(const data::Field& field) {
    // The type is tested first, since the cells are then read as optional doubles.
    return field.Type() == data::types::NullableFloat64 &&
           std::ranges::all_of(field.Cells<data::Optional<double>>(), [](const auto& cell) { return bool(cell); });
  }

  const tasks::Clock& clock;
};

// Reports each change of a field of whatever type, with the old and the new value. After a former
// last value of 1, the rows 1, 2, 2 and 3 give two changes: 1 to 2 and 2 to 3. It never answers
// null, so FieldWatcher stores every frame in which the field has rows.
class ChangeLogFrameOutput final : public FieldWatcher {
 public:
  ChangeLogFrameOutput(ChangeLogOutputConfig config, FrameStorage& storage, const tasks::Clock& clock)
      : FieldWatcher(std::move(config.FieldName), std::move(config.Channel), storage), clock(clock) {}

  std::string_view Type() const override { return "changeLog"; }

 private:
  Result<data::FramePtr> FindChanges(const data::Field& watched, const data::Field* former) const override {
    std::optional<data::Value> last;
    // A former field of another type counts as none, because its values wouldn't fit the "old"
    // column, which takes the type of the watched field.
    if (former != nullptr && former->Type() == watched.Type()) {
      last = former->At(former->Len() - 1);
    }

    const auto times = data::NewField<Time>("time");
    const auto olds = data::NewFieldFromFieldType(watched.Type(), 0);
    const auto news = data::NewFieldFromFieldType(watched.Type(), 0);
    olds->Name = "old";
    news->Name = "new";
    for (int64_t row = 0; row < watched.Len(); ++row) {
      data::Value value = watched.At(row);
      // While `last` is empty it differs from any value, so without a usable former field the
      // first row is always reported.
      if (last != value) {
        times->Push(clock.Now());
        if (last) {
          olds->Append(*last);
        } else {
          // There is no old value to show, but the column still needs a row to stay as long as the
          // other two.
          olds->Extend(1);
        }
        news->Append(value);
        // Must come after the value has been appended, as it is moved from here.
        last = std::move(value);
      }
    }
    return data::NewFrame("change", {times, olds, news});
  }

  const tasks::Clock& clock;
};

class RemoteWriteFrameOutput final : public FrameOutputter {
 public:
  explicit RemoteWriteFrameOutput(Writers::WriteSeries write) : write(std::move(write)) {}

  std::string_view Type() const override { return "remoteWrite"; }

  Result<ChannelFrames> OutputFrame(const Context& /*ctx*/, const Vars& /*vars*/, const FramePtr& frame) override {
    // The conversion takes a span of frames, so the one frame is passed as a span of length one.
    // The output reports success once `write` returns.
    write(remotewrite::TimeSeriesFromFramesLabelsColumn({&frame, 1}));
    return {};
  }

 private:
  const Writers::WriteSeries write;
};

class ZephrinLogFrameOutput final : public FrameOutputter {
 public:
  explicit ZephrinLogFrameOutput(Writers::WriteLine write) : write(std::move(write)) {}

  std::string_view Type() const override { return "zephrinlog"; }

  Result<ChannelFrames> OutputFrame(const Context& /*ctx*/, const Vars& vars, const FramePtr& frame) override {
    const std::string json = TRY(frame->MarshalJSON());
    // The frame name and the channel become labels, and the whole frame as JSON is the line.
    write({{"frame", frame->Name}, {"channel", vars.Channel}}, json);
    return {};
  }

 private:
  const Writers::WriteLine write;
};

// The counterpart for raw data that hasn't become a frame: the bytes are written as they came, and
// the channel is the only label.
class ZephrinLogDataOutput final : public DataOutputter {
 public:
  explicit ZephrinLogDataOutput(Writers::WriteLine write) : write(std::move(write)) {}

  std::string_view Type() const override { return "zephrinlog"; }

  Result<std::vector<ChannelData>> OutputData(const Context& /*ctx*/, const Vars& vars,
                                              std::string_view data) override {
    write({{"channel", vars.Channel}}, data);
    return {};
  }

 private:
  const Writers::WriteLine write;
};

/// The password doesn't tell writers apart, but it may decide whose data they carry. So each write configuration has
/// its own, even where several lead to the same URL and user.
std::string OwnerOf(const OutputContext& context, std::string_view uid) {
  return text::Concat(context.Owner, " ", uid);
}

// Finds the endpoint of a write configuration and gets a writer for it. The caller supplies the
// start of the message for a failed lookup, since frame and data outputs word it differently.
Result<Writers::WriteLine> LogWriterFor(const std::string& uid, const OutputContext& context,
                                        std::string_view passwordFailure) {
  const std::optional<Endpoint> endpoint =
      TRY_OR(context.FindEndpoint(uid), errors::New(text::Concat(passwordFailure, ": ", error.Text()), error));
  // Only an empty optional is refused. The default Endpoint that StorageRuleBuilder gives for a
  // missing configuration gets past this check and on to the writers.
  if (!endpoint) {
    return errors::Format("unknown zephrinLog backend uid: %s", uid);
  }
  return context.Writers.ForZephrinLog(OwnerOf(context, uid), *endpoint);
}

Result<Writers::WriteSeries> SeriesWriterFor(const RemoteWriteOutputConfig& config, const OutputContext& context) {
  const std::optional<Endpoint> endpoint =
      TRY_OR(context.FindEndpoint(config.UID), errors::Format("error getting password: %w", error));
  if (!endpoint) {
    return errors::Format("unknown write config uid: %s", config.UID);
  }
  return context.Writers.ForRemoteWrite(OwnerOf(context, config.UID), *endpoint, config.SampleMilliseconds);
}

}  // namespace

// Fails on an unknown or empty type and on a type whose settings are absent. Nested outputs are
// built with the same context, so they have the same owner as the rule around them.
Result<std::unique_ptr<FrameOutputter>> NewFrameOutputter(const FrameOutputterConfig& config,
                                                          const OutputContext& context) {
  const std::string& type = config.Type;
  if (type == "managedStream") {
    return std::make_unique<ManagedStreamFrameOutput>(context.ManagedStreams);
  }
  if (type == "localSubscribers") {
    return std::make_unique<LocalSubscribersFrameOutput>(context.Node);
  }
  if (type == "multiple") {
    const MultipleOutputterConfig settings = TRY(Required(config.MultipleOutputterConfig, type));
    // An absent list is built like an empty one, which gives an output that does nothing and
    // succeeds.
    auto outputs = TRY(BuildAll<FrameOutputter>(
        settings.Outputters, [&](const FrameOutputterConfig& inner) { return NewFrameOutputter(inner, context); }));
    return std::make_unique<MultipleFrameOutput>(std::move(outputs));
  }
  if (type == "redirect") {
    const RedirectOutputConfig settings = TRY(Required(config.RedirectOutputConfig, type));
    return std::make_unique<RedirectFrameOutput>(settings.Channel);
  }
  if (type == "conditional") {
    const ConditionalOutputConfig settings = TRY(Required(config.ConditionalOutputConfig, type));
    // What is absent is built like a component without a type, and so refused.
    auto condition = TRY(NewFrameConditionChecker(settings.Condition.value_or(FrameConditionCheckerConfig())));
    auto output = TRY(NewFrameOutputter(settings.Outputter ? *settings.Outputter : FrameOutputterConfig(), context));
    return std::make_unique<ConditionalOutput>(std::move(condition), std::move(output));
  }
  if (type == "threshold") {
    // Required returns a copy, so the settings can be moved on without emptying the stored
    // configuration.
    ThresholdOutputConfig settings = TRY(Required(config.ThresholdOutputConfig, type));
    return std::make_unique<ThresholdOutput>(std::move(settings), context.FrameStorage, context.Clock);
  }
  if (type == "changeLog") {
    ChangeLogOutputConfig settings = TRY(Required(config.ChangeLogOutputConfig, type));
    return std::make_unique<ChangeLogFrameOutput>(std::move(settings), context.FrameStorage, context.Clock);
  }
  if (type == "remoteWrite") {
    const RemoteWriteOutputConfig settings = TRY(Required(config.RemoteWriteOutputConfig, type));
    // The writer is fetched while the rule is built, so an unknown uid or a failed password shows
    // then and not at the first frame.
    Writers::WriteSeries write = TRY(SeriesWriterFor(settings, context));
    return std::make_unique<RemoteWriteFrameOutput>(std::move(write));
  }
  if (type == "zephrinlog") {
    const ZephrinLogOutputConfig settings = TRY(Required(config.ZephrinLogOutputConfig, type));
    Writers::WriteLine write = TRY(LogWriterFor(settings.UID, context, "error getting password"));
    return std::make_unique<ZephrinLogFrameOutput>(std::move(write));
  }
  return errors::Format("unknown output type: %s", type);
}

// Doesn't test the type, which only serves the error message here; the caller must have chosen
// this output already.
Result<std::unique_ptr<DataOutputter>> NewZephrinLogDataOutput(const DataOutputterConfig& config,
                                                               const OutputContext& context) {
  const ZephrinLogOutputConfig settings = TRY(Required(config.ZephrinLogOutputConfig, config.Type));
  Writers::WriteLine write = TRY(LogWriterFor(settings.UID, context, "error constructing basicAuth"));
  return std::make_unique<ZephrinLogDataOutput>(std::move(write));
}

}  // namespace lumeris::pipeline
