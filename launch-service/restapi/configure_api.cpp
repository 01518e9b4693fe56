/*
 * Fills the slots of the API with handlers that turn a request into a Reply. A handler first lets
 * BindRequest check the request, which answers bad ones itself, and then calls its Endpoint with
 * the bound parameters. Except for the status, the For... functions build these endpoints: they
 * read the parameters and hand them to the solver or to the search panel, whose result becomes the
 * answer. Two tables list the resources that differ only in their link or type.
 */
#include "launch-service/restapi/configure_api.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "launch-service/linkgenerator/link_resolvers.h"
#include "launch-service/restapi/binding.h"
#include "launch-service/searchpanel/search_panel.h"
#include "launch-service/solver/solver.h"

namespace lumeris::restapi {
namespace {

using linelog::Level;
using API = UjrwLauncherAPI;

constexpr std::string_view DataCenters = "var-data_centers";
constexpr std::string_view Instances = "var-instances";

/// Answers a request whose parameters are right.
using Endpoint = std::function<Reply(const http::Request& request, const url::Values& parameters)>;

/// Storage systems, or one kind of their parts.
struct StorageResource {
  // The slot to fill, which also serves as the key to the operation's table entry.
  http::Handler API::* Handler;
  linkgenerator::StorageLinkResolver* ResolveLink;
  std::string_view Parameter{};  ///< Names the part.
  std::string_view LogName{};
};

// The parameter names must match those in the table of operations, since BindRequest binds only
// names listed there. The first entry stands for whole systems and names no part.
constexpr StorageResource StorageResources[] = {
    {&API::GetRaidStorageHandler, linkgenerator::ResolveStorageLink},
    {&API::GetRaidCacheHandler, linkgenerator::ResolveStorageCacheLink, "var-caches", "cache id"},
    {&API::GetRaidParitygroupHandler, linkgenerator::ResolveStorageParitygroupLink, "var-paritygroups",
     "paritygroup number"},
    {&API::GetRaidPoolHandler, linkgenerator::ResolveStoragePoolLink, "var-pool_display_name", "pool name"},
    {&API::GetRaidPortHandler, linkgenerator::ResolveStoragePortLink, "var-port_names", "port name"},
    {&API::GetRaidProcessorHandler, linkgenerator::ResolveStorageProcessorLink, "var-processors", "processor name"},
};

/// What is found by its signature, with the type that it has in the analytics view.
constexpr std::pair<http::Handler API::*, std::string_view> SignatureResources[] = {
    {&API::GetDatastoreHandler, "DATASTORE"},   {&API::GetHostHandler, "HOST"},
    {&API::GetHypervisorHandler, "HYPERVISOR"}, {&API::GetSwitchHandler, "FC_SWITCH"},
    {&API::GetVMHandler, "VIRTUAL_MACHINE"},
};

Endpoint ForStorage(const solver::Solver& solver, const linelog::LineWriter& log, const StorageResource& resource) {
  // The endpoint outlives ConfigureAPI, so it holds its own copy of the solver. Log and resource
  // are held by reference: the log must outlive the handlers, and the resource has to lie in a
  // static table, never in a temporary.
  return [solver, &log, &resource](const http::Request& request, const url::Values& parameters) {
    const std::string_view dataCenter = parameters.Get(DataCenters);
    const std::string_view instance = parameters.Get(Instances);
    const std::string_view part = parameters.Get(resource.Parameter);
    if (!resource.Parameter.empty()) {
      log.Print(Level::Info, "request params: {data center name: %s, storage instance id: %s, %s: %s}", dataCenter,
                instance, resource.LogName, part);
    }
    // The inner lambda refers to locals of this call, so it may be used only until SolveRequest
    // returns.
    return solver.SolveRequest(request, dataCenter, instance, [&](const ujrw::UjrwLaunchInfo& storage) {
      return resource.ResolveLink(request.Context, log, storage, part);
    });
  };
}

Endpoint ForSignature(const solver::Solver& solver, const linelog::LineWriter& log,
                      const solver::Solver::LinkResolver& resolveLink) {
  return [solver, &log, resolveLink](const http::Request& request, const url::Values& parameters) {
    const std::string_view dataCenter = parameters.Get(DataCenters);
    const std::string_view signature = parameters.Get("var-signatures");
    // The data center is optional for these operations, unlike for the storage ones; "<None>"
    // makes its absence visible in the log.
    log.Print(Level::Info, "request params: {data center name: %s, signature id: %s}",
              dataCenter.empty() ? "<None>" : dataCenter, signature);
    return solver.SolveRequestBySignature(request, dataCenter, signature, resolveLink);
  };
}

Endpoint ForElementManagers(const solver::Solver& solver, const linelog::LineWriter& log) {
  return [solver, &log](const http::Request& request, const url::Values& parameters) {
    const std::string_view dataCenter = parameters.Get(DataCenters);
    const std::string_view instance = parameters.Get(Instances);
    log.Print(Level::Info, "request params: {data center name: %s, storage instance id: %s}", dataCenter, instance);
    return solver.SolveRequestByElementManager(request, dataCenter, instance);
  };
}

Endpoint ForSearchPanel(const linelog::LineWriter& log) {
  return [&log](const http::Request&, const url::Values& parameters) {
    const std::string_view path = parameters.Get("dashboardPath");
    // MUST cannot fail here, because CheckValue has refused a panelId that is no int64 before the
    // endpoint runs.
    const int64_t panelID = MUST(text::ParseInt(parameters.Get("panelId")));
    const std::string_view word = parameters.Get("searchWord");
    const std::string_view type = parameters.Get("resourceType");
    log.Print(Level::Info,
              "search panel callback query params: {dashboard path: %s, panel id: %d, search word: %s, resource type: "
              "%s}",
              path, panelID, word, type);
    // A failure of GetUrl leaves the function early with a 400 that carries the error's text.
    return Reply::Redirect(
        TRY_OR(searchpanel::GetUrl(path, panelID, word, type), Reply::Failure(http::StatusBadRequest, error.Text())));
  };
}

}  // namespace

void ConfigureAPI(UjrwLauncherAPI& api, const Settings& settings, const linelog::LineWriter& log) {
  const auto install = [&api](http::Handler API::* slot, Endpoint endpoint) {
    // Works only for slots that the table names, as the search result is dereferenced directly.
    // Operations() returns a view of a static array, so the reference kept in the handler stays
    // valid.
    const Operation& operation = *std::ranges::find(Operations(), slot, &Operation::Handler);
    api.*slot = [&operation, endpoint = std::move(endpoint)](http::ResponseWriter& writer, http::Request& request) {
      if (const std::optional<url::Values> parameters = BindRequest(operation, writer, request)) {
        endpoint(request, *parameters).WriteResponse(writer);
      }
    };
  };
  const solver::Solver solver(settings, log);
  for (const StorageResource& resource : StorageResources) {
    install(resource.Handler, ForStorage(solver, log, resource));
  }
  for (const auto& [slot, nodeType] : SignatureResources) {
    // The resolver is called with the target alone, so the lambda adds the node type.
    install(slot, ForSignature(solver, log, [nodeType](const ujrw::UjrwLaunchInfo& target) {
              return linkgenerator::ResolveArdentixE2ELink(target, nodeType);
            }));
  }
  install(&API::GetDetailViewHandler, ForSignature(solver, log, linkgenerator::ResolveDetailViewLaunchLink));
  install(&API::GetElementmanagersHandler, ForElementManagers(solver, log));
  install(&API::GetSearchPanelCallbackHandler, ForSearchPanel(log));
  // A default Reply is a 200 without content type or body.
  install(&API::GetStatusHandler, [&log](const http::Request&, const url::Values&) {
    log.Write(Level::Info, "status ok");
    return Reply{};
  });
}

}  // namespace lumeris::restapi
