#pragma once

#include <optional>
#include <string>

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace dashboards { class FolderService; }
namespace libraryelements { class Service; struct LibraryElementDTO; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::libraryelements::api {

/// The routes under /api/library-elements. The service decides who may do what.
class LibraryElementsAPI {
 public:
  struct Services {
    libraryelements::Service& Elements;
    dashboards::FolderService& Folders;
  };

  explicit LibraryElementsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response Create(models::ReqContext& c) const;
  response::Response Delete(models::ReqContext& c) const;
  response::Response GetAll(models::ReqContext& c) const;
  response::Response Get(models::ReqContext& c) const;
  response::Response GetConnections(models::ReqContext& c) const;
  response::Response GetByName(models::ReqContext& c) const;
  response::Response Patch(models::ReqContext& c) const;

  /// The id of the folder that a command names by uid or, without a uid, by id.
  response::OrAnswer<int64_t> FolderID(const models::ReqContext& c, const std::optional<std::string>& folderUID,
                                       int64_t folderID) const;

  /// An element that was written, with its folder.
  response::Response Changed(const models::ReqContext& c, LibraryElementDTO element) const;

  const Services services;
};

}  // namespace lumeris::libraryelements::api
