#pragma once

// The blocks of the wiring, in their order. Each has a source file of its own, so that none includes all services.

#include "pkg/server/wiring/wiring.h"

namespace lumeris::wiring {

/// Routes, tracing, events and the database.
Result<> WireFoundation(Graph& graph);

/// What the plug-ins and the data sources stand on, and then the plug-ins, loaded and with their back ends started.
Result<> WirePlugins(Graph& graph, const Context& ctx);

/// The back ends of data sources that run inside the server. Part of `WirePlugins`.
void WireBackEnds(Graph& graph);

/// The stores and clients that the other services share.
void WireInfrastructure(Graph& graph);

/// Encryption, the stores of secrets, and the remote cache, which may encrypt its values.
Result<> WireSecrets(Graph& graph);

/// Images of pages, made by a renderer outside the server.
Result<> WireRendering(Graph& graph);

/// Who has which permissions, and what they allow.
Result<> WireAccess(Graph& graph);

/// Data sources and the settings of plug-ins, and the migrations of secrets.
void WireDataSources(Graph& graph);

/// What the quota and user services need of sessions and external identities.
void WireSignInRecords(Graph& graph);

/// Organisations, teams, and what is kept for each user.
void WireAccounts(Graph& graph);

/// The store of dashboards and folders, on which their permissions stand.
void WireDashboardStore(Graph& graph);

/// The permissions on single resources, with their routes.
Result<> WireResourcePermissions(Graph& graph);

/// The services of dashboards and folders.
void WireDashboards(Graph& graph);

/// The user service, which follows all that keeps something for a user, since it has that removed with the account.
void WireUsers(Graph& graph);

/// Files that people keep in the server, and folders that it shows them.
Result<> WireStorage(Graph& graph);

/// The hub of live messaging, through which other services tell browsers of what happens.
void WireLiveHub(Graph& graph);

/// Annotations, and the comments on them and on dashboards.
void WireAnnotations(Graph& graph);

/// API keys, and service accounts with their tokens, permissions and routes.
Result<> WireServiceAccounts(Graph& graph);

/// Sessions, passwords, external identities, and the context handler with its ways to tell who is calling.
Result<> WireSignIn(Graph& graph);

/// Queries of data sources, which may be sent the caller's own OAuth token.
void WireQueries(Graph& graph);

/// What live channels stand for, and who may do what there.
Result<> WireLive(Graph& graph);

/// E-mail and webhooks.
Result<> WireNotifications(Graph& graph);

/// Alert rules, their evaluation, and the alert managers of the organisations.
Result<> WireAlerting(Graph& graph);

/// The periodic clean-up, which follows all whose data it prunes, and the update check.
void WireMaintenance(Graph& graph);

/// The menu of the front end.
void WireNavigation(Graph& graph);

/// The search in dashboards and panels, with its route.
void WireSearch(Graph& graph);

/// The preview images of dashboards, with their routes.
void WirePreviews(Graph& graph);

/// What comes from files at the start and afterwards, into any of the services before it.
void WireProvisioning(Graph& graph);

/// The areas of the API, each with its routes.
void WireRoutes(Graph& graph);

void WireHTTPServer(Graph& graph, std::unique_ptr<net::Listener> listener);

/// The last background services, their list, and the server object.
Result<> WireServer(Graph& graph, const server::Options& options);

}  // namespace lumeris::wiring
