#include "pkg/services/ngalert/state/stateimpl/change_log.h"

#include "base/sql/mysql/mysql.h"
#include "base/sql/postgres/postgres.h"
#include "base/sql/sqlite/sqlite.h"
#include "base/tasks/signal.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/annotations/annotationsimpl/annotations.h"
#include "pkg/services/dashboards/testkit/idle.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/tag/tagimpl/tag.h"

namespace lumeris::ngalert::state {
namespace {

using annotations::Item;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;
using Texts = std::vector<std::string>;

/// The real repository, on a connection that a test can disturb.
class Connection final : public annotations::Repository {
 public:
  Connection(annotations::Repository& real, Error fullDisk) : FullDisk(std::move(fullDisk)), real(real) {}

  Result<> Delete(const Context&, const annotations::DeleteParams&) override { errors::Fail("not asked for"); }
  Result<std::vector<annotations::ItemDTO>> Find(const Context&, const annotations::ItemQuery&) override {
    errors::Fail("not asked for");
  }
  Result<annotations::FindTagsResult> FindTags(const Context&, const annotations::TagsQuery&) override {
    errors::Fail("not asked for");
  }
  Result<> Update(const Context&, const Item&) override { errors::Fail("not asked for"); }

  Result<annotations::TextsByRule> TextsAt(const Context& ctx, int64_t orgID, int64_t epoch) override {
    ++Reads;
    EXPECT_LT(ctx.Deadline(), Never);  // Or a host that was silent would hold up the history for minutes.
    if (IsDown) {
      return errors::New("connection refused");
    }
    Result<annotations::TextsByRule> texts = real.TextsAt(ctx, orgID, epoch);
    AfterRead();
    return texts;
  }

  Result<Item> Save(const Context& ctx, Item item) override {
    const bool isFull = IsFull;  // A test that sees the try may change this.
    ++Saves;
    EXPECT_LT(ctx.Deadline(), Never);
    if (IsDown || item.Text.contains("refused")) {
      return errors::New("connection refused");
    }
    if (TimeoutsLeft-- > 0) {
      return ErrDeadlineExceeded;
    }
    if (isFull) {
      return FullDisk;
    }
    Result<Item> saved = real.Save(ctx, std::move(item));
    return LosesAnswers.exchange(false) ? Result<Item>(errors::New("connection lost")) : saved;
  }

  std::atomic<bool> IsDown = false;
  std::atomic<bool> IsFull = false;
  const Error FullDisk;  ///< What the database then says.
  std::atomic<bool> LosesAnswers = false;
  std::atomic<int> TimeoutsLeft = 0;
  std::atomic<int> Reads = 0;
  std::atomic<int> Saves = 0;
  std::function<void()> AfterRead = [] {};

 private:
  annotations::Repository& real;
};

class ChangeLogTest : public sqlstore::testkit::StoreTest {
 protected:
  struct Server {
    Server(ChangeLogTest& test, int position)
        : Position(position),
          Database(*test.repository, test.FullDisk()),
          Log(std::make_unique<ChangeLog>(ChangeLog::Dependencies{.DashboardService = test.dashboards,
                                                                  .AnnotationsRepo = Database,
                                                                  .Clock = test.around.Clock,
                                                                  .Logger = test.logger,
                                                                  .Position = [this] { return Position.load(); }})) {}

    std::atomic<int> Position;
    Connection Database;
    std::unique_ptr<ChangeLog> Log;
  };

  Error FullDisk() const {
    const std::string_view driver = store.GetDialect().DriverName();
    return driver == migrator::SQLite     ? errors::Of(sql::sqlite::EngineError{.Code = 13})
           : driver == migrator::Postgres ? errors::Of(sql::postgres::ServerError{.Code = "53100"})
                                          : errors::Of(sql::mysql::ServerError{.Number = 1114});
  }

  /// The server sees an alert begin for each of the hosts.
  void Alert(const Server& server, const Texts& hosts) {
    for (const std::string& host : hosts) {
      server.Log->Add({.Rule = rule,
                       .Labels = {{"host", host}},
                       .At = start,
                       .New = {.State = eval::State::Alerting},
                       .Previous = {.State = eval::State::Normal}});
    }
  }

  /// The hosts in the history, each as often as it is there.
  Texts History() {
    Texts hosts;
    for (const std::string& text : MUST(store.NewSession(ctx).SQL("SELECT text FROM annotation").Find<std::string>())) {
      hosts.emplace_back(text::TrimSuffix(text::TrimPrefix(text, "Load {host="), "} - Alerting"));
    }
    return hosts;
  }

  const log::Logger logger = log::New("ngalert");
  dashboards::testkit::IdleDashboards dashboards;
  const std::unique_ptr<tag::Service> tags = tag::ProvideService(store);
  const std::unique_ptr<annotations::Repository> repository =
      annotations::ProvideRepository(store, around.Cfg, *tags, around.Clock);
  const models::AlertRulePtr rule =
      std::make_shared<const models::AlertRule>(models::AlertRule{.ID = 5, .OrgID = 1, .Title = "Load", .UID = "r"});
  const Time start = around.Clock.Now();
};
ON_ALL_DATABASES(ChangeLogTest);

Texts ManyHosts(int count) {
  Texts hosts;
  for (int i = 0; i < count; ++i) {
    hosts.push_back(text::Format("h%d", i));
  }
  return hosts;
}

TEST_P(ChangeLogTest, OfTwoServersTheSecondWritesWhatIsMissing) {
  Server first(*this, 0);
  Server second(*this, 1);
  Texts hosts = ManyHosts(100);
  hosts.emplace_back("a");
  Alert(second, hosts);
  Alert(second, {"A"});
  Alert(first, hosts);
  first.Log.reset();  // It writes all before it goes.
  EXPECT_EQ(first.Database.Reads, 0);
  EXPECT_EQ(second.Database.Saves, 0);
  second.Position = 0;  // The first one has gone.

  around.Clock.AwaitTimers(16);  // Its writers wait.
  around.Clock.Advance(5s);
  hosts.emplace_back("A");
  EXPECT_SOON(History(), SizeIs(testing::Ge(hosts.size())));
  second.Log.reset();
  EXPECT_THAT(History(), testing::UnorderedElementsAreArray(hosts));
  EXPECT_EQ(second.Database.Reads, 1);
}

TEST_P(ChangeLogTest, AServerThatStopsDoesNotWaitForTheOthers) {
  Server first(*this, 0);
  Server third(*this, 2);
  Alert(first, {"a"});
  first.Log.reset();
  Alert(third, {"a", "b"});
  third.Log.reset();
  EXPECT_THAT(History(), UnorderedElementsAre("a", "b"));
}

TEST_P(ChangeLogTest, WhatHappensWhileTheDatabaseIsAwayIsWrittenAfterwards) {
  Server first(*this, 0);
  Server second(*this, 1);
  const Texts hosts = ManyHosts(100);
  for (Server* server : {&first, &second}) {
    server->Database.IsDown = true;
    Alert(*server, hosts);
  }
  EXPECT_SOON((around.Clock.Advance(1s), second.Database.Reads.load()), testing::Gt(1));
  first.Database.IsDown = false;
  EXPECT_SOON((around.Clock.Advance(1s), History()), SizeIs(hosts.size()));
  second.Database.IsDown = false;
  around.Clock.Advance(10s);
  first.Log.reset();
  second.Log.reset();
  EXPECT_THAT(History(), testing::UnorderedElementsAreArray(hosts));
  EXPECT_EQ(second.Database.Saves, 0);  // A database that hangs may take what it was sent when it is back.
}

TEST_P(ChangeLogTest, AServerThatStopsWithoutTheDatabaseTriesNothingInVain) {
  for (const auto& [trouble, mostSaves] : {std::pair(&Connection::IsDown, 16), {&Connection::IsFull, 50}}) {
    const testkit::LogCapture log;
    Server server(*this, 0);
    server.Database.*trouble = true;
    Alert(server, ManyHosts(1000));
    server.Log.reset();
    EXPECT_LE(server.Database.Saves, mostSaves);
    size_t lost = 0;
    for (const auto& line : log.Find("error saving alert annotation")) {
      lost += line.contains("count") ? std::stoul(line.at("count")) : 1;
    }
    EXPECT_EQ(lost, 1000);
  }
}

TEST_P(ChangeLogTest, AChangeIsThereOnceThoughTheAnswerWasLost) {
  Server server(*this, 0);
  server.Database.LosesAnswers = true;
  Alert(server, {"a"});
  server.Log.reset();
  EXPECT_EQ(server.Database.Saves, 1);
  EXPECT_THAT(History(), UnorderedElementsAre("a"));
}

TEST_P(ChangeLogTest, AChangeOutlastsALockedTable) {
  Server server(*this, 0);
  server.Database.TimeoutsLeft = 10;
  Alert(server, {"a"});
  server.Log.reset();
  EXPECT_THAT(History(), UnorderedElementsAre("a"));
}

TEST_P(ChangeLogTest, AChangeOutlastsAFullDisk) {
  const testkit::LogCapture log;
  Server server(*this, 0);
  server.Database.IsFull = true;
  Alert(server, {"a"});
  EXPECT_SOON((around.Clock.Advance(1s), server.Database.Saves.load()), testing::Ge(10));
  EXPECT_THAT(log.Find("alert annotations wait until the database has room"), Not(IsEmpty()));
  server.Database.IsFull = false;
  EXPECT_SOON((around.Clock.Advance(1s), History()), Not(IsEmpty()));
  EXPECT_THAT(History(), UnorderedElementsAre("a"));
}

TEST_P(ChangeLogTest, AServerThatFindsRoomOnAFullDiskWaitsForTheFirst) {
  Server second(*this, 1);
  second.Database.IsFull = true;
  const Texts hosts = ManyHosts(100);
  Alert(second, hosts);
  around.Clock.AwaitTimers(16);
  around.Clock.Advance(5s);
  EXPECT_SOON(second.Database.Saves.load(), 17);  // Each writer has tried, and one of them goes on.
  second.Database.IsFull = false;
  EXPECT_SOON((around.Clock.AwaitTimers(1), around.Clock.Advance(1s), History()), Not(IsEmpty()));
  around.Clock.AwaitTimers(2);
  EXPECT_THAT(History(), SizeIs(1));
  around.Clock.Advance(5s);
  EXPECT_SOON(History(), testing::UnorderedElementsAreArray(hosts));
}

TEST_P(ChangeLogTest, WhatTheDatabaseRefusesHoldsUpNobody) {
  for (const int position : {0, 1}) {
    const testkit::LogCapture log;
    Server server(*this, position);
    const std::string host = text::Format("h%d", position);
    for (int i = 0; i < 20; ++i) {
      Alert(server, {"refused"});
    }
    Alert(server, {host});
    around.Clock.AwaitTimers(position * 16);
    around.Clock.Advance(5s);
    EXPECT_SOON(History(), testing::Contains(host));
    server.Log.reset();
    EXPECT_THAT(log.Find("error saving alert annotation"), SizeIs(20));
  }
}

TEST_P(ChangeLogTest, ServersThatComeFirstGetTheirTimeAfterTheDatabaseHung) {
  Server first(*this, 0);
  Server second(*this, 1);
  tasks::Signal hasHung;
  second.Database.AfterRead = [&] {
    if (!hasHung.IsSet()) {
      around.Clock.Advance(1min);
      hasHung.Set();
    }
  };
  Alert(second, {"a"});
  around.Clock.AwaitTimers(1);
  around.Clock.Advance(5s);
  ASSERT_OK(hasHung.Wait(ctx.WithTimeout(60s)));
  Alert(first, {"a"});
  first.Log.reset();
  around.Clock.Advance(5s);
  second.Log.reset();
  EXPECT_THAT(History(), UnorderedElementsAre("a"));
}

}  // namespace
}  // namespace lumeris::ngalert::state
