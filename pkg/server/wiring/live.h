#pragma once

#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace hub { class Node; }
namespace live { class ChannelHandlerGetter; class DashboardActivityChannel; class Service; }
namespace liveplugin { class ChannelLocalPublisher; }
namespace managedstream { class Runner; }
namespace registry { class BackgroundService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

/// The services of live messaging.
struct Live {
  SERVICE(hub::Node, Node);
  SERVICE(live::DashboardActivityChannel, Dashboards);
  SERVICE(managedstream::Runner, ManagedStreams);
  SERVICE(liveplugin::ChannelLocalPublisher, PluginPublisher);
  SERVICE(live::ChannelHandlerGetter, Channels);
  SERVICE(live::Service, Service);
  SERVICE(registry::BackgroundService, Background);
};

}  // namespace lumeris::wiring
