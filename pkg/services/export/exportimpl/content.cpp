/*
 * Exports alert rules, data sources, stored files, annotations and plugin settings of the
 * organisation that the helper is at, so `InitOrg` has to come before any of them. Each exporter
 * reads its rows or files, turns them into the form to be written, and hands them to the helper
 * one commit at a time, dated by the item's own time where it has one. The row types mirror the
 * columns that are read, the file types what goes into the JSON. The first error ends an exporter,
 * a requested stop included, and the commits made until then stay.
 */
#include <algorithm>

#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/export/exportimpl/exporters.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::exporting {
namespace {

// `Updated` has no counterpart in `RuleFile`: it only dates the commit.
struct RuleResult {
  std::string Title;
  std::string UID;
  std::string NamespaceUID;
  std::string RuleGroup;
  std::string Data;
  std::string DashboardUID;
  int64_t PanelID = 0;
  Time Updated;
};
DESCRIBE(RuleResult, FIELD(Title), FIELD(UID, .orm = "uid"), FIELD(NamespaceUID, .orm = "namespace_uid"),
         FIELD(RuleGroup), FIELD(Data), FIELD(DashboardUID, .orm = "dashboard_uid"), FIELD(PanelID, .orm = "panel_id"),
         FIELD(Updated));

struct RuleFile {
  std::string Title;
  std::string UID;
  std::string NamespaceUID;
  std::string RuleGroup;
  // Holds the column "data" as it was stored. Being raw, it becomes part of the JSON instead of a
  // quoted string.
  json::Raw Condition;
  std::string DashboardUID;
  int64_t PanelID = 0;
};
DESCRIBE(RuleFile, FIELD(Title), FIELD(UID), FIELD(NamespaceUID), FIELD(RuleGroup), FIELD(Condition),
         FIELD(DashboardUID), FIELD(PanelID));

struct AnnoResult {
  int64_t ID = 0;
  int64_t DashboardID = 0;
  int64_t PanelID = 0;
  int64_t UserID = 0;
  std::string Text;
  // Both epochs are in milliseconds. They are equal for a point in time and differ for a region.
  int64_t Epoch = 0;
  int64_t EpochEnd = 0;
  // The text of a JSON array, or empty.
  std::string Tags;
};
DESCRIBE(AnnoResult, FIELD(ID, .orm = "id"), FIELD(DashboardID, .orm = "dashboard_id"),
         FIELD(PanelID, .orm = "panel_id"), FIELD(UserID, .orm = "user_id"), FIELD(Text), FIELD(Epoch), FIELD(EpochEnd),
         FIELD(Tags));

struct AnnoEvent {
  int64_t PanelID = 0;
  std::string Text;
  int64_t Epoch = 0;
  // Left out of the JSON when it is 0.
  int64_t EpochEnd = 0;
  std::vector<std::string> Tags;
};
DESCRIBE(AnnoEvent, FIELD(PanelID, .json = "panel"), FIELD(Text, .json = "text"), FIELD(Epoch, .json = "epoch"),
         FIELD(EpochEnd, .json = "epoch_end,omitempty"), FIELD(Tags));

struct PluginRow {
  std::string PluginID;
  bool Enabled = false;
  bool Pinned = false;
  std::string JSONData;
  std::string PluginVersion;
  Time Created;
  Time Updated;
};
DESCRIBE(PluginRow, FIELD(PluginID, .orm = "plugin_id"), FIELD(Enabled), FIELD(Pinned),
         FIELD(JSONData, .orm = "json_data"), FIELD(PluginVersion), FIELD(Created), FIELD(Updated));

// The two flags are written as the texts "true" and "false", not as JSON booleans.
struct PluginFile {
  std::string Enabled;
  std::string Pinned;
  json::Raw JSONData;
  std::string Version;
  Time Created;
  Time Updated;
};
DESCRIBE(PluginFile, FIELD(Enabled, .json = "enabled"), FIELD(Pinned, .json = "pinned"),
         FIELD(JSONData, .json = "json_data,omitempty"), FIELD(Version, .json = "version"),
         FIELD(Created, .json = "created"), FIELD(Updated, .json = "updated"));

}  // namespace

// Makes one commit for each rule, in the order of the ids. The file is named by the UID, so rules
// with the same title don't meet. No user is given, which makes the fallback author the author.
Result<> ExportAlerts(CommitHelper& helper, const Content& content, const ExportConfig&) {
  for (const RuleResult& rule : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("alert_rule")
             .Cols("title", "uid", "namespace_uid", "rule_group", "data", "dashboard_uid", "panel_id", "updated")
             .Where("org_id = ?", helper.OrgID())
             .Asc("id")
             .Find<RuleResult>();
       }))) {
    const RuleFile file{.Title = rule.Title,
                        .UID = rule.UID,
                        .NamespaceUID = rule.NamespaceUID,
                        .RuleGroup = rule.RuleGroup,
                        .Condition = {rule.Data},
                        .DashboardUID = rule.DashboardUID,
                        .PanelID = rule.PanelID};
    TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(text::Format("alerts/%s.json", OneElement(rule.UID))),
                              .Body = PrettyJSON(file)}},
                    .When = rule.Updated,
                    .Comment = "Alert: " + rule.Title}));
  }
  return {};
}

Result<> ExportDataSources(CommitHelper& helper, const Content& content, const ExportConfig&) {
  std::vector<datasources::DataSource> all =
      TRY(content.DataSources.GetDataSources(helper.Ctx(), {.OrgId = helper.OrgID()}));
  // The newest comes first, so the dates of these commits run backwards. Sources created at the
  // same time keep the order in which the service gave them.
  std::ranges::stable_sort(all, std::greater<>(), &datasources::DataSource::Created);
  for (datasources::DataSource& source : all) {
    // The organisation and the version are reset, as they belong to this installation. The secure
    // values are replaced by a placeholder, so that nothing of them gets into the repository,
    // whose history would keep it.
    source.OrgId = 0;
    source.Version = 0;
    source.SecureJsonData = {{"TODO", ToBytes("XXX")}};
    TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(text::Format("datasources/%s-ds.json", OneElement(source.Uid))),
                              .Body = PrettyJSON(source)}},
                    .When = source.Created,
                    .Comment = "Add datasource: " + source.Name}));
  }
  return {};
}

Result<> ExportFiles(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // The storage is opened at the organisation's own prefix, "/7/" for organisation 7, so
  // "/resources" below is that organisation's folder alone.
  const std::unique_ptr<filestorage::FileStorage> files = filestorage::NewDBStorage(
      log::New("zephrinStorageLogger"), content.DB, content.Clock, nullptr, text::Format("/%d/", helper.OrgID()));
  filestorage::Paging paging{.First = 100};
  // `hasMore` starts as true so that the first page is read without a condition. Each further page
  // begins after the last path of the one before; without that step the loop would read the same
  // page again.
  for (bool hasMore = true; hasMore;) {
    const filestorage::ListResponse page =
        TRY(files->List(helper.Ctx(), "/resources", paging, {.Recursive = true, .WithFiles = true}));
    for (const filestorage::File& listed : *page.Files) {
      // One by one: a page of large files could fill the memory.
      const std::optional<filestorage::File> file = TRY(files->Get(helper.Ctx(), listed.FullPath));
      // A file can be gone between the listing and this read, and then there is no value. Files
      // without contents are passed over as well.
      if (file && !file->Contents.empty()) {
        // The full path begins with "/" and may hold any name. `ElementsOf` drops the empty
        // element and cleans each of the others, but keeps the folders.
        TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(ElementsOf(file->FullPath)), .Body = file->Contents}},
                        .When = file->Created,
                        .Comment = "Adding: " + file->Name}));
      }
    }
    hasMore = page.HasMore;
    paging.After = page.LastPath;
  }
  return {};
}

// Commits each annotation as a file of its own, and at the end a table of them all. Those that
// belong to an alert are left out by the query. The columns are filled in the same loop as the
// commits, so the table has its rows in the order of the epochs.
Result<> ExportAnnotations(CommitHelper& helper, const Content& content, const ExportConfig&) {
  const data::FieldPtr ids = data::NewField<int64_t>("ID");
  const data::FieldPtr dashboards = data::NewField<int64_t>("DashboardID");
  const data::FieldPtr panels = data::NewField<int64_t>("PanelID");
  const data::FieldPtr begins = data::NewField<Time>("Epoch");
  const data::FieldPtr ends = data::NewField<data::Optional<Time>>("EpochEnd");
  const data::FieldPtr texts = data::NewField<std::string>("Text");
  const data::FieldPtr tags = data::NewField<data::RawMessage>("Tags");
  for (const AnnoResult& annotation : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("annotation")
             .Cols("id", "dashboard_id", "panel_id", "user_id", "text", "epoch", "epoch_end", "tags")
             .Where("org_id = ? AND alert_id = 0", helper.OrgID())
             .Asc("epoch", "id")
             .Find<AnnoResult>();
       }))) {
    // An empty text is not valid JSON, so "null" stands in for it, both for the parser here and
    // for the raw column of the table.
    const std::string stored = annotation.Tags.empty() ? "null" : annotation.Tags;
    std::vector<std::string> names = TRY(json::Unmarshal<std::vector<std::string>>(stored));
    const AnnoEvent event{.PanelID = annotation.PanelID,
                          .Text = annotation.Text,
                          .Epoch = annotation.Epoch,
                          .EpochEnd = annotation.EpochEnd,
                          .Tags = std::move(names)};
    // From 1000 to 5000 the file is "1000-5000.json"; with both at 1000 it is "1000.json". Two
    // annotations of one dashboard with the same span share a file: the later one overwrites it,
    // and the earlier one stays in the history and in the table.
    const bool isRegion = annotation.EpochEnd != annotation.Epoch;
    const std::string span =
        isRegion ? text::Format("%d-%d", annotation.Epoch, annotation.EpochEnd) : text::Format("%d", annotation.Epoch);
    const Time begin = Time::FromUnixMilli(annotation.Epoch);
    TRY(helper.Add({.Body = {{.Fpath = helper.PathOf(
                                  text::Format("annotations/dashboard/id-%d/%s.json", annotation.DashboardID, span)),
                              .Body = PrettyJSON(event)}},
                    .When = begin,
                    .UserID = annotation.UserID,
                    .Comment = text::Format("Added annotation (%d)", annotation.ID)}));
    // Every column gets exactly one value in each round, since the frame's columns must be of
    // equal length. That is why a point in time pushes a null as its end.
    ids->Push(annotation.ID);
    dashboards->Push(annotation.DashboardID);
    panels->Push(annotation.PanelID);
    begins->Push(begin);
    if (isRegion) {
      ends->Push(Time::FromUnixMilli(annotation.EpochEnd));
    } else {
      ends->PushNull();
    }
    texts->Push(annotation.Text);
    tags->Push(data::RawMessage(stored));
  }
  if (ids->Len() == 0) {
    return {};
  }
  // No time is given, so this commit is dated with the present, unlike those of the single
  // annotations.
  return helper.Add({.Body = {{.Fpath = helper.PathOf("annotations/annotations.json"),
                               .Frame = data::NewFrame("", {ids, dashboards, panels, begins, ends, texts, tags})}},
                     .Comment = "Exported annotations"});
}

Result<> ExportPlugins(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // A database without this table is no error; there is just nothing to export.
  if (!TRY(HasTable(helper, content, "plugin_setting"))) {
    return {};
  }
  for (const PluginRow& row : TRY(content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) {
         return session.Table("plugin_setting")
             .Cols("plugin_id", "enabled", "pinned", "json_data", "plugin_version", "created", "updated")
             .Where("org_id = ?", helper.OrgID())
             .Asc("id")
             .Find<PluginRow>();
       }))) {
    const PluginFile file{.Enabled = row.Enabled ? "true" : "false",
                          .Pinned = row.Pinned ? "true" : "false",
                          .JSONData = {row.JSONData},
                          .Version = row.PluginVersion,
                          .Created = row.Created,
                          .Updated = row.Updated};
    // The id becomes one element, so "a/b" leads to "plugins/a-b/settings.json" and not to a
    // deeper folder.
    TRY(helper.Add(
        {.Body = {{.Fpath = helper.PathOf(text::Format("plugins/%s/settings.json", OneElement(row.PluginID))),
                   .Body = PrettyJSON(file)}},
         .When = row.Updated,
         .Comment = "Plugin: " + row.PluginID}));
  }
  return {};
}

}  // namespace lumeris::exporting
