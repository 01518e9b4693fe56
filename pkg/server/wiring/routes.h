#pragma once

#include "pkg/server/wiring/graph.h"

// The areas of the API by subject, so that no source file includes all of them.

namespace lumeris::wiring {

/// Makes an area of the API and registers its routes.
template <class Area>
void Serve(Graph& graph, const typename Area::Services& services) {
  graph.Keep(std::make_unique<Area>(services))->RegisterRoutes(*graph.RouteRegister);
}

/// The front end's pages and what its browser side reports. Also makes the index page, which other areas need.
void WireShellRoutes(Graph& graph);

/// Signing in and out.
void WireSignInRoutes(Graph& graph);

/// Users, organisations, teams, keys and the server's administration.
void WireAccountRoutes(Graph& graph);

/// Dashboards, folders and what people keep beside them.
void WireContentRoutes(Graph& graph);

/// Data sources, plug-ins and queries.
void WireDataRoutes(Graph& graph);

/// Alert rules and their states, unless unified alerting is switched off.
void WireAlertingRoutes(Graph& graph);

/// Live messaging.
void WireLiveRoutes(Graph& graph);

/// The export of the whole content, while its feature is on. Nothing else needs the service.
void WireExportRoutes(Graph& graph);

}  // namespace lumeris::wiring
