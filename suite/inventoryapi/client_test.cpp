#include "suite/inventoryapi/client.h"

#include "base/testkit/expect.h"

namespace lumeris::inventoryapi {
namespace {

TEST(InventoryClient, ReachesAServerByItsIPv6Address) {
  std::string asked;
  const auto note = [&asked](const http::Request& request) -> Result<http::Response> {
    asked = request.URL.String();
    return ErrCanceled;
  };
  const DefaultApiService api(
      NewConfiguration({.Protocol = "https", .Host = "fd00::1", .Port = "8443", .ContextPath = "/base"},
                       {.Transport = http::RoundTripperFunc(note)}));
  EXPECT_FALSE(api.InternalInventoryV1ElementmanagersGet({}).Ok());
  EXPECT_EQ(asked, "https://[fd00::1]:8443/base/internal/inventory/v1/elementmanagers");
}

}  // namespace
}  // namespace lumeris::inventoryapi
