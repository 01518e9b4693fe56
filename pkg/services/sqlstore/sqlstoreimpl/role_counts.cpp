/*
 * Counts users by role with one grouped statement and serves the result from memory while it is
 * recent. Get looks at the kept counts under the lock, runs CountRoles without it, and takes the
 * lock again to store the outcome. CountRoles receives groups of users rather than single users,
 * and Add files each group under one role.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/role_counts.h"

#include "base/tasks/clock.h"
#include "pkg/services/sqlstore/accounts.h"

namespace lumeris::sqlstore {
namespace {

constexpr Duration MemoLifetime = 5min;
constexpr Duration CountingTimeout = 20s;

// Both bits must match the numbers in the CASE below. The sum works as a bit set only because the
// innermost GROUP BY leaves each role once per user: an editor in two organisations gives 2, not
// 4, which would read as admin.
constexpr int64_t AdminBit = 4;
constexpr int64_t EditorBit = 2;

// From the inside out: the distinct roles of each user, their sum as a bit set, and the number of users with each set.
constexpr std::string_view RoleBitmapSQL = R"(SELECT role AS bitrole, active, daily_active, COUNT(role) AS count FROM (
  SELECT last_seen_at>? AS active, last_seen_at>? AS daily_active, SUM(role) AS role FROM (
    SELECT u.id, CASE org_user.role WHEN 'Admin' THEN 4 WHEN 'Editor' THEN 2 ELSE 1 END AS role, u.last_seen_at
    FROM %s AS u INNER JOIN org_user ON org_user.user_id = u.id
    GROUP BY u.id, u.last_seen_at, org_user.role
  ) AS t2 GROUP BY id, last_seen_at
) AS t1 GROUP BY active, daily_active, role)";

struct RoleBitmap {
  bool Active = false;
  bool DailyActive = false;
  int64_t Bitrole = 0;
  int64_t Count = 0;
};
DESCRIBE(RoleBitmap, FIELD(Active), FIELD(DailyActive), FIELD(Bitrole), FIELD(Count));

void Add(models::UserStats& stats, const RoleBitmap& group) {
  stats.Users += group.Count;
  // Highest role first: an admin who is a viewer elsewhere has 4 + 1 = 5 and counts as admin only.
  if ((group.Bitrole & AdminBit) != 0) {
    stats.Admins += group.Count;
  } else if ((group.Bitrole & EditorBit) != 0) {
    stats.Editors += group.Count;
  } else {
    stats.Viewers += group.Count;
  }
}

Result<RoleCounts> CountRoles(DBSession& session, const Time& now) {
  session.SQL(text::Format(RoleBitmapSQL, UserTable(session)), now - ActiveWindow, now - DailyActiveWindow);
  RoleCounts counts;
  for (const RoleBitmap& group : TRY(session.Find<RoleBitmap>())) {
    Add(counts.Total, group);
    if (group.Active) {
      Add(counts.Active, group);
    }
    if (group.DailyActive) {
      Add(counts.DailyActive, group);
    }
  }
  return counts;
}

}  // namespace

RoleCounts RoleCountMemo::Get(const Context& ctx) {
  const Time now = clock.Now();
  if (const std::lock_guard lock(mutex); memoized >= now - MemoLifetime) {
    return counts;
  }

  // Outside the lock: two callers may count at once, but none waits for the other's query.
  const CancelScope limited = ctx.WithTimeout(CountingTimeout);
  const Result<RoleCounts> fresh =
      database.FromSession(limited, [&](DBSession& session) { return CountRoles(session, now); });

  const std::lock_guard lock(mutex);
  if (fresh) {
    counts = *fresh;
    // Read anew, so that the lifetime starts when the counting ends, not when it began.
    memoized = clock.Now();
  }
  return counts;
}

}  // namespace lumeris::sqlstore
