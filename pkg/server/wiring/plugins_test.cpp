#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::wiring {
namespace {

TEST(PluginWiring, TheSDKWritesToTheServersLog) {
  const testkit::Console console;
  const testkit::LogCapture capture;
  backend::Logger().Warn("Skipped", "rows", 2);
  EXPECT_THAT(capture.Lines(), testing::Contains("logger=plugin.coreplugin level=warn msg=Skipped rows=2"));
}

}  // namespace
}  // namespace lumeris::wiring
