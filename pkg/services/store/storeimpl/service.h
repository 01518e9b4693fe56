#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "pkg/registry/registry.h"
#include "pkg/services/store/entity_events.h"
#include "pkg/services/store/storage.h"
#include "pkg/services/store/storeimpl/guardian.h"
#include "pkg/services/store/storeimpl/tree.h"

// clang-format off
namespace lumeris {
namespace quota { class Service; }
namespace rendering { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::store {

inline constexpr errors::Named ErrStorageNotFound{"storage not found"};
inline constexpr errors::Named ErrUnsupportedStorage{"storage does not support this operation"};
inline constexpr errors::Named ErrValidationFailed{"request validation failed"};
inline constexpr errors::Named ErrQuotaReached{"file quota reached"};
inline constexpr errors::Named ErrFileAlreadyExists{"file exists"};
inline constexpr errors::Named ErrAccessDenied{"access denied"};
inline constexpr errors::Named ErrUploadInternalError{"upload internal error"};
inline constexpr errors::Named ErrOnlyDashboardSaveSupported{"only dashboard save is currently supported"};

inline const EntityType EntityTypeJSON{"json"};
inline const EntityType EntityTypeImage{"image"};

struct UploadRequest {
  std::string Contents;
  std::string Path;
  std::map<std::string, std::string> Properties;
  store::EntityType EntityType;
  bool OverwriteExistingFile = false;
};

struct WriteValueRequest {
  store::EntityType EntityType;
  json::Raw Body;
};
RECORD(WriteValueRequest);

struct CreateFolderCmd {
  std::string Path;
};
RECORD(CreateFolderCmd);

struct DeleteFolderCmd {
  std::string Path;
  bool Force = false;  ///< Also deletes a folder that holds something.
};
RECORD(DeleteFolderCmd);

/// A way to save a document.
struct WorkflowInfo {
  std::string Type;
  std::string Label;
  std::string Description;
};
RECORD(WorkflowInfo);

/// All that can be done with the stored files. The organisation is the user's current one, or 0 for the program itself,
/// which is a null user. Each operation but `GetWorkflowOptions` asks the user's guardian first, and fails with
/// `ErrAccessDenied`. What goes wrong inside an upload is logged, and the caller learns only that it did.
class StandardStorageService final : public StorageService, public registry::BackgroundService {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    const featuremgmt::FeatureToggles& Features;
    db::DB& DB;
    tasks::Clock& Clock;
    quota::Service& Quotas;
    rendering::Service& Renderer;  ///< Cleans SVG files.
  };

  /// Fails only when two roots have one name.
  static Result<std::unique_ptr<StandardStorageService>> New(const Dependencies& services);

  Result<> Run(const Context& ctx) override;

  Result<std::optional<StorageListFrame>> List(const Context& ctx, const user::SignedInUser* user,
                                               std::string_view path) override;
  Result<std::optional<filestorage::File>> Read(const Context& ctx, const user::SignedInUser* user,
                                                std::string_view path) override;

  Result<> Upload(const Context& ctx, const user::SignedInUser* user, UploadRequest request);
  Result<> Delete(const Context& ctx, const user::SignedInUser* user, std::string_view path);
  Result<> CreateFolder(const Context& ctx, const user::SignedInUser* user, const CreateFolderCmd& command);
  Result<> DeleteFolder(const Context& ctx, const user::SignedInUser* user, const DeleteFolderCmd& command);

  /// Saves a dashboard.
  Result<WriteValueResponse> Write(const Context& ctx, const user::SignedInUser* user, std::string_view path,
                                   const WriteValueRequest& request);

  Result<std::vector<WorkflowInfo>> GetWorkflowOptions(const user::SignedInUser* user, std::string_view path);

  /// Waits for roots that are still being fetched.
  Result<std::vector<RootStorageMeta>> GetConfig(const Context& ctx, const user::SignedInUser* user);

 private:
  StandardStorageService(const Dependencies& services, bool allowsUnsanitizedSvg, NestedTree::Roots global);

  using Permission = bool (FileGuardian::*)(std::string_view path) const;

  Result<> CheckFileQuota(const Context& ctx, std::string_view path) const;

  /// Where somebody may change something.
  Result<NestedTree::Place> PlaceToChange(const user::SignedInUser* user, std::string_view path, Permission permission);

  Result<> SanitizeContents(const Context& ctx, UploadRequest& request, std::string_view pathInRoot) const;

  const Dependencies services;
  const bool allowsUnsanitizedSvg;
  NestedTree tree;
  Subscription serverEnds;
};

}  // namespace lumeris::store
