/*
 * Sends three lines through a HubLog into a captured log: an empty text and a null get names, a
 * zero stays 0, and the warning comes out as debug.
 */
#include "pkg/services/live/liveimpl/hub_log.h"

#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"

namespace lumeris::live {
namespace {

TEST(HubLog, NamesWhatIsMissing) {
  const testkit::CapturedLog target;
  const HubLog log(target);
  log.Error("Lost", "user", "", "client", "c", "reason", nullptr);
  log.Info("Back", "count", 0);
  log.Warn("Odd");
  EXPECT_THAT(target.Lines(),
              testing::ElementsAre("error Lost user=<empty> client=c reason=<nil>", "info Back count=0", "debug Odd"));
}

}  // namespace
}  // namespace lumeris::live
