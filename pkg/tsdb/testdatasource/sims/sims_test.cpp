/*
 * Checks the simulation engine through its queries, its resource handler and its streams, on a
 * clock that the tests move by hand. Ask sends one query and hands back its frame, Sample builds
 * on it to read the values of one moment, and Call records the answer of the HTTP handler. A
 * simulation outlives the query that starts it, and a later query with the same key meets the
 * running one, whose configuration it doesn't replace. So a test that needs a fresh simulation
 * must use a key that its engine has not run yet.
 */
#include <cmath>

#include "base/http/testkit/recorder.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/tsdb/testdatasource/sims/engine.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::sims {
namespace {

using testing::HasSubstr;

// GoogleTest builds the fixture anew for each test, so no simulation is carried from one test to
// the next.
class Simulations : public testing::Test {
 protected:
  /// The frame of one query, over the ten seconds before `end`.
  Result<data::FramePtr> Ask(std::string_view sim, const Time& end, int64_t maxDataPoints = 5, Duration interval = 2s) {
    // A refused request becomes the error of Ask. An error inside the response does not: it leaves
    // no frames, and the access below relies on them, so a query that ends that way has to go to
    // the engine directly.
    const backend::QueryDataResponse response =
        TRY(engine.QueryData({}, {.PluginContext = context,
                                  .Queries = {{.RefID = "A",
                                               .MaxDataPoints = maxDataPoints,
                                               .Interval = interval,
                                               .TimeRange = {.From = end - 10s, .To = end},
                                               .JSON = text::Format(R"({"sim": %s})", sim)}}}));
    return response.Responses.at("A").Frames->at(0);
  }

  /// The values of the sample at that time, without the time itself; none when it is declined.
  std::vector<double> Sample(std::string_view type, std::string_view config, const Time& time) {
    // The new uid makes a new key, so the given configuration is taken and a tank begins at its
    // first state. With one shared key, the second tank case would go on from where the first had
    // left off.
    const data::FramePtr frame = MUST(
        Ask(text::Format(R"({"key": {"type": "%s", "uid": "%d"}, "config": %s, "last": true})", type, ++uid, config),
            time));
    std::vector<double> values;
    // Field 0 is the time, so the values begin at 1. A declined sample leaves a frame without
    // rows, and then the result stays empty.
    for (int64_t field = 1; frame->Rows() > 0 && field < static_cast<int64_t>(frame->Fields.size()); ++field) {
      values.push_back(MUST(frame->FloatAt(field, 0)));
    }
    return values;
  }

  /// "200 BODY"
  std::string Call(std::string_view method, std::string_view path, std::string body = "") {
    const auto handler = [this](http::ResponseWriter& writer, http::Request& request) {
      engine.GetSimulationHandler(writer, request);
    };
    const auto answer =
        http::testkit::Record(handler, http::testkit::IncomingRequest(method, path, {}, std::move(body)));
    // The body is kept as it was written, so expected error texts have to include the line break
    // at their end.
    return text::Format("%d %s", answer.Status, answer.Body);
  }

  backend::PluginContext context;
  // Declared before the engine, which is built from it, and therefore destroyed after it.
  testkit::ManualClock clock;
  SimulationEngine engine{clock};
  int uid = 0;
};

// Flight and sine depend on nothing but time and configuration. 22.5 s is a quarter into a circle
// of 10 s, so the plane is 0.01 north of its centre, heads 90 and has climbed to 350 + 50 / 4 =
// 362.5; the sine gives 3 * 1 + 1 = 4, as the phase adds nothing. Ten seconds before 1970 is a
// quarter of a 40 s circle backwards: heading -90, altitude 400 * -0.25 = -100.
TEST_F(Simulations, ComputeTheirValues) {
  const Time start = clock.Now();
  const struct {
    std::string_view Type;
    std::string_view Config;
    Time At;
    std::vector<double> Values;
  } cases[] = {
      {"flight", "{}", Time::FromUnix(20), {37.83, -122.41487, 0, 350}},
      {"flight", "{}", Time::FromUnixMilli(22'500), {37.84, -122.42487, 90, 362.5}},
      {"flight",
       R"({"period": 40, "radius": 1, "altitudeMin": 0})",
       Time::FromUnix(-10),
       {36.83, -122.42487, -90, -100}},
      {"flight",
       R"({"period": -1e-9})",
       Time::FromUnixNano(std::numeric_limits<int64_t>::min()),
       {37.83, -122.41487, 0, 350}},
      {"sine", "{}", Time::FromUnix(20), {0}},
      {"sine", R"({"amplitude": 3, "offset": 1, "phase": 1})", Time::FromUnixMilli(22'500), {4}},
      {"sine", R"({"period": 0, "offset": 2})", Time::FromUnixMilli(22'500), {2}},
      {"tank", "{}", start, {0.6, 60, 1, 0}},
      {"tank", "{}", start + 10'500ms, {0.705, 70.5, 1, 0}},
      {"tank", "{}", start + 1h, {1, 100, 1, 0}},
      {"tank", R"({"pumpOn": false, "drainOpen": true})", start + 20s, {0.5, 50, 0, 1}},
      {"tank", R"({"pumpOn": false, "drainOpen": true, "drainRate": 9})", start + 20s, {0, 0, 0, 1}},
      {"tank", R"({"pumpOn": false, "tankCapacity": 0})", start + 20s, {0, 0, 0, 0}},
      {"tank", "{}", start - 1ns, {}},
  };
  // The tanks begin with 60 of 100. After 10.5 s the pump has made that 70.5, and after an hour it
  // is held at 100. The open drain takes 0.5 * 20 and leaves 50, while 9 * 20 would take more than
  // there is and leaves 0. One nanosecond before the start is declined, hence the empty list.
  for (const auto& [type, config, at, values] : cases) {
    EXPECT_THAT(Sample(type, config, at), testing::Pointwise(testing::DoubleNear(1e-9), values))
        << type << config << at.String();
  }
}

// With an amplitude of 0 the value is the noise itself, from -3 up to 3.
TEST_F(Simulations, NoiseDependsOnTheMillisecond) {
  std::set<double> values;
  for (int i = 0; i < 100; ++i) {
    const Time time = Time::FromUnixMilli(i);
    const std::string_view config = R"({"amplitude": 0, "noise": 3})";
    const double value = Sample("sine", config, time).at(0);
    // The bound itself must be allowed: millisecond 0 gives a noise fraction of 0 and so exactly
    // -3.
    EXPECT_LE(std::abs(value), 3);
    // Sample starts another simulation here, so equal values show that the noise comes from the
    // time and not from a generator with a state of its own.
    EXPECT_EQ(Sample("sine", config, time).at(0), value);
    values.insert(value);
  }
  EXPECT_EQ(values.size(), 100);
  EXPECT_LT(*values.begin(), -2);
  EXPECT_GT(*values.rbegin(), 2);
}

// The range is 0 s to 10 s and its end gets no sample: steps of 2 s give 0, 2, 4, 6 and 8.
TEST_F(Simulations, AQueryGetsASampleForEachInterval) {
  const std::string sine = R"({"key": {"type": "sine", "tick": 2}})";
  const Time end = Time::FromUnix(10);
  EXPECT_EQ(data::testkit::CellsText(*MUST(Ask(sine, end))->Fields[0]),
            "1970-01-01T00:00:00Z 1970-01-01T00:00:02Z 1970-01-01T00:00:04Z 1970-01-01T00:00:06Z 1970-01-01T00:00:08Z");
  // A maximum of 2 lets 4 rows through, even when an interval of a microsecond would give
  // millions. Zero and negative maxima give an empty frame, and steps of 7 s fit twice, at 0 and
  // 7.
  const std::tuple<int64_t, Duration, int64_t> cases[] = {{2, 2s, 4}, {2, 1us, 4}, {0, 2s, 0}, {-1, 2s, 0}, {9, 7s, 2}};
  for (const auto& [maxDataPoints, interval, rows] : cases) {
    EXPECT_EQ(MUST(Ask(sine, end, maxDataPoints, interval))->Rows(), rows) << maxDataPoints;
  }
  // The tank has moved on, and looks back no further.
  const std::string tank = R"({"key": {"type": "tank"}})";
  // This query takes the tank to 8 s after its start. The same query again gets a row just for
  // that last moment, since the earlier four are now in the past, and the third one ends before it
  // altogether.
  EXPECT_EQ(MUST(Ask(tank, clock.Now() + 10s))->Rows(), 5);
  EXPECT_EQ(MUST(Ask(tank, clock.Now() + 10s))->Rows(), 1);
  EXPECT_EQ(MUST(Ask(tank, clock.Now()))->Rows(), 0);
}

// The refusal belongs to the one query: the request succeeds, and its response for A carries an
// error in place of frames.
TEST_F(Simulations, OneRequestMakesALimitedAmount) {
  const auto response =
      MUST(engine.QueryData({}, {.Queries = {{.RefID = "A",
                                              .MaxDataPoints = std::numeric_limits<int64_t>::max(),
                                              .TimeRange = {.From = Time::FromUnix(0), .To = clock.Now()},
                                              .JSON = R"({"sim": {"key": {"type": "tank"}}})"}}}));
  EXPECT_FALSE(response.Responses.at("A").Frames);
  EXPECT_EQ(response.Responses.at("A").Error->Text(), "too much test data requested");
}

// A period of 0 makes the sine flat, so the value read is the offset of whichever configuration
// took effect.
TEST_F(Simulations, TheFirstToNameOneConfiguresIt) {
  const auto offset = [&](std::string_view key, int offset) {
    const std::string sim =
        text::Format(R"({"key": {"type": "sine", %s}, "config": {"period": 0, "offset": %d}})", key, offset);
    return MUST(MUST(Ask(sim, clock.Now()))->FloatAt(1, 0));
  };
  EXPECT_EQ(offset(R"("tick": 10)", 1), 1);
  // The rate is named with two decimals at most, so 10.001 is the simulation of 10, and a rate of
  // 0 leads to that one as well. A uid or a rate of 10.01 makes another key, whose own offset then
  // counts.
  EXPECT_EQ(offset(R"("tick": 10.001)", 2), 1);
  EXPECT_EQ(offset(R"("tick": 0)", 3), 1);
  EXPECT_EQ(offset(R"("tick": 10, "uid": "a")", 4), 4);
  EXPECT_EQ(offset(R"("tick": 10.01)", 5), 5);
}

// Unlike a query for too much data, each of these fails the request as a whole, which Ask passes
// on as its error.
TEST_F(Simulations, BadQueriesFailTheRequest) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"1", "failed to parse query json: "},
      {R"({"key": {"type": "sine", "tick": 50.1}})", "error fetching simulation: frequency is too fast"},
      {R"({"key": {"type": "sine", "tick": 0.0166}})", "error fetching simulation: frequency is too slow"},
      {R"({"key": {}})", "error fetching simulation: missing simulation type"},
      {R"({"key": {"type": "x"}})", "error fetching simulation: unknown simulation type"},
      {R"({"key": {"type": "sine"}, "config": {"offset": "x"}})", "error fetching simulation: "},
      {R"({"key": {"type": "sine"}, "config": {"period": 0.0001}})", "error fetching simulation: "},
      {R"({"key": {"type": "flight"}, "config": {"period": 0}})", "error fetching simulation: "},
      {R"({"key": {"type": "flight"}, "config": {"period": 1e300}})", "error fetching simulation: "},
  };
  for (const auto& [sim, error] : cases) {
    EXPECT_FAILS(Ask(sim, clock.Now()), HasSubstr(std::string(error))) << sim;
  }
  // None of the refused queries has started a simulation.
  EXPECT_EQ(
      MUST(MUST(Ask(R"({"key": {"type": "sine"}, "config": {"period": 0, "offset": 7}})", clock.Now()))->FloatAt(1, 0)),
      7);
}

// The channel needs the UID of the data source, so without instance settings the frame has no meta
// at all, although a stream was asked for.
TEST_F(Simulations, AStreamedQueryNamesTheChannel) {
  const std::string sim = R"({"key": {"type": "flight", "tick": 0.5, "uid": "u"}, "stream": true})";
  EXPECT_EQ(MUST(Ask(sim, clock.Now()))->Meta, nullptr);
  context.DataSourceInstanceSettings = {.UID = "source"};
  EXPECT_EQ(MUST(Ask(sim, clock.Now()))->Meta->Channel, "ds/source/sim/flight/0.5hz/u");
}

// Looking at a simulation that no query has started shows its defaults. The sine leaves out
// offset, phase and noise, which are 0. The path must be spelt just as the key writes itself, so
// 10.0hz is refused with the right spelling in the answer, while an escaped space in the uid is
// decoded.
TEST_F(Simulations, ResourcesShowThem) {
  const std::pair<std::string_view, std::string> cases[] = {
      {"/sim/flight/10hz",
       R"(200 {"key":{"type":"flight","tick":10},"config":{"centerLat":37.83,"centerLng":-122.42487,"radius":0.01,)"
       R"("altitudeMin":350,"altitudeMax":400,"period":10}})"},
      {"/sim/sine/0.02hz/a%20b",
       R"(200 {"key":{"type":"sine","tick":0.02,"uid":"a b"},"config":{"period":10,"amplitude":1}})"},
      {"/sim/tank/50hz",
       R"(200 {"key":{"type":"tank","tick":50},"config":{"tankCapacity":100,"fillRate":1,"drainRate":0.5,)"
       R"("drainOpen":false,"pumpOn":true}})"},
      {"/sim/flight", "404 missing frequency\n"},
      {"/sim/flight/10", "404 invalid path frequency.  Expecting `hz` suffix\n"},
      {"/sim/flight/xhz", "404 error parsing frequency from: xhz\n"},
      {"/sim/flight/10.0hz", "404 path should match: flight/10hz\n"},
      {"/sim/flight/10hz/a/b", "404 path should match: flight/10hz/a\n"},
      {"/sim/flight/NaNhz", "404 frequency is too slow\n"},
      {"/sim/x/10hz", "404 unknown simulation type\n"},
  };
  for (const auto& [path, answer] : cases) {
    EXPECT_EQ(Call("GET", path), answer);
  }
  const std::string kinds = Call("GET", "/sims");
  // The last part is the row of defaults of the sine, one column for each of period, offset,
  // phase, amplitude and noise.
  for (
      const std::string part :
      {R"({"type":"flight","name":"Flight","description":"simple circling airplain","forward":false,"config":{"schema":)",
       R"({"type":"sine",)", R"({"type":"tank",)", R"("config":{"unit":"cms"}},{"name":"drainOpen")",
       R"([[10],[0],[0],[1],[0]])"}) {
    EXPECT_THAT(kinds, HasSubstr(part));
  }
}

// The steps build on one another, as each POST changes the same running tank: the pump that the
// first one turns off stays off to the end.
TEST_F(Simulations, APostChangesTheConfiguration) {
  const auto config = [](double capacity, double fillRate, bool pumpOn) {
    return text::Format(
        R"(200 {"key":{"type":"tank","tick":1},"config":{"tankCapacity":%v,"fillRate":%v,"drainRate":0.5,)"
        R"("drainOpen":false,"pumpOn":%t}})",
        capacity, fillRate, pumpOn);
  };
  // A null member leaves its value alone and an unknown one is ignored; a body of null changes
  // nothing either.
  EXPECT_EQ(Call("POST", "/sim/tank/1hz", R"({"pumpOn": false, "fillRate": null, "other": 1})"), config(100, 1, false));
  EXPECT_EQ(Call("POST", "/sim/tank/1hz", "null"), config(100, 1, false));
  // Neither the object that is never closed nor the one with something after it may set the
  // capacity to 9, which the GET below confirms.
  for (const std::string body : {"", "[1]", "7", R"({"tankCapacity": 9)", R"({"tankCapacity": 9} 1)"}) {
    EXPECT_THAT(Call("POST", "/sim/tank/1hz", body), testing::StartsWith("400 ")) << body;
  }
  EXPECT_EQ(Call("GET", "/sim/tank/1hz"), config(100, 1, false));
  // Members that can be read are kept beside one that can't.
  EXPECT_THAT(Call("POST", "/sim/tank/1hz", R"({"fillRate": 2, "pumpOn": 1, "tankCapacity": 50})"),
              testing::StartsWith("400 "));
  EXPECT_EQ(Call("GET", "/sim/tank/1hz"), config(50, 2, false));
  // But nothing is kept beside an impossible period.
  EXPECT_THAT(Call("POST", "/sim/sine/1hz", R"({"amplitude": 9, "period": 0.0001})"), testing::StartsWith("400 "));
  // The amplitude of 9 could be read, but it was dropped together with the period.
  EXPECT_THAT(Call("GET", "/sim/sine/1hz"), HasSubstr(R"({"period":10,"amplitude":1})"));
}

// Stands in for the receiver of a stream and accepts whatever is sent.
class PacketCounter final : public backend::StreamPacketSender {
 public:
  // Has no lock, so it may be read only once the stream has ended.
  int Packets = 0;

 private:
  Result<> Send(const backend::StreamPacket&) override {
    ++Packets;
    return {};
  }
};

// The offset of a started simulation is the value of `starter` at that moment, so an answer of 1
// means that it has run since the first round and 2 that it was started again.
TEST_F(Simulations, OfThoseWithAUIDTheLastThousandAndTheShownGoOn) {
  int starter = 0;
  /// Who has started the simulation: the caller, unless it runs.
  const auto ask = [&](std::string_view uid) {
    const std::string sim =
        text::Format(R"({"key": {"type": "sine", "uid": "%s"}, "config": {"period": 0, "offset": %d}})", uid, starter);
    return MUST(MUST(Ask(sim, clock.Now()))->FloatAt(1, 0));
  };
  starter = 1;
  ask("");
  ask("shown");
  PacketCounter packets;
  tasks::Group live;
  live.Start([&](const Context& ctx) {
    backend::StreamSender stream(packets);
    return engine.RunStream(ctx, {.Path = "sim/sine/10hz/shown"}, stream);
  });
  // Once the stream waits for its timer it holds its simulation, so the thousand that follow can't
  // push it out.
  clock.AwaitTimers(1);
  for (int i = 0; i < 1000; ++i) {
    ask(std::to_string(i));
  }

  starter = 2;
  // Asking for it also makes "0" the latest used, so that "one more" pushes out "1" instead.
  EXPECT_EQ(ask("0"), 1);
  EXPECT_EQ(ask("one more"), 2);
  EXPECT_EQ(ask("0"), 1);
  // Must come before "1", which starts again and pushes out the longest unused one. That would be
  // "2" if it had not just been asked for.
  EXPECT_EQ(ask("2"), 1);
  EXPECT_EQ(ask("1"), 2);
  // The one without a uid is not counted among the thousand, and the shown one is kept by its
  // stream, though both are older than the rest.
  EXPECT_EQ(ask(""), 1);
  EXPECT_EQ(ask("shown"), 1);
  live.Cancel();
  EXPECT_FAILS(live.Wait(), ErrCanceled);

  // 256 characters are still accepted; one more is refused.
  ask(std::string(256, 'x'));
  EXPECT_FAILS(Ask(R"({"key": {"type": "sine", "uid": ")" + std::string(257, 'x') + R"("}})", clock.Now()),
               "error fetching simulation: simulation uid is too long");
}

// A stream, queries and POSTs use one tank at the same time, while this thread drives the clock.
TEST_F(Simulations, MayBeAskedFromManySides) {
  PacketCounter sender;
  tasks::Group live;
  live.Start([&](const Context& ctx) {
    backend::StreamSender stream(sender);
    return engine.RunStream(ctx, {.Path = "sim/tank/1hz"}, stream);
  });
  tasks::Group group;
  group.Start([&](const Context&) -> Result<> {
    for (int i = 0; i < 200; ++i) {
      TRY(Ask(R"({"key": {"type": "tank", "tick": 1}})", clock.Now()));
    }
    return {};
  });
  group.Start([&](const Context&) -> Result<> {
    for (int i = 0; i < 200; ++i) {
      Call("POST", "/sim/tank/1hz", i % 2 == 0 ? R"({"pumpOn": false})" : R"({"pumpOn": true})");
    }
    return {};
  });
  for (int i = 0; i < 200; ++i) {
    // Waiting for the stream to set its timer again before each step means that no tick is lost or
    // merged, which the exact count of 200 depends on.
    clock.AwaitTimers(1);
    clock.Advance(1s);
  }
  EXPECT_OK(group.Wait());
  // The timer is set again after the last packet is sent, so cancelling from here on can't cut
  // that one off.
  clock.AwaitTimers(1);
  live.Cancel();
  EXPECT_FAILS(live.Wait(), ErrCanceled);
  EXPECT_EQ(sender.Packets, 200);
  // The POSTs come from one task in order, and the last has i = 199, which is odd and turns the
  // pump on.
  EXPECT_THAT(Call("GET", "/sim/tank/1hz"), HasSubstr(R"("pumpOn":true)"));
}

}  // namespace
}  // namespace lumeris::sims
