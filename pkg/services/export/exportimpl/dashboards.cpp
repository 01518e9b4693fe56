/*
 * Exports folders, dashboards and the thumbnails of dashboards. First every folder and dashboard
 * gets its place, which is committed as lists by UID and by id. Then a second task reads the
 * versions and sends them through a bounded queue to the calling task, which alone writes and
 * commits. The thumbnails are a step of their own that reads the list by UID back from the disk,
 * so the dashboards of the same organisation have to be exported before.
 */
#include <algorithm>
#include <set>

#include "base/crypto/random.h"
#include "base/os/console.h"
#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/export/export.h"
#include "pkg/services/export/exportimpl/exporters.h"
#include "pkg/services/searchV2/extract/dashboard.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::exporting {
namespace {

// Also cut off again to name the thumbnails, so both uses have to agree.
constexpr std::string_view DashboardSuffix = "-dash.json";
constexpr std::string_view AliasFile = "root-alias.json";

/// How many versions are read while an earlier one is written. Both sides can go on for a while if the other can't.
constexpr size_t VersionsAhead = 100;

struct FolderRow {
  int64_t ID = 0;
  std::string UID;
  std::string Data;
  Time Created;
};
DESCRIBE(FolderRow, FIELD(ID, .orm = "id"), FIELD(UID, .orm = "uid"), FIELD(Data), FIELD(Created));

struct DashboardRow {
  int64_t ID = 0;
  std::string UID;
  int64_t FolderID = 0;
  std::string Slug;
};
DESCRIBE(DashboardRow, FIELD(ID, .orm = "id"), FIELD(UID, .orm = "uid"), FIELD(FolderID, .orm = "folder_id"),
         FIELD(Slug));

/// A row of "dashboard" or "dashboard_version" that is to become a commit.
struct VersionKey {
  int64_t ID = 0;
  int64_t DashboardID = 0;
};
DESCRIBE(VersionKey, FIELD(ID, .orm = "id"), FIELD(DashboardID, .orm = "dashboard_id"));

struct DashVersionResult {
  int64_t Version = 0;
  Time Created;
  int64_t CreatedBy = 0;
  // Stays empty when the row comes from "dashboard", which is not asked for a message.
  std::string Message;
  std::string Data;
};
DESCRIBE(DashVersionResult, FIELD(Version), FIELD(Created), FIELD(CreatedBy), FIELD(Message), FIELD(Data));

struct DashboardThumb {
  std::string UID;
  Bytes Image;
  std::string Theme;
  Time Updated;
};
DESCRIBE(DashboardThumb, FIELD(UID, .orm = "uid"), FIELD(Image), FIELD(Theme), FIELD(Updated));

struct FolderFile {
  std::string Title;
};
DESCRIBE(FolderFile, FIELD(Title, .json = "title"));

/// The name of a folder for its title.
std::string CleanFileName(std::string_view title) {
  std::string name(title);
  std::ranges::replace_if(name, [](char byte) { return byte == '/' || byte == '\\' || byte == ':'; }, '-');
  // A title that the file storage refuses as a path gets a random name, a new one in each export.
  // The title itself is still found in "__folder.json".
  return filestorage::ValidatePath("/" + name).Ok() ? OneElement(name) : crypto::NewUuid();
}

// Gives an empty text for anything that is not a JSON object. Such a version still becomes a
// commit, with an empty file.
std::string CleanDashboardJSON(std::string_view data) {
  Result<json::Value> dashboard = json::Unmarshal<json::Value>(data);
  if (!dashboard.Ok() || !dashboard->IsObject()) {
    return "";
  }
  // These three tell where the dashboard was stored, not what it shows; the lists of places keep
  // the first two.
  for (const char* key : {"id", "uid", "version"}) {
    dashboard->Erase(key);
  }
  return PrettyJSON(*dashboard);
}

/// Where everything lies below the folder "root".
struct Places {
  std::map<std::string, std::string> ByUID;  ///< Of dashboards and folders.
  std::map<int64_t, std::string> ByID;       ///< Of dashboards.
};

/// Commits the folders, and then lists of where each dashboard lies.
Result<Places> ExportFolders(CommitHelper& helper, const Content& content, const ExportConfig& config) {
  Places places;
  std::map<int64_t, std::string> folders;
  std::map<std::string, std::string> titles;  ///< By the names of the folders, which several may share.
  // Places already given away, relative to "root": the names of folders and the paths of
  // dashboards.
  std::set<std::string> taken;
  if (!config.GeneralFolderPath.empty()) {
    // Dashboards in no folder have the folder id 0, so this entry catches them. Without it the
    // search below finds nothing, and they go directly below "root".
    folders[0] = ElementsOf(config.GeneralFolderPath);
  }
  const dslookup::DatasourceLookup sources =
      TRY(dslookup::LoadDatasourceLookup(helper.Ctx(), helper.OrgID(), content.DB));

  CommitRequest structure{.When = helper.Now(), .Comment = "Exported folder structure"};
  for (const FolderRow& folder : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("dashboard")
             .Cols("id", "uid", "data", "created")
             .Where("org_id = ? AND is_folder = ?", helper.OrgID(), true)
             .Asc("id")
             .Find<FolderRow>();
       }))) {
    const extract::ReadDashboardResult read = extract::ReadDashboard(folder.Data, sources);
    // One folder that can't be read ends the whole export.
    TRY(read.Outcome);
    const std::string name = CleanFileName(read.Info.Title);
    // "a/b" and "a-b" both become "a-b". They then share one folder, and the title of the one with
    // the higher id is kept.
    titles[name] = read.Info.Title;
    // Begins with the present and goes down to the creation of the oldest folder, so that the
    // structure is not dated later than any folder in it.
    structure.When = std::min(structure.When, folder.Created);
    places.ByUID[folder.UID] = name;
    folders[folder.ID] = name;
  }
  for (const auto& [name, title] : titles) {
    structure.Body.push_back({.Fpath = helper.PathOf(path::Join("root", name, "__folder.json")),
                              .Body = PrettyJSON(FolderFile{.Title = title})});
    // A folder may be titled "x-dash.json", which would otherwise be given to a dashboard with the
    // slug "x" as well.
    taken.insert(name);
  }

  for (const DashboardRow& dashboard : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("dashboard")
             .Cols("id", "uid", "folder_id", "slug")
             .Where("org_id = ? AND is_folder = ?", helper.OrgID(), false)
             .Asc("id")
             .Find<DashboardRow>();
       }))) {
    const auto folder = folders.find(dashboard.FolderID);
    std::string name = OneElement(dashboard.Slug);
    const auto place = [&] {
      return path::Join(folder == folders.end() ? "" : folder->second, text::Concat(name, DashboardSuffix));
    };
    // The insertion both tests a place and reserves it. If "Ops/cpu-dash.json" is taken, a
    // dashboard with the UID "k2" gets "Ops/cpu-k2-dash.json". The UID is added again until the
    // place is free; `place` sees the change because it refers to `name`.
    while (!taken.insert(place()).second) {
      name += "-" + OneElement(dashboard.UID);
    }
    places.ByUID[dashboard.UID] = places.ByID[dashboard.ID] = place();
  }

  // Does nothing when there are no folders. The lists that follow are written in any case, as the
  // thumbnails can't do without them.
  TRY(helper.Add(structure));
  TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(AliasFile), .Body = PrettyJSON(places.ByUID)},
                           {.Fpath = helper.PathOf("root-ids.json"), .Body = PrettyJSON(places.ByID)}},
                  .When = structure.When,
                  .Comment = "adding UID alias structure"}));
  return places;
}

/// In the order in which they were saved. Two that were saved in one second keep their order.
Result<std::vector<VersionKey>> ListVersions(const CommitHelper& helper, const Content& content, bool withHistory) {
  return content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
    // Both queries give the same two columns. Without history the row of the dashboard is itself
    // the version, so its id serves twice. The condition on the organisation is added at the end
    // and fits both, since "dashboard" is part of either.
    if (withHistory) {
      session.Table("dashboard_version")
          .Select("dashboard_version.id, dashboard_version.dashboard_id")
          .Join("INNER", "dashboard", "dashboard.id = dashboard_version.dashboard_id")
          .OrderBy("dashboard_version.created, dashboard_version.id");
    } else {
      session.Table("dashboard").Select("id, id AS dashboard_id").OrderBy("created, id");
    }
    return session.Where("dashboard.org_id = ?", helper.OrgID()).Find<VersionKey>();
  });
}

/// A version on its way into a commit.
struct ReadVersion {
  // Points into the `Places` of `ExportDashboards`, which have to outlive the queue.
  std::string_view Place;
  DashVersionResult Version;  ///< With the data as they will be written.
};

/// Reads them one by one, since together they can be larger than the memory.
Result<> ReadVersions(const Context& ctx, const CommitHelper& helper, const Content& content, bool withHistory,
                      const Places& places, tasks::Queue<ReadVersion>& versions) {
  for (const VersionKey& key : TRY(ListVersions(helper, content, withHistory))) {
    const auto place = places.ByID.find(key.DashboardID);
    // Folders are rows of "dashboard" too, but have no entry by id, so they are dropped here, as
    // is a dashboard made after the places were given out.
    if (place == places.ByID.end()) {
      continue;
    }
    std::optional<DashVersionResult> version = TRY(content.DB.FromSession(ctx, [&](db::DBSession& session) {
      session.Table(withHistory ? "dashboard_version" : "dashboard").Cols("version", "created", "created_by", "data");
      if (withHistory) {
        session.Cols("message");
      }
      return session.Get<DashVersionResult>("id = ?", key.ID);
    }));
    // The row may have been deleted since the keys were listed.
    if (version) {
      version->Data = CleanDashboardJSON(version->Data);
      TRY(versions.Send(ctx, {place->second, *std::move(version)}));
    }
  }
  // Ends the receiver's loop once it has taken what is left. After an error the queue is not
  // closed here, and the receiver depends on the group's context to stop waiting.
  versions.Close();
  return {};
}

}  // namespace

Result<> ExportDashboards(CommitHelper& helper, const Content& content, const ExportConfig& config) {
  const Places places = TRY(ExportFolders(helper, content, config));
  tasks::Queue<ReadVersion> versions(VersionsAhead);
  // Declared after the places and the queue, so it is destroyed before them, also when a failed
  // commit leaves this function early.
  tasks::Group reading(helper.Ctx());
  reading.Start(
      [&](const Context& ctx) { return ReadVersions(ctx, helper, content, config.KeepHistory, places, versions); });
  int64_t count = 0;
  // Ends without a value both when the queue is finished and when reading has failed; `Wait` below
  // tells the two apart.
  while (Result<ReadVersion> next = versions.Receive(reading.GetContext())) {
    auto& [place, version] = *next;
    CommitRequest commit{
        .When = version.Created,
        .UserID = version.CreatedBy,
        .Comment = version.Message.empty() ? text::Format("Version: %d", version.Version) : version.Message};
    // All versions of a dashboard have the same place, so each overwrites the one before and git
    // keeps the steps between them.
    commit.Body.push_back({.Fpath = helper.PathOf(text::Concat("root/", place)), .Body = std::move(version.Data)});
    TRY(helper.Add(commit));
    os::Print("COMMIT: %d // %s (%d)\n", ++count, place, version.Version);
  }
  return reading.Wait();
}

Result<> ExportDashboardThumbnails(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // Comes before the look at the table, so a missing list is an error even where there are no
  // thumbnails.
  const std::string aliases = TRY_OR(os::ReadFile(helper.PathOf(AliasFile)),
                                     errors::New("missing dashboard alias files (must export dashboards first)"));
  const auto places = TRY(json::Unmarshal<std::map<std::string, std::string>>(aliases));
  if (!TRY(HasTable(helper, content, "dashboard_thumbnail"))) {
    return {};
  }
  // Only the ids are read at once; the images follow one at a time, so that no more than one is in
  // memory.
  const auto keys = TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
    return session.Table("dashboard_thumbnail")
        .Select("dashboard_thumbnail.id")
        .Join("INNER", "dashboard", "dashboard.id = dashboard_thumbnail.dashboard_id")
        .Where("dashboard.org_id = ?", helper.OrgID())
        .OrderBy("dashboard_thumbnail.id")
        .Find<int64_t>();
  }));
  for (const int64_t key : keys) {
    const std::optional<DashboardThumb> thumb = TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
      return session.Table("dashboard_thumbnail")
          .Select(
              "dashboard.uid, dashboard_thumbnail.image, dashboard_thumbnail.theme, "
              "dashboard_thumbnail.updated")
          .Join("INNER", "dashboard", "dashboard.id = dashboard_thumbnail.dashboard_id")
          .Get<DashboardThumb>("dashboard_thumbnail.id = ?", key);
    }));
    if (!thumb) {
      continue;
    }
    const auto place = places.find(thumb->UID);
    // "Ops/cpu-dash.json" gives the stem "Ops/cpu", and with the theme "dark" the file
    // "thumbs/Ops/cpu.thumb-dark.png". A dashboard that is not in the list goes by its UID, below
    // "thumbs/uid".
    const std::string stem = place == places.end() ? "uid/" + OneElement(thumb->UID)
                                                   : std::string(text::TrimSuffix(place->second, DashboardSuffix));
    TRY(helper.Add(
        {.Body = {{.Fpath = helper.PathOf(text::Format("thumbs/%s.thumb-%s.png", stem, OneElement(thumb->Theme))),
                   .Body = std::string(AsText(thumb->Image))}},
         .When = thumb->Updated,
         .Comment = "Thumbnail"}));
  }
  return {};
}

}  // namespace lumeris::exporting
