/*
 * Translates between HTTP and the library element service: a handler takes its input from the
 * request, calls the service and wraps the result as JSON. Create and Patch first settle the
 * folder through FolderID and afterwards add the folder's details through Changed, while the other
 * handlers return what the service gave. A failure leaves the handler early through TRY or TRY_OR,
 * with service errors turned into answers by ToLibraryElementError.
 */
#include "pkg/services/libraryelements/api/api.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/libraryelements/libraryelements.h"

namespace lumeris::libraryelements::api {
namespace {

using models::ReqContext;
using response::Response;

// The envelope puts the element under "result", as the next three do for their contents.
struct LibraryElementResponse {
  LibraryElementDTO Result;
};
DESCRIBE(LibraryElementResponse, FIELD(Result, .json = "result"));

struct LibraryElementArrayResponse {
  std::vector<LibraryElementDTO> Result;
};
DESCRIBE(LibraryElementArrayResponse, FIELD(Result, .json = "result"));

struct LibraryElementSearchResponse {
  LibraryElementSearchResult Result;
};
DESCRIBE(LibraryElementSearchResponse, FIELD(Result, .json = "result"));

struct LibraryElementConnectionsResponse {
  std::vector<LibraryElementConnectionDTO> Result;
};
DESCRIBE(LibraryElementConnectionsResponse, FIELD(Result, .json = "result"));

// Unlike the others it has no "result": id and message stand at the top level.
struct DeleteLibraryElementResponse {
  int64_t ID = 0;
  std::string Message;
};
DESCRIBE(DeleteLibraryElementResponse, FIELD(ID, .json = "id"), FIELD(Message, .json = "message"));

// Errors in the table answer with their status and their own text, such as 412 for an element
// changed elsewhere. One that isn't listed, such as that for an unknown kind, gives 500 and
// `message`, so a new service error needs a row here to reach the client as anything else.
response::NormalResponse ToLibraryElementError(const Error& error, std::string_view message) {
  return response::For(error, message,
                       {{ErrElementNameOrUIDTaken, http::StatusBadRequest, ""},
                        {ErrElementNotFound, http::StatusNotFound, ""},
                        {ErrElementChangedElsewhere, http::StatusPreconditionFailed, ""},
                        {dashboards::ErrFolderNotFound, http::StatusNotFound, ""},
                        {dashboards::ErrAccessDeniedToFolder, http::StatusForbidden, ""},
                        {ErrElementInUse, http::StatusForbidden, ""},
                        {ErrElementUIDIllegal, http::StatusBadRequest, ""},
                        {ErrElementUIDTooLong, http::StatusBadRequest, ""},
                        {ErrElementNameTooLong, http::StatusBadRequest, ""},
                        {ErrElementDescriptionTooLong, http::StatusBadRequest, ""}});
}

}  // namespace

void LibraryElementsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  // The sign-in guard covers the whole group, so a stranger gets 401 before a handler runs.
  routes.Group(
      "/api/library-elements",
      [this](routing::RouteRegister& elements) {
        elements.Post("/", Wrap(this, &LibraryElementsAPI::Create));
        elements.Delete("/:uid", Wrap(this, &LibraryElementsAPI::Delete));
        elements.Get("/", Wrap(this, &LibraryElementsAPI::GetAll));
        elements.Get("/:uid", Wrap(this, &LibraryElementsAPI::Get));
        elements.Get("/:uid/connections/", Wrap(this, &LibraryElementsAPI::GetConnections));
        elements.Get("/name/:name", Wrap(this, &LibraryElementsAPI::GetByName));
        elements.Patch("/:uid", Wrap(this, &LibraryElementsAPI::Patch));
      },
      middleware::RequireSignedIn);
}

Response LibraryElementsAPI::Create(ReqContext& c) const {
  auto command = TRY(request::Bound<CreateLibraryElementCommand>(c));
  // Settled before the service is called, so a folder uid that can't be resolved ends the request
  // with nothing written.
  command.FolderID = TRY(FolderID(c, command.FolderUID, command.FolderID));
  return Changed(c, TRY_OR(services.Elements.CreateElement(c.Ctx(), c.User(), command),
                           ToLibraryElementError(error, "Failed to create library element")));
}

Response LibraryElementsAPI::Patch(ReqContext& c) const {
  auto command = TRY(request::Bound<PatchLibraryElementCommand>(c));
  command.FolderID = TRY(FolderID(c, command.FolderUID, command.FolderID));
  // The uid in the path names the element to change; one in the body is the new uid it shall get.
  const std::string& uid = request::Param(c, ":uid");
  return Changed(c, TRY_OR(services.Elements.PatchLibraryElement(c.Ctx(), c.User(), command, uid),
                           ToLibraryElementError(error, "Failed to update library element")));
}

Response LibraryElementsAPI::Delete(ReqContext& c) const {
  // The service returns the numeric id of what it deleted, which the client couldn't look up
  // afterwards.
  const int64_t id = TRY_OR(services.Elements.DeleteLibraryElement(c.Ctx(), c.User(), request::Param(c, ":uid")),
                            ToLibraryElementError(error, "Failed to delete library element"));
  return response::JSON(http::StatusOK, DeleteLibraryElementResponse{id, "Library element deleted"});
}

Response LibraryElementsAPI::Get(ReqContext& c) const {
  LibraryElementDTO element = TRY_OR(services.Elements.GetElement(c.Ctx(), c.User(), request::Param(c, ":uid")),
                                     ToLibraryElementError(error, "Failed to get library element"));
  return response::JSON(http::StatusOK, LibraryElementResponse{std::move(element)});
}

Response LibraryElementsAPI::GetByName(ReqContext& c) const {
  // A name is unique only within a folder, so several elements can match and the answer is an
  // array. No match comes back as an error and gives 404, not an empty array.
  auto elements = TRY_OR(services.Elements.GetLibraryElementsByName(c.Ctx(), c.User(), request::Param(c, ":name")),
                         ToLibraryElementError(error, "Failed to get library element"));
  return response::JSON(http::StatusOK, LibraryElementArrayResponse{std::move(elements)});
}

Response LibraryElementsAPI::GetConnections(ReqContext& c) const {
  // The service leaves out connections to dashboards that the user may not see.
  auto connections = TRY_OR(services.Elements.GetConnections(c.Ctx(), c.User(), request::Param(c, ":uid")),
                            ToLibraryElementError(error, "Failed to get connections"));
  return response::JSON(http::StatusOK, LibraryElementConnectionsResponse{std::move(connections)});
}

Response LibraryElementsAPI::GetAll(ReqContext& c) const {
  // Passed on as the client sent it, with no checks here. A malformed folder filter such as "0,x"
  // fails in the service and gives 500.
  const LibraryElementSearchQuery query{.PerPage = c.QueryInt("perPage"),
                                        .Page = c.QueryInt("page"),
                                        .SearchString = c.Query("searchString"),
                                        .SortDirection = c.Query("sortDirection"),
                                        .Kind = c.QueryInt("kind"),
                                        .TypeFilter = c.Query("typeFilter"),
                                        .ExcludeUID = c.Query("excludeUid"),
                                        .FolderFilter = c.Query("folderFilter")};
  LibraryElementSearchResult found = TRY_OR(services.Elements.GetAllLibraryElements(c.Ctx(), c.User(), query),
                                            ToLibraryElementError(error, "Failed to get library elements"));
  return response::JSON(http::StatusOK, LibraryElementSearchResponse{std::move(found)});
}

// The uid wins over the id whenever the command has one. With uid "open" the id of that folder is
// looked up; with uid "" the result is 0 even if an id was sent; without a uid the id passes
// unchanged and unchecked.
response::OrAnswer<int64_t> LibraryElementsAPI::FolderID(const ReqContext& c,
                                                         const std::optional<std::string>& folderUID,
                                                         int64_t folderID) const {
  if (!folderUID) {
    return folderID;
  }
  // An empty uid isn't a missing one: it asks for no folder, which is how a patch moves an element
  // out of its folder.
  if (folderUID->empty()) {
    return 0;
  }
  // A failed lookup gives 400 whatever its cause, whereas an unknown id gets as far as the service
  // and gives 404.
  const models::Folder folder = TRY_OR(services.Folders.GetFolderByUID(c.Ctx(), c.User(), c.OrgID, *folderUID),
                                       response::Error(http::StatusBadRequest, "failed to get folder", error));
  return folder.Id;
}

// Takes the element by value, since it fills in the folder's details before moving it into the
// answer.
Response LibraryElementsAPI::Changed(const ReqContext& c, LibraryElementDTO element) const {
  // Id 0 stands for no folder, so there is nothing to look up and the folder fields stay as the
  // service left them.
  if (element.FolderID != 0) {
    const models::Folder folder = TRY_OR(services.Folders.GetFolderByID(c.Ctx(), c.User(), element.FolderID, c.OrgID),
                                         response::For(error, "failed to get folder"));
    // The answer carries the folder's uid twice, in the element and in its meta, and both must
    // agree.
    element.FolderUID = folder.Uid;
    element.Meta.FolderUID = folder.Uid;
    element.Meta.FolderName = folder.Title;
  }
  return response::JSON(http::StatusOK, LibraryElementResponse{std::move(element)});
}

}  // namespace lumeris::libraryelements::api
