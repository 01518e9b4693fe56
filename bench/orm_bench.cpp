// What the ORM costs beside the SQL access layer alone, on an SQLite database in memory, where the database's own
// share is smallest.

#include <cstdio>
#include <functional>

#include "base/os/memory.h"
#include "bench/lib/timing.h"
#include "brelko/engine.h"

namespace lumeris {
namespace {

// Runs the same inserts and the same search through brelko and straight through the engine's
// sql::DB, in one database. Run first lets the ORM do each once to get hold of its SQL, then
// Compare lets both sides take turns and prints their best times. The order of the two comparisons
// matters: the last round of inserts leaves the records that the searches read, and leaves their
// ids in `accounts`, against which the found records are checked.
constexpr size_t RecordCount = 1000;
constexpr int Rounds = 40;

// MakeAccounts and FindDirectly fill this by position, so a field that is added or moved has to
// change there too, and in the values of InsertDirectly.
struct Account {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t TeamId = 0;
  int64_t Logins = 0;
  int64_t Quota = 0;
  int32_t Revision = 0;
  int32_t Flags = 0;
  std::string Uid;
  std::string Login;
  std::string Email;
  std::string Name;
  std::string Company;
  std::string Theme;
  std::string Biography;
  bool IsAdmin = false;
  bool IsDisabled = false;
  double Score = 0;
  double Balance = 0;
  Time Created;
  Time LastSeen;

  // Compares the Id as well, so a record counts as equal only with the id that its insert brought
  // back.
  bool operator==(const Account&) const = default;
};
DESCRIBE(Account, FIELD(Id), FIELD(OrgId), FIELD(TeamId), FIELD(Logins), FIELD(Quota), FIELD(Revision), FIELD(Flags),
         FIELD(Uid), FIELD(Login), FIELD(Email), FIELD(Name), FIELD(Company), FIELD(Theme), FIELD(Biography),
         FIELD(IsAdmin), FIELD(IsDisabled), FIELD(Score), FIELD(Balance), FIELD(Created), FIELD(LastSeen));

std::vector<Account> MakeAccounts() {
  std::vector<Account> accounts;
  for (int32_t i = 0; accounts.size() < RecordCount; ++i) {
    // For i = 10: team 10, 30 logins, revision 3, flags 2, uid "u00013556", an administrator,
    // score 2.5. The Id stays 0 until an insert.
    accounts.push_back({0,
                        1,
                        i % 20,
                        i * 3,
                        100,
                        i % 7,
                        i % 4,
                        text::Format("u%08x", i * 7919),
                        text::Format("user%d", i),
                        text::Format("user%d@mail.example.org", i),
                        text::Format("User Number %d", i),
                        "Example Inc.",
                        "dark",
                        "Looks after the storage dashboards and their alerts.",
                        i % 10 == 0,
                        false,
                        i * 0.25,
                        12.5,
                        Time::FromUnix(1700000000 + i),
                        Time::FromUnix(1710000000 + i)});
  }
  return accounts;
}

void InsertThroughORM(brelko::Engine& engine, std::vector<Account>& accounts) {
  brelko::Session session = engine.NewSession();
  MUST(session.Begin());
  for (Account& account : accounts) {
    // The account still carries the id of an earlier round. With 0 every insert starts alike.
    account.Id = 0;
    MUST(session.Insert(account));
  }
  MUST(session.Commit());
}

void InsertDirectly(sql::DB& db, const std::string& insert, std::vector<Account>& accounts) {
  const Context ctx;
  const std::unique_ptr<sql::Tx> transaction = MUST(db.Begin(ctx));
  for (Account& account : accounts) {
    // Nineteen values, in the order of the columns in the ORM's text. The Id is missing because
    // the database assigns it.
    const sql::ExecResult result = MUST(transaction->Exec(
        ctx, insert,
        {account.OrgId, account.TeamId, account.Logins, account.Quota, account.Revision, account.Flags, account.Uid,
         account.Login, account.Email, account.Name, account.Company, account.Theme, account.Biography, account.IsAdmin,
         account.IsDisabled, account.Score, account.Balance, account.Created, account.LastSeen}));
    // Kept for the later comparison with what is found.
    account.Id = result.LastInsertId.value();
  }
  MUST(transaction->Commit(ctx));
}

std::vector<Account> FindDirectly(sql::DB& db, const std::string& select) {
  std::vector<Account> accounts;
  sql::Rows row = MUST(db.Query({}, select));
  while (MUST(row.Next())) {
    // Column 0 is the Id and column 19 LastSeen, as in the struct. The two casts are needed
    // because braces do not allow a silent narrowing to 32 bits.
    accounts.push_back({row[0].Int(),
                        row[1].Int(),
                        row[2].Int(),
                        row[3].Int(),
                        row[4].Int(),
                        static_cast<int32_t>(row[5].Int()),
                        static_cast<int32_t>(row[6].Int()),
                        row[7].Text(),
                        row[8].Text(),
                        row[9].Text(),
                        row[10].Text(),
                        row[11].Text(),
                        row[12].Text(),
                        row[13].Text(),
                        row[14].Bool(),
                        row[15].Bool(),
                        row[16].Float(),
                        row[17].Float(),
                        row[18].Instant(),
                        row[19].Instant()});
  }
  return accounts;
}

using Work = std::function<void()>;

// `prepare` runs before each side and outside the clock, so both start from the same state at no
// cost to their times. `atMost` is only printed: a higher ratio does not fail the run.
void Compare(const char* what, double atMost, const Work& prepare, const Work& orm, const Work& direct) {
  Timing ofORM, ofLayer;
  for (int round = 0; round < Rounds; ++round) {
    prepare();
    ofORM.Run(orm);
    prepare();
    ofLayer.Run(direct);
  }
  std::printf("ORM, %s: ORM %.2f ms, access layer %.2f ms, ratio %.2f (at most %.1f)\n", what, ofORM.Best, ofLayer.Best,
              ofORM.Best / ofLayer.Best, atMost);
}

void Run() {
  const auto engine = MUST(brelko::NewEngine("sqlite3", ":memory:"));
  // In SQLite each connection to ":memory:" has a database of its own, so a second one would not
  // see the table.
  engine->SetMaxOpenConns(1);
  MUST(engine->CreateTables({Account{}}));
  std::vector<Account> accounts = MakeAccounts();

  // The access layer runs the very texts that the ORM writes.
  brelko::Session session = engine->NewSession();
  // Only here for its text. The record itself goes with the DELETE that precedes the first timed
  // insert.
  MUST(session.Insert(accounts.front()));
  // Read before the search below, after which LastSQL gives the text of that one.
  const std::string insert = session.LastSQL().Text;
  MUST(session.Find<Account>());
  const std::string select = session.LastSQL().Text;

  Compare(
      "1,000 records inserted one by one in a transaction", 1.5, [&] { MUST(session.Exec("DELETE FROM account")); },
      [&] { InsertThroughORM(*engine, accounts); }, [&] { InsertDirectly(engine->DB(), insert, accounts); });

  std::vector<Account> found;
  // Checks what the side before has found, outside the clock, and empties `found`, so that each
  // search fills an empty vector. At the first call there is nothing to check yet.
  const auto checkAndForget = [&] {
    if (!found.empty() && std::exchange(found, {}) != accounts) {
      errors::Fail("the records did not come back as they were written");
    }
  };
  Compare(
      "1,000 records of 20 fields found", 2, checkAndForget, [&] { MUST(engine->Find(found)); },
      [&] { found = FindDirectly(engine->DB(), select); });
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
