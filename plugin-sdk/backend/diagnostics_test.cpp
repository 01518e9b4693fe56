/*
 * Checks the text of the three named statuses and of two numbers, 3 and -1, without a name.
 */
#include "plugin-sdk/backend/diagnostics.h"

#include "base/testkit/expect.h"

namespace lumeris::backend {
namespace {

TEST(HealthStatus, PrintsItsNameOrElseItsNumber) {
  for (const auto& [number, name] : {std::pair{0, "UNKNOWN"}, {1, "OK"}, {2, "ERROR"}, {3, "3"}, {-1, "-1"}}) {
    EXPECT_EQ(String(HealthStatus{number}), name);
  }
}

}  // namespace
}  // namespace lumeris::backend
