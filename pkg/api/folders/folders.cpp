#include "pkg/api/folders/folders.h"

#include "pkg/api/apierrors/apierrors.h"
#include "pkg/api/dtos/folder.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/libraryelements/libraryelements.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::api {
namespace {

using apierrors::ToFolderErrorResponse;
using models::ReqContext;
using response::Response;

struct CreateFolderCommand {
  std::string Uid;
  std::string Title;
};
DESCRIBE(CreateFolderCommand, FIELD(Uid, .json = "uid"), FIELD(Title, .json = "title"));

}  // namespace

void FolderAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace dashboards;
  using accesscontrol::Parameter;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const auto may = [&](const accesscontrol::Evaluator& evaluator) {
    return authorize(middleware::RequireSignedIn, evaluator);
  };
  const std::string byID = FolderScopes.GetResourceScope(Parameter(":id"));
  const std::string byUID = FolderScopes.GetResourceScopeUID(Parameter(":uid"));
  const auto addRoutes = [&](routing::RouteRegister& folders) {
    folders.Get("/", may(ActionFoldersRead), Wrap(this, &FolderAPI::GetFolders));
    folders.Get("/id/:id", may({ActionFoldersRead, byID}), Wrap(this, &FolderAPI::GetFolderByID));
    folders.Post("/", may(ActionFoldersCreate), Wrap(this, &FolderAPI::CreateFolder));
    folders.Get("/:uid/", may({ActionFoldersRead, byUID}), Wrap(this, &FolderAPI::GetFolderByUID));
    folders.Put("/:uid/", may({ActionFoldersWrite, byUID}), Wrap(this, &FolderAPI::UpdateFolder));
    folders.Delete("/:uid/", may({ActionFoldersDelete, byUID}), Wrap(this, &FolderAPI::DeleteFolder));
  };
  routes.Group("/api/folders", addRoutes, middleware::RequireSignedIn);
}

dtos::Folder FolderAPI::ToFolderDto(const ReqContext& c, const models::Folder& folder) const {
  const auto guardian = services.Guardians.New(c.Ctx(), folder, c.OrgID, c.User());
  // A guardian reads the permissions anew before it refuses its first question, and Viewers may not save.
  guardian->CanView().Ignore();
  const std::string creator = GetUserLogin(c.Ctx(), services.Users, folder.CreatedBy);
  return {.Id = folder.Id,
          .Uid = folder.Uid,
          .Title = folder.Title,
          .Url = folder.Url,
          .HasACL = folder.HasACL,
          .CanSave = guardian->CanSave().Or(false),
          .CanEdit = guardian->CanEdit().Or(false),
          .CanAdmin = guardian->CanAdmin().Or(false),
          .CanDelete = guardian->CanDelete().Or(false),
          .CreatedBy = creator,
          .Created = folder.Created,
          .UpdatedBy =
              folder.UpdatedBy == folder.CreatedBy ? creator : GetUserLogin(c.Ctx(), services.Users, folder.UpdatedBy),
          .Updated = folder.Updated,
          .Version = folder.Version,
          .AccessControl =
              GetAccessControlMetadata(services.AccessControl, c, c.OrgID, dashboards::ScopeFoldersPrefix, folder.Uid)};
}

void FolderAPI::ReloadPermissions(ReqContext& c) const {
  if (services.AccessControl.IsDisabled()) {
    return;
  }
  services.AccessService.ClearUserPermissionCache(c.User());
  if (Result<user::PermissionSet> permissions = services.AccessService.GetUserPermissions(c.Ctx(), c.User())) {
    c.Permissions[c.OrgID] = std::move(permissions).Take();
  }
}

Response FolderAPI::GetFolders(ReqContext& c) const {
  const std::vector<models::Folder> folders =
      TRY_OR(services.Folders.GetFolders(c.Ctx(), c.User(), c.OrgID, c.QueryInt64("limit"), c.QueryInt64("page")),
             ToFolderErrorResponse(error));
  std::set<std::string> uids;
  for (const models::Folder& folder : folders) {
    uids.insert(folder.Uid);
  }
  auto metadata =
      GetMultiAccessControlMetadata(services.AccessControl, c, c.OrgID, dashboards::ScopeFoldersPrefix, uids);
  std::vector<dtos::FolderSearchHit> hits;
  for (const models::Folder& folder : folders) {
    hits.push_back(
        {.Id = folder.Id, .Uid = folder.Uid, .Title = folder.Title, .AccessControl = std::move(metadata[folder.Uid])});
  }
  return response::JSON(http::StatusOK, hits);
}

Response FolderAPI::GetFolderByUID(ReqContext& c) const {
  const models::Folder folder =
      TRY_OR(services.Folders.GetFolderByUID(c.Ctx(), c.User(), c.OrgID, request::Param(c, ":uid")),
             ToFolderErrorResponse(error));
  return response::JSON(http::StatusOK, ToFolderDto(c, folder));
}

Response FolderAPI::GetFolderByID(ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":id"));
  const models::Folder folder =
      TRY_OR(services.Folders.GetFolderByID(c.Ctx(), c.User(), id, c.OrgID), ToFolderErrorResponse(error));
  return response::JSON(http::StatusOK, ToFolderDto(c, folder));
}

Response FolderAPI::CreateFolder(ReqContext& c) const {
  const auto command = TRY(request::Bound<CreateFolderCommand>(c));
  const models::Folder folder =
      TRY_OR(services.Folders.CreateFolder(c.Ctx(), c.User(), c.OrgID, command.Title, command.Uid),
             ToFolderErrorResponse(error));
  ReloadPermissions(c);
  return response::JSON(http::StatusOK, ToFolderDto(c, folder));
}

Response FolderAPI::UpdateFolder(ReqContext& c) const {
  const auto command = TRY(request::Bound<models::UpdateFolderCommand>(c));
  const std::string& uid = request::Param(c, ":uid");
  const models::Folder folder =
      TRY_OR(services.Folders.UpdateFolder(c.Ctx(), c.User(), c.OrgID, uid, command), ToFolderErrorResponse(error));
  if (folder.Uid != uid) {
    ReloadPermissions(c);
  }
  return response::JSON(http::StatusOK, ToFolderDto(c, folder));
}

Response FolderAPI::DeleteFolder(ReqContext& c) const {
  const std::string& uid = request::Param(c, ":uid");
  // In one transaction, so that a folder that has to stay keeps its library elements.
  const auto deleted =
      services.DB.FromSharedTransaction(c.Ctx(), [&](const Context& transaction) -> Result<models::Folder> {
        if (services.LibraryElements != nullptr) {
          TRY(services.LibraryElements->DeleteLibraryElementsInFolder(transaction, c.User(), uid));
        }
        return services.Folders.DeleteFolder(transaction, c.User(), c.OrgID, uid, c.QueryBool("forceDeleteRules"));
      });
  if (deleted.Is(libraryelements::ErrFolderHasElementsInUse)) {
    return response::Error(http::StatusForbidden,
                           "Folder could not be deleted because it contains library elements in use", deleted.Err());
  }
  const models::Folder folder = TRY_OR(deleted, ToFolderErrorResponse(error));
  return response::JSON(
      http::StatusOK,
      json::Value::Object(
          {{"title", folder.Title}, {"message", text::Format("Folder %s deleted", folder.Title)}, {"id", folder.Id}}));
}

}  // namespace lumeris::api
