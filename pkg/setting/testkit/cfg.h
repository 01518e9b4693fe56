#pragma once

#include <string_view>

#include "pkg/setting/cfg.h"

namespace lumeris::testkit {

/// The shipped settings with `overrides`, a text in ini form, on top; empty values count too. It takes no ZQ_ variables
/// and leaves the log's outputs and `setting::Process()` alone. The home path is the repository, so a
/// test that writes files sets [paths] data.
///
///   setting::Cfg cfg = testkit::LoadCfg("[server]\nroot_url = http://example.org/console");
setting::Cfg LoadCfg(std::string_view overrides = {});

/// The same, for settings that may be refused.
Result<setting::Cfg> TryLoadCfg(std::string_view overrides);

/// Puts `setting::Process()` back as it was when this was made.
class ScopedProcessSettings {
 public:
  ScopedProcessSettings() = default;
  /// Meanwhile it holds the values of `cfg`.
  explicit ScopedProcessSettings(const setting::Cfg& cfg);
  ScopedProcessSettings(const ScopedProcessSettings&) = delete;
  ScopedProcessSettings& operator=(const ScopedProcessSettings&) = delete;
  ~ScopedProcessSettings() { setting::MutableProcess() = before; }

  setting::ProcessSettings* operator->() const { return &setting::MutableProcess(); }

 private:
  setting::ProcessSettings before = setting::Process();
};

}  // namespace lumeris::testkit
