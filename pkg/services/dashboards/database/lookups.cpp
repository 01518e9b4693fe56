#include <algorithm>

#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/errors.h"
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

/// The same for titles that differ only in letter case, blanks, "-" and "_".
std::string WordsOf(std::string_view title) {
  std::string words = models::FoldTitle(title);
  std::ranges::replace_if(
      words, [](char byte) { return byte == '-' || byte == '_'; }, ' ');
  return text::Join(text::Fields(words), " ");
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
    return session.Table("dashboard")
        .Cols("title")
        .Where("org_id=? AND is_folder=? AND folder_id=0", orgID, true)
        .Asc("id")
        .Find<std::string>();
  }));
  for (const auto likeness : {models::FoldTitle, WordsOf}) {
    const auto like = std::ranges::find(others, likeness(title), likeness);
    if (like != others.end()) {
      return GetFolder(uses.DB, ctx, "title=?", orgID, *like);
    }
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
