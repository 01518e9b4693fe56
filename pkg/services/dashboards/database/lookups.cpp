#include <algorithm>
#include <functional>

#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashver/service.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/permissions/dashboard.h"
#include "pkg/services/sqlstore/searchstore/builder.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::dashboards::database {
namespace {

Result<models::Folder> GetFolder(db::DB& db, const Context& ctx, std::string_view condition, int64_t orgID,
                                 const sql::Value& value) {
  const auto row = TRY(db.FromSession(ctx, [&](DBSession& session) {
    return session.Omit("data")
        .Where("org_id=? AND is_folder=? AND folder_id=0", orgID, true)
        .Get<models::Dashboard>(condition, value);
  }));
  if (!row) {
    return ErrFolderNotFound;
  }
  return models::DashboardToFolder(*row);
}

/// Equal for titles that differ only in letter case, spaces and "-".
std::string WordsOf(std::string_view title) {
  std::string words = models::FoldTitle(title);
  std::ranges::replace(words, '-', ' ');
  return text::Join(text::Fields(words), " ");
}

/// The row whose title is most like `title`; the first if there are several.
template <class Row, class TitleOf>
const Row* FindLike(const std::vector<Row>& rows, std::string_view title, const TitleOf& titleOf) {
  for (const auto likeness : {models::FoldTitle, WordsOf}) {
    const auto like = std::ranges::find(rows, likeness(title), [&](const Row& row) { return likeness(titleOf(row)); });
    if (like != rows.end()) {
      return &*like;
    }
  }
  return nullptr;
}

/// The words of a slug, in which "_" counts as "-".
std::vector<std::string> WordsOfSlug(std::string_view slug) {
  return text::FieldsBy(slug.substr(0, models::MaxSlugBytes), "-_");
}

/// Of the folders that have the slug of `title`, the one that was the last to have that title; else the first whose
/// version 1 is no longer stored, for it may have had the title.
Result<std::optional<int64_t>> FindRenamed(db::DB& db, const Context& ctx,
                                           const std::vector<models::Dashboard>& folders, std::string_view title) {
  std::vector<int64_t> candidates;
  const std::vector<std::string> words = WordsOfSlug(models::SlugifyTitle(title));
  for (const models::Dashboard& folder : folders) {
    if (WordsOfSlug(folder.Slug) == words) {
      candidates.push_back(folder.Id);
    }
  }
  if (candidates.empty()) {
    return std::nullopt;
  }
  const auto versions = TRY(db.FromSession(ctx, [&](DBSession& session) {
    return session.Cols("dashboard_id", "version", "data")
        .In("dashboard_id", candidates)
        .Desc("id")
        .Find<dashver::DashboardVersion>();
  }));
  const auto* version = FindLike(
      versions, title, [](const dashver::DashboardVersion& version) { return version.Data.Get("title").MustString(); });
  if (version != nullptr) {
    return version->DashboardID;
  }
  const auto isForgotten = [&](int64_t folder) {
    return std::ranges::none_of(versions, [&](const dashver::DashboardVersion& version) {
      return version.DashboardID == folder && version.Version == 1;
    });
  };
  const auto forgotten = std::ranges::find_if(candidates, isForgotten);
  return forgotten != candidates.end() ? std::optional(*forgotten) : std::nullopt;
}

searchstore::Filter PermissionFilter(const setting::Cfg& cfg, const migrator::Dialect& dialect,
                                     const FindPersistedDashboardsQuery& query) {
  const user::SignedInUser& user = *query.SignedInUser;
  if (cfg.RBACEnabled) {
    return permissions::AccessControlDashboardPermissionFilter(user, query.Permission, query.Type);
  }
  return permissions::DashboardPermissionFilter{user.OrgRole, dialect, user.UserID, user.OrgID, query.Permission};
}

std::vector<searchstore::Filter> SearchFilters(const setting::Cfg& cfg, const migrator::Dialect& dialect,
                                               const FindPersistedDashboardsQuery& query) {
  std::vector<searchstore::Filter> filters{PermissionFilter(cfg, dialect, query)};
  filters.insert(filters.end(), query.Sort.Filter.begin(), query.Sort.Filter.end());
  filters.insert(filters.end(), query.Filters.begin(), query.Filters.end());
  if (const int64_t orgID = query.OrgId != 0 ? query.OrgId : query.SignedInUser->OrgID; orgID != 0) {
    filters.push_back(searchstore::OrgFilter{orgID});
  }
  if (!query.Tags.empty()) {
    filters.push_back(searchstore::TagsFilter{query.Tags});
  }
  if (!query.DashboardUIDs.empty()) {
    filters.push_back(searchstore::DashboardFilter{query.DashboardUIDs});
  } else if (!query.DashboardIds.empty()) {
    filters.push_back(searchstore::DashboardIDFilter{query.DashboardIds});
  }
  if (query.IsStarred) {
    filters.push_back(searchstore::StarredFilter{query.SignedInUser->UserID});
  }
  if (!query.Title.empty()) {
    filters.push_back(searchstore::TitleFilter{dialect, query.Title});
  }
  if (!query.Type.empty()) {
    filters.push_back(searchstore::TypeFilter{dialect, query.Type});
  }
  if (!query.FolderIds.empty()) {
    filters.push_back(searchstore::FolderFilter{query.FolderIds});
  }
  return filters;
}

}  // namespace

Result<models::Dashboard> DashboardStore::GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) {
  if (query.Id == 0 && query.Slug.empty() && query.Uid.empty()) {
    return ErrDashboardIdentifierMissing;
  }
  // The fields that are set are the conditions.
  models::Dashboard row{.Id = query.Id, .Uid = query.Uid, .Slug = query.Slug, .OrgId = query.OrgId};
  const bool found = TRY(uses.DB.FromSession(ctx, [&](DBSession& session) {
    if (query.WithoutData) {
      session.Omit("data");
    }
    if (!query.Slug.empty()) {
      session.Asc("id");
    }
    return session.Get(row);
  }));
  if (!found) {
    return ErrDashboardNotFound;
  }
  // The stored model may lack these, or have others.
  row.SetId(row.Id);
  row.SetUid(row.Uid);
  return row;
}

Result<DashboardRef> DashboardStore::GetDashboardUIDById(const Context& ctx, int64_t id) {
  const auto found = TRY(uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session.SQL("SELECT uid, slug from dashboard WHERE Id=?", id).Get<DashboardRef>();
  }));
  if (!found) {
    return ErrDashboardNotFound;
  }
  return *found;
}

Result<std::vector<models::Dashboard>> DashboardStore::GetDashboards(const Context& ctx,
                                                                     const GetDashboardsQuery& query) {
  if (query.DashboardIds.empty() && query.DashboardUIds.empty()) {
    return models::ErrCommandMissingFields;
  }
  return uses.DB.FromSession(ctx, [&](DBSession& session) -> Result<std::vector<models::Dashboard>> {
    std::vector<models::Dashboard> found;
    const auto find = [&](std::string_view column, const auto& values) {
      return sqlstore::Batch(values, [&](const auto& batch) -> Result<> {
        if (query.WithoutData) {
          session.Omit("data");
        }
        std::ranges::move(TRY(session.In(column, batch).template Find<models::Dashboard>()), std::back_inserter(found));
        return {};
      });
    };
    TRY(query.DashboardIds.empty() ? find("uid", query.DashboardUIds) : find("id", query.DashboardIds));
    return found;
  });
}

Result<std::vector<DashboardTagCloudItem>> DashboardStore::GetDashboardTags(const Context& ctx, int64_t orgID) {
  return uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session
        .SQL(
            "SELECT COUNT(*) as count, term FROM dashboard "
            "INNER JOIN dashboard_tag on dashboard_tag.dashboard_id = dashboard.id "
            "WHERE dashboard.org_id=? GROUP BY term ORDER BY term",
            orgID)
        .Find<DashboardTagCloudItem>();
  });
}

Result<std::vector<models::Dashboard>> DashboardStore::GetDashboardsByPluginID(const Context& ctx, int64_t orgID,
                                                                               std::string_view pluginID) {
  return uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session.Where("org_id=? AND plugin_id=? AND is_folder=?", orgID, pluginID, false)
        .Asc("id")
        .Find<models::Dashboard>();
  });
}

Result<models::Folder> DashboardStore::GetFolderByTitle(const Context& ctx, int64_t orgID, std::string_view title) {
  if (title.empty()) {
    return ErrEmptyFolderTitle;
  }
  return GetFolder(uses.DB, ctx, "title=?", orgID, title);
}

Result<models::Folder> DashboardStore::GetFolderByID(const Context& ctx, int64_t orgID, int64_t id) {
  return GetFolder(uses.DB, ctx, "id=?", orgID, id);
}

Result<models::Folder> DashboardStore::GetFolderByUID(const Context& ctx, int64_t orgID, std::string_view uid) {
  if (uid.empty()) {
    return ErrDashboardIdentifierMissing;
  }
  return GetFolder(uses.DB, ctx, "uid=?", orgID, uid);
}

Result<models::Folder> DashboardStore::GetFolderNamedLike(const Context& ctx, int64_t orgID, std::string_view title) {
  Result<models::Folder> folder = GetFolder(uses.DB, ctx, "title=?", orgID, title);
  if (folder ? folder->Title == title : !folder.Is(ErrFolderNotFound)) {
    return folder;
  }
  const auto others = TRY(uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session.Cols("id", "title", "slug")
        .Where("org_id=? AND is_folder=? AND folder_id=0", orgID, true)
        .Asc("id")
        .Find<models::Dashboard>();
  }));
  if (const auto* like = FindLike(others, title, std::mem_fn(&models::Dashboard::Title))) {
    return GetFolderByID(ctx, orgID, like->Id);
  }
  if (const auto renamed = TRY(FindRenamed(uses.DB, ctx, others, title))) {
    return GetFolderByID(ctx, orgID, *renamed);
  }
  return folder;
}

Result<std::vector<DashboardSearchProjection>> DashboardStore::FindDashboards(
    const Context& ctx, const FindPersistedDashboardsQuery& query) {
  constexpr int64_t DefaultLimit = 1000;
  const migrator::Dialect& dialect = uses.DB.GetDialect();
  const searchstore::Fragment search = searchstore::Builder{dialect, SearchFilters(uses.Cfg, dialect, query)}.ToSQL(
      query.Limit < 1 ? DefaultLimit : query.Limit, std::max<int64_t>(query.Page, 1));
  return uses.DB.FromSession(
      ctx, [&](DBSession& session) { return session.SQL(search.Text, search.Args).Find<DashboardSearchProjection>(); });
}

}  // namespace lumeris::dashboards::database
