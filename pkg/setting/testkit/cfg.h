#pragma once

#include <string_view>

#include "pkg/setting/cfg.h"
#include "pkg/setting/testkit/process.h"

namespace lumeris::testkit {

/// The shipped settings with `overrides`, a text in ini form, on top; empty values count too. It takes no ZQ_ variables
/// and leaves the log's outputs and `setting::Process()` alone. The home path is the repository, so a
/// test that writes files sets [paths] data.
///
///   setting::Cfg cfg = testkit::LoadCfg("[server]\nroot_url = http://example.org/console");
setting::Cfg LoadCfg(std::string_view overrides = {});

/// `LoadCfg` for settings that may be refused.
Result<setting::Cfg> TryLoadCfg(std::string_view overrides);

}  // namespace lumeris::testkit
