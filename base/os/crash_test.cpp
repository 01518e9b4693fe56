#include "base/os/crash.h"

#include <csignal>
#include <cstdlib>

#include "base/tasks/thread.h"
#include "base/testkit/expect.h"

namespace lumeris::os {
namespace {

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // They report crashes themselves.
constexpr int Start = 0;

int WithoutEnd(const volatile int* depth) {
  const volatile int deeper = *depth + 1;
  return deeper < 0 ? 0 : WithoutEnd(&deeper) + deeper;
}

TEST(CrashDeathTest, IsReportedWithItsPlace) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((ReportCrashes("console 1.2"), std::raise(SIGSEGV)), testing::KilledBySignal(SIGSEGV),
              "^console 1\\.2 has crashed: Segmentation fault\n[^\n]*libc\\.so");
  EXPECT_EXIT((ReportCrashes("console"), std::abort()), testing::KilledBySignal(SIGABRT),
              "^console has crashed: Aborted\n[^\n]*libc\\.so");
  EXPECT_EXIT(
      {
        ReportCrashes("console");
        tasks::StartThread("deep", [] { WithoutEnd(&Start); }).join();
      },
      testing::KilledBySignal(SIGSEGV), "^console has crashed: Segmentation fault\n[^\n]*base_os_test\\(");
}
#endif

}  // namespace
}  // namespace lumeris::os
