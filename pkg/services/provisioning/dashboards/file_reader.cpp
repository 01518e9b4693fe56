#include "pkg/services/provisioning/dashboards/file_reader.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <set>
#include <span>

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
  bool HasUID = false;  ///< Whether the refused file has the dashboard's uid, and not only its title.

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
    std::optional<models::Dashboard> Parsed;  ///< Absent when the names were known already.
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
  /// below it, or if that has another uid, of the one with its uid.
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
    const auto dashboard = reader.services.Dashboards.GetDashboardUIDById(ctx, record.DashboardId);
    if (!dashboard) {
      return dashboard.Is(ErrDashboardNotFound) ? Result<bool>(false) : dashboard.Err();
    }
    const Result<File> successor = ReadDashboardFromFile(file);
    if (successor && !successor->Named.UID.empty() && successor->Named.UID != dashboard->Uid) {
      const auto owner = Owners().find(dashboard->Uid);
      if (owner == Owners().end()) {
        return false;
      }
      file = owner->second;
    }
    if (records.contains(file)) {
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
    pending.assign(files.begin(), files.end());
    utils::Conflicts conflicts;
    bool mayWait = true;
    while (!pending.empty()) {
      std::vector<std::string> unsettled;
      for (size_t i = 0; i < pending.size(); ++i) {  // Exchanges add to them.
        TRY(ctx.Check());
        const std::string path = pending[i];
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
          Track(path, named, folderID);
        }
      }
      pending = std::move(unsettled);
      if (!pending.empty()) {
        mayWait = TRY(conflicts.Pause(ctx));
        TRY(ReadRecords());
        hopeless.clear();
        haveFollowed = false;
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

  /// Parses only what neither the last walk nor this one has seen.
  Result<File> ReadDashboardFromFile(const std::string& path) {
    File file;
    file.Bytes = TRY(utils::ReadRegularFile(path));
    file.CheckSum = util::Md5SumString(file.Bytes.Content);
    if (const auto names = reader.known.find(file.CheckSum); names != reader.known.end()) {
      file.Named = names->second;
    } else if (const auto seen = Known.find(file.CheckSum); seen != Known.end()) {
      file.Named = seen->second;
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
    if (!haveFollowed) {
      TRY(FollowUIDs());
      haveFollowed = true;
    }
    const std::string path = change.Path;
    // Each waits for the title of the next one's dashboard.
    std::vector<Change> chain;
    chain.push_back(std::move(change));
    while (!chain.empty()) {
      const Result<> done = SaveLast(chain);
      if (done) {
        continue;
      }
      const std::string failed = chain.back().Path;
      if (failed == path) {
        return done;
      }
      chain.pop_back();
      for (const Change& waiting : chain) {
        hopeless.insert(waiting.Path);
      }
      // What another file fails with is no conflict of this one.
      return errors::Format("%s: %v", failed, done.Err());
    }
    return {};
  }

  /// Saves the last of the chain and takes it away, or adds the file for which it has to wait.
  Result<> SaveLast(std::vector<Change>& chain) {
    Change& last = chain.back();
    if (hopeless.contains(last.Path)) {
      return errors::New("another file, whose dashboard still has the title, can't be saved");
    }
    const Result<DashboardProvisioning> saved = Save(ctx, last);
    if (saved) {
      Remember(*saved);
      chain.pop_back();
      return {};
    }
    const auto* other = saved.Err().As<TakenByFile>();
    const bool isIndistinct = chain.size() > 1 && saved.Is(ErrDashboardNameIndistinct);
    const auto ring = other != nullptr ? std::ranges::find(chain, other->Path, &Change::Path)
                                       : (isIndistinct ? chain.begin() : chain.end());
    if (ring != chain.end()) {
      TRY_OR(SaveTogether({ring, chain.end()}), errors::Format("%v", error));
      chain.erase(ring, chain.end());
      return {};
    }
    return other != nullptr && TRY(MakeWay(chain, *other)) ? Result<>() : saved.Err();
  }

  /// A dashboard goes with its uid when only another file has that now: files can change names among each other, and a
  /// new one can come between them. What the other file had before takes its place.
  Result<> FollowUIDs() {
    std::vector<int64_t> ids;
    for (const auto& [path, record] : records) {
      ids.push_back(record.DashboardId);
    }
    if (ids.empty()) {
      return {};
    }
    for (const models::Dashboard& dashboard :
         TRY(reader.services.Dashboards.GetDashboards(ctx, {.DashboardIds = ids, .WithoutData = true}))) {
      const auto [first, last] = Owners().equal_range(dashboard.Uid);
      const auto hasIt = [&](const auto& owner) { return DashboardOf(owner.second) == dashboard.Id; };
      if (first == last || std::any_of(first, last, hasIt)) {
        continue;
      }
      const auto record = FindRecord(dashboard.Id);
      if (record == records.end()) {
        continue;
      }
      // A file that has replaced a dashboard and left its own behind comes back to that.
      const auto same = std::find_if(first, last, [&](const auto& owner) { return owner.second == record->first; });
      const std::string& path = (same != last ? same : first)->second;
      const Result<File> successor = ReadDashboardFromFile(path);
      const Result<File> file = ReadDashboardFromFile(record->first);
      if (!successor || IsUpToDate(path, *successor) || !file) {
        continue;
      }
      const auto own = OwnRecord(path);
      if (own == records.end() && file->CheckSum == record->second.CheckSum) {
        continue;  // A copy takes nothing away.
      }
      pending.insert(pending.end(), {record->first, path});
      if (own != records.end()) {
        std::swap(record->second, own->second);
      } else {
        records.emplace(path, record->second);
        records.erase(record);
      }
    }
    return {};
  }

  /// The files by their uids.
  const std::multimap<std::string, std::string>& Owners() {
    if (!owners) {
      owners.emplace();
      for (const std::string& path : files) {
        if (const Result<File> file = ReadDashboardFromFile(path); file && !file->Named.UID.empty()) {
          owners->emplace(file->Named.UID, path);
        }
      }
    }
    return *owners;
  }

  bool IsUpToDate(const std::string& path, const File& file) const {
    const auto [first, last] = records.equal_range(path);
    return std::any_of(first, last, [&](const auto& record) {
      return record.second.CheckSum == file.CheckSum && record.second.ExternalId == path;
    });
  }

  /// So that later files of this walk don't take its dashboard for one that comes from no file.
  void Remember(const DashboardProvisioning& saved) {
    const auto [first, last] = records.equal_range(saved.ExternalId);
    const auto known =
        std::find_if(first, last, [&](const auto& record) { return record.second.DashboardId == saved.DashboardId; });
    if (known != last) {
      known->second = saved;
    } else {
      records.emplace(saved.ExternalId, saved);
    }
  }

  /// The record of the file's dashboard, or the end. One that has replaced another dashboard has two.
  Records::iterator OwnRecord(const std::string& path) {
    const auto [first, last] = records.equal_range(path);
    return first != last ? std::prev(last) : records.end();
  }

  /// 0 for a file that has none yet.
  int64_t DashboardOf(const std::string& path) {
    const auto own = OwnRecord(path);
    return own != records.end() ? own->second.DashboardId : 0;
  }

  /// The record of a dashboard whose file is there, or the end.
  Records::iterator FindRecord(int64_t dashboardID) {
    return std::ranges::find_if(records, [&](const auto& record) {
      return record.second.DashboardId == dashboardID && files.contains(record.first);
    });
  }

  /// Answers the dashboard's new record. The context may carry a transaction.
  Result<DashboardProvisioning> Save(const Context& within, Change& change) {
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
    if (IsUpToDate(change.Path, file)) {
      save.Dashboard.SetUid({});  // The dashboard keeps its uid, which is another one if the file has replaced it.
    }
    save.SaveRest = [&](const Context&, const models::Dashboard& saved) -> Result<> {
      if (saved.Id == own || change.MayReplaceOthers) {
        return {};
      }
      const auto other = FindRecord(saved.Id);
      // A file that has gone over to another dashboard no longer needs this one.
      const bool isInUse = other != records.end() && DashboardOf(other->first) == saved.Id;
      const bool hasUID = text::AsciiEqualFold(text::TrimSpace(file.Named.UID), saved.Uid);
      return isInUse ? errors::Of(TakenByFile{other->first, saved.Id, hasUID}) : Result<>();
    };
    reader.logger.Debug("saving new dashboard", "provisioner", provisioner, "file", change.Path, "folderId",
                        change.FolderID);
    DashboardProvisioning record{.Name = provisioner,
                                 .ExternalId = change.Path,
                                 .CheckSum = file.CheckSum,
                                 .Updated = file.Bytes.Modified.Unix()};
    record.DashboardId = TRY(reader.services.Provisioned.SaveProvisionedDashboard(within, save, record)).Id;
    return record;
  }

  /// For files that wait for each other. All of them are saved or none, so that no dashboard is left without a title.
  Result<> SaveTogether(std::span<Change> changes) {
    std::vector<int64_t> dashboards;
    for (const Change& change : changes) {
      dashboards.push_back(DashboardOf(change.Path));
    }
    std::vector<DashboardProvisioning> saved;
    TRY(reader.services.Store.InTransaction(ctx, [&](const Context& within) -> Result<> {
      TRY(reader.services.Provisioned.GiveUpTitles(within, dashboards));
      saved.clear();
      for (size_t i = 0; i < changes.size(); ++i) {
        saved.push_back(TRY_OR(Save(within, changes[i]), errors::Format("%s: %w", changes[i].Path, error)));
        if (dashboards[i] != 0 && dashboards[i] != saved[i].DashboardId) {
          return ErrDashboardNameExistsInFolder;  // It would replace one, and leave its own behind.
        }
      }
      return {};
    }));
    for (const DashboardProvisioning& record : saved) {
      Remember(record);
    }
    return {};
  }

  /// Lets the last of the chain go on, which has met the dashboard of another file. False if it must leave that alone.
  Result<bool> MakeWay(std::vector<Change>& chain, const TakenByFile& other) {
    Change& last = chain.back();
    Result<File> file = ReadDashboardFromFile(other.Path);
    if (!file) {
      return false;
    }
    const int64_t folderID = TRY(FolderOf(path::Dir(other.Path)));
    const bool keepsTitle =
        DashboardIdentity(folderID, file->Named.Title) == DashboardIdentity(last.FolderID, last.Content.Named.Title);
    if (keepsTitle) {
      return false;  // One of them may be about to get another title. If not, the check for duplicates finds them.
    }
    // Somebody may have given the title to an unchanged file's dashboard by hand. Saving the file takes it back, or if
    // the file has two dashboards, it can go over to the other one.
    const bool isUnchanged = IsUpToDate(other.Path, *file);
    if (isUnchanged && (other.HasUID || !restored.insert(other.Path).second)) {
      last.MayReplaceOthers = true;
      return true;
    }
    const auto record = FindRecord(other.DashboardID);
    const bool isRenamed = !isUnchanged && last.Content.Named.UID.empty() && file->Named.UID.empty() &&
                           last.Content.CheckSum == record->second.CheckSum;
    if (!isRenamed || !Exchange(chain, record)) {
      chain.push_back({other.Path, std::move(*file), folderID});
    }
    return true;
  }

  /// Files that have changed names among each other take their dashboards along: the last of the chain gets that of
  /// another file, and both are saved, even if they have been before.
  bool Exchange(std::vector<Change>& chain, Records::iterator other) {
    const std::string path = chain.back().Path;
    const auto own = OwnRecord(path);
    // Once for each file, for two could claim one dashboard again and again.
    if (own == records.end() || !exchanged.insert(path).second) {
      return false;
    }
    std::swap(own->second, other->second);
    pending.insert(pending.end(), {path, other->first});
    // Who waits for whom is another matter now.
    chain.erase(std::next(chain.begin()), chain.end());
    hopeless.clear();
    return true;
  }

  /// Whether somebody else has saved, or deleted, the dashboard in the meantime.
  bool IsConflict(const std::string& path, const Error& error) const {
    // For a dashboard that was there before, a name or uid that is taken is no matter of time.
    const bool isNew = !records.contains(path);
    return error.Is(ErrDashboardNotFound) ||
           (isNew && (error.Is(ErrDashboardNameExistsInFolder) || error.Is(ErrDashboardUidExists)));
  }

  void Track(const std::string& path, const Names& named, int64_t folderID) {
    if (!tracked.insert(path).second) {
      return;
    }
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
  std::vector<std::string> pending;        ///< Files to look at, some of them twice.
  std::set<std::string> tracked;           ///< Files whose names have been counted.
  std::set<std::string> hopeless;          ///< Files that wait for one which can't be saved.
  std::set<std::string> exchanged;         ///< Files that have got the dashboard of another one.
  std::set<std::string> restored;          ///< Unchanged files whose dashboards have got their titles back.
  bool haveFollowed = false;               ///< Whether the records have followed the uids.
  std::map<std::string, int64_t> folders;  ///< By title.
  std::optional<std::multimap<std::string, std::string>> owners;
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
