/*
 * Checks the SDK's logger by what really arrives on standard error. `Written` captures the output
 * of a function, and the tests compare its lines, or just their number, with what the form and the
 * level of the logger call for.
 */
#include "plugin-sdk/backend/log/log.h"

#include <cmath>

#include "base/json/json.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::backend::log {
namespace {

/// The lines that `write` puts on standard error, without their time stamps.
std::vector<std::string> Written(const std::function<void()>& write) {
  testing::internal::CaptureStderr();
  write();
  std::vector<std::string> lines = text::FieldsBy(testing::internal::GetCapturedStderr(), "\n");
  for (std::string& line : lines) {
    // Parsing each line by itself also proves that a record never spreads over two lines. The time
    // differs from run to run, so it is only checked for its format and then taken out.
    json::Value record = MUST(json::Parse(line));
    EXPECT_OK(Time::Parse(layouts::RFC3339, record["timestamp"].String()));
    record.Erase("timestamp");
    line = MUST(json::Marshal(record));
  }
  return lines;
}

TEST(SDKLogger, WritesOneObjectALine) {
  const auto write = [] {
    // The line break in the message must come out escaped, or `Written` would split the record.
    DefaultLogger().Debug("two\nlines", "rows", 3, "ok", true, "error", errors::New("lost"));
    // The pairs use the names of the logger's own fields. Those are written last and must win.
    DefaultLogger().Error("real", "level", "debug", "msg", "forged");
    // JSON has no NaN, so this record takes the way on which all values become texts, and the
    // ratio arrives as the string "NaN".
    DefaultLogger().Warn("odd", "ratio", std::nan(""));
  };
  EXPECT_THAT(
      Written(write),
      testing::ElementsAre(R"({"error":"lost","level":"debug","msg":"two\nlines","ok":true,"rows":3})",
                           R"({"level":"error","msg":"real"})", R"({"level":"warn","msg":"odd","ratio":"NaN"})"));
}

TEST(SDKLogger, WritesFromItsLevelUp) {
  // The level given, the level reported and the lines expected from the four calls below. `Trace`
  // is raised to `Debug`, and `Info` drops only the first call, which leaves 3.
  const std::tuple<Level, Level, size_t> cases[] = {
      {Level::Trace, Level::Debug, 4}, {Level::Debug, Level::Debug, 4}, {Level::Info, Level::Info, 3},
      {Level::Warn, Level::Warn, 2},   {Level::Error, Level::Error, 1}, {Level::NoLevel, Level::NoLevel, 0},
  };
  for (const auto& [given, reported, lines] : cases) {
    const std::unique_ptr<Logger> logger = NewWithLevel(given);
    EXPECT_EQ(LevelOf(*logger), reported);
    const auto write = [&] {
      logger->Debug("a");
      logger->Info("b");
      logger->Warn("c");
      logger->Error("d");
    };
    EXPECT_EQ(Written(write).size(), lines);
  }
  // A logger of another type has no level to report, whatever it writes.
  EXPECT_EQ(LevelOf(testkit::CapturedLog()), Level::NoLevel);
}

}  // namespace
}  // namespace lumeris::backend::log
