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
using lumeris::dashboards::ErrDashboardNameIndistinct;
using lumeris::dashboards::ErrDashboardNotFound;
using lumeris::dashboards::ErrDashboardUidExists;
using lumeris::dashboards::ErrEmptyDashboardTitle;

/// The refusal to replace the dashboard of another file, which has the title or uid.
struct TakenByFile {
  std::string Path;
  int64_t DashboardID = 0;

  std::string Text() const { return "A dashboard with the same name in the folder comes from " + Path; }
};

bool IsBelow(std::string_view directory, std::string_view file) {
  return text::ConsumePrefix(file, directory) && (directory.ends_with('/') || file.starts_with('/'));
}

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

/// One walk, from the list of files to the last dashboard.
class FileReader::Walk {
 public:
  Walk(const FileReader& reader, const Context& ctx) : reader(reader), ctx(ctx) {}

  Result<> Run() {
    directory = TRY(os::RealPath(reader.path));
    // Whole or not at all: whatever is missing from it loses its dashboard.
    TRY(ListFiles(ctx, directory, files));
    TRY(ReadRecords());
    TRY(HandleMissingDashboardFiles());
    return StoreDashboards();
  }

  UsageTracker Tracker;
  std::unordered_map<std::string, Names> Known;

 private:
  struct File {
    utils::File Bytes;
    std::string CheckSum;
    Names Named;
    std::optional<models::Dashboard> Parsed;  ///< Absent when the names are known from the last walk.
  };

  /// A file whose dashboard is to be saved.
  struct Change {
    std::string Path;
    File Content;
    int64_t FolderID = 0;
    bool MayReplaceOthers = false;  ///< Whether it may take over the dashboard of another file.
  };

  using Records = std::multimap<std::string, DashboardProvisioning>;

  Result<> ReadRecords() {
    records.clear();
    for (DashboardProvisioning& record :
         TRY(reader.services.Provisioned.GetProvisionedDashboardData(ctx, reader.Cfg.OrgID, reader.Cfg.Name))) {
      std::string file = record.ExternalId;
      records.emplace(std::move(file), std::move(record));
    }
    return {};
  }

  Result<> HandleMissingDashboardFiles() {
    std::vector<DashboardProvisioning> missing;
    for (const auto& [file, record] : records) {
      if (!files.contains(file)) {
        missing.push_back(record);
      }
    }
    // Of several old files that one could continue, it is the one that lay highest.
    std::ranges::stable_sort(missing, {}, [](const DashboardProvisioning& record) { return record.ExternalId.size(); });
    for (const DashboardProvisioning& record : missing) {
      TRY(ctx.Check());
      const bool isKept = IsBelow(directory, record.ExternalId)
                              ? MayExist(record.ExternalId)
                              : MayBeOfNamesake(record.ExternalId) || TRY(PassOn(record));
      if (!isKept) {
        LetGo(record.DashboardId);
      }
    }
    return {};
  }

  /// Lists can miss a file that is replaced while they are made.
  static bool MayExist(const std::string& file) {
    const Result<os::FileInfo> info = os::Stat(file);
    if (info) {
      return !info->IsDirectory();
    }
    const auto* failure = info.Err().As<os::SystemError>();
    return failure == nullptr || (failure->Code != ENOENT && failure->Code != ENOTDIR);
  }

  bool MayBeOfNamesake(const std::string& file) const {
    return std::ranges::any_of(reader.namesakes, [&](const std::string& path) {
      const Result<std::string> theirs = os::RealPath(path);
      return !theirs || IsBelow(*theirs, file);
    });
  }

  /// When the directory has moved, its dashboards stay: each goes on as that of the file which now has the same path
  /// below it.
  Result<bool> PassOn(const DashboardProvisioning& record) {
    std::string_view below = record.ExternalId;
    std::string file;
    do {
      const auto [parent, rest, found] = text::Cut(below, "/");
      if (!found) {
        return false;
      }
      below = rest;
      file = path::Join(directory, below);
    } while (!files.contains(file));
    if (records.contains(file)) {
      return false;
    }
    const auto dashboard = reader.services.Dashboards.GetDashboardUIDById(ctx, record.DashboardId);
    if (!dashboard) {
      return dashboard.Is(ErrDashboardNotFound) ? Result<bool>(false) : dashboard.Err();
    }
    const Result<File> successor = ReadDashboardFromFile(file);
    if (successor && !successor->Named.UID.empty() && successor->Named.UID != dashboard->Uid) {
      return false;
    }
    records.emplace(std::move(file), record);
    return true;
  }

  void LetGo(int64_t dashboardID) const {
    if (reader.Cfg.DisableDeletion) {
      reader.logger.Debug("unprovisioning provisioned dashboard. missing on disk", "id", dashboardID);
      if (const Result<> done = reader.services.Provisioned.UnprovisionDashboard(ctx, dashboardID); !done) {
        reader.logger.Error("failed to unprovision dashboard", "dashboard_id", dashboardID, "error", done.Err());
      }
      return;
    }
    reader.logger.Debug("deleting provisioned dashboard, missing on disk", "id", dashboardID);
    const Result<> done = reader.services.Provisioned.DeleteProvisionedDashboard(ctx, dashboardID, reader.Cfg.OrgID);
    if (!done && !done.Is(ErrDashboardNotFound)) {
      reader.logger.Error("failed to delete dashboard", "id", dashboardID, "error", done.Err());
    }
  }

  Result<> StoreDashboards() {
    if (!reader.foldersFromFilesStructure) {
      TRY(FolderOf(directory));  // It comes first, also when nothing is to go there yet.
    }
    std::vector<std::string> pending(files.begin(), files.end());
    utils::Conflicts conflicts;
    bool mayWait = true;
    while (!pending.empty()) {
      std::vector<std::string> unsettled;
      for (const std::string& path : pending) {
        TRY(ctx.Check());
        const int64_t folderID = TRY(FolderOf(path::Dir(path)));
        Result<File> file = ReadDashboardFromFile(path);
        if (!file) {
          reader.logger.Error("failed to load dashboard from ", "file", path, "error", file.Err());
          continue;
        }
        const Names named = file->Named;
        const Result<> saved = SaveDashboard({path, std::move(*file), folderID});
        if (!saved && mayWait && IsConflict(path, saved.Err())) {
          unsettled.push_back(path);
          continue;
        }
        if (!saved) {
          reader.logger.Error("failed to save dashboard", "file", path, "error", saved.Err());
        }
        if (saved || reader.foldersFromFilesStructure || saved.Err().As<TakenByFile>() != nullptr) {
          Track(named, folderID);
        }
      }
      pending = std::move(unsettled);
      if (!pending.empty()) {
        mayWait = TRY(conflicts.Pause(ctx));
        TRY(ReadRecords());
      }
    }
    return {};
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

  /// Parses only what the last walk has not seen.
  Result<File> ReadDashboardFromFile(const std::string& path) {
    File file;
    file.Bytes = TRY(utils::ReadRegularFile(path));
    file.CheckSum = util::Md5SumString(file.Bytes.Content);
    if (const auto names = reader.known.find(file.CheckSum); names != reader.known.end()) {
      file.Named = names->second;
    } else {
      file.Parsed = TRY(ParseDashboard(file.Bytes.Content));
      file.Named = {file.Parsed->Uid, file.Parsed->Title};
      WarnUnlessUtf8(path, file.Bytes.Content);
    }
    Known[file.CheckSum] = file.Named;
    return file;
  }

  /// What is in another encoding is stored all the same, for one letter must not cost a dashboard.
  void WarnUnlessUtf8(const std::string& path, std::string_view content) {
    int64_t line = 1;
    int64_t column = 1;
    for (std::string_view rest = text::SkipByteOrderMark(content); !rest.empty();) {
      const text::DecodedRune next = text::DecodeRune(rest);
      if (!next.IsValid()) {
        // A file can be read several times in one walk.
        if (warned.insert(path).second) {
          reader.logger.Warn("Dashboard file is not in UTF-8, so characters of it are lost", "file", path, "line", line,
                             "column", column);
        }
        return;
      }
      column = next.Rune == '\n' ? 1 : column + 1;
      line += next.Rune == '\n' ? 1 : 0;
      rest.remove_prefix(next.Size);
    }
  }

  /// A file keeps its dashboard under any title. If the dashboard of another file still has the new title, and is to
  /// get one of its own, that file comes first.
  Result<> SaveDashboard(Change change) {
    if (IsUpToDate(change.Path, change.Content)) {
      return {};
    }
    if (reader.isRestricted) {
      reader.logger.Warn("Not saving new dashboard due to restricted database access", "provisioner", reader.Cfg.Name,
                         "file", change.Path, "folderId", change.FolderID);
      return {};
    }
    // Each waits for the title of the next one's dashboard.
    std::vector<Change> chain;
    chain.push_back(std::move(change));
    while (!chain.empty()) {
      Change& last = chain.back();
      const Result<> saved = Save(ctx, last).Status();
      if (saved) {
        settled.insert(last.Path);
        chain.pop_back();
        continue;
      }
      const auto* other = saved.Err().As<TakenByFile>();
      const bool isRing = other != nullptr ? std::ranges::count(chain, other->Path, &Change::Path) > 0
                                           : chain.size() > 1 && saved.Is(ErrDashboardNameIndistinct);
      if (isRing) {
        TRY_OR(SaveTogether(chain), errors::Format("%v", error));
        return {};
      }
      const bool goesOn =
          other != nullptr ? TRY(MakeWay(chain, *other)) : saved.Is(ErrDashboardUidExists) && TRY(ExchangeByUID(last));
      if (!goesOn) {
        // What another file fails with is no conflict of this one.
        return chain.size() == 1 ? saved : errors::Format("%s: %v", last.Path, saved.Err());
      }
    }
    return {};
  }

  bool IsUpToDate(const std::string& path, const File& file) const {
    const auto [first, last] = records.equal_range(path);
    return settled.contains(path) || std::any_of(first, last, [&](const auto& record) {
             return record.second.CheckSum == file.CheckSum && record.second.ExternalId == path;
           });
  }

  /// 0 for a file that has none yet.
  int64_t DashboardOf(const std::string& path) const {
    const auto [first, last] = records.equal_range(path);
    return first != last ? std::prev(last)->second.DashboardId : 0;
  }

  /// The record of a dashboard whose file is there, or the end.
  Records::iterator FindRecord(int64_t dashboardID) {
    return std::ranges::find_if(records, [&](const auto& record) {
      return record.second.DashboardId == dashboardID && files.contains(record.first);
    });
  }

  /// Answers the dashboard's id. The context may carry a transaction.
  Result<int64_t> Save(const Context& within, Change& change) {
    const std::string& provisioner = reader.Cfg.Name;
    File& file = change.Content;
    lumeris::dashboards::SaveDashboardDTO save{
        .OrgId = reader.Cfg.OrgID, .UpdatedAt = file.Bytes.Modified, .Overwrite = true};
    // Saving changes the model even if it fails, so each attempt has its own.
    const auto parsed = std::exchange(file.Parsed, std::nullopt);
    save.Dashboard = parsed ? *parsed : TRY(ParseDashboard(file.Bytes.Content));
    save.Dashboard.FolderId = change.FolderID;
    const int64_t own = DashboardOf(change.Path);
    if (own != 0) {
      save.Dashboard.SetId(own);
    }
    save.SaveRest = [&](const Context&, const models::Dashboard& saved) -> Result<> {
      if (saved.Id == own || change.MayReplaceOthers) {
        return {};
      }
      const auto other = FindRecord(saved.Id);
      // A file that has gone over to another dashboard no longer needs this one.
      const bool isInUse = other != records.end() && DashboardOf(other->first) == saved.Id;
      return isInUse ? errors::Of(TakenByFile{other->first, saved.Id}) : Result<>();
    };
    reader.logger.Debug("saving new dashboard", "provisioner", provisioner, "file", change.Path, "folderId",
                        change.FolderID);
    return TRY(reader.services.Provisioned.SaveProvisionedDashboard(within, save,
                                                                    {.Name = provisioner,
                                                                     .ExternalId = change.Path,
                                                                     .CheckSum = file.CheckSum,
                                                                     .Updated = file.Bytes.Modified.Unix()}))
        .Id;
  }

  /// For files that wait for each other. All of them are saved or none, so that no dashboard is left without a title.
  Result<> SaveTogether(std::vector<Change>& changes) {
    std::vector<int64_t> dashboards;
    for (const Change& change : changes) {
      dashboards.push_back(DashboardOf(change.Path));
    }
    TRY(reader.services.Store.InTransaction(ctx, [&](const Context& within) -> Result<> {
      TRY(reader.services.Provisioned.GiveUpTitles(within, dashboards));
      for (size_t i = 0; i < changes.size(); ++i) {
        const int64_t saved = TRY_OR(Save(within, changes[i]), errors::Format("%s: %w", changes[i].Path, error));
        if (dashboards[i] != 0 && dashboards[i] != saved) {
          return ErrDashboardNameExistsInFolder;  // It would replace one, and leave its own behind.
        }
      }
      return {};
    }));
    for (const Change& change : changes) {
      settled.insert(change.Path);
    }
    return {};
  }

  /// Lets the last of the chain go on, which has met the dashboard of another file. False if it must leave that alone.
  Result<bool> MakeWay(std::vector<Change>& chain, const TakenByFile& other) {
    Change& last = chain.back();
    const bool isNew = !records.contains(last.Path);
    Result<File> file = ReadDashboardFromFile(other.Path);
    if (!file) {
      last.MayReplaceOthers = isNew;
      return isNew;
    }
    const int64_t folderID = TRY(FolderOf(path::Dir(other.Path)));
    const bool keepsTitle =
        DashboardIdentity(folderID, file->Named.Title) == DashboardIdentity(last.FolderID, last.Content.Named.Title);
    if (keepsTitle || IsUpToDate(other.Path, *file)) {
      // Of two files with one title, one may be about to get another. If not, the check for duplicates finds them.
      last.MayReplaceOthers = isNew || !keepsTitle;
      return last.MayReplaceOthers;
    }
    const auto record = FindRecord(other.DashboardID);
    const bool isRenamed = last.Content.Named.UID.empty() && last.Content.CheckSum == record->second.CheckSum;
    if (!isRenamed || !Exchange(last.Path, record)) {
      chain.push_back({other.Path, std::move(*file), folderID});
    }
    return true;
  }

  /// Files that have changed names among each other take their dashboards along: this one gets that of a later file.
  bool Exchange(const std::string& path, Records::iterator other) {
    if (other->first <= path || settled.contains(other->first) || records.count(path) != 1) {
      return false;
    }
    std::swap(records.find(path)->second, other->second);
    return true;
  }

  /// Where they have uids, the other one is that whose dashboard has this one's, and which has another uid now.
  Result<bool> ExchangeByUID(const Change& change) {
    const std::string& uid = change.Content.Named.UID;
    const auto wanted =
        reader.services.Dashboards.GetDashboard(ctx, {.Uid = uid, .OrgId = reader.Cfg.OrgID, .WithoutData = true});
    if (!wanted) {
      return wanted.Is(ErrDashboardNotFound) ? Result<bool>(false) : wanted.Err();
    }
    const auto other = FindRecord(wanted->Id);
    if (other == records.end()) {
      return false;
    }
    const Result<File> file = ReadDashboardFromFile(other->first);
    return file && file->Named.UID != uid && Exchange(change.Path, other);
  }

  /// Whether somebody else has saved, or deleted, the dashboard in the meantime.
  bool IsConflict(const std::string& path, const Error& error) const {
    // For a dashboard that was there before, a name or uid that is taken is no matter of time.
    const bool isNew = !records.contains(path);
    return error.Is(ErrDashboardNotFound) ||
           (isNew && (error.Is(ErrDashboardNameExistsInFolder) || error.Is(ErrDashboardUidExists)));
  }

  void Track(const Names& named, int64_t folderID) {
    if (!named.UID.empty()) {
      ++Tracker.UIDUsage[named.UID];
    }
    ++Tracker.TitleUsage[DashboardIdentity(folderID, named.Title)];
  }

  const FileReader& reader;
  const Context& ctx;
  std::string directory;
  std::set<std::string> files;
  std::set<std::string> warned;            ///< Files about whose encoding the log has been told.
  Records records;                         ///< By file. One that a file has taken over still names the earlier file.
  std::set<std::string> settled;           ///< Files that this walk has saved.
  std::map<std::string, int64_t> folders;  ///< By title.
};

DashboardIdentity::DashboardIdentity(int64_t folderID, std::string_view title)
    : FolderID(folderID), Title(title), name(models::FoldTitle(text::TrimSpace(title))) {}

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
  tracker = std::make_shared<const UsageTracker>(std::move(walk.Tracker));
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
