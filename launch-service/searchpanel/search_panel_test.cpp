#include "launch-service/searchpanel/search_panel.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::searchpanel {
namespace {

TEST(SearchPanel, LeadsToThePanelOnItsOwnHost) {
  const struct {
    std::string Hostname;
    std::string Port;
    std::string Want;
  } hosts[] = {
      {"gate", "443", "https://gate/"}, {"gate", "8443", "https://gate:8443/"}, {"", "443", "https://10.0.0.1/"}};
  const testkit::ScopedEnv address("LUMERIS_INTERNAL_IP", "10.0.0.1");
  for (const auto& [hostname, port, want] : hosts) {
    const testkit::ScopedEnv first("LUMERIS_HOSTNAME", hostname);
    const testkit::ScopedEnv second("LUMERIS_APIGW_PORT", port);
    EXPECT_EQ(MUST(GetUrl("abc/search", 12, "", "Storage Systems")),
              want +
                  "lumeris/d/abc/search?viewPanel=12&orgId=1&fullscreen&panelId=12&searchWord=&resourceType=Storage "
                  "Systems");
  }
}

TEST(SearchPanel, KeepsParametersApartAndLinesWhole) {
  const std::pair<std::string, std::string> words[] = {
      {"a&b=c d+e", "a%26b%3Dc%20d%2Be"},
      {"a\r\nb", "ab"},
      {"a%0Ab%0D%5Cr%5Cn", "ab"},
      {"%0%0AA%\n0D", ""},
      {"%0a", "%250a"},
  };
  for (const auto& [word, want] : words) {
    EXPECT_THAT(MUST(GetUrl("d", 1, word, "Servers")),
                testing::EndsWith("&searchWord=" + want + "&resourceType=Servers"));
  }
  EXPECT_THAT(MUST(GetUrl("x\n%0%0DD?y#z", 1, "", "Servers")), testing::HasSubstr("/lumeris/d/x?y#z?viewPanel=1&"));
}

TEST(SearchPanel, KnowsFiveTypesOfResources) {
  for (const std::string_view type : {"Consumers", "Switches", "Volumes", "Storage+Systems", "Storage%20Systems"}) {
    EXPECT_OK(GetUrl("d", 1, "", type));
  }
  for (const std::string_view type : {"servers", "", "%", "Servers "}) {
    EXPECT_FAILS(GetUrl("d", 1, "", type), "invalid resource type is requested. please retry again");
  }
}

}  // namespace
}  // namespace lumeris::searchpanel
