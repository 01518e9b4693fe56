#include "suite/linelog/line_writer.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/time/time.h"

namespace lumeris::linelog {
namespace {

/// Keeps each piece that it is given.
class Pieces final : public io::Writer {
 public:
  Result<> Write(std::string_view data) override {
    All.emplace_back(data);
    return {};
  }

  std::vector<std::string> All;
};

TEST(LineWriter, BeginsEachLineWithTheLocalTimeAndTheLevel) {
  const testkit::ManualClock clock(Time::FromCivil({2024, 5, 21, 9, 41, 5}, Zone::Local()));
  Pieces pieces;
  const LineWriter log(pieces, clock);
  log.Write("plain %d");
  log.Write(Level::Info, "status ok\n");
  log.Write(Level::Warn, "");
  log.Print(Level::Error, "%d %s", 7, "%s");
  log.Write(Level::Fatal, "two\nlines");
  EXPECT_THAT(pieces.All, testing::ElementsAre("2024/05/21 09:41:05 plain %d\n",           //
                                               "2024/05/21 09:41:05 [INFO]  status ok\n",  //
                                               "2024/05/21 09:41:05 [WARN]  \n",           //
                                               "2024/05/21 09:41:05 [ERROR] 7 %s\n",       //
                                               "2024/05/21 09:41:05 [FATAL] two\nlines\n"));
}

TEST(ReportLogger, ReportsWarningsAndErrorsAsLines) {
  std::vector<std::string> lines;
  const ReportLogger logger(
      [&](Level level, std::string_view text) { lines.push_back(std::string(Tag(level)).append(text)); });
  logger.Info("Listening", "address", ":80");
  logger.Warn("Connection lost", "peer", "192.0.2.1", "after", 2s);
  logger.Error("Failed", "error", errors::New("100%"));
  EXPECT_THAT(lines,
              testing::ElementsAre("[WARN]  Connection lost peer=192.0.2.1 after=2s", "[ERROR] Failed error=100%"));
}

}  // namespace
}  // namespace lumeris::linelog
