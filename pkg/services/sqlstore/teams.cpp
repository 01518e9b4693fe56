#include "pkg/services/sqlstore/teams.h"

#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::sqlstore {

brelko::builder::Fragment SelectTeams(const migrator::Dialect& dialect, std::span<const std::string> uncounted) {
  std::string counted = "WHERE team_member.team_id = team.id";
  if (!uncounted.empty()) {
    const std::string users = dialect.Quote("user");
    // A membership has its team's organisation. Naming it lets the index that begins with it supply the users' ids.
    counted = text::Format(
        "INNER JOIN %s ON team_member.user_id = %s.id %s AND team_member.org_id = team.org_id AND %s.login NOT IN (%s)",
        users, users, counted, users, brelko::builder::Placeholders(uncounted.size()));
  }
  return {text::Format("SELECT team.id as id, team.org_id, team.name as name, team.email as email, "
                       "(SELECT COUNT(*) FROM team_member %s) AS member_count",
                       counted),
          sql::Values(uncounted.begin(), uncounted.end())};
}

}  // namespace lumeris::sqlstore
