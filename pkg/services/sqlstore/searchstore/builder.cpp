#include "pkg/services/sqlstore/searchstore/builder.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/searchstore/filters.h"

namespace lumeris::searchstore {
namespace {

constexpr std::string_view SelectList =
    "SELECT\n"
    "\t\t\tdashboard.id,\n"
    "\t\t\tdashboard.uid,\n"
    "\t\t\tdashboard.title,\n"
    "\t\t\tdashboard.slug,\n"
    "\t\t\tdashboard_tag.term,\n"
    "\t\t\tdashboard.is_folder,\n"
    "\t\t\tdashboard.folder_id,\n"
    "\t\t\tfolder.uid AS folder_uid,\n"
    "\t\t\tfolder.slug AS folder_slug,\n"
    "\t\t\tfolder.title AS folder_title ";

constexpr std::string_view JoinsOfPage =
    " AS ids\n"
    "\t\tINNER JOIN dashboard ON ids.id = dashboard.id\n"
    "LEFT OUTER JOIN dashboard AS folder ON folder.id = dashboard.folder_id\n"
    "\t\tLEFT OUTER JOIN dashboard_tag ON dashboard.id = dashboard_tag.dashboard_id\n";

/// The clauses of one kind, with their arguments in the same order.
struct Terms {
  std::vector<std::string> Texts;
  sql::Values Args;

  void Add(const Fragment& term) {
    if (!term.Text.empty()) {
      Texts.push_back(term.Text);
      Args.insert(Args.end(), term.Args.begin(), term.Args.end());
    }
  }
};

struct Clauses {
  std::string Columns;
  std::string Joins;
  std::string OrderingJoins;  ///< Those that the outer query needs too, to sort alike.
  Terms Conditions;
  Terms Groupings;
  std::vector<std::string> Orderings;
};

Clauses Collect(const std::vector<Filter>& filters) {
  Clauses clauses;
  for (const Filter& filter : filters) {
    if (!filter.Select.empty()) {
      clauses.Columns += ", " + filter.Select;
    }
    const std::string join = filter.LeftJoin.empty() ? "" : text::Format(" LEFT OUTER JOIN %s ", filter.LeftJoin);
    clauses.Joins += join;
    clauses.Conditions.Add(filter.Where);
    clauses.Groupings.Add(filter.GroupBy);
    if (!filter.OrderBy.empty()) {
      clauses.OrderingJoins += join;
      clauses.Orderings.push_back(filter.OrderBy);
    }
  }
  if (clauses.Orderings.empty()) {
    clauses.Orderings.push_back(TitleSorter{}.OrderBy());
  }
  return clauses;
}

/// What groups are sorted by must be grouped by too. It comes first, so that a HAVING clause stays last.
std::string GroupingList(const Clauses& clauses) {
  const std::vector<std::string>& groupings = clauses.Groupings.Texts;
  std::vector<std::string_view> list;
  for (const std::string& ordering : clauses.Orderings) {
    const std::string_view column = text::TrimSuffix(text::TrimSuffix(ordering, " DESC"), " ASC");
    if (std::ranges::find(groupings, column) == groupings.end()) {
      list.push_back(column);
    }
  }
  list.insert(list.end(), groupings.begin(), groupings.end());
  return text::Join(list, ", ");
}

Fragment MatchingIDs(const Clauses& clauses) {
  Fragment ids{"SELECT dashboard.id FROM dashboard" + clauses.Joins};
  if (!clauses.Conditions.Texts.empty()) {
    ids.Append({" WHERE " + text::Join(clauses.Conditions.Texts, " AND "), clauses.Conditions.Args});
  }
  if (!clauses.Groupings.Texts.empty()) {
    ids.Append({" GROUP BY " + GroupingList(clauses), clauses.Groupings.Args});
  }
  return ids;
}

}  // namespace

// The page is cut from the ids alone, so folders and tags are joined to one page of dashboards only.
Fragment Builder::ToSQL(int64_t limit, int64_t page) const {
  const Clauses clauses = Collect(Filters);
  // The id decides between equals; else each page could take them in another order.
  const std::string orderBy =
      " ORDER BY " + text::Join(clauses.Orderings, ", ", [&](std::string_view term) { return Dialect.OrderBy(term); }) +
      ", dashboard.id";
  const std::string paging = Dialect.LimitOffset(limit, sqlstore::PageOffset(limit, page));
  Fragment ids = MatchingIDs(clauses);
  return {text::Concat(SelectList, clauses.Columns, " FROM ( ", ids.Text, orderBy, paging, ")", JoinsOfPage,
                       clauses.OrderingJoins, orderBy),
          std::move(ids.Args)};
}

}  // namespace lumeris::searchstore
