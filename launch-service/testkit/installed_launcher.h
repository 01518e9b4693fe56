#pragma once

#include <string>
#include <string_view>

#include "base/testkit/sandbox.h"

namespace lumeris::launch_service::testkit {

/// The launcher in a home of its own. Its property files, which stand in `Home`/data/system, are empty at first.
class InstalledLauncher {
 public:
  /// Copies the program at `source`.
  explicit InstalledLauncher(const std::string& source);

  void WriteProperties(std::string_view name, std::string_view content) const;

  std::string Log() const;

  /// Waits until `count` servers have been started, and returns the address at which the last one says that it serves.
  std::string AwaitServer(size_t count = 1) const;

  const lumeris::testkit::TempFolder Home;
  const std::string Program;
};

}  // namespace lumeris::launch_service::testkit
