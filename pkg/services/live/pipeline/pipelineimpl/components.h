#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "pkg/services/live/pipeline/channel_rule.h"
#include "pkg/services/live/pipeline/pipeline.h"

// clang-format off
namespace lumeris {
namespace live { class LocalPublisher; }
namespace managedstream { class Runner; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

// Makes the components of rules from their stored settings. Every function here fails with
//     missing configuration for TYPE         when a kind needs its settings and has none, and with
//     unknown ... type: TYPE                 for a kind that doesn't exist,
// and passes on what its inner components fail with. Builds run on several threads at once.

namespace lumeris::pipeline {

class Writers;

/// Where an output writes to, by a write configuration. The password is in the clear: never log it.
struct Endpoint {
  std::string URL;  ///< Empty: the output stays silent, as those of the development rules do.
  std::optional<pipeline::BasicAuth> BasicAuth;
};

/// What outputs are made from.
struct OutputContext {
  const tasks::Clock& Clock;
  live::LocalPublisher& Node;
  managedstream::Runner& ManagedStreams;
  pipeline::FrameStorage& FrameStorage;
  /// Keeps what is on its way to remote endpoints. Rules are built anew every 20 seconds, and the outputs of the new
  /// ones go on with the writers of the old ones, also after a change of the password. A writer that no output holds
  /// any more sends what it has left; so do all when this ends, which outlives the rules.
  pipeline::Writers& Writers;
  std::string Owner;  ///< The organisation and pattern of the rule, such as "1/stream/s/cpu".
  /// Where the write configuration of this uid leads; an output that gets nothing can't be built. Fails when the
  /// password can't be decrypted.
  std::function<Result<std::optional<Endpoint>>(std::string_view uid)> FindEndpoint;
};

/// "unknown converter type: %s".
Result<std::unique_ptr<Converter>> NewConverter(const ConverterConfig& config, const tasks::Clock& clock);

/// "unknown processor type: %s".
Result<std::unique_ptr<FrameProcessor>> NewFrameProcessor(const FrameProcessorConfig& config);

/// "unknown condition type: %s".
Result<std::unique_ptr<FrameConditionChecker>> NewFrameConditionChecker(const FrameConditionCheckerConfig& config);

/// "unknown output type: %s". Uses the context only while it builds, and its services as long as the output lives.
Result<std::unique_ptr<FrameOutputter>> NewFrameOutputter(const FrameOutputterConfig& config,
                                                          const OutputContext& context);

/// The data output of the kind "zephrinlog", which is the only one that writes to an endpoint.
Result<std::unique_ptr<DataOutputter>> NewZephrinLogDataOutput(const DataOutputterConfig& config,
                                                               const OutputContext& context);

}  // namespace lumeris::pipeline
