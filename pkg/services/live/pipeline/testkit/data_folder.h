#pragma once

#include <string_view>

#include "base/testkit/sandbox.h"

namespace lumeris::pipeline::testkit {

/// A data folder with the two files that the live pipeline can't do without.
struct DataFolder : lumeris::testkit::TempFolder {
  explicit DataFolder(std::string_view rules = "{}") {
    Write("pipeline/live-channel-rules.json", rules);
    Write("pipeline/write-configs.json", "{}");
  }
};

}  // namespace lumeris::pipeline::testkit
