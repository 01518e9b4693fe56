#include "pkg/services/provisioning/dashboards/file_reader.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <set>

#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/models/dashboard.h"
#include "pkg/models/folder.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/provisioning/utils/conflicts.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/folders.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/util/encoding.h"

namespace lumeris::provisioning::dashboards {
namespace {

using lumeris::dashboards::DashboardProvisioning;
using lumeris::dashboards::ErrDashboardNameExistsInFolder;
using lumeris::dashboards::ErrDashboardNotFound;
using lumeris::dashboards::ErrDashboardUidExists;
using lumeris::dashboards::ErrEmptyDashboardTitle;
using lumeris::dashboards::NewProvisionedFile;

constexpr errors::Named ErrFileChanged{"the file has changed while it was provisioned"};

/// The refusal to replace the dashboard of another file, which has the title or uid.
struct TakenByFile {
  std::string Path;

  std::string Text() const {
    return "A dashboard with the same uid, or the same name in the folder, comes from " + Path +
           ". It keeps its uid until that file has another one";
  }
};

/// Adds the dashboard files in a directory and below it. Folders whose names begin with a dot hold none.
Result<> ListFiles(const Context& ctx, const std::string& directory, std::set<std::string>& files) {
  TRY(ctx.Check());
  for (const os::FileInfo& entry : TRY(os::ReadDirectory(directory))) {
    std::string path = path::Join(directory, entry.Name);
    if (!entry.IsDirectory()) {
      if (entry.Name.ends_with(".json")) {
        files.insert(std::move(path));
      }
    } else if (!entry.Name.starts_with('.')) {
      TRY(ListFiles(ctx, path, files));
    }
  }
  return {};
}

/// Whether a file that isn't in the list of its directory is there all the same, or can't be looked for. Lists can miss
/// a file that is replaced while they are made.
bool MayExist(const std::string& file) {
  const Result<os::FileInfo> info = os::Stat(file);
  if (info) {
    return !info->IsDirectory();
  }
  const auto* failure = info.Err().As<os::SystemError>();
  return failure == nullptr || (failure->Code != ENOENT && failure->Code != ENOTDIR);
}

/// Without the id that it has on another server.
Result<models::Dashboard> ParseDashboard(std::string_view content) {
  models::Dashboard dashboard =
      models::NewDashboardFromJson(TRY(simplejson::NewJson(text::SkipByteOrderMark(content))));
  if (dashboard.Title.empty()) {
    return ErrEmptyDashboardTitle;
  }
  if (dashboard.Id != 0) {
    dashboard.Id = 0;
    dashboard.Data.Set("id", nullptr);
  }
  return dashboard;
}

}  // namespace

/// One walk: looks at the files and their dashboards, decides what belongs together (decisions.h), and saves the
/// changes. If a file or dashboard has changed in the meantime, it begins anew.
class FileReader::Walk {
 public:
  Walk(const FileReader& reader, const Context& ctx) : reader(reader), ctx(ctx) {}

  Result<> Run() {
    utils::Conflicts conflicts;
    Result<> foldersFound;
    do {
      hasConflict = false;
      TRY(Look());
      TRY(LetGo(FindDashboards(directory, dashboards, files)));
      foldersFound = FindFolders();  // A dashboard that is gone now may have had a folder's name.
      TRY(StoreNewPaths());
      TRY(Save(PlanSaves(files)));
    } while (hasConflict && TRY(conflicts.Pause(ctx)));
    for (const auto& [path, failure] : failures) {
      reader.logger.Error(failure.Message, "file", path, "error", failure.Reason);
    }
    return foldersFound;
  }

  /// Counts a file that can't be saved only if it claims another file's dashboard, or if folders come from the file
  /// tree. If all counted, one faulty file could stop all saves of its provider.
  UsageTracker CountUsage() const {
    UsageTracker usage;
    for (const auto& [path, file] : files) {
      const auto failure = failures.find(path);
      const bool counts = failure == failures.end() || reader.foldersFromFilesStructure ||
                          failure->second.Reason.As<TakenByFile>() != nullptr;
      if (!file.IsReadable() || !counts) {
        continue;
      }
      if (!file.UID.empty()) {
        ++usage.UIDUsage[file.UID];
      }
      ++usage.TitleUsage[file.Identity()];
    }
    return usage;
  }

  std::unordered_map<std::string, Names> Known;

 private:
  struct Failure {
    std::string_view Message;
    Error Reason;
  };

  Result<> Look() {
    files.clear();
    failures.clear();
    directory = TRY(os::RealPath(reader.path));
    // The list is complete, or the walk fails: a file that is missing from it loses its dashboard.
    std::set<std::string> paths;
    TRY(ListFiles(ctx, directory, paths));
    for (const std::string& path : paths) {
      TRY(ctx.Check());
      const Result<DashboardFile> file = ReadDashboardFile(path);
      if (!file) {
        failures.emplace(path, Failure{"failed to load dashboard from ", file.Err()});
      }
      files[path] = file.Or({.Path = path});
    }
    dashboards = TRY(reader.services.Provisioned.GetProvisionedDashboardData(ctx, reader.Cfg.OrgID, reader.Cfg.Name));
    std::erase_if(dashboards, [&](const ProvisionedDashboardData& dashboard) { return MayBeOfNamesake(dashboard); });
    for (const ProvisionedDashboardData& dashboard : dashboards) {
      const std::string& path = dashboard.ExternalId;
      if (!files.contains(path) && IsBelow(directory, path) && MayExist(path)) {
        files[path] = {.Path = path};
      }
    }
    return {};
  }

  /// Parses only contents that neither the last walk nor this one has seen.
  Result<DashboardFile> ReadDashboardFile(const std::string& path) {
    const std::string content = TRY(utils::ReadRegularFile(path)).Content;
    const std::string checkSum = util::Md5SumString(content);
    if (const auto names = reader.known.find(checkSum); names != reader.known.end()) {
      Known.insert(*names);
    }
    if (!Known.contains(checkSum)) {
      const models::Dashboard dashboard = TRY(ParseDashboard(content));
      Known[checkSum] = {std::string(text::TrimSpace(dashboard.Uid)), dashboard.Title};
      WarnUnlessUtf8(path, content);
    }
    const Names& names = Known[checkSum];
    return DashboardFile{.Path = path, .CheckSum = checkSum, .UID = names.UID, .Title = names.Title};
  }

  /// What is in another encoding is stored all the same, for one letter must not cost a dashboard.
  void WarnUnlessUtf8(const std::string& path, std::string_view content) const {
    int64_t line = 1;
    int64_t column = 1;
    for (std::string_view rest = text::SkipByteOrderMark(content); !rest.empty();) {
      const text::DecodedRune next = text::DecodeRune(rest);
      if (!next.IsValid()) {
        reader.logger.Warn("Dashboard file is not in UTF-8, so characters of it are lost", "file", path, "line", line,
                           "column", column);
        return;
      }
      column = next.Rune == '\n' ? 1 : column + 1;
      line += next.Rune == '\n' ? 1 : 0;
      rest.remove_prefix(next.Size);
    }
  }

  bool MayBeOfNamesake(const ProvisionedDashboardData& dashboard) const {
    return !IsBelow(directory, dashboard.ExternalId) &&
           std::ranges::any_of(reader.others, [&](const FileReader* other) {
             if (other->Cfg.Name != reader.Cfg.Name) {
               return false;
             }
             const Result<std::string> theirs = os::RealPath(other->path);
             return !theirs || IsBelow(*theirs, dashboard.ExternalId);
           });
  }

  Result<> LetGo(const std::vector<int64_t>& dashboardIDs) const {
    for (const int64_t id : dashboardIDs) {
      TRY(ctx.Check());
      if (reader.Cfg.DisableDeletion) {
        reader.logger.Debug("unprovisioning provisioned dashboard. missing on disk", "id", id);
        if (const Result<> done = reader.services.Provisioned.UnprovisionDashboard(ctx, id); !done) {
          reader.logger.Error("failed to unprovision dashboard", "dashboard_id", id, "error", done.Err());
        }
        continue;
      }
      reader.logger.Debug("deleting provisioned dashboard, missing on disk", "id", id);
      const Result<> done = reader.services.Provisioned.DeleteProvisionedDashboard(ctx, id, reader.Cfg.OrgID);
      if (!done && !done.Is(ErrDashboardNotFound)) {
        reader.logger.Error("failed to delete dashboard", "id", id, "error", done.Err());
      }
    }
    return {};
  }

  /// A file whose folder can't be found or made is left as it is, and so are the files after it.
  Result<> FindFolders() {
    Result<int64_t> folder = FolderOf(directory);  // It is made even if nothing is to go there yet.
    for (auto& [path, file] : files) {
      if (folder && file.IsReadable()) {
        folder = FolderOf(path::Dir(path));
      }
      if (folder) {
        file.FolderID = *folder;
      } else {
        file.CheckSum.clear();
      }
    }
    return folder.Status();
  }

  /// 0 for the root.
  Result<int64_t> FolderOf(const std::string& parent) {
    const bool fromStructure = reader.foldersFromFilesStructure;
    const std::string title(!fromStructure ? reader.Cfg.Folder : parent == directory ? "" : path::Base(parent));
    if (title.empty()) {
      return 0;
    }
    if (const auto known = folders.find(title); known != folders.end()) {
      return known->second;
    }
    const Result<models::Folder> folder = utils::GetOrCreateFolder(ctx, reader.services.Provisioned, reader.Cfg.OrgID,
                                                                   title, fromStructure ? "" : reader.Cfg.FolderUID);
    if (!folder) {
      return fromStructure
                 ? errors::Format("can't provision folder %q from file system structure: %w", title, folder.Err())
                 : folder.Err();
    }
    return folders[title] = folder->Id;
  }

  Result<> Save(const SavePlan& plan) {
    for (const SavePlan::Refusal& refusal : plan.Refusals) {
      Fail(*refusal.File, errors::Of(TakenByFile{refusal.TitleOwner->Path}));
    }
    owners.clear();
    for (const auto& [path, file] : files) {
      if (file.Dashboard != nullptr) {
        owners[file.Dashboard->DashboardId] = &file;
      }
    }
    for (const SavePlan::Group& group : plan.Groups) {
      TRY(ctx.Check());
      if (reader.isRestricted) {
        WarnOfRestriction(group);
      } else if (group.size() == 1 || !SaveTogether(group)) {
        SaveOneByOne(group);
      }
    }
    return {};
  }

  /// Stores which file each dashboard comes from now. Otherwise a file that can't be saved in this walk could lose its
  /// dashboard in the next one. A dashboard that has to change folders, or has the uid of a person's dashboard that the
  /// file has replaced, loses its checksum, and so counts as unsaved.
  Result<> StoreNewPaths() {
    std::map<int64_t, NewProvisionedFile> changes;
    for (const auto& [path, file] : files) {
      if (file.Dashboard == nullptr || file.Dashboard->ExternalId == path) {
        continue;
      }
      ProvisionedDashboardData& dashboard = dashboards[file.Dashboard - dashboards.data()];
      const auto folder = file.IsReadable() ? std::optional(file.FolderID) : std::nullopt;
      const NewProvisionedFile& change = changes[dashboard.Id] = {.Path = path, .FolderId = folder, .Uid = file.UID};
      dashboard.ExternalId = path;
      if (!change.Fits(dashboard)) {
        dashboard.CheckSum.clear();
      }
    }
    if (changes.empty() || reader.isRestricted) {
      return {};
    }
    return reader.services.Provisioned.ChangeProvisionedFiles(ctx, changes);
  }

  void WarnOfRestriction(const SavePlan::Group& group) const {
    for (const DashboardFile* file : group) {
      reader.logger.Warn("Not saving new dashboard due to restricted database access", "provisioner", reader.Cfg.Name,
                         "file", file->Path, "folderId", file->FolderID);
    }
  }

  /// All files of the group or none, so that no dashboard is left without its title.
  Result<> SaveTogether(const SavePlan::Group& group) {
    std::vector<int64_t> own;
    for (const DashboardFile* file : group) {
      if (file->Dashboard != nullptr) {
        own.push_back(file->Dashboard->DashboardId);
      }
    }
    std::vector<int64_t> saved;
    TRY(reader.services.Store.InTransaction(ctx, [&](const Context& within) -> Result<> {
      TRY(reader.services.Provisioned.SetTemporaryTitles(within, own));
      saved.clear();
      for (const DashboardFile* file : group) {
        saved.push_back(TRY(SaveDashboard(within, *file)));
        if (file->Dashboard != nullptr && file->Dashboard->DashboardId != saved.back()) {
          return ErrDashboardNameExistsInFolder;  // The file's own dashboard would be left without a title.
        }
      }
      return {};
    }));
    for (size_t i = 0; i < group.size(); ++i) {
      owners[saved[i]] = group[i];
    }
    return {};
  }

  void SaveOneByOne(const SavePlan::Group& group) {
    for (const DashboardFile* file : group) {
      const Result<int64_t> saved = SaveDashboard(ctx, *file);
      if (!saved) {
        Fail(*file, saved.Err());
        continue;
      }
      if (file->Dashboard != nullptr) {
        owners.erase(file->Dashboard->DashboardId);  // The file may have replaced a person's dashboard instead.
      }
      owners[*saved] = file;
    }
  }

  /// Returns the id of the dashboard. The context may carry a transaction.
  Result<int64_t> SaveDashboard(const Context& within, const DashboardFile& file) {
    const Result<utils::File> content = utils::ReadRegularFile(file.Path);
    if (!content || util::Md5SumString(content->Content) != file.CheckSum) {
      return ErrFileChanged;
    }
    const std::string& provisioner = reader.Cfg.Name;
    lumeris::dashboards::SaveDashboardDTO save{
        .OrgId = reader.Cfg.OrgID, .UpdatedAt = content->Modified, .Overwrite = true};
    save.Dashboard = TRY(ParseDashboard(content->Content));
    save.Dashboard.FolderId = file.FolderID;
    if (file.Dashboard != nullptr) {
      save.Dashboard.SetId(file.Dashboard->DashboardId);
    }
    if (file.IsSaved()) {
      save.Dashboard.SetUid({});  // Keeps the dashboard's uid, which isn't the file's if the file has replaced it.
    }
    save.BeforeCommit = [&](const Context& saving, const models::Dashboard& saved) -> Result<> {
      const auto owner = owners.find(saved.Id);
      if (owner == owners.end()) {
        return CheckOtherProviders(saving, saved.Id, file);
      }
      return owner->second == &file ? Result<>() : errors::Of(TakenByFile{owner->second->Path});
    };
    reader.logger.Debug("saving new dashboard", "provisioner", provisioner, "file", file.Path, "folderId",
                        file.FolderID);
    const DashboardProvisioning record{
        .Name = provisioner, .ExternalId = file.Path, .CheckSum = file.CheckSum, .Updated = content->Modified.Unix()};
    return TRY(reader.services.Provisioned.SaveProvisionedDashboard(within, save, record)).Id;
  }

  /// Refuses to replace the dashboard of another provider's file.
  Result<> CheckOtherProviders(const Context& saving, int64_t dashboardID, const DashboardFile& file) const {
    // The save has stored a record of its own, so the oldest one tells who had the dashboard before.
    const auto record = TRY(reader.services.Provisioned.GetProvisionedDashboardDataByDashboardID(saving, dashboardID));
    const bool isOfOther = record && record->Name != reader.Cfg.Name && record->ExternalId != file.Path;
    return isOfOther && CanLetGo(record->Name) ? errors::Of(TakenByFile{record->ExternalId}) : Result<>();
  }

  /// Whether the other providers of a name give up the dashboards of files that they have lost. While a directory is
  /// missing they don't, so a file that has moved from there to this provider would wait for good.
  bool CanLetGo(const std::string& name) const {
    const auto isNamed = [&](const FileReader* other) { return other->Cfg.Name == name; };
    return std::ranges::any_of(reader.others, isNamed) &&
           std::ranges::none_of(reader.others,
                                [&](const FileReader* other) { return isNamed(other) && !os::RealPath(other->path); });
  }

  void Fail(const DashboardFile& file, const Error& error) {
    failures.emplace(file.Path, Failure{"failed to save dashboard", error});
    // Another server may have deleted the dashboard, or just made the new one, so that its name or uid is taken.
    const bool isNew = file.Dashboard == nullptr;
    hasConflict |= error.Is(ErrFileChanged) || error.Is(ErrDashboardNotFound) ||
                   (isNew && (error.Is(ErrDashboardNameExistsInFolder) || error.Is(ErrDashboardUidExists)));
  }

  const FileReader& reader;
  const Context& ctx;
  std::string directory;
  std::vector<ProvisionedDashboardData> dashboards;
  DashboardFiles files;
  std::map<std::string, int64_t> folders;                    ///< By title.
  std::unordered_map<int64_t, const DashboardFile*> owners;  ///< By the ids of their dashboards.
  std::map<std::string, Failure> failures;                   ///< By path.
  bool hasConflict = false;                                  ///< Whether another look can help.
};

Result<std::unique_ptr<FileReader>> FileReader::New(const Config& config, const Services& services) {
  const log::Logger logger = log::New("provisioning.dashboard").New("type", config.Type, "name", config.Name);
  std::optional<std::string_view> path = config.Options["path"].AsString();
  if (!path) {
    path = config.Options["folder"].AsString();
    if (!path) {
      return errors::New("failed to load dashboards, path param is not a string");
    }
    logger.Warn("[Deprecated] The folder property is deprecated. Please use path instead.");
  }
  const bool foldersFromFilesStructure = config.Options["foldersFromFilesStructure"].AsBool().value_or(false);
  if (foldersFromFilesStructure && !config.Folder.empty() && !config.FolderUID.empty()) {
    return errors::New("'folder' and 'folderUID' should be empty using 'foldersFromFilesStructure' option");
  }
  return std::unique_ptr<FileReader>(
      new FileReader(config, std::string(*path), foldersFromFilesStructure, services, logger));
}

Result<> FileReader::WalkDisk(const Context& ctx) {
  logger.Debug("Start walking disk", "path", path);
  Walk walk(*this, ctx);
  if (const Result<> done = walk.Run(); !done) {
    known.merge(walk.Known);  // Until the next complete walk, so that nobody is warned again.
    return done;
  }
  known = std::move(walk.Known);
  const std::lock_guard lock(mutex);
  tracker = std::make_shared<const UsageTracker>(walk.CountUsage());
  return {};
}

std::string FileReader::ResolvedPath() const {
  Result<std::string> resolved = os::RealPath(path);
  if (!resolved) {
    logger.Error("Cannot read directory", "path", path, "error", resolved.Err());
  }
  return resolved.Or(path);
}

std::shared_ptr<const UsageTracker> FileReader::GetUsageTracker() const {
  const std::lock_guard lock(mutex);
  return tracker;
}

}  // namespace lumeris::provisioning::dashboards
