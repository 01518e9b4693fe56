#include "admin-tools/command/registration.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::command {
namespace {

TEST(Pairing, IsRecognisedByTheHostOfTheServer) {
  const lumeris::testkit::TempFolder root;
  const Tool tool(root.Path());
  const auto isPaired = [&tool](std::string_view host, std::string ip, std::string uri) {
    return MUST(
        IsPairedWithInternalOvfVtr(tool, host, {{"LUMERIS_INTERNAL_IP", std::move(ip)}, {"VTR_URI", std::move(uri)}}));
  };
  EXPECT_FALSE(isPaired("gate", "192.0.2.1", ""));

  root.Write("opt/quorvex/Vestrane/conf/config_system.properties", "VTR_PORTAL_INSTALL_LUMERIS_GATEWAY=true\n");
  const struct {
    std::string_view Host;
    std::string IP;
    std::string URI;
    bool Want;
  } cases[] = {
      {"gate", "192.0.2.1", "", true},
      {"gate", "192.0.2.1", "https://192.0.2.1/", true},
      {"gate", "192.0.2.1", "https://gate:8443/", true},
      {"gate", "192.0.2.1", "https://Gate/", false},
      {"gate", "fd00::1", "https://[fd00::1]:8443", true},
      {"gate", "[fd00::1]", "https://[fd00::1]", true},
      {"[fd00::2]", "", "https://[fd00::2]", true},
  };
  for (const auto& [host, ip, uri, want] : cases) {
    EXPECT_EQ(isPaired(host, ip, uri), want) << uri;
  }
}

TEST(PublicUri, LeadsToTheHostOrFails) {
  const struct {
    std::string_view Host;
    std::string_view Port;
    std::string_view Want;
  } cases[] = {
      {"console.example.org", "443", "https://console.example.org"},
      {"Console_1.example.org.", "8443", "https://Console_1.example.org.:8443"},
      {"müller", "443", "https://müller"},
      {"console", "", "https://console:"},
      {"fd00::1", "8443", "https://[fd00::1]:8443"},
      {"[fd00::1]", "443", "https://[fd00::1]"},
      {"https://console.example.org", "443", ""},
      {"https://console.example.org", "8443", ""},
      {"console.example.org:8443", "443", ""},
      {"console.example.org:8443", "8443", ""},
      {"console.example.org:", "443", ""},
      {"console.example.org/lumeris", "443", ""},
      {"ann@console.example.org", "443", ""},
      {"[console]", "443", ""},
      {"[192.0.2.7]", "443", ""},
      {"\"console\"", "443", ""},
      {"'console'", "443", ""},
      {"console", "\"8443\"", ""},
      {"console", "'443'", ""},
  };
  for (const auto& [host, port, want] : cases) {
    const Result<std::string> uri = PublicUri(host, port);
    EXPECT_EQ(uri.Or(""), want) << host << " " << port;
  }
}

}  // namespace
}  // namespace lumeris::command
