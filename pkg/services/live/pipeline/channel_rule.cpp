/*
 * Gives channel rules and remote write settings their JSON form and checks them before use. The
 * registries list the component types by kind, with descriptions and example settings.
 * ChannelRule::Valid looks up the types of a rule's converter, subscribers, frame processors and
 * frame outputs there, after the pattern's characters and length. Whether patterns get along with
 * each other is a separate question, which CheckRulesValid answers by putting them into one
 * routing tree.
 */
#include "pkg/services/live/pipeline/channel_rule.h"

#include <algorithm>
#include <array>

#include "base/text/strings.h"
#include "pkg/services/live/pipeline/pattern/pattern.h"
#include "pkg/services/live/pipeline/tree/tree.h"

namespace lumeris::pipeline {

DESCRIBE(ChannelAuthCheckConfig, FIELD(RequireRole, .json = "role,omitempty"));

DESCRIBE(ChannelAuthConfig, FIELD(Subscribe, .json = "subscribe,omitempty"),
         FIELD(Publish, .json = "publish,omitempty"));

// The JSON names are not always those of the members: DataOutputters is "dataOutputs" and
// FrameOutputters is "frameOutputs". Changing such a string changes which JSON can be read.
DESCRIBE(ChannelRuleSettings, FIELD(Auth, .json = "auth,omitempty"),
         FIELD(Subscribers, .json = "subscribers,omitempty"), FIELD(DataOutputters, .json = "dataOutputs,omitempty"),
         FIELD(Converter, .json = "converter,omitempty"), FIELD(FrameProcessors, .json = "frameProcessors,omitempty"),
         FIELD(FrameOutputters, .json = "frameOutputs,omitempty"));

DESCRIBE(ChannelRule, FIELD(OrgId, .json = "-"), FIELD(Pattern, .json = "pattern"),
         FIELD(Settings, .json = "settings"));

DESCRIBE(BasicAuth, FIELD(User, .json = "user,omitempty"), FIELD(Password, .json = "password,omitempty"));

DESCRIBE(WriteSettings, FIELD(Endpoint, .json = "endpoint"), FIELD(BasicAuth, .json = "basicAuth,omitempty"));

DESCRIBE(WriteConfig, FIELD(OrgId, .json = "-"), FIELD(UID, .json = "uid"), FIELD(Settings, .json = "settings"),
         FIELD(SecureSettings, .json = "secureSettings,omitempty"));

DESCRIBE(EntityInfo, FIELD(Type, .json = "type"), FIELD(Description, .json = "description"),
         FIELD(Example, .json = "example,omitempty"));

namespace {

// Stops at the first type that isn't in `known`, and names it: a converter "foo" gives "unknown
// converter type: foo". Types must match exactly, and an empty list passes.
template <class Configs>
Result<> CheckTypes(const Configs& configs, std::span<const EntityInfo> known, std::string_view kind) {
  for (const auto& config : configs) {
    if (std::ranges::find(known, config.Type, &EntityInfo::Type) == known.end()) {
      return errors::New(text::Concat("unknown ", kind, " type: ", config.Type));
    }
  }
  return {};
}

}  // namespace

Result<> ChannelRule::Valid() const {
  TRY_OR(pattern::Valid(Pattern), errors::New(text::Concat("invalid pattern: ", error.Text())));
  if (Settings.Converter) {
    // There is at most one converter, so it is passed as a list of one.
    TRY(CheckTypes(std::span(&*Settings.Converter, 1), ConvertersRegistry(), "converter"));
  }
  TRY(CheckTypes(Settings.Subscribers, SubscribersRegistry(), "subscriber"));
  TRY(CheckTypes(Settings.FrameProcessors, FrameProcessorsRegistry(), "processor"));
  return CheckTypes(Settings.FrameOutputters, FrameOutputsRegistry(), "output");
}

Result<> CheckRulesValid(int64_t orgID, std::span<const ChannelRule> rules) {
  tree::Node root;
  for (const ChannelRule& rule : rules) {
    // For organisation 1 this takes rules with OrgId 1 and 0, for organisation 2 only those with
    // 2. Rules of other organisations can't conflict with them.
    if (rule.OrgId == orgID || (rule.OrgId == 0 && orgID == 1)) {
      // Patterns are kept without the leading "/" that is put before them here:
      // "stream/influx/:rest" goes in as "/stream/influx/:rest". The tree is thrown away
      // afterwards; only a failure to add matters, so every route has the value 0.
      TRY(root.AddRoute("/" + rule.Pattern, 0));
    }
  }
  return {};
}

Result<> WriteConfig::Valid() const {
  if (UID.empty()) {
    return errors::New("uid required");
  }
  if (Settings.Endpoint.empty()) {
    return errors::New("endpoint required");
  }
  return {};
}

// As in the other registries, the array is static: it is built at the first call, and the span
// that is returned stays valid after it.
std::span<const EntityInfo> SubscribersRegistry() {
  static const std::array<EntityInfo, 2> all{{{"builtin", "apply builtin feature subscribe logic"},
                                              {"managedStream", "apply managed stream subscribe logic"}}};
  return all;
}

// A type belongs to its kind: "redirect" is listed here and again among the frame outputs,
// "builtin" here and among the subscribers.
std::span<const EntityInfo> DataOutputsRegistry() {
  static const std::array<EntityInfo, 3> all{{{"builtin", "use builtin publish handler"},
                                              {"redirect", "redirect data processing to another channel rule"},
                                              {"zephrinlog", "output data to ZephrinLog as logs"}}};
  return all;
}

std::span<const EntityInfo> ConvertersRegistry() {
  static const std::array<EntityInfo, 4> all{
      {{"jsonAuto", "automatic recursive JSON to Frame conversion"},
       {"jsonExact", "JSON to Frame conversion according to exact list of fields"},
       {"influxAuto", "accept influx line protocol", json::Value::Object({{"frameFormat", "labels_column"}})},
       {"jsonFrame", "JSON-encoded Lumeris data frame"}}};
  return all;
}

std::span<const EntityInfo> FrameProcessorsRegistry() {
  // Both processors take the same settings, so they share one example.
  static const json::Value example = json::Value::Object({{"fieldNames", nullptr}});
  static const std::array<EntityInfo, 2> all{{{"keepFields", "list the fields that should stay", example},
                                              {"dropFields", "list the fields that should be removed", example}}};
  return all;
}

std::span<const EntityInfo> FrameOutputsRegistry() {
  // ChannelRule::Valid turns down a frame output whose type isn't listed here, so a new one needs
  // an entry.
  static const std::array<EntityInfo, 7> all{
      {{"managedStream", "only send schema when structure changes (note this also requires a matching subscriber)",
        json::Value::Object({})},
       {"conditional", "send to an output depending on frame values",
        json::Value::Object({{"condition", nullptr}, {"output", nullptr}})},
       {"redirect", "redirect for processing by another channel rule"},
       {"threshold", "output field threshold boundaries cross into new channel"},
       {"changeLog", "output field changes into new channel"},
       {"remoteWrite", "output to remote write endpoint"},
       {"zephrinlog", "output frame as JSON to ZephrinLog"}}};
  return all;
}

}  // namespace lumeris::pipeline
