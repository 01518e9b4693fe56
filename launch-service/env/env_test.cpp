/*
 * Checks defaults and loading together, in one test that goes from a bare environment to a
 * complete one.
 */
#include "launch-service/env/env.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "suite/linelog/line_writer.h"

namespace lumeris::env {
namespace {

using testkit::ScopedEnv;

TEST(InventoryAccess, HasDefaultsForAllButThePort) {
  const std::string prefix = "QZT_QJ_INVENTORY_ACCESS_";
  const ScopedEnv protocol(prefix + "PROTOCOL", std::nullopt);
  // Set but empty, unlike the others, to show that a default doesn't replace an empty value.
  const ScopedEnv host(prefix + "HOST", "");
  const ScopedEnv port(prefix + "PORT", std::nullopt);
  const ScopedEnv path(prefix + "URL_CONTEXT_PATH", std::nullopt);
  // Port and path are missing too, but the protocol is read first and so is the one named.
  EXPECT_FAILS(LoadEnvironmentVariables(), "loading inventory manager protocol failed");

  linelog::StreamSink sink(stderr);
  EXPECT_TRUE(CheckAndSetEnv(linelog::LineWriter(sink)));
  EXPECT_FAILS(LoadEnvironmentVariables(), "loading inventory manager port failed");

  const ScopedEnv known(prefix + "PORT", "443");
  const InventoryAccess access = MUST(LoadEnvironmentVariables());
  EXPECT_EQ(access.InventoryManagerProtocol, "https");
  EXPECT_EQ(access.InventoryManagerHost, "");
  EXPECT_EQ(access.InventoryManagerPort, "443");
  EXPECT_EQ(access.InventoryManagerContextPath, "/");
}

}  // namespace
}  // namespace lumeris::env
