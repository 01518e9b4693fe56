#pragma once

#include "pkg/services/live/pipeline/pipeline.h"
#include "pkg/services/live/pipeline/settings.h"

// clang-format off
namespace lumeris {
namespace live { class ChannelHandlerGetter; }
namespace managedstream { class Runner; }
}  // namespace lumeris
// clang-format on

namespace lumeris::pipeline {

/// Fails like the functions of components.h, with "unknown subscriber type: %s".
Result<std::unique_ptr<Subscriber>> NewSubscriber(const SubscriberConfig& config, managedstream::Runner& managedStreams,
                                                  live::ChannelHandlerGetter& channels);

}  // namespace lumeris::pipeline
