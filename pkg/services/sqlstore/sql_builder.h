#pragma once

#include <string>
#include <string_view>

#include "brelko/builder/cond.h"
#include "pkg/models/permission.h"

namespace lumeris::migrator {
class Dialect;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::sqlstore {

/// A statement that is written by hand, piece by piece: `session.SQL(builder.Text(), builder.Args())` runs it.
class SQLBuilder {
 public:
  SQLBuilder(const setting::Cfg& cfg, const migrator::Dialect& dialect) : cfg(cfg), dialect(dialect) {}

  /// Appends a text with the values of its placeholders; a list among them stands for its elements.
  template <class... Values>
  void Write(std::string_view text, const Values&... values) {
    statement.Append({std::string(text), brelko::builder::Arguments(values...)});
  }

  /// Appends " AND " and the condition for the rows of the table "dashboard" on which the user has at least that
  /// level; nothing for an Admin while access control is off.
  void WriteDashboardPermissionFilter(const user::SignedInUser& user, models::PermissionType level);

  const std::string& Text() const { return statement.Text; }
  const sql::Values& Args() const { return statement.Args; }

 private:
  const setting::Cfg& cfg;
  const migrator::Dialect& dialect;
  brelko::builder::Fragment statement;
};

}  // namespace lumeris::sqlstore
