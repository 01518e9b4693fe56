#include "launch-service/solver/solver.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "launch-service/restapi/api.h"
#include "launch-service/solver/error_page.h"
#include "launch-service/ujrw/coded_error.h"
#include "launch-service/ujrw/ostrel_query.h"

namespace lumeris::solver {
namespace {

using linelog::Level;
using restapi::Reply;
using ujrw::UjrwExecutor;
using ujrw::UjrwInfo;
using ujrw::UjrwLaunchInfo;

/// Logs the beginning and the end of a request.
class RequestLog {
 public:
  explicit RequestLog(const linelog::LineWriter& log) : log(log) { log.Write(Level::Info, "Request started"); }
  ~RequestLog() { log.Write(Level::Info, "Request finished"); }

 private:
  const linelog::LineWriter& log;
};

Reply SolveError(const Error& error) {
  return Reply::Failure(ujrw::CodeOf(error), error.Text());
}

/// Logs the failure of a step, and hands its reason on.
Error Report(const linelog::LineWriter& log, std::string_view failure, const Error& reason) {
  log.Write(Level::Error, failure);
  log.Print(Level::Error, "error message %s", reason.Text());
  return reason;
}

Error NotOneElementManager(std::string_view instance, size_t count) {
  if (count == 0) {
    return ujrw::Failure(http::StatusNotFound, text::Format("Element manager of %s is not registered.", instance));
  }
  return ujrw::Failure(http::StatusConflict,
                       text::Format("Multiple Element managers of %s are registered. Please make sure only one Element "
                                    "manager registered for the storage device.",
                                    instance));
}

}  // namespace

Reply Solver::SolveRequest(const http::Request& request, std::string_view dataCenter, std::string_view instance,
                           const LinkResolver& resolveLink) const {
  const RequestLog frame(*log);
  const UjrwLaunchInfo target = TRY_OR(SolveStorageInstance(request, dataCenter, instance), SolveError(error));
  return Redirect(resolveLink(target));
}

Reply Solver::SolveRequestBySignature(const http::Request& request, std::string_view dataCenter,
                                      std::string_view signature, const LinkResolver& resolveLink) const {
  const RequestLog frame(*log);
  const UjrwLaunchInfo target = TRY_OR(SolveSignature(request, dataCenter, signature), SolveError(error));
  return Redirect(resolveLink(target));
}

Reply Solver::SolveRequestByElementManager(const http::Request& request, std::string_view dataCenter,
                                           std::string_view instance) const {
  const RequestLog frame(*log);
  const auto fail = [&](const Error& error, std::string_view serial = {},
                        const std::vector<inventoryapi::ElementManager>& managers = {}) {
    log->Print(Level::Error, "error message: %s", error.Text());
    return ErrorPage(error, instance, serial, managers);
  };
  const auto report = [&](std::string_view failure, const Error& error) {
    log->Write(Level::Error, failure);
    log->Print(Level::Error, "error message: %s", error.Text());
    return fail(error);
  };

  const ujrw::InventoryManager inventory = NewInventoryManager(request);
  log->Print(Level::Info, "started to resolve element manager by data center: %s, instance: %s", dataCenter, instance);
  const std::vector<UjrwInfo> candidates =
      TRY_OR(inventory.GetUjrwsInDc(request.Context, dataCenter),
             report(text::Concat("failed to get ujrw list in data center: ", dataCenter), error));
  const std::string serial =
      TRY_OR(SearchStorage(request.Context, candidates, instance),
             report(text::Format("failed to find storage serialNumber by instance: %s in ujrw", instance), error))
          .Object;

  const auto reportSerial = [&] {
    log->Print(Level::Error, "failed to find element manager by serialNumber: %s", serial);
  };
  const std::vector<inventoryapi::ElementManager> managers = TRY_OR(
      inventory.GetElementManagersBySerialNumber(request.Context, serial), (reportSerial(), fail(error, serial)));
  if (managers.size() != 1) {
    reportSerial();
    return fail(NotOneElementManager(instance, managers.size()), serial, managers);
  }
  log->Print(Level::Info, "ended to resolve element manager by data center: %s, instance: %s", dataCenter, instance);
  return Redirect(std::string(text::TrimRight(managers[0].LoginScreenUri, "/")));
}

ujrw::InventoryManager Solver::NewInventoryManager(const http::Request& request) const {
  const env::InventoryAccess& access = settings->Inventory;
  if (access.InventoryManagerHost != transport::LocalHost) {
    log->Print(Level::Warn, "The destination hostname (%s) is not %s. Use DefaultTransport.",
               access.InventoryManagerHost, transport::LocalHost);
  }
  const http::Client client{.Transport = settings->Transports.For(access.InventoryManagerHost)};
  return {inventoryapi::NewConfiguration({.Protocol = access.InventoryManagerProtocol,
                                          .Host = access.InventoryManagerHost,
                                          .Port = access.InventoryManagerPort,
                                          .ContextPath = access.InventoryManagerContextPath},
                                         client),
          std::string(text::TrimSpace(request.Header.Get(restapi::TokenHeader)))};
}

Result<UjrwLaunchInfo> Solver::SolveStorageInstance(const http::Request& request, std::string_view dataCenter,
                                                    std::string_view instance) const {
  log->Print(Level::Info, "started to resolve data center: %s, storage instance: %s", dataCenter, instance);
  const std::vector<UjrwInfo> candidates =
      TRY_OR(NewInventoryManager(request).GetUjrwsInDc(request.Context, dataCenter),
             Report(*log, text::Concat("failed to get ujrw list in data center: ", dataCenter), error));
  const UjrwLaunchInfo target = TRY_OR(
      SearchStorage(request.Context, candidates, instance),
      Report(*log,
             text::Format("failed to find ujrw managing storage incentance %s in data center %s", instance, dataCenter),
             error));
  log->Print(Level::Info, "succeeded to resolve data center: %s, storage instance: %s", dataCenter, instance);
  return target;
}

Result<UjrwLaunchInfo> Solver::SolveSignature(const http::Request& request, std::string_view dataCenter,
                                              std::string_view signature) const {
  const bool everywhere = dataCenter.empty();
  const std::string what = everywhere ? text::Format("signature: %s in all data center", signature)
                                      : text::Format("data center: %s, signature: %s", dataCenter, signature);
  const ujrw::InventoryManager inventory = NewInventoryManager(request);
  log->Print(Level::Info, "started to resolve %s", what);
  const std::vector<UjrwInfo> candidates = TRY_OR(
      everywhere ? inventory.GetUjrwsInAllDc(request.Context) : inventory.GetUjrwsInDc(request.Context, dataCenter),
      Report(*log,
             everywhere ? "failed to get ujrw list in all data center"
                        : text::Concat("failed to get ujrw list in data center: ", dataCenter),
             error));

  const auto search = [&]() -> Result<UjrwLaunchInfo> {
    const std::string query = TRY(ujrw::QueryForSignature(signature, tasks::Clock::System().Now()));
    return SearchManagingUjrw(
        candidates,
        [&](const UjrwExecutor& server) { return ujrw::ExecuteNoMatchIgnore(request.Context, *log, server, query); },
        text::Concat("there is no signature: ", signature));
  };
  const UjrwLaunchInfo target =
      TRY_OR(search(), Report(*log,
                              text::Format("failed to find ujrw managing signature: %s in %s", signature,
                                           everywhere ? "all data center" : text::Concat("data center ", dataCenter)),
                              error));
  log->Print(Level::Info, "succeeded to resolve %s", what);
  return target;
}

Result<UjrwLaunchInfo> Solver::SearchManagingUjrw(const std::vector<UjrwInfo>& candidates, const Question& ask,
                                                  std::string_view whenMissing) const {
  std::string failures;
  for (const UjrwInfo& candidate : candidates) {
    const UjrwExecutor server(settings->LauncherClient, *log, candidate);
    const Result<std::string> object = ask(server);
    if (!object) {
      failures.append(object.Err().Text()).append(". ");
    } else if (!object->empty()) {
      return UjrwLaunchInfo{server, *object};
    }
  }
  if (!failures.empty()) {
    return ujrw::Failure(http::StatusInternalServerError, std::move(failures));
  }
  return ujrw::Failure(http::StatusNotFound, std::string(whenMissing));
}

Result<UjrwLaunchInfo> Solver::SearchStorage(const Context& ctx, const std::vector<UjrwInfo>& candidates,
                                             std::string_view instance) const {
  return SearchManagingUjrw(
      candidates, [&](const UjrwExecutor& server) { return FindInstance(ctx, server, instance); },
      text::Concat("there is no storage instance ", instance));
}

Result<std::string> Solver::FindInstance(const Context& ctx, const UjrwExecutor& server,
                                         std::string_view instance) const {
  const std::vector<ujrw::Ujrw> storages = TRY(server.GetStorageList(ctx)).Items;
  const auto found = std::ranges::find(storages, instance, &ujrw::Ujrw::InstanceName);
  if (found == storages.end()) {
    return "";
  }
  if (found->StorageSerialNumber.empty()) {
    log->Print(Level::Error, "failed to get storage serial number in storage instance %s from ujrw %s", instance,
               found->HostName);
    return ujrw::Failure(http::StatusInternalServerError,
                         text::Format("serial number of storage storage %s is empty", instance));
  }
  return found->StorageSerialNumber;
}

Reply Solver::Redirect(const Result<std::string>& link) const {
  if (!link) {
    log->Print(Level::Error, "failed to generate redirect link. error message: %s", link.Err().Text());
    return Reply::Failure(http::StatusBadRequest, link.Err().Text());
  }
  log->Print(Level::Info, "redirect url is %s", ujrw::ShownURL(*link));
  return Reply::Redirect(*link);
}

}  // namespace lumeris::solver
