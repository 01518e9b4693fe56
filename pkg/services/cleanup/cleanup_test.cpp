/*
 * Tests the clean-up service at three depths. The first tests run it on a fixture in which one
 * fake stands for the six optional cleaners, while rendered files, invitations and login attempts
 * belong to a test console; the noted calls, the captured log and the recorded spans then tell
 * what happened. One test serves a request from a whole server and looks at what is left in its
 * folders. The last ones take the database as their parameter and move the console's clock to find
 * the moment from which a row is gone.
 */
#include "pkg/services/cleanup/cleanup.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/server/server.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/annotations/cleaner.h"
#include "pkg/services/dashboardsnapshots/service.h"
#include "pkg/services/dashver/service.h"
#include "pkg/services/loginattempt/loginattempt.h"
#include "pkg/services/ngalert/image/delete_expired.h"
#include "pkg/services/queryhistory/service.h"
#include "pkg/services/shorturls/service.h"
#include "pkg/services/temp_user/temp_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::cleanup {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Stands for the owners of the data. Each call is noted, and has deleted as many rows as there were calls by then.
struct Owners final : dashboardsnapshots::Cleaner,
                      dashver::Cleaner,
                      image::DeleteExpiredService,
                      annotations::Cleaner,
                      shorturls::Cleaner,
                      queryhistory::Cleaner {
  explicit Owners(const tasks::Clock& clock) : Clock(clock) {}

  Result<int64_t> DeleteExpiredSnapshots(const Context& ctx) override { return Note(ctx, "snapshots"); }
  // Two of the bases declare this same method, so one override answers both jobs, and their notes
  // can't be told apart.
  Result<int64_t> DeleteExpired(const Context& ctx) override { return Note(ctx, "versions or images"); }

  annotations::CleanupOutcome Run(const Context& ctx, const setting::Cfg&) override {
    // The result is dropped because the failure travels in the last field of the outcome, next to
    // the counts. That field is read after the call is noted, so a failure set by the hook already
    // counts here.
    Note(ctx, "annotations").Ignore();
    return {20, 30, Failure};
  }
  Result<int64_t> DeleteStaleShortURLs(const Context& ctx, const models::DeleteShortUrlCommand& command) override {
    // The command carries a point in time, and its distance from now gives the days: 168 hours
    // back makes 7.
    return Note(ctx, text::Format("short URLs of %d days", (Clock.Now() - command.OlderThan) / 24h));
  }
  Result<int64_t> DeleteStaleQueriesInQueryHistory(const Context& ctx, int64_t olderThan) override {
    return Note(ctx, text::Format("queries of %d days", (Clock.Now() - Time::FromUnix(olderThan)) / 24h));
  }
  Result<int64_t> EnforceRowLimitInQueryHistory(const Context& ctx, int64_t limit, bool starred) override {
    return Note(ctx, text::Format("%d %s", limit, starred ? "stars" : "queries"));
  }

  Result<int64_t> Note(const Context& ctx, std::string call) {
    // The pass fixed its deadline before this moment, so nine minutes counted from now can't end
    // earlier than that.
    EXPECT_LE(ctx.Deadline(), tasks::DeadlineAfter(9min));
    Calls.push_back(std::move(call));
    // The hook runs before Failure is read, so it can make the very call it is told of fail.
    WhenCalled(Calls.back());
    if (Failure) {
      return *Failure;
    }
    return static_cast<int64_t>(Calls.size());
  }

  const tasks::Clock& Clock;
  std::vector<std::string> Calls;
  std::function<void(const std::string&)> WhenCalled = [](const std::string&) {};
  std::optional<Error> Failure;
};

/// Makes a file below the data folder that was last changed so long ago.
void Render(const testkit::Console& console, const std::string& name, Duration age) {
  // A name with a slash at its end is a folder that must exist already; only its times change. Any
  // other name becomes an empty file.
  const std::string path =
      name.ends_with('/') ? console.Folder / ("data/" + name) : console.Folder.Write("data/" + name, "");
  const timespec then{.tv_sec = (console.Clock.Now() - age).Unix()};
  // The first entry is the time of access, the second that of the last change.
  const timespec times[] = {then, then};
  // A failed assertion leaves this function alone, and the calling test goes on.
  ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
}

std::vector<std::string> Rendered(const testkit::Console& console, const std::string& folder) {
  return MUST(os::ReadNames(console.Folder / ("data/" + folder)));
}

// Members are built in the order they are declared, and later ones hold references to earlier
// ones: the owners to the clock, the service to the settings, the clock, the tracer and the
// owners. Keep that order when adding one.
class CleanUp : public testing::Test {
 protected:
  /// The service's own log lines, each from its level on.
  std::vector<std::string> Logged() const {
    std::vector<std::string> lines;
    for (const std::string& line : capture.Lines()) {
      // The blank after the name keeps out loggers whose names merely begin with it. What is left
      // of a line starts with its level, such as "info msg=...".
      if (line.starts_with("logger=cleanup ")) {
        lines.push_back(line.substr(line.find("level=") + 6));
      }
    }
    return lines;
  }

  testkit::Console console;
  wiring::Graph& graph = console.Services();
  const testkit::LogCapture capture;
  // Drives the service, while the console's clock dates the rendered files. Both start at the same
  // time, so an age given to a file is the age the service sees until one of them is moved.
  testkit::ManualClock clock{console.Clock.Now()};
  tracing::testkit::RecordingTracer tracer;
  Owners owners{clock};
  CleanUpService service{{*graph.Cfg, clock, tracer, *graph.ServerLock, *graph.LoginAttempts, *graph.TempUsers, &owners,
                          &owners, &owners, &owners, &owners, &owners}};
};

TEST_F(CleanUp, APassRunsNineJobsInTheirOrder) {
  service.Clean({});
  // Six jobs make these eight calls, as the query history alone takes three: one by age and two by
  // number of rows. The other three jobs show only in the log.
  EXPECT_THAT(owners.Calls,
              ElementsAre("snapshots", "versions or images", "versions or images", "annotations",
                          "short URLs of 7 days", "queries of 14 days", "200000 queries", "150000 stars"));
  // Snapshots are the first call, hence one row affected, and the clock stands still, hence the
  // duration of 0s. The quote after "query_history" tells that line from the one about stars.
  EXPECT_THAT(
      Logged(),
      ElementsAre(HasSubstr("Starting cleanup jobs"), HasSubstr("/png deleted=0"), HasSubstr("/csv deleted=0"),
                  testing::ContainsRegex(R"(^debug msg="Deleted expired snapshots" .*affected"?=1$)"),
                  HasSubstr("Deleted old/expired dashboard versions"), HasSubstr("Deleted expired images"),
                  HasSubstr("Deleted excess annotations"), HasSubstr("Expired user invites"),
                  HasSubstr("Deleted short urls"), HasSubstr("Deleted stale query history"),
                  HasSubstr("Enforced row limit for query_history\""),
                  HasSubstr("Enforced row limit for query_history_star"), HasSubstr("Deleted expired login attempts"),
                  R"(info msg="Completed cleanup jobs" duration=0s)"));
  EXPECT_THAT(capture.Find("Starting cleanup jobs").at(0).at("jobs"),
              testing::StartsWith(R"(["clean up temporary files" "delete expired snapshots" )"));

  // Spans are listed as they end, so inner ones precede outer ones: two folders, nine jobs and the
  // pass itself make 12. The count is asserted first because the indexes below rely on it.
  const std::vector<tracing::testkit::RecordedSpan> spans = tracer.Ended();
  ASSERT_EQ(spans.size(), 12);
  EXPECT_EQ(std::get<std::string>(spans[1].Attributes.at("directory")), console.Folder / "data/csv");
  EXPECT_EQ(spans[10].Name, "delete old login attempts");
  EXPECT_EQ(spans[11].Name, "cleanup background job");
  EXPECT_EQ(spans[0].TraceID, spans[11].TraceID);
}

TEST_F(CleanUp, NoFailureEndsThePass) {
  owners.Failure = errors::New("broken");
  service.Clean({});
  // One error for each call to the owners: a failed step of the query history doesn't keep its
  // next two from running.
  EXPECT_THAT(Logged(), testing::Contains(testing::MatchesRegex("error msg=.* error=broken")).Times(8));
  EXPECT_EQ(capture.Find("Completed cleanup jobs").size(), 1);
}

TEST_F(CleanUp, TheEndOfItsTimeSkipsTheRest) {
  const CancelScope scope = Context().WithCancel();
  owners.WhenCalled = [&](const std::string& call) {
    if (call == "annotations") {
      // The deadline error is wrapped, so the service has to look through the chain to recognise
      // it.
      owners.Failure = errors::Format("deleting: %w", Error(ErrDeadlineExceeded));
      scope.Cancel();
    }
  };
  service.Clean(scope);
  EXPECT_EQ(owners.Calls.back(), "annotations");
  // The counts are logged although the call failed, because rows may be gone by then.
  const auto counts = capture.Find("Deleted excess annotations").at(0);
  EXPECT_EQ(counts.at("annotations affected"), "20");
  EXPECT_EQ(counts.at("annotation tags affected"), "30");
  EXPECT_THAT(Logged(), testing::Contains(testing::StartsWith("error")).Times(1));
  EXPECT_THAT(Logged().back(), HasSubstr("Cancelled cleanup job"));
}

TEST_F(CleanUp, SettingsSwitchJobsOff) {
  graph.Cfg->UnifiedAlerting.Enabled = false;
  graph.Cfg->DisableBruteForceLoginProtection = true;
  // A lifetime of zero keeps rendered files for good, even one of 1000 hours.
  graph.Cfg->TempDataLifetime = 0s;
  Render(console, "png/old", 1000h);
  service.Clean({});
  // The one call left is that for dashboard versions.
  EXPECT_THAT(owners.Calls, testing::Contains("versions or images").Times(1));
  EXPECT_THAT(capture.Find("Deleted expired images"), testing::IsEmpty());
  EXPECT_THAT(capture.Find("Deleted expired login attempts"), testing::IsEmpty());
  EXPECT_THAT(Rendered(console, "png"), ElementsAre("old"));
}

TEST_F(CleanUp, RemovesWhatItCanOfTheStaleFiles) {
  // A plain file takes the place of the folder, so listing it fails, and the csv folder must still
  // get its turn.
  MUST(os::Remove(console.Folder / "data/png"));
  Render(console, "png", 0s);
  Render(console, "csv/busy/inner", 48h);
  // Comes after the inner file, whose creation sets the folder's time of change to the present.
  Render(console, "csv/busy/", 48h);
  Render(console, "csv/just", 24h);
  Render(console, "csv/new", 1h);
  // One second beyond the lifetime of 24 hours; the file of exactly 24 hours stays.
  Render(console, "csv/old", 24h + 1s);
  service.Clean({});
  EXPECT_THAT(Rendered(console, "csv"), ElementsAre("busy", "just", "new"));
  EXPECT_EQ(capture.Find("Problem reading dir").at(0).at("folder"), console.Folder / "data/png");
  EXPECT_EQ(capture.Find("Failed to delete temp file").at(0).at("file"), "busy");
  // The counts go by age, not by success: "busy" and "old" were due, "just" and "new" weren't.
  EXPECT_THAT(Logged(), testing::Contains(testing::EndsWith("/csv deleted=2 kept=2")));
}

TEST_F(CleanUp, TheFirstPassComesAfterTenMinutes) {
  tasks::Queue<Time> passes(10);
  owners.WhenCalled = [&](const std::string&) { passes.Offer(clock.Now()); };
  const Time start = clock.Now();
  tasks::Group running;
  running.Start([&](const Context& ctx) { return service.Run(ctx); });
  // Without this wait the clock could move before Run has set its timer, which would then start
  // ten minutes late and never fire.
  clock.AwaitTimers(1);
  clock.Advance(10min);
  // The first time in the queue decides: a pass made right at the start would give 0 here.
  EXPECT_EQ(MUST(passes.Receive({})) - start, 10min);
  running.Cancel();
  EXPECT_FAILS(running.Wait(), ErrCanceled);
}

// The test never moves a clock, so the old files go without the wait for a first pass. Ages of 25
// and 23 hours lie on either side of the lifetime.
TEST(CleanUpInTheServer, AStartRemovesStaleRenderedFiles) {
  testkit::Console console;
  for (const std::string folder : {"png", "csv"}) {
    Render(console, folder + "/old", 25h);
    Render(console, folder + "/new", 23h);
  }
  EXPECT_THAT(console.Stranger().Get("/healthz"), testkit::Answered(200));
  ASSERT_OK(console.Services().Server->Shutdown({}, "test"));
  EXPECT_THAT(Rendered(console, "png"), ElementsAre("new"));
  EXPECT_THAT(Rendered(console, "csv"), ElementsAre("new"));
}

class CleanUpOfRows : public testkit::ConsoleTest {
 protected:
  wiring::Graph& graph = console.Services();
};
ON_ALL_DATABASES(CleanUpOfRows);

TEST_P(CleanUpOfRows, InvitationsExpireAfterTheirLifetime) {
  MUST(graph.TempUsers->CreateTempUser(ctx, {.Status = models::TmpUserInvitePending, .Code = "code"}));
  // The waits add up: one second before the 24 hours are over the invitation is pending, and at
  // exactly 24 hours it has expired.
  for (const auto& [wait, status] :
       {std::pair<Duration, std::string>{24h - 1s, models::TmpUserInvitePending}, {1s, models::TmpUserExpired}}) {
    console.Clock.Advance(wait);
    graph.CleanUp->Clean(ctx);
    EXPECT_EQ(MUST(graph.TempUsers->GetTempUserByCode(ctx, {"code"})).Status, status);
  }
}

TEST_P(CleanUpOfRows, OneOfTwoServersDeletesTheLoginAttempts) {
  const testkit::Console other({.Driver = GetParam(), .Beside = &console});
  const testkit::LogCapture capture;
  const Time start = console.Clock.Now();
  const auto attemptsAfterBothPasses = [&] {
    tasks::Group passes;
    for (const CleanUpService* service : {graph.CleanUp, other.Services().CleanUp}) {
      // The pointer is captured by value, since the loop variable moves on while the task may
      // still be running.
      passes.Start([service](const Context& ctx) {
        service->Clean(ctx);
        return Result<>();
      });
    }
    MUST(passes.Wait());
    return MUST(graph.LoginAttempts->GetUserLoginAttemptCount(ctx, {.Username = "eve", .Since = start}));
  };

  // One attempt is made at 0 and one at 2 minutes, and the clock ends at 11. The passes then find
  // them 11 and 9 minutes old, and only the older one goes.
  for (const Duration wait : {2min, 9min}) {
    MUST(graph.LoginAttempts->CreateLoginAttempt(ctx, {.Username = "eve"}));
    console.Clock.Advance(wait);
  }
  EXPECT_EQ(attemptsAfterBothPasses(), 1);
  // At 20 minutes the second attempt is 18 minutes old and still stays, as the last deletion was
  // only 9 minutes ago. One minute later the ten minutes are full, and it goes.
  console.Clock.Advance(9min);
  EXPECT_EQ(attemptsAfterBothPasses(), 1);
  console.Clock.Advance(1min);
  EXPECT_EQ(attemptsAfterBothPasses(), 0);
  // Three rounds on two servers make six passes, and two of them deleted: one in the first round,
  // one in the last.
  EXPECT_EQ(capture.Find("Deleted expired login attempts").size(), 2);
  EXPECT_EQ(capture.Find("Completed cleanup jobs").size(), 6);
}

}  // namespace
}  // namespace lumeris::cleanup
