#pragma once

#include <string>
#include <vector>

#include "base/testkit/manual_clock.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko::testkit {

struct Member {
  int64_t Id = 0;
  std::string Login;
  int64_t Age = 0;
  bool Active = false;

  bool operator==(const Member&) const = default;
};
RECORD(Member);

void PrintTo(const Member& member, std::ostream* out);

/// A record with every automatic column.
struct Note {
  int64_t Id = 0;
  std::string Title;
  int32_t Version = 0;
  Time Created;
  Time Updated;
  Time Deleted;
};
RECORD(Note);

/// A fixture for `ON_ALL_DATABASES` with a session on the tables member and note, and a clock that stands still.
/// The members are ann (1, aged 30, active), bob (2, aged 40), cy (3, aged 30, active) and dee (4, aged 50).
class SessionTest : public EngineTest {
 protected:
  SessionTest();

  /// The rows of a query as "1,ann 2,bob".
  std::string Dump(std::string_view query);

  /// The logins of the members that a chain finds, as "ann bob".
  static std::string Logins(Session& chain, const Bean& conditions = {});

  lumeris::testkit::ManualClock clock;
  Session session = engine->NewSession();
};

}  // namespace lumeris::brelko::testkit
