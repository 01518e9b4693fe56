#pragma once

#include <cstdint>
#include <vector>

#include "pkg/services/sqlstore/searchstore/filter.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::searchstore {

/// Writes the statement of a search for dashboards and folders:
///
///     Builder{dialect, {OrgFilter{1}, TagsFilter{{"a", "b"}}}}.ToSQL(50, 1)
struct Builder {
  const migrator::Dialect& Dialect;
  std::vector<Filter> Filters;

  /// One page of `limit` dashboards, by title unless a filter sorts; pages count from 1. A dashboard gives a row for
  /// each of its tags, or one if it has none, with the columns id, uid, title, slug, term, is_folder, folder_id,
  /// folder_uid, folder_slug, folder_title and those that the filters add.
  Fragment ToSQL(int64_t limit, int64_t page) const;
};

}  // namespace lumeris::searchstore
