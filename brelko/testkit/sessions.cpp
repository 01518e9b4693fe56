/*
 * Sets up the member and note tables with four known members, and turns query results into short
 * strings that tests can compare.
 */
#include "brelko/testkit/sessions.h"

#include "base/text/strings.h"

namespace lumeris::brelko::testkit {

DESCRIBE(Member, FIELD(Id), FIELD(Login), FIELD(Age), FIELD(Active));
DESCRIBE(Note, FIELD(Id), FIELD(Title), FIELD(Version, .orm = "version"), FIELD(Created, .orm = "created"),
         FIELD(Updated, .orm = "updated"), FIELD(Deleted, .orm = "deleted"));

void PrintTo(const Member& member, std::ostream* out) {
  *out << text::Format("{%v %v %v %v}", member.Id, member.Login, member.Age, member.Active);
}

SessionTest::SessionTest() {
  engine->SetClock(clock);
  MUST(engine->CreateTables({Member{}, Note{}}));
  // The ids are left at zero for the database to assign, so the order of this list decides who
  // gets 1 to 4.
  MUST(engine->Insert(
      std::vector<Member>{{0, "ann", 30, true}, {0, "bob", 40, false}, {0, "cy", 30, true}, {0, "dee", 50, false}}));
}

std::string SessionTest::Dump(std::string_view query) {
  const auto rows = MUST(engine->NewSession().QuerySliceString(query));
  return text::Join(rows, " ", [](const auto& row) { return text::Join(row, ","); });
}

// The names come in the order in which the database returns the rows, so a chain without an order
// promises none.
std::string SessionTest::Logins(Session& chain, const Bean& conditions) {
  std::vector<Member> members;
  MUST(chain.Find(members, conditions));
  return text::Join(members, " ", [](const Member& member) { return member.Login; });
}

}  // namespace lumeris::brelko::testkit
