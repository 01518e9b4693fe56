/*
 * Turns the record of a folder or dashboard into the documents to be indexed: one for itself, then
 * one for each panel that isn't a row. Titles become names, and what is compared as a whole
 * becomes keywords. Locations are first put in empty and then filled by `SetLocation`, which
 * overwrites them and so can be repeated for another folder.
 */
#include "pkg/services/searchV2/searchimpl/documents.h"

#include <algorithm>
#include <array>

#include "base/text/strings.h"
#include "pkg/services/dashboards/models.h"
#include "pkg/services/searchV2/searchimpl/loader.h"

namespace lumeris::searchV2 {
namespace {

/// In the order of `Field`.
constexpr std::array<std::string_view, 7> FieldNames = {"kind",    "location",   "tag",        "ds_uid",
                                                        "ds_type", "panel_type", "transformer"};

void AddSources(Document& document, const std::vector<dslookup::DataSourceRef>& references) {
  for (const dslookup::DataSourceRef& reference : references) {
    if (!reference.UID.empty()) {
      document.Keywords.push_back({Field::DsUID, reference.UID});
    }
    if (!reference.Type.empty()) {
      document.Keywords.push_back({Field::DsType, reference.Type});
    }
  }
}

Document ToDocument(const extract::PanelInfo& panel) {
  Document document{
      .Panel = panel.ID,
      .Name = panel.Title,
      .Keywords = {{Field::PanelType, panel.Type}, {Field::Location, ""}, {Field::Kind, std::string(KindPanel)}}};
  for (const std::string& transformer : panel.Transformer) {
    document.Keywords.push_back({Field::Transformer, transformer});
  }
  AddSources(document, panel.Datasource);
  return document;
}

}  // namespace

std::optional<Field> FieldNamed(std::string_view name) {
  const auto found = std::ranges::find(FieldNames, name);
  // The place in the list is the number of the enumerator: "tag" is at 2, which is `Field::Tag`.
  return found == FieldNames.end() ? std::nullopt : std::optional(static_cast<Field>(found - FieldNames.begin()));
}

Entity ToEntity(const DashboardRecord& record) {
  Entity entity{.RowID = record.ID,
                .UID = record.UID.empty() ? std::string(dashboards::GeneralFolderUID) : record.UID,
                .Slug = record.Slug,
                .IsFolder = record.IsFolder,
                .FolderID = record.FolderID,
                .Created = record.Created,
                .Updated = record.Updated};
  // The reference holds only until the first panel is added, as growing the vector may move the
  // document. All keywords of the dashboard itself are therefore added before that.
  Document& own = entity.Documents.emplace_back(Document{.Name = record.Info.Title});
  if (record.IsFolder) {
    own.Keywords = {{Field::Kind, std::string(KindFolder)}};
    return entity;
  }
  own.Keywords = {{Field::Kind, std::string(KindDashboard)}, {Field::Location, ""}};
  for (const std::string& tag : record.Info.Tags) {
    own.Keywords.push_back({Field::Tag, tag});
  }
  AddSources(own, record.Info.Datasource);
  for (const extract::PanelInfo& panel : record.Info.Panels) {
    if (panel.Type != "row") {
      entity.Documents.push_back(ToDocument(panel));
    }
  }
  SetLocation(entity, record.FolderUID);
  return entity;
}

// Needs a location keyword in each document, which those of folders don't have.
void SetLocation(Entity& dashboard, std::string_view folderUID) {
  // In folder "f1", the dashboard "d1" gets the location "f1" and its panels "f1/d1". With an
  // empty folder uid the panels get just "d1".
  const std::string ofPanels = folderUID.empty() ? dashboard.UID : text::Concat(folderUID, "/", dashboard.UID);
  for (Document& document : dashboard.Documents) {
    const auto location = std::ranges::find(document.Keywords, Field::Location, &Keyword::In);
    location->Value = document.Panel ? ofPanels : folderUID;
  }
}

}  // namespace lumeris::searchV2
