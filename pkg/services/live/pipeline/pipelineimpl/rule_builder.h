#pragma once

#include <span>

#include "pkg/services/live/pipeline/pipelineimpl/components.h"
#include "pkg/services/live/pipeline/storage.h"

// clang-format off
namespace lumeris {
namespace live { class ChannelHandlerGetter; }
namespace secrets { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::pipeline {

using LiveRules = std::vector<std::shared_ptr<const LiveChannelRule>>;

/// What rules are put together from. It outlives them.
struct RuleServices {
  const tasks::Clock& Clock;
  live::LocalPublisher& Node;
  managedstream::Runner& ManagedStreams;
  live::ChannelHandlerGetter& Channels;
  pipeline::Writers& Writers;
};

/// Puts the rules of an organisation together, all or none. `frames` is what their outputs remember.
Result<LiveRules> BuildLiveRules(const RuleServices& services, FrameStorage& frames, int64_t orgID,
                                 std::span<const ChannelRule> rules,
                                 std::function<Result<std::optional<Endpoint>>(std::string_view uid)> findEndpoint);

/// Builds the stored rules. Outputs whose write configuration doesn't exist stay silent, which is logged.
class StorageRuleBuilder final : public RuleBuilder {
 public:
  StorageRuleBuilder(const RuleServices& services, pipeline::Storage& storage, secrets::Service& secrets)
      : services(services), storage(storage), secrets(secrets) {}

  Result<LiveRules> BuildRules(const Context& ctx, int64_t orgID) override;

 private:
  const RuleServices services;
  pipeline::Storage& storage;
  secrets::Service& secrets;
  FrameStorage frames;
};

}  // namespace lumeris::pipeline
