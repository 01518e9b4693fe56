#include "suite/addresses/addresses.h"

#include <map>

#include "base/testkit/expect.h"

namespace lumeris::addresses {
namespace {

TEST(Addresses, FollowTheSettings) {
  const struct {
    std::string Hostname;
    std::string InternalIP;
    std::string Port;
    std::string VtrURI;
    std::string_view Product;
    std::string_view SignOnServer;
  } cases[] = {
      {"gate", "192.0.2.1", "443", "https://vtr", "https://gate", "https://vtr/"},
      {"gate", "192.0.2.1", "8443", "http://vtr:80///", "https://gate:8443", "http://vtr:80/"},
      {"", "192.0.2.1", "8443", "", "https://192.0.2.1:8443", "https://192.0.2.1/"},
      {"", "fd00::1", "443", "", "https://[fd00::1]", "https://[fd00::1]/"},
      {"", "[fd00::1]", "8443", "", "https://[fd00::1]:8443", "https://[fd00::1]/"},
      {"fd00::2", "fd00::1", "", "", "https://[fd00::2]:", "https://[fd00::1]/"},
  };
  for (const auto& [hostname, internalIP, port, vtrURI, product, signOnServer] : cases) {
    const std::map<std::string, std::string, std::less<>> settings = {{"LUMERIS_HOSTNAME", hostname},
                                                                      {"LUMERIS_INTERNAL_IP", internalIP},
                                                                      {"LUMERIS_APIGW_PORT", port},
                                                                      {"VTR_URI", vtrURI}};
    const auto find = [&settings](std::string_view name) { return settings.find(name)->second; };
    EXPECT_EQ(ProductURL(find), product);
    EXPECT_EQ(SignOnServerURL(find), signOnServer);
  }
}

}  // namespace
}  // namespace lumeris::addresses
