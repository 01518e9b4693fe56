#include "pkg/models/dashboard.h"

#include <limits>
#include <utility>

#include "base/crypto/encoding.h"
#include "base/tasks/clock.h"
#include "base/text/slug.h"
#include "base/text/unicode.h"
#include "pkg/models/dashboard_urls.h"

namespace lumeris::models {
namespace {

constexpr int64_t NoUser = -1;
constexpr int FolderSchemaVersion = 17;

/// Any number without its fraction, or the nearest that fits.
std::optional<int64_t> Truncated(const json::Value& value) {
  if (const auto whole = value.AsInt64()) {
    return whole;
  }
  const auto real = value.AsDouble();
  if (!real) {
    return std::nullopt;
  }
  using Limits = std::numeric_limits<int64_t>;
  return json::Value(*real).AsInt64().value_or(*real < 0 ? Limits::min() : Limits::max());
}

}  // namespace

DESCRIBE(Dashboard, FIELD(Id), FIELD(Uid), FIELD(Slug), FIELD(OrgId), FIELD(VeskId), FIELD(Version, .machineInt = true),
         FIELD(PluginId), FIELD(Created), FIELD(Updated), FIELD(UpdatedBy), FIELD(CreatedBy), FIELD(FolderId),
         FIELD(IsFolder), FIELD(HasACL, .orm = "has_acl"), FIELD(Title), FIELD(Data));

DESCRIBE(SaveDashboardCommand, FIELD(Dashboard, .json = "dashboard", .binding = "Required"),
         FIELD(UserId, .json = "userId"), FIELD(Overwrite, .json = "overwrite"), FIELD(Message, .json = "message"),
         FIELD(OrgId, .json = "-"), FIELD(RestoredFrom, .json = "-", .machineInt = true), FIELD(PluginId, .json = "-"),
         FIELD(FolderId, .json = "folderId"), FIELD(FolderUid, .json = "folderUid"),
         FIELD(IsFolder, .json = "isFolder"), FIELD(UpdatedAt), FIELD(TakeOverSharing, .json = "-"),
         FIELD(Result, .json = "-"));

void Dashboard::SetId(int64_t id) {
  Id = id;
  Data.Set("id", Id);
}

void Dashboard::SetUid(std::string_view uid) {
  Uid = uid;
  Data.Set("uid", Uid);
}

void Dashboard::SetVersion(int64_t version) {
  Version = version;
  Data.Set("version", Version);
}

void Dashboard::SetTitle(std::string_view title) {
  Title = title;
  Data.Set("title", Title);
  UpdateSlug();
}

void Dashboard::SetUpdatedBy(int64_t userId) {
  UpdatedBy = userId == 0 ? NoUser : userId;
}

void Dashboard::UpdateSlug() {
  Slug = SlugifyTitle(Data.Get("title").MustString());
}

std::vector<std::string> Dashboard::GetTags() const {
  return Data.Get("tags").MustStringArray();
}

std::string Dashboard::GetUrl() const {
  return GetDashboardFolderUrl(IsFolder, Uid, Slug);
}

Dashboard NewDashboard(std::string_view title) {
  const Time now = tasks::Clock::System().Now();
  Dashboard dashboard{.Created = now, .Updated = now, .Data = simplejson::New()};
  dashboard.SetTitle(title);
  return dashboard;
}

Dashboard NewDashboardFolder(std::string_view title) {
  Dashboard folder = NewDashboard(title);
  folder.IsFolder = true;
  folder.Data.Set("schemaVersion", FolderSchemaVersion);
  folder.SetVersion(0);
  return folder;
}

Dashboard NewDashboardFromJson(simplejson::Json model) {
  const auto id = Truncated(model.Get("id"));
  const auto uid = model.Get("uid").String();
  const auto version = Truncated(model.Get("version"));

  Dashboard dashboard{.Id = id.value_or(0),
                      .Uid = uid.Or(""),
                      .VeskId = Truncated(model.Get("veskId")).value_or(0),
                      .Updated = tasks::Clock::System().Now(),
                      .Title = model.Get("title").MustString()};
  dashboard.Data = std::move(model);
  dashboard.UpdateSlug();
  if ((id || uid.Ok()) && version) {
    dashboard.Version = *version;
  } else {
    dashboard.SetVersion(0);
    dashboard.Created = dashboard.Updated;
  }
  return dashboard;
}

Dashboard SaveDashboardCommand::GetDashboardModel() const {
  models::Dashboard dashboard = NewDashboardFromJson(Dashboard);
  dashboard.SetUpdatedBy(UserId);
  dashboard.OrgId = OrgId;
  dashboard.PluginId = PluginId;
  dashboard.IsFolder = IsFolder;
  dashboard.FolderId = FolderId;
  return dashboard;
}

std::string SlugifyTitle(std::string_view title) {
  std::string slug = text::Slugify(title);
  if (slug.empty()) {
    slug = crypto::Base64Encode(title, crypto::Base64::UrlUnpadded);
  }
  return slug.substr(0, MaxSlugBytes);  // It is ASCII.
}

std::string FoldTitle(std::string_view title) {
  // Folding alone keeps the Turkish "İ" apart, and lower case alone the "ς" at the end of Greek words.
  return text::Fold(text::ToLower(title));
}

}  // namespace lumeris::models
