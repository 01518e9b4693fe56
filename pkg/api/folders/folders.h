#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace dashboards { class FolderService; }
namespace db { class DB; }
namespace dtos { struct Folder; }
namespace guardian { class Guardians; }
namespace libraryelements { class Service; }
namespace models { struct Folder; }
namespace routing { class RouteRegister; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The folders in which dashboards lie.
class FolderAPI {
 public:
  struct Services {
    db::DB& DB;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    guardian::Guardians& Guardians;
    dashboards::FolderService& Folders;
    user::Service& Users;
    libraryelements::Service* LibraryElements;  ///< Null: no folder has any.
  };

  explicit FolderAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetFolders(models::ReqContext& c) const;
  response::Response GetFolderByUID(models::ReqContext& c) const;
  response::Response GetFolderByID(models::ReqContext& c) const;
  response::Response CreateFolder(models::ReqContext& c) const;
  response::Response UpdateFolder(models::ReqContext& c) const;
  response::Response DeleteFolder(models::ReqContext& c) const;

  /// Reads the caller's permissions anew, after the request itself has changed them.
  void ReloadPermissions(models::ReqContext& c) const;

  /// With what the caller may do with it.
  dtos::Folder ToFolderDto(const models::ReqContext& c, const models::Folder& folder) const;

  const Services services;
};

}  // namespace lumeris::api
