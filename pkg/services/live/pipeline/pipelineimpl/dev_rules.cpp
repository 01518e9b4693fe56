/*
 * Provides a fixed set of rules and a steady stream of samples to try them on. DevRuleBuilder
 * parses the JSON text below and builds the same rules for whichever organisation asks, with
 * endpoints read from the environment. TestDataPoster wakes each second and pushes one made-up
 * document to three channels that have rules here. The two meet only in the channel names and in
 * the fields of the sample, so a change to one side usually needs a change to the other.
 */
#include "pkg/services/live/pipeline/pipelineimpl/dev_rules.h"

#include <array>

#include "base/crypto/random.h"
#include "base/http/client.h"
#include "base/json/json.h"
#include "base/os/console.h"
#include "base/os/environment.h"
#include "base/text/strings.h"

namespace lumeris::pipeline {
namespace {

// Rules lead to one another by channel name. The converter for "stream/influx/input" puts a frame
// "cpu" on "stream/influx/input/cpu", whose rule keeps three fields and redirects to
// ".../cpu/spikes" from a usage_user of 50 upwards, 50 included. A channel named in an output
// needs its own rule for anything more to happen there. The tip "value100" is in no sample, so it
// shows a column that holds null each time.
constexpr std::string_view Rules = R"([
{"pattern": "plugin/testdata/random-20Hz-stream:rest", "settings": {
  "converter": {"type": "jsonFrame"},
  "frameOutputs": [
    {"type": "managedStream"},
    {"type": "remoteWrite", "remoteWrite": {"uid": "REMOTE_WRITE", "sampleMilliseconds": 1000}}],
  "dataOutputs": [{"type": "zephrinlog", "zephrinlog": {"uid": "ZEPHRINLOG"}}],
  "subscribers": [{"type": "builtin"}, {"type": "managedStream"}]}},

{"pattern": "stream/testdata/random-20Hz-stream", "settings": {
  "frameProcessors": [{"type": "keepFields", "keepFields": {"fieldNames": ["Time", "Min", "Max"]}}],
  "frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/influx/input", "settings": {
  "converter": {"type": "influxAuto", "influxAuto": {"frameFormat": "labels_column"}}}},

{"pattern": "stream/influx/input/:rest", "settings": {"frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/influx/input/cpu", "settings": {
  "frameProcessors": [{"type": "keepFields", "keepFields": {"fieldNames": ["labels", "time", "usage_user"]}}],
  "frameOutputs": [
    {"type": "managedStream"},
    {"type": "conditional", "conditional": {
      "condition": {"type": "numberCompare", "numberCompare": {"fieldName": "usage_user", "op": "gte", "value": 50}},
      "output": {"type": "redirect", "redirect": {"channel": "stream/influx/input/cpu/spikes"}}}}]}},

{"pattern": "stream/influx/input/cpu/spikes", "settings": {"frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/json/auto", "settings": {
  "converter": {"type": "jsonAuto"},
  "frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/json/tip", "settings": {
  "converter": {"type": "jsonAuto", "jsonAuto": {"fieldTips": {
    "value3": {"name": "value3", "type": "*float64"},
    "value100": {"name": "value100", "type": "*float64"}}}},
  "frameProcessors": [{"type": "dropFields", "dropFields": {"fieldNames": ["value2"]}}],
  "frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/json/exact", "settings": {
  "converter": {"type": "jsonExact", "jsonExact": {"fields": [
    {"name": "time", "type": "time.Time", "value": "#{now}"},
    {"name": "value1", "type": "*float64", "value": "$.value1"},
    {"name": "value2", "type": "*float64", "value": "$.value2"},
    {"name": "value3", "type": "*float64", "value": "$.value3", "labels": [{"name": "host", "value": "$.host"}]},
    {"name": "value4", "type": "*float64", "value": "$.value4", "config": {"thresholds": {"mode": "absolute", "steps": [
      {"value": 2, "color": "green", "state": "normal"},
      {"value": 6, "color": "orange", "state": "warning"},
      {"value": 8, "color": "red", "state": "critical"}]}}},
    {"name": "map.red", "type": "*float64", "value": "$.map.red",
     "labels": [{"name": "host", "value": "$.host"}, {"name": "host2", "value": "$.host"}]},
    {"name": "annotation", "type": "*string", "value": "$.annotation"},
    {"name": "running", "type": "*bool", "value": "{x.status === 'running'}"},
    {"name": "num_map_colors", "type": "*float64", "value": "{Object.keys(x.map).length}"}]}},
  "frameOutputs": [
    {"type": "managedStream"},
    {"type": "remoteWrite", "remoteWrite": {"uid": "REMOTE_WRITE"}},
    {"type": "changeLog", "changeLog": {"fieldName": "value3", "channel": "stream/json/exact/value3/changes"}},
    {"type": "changeLog", "changeLog": {"fieldName": "annotation", "channel": "stream/json/exact/annotation/changes"}},
    {"type": "conditional", "conditional": {
      "condition": {"type": "multiple", "multiple": {"conditionType": "all", "conditions": [
        {"type": "numberCompare", "numberCompare": {"fieldName": "value1", "op": "gte", "value": 3}},
        {"type": "numberCompare", "numberCompare": {"fieldName": "value2", "op": "gte", "value": 3}}]}},
      "output": {"type": "redirect", "redirect": {"channel": "stream/json/exact/condition"}}}},
    {"type": "threshold", "threshold": {"fieldName": "value4", "channel": "stream/json/exact/value4/state"}}]}},

{"pattern": "stream/json/exact/value3/changes", "settings": {"frameOutputs": [
  {"type": "managedStream"},
  {"type": "remoteWrite", "remoteWrite": {"uid": "REMOTE_WRITE"}}]}},

{"pattern": "stream/json/exact/annotation/changes", "settings": {"frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/json/exact/condition", "settings": {"frameOutputs": [{"type": "managedStream"}]}},

{"pattern": "stream/json/exact/value4/state", "settings": {"frameOutputs": [{"type": "managedStream"}]}}
])";

/// The uids of write configurations are the middles of the variables' names.
Endpoint EndpointFromEnvironment(std::string_view uid) {
  // The uid "REMOTE_WRITE" with "USER" reads ZQ_LIVE_REMOTE_WRITE_USER. The uids in the rules
  // above must therefore fit into names of variables.
  const auto read = [&](std::string_view what) { return os::GetEnv(text::Concat("ZQ_LIVE_", uid, "_", what)); };
  return {.URL = read("ENDPOINT"), .BasicAuth = BasicAuth{.User = read("USER"), .Password = read("PASSWORD")}};
}

// The ends of the push addresses, in the order of sending. Each is also the pattern of a rule
// above.
constexpr std::array<std::string_view, 3> Channels{"stream/json/auto", "stream/json/tip", "stream/json/exact"};

// The number sets the fields that rules watch for changes. Number 0 gives a value3 of null, a
// value4 of 0 and "even"; number 13 gives 4, 3 and "odd". So value3 and the annotation differ from
// one sample to the next, and value4 climbs from 0 to 9 past the thresholds 2, 6 and 8. The random
// value1 and value2 are both at least 3 in about half of the samples, 0.7 × 0.7, which is what the
// condition of "stream/json/exact" asks for.
std::string MakeSample(int64_t number) {
  const auto random = [] { return crypto::RandomBelow(10); };
  const bool isOdd = number % 2 != 0;
  // Text rather than a number, because it goes into the document without quotes and must be able
  // to be a JSON null. In "stream/json/auto", which has no tips, that null gives no column.
  const std::string_view value3 = number % 10 == 0 ? "null" : isOdd ? "4" : "3";
  return text::Format(R"({"value1":%d,"value2":%d,"value3":%s,"value4":%d,"annotation":"%s","array":[%d,%d],)"
                      R"("map":{"red":1,"yellow":4,"green":7},"host":"dev-machine","status":"running"})",
                      random(), random(), value3, number % 10, isOdd ? "odd" : "even", random(), random());
}

Result<> Send(const Context& ctx, std::string_view url, const std::string& body) {
  http::Request request = TRY(http::NewRequest(ctx, "POST", url, body));
  // Read for each request, not once at the start.
  request.Header.Set("Authorization", "Bearer " + os::GetEnv("ZQ_TOKEN"));
  TRY(http::Client().Do(std::move(request)));
  return {};
}

}  // namespace

Result<LiveRules> DevRuleBuilder::BuildRules(const Context& /*ctx*/, int64_t orgID) {
  // The same `frames` goes into each build, for all organisations. The text is part of the
  // program, so a mistake in it fails in MUST and isn't returned as an error. The lambda spells
  // out its return type because the builder also allows for an unknown uid, which doesn't occur
  // here.
  return BuildLiveRules(
      services, frames, orgID, MUST(json::Unmarshal<std::vector<ChannelRule>>(Rules)),
      [](std::string_view uid) -> Result<std::optional<Endpoint>> { return EndpointFromEnvironment(uid); });
}

TestDataPoster::TestDataPoster(tasks::Clock& clock, std::string_view server)
    : endpoint(text::Concat(server, "/api/live/pipeline/push/")), task(clock, [this](const Context& ctx) {
        // Asked for before posting, so the time that the requests take isn't added to the second.
        // The task uses the other members through `this`; it is declared last in the class, so
        // they exist before it and are destroyed after it.
        task.WakeAfter(1s);
        Post(ctx);
      }) {
  // Starts the cycle; the first sample goes out a second after construction.
  task.WakeAfter(1s);
}

// Sends the current sample to the channels that haven't had it yet. If the second of three fails,
// `nextChannel` stays 1 and the sample stays filled, so the next wake goes on with the same sample
// at the second channel and the first doesn't get it twice. New samples wait meanwhile.
void TestDataPoster::Post(const Context& ctx) {
  if (sample.empty()) {
    // The count goes up only when a sample is made, so retries skip no number.
    sample = MakeSample(samples++);
    os::PrintError("%s\n", sample);
  }
  for (; nextChannel < Channels.size(); ++nextChannel) {
    if (const Result<> sent = Send(ctx, text::Concat(endpoint, Channels[nextChannel]), sample); !sent) {
      os::PrintError("%s\n", sent.Err().Text());
      return;
    }
  }
  // An empty sample marks the round as done. Both must be reset together, or the next sample would
  // miss channels.
  sample.clear();
  nextChannel = 0;
}

}  // namespace lumeris::pipeline
