/*
 * Feeds ini text to ReadLoggingConfig and judges it by what loggers then write to standard output,
 * standard error and files in a temporary folder. The fixture starts without outputs, so
 * LowestLevel gives "none" until a configuration has put some in place. Its destructor closes them
 * and expects that to succeed.
 */
#include "pkg/infra/log/config.h"

#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/log/testkit/capture.h"

namespace lumeris::log {
namespace {

using testing::HasSubstr;

class LogConfig : public testing::Test {
 protected:
  LogConfig() { SetOutputs({}); }
  // The body runs before the members are destroyed, so the files are closed while their folder
  // still exists.
  ~LogConfig() override { EXPECT_OK(Close()); }

  Result<> Configure(const std::vector<std::string>& modes, std::string_view settings) const {
    return ReadLoggingConfig(modes, folder / "logs", MUST(ini::Document::Parse(settings)));
  }

  std::string Logged(std::string_view name = "logs/tessaly.log") const {
    return regex::Regex::MustCompile(R"(t=\S+ )").ReplaceAll(MUST(os::ReadFile(folder / name)), "");
  }

  /// The most detailed level that the logger of this name writes.
  static std::string_view LowestLevel(std::string_view name) {
    for (const Level level : {Level::Debug, Level::Info, Level::Warn, Level::Error}) {
      if (New(name).Enabled(level)) {
        return String(level);
      }
    }
    return "none";
  }

  testkit::TempFolder folder;
  testkit::LogCapture restoresOutputs;
};

TEST_F(LogConfig, WritesToEveryModeInItsFormatAndLevel) {
  testing::internal::CaptureStdout();
  const Result<> configured = Configure(
      {"console", " file "}, "[log]\nlevel=Debug\n[log.console]\nformat=json\nlevel=warn\n[log.file]\nformat=other");
  New("both").Debug("quiet");
  New("both").Warn("loud");
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              testing::MatchesRegex(R"(\{"level":"warn","logger":"both","msg":"loud","t":"[^"]+"\}.)"));
  // Asserted after the capture has ended, because ASSERT_OK leaves the test on failure and
  // standard output would stay captured.
  ASSERT_OK(configured);
  EXPECT_EQ(Logged(), "logger=both level=debug msg=quiet\nlogger=both level=warn msg=loud\n");
}

TEST_F(LogConfig, ReadsFilters) {
  testing::internal::CaptureStderr();
  const Result<> configured = Configure({"file"}, R"(
    [log]
    filters = """a:trace, b:debug # c:debug ;d:debug e f:DEBUG g:debug g:critical:x"""
    [log.file]
    filters = b:warn
  )");
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(R"(msg="Unknown log level" level=DEBUG)"));
  ASSERT_OK(configured);
  // c follows a lone # and ;d:debug begins with a sign, so both are comments, and e has no level.
  // The second g wins. A filter does not reach down from a to a.b, which keeps the usual info.
  const std::pair<std::string_view, std::string_view> cases[] = {{"a", "debug"}, {"a.b", "info"}, {"b", "warn"},
                                                                 {"c", "info"},  {"d", "info"},   {"e", "info"},
                                                                 {"f", "error"}, {"g", "error"}};
  for (const auto& [name, level] : cases) {
    EXPECT_EQ(LowestLevel(name), level) << name;
  }
}

TEST_F(LogConfig, ReadsTheLimitsOfTheFile) {
  // The number is that of files after two records. max_size_shift=2 allows 4 bytes, which the
  // first record already exceeds, so the second begins a new file; 63, 66 and -1 set no limit.
  const std::pair<std::string_view, size_t> cases[] = {
      {"max_lines=1", 2},      {"max_size_shift=2", 2},  {"max_lines=1\nlog_rotate=false", 1},
      {"max_lines=0", 1},      {"max_size_shift=63", 1}, {"max_size_shift=66", 1},
      {"max_size_shift=-1", 1}};
  for (const auto& [keys, files] : cases) {
    const testkit::TempFolder logs;
    ASSERT_OK(Configure({"file"}, text::Format("[log.file]\ndaily_rotate=false\nfile_name=%s\n%s", logs / "x", keys)));
    Logger().Info("one");
    Logger().Info("two");
    ASSERT_OK(Close());
    EXPECT_EQ(MUST(os::ReadDirectory(logs.Path())).size(), files) << keys;
  }
}

TEST_F(LogConfig, ReloadOpensTheFileAgain) {
  ASSERT_OK(Configure({"file"}, "[log.file]"));
  ASSERT_OK(os::Rename(folder / "logs/tessaly.log", folder / "moved"));
  // The open file follows its renaming, so this line still goes to the moved one until Reload
  // opens the name anew.
  Logger().Info("before");
  ASSERT_OK(Reload());
  Logger().Info("after");
  EXPECT_EQ(Logged("moved"), "level=info msg=before\n");
  EXPECT_EQ(Logged(), "level=info msg=after\n");
}

TEST_F(LogConfig, WithoutOutputsOnlyReportsAreSeen) {
  // With enabled=false the modes are not looked at, so the missing section of "unknown" is no
  // failure.
  ASSERT_OK(Configure({"unknown"}, "[log]\nenabled=false"));
  testing::internal::CaptureStderr();
  New("early").Error("lost");
  New("early").Report("Cannot start", "why", 7);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::MatchesRegex("logger=early t=[^ ]+ level=error msg=\"Cannot start\" why=7\n"));
}

TEST_F(LogConfig, ReportsWhatItCannotUse) {
  // With a file of this name in the way, the folder for the log cannot be made.
  folder.Write("logs", "a file in the folder's place");
  testing::internal::CaptureStderr();
  EXPECT_FAILS(Configure({"x"}, ""), R"(failed to get config section log. x: section "log.x" does not exist)");
  EXPECT_FAILS(Configure({"frontend"}, "[log.frontend]"), R"(Handler is uninitialized for mode "frontend")");
  EXPECT_OK(Configure({"file"}, "[log.file]"));
  EXPECT_EQ(LowestLevel("a"), "none");
  // The file name is that of a folder, which cannot be opened for writing; the console is still
  // set up.
  EXPECT_OK(Configure({"file", "console"}, "[log.console]\n[log.file]\nfile_name=" + folder.Path()));
  EXPECT_EQ(LowestLevel("a"), "info");
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::AllOf(HasSubstr(R"(msg="Unknown log mode" mode=x)"),
                             HasSubstr(R"(msg="Failed to create directory" dpath=)"),
                             HasSubstr(R"(msg="Failed to initialize file handler" dpath=)")));
}

using LogConfigDeathTest = LogConfig;

TEST_F(LogConfigDeathTest, ASyslogDaemonOutOfReachEndsTheProcess) {
  // In this style the child runs the test binary from its start instead of going on from a fork,
  // which matters when threads are running.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(Configure({"syslog"}, "[log.syslog]\nnetwork=unix\naddress=/nowhere").Ignore(),
              testing::ExitedWithCode(1), "Failed to init syslog log handler.*/nowhere");
}

}  // namespace
}  // namespace lumeris::log
