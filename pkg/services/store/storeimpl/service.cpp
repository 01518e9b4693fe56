#include "pkg/services/store/storeimpl/service.h"

#include <set>

#include "base/http/content/media_types.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/store/storeimpl/log.h"
#include "pkg/services/store/storeimpl/names.h"
#include "pkg/services/store/storeimpl/upload.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"

namespace lumeris::store {
namespace {

using Dependencies = StandardStorageService::Dependencies;

int64_t OrgOf(const user::SignedInUser* user) {
  return user == nullptr ? 0 : user->OrgID;
}

FileGuardian GuardianOf(const user::SignedInUser* user, std::string_view path) {
  return {user, SplitFirstSegment(path).Before};
}

Result<> CheckPath(std::string_view path) {
  return HasEmptySegment(path) ? ErrValidationFailed : Result<>();
}

bool IsTopOfNestedRoot(const NestedTree::Place& place) {
  return place.Root->Config().UnderContentRoot && place.Path == "/";
}

NestedTree::Roots RootsOfOrg(const Dependencies& services, int64_t orgID) {
  NestedTree::Roots roots;
  for (const auto& [prefix, name, description] :
       {std::tuple(RootContent, "Content", "Content root"),
        std::tuple(RootResources, "Resources", "Upload custom resource files"),
        std::tuple(RootSystem, "System", "Lumeris system storage")}) {
    roots.push_back(NewSQLStorage({.Prefix = std::string(prefix), .Name = name, .Description = description},
                                  services.DB, services.Clock, orgID));
  }
  return roots;
}

RootStorage PublicStaticRoot(const setting::Cfg& cfg) {
  return NewDiskStorage({.Prefix = std::string(RootPublicStatic),
                         .Name = "Public static files",
                         .Description = "Access files from the static public files",
                         .Disk = StorageLocalDiskConfig{.Path = cfg.StaticRootPath,
                                                        .Roots = {{"/testdata/", "/img/", "/gazetteer/", "/maps/"}}}},
                        {.ReadOnly = true, .Builtin = true});
}

RootStorage DevEnvRoot(const std::string& directory) {
  return NewDiskStorage({.Prefix = std::string(RootDevEnv),
                         .UnderContentRoot = true,
                         .Name = "Development Environment",
                         .Description = "Explore files within the developer environment directly",
                         .Disk = StorageLocalDiskConfig{.Path = directory, .Roots = {{"/dev-dashboards/"}}}});
}

void AddConfiguredRoots(NestedTree::Roots& roots, std::vector<RootStorageConfig> configs,
                        const Dependencies& services) {
  for (RootStorageConfig& config : configs) {
    if (config.Prefix.empty()) {
      Logger().Warn("Invalid root configuration", "cfg", config.WithoutSecrets());
      continue;
    }
    config.UnderContentRoot = true;
    std::string localFolder = path::Join(services.Cfg.DataPath, "storage", "cache", config.Prefix);
    Result<RootStorage> root = NewStorage(std::move(localFolder), std::move(config), services.Clock);
    if (root) {
      roots.push_back(*std::move(root));
    } else {
      Logger().Warn("error loading storage config", "error", root.Err());
    }
  }
}

Result<> CheckNames(const NestedTree::Roots& roots) {
  std::set<std::string_view> names;
  for (const RootStorage& root : roots) {
    if (!names.insert(root->Config().Prefix).second) {
      return errors::Format("non-unique storage prefix: %s", root->Config().Prefix);
    }
  }
  return {};
}

}  // namespace

DESCRIBE(WriteValueRequest, FIELD(EntityType, .json = "kind,omitempty"), FIELD(Body, .json = "body,omitempty"));
DESCRIBE(CreateFolderCmd, FIELD(Path, .json = "path"));
DESCRIBE(DeleteFolderCmd, FIELD(Path, .json = "path"), FIELD(Force, .json = "force"));
DESCRIBE(WorkflowInfo, FIELD(Type, .json = "value"), FIELD(Label, .json = "label"),
         FIELD(Description, .json = "description,omitempty"));

Result<std::unique_ptr<StandardStorageService>> StandardStorageService::New(const Dependencies& services) {
  LoadedStorageConfig loaded = LoadStorageConfig(services.Cfg, services.Features);
  if (!loaded.Outcome) {
    Logger().Warn("error loading storage config", "error", loaded.Outcome.Err());
  }
  NestedTree::Roots roots;
  roots.push_back(PublicStaticRoot(services.Cfg));
  const std::string devEnv = path::Join(services.Cfg.StaticRootPath, "..", RootDevEnv);
  if (loaded.Config.AddDevEnv && setting::Process().Env != setting::Prod && !os::Stat(devEnv).Is(os::ErrNotExist)) {
    roots.push_back(DevEnvRoot(devEnv));
  }
  AddConfiguredRoots(roots, std::move(loaded.Config.Roots).value_or(std::vector<RootStorageConfig>()), services);
  std::ranges::move(RootsOfOrg(services, 0), std::back_inserter(roots));
  TRY(CheckNames(roots));
  return std::unique_ptr<StandardStorageService>(
      new StandardStorageService(services, loaded.Config.AllowUnsanitizedSvgUpload, std::move(roots)));
}

StandardStorageService::StandardStorageService(const Dependencies& services, bool allowsUnsanitizedSvg,
                                               NestedTree::Roots global)
    : services(services),
      allowsUnsanitizedSvg(allowsUnsanitizedSvg),
      tree(std::move(global), [services](int64_t orgID) { return RootsOfOrg(services, orgID); }) {}

Result<> StandardStorageService::Run(const Context& ctx) {
  Logger().Info("storage starting");
  serverEnds = ctx.OnDone([this] { tree.EndWaits(); });
  return {};
}

Result<std::optional<StorageListFrame>> StandardStorageService::List(const Context& ctx, const user::SignedInUser* user,
                                                                     std::string_view path) {
  TRY(CheckPath(path));
  return tree.ListFolder(ctx, OrgOf(user), path, GuardianOf(user, path).Viewed());
}

Result<std::optional<filestorage::File>> StandardStorageService::Read(const Context& ctx,
                                                                      const user::SignedInUser* user,
                                                                      std::string_view path) {
  TRY(CheckPath(path));
  if (!GuardianOf(user, path).CanView(path)) {
    return ErrAccessDenied;
  }
  return tree.GetFile(ctx, OrgOf(user), path);
}

Result<> StandardStorageService::CheckFileQuota(const Context& ctx, std::string_view path) const {
  const Result<bool> reached = services.Quotas.CheckQuotaReached(ctx, "file", {});
  if (!reached.Ok()) {
    Logger().Error("failed while checking upload quota", "path", path, "error", reached.Err());
    return ErrUploadInternalError;
  }
  if (*reached) {
    Logger().Info("reached file quota", "path", path);
    return ErrQuotaReached;
  }
  return {};
}

Result<NestedTree::Place> StandardStorageService::PlaceToChange(const user::SignedInUser* user, std::string_view path,
                                                                Permission permission) {
  const FileGuardian guardian = GuardianOf(user, path);
  if (!(guardian.*permission)(path)) {
    return ErrAccessDenied;
  }
  NestedTree::Place place = tree.GetRoot(OrgOf(user), path);
  if (place.Root == nullptr) {
    return ErrStorageNotFound;
  }
  if (place.Root->IsReadOnly()) {
    return ErrUnsupportedStorage;
  }
  if (!place.Root->Filter().IsAllowed(place.Path)) {
    return ErrAccessDenied;  // The root's store would do nothing and report success.
  }
  return place;
}

Result<> StandardStorageService::Upload(const Context& ctx, const user::SignedInUser* user, UploadRequest request) {
  const log::Logger logger = Logger().New("path", request.Path);
  const auto failed = [&logger](std::string_view message, const Error& error) -> Error {
    logger.Error(message, "err", error);
    return ErrUploadInternalError;
  };
  TRY(CheckPath(request.Path));
  TRY(CheckFileQuota(ctx, request.Path));
  const NestedTree::Place place = TRY(PlaceToChange(user, request.Path, &FileGuardian::CanWrite));
  if (const Result<> valid = ValidateUploadRequest(request, place.Path); !valid) {
    logger.Warn("file upload validation failed", "reason", valid.Err());
    return ErrValidationFailed;
  }
  TRY_OR(SanitizeContents(ctx, request, place.Path), failed("failed while sanitizing the upload request", error));
  std::string mimeType(http::TypeByExtension(path::Ext(request.Path)));
  if (mimeType.empty()) {
    logger.Info("failed to find mime type");
    mimeType = filestorage::FallbackMimeType;
  }
  logger.Info("uploading a file");

  filestorage::FileStorage* store = TRY(place.Root->Store(ctx));
  if (!request.OverwriteExistingFile) {
    const std::optional<filestorage::File> existing = TRY_OR(store->Get(ctx, place.Path, {.WithContents = false}),
                                                             failed("failed while checking file existence", error));
    if (existing) {
      return ErrFileAlreadyExists;
    }
  }
  TRY_OR(store->Upsert(ctx, {.Path = place.Path,
                             .MimeType = std::move(mimeType),
                             .Contents = std::move(request.Contents),
                             .Properties = std::move(request.Properties)}),
         failed("failed while uploading the file", error));
  return {};
}

Result<> StandardStorageService::SanitizeContents(const Context& ctx, UploadRequest& request,
                                                  std::string_view pathInRoot) const {
  if (request.EntityType != EntityTypeImage || path::Ext(request.Path) != ".svg") {
    return {};
  }
  Result<rendering::SanitizeSVGResponse> clean =
      services.Renderer.SanitizeSVG(ctx, {.Filename = std::string(pathInRoot), .Content = request.Contents});
  if (clean) {
    request.Contents = std::move(clean->Sanitized);
    return {};
  }
  Logger().Debug(allowsUnsanitizedSvg ? "allowing unsanitized svg upload" : "disallowing unsanitized svg upload",
                 "filename", request.Path, "sanitizationError", clean.Err());
  return allowsUnsanitizedSvg ? Result<>() : Result<>(clean.Err());
}

Result<> StandardStorageService::Delete(const Context& ctx, const user::SignedInUser* user, std::string_view path) {
  TRY(CheckPath(path));
  const NestedTree::Place place = TRY(PlaceToChange(user, path, &FileGuardian::CanDelete));
  filestorage::FileStorage* store = TRY(place.Root->Store(ctx));
  return store->Delete(ctx, place.Path);
}

Result<> StandardStorageService::CreateFolder(const Context& ctx, const user::SignedInUser* user,
                                              const CreateFolderCmd& command) {
  TRY(CheckPath(command.Path));
  TRY(CheckFileQuota(ctx, command.Path));
  const NestedTree::Place place = TRY(PlaceToChange(user, command.Path, &FileGuardian::CanWrite));
  if (IsTopOfNestedRoot(place)) {
    return ErrValidationFailed;
  }
  filestorage::FileStorage* store = TRY(place.Root->Store(ctx));
  return store->CreateFolder(ctx, place.Path);
}

Result<> StandardStorageService::DeleteFolder(const Context& ctx, const user::SignedInUser* user,
                                              const DeleteFolderCmd& command) {
  TRY(CheckPath(command.Path));
  const NestedTree::Place place = TRY(PlaceToChange(user, command.Path, &FileGuardian::CanDelete));
  if (IsTopOfNestedRoot(place)) {
    return ErrValidationFailed;
  }
  filestorage::FileStorage* store = TRY(place.Root->Store(ctx));
  return store->DeleteFolder(ctx, place.Path,
                             {.Force = command.Force, .AccessFilter = GuardianOf(user, command.Path).Deleted()});
}

Result<WriteValueResponse> StandardStorageService::Write(const Context& ctx, const user::SignedInUser* user,
                                                         std::string_view path, const WriteValueRequest& request) {
  TRY(CheckPath(path));
  const NestedTree::Place place = TRY(PlaceToChange(user, path, &FileGuardian::CanWrite));
  if (request.EntityType != EntityTypeDashboard) {
    return ErrOnlyDashboardSaveSupported;
  }
  const auto body = TRY(json::Unmarshal<json::Raw>(request.Body.Text));
  return place.Root->Write(ctx, place.Path,
                           TRY(json::Marshal(body, {.Escape = json::Escaping::Plain, .Indent = true})));
}

Result<std::vector<WorkflowInfo>> StandardStorageService::GetWorkflowOptions(const user::SignedInUser* user,
                                                                             std::string_view path) {
  TRY(CheckPath(path));
  const StorageRuntime* root = tree.GetRoot(OrgOf(user), SplitFirstSegment(path).Before).Root;
  if (root == nullptr) {
    return errors::New("can not read");
  }
  std::vector<WorkflowInfo> workflows;
  if (const RootStorageConfig& config = root->Config(); config.Type == "git") {
    workflows.push_back({"pr", "Create pull request", "Create a new upstream pull request"});
    if (!config.Git->RequirePullRequest) {
      workflows.push_back({"push", "Push to " + config.Git->Branch, "Push commit to upstrem repository"});
    }
  } else if (!root->IsReadOnly()) {
    workflows.push_back({"save", "Save", "Save directly"});
  }
  return workflows;
}

Result<std::vector<RootStorageMeta>> StandardStorageService::GetConfig(const Context& ctx,
                                                                       const user::SignedInUser* user) {
  std::vector<RootStorageMeta> roots;
  for (const StorageRuntime* root : tree.GetStorages(OrgOf(user))) {
    roots.push_back(TRY(root->Meta(ctx)));
  }
  return roots;
}

}  // namespace lumeris::store
