// Sends the examples of docs/live.md to a server.

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"

namespace lumeris::api {
namespace {

using testing::Each;
using testing::HasSubstr;
using testing::Not;
using testkit::Answered;

class LivePageTest : public testing::Test {
 protected:
  /// The part of the page from `begin` to the next `end`, with both.
  std::string Example(std::string_view begin, std::string_view end) const {
    const size_t start = page.find(begin);
    const size_t stop = page.find(end, start);
    EXPECT_NE(stop, std::string::npos) << begin;
    return page.substr(start, stop + end.size() - start);
  }

  /// What the page's convert-test request answers for these rules and this data.
  testkit::Answer Convert(std::string_view rules, std::string_view channel, std::string_view data) {
    return admin.Post("/api/live/pipeline-convert-test",
                      text::Format(R"({"channelRules":%s,"channel":%q,"data":%s})", rules, channel, json::Quote(data)));
  }

  const std::string page = MUST(os::ReadFile("docs/live.md"));
  const pipeline::testkit::DataFolder folder{"{}"};
  testkit::Console console{
      text::Concat("[paths]\ndata = ", folder.Path(), "\n[feature_toggles]\nenable = live-pipeline")};
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(LivePageTest, RequestsOverTheConnectionSucceed) {
  http::Header header;
  header.Set("Cookie", text::Concat(admin.Cookies.begin()->first, "=", admin.Cookies.begin()->second));
  hub::testkit::LiveClient client(text::Concat("ws://", console.Address(), "/api/live/ws"), header);
  EXPECT_THAT(client.Welcome(), HasSubstr(R"({"event":"welcome","version":2,"client":)"));

  std::vector<std::string> answers;
  for (const std::string_view line : text::SplitViews(page, "\n")) {
    if (line.starts_with(R"(    {"id":)") && line.find(R"("do":)") != std::string_view::npos) {
      answers.push_back(client.Ask(text::ReplaceAll(
          line, "[...]", R"([{"refId":"A","datasource":{"uid":"__expr__"},"type":"math","expression":"1 + 1"}])")));
    }
  }
  EXPECT_EQ(answers.size(), 5U);
  EXPECT_THAT(answers, Each(Not(HasSubstr("error"))));

  const std::string publish = Example(R"({"channel":"zephrin/broadcast/news")", "}}");
  EXPECT_THAT(admin.Post("/api/live/publish", publish), Answered(200));
  const std::string lines = Example("cpu,host=a", "'");
  EXPECT_THAT(admin.Post("/api/live/push/servers", std::string(text::TrimSuffix(lines, "'"))), Answered(200));
  EXPECT_THAT(admin.Get("/api/live/list").Body, HasSubstr(R"("channel":"stream/servers/cpu")"));
}

TEST_F(LivePageTest, RulesMakeFramesOfTheirData) {
  const std::string configuration =
      text::ReplaceAll(Example(R"({"uid":"prometheus")", R"("..."}})"), "http://...", "http://x");
  EXPECT_THAT(admin.Post("/api/live/write-configs", configuration), Answered(200));

  const json::Value rules = MUST(json::Parse(Example(R"({"rules": [)", "}]}}]}")))["rules"];
  for (const json::Value& rule : rules.Items()) {
    EXPECT_THAT(admin.Post("/api/live/channel-rules", MUST(json::Marshal(rule))), Answered(200));
  }
  // A trial knows no write configurations, which the second rule needs.
  EXPECT_THAT(Convert(MUST(json::Marshal(json::Value::Array({rules.Items()[0]}))), "stream/influx/input",
                      "cpu,host=a load=0.5"),
              Answered(200, R"({"channelFrames":[{"channel":"stream/influx/input/cpu"}]})"));

  const std::string frame = Example(R"({"schema":{"name":"cpu")", "]]}}");
  const std::string exact = Example(R"({"fields": [{"name": "time")", R"(3}"}]})");
  const std::tuple<std::string, std::string, const char*> converters[] = {
      {R"({"type":"jsonFrame"})", frame, "[[1700000000000],[0.5]]"},
      {text::Format(R"({"type":"jsonExact","jsonExact":%s})", exact), R"({"hosts":[{"name":"a","load":0.5}]})",
       ",[0.5],[false]]"},
  };
  for (const auto& [converter, data, values] : converters) {
    const testkit::Answer answer = Convert(
        text::Format(R"([{"pattern":"stream/s/a","settings":{"converter":%s}}])", converter), "stream/s/a", data);
    EXPECT_THAT(answer, Answered(200)) << answer.Body;
    EXPECT_THAT(answer.Body, HasSubstr(values));
  }
}

}  // namespace
}  // namespace lumeris::api
