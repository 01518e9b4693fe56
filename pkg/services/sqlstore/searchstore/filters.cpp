#include "pkg/services/sqlstore/searchstore/filters.h"

#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::searchstore {
namespace {

template <class T>
Fragment OneOf(std::string_view column, const std::vector<T>& values) {
  if (values.empty()) {
    return {};
  }
  return {text::Format("%s IN (%s)", column, brelko::builder::Placeholders(values.size())),
          brelko::builder::Arguments(values)};
}

}  // namespace

Fragment TypeFilter::Where() const {
  const bool folders = Type == TypeFolder || Type == TypeAlertFolder;
  if (!folders && Type != TypeDashboard) {
    return {};
  }
  return {"dashboard.is_folder = " + Dialect.BooleanStr(folders)};
}

Fragment OrgFilter::Where() const {
  return {"dashboard.org_id=?", {OrgId}};
}

Fragment StarredFilter::Where() const {
  return {"(SELECT count(*)\n\t\t\t FROM star\n\t\t\t WHERE star.dashboard_id = dashboard.id AND star.user_id = ?) > 0",
          {UserId}};
}

Fragment TitleFilter::Where() const {
  return {text::Format("dashboard.title %s ?", Dialect.LikeStr()), {Dialect.SearchPattern("%" + Title + "%")}};
}

Fragment FolderFilter::Where() const {
  return OneOf("dashboard.folder_id", IDs);
}

Fragment DashboardIDFilter::Where() const {
  return OneOf("dashboard.id", IDs);
}

Fragment DashboardFilter::Where() const {
  return OneOf("dashboard.uid", UIDs);
}

std::string TagsFilter::LeftJoin() const {
  return Tags.empty() ? "" : "dashboard_tag ON dashboard_tag.dashboard_id = dashboard.id";
}

Fragment TagsFilter::Where() const {
  return OneOf("dashboard_tag.term", Tags);
}

Fragment TagsFilter::GroupBy() const {
  if (Tags.empty()) {
    return {};
  }
  return {"dashboard.id HAVING COUNT(dashboard.id) >= ?", {Tags.size()}};
}

Fragment FolderWithAlertsFilter::Where() const {
  return {
      "EXISTS (SELECT 1 FROM alert_rule WHERE alert_rule.org_id = dashboard.org_id AND "
      "alert_rule.namespace_uid = dashboard.uid)"};
}

std::string TitleSorter::OrderBy() const {
  return Descending ? "dashboard.title DESC" : "dashboard.title ASC";
}

}  // namespace lumeris::searchstore
