/*
 * Checks how a plug-in's handshake line is read and how its standard error turns into log records.
 * The log tests feed text in pieces, let the ChildLog go out of scope and then compare the
 * captured lines, because its destructor still writes what has no line's end. The flood test moves
 * a manual clock, so no real minute has to pass.
 */
#include "pkg/plugins/backendplugin/grpcplugin/child_output.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"

namespace lumeris::grpcplugin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

TEST(Handshake, NamesWhereThePluginListens) {
  // The second line has white space around it, a space within the address and more fields after
  // grpc. None of that may change the result.
  const std::tuple<std::string_view, net::Network, std::string_view> cases[] = {
      {"1|2|tcp|127.0.0.1:1234|grpc", net::Network::TCP, "127.0.0.1:1234"},
      {" 1|2|unix|/tmp/a b|grpc|more|\r", net::Network::Unix, "/tmp/a b"},
  };
  for (const auto& [line, network, address] : cases) {
    const Endpoint endpoint = MUST(ParseHandshake(line));
    EXPECT_EQ(endpoint.Network, network);
    EXPECT_EQ(endpoint.Address, address);
  }
}

TEST(Handshake, SaysWhatIsWrong) {
  const std::pair<std::string, std::string> cases[] = {
      {"", "unrecognized plugin handshake"},
      {"Listening on port 8080", "unrecognized plugin handshake: \"Listening on port 8080\""},
      {"2|2|tcp|127.0.0.1:1|grpc", "version \"2\" of the handshake"},
      {"1|1|tcp|127.0.0.1:1|grpc", "plugin protocol version not supported"},
      {"1|2|udp|127.0.0.1:1|grpc", "not grpc over tcp or unix"},
      {"1|2|ipx|127.0.0.1:1|grpc", "unknown network ipx"},
      {"1|2|tcp|127.0.0.1:1|netrpc", "not grpc over tcp or unix"},
  };
  for (const auto& [line, error] : cases) {
    EXPECT_FAILS(ParseHandshake(line), HasSubstr(error));
  }
}

std::vector<std::string> LinesOf(const std::vector<std::string>& pieces) {
  const testkit::LogCapture capture;
  {
    ChildLog log(log::New("plugin.x"));
    for (const std::string& piece : pieces) {
      log.Feed(piece);
    }
  }
  return capture.Lines();
}

// The second record arrives split inside the word trace and still makes one line, while the empty
// line after it makes none. `rows` keeps its text 2.50, `timestamp` is dropped, and trace is
// logged as debug.
TEST(ChildLog, CarriesRecordsAndOtherLines) {
  EXPECT_THAT(LinesOf({R"({"level":"warn","msg":"Slow","rows":2.50,"timestamp":"now","who":{"a":"b c"}})"
                       "\n",
                       "{\"level\":\"tr", "ace\",\"msg\":\"\"}\r\n\n"}),
              ElementsAre("logger=plugin.x level=warn msg=Slow rows=2.50 who=\"map[a:b c]\"",
                          "logger=plugin.x level=debug msg="));
  for (const std::string line : {"Traceback:", R"({"level":"loud","msg":"a"})", R"({"level":"info"})", "[1]", "{"}) {
    EXPECT_THAT(LinesOf({line}), ElementsAre(HasSubstr("level=info msg="))) << line;
  }
}

TEST(ChildLog, CutsALineWithoutEnd) {
  // Three pieces make 144 KiB without a line's end, which must come out as three records, the
  // first two equally long. The fourth record is "last", which the destructor writes.
  const std::string piece(48 * 1024, 'x');
  const std::vector<std::string> lines = LinesOf({piece, piece, piece, "\nlast"});
  ASSERT_EQ(lines.size(), 4U);
  EXPECT_EQ(lines[0].size(), lines[1].size());
  EXPECT_THAT(lines[3], HasSubstr("msg=last"));
}

TEST(ChildLog, LeavesOutAFloodAndSaysHowMuch) {
  const testkit::LogCapture capture;
  lumeris::testkit::ManualClock clock;
  const std::string kilobyte = std::string(1023, 'x') + "\n";
  {
    ChildLog log(log::New("plugin.x"), clock);
    // A line counts without its end, as 1023 bytes. 1025 of them make 1,048,575 bytes, one less
    // than 1 MiB, so 3000 - 1025 = 1975 are left out. In the next minute the 10 bytes of "calm
    // again" count too, so 1024 lines fit and 976 are left out.
    for (int line = 0; line < 3000; ++line) {
      log.Feed(kilobyte);
    }
    clock.Advance(1min);
    log.Feed("calm again\n");
    for (int line = 0; line < 2000; ++line) {
      log.Feed(kilobyte);
    }
  }
  std::vector<std::string> lines = capture.Lines();
  std::erase_if(lines, [](const std::string& line) { return line.ends_with("xxx"); });
  const std::string warning = "logger=plugin.x level=warn msg=\"The ";
  EXPECT_THAT(lines, ElementsAre(StartsWith(warning + "plugin writes too much"),
                                 AllOf(StartsWith(warning + "log left out"), HasSubstr("lines=1975")),
                                 HasSubstr("calm again"), StartsWith(warning + "plugin writes too much"),
                                 AllOf(StartsWith(warning + "log left out"), HasSubstr("lines=976"))));
}

}  // namespace
}  // namespace lumeris::grpcplugin
