#pragma once

#include "pkg/setting/process.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::testkit {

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
