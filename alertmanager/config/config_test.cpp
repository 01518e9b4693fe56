#include "alertmanager/config/config.h"

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {
namespace {

using testing::ElementsAre;

constexpr std::string_view Bare = "{route: {receiver: r}, receivers: [{name: r}]}";

template <class T = Config>
T Read(std::string_view yaml) {
  T value;
  MUST(yaml::Unmarshal(yaml, value));
  return value;
}

struct Refusal {
  std::string_view Document;
  std::string_view Message;
};

template <class T = Config>
void ExpectRefused(const std::vector<Refusal>& refusals) {
  for (const auto& [document, message] : refusals) {
    T value;
    EXPECT_FAILS(yaml::Unmarshal(document, value), std::string(message)) << document;
  }
}

TEST(Config, WritesEveryKeyAsItWasRead) {
  const std::string everything = MUST(os::ReadFile("alertmanager/config/testdata/everything.yml"));
  const Config config = Read(everything);
  EXPECT_EQ(config.String(), everything);
  EXPECT_EQ(MUST(json::Unmarshal<Config>(MUST(json::Marshal(config)))).String(), everything);

  const std::string telegram = MUST(json::Marshal(config.Receivers[0].TelegramConfigs[0]));
  EXPECT_THAT(telegram, testing::HasSubstr(R"("token":"\u003csecret\u003e","chat":-1001234567890,)"));
}

TEST(Config, HasDefaultsForWhatIsNotSaid) {
  EXPECT_EQ(Read(Bare).String(), R"(global:
  resolve_timeout: 5m
  http_config:
    follow_redirects: true
    enable_http2: true
  smtp_hello: localhost
  smtp_require_tls: true
  pagerduty_url: https://events.pagerduty.com/v2/enqueue
  opsgenie_api_url: https://api.opsgenie.com/
  wechat_api_url: https://qyapi.weixin.qq.com/cgi-bin/
  victorops_api_url: https://alert.victorops.com/integrations/generic/20131114/alert/
  telegram_api_url: https://api.telegram.org
route:
  receiver: r
  continue: false
receivers:
- name: r
templates: []
)");
}

}  // namespace
}  // namespace lumeris::alertmanager::config
