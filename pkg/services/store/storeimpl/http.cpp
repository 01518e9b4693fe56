/*
 * Answers the HTTP requests for the storage by turning paths, forms and JSON bodies into calls of
 * the storage service, and its results into responses. RegisterRoutes decides who gets as far as a
 * handler; the service then applies its own rules to the user it is handed. TRY_OR leaves a
 * handler early with the response given as its second argument, where `error` is the failure. Most
 * handlers answer failures with status 400, while uploads choose the status by the kind of error.
 */
#include "pkg/services/store/storeimpl/http.h"

#include <algorithm>

#include "base/http/body/form.h"
#include "base/http/content/sniff.h"
#include "base/json/json.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/store/storeimpl/names.h"
#include "pkg/util/strings.h"
#include "pkg/web/binding.h"

namespace lumeris::store {

struct OptionInfo {
  std::string Path;
  std::vector<WorkflowInfo> Workflows;
};
RECORD(OptionInfo);
DESCRIBE(OptionInfo, FIELD(Path, .json = "path,omitempty"), FIELD(Workflows, .json = "workflows"));

/// What was done to a path.
struct ChangeAnswer {
  std::string Message;
  // Stays true in this file, since failures are answered with an error response instead.
  bool Success = true;
  std::string Path;
};
RECORD(ChangeAnswer);
DESCRIBE(ChangeAnswer, FIELD(Message, .json = "message"), FIELD(Success, .json = "success"),
         FIELD(Path, .json = "path"));

// Filled while files are being stored, so that a refusal halfway still tells how many were kept.
// Fields that are zero or empty are left out of the JSON.
struct UploadAnswer {
  std::string Message;
  std::string Path;  ///< Of the file stored last.
  int64_t Count = 0;
  uint64_t Bytes = 0;
  bool Err = false;
};
RECORD(UploadAnswer);
DESCRIBE(UploadAnswer, FIELD(Message, .json = "message,omitempty"), FIELD(Path, .json = "path,omitempty"),
         FIELD(Count, .json = "count,omitempty"), FIELD(Bytes, .json = "bytes,omitempty"),
         FIELD(Err, .json = "err,omitempty"));

namespace {

// Applies to the whole body with its boundaries and fields, so a single file of exactly 1048576
// bytes is already too much.
constexpr size_t MaxUploadSize = size_t{1} << 20;

/// With the name of the root alone it ends with "/".
std::string StoragePath(const models::ReqContext& c) {
  const auto [name, rest, _] = SplitFirstSegment(request::Param(c, "*"));
  return text::Concat(name, "/", rest);
}

// Takes the answer by value and keeps its count, bytes and path, so the client learns what was
// stored before the refusal.
response::Response Refusal(UploadAnswer answer, std::string message) {
  answer.Message = std::move(message);
  answer.Err = true;
  return response::JSON(http::StatusBadRequest, answer);
}

/// The form, unless the body is no form or longer than an upload may be.
Result<std::shared_ptr<const http::Form>> UploadedForm(http::Request& request) {
  if (!request.Body) {
    return http::ErrNotMultipart;
  }
  // The limited reader refers to this body, so the pointer must be held until parsing is over.
  const std::shared_ptr<io::Reader> whole = request.Body;
  request.Body = std::make_shared<io::LimitedReader>(*whole, MaxUploadSize);
  const Result<> parsed = http::ParseMultipartForm(request, MaxUploadSize);
  // Put back before the result is looked at, so that a failed parse does not leave the request
  // with a reader whose target may be gone.
  request.Body = whole;
  TRY(parsed);
  return request.Form;
}

/// Empty unless there is exactly one.
std::string SingleValue(const http::Form& form, std::string_view name) {
  const auto values = form.Fields.GetAll(name);
  // A field sent twice counts as missing, rather than one of its values being picked.
  return values.size() == 1 ? std::string(values.front()) : "";
}

// Tells a missing storage (404) and a refusal (403) apart from faults in the upload itself (400).
// An error that is not in the table is left to response::For.
response::Response UploadFailure(const Error& error) {
  return response::For(error, error.Text(),
                       {{ErrStorageNotFound, http::StatusNotFound, ""},
                        {ErrUnsupportedStorage, http::StatusBadRequest, ""},
                        {ErrValidationFailed, http::StatusBadRequest, ""},
                        {ErrQuotaReached, http::StatusBadRequest, ""},
                        {ErrFileAlreadyExists, http::StatusBadRequest, ""},
                        {ErrAccessDenied, http::StatusForbidden, ""}});
}

/// A command about a folder from a body of any content type.
template <class Command>
response::OrAnswer<Command> FolderCommand(models::ReqContext& c) {
  // A body that cannot be read is the server's failure, 500; one that cannot be parsed, such as an
  // empty one, is the client's, 400.
  const std::string text =
      TRY_OR(web::ReadBody(c.Req()), response::Error(http::StatusInternalServerError, "error reading bytes", error));
  auto command =
      TRY_OR(json::Unmarshal<Command>(text), response::Error(http::StatusBadRequest, "error parsing body", error));
  if (command.Path.empty()) {
    return response::Error(http::StatusBadRequest, "empty path");
  }
  return command;
}

response::NormalResponse BadRequest(std::string_view message, const Error& error) {
  return response::Error(http::StatusBadRequest, message, error);
}

}  // namespace

void StorageAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  // Asked once, at registration: a toggle that changes later neither adds nor removes routes.
  if (!services.Features.IsEnabled(featuremgmt::FlagStorage)) {
    return;
  }
  routes.Group(
      "/api/storage",
      [&](routing::RouteRegister& storage) {
        // With nothing after the slash the path is empty, and the service lists the roots.
        storage.Get("/list/", Wrap(this, &StorageAPI::List));
        storage.Get("/list/*", Wrap(this, &StorageAPI::List));
        storage.Get("/read/*", Wrap(this, &StorageAPI::Read));
        storage.Get("/options/*", Wrap(this, &StorageAPI::GetOptions));
        // The guard stands in front of the storage's own rules and does not replace them: a server
        // admin may pass here and still be refused a write to "content".
        storage.Post("/write/*", RequireServerAdmin, Wrap(this, &StorageAPI::DoWrite));
        storage.Post("/delete/*", RequireServerAdmin, Wrap(this, &StorageAPI::DoDelete));
        storage.Post("/upload", RequireServerAdmin, Wrap(this, &StorageAPI::DoUpload));
        storage.Post("/createFolder", RequireServerAdmin, Wrap(this, &StorageAPI::DoCreateFolder));
        storage.Post("/deleteFolder", RequireServerAdmin, Wrap(this, &StorageAPI::DoDeleteFolder));
        storage.Get("/config", RequireServerAdmin, Wrap(this, &StorageAPI::GetConfig));
      },
      middleware::RequireSignedIn);
}

response::Response StorageAPI::List(models::ReqContext& c) const {
  const std::optional<StorageListFrame> listing = TRY_OR(
      services.Storage.List(c.Ctx(), &c.User(), request::Param(c, "*")), BadRequest("error reading path", error));
  // An empty result is no error but a folder that was not found, hence 404 and not 400.
  return listing ? response::JSON(http::StatusOK, *listing->Frame) : response::Error(http::StatusNotFound, "not found");
}

response::Response StorageAPI::Read(models::ReqContext& c) const {
  const std::string path = StoragePath(c);
  std::optional<filestorage::File> file =
      TRY_OR(services.Storage.Read(c.Ctx(), &c.User(), path), BadRequest("cannot call read", error));
  if (!file) {
    return response::Error(http::StatusNotFound, "file does not exist");
  }
  response::NormalResponse answer = response::Respond(http::StatusOK, std::move(file->Contents));
  // SVG is XML text, so its type is set by the ending of the path. DoUpload recognises such files
  // in the same way.
  if (path.ends_with(".svg")) {
    answer.SetHeader("Content-Type", "image/svg+xml");
  }
  return answer;
}

response::Response StorageAPI::GetOptions(models::ReqContext& c) const {
  OptionInfo options{.Path = StoragePath(c)};
  options.Workflows =
      TRY_OR(services.Storage.GetWorkflowOptions(&c.User(), options.Path), BadRequest(error.Text(), error));
  return response::JSON(http::StatusOK, options);
}

response::Response StorageAPI::DoWrite(models::ReqContext& c) const {
  // A body that does not fit is answered here, before the storage is asked.
  const auto body = TRY(request::Bound<WriteValueRequest>(c));
  return response::JSON(http::StatusOK, TRY_OR(services.Storage.Write(c.Ctx(), &c.User(), StoragePath(c), body),
                                               BadRequest("save error", error)));
}

response::Response StorageAPI::DoDelete(models::ReqContext& c) const {
  const std::string path = StoragePath(c);
  TRY_OR(services.Storage.Delete(c.Ctx(), &c.User(), path),
         BadRequest(text::Concat("failed to delete the file: ", error.Text()), error));
  // The path is answered without the storage: "content/pics/b.gif" gives "pics/b.gif". The folder
  // handlers return the path as it was sent.
  return response::JSON(http::StatusOK, ChangeAnswer{.Message = "Removed file from storage",
                                                     .Path = std::string(SplitFirstSegment(path).After)});
}

response::Response StorageAPI::DoUpload(models::ReqContext& c) const {
  UploadAnswer answer;
  // Every failure gets the same message about the size, also a body that is no form at all.
  const std::shared_ptr<const http::Form> form = TRY_OR(
      UploadedForm(c.Req()), Refusal(answer, "Please limit file uploaded under " + util::ByteCountSI(MaxUploadSize)));
  const std::string message = SingleValue(*form, "message");
  const std::string folder = SingleValue(*form, "folder");
  // Overwriting is the default. Only a single value of exactly "false" turns it off; a missing or
  // repeated field does not.
  const bool overwrites = SingleValue(*form, "overwriteExistingFile") != "false";
  // Files are stored one after another and nothing is taken back: if the second fails, the first
  // stays.
  for (const http::FormFile& file : form->Files) {
    // A field "a.path" names one full path, so it counts only if a single file came in as "a". Two
    // files would otherwise land on the same path; they need the folder instead.
    const bool isAlone = std::ranges::count(form->Files, file.Name, &http::FormFile::Name) == 1;
    std::string path = isAlone ? SingleValue(*form, file.Name + ".path") : "";
    if (path.empty() && folder.empty()) {
      return Refusal(answer, "please specify the upload folder or full path");
    }
    if (path.empty()) {
      path = text::Concat(folder, "/", file.FileName);
    }
    std::string contents = TRY_OR(io::ReadAll(*file.Open()),
                                  response::Error(http::StatusInternalServerError, "Internal Server Error", error));
    // Must be found out before the contents are moved into the command. Whatever is not recognised
    // as an image is handed over as JSON.
    const bool isImage = http::DetectContentType(contents).starts_with("image") || path.ends_with(".svg");
    TRY_OR(services.Storage.Upload(c.Ctx(), &c.User(),
                                   {.Contents = std::move(contents),
                                    .Path = path,
                                    .Properties = {{"message", message}},
                                    .EntityType = isImage ? EntityTypeImage : EntityTypeJSON,
                                    .OverwriteExistingFile = overwrites}),
           UploadFailure(error));
    ++answer.Count;
    answer.Bytes += file.Size;
    // Moved only now, since the command above took a copy and the next file starts with a path of
    // its own.
    answer.Path = std::move(path);
  }
  answer.Message = "uploaded";
  return response::JSON(http::StatusOK, answer);
}

response::Response StorageAPI::DoCreateFolder(models::ReqContext& c) const {
  auto command = TRY(FolderCommand<CreateFolderCmd>(c));
  TRY_OR(services.Storage.CreateFolder(c.Ctx(), &c.User(), command),
         BadRequest(text::Concat("failed to create the folder: ", error.Text()), error));
  // The path can be moved out of the command because the storage has finished with it.
  return response::JSON(http::StatusOK, ChangeAnswer{.Message = "Folder created", .Path = std::move(command.Path)});
}

response::Response StorageAPI::DoDeleteFolder(models::ReqContext& c) const {
  auto command = TRY(FolderCommand<DeleteFolderCmd>(c));
  TRY_OR(services.Storage.DeleteFolder(c.Ctx(), &c.User(), command),
         BadRequest(text::Concat("failed to delete the folder: ", error.Text()), error));
  return response::JSON(http::StatusOK,
                        ChangeAnswer{.Message = "Removed folder from storage", .Path = std::move(command.Path)});
}

response::Response StorageAPI::GetConfig(models::ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY_OR(services.Storage.GetConfig(c.Ctx(), &c.User()),
                                               response::For(error, "failed to read the storage roots")));
}

}  // namespace lumeris::store
