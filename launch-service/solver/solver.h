#pragma once

#include <functional>
#include <string_view>

#include "launch-service/restapi/reply.h"
#include "launch-service/restapi/settings.h"
#include "launch-service/ujrw/inventory_manager.h"

namespace lumeris::solver {

/// Answers launch requests: finds the one server that manages an object, and leads there. It asks the inventory for the
/// servers and then one after the other, all with the caller's token, and keeps nothing between requests.
///
/// A small value. Settings and log outlive it.
class Solver {
 public:
  /// Makes the address of what was found. Any failure is answered with 400.
  using LinkResolver = std::function<Result<std::string>(const ujrw::UjrwLaunchInfo& target)>;

  Solver(const restapi::Settings& settings, const linelog::LineWriter& log) : settings(&settings), log(&log) {}

  /// For a storage system, known by the name of its instance.
  restapi::Reply SolveRequest(const http::Request& request, std::string_view dataCenter, std::string_view instance,
                              const LinkResolver& resolveLink) const;

  /// For any object with a signature; in all data centres when `dataCenter` is empty.
  restapi::Reply SolveRequestBySignature(const http::Request& request, std::string_view dataCenter,
                                         std::string_view signature, const LinkResolver& resolveLink) const;

  /// For the element manager of a storage system. Failures are pages for people.
  restapi::Reply SolveRequestByElementManager(const http::Request& request, std::string_view dataCenter,
                                              std::string_view instance) const;

 private:
  /// Asks a server for an object, and returns "" when it doesn't manage it.
  using Question = std::function<Result<std::string>(const ujrw::UjrwExecutor& server)>;

  ujrw::InventoryManager NewInventoryManager(const http::Request& request) const;

  Result<ujrw::UjrwLaunchInfo> SolveStorageInstance(const http::Request& request, std::string_view dataCenter,
                                                    std::string_view instance) const;
  Result<ujrw::UjrwLaunchInfo> SolveSignature(const http::Request& request, std::string_view dataCenter,
                                              std::string_view signature) const;

  /// The first of the servers that manages the object.
  Result<ujrw::UjrwLaunchInfo> SearchManagingUjrw(const std::vector<ujrw::UjrwInfo>& candidates, const Question& ask,
                                                  std::string_view whenMissing) const;
  Result<ujrw::UjrwLaunchInfo> SearchStorage(const Context& ctx, const std::vector<ujrw::UjrwInfo>& candidates,
                                             std::string_view instance) const;
  Result<std::string> FindInstance(const Context& ctx, const ujrw::UjrwExecutor& server,
                                   std::string_view instance) const;

  restapi::Reply Redirect(const Result<std::string>& link) const;

  const restapi::Settings* settings;
  const linelog::LineWriter* log;
};

}  // namespace lumeris::solver
