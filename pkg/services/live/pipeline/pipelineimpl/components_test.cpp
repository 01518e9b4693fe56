/*
 * Builds components from JSON settings, as stored rules hold them, runs them on small inputs and
 * compares the results as text. Converters, processors and conditions need little more than a
 * channel and a frame. Frame outputs run in a fixture with a live server, managed streams, frame
 * storage and writers. Each output there is built anew, so what one call remembers for the next
 * must lie in those shared services. Time comes from manual clocks, which keeps timestamps fixed
 * and lets a test decide when writers send.
 */
#include "pkg/services/live/pipeline/pipelineimpl/components.h"

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/json/reader.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/managedstream/managedstreamimpl/runner.h"
#include "pkg/services/live/pipeline/pipelineimpl/writers.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::pipeline {
namespace {

using data::Optional;
using data::testkit::CellsText;
using testing::ElementsAre;
using testing::HasSubstr;

// Several expectations rest on this channel: jsonAuto names its frame after the path "p",
// influxAuto appends the measurement to the whole channel, and a redirect to "stream/s/p" counts
// as one to itself.
const Vars OnChannel{.OrgID = 1, .Channel = "stream/s/p", .Scope = "stream", .Namespace = "s", .Path = "p"};

/// "p: Time=...; a{host=x}=1".
std::string Describe(const data::Frame& frame) {
  // Labels appear in braces when there are any. The cells of a field follow its name, separated by
  // spaces.
  const auto describe = [](const data::FieldPtr& field) {
    const std::string labels = field->LabelsOrEmpty().String();
    return text::Concat(field->Name, labels.empty() ? "" : text::Concat("{", labels, "}"), "=", CellsText(*field));
  };
  return text::Concat(frame.Name, ": ", text::Join(frame.Fields, "; ", describe));
}

/// Each frame as "channel p: ...".
std::vector<std::string> Describe(const std::vector<ChannelFrame>& frames) {
  std::vector<std::string> described;
  for (const ChannelFrame& frame : frames) {
    // A frame without a channel gets no prefix, so a missing channel can be told from a wrong one.
    described.push_back(text::Concat(frame.Channel, frame.Channel.empty() ? "" : " ", Describe(*frame.Frame)));
  }
  return described;
}

template <class Config>
Config Read(std::string_view json) {
  // Settings that can't be read end the test here, so an expected failure has to come from the
  // component or its making.
  return MUST(json::Unmarshal<Config>(json));
}

// Makes a converter for a single use. Failures to build it and failures to convert come back the
// same way, so one table can hold both kinds.
Result<std::vector<ChannelFrame>> Convert(std::string_view config, std::string_view body) {
  const testkit::ManualClock clock;
  return TRY(NewConverter(Read<ConverterConfig>(config), clock))->Convert({}, OnChannel, body);
}

TEST(Converters, MakeFrames) {
  // The time of a manual clock that nobody has advanced; it takes the place of NOW in the expected
  // frames.
  const std::string_view time = "2024-01-02T03:04:05Z";
  // Settings, body and expected frames. Some rules to see: jsonAuto builds names from the path, as
  // in "a.b" and "c[0]", and leaves out nulls unless a field tip gives them a type; a tip also
  // adds a null field for a key that the body lacks. In jsonExact, scripts of one conversion share
  // their variables: "twice" sets y to 3, and "more" finds it greater than 1, so the order of
  // fields matters. Labels come out sorted by name, with numbers turned into text.
  const std::tuple<std::string_view, std::string_view, std::vector<std::string>> cases[] = {
      {R"({"type":"influxAuto","influxAuto":{"frameFormat":"labels_column"}})",
       "cpu,host=a v=1 0\nmem v=2 0",
       {"stream/s/p/cpu cpu: labels=host=a; time=1970-01-01T00:00:00Z; v=1",
        "stream/s/p/mem mem: labels=; time=1970-01-01T00:00:00Z; v=2"}},
      {R"({"type":"jsonFrame"})",
       R"({"schema":{"name":"f","fields":[{"name":"v","type":"number","typeInfo":{"frame":"float64"}}]},"data":{"values":[[1,2]]}})",
       {"f: v=1 2"}},
      {R"({"type":"jsonAuto"})", R"({"a":{"b":1},"c":[true,"x",null]})", {"p: Time=NOW; a.b=1; c[0]=true; c[1]=x"}},
      {R"({"type":"jsonAuto"})", "[1,2]", {"p: Time=NOW; [0]=1; [1]=2"}},
      {R"({"type":"jsonAuto"})", "7", {"p: Time=NOW; =7"}},
      {R"({"type":"jsonAuto","jsonAuto":{"fieldTips":{"a":{"name":"a","type":"*float64"},
           "b":{"name":"b","type":"*string"}}}})",
       R"({"a":null})",
       {"p: Time=NOW; a=null; b=null"}},
      {R"({"type":"jsonExact","jsonExact":{"fields":[
           {"name":"t","type":"time.Time","value":"#{now}"},
           {"name":"v","type":"*float64","value":"$.v"},
           {"name":"none","type":"*float64","value":"$.none"},
           {"name":"null","type":"*float64","value":"$.null"},
           {"name":"s","type":"*string","value":"$.a[0].s","labels":[{"name":"h","value":"$.host"},
             {"name":"h2","value":"{x.host}"},{"name":"c","value":"fixed"},{"name":"n","value":"$.v"}]},
           {"name":"twice","type":"*float64","value":"{var y = x.v; y * 2}"},
           {"name":"more","type":"*bool","value":"{y > 1}"},
           {"name":"empty","type":"*bool","value":"text"}]}})",
       R"({"v":3,"null":null,"a":[{"s":"é"}],"host":"x"})",
       {"p: t=NOW; v=3; none=null; null=null; s{c=fixed, h=x, h2=x, n=3}=é; twice=6; more=true; empty=null"}},
  };
  for (const auto& [config, body, frames] : cases) {
    const auto converted = Convert(config, body);
    // Stops at a failure, since the frames below can be read from a success alone.
    ASSERT_OK(converted) << config;
    std::vector<std::string> expected;
    for (const std::string& frame : frames) {
      expected.push_back(text::ReplaceAll(frame, "NOW", time));
    }
    EXPECT_EQ(Describe(*converted), expected);
  }
}

// Each case must fail with its exact text, whether the settings are refused while building or the
// body while converting.
TEST(Converters, RefuseWhatDoesNotFit) {
  // Settings with a single field "f". The %q puts type and value in quotes, so paths and scripts
  // can be passed in as they are.
  const auto exact = [](std::string_view type, std::string_view value) {
    return text::Format(R"({"type":"jsonExact","jsonExact":{"fields":[{"name":"f","type":%q,"value":%q}]}})", type,
                        value);
  };
  const std::string Body = R"({"v":3,"s":"x","null":null,"list":[1,2]})";
  // A type with a star can hold null and one without can't, so "float64" fails where "*float64"
  // would give null. The long list has 100,001 values, one more than allowed. The long key is 1
  // MiB and its list has 71 values; as each field name repeats the key, a body of about 1 MiB
  // would need over 71 MiB of names. The endless script must be cut off by a timeout.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {R"({"type":"csv"})", "", "unknown converter type: csv"},
      {R"({"type":"jsonExact"})", "", "missing configuration for jsonExact"},
      {R"({"type":"influxAuto","influxAuto":{}})", "", "unsupported frame format"},
      {R"({"type":"jsonAuto"})", "", "invalid value"},
      {R"({"type":"jsonAuto"})", R"({"a":x})", "invalid value"},
      {R"({"type":"jsonAuto"})", R"({"a":null})", "no fields found"},
      {R"({"type":"jsonAuto","jsonAuto":{"fieldTips":{"a":{"name":"a","type":"float64"}}}})", R"({"a":null})",
       R"(the type of field "a" can't hold null)"},
      {R"({"type":"jsonAuto"})", text::Concat("[0", text::Repeat(",0", 100'000), "]"), "more than 100000 fields"},
      {R"({"type":"jsonAuto"})", text::Format(R"({"%s":[%s0]})", std::string(1 << 20, 'a'), text::Repeat("0,", 70)),
       "the names of the fields are too long"},
      {exact("*float64", "$.s"), Body, "malformed float64 type for f: string"},
      {exact("*float64", "$.list[*]"), Body, "too many values"},
      {exact("*string", "$.v"), Body, "malformed string type"},
      {exact("*bool", "$.v"), Body, "unsupported field type: []*bool (f)"},
      {exact("float64", "$.none"), Body, R"(no value for field "f", which can't hold null)"},
      {exact("*string", "#{now}"), Body, "unsupported field type: []*string (f)"},
      {exact("*string", "{x.s}"), Body, "unsupported field type: []*string (f)"},
      {exact("*float64", "{x.s}"), Body, "unexpected return value: string"},
      {exact("*bool", "{x.v}"), Body, "unexpected return value"},
      {exact("*bool", "{for (;;);}"), Body, "timeout"},
      {exact("*float64", "$["), Body, R"(JSONPath "$[": unexpected end)"},
      {R"({"type":"jsonExact","jsonExact":{"fields":[{"name":"f"}]}})", Body, R"(field "f" has no type)"},
  };
  for (const auto& [config, body, message] : cases) {
    EXPECT_FAILS(Convert(config, body), message) << config;
  }
  // The 1001 brackets are never closed, yet the failure must be about their depth.
  EXPECT_FAILS(Convert(R"({"type":"jsonAuto"})", text::Repeat("[", 1001)), HasSubstr("nested deeper"));
  // The two columns have one and two values. The wording is left open; the message just mustn't be
  // empty.
  EXPECT_FAILS(Convert(R"({"type":"jsonFrame"})", R"({"schema":{"fields":[{"type":"number"},{"type":"number"}]},)"
                                                  R"("data":{"values":[[1],[1,2]]}})"),
               testing::Not(""));
}

// Names are matched with their case, and fields stay in the order of the frame, not of the list.
// An empty list keeps nothing in one kind and drops nothing in the other.
TEST(Processors, ChooseFields) {
  // Two fields are called "a", to show that a name stands for all fields that bear it.
  const auto frame = data::NewFrame("f", {data::NewField<double>("a", {}, {1}), data::NewField<double>("b", {}, {2}),
                                          data::NewField<double>("a", {}, {3})});
  // Tells whether the frame's other properties come through: dropFields carries the RefID over,
  // keepFields doesn't, and a chain loses it as soon as one keepFields is in it.
  frame->RefID = "R";
  const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
      {R"({"type":"keepFields","keepFields":{"fieldNames":["b","A"]}})", "f: b=2", ""},
      {R"({"type":"keepFields","keepFields":{"fieldNames":["x","a"]}})", "f: a=1; a=3", ""},
      {R"({"type":"keepFields","keepFields":{}})", "f: ", ""},
      {R"({"type":"dropFields","dropFields":{"fieldNames":["a"]}})", "f: b=2", "R"},
      {R"({"type":"dropFields","dropFields":{}})", "f: a=1; b=2; a=3", "R"},
      {R"({"type":"multiple","multiple":{"processors":[{"type":"dropFields","dropFields":{"fieldNames":["a"]}},
           {"type":"keepFields","keepFields":{"fieldNames":["a","b"]}}]}})",
       "f: b=2", ""},
      {R"({"type":"multiple","multiple":{}})", "f: a=1; b=2; a=3", "R"},
  };
  for (const auto& [config, described, refID] : cases) {
    const auto processor = MUST(NewFrameProcessor(Read<FrameProcessorConfig>(config)));
    // The same frame goes into every case, so a processor that changed it in place would spoil
    // those that follow.
    const FramePtr processed = MUST(processor->ProcessFrame({}, OnChannel, frame));
    EXPECT_EQ(Describe(*processed), described) << config;
    EXPECT_EQ(processed->RefID, refID) << config;
    EXPECT_EQ(frame->Fields.size(), 3) << "others hold the frame too";
  }
  EXPECT_FAILS(NewFrameProcessor({.Type = "x"}), "unknown processor type: x");
  // Missing settings are found while building, before any frame comes.
  EXPECT_FAILS(NewFrameProcessor({.Type = "keepFields"}), "missing configuration for keepFields");
}

// Comparisons read a nullable number in the first row. A null there, a field without rows or an
// absent field makes them false instead of failing.
TEST(Conditions, LookAtTheFirstRow) {
  // The first "v" can't hold null and is passed over: with its 7, "lt" 50 would be true, but the
  // second "v" decides with 50. "plain" is false for the same reason, though it holds 50. The null
  // in the second row of "v" doesn't count.
  const data::FramePtr frame =
      data::NewFrame("f", {data::NewField<double>("v", {}, {7}), data::NewField<Optional<double>>("v", {}, {50, {}}),
                           data::NewField<Optional<double>>("null", {}, {{}, 1}),
                           data::NewField<Optional<double>>("none"), data::NewField<double>("plain", {}, {50})});
  const auto check = [&](const std::string& config) {
    return MUST(NewFrameConditionChecker(Read<FrameConditionCheckerConfig>(config)))->CheckFrameCondition({}, *frame);
  };
  // The number compared with is 50 in each case, so "v" is exactly on the border and "gt" differs
  // from "gte".
  const auto compare = [](std::string_view field, std::string_view op) {
    return text::Format(R"({"type":"numberCompare","numberCompare":{"fieldName":%q,"op":%q,"value":50}})", field, op);
  };
  // The conditions are JSON objects joined by commas; an empty text gives an empty list, for which
  // "any" is false and "all" true.
  const auto multiple = [](std::string_view type, std::string_view conditions) {
    return text::Format(R"({"type":"multiple","multiple":{"conditionType":%q,"conditions":[%s]}})", type, conditions);
  };
  const std::string yes = compare("v", "eq");
  const std::string no = compare("v", "ne");
  const std::string both = yes + "," + no;
  const std::pair<std::string, bool> cases[] = {
      {yes, true},
      {no, false},
      {compare("v", "gt"), false},
      {compare("v", "gte"), true},
      {compare("v", "lt"), false},
      {compare("v", "lte"), true},
      {compare("null", "eq"), false},
      {compare("none", "eq"), false},
      {compare("plain", "eq"), false},
      {compare("gone", "between"), false},
      {multiple("any", both), true},
      {multiple("any", no), false},
      {multiple("any", ""), false},
      {multiple("all", both), false},
      {multiple("all", yes), true},
      {multiple("all", ""), true},
      {multiple("xyz", no), true},
  };
  for (const auto& [config, holds] : cases) {
    EXPECT_EQ(MUST(check(config)), holds) << config;
  }
  // The unknown operator passes the build and fails when a frame is checked, and the failure comes
  // out through the surrounding condition. For the absent field "gone" above, the same operator
  // just gave false.
  EXPECT_FAILS(check(multiple("xyz", compare("v", "between"))), "unknown comparison operator: between");
}

class FrameOutputs : public testing::Test {
 protected:
  // Makes a new output for each frame, much as rules are rebuilt while data flows. Memory of
  // earlier frames thus has to survive outside the output.
  Result<std::vector<std::string>> Output(std::string_view config, const FramePtr& frame) {
    return Describe(
        TRY(TRY(NewFrameOutputter(Read<FrameOutputterConfig>(config), context))->OutputFrame({}, OnChannel, frame)));
  }

  // A frame with one nullable field "v" and steps at 2, 6 and 8. The thresholds travel with the
  // field, not with the settings of the output.
  static FramePtr Values(std::vector<Optional<double>> values, std::string_view mode = "absolute") {
    const auto field = data::NewField<Optional<double>>("v", {}, std::move(values));
    field->EnsureConfig().Thresholds =
        data::ThresholdsConfig{.Mode = data::ThresholdsMode(mode),
                               .Steps = {{{2, "green", "normal"}, {6, "orange", "warning"}, {8, "red", "critical"}}}};
    return data::NewFrame("f", {field});
  }

  // The order of these members matters: the server needs the gate, streams and writers need the
  // server's clock, and the context refers to nearly all of them. Destruction runs backwards, so
  // the writers end while the clock still exists.
  hub::testkit::OpenGate gate;
  hub::testkit::LiveServer server{gate};
  const std::unique_ptr<managedstream::Runner> streams = managedstream::NewRunner(server.Node, server.Clock);
  // Lasts for a whole test, which lets threshold and changeLog outputs compare a frame with the
  // one before.
  FrameStorage storage;
  Writers writers{server.Clock};
  OutputContext context{.Clock = server.Clock,
                        .Node = server.Node,
                        .ManagedStreams = *streams,
                        .FrameStorage = storage,
                        .Writers = writers,
                        .Owner = "1/a",
                        .FindEndpoint = [](std::string_view uid) -> Result<std::optional<Endpoint>> {
                          // "silent" leads to an endpoint without a URL, which builds an output
                          // that sends nothing. Other uids lead nowhere, and their outputs can't
                          // be built.
                          return uid == "silent" ? std::optional(Endpoint()) : std::nullopt;
                        }};
};

// Frames for subscribers are seen by a client, frames for other channels in the returned list.
TEST_F(FrameOutputs, ReachSubscribersAndOtherChannels) {
  hub::testkit::LiveClient client = server.Connect();
  // The client's channel starts with the organisation, here 1, which the channel in the variables
  // doesn't have.
  EXPECT_EQ(client.Ask(R"({"id":1,"do":"subscribe","channel":"1/stream/s/p"})"), R"({"id":1})");
  const FramePtr frame = Values({1});
  EXPECT_THAT(MUST(Output(R"({"type":"managedStream"})", frame)), ElementsAre());
  EXPECT_THAT(client.Read(), HasSubstr(R"("schema")"));
  // The managed stream remembers the schema it has sent, so the same frame goes out a second time
  // without it. Local subscribers then get the schema again, as that output sends whole frames.
  EXPECT_THAT(MUST(Output(R"({"type":"managedStream"})", frame)), ElementsAre());
  EXPECT_THAT(client.Read(), testing::Not(HasSubstr(R"("schema")")));
  EXPECT_THAT(MUST(Output(R"({"type":"localSubscribers"})", frame)), ElementsAre());
  EXPECT_THAT(client.Read(), HasSubstr(R"("schema")"));

  // The %s is the number that the first "v", which is 1, must equal for the frame to be
  // redirected.
  constexpr std::string_view Conditional =
      R"({"type":"conditional","conditional":{"output":{"type":"redirect","redirect":{"channel":"b"}},"condition":
          {"type":"numberCompare","numberCompare":{"fieldName":"v","op":"eq","value":%s}}}})";
  EXPECT_THAT(MUST(Output(text::Format(Conditional, "1"), frame)), ElementsAre("b f: v=1"));
  EXPECT_THAT(MUST(Output(text::Format(Conditional, "2"), frame)), ElementsAre());
  // The inner outputs run in order and their frames are put together; the silent one between them
  // adds none.
  EXPECT_THAT(MUST(Output(R"({"type":"multiple","multiple":{"outputs":[{"type":"redirect","redirect":{"channel":"a"}},
                              {"type":"remoteWrite","remoteWrite":{"uid":"silent"}},
                              {"type":"redirect","redirect":{"channel":"b"}}]}})",
                          frame)),
              ElementsAre("a f: v=1", "b f: v=1"));

  // The redirect is refused when a frame comes, since the channel isn't known earlier. The
  // conditional fails on its absent condition, whose type is empty.
  const std::pair<std::string_view, std::string_view> refused[] = {
      {R"({"type":"redirect","redirect":{"channel":"stream/s/p"}})", "redirect to the same channel: stream/s/p"},
      {R"({"type":"conditional","conditional":{}})", "unknown condition type: "},
      {R"({"type":"remoteWrite","remoteWrite":{"uid":"gone"}})", "unknown write config uid: gone"},
      {R"({"type":"zephrinlog","zephrinlog":{"uid":"gone"}})", "unknown zephrinLog backend uid: gone"},
      {R"({"type":"threshold"})", "missing configuration for threshold"},
      {R"({"type":"x"})", "unknown output type: x"},
  };
  for (const auto& [config, message] : refused) {
    EXPECT_FAILS(Output(config, frame), std::string(message)) << config;
  }
}

// The calls build on each other through the storage, so their order can't be changed.
TEST_F(FrameOutputs, TellWhenAThresholdIsCrossed) {
  constexpr std::string_view Config = R"({"type":"threshold","threshold":{"fieldName":"v","channel":"c"}})";
  const std::string now = "2024-01-02T03:04:05Z";
  // One row for each change of step. 1 lies below the first step and has no state or colour, 3 is
  // normal, 4 still is and gets no row, 7 is warning and 9 critical.
  EXPECT_THAT(MUST(Output(Config, Values({1, 3, 4, 7, 9}))),
              ElementsAre(text::Format("c state: time=%s %s %s %s; value=1 3 7 9; state= normal warning critical; "
                                       "color= green orange red",
                                       now, now, now, now)));
  // The frame before ended at 9, so both values continue the critical state.
  EXPECT_THAT(MUST(Output(Config, Values({9, 10}))), ElementsAre());
  // No rows, a null, no such field, and a field that can't hold null: none of these is told or
  // fails.
  for (const FramePtr& silent : {Values({}), Values({1, {}}), FramePtr(data::NewFrame("f")),
                                 FramePtr(data::NewFrame("f", {data::NewField<double>("v", {}, {1})}))}) {
    EXPECT_THAT(MUST(Output(Config, silent)), ElementsAre());
  }
  // A limit belongs to the step it opens: 8 is still critical and isn't told, while 2 is normal
  // and is.
  EXPECT_THAT(MUST(Output(Config, Values({8, 2}))), ElementsAre(HasSubstr("value=2; state=normal")));
  EXPECT_FAILS(Output(Config, Values({1}, "percentage")), "unsupported threshold mode: percentage");
}

// As with thresholds, each call starts from the value that the calls before it left behind.
TEST_F(FrameOutputs, TellOfChanges) {
  constexpr std::string_view Config = R"({"type":"changeLog","changeLog":{"fieldName":"v","channel":"c"}})";
  const auto changes = [&](const FramePtr& frame) {
    const std::vector<std::string> told = MUST(Output(Config, frame));
    // Cuts off everything up to the first "; ", which is channel, name and time, and leaves the
    // old and new values.
    return told.empty() ? "" : std::string(text::Cut(told.front(), "; ").After);
  };
  // Nothing is stored yet, so the first 3 counts as a change from null; the second changes
  // nothing, and 4 follows 3.
  EXPECT_EQ(changes(Values({3, 3, 4})), "old=null 3; new=3 4");
  EXPECT_EQ(changes(Values({4, 4})), "");
  EXPECT_EQ(changes(Values({})), "");
  EXPECT_EQ(changes(data::NewFrame("f")), "");
  // Null is a value like others here: 4 becomes null, the next null is no change, and null becomes
  // 5. The old 4 also shows that the empty frames before didn't replace it.
  EXPECT_EQ(changes(Values({{}, {}, 5})), "old=4 null; new=null 5");
  // The old value has another type, or none.
  EXPECT_EQ(changes(data::NewFrame("f", {data::NewField<std::string>("v", {}, {"x"})})), "old=; new=x");
}

// The store refuses old passwords. What it refused must be kept and sent again once the outputs
// are rebuilt with a new password, in one request with what came since and without mixing the two
// configurations.
TEST_F(FrameOutputs, SendWhatWasRefusedUnderTheNewPassword) {
  tasks::Queue<std::string> received{100};
  const http::testkit::TestServer store([&](http::ResponseWriter& writer, http::Request& request) {
    const std::string password = request.BasicAuth()->Password;
    const json::Value body = MUST(json::Parse(MUST(io::ReadAll(*request.Body))));
    const auto nameOf = [](const json::Value& stream) { return stream["stream"]["frame"].String(); };
    // Noted before the answer, so refused requests are seen too, as in "old a: a1 a2".
    received.Offer(text::Concat(password, ": ", text::Join(body["streams"].Items(), " ", nameOf)));
    writer.WriteHeader(password.starts_with("new") ? http::StatusNoContent : http::StatusUnauthorized);
  });
  // The requests for a and b may come in either order, so they are sorted. The timeout keeps the
  // test from hanging when one doesn't come.
  const auto receiveTwo = [&] {
    std::vector<std::string> two{MUST(received.Receive(Context().WithTimeout(1min))),
                                 MUST(received.Receive(Context().WithTimeout(1min)))};
    std::ranges::sort(two);
    return two;
  };

  // The store knows by the password whose data it gets.
  std::string age = "old";
  // Reads the age when an output is built: changing it affects outputs built later, not those in
  // use. Both uids share URL and user, so their data must be kept apart by something else.
  context.FindEndpoint = [&](std::string_view uid) -> Result<std::optional<Endpoint>> {
    return Endpoint{.URL = store.URL(), .BasicAuth = BasicAuth{.User = "lab", .Password = text::Concat(age, " ", uid)}};
  };
  const auto build = [&](std::string_view uid) {
    const std::string config = text::Format(R"({"type":"zephrinlog","zephrinlog":{"uid":%q}})", uid);
    return MUST(NewFrameOutputter(Read<FrameOutputterConfig>(config), context));
  };
  std::unique_ptr<FrameOutputter> a = build("a");
  std::unique_ptr<FrameOutputter> b = build("b");
  const auto write = [&](std::string_view number) {
    MUST(a->OutputFrame({}, OnChannel, data::NewFrame(text::Concat("a", number))));
    MUST(b->OutputFrame({}, OnChannel, data::NewFrame(text::Concat("b", number))));
  };
  write("1");
  write("2");
  // Both frames were written before the clock moved, so they go out together, in one request for
  // each configuration.
  server.Clock.Advance(15s);
  EXPECT_THAT(receiveTwo(), ElementsAre("old a: a1 a2", "old b: b1 b2"));

  age = "new";
  // The new output is built before the assignment destroys the old one. The writer is thus held by
  // an output throughout and keeps what was refused; without a holder it would send what it has
  // left and end.
  a = build("a");
  b = build("b");
  write("3");
  server.Clock.Advance(15s);
  // The refused frames come first and in their old order, followed by the new one.
  EXPECT_THAT(receiveTwo(), ElementsAre("new a: a1 a2 a3", "new b: b1 b2 b3"));
}

}  // namespace
}  // namespace lumeris::pipeline
