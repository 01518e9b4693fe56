// A page of 50 teams with their member counts on SQLite, when their organisation is alone and when others hold 100
// times its rows. The second should cost at most 1.5 times as much.

#include <algorithm>
#include <cstdio>

#include "pkg/infra/log/output.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/team/teamimpl/team.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris {
namespace {

// The title lines of the report spell out the page size and the factor of 100, so they must change
// together with these numbers.
constexpr int TeamsEach = 100;
constexpr int UsersEach = 20;
// Must not exceed `UsersEach`: `Fill` picks members modulo that number and would otherwise put the
// same user into a team twice.
constexpr int MembersEach = 10;
constexpr int PageSize = 50;
constexpr int Rounds = 100;
constexpr int64_t OrgID = 1;

/// The organisations take turns, so that the rows of each lie scattered among those of the others.
Result<> Fill(sqlstore::DBSession& session, int orgs) {
  const Time now = Time::FromUnix(1'700'000'000);
  for (int user = 0; user < orgs * UsersEach; ++user) {
    const std::string login = text::Format("user%d", user);
    TRY(
        session.Exec("INSERT INTO user (id, version, login, email, org_id, is_admin, created, updated) VALUES (?, 0, "
                     "?, ?, ?, 0, ?, ?)",
                     user + 1, login, login, user % orgs + 1, now, now));
  }
  // Dividing by `orgs` gives the team's place within its organisation and the remainder gives the
  // organisation. With 101 organisations, team 205 is number 2 of organisation 4.
  for (int team = 0; team < orgs * TeamsEach; ++team) {
    const int org = team % orgs + 1;
    // 37 shares no factor with 100, so the names within an organisation are all different but not
    // inserted in sorted order: 000, 037, 074, 011 and so on.
    TRY(session.Exec("INSERT INTO team (id, org_id, name, created, updated) VALUES (?, ?, ?, ?, ?)", team + 1, org,
                     text::Format("Team %03d", team / orgs * 37 % TeamsEach), now, now));
    for (int member = 0; member < MembersEach; ++member) {
      // Yields only users of the team's own organisation, because user ids start at 1 and go round
      // the organisations in the same way. Team 205 of 101 organisations gets 2 * 101 + 4 = 206 as
      // its first member, and user 206 is in organisation 4.
      const int user = (team / orgs + member) % UsersEach * orgs + org;
      TRY(session.Exec("INSERT INTO team_member (org_id, team_id, user_id, created, updated) VALUES (?, ?, ?, ?, ?)",
                       org, team + 1, user, now, now));
    }
  }
  return {};
}

class Installation {
 public:
  explicit Installation(int orgs) {
    MUST(store->WithTransactionalDbSession({}, [&](sqlstore::DBSession& session) { return Fill(session, orgs); }));
  }

  double Microseconds(const models::SearchTeamsQuery& query) {
    const tasks::Clock& clock = tasks::Clock::System();
    const Instant start = clock.Monotonic();
    const models::SearchTeamQueryResult found = MUST(teams->SearchTeams({}, query));
    const Duration spent = clock.Since(start);
    // Checked after the clock is read, so it costs no measured time. One member fewer is accepted
    // because a hidden user is left out of the count.
    if (found.Teams.size() != PageSize || found.Teams.front().MemberCount < MembersEach - 1) {
      errors::Fail("the page has %d teams, or its first lacks members", found.Teams.size());
    }
    return std::chrono::duration<double, std::micro>(spent).count();
  }

 private:
  // The order of these members matters: each is built from those above it, and they are destroyed
  // in reverse.
  const std::unique_ptr<sql::testkit::TestDatabase> database = sqlstore::testkit::MigratedDatabase("sqlite3");
  sqlstore::testkit::Surroundings around{sqlstore::testkit::DatabaseSettings(*database)};
  const std::unique_ptr<sqlstore::SQLStore> store = MUST(sqlstore::SQLStore::New(around.ForStore()));
  const std::unique_ptr<team::Service> teams = team::ProvideService(*store, around.Cfg, around.Clock);
};

void Run() {
  log::SetOutputs({});
  Installation alone(1);
  // The measured organisation and 100 others: 10,100 teams with 101,000 memberships.
  Installation crowded(101);
  const user::SignedInUser reader{.OrgID = OrgID,
                                  .Permissions = {{OrgID, user::ScopesByAction{{"teams:read", {"teams:*"}}}}}};
  const auto report = [&](const char* what, models::SearchTeamsQuery query) {
    query.OrgId = OrgID;
    query.Limit = PageSize;
    query.SignedInUser = &reader;
    // The sides take turns and the best round of each counts, so that other load on the machine cancels out.
    double few = 1e9;
    // Far above any real round, so the first one replaces it.
    double many = 1e9;
    for (int round = 0; round < Rounds; ++round) {
      few = std::min(few, alone.Microseconds(query));
      many = std::min(many, crowded.Microseconds(query));
    }
    std::printf("%-34s alone %6.0f us, among 100 times the rows %6.0f us, ratio %.2f (at most 1.5)\n", what, few, many,
                many / few);
  };
  report("Page of 50 teams:", {.Page = 2});
  // This login has id 1 and belongs to the measured organisation, so hiding it does change member
  // counts.
  report("The same with a hidden user:", {.Page = 2, .HiddenUsers = {"user0"}});
  // User 1 is in a team when its number plus 0 to 9 is a multiple of 20. That holds for 10 of
  // every 20 teams, hence 50 of 100, which is just one full page.
  report("Page of a member's 50 teams:", {.Page = 1, .UserIdFilter = 1});
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::Run();
}
