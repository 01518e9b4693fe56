#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/sqlstore/searchstore/filter.h"

namespace lumeris::migrator {
class Dialect;
}

/// The ordinary filters of the dashboard search. One with an empty list lets everything pass.
namespace lumeris::searchstore {

inline constexpr std::string_view TypeDashboard = "dash-db";
inline constexpr std::string_view TypeFolder = "dash-folder";
inline constexpr std::string_view TypeAlertFolder = "dash-folder-alerting";

/// Only dashboards, or only folders; both for an unknown type.
struct TypeFilter {
  const migrator::Dialect& Dialect;
  std::string Type;

  Fragment Where() const;
};

struct OrgFilter {
  int64_t OrgId = 0;

  Fragment Where() const;
};

struct StarredFilter {
  int64_t UserId = 0;

  Fragment Where() const;
};

/// Titles that contain the text, in any letter case.
struct TitleFilter {
  const migrator::Dialect& Dialect;
  std::string Title;

  Fragment Where() const;
};

/// What lies in one of the folders; 0 is the top level.
struct FolderFilter {
  std::vector<int64_t> IDs;

  Fragment Where() const;
};

struct DashboardIDFilter {
  std::vector<int64_t> IDs;

  Fragment Where() const;
};

struct DashboardFilter {
  std::vector<std::string> UIDs;

  Fragment Where() const;
};

/// What carries all of the tags.
struct TagsFilter {
  std::vector<std::string> Tags;

  std::string LeftJoin() const;
  Fragment Where() const;
  Fragment GroupBy() const;
};

/// Folders that hold rules of unified alerting.
struct FolderWithAlertsFilter {
  Fragment Where() const;
};

struct TitleSorter {
  bool Descending = false;

  std::string OrderBy() const;
};

}  // namespace lumeris::searchstore
