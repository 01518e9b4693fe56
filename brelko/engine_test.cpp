/*
 * Tests the creation of engines, the exact lines of the logger, transactions, and how an engine
 * group splits reads from writes. The logger tests write into strings and need no database. The
 * others are parameterised over databases and share the fixture's engine, database and log.
 */
#include <atomic>

#include "base/io/io.h"
#include "brelko/engine/engine_group.h"
#include "brelko/error.h"
#include "brelko/registry.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

struct Note {
  int64_t Id = 0;
  std::string Body;
};
DESCRIBE(Note, FIELD(Id), FIELD(Body));

TEST(NewEngineTest, NeedsAParserThatAcceptsTheDataSource) {
  EXPECT_FAILS(NewEngine("sqlserver", ""), "Unsupported driver name: sqlserver");
  EXPECT_FAILS(NewEngine("postgres", "host=h"), "dbname is empty");

  // Parses successfully but reports a database type without a dialect, so that NewEngine gets past
  // the parser and fails at the dialect.
  struct Foreign final : Driver {
    Result<Uri> Parse(std::string_view, std::string_view) const override { return Uri{.DbType = "paper"}; }
  };
  EXPECT_THROW(RegisterDriver("mysql", std::make_unique<Foreign>()), errors::HardFailure);
  // The registry outlives a single run of the test, and a name that is already taken is a hard
  // failure, so a repeated run must not register again.
  if (QueryDriver("foreign") == nullptr) {
    RegisterDriver("foreign", std::make_unique<Foreign>());
  }
  EXPECT_FAILS(NewEngine("foreign", ""), "Unsupported dialect type: paper");
}

TEST(SimpleLoggerTest, WritesWholeLinesFromItsLevelUp) {
  io::StringWriter out;
  // Without flags the lines carry no date or time and can be compared exactly.
  SimpleLogger logger(out, "[p]", 0, LogLevel::Info);
  logger.Debug("hidden");
  logger.Info("a:", "b", 1, 2, "c");
  // This message brings its own line break, and the expected output shows that no second one is
  // added.
  logger.Warnf("%d%%\n", 5);
  LogStatement(logger, "SELECT ?", sql::Values{7, "a\"b", nullptr}, 1500ms);
  logger.SetLevel(LogLevel::Off);
  logger.Error("hidden");
  EXPECT_EQ(out.Text,
            "[p] [info]  a:b1 2c\n[p] [warn]  5%\n"
            "[p] [info]  [SQL] SELECT ? Values{7, \"a\\\"b\", nil} - took: 1.5s\n");

  io::StringWriter stamped;
  // ClockTime is not set: asking for microseconds is enough to get the time of day.
  SimpleLogger(stamped, "[p]", SimpleLogger::Date | SimpleLogger::Microseconds, LogLevel::Debug).Error("x");
  EXPECT_THAT(stamped.Text, MatchesRegex("\\[p\\] \\[error\\] [0-9]{4}/[0-9]{2}/[0-9]{2} [0-9:]{8}\\.[0-9]{6} x\n"));
}

class EngineTest : public testkit::EngineTest {};
ON_ALL_DATABASES(EngineTest);

TEST_P(EngineTest, ShortFormsAndTransactions) {
  EXPECT_EQ(&engine->GetTZDatabase(), database.IsSQLite() ? &Zone::UTC() : &Zone::Local());
  ASSERT_OK(engine->CreateTables({Note{}}));
  const auto insert = [](Session& session) { return session.Insert(Note{.Body = "kept"}); };
  EXPECT_EQ(MUST(engine->Transaction(insert)), 1);
  // Fails after its insert has succeeded, so the count of 1 below shows that the row was rolled
  // back.
  const auto failLate = [&](Session& session) -> Result<> {
    TRY(insert(session));
    return ErrNotImplemented;
  };
  EXPECT_FAILS(engine->Transaction(failLate), ErrNotImplemented);

  EXPECT_EQ(MUST(engine->Where("body = ?", "kept").Count(Note{})), 1);
  EXPECT_EQ(MUST(MUST(engine->Clone())->Table("note").Count()), 1);
  // The short forms open sessions of their own; none of them may still hold a connection.
  EXPECT_EQ(engine->DB().Stats().InUse, 0);
  EXPECT_THAT(log->Take(), ElementsAre());
}

TEST_P(EngineTest, GroupReadsFromReplicasAndWritesToTheMaster) {
  struct RoundRobin final : GroupPolicy {
    Engine& Slave(const EngineGroup& group) override { return *group.Slaves()[turn++ % group.Slaves().size()]; }
    std::atomic<size_t> turn = 0;
  };
  // Separate databases that nothing replicates. Each gets a different row, so the body that is
  // read tells which engine answered.
  const sql::testkit::TestDatabase copies[] = {sql::testkit::TestDatabase(GetParam()),
                                               sql::testkit::TestDatabase(GetParam())};
  std::vector<std::unique_ptr<Engine>> replicas;
  for (const auto& copy : copies) {
    Engine& replica = *replicas.emplace_back(MUST(NewEngine(copy.Driver, copy.DataSource)));
    ASSERT_OK(replica.CreateTables({Note{}}));
    ASSERT_OK(replica.Insert(Note{.Body = text::Format("replica %d", replicas.size())}));
  }
  EngineGroup group(std::move(engine), std::move(replicas), std::make_unique<RoundRobin>());
  group.SetLogger(log);
  ASSERT_OK(group->CreateTables({Note{}}));

  Session session = group.NewSession();
  const auto read = [&] { return MUST(session.Get<Note>()).value().Body; };
  // The insert goes to the master and takes no turn from the policy, so the first read gets turn
  // 0, "replica 1", and the second gets turn 1, "replica 2".
  ASSERT_OK(session.Insert(Note{.Body = "master"}));
  EXPECT_EQ(read(), "replica 1");
  EXPECT_EQ(read(), "replica 2");
  ASSERT_OK(session.Begin());
  // Within the transaction the same read goes to the master and finds the row inserted above.
  EXPECT_EQ(read(), "master");
  ASSERT_OK(session.Commit());

  EXPECT_OK(group.Ping());
  // One line each for the master and the two replicas; all three engines share this log and driver
  // name.
  EXPECT_THAT(log->Take(), testing::AllOf(testing::SizeIs(3), testing::Each("PING DATABASE " + database.Driver)));
  group.Close();
  EXPECT_FALSE(group.Slaves().back()->Ping().Ok());
}

}  // namespace
}  // namespace lumeris::brelko
