#pragma once

#include <string>

#include "brelko/builder/cond.h"

namespace lumeris::searchstore {

using brelko::builder::Fragment;

// A filter of the dashboard search is any value that offers some of these five clauses. Their texts become SQL as they
// are, and an empty one adds nothing.

/// One more column of the result.
template <class T>
concept FilterSelect = requires(const T& filter) { filter.Select(); };

/// What follows "LEFT OUTER JOIN".
template <class T>
concept FilterLeftJoin = requires(const T& filter) { filter.LeftJoin(); };

/// A condition, which is joined to the others by AND: one with OR needs parentheses.
template <class T>
concept FilterWhere = requires(const T& filter) { filter.Where(); };

/// A grouping. That of the last such filter may end in a HAVING clause.
template <class T>
concept FilterGroupBy = requires(const T& filter) { filter.GroupBy(); };

/// An ordering such as "dashboard.title ASC".
template <class T>
concept FilterOrderBy = requires(const T& filter) { filter.OrderBy(); };

/// The clauses that a filter offers, taken from it once. It keeps nothing else of the filter.
struct Filter {
  template <class T>
    requires FilterSelect<T> || FilterLeftJoin<T> || FilterWhere<T> || FilterGroupBy<T> || FilterOrderBy<T>
  Filter(const T& filter) {
    if constexpr (FilterSelect<T>) {
      Select = filter.Select();
    }
    if constexpr (FilterLeftJoin<T>) {
      LeftJoin = filter.LeftJoin();
    }
    if constexpr (FilterWhere<T>) {
      Where = filter.Where();
    }
    if constexpr (FilterGroupBy<T>) {
      GroupBy = filter.GroupBy();
    }
    if constexpr (FilterOrderBy<T>) {
      OrderBy = filter.OrderBy();
    }
  }

  std::string Select;
  std::string LeftJoin;
  Fragment Where;
  Fragment GroupBy;
  std::string OrderBy;
};

}  // namespace lumeris::searchstore
