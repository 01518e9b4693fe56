#include <csignal>

#include "base/os/crash.h"
#include "base/os/limits.h"
#include "base/os/memory.h"
#include "pkg/cmd/tessaly/application.h"

int main(int argc, char** argv) {
  lumeris::os::ReportCrashes("tessaly " BUILD_VERSION " (" BUILD_COMMIT ")");
  // A reader of our output or a peer that has gone away is a failed write, not the end of the process.
  std::signal(SIGPIPE, SIG_IGN);
  lumeris::os::KeepFreedMemory();
  lumeris::os::RaiseDescriptorLimit();

  // The definitions come from cmake/build_information.cmake.
  const lumeris::commands::Build build{.Version = BUILD_VERSION,
                                       .Commit = BUILD_COMMIT,
                                       .Branch = BUILD_BRANCH,
                                       .Stamp = BUILD_STAMP,
                                       .Dependencies = {BUILD_DEPENDENCIES}};
  return lumeris::tessaly::RunApplication(build, {argv, argv + argc});
}
