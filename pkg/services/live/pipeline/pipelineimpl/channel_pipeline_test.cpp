/*
 * Runs channel pipelines over rules built in memory and checks which components are asked, in what
 * order and with what. The fixture is itself the rule getter, so a test fills its map of rules and
 * then pushes data into a channel. Stub components note what they get in a log shared with the
 * fixture, and answer with channels or an error chosen by the test. That log and the returned
 * result show the path of data and frames from rule to rule. A second pipeline with a recording
 * tracer serves the test of spans.
 */
#include "pkg/services/live/pipeline/pipelineimpl/channel_pipeline.h"

#include <functional>

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::pipeline {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const Context ctx;

/// Every kind of component in one: it notes that it was asked, and answers with what the test gave it.
class Part final : public Converter, public DataOutputter, public FrameProcessor, public FrameOutputter {
 public:
  // The log must outlive the part. Because all parts of a test write to the same one, it shows the
  // order between them. An error in place of channels makes a call fail, but after it has been
  // noted.
  Part(std::vector<std::string>& log, std::string name, Result<std::vector<std::string>> channels)
      : log(log), name(std::move(name)), channels(std::move(channels)) {}

  std::string_view Type() const override { return name; }

  Result<std::vector<ChannelFrame>> Convert(const Context&, const Vars& vars, std::string_view body) override {
    Note(vars, body);
    return Frames();
  }
  Result<std::vector<ChannelData>> OutputData(const Context&, const Vars& vars, std::string_view data) override {
    Note(vars, data);
    std::vector<ChannelData> all;
    for (const std::string& channel : TRY(channels)) {
      // The "+" tells data that an outputter passed on from data that was pushed: "x" comes to the
      // next channel as "x+".
      all.push_back({.Channel = channel, .Data = text::Concat(data, "+")});
    }
    return all;
  }
  /// Passes the frame on if the test has given channels, and else drops it.
  Result<FramePtr> ProcessFrame(const Context&, const Vars& vars, const FramePtr& frame) override {
    Note(vars, frame->Name);
    // Appending its own name makes the order of processors readable: "1" and then "2" turn "f"
    // into "f12".
    return TRY(channels).empty() ? nullptr : std::make_shared<data::Frame>(data::Frame{.Name = frame->Name + name});
  }
  Result<std::vector<ChannelFrame>> OutputFrame(const Context&, const Vars& vars, const FramePtr& frame) override {
    Note(vars, frame->Name);
    return Frames();
  }

 private:
  void Note(const Vars& vars, std::string_view what) {
    // The split channel must join up to the whole again, as "s", "n" and "a" do to "s/n/a".
    EXPECT_EQ(text::Join(std::vector{vars.Scope, vars.Namespace, vars.Path}, "/"), vars.Channel);
    log.push_back(text::Format("%s %d/%s %s", name, vars.OrgID, vars.Path, what));
  }

  Result<std::vector<ChannelFrame>> Frames() {
    std::vector<ChannelFrame> all;
    // An empty channel leaves the frame on the channel being processed. Each entry gets its own
    // frame, so "" listed twice means two frames.
    for (const std::string& channel : TRY(channels)) {
      all.push_back({.Channel = channel, .Frame = std::make_shared<data::Frame>(data::Frame{.Name = "f"})});
    }
    return all;
  }

  std::vector<std::string>& log;
  const std::string name;
  const Result<std::vector<std::string>> channels;
};

class PipelineTest : public testing::Test, public ChannelRuleGetter {
 protected:
  using Channels = std::vector<std::string>;

  std::unique_ptr<Part> New(std::string name, Result<Channels> channels = Channels()) {
    return std::make_unique<Part>(log, std::move(name), std::move(channels));
  }

  // Replaces a rule that the channel already has with an empty one. To add to an existing rule, go
  // through the map instead.
  LiveChannelRule& Rule(const std::string& channel) {
    auto& rule = rules["s/n/" + channel];
    rule = std::make_shared<LiveChannelRule>();
    return *rule;
  }

  Result<std::shared_ptr<const LiveChannelRule>> Get(int64_t /*orgID*/, std::string_view channel) override {
    const auto found = rules.find(std::string(channel));
    // Null means that the channel has no rule, which is not a failure.
    return found != rules.end() ? found->second : nullptr;
  }

  Result<bool> Push(std::string_view channel) {
    // Without this the log would still hold the calls of the push before.
    log.clear();
    return pipeline.ProcessInput(ctx, 7, text::Concat("s/n/", channel), "x");
  }

  std::vector<std::string> log;
  std::map<std::string, std::shared_ptr<LiveChannelRule>> rules;
  // Declared before the pipeline that keeps its address, and so destroyed after it.
  tracing::testkit::RecordingTracer tracer;
  ChannelPipeline pipeline{*this, nullptr};
  ChannelPipeline traced{*this, &tracer};
};

// Raw data goes out before conversion, and each converted frame runs to its end before the next
// one starts: the first reaches "last" on c before the second reaches "1". Data that came to b
// earlier doesn't stop a frame from coming there too, and c takes one frame from each of the two.
// On b the processor drops the frame, so "never" isn't asked.
TEST_F(PipelineTest, TakesDataThroughTheRulesOfItsChannels) {
  LiveChannelRule& a = Rule("a");
  a.DataOutputters.push_back(New("raw", Channels{"s/n/b"}));
  a.Converter = New("convert", Channels{"", "", "s/n/b", "s/n/gone"});
  a.FrameProcessors.push_back(New("1", Channels{""}));
  a.FrameProcessors.push_back(New("2", Channels{""}));
  a.FrameOutputters.push_back(New("out", Channels{"s/n/c"}));
  Rule("b").FrameProcessors.push_back(New("drop"));
  rules["s/n/b"]->FrameOutputters.push_back(New("never"));
  rules["s/n/b"]->DataOutputters.push_back(New("again"));
  Rule("c").FrameOutputters.push_back(New("last"));

  EXPECT_TRUE(MUST(Push("a")));
  EXPECT_THAT(log, ElementsAre("raw 7/a x", "again 7/b x+", "convert 7/a x",        //
                               "1 7/a f", "2 7/a f1", "out 7/a f12", "last 7/c f",  //
                               "1 7/a f", "2 7/a f1", "out 7/a f12", "last 7/c f", "drop 7/b f"));
  // Channel b has a rule but no converter, so the answer is false, as for a channel without a
  // rule.
  EXPECT_FALSE(MUST(Push("b")));
  EXPECT_THAT(log, ElementsAre("again 7/b x"));
  EXPECT_FALSE(MUST(Push("gone")));
  EXPECT_THAT(log, IsEmpty());
}

// Covers a loop of frames, a loop of data, and one outputter that names a channel twice.
TEST_F(PipelineTest, LetsNothingComeToAChannelTwice) {
  Rule("a").Converter = New("convert", Channels{""});
  rules["s/n/a"]->FrameOutputters.push_back(New("out", Channels{"s/n/b"}));
  Rule("b").FrameOutputters.push_back(New("back", Channels{"s/n/a"}));
  const Result<bool> frames = Push("a");
  EXPECT_FAILS(frames, "error processing frame: channel recursion: s/n/a");
  // The added prefix must leave the original error recognisable.
  EXPECT_FAILS(frames, ErrChannelRecursion);

  Rule("d").DataOutputters.push_back(New("out", Channels{"s/n/e"}));
  Rule("e").DataOutputters.push_back(New("back", Channels{"s/n/d"}));
  EXPECT_FAILS(Push("d"), "channel recursion: s/n/d");

  // No loop here: the second frame for g is enough to fail, although g has no rule.
  Rule("f").FrameOutputters.push_back(New("twice", Channels{"s/n/g", "s/n/g"}));
  rules["s/n/f"]->Converter = New("convert", Channels{""});
  EXPECT_FAILS(Push("f"), "error processing frame: channel recursion: s/n/g");
}

// No channel repeats in these chains, so the recursion check can't end them; a limit on their
// length has to.
TEST_F(PipelineTest, EndsChainsThatAreTooLongForAStack) {
  for (int i = 0; i < 20'000; ++i) {
    const std::string next = text::Format("s/n/%d", i + 1);
    Rule(std::to_string(i)).DataOutputters.push_back(New("out", Channels{next}));
    Rule(text::Format("f%d", i)).FrameOutputters.push_back(New("out", Channels{text::Format("s/n/f%d", i + 1)}));
  }
  EXPECT_FAILS(Push("0"), "the rules lead through more than 1000 channels");
  // The data needs a converter to become a frame, or the chain of frames would never start.
  rules["s/n/f0"]->Converter = New("convert", Channels{""});
  EXPECT_FAILS(Push("f0"), "error processing frame: the rules lead through more than 1000 channels");
}

// Failing parts are added from the last step to the first, so each new one must hide those behind
// it. Failures of processors and outputters get a prefix, those on raw data and in the converter
// don't.
TEST_F(PipelineTest, EndsAtTheFirstFailure) {
  const auto failing = [&](std::string name) { return New(std::move(name), errors::New("no luck")); };
  LiveChannelRule& a = Rule("a");
  a.Converter = New("convert", Channels{""});
  a.FrameOutputters.push_back(failing("out"));
  a.FrameOutputters.push_back(New("never"));
  EXPECT_FAILS(Push("a"), "error processing frame: no luck");
  EXPECT_THAT(log, ElementsAre("convert 7/a x", "out 7/a f"));
  a.FrameProcessors.push_back(failing("process"));
  EXPECT_FAILS(Push("a"), "error processing frame: no luck");
  a.Converter = failing("convert");
  EXPECT_FAILS(Push("a"), "no luck");
  a.DataOutputters.push_back(failing("raw"));
  EXPECT_FAILS(Push("a"), "no luck");
  // The converter fails with the same text, so the log has to show that it wasn't reached.
  EXPECT_THAT(log, ElementsAre("raw 7/a x"));
}

TEST_F(PipelineTest, ShowsEachStepToATracer) {
  LiveChannelRule& a = Rule("a");
  a.DataOutputters.push_back(New("raw"));
  a.Converter = New("convert", Channels{""});
  a.FrameProcessors.push_back(New("process", Channels{""}));
  a.FrameOutputters.push_back(New("out", errors::New("no luck")));
  EXPECT_FAILS(traced.ProcessInput(ctx, 7, "s/n/a", "x"), "error processing frame: no luck");

  std::vector<std::string> names;
  for (const tracing::testkit::RecordedSpan& span : tracer.Ended()) {
    names.push_back(std::string(text::TrimPrefix(span.Name, "live.pipeline.")));
    EXPECT_EQ(span.Attributes.at("orgId"), tracing::AttributeValue(int64_t{7}));
    EXPECT_EQ(span.TraceID, tracer.Ended().back().TraceID);
  }
  // Spans are listed as they end, so inner ones come before those around them, and the whole input
  // comes last. They end although the outputter fails.
  EXPECT_THAT(names, ElementsAre("data_output_raw", "process_data_s/n/a", "convert_convert", "apply_processor_process",
                                 "frame_output_out", "process_frame_s/n/a", "process_input_s/n/a", "process_input"));
  const tracing::testkit::RecordedSpan whole = tracer.Ended().back();
  EXPECT_EQ(whole.Attributes.at("body"), tracing::AttributeValue("x"));
  EXPECT_EQ(whole.StatusDescription, "error processing frame: no luck");
  // Entry 4 is the span of the frame output. It shows the frame as the processor left it, "f"
  // having become "fprocess".
  EXPECT_TRUE(std::get<std::string>(tracer.Ended()[4].Attributes.at("frame")).contains("fprocess"));
}

}  // namespace
}  // namespace lumeris::pipeline
