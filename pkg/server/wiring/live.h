#pragma once

#include "base/errors/result.h"
#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace hub { class Node; }
namespace live { class ChannelHandlerGetter; class DashboardActivityChannel; class Service; }
namespace liveplugin { class ChannelLocalPublisher; }
namespace managedstream { class Runner; }
namespace pipeline { class Pipeline; class Storage; class Trial; }
namespace registry { class BackgroundService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

class Graph;

/// The services of live messaging.
struct Live {
  SERVICE(hub::Node, Node);
  SERVICE(live::DashboardActivityChannel, Dashboards);
  SERVICE(managedstream::Runner, ManagedStreams);
  SERVICE(liveplugin::ChannelLocalPublisher, PluginPublisher);
  SERVICE(live::ChannelHandlerGetter, Channels);

  // Only with the live pipeline, and the storage not under its development rules.
  SERVICE(pipeline::Storage, RuleStorage);
  SERVICE(pipeline::Pipeline, Pipeline);
  SERVICE(pipeline::Trial, RuleTrial);

  SERVICE(live::Service, Service);
  SERVICE(registry::BackgroundService, Background);
};

/// Processing by channel rules. Fails when the files with the rules can't be read.
Result<> WireLivePipeline(Graph& graph);

}  // namespace lumeris::wiring
